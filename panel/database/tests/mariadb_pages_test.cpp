#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "database_cases.h"
