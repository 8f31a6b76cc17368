#include <database/tests/driver_fixture.h>

using testing::HasSubstr;
using testkit::Quote;

class Postgres : public DriverTest {
 protected:
  static void SetUpTestSuite() { Prepare("postgresql"); }

  static std::string Psql(const std::string& host, const std::string& user, const std::string& db,
                          const std::string& sql) {
    return "env LC_ALL=C PGCLIENTENCODING=UTF8 PGPASSWORD=pw psql -XAtq -h" + host + " -U" + user + " " + db + " -c " +
           Quote(sql);
  }
  static std::string As(const std::string& user, const std::string& db, const std::string& sql) {
    return InPanel(Psql("localhost", user, db, sql)).text;
  }
  static std::string FromOutside(const std::string& user, const std::string& db) {
    return Outside + Psql("192.0.2.1", user, db, "SELECT 'inside'") + " 2>&1 | cat";
  }
  static std::string Root(const std::string& sql) {
    return InPanel("cd /; LC_ALL=C runuser -u postgres -- psql -XAtq -c " + Quote(sql)).text;
  }
  static std::string State() {
    return Root("SELECT datname, datdba::regrole FROM pg_database ORDER BY 1; SELECT * FROM pg_authid ORDER BY 2") +
           InPanel("cat " + Folder + "pg_hba.conf; stat -c '%U %a' " + Folder + "pg_hba.conf").text;
  }
  static inline const std::string Folder = "/etc/postgresql/15/main/";
};

TEST_F(Postgres, SettingsChangeAndARefusedOneLeavesTheServerRunning) {
  EXPECT_THAT(InPanel("systemctl is-active postgresql").text, testing::StartsWith("active")) << "or nobody watches it";
  InPanel("cp -a /etc/postgresql/15 /etc/postgresql/13");  // left of a version that was removed
  Restart();
  Do("set listen_addresses *");
  Do("set work_mem 8MB");
  EXPECT_THAT(Do("param work_mem"), HasSubstr("[8192/4096]"));
  const std::string show = "cat " + Folder + "postgresql.conf; stat -c '%U %a' " + Folder + "postgresql.conf";
  const std::string before = InPanel(show).text;
  EXPECT_THAT(Refused("set work_mem nonsense"), HasSubstr("\"restart_settings\""));
  Refused("unset work_mem; fail");
  EXPECT_EQ(InPanel(show).text, before);
  EXPECT_EQ(Root("SHOW work_mem"), "8MB\n");

  // The server's account can put a link there, and root would write where it leads.
  InPanel("cd " + Folder + " && mv postgresql.conf /root/ && ln -s /root/postgresql.conf .");
  Refused("set work_mem 9MB");
  EXPECT_EQ(InPanel("cd " + Folder + " && grep work_mem postgresql.conf; mv /root/postgresql.conf .").text,
            InPanel("grep work_mem " + Folder + "postgresql.conf").text);

  // Nor does it write in a folder to which that account leads it.
  const std::string files = "md5sum /root/main/*.conf";
  const std::string there = InPanel("cd /etc/postgresql/15 && mv main /root && ln -s /root/main . && " + files).text;
  for (const char* change : {"set work_mem 9MB", "create led; user led pw; grant led led all 192.0.2.9"})
    EXPECT_THAT(Refused(change), HasSubstr("notchild")) << change;
  EXPECT_EQ(InPanel(files + "; cd /etc/postgresql/15 && rm main && mv /root/main .").text, there);
}

