#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// Domains that stand at an address which the server no longer has. They keep it, for it may only be late, until an
/// administrator solves the problem that names them.
namespace tvo_api {

/// Those domains. `query` selects the names of all and their addresses, in the order of the names.
StringVector WithLostAddress(const std::string& query);

/// Reports those that `find` finds as the problem `type`, whose texts have "__count__" and "__names__": now, in place of
/// an earlier report, and every five minutes, as a server can get another address while it runs. For a module that
/// depends on "problems".
void WatchLostAddresses(const std::string& type, StringVector (*find)());

/// Throws while names would be led to a private address: the server was behind a router, which leads another public
/// address here now, or the same one to another private address, and nobody has said so yet.
void RequirePublicAddress();

}  // namespace tvo_api
