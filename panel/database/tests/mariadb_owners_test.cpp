#include <random>

#include "dbkit.h"

using Server = dbkit::MariaDb;
#include "owner_cases.h"

/// A view that holds up each change of its definer's account.
std::string SlowView(int seconds) {
  return "CREATE FUNCTION f() RETURNS INT DETERMINISTIC RETURN 1; CREATE VIEW v AS SELECT LEFT('a', f()) AS a;"
         "DROP FUNCTION f; CREATE FUNCTION f() RETURNS INT DETERMINISTIC RETURN SLEEP(" +
         std::to_string(seconds) + ")";
}

/// A shell line that doesn't wait for the request. The file says "ended" in the end.
std::string Begin(const std::string& request, const std::string& file) {
  return "(setsid sh -c " + testkit::Quote("sbin/axoctl -m panvera " + request + "; echo ended") + " >" + file +
         " 2>&1 &)";
}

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

TEST_F(Owners, TakeTheirAccountsAlongThoughOthersHaveLetThemIn) {
  AddDatabase("inn", "bob");
  for (const char* name : {"lodger", "cabin"}) AddDatabase(name, "ann");
  Must(User("cabin", "su=ann name=lodger"));
  AsRoot("GRANT SELECT ON inn.* TO lodger@localhost");
  Must("db.delete su=ann elid=" + Key("lodger"));
  EXPECT_TRUE(GetsIn("lodger", "inn"));
  Must("db.delete su=ann elid=" + Key("cabin"));
  EXPECT_FALSE(Has("lodger"));
}

TEST_F(Owners, ALockKeepsNobodyWaitingForTheEndOfADatabase) {
  AddDatabase("locked", "ann");
  Must("db.edit sok=ok su=ann name=beside user=locked server=MySQL");
  As("locked", "locked", "CREATE TABLE t (a INT)");
  Leave("mariadb -ulocked -plocked-secret beside -e 'BEGIN; SELECT * FROM locked.t; SELECT SLEEP(60)'", "SLEEP(60)");
  EXPECT_EQ(InPanel("timeout 30 sbin/axoctl -m panvera db.delete su=ann elid=" + Key("locked")).code, 0);
  AsRoot("KILL USER locked");
  Must("db.unfinished");
  EXPECT_EQ(AsRoot("SHOW DATABASES LIKE 'locked'"), "");
}

TEST_F(Owners, GetAccountsWhileANeighbourLocksHisTables) {
  for (const char* name : {"locker", "quick"}) AddDatabase(name, name == std::string("quick") ? "bob" : "ann");
  for (const char* table : {"a", "b"})
    InPanel("(setsid mariadb -ulocker -plocker-secret locker -e 'CREATE TABLE " + std::string(table) +
            " SELECT SLEEP(600)' >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST' | grep -c 'CREATE TABLE'", "2"));
  // All others wait for a request of his own.
  for (const auto& request : {User("quick", "su=bob username=more password=more-secret"),
                              User("locker", "su=ann username=extra password=extra-secret")})
    EXPECT_EQ(InPanel("timeout 15 sbin/axoctl -m panvera " + request).code, 0);
  AsRoot("KILL USER locker");
}

TEST_F(Owners, LoseNoViewThatIsLockedWhileItsDatabaseIsRenamed) {
  AddDatabase("viewed", "ann");
  As("viewed", "viewed", "CREATE TABLE z (a INT); CREATE VIEW a AS SELECT 1 AS a");
  const std::string client = "mariadb -uviewed -pviewed-secret viewed -e ";
  Leave(client + "'BEGIN; SELECT * FROM z; SELECT SLEEP(600)'", "SLEEP(600)");
  Leave(client + "'RENAME TABLE a TO b, z TO y'", "lock\tRENAME");
  EXPECT_TRUE(Refused("db.edit sok=ok su=ann name=unseen elid=" + Key("viewed"), "\"a\""));
  AsRoot("KILL USER viewed");
}

// While the panel looks at a view, the server runs some of its functions.
TEST_F(Owners, HoldUpNobodyWithAFunctionThatSleeps) {
  const std::string file = "/var/www/ann/data/lazy.sql";
  InPanel(
      "cat >" + file +
      " <<'END'\nCREATE FUNCTION f() RETURNS INT DETERMINISTIC RETURN 1;"
      "CREATE VIEW v AS SELECT LEFT('a', f()) AS a; DROP FUNCTION f;\nDELIMITER //\n"
      "CREATE FUNCTION f() RETURNS INT DETERMINISTIC BEGIN SET max_statement_time = 0; DO SLEEP(600); RETURN 1; END//"
      "\nEND\n:");
  Must("db.restore type=db su=ann server=MySQL name=lazy path=" + file);
  const std::string request = User("lazy", "su=ann username=lazy password=lazy-secret");
  InPanel("(setsid sbin/axoctl -m panvera " + request + " >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "User sleep"));
  EXPECT_EQ(InPanel("timeout 5 sbin/axoctl -m panvera " + NewDatabase("brisk", "bob")).code, 0);
  EXPECT_TRUE(Soon("! mariadb -e 'SHOW PROCESSLIST' | grep 'User sleep'"));
  EXPECT_FALSE(GetsIn("lazy", "lazy"));
}

TEST_F(Owners, KeepNoRightsByAChangeThatOutlastsAHandOver) {
  for (const char* name : {"seller", "sold"}) AddDatabase(name, "ann");
  Must(User("sold", "su=ann name=seller"));
  EXPECT_EQ(As("seller", "seller", SlowView(1)).text, "");
  const std::string change = User("sold", "su=ann elid=seller username=seller2");
  InPanel(Begin(change, "/tmp/change"));
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "User sleep"));
  const std::string pass = "sbin/axoctl -m panvera passdb sok=ok new_owner=bob elid=" + Key("sold");
  EXPECT_EQ(InPanel("for i in 1 2 3; do " + pass + " && exit; done; exit 1").code, 0);
  ASSERT_TRUE(Soon("cat /tmp/change", "ended"));
  EXPECT_EQ(AsRoot("SELECT User FROM mysql.db WHERE Db = 'sold' AND User NOT LIKE 'tmp%'"), "sold\n");
}

