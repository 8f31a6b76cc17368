#include "dbkit.h"

#include <chrono>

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

// A customer lets his developer into one database. The server runs a function while the dump looks at that view.
TEST_F(Dumps, ShowNobodyTheOwnersOtherDatabases) {
  AddFilled("orders");
  AddDatabase("blog", "ann");
  ASSERT_EQ(
      As("blog", "blog",
         "CREATE TABLE seen (n INT) ENGINE=MyISAM;\nDELIMITER //\n"
         "CREATE FUNCTION f() RETURNS INT DETERMINISTIC SQL SECURITY INVOKER BEGIN"
         " DECLARE CONTINUE HANDLER FOR SQLEXCEPTION DO 0; INSERT INTO seen SELECT n FROM orders.t; RETURN 1; END//"
         "\nDELIMITER ;\nCREATE SQL SECURITY INVOKER VIEW v AS SELECT SUBSTR(1, f()) AS a, '`orders`.' AS b")
          .text,
      "");
  Must("db.dump name=blog backuptmpdir=/tmp server=MySQL");
  EXPECT_EQ(AsRoot("SELECT * FROM blog.seen"), "");
}

// "another" comes first, and has no rights in "depot".
TEST_F(Dumps, BringTriggersAndViewsBackWithTheRightsThatTheyHad) {
  AddFilled("depot");
  AddFilled("desk");
  Must(User("desk", "su=ann name=depot"));
  Must(User("desk", "su=ann username=another password=another-secret"));
  ASSERT_EQ(
      As("depot", "desk",
         "CREATE TRIGGER g AFTER INSERT ON t FOR EACH ROW INSERT INTO depot.t (n) VALUES (NEW.n);"
         "CREATE FUNCTION twice(x INT) RETURNS INT RETURN 2 * x; CREATE VIEW v AS SELECT twice(n) AS m FROM depot.t")
          .text,
      "");
  ASSERT_EQ(As("another", "desk", "CREATE PROCEDURE p() SELECT n FROM depot.t").text, "");
  Must("db.dump name=desk backuptmpdir=/tmp server=MySQL");
  Must(Restore("desk", InPanel("cat /tmp/desk.sql").text));
  EXPECT_EQ(As("another", "desk", "INSERT INTO t (n) VALUES (8); SELECT m FROM v").text, "14\n16\n");
  EXPECT_THAT(As("another", "desk", "CALL p()").text, HasSubstr("denied"));
  Must(Restore("desk", InPanel("grep -v '^-- Definer' /tmp/desk.sql").text));
  EXPECT_EQ(As("another", "desk", "INSERT INTO t (n) VALUES (8)").text, "") << "older dumps don't name them";
  AsRoot("DROP VIEW desk.v; GRANT SELECT ON *.* TO another@localhost");
  for (const std::string view : {"SELECT a.n FROM depot.t a", "SELECT n FROM depot.t"}) {
    AsRoot("CREATE OR REPLACE DEFINER=another@localhost SQL SECURITY INVOKER VIEW desk.w AS " + view);
    Must("db.dump name=desk backuptmpdir=/tmp server=MySQL");
    EXPECT_THAT(InPanel("cat /tmp/desk.sql").text, HasSubstr("VIEW `w` AS select")) << view;
    AsRoot("REVOKE SELECT ON *.* FROM another@localhost");
  }
}

TEST_F(Dumps, AreMadeAndLoadedByMariaDb11WhichHasOtherNamesForItsPrograms) {
  AddFilled("later");
  InPanel("mkdir /tmp/names && mv /usr/bin/mysql{,dump,check} /tmp/names");
  Must("db.dump name=later server=MySQL backuptmpdir=" + home);
  AsRoot("DELETE FROM later.t");
  Must("db.restore type=db su=ann server=MySQL name=later path=" + home + "/later.sql");
  EXPECT_EQ(Number("later"), "7\n");
  InPanel("mv /tmp/names/* /usr/bin");
}