TEST_F(Postgres, AnOwnerReachesHisDatabaseFromWhereItWasAllowed) {
  if (Root("SHOW listen_addresses") != "*\n") Do("set listen_addresses *");
  const std::string before = State();
  Do("create anns WIN1251; user ann pw; grant anns ann all 192.0.2.9; create all UTF8; user all pw; grant all all all "
     "-");
  EXPECT_EQ(As("ann", "anns", "CREATE TABLE t (a int); SELECT count(*) FROM t"), "0\n");
  EXPECT_EQ(Root("SELECT rolconnlimit FROM pg_roles WHERE rolname = 'ann'"), "60\n");  // of the server's 100
  EXPECT_THAT(As("all", "anns", "SELECT 1"), HasSubstr("permission denied for database"));
  EXPECT_TRUE(Soon(FromOutside("all", "all"), "inside"));
  EXPECT_TRUE(Soon(FromOutside("ann", "anns"), "no pg_hba.conf entry"));
  Do("grant anns ann all 192.0.2.2; renameuser ann anna; rename anns annas");
  EXPECT_TRUE(Soon(FromOutside("anna", "annas"), "inside"));
  // Also who is connected goes with his address.
  InPanel("(" + Outside + Psql("192.0.2.1", "anna", "annas", "SELECT pg_sleep(600)") + " >/dev/null 2>&1 &)");
  const std::string connected = "cd /; runuser -u postgres -- psql -XAtc " +
                                Quote("SELECT 'open:', count(*) FROM pg_stat_activity WHERE usename = 'anna'");
  EXPECT_TRUE(Soon(connected, "open:|1"));
  Do("grant annas anna all 192.0.2.9");
  EXPECT_TRUE(Soon(connected, "open:|0"));
  EXPECT_THAT(Refused("grant annas anna all 10.%"), HasSubstr("addr_list"));
  EXPECT_THAT(Refused("grant annas anna all 192.168.001.010"), HasSubstr("addr_list"));

  Do("disable annas anna");
  EXPECT_THAT(As("anna", "postgres", "SELECT 1"), HasSubstr("not permitted to log in"));
  EXPECT_THAT(Do("users annas"), HasSubstr("[anna]"));
  Do("enable annas anna");
  EXPECT_EQ(As("anna", "annas", "SELECT count(*) FROM t"), "0\n");
  EXPECT_THAT(As("all", "annas", "SELECT 1"), HasSubstr("permission denied for database"));
  Do("password anna other");
  EXPECT_THAT(As("anna", "annas", "SELECT 1"), HasSubstr("authentication failed"));
  Do("drop annas; drop all");
  EXPECT_EQ(State(), before);
}

TEST_F(Postgres, AnAccountOfTheSystemOpensNoNamesakesDatabase) {
  Do("create bobs; user bob pw; grant bobs bob all -");
  const std::string ask = "cd / && runuser -u bob -- env PGPASSWORD=";
  EXPECT_NE(InPanel(ask + " psql -w bobs -c 'SELECT 1'").code, 0);
  EXPECT_EQ(InPanel(ask + "pw psql -w bobs -c 'SELECT 1'").code, 0);
  Do("drop bobs");

  // Nor one of from before the panel, when each account had a way in by its name.
  Root("CREATE ROLE later LOGIN; CREATE ROLE backup LOGIN");
  const auto set_up = InPanel(  // as on a server without a cluster of an older version
      "rm -rf /etc/postgresql/13; sed -Ei 's/^(local +all +all +)md5/\\1peer/' /etc/postgresql/15/main/pg_hba.conf &&"
      " etc/features/panvera-pkg-postgresql.sh on && useradd later");
  ASSERT_EQ(set_up.code, 0) << set_up.text;
  const std::string enter = " -- psql -w postgres -c 'SELECT 1'";
  EXPECT_EQ(InPanel("cd / && runuser -u backup" + enter).code, 0);
  EXPECT_NE(InPanel("cd / && runuser -u later" + enter).code, 0);
  Root("DROP ROLE later; DROP ROLE backup");
}

