/*
 * Drives a panel's database commands against a live MariaDB server and checks what the server then
 * holds and allows. A test sends commands through Do, or through Refused where they must fail, and
 * then looks from the other side: with the mariadb client as root, as a customer or from another
 * address, or with shell commands in the panel's system. MakeShop and ExpectShop form a pair: one
 * fills a database with each kind of object, the other uses them all after a rename, dump or undo.
 * The tests change configuration files, restart the server and reuse names, so several of them end
 * by putting things back.
 */
#include <database/tests/driver_fixture.h>

using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

class MariaDb : public DriverTest {
 protected:
  static void SetUpTestSuite() { Prepare("mysql"); }

  // -N leaves out the column names, so the expected texts hold bare rows with tabs between the
  // fields. The client stops at the first error and its message lands in the text too: an empty
  // result means that each statement worked and none returned a row. Only the SQL is quoted for
  // the shell, so user and password must be plain words.
  static std::string As(const std::string& user, const std::string& sql, const std::string& password = "pw") {
    return InPanel("mariadb -N --default-character-set=utf8mb4 -u" + user + " -p" + password + " -e " + Quote(sql))
        .text;
  }
  static std::string Root(const std::string& sql) { return As("root", sql); }
  // Connects over TCP, so the server picks the account by the client's address and not by
  // localhost. The grants below treat that client as 192.0.2.2.
  static std::string FromOutside(const std::string& user, const std::string& sql) {
    return InPanel(Outside + "mariadb -N -h192.0.2.1 -u" + user + " -ppw -e " + Quote(sql)).text;
  }
  // A snapshot for comparing before and after. The sorting makes equal states give equal text. It
  // covers names, rights and accounts with their password hashes, but no tables or rows;
  // ExpectShop is there for these.
  static std::string State() {
    return Root("SHOW DATABASES; SELECT * FROM mysql.db ORDER BY 1, 2, 3; SELECT * FROM mysql.user ORDER BY 1, 2");
  }

  /// Has the server say that it is of that version. With "" it tells the truth.
  static void Pretend(const std::string& version) {
    const std::string file = "/etc/mysql/mariadb.conf.d/99-version.cnf";
    InPanel(version.empty() ? "rm -f " + file : "printf '[mysqld]\nversion=" + version + "\n' >" + file);
    // reset-failed clears the starts that systemd counts against its limit, or it would refuse one
    // at some point. A failed ASSERT leaves only this function; the calling test goes on.
    ASSERT_EQ(InPanel("systemctl reset-failed mariadb; systemctl restart mariadb").code, 0);  // it restarts often here
  }
  static inline const std::string Older = "10.4.12-MariaDB";  // lets only administrators name a view's definer

  // The objects lean on each other: v reads z, z reads t and calls one(), and the trigger on t
  // writes to log. The final INSERT fires it once, so log starts with one row of 4, the length of
  // "it's". The text stored in t looks like a definer clause, so anything that rewrites definers
  // must leave data alone. Names go in unquoted and must be plain words.
  static void MakeShop(const std::string& db, const std::string& user) {
    Do("create " + db + " latin1; user " + user + " pw; grant " + db + " " + user + " all");
    ASSERT_EQ(As(user, "USE " + db +
                           "; CREATE TABLE t (a text) CHARSET utf8mb4; CREATE TABLE log (n int);"
                           "CREATE FUNCTION one() RETURNS int RETURN 1;"
                           "CREATE VIEW z AS SELECT a, " +
                           db +
                           ".one() AS n FROM t; CREATE VIEW v AS SELECT * FROM z;"
                           "CREATE TRIGGER " +
                           db + ".tr AFTER INSERT ON " + db +
                           ".t FOR EACH ROW INSERT INTO log VALUES (length('it''s'));"
                           "CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO DELETE FROM log;"
                           "INSERT INTO t VALUES ('😀 CREATE DEFINER=`a`@`b`')"),
              "");
  }
  /// Uses every kind of object.
  static void ExpectShop(const std::string& db, const std::string& user) {
    // The INSERT fires the trigger a second time, so the sum is 4 + 4 = 8; with the trigger lost
    // it would stay 4. ROLLBACK takes both new rows back, which lets a test call this repeatedly
    // and still get 8.
    EXPECT_EQ(As(user, "USE " + db +
                           "; BEGIN; SELECT * FROM v; INSERT INTO t VALUES (''); SELECT sum(n) FROM log;"
                           "SELECT definer FROM information_schema.events WHERE event_schema = database(); ROLLBACK"),
              "😀 CREATE DEFINER=`a`@`b`\t1\n8\n" + user + "@localhost\n");
  }
};