TEST_F(Dumps, HoldWhatASiteEmptiesDropsOrRenamesMeanwhile) {
  AddFilled("busy");
  AsRoot(
      "CREATE TABLE busy.a SELECT REPEAT('x', 100000) AS x FROM busy.seq_1_to_20; CREATE TABLE busy.gone (n INT);"
      " CREATE TABLE busy.old SELECT 5 AS n; CREATE TABLE busy.price SELECT 6 AS n; CREATE TABLE busy.fresh (n INT);"
      " DO SLEEP(1)");  // the server tells the second in which a table was made
  // It can't write more of the first table until the site has changed the others.
  InPanel(
      "printf '%s\\n' '#!/bin/bash' 'set -o pipefail' 'mysqldump \"$@\" | { head -c 200000;'"
      " 'mariadb -e \"TRUNCATE busy.t; INSERT INTO busy.t (n) VALUES (8); DROP TABLE IF EXISTS busy.gone;'"
      " 'ALTER TABLE IF EXISTS busy.old RENAME busy.new; INSERT INTO busy.fresh VALUES (9);'"
      " 'RENAME TABLE busy.price TO busy.past, busy.fresh TO busy.price; DROP TABLE busy.past\" 2>/dev/null; cat; }'"
      " >/tmp/program && chmod +x /tmp/program");
  Must("pathlist.edit sok=ok elid=mysqldump value=/tmp/program");
  Must("db.dump name=busy server=MySQL backuptmpdir=" + home);
  Must("pathlist.edit sok=ok elid=mysqldump value=");
  AsRoot("DROP TABLE busy.t, busy.new, busy.price");
  Must("db.restore type=db su=ann server=MySQL name=busy path=" + home + "/busy.sql");
  EXPECT_EQ(Number("busy"), "8\n");
  EXPECT_EQ(AsRoot("SELECT COUNT(*) FROM busy.a"), "20\n");
  EXPECT_EQ(AsRoot("SELECT n FROM busy.new; SELECT n FROM busy.price"), "5\n9\n");
}

/// Of large databases the tables are checked for minutes. Many administrators have the server end idle connections
/// meanwhile, and a site may begin to fill a table.
TEST_F(Dumps, AreWholeAfterALongCheck) {
  AddFilled("checked_long");
  InPanel(
      "printf '%s\\n' '#!/bin/sh' 'mysqlcheck \"$@\"' '(mariadb checked_long -e \"LOCK TABLES t WRITE; DELETE FROM t;"
      " DO SLEEP(5); INSERT INTO t (n) VALUES (8)\" &) >/dev/null 2>&1; sleep 3' >/tmp/program && chmod +x "
      "/tmp/program");
  Must("pathlist.edit sok=ok elid=mysqlcheck value=/tmp/program");
  AsRoot("SET GLOBAL wait_timeout = 1");
  Must("db.dump name=checked_long backuptmpdir=/tmp server=MySQL");
  AsRoot("SET GLOBAL wait_timeout = 28800");
  Must("pathlist.edit sok=ok elid=mysqlcheck value=");
  EXPECT_THAT(InPanel("cat /tmp/checked_long.sql").text, HasSubstr("(8,NULL)"));
}

TEST_F(Dumps, TextsWithoutAnEndCostOnlyTheirOwnerHisDump) {
  for (const std::string kind : {"PROCEDURE ?()", "VIEW ? AS"}) {
    AddDatabase("wordy", "bob");
    for (char name = 'a'; name <= 'j'; ++name) {
      std::string start = "EXECUTE IMMEDIATE CONCAT('CREATE " + kind;
      start[start.find('?')] = name;
      ASSERT_EQ(As("wordy", "wordy", start + " SELECT ''', REPEAT('x', 7000000), ''' AS a')").code, 0);
    }
    EXPECT_TRUE(Refused("db.dump name=wordy backuptmpdir=/tmp server=MySQL", "longer than 64 MB"));
    Must("db.delete elid=" + Key("wordy"));
  }
}

