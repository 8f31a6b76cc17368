#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "dump_cases.h"