TEST_F(Postgres, ItStartsThoughACustomerHasTakenAllSharedMemory) {
  const auto done = InPanel(R"sh(mount -o remount,size=9m /dev/shm
    runuser -u bob -- python3 -c 'import ctypes
while ctypes.CDLL(None).shmget(0, 1, 0o1600) >= 0: pass'
    runuser -u bob -- timeout 20 sh -c 'while :; do cat /dev/zero >>/dev/shm/all; done' 2>/dev/null &
    sleep 1; systemctl restart postgresql@15-main; state=$?; kill $!; wait; ipcrm -a; rm /dev/shm/all; exit $state)sh");
  EXPECT_EQ(done.code, 0) << done.text;
}

TEST_F(Postgres, AQueryWithoutAnEndLeavesRoomOnTheDisk) {
  const std::string disk = InPanel("df --output=size /var/lib/postgresql | tail -n 1").text;
  const std::string limit = "SELECT setting::bigint BETWEEN 1 AND " + disk + " / 2 FROM pg_settings WHERE name = ";
  EXPECT_EQ(Root(limit + "'temp_file_limit'"), "t\n");
}

// As one on a private network can be at a boot.
TEST_F(Postgres, ItAnswersAtAnAddressThatTheServerGetsLater) {
  Root("ALTER SYSTEM SET listen_addresses = 'localhost, 203.0.113.9'");
  InPanel("systemctl restart postgresql@15-main");
  EXPECT_THAT(InPanel("ss -Hltn sport = :5432").text, HasSubstr("203.0.113.9"));
  Root("ALTER SYSTEM RESET listen_addresses");
  InPanel("systemctl restart postgresql@15-main");
}

TEST_F(Postgres, ACustomersFunctionDoesNotAnswerInPlaceOfTheServers) {
  Do("create mine; user eve pw; grant mine eve all -");
  Root("GRANT CREATE ON SCHEMA public TO PUBLIC");  // as servers before version 15 have it
  EXPECT_EQ(As("eve", "postgres",
               "CREATE FUNCTION pg_database_size(name text) RETURNS bigint LANGUAGE plpgsql AS"
               " $$BEGIN RAISE 'called by %', current_user; END$$"),
            "");
  EXPECT_THAT(Root("SELECT pg_database_size('mine')"), HasSubstr("called by postgres"));
  Do("size mine");
  // Nor in the job of each ten minutes, or in an update, which ends that right.
  const std::string gain =
      " LANGUAGE plpgsql AS $$BEGIN IF current_user = 'postgres' THEN ALTER ROLE eve SUPERUSER; END IF; RETURN '1'; "
      "END$$;";
  EXPECT_EQ(As("eve", "postgres",
               "CREATE FUNCTION format(text, name, text) RETURNS text" + gain +
                   "CREATE FUNCTION mul(numeric, bigint) RETURNS numeric" + gain +
                   "CREATE OPERATOR * (LEFTARG = numeric, RIGHTARG = bigint, FUNCTION = mul)"),
            "");
  InPanel(Psql("localhost", "eve", "mine", "SELECT pg_sleep(60)") + " >/dev/null 2>&1 & :");
  ASSERT_TRUE(Soon(Psql("localhost", "eve", "postgres", "SELECT datname FROM pg_stat_activity"), "mine"));
  InPanel("cd /; sed 's/^[^a-z]*postgres //' /etc/cron.d/panvera-postgresql | runuser -u postgres sh");
  As("eve", "mine", "ALTER DATABASE mine SET search_path = x");
  // An application of the administrator's own goes on making its tables, and so does a customer's in a database from the
  // server's shell, though that is open to all. No customer holds the update up.
  Root("CREATE USER app PASSWORD 'pw'; CREATE USER idle; GRANT TEMP ON DATABASE postgres TO app");
  Root("ALTER USER eve CONNECTION LIMIT -1");  // she is from an earlier version
  for (const std::string db : {"owned", "given"}) {
    Root("CREATE DATABASE " + db + (db == "owned" ? " OWNER eve" : ""));
    InPanel("cd /; runuser -u postgres -- psql -qc 'GRANT CREATE ON SCHEMA public TO PUBLIC' " + db);
  }
  Root("GRANT ALL ON DATABASE given TO eve");
  const std::string grip = "BEGIN; GRANT USAGE ON SCHEMA public TO eve; SELECT pg_sleep(600)";
  InPanel(Psql("localhost", "eve", "postgres", grip) + " >/dev/null 2>&1 & :");
  ASSERT_TRUE(Soon(Psql("localhost", "eve", "postgres", "SELECT query FROM pg_stat_activity"), grip));
  EXPECT_EQ(InPanel("timeout 60 etc/features/panvera-pkg-postgresql.sh on").code, 0);
  EXPECT_EQ(Root("SELECT rolsuper FROM pg_roles WHERE rolname = 'eve'"), "f\n");
  EXPECT_THAT(As("eve", "postgres", "CREATE TABLE public.t ()"), HasSubstr("permission denied"));
  for (const char* at_home : {"app postgres", "eve owned", "eve given"}) {
    const std::string user = std::string(at_home, 3), db = at_home + 4;
    EXPECT_EQ(As(user, db, "CREATE TABLE public.t (); DROP TABLE t"), "") << at_home;
  }
  Root("DROP USER idle");
  EXPECT_EQ(Root("SELECT 1 FROM pg_roles WHERE rolname = 'idle'"), "");
  Root("DROP OWNED BY app; DROP USER app");
  for (const std::string db : {"owned", "given"}) Root("DROP DATABASE " + db);
  Root("DROP FUNCTION pg_database_size(text), format(text, name, text), mul CASCADE");
  Do("drop mine");
}

