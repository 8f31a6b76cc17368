#include "dnskit.h"

using Server = dnskit::Bind;
#include "auto_cases.h"
