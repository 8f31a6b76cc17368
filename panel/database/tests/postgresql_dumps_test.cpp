#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "dump_cases.h"
