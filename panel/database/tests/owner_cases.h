// Whose databases are, and the settings of their server. A test program names its `Server` before it includes this.
#pragma once
#include <kit/browser.h>

#include "dbkit.h"

using testing::HasSubstr;
using testing::Not;

class Owners : public dbkit::On<Server> {
 protected:
  static inline const bool mysql = Server::name == "MySQL";

  /// Opens a connection for ten minutes.
  static void Stay(const std::string& user, const std::string& password, const std::string& db) {
    const std::string wait = std::string("SELECT ") + (mysql ? "SLEEP" : "pg_sleep") + "(600)";
    On::Leave(Server::Client(user, password, db, "localhost") + testkit::Quote(wait), "(600)");
  }
  static testing::AssertionResult IsGone() {
    return Soon("! " + Server::root + testkit::Quote(Server::statements) + " | grep '(600)'");
  }
};

TEST_F(Owners, NoConnectionOutlivesTheRightToIt) {
  AddUser("gus", "limit_db=9 limit_db_users=9");
  AddDatabase("held", "gus");
  Stay("held", "held-secret", "held");
  Must(User("held", "su=gus elid=held password=new-secret"));
  EXPECT_TRUE(IsGone());
  Stay("held", "new-secret", "held");
  Must("user.suspend elid=gus");
  EXPECT_TRUE(IsGone());
  Must("user.resume elid=gus");
  Stay("held", "new-secret", "held");
  Must("passdb sok=ok new_owner=bob elid=" + Key("held"));
  EXPECT_TRUE(IsGone());
  Stay("held", "new-secret", mysql ? "information_schema" : "postgres");
  Must("db.delete su=bob elid=" + Key("held"));
  EXPECT_TRUE(IsGone());
}

TEST_F(Owners, GetNoAccountWhoseFormerOwnerHasALogInWithoutAPassword) {
  const std::string chief = mysql ? "chief@localhost" : "chief";
  AsRoot("CREATE USER " + chief + (mysql ? " IDENTIFIED VIA unix_socket" : " SUPERUSER"));
  AddDatabase("typist", "ann");
  EXPECT_TRUE(Refused("user.edit sok=ok name=chief passwd=chief-Secret-1", "reserved"));
  AsRoot("DROP USER " + chief);
  AddUser("chief", "");
  AddUser("typist", "");  // hers asks for one
}

TEST_F(Owners, AreSuspendedAndListedWhileTheServerIsDown) {
  AddUser("ida", "limit_db=9 limit_db_users=9");
  for (const char* name : {"late", "gone"}) AddDatabase(name, "ida");
  AddUser("kim", "limit_db=9 limit_db_users=9");
  AddDatabase("kims", "kim");
  if (mysql) AsRoot("GRANT SELECT ON late.* TO kims@localhost");
  const std::string service = mysql ? "mariadb" : "postgresql@15-main";
  InPanel("systemctl stop " + service);
  EXPECT_THAT(Must("db su=ida"), HasSubstr("late"));
  Must("db.edit su=ida server=" + Server::name);
  Must("user.suspend elid=ida");
  Must("user.delete elid=kim");
  InPanel("systemctl start " + service);
  Must("db.unfinished");
  EXPECT_FALSE(GetsIn("late", "late"));
  EXPECT_FALSE(Has("kims"));
  Must("user.resume elid=ida");
  EXPECT_TRUE(GetsIn("late", "late"));
}

TEST_F(Owners, DatabasesAreSuspendedResumedAndDeletedWithThem) {
  AddUser("tom", "limit_db=2 limit_db_users=2");
  AddDatabase("one", "tom");
  Must("db.edit sok=ok su=tom name=two user=one server=" + Server::name);
  AddDatabase("near", "ann");
  if (mysql) AsRoot("GRANT SELECT ON one.* TO near@localhost");
  Must("user.suspend elid=tom");
  EXPECT_FALSE(GetsIn("one", "one"));
  EXPECT_TRUE(GetsIn("near", "near"));
  Must("user.resume elid=tom");
  EXPECT_TRUE(GetsIn("one", "two"));
  Must("user.delete elid=tom");
  for (const char* name : {"one", "two"}) EXPECT_FALSE(Has(name)) << name;
  EXPECT_TRUE(GetsIn("near", "near"));
}

