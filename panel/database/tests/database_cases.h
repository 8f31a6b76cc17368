// What holds for databases on every kind of server. A test program names its `Server` before it includes this.
#pragma once
#include <chrono>

#include "dbkit.h"

using testing::HasSubstr;
using testing::Not;

// Server supplies the name and package that go into the requests. Cases branch on the name where
// the two kinds of server differ.
class Databases : public dbkit::On<Server> {};

TEST_F(Databases, AUserMakesRenamesAndDeletesOne) {
  EXPECT_EQ(Complaints(), "");
  AddDatabase("shop", "ann");
  AddDatabase("blog", "bob");
  EXPECT_EQ(As("shop", "shop", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)").code, 0);
  EXPECT_NE(As("blog", "shop", "SELECT n FROM t").code, 0);
  EXPECT_THAT(Must("-o xml db su=ann"),
              AllOf(HasSubstr("<name>shop<"), HasSubstr("<user_count>1<"), Not(HasSubstr("blog"))));

  // Given as Store, the name is kept in lower case: the lines below find the database as store.
  Must("db.edit sok=ok su=ann name=Store elid=" + Key("shop"));
  Must(User("store", "su=ann elid=shop username=clerk password=clerk-secret"));
  // PostgreSQL databases take a single account here; db_users_test.cpp covers several on MariaDB.
  if (Server::name == "PostgreSQL") {
    EXPECT_TRUE(Refused(User("store", "su=ann username=more password=x"), "one user"));
  }
  // The row written by shop before both renamings is still there, and the renamed account can read
  // it.
  EXPECT_EQ(As("clerk", "store", "SELECT n FROM t").text, "7\n");

  // The account outlives one of its two databases, with its password.
  Must("db.edit sok=ok su=ann name=second user=clerk server=" + Server::name);
  Must("db.delete su=ann elid=" + Key("store"));
  EXPECT_TRUE(GetsIn("clerk", "second"));
  EXPECT_THAT(Must("db.users.edit su=ann elid=clerk plid=" + Key("second")), HasSubstr("clerk-secret"));
  Must("db.delete su=ann elid=" + Key("second"));
  // Old and new names alike must be gone, and so must clerk, who goes with the last database he
  // had.
  for (const char* name : {"shop", "store", "second", "clerk"}) EXPECT_FALSE(Has(name)) << name;
}

TEST_F(Databases, RefusedRequestsLeaveNothing) {
  AddDatabase("mine", "ann");
  // Eve has room for a second database but not for a second account. A new database brings an
  // account along, so her request below fails on the limit of 1.
  AddUser("eve", "limit_db=2 limit_db_users=1");
  AddDatabase("first", "eve");
  const std::string fresh = "db.edit sok=ok su=bob name=fresh server=" + Server::name;
  // Each request is paired with words that its refusal has to contain.
  const std::pair<std::string, std::string> cases[] = {
      {NewDatabase("a%", "bob"), "English letters"},
      {NewDatabase("test_a", "bob"), "reserved"},
      {NewDatabase("phpmyadmin", "bob"), "reserved"},
      {NewDatabase("ib_logfile1", "bob"), "reserved"},  // MariaDB wouldn't start again
      {NewDatabase("mine", "bob"), "is taken"},
      {NewDatabase("fresh", "eve"), "limit of 1"},
      {fresh + " username=mine password=x", "is taken"},
      {fresh + " username='a b' password=x", "English letters"},
      {fresh + " username=fresh password=", ""},
      {fresh + " username=fresh password=x remote_access=on 'addr_list=192.0.2.2;'", "no address"},
      {fresh + " username=fresh password=x remote_access=on addr_list=" + std::string(256, 'a'), "no address"},
      {fresh + " user=mine", "not found"},
      {"db.delete su=bob elid=" + Key("mine"), "may not"},
      {"db.users su=bob elid=" + Key("mine"), "no database"},
      {User("mine", "su=bob elid=mine password=x"), "no database"}};
  for (const auto& [request, words] : cases) EXPECT_TRUE(Refused(request, words));
  // Several requests had a good database name and failed only on the account, so a database made
  // too early would show up here.
  EXPECT_FALSE(Has("fresh"));
  EXPECT_TRUE(GetsIn("mine", "mine"));
  // Bob names ann as the owner in the form, and must not be offered her account in return.
  EXPECT_THAT(Must("-o xml db.edit su=bob sv_field=owner owner=ann server=" + Server::name), Not(HasSubstr("mine")));
}

TEST_F(Databases, TheNextStartRemovesWhatAKilledPanelHadMade) {
  AddDatabase("kept", "ann");
  // Made behind the panel's back, so that no row of its tables knows them.
  AsRoot("CREATE DATABASE half");
  AsRoot(Server::name == "MySQL" ? "CREATE USER half@localhost" : "CREATE USER half");
  // The record of unfinished work: a kind, then the server's id and the name with an escaped
  // slash. It lists kept as well, which has its rows and therefore must survive the clean-up.
  InPanel(
      "mkdir -p var/unfinished; printf '%s\\n' 'database 1%2Fhalf' 'db_account 1%2Fhalf db=half' "
      "'database 1%2Fkept' 'db_account 1%2Fkept db=kept' >var/unfinished/1");
  Restart();
  EXPECT_FALSE(Has("half"));
  EXPECT_TRUE(GetsIn("kept", "kept"));
}

TEST_F(Databases, TheNextStartTakesBackRenamingsThatNoRowKnows) {
  AddDatabase("early", "ann");
  ASSERT_EQ(As("early", "early", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)").code, 0);
  if (Server::name == "MySQL") {
    // MySQL has no statement to rename a database, so its table is moved into a new one.
    // PostgreSQL does it directly below.
    AsRoot(
        "CREATE DATABASE late; RENAME TABLE early.t TO late.t; DROP DATABASE early;"
        " RENAME USER early@localhost TO late@localhost;"
        // This one stands in for the definer of a view while that is made anew.
        " CREATE USER early@localhost IDENTIFIED BY PASSWORD '*0000000000000000000000000000000000000000'");
  } else {
    AsRoot("ALTER DATABASE early RENAME TO late; ALTER USER early RENAME TO late");
  }
  // The record says that early was to become late, while the panel's own row still says early. The
  // row decides, so the start has to rename both back.
  InPanel(
      "printf '%s\\n' 'database_rename 1%2Fearly to=late'"
      " 'db_account_change 1%2Fearly to=late db=early privileges=select' >var/unfinished/1");
  Restart();
  EXPECT_EQ(As("early", "early", "SELECT n FROM t").text, "7\n");
  EXPECT_FALSE(Has("late"));
}

TEST_F(Databases, TheNextStartTakesBackASettingForWhichTheServerJustRestarts) {
  // The dots match the hyphen of one server's spelling and the underscore of the other's; -s keeps
  // grep quiet about the directory that doesn't exist.
  const std::string written = "grep -Eqrs '^max.connections.*77' /etc/mysql /etc/postgresql";
  const std::string setting = Server::name == "MySQL" ? "max-connections" : "max_connections";
  // The edit runs in the background while the loop watches the configuration files. The panel is
  // killed as soon as the value is written, before the edit can finish; timeout ends the wait if
  // it never appears.
  InPanel("(sbin/axoctl -m panvera db.server.settings.edit sok=ok type_str=on str_value=77 elid=" + setting + " plid=" +
          Server::name + " >/dev/null 2>&1 &); timeout 60 sh -c \"until " + written + "; do :; done\"; " + CrashPanel);
  // Without this check the test would also pass if the value had never been written.
  ASSERT_EQ(InPanel(written).code, 0);
  Restart();
  EXPECT_TRUE(Soon("! " + written));
}

TEST_F(Databases, TheServerGetsANewPasswordOnlyWhenAsked) {
  const std::string edit = "db.server.edit sok=ok remote_access=on password=other-secret elid=" + Server::name;
  EXPECT_EQ(Call(edit).code, 1);
  Must(edit + " change_password=on");
  // Making a database shows that the panel itself can still get in after the change.
  AddDatabase("after", "ann");
  EXPECT_THAT(Must("db.server") + Must("db.server.edit elid=" + Server::name), Not(HasSubstr("other-secret")));
}

TEST_F(Databases, AMistypedServerIsRefusedWithinSeconds) {
  // In here no name server answers.
  const auto started = std::chrono::steady_clock::now();
  const std::string far = "name=far host=db.far.example username=root password=x type=" + Server::package;
  EXPECT_TRUE(Refused("db.server.edit sok=ok " + far, "can't be reached"));
  EXPECT_LT(std::chrono::steady_clock::now() - started, std::chrono::seconds(10));
}

TEST_F(Databases, AServerWithDatabasesIsNotRemoved) {
  AddDatabase("a_last", "ann");
  EXPECT_TRUE(Refused("feature.suspend elid=" + Server::package, "in use"));
  // Deletes every listed key of the form a_last->MySQL, not just this test's, since one remaining
  // database would keep the server in use.
  InPanel(
      "sbin/axoctl -m panvera db | grep -o '[a-z_]*->[A-Za-z]*' |"
      " while read -r key; do sbin/axoctl -m panvera db.delete \"elid=$key\"; done");
  InPanel("dpkg -r postgresql-contrib");  // some machines have it, and Software takes nothing unnamed along
  Software("-" + Server::package);
  EXPECT_THAT(Must("db.server"), Not(HasSubstr(Server::name)));
}