TEST_F(MariaDb, SettingsChangeAndARefusedOneLeavesTheServerRunning) {
  const std::string show = "cat /etc/mysql/mariadb.conf.d/50-server.cnf";
  // The dot matches the opening bracket and & puts the header back, so the new line lands right
  // below it. With loose_, a server that doesn't know the setting only warns. 86400 seconds are
  // one day, so the 3 expected below can't come from this line.
  InPanel("sed -i 's/^.mysqld]/&\\nloose_binlog_expire_logs_seconds = 86400/' /etc/mysql/mariadb.conf.d/50-server.cnf");
  Do("set bind-address *");
  EXPECT_THAT(Do("set expire-logs-days 3"), HasSubstr("[]"));
  // Only the start is compared, as newer servers print this value with decimals.
  EXPECT_THAT(Root("SELECT @@expire_logs_days"), testing::StartsWith("3"));
  EXPECT_THAT(Do("param bind-address"), HasSubstr("[*/"));
  const std::string before = InPanel(show).text;
  EXPECT_THAT(before, Not(AnyOf(HasSubstr("expire-logs-days"), HasSubstr("binlog_expire"))));

  // Two ways to fail: a value with which the restart goes wrong, and a good change undone because
  // a later command of the same request fails. After both, the file must be the same to the byte
  // and the server must still answer with 3.
  EXPECT_THAT(Refused("set sql-mode nonsense"), HasSubstr("\"restart_settings\""));
  Refused("unset expire-logs-days; fail");
  EXPECT_EQ(InPanel(show).text, before);
  EXPECT_THAT(Root("SELECT @@expire_logs_days"), testing::StartsWith("3"));

  InPanel("sed -i 's/^.mysqld]/[mariadbd]/' /etc/mysql/mariadb.conf.d/50-server.cnf");  // as MariaDB 11 has it
  Do("set expire-logs-days 4");
  EXPECT_THAT(Root("SELECT @@expire_logs_days"), testing::StartsWith("4"));
  EXPECT_THAT(Do("param bind-address"), HasSubstr("[*/"));
}

TEST_F(MariaDb, ListensWhereItsSettingsSayThoughDebianHasSystemdListen) {
  Do("set bind-address 127.0.0.1");
  // systemd won't start a socket unit while its service runs, hence the stop first. From then on
  // systemd holds the port and hands it to the daemon, whatever bind-address says; the ASSERT
  // makes sure of that starting point.
  InPanel("systemctl stop mariadb; systemctl enable --now mariadb.socket; systemctl start mariadb");
  ASSERT_THAT(InPanel("ss -Htln sport = 3306").text, HasSubstr("*:3306"));
  InPanel("etc/features/panvera-pkg-mysql.sh on");
  EXPECT_THAT(InPanel("ss -Htln sport = 3306").text, HasSubstr(" 127.0.0.1:3306"));
  // A zone given by name works only once the server's time zone tables are filled; otherwise this
  // prints an error.
  EXPECT_EQ(Root("SET time_zone = 'Europe/Berlin'"), "");  // as sites do
}

TEST_F(MariaDb, NobodysRegularExpressionEndsIt) {
  // Group 1 takes all four letters and \K moves the start of the match to 4, but it is called
  // within a lookahead, so the end stays at 0. End minus start would be -4; the server has to
  // report an empty match instead. The backslash is doubled because SQL strips one from a literal.
  EXPECT_EQ(Root(R"(SELECT LENGTH(REGEXP_SUBSTR('aaaa', '(?=(?1))(?(DEFINE)(a+\\K))')))"), "0\n");
}

// Forums have people open them when it doesn't start.
TEST_F(MariaDb, ItsFilesAreClosedToCustomersAgain) {
  for (const std::string next : {"etc/features/panvera-pkg-mysql.sh on", "systemctl restart mariadb"}) {
    // The link tests that closing the folder again doesn't follow it: /srv/roots must keep its
    // 755. It is removed before the check, so the second round can make it anew.
    InPanel("mkdir -p /srv/roots; chmod -R 777 /var/lib/mysql; ln -s /srv/roots /var/lib/mysql/link; " + next);
    // The data folder itself loses just the write permission for others, 777 to 775. That leaves
    // it open to reading, so what lies inside is tested by itself.
    EXPECT_EQ(InPanel("rm /var/lib/mysql/link; stat -c %a /var/lib/mysql /srv/roots").text, "775\n755\n") << next;
    for (const std::string file : {"mysql", "ib_logfile0"})
      EXPECT_NE(InPanel("runuser -u nobody -- test -r /var/lib/mysql/" + file).code, 0) << next << file;
    EXPECT_EQ(Root("SELECT 1"), "1\n");
  }
}

