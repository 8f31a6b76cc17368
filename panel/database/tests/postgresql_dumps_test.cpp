#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "dump_cases.h"

TEST_F(Dumps, WhatOnlyAnAdministratorMayCreateRefusesNoDump) {
  AddFilled("published");
  Must(Restore("published",
               "CREATE TABLE t (n INT); INSERT INTO t VALUES (8); CREATE PUBLICATION p FOR ALL TABLES; "
               "ALTER PUBLICATION p ADD TABLE t; CREATE FUNCTION f() RETURNS event_trigger LANGUAGE plpgsql "
               "AS 'BEGIN END'; CREATE EVENT TRIGGER e ON ddl_command_end EXECUTE FUNCTION f();"));
  EXPECT_EQ(Number("published"), "8\n");
}
