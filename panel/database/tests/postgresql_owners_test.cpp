#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "owner_cases.h"

TEST_F(Owners, LeaveNothingInTheServersOwnDatabases) {
  AddDatabase("closed", "ann");
  EXPECT_FALSE(GetsIn("closed", "template1"));
  EXPECT_TRUE(GetsIn("closed", "postgres"));
  EXPECT_NE(As("closed", "postgres", "SELECT lo_create(0)").code, 0);
  // From before.
  AsRoot("GRANT CONNECT ON DATABASE template1 TO closed");
  EXPECT_EQ(As("closed", "template1", "SELECT lo_create(0) > 0").text, "t\n");
  Must("db.delete su=ann elid=" + Key("closed"));
  EXPECT_FALSE(Has("closed"));
}