TEST_F(MariaDb, NoQueryShowsWhatOthersHaveLeftInItsMemory) {
  // Leaves 600,000 recognisable bytes in the server's memory for the next query to come across.
  Root("SELECT REPEAT('secret', 100000)");
  // Its first name begins 3,000 bytes too late. What the server makes of it has a gap there.
  const std::string crafted = "CONCAT(x'040100B90BB80B0300', REPEAT(x'00', 3000), 'a', x'2176')";
  // REPLACE removes the zero bytes, so a gap filled with zeros adds nothing to the 12. Any
  // leftover text in it would raise the count.
  EXPECT_EQ(Root("SELECT LENGTH(REPLACE(COLUMN_ADD(" + crafted + ", 'b', 2), x'00', ''))"), "12\n");
}

// Many raise that setting as a tuning script advises. Most of such a table stays empty.
TEST_F(MariaDb, AQueryTakesOnlyTheMemoryThatItUses) {
  // VmHWM is the peak of resident memory and only rises while a process lives. Without a new
  // process, an earlier test's peak could hide what these queries take.
  InPanel("systemctl reset-failed mariadb; systemctl restart mariadb");
  const auto most = [] {
    return std::stoi(InPanel("awk '/VmHWM/ { print $2 }' /proc/$(cat /run/mysqld/mysqld.pid)/status").text);
  };
  const int before = most();
  std::string sql = "USE mysql; SET tmp_table_size = 268435456, max_heap_table_size = 268435456";
  // Each query has just ten groups, 0 to 9 with 10 rows apiece, while its table may grow to 256
  // MiB. The limit of 10,000 KB for all four fails if even one table is filled in advance.
  for (int i = 0; i < 4; ++i) sql += "; SELECT seq % 10 AS n, COUNT(*) FROM seq_1_to_100 GROUP BY n";
  EXPECT_THAT(Root(sql), HasSubstr("9\t10\n"));
  EXPECT_LT(most() - before, 10000) << "KB";
}

// Sites and programs from before the panel log in by it.
TEST_F(MariaDb, RootKeepsThePasswordThatHeHadBeforeThePanel) {
  const std::string own = "mysql_native_password USING PASSWORD(\"own\")";
  for (const std::string& way : {std::string("unix_socket"), own, own + " OR unix_socket"}) {
    InPanel("mariadb -e 'ALTER USER root@localhost IDENTIFIED VIA " + way + "'");
    EXPECT_EQ(InPanel("echo new | etc/features/panvera-pkg-mysql.sh password").code, 0) << way;
    // Root sends "pw", which is neither "own" nor "new", so getting in takes the log-in by the
    // socket, also where only a password was set just before.
    EXPECT_EQ(Root("SELECT 1"), "1\n") << way;
  }
  // The socket doesn't accept nobody as root, so here the old password itself must still work.
  EXPECT_EQ(InPanel("runuser -u nobody -- mariadb -uroot -pown -Ne 'SELECT 1'").text, "1\n");
}

