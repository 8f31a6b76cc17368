#pragma once
#include <libaxo/axotypes.h>

namespace tvo_dns {

/// Where the zones lead those who look for a name: addresses, and hosts of which no zone here knows. What the name
/// servers on the way lead to has "NS " before it, the masters of a zone that is fetched "from ".
struct Ways {
  StringSet server;  // for its own name
  StringSet logins;  // for the hosts of KeepWaysTo
  // The records by which a certificate authority takes somebody for the owner of the panel's names, and where the
  // letters lead in which it asks him.
  StringSet proofs;
};
Ways PresentWays();

}  // namespace tvo_dns