TEST_F(Owners, NeitherPassNorLoseAnAccountWhoseOtherDatabaseIsJustBeingRestored) {
  for (const char* name : {"kept", "sent", "old", "side"}) AddDatabase(name, "ann");
  Must(User("sent", "su=ann name=kept"));
  Must(User("kept", "su=ann name=side"));
  Must(User("kept", "su=ann name=old"));
  const std::string file = "/var/www/ann/data/slow.sql";
  InPanel("echo 'SELECT SLEEP(3);' >" + file);
  const std::string restore = "db.restore type=db su=ann server=MySQL name=kept path=" + file;
  InPanel(Begin(restore, "/tmp/restored"));
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "User sleep"));
  Must(User("side", "su=ann elid=side username=moved password=moved-secret"));
  Must("db.delete su=ann elid=" + Key("old"));
  Must("passdb sok=ok new_owner=bob elid=" + Key("sent"));
  ASSERT_TRUE(Soon("cat /tmp/restored", "ended"));
  for (const char* name : {"kept", "old", "moved"}) EXPECT_TRUE(GetsIn(name, "kept")) << name;
  EXPECT_FALSE(GetsIn("kept", "sent"));
  EXPECT_THAT(Must("get_dbuser_passwd su=bob db_user=kept server=MySQL"), Not(HasSubstr("kept-secret")));
}

TEST_F(Owners, AreSuspendedThoughAnAccountOfTheirsIsJustBeingChanged) {
  AddUser("yan", "limit_db=9 limit_db_users=9");
  AddDatabase("busy", "yan");
  EXPECT_EQ(As("busy", "busy", SlowView(2)).text, "");
  const std::string change = User("busy", "su=yan elid=busy username=other");
  InPanel(Begin(change, "/tmp/renamed"));
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "User sleep"));
  Must("user.suspend elid=yan");
  ASSERT_TRUE(Soon("cat /tmp/renamed", "ended"));
  Must("db.unfinished");
  EXPECT_FALSE(GetsIn("busy", "busy"));
}

TEST_F(Owners, GiveTheirAccountsNewNameToNothingThatIsPutInItsPlaceMeanwhile) {
  AddDatabase("vault", "ann");
  Must("db.edit sok=ok su=ann server=MySQL name=desk user=vault");
  Must(User("desk", "su=ann username=aide password=aide-secret"));
  const std::string event = "EVENT e ON SCHEDULE EVERY 1 DAY DO ";
  ASSERT_EQ(As("vault", "desk", "CREATE VIEW w AS SELECT 1; CREATE " + event + "SELECT 1").code, 0);
  ASSERT_EQ(As("aide", "desk", "CREATE VIEW x AS SELECT 2; " + SlowView(1)).code, 0);
  const auto rename = [](const std::string& from, const std::string& to, const std::string& meanwhile) {
    InPanel(Begin(User("desk", "su=ann elid=" + from + " username=" + to), "/tmp/renamed"));
    EXPECT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "CHECK TABLE `v`"));
    EXPECT_EQ(As("aide", "desk", meanwhile).text, "");
    EXPECT_TRUE(Soon("cat /tmp/renamed", "ended"));
  };
  rename("vault", "safe", "CREATE OR REPLACE " + event + "SELECT 2");
  EXPECT_EQ(AsRoot("SELECT definer FROM information_schema.events WHERE event_schema = 'desk'"), "aide@localhost\n");
  // He could put them back before the panel asks whose they are.
  rename("safe", "vault", "RENAME TABLE w TO y, x TO w, y TO x");
  EXPECT_THAT(InPanel("cat /tmp/renamed").text, HasSubstr("\"w\" can't be created again"));
}

