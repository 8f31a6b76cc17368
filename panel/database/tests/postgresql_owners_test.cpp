#include "dbkit.h"

using Server = dbkit::PostgreSql;
#include "owner_cases.h"

TEST_F(Owners, CanGoThoughOthersHaveLetThemIn) {
  for (const char* name : {"host", "guest"}) AddDatabase(name, "ann");
  ASSERT_EQ(As("host", "host",
               "CREATE TABLE t (a INT); GRANT SELECT ON t TO guest; GRANT CONNECT, CREATE ON DATABASE host TO guest")
                .code,
            0);
  ASSERT_EQ(As("guest", "host", "CREATE SCHEMA made; CREATE TABLE made.t AS SELECT 7").code, 0);
  Must("db.delete su=ann elid=" + Key("guest"));
  EXPECT_FALSE(Has("guest"));
  EXPECT_EQ(As("host", "host", "SELECT * FROM made.t").text, "7\n");

  // What runs with its owner's rights never becomes the host's: another guest would have them by it.
  AddDatabase("sly", "ann");
  ASSERT_EQ(As("host", "host", "GRANT CONNECT, CREATE ON DATABASE host TO sly").code, 0);
  ASSERT_EQ(As("sly", "host",
               "CREATE SCHEMA own; CREATE FUNCTION own.f(q TEXT) RETURNS VOID SECURITY DEFINER LANGUAGE plpgsql AS"
               " 'BEGIN EXECUTE q; END'")
                .code,
            0);
  Must("db.delete su=ann elid=" + Key("sly"));
  EXPECT_EQ(As("host", "host", "SELECT pg_get_userbyid(proowner) FROM pg_proc WHERE proname = 'f'").text, "sly\n");
}

TEST_F(Owners, LeaveNothingInTheServersOwnDatabases) {
  AddDatabase("closed", "ann");
  EXPECT_FALSE(GetsIn("closed", "template1"));
  EXPECT_TRUE(GetsIn("closed", "postgres"));
  EXPECT_NE(As("closed", "postgres", "SELECT lo_create(0)").code, 0);
  // From before.
  AsRoot("GRANT CONNECT ON DATABASE template1 TO closed");
  EXPECT_EQ(As("closed", "template1", "SELECT lo_create(0) > 0").text, "t\n");
  Must("db.delete su=ann elid=" + Key("closed"));
  EXPECT_FALSE(Has("closed"));
}

TEST_F(Owners, AreDeletedThoughADatabaseWithTheirTablesLetsNobodyIn) {
  for (const char* name : {"shut", "guest"}) AddDatabase(name, "ann");
  ASSERT_EQ(As("shut", "shut", "GRANT ALL ON DATABASE shut TO guest; GRANT ALL ON SCHEMA public TO guest").code, 0);
  ASSERT_EQ(As("guest", "shut", "CREATE TABLE t (a INT)").code, 0);
  ASSERT_EQ(As("shut", "shut", "ALTER DATABASE shut SET local_preload_libraries = 'none'").code, 0);
  Must("db.delete su=ann elid=" + Key("guest"));
  EXPECT_FALSE(Has("guest"));
}