TEST_F(MariaDb, AUserDoesWhatWasGrantedFromWhereItWasAllowed) {
  if (Root("SELECT @@bind_address") != "*\n") Do("set bind-address *");
  // An underscore in a granted database name is a wildcard. Unless it is escaped, the grant on a_b
  // would open axb as well.
  Do("create a_b; create axb; user ann pw; grant a_b ann select,create");
  EXPECT_EQ(As("ann", "CREATE TABLE a_b.t (a int); SELECT count(*) FROM a_b.t"), "0\n");
  EXPECT_THAT(As("ann", "INSERT INTO a_b.t VALUES (1)"), HasSubstr("denied"));
  EXPECT_THAT(As("ann", "USE axb"), HasSubstr("denied"));
  Do("grant a_b ann select 192.0.2.9");
  EXPECT_THAT(FromOutside("ann", "USE a_b"), HasSubstr("ERROR"));
  Do("grant a_b ann select 192.0.2.7/24");
  EXPECT_EQ(FromOutside("ann", "SELECT count(*) FROM a_b.t"), "0\n");
  Do("grant a_b ann select,insert 192.0.2.2");
  EXPECT_EQ(FromOutside("ann", "INSERT INTO a_b.t VALUES (1)"), "");

  // Suspending twice must be the same as once: a single enable below brings him back. The grant
  // made in between must not let him in early.
  Do("disable a_b ann; disable a_b ann");
  Do("grant a_b ann select 192.0.2.2,%");
  EXPECT_THAT(Do("rights a_b ann"), HasSubstr("[select from 192.0.2.2]"));
  EXPECT_THAT(As("ann", "SELECT 1"), HasSubstr("ERROR"));
  EXPECT_THAT(FromOutside("ann", "SELECT 1"), HasSubstr("ERROR"));
  Do("enable a_b ann");
  EXPECT_EQ(FromOutside("ann", "SELECT * FROM a_b.t"), "1\n");

  Do("grant a_b ann -; password ann new; limit ann 1000");
  // "command denied" comes after the log-in, so it shows both that the new password works and that
  // the right to read is gone.
  EXPECT_THAT(As("ann", "SELECT * FROM a_b.t", "new"), HasSubstr("command denied"));
  EXPECT_EQ(Root("SELECT Host, max_questions FROM mysql.user WHERE User = 'ann'"), "localhost\t1000\n");
  EXPECT_THAT(Do("users a_b"), HasSubstr("[ann]"));
  EXPECT_THAT(Do("databases"), HasSubstr("[a_b,axb]"));
}

TEST_F(MariaDb, NoDatabaseIsOpenToAllByItsName) {
  Do("create test_shop; user tom pw");
  Root("CREATE TABLE test_shop.t (a int); GRANT SELECT ON `test\\_%`.* TO PUBLIC");  // as mariadb-install-db does
  // The starting point: tom has no grant of his own, yet reads the empty table without an error.
  EXPECT_EQ(As("tom", "SELECT * FROM test_shop.t"), "");
  // Where this server is a replica, a change of its own could end the replication.
  const std::string log = "/etc/mysql/conf.d/log.cnf";
  InPanel("printf '[mysqld]\nlog_bin\n' >" + log + "; systemctl restart mariadb; etc/features/panvera-pkg-mysql.sh on");
  EXPECT_THAT(As("tom", "SELECT * FROM test_shop.t"), HasSubstr("denied"));
  // An empty position means that the script took the grant away without writing a transaction to
  // the binary log.
  EXPECT_EQ(Root("SELECT @@gtid_binlog_pos"), "\n");
  InPanel("rm " + log + "; systemctl restart mariadb");
  Do("drop test_shop");
}

// He would make it a link to another database, and drop the table of the same name there.
TEST_F(MariaDb, NoTableLiesInAFolderOfItsOwners) {
  Do("create apart utf8; user apart pw; grant apart apart all");
  // The clause is ignored, not refused: the statement gives no error and the table lands in the
  // usual place.
  EXPECT_EQ(As("apart", "CREATE TABLE apart.t (n int) DATA DIRECTORY='/tmp'"), "");
  EXPECT_THAT(Root("SHOW CREATE TABLE apart.t"), Not(HasSubstr("/tmp")));
}

TEST_F(MariaDb, NobodyElseCanMakeItsTemporaryFiles) {
  // ls comes first because touch would also fail if the folder didn't exist. The exclamation mark
  // turns bob's failure into code 0.
  const auto tried =
      InPanel("folder=$(mariadb -Ne 'SELECT @@tmpdir') && ls $folder && ! runuser -u bob touch $folder/file");
  EXPECT_EQ(tried.code, 0) << tried.text;
  // Who needs room may empty all caches.
  EXPECT_EQ(
      InPanel("rm -r /var/cache/panvera-*; sbin/keeprules.sh; runuser -u mysql touch /var/cache/panvera-mariadb/file")
          .code,
      0);
  // Nor does root work in its folder, where the daemon's account could change what root is about to run.
  EXPECT_EQ(InPanel("tr '\\0' '\\n' </proc/$(pidof mariadbd)/environ | grep ^TMPDIR").text, "");
  // An administrator may have given it another disk.
  EXPECT_THAT(InPanel("printf '[mysqld]\\ntmpdir = /srv\\n' >/etc/mysql/conf.d/own.cnf && my_print_defaults --mysqld | "
                      "grep tmpdir | tail -n 1; rm /etc/mysql/conf.d/own.cnf")
                  .text,
              HasSubstr("/srv"));
}

