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
  for (const std::string program : {"mysqlcheck", "mysqldump"}) {
    InPanel("printf '%s\\n' '#!/bin/sh' 'sed s/" + program +
            "/client/ ${1#*=} >/tmp/login'"
            " 'mariadb --defaults-file=/tmp/login spy -e \"SELECT * FROM v\" >/tmp/seen 2>&1' 'exec " +
            program + " \"$@\"' >/tmp/program && chmod +x /tmp/program");
    Must("pathlist.edit sok=ok elid=" + program + " value=/tmp/program");
    Must("db.dump name=spy backuptmpdir=/tmp server=MySQL");
    EXPECT_THAT(InPanel("cat /tmp/seen; rm /tmp/seen").text, HasSubstr("lack rights")) << program;
    Must("pathlist.edit sok=ok elid=" + program + " value=");
  }
  EXPECT_THAT(InPanel("cat /tmp/spy.sql").text, AllOf(HasSubstr("FUNCTION `peek`"), HasSubstr("VIEW `v`")));
}

TEST_F(Dumps, AreMadeAndLoadedOnAServerThatChecksPasswords) {
  AddFilled("checked");
  AsRoot("INSTALL SONAME 'simple_password_check'");
  EXPECT_THAT(AsRoot("SELECT @@strict_password_validation"), HasSubstr("1"));
  Must("db.dump name=checked backuptmpdir=/tmp server=MySQL");
  As("checked", "checked", "DELETE FROM t");
  Must(Restore("checked", InPanel("cat /tmp/checked.sql").text));
  AsRoot("UNINSTALL SONAME 'simple_password_check'");
  EXPECT_EQ(Number("checked"), "7\n");
}