TEST_F(Dumps, BringBackTablesThatOnlyOlderServersMadeAndLargeFiles) {
  AddFilled("wide");
  AsRoot("CREATE TABLE wide.files SELECT REPEAT(CHAR(0), 15000000) AS file");
  AsRoot(
      "SET innodb_strict_mode = OFF, check_constraint_checks = OFF; USE wide; CREATE TABLE w (n INT CHECK (n < 8))"
      " CHARSET utf8mb4;"
      " SELECT CONCAT('ALTER TABLE w ADD (', GROUP_CONCAT('c', seq, ' VARCHAR(63)'), ')') INTO @sql FROM seq_1_to_45;"
      " PREPARE widen FROM @sql; EXECUTE widen; INSERT INTO w (n) VALUES (8)");
  Must("db.dump name=wide server=MySQL backuptmpdir=" + home);
  Must("db.restore type=db su=ann server=MySQL name=wide path=" + home + "/wide.sql");
  EXPECT_EQ(AsRoot("SELECT n FROM wide.w; SELECT LENGTH(file) FROM wide.files"), "8\n15000000\n");
}

/// Each view names the next one, if only in a string, and the last one's table has gone.
TEST_F(Dumps, AreSoonMadeOfManyViews) {
  AddDatabase("chain", "bob");
  const std::string client = " | mariadb -uchain -pchain-secret chain 2>&1";
  EXPECT_EQ(InPanel("(for i in $(seq 1001 1999); do"
                    " echo \"CREATE VIEW v$i AS SELECT '\\`chain\\`.\\`v$((i + 1))\\`' AS a;\"; done;"
                    " echo 'CREATE TABLE t (a INT); CREATE VIEW v2000 AS SELECT a FROM t; DROP TABLE t')" +
                    client)
                .text,
            "");
  const auto begin = std::chrono::steady_clock::now();
  Must("db.dump name=chain backuptmpdir=/tmp server=MySQL");
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(30));
  EXPECT_EQ(InPanel("grep -c 'Left out' /tmp/chain.sql").text, "1000\n");
}

TEST_F(Dumps, OfMySql8AreLoadedWithTheNearestCollation) {
  const std::string name = "utf8mb4_0900_ai_ci";
  // Rows of a unique column, which other collations take for the same.
  Must(Restore("eight",
               "CREATE DATABASE `its_old_name` DEFAULT CHARSET utf8mb4; USE `its_old_name`;"
               "SET @MYSQLDUMP_TEMP_LOG_BIN = @@SESSION.SQL_LOG_BIN; SET @@SESSION.SQL_LOG_BIN= 0;"
               "SET @@GLOBAL.GTID_PURGED=/*!80000 '+'*/ '3E11FA47-71CA-11E1-9E33-C80AA9429562:1-5';"
               "CREATE TABLE t (a VARCHAR(30) COLLATE " +
                   name + " UNIQUE) DEFAULT CHARSET=utf8mb4 COLLATE=" + name + "; INSERT INTO t VALUES ('" + name +
                   "'), ('😀'), ('😁'), ('b'), ('b ');"));
  EXPECT_EQ(AsRoot("SELECT a FROM eight.t WHERE a LIKE 'utf%'; CREATE TABLE eight.later (a VARCHAR(30));"
                   "SELECT COUNT(*) FROM eight.t JOIN eight.later USING (a)"),
            name + "\n0\n");
}

TEST_F(Dumps, ADatabaseComesBackThoughAStrangerHadRightsOnIt) {
  AddUser("gil", "limit_db=2 limit_db_users=2");
  AddDatabase("host", "gil");
  AsRoot("CREATE USER agent IDENTIFIED BY 'agent-secret'; GRANT SELECT ON host.* TO agent");
  Must("backup2.metadata command=dump user=gil filename=tmp/gil.xml");
  Must("db.delete elid=" + Key("host"));
  AsRoot("DROP USER agent");
  Must("backup2.metadata command=restore report_owner=root user=gil filename=tmp/gil.xml");
  EXPECT_TRUE(GetsIn("host", "host")) << InPanel("cat tmp/gil.xml").text;
  EXPECT_EQ(AsRoot("SELECT User FROM mysql.user WHERE User = 'agent'"), "");
}

