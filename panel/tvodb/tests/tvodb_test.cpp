/*
 * Runs the panel's database layer against an installation in the test program's own folder, with
 * SQL, openssl and shell tools as second witnesses of what was stored. Small actions registered in
 * one module either stand for the panel's own, as the user form and the search do, or carry
 * library calls into a request. The installation is made once in a process and commits stay, so
 * records of one test can be seen by the next, and expectations that list all users have to allow
 * for that. The last test starts processes of its own, because what it checks happens when a
 * process ends.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/stdconfig.h>

#include "tvodbkit.h"

using panelkit::Commit;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::Caught;
using testkit::Shell;

namespace {

/// Says what it was called with, and fails when it is told to.
struct UserEdit : tvo_api::Action {
  UserEdit() : Action("user.edit", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session& ses) const override {
    // Lets a test reach the branch in which the first user can't be made.
    if (fails) throw axo_err::Exists("user", ses.Param("name"));
    // An empty value still adds its space, so a missing parameter shows up as two spaces in a row.
    for (const char* param : {"name", "limit_shell", "limit_php_mode", "limit_php_mode_mod", "limit_php_mode_cgi"})
      call += ses.Param(param) + " ";
    // The password is random, so only its length and its confirmation can be checked, and that has
    // to happen here where both are at hand.
    EXPECT_EQ(ses.Param("passwd").size(), 16u);
    EXPECT_EQ(ses.Param("passwd"), ses.Param("confirm"));
  }
  // Static, because the module makes the action with new and keeps no pointer for the tests, and
  // because Execute is const. Neither member is reset between tests.
  static inline bool fails = false;
  static inline std::string call;
};

struct MakeFirstUser : tvo_api::Action {
  MakeFirstUser() : Action("first", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session& ses) const override {
    ses.NewNode("name", tvo_api::UserCheckNotConfigured(ses, "limit_db=1"));
  }
};

/// What the core's search has found, as "id table field, ...".
struct Search : tvo_api::Action {
  Search() : Action("globalindex", axo_access::AccessPublic) {}
  void Execute(tvo_api::Session& ses) const override {
    // GetWord takes its word off the front of the hit, so the parts must be asked for in the order
    // they are written: "3 webdomain name_idn" gives id 3, table webdomain, field name_idn.
    StringVector hits;
    str::Split(ses.Param("hits"), ",", hits);
    for (auto& hit : hits) {
      const auto elem = ses.xml.GetRoot().AppendChild("elem");
      for (const char* part : {"id", "table", "field"}) elem.AppendChild(part, str::GetWord(hit, ' '));
    }
  }
};

struct Owners : tvo_api::Action {
  Owners() : Action("owners", axo_access::AccessPublic) {}
  void Execute(tvo_api::Session& ses) const override {
    tvo_api::GetUsersSelectForFilter(ses, "owner", ses.Checked("ids"));
  }
};

// Does nothing itself; the restart test needs only a request that carries a parameter and ends.
struct Exit : tvo_api::Action {
  Exit() : Action("exit", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session&) const override {}
};

// The dependency on "tvodb" has the database ready before these actions can use it.
TVO_MODULE(witnesses, "tvodb") {
  new UserEdit;
  new MakeFirstUser;
  new Search;
  new Owners;
  new Exit;
  // With these two features UserEdit is expected to see php_mode_fcgi_apache as the mode, CGI on,
  // and nothing for the Apache module.
  tvo_api::AddFeature("php_cgi");
  tvo_api::AddFeature("php_fcgi_apache");  // faster
}

// Only the users table has messages. Hits in other tables are therefore described by their bare
// table and field names, which the search test relies on.
const char* const texts = R"(<axodata><lang name="en"><messages name="globalindex">
  <msg name="users.title">User</msg><msg name="users.name">name</msg></messages></lang></axodata>)";

class PanelDb : public testing::Test {
 protected:
  void SetUp() override {
    // Written before Start, so that the texts are in place when the framework comes up. Later
    // tests write the same file again, but Start then returns at once.
    testkit::WriteFile("etc/xml/panvera_test.xml", texts);
    tvodbkit::Start();
  }
  // Drops the jobs that a test has left pending; what it has committed stays.
  void TearDown() override { axo_job::Rollback(); }

  static axo_db::QueryPtr Sql(const std::string& sql) { return tvo_db::GetCache()->Query(sql); }
  static axo_xml::Xml Call(const std::string& func, const std::string& query, int level = 29) {
    return panelkit::Call(panelkit::User("root", level), func, query);
  }
};

TEST_F(PanelDb, KeepsSettings) {
  using namespace tvo_db;
  RegisterDbParam("color", "red");
  // Must have no effect: "red" was registered first and remains the default.
  RegisterDbParam("color", "blue");
  SetDbParam("color", "");
  EXPECT_EQ(GetDbParam("color"), "red");
  SetTextProp("color", "");
  // The quote would break the statement if the value were put into the SQL as it is.
  SetDbParam("color", "it's green");
  EXPECT_EQ(GetDbParam("color"), "it's green");
  // The text shares the entry "color" with the value, so emptying the value below takes the text
  // away too, and the sum of both is just the default.
  SetTextProp("color", std::string(5000, 'x'));
  EXPECT_EQ(GetTextProp("color").size(), 5000u);
  SetDbParam("color", "");
  EXPECT_EQ(GetDbParam("color") + GetTextProp("color"), "red");
  // Only the exact "on" counts as set; other spellings of yes and an empty value are all off.
  for (const char* value : {"off", "ON", "yes", ""}) {
    SetProp("option", value);
    EXPECT_FALSE(FindDbOption("option")) << value;
  }
  SetDbOption("option", true);
  EXPECT_TRUE(FindDbOption("option"));
}

// Decrypts with openssl instead of the library, so that a mistake made alike in encoding and
// decoding would show. It takes one block of base64, which has no characters that the shell would
// interpret; a longer value must be cut at its "|" first.
std::string Decrypt(const std::string& stored) {
  return Shell("echo " + stored + " | base64 -d | openssl pkeyutl -decrypt -inkey etc/panvera.pem").text;
}

TEST_F(PanelDb, KeepsSecretsEncrypted) {
  // 20 + 400 + 20 = 440 characters, too many for one RSA block, with the secret at both ends so
  // that each of the pieces holds it.
  const std::string secret = "no-one-may-read-this", longer = secret + std::string(400, '.') + secret;
  {
    const auto props = tvo_db::GetCache()->Get<tvo_db::Props>();
    props->New();
    props->Name = "token";
    props->CryptedValue = longer;
    props->Post();
  }
  // An older version has left passwords as they are.
  Sql("CREATE TABLE servers (id INTEGER PRIMARY KEY, password TEXT, old TEXT)");
  for (const std::string id : {"2", "10"}) Sql("INSERT INTO servers VALUES(" + id + ", '" + secret + id + "', '')");
  // 300 characters exceed the 245 of one block. It has the highest id, so rows before it may have
  // been encrypted already when it fails.
  Sql("INSERT INTO servers VALUES(11, '" + std::string(300, 'a') + "', '')");
  Commit();

  // One that can't be encrypted leaves all as they were, whatever becomes of the transaction.
  EXPECT_THAT(Caught([] { tvo_db::UpdateToCryptoField("servers", "password", "old"); }), HasSubstr("toolong"));
  Commit();
  EXPECT_EQ(Sql("SELECT password FROM servers WHERE id=10")->Str(), secret + "10");

  // As when a table is built anew.
  Sql("CREATE TABLE before AS SELECT * FROM servers");
  // The dropped copy leaves pages with plain passwords in the database file, which the search
  // through the files at the end would find.
  Sql("DROP TABLE before");
  // Without the long value the conversion can go through; an empty one must pass as well.
  Sql("UPDATE servers SET password='' WHERE id=11");
  // The second round must find the column done. Encrypted twice, it would no longer give the plain
  // text after one Decrypt.
  for (int again = 0; again < 2; ++again) tvo_db::UpdateToCryptoField("servers", "password", "old");
  Commit();
  for (auto row = Sql("SELECT password, old, id FROM servers WHERE id<11"); !row->Eof(); row->Next())
    for (const int column : {0, 1}) EXPECT_EQ(Decrypt(row->AsString(column)), secret + row->AsString(2));
  EXPECT_EQ(tvo_db::Decode(Sql("SELECT old FROM servers WHERE id=11")->Str()), "");
  const std::string stored = Sql("SELECT crypted_value FROM props WHERE name='token'")->Str();
  EXPECT_EQ(tvo_db::Decode(stored), longer);
  // The first piece holds 245 bytes: a block of 256, less the 11 that PKCS #1 padding needs. The
  // other 195 of the 440 follow behind the "|".
  EXPECT_EQ(Decrypt(str::CGetWord(stored, '|')), longer.substr(0, 245));
  Commit();

  // The pattern also takes in journal files beside the database. With -a grep reads them as text,
  // and with -l it prints only names, so no output means no match.
  EXPECT_EQ(Shell("grep -la " + secret + " etc/panvera.db*").text, "") << "not in free places of the files either";
}

TEST_F(PanelDb, HashesPasswordsOnce) {
  const int id = tvodbkit::MakeUser("pat", 16);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>(std::to_string(id));
  EXPECT_EQ(user->Active.AsString() + user->Backup.AsString(), "onon");
  // Goes the way of a form: set the field, FixPassword, then Post. It returns what the record
  // holds afterwards.
  const auto save = [&](const std::string& password) {
    user->Passwd = password;
    user->FixPassword();
    user->Post();
    return user->Passwd.AsString();
  };
  const std::string hash = save("secret");
  // A crypt hash contains its own salt, so hashing the password with it must give the same hash
  // again. "$5$" marks SHA-256.
  EXPECT_EQ(str::Crypt("secret", hash), hash);
  EXPECT_THAT(hash, testing::StartsWith("$5$"));
  EXPECT_EQ(save(""), hash);
  // A hash that comes back unchanged, as from a record that is saved again, must not be hashed a
  // second time.
  EXPECT_EQ(save(hash), hash);
}

TEST_F(PanelDb, ReachesNothingOutsideAHome) {
  // This cursor stands on no record yet: no temporary folder may be made for it, and asking for
  // its home is an error.
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  EXPECT_EQ(user->GetAxoUserTmp(), "");
  EXPECT_FALSE(axo_file::Exists("var/usrtmp"));
  EXPECT_THAT(Caught([&] { user->GetHome(); }), HasSubstr("dummy user cursor"));
  user->New();
  user->Name = "kim";
  // The quotes tell an empty relative path, which is the home itself, from a call that has thrown
  // and left no result.
  const auto relative = [&](const std::string& path) {
    std::string result;
    const std::string failure = Caught([&] { result = "'" + user->GetHomeRelPath(path) + "'"; });
    return result + (failure == "nothing" ? "" : failure);
  };
  EXPECT_EQ(relative("/etc"), "outside_user_home path");
  EXPECT_EQ(Caught([&] { user->GetHome(); }), "user missed_home");

  const std::string home = testkit::WorkDir() + "/kim";
  user->Home = home;
  EXPECT_EQ(Caught([&] { user->GetHome(); }), "user missed_home");
  // The folder doesn't exist yet, so these results come from the text of the path alone.
  EXPECT_EQ(relative(home), "''");
  EXPECT_EQ(relative(home + "/"), "''");
  EXPECT_EQ(relative(home + "/a//b/"), "'a/b'");
  // "my/a" makes ".../kimmy/a", a neighbour that merely begins with the same letters. "/a/.."
  // would end in the home again, but is refused like the others.
  for (const std::string path : {"my/a", "/../other", "/a/..", "/.."})
    EXPECT_EQ(relative(home + path), "outside_user_home path");

  user->Name = "daemon";  // the home's owner must be a user of this machine
  // The link's target belongs to the right user, so only the link itself can be the reason for the
  // refusal.
  Shell("mkdir -p own && chown daemon own && ln -s own kim");
  EXPECT_EQ(Caught([&] { user->GetHome(); }), "user foreign_home") << "a link";
  Shell("rm kim && mkdir -p kim/a/b && ln -s /etc kim/link");
  EXPECT_EQ(Caught([&] { user->GetHome(); }), "user foreign_home") << "root's folder";
  // Only kim changes hands; a/b still belongs to root and is accepted all the same.
  Shell("chown daemon kim");
  EXPECT_EQ(Caught([&] { user->GetHomeSubdirAbs(home + "/a/b"); }), "nothing");
  EXPECT_EQ(Caught([&] { user->GetHomeSubdirAbs(home + "/"); }), "is_user_home path");
  EXPECT_NE(Caught([&] { user->GetHomeSubdirAbs(home + "/link"); }), "nothing");

  const std::string folder = user->GetAxoUserTmp();
  // The folder is root's own with no access for others, although it serves the user's files.
  EXPECT_EQ(Shell("stat -c '%a %u %g' " + folder).text, "700 0 0\n");
  // The folder is gone at once, yet a rollback has to bring it back.
  user->JobDeleteAxoUserTmp();
  EXPECT_FALSE(axo_file::Exists(folder));
  axo_job::Rollback();
  EXPECT_TRUE(axo_file::Exists(folder));
}

TEST_F(PanelDb, KnowsWhatHasChanged) {
  std::string id;
  const auto changed = [&] { return tvo_db::FileIsChanged("etc/aliases", id); };
  // A file that doesn't exist counts as unchanged.
  EXPECT_FALSE(changed());
  testkit::WriteFile("etc/aliases", "");
  EXPECT_TRUE(changed());
  EXPECT_EQ(id, Sql("SELECT id FROM source WHERE name='etc/aliases'")->Str());
  EXPECT_FALSE(changed());
  // An older date must count too, so a test for "newer than before" would not do.
  Shell("touch -d 2001-01-01 etc/aliases");  // as from a backup
  EXPECT_TRUE(changed());
  EXPECT_FALSE(changed());

  EXPECT_TRUE(tvo_db::IsInvalid("quota", 2, id));
  EXPECT_FALSE(tvo_db::IsInvalid("quota", 2, id));
  // 121 seconds are just over the two minutes allowed. The SQL goes past the cache, which would
  // otherwise still hold the old time.
  Sql("UPDATE source SET mtime=mtime-121 WHERE name='quota'");
  tvo_db::GetCache()->ClearCache("source");
  EXPECT_TRUE(tvo_db::IsInvalid("quota", 2, id));
}

TEST_F(PanelDb, MakesAFirstUserOrAsksForOne) {
  EXPECT_EQ(Call("first", "").GetNode("/doc/name").Str(), "www-root");
  // In the order of UserEdit's list: name, shell off, the mode, an empty limit_php_mode_mod, CGI
  // on.
  EXPECT_EQ(UserEdit::call, "www-root off php_mode_fcgi_apache  on ");
  // Stays set for the rest of the process. Later tests make their users with MakeUser, which
  // doesn't go through this action.
  UserEdit::fails = true;
  EXPECT_EQ(Caught([] { Call("first", ""); }), "notconfigured nouser");
  EXPECT_EQ(tvo_db::GenPasswd(-3), "");
  EXPECT_EQ(tvo_db::GenPasswd(5000).find_first_not_of(axo_cf::GetParam("PWGenCharacters")), std::string::npos);
}

TEST_F(PanelDb, OffersAResellerOnlyHisOwnUsers) {
  const int seller = tvodbkit::MakeUser("seller", 24);
  const std::string his = std::to_string(tvodbkit::MakeUser("his", 16, seller));
  tvodbkit::MakeUser("other", 16);
  const auto choices = [&](int level, const std::string& query) {
    // The caller's id is set by hand, since panelkit::User is given only a name and a level.
    auto caller = panelkit::User("seller", level);
    caller.set_ext("id", std::to_string(seller));
    std::string all;
    for (const auto& choice : panelkit::Call(caller, "owners", query).GetNodes("/doc/slist[@name='owner']/*"))
      all += choice.GetProp("key") + choice.Str() + " ";
    return all;
  };
  EXPECT_EQ(choices(24, ""), "* his ");
  EXPECT_EQ(choices(24, "ids=on"), "* " + his + "his ");
  // Other tests may have left users here, so this looks for some names instead of comparing the
  // whole list. The reseller himself is no choice.
  EXPECT_THAT(choices(29, ""), testing::AllOf(HasSubstr("his "), HasSubstr("other "), Not(HasSubstr("seller"))));
}

TEST_F(PanelDb, TakesRecordsFromElsewhere) {
  const int owner = tvodbkit::MakeUser("it's me", 24);
  const auto presets = [] {
    std::string all;
    for (auto row = Sql("SELECT name, users, level FROM preset ORDER BY id"); !row->Eof(); row->Next())
      all += row->AsString(0) + "," + row->AsString(1) + "," + row->AsString(2) + ";";
    Commit();
    return all;
  };
  const std::string id = std::to_string(owner);
  const auto inject = [](const std::string& query, int level = 30) {
    return Caught([&] { Call("injection", query, level); });
  };
  // The name must be stored literally. The reference is looked up by the user's name and level,
  // and his id goes into the column users.
  inject("elid=preset&name=a');--&reference=users&users_name=it's me&users_level=24&level=16");
  inject("elid=preset&name=b&reference_field_level=SELECT level FROM users WHERE id=" + id);
  const std::string both = "a');--," + id + ",16;b,,24;";
  EXPECT_EQ(presets(), both);

  // Unknown tables, references without a usable condition, statements that are not a single
  // SELECT, and a name that is taken already: each must fail and leave the table as it was.
  for (const std::string query : {
           "elid=sqlite_master&name=c",
           "elid=preset;&name=c",
           "elid=preset&name=c&reference=nothing",
           "elid=preset&name=c&reference=users",
           "elid=preset&name=c&reference=users&users_1=1",
           "elid=preset&name=c&reference_field_level=DELETE FROM users RETURNING level",
           "elid=preset&name=c&reference_field_level=SELECT 1%3B DELETE FROM users",
           "elid=preset&name=c&reference_field_level=PRAGMA user_version",
           "elid=preset&name=a');--",
       })
    EXPECT_NE(inject(query), "nothing") << query;
  EXPECT_EQ(presets(), both);
  EXPECT_EQ(inject("name=c"), "nothing");
  EXPECT_EQ(inject("elid=users&name=me&level=30", 29), "access function");

  // The panel's own numbers go on behind.
  const auto preset = tvo_db::GetCache()->Get<tvo_db::Preset>();
  preset->New();
  preset->Name = "own";
  EXPECT_EQ(Caught([&] { preset->Post(); }), "nothing");
}

TEST_F(PanelDb, LeadsToWhatTheSearchFound) {
  const std::string user = std::to_string(tvodbkit::MakeUser("seek1", 16)),
                    reseller = std::to_string(tvodbkit::MakeUser("seek2", 24)),
                    admin = std::to_string(tvodbkit::MakeUser("seek3", 29));
  Sql("CREATE TABLE webdomain_ipaddr (id INTEGER, value TEXT)");
  Sql("INSERT INTO webdomain_ipaddr VALUES (1, 'x.5'), (2, 'x.5')");
  // The spaces around x must be gone in the filters that come back.
  const auto search = [](const std::string& hits, int level = 29) {
    std::string links;
    for (const auto& hit : Call("globalindex", "elid= x &hits=" + hits, level).GetNodes("/doc/elem")) {
      for (const char* part : {"func", "filter", "description"})
        if (const auto node = hit.FindNode(part)) links += node.Str() + " ";
      links += ";";
    }
    return links;
  };
  // Equal addresses become one link, with the stored "x.5" as its filter. Of several hits among
  // users one link remains, for the first that the caller may see: at level 29 the administrator
  // is passed over, and then the order decides between reseller and user.
  const struct {
    std::string hits;
    const char* links;
  } cases[] = {
      {"1 webdomain_ipaddr value,2 webdomain_ipaddr value,3 webdomain name_idn",
       "webdomain ipaddr=x.5 webdomain_ipaddr, value: x.5 ;webdomain name=x webdomain, name: x ;"},
      {admin + " users name," + reseller + " users name," + user + " users name",
       "reseller name=x reseller, name: x ;"},
      {user + " users name," + reseller + " users name", "user name=x User, name: x ;"},
      {"1 emaildomain ip,1 ssl x,1 domain x,1 ftp_users name",
       "emaildomain ipaddr=x emaildomain, ip: x ;sslcert name=x ssl, x: x ;domain displayname=x domain, x: x ;"
       "ftp.user name=x ftp_users, name: x ;"},
  };
  for (const auto& c : cases) EXPECT_EQ(search(c.hits), c.links) << c.hits;
  EXPECT_EQ(search(user + " users name", 24), ";");
  EXPECT_EQ(search(admin + " users name", 30), "admin name=x admin, name: x ;");
}

// Not while the panel still works with it, and not again for every request.
TEST(DatabaseServer, RestartsOnceThePanelHasEnded) {
  // In this style the child runs the program anew up to the statement under test, and so gets a
  // fresh framework.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The zero keeps a value that is already there: the child inherits the parent's path, and both
  // look at the same file.
  setenv("RESTARTS", (testkit::WorkDir() + "/restarts").c_str(), 0);  // the other process has a folder of its own
  const std::string restarts = getenv("RESTARTS");
  const auto panel = [&](const std::string& query) {
    tvodbkit::Start();
    axo_cf::SetPath("mysql_restart", "echo restarted >>$RESTARTS");
    // Two requests in one process must lead to a single restart, which the one line in the file
    // proves below.
    for (int again = 0; again < 2; ++again) panelkit::Call(panelkit::User("root", 29), "exit", query);
    // The exit code tells whether the restart came too early: 0 means that the file was not there
    // while the panel was still running.
    std::exit(axo_file::Exists(restarts));
  };
  EXPECT_EXIT(panel("mysql_restart=off"), testing::ExitedWithCode(0), "");
  EXPECT_FALSE(axo_file::Exists(restarts));
  EXPECT_EXIT(panel("mysql_restart=on"), testing::ExitedWithCode(0), "");
  EXPECT_EQ(testkit::ReadFile(restarts), "restarted\n");
}

}  // namespace
