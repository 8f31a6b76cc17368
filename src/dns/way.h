#pragma once
#include <libaxo/axotypes.h>

namespace tvo_dns {

/// Where the zones lead those who look for the server's own name: addresses, and hosts of which no zone here knows.
/// What the name servers on the way lead to has "NS " before it, the masters of a zone that is fetched "from ".
StringSet WayToServer();

}  // namespace tvo_dns