TEST_F(Dumps, TheTriggersOutlastAKillWhileTheOldDatabaseIsPutAside) {
  AddFilled("fired");
  ASSERT_EQ(As("fired", "fired", "CREATE TRIGGER twice BEFORE INSERT ON t FOR EACH ROW SET NEW.n = 2 * NEW.n").code, 0);
  StartEndlessRestore("fired");
  InPanel(CrashPanel);
  const auto name = [](const std::string& sql) { return AsRoot(sql).substr(0, AsRoot(sql).find('\n')); };
  const std::string aside = name("SHOW DATABASES LIKE 'backup%'");
  // As it is just before the tables move. The panel may also have been measuring a database.
  AsRoot("DROP TRIGGER " + aside + ".twice; RENAME TABLE " + aside + ".t TO fired.t");
  InPanel(
      "mariadb -N -e \"SELECT CONCAT('KILL USER ', User, '@localhost; DROP USER ', User, '@localhost;')"
      " FROM mysql.user WHERE User LIKE 'tmp%'\" | mariadb");
  Restart();
  EXPECT_THAT(AsRoot("SHOW TRIGGERS IN fired"), HasSubstr("twice"));
  ExpectNoLeftovers();

  // An undo that fails at a locked table takes the loader along all the same.
  AsRoot("CREATE DATABASE backup0; CREATE TABLE backup0.t SELECT 6 AS n");
  InPanel("echo 'database_restore 1%2Ffired aside=backup0 loader=tmp_0 failed=on' >var/unfinished/1");
  Must("db.unfinished");
  EXPECT_EQ(AsRoot("SELECT n FROM fired.t"), "6\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, GiveTriggersToWhoMayDoMost) {
  AddDatabase("stock", "ann");
  Must(User("stock", "su=ann username=aid password=aid-secret select=on trigger=on"));
  As("stock", "stock",
     "CREATE TABLE t (n INT); CREATE TABLE l (n INT); CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW DELETE FROM l;"
     " CREATE VIEW v AS SELECT * FROM t; CREATE PROCEDURE p() SELECT * FROM v");
  // As guides advise it once a shop is set up.
  Must(User("stock", "su=ann elid=stock create=off create_view=off create_routine=off"));
  const std::string home = "/var/www/ann/data";
  Must("db.dump server=MySQL name=stock backuptmpdir=" + home);
  Must("db.restore type=db su=ann server=MySQL name=stock path=" + home + "/stock.sql");
  EXPECT_EQ(As("stock", "stock", "INSERT INTO t VALUES (1); CALL p()").text, "1\n");
}

TEST_F(Dumps, ADatabaseIsWholeAgainAfterAKillWhileItIsRenamed) {
  AddFilled("halved");
  ASSERT_EQ(As("halved", "halved", "CREATE VIEW v AS SELECT n FROM t").code, 0);
  for (const std::string note :
       {"database_rename 1%2Fhalved to=backup1", "database_restore 1%2Fhalved aside=backup1 loader=tmp_1"}) {
    AsRoot(
        "CREATE DATABASE backup1; RENAME TABLE halved.t TO backup1.t;"
        " UPDATE mysql.db SET Db = 'backup1' WHERE Db = 'halved'; FLUSH PRIVILEGES");
    InPanel("echo '" + note + "' >var/unfinished/1");
    // Else whoever tries again gives the empty one another name, and nobody finds the tables any more.
    EXPECT_TRUE(Refused("db.edit sok=ok name=again elid=" + Key("halved"), "is being changed"));
    Must("db.unfinished");
    EXPECT_EQ(As("halved", "halved", "SELECT n FROM v").text, "7\n") << note;
    ExpectNoLeftovers();
  }
}

TEST_F(Dumps, AreLoadedThoughAProgramNeverEndsItsTransaction) {
  AddFilled("idle");
  Leave("mariadb -uidle -pidle-secret idle -e 'BEGIN; SELECT * FROM t; SELECT SLEEP(600)'", "SLEEP(600)");
  EXPECT_EQ(InPanel("timeout 30 sbin/axoctl -m panvera " + Restore("idle", "CREATE TABLE t SELECT 8 AS n;")).text, "");
  EXPECT_EQ(Number("idle"), "8\n");
}

TEST_F(Dumps, TwoAreLoadedAtOnce) {
  for (const char* name : {"twin1", "twin2"}) AddFilled(name);
  const auto load = [](const std::string& name, int seconds) {
    const std::string file = home + "/" + name + ".sql", wait = "SLEEP(" + std::to_string(seconds) + ")";
    InPanel("echo 'CREATE TABLE t SELECT 8 AS n; DO " + wait + ";' >" + file);
    Leave("sbin/axoctl -m panvera db.restore type=db su=ann server=MySQL name=" + name + " path=" + file, wait);
  };
  load("twin1", 4);
  load("twin2", 12);
  EXPECT_TRUE(Soon("mariadb -e 'SHOW PROCESSLIST' | grep -c SLEEP", "1"));
  InPanel("sleep 2");
  EXPECT_EQ(AsRoot("SELECT COUNT(*) FROM information_schema.SCHEMATA WHERE SCHEMA_NAME LIKE 'backup%'"), "1\n");
  EXPECT_TRUE(Soon("! mariadb -e 'SHOW PROCESSLIST' | grep SLEEP"));
  InPanel("sleep 1");
  for (const char* name : {"twin1", "twin2"}) EXPECT_EQ(Number(name), "8\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, AreMadeAndLoadedOnAServerThatChecksPasswords) {
  AddFilled("checked");
  AddUser("ivy", "limit_db=1 limit_db_users=1");
  AddDatabase("weak", "ivy");
  AsRoot("INSTALL SONAME 'simple_password_check'");
  EXPECT_THAT(AsRoot("SELECT @@strict_password_validation"), HasSubstr("1"));
  Must("db.dump name=checked backuptmpdir=/tmp server=MySQL");
  As("checked", "checked", "DELETE FROM t");
  Must(Restore("checked", InPanel("cat /tmp/checked.sql").text));
  // A backup can hold a password that the server takes no longer.
  Must("backup2.metadata command=dump user=ivy filename=tmp/ivy.xml");
  Must("db.delete elid=" + Key("weak"));
  Must("backup2.metadata command=restore report_owner=root user=ivy filename=tmp/ivy.xml");
  EXPECT_THAT(Must("db su=ivy"), HasSubstr("weak"));
  AsRoot("UNINSTALL SONAME 'simple_password_check'");
  EXPECT_EQ(Number("checked"), "7\n");
}

TEST_F(Dumps, BringBackViewsOfAllThatTheOwnerMayRead) {
  AddFilled("front");
  Must("db.edit sok=ok su=ann name=store user=front server=MySQL");
  AddDatabase("near", "bob");
  AsRoot("CREATE TABLE near.t (n INT); INSERT INTO near.t VALUES (5); GRANT SELECT ON near.* TO front@localhost");
  ASSERT_EQ(As("front", "front",
               "CREATE FUNCTION store.twice(x INT) RETURNS INT RETURN 2 * x; CREATE TABLE gone (n INT);"
               "CREATE SQL SECURITY INVOKER VIEW v AS SELECT store.twice(n) AS m FROM near.t;"
               "CREATE VIEW w AS SELECT * FROM near.t; CREATE VIEW broken AS SELECT * FROM gone; DROP TABLE gone")
                .code,
            0);
  AsRoot(
      "CREATE VIEW front.roots AS SELECT User FROM mysql.user; CREATE VIEW front.users AS SELECT * FROM front.roots");
  Must("db.dump name=front backuptmpdir=/tmp server=MySQL");
  const std::string dump = InPanel("cat /tmp/front.sql").text;
  for (const char* lost : {"broken", "roots", "users"})
    EXPECT_THAT(dump, HasSubstr("not the owner's: VIEW `" + std::string(lost) + "`"));
  EXPECT_TRUE(Refused(Restore("front", dump), "\"roots\" can't be created again"));
  Must(User("front", "elid=front username=face password=face-secret"));
  EXPECT_NE(AsRoot("SELECT * FROM front.users JOIN front.v"), "");
  Must(User("front", "elid=face username=front password=front-secret"));
  AsRoot("DROP VIEW front.v, front.roots, front.users");
  Must(Restore("front", dump));
  EXPECT_EQ(As("front", "front", "SELECT m, w.n FROM v JOIN w").text, "10\t5\n");
  Must("db.edit sok=ok elid=" + Key("front") + " name=shopfront");
  EXPECT_EQ(As("front", "shopfront", "SELECT m, w.n FROM v JOIN w").text, "10\t5\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, SequencesGiveDefaultsAfterARenamingAndARestore) {
  AddFilled("counted");
  ASSERT_EQ(As("counted", "counted", "CREATE SEQUENCE s; ALTER TABLE t ADD id INT DEFAULT NEXTVAL(s)").code, 0);
  Must("db.edit sok=ok elid=" + Key("counted") + " name=numbered");
  EXPECT_EQ(As("counted", "numbered", "INSERT INTO t (n) VALUES (8)").text, "");
  Must("db.dump name=numbered backuptmpdir=/tmp server=MySQL");
  Must(Restore("numbered", InPanel("cat /tmp/numbered.sql").text));
  EXPECT_EQ(As("counted", "numbered", "INSERT INTO t (n) VALUES (9); SELECT COUNT(DISTINCT id) FROM t").text, "3\n");
}

TEST_F(Dumps, HoldPackagesWhichAreNoStatementsInOtherModes) {
  AddFilled("packed");
  ASSERT_EQ(As("packed", "packed",
               "SET sql_mode = ORACLE;\nDELIMITER //\nCREATE PACKAGE p AS FUNCTION f RETURN INT; END//\n"
               "CREATE PACKAGE BODY p AS FUNCTION f RETURN INT AS BEGIN RETURN 3; END; END//")
                .text,
            "");
  Must("db.dump name=packed backuptmpdir=/tmp server=MySQL");
  Must(Restore("packed", InPanel("cat /tmp/packed.sql").text));
  EXPECT_EQ(As("packed", "packed", "SET sql_mode = ORACLE; SELECT p.f()").text, "3\n");
}

/// An ordinary account there may name no other definer, and MySQL 8 has no such mode.
TEST_F(Dumps, AreLoadedByOtherHosters) {
  AddFilled("leaves");
  ASSERT_EQ(
      As("leaves", "leaves",
         "CREATE TABLE z (n INT); CREATE VIEW v AS SELECT n FROM z; CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO DO 0;"
         " CREATE TRIGGER g AFTER INSERT ON t FOR EACH ROW INSERT INTO z VALUES (NEW.n)")
          .text,
      "");
  Must("db.dump name=leaves backuptmpdir=/tmp server=MySQL");
  AddDatabase("there", "bob");
  EXPECT_EQ(InPanel("grep NO_AUTO_CREATE_USER /tmp/leaves.sql;"
                    " mariadb --no-defaults -u there -pthere-secret there </tmp/leaves.sql 2>&1")
                .text,
            "");
  EXPECT_EQ(As("there", "there", "INSERT INTO t (n) VALUES (8); SELECT n FROM v; SHOW EVENTS").text.substr(0, 10),
            "8\nthere\te\t");
}

/// For the server its text is a comment, and for the client a command.
TEST_F(Dumps, RunNothingOfACustomersAsWhoeverLoadsThemByHand) {
  AddFilled("trap");
  ASSERT_EQ(As("trap", "trap",
               "EXECUTE IMMEDIATE CONCAT('CREATE FUNCTION f() RETURNS INT BEGIN --', CHAR(1, 32, 92 USING latin1),"
               " '! touch /tmp/ran', CHAR(10), 'RETURN 1; END'); CREATE VIEW v AS SELECT 1 AS n")
                .text,
            "");
  Must("db.dump name=trap backuptmpdir=/tmp server=MySQL");
  const std::string load = " trap </tmp/trap.sql 2>&1; ls /tmp/ran";
  EXPECT_THAT(InPanel("mariadb --no-defaults -u trap -ptrap-secret" + load).text,
              AllOf(HasSubstr("sandbox"), HasSubstr("cannot access")));
  // It would have root's rights, whoever calls it.
  EXPECT_THAT(InPanel("mariadb" + load).text,
              HasSubstr("PROCEDURE mysql.Load this dump as a user of the database, not as root"));
  InPanel("mariadb trap -e 'source /tmp/trap.sql'");  // goes on after errors
  EXPECT_EQ(AsRoot("SELECT DEFINER FROM information_schema.VIEWS WHERE TABLE_SCHEMA = 'trap'"), "trap@localhost\n");
}

TEST_F(Dumps, HoldTheHistoryOfVersionedTables) {
  AddFilled("past");
  ASSERT_EQ(As("past", "past", "ALTER TABLE t ADD SYSTEM VERSIONING; UPDATE t SET n = 8").text, "");
  const std::string all = "SELECT n, row_start, row_end FROM t FOR SYSTEM_TIME ALL ORDER BY n";
  const std::string history = As("past", "past", all).text;
  const auto restore = [] {
    Must("db.dump name=past backuptmpdir=/tmp server=MySQL");
    Must(Restore("past", InPanel("cat /tmp/past.sql").text));
  };
  restore();
  EXPECT_EQ(As("past", "past", all).text, history);
  EXPECT_EQ(As("past", "past",
               "CREATE TABLE by_transaction (a INT, s BIGINT UNSIGNED GENERATED ALWAYS AS ROW START,"
               " e BIGINT UNSIGNED GENERATED ALWAYS AS ROW END, PERIOD FOR SYSTEM_TIME (s, e)) WITH SYSTEM VERSIONING")
                .text,
            "");
  restore();
  EXPECT_EQ(Number("past"), "8\n");
}

TEST_F(Dumps, RunSideBySideThoughADefinerIsMissingInBoth) {
  AsRoot("CREATE USER ghost@localhost; GRANT ALL ON *.* TO ghost@localhost");
  for (const std::string db : {"left", "right"}) {
    AddFilled(db);
    AsRoot("USE `" + db +
           "`; CREATE DEFINER=ghost@localhost FUNCTION f(x INT) RETURNS INT RETURN x;"
           "CREATE DEFINER=ghost@localhost VIEW v AS SELECT f(n) AS n FROM t");
  }
  AsRoot("DROP USER ghost@localhost");
  InPanel(
      "printf '%s\\n' '#!/bin/sh' 'case \"$*\" in *left) sleep 3 ;; esac' 'exec mysqldump \"$@\"' >/tmp/program"
      " && chmod +x /tmp/program");
  Must("pathlist.edit sok=ok elid=mysqldump value=/tmp/program");
  const std::string dump = "db.dump backuptmpdir=/tmp server=MySQL name=";
  InPanel("(setsid sbin/axoctl -m panvera " + dump + "left >/tmp/said 2>&1 &); sleep 1");
  Must(dump + "right");
  EXPECT_TRUE(Soon("grep -q . /tmp/said"));
  EXPECT_EQ(InPanel("cat /tmp/said").text, "path: /tmp/left.sql\n");
  Must("pathlist.edit sok=ok elid=mysqldump value=");
  EXPECT_FALSE(Has("ghost"));
}