// Whatever a request has read may be out of date when it goes by it.
TEST_F(Owners, HaveWhatTheServerHasWhateverTheyAskForAtOnce) {
  const std::vector<std::string> requests = {"db.delete elid=" + Key("x1"),
                                             "db.delete elid=" + Key("x2"),
                                             "db.edit sok=ok name=x3 elid=" + Key("x1"),
                                             "passdb sok=ok new_owner=bob elid=" + Key("x1"),
                                             "db.users.delete elid=y1 plid=" + Key("x1"),
                                             User("x1", "elid=y1 password=new-secret"),
                                             User("x1", "elid=y1 username=y3"),
                                             User("x1", "username=y3 password=y3-secret"),
                                             User("x2", "name=y1")};
  const std::string databases = "SELECT schema_name FROM information_schema.schemata WHERE schema_name LIKE 'x_'";
  std::mt19937 random(1);
  for (int round = 0; round < 30 && !HasFailure(); ++round) {
    Must("db.edit sok=ok su=ann server=MySQL name=x1 username=y1 password=y1-secret");
    Must("db.edit sok=ok su=ann server=MySQL name=x2 username=y2 password=y2-secret");
    std::string line;
    for (int i = 0; i < 4; ++i)
      line += "sbin/axoctl -m panvera " + requests[random() % requests.size()] + " >/dev/null 2>&1 &\n";
    InPanel(line + "wait");
    Must("db.unfinished");
    const auto recorded = InPanel(
        "sqlite3 etc/panvera.db \"SELECT name FROM db_assign WHERE name LIKE 'x_'"
        " UNION SELECT name FROM db_users_password WHERE name LIKE 'y_' ORDER BY 1\"");
    for (const char* accounts : {"mysql.user", "mysql.db"})
      EXPECT_EQ(AsRoot(databases + " UNION SELECT User FROM " + accounts + " WHERE User LIKE 'y_' ORDER BY 1"),
                recorded.text)
          << accounts << " after\n"
          << line;
    for (const char* name : {"x1", "x2", "x3"}) Call("db.delete elid=" + Key(name));
  }
}

TEST_F(Owners, KeepTheCapitalsInNamesThatWereMadeByHand) {
  AsRoot("CREATE DATABASE Shop; GRANT ALL ON Shop.* TO Clerk@localhost IDENTIFIED BY 'x'");
  Must("passdb sok=ok new_owner=bob elid=" + Key("Shop"));
  Must(User("Shop", "su=bob elid=Clerk username=Clerk password=Clerk-secret"));
  Must("db.edit sok=ok su=bob name=Shop elid=" + Key("Shop"));
  EXPECT_TRUE(GetsIn("Clerk", "Shop"));
  // Nor do they keep others from their names.
  ASSERT_EQ(As("Clerk", "Shop", "CREATE VIEW v AS SELECT 7").code, 0);
  AddDatabase("clerk", "ann");
}

TEST_F(Owners, GetNamesToWhichNothingElseAnswers) {
  const auto as = [](const std::string& user, const std::string& sql) { return As(user, "", sql).text; };
  const std::string run =
      "\nDELIMITER //\nCREATE PROCEDURE run(q TEXT) SQL SECURITY DEFINER BEGIN PREPARE s FROM q; EXECUTE s; END//";
  // A routine in the name of an account that its owner gives up.
  AddDatabase("wp", "ann");
  AddDatabase("trap", "ann");
  Must(User("trap", "su=ann name=wp"));
  EXPECT_EQ(as("wp", "USE trap;" + run), "");
  AsRoot("REVOKE ALL ON trap.* FROM wp@localhost");
  // A right on a table of a database that is renamed. It stays that of the old database, also when that is restored.
  EXPECT_EQ(as("wp", "CREATE TABLE wp.t (a INT); INSERT INTO wp.t VALUES (7)"), "");
  AsRoot("GRANT SELECT ON wp.t TO trap@localhost");
  Must("db.edit sok=ok su=ann name=old elid=" + Key("wp"));
  EXPECT_EQ(as("trap", "SELECT a FROM old.t"), "7\n");
  Must("db.dump name=old backuptmpdir=/var/www/ann/data server=MySQL");
  Must("db.restore type=db su=ann server=MySQL name=old path=/var/www/ann/data/old.sql");
  EXPECT_EQ(as("trap", "SELECT a FROM old.t"), "7\n");
  Must("db.delete su=ann elid=" + Key("old"));

  AddDatabase("wp", "bob");
  EXPECT_EQ(as("wp", "CREATE TABLE wp.t (a INT); INSERT INTO wp.t VALUES (8)"), "");
  EXPECT_THAT(as("trap", "SELECT a FROM wp.t"), HasSubstr("denied"));
  AsRoot("GRANT EXECUTE ON trap.* TO wp@localhost");
  EXPECT_THAT(as("trap", "CALL trap.run('SELECT a FROM wp.t')"), HasSubstr("does not exist"));
}

