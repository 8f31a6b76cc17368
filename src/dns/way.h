#pragma once
#include <libaxo/axotypes.h>

namespace tvo_dns {

/// Where the zones lead those who look for a name: addresses, and hosts of which no zone here knows. What the name
/// servers on the way lead to has "NS " before it, the masters of a zone that is fetched "from ".
struct Ways {
  StringSet server;   // for its own name
  StringSet logins;   // for the hosts of KeepWaysTo
  StringSet proofs;   // records by which a certificate authority takes somebody for the owner of the panel's names
  StringSet letters;  // where those lead in which it asks him, if they are for administrators alone
};
Ways PresentWays();

}  // namespace tvo_dns
