// Dumps, restores and backups on every kind of server. A test program names its `Server` before it includes this.
#pragma once
#include <kit/browser.h>

#include "dbkit.h"

using testing::HasSubstr;
using testing::Not;

class Dumps : public dbkit::On<Server> {
 protected:
  static inline const bool mysql = Server::name == "MySQL";
  static inline const std::string home = "/var/www/ann/data";

  /// One of ann's, whose table t has a row with the number 7.
  static void AddFilled(const std::string& db) {
    AddDatabase(db, "ann");
    ASSERT_EQ(As(db, db, "CREATE TABLE t (n INT, word TEXT); INSERT INTO t (n) VALUES (7)").code, 0);
  }
  static std::string Number(const std::string& db) { return As(db, db, "SELECT n FROM t").text; }

  /// The request that loads this text.
  static std::string Restore(const std::string& db, const std::string& dump, const std::string& as = "ann") {
    const std::string path = "/var/www/" + as + "/data/" + db + ".sql";
    InPanel("printf %s " + testkit::Quote(dump) + " >" + path);
    return "db.restore type=db su=" + as + " server=" + Server::name + " name=" + db + " path=" + path;
  }

  /// Starts a restore that takes ten minutes, and waits until its dump runs.
  static void StartEndlessRestore(const std::string& db) {
    const std::string request = Restore(db, std::string("SELECT ") + (mysql ? "SLEEP" : "pg_sleep") + "(600);");
    InPanel("(setsid sbin/axoctl -m panvera " + request + " >/dev/null 2>&1 &)");
    const std::string running = mysql ? "SHOW PROCESSLIST" : "SELECT query FROM pg_stat_activity";
    ASSERT_TRUE(Soon(Server::root + testkit::Quote(running), "(600)"));
  }

  /// For a moment there is a temporary account also while the panel measures a database.
  static void ExpectNoLeftovers() {
    EXPECT_TRUE(Soon("! " + Server::root + testkit::Quote(Server::list) + " | grep -E 'tmp_|backup'"));
  }
};

