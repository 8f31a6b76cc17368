#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "owner_cases.h"

TEST_F(Owners, ReachNoDatabaseOfTheServersOwn) {
  AddDatabase("closed", "ann");
  for (const char* db : {"postgres", "template1"}) EXPECT_FALSE(GetsIn("closed", db)) << db;
  // From before.
  AsRoot("GRANT CONNECT ON DATABASE template1 TO closed");
  EXPECT_EQ(As("closed", "template1", "SELECT lo_create(0) > 0").text, "t\n");
  Must("db.delete su=ann elid=" + Key("closed"));
  EXPECT_FALSE(Has("closed"));
}
