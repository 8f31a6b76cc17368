#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "dump_cases.h"

TEST_F(Dumps, AreReadWithoutTheAdministratorsRights) {
  AddFilled("secret");
  AddDatabase("spy", "bob");
  ASSERT_EQ(As("spy", "spy",
               "CREATE FUNCTION peek() RETURNS INT SQL SECURITY INVOKER RETURN (SELECT n FROM secret.t);"
               "CREATE SQL SECURITY INVOKER VIEW v AS SELECT peek()")
                .code,
            0);
  // The owner can have it read the view in the place of a table. This does the same, with whatever login reads last.
  InPanel(
      "printf '%s\\n' '#!/bin/sh' 'sed s/mysqldump/client/ ${1#*=} >/tmp/login'"
      " 'mariadb --defaults-file=/tmp/login spy -e \"SELECT * FROM v\" >/tmp/seen 2>&1' 'exec mysqldump \"$@\"'"
      " >/tmp/dump && chmod +x /tmp/dump");
  Must("pathlist.edit sok=ok elid=mysqldump value=/tmp/dump");
  Must("db.dump name=spy backuptmpdir=/tmp server=MySQL");
  EXPECT_THAT(InPanel("cat /tmp/seen").text, HasSubstr("lack rights"));
  Must("pathlist.edit sok=ok elid=mysqldump value=");
  EXPECT_THAT(InPanel("cat /tmp/spy.sql").text, AllOf(HasSubstr("FUNCTION `peek`"), HasSubstr("VIEW `v`")));
}
