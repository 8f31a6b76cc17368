#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>
#include <libaxo/db/connection.h>

#include <string>

/// The phases that fill the panel's IP management from Numarel's database. What one object fails of is printed, and the
/// next one is tried. Everything else that fails is thrown, and what was made stays.
namespace numarel2_import {

/// The names that a list of the panel has.
StringSet GetSet(axo_client::Local& core, const std::string& query);

void ImportDnsbl(axo_client::Local& core, axo_db::Connection& source);

/// The ranges that the user may use become pools, named after their types of address. Returns the names of all pools.
StringSet ImportPools(axo_client::Local& core, axo_db::Connection& source, const std::string& user_id);

/// Networks, and the addresses in use. Each address is allocated by the module's own interface, which refuses those
/// outside of their pool's ranges, or with `force` just made.
void ImportAddresses(axo_client::Local& core, const std::string& manager, axo_db::Connection& source, StringSet& pools,
                     bool force);

/// What happened to the addresses takes the place of what the module has noted while they were imported. `source` is a
/// connection of its own: its rows are read while others are written.
void ImportHistory(axo_db::Connection& core, axo_db::Connection& source);

}  // namespace numarel2_import
