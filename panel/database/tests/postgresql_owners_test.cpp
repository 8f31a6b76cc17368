#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "owner_cases.h"
