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

TEST_F(Owners, ACustomersProgramAtTheServersAddressIsNotEvenCalled) {
  InPanel("systemctl stop mariadb");
  InPanel(
      "systemd-run -q --unit=impostor --uid=ann -p StandardOutput=file:/tmp/told perl -MIO::Socket::INET -e "
      "'my $l = IO::Socket::INET->new(LocalAddr => q(127.0.0.1), LocalPort => 3306, Listen => 9) or die;"
      " $l->accept and print q(called)'");
  ASSERT_TRUE(Soon("ss -Htln sport = 3306", "127.0.0.1"));
  EXPECT_TRUE(Refused("db.server.edit sok=ok name=Near type=mysql host=127.0.0.1 username=root password=secret",
                      "can't be reached"));
  EXPECT_EQ(InPanel("systemctl stop impostor; cat /tmp/told").text, "");
  InPanel("systemctl start mariadb");
}