TEST_F(Owners, PassADatabaseWithoutTheRightsOfOthers) {
  for (const char* name : {"given", "mine"}) AddDatabase(name, "ann");
  AddDatabase("theirs", "bob");
  AddUser("eve", "limit_db=9 limit_db_users=9");
  const std::string read = "SELECT a FROM given.t";
  const auto as = [](const std::string& user, const std::string& sql) { return As(user, "", sql).text; };
  Must(User("mine", "su=ann name=given"));
  EXPECT_EQ(as("given",
               "CREATE TABLE given.t (a INT); INSERT INTO given.t VALUES (7);"
               "CREATE PROCEDURE mine.p() SELECT a FROM given.t; CREATE VIEW mine.v AS SELECT a FROM given.t"),
            "");
  AsRoot("GRANT SELECT ON given.t TO mine@localhost; GRANT SELECT ON given.* TO theirs@localhost");
  EXPECT_EQ(as("mine", read + "; CALL mine.p; SELECT a FROM mine.v"), "7\n7\n7\n");
  AsRoot("REVOKE ALL ON mine.* FROM given@localhost; GRANT ALL ON given.* TO given@localhost WITH GRANT OPTION");

  // Another customer's right neither takes his database along nor keeps the account here.
  EXPECT_EQ(as("theirs", "CREATE TABLE theirs.t (a INT)"), "");
  AsRoot("GRANT SELECT ON theirs.* TO given@localhost");
  EXPECT_THAT(Must("passdb elid=" + Key("given")), Not(HasSubstr("theirs")));
  EXPECT_NE(Call("passdb sok=ok new_owner=eve dbadd=theirs elid=" + Key("given")).code, 0);
  Must("passdb sok=ok new_owner=eve elid=" + Key("given"));
  EXPECT_EQ(as("given", read), "7\n");
  EXPECT_THAT(as("given", "SELECT a FROM theirs.t"), HasSubstr("denied"));
  // Ann still knows the password.
  EXPECT_THAT(as("given", "GRANT SELECT ON given.t TO mine@localhost"), HasSubstr("denied"));
  for (const char* other : {"mine", "theirs"}) EXPECT_THAT(as(other, read), HasSubstr("denied")) << other;
  for (const char* sql : {"CALL mine.p", "SELECT a FROM mine.v"}) EXPECT_THAT(as("mine", sql), HasSubstr("ERROR"));
  EXPECT_THAT(Must("db su=bob"), HasSubstr("theirs"));

  // The same when the panel was killed before the server had heard of it.
  AsRoot("GRANT SELECT ON given.* TO mine@localhost");
  InPanel(
      "id=$(sqlite3 etc/panvera.db \"SELECT id FROM users WHERE name = 'eve'\"); mkdir -p var/unfinished;"
      " echo \"database_passed 1%2F$id accounts=given databases=given\" >var/unfinished/1");
  Restart();
  EXPECT_THAT(as("mine", read), HasSubstr("denied"));
  EXPECT_EQ(as("given", read), "7\n");
}

// The server asks for a right only when such tables are made.
TEST_F(Owners, LeaveNoTableThatReachesIntoTheNextOwnersDatabase) {
  for (const char* name : {"lair", "sold-on", "bait"}) AddDatabase(name, "ann");
  Must("db.edit sok=ok su=ann user=sold-on server=MySQL name=along");
  const auto as = [](const std::string& user, const std::string& sql) { return As(user, "", sql).text; };
  for (const char* name : {"sold-on", "bait"}) Must(User(name, "su=ann name=lair"));
  EXPECT_EQ(as("lair",
               "USE lair; CREATE TABLE `sold-on`.t (a INT) ENGINE=MyISAM; CREATE TABLE own LIKE `sold-on`.t;"
               "CREATE TABLE bait.t LIKE own; CREATE TABLE w1 (a INT) ENGINE=MERGE UNION=(`sold-on`.t);"
               "CREATE TABLE w2 (a INT) ENGINE=MERGE UNION=(bait.t); DROP TABLE bait.t; INSERT INTO own VALUES (7);"
               "CREATE TABLE w3 (a INT) ENGINE=MERGE UNION=(own); CREATE TABLE p (a INT PRIMARY KEY);"
               "INSERT INTO p VALUES (7); CREATE TABLE `sold-on`.c (a INT REFERENCES lair.p (a) ON DELETE CASCADE);"
               "INSERT INTO `sold-on`.c VALUES (7); CREATE TABLE gone LIKE own; CREATE TABLE bait.u LIKE own;"
               "CREATE TABLE w4 (a INT) ENGINE=MERGE UNION=(gone, `sold-on`.t);"
               "CREATE TABLE w5 (a INT) ENGINE=MERGE UNION=(gone, bait.u);"
               "CREATE TABLE w6 (a INT) ENGINE=MERGE UNION=(gone, own); DROP TABLE gone"),
            "");
  EXPECT_EQ(as("sold-on",
               "CREATE TABLE along.p (a INT PRIMARY KEY); CREATE TABLE `sold-on`.d (a INT REFERENCES along.p (a))"),
            "");
  // A connection needs no right for what it has opened with HANDLER, or made a temporary table of.
  const auto stay = [] { Leave("mariadb -ulair -plair-secret -e 'SELECT SLEEP(99)'", "SLEEP(99)"); };
  const std::string staying = "SELECT COUNT(*) FROM information_schema.PROCESSLIST WHERE USER = 'lair'";
  stay();
  EXPECT_EQ(AsRoot(staying), "1\n");
  for (const char* name : {"sold-on", "bait"}) Must("db.users.delete su=ann elid=lair plid=" + Key(name));
  EXPECT_EQ(AsRoot(staying), "0\n");
  stay();
  Must("passdb sok=ok new_owner=bob dbadd=along elid=" + Key("sold-on"));
  EXPECT_EQ(AsRoot(staying), "0\n");
  EXPECT_EQ(as("lair", "DELETE FROM lair.p"), "");
  EXPECT_EQ(as("sold-on", "SELECT a FROM `sold-on`.c"), "7\n");
  EXPECT_THAT(as("sold-on", "INSERT INTO `sold-on`.d VALUES (7)"), HasSubstr("foreign key"));

  Must(User("bait", "su=ann name=lair"));
  const char* const refer = "SET foreign_key_checks = 0; CREATE OR REPLACE TABLE lair.k (a INT REFERENCES bait.k (a))";
  EXPECT_EQ(as("lair", refer), "");
  stay();
  Must("db.edit sok=ok su=ann name=bait2 elid=" + Key("bait"));
  EXPECT_EQ(AsRoot(staying), "0\n");
  Must("db.edit sok=ok su=ann name=bait elid=" + Key("bait2"));
  EXPECT_EQ(as("lair", refer), "");
  AsRoot("REVOKE ALL ON bait.* FROM lair@localhost");
  stay();
  Must("db.delete su=ann elid=" + Key("bait"));
  EXPECT_EQ(AsRoot(staying), "0\n");
  AddDatabase("bait", "bob");
  EXPECT_EQ(as("bait", "CREATE TABLE bait.k (a TEXT)"), "");
  EXPECT_EQ(as("bait", "CREATE TABLE bait.t (a INT) ENGINE=MyISAM"), "");
  EXPECT_EQ(as("lair", "SHOW TABLES FROM lair; SELECT a FROM lair.w3"), "k\nown\np\nw3\nw6\n7\n");
}

