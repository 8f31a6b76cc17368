// The program beside a panel of the previous version that only knows its lines, and a recorder in place of this one.
#include <kit/fakepanel.h>
#include <kit/service.h>
#include <kit/sshd.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <filesystem>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// A request's query without what every client adds.
std::string Call(const std::string& query) {
  std::string call;
  for (const auto& param : str::Split<StringVector>(query, "&"))
    if (!param.starts_with("out=") && !param.starts_with("lang="))
      str::inpl::Append(call, str::url::Decode(param), "&");
  return call;
}

const testkit::Needs packages("openssh-server mb2md");

struct UserImport : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    testkit::PrepareSshd();
    server_ = testkit::StartSshd(22);
    // Root writes into nobody's home but hers.
    testkit::WriteFile("accounts", testkit::ReadFile("/etc/passwd") + "amy:x:0:0::/:/bin/sh\n");
    testkit::Cover("/etc/passwd", "accounts");
  }

  void SetUp() override {
    Secluded::SetUp();
    if (IsSkipped()) return;
    namespace fs = std::filesystem;
    for (const char* folder : {"bin", "sbin", "var", "tmp", "etc", "new"}) fs::create_directory(folder);
    if (!fs::exists("lib")) fs::create_directory_symlink(testkit::PanelDir() + "/lib", "lib");
    fs::copy(testkit::PanelDir() + "/bin/launcher", "bin/launcher", fs::copy_options::overwrite_existing);
    if (!fs::exists("sbin/userimport")) fs::create_symlink("../bin/launcher", "sbin/userimport");
  }

  /// Runs the program; the calls of both panels are kept.
  testkit::Output Run(const std::string& url, StringMap params) {
    params.insert({{"username", "amy"},
                   {"url", url},
                   {"root_auth", "old"},
                   {"login", "root"},
                   {"password", "c2VjcmV0"},
                   {"remote_type", "panvera4"},
                   {"import_databases", "on"},
                   {"mysql_server", "MySQL"},
                   {"userhomedir", testkit::WorkDir() + "/new"}});
    std::string text;
    for (const auto& [name, value] : params) text += name + " = " + value + "\n";
    testkit::WriteFile("var/params", text);
    testkit::FakePanel panel("tmp/panvera.adm.sock", [this](const std::string& request) -> std::string {
      const std::string call = Call(request.substr(request.rfind('\n') + 1));
      here.push_back(call);
      if (call.starts_with("func=db.restore")) {
        const std::string path = call.substr(call.find("&path=") + 6);
        dump = testkit::ReadFile(path.substr(0, path.find('&')));
      }
      if (call.starts_with("func=db&"))
        return "<doc><elem><name>taken</name><pair>taken->MySQL</pair><owner>bob</owner><server>MySQL</server></elem>"
               "<elem><name>own</name><pair>own->MySQL</pair><owner>amy</owner><server>MySQL</server></elem></doc>";
      if (call.starts_with("func=db.users&")) return "<doc><elem><name>eve</name></elem></doc>";
      if (call.starts_with("func=email&")) return "<doc><elem><name orig=\"it's@a.example\"/></elem></doc>";
      if (call.starts_with("func=email.edit&"))
        return "<doc><path>" + testkit::WorkDir() + "/new/email/it's</path></doc>";
      if (call.starts_with("func=webdomain.diraccess.repair"))  // a server for mail alone
        return "<doc><error type=\"missed\" object=\"function\"/></doc>";
      return "<doc><ok/></doc>";
    });
    return testkit::Shell("sbin/userimport var/params");
  }

  testkit::Service::Answer Answer(const testkit::Service::Request& request) {
    const std::string call = Call(request.body);
    there.push_back(call);
    const auto is = [&call](const char* start) { return call.starts_with(start); };
    // The session that the panel has opened has ended meanwhile.
    if (call.ends_with("&auth=old")) return {"<doc><error type='access' object='function'/></doc>"};
    if (request.target.starts_with("/mancgi/dbdownload"))
      return {sent, 200, {{"Content-Disposition", "attachment; filename=dump"}}};
    if (is("func=auth")) return {"<doc><auth>new</auth></doc>"};
    if (is("func=user.edit&elid"))
      return {"<doc><name>amy</name><disklimit/><shell>" + shell + "</shell><note>a&amp;b</note></doc>"};
    if (is("func=dbconf.edit")) return {"<doc><contype>local</contype><type>mysql</type></doc>"};
    if (is("func=dbconf")) return {"<doc><elem><name>base</name></elem></doc>"};
    if (is("func=db.users.edit"))
      return {"<doc><dbusername>Amy</dbusername><dbuserhash>5953087e4a11b44b</dbuserhash><create_priv/></doc>"};
    if (is("func=db.users&elid=gone")) return {"<doc><error type='missed' object='elid'/></doc>"};
    if (is("func=db.users")) return {"<doc><elem><name>Amy</name></elem></doc>"};
    if (is("func=db&")) {
      std::string list;
      for (const char* name : {"gone. Run this", "taken", "own", "Shop", "Shop"})  // the last two on different servers
        list += std::string("<elem><name>") + name + "</name><dbkey>" + name + "</dbkey><dbtype>base</dbtype></elem>";
      return {"<doc>" + list + "</doc>"};
    }
    return {"<doc><ok/></doc>"};
  }

  std::string Here(const std::string& start) const {
    std::string found;
    for (const auto& call : here)
      if (call.starts_with(start)) found += call + "\n";
    return found;
  }

  StringVector here, there;
  std::string dump, sent = "the dump", shell = "off";
};

