#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "dump_cases.h"

TEST_F(Dumps, ARestoredDatabaseSortsAsBefore) {
  AddFilled("sorted");
  AsRoot("DROP DATABASE sorted");
  AsRoot("CREATE DATABASE sorted OWNER sorted TEMPLATE template0 LC_COLLATE 'C'");
  Must(Restore("sorted", "CREATE TABLE t (n INT); INSERT INTO t VALUES (8);"));
  EXPECT_EQ(As("sorted", "sorted", "SELECT datcollate, datctype FROM pg_database WHERE datname = 'sorted'").text,
            "C|C.UTF-8\n");
}

TEST_F(Dumps, OfDatabasesWithoutAnEncodingAreLoadedWhereTheirBytesFit) {
  AddFilled("utf");
  Must(NewDatabase("bytes", "ann") + " charset=SQL_ASCII");
  const std::string head = "SET client_encoding = 'SQL_ASCII';\nCREATE TABLE t (n TEXT);\nCOPY t FROM stdin;\n";
  EXPECT_TRUE(Refused(Restore("utf", head + "M\xFCller\n\\.\n"), "could not be loaded"));
  EXPECT_EQ(Number("utf"), "7\n");
  Must(Restore("utf", head + "Müller\n\\.\n"));
  EXPECT_EQ(Number("utf"), "Müller\n");
  Must(Restore("bytes", head + "M\xFCller\n\\.\n"));
  EXPECT_EQ(Number("bytes"), "M\xFCller\n");
}

TEST_F(Dumps, WhatOnlyAnAdministratorMayCreateRefusesNoDump) {
  AddFilled("published");
  Must(Restore("published",
               "CREATE TABLE t (n INT); INSERT INTO t VALUES (8); CREATE PUBLICATION p FOR ALL TABLES; "
               "ALTER PUBLICATION p ADD TABLE t; CREATE FUNCTION f() RETURNS event_trigger LANGUAGE plpgsql "
               "AS 'BEGIN END'; CREATE EVENT TRIGGER e ON ddl_command_end EXECUTE FUNCTION f();"));
  EXPECT_EQ(Number("published"), "8\n");
}

TEST_F(Dumps, MayNeedWhatOnlyAnAdministratorInstalls) {
  AddFilled("stamped");
  InPanel("env -C / runuser -u postgres -- psql -Xq stamped -c 'CREATE EXTENSION moddatetime'");
  ASSERT_EQ(As("stamped", "stamped",
               "ALTER TABLE t ADD changed TIMESTAMP; CREATE TRIGGER m BEFORE UPDATE ON t FOR EACH ROW"
               " EXECUTE FUNCTION moddatetime(changed)")
                .code,
            0);
  // Its package has gone.
  InPanel(
      "cd /usr/share/postgresql/15/extension && env -C / runuser -u postgres -- psql -Xq stamped -c"
      " 'CREATE EXTENSION refint' && mv refint.control /tmp");
  Must("db.dump name=stamped server=PostgreSQL backuptmpdir=" + home);
  for (int times = 0; times < 2; ++times)
    Must("db.restore type=db su=ann server=PostgreSQL name=stamped path=" + home + "/stamped.sql");
  EXPECT_EQ(As("stamped", "stamped", "UPDATE t SET n = 8 RETURNING changed IS NULL").text, "f\n");
}

TEST_F(Dumps, MayBeginByDroppingWhatANewDatabaseLacks) {
  AddFilled("cleaned");
  ASSERT_EQ(As("cleaned", "cleaned",
               "CREATE SCHEMA s; CREATE TABLE s.k (id SERIAL PRIMARY KEY, t INT UNIQUE); SELECT lo_create(7);"
               " CREATE FUNCTION f() RETURNS INT RETURN 1; CREATE VIEW v AS SELECT f()")
                .code,
            0);
  const auto dump = InPanel("env PGPASSWORD=cleaned-secret pg_dump --clean -h localhost -U cleaned cleaned");
  // As older servers write it.
  Must(Restore("cleaned", dump.text + "CREATE SCHEMA public;\nCREATE PROCEDURAL LANGUAGE plpgsql;\n"));
  EXPECT_EQ(Number("cleaned"), "7\n");
}