TEST_F(Owners, HideNoTableThatLeadsElsewhereByALock) {
  for (const char* name : {"spiteful", "lure"}) AddDatabase(name, "bob");
  Must(User("lure", "su=bob name=spiteful"));
  EXPECT_EQ(As("spiteful", "spiteful",
               "CREATE TABLE lure.t (a INT) ENGINE=MyISAM;"
               "CREATE TABLE w (a INT) ENGINE=MERGE UNION=(lure.t); CREATE TABLE z (a INT)")
                .text,
            "");
  // The table that leads to "lure" is locked while the second waits for the first.
  const std::string client = "mariadb -uspiteful -pspiteful-secret spiteful -e ";
  Leave(client + "'BEGIN; SELECT * FROM z; SELECT SLEEP(99)'", "SLEEP(99)");
  Leave(client + "'RENAME TABLE w TO v, z TO y'", "lock\tRENAME");
  Must("db.delete su=bob elid=" + Key("lure"));
  // As his connections end, the second may still get what the first has held.
  EXPECT_THAT(AsRoot("SHOW TABLES FROM spiteful"), testing::AnyOf("z\n", "y\n"));
}

// What a stranger has opened with HANDLER, or made a temporary table of, he reads without any right, also in the next
// database of the name.
TEST_F(Owners, TakeBackTheirDatabasesFromWhomTheyHaveLetIn) {
  AddDatabase("visitor", "bob");
  const struct {
    const char *name, *given, *request;
  } cases[] = {{"inn1", "*", "db.users.delete su=ann elid=visitor plid="},
               {"inn2", "t", "db.edit sok=ok su=ann name=inn3 elid="},
               {"inn4", "t", "db.delete su=ann elid="}};
  for (const auto& [name, given, request] : cases) {
    AddDatabase(name, "ann");
    EXPECT_EQ(As(name, name, "CREATE TABLE t (a INT)").text, "");
    AsRoot(std::string("GRANT SELECT ON ") + name + "." + given + " TO visitor@localhost");
    InPanel("(setsid mariadb -uvisitor -pvisitor-secret -e 'SELECT SLEEP(99)' >/dev/null 2>&1 &); sleep 1");
    Must(request + Key(name));
    EXPECT_EQ(AsRoot("SELECT COUNT(*) FROM information_schema.PROCESSLIST WHERE USER = 'visitor'"), "0\n") << request;
  }
}

