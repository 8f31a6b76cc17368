// Several users on one database, as MariaDB has them.
#include <kit/browser.h>

#include "dbkit.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class DbUsers : public dbkit::On<dbkit::MariaDb> {};

TEST_F(DbUsers, MayDoWhatIsTickedInTheBrowser) {
  testkit::Browser browser(system());
  LogIn(browser, "ann");
  browser.Press("nav a[href='?func=db']");
  browser.Press(".toolbar button.new");
  for (const char* field : {"[name=name]", "[name=username]"}) browser.Type(field, "shop");
  // The name followed by -secret, like the passwords of the other accounts that As and GetsIn sign
  // in with.
  browser.Type("[name=password]", "shop-secret");
  browser.Press("form.sheet button.main");
  ASSERT_EQ(As("shop", "shop", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)").code, 0);

  // The same selector on two pages: first the database in the list, then its account.
  browser.Press("tbody td a");
  browser.Press("tbody td a");
  // The right to insert was on, as the statement above has shown, so this click takes it away.
  browser.Tick("#in-insert");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(As("shop", "shop", "SELECT n FROM t").text, "7\n");
  EXPECT_THAT(As("shop", "shop", "INSERT INTO t VALUES (8)").text, HasSubstr("denied"));
  EXPECT_EQ(browser.Errors(), "");
}

// As guides have administrators do it. The panel comes by the socket.
TEST_F(DbUsers, AreChangedAlsoWhenRootHasGotAPasswordByHand) {
  AddDatabase("kept", "ann");
  AsRoot("ALTER USER root@localhost IDENTIFIED BY 'by-hand'");
  EXPECT_THAT(Must("db.users su=ann elid=" + Key("kept")), HasSubstr("kept"));
  Must(User("kept", "su=ann elid=kept password=other-secret"));
  // Root still gets in with the password set by hand: the panel has changed kept's account without
  // resetting root's.
  EXPECT_EQ(InPanel(dbkit::MariaDb::Client("root", "by-hand", "kept", "localhost") + "'SELECT 1'").text, "1\n");
}

TEST_F(DbUsers, ComeFromTheAllowedAddressesOnly) {
  // The server listens on every address and compares clients by address alone. The file's 99 makes
  // it read after the others, so its values win.
  InPanel(
      "printf '[mysqld]\\nbind-address=*\\nskip-name-resolve\\n' >/etc/mysql/mariadb.conf.d/99-test.cnf;"
      " systemctl restart mariadb");
  AddDatabase("far", "ann");
  // Connects from the network namespace outside, which stands for another machine. The argument is
  // the server's address, and so decides whether IPv4 or IPv6 is used.
  const auto from_outside = [](const std::string& address) {
    return InPanel("ip netns exec outside " + dbkit::MariaDb::Client("far", "far-secret", "far", address) +
                   "'SELECT 1'")
               .code == 0;
  };
  EXPECT_EQ(InPanel(dbkit::MariaDb::Client("far", "far-secret", "far", "127.0.0.1") + "'SELECT 7'").text, "7\n");
  EXPECT_FALSE(from_outside("192.0.2.1"));
  Must(User("far", "su=ann elid=far remote_access=on addr_list=192.0.2.2"));
  Must(User("far", "su=ann elid=far password=far-secret"));  // what isn't sent stays
  // Nor does a page change what it doesn't show, as here, where the server was opened by hand.
  Must(User("far", "su=ann elid=far hide_remote_access=on remote_access=off addr_list="));
  EXPECT_TRUE(from_outside("192.0.2.1"));
  // Only the IPv4 address was allowed, so the same client is a stranger over IPv6.
  EXPECT_FALSE(from_outside("2001:db8::1"));
  // A new list replaces the old one. The address is spelt unusually on purpose: the server sees
  // the client as 2001:db8::2, so the panel has to bring it to that form.
  Must(User("far", "su=ann elid=far addr_list=2001:DB8:0::2"));
  EXPECT_TRUE(from_outside("2001:db8::1"));
  EXPECT_FALSE(from_outside("192.0.2.1"));
  Must(User("far", "su=ann elid=far remote_access=off"));
  EXPECT_FALSE(from_outside("192.0.2.1"));
  // Closing remote access must leave the local account working.
  EXPECT_EQ(As("far", "far", "CREATE TABLE t (n INT)").code, 0);
}

TEST_F(DbUsers, LetSitesHereInAlsoWhereTheServerIsAnotherMachine) {
  // A second MariaDB with its own data directory runs in the other namespace. The line in the
  // hosts file gives this machine the name web.example, by which that server will know it.
  InPanel(R"(echo 192.0.2.1 web.example >>/etc/hosts; mkdir /srv/far; chown mysql /srv/far
    mariadb-install-db --user=mysql --datadir=/srv/far --auth-root-authentication-method=normal >/dev/null
    systemd-run -q ip netns exec outside mariadbd --no-defaults --user=mysql --datadir=/srv/far --socket=/srv/far/socket)");
  // Its socket is a file, so it can be reached from here despite the separate network. Root is let
  // in from everywhere because the panel will come over TCP.
  EXPECT_TRUE(
      Soon(R"(mariadb -S /srv/far/socket -e "GRANT ALL ON *.* TO root@'%' IDENTIFIED BY 'x' WITH GRANT OPTION")"));
  // Who writes its address over this machine's server, in place of adding it.
  AddDatabase("here", "ann");
  const std::string over = "db.server.edit sok=ok elid=MySQL host=192.0.2.2 username=root password=x";
  // The database here exists on the old server only, so pointing the entry at the other one would
  // lose it.
  EXPECT_THAT(Call(over).text, HasSubstr("not on the new one"));
  Must("db.server.edit sok=ok version=exist type=mysql name=Far host=192.0.2.2 username=root password=x");
  // The same request now fails for another reason: Far already has that address.
  EXPECT_THAT(Call(over).text, HasSubstr("in the list already"));
  Must("db.edit sok=ok su=ann server=Far name=blog username=blog password=blog-secret");
  const auto gets_in = [](const std::string& password) {
    return InPanel(dbkit::MariaDb::Client("blog", password, "blog", "192.0.2.2") + "'SELECT 7'").text == "7\n";
  };
  // Nor does it refuse them all for what one customer's program does.
  InPanel("for n in $(seq 150); do (exec 3<>/dev/tcp/192.0.2.2/3306; read -n 9 <&3); done");
  EXPECT_TRUE(gets_in("blog-secret"));

  // Its name servers fail, also when the account is an old one, with a password that he has changed himself.
  const std::string far = "mariadb -S /srv/far/socket -Ne ";
  // Leaves blog only the account bound to the host name, with a password that the panel doesn't
  // know. Removing the mark from the list of applied fixes makes the next start run fix_db_hosts
  // again.
  InPanel(far +
          "\"DROP USER blog@192.0.2.1; SET PASSWORD FOR blog@web.example = PASSWORD('changed')\";"
          "sed -i /fix_db_hosts/d var/fixlist_panvera");
  Restart();
  // The panel is killed and waited for, then the other server is frozen: connections to it may
  // still open, but get no answer. The brackets in the pattern keep pkill from matching the shell
  // that runs it.
  InPanel(
      "pid=$(cat var/panvera.pid); kill -9 $pid; tail --pid=$pid -f /dev/null; pkill -STOP -f '[d]atadir=/srv/far'");
  const time_t began = time(nullptr);
  Restart();
  EXPECT_LT(time(nullptr) - began, 20) << "the panel's start waits for another machine that is stuck";
  InPanel("pkill -CONT -f '[d]atadir=/srv/far'");
  // Does what the start had to put off while the server was stuck.
  Must("db.unfinished");
  EXPECT_TRUE(gets_in("changed"));
  // The accounts for this machine's own address and name are no remote access that the customer
  // has asked for.
  EXPECT_THAT(Must("db.users.edit su=ann elid=blog 'plid=blog->Far'"), Not(HasSubstr("remote_access: on")));
  // Without the name and with the server's host cache emptied, only an account bound to the
  // address can match. The next line thus proves that it was made again, and with the changed
  // password.
  InPanel("sed -i /web.example/d /etc/hosts; " + far + "'FLUSH HOSTS'");
  EXPECT_TRUE(gets_in("changed"));
  Must("db.delete 'elid=blog->Far'");
  Must("db.server.delete elid=Far");
}

TEST_F(DbUsers, AHashTakesThePlaceOfTheStoredPassword) {
  AddDatabase("moved", "ann");
  // PASSWORD gives an asterisk and 40 hexadecimal digits; cutting at 41 drops the line break.
  const std::string hash = AsRoot("SELECT PASSWORD('copy-secret')").substr(0, 41);
  Must(User("moved", "su=ann elid=moved username=copy hash=on 'password=" + hash + "'"));
  EXPECT_TRUE(GetsIn("copy", "moved"));
  // The plain password is unknown now, so a backup gets the hash, marked as one.
  EXPECT_THAT(Must("-o xml db.users.edit su=ann backup2=on elid=copy plid=" + Key("moved")),
              AllOf(HasSubstr("<password>" + hash), HasSubstr("<hash>on")));
}

TEST_F(DbUsers, ComeBackWithAPasswordThatTheyHaveChangedThemselves) {
  AddDatabase("own", "ann");
  // Gives the account further hosts besides localhost. SET PASSWORD below changes only the one
  // that is signed in, so they differ afterwards.
  Must(User("own", "su=ann elid=own remote_access=on"));
  ASSERT_EQ(As("own", "own", "SET PASSWORD = PASSWORD('changed')").code, 0);
  // The backup must carry the hash that the server has now, not the password the panel once
  // stored.
  const std::string hash = AsRoot("SELECT PASSWORD('changed')").substr(0, 41);
  EXPECT_THAT(Must("-o xml db.users.edit su=ann backup2=on elid=own plid=" + Key("own")),
              AllOf(HasSubstr("<password>" + hash), HasSubstr("<hash>on")));
}

TEST_F(DbUsers, PhpMyAdminsListFollowsTheServersAtAnUpgrade) {
  // Points the panel at an empty list and removes every mark of the fix from its text files, so
  // that the next start takes the upgrade step again.
  InPanel(
      "touch /tmp/servers.php; echo 'path phpmyadmin-servers /tmp/servers.php' >>etc/panvera.conf;"
      " grep -rl fix_25761_remotedb etc var --exclude='*.log' --exclude='*.db*' | xargs sed -i /fix_25761_remotedb/d");
  Restart();
  EXPECT_EQ(InPanel("cat /tmp/servers.php").text,
            "<?php $cfg['Servers'] = array(1 => array('auth_type' => 'cookie', 'host' => 'localhost', "
            "'extension' => 'mysqli', 'verbose' => 'MySQL')); ?>\n");
}

TEST_F(DbUsers, WhatADeletedOneHasDefinedNeverRunsAsHisNamesake) {
  AddDatabase("left", "ann");
  Must(User("left", "su=ann username=heir password=heir-secret"));
  // A function and a view run with their definer's rights by default, so who() tells whose rights
  // those are: at first left's.
  As("left", "left",
     "CREATE FUNCTION who() RETURNS TEXT DETERMINISTIC RETURN CURRENT_USER(); CREATE VIEW v AS SELECT who()");
  Must("db.users.delete su=ann elid=left plid=" + Key("left"));
  // Deleting left has handed his definitions to heir, the account that remained.
  EXPECT_EQ(As("heir", "left", "SELECT * FROM v").text, "heir@localhost\n");
  Must("db.users.delete su=ann elid=heir plid=" + Key("left"));
  // Nobody remained to take the definitions over, and now bob gets an account with the very name
  // of their last definer. They must not come alive under it.
  AddDatabase("heir", "bob");
  Must(User("left", "su=ann username=next password=next-secret"));
  EXPECT_EQ(As("next", "left", "SELECT * FROM v").text, "next@localhost\n");
}

TEST_F(DbUsers, WhoMayWriteGetsTheTriggersOfOneWhoMayNot) {
  AddDatabase("orders", "ann");
  // The reader may neither insert, delete nor create routines, so he can't stand in as definer for
  // everything that follows.
  Must(User("orders", "su=ann username=reader password=reader-secret select=on update=on create_view=on"));
  As("orders", "orders",
     "CREATE TABLE t (n INT); CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW SET NEW.n = 2 * NEW.n;"
     " CREATE VIEW v AS SELECT * FROM t; CREATE PROCEDURE p() DELETE FROM t;"
     " CREATE FUNCTION f(n INT) RETURNS INT DETERMINISTIC RETURN n; CREATE VIEW w AS SELECT f(n) FROM t");
  Must("db.users.delete su=ann elid=orders plid=" + Key("orders"));
  // With orders gone, the view must still work for the one account left.
  EXPECT_EQ(As("reader", "orders", "SELECT * FROM v").code, 0);
  Must(User("orders", "su=ann username=seller password=seller-secret"));
  Must(User("orders", "su=ann elid=reader password=reader-secret"));
  // The trigger doubles 2 to 4, and w shows it through f. Then p empties the table and v prints
  // nothing, so the whole output is a single 4.
  EXPECT_EQ(As("seller", "orders", "INSERT INTO t VALUES (2); SELECT * FROM w; CALL p(); SELECT * FROM v").text, "4\n");
}

TEST_F(DbUsers, WhatOneHasDefinedNeverGetsAnothersRights) {
  AddDatabase("mine", "ann");
  As("mine", "mine", "CREATE TABLE t SELECT 7 AS n");
  // The account mine now has two databases, while helper below gets only shared.
  Must("db.edit sok=ok su=ann server=MySQL name=shared user=mine");
  Must(User("shared", "su=ann username=helper password=helper-secret"));
  // Helper can create this function although he may not read mine.t; it would fail when run with
  // his rights.
  As("helper", "shared",
     "CREATE FUNCTION f() RETURNS INT READS SQL DATA RETURN (SELECT n FROM mine.t); CREATE VIEW v AS SELECT f()");
  // Without these rights helper is a poor definer, which tempts the panel to hand f and v to mine.
  // Under that name f would read the 7.
  Must(User("shared", "su=ann elid=helper create_routine=off create_view=off"));
  Must(User("shared", "su=ann elid=mine password=mine-secret"));
  EXPECT_THAT(As("helper", "shared", "SELECT * FROM v").text, HasSubstr("ERROR"));
}

TEST_F(DbUsers, LetNobodyInInSql) {
  AddDatabase("club", "ann");
  As("club", "club", "CREATE TABLE t (n INT); CREATE PROCEDURE p() SELECT 1");
  // Counts how many of three grants succeed: on the database, on a table and on a procedure. The
  // server keeps these rights apart, so each has to be tried.
  const auto may_grant = [] {
    int count = 0;
    for (const std::string what : {"SELECT ON club.*", "SELECT ON club.t", "EXECUTE ON PROCEDURE club.p"})
      count += As("club", "club", "GRANT " + what + " TO root@localhost").code == 0;
    return count;
  };
  EXPECT_EQ(may_grant(), 0);
  // As they could before an update.
  AsRoot(
      "GRANT ALL ON club.* TO club@localhost WITH GRANT OPTION; GRANT SELECT ON club.t TO club@localhost WITH GRANT"
      " OPTION; GRANT EXECUTE ON PROCEDURE club.p TO club@localhost WITH GRANT OPTION;"
      "GRANT ALL ON club.* TO roots@localhost IDENTIFIED BY 'x' WITH GRANT OPTION");
  // Shows that the set-up works; otherwise the 0 after the fix would prove nothing.
  EXPECT_EQ(may_grant(), 3);
  InPanel("sed -i /fix_db_granting/d var/fixlist_panvera");
  Restart();
  Must("db.unfinished");
  EXPECT_EQ(may_grant(), 0);
  // Only the right to pass rights on is taken. The call prints 1, the empty table nothing and the
  // last query 7.
  EXPECT_EQ(As("club", "club", "CALL p; SELECT * FROM t; SELECT 7").text, "1\n7\n");
  // The account made by hand keeps its right to grant.
  EXPECT_EQ(AsRoot("SELECT User FROM mysql.db WHERE Grant_priv = 'Y'"), "roots\n");
}

TEST_F(DbUsers, HaveNoNameToWhichGuidesGrantAll) {
  AddDatabase("blog", "ann");
  const std::string admin = User("blog", "su=ann username=admin password=secret-secret");
  EXPECT_TRUE(Refused(admin, "reserved"));
  EXPECT_TRUE(Refused(User("blog", "su=ann elid=blog username=admin"), "reserved"));
  EXPECT_TRUE(
      Refused("db.edit sok=ok su=ann server=MySQL name=more username=admin password=secret-secret", "reserved"));
  Must(admin + " backup2=on");  // as a restore brings it back

  // Not by an archive that anybody can write.
  const std::string present = "SELECT User FROM mysql.user WHERE User IN ('admin', 'prometheus')";
  // Ends in an open value: off for an archive that a customer could have written, on for the
  // panel's own.
  const std::string restore = "backup2.metadata command=restore report_owner=ann user=ann filename=tmp/ann.xml ours=";
  // Dumped while admin still exists, so that the file holds him for both restores below.
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must("db.users.delete su=ann elid=admin plid=" + Key("blog"));
  // An archive in an older format, owned by ann and naming a reserved account with a hash.
  InPanel(
      "cd ~ann && echo '<doc><mysql><item><name>moved</name><dbuser><dbusername>prometheus</dbusername><dbuserhash>"
      "*A4B6157319038724E3560894F7F932C8886EBFCF</dbuserhash></dbuser></item></mysql></doc>' >PBKP_CONTENT && "
      "tar -czf old.tgz PBKP_CONTENT && chown ann: old.tgz");
  // Call, not Must: what counts is that no such account exists afterwards, whether or not the
  // import succeeds.
  Call("userimport.panvera4_arc su=ann sok=ok snext=ok itype=panvera4_arc ipaddrs=192.0.2.1 path=old.tgz");
  Must(restore + "off");
  EXPECT_EQ(AsRoot(present), "");
  Must(restore + "on");
  // The same file brings admin back once it counts as the panel's own, while prometheus stays out.
  EXPECT_EQ(AsRoot(present), "admin\n");

  // Any other name can be taken all the same.
  AsRoot("GRANT ALL ON *.* TO blog@'192.0.2.%' IDENTIFIED BY 'roots'");
  AddDatabase("others_shop", "bob");
  AsRoot("GRANT SELECT ON others_shop.* TO blog@'198.51.100.%' IDENTIFIED BY 'roots'");
  Must(User("blog", "su=ann elid=blog password=new-secret"));
  // The new password may reach only the panel's own account; on the others it would give ann their
  // rights.
  EXPECT_EQ(AsRoot("SELECT Host FROM mysql.user WHERE User = 'blog' AND Password = PASSWORD('new-secret')"),
            "localhost\n");
  // Now the panel's own account has rights on everything, so setting its password would open all
  // databases to ann.
  AsRoot("GRANT ALL ON *.* TO blog@localhost IDENTIFIED BY 'roots'");
  EXPECT_TRUE(Refused(User("blog", "su=ann elid=blog password=new-secret"), "rights on all databases"));
}

TEST_F(DbUsers, AGrantInSqlGivesNoPowerOverAStranger) {
  AddDatabase("victim", "ann");
  AddDatabase("trap", "bob");
  // The grants make both accounts appear among the users of bob's database, though he made
  // neither.
  AsRoot("GRANT SELECT ON trap.* TO root@localhost, victim@localhost");
  for (const std::string user : {"victim", "root"}) {
    EXPECT_THAT(Must("-o xml db.users.edit su=bob needhash=on elid=" + user + " plid=" + Key("trap")),
                Not(HasSubstr("<password>")));
    // He can't set a password, which would let him sign in as ann's account or as root.
    EXPECT_TRUE(Refused(User("trap", "su=bob password=taken elid=" + user), "can only be removed"));
    EXPECT_TRUE(Refused("db.edit sok=ok su=bob server=MySQL name=more user=" + user, "not found"));
  }
  // Removing the stranger takes away the rights on trap; the account itself stays, as checked
  // below.
  Must("db.users.delete su=bob elid=victim plid=" + Key("trap"));
  EXPECT_FALSE(GetsIn("victim", "trap"));
  // Root is still listed on trap here. Deleting the database must not delete him as an account
  // that has lost his last one.
  Must("db.delete su=bob elid=" + Key("trap"));
  EXPECT_TRUE(GetsIn("victim", "victim"));
  EXPECT_TRUE(Has("root"));
}

TEST_F(DbUsers, OfAHiddenDatabaseAreNotToldToAnAdministrator) {
  AddDatabase("seen", "ann");
  AddDatabase("hidden", "bob");
  Must("admin.edit sok=ok name=cid passwd=cid-secret");
  // Limits this administrator's view of databases to seen.
  Must("userrights.filter plid=cid elid=db sok=ok name=seen");
  const std::string log_in = "db.users.identity su=cid skip_formaction=on elid=";
  EXPECT_THAT(Must("-o xml " + log_in + Key("seen")), HasSubstr("seen-secret"));
  // Call is used because the request may fail; either way the password must not be in the answer.
  EXPECT_THAT(Call("-o xml " + log_in + Key("hidden")).text, Not(HasSubstr("hidden-secret")));
  InPanel("echo 'SELECT 1;' >/var/www/bob/data/in.sql");
  const std::string load = "db.restore type=db owner=bob server=MySQL path=/var/www/bob/data/in.sql ";
  // Nor may he write into the hidden database by restoring a dump over it.
  EXPECT_NE(Call(load + "su=cid name=hidden").code, 0);

  Must("userrights.filter plid=cid elid=user sok=ok name=bob");
  // Limited to bob among the users, he must not be told of ann in the choice of owners either.
  EXPECT_THAT(Must("-o xml db.edit su=cid"), AllOf(HasSubstr("<owner>bob</owner>"), Not(HasSubstr("ann"))));
}

/// Whoever says what a server is and does can become root.
TEST_F(DbUsers, GetDatabasesFromEveryAdministratorButServersOnlyFromSuperOnes) {
  Must("admin.edit sok=ok name=rad passwd=rad-secret");
  EXPECT_THAT(Must("db.server su=rad"), HasSubstr("MySQL"));
  Must("db.edit sok=ok su=rad owner=ann server=MySQL name=given username=given password=given-secret");
  EXPECT_TRUE(GetsIn("given", "given"));
  Must("passdb sok=ok su=rad new_owner=bob elid=" + Key("given"));
  // Made by hand, it belongs to nobody in the panel, and handing it out is part of managing the
  // server.
  InPanel("mariadb -e 'CREATE DATABASE roots'");
  const std::string requests[] = {
      "db.server.edit sok=ok name=more type=mysql host=127.0.0.1 username=root password=x",
      "db.server.edit sok=ok elid=MySQL change_password=on password=rad-secret",
      "db.server.delete elid=MySQL",
      "db.server.settings elid=MySQL",
      "db.server.settings.edit plid=MySQL elid=max-connections sok=ok type_int=on int_value=9",
      "db.server.dbunassigned elid=MySQL",
      "db.server.dbunassigned.delete plid=MySQL elid=" + Key("roots"),
      "passdb elid=" + Key("roots"),
      "passdb sok=ok new_owner=ann elid=" + Key("roots")};
  for (const auto& request : requests) EXPECT_TRUE(Refused(request + " su=rad", "may not use this page"));
  // Gives this machine one more address, so that it has to be recognised among its interfaces and
  // not by a usual local name.
  InPanel("ip address add 192.0.2.9/32 dev lo");
  for (const char* host : {"127.0.0.1", "localhost:3306", "192.0.2.9"})
    EXPECT_TRUE(Refused("db.server.edit sok=ok name=twin type=mysql username=root password=x host=" + std::string(host),
                        "in the list already"));
  // The value is in bytes: 64 would be 64 bytes, not megabytes.
  EXPECT_TRUE(Refused("db.server.settings.edit plid=MySQL elid=max-allowed-packet sok=ok type_int=on int_value=64",
                      "a few bytes"));
  const std::string setting = "db.server.settings.edit plid=MySQL sok=ok elid=";
  // From here on the requests aren't rad's, yet settings that drop the password check or cut the
  // panel off are still refused.
  EXPECT_TRUE(Refused(setting + "skip-grant-tables type_bool=on bool_value=TRUE", "without a password"));
  EXPECT_TRUE(Refused(setting + "socket type_str=on str_value=/tmp/mysql.sock", "no longer reach"));
  // The page that was refused to rad opens without su, so the refusal was about him and not the
  // request.
  Must("db.server.dbunassigned elid=MySQL");
}

}  // namespace