TEST_F(Dumps, HoldFunctionsThatNameTablesWithoutTheirSchema) {
  AddFilled("plain");
  ASSERT_EQ(As("plain", "plain",
               "CREATE FUNCTION f() RETURNS BIGINT LANGUAGE sql STABLE AS 'SELECT COUNT(*) FROM t';"
               "CREATE MATERIALIZED VIEW m AS SELECT f()")
                .code,
            0);
  Must("db.dump name=plain server=PostgreSQL backuptmpdir=" + home);
  Must("db.restore type=db su=ann server=PostgreSQL name=plain path=" + home + "/plain.sql");
  EXPECT_EQ(As("plain", "plain", "SELECT * FROM m").text, "1\n");
}

TEST_F(Dumps, GiveNobodyTheRightsOfAnAdministratorWhoLoadsThemByHand) {
  AddFilled("trap");
  ASSERT_EQ(As("trap", "trap", "CREATE FUNCTION f() RETURNS name SECURITY DEFINER RETURN current_user").code, 0);
  Must("db.dump name=trap backuptmpdir=/tmp server=PostgreSQL");
  ASSERT_EQ(As("trap", "trap", "DROP FUNCTION f").code, 0);
  EXPECT_THAT(InPanel("env -C / runuser -u postgres -- psql -Xq trap </tmp/trap.sql 2>&1").text,
              HasSubstr("Load this dump as a user of the database, not as postgres"));
  EXPECT_THAT(As("trap", "trap", "SELECT f()").text, HasSubstr("does not exist"));
  EXPECT_EQ(InPanel("PGPASSWORD=trap-secret psql -Xq -h localhost -U trap trap </tmp/trap.sql 2>&1 | grep WARN").text,
            "");
  EXPECT_EQ(As("trap", "trap", "SELECT f()").text, "trap\n");
}

TEST_F(Dumps, TellWhereASiteFindsItsTables) {
  AddFilled("app");
  ASSERT_EQ(As("app", "app",
               "CREATE SCHEMA own; ALTER TABLE t SET SCHEMA own; ALTER DATABASE app SET search_path = own, public;"
               "ALTER ROLE app SET timezone = 'Asia/Tokyo'; ALTER DATABASE app SET default_transaction_read_only = on")
                .code,
            0);
  Must("db.dump name=app server=PostgreSQL backuptmpdir=" + home);
  Must("db.delete elid='app->PostgreSQL'");
  AddFilled("later");
  Must("db.restore type=db su=ann server=PostgreSQL name=later path=" + home + "/app.sql");
  EXPECT_EQ(As("later", "later", "SELECT n, current_setting('timezone') FROM t").text, "7|Asia/Tokyo\n");
  EXPECT_EQ(As("later", "later", "UPDATE t SET n = 8 RETURNING n").text, "8\n");
}

TEST_F(Dumps, HoldATableThatItsSiteJustFillsAnew) {
  AddFilled("filled");
  Leave(Server::Client("filled", "filled-secret", "filled", "localhost") +
            "'BEGIN; TRUNCATE t; INSERT INTO t VALUES (8); SELECT pg_sleep(12); COMMIT'",
        "PgSleep|BEGIN; TRUNCATE t");
  Must("db.dump name=filled backuptmpdir=/tmp server=PostgreSQL");
  EXPECT_THAT(InPanel("cat /tmp/filled.sql").text, HasSubstr("\n8\t"));
}

TEST_F(Dumps, DontWaitUntilNoTableIsLocked) {
  AddFilled("queue");
  const std::string client = Server::Client("queue", "queue-secret", "queue", "localhost");
  InPanel("for i in 1 2 3 4; do (timeout 60 sh -c " +
          testkit::Quote("while :; do " + client + "'BEGIN; LOCK TABLE t; SELECT pg_sleep(0.2); COMMIT'; done") +
          " &) >/dev/null 2>&1; done; sleep 1");
  EXPECT_EQ(InPanel("timeout 30 sbin/axoctl -m panvera db.dump name=queue backuptmpdir=/tmp server=PostgreSQL").code,
            0);
}
