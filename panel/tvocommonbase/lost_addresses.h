#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// Domains that stand at an address which the server no longer has. They keep it, for it may only be late, until an
/// administrator solves the problem that names them.
namespace tvo_api {

/// Those domains. `query` selects the names of all and their addresses, in the order of the names.
StringVector WithLostAddress(const std::string& query);

/// Reports those that `find` finds as the problem `type`, whose texts have "__count__" and "__names__": now, in place
/// of an earlier report, and every five minutes, as a server can get another address while it runs. For a module that
/// depends on "problems".
void WatchLostAddresses(const std::string& type, StringVector (*find)());

/// Throws while names would be led from a public address to a private one: the server is behind a router now, and
/// nobody has said yet which address leads here. `query` selects the addresses that the domains have.
void RequirePublicAddress(const std::string& query);

}  // namespace tvo_api