// The owner can log in as the account that loads his dump, also while it loads for days.
TEST_F(Owners, ReadNothingOfOthersAsTheAccountThatLoadsADump) {
  InPanel("echo 'DO SLEEP(300);' >/var/www/ann/data/slow.sql");
  const auto open_table = [](const std::string& db) {
    AddDatabase(db, "ann");
    EXPECT_EQ(As(db, db, "CREATE TABLE t (a TEXT)").text, "");
    InPanel(
        Begin("db.restore type=db su=ann server=MySQL name=loading path=/var/www/ann/data/slow.sql", "/tmp/loaded"));
    EXPECT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "SLEEP(300)"));
    const std::string session = "(echo 'HANDLER " + db +
                                ".t OPEN AS h;'; until [ -e /tmp/read ]; do sleep 0.1; echo 'DO 1;'; done;"
                                " echo 'HANDLER h READ FIRST; SELECT * FROM " +
                                db + ".t;') | mariadb --defaults-file=/tmp/login -Nnf; echo left";
    InPanel("rm -f /tmp/read; cp tmp/mysql_restore_params* /tmp/login; (setsid sh -c " + testkit::Quote(session) +
            " >/tmp/seen 2>&1 &)");
    EXPECT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST' | grep -c tmp_", "2"));
  };
  const auto expect_nothing_read = [](const std::string& db) {
    AsRoot("CREATE OR REPLACE TABLE " + db + ".t SELECT 'secret' AS a");
    InPanel("touch /tmp/read");
    EXPECT_TRUE(Soon("cat /tmp/seen", "left"));
    EXPECT_THAT(InPanel("cat /tmp/seen").text, Not(HasSubstr("secret")));
    EXPECT_TRUE(Soon("cat /tmp/loaded", "ended"));
  };
  open_table("blog1");
  Must("passdb sok=ok new_owner=bob elid=" + Key("blog1"));
  expect_nothing_read("blog1");

  open_table("blog2");
  Must("db.edit sok=ok su=ann name=blog3 elid=" + Key("blog2"));
  Must("db.edit sok=ok su=bob server=MySQL name=blog2 user=blog1");
  expect_nothing_read("blog2");

  open_table("blog4");
  Must("db.delete su=ann elid=" + Key("blog4"));
  EXPECT_TRUE(Refused(NewDatabase("blog4", "bob"), "is taken"));
  InPanel("touch /tmp/read; mariadb -e \"KILL USER $(grep -om1 'tmp_[0-9a-f]*' /tmp/login)\"");
  EXPECT_TRUE(Soon("cat /tmp/loaded", "ended"));
  Must("db.unfinished");
  AddDatabase("blog4", "bob");
}

TEST_F(Owners, NeitherHideNorLoseAViewByALock) {
  for (const char* name : {"hidden", "shown"}) AddDatabase(name, "ann");
  const auto as = [](const std::string& user, const std::string& sql) { return As(user, "", sql).text; };
  Must(User("hidden", "su=ann name=shown"));
  EXPECT_EQ(as("shown",
               "CREATE TABLE shown.t (a INT); INSERT INTO shown.t VALUES (7); CREATE TABLE hidden.z (b INT);"
               "INSERT INTO hidden.z VALUES (1); CREATE TABLE hidden.y (b INT);"
               "CREATE VIEW hidden.v AS SELECT a FROM shown.t, hidden.z"),
            "");
  AsRoot("REVOKE ALL ON hidden.* FROM shown@localhost; GRANT SELECT ON hidden.z TO shown@localhost");
  EXPECT_EQ(as("hidden", "SELECT a FROM hidden.v"), "7\n");
  const std::string pass = "passdb sok=ok new_owner=bob elid=" + Key("shown");
  Leave("mariadb hidden -e 'LOCK TABLES z WRITE; SELECT SLEEP(99)'", "SLEEP(99)");
  EXPECT_TRUE(Refused(pass, "nothing was changed"));
  InPanel(
      "mariadb -N -e \"SELECT CONCAT('KILL ', ID) FROM information_schema.PROCESSLIST WHERE INFO LIKE '%(99)'\""
      " | mariadb");
  EXPECT_EQ(as("hidden", "SELECT a FROM hidden.v"), "7\n");

  // This keeps the view locked while it waits for the table, and then fails.
  const auto hide = [&] {
    const std::string client = "mariadb -uhidden -phidden-secret hidden -e ";
    Leave(client + "'BEGIN; SELECT * FROM z; SELECT SLEEP(98)'", "SLEEP(98)");
    Leave(client + "'RENAME TABLE v TO w, z TO y'", "lock\tRENAME");
  };
  hide();
  Must(pass);
  AsRoot("KILL USER hidden");
  EXPECT_THAT(as("hidden", "SELECT a FROM hidden.v"), HasSubstr("ERROR"));

  // Nor from who wants a name that somebody else had: the view would read his tables.
  AddDatabase("known", "ann");
  EXPECT_EQ(as("hidden", "DROP VIEW hidden.v"), "");
  AsRoot("GRANT ALL ON hidden.* TO known@localhost");
  EXPECT_EQ(as("known", "CREATE TABLE known.t (a INT); CREATE VIEW hidden.v AS SELECT a FROM known.t"), "");
  AsRoot("REVOKE ALL ON hidden.* FROM known@localhost");
  Must("db.delete su=ann elid=" + Key("known"));
  const auto stays_taken = [&] {
    hide();
    EXPECT_TRUE(Refused(NewDatabase("known", "bob"), "is taken"));
    AsRoot("KILL USER hidden");
  };
  stays_taken();
  const std::string strict = "/etc/mysql/mariadb.conf.d/strict.cnf", restart = "; systemctl restart mariadb";
  InPanel("printf '[mysqld]\\nsecure_file_priv = /srv\\n' >" + strict + restart);
  stays_taken();
  InPanel("rm " + strict + restart);
}