TEST_F(MariaDb, AQueryWithoutAnEndLeavesRoomOnTheDisk) {
  const std::string disk = InPanel("df --output=size -B1 /var/lib/mysql | tail -n 1").text;
  EXPECT_EQ(Root("SELECT @@tmp_disk_table_size < " + disk + " / 5, @@innodb_temp_data_file_path LIKE '%:max:%'"),
            "1\t1\n");
}

TEST_F(MariaDb, AFailureAfterAnyStepLeavesNothing) {
  MakeShop("undo_db", "uma");
  const std::string before = State();
  std::string steps;
  // The steps add up: round three sends "create fresh;user fred pw;grant fresh fred all -;fail".
  // The order matters, since later steps use names that earlier ones made, such as moved and ulla,
  // and the undo has to work back through them all.
  for (const char* step : {"create fresh", "user fred pw", "grant fresh fred all -", "grant fresh uma -",
                           "grant undo_db uma select 10.0.0.1", "password uma new", "password root new", "limit uma 5",
                           "renameuser uma ulla", "rename undo_db moved", "disable moved ulla", "drop moved"}) {
    steps += step + std::string(";");
    EXPECT_THAT(Refused(steps + "fail"), HasSubstr("\"conflict\"")) << step;
    // The panel itself looks at databases now and then, by an account that soon goes again.
    ASSERT_TRUE(Soon("! mariadb -Ne 'SELECT user FROM mysql.user' | grep ^tmp_")) << step;
    ASSERT_EQ(State(), before) << step;
  }
  // Here the name is taken, so undoing the refused command must not remove the database that was
  // there before.
  Refused("create undo_db");
  ExpectShop("undo_db", "uma");
}

TEST_F(MariaDb, ObjectsFollowARenamedDatabaseAndUser) {
  for (const std::string& version : {std::string(), Older}) {
    Pretend(version);
    MakeShop("first", "rob");
    // A view on a table that is gone can't be opened. The renaming has to get past it and still
    // give it the new definer.
    As("rob", "USE first; CREATE TABLE gone (a int); CREATE VIEW broken AS SELECT * FROM gone; DROP TABLE gone");
    Do("renameuser rob bert; renameuser bert rob");
    Do("rename first second; renameuser rob rita");
    ExpectShop("second", "rita");
    // DISTINCT leaves one row only if all views, the broken one included, name rita.
    EXPECT_EQ(
        Root("SELECT DISTINCT definer, security_type FROM information_schema.views WHERE table_schema = 'second'"),
        "rita@localhost\tDEFINER\n");
    EXPECT_THAT(As("rob", "SELECT 1"), HasSubstr("denied"));
    Do("drop second rita");
  }
  Pretend("");
}