TEST_F(Dumps, AreDownloadedAndUploadedInTheBrowser) {
  AddFilled("shop");
  const std::string objects =
      mysql ? "SET NAMES utf8mb4; CREATE FUNCTION twice(x INT) RETURNS INT DETERMINISTIC RETURN 2 * x;"
              " CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW SET NEW.n = NEW.n + 1;"
            : "CREATE FUNCTION twice(x INT) RETURNS INT RETURN 2 * x;"
              " CREATE FUNCTION up() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN NEW.n = NEW.n + 1; RETURN NEW; END';"
              " CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW EXECUTE FUNCTION up();";
  ASSERT_EQ(As("shop", "shop", objects + "UPDATE t SET word = '😀'; CREATE VIEW v AS SELECT twice(n) AS m FROM t").code,
            0);

  testkit::Browser browser(system());
  LogIn(browser, "ann");
  const auto press = [&](const std::string& button) {
    browser.Open(PanelUrl + "?func=db");
    browser.Tick("tbody input[name=elid]");
    browser.Press(".toolbar .do-" + button);
  };
  press("upload");
  browser.Eval("fetch('?func=db.dump&elid=shop->" + Server::name + R"(').then(answer => answer.blob()).then(dump => {
    const picked = new DataTransfer();
    picked.items.add(new File([dump], 'shop.sql'));
    document.querySelector('[name=file]').files = picked.files;
    document.body.classList.add('picked');
  }) && '')");
  browser.Await("body.picked");
  ASSERT_EQ(As("shop", "shop", "DROP VIEW v; DELETE FROM t").code, 0);
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Databases") << browser.Text("main");
  EXPECT_EQ(As("shop", "shop", "INSERT INTO t (n) VALUES (9); SELECT m FROM v ORDER BY m").text, "14\n20\n");
  EXPECT_THAT(As("shop", "shop", (mysql ? "SET NAMES utf8mb4;" : "") + std::string("SELECT word FROM t")).text,
              HasSubstr("😀"));
  EXPECT_EQ(InPanel("ls -A /var/www/ann/.dumpfiles; ls tmp | grep shop").text, "");

  InPanel("runuser -u ann -- mkdir -p " + home + "/old/june");
  Must("db.dump su=ann name=shop backuptmpdir=" + home + "/old/june server=" + Server::name);
  EXPECT_EQ(InPanel("stat -c %U " + home + "/old/june/shop.sql").text, "ann\n");
  ASSERT_EQ(As("shop", "shop", "DELETE FROM t").code, 0);
  press("localupload");
  for (const char* key : {"6f6c64", "6a756e65", "73716c"}) {  // old, june, sql
    const std::string option = "option[value$='" + std::string(key) + "']";
    browser.Await(option);
    browser.Type("[name=path]", browser.Eval("document.querySelector(" + browser.Js(option) + ").value"));
  }
  browser.Press("form.sheet button.main");
  EXPECT_EQ(As("shop", "shop", "SELECT m FROM v ORDER BY m").text, "14\n20\n");
  EXPECT_EQ(browser.Errors(), "");

  // Who uploads a dump reaches no other database by it, whatever else he sends along.
  AddDatabase("open", "ann");
  EXPECT_TRUE(Refused("db.localupload sok=ok su=ann name=open elid=" + Key("shop") + " server=" + Server::name +
                          " path=$(printf " + home + "/old/june/shop.sql | od -An -tx1 | tr -d ' \\n')",
                      "already"));
  Must("admin.edit sok=ok name=cid passwd=cid-secret");
  Must("userrights.filter plid=cid sok=ok name=open elid=db");
  const std::string session = Must("auth username=cid password=cid-secret").substr(strlen("auth: "), 24);
  const std::string upload = " | curl -ksS " + PanelUrl + " -H Cookie:panverases5=" + session +
                             " -H 'Sec-Fetch-Site: same-origin' -F 'file=@-;filename=a.sql' -F out=xml"
                             " -F func=db.upload -F sok=ok -F owner=ann -F all_rights=on -F server=" +
                             Server::name + " -F 'elid=open->" + Server::name + "' -F name=";
  const std::string table = "echo 'CREATE TABLE u (n INT)'";
  EXPECT_THAT(InPanel(table + upload + "shop").text, HasSubstr("missed"));
  EXPECT_THAT(InPanel(table + upload + "open").text, HasSubstr("<ok"));
  // Nor does he lose one by the dump of a single table, or of an empty database.
  ASSERT_EQ(As("open", "open", "CREATE TABLE a (n INT); CREATE TABLE b (n INT)").code, 0);
  EXPECT_THAT(InPanel(table + upload + "open").text, HasSubstr("1 of 3"));
  EXPECT_THAT(InPanel("echo 'SELECT 1'" + upload + "open").text, HasSubstr("no table"));
  // And she reads why.
  InPanel(table + " >/var/www/ann/data/one.sql; chown ann: /var/www/ann/data/one.sql");
  EXPECT_THAT(Call("db.localupload sok=ok su=ann name=open server=" + Server::name + " elid=" + Key("open") +
                   " path=$(printf /var/www/ann/data/one.sql | od -An -tx1 | tr -d ' \\n')")
                  .text,
              HasSubstr("1 of 3"));
  EXPECT_EQ(As("shop", "shop", "SELECT m FROM v ORDER BY m").text, "14\n20\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, ABadOneLeavesTheOldDatabaseWhole) {
  AddFilled("whole");
  AddFilled("other");
  Must("db.dump name=whole backuptmpdir=/tmp server=" + Server::name);
  const std::string bad[] = {"", "this is no SQL;", InPanel("head -n -8 /tmp/whole.sql").text, "\\! touch /tmp/ran\n",
                             mysql ? "DELETE FROM other.t;" : "\\connect other\nDELETE FROM t;"};
  for (const auto& dump : bad) EXPECT_TRUE(Refused(Restore("whole", dump), "could not be loaded")) << dump;
  const std::string hollow = Restore("whole", "SELECT 1;");
  InPanel("truncate -s 1P /var/www/ann/data/whole.sql");  // reading it would take days
  EXPECT_TRUE(Refused(hollow, "could not be loaded"));
  EXPECT_EQ(Number("whole") + Number("other"), "7\n7\n");
  EXPECT_NE(InPanel("ls /tmp/ran").code, 0);
  ExpectNoLeftovers();
}