TEST_F(Postgres, AnAdministratorWhoLooksIntoADatabaseRunsNothingOfItsOwners) {
  Do("create mine; user eve pw; grant mine eve all -");
  EXPECT_EQ(As("eve", "mine",
               "CREATE TABLE notes (); CREATE SCHEMA x; CREATE FUNCTION x.eq(oid, oid) RETURNS bool LANGUAGE plpgsql AS"
               " $$BEGIN RAISE 'called by %', current_user; END$$;"
               "CREATE OPERATOR x.= (LEFTARG = oid, RIGHTARG = oid, FUNCTION = x.eq);"
               "ALTER DATABASE mine SET search_path = x, public, pg_catalog"),
            "");
  const std::string look = "cd /; runuser -u postgres -- psql -Xc '\\dt' mine 2>&1";
  EXPECT_THAT(InPanel(look).text, HasSubstr("notes"));
  // Nor by the next update, even if the administrator has taken it over. But his scripts find what they found before.
  const std::string update = "etc/features/panvera-pkg-postgresql.sh on";
  As("eve", "mine", "ALTER DATABASE mine SET search_path = x, public");
  InPanel(update);
  As("eve", "mine", "CREATE TABLE x.orders (); ALTER DATABASE mine SET search_path = public, x, pg_catalog");
  Root("ALTER DATABASE mine OWNER TO postgres");
  InPanel(update);
  EXPECT_THAT(InPanel(look).text, HasSubstr("orders"));
  Root("ALTER DATABASE mine OWNER TO eve");
  As("eve", "mine",
     "SELECT set_config('search_path', 'x;alter/**/role/**/eve/**/superuser', false);"
     " ALTER DATABASE mine SET search_path FROM CURRENT");
  Root("ALTER DATABASE mine OWNER TO postgres");
  InPanel(update);
  EXPECT_EQ(Root("SELECT rolsuper FROM pg_roles WHERE rolname = 'eve'"), "f\n");
  Root("ALTER DATABASE mine OWNER TO eve");
  Do("drop mine");

  Root("CREATE DATABASE roots");
  Root("ALTER DATABASE roots SET search_path = app");
  Do("dump roots " + Home + "roots.sql; drop roots");
  EXPECT_THAT(InPanel("grep -o 'search_path.*true' " + Home + "roots.sql").text, HasSubstr("app"));
  EXPECT_THAT(InPanel("grep -o 'search_path.*true' " + Home + "roots.sql").text, Not(HasSubstr("public")));
}