TEST_F(Owners, GetDatabasesWithAllThatShareTheirUsers) {
  AddDatabase("first", "ann");
  Must("db.edit sok=ok su=ann name=second user=first server=" + Server::name);
  EXPECT_THAT(Must("passdb elid=" + Key("first")), HasSubstr("dbadd: second"));
  AddUser("small", "limit_db=1 limit_db_users=1");
  const std::string pass = "passdb sok=ok dbadd=second elid=" + Key("first");
  EXPECT_TRUE(Refused(pass + " new_owner=small", "limit of 1"));
  Must(pass + " new_owner=bob");
  const std::string password = "get_dbuser_passwd db_user=first server=" + Server::name;
  EXPECT_THAT(Must(password + " su=bob"), HasSubstr("first-secret"));
  EXPECT_THAT(Must(password + " su=ann"), Not(HasSubstr("first-secret")));
  EXPECT_TRUE(Refused("db.users.identity su=ann elid=" + Key("first"), "not found"));
}

// Nobody would suspend it, and it would stay when its database gets another owner. PostgreSQL's can come from a backup.
TEST_F(Owners, GetNoAccountThatPassesForATemporaryOne) {
  const std::string request = "db.edit sok=ok su=ann name=hidden username=tmp_0123456789ab password=x-secret server=";
  EXPECT_EQ(Call(request + Server::name).code != 0, mysql);
}

TEST_F(Owners, DatabasesMadeByHandAreGivenAwayOrDeleted) {
  for (const std::string name : {"stray", "roots"}) AsRoot("CREATE DATABASE " + name);
  AsRoot(mysql ? "GRANT ALL ON stray.* TO stray@localhost IDENTIFIED BY 'x'; GRANT ALL ON roots.* TO root@localhost"
               : "CREATE USER stray; ALTER DATABASE stray OWNER TO stray");
  EXPECT_THAT(Must("db.server.dbunassigned elid=" + Server::name), AllOf(HasSubstr("stray"), Not(HasSubstr("near"))));
  AsRoot("CREATE DATABASE chief");
  AsRoot(mysql ? "GRANT RELOAD ON *.* TO chief@localhost IDENTIFIED BY 'x'; GRANT ALL ON chief.* TO chief@localhost"
               : "CREATE USER chief CREATEROLE; ALTER DATABASE chief OWNER TO chief");
  for (const char* name : {"roots", "chief"})
    EXPECT_TRUE(Refused("passdb sok=ok new_owner=bob elid=" + Key(name), "administers"));
  // Root would write a dump to that path.
  AsRoot(mysql ? "CREATE DATABASE `../x`" : "CREATE DATABASE \"../x\" OWNER stray");
  EXPECT_TRUE(Refused("passdb sok=ok new_owner=bob elid=" + Key("../x"), "../x"));
  AsRoot(mysql ? "DROP DATABASE `../x`" : "DROP DATABASE \"../x\"");
  if (mysql) {  // no backup holds it, and whoever deletes the problem knows that
    AsRoot("CREATE TABLE stray.t (n INT)");
    for (const bool told : {true, false}) {
      Must("db.unassigned");
      const std::string problems = Must("-o xml problems");
      EXPECT_EQ(problems.find("stray") != problems.npos, told) << problems;
      if (told) Must("problems.delete 'elid=db.unassigned db.unassigned'");
    }
  }
  Must("passdb sok=ok new_owner=bob elid=" + Key("stray"));
  Must(User("stray", "su=bob elid=stray password=stray-secret"));
  for (const char* name : {"stray", "roots", "chief"})
    Must("db.server.dbunassigned.delete plid=" + Server::name + " elid=" + Key(name));
  EXPECT_TRUE(Has("chief"));  // the account
  EXPECT_TRUE(GetsIn("stray", "stray"));
  EXPECT_FALSE(Has("roots"));
}

TEST_F(Owners, SeeSizesAlsoAfterTheServerWasDown) {
  AddDatabase("sized", "ann");
  As("sized", "sized", "CREATE TABLE t (n INT)");
  const std::string service = mysql ? "mariadb" : "postgresql@15-main";
  InPanel("echo 'DBCacheMaxDelay 1' >>etc/panvera.conf; systemctl stop " + service);
  Restart();
  EXPECT_TRUE(Soon("cat var/panvera.log", "db cache error"));
  InPanel("systemctl start " + service);
  EXPECT_TRUE(
      Soon("sbin/axoctl -m panvera -o xml db | tr -d '\\n' | grep -P '<name>sized<((?!<elem).)*<size>[0.]*[1-9]'"));
}

