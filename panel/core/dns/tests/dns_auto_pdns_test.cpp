#include "dnskit.h"

using Server = dnskit::PowerDns;
#include "auto_cases.h"