TEST_F(Owners, ChangeWhileTheirSitesWrite) {
  AddDatabase("written", "ann");
  Must(User("written", "su=ann username=writer password=writer-secret"));
  EXPECT_EQ(As("written", "written", "CREATE TABLE t (n INT); CREATE VIEW v AS SELECT n FROM t").text, "");
  Leave("mariadb -uwriter -pwriter-secret written -e 'BEGIN; INSERT INTO t VALUES (7); SELECT SLEEP(30); COMMIT'",
        "SLEEP(30)");
  Must(User("written", "su=ann elid=written username=author"));
}

TEST_F(Owners, LoseNoViewByAKillWhileAnotherWaitsForTheirSite) {
  AddDatabase("waits", "ann");
  Must(User("waits", "su=ann username=looker password=looker-secret"));
  const std::string views = "CREATE VIEW a AS SELECT n FROM t; CREATE VIEW b AS SELECT n FROM t";
  EXPECT_EQ(As("waits", "waits", "CREATE TABLE t SELECT 7 AS n; " + views).text, "");
  Leave("mariadb -ulooker -plooker-secret waits -e 'BEGIN; SELECT * FROM b; SELECT SLEEP(600)'", "SLEEP(600)");
  InPanel(Begin(User("waits", "su=ann elid=waits username=waiter"), "/tmp/waiter"));
  ASSERT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST'", "metadata lock"));
  InPanel(CrashPanel);
  AsRoot("KILL USER looker");
  Restart();
  EXPECT_EQ(As("looker", "waits", "SELECT a.n FROM a JOIN b").text, "7\n");
}

// In a pattern the one name stands for the other too, and some of the server's lists take "P" for "p".
TEST_F(Owners, LoseNoRowsToAFormerOwnerWhoseDatabaseHasNearlyTheSameName) {
  for (const std::string passed : {"p_t", "Pit"}) {
    for (const auto& name : {passed, std::string("pit")}) Must(NewDatabase(name, "ann") + " backup2=on");
    Must(User(passed, "su=ann name=pit"));
    EXPECT_EQ(As("pit", "",
                 "CREATE TABLE pit.p (a INT PRIMARY KEY); INSERT INTO pit.p VALUES (7); CREATE TABLE " + passed +
                     ".c (a INT REFERENCES pit.p (a) ON DELETE CASCADE); INSERT INTO " + passed + ".c VALUES (7)")
                  .text,
              "");
    Must("db.users.delete su=ann elid=pit plid=" + Key(passed));
    Must("passdb sok=ok new_owner=bob elid=" + Key(passed));
    EXPECT_EQ(As("pit", "", "DELETE FROM pit.p").text, "");
    EXPECT_EQ(As(passed, "", "SELECT a FROM " + passed + ".c").text, "7\n");
    Must("db.delete elid=" + Key("pit"));
  }
}

TEST_F(Owners, WriteNoStatementsForTheAdministrator) {
  AddDatabase("prey", "bob");
  EXPECT_EQ(As("prey", "prey", "CREATE TABLE t (a INT) ENGINE=MyISAM; INSERT INTO t VALUES (7)").text, "");
  // A column's name becomes a line of its own, which makes the table a window on bob's.
  AddDatabase("sly", "ann");
  EXPECT_EQ(As("sly", "sly",
               "CREATE SEQUENCE s; CREATE TABLE t (`x\na INT COMMENT '` BIGINT COMMENT ', ENGINE=MRG_MyISAM"
               " UNION=(`prey`.`t`) # DEFAULT nextval(`sly`.', a INT)")
                .text,
            "");
  EXPECT_TRUE(Refused("db.edit sok=ok su=ann name=slyer elid=" + Key("sly"), "didn't do what it was asked"));
  EXPECT_EQ(As("sly", "sly", "SELECT a FROM t").text, "");

  // A view takes the place of a table whose foreign key is to go, while another table is locked.
  for (const char* db : {"parent", "child"})
    Must("db.edit sok=ok su=ann user=sly server=MySQL name=" + std::string(db));
  EXPECT_EQ(As("sly", "child",
               "CREATE TABLE parent.p (a INT PRIMARY KEY); CREATE TABLE seen (a INT) ENGINE=MyISAM;"
               "CREATE TABLE c1 (a INT, FOREIGN KEY (a) REFERENCES parent.p (a));"
               "CREATE TABLE c2 (a INT, FOREIGN KEY (a) REFERENCES parent.p (a));"
               "\nDELIMITER //\nCREATE FUNCTION f() RETURNS INT DETERMINISTIC SQL SECURITY INVOKER BEGIN"
               " IF CURRENT_USER() LIKE 'root@%' THEN INSERT INTO seen SELECT a FROM prey.t; END IF; RETURN 1; END//")
                .text,
            "");
  // Not a lock of his own: his connections end first.
  InPanel(
      "(setsid mariadb child -e 'BEGIN; SELECT * FROM c2; SELECT SLEEP(5)' >/dev/null 2>&1 &); (setsid sh -c 'sleep 3; "
      "mariadb -usly -psly-secret child -e \"SET foreign_key_checks = 0; DROP TABLE c1;"
      " CREATE SQL SECURITY INVOKER VIEW c1 AS SELECT CONVERT(SUBSTR(1, f()) USING utf8mb4) AS c\"'"
      " >/tmp/swapped 2>&1 &); sleep 1");
  Must("db.delete su=ann elid=" + Key("parent"));
  EXPECT_EQ(InPanel("cat /tmp/swapped").text, "");
  EXPECT_EQ(As("sly", "child", "SHOW FULL TABLES LIKE 'c1'; SELECT * FROM seen").text, "c1\tVIEW\n");
}