TEST_F(Owners, ASettingThatTheServerRefusesLeavesItRunning) {
  const std::string edit =
      "db.server.settings.edit plid=" + Server::name + " elid=" + (mysql ? "max-connections" : "max_connections");
  const std::string ask = mysql ? "SELECT @@max_connections" : "SHOW max_connections", usual = AsRoot(ask);
  EXPECT_THAT(Must(edit), HasSubstr("type_int: on"));
  Must(edit + " sok=ok type_int=on int_value=77");
  const std::string strict = mysql ? "db.server.settings.edit plid=MySQL elid=default-storage-engine" : edit;
  EXPECT_TRUE(Refused(strict + " sok=ok use_custom=on str_value=many", "does not start"));
  EXPECT_EQ(AsRoot(ask), "77\n");
  EXPECT_THAT(Must("db.server.settings elid=" + Server::name),
              testing::ContainsRegex("connections +77 +[0-9]+ +changed"));
  Must(edit + " sok=ok use_default=on");
  EXPECT_EQ(AsRoot(ask), usual);
  if (!mysql) return;
  Must("db.server.settings.edit plid=MySQL elid=bind-address sok=ok type_str=on str_value=0.0.0.0");
  EXPECT_THAT(Must("db.server.edit elid=MySQL"), HasSubstr("\nremote_access: on"));
  EXPECT_THAT(Must("-o xml db.server.edit elid=MySQL"), HasSubstr("<val>0.0.0.0</val>"));
  InPanel("ip addr add 192.0.2.9/24 dev eth0");
  Must("db.server.edit sok=ok elid=MySQL remote_access=on ip_select=192.0.2.9");
  EXPECT_TRUE(Soon("ss -Htln sport = 3306", "192.0.2.9"));
  EXPECT_EQ(InPanel("ip addr del 192.0.2.9/24 dev eth0; systemctl restart mariadb").code, 0);
  Must("db.server.edit sok=ok elid=MySQL remote_access=on ip_select=192.0.2.1");
  Must("db.server.edit sok=ok elid=MySQL remote_access=off");  // while the first change is being made
  EXPECT_TRUE(Soon("! ss -Htln sport = 3306 | grep -F 192.0.2. && ss -Htln sport = 3306", "127.0.0.1"));
  EXPECT_EQ(Must("db.server.default.mysql") + Must("db.server.get_max_username server_type=mysql"),
            "default_aps: MySQL\nusername_max_len: 32\n");
}

TEST_F(Owners, AnAdministratorPassesADatabaseAndChangesASettingInTheBrowser) {
  AddDatabase("gift", "ann");
  Must("db.edit sok=ok su=ann name=ribbon user=gift server=" + Server::name);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=passdb&elid=gift->" + Server::name);
  browser.Type("[name=new_owner]", "bob");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("db su=bob"), AllOf(HasSubstr("gift"), HasSubstr("ribbon")));

  browser.Open(PanelUrl + "?func=db.server");
  browser.Tick("tbody input[name=elid]");
  browser.Press(".toolbar .do-settings");
  browser.Open(PanelUrl + "?func=db.server.settings.edit&plid=" + Server::name +
               "&elid=" + (mysql ? "max-connections" : "max_connections"));
  browser.Type("[name=int_value]", "88");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(Soon(Server::root + (mysql ? "'SELECT @@max_connections'" : "'SHOW max_connections'"), "88"));
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(Owners, NamesakesOnTwoServersAreBothBackedUp) {
  AddUser("sam", "limit_db=2 limit_db_users=2");
  AddDatabase("twin", "sam");
  InPanel(
      "sqlite3 -cmd '.timeout 30000' etc/panvera.db \"INSERT INTO db_server (id, name, type, host, username, password)"
      " SELECT 99, 'Second', type, host, username, password FROM db_server\"");
  AddModule("neighbours");  // it has the function "backup2.item.info"
  Restart();
  Must("passdb sok=ok new_owner=sam 'elid=twin->Second'");
  const std::string item = Server::package + ".twin";
  // Each with its server: when one is gone, nothing of it may come in the other's place.
  EXPECT_THAT(Must("-o xml backup2.item.info elid=sam user=sam"),
              AllOf(HasSubstr(item + "-&gt;" + Server::name), HasSubstr(item + "-&gt;Second")));
  Must("backup2.db command=dump user=sam filename=/tmp/twin.sql 'elid=" + item + "->Second'");
  EXPECT_TRUE(Refused("backup2.db command=dump user=sam filename=/tmp/twin.sql 'elid=" + item + "->Third'", "twin"));
}