/// Owners can drop theirs with a statement of their own, and a disk can take all.
TEST_F(Dumps, ADatabaseThatTheServerHasLostComesBackWithItsUser) {
  AddFilled("lost");
  const std::string drop = "DROP DATABASE lost", where = mysql ? "lost" : "postgres";
  const std::string item = " user=ann filename=" + home + "/l elid=" + (mysql ? "mysql.lost" : "postgresql.lost");
  Must("backup2.db command=dump" + item);
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  ASSERT_EQ(As("lost", where, drop).code, 0);
  EXPECT_TRUE(Refused(Restore("lost", "this is no SQL;"), "could not be loaded"));
  Must("backup2.db command=restore" + item);
  Must("backup2.db.unmake" + item);  // only an empty one goes
  EXPECT_EQ(Number("lost"), "7\n");

  ASSERT_EQ(As("lost", where, drop).code, 0);
  Must("db.delete elid=" + Key("lost"));
  Must("backup2.metadata command=restore report_owner=root user=ann filename=tmp/ann.xml late=" + Key("lost"));
  EXPECT_FALSE(Has("lost")) << "WordPress would show its set-up to everybody until the dump comes";
  AddDatabase("lost", "ann");
  AsRoot(drop);
  AsRoot("DROP USER lost" + std::string(mysql ? "@localhost" : ""));
  EXPECT_TRUE(Refused("-o xml backup2.db command=restore" + item, "missed"));
  Must("backup2.metadata command=restore report_owner=root user=ann filename=tmp/ann.xml");
  EXPECT_TRUE(GetsIn("lost", "lost"));
  Must("backup2.db.unmake" + item);
  EXPECT_FALSE(Has("lost"));
  ExpectNoLeftovers();
}

/// The sites that use the other one know his present password.
TEST_F(Dumps, ADatabaseComesBackToAUserWhoHasAnotherPasswordByNow) {
  AddDatabase("gone", "ann");
  Must("db.edit sok=ok su=ann name=stays user=gone server=" + Server::name);
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must(User("stays", "elid=gone password=other-secret"));
  Must("db.delete su=ann elid=" + Key("gone"));
  Must("backup2.metadata command=restore type=db user=ann filename=tmp/ann.xml name=" + Key("gone"));
  for (const std::string db : {"gone", "stays"})
    EXPECT_EQ(InPanel(Server::Client("gone", "other-secret", db, "localhost") + "'SELECT 5'").text, "5\n") << db;
}

/// An import that fails can leave a database without its tables. The next one brings them, and touches no others.
TEST_F(Dumps, AnImportFillsOnlyAnEmptyDatabase) {
  AddFilled("full");
  AddDatabase("bare", "ann");
  for (const std::string db : {"full", "bare"}) {
    InPanel("echo 'CREATE TABLE t (n INT); INSERT INTO t (n) VALUES (8);' >" + home + "/in.sql");
    Must("backup2.db command=restore keep=on user=ann filename=" + home +
         "/in.sql elid=" + (mysql ? "mysql." : "postgresql.") + db);
  }
  EXPECT_EQ(Number("full") + Number("bare"), "7\n8\n");
}

TEST_F(Dumps, NobodyReachesBeyondWhatIsHis) {
  AddFilled("mine");
  AddUser("eve", "limit_db=0");
  Must("admin.edit sok=ok name=rad passwd=rad-secret");
  InPanel("ln -s /tmp " + home + "/out; echo 'SELECT 1;' >/tmp/any.sql");
  const std::string on = " server=" + Server::name;
  Must("db.edit sok=ok owner=root name=roots" + on);
  const std::pair<std::string, std::string> cases[] = {
      {"db.localupload su=rad elid=" + Key("roots"), "no user"},
      {"db.dump su=bob elid=" + Key("mine"), "database"},
      {"db.dump su=ann name=mine backuptmpdir=/tmp" + on, "not found"},
      {"db.dump su=rad name=mine backuptmpdir=/etc/logrotate.d" + on, "not found"},
      {"restore.db su=rad type=db owner=ann name=mine path=/etc/shadow" + on, "may not use"},
      {"db.localupload sok=ok su=rad owner=root name=mine path=2f726f6f74 elid=" + Key("mine") + on, "no user"},
      {"db.edit sok=ok su=rad owner=root name=more" + on, "no user"},
      {"passdb sok=ok su=rad new_owner=root elid=" + Key("mine"), "no user"},
      {"db.dump su=ann name=mine backuptmpdir=" + home + "/out" + on, "not found"},
      {"db.dump name=mine backuptmpdir=" + home + "/out" + on, "outside"},
      {"db.restore su=ann type=db name=mine path=" + home + "/out/any.sql" + on, "outside"},
      {Restore("mine", "SELECT 1;", "bob") + " owner=ann", "another account"},
      {"db.restore su=bob type=db.users name=spy password=spy-secret dbname=mine" + on, "another account"},
      {Restore("more", "SELECT 1;", "eve"), "limit of 0"},
      {Restore("postgres", "SELECT 1;"), "reserved"}};
  for (const auto& [request, words] : cases) EXPECT_TRUE(Refused(request, words));
  EXPECT_NE(Call("db.localupload su=bob sv_field=path path=2f657463").code, 0);  // /etc
  Must("db.delete elid=" + Key("roots"));
  EXPECT_EQ(Number("mine"), "7\n");
  EXPECT_FALSE(Has("more"));
  ExpectNoLeftovers();
}