TEST_F(UserImport, BringsDatabasesOfThePreviousVersion) {
  const testkit::Service source([this](const auto& request) { return Answer(request); });
  EXPECT_EQ(Run(source.Address() + "/manager", {{"user_disabled", "on"}}).code, 0);

  EXPECT_EQ(dump, "the dump");
  EXPECT_THAT(Here("func=db.restore"), testing::MatchesRegex("[^\n]*&name=Shop&[^\n]*\n")) << "what is here stays";
  const std::string user = Here("func=db.users.edit");
  for (const char* part : {"&hash=on&", "&name=*&", "&password=5953087e4a11b44b&", "&plid=Shop->MySQL&", "&trigger=on&",
                           "&drop=off&", "&username=Amy"})
    EXPECT_THAT(user, HasSubstr(part));
  EXPECT_THAT(user, HasSubstr("&plid=own->MySQL&")) << "it lacks this login";
  const std::string told = Here("func=problems.register");
  EXPECT_THAT(told, AllOf(HasSubstr("msg_object=db_alien"), HasSubstr("param_value=taken")));
  EXPECT_THAT(told, testing::ContainsRegex("id=amy [^&]* 1&.*gone.…\n.*id=amy [^&]* 2&")) << "each stays in the list";
  EXPECT_THAT(told, testing::ContainsRegex("msg_object=db_restore[^\n]*Shop"));
  EXPECT_THAT(told, testing::ContainsRegex("msg_object=db_old_password[^\n]*Amy"));

  // Shell access comes and goes with the whole form, and then the account rests again.
  StringVector changes;
  for (const auto& call : there)
    if (call.find("sok=ok") != std::string::npos || call.starts_with("func=user.disable")) changes.push_back(call);
  const std::string rest = "&elid=amy&name=amy&disklimit=&note=a&b&auth=new";
  EXPECT_THAT(changes, ElementsAre("func=user.edit&sok=ok&shell=on" + rest, "func=user.edit&sok=ok&shell=off" + rest,
                                   "func=user.disable&elid=amy&auth=new"));
  EXPECT_EQ(Here("func=user.resume"), "");
  EXPECT_FALSE(std::filesystem::exists("var/params"));
  EXPECT_TRUE(std::filesystem::is_empty("new"));
}

TEST_F(UserImport, ChangesBackWhatAKilledRunHasChanged) {
  const testkit::Service source([this](const auto& request) { return Answer(request); });
  shell = "on";
  EXPECT_EQ(Run(source.Address(), {{"import_databases", "off"}}).code, 0);
  EXPECT_THAT(there, Not(testing::Contains(HasSubstr("sok=ok")))) << "he had it before";
  EXPECT_EQ(Here("func=db"), "") << "what wasn't asked for";
  EXPECT_EQ(Run(source.Address(), {{"shell_given", "on"}, {"tries", "10"}}).code, 1);
  EXPECT_THAT(there, testing::Contains(HasSubstr("shell=off")));
  EXPECT_EQ(Here("func=db"), "");
  EXPECT_THAT(Here("func=problems.register"), HasSubstr("msg_object=userimport_killed"));
  EXPECT_THAT(Here("func=user.resume"), HasSubstr("elid=amy"));
}