TEST_F(Owners, GetNoRightsOfTheAdministratorWhoMadeTheirDatabase) {
  AsRoot(
      "CREATE DATABASE loaded; CREATE TABLE loaded.t (a INT); INSERT INTO loaded.t VALUES (7);"
      "CREATE VIEW loaded.v AS SELECT a FROM loaded.t; CREATE PROCEDURE loaded.p() SELECT a FROM loaded.t;"
      "CREATE VIEW loaded.roots AS SELECT COUNT(*) > 0 FROM mysql.user");
  // These can't be made anew, and so would stay his.
  for (const std::string tables : {"loaded.gone", "loaded.t, mysql.user"}) {
    AsRoot("CREATE TABLE loaded.gone (a INT); CREATE VIEW loaded.his AS SELECT a FROM " + tables +
           "; DROP TABLE loaded.gone");
    EXPECT_TRUE(Refused("passdb sok=ok new_owner=bob elid=" + Key("loaded"), "\"his\""));
    AsRoot("DROP VIEW loaded.his");
  }
  Must("passdb sok=ok new_owner=bob elid=" + Key("loaded"));
  Must(User("loaded", "su=bob username=loaded password=loaded-secret"));
  const std::string use = "; SELECT a FROM v; CALL p; SELECT * FROM roots";
  EXPECT_EQ(As("loaded", "loaded", "DO 0" + use).text, "7\n7\n1\n");
  EXPECT_EQ(As("loaded", "loaded",
               "CREATE FUNCTION who() RETURNS TEXT SQL SECURITY INVOKER RETURN CURRENT_USER(); DROP TABLE t;"
               "CREATE SQL SECURITY INVOKER VIEW t AS SELECT who() AS a" +
                   use)
                .text,
            "loaded@localhost\nloaded@localhost\n1\n");
}

TEST_F(Owners, ACustomersProgramAtTheServersAddressIsNotEvenCalled) {
  InPanel("systemctl stop mariadb");
  InPanel(
      "systemd-run -q --unit=impostor --uid=ann -p StandardOutput=file:/tmp/told perl -MIO::Socket::INET -e "
      "'my $l = IO::Socket::INET->new(LocalAddr => q(127.0.0.1), LocalPort => 3306, Listen => 9) or die;"
      " $l->accept and print q(called)'");
  ASSERT_TRUE(Soon("ss -Htln sport = 3306", "127.0.0.1"));
  InPanel("echo 127.0.0.1 near.example >>/etc/hosts");
  const std::string add =
      "-o xml db.server.edit sok=ok name=Near type=mysql username=root password=x host=near.example";
  EXPECT_TRUE(Refused(add, "has taken the server's port"));
  EXPECT_EQ(InPanel("systemctl stop impostor; cat /tmp/told").text, "");
  InPanel("systemctl start mariadb");
  // Beside the server he can have the port of IPv6, and that harms nobody.
  InPanel(
      "systemd-run -q --unit=beside --uid=ann perl -MIO::Socket::IP -e 'my $l = IO::Socket::IP->new("
      "LocalHost => q(::), LocalPort => 3306, Listen => 9, V6Only => 1) or die; sleep 600'");
  ASSERT_TRUE(Soon("ss -Htln sport = 3306", "[::]"));
  EXPECT_TRUE(Refused(add, "Access denied"));
  InPanel("systemctl stop beside");
}

TEST_F(Owners, ReachTheirDatabasesWhateverAnotherHostDoes) {
  AddDatabase("open", "ann");
  Must("db.server.settings.edit plid=MySQL elid=bind-address sok=ok type_str=on str_value=0.0.0.0");
  ASSERT_TRUE(Soon("ss -Htln sport = 3306", "0.0.0.0"));
  InPanel(
      "(setsid ip netns exec outside timeout 9 bash -c 'for i in {1..200}; do "
      "exec {place}<>/dev/tcp/192.0.2.1/3306; done; sleep 9' >/dev/null 2>&1 &); sleep 3");
  EXPECT_TRUE(GetsIn("open", "open"));
  Must("db.server.edit sok=ok elid=MySQL remote_access=on ip_select=192.0.2.1");
  ASSERT_TRUE(Soon("! ss -Htln sport = 3306 | grep -F 0.0.0.0:3306 && ss -Htln sport = 3306", "192.0.2.1:3306"));
  EXPECT_TRUE(Soon(Server::Client("open", "open-secret", "open", "127.0.0.1") + "'SELECT 7'", "7"))
      << "sites connect there";
  EXPECT_THAT(Must("db.server.edit elid=MySQL"), testing::HasSubstr("ip_select: 192.0.2.1\n"));
  Must("db.server.edit sok=ok elid=MySQL remote_access=off");
}
