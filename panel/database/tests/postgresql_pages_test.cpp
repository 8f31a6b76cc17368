#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "database_cases.h"