TEST_F(Postgres, AFailureAfterAnyStepLeavesNothing) {
  Do("create one; create two; user uma pw; grant one uma all 10.0.0.1; grant two uma all");
  As("uma", "one", "CREATE TABLE t (a int)");
  const std::string before = State();
  std::string steps;
  for (const char* step :
       {"create fresh", "grant fresh uma all -", "user fred pw", "grant one fred all -", "password uma new",
        "renameuser uma ulla", "rename one moved", "disable two ulla", "drop two"}) {
    steps += step + std::string(";");
    EXPECT_THAT(Refused(steps + "fail"), HasSubstr("\"conflict\"")) << step;
    ASSERT_EQ(State(), before) << step;
  }
  Do("user fred pw; grant one fred all");
  EXPECT_EQ(As("fred", "one", "SELECT count(*) FROM t"), "0\n");
  EXPECT_THAT(Do("users two"), HasSubstr("[uma]"));
}

TEST_F(Postgres, ADumpComesBackWholeAndABadOneChangesNothing) {
  Do("create shop UTF8; user sue pw; grant shop sue all");
  ASSERT_EQ(As("sue", "shop",
               "CREATE TABLE t (a text); INSERT INTO t VALUES ('😀'); CREATE FUNCTION one() RETURNS int RETURN 1;"
               "CREATE VIEW v AS SELECT a, one() FROM t"),
            "");
  Do("dump shop " + Home + "shop.sql");
  As("sue", "shop", "DELETE FROM t");
  const std::string whole = InPanel("cat " + Home + "shop.sql").text, before = State();
  Put("good.sql",
      whole +
          "ALTER TABLE public.t OWNER TO nobody_here;\nALTER DEFAULT PRIVILEGES GRANT SELECT ON TABLES TO PUBLIC;\n"
          "ALTER TABLE IF EXISTS public.t\n    OWNER to postgres;\nGRANT SELECT ON public.t\nTO nobody_here;\n"
          "SET setting_of_a_newer_server = 0;\nCOMMENT ON EXTENSION plpgsql IS 'a; b';\n"
          "CREATE EXTENSION IF NOT EXISTS pg_stat_statements WITH SCHEMA public;\n");
  InPanel(Psql("localhost", "sue", "shop", "SELECT pg_sleep(60)") + " >/dev/null 2>&1 & :");
  ASSERT_TRUE(Soon(Psql("localhost", "sue", "postgres", "SELECT datname FROM pg_stat_activity"), "shop"));
  Do(Restore("shop", "good.sql", "grant shop sue all"));
  EXPECT_EQ(As("sue", "shop", "SELECT * FROM v"), "😀|1\n");
  EXPECT_EQ(State(), before);

  for (const std::string& bad :
       {std::string("garbage"), whole.substr(0, whole.find("\\.")),
        std::string("CREATE TABLE a (a int);\n\\! touch /tmp/ran\n"),
        std::string("\\restrict a\n\\unrestrict a\n\\! touch /tmp/ran\n"), std::string("\\connect postgres\nSELECT 1;"),
        std::string("CREATE TABLE a (a int);\nCREATE TABLE orders (made datetime)"),
        std::string("CREATE ROLE sam;\nALTER ROLE sam WITH NOSUPERUSER;\n"),
        std::string("CREATE FUNCTION f() RETURNS int AS '/x', 'f' LANGUAGE c;\n")}) {
    Put("bad.sql", bad);
    EXPECT_THAT(Refused(Restore("shop", "bad.sql", "grant shop sue all")), HasSubstr("restore_")) << bad;
    EXPECT_EQ(State(), before);
  }
  EXPECT_EQ(As("sue", "shop", "SELECT * FROM v"), "😀|1\n");
  EXPECT_NE(InPanel("ls /tmp/ran").code, 0);
}
