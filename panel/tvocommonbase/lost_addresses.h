#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// Domains that stand at an address which the server no longer has. They keep it, for it may only be late, until an
/// administrator solves the problem that names them.
namespace tvo_api {

/// Those domains. `query` selects the names of all and their addresses, in the order of the names.
StringVector WithLostAddress(const std::string& query);

/// Reports them as the problem `type`, whose texts have "__count__" and "__names__"; or takes it back when there are
/// none. For a module that depends on "problems".
void ReportLostAddresses(const std::string& type, const StringVector& domains);

}  // namespace tvo_api
