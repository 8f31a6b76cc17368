#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "owner_cases.h"