TEST_F(MariaDb, TriggersWorkWhileARenamingWaitsForASite) {
  MakeShop("busy", "bea");
  // A site's is ended, and perhaps begun anew at once; an administrator's goes on.
  InPanel("(setsid mariadb -uroot -ppw busy -e 'BEGIN; SELECT * FROM log; SELECT SLEEP(4)' >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("mariadb -uroot -ppw -e 'SHOW PROCESSLIST'", "SLEEP(4)"));  // a busy machine starts it late
  // Starts a second into the four-second query, so the insert arrives while the renaming is still
  // held up by the lock on log.
  InPanel("((sleep 1; setsid mariadb -ubea -ppw busy -e 'INSERT INTO t VALUES (1)') >/dev/null 2>&1 &)");
  Do("rename busy calm");
  // The row may come too late for the old name, but never without its trigger.
  EXPECT_EQ(Root("SELECT COUNT(*) - (SELECT COUNT(*) FROM calm.log) FROM calm.t"), "0\n");
  Do("drop calm bea");
}

TEST_F(MariaDb, ADroppedDatabaseTakesOnlyItsOwnUsersAlong) {
  Do("create doomed; user dan pw; user victim pw; grant doomed dan all -");
  Root(
      "CREATE TABLE doomed.t (a int); GRANT SELECT ON doomed.* TO victim@localhost, root@localhost;"
      "GRANT INSERT ON doomed.t TO victim@localhost");
  // root is an administrator, so DisableUser and DropUser pass over his account, though he is
  // named here like a customer. He loses only his rights on this database.
  Do("disable doomed root; drop doomed dan,root");
  EXPECT_EQ(Root("SELECT User FROM mysql.user WHERE User IN ('dan', 'victim')"), "victim\n");
  // Rights are stored by name and outlive a database. Were victim's right on the table still
  // there, it would count again for this new one.
  Root("CREATE DATABASE doomed; CREATE TABLE doomed.t (a int)");
  EXPECT_THAT(As("victim", "INSERT INTO doomed.t VALUES (1)"), HasSubstr("command denied"));
}

TEST_F(MariaDb, ADumpComesBackWholeAlsoWhileItsUserIsSuspended) {
  MakeShop("shop", "sue");
  Do("user reader pw; grant shop reader select; disable shop sue");
  Do("dump shop " + Home + "shop.sql");
  // With the rows gone, the text that ExpectShop finds can only come from the dump.
  Root("DELETE FROM shop.t");
  Do(Restore("shop", "shop.sql", "grant shop reader select; grant shop sue all"));
  EXPECT_THAT(As("sue", "SELECT 1"), HasSubstr("ERROR"));
  Do("enable shop sue");
  ExpectShop("shop", "sue");

  // As a backup does it: the users come in later requests, when the temporary one is gone.
  Do(Restore("shop", "shop.sql", ""));
  Do("dump shop " + Home + "shop.sql");
  Do("user sue pw; grant shop sue all");
  ExpectShop("shop", "sue");
  EXPECT_EQ(Root("SELECT User FROM mysql.user WHERE User LIKE 'tmp%' OR Password LIKE '*0000%'"), "");

  const std::string before = State();
  const std::string whole = InPanel("cat " + Home + "shop.sql").text;
  // In turn: no SQL, nothing at all, a dump cut off before its first row, two commands that the
  // client itself would run in a shell, and a step into another database. Each must be refused
  // with the present data kept; the last check looks for the file that the shell commands would
  // make.
  for (const std::string& bad : {std::string("garbage"), std::string(), whole.substr(0, whole.find("INSERT INTO")),
                                 std::string("\\! touch /tmp/ran\nSELECT 1;"), std::string("system touch /tmp/ran\n"),
                                 std::string("USE mysql; SELECT 1;")}) {
    Put("bad.sql", bad);
    EXPECT_THAT(Refused(Restore("shop", "bad.sql", "grant shop sue all")), HasSubstr("restore_")) << bad;
    EXPECT_EQ(State(), before);
  }
  ExpectShop("shop", "sue");
  EXPECT_EQ(InPanel("ls /tmp | grep -e ran$ -e restore").text, "");
}

// The function runs with the rights of whoever calls it and swallows its own errors. Eve may not
// write to trap.log, so a row appears there only when an account with more rights has evaluated
// her view.
TEST_F(MariaDb, ACustomersFunctionNeverRunsAsRoot) {
  for (const std::string& version : {std::string(), Older}) {
    Pretend(version);
    Do("create trap; create mine; user eve pw; grant mine eve all");
    Root("CREATE TABLE trap.log (who text)");
    EXPECT_EQ(
        As("eve",
           "USE mine; CREATE TABLE t (a int);\nDELIMITER //\n"
           "CREATE FUNCTION f() RETURNS int DETERMINISTIC SQL SECURITY INVOKER BEGIN"
           "  DECLARE CONTINUE HANDLER FOR SQLEXCEPTION BEGIN END;"
           "  INSERT INTO trap.log VALUES (current_user()); RETURN 1; END//\n"
           "DELIMITER ;\nCREATE SQL SECURITY INVOKER VIEW v AS SELECT round(1.5, f()) AS a, left('xy', f()) AS b"),
        "");
    Root("SHOW CREATE VIEW mine.v");  // looking at it is enough
    // Proves that the trap works before the panel is tried; otherwise the empty results below
    // would mean nothing. Each reading also empties the log, so every step is judged alone.
    EXPECT_THAT(Root("SELECT who FROM trap.log; DELETE FROM trap.log"), HasSubstr("root"));
    for (const auto& step : {std::string("size mine"), "dump mine " + Home + "mine.sql",
                             std::string("user reader pw; grant mine reader select; dropuser mine reader"),
                             std::string("renameuser eve eva"), std::string("rename mine yours")}) {
      Do(step);
      EXPECT_EQ(Root("SELECT who FROM trap.log; DELETE FROM trap.log"), "") << version << step;
    }
    // f() returns 1, so left('xy', 1) is x: the view and its function still work for their owner
    // after both renamings.
    EXPECT_EQ(As("eva", "SELECT b FROM yours.v"), "x\n");
    EXPECT_EQ(Root("SELECT User FROM mysql.user WHERE User LIKE 'tmp%' UNION SELECT name FROM mysql.proc"
                   " WHERE name LIKE 'tmp%'"),
              "");
    Do("drop yours eva; drop trap");
  }
  Pretend("");
}