TEST_F(Owners, AnOpenTransactionKeepsNobodyFromBeingSuspended) {
  AddUser("sid", "limit_db=9 limit_db_users=9");
  AddDatabase("grip", "sid");
  const std::string hold =
      "BEGIN; ALTER USER grip PASSWORD 'x'; ALTER DATABASE grip CONNECTION LIMIT 9; SELECT pg_sleep(600)";
  InPanel("(setsid " + Server::Client("grip", "grip-secret", "grip", "localhost") + testkit::Quote(hold) +
          " >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon(Server::root + "'SELECT query FROM pg_stat_activity'", "(600)"));
  EXPECT_EQ(InPanel("timeout 40 sbin/axoctl -m panvera user.suspend elid=sid").code, 0);
  EXPECT_FALSE(GetsIn("grip", "grip"));
}

TEST_F(Owners, AreSuspendedThoughTheyHaveTakenAllOfTheServersLocks) {
  AddUser("max", "limit_db=9 limit_db_users=9");
  for (const char* name : {"greedy", "modest"}) AddDatabase(name, name == std::string("greedy") ? "max" : "ann");
  const std::string take =
      "DO $$ BEGIN FOR i IN 1..99999999 LOOP BEGIN PERFORM pg_advisory_lock(i); EXCEPTION WHEN OTHERS THEN EXIT; END;"
      " END LOOP; PERFORM pg_sleep(600); END $$";
  const std::string client = Server::Client("greedy", "greedy-secret", "greedy", "localhost") + testkit::Quote(take);
  InPanel("(setsid timeout 60 sh -c " + testkit::Quote("while :; do " + client + "; sleep 1; done") +
          " >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("! " + Server::root + "'SELECT 1'"));
  Must("user.suspend elid=max");
  EXPECT_FALSE(GetsIn("greedy", "greedy"));
  EXPECT_TRUE(GetsIn("modest", "modest"));
}

TEST_F(Owners, PassADatabaseWithoutTheRightsOfOthers) {
  for (const char* name : {"given", "mine"}) AddDatabase(name, "ann");
  ASSERT_EQ(As("given", "given",
               "CREATE TABLE t (a INT); INSERT INTO t VALUES (7); GRANT ALL ON t TO mine;"
               "GRANT CONNECT ON DATABASE given TO mine, PUBLIC")
                .code,
            0);
  EXPECT_EQ(As("mine", "given", "SELECT a FROM t").text, "7\n");
  Must("passdb sok=ok new_owner=bob elid=" + Key("given"));
  EXPECT_FALSE(GetsIn("mine", "given"));
  EXPECT_EQ(As("given", "given", "SELECT a FROM t").text, "7\n");
  // With the old password ann can let herself in again, until there is another one.
  ASSERT_EQ(As("given", "given", "GRANT CONNECT ON DATABASE given TO mine").code, 0);
  EXPECT_TRUE(GetsIn("mine", "given"));
  Must(User("given", "su=bob elid=given password=new-secret"));
  EXPECT_FALSE(GetsIn("mine", "given"));
}

TEST_F(Owners, KeepWhomTheyHaveLetInAfterARestore) {
  for (const char* name : {"open", "report"}) AddDatabase(name, "ann");
  ASSERT_EQ(As("open", "open",
               "CREATE TABLE t (a INT); INSERT INTO t VALUES (7); GRANT SELECT ON t TO report;"
               "GRANT CONNECT ON DATABASE open TO report")
                .code,
            0);
  const std::string hba = "/etc/postgresql/15/main/pg_hba.conf";
  InPanel("echo 'host open report 192.0.2.7/32 md5' >>" + hba);
  Must("db.dump name=open backuptmpdir=/var/www/ann/data server=PostgreSQL");
  Must("db.restore type=db su=ann server=PostgreSQL name=open path=/var/www/ann/data/open.sql");
  EXPECT_EQ(InPanel("grep -oE '(open|backup).*192.0.2.7/32' " + hba + " | tr '\\t' ' '").text,
            "open report 192.0.2.7/32\n");
  EXPECT_EQ(As("report", "open", "SELECT a FROM t").text, "7\n");
  EXPECT_NE(As("report", "open", "DELETE FROM t").code, 0);
  Must("db.delete su=ann elid=" + Key("report"));
  EXPECT_FALSE(Has("report"));
}

/// An older server's hash holds the account's name.
TEST_F(Owners, RenameAnAccountThatKeepsItsPassword) {
  AddDatabase("aged", "ann");
  AsRoot("SET password_encryption = md5; ALTER USER aged PASSWORD 'aged-secret'");
  EXPECT_THAT(Must("db.users.edit su=ann elid=aged plid=" + Key("aged")), HasSubstr("aged-secret"));
  Must(User("aged", "su=ann elid=aged username=anew"));
  EXPECT_EQ(InPanel(Server::Client("anew", "aged-secret", "aged", "localhost") + "'SELECT 7'").text, "7\n");
}

TEST_F(Owners, ComeBackWithAPasswordThatTheyHaveChangedThemselves) {
  AddUser("zoe", "limit_db=1 limit_db_users=1");
  AddDatabase("own", "zoe");
  EXPECT_THAT(Must("db.users.edit su=zoe elid=own plid=" + Key("own")), HasSubstr("own-secret"));
  ASSERT_EQ(As("own", "own", "ALTER USER own PASSWORD 'changed'").code, 0);
  Must("backup2.metadata command=dump user=zoe filename=tmp/zoe.xml");
  Must("db.delete elid=" + Key("own"));
  Must("backup2.metadata command=restore report_owner=root user=zoe filename=tmp/zoe.xml");
  EXPECT_EQ(InPanel(Server::Client("own", "changed", "own", "localhost") + "'SELECT 7'").text, "7\n");
}

// Its clients look there for Kerberos' tickets.
TEST_F(Owners, APipeInTmpHaltsNobodyElse) {
  AddDatabase("calm", "bob");
  ASSERT_EQ(InPanel("runuser -u ann -- mkfifo /tmp/krb5cc_0 /tmp/krb5cc_$(id -u bob)").code, 0);
  EXPECT_EQ(InPanel("timeout 40 sbin/axoctl -m panvera db su=bob").code, 0);
  const std::string client = Server::Client("calm", "calm-secret", "calm", "localhost");
  EXPECT_EQ(InPanel("timeout 40 runuser -u bob -- " + client + "'SELECT 7'").text, "7\n");
  InPanel("rm /tmp/krb5cc_*");
}

TEST_F(Owners, NobodyKeepsTheServerFromFreeingItsNumbersOfTransactions) {
  AddDatabase("keeper", "ann");
  Leave(Server::Client("keeper", "keeper-secret", "keeper", "localhost") +
            "'CREATE TEMP TABLE t (n INT)' -c 'SELECT pg_sleep(600)'",
        "(600)");
  const std::string job = "sed 's/^[^a-z]*postgres //' /etc/cron.d/panvera-postgresql | runuser -u postgres -- sh";
  const std::string running = "SELECT count(*) FROM pg_stat_activity WHERE query LIKE '%(600)'";
  InPanel(job);
  EXPECT_EQ(AsRoot(running + " AND usename = 'keeper'"), "1\n");
  AsRoot(
      "UPDATE pg_database SET datfrozenxid = ((txid_current() + 3094967296) % 4294967296)::text::xid"
      " WHERE datname = 'keeper'");  // as after 1,200 million more
  InPanel(job);
  EXPECT_TRUE(Soon(Server::root + testkit::Quote(running + " AND usename = 'keeper'"), "0"));
  Must("db.delete elid=" + Key("keeper"));
}

TEST_F(Owners, ACustomersProgramAtTheServersPortIsNotToldThePassword) {
  AddDatabase("bait", "ann");
  // An administrator's "nft -f /etc/nftables.conf" begins so.
  InPanel("systemctl stop postgresql@15-main; nft flush ruleset; sbin/keeprules.sh");
  // It refuses TLS, and asks for the password in clear.
  const std::string program =
      "use IO::Socket::INET; my $l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', LocalPort => 5432, Listen => 0)"
      " or die; while (my $c = $l->accept) { sysread $c, my $said, 8; syswrite $c, 'N'; sysread $c, $said, 999;"
      " syswrite $c, 'R' . pack('NN', 8, 3); sysread $c, $said, 999; print $said; exit }";
  InPanel("systemd-run -q --unit=impostor --uid=ann -p StandardOutput=file:/tmp/told perl -e " +
          testkit::Quote(program));
  ASSERT_TRUE(Soon("ss -Htln sport = 5432", "127.0.0.1"));
  EXPECT_TRUE(Refused("-o xml db.users elid=" + Key("bait"), "'ann' has taken the server's port"));
  EXPECT_EQ(InPanel("timeout 2 bash -c '</dev/tcp/127.0.0.1/5432'").code, 124) << "whoever didn't look first";
  // The kernel answers the second caller without asking the program, for the first fills its queue.
  InPanel("PGPASSWORD=bait timeout 2 psql -h 127.0.0.1 -U bait bait");
  EXPECT_EQ(InPanel("systemctl stop impostor; cat /tmp/told").text, "");
  // Two that call each other at the same time are connected, too.
  EXPECT_EQ(InPanel("runuser -u ann -- perl -MIO::Socket::INET -e 'my $l = IO::Socket::INET->new(Listen => 1) or die;"
                    " print q(called) if IO::Socket::INET->new(LocalPort => 5432, PeerAddr => q(127.0.0.1),"
                    " PeerPort => $l->sockport, Timeout => 2)' 2>&1")
                .text,
            "");
  InPanel("systemctl start postgresql@15-main");
  EXPECT_TRUE(GetsIn("bait", "bait"));
}

TEST_F(Owners, ACustomersProgramHasNoWayToTheCloudsDataWhileNftablesRestarts) {
  const std::string asks = "bash -c '</dev/tcp/169.254.169.254/80' 2>&1", refused = "Permission denied";
  InPanel("sbin/keeprules.sh; nft flush ruleset");
  EXPECT_THAT(InPanel("runuser -u ann -- " + asks).text, HasSubstr(refused));
  EXPECT_THAT(InPanel("timeout 2 " + asks).text, Not(HasSubstr(refused)));
  // An administrator lets her in.
  InPanel("sed -i.was 's/{ 33, .* }; }/{ 33 }; }/' /etc/panvera-cloud.nft; sbin/keeprules.sh");
  EXPECT_THAT(InPanel("timeout 2 runuser -u ann -- " + asks).text, Not(HasSubstr(refused)));
  InPanel("mv /etc/panvera-cloud.nft.was /etc/panvera-cloud.nft; sbin/keeprules.sh");
}

// Where a listener's queue is full, a connection waits for a second, and can come to whoever has the port by then.
TEST_F(Owners, ACustomersProgramThatTakesTheConnectionIsNotTheServer) {
  const std::string program =
      "use IO::Socket::INET; my $l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', LocalPort => 5999, Listen => 1)"
      " or die; $> = getpwnam 'ann'; while (my $c = $l->accept) { sysread $c, my $said, 8; syswrite $c, 'N';"
      " sysread $c, $said, 999; my $ready = 'Z' . pack('Na', 5, 'I'); syswrite $c, 'R' . pack('NN', 8, 0) . $ready;"
      " while (sysread $c, $said, 999) { syswrite $c, 'I' . pack('N', 4) . $ready } }";
  InPanel("systemd-run -q --unit=taker perl -e " + testkit::Quote(program));
  ASSERT_TRUE(Soon("ss -Htln sport = 5999", "127.0.0.1"));
  EXPECT_TRUE(
      Refused("db.server.edit sok=ok type=postgresql name=Other host=127.0.0.1:5999 username=postgres password=x",
              "'ann' has taken the server's port"));
  InPanel("systemctl stop taker");
}