TEST_F(Dumps, ALongRestoreHoldsUpNobodyAndIsTakenBackAfterAKill) {
  AddFilled("slow");
  StartEndlessRestore("slow");
  AddDatabase("meanwhile", "bob");
  EXPECT_TRUE(Refused("db.delete elid=" + Key("slow"), "is being loaded"));
  Must("user.suspend elid=ann");
  EXPECT_FALSE(GetsIn("slow", mysql ? "" : "postgres"));
  Must("user.resume elid=ann");
  // What is left of an earlier one can be long in going, and takes no new one of its name along.
  StartEndlessRestore("again");
  ASSERT_TRUE(Soon(Server::root + testkit::Quote(Server::list), "again"));
  InPanel("echo 'database 1%2Fagain' >var/unfinished/1");
  Must("db.unfinished");
  EXPECT_TRUE(Has("again"));
  InPanel(CrashPanel);
  Restart();
  EXPECT_EQ(Number("slow"), "7\n");
  EXPECT_FALSE(Has("again"));
  ExpectNoLeftovers();
}

/// Many administrators have a server end idle connections soon, and the panel's is idle while a client program works.
TEST_F(Dumps, MayTakeLongerThanTheServerKeepsIdleConnections) {
  AddFilled("large");
  const auto limit = [](const std::string& time) {
    AsRoot(mysql ? "SET GLOBAL wait_timeout = " + time : "ALTER SYSTEM SET idle_session_timeout = '" + time + "s'");
    if (!mysql) AsRoot("SELECT pg_reload_conf()");
  };
  limit("1");
  const std::string wait = std::string("SELECT ") + (mysql ? "SLEEP" : "pg_sleep") + "(3);";
  Must(Restore("large", wait + "CREATE TABLE t (n INT); INSERT INTO t VALUES (8);"));
  limit(mysql ? "28800" : "0");
  EXPECT_EQ(Number("large"), "8\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, ARestoreIsTakenBackThoughItsServerWasRestarted) {
  AddFilled("crashed");
  const auto crash = [] {
    StartEndlessRestore("crashed");
    InPanel("systemctl restart " + std::string(mysql ? "mariadb" : "postgresql@15-main"));
    ASSERT_TRUE(Soon("! pgrep -f '[t]ype=db su=ann'"));
  };
  crash();
  EXPECT_TRUE(Refused(Restore("crashed", "SELECT 1;"), "is being loaded"));
  EXPECT_TRUE(Refused("db.dump elid=" + Key("crashed"), "is being loaded"));
  EXPECT_TRUE(Refused("passdb sok=ok new_owner=bob elid=" + Key("crashed"), "is being loaded"));
  Must("db.unfinished");
  EXPECT_EQ(Number("crashed"), "7\n");
  ExpectNoLeftovers();

  crash();
  Must("db.delete su=ann elid=" + Key("crashed"));
  Must("db.unfinished");
  EXPECT_FALSE(Has("crashed"));
  ExpectNoLeftovers();
}

TEST_F(Dumps, BothKindsOfBackupBringADatabaseBack) {
  AddModule("neighbours");  // it has the function "backup.list"
  Restart();
  AddFilled("saved");
  // What no dump holds.
  const std::string setting = mysql ? "utf8mb4_unicode_ci" : "saved, public";
  As("saved", "saved", "ALTER DATABASE saved " + std::string(mysql ? "COLLATE " : "SET search_path = ") + setting);
  AddDatabase("sales", "ann");
  if (mysql)
    AsRoot(
        "CREATE USER report IDENTIFIED BY 'report-secret'; GRANT SELECT ON saved.* TO report;"
        "CREATE TABLE saved.goods (id INT, part INT, PRIMARY KEY (part, id));"
        "CREATE TABLE sales.sold (id INT, k INT, KEY (k),"
        " CONSTRAINT a FOREIGN KEY (k, id) REFERENCES saved.goods (part, id) ON DELETE CASCADE)");
  const std::string item = " user=ann filename=" + home + "/item elid=" + (mysql ? "mysql" : "postgresql") + ".saved";
  Must("backup2.db command=dump" + item);
  As("saved", "saved", "DELETE FROM t");
  Must("backup2.db command=restore" + item);
  EXPECT_EQ(Number("saved"), "7\n");
  EXPECT_EQ(As("saved", "saved", mysql ? "SELECT @@collation_database" : "SHOW search_path").text, setting + "\n");
  EXPECT_EQ(GetsIn("report", "saved"), mysql);
  if (mysql) {
    EXPECT_EQ(AsRoot("INSERT INTO saved.goods VALUES (8, 1); INSERT INTO sales.sold VALUES (8, 1);"
                     "DELETE FROM saved.goods; SELECT COUNT(*) FROM sales.sold"),
              "0\n");
  }
  EXPECT_THAT(AsRoot(Server::list), Not(HasSubstr("backup")));

  EXPECT_THAT(Must("-o xml backup.list alldata=on filter=on username=ann"),
              AllOf(HasSubstr("<password>saved-secret"), HasSubstr("<select>on"), Not(HasSubstr("meanwhile"))));
  InPanel("mkdir /tmp/files");
  const std::string whose = " owner=ann backup_files=/tmp/files name=saved server=" + Server::name;
  EXPECT_TRUE(Refused("restore.db type=db" + whose, "no dump"));
  Must("db.dump backuptmpdir=/tmp/files" + whose);
  Must("db.delete elid=" + Key("saved"));
  if (mysql) AsRoot("INSERT INTO sales.sold VALUES (9, 2)");
  Must("restore.db type=db" + whose);
  Must("restore.db.users type=db.users dbname=saved password=saved-secret" + whose);
  EXPECT_EQ(Number("saved"), "7\n");
  if (mysql) {
    EXPECT_EQ(As("saved", "saved", "SELECT @@collation_database").text, setting + "\n");
  }
  Must("db.dump backuptmpdir=/tmp/files" + whose);
  Must("restore.db type=db" + whose);
  EXPECT_EQ(Number("saved"), "7\n") << "its account can be newer than the backup";
  EXPECT_EQ(InPanel("find /tmp/files /var/www/ann/.dumpfiles -type f").text, "");
  ExpectNoLeftovers();
}

/// MariaDB itself would end there, with everybody's databases. The server goes on below the mount.
TEST_F(Dumps, ARestoreEndsBeforeTheServersDiskIsFull) {
  AddFilled("brimful");
  const std::string folder = mysql ? "/var/lib/mysql" : "/var/lib/postgresql/15/main";
  const std::string request = Restore("brimful", "CREATE TABLE t (n INT);");
  InPanel("mount -t tmpfs -o size=1m tmpfs " + folder + "; head -c 1M /dev/zero >" + folder + "/full");
  const auto refused = Refused(request, "no room");
  InPanel("umount " + folder);
  EXPECT_TRUE(refused);
  EXPECT_EQ(Number("brimful"), "7\n");
}

/// Else a customer could fill the server's storage out of nothing.
TEST_F(Dumps, EndWhenTheyGetFarLargerThanTheDatabase) {
  AddFilled("puffed");
  const std::string fill = mysql ? "ALTER TABLE t ADD x LONGTEXT AS (REPEAT('x', 1000000)) VIRTUAL;"
                                   "INSERT INTO t (n) SELECT seq FROM seq_1_to_2000"
                                 : "INSERT INTO t SELECT generate_series(1, 4000);"
                                   "ALTER TABLE t ADD x TEXT DEFAULT repeat('x', 500000)";
  ASSERT_EQ(As("puffed", "puffed", fill).text, "");
  EXPECT_TRUE(Refused("db.dump name=puffed backuptmpdir=/tmp server=" + Server::name, "far larger"));
  EXPECT_NE(InPanel("ls /tmp/puffed.sql").code, 0);
}

TEST_F(Dumps, MoveInWithTheirUser) {
  Must(Restore("moved", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7);"));
  const std::string hash = mysql ? "*D47F3DE2010C1F8C8D8ADA1DE896A99843AAD779" : "md561743550dad04e3cb3edb5b93bd39bce";
  Must(User("moved", "su=ann userimport_import=on name='*' username=mover hash=on 'password=" + hash + "'"));
  EXPECT_EQ(As("mover", "moved", "SELECT n FROM t").text, "7\n");
  ExpectNoLeftovers();
}

TEST_F(Dumps, BringBackNamesThatWereMadeByHand) {
  const auto make = [](const std::string& db, const std::string& user) {
    AsRoot(mysql ? "CREATE DATABASE `" + db + "`; GRANT ALL ON `" + db + "`.* TO '" + user +
                       "'@localhost IDENTIFIED BY 'x'"
                 : "CREATE ROLE \"" + user + "\" LOGIN");
    if (!mysql) AsRoot("CREATE DATABASE \"" + db + "\" OWNER \"" + user + "\"");
    Must("passdb sok=ok new_owner=ann elid=" + Key(db));
    Must(User(db, "elid='" + user + "' password='" + user + "-secret'"));
    As("'" + user + "'", "'" + db + "'", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)");
  };
  make("R&D", "the wiki");
  InPanel("mkdir /tmp/byhand");
  const std::string whose = " owner=ann backup_files=/tmp/byhand server=" + Server::name;
  Must("db.dump backuptmpdir=/tmp/byhand name='R&D'" + whose);
  As("'the wiki'", "'R&D'", "DELETE FROM t");
  Must("restore.db type=db name='R&D'" + whose);
  Must("restore.db.users type=db.users dbname='R&D' name='the wiki' password='the wiki-secret'" + whose);
  EXPECT_EQ(As("'the wiki'", "'R&D'", "SELECT n FROM t").text, "7\n");

  make("Shop", "Clerk");
  const std::string item = " user=ann filename=" + home + "/byhand elid=" + (mysql ? "mysql" : "postgresql") + ".Shop";
  Must("backup2.db command=dump" + item);
  InPanel("rm /tmp/byhand/*");
  Must("db.dump backuptmpdir=/tmp/byhand name=Shop" + whose);
  Must("db.delete elid=" + Key("Shop"));
  Must("restore.db type=db name=Shop" + whose);
  Must("restore.db.users type=db.users dbname=Shop name=Clerk password=Clerk-secret" + whose);
  EXPECT_EQ(As("Clerk", "Shop", "SELECT n FROM t").text, "7\n") << "older backup";
  Must("db.delete elid=" + Key("Shop"));
  Must("db.edit sok=ok backup2=on su=ann name=Shop username=Clerk password=Clerk-secret server=" + Server::name);
  Must("backup2.db command=restore" + item);
  EXPECT_EQ(As("Clerk", "Shop", "SELECT n FROM t").text, "7\n");
  if (!mysql) return;
  Must(User("Shop", "userimport_import=on username=Reader password=Reader-secret select=on"));
  EXPECT_TRUE(GetsIn("Reader", "Shop"));
}

TEST_F(Dumps, AreMadeAndLoadedThoughACustomerHasFilledTheSharedTemporaryFolder) {
  AddFilled("tight");
  InPanel("mount -t tmpfs -o nr_inodes=1 tmpfs /tmp");
  const auto dump = Call("db.dump name=tight backuptmpdir=" + home + " server=" + Server::name);
  As("tight", "tight", "DELETE FROM t");
  const auto restore = Call("db.restore type=db su=ann name=tight path=" + home + "/tight.sql server=" + Server::name);
  InPanel("umount /tmp");
  EXPECT_EQ(dump.code + restore.code, 0) << dump.text << restore.text;
  EXPECT_EQ(Number("tight"), "7\n");
}
