#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "owner_cases.h"

TEST_F(Owners, WhatTheServerFailsToDropGoesWhenItCan) {
  AddDatabase("stuck", "ann");
  const std::string stray = "/var/lib/mysql/stuck/stray";  // MariaDB drops no folder that holds anything else
  ASSERT_EQ(InPanel("touch " + stray).code, 0);
  Must("db.delete su=ann elid=" + Key("stuck"));
  Must("db.unfinished");
  EXPECT_TRUE(Has("stuck"));
  InPanel("rm " + stray);
  Must("db.unfinished");
  EXPECT_FALSE(Has("stuck"));
  EXPECT_FALSE(GetsIn("stuck", "mysql"));
  AddDatabase("stuck", "bob");
}
