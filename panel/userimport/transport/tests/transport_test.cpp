#include <kit/caught.h>
#include <kit/service.h>
#include <kit/sshd.h>
#include <kit/testkit.h>
#include <sys/stat.h>

#include <filesystem>
#include <sstream>

#include "../bin_params.h"
#include "../letters.h"
#include "../source.h"
#include "../sync_user_files.h"

using testing::HasSubstr;
using testkit::Caught;
using testkit::Service;
using testkit::Shell;

namespace {

const testkit::Needs packages("openssh-server");

/// A panel that answers each function with its text.
Service::Handler Panel(std::map<std::string, std::string> answers) {
  return [answers = std::move(answers)](const Service::Request& request) {
    const std::string func = request.body.substr(5, request.body.find('&') - 5);
    const auto answer = answers.find(func);
    return Service::Answer{answer == answers.end() ? "<doc><error type='missed' object='function'/></doc>"
                                                   : "<doc>" + answer->second + "</doc>"};
  };
}

TEST(Source, CompletesWhatAListTells) {
  const Service panel(Panel({{"site.edit",
                              "<metadata><form><field><select name='ip' type='multiple'/></field></form>"
                              "</metadata><messages/><name>long</name><ip>1</ip><ip>2</ip><su>root</su>"
                              "<func>user.delete</func><empty/><home>/new</home>"}}));
  const axo_xml::XmlString list("<doc><elem><name orig='key'>shown</name><home>/old</home></elem></doc>");
  userimport::Detalize(panel.Address(), "id", "site.edit&plid=1", "name", list.GetNodes("/doc/elem"));
  const auto elem = list.GetNode("/doc/elem");
  EXPECT_EQ(userimport::KeyOf(elem, "name"), "key");
  EXPECT_FALSE(elem.FindNode("metadata"));

  StringMap params = {{"ip", "0"}};
  userimport::FillParamsMap(elem, params, "name", false);
  EXPECT_EQ(params, (StringMap{{"home", "/new"}, {"ip", "2"}})) << "a foreign server says who calls what";
  params.clear();
  userimport::FillParamsMap(elem, params, "name,home", true);
  EXPECT_EQ(params, (StringMap{{"ip", "1,2"}}));

  const axo_xml::XmlString bare("<doc><elem/></doc>");
  EXPECT_EQ(Caught([&] { userimport::Detalize(panel.Address(), "id", "f", "name", bare.GetNodes("/doc/elem")); }),
            "userimport key_missed");

  const Service bomb(Panel({{"f", "<a>" + std::string(12 << 20, 'x') + "</a>"}}));
  const axo_xml::XmlString rows("<doc><elem><k/></elem><elem><k/></elem><elem><k/></elem></doc>");
  EXPECT_EQ(Caught([&] { userimport::Detalize(bomb.Address(), "id", "f", "k", rows.GetNodes("/doc/elem")); }),
            "client bad_response");
}

TEST(Source, TakesNobodyWhoStillHasToTypeACode) {
  const auto open = [](const char* func, const std::string& more = "") {
    const Service panel([&](const Service::Request& request) {
      const bool in = request.body.find("func=whoami") != std::string::npos;
      return Service::Answer{std::string("<doc func='") + func + "'><auth>id</auth><code/>" + (in ? more : "") +
                             "</doc>"};
    });
    const userimport::Login login{.url = panel.Address(), .user = "root", .password = "word"};
    return Caught([&] { userimport::OpenSession(login); }) + ", " +
           Caught([&] { userimport::GetAuthID(panel.Address(), "id", "bob"); });
  };
  EXPECT_EQ(open("totp.confirm"), "userimport second_factor, userimport second_factor");
  EXPECT_EQ(open("whoami", "<error type='auth' object='second_factor'/>"),
            "userimport second_factor, userimport second_factor");
  EXPECT_EQ(open("whoami"), "nothing, nothing");

  // But an administrator goes on as a user who himself would have to.
  const Service panel([](const Service::Request& request) {
    const bool asks = request.body.find("auth=his") != std::string::npos;
    const bool goes_on = request.body.find("func=su&") != std::string::npos;
    return Service::Answer{std::string("<doc func='") + (asks ? "totp.confirm" : "whoami") + "'><auth>" +
                           (goes_on ? "mine" : "his") + "</auth></doc>"};
  });
  bool has_code = false;
  EXPECT_EQ(userimport::GetAuthID(panel.Address(), "id", "bob", &has_code), "mine");
  EXPECT_TRUE(has_code);
}

TEST(Source, TakesOnlyAFileForAFile) {
  const Service panel([](const Service::Request& request) -> Service::Answer {
    if (request.body.find("elid=good") != std::string::npos)
      return {std::string(300'000, 'x'), 200, {{"Content-Disposition", "attachment; filename=dump"}}};
    if (request.body.find("elid=page") != std::string::npos) return {"<doc><elem/></doc>"};
    return {"<doc><error type='access' object='db'/></doc>"};
  });
  std::ostringstream file;
  const auto fetch = [&](const std::string& id) {
    return Caught([&] { userimport::RemoteDownload(panel.Address(), "id", "func=db.dump&elid=" + id, file); });
  };
  EXPECT_EQ(fetch("page"), "client bad_response");
  EXPECT_EQ(fetch("none"), "access db");
  EXPECT_EQ(file.str(), "");
  EXPECT_EQ(fetch("good"), "nothing");
  EXPECT_EQ(file.str().size(), 300'000u);
}

TEST(BinParams, ReadsWhatItWrote) {
  testkit::WriteFile("var/other", "");
  userimport::BinParams params("", "userimport_params");
  const StringMap values = {{"password", "a = b=="}, {"lang", "en"}, {"empty", ""}};
  const std::string path = params.Set(values);
  EXPECT_THAT(path, testing::MatchesRegex("var/userimport_params\\.?......"));
  struct stat info {};
  ASSERT_EQ(stat(path.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 07777, 0600u);
  EXPECT_EQ(testkit::ReadFile(path), "empty = \nlang = en\npassword = a = b==");
  EXPECT_EQ(params.Set(values), path);

  StringMap read;
  userimport::BinParams("", "userimport_params").Get(path, read);
  EXPECT_EQ(read, values);
  EXPECT_EQ(Caught([&] { params.Set({{"url", "x\nuser_disabled = on"}}); }), "value url");
}

// The panel itself brings them along, and its descriptors are for everybody.
TEST(Letters, StayAwayWhenTheirFoldersLieTooDeep) {
  testkit::Must("for top in came home/box/.maildir; do mkdir -p $top/$(yes d/ | head -n 150 | tr -d '\\n'); done");
  const std::string here = std::filesystem::current_path();
  EXPECT_EQ(Caught([&] { userimport::AddLetters("root", here + "/home", "box", axo_file::safe::Folder("came")); }),
            "file read_folder");
}

// A copy would make a whole file of each of its names, and no quota stops root.
TEST(Letters, MoveBesideThoseThatAreThere) {
  testkit::Must(
      "mkdir -p come/cur come/new come/.Sent/cur come/.Old/cur full/box/.maildir/cur full/box/.maildir/new "
      "full/box/.maildir/tmp full/box/.maildir/.Sent/cur && echo letter >come/cur/1.a && ln come/cur/1.a come/cur/2.a "
      "&& ln come/cur/1.a come/.Old/cur/3.a && touch come/new/4.a come/.Sent/cur/5.a come/.Sent/cur/6.a && "
      "echo '3 V7 N4 Gff' >come/dovecot-uidlist && echo '3 V1600000000 N4 Gee' >come/.Sent/dovecot-uidlist && "
      "cp come/.Sent/dovecot-uidlist come/.Old && echo Hers >full/box/.maildir/subscriptions && "
      "cd full/box/.maildir && touch cur/0.x:2,S cur/4.a:2,S && echo here >.Sent/cur/5.a && "
      "echo \"3 V$(date +%s) N1 Gaa\" >dovecot-uidlist && echo '3 V1500000000 N2 Gbb' >.Sent/dovecot-uidlist");
  const std::string here = std::filesystem::current_path();
  userimport::AddLetters("root", here + "/full", "box", axo_file::safe::Folder("come"));
  EXPECT_EQ(Shell("cd full/box/.maildir && find . -path '*/cur/*' -printf '%P %n %s\n' | sort").text,
            ".Old/cur/3.a 3 7\n.Sent/cur/5.a 1 5\n.Sent/cur/6.a 1 0\ncur/0.x:2,S 1 0\ncur/1.a 3 7\ncur/2.a 3 7\n"
            "cur/4.a:2,S 1 0\n");
  // Mail programs know the letters by these numbers. A box that was just made has none that anybody knows.
  EXPECT_EQ(Shell("cd full/box/.maildir && cut -d' ' -f2 dovecot-uidlist .Sent/dovecot-uidlist").text,
            "V7\nV1500000000\n");
  EXPECT_EQ(testkit::ReadFile("full/box/.maildir/subscriptions"), "Hers\nOld\n") << "which mail programs show";
}

struct SyncFiles : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    testkit::PrepareSshd();
    server_ = testkit::StartSshd(22);
  }
};

TEST_F(SyncFiles, BringsAHomeAlong) {
  testkit::Must(
      "mkdir -p etc var homes/old/.mail homes/old/logs homes/old/www homes/new/logs homes/new/www && cd homes/old && "
      "echo new >www/page && echo hidden >.mail/letter && echo old >logs/access && ln -s /etc/shadow link && "
      "touch -- '-rf' && chmod 751 www/page && chmod 700 ../new && "
      "mkdir www/own www/a.b && echo inner | tee www/own/page >www/a.b/page && ln -s . ../new/www/own && "
      "ln -s b ../new/www/a.b && mkdir ../new/www/b && ln -s page www/site && mkdir -p "
      "../new/www/site/cgi-bin ../new/www/shut www/shut && chmod 700 www/shut && "
      "cd ../new && echo old >www/page && echo live >logs/access && cd ../.. && chown -R games homes && "
      "chown root homes/new/logs homes/new/logs/access && chmod o+x . ..");
  const auto copy = [](bool overwrite) {
    using Side = userimport::SyncUserFiles::ServerParams;
    const std::string homes = testkit::WorkDir() + "/homes/";
    userimport::SyncUserFiles files(
        "games", Side::RemoteKey(homes + "old", "https://127.0.0.1:1500/panvera", "root", "user_rsa", 22),
        Side::Local(homes + "new"), overwrite);
    const int result = files.Result();
    return std::to_string(result) + files.Output();
  };
  testkit::Must(
      "cd homes/old && echo '3 V7 N4 Gff' >dovecot-uidlist && mkdir .Old && echo '1 7 4' >.Old/dovecot-uidlist && "
      "chown -R games dovecot-uidlist .Old");
  testkit::Must(
      "mkdir bin && printf '#!/bin/sh\necho \"$OWN\" >>homes/told\nexec /bin/tar \"$@\"\n' >bin/tar && "
      "sed -i \"s|homes|$PWD/homes|\" bin/tar && install -m 666 /dev/null homes/told && chmod +x bin/tar && "
      "echo \"echo Welcome; export OWN=secret PATH=$PWD/bin:\\$PATH\" >/root/.bashrc");
  EXPECT_EQ(copy(false), "0");
  EXPECT_EQ(Shell("sort -u homes/told; rm /root/.bashrc").text, "\n") << "he reads what root's shell there has set";
  EXPECT_THAT(testkit::ReadFile("homes/new/dovecot-uidlist"), testing::ContainsRegex("^3 V7 N[2-9]........ Gff"))
      << "until the mail domain leads here more letters come there";
  EXPECT_THAT(testkit::ReadFile("homes/new/.Old/dovecot-uidlist"), testing::ContainsRegex("^1 7 [2-9]........\n"));
  EXPECT_EQ(Shell("cd homes/new && cat www/page www/own/page www/a.b/page .mail/letter logs/access; readlink link "
                  "www/site; ls -- -rf; ls www/b; "
                  "stat -c %a%U . www/shut")
                .text,
            "old\ninner\ninner\nhidden\nlive\n/etc/shadow\npage\n-rf\n700games\n700games\n");
  // He has made a folder there since.
  testkit::Must(
      "cd homes && echo Hers >new/subscriptions && mkdir old/.Later && cp old/dovecot-uidlist old/.Later && "
      "chown -R games old/.Later new/subscriptions");
  EXPECT_EQ(copy(false), "0");
  EXPECT_EQ(testkit::ReadFile("homes/new/subscriptions"), "Hers\nLater\n");
  testkit::Must(
      "cd homes && mkdir -p old/box/.sieve new/box/.sieve && echo discard >old/box/.dovecot.sieve && "
      "echo keep >new/box/.dovecot.sieve && ln new/www/page new/www/twin && chmod 440 new/www/page && "
      "echo other >old/www/twin && echo new >old/www/shut/set && echo old >new/www/shut/set && "
      "chown -R games old/box new/box */www/shut old/www/twin && chmod 500 */www/shut");
  EXPECT_EQ(copy(true), "0");
  EXPECT_EQ(
      Shell("cd homes/new && cat www/page www/twin www/shut/set logs/access; stat -c %a%U www/page www/shut").text,
      "new\nother\nnew\nlive\n751games\n500games\n");
  EXPECT_EQ(testkit::ReadFile("homes/new/box/.dovecot.sieve"), "keep\n") << "it follows the rules in this panel";

  testkit::Must("chown root homes/new/www && chmod 755 homes/new/www && echo more >homes/old/www/more");
  EXPECT_THAT(copy(false), HasSubstr("www/more: Cannot open: Permission denied"));
  testkit::Must("chown root homes/old/www/more && chmod 600 homes/old/www/more && chown games homes/new/www");
  EXPECT_THAT(copy(false), AllOf(testing::StartsWith("2"), HasSubstr("www/more: Cannot open: Permission denied")));
  // The other server is as it was. Other tests, which share its folder, may just be at work.
  EXPECT_EQ(Shell("timeout 60 sh -c 'while ls /tmp/userimport.*; do sleep 0.5; done'").code, 0);

  // A file with less in it than it says is filled up with zeros. And one that a killed copying has begun, beside one
  // that it only came to.
  testkit::Must(
      "cd homes && mv new disk && ln -s disk new && cd old && chmod 644 www/more && touch www/bad && mkdir -p "
      "mail/.Old/cur mail/cur mail/tmp mail/new && "
      "echo letter >mail/new/1.a && ln mail/new/1.a mail/.Old/cur/2.a && echo whole >www/cut && chown -R games . && "
      "mount --bind /sys/kernel/mm/transparent_hugepage/enabled www/bad && cd ../new && mkdir -p mail/cur mail/new "
      "mail/tmp && echo letter >mail/cur/1.a:2,S && echo wh >www/cut && ln -s ../mail ../old/www/up && "
      "install -m 0 /dev/null www/up && chown -R games mail www && cd ../.. && "
      "printf '%s /tmp/userimport.aaaaaaaaaa\\n./www/cut\\n' $(date -d '-1 min' +%s) >var/userimport_names.games");
  EXPECT_THAT(copy(false), HasSubstr("www/bad: File shrank"));
  EXPECT_EQ(Shell("cd homes/new && cat www/cut mail/.*/cur/?.a && readlink www/up; ls mail/* www/bad 2>&1").text,
            "whole\nletter\n../mail\nls: cannot access 'www/bad': No such file or directory\n"
            "mail/cur:\n1.a:2,S\n\nmail/new:\n\nmail/tmp:\n");
  testkit::Must(
      "umount homes/old/www/bad && echo good >homes/old/www/bad && echo mine >homes/new/www/cut && "
      "touch -d '-1 day' homes/new/www/cut && "
      "printf '%s /tmp/userimport.aaaaaaaaaa\\n./www/cut\\n' $(date +%s) >var/userimport_names.games");
  EXPECT_EQ(copy(false), "0");
  EXPECT_EQ(Shell("cd homes/new && cat www/bad www/cut").text, "good\nmine\n");
  // That was an hour ago, whether the line was cut or the machine, and he has put the file there himself since.
  for (const char* const last : {"tar: Unexpected EOF in archive\\n", "tar: Read checkpoint 100\\n"}) {
    testkit::Must("echo newer >homes/new/www/cut && printf '%s /tmp/userimport.aaaaaaaaaa\\n./www/cut\\n" +
                  std::string(last) +
                  "' $(date -d '-2 hours' +%s) >var/userimport_names.games && "
                  "touch -d '-1 hour' var/userimport_names.games");
    EXPECT_EQ(copy(false), "0");
    EXPECT_EQ(Shell("cat homes/new/www/cut").text, "newer\n");
  }

  testkit::Must(
      "chmod 644 homes/old/www/more && head -c 3000000 /dev/zero >homes/old/www/large && "
      "mount -t tmpfs -o size=1m none homes/new && chown games homes/new");
  EXPECT_THAT(copy(false), HasSubstr("disk would be full"));
  EXPECT_EQ(Shell("ls homes/new/www/large").code, 2) << "a part would pass for the whole at the next copying";
}

}  // namespace
