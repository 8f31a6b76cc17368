// Databases that the old panel had on this server, with the real one.
#include <database/tests/dbkit.h>

namespace {

using testing::HasSubstr;
using testing::Not;

struct MigratedDatabases : dbkit::On<dbkit::MariaDb> {};

TEST_F(MigratedDatabases, AreTheirOwnersInThePanel) {
  // Two accounts have rights on the database old: its own, and webmail, which has a database of
  // its own and may only read here. The checks at the end tell the two apart.
  AsRoot(
      "CREATE DATABASE old; CREATE TABLE old.t SELECT 5; GRANT ALL ON old.* TO old@localhost IDENTIFIED BY "
      "'old-secret'; CREATE DATABASE webmail; GRANT ALL ON webmail.* TO webmail@localhost IDENTIFIED BY 'x'; "
      "GRANT SELECT ON old.* TO webmail@localhost");
  // The fake replies are cut down to database servers and databases, with one database that
  // belongs to anna. She needs an account on the server, as users without one are left out. "cd -"
  // leads back to where the relative sbin/ paths work.
  const auto migrated = InPanel(R"sh(
    useradd anna && bash )sh" + testkit::SourceDir() +
                                R"sh(/panel/userimport/migrate_panvera4/tests/oldpanel.sh
    cd /usr/local/panvera/replies && rm access backupplan firewallexpert wwwdomain domain* ftp* db
    echo '<doc><elem><name>dbconf</name></elem><elem><name>db</name></elem></doc>' >eventlist
    echo '<doc><elem><name>old</name><dbtype>local</dbtype><owner>anna</owner></elem></doc>' >db
    echo '<doc><baselimit>5</baselimit><baseuserlimit>5</baseuserlimit></doc>' >user.edit,anna
    cd - && sbin/migrate_panvera4 collect && sbin/migrate_panvera4 import)sh");
  EXPECT_THAT(migrated.text, Not(HasSubstr("finished with errors")));
  EXPECT_THAT(Must("db su=anna"), HasSubstr("old"));
  EXPECT_TRUE(GetsIn("old", "old"));
  // An account made in the new panel reads the old table, so the import has kept the data and the
  // panel can give rights on it.
  Must(User("old", "su=anna username=more password=more-secret"));
  EXPECT_EQ(As("more", "old", "SELECT * FROM t").text, "5\n");
  // So is their account, and no other to which he has given rights on it.
  const std::string change = "db.users.edit sok=ok su=anna plid=" + Key("old") + " password=new-secret elid=";
  Must(change + "old");
  // The login that worked before the change fails now: the new password has reached the server's
  // own account.
  EXPECT_FALSE(GetsIn("old", "old"));
  EXPECT_THAT(Call(change + "webmail").text, HasSubstr("can only be removed"));
}

}  // namespace