TEST_F(UserImport, LeavesTheDiskSomeRoom) {
  testkit::Must("mount -t tmpfs -o size=1m none new");
  sent.assign(1'020'000, 'x');  // would fit, and leave less than a twentieth
  const testkit::Service source([this](const auto& request) { return Answer(request); });
  Run(source.Address(), {});
  testkit::Must("umount new");
  EXPECT_THAT(Here("func=problems.register"), HasSubstr("msg_object=db_dump"));
  EXPECT_EQ(Here("func=db.restore"), "");
}

TEST_F(UserImport, BringsMailThatTheUserCannotRead) {
  // A mailbox of the previous version has an account of its own.
  const std::string old = testkit::WorkDir() + "/old";
  testkit::Uncover("/etc/passwd");
  testkit::WriteFile("passwd", testkit::ReadFile("/etc/passwd") + "amy:*:61001:61001::" + old + ":/bin/false\n" +
                                   "virtuser_1:*:61002:61001::" + old + "/email/it's:/bin/false\n" +
                                   "virtuser_2:*:61003:61001::" + old + "/www:/bin/false\n");
  testkit::Cover("/etc/passwd", "passwd");
  testkit::Must(
      "mkdir -p \"old/email/it's/cur\" old/www && chmod o+x . .. && cd old && echo letter >\"email/it's/cur/1\" && "
      "printf 'From a@b Mon Jan  1 10:00:00 2024\\nSubject: from mbox\\n\\nx\\n' >\"email/it's/mbox\" && "
      "echo page >www/page && chown -R 61001:61001 . ../new && chown -R 61002 email/* && "
      "chmod 700 \"email/it's\" && chmod 600 \"email/it's/cur/1\" www/page && chown 61003 www/page");
  const testkit::Service source([this](const auto& request) { return Answer(request); });
  for (int times = 0; times < 2; ++times)
    EXPECT_EQ(Run(source.Address(), {{"root_auth", "new"},
                                     {"import_databases", "off"},
                                     {"import_files", "on"},
                                     {"auth_type", "bykey"},
                                     {"masterkey", testkit::WorkDir() + "/user_rsa"},
                                     {"servername", "127.0.0.1"},
                                     {"ssh_port", "22"},
                                     {"remotehomedir", "/home"}})
                  .code,
              0);
  EXPECT_EQ(testkit::Shell("cat \"new/email/it's/.maildir/cur/\"* | grep mbox").text, "Subject: from mbox\n");
  EXPECT_EQ(testkit::Shell("cat \"new/email/it's/cur/1\"; stat -c '%a %u' \"new/email/it's/cur/1\"; ls new/www").text,
            "letter\n640 61001\n");
  EXPECT_THAT(Here("func=problems.register"), AllOf(HasSubstr("msg_object=files"), HasSubstr("www/page")));
  EXPECT_THAT(Here("func=webdomain.diraccess.repair"), HasSubstr("&remotehomedir=/home&unread=off&user=amy"));
}

TEST_F(UserImport, WakesTheUserWhateverHappens) {
  const testkit::Service closed(
      [](const auto&) { return testkit::Service::Answer{"<doc><error type='access'/></doc>"}; });
  // Also whose old account rests, when he has moved already.
  EXPECT_NE(Run(closed.Address(), {{"user_disabled", "on"}, {"lives_here", "on"}}).code, 0);
  EXPECT_EQ(Here("func=user.resume"), "func=user.resume&elid=amy\n");
  EXPECT_THAT(Here("func=problems.register"), HasSubstr("msg_object=userimport_critical"));
  EXPECT_FALSE(std::filesystem::exists("var/params"));

  here.clear();
  EXPECT_EQ(Run(closed.Address(), {{"remote_type", "other"}}).code, 1);
  EXPECT_THAT(here, testing::IsEmpty());
  EXPECT_TRUE(std::filesystem::exists("var/params"));
  EXPECT_EQ(testkit::Shell("sbin/userimport").code, 1);
}

}  // namespace
