/*
 * Takes reports through the whole panel: a scan leaves an archive in the user's home,
 * virusdie.repcollect reads it into the tables and a copy of the panel's own, and then come the
 * pages, the actions on threats and the mails. Where the archive has to be odd, Awaited() takes
 * the place of the scan. The other tests deal with files sent to the vendor and with blacklists;
 * `samples` and `listed` are the vendor's prepared answers, `asked` what he was sent. All tests
 * share one host and its users, so their order matters: the browser reads the report that the test
 * before it has left.
 */
#include <kit/browser.h>
#include <trials/person.h>

#include "vendor.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

const std::string Home = "/var/www/bob/data";
// Ends in the redirect, so the name of a file has to follow at once.
const std::string Malware = "echo X5O-EICAR-STANDARD-ANTIVIRUS-TEST-FILE >";

struct Reports : VirusdieTest {
  static void SetUpTestSuite() {
    if (!HostWithVendor("nginx logrotate")) return;
    Software("+nginx");
    // bob gets a site below. ann has none and is the other customer, who must be refused whatever
    // is bob's.
    for (const char* user : {"bob", "ann"}) AddUser(user, "limit_virusdie=on limit_webdomains=5");
    // An administrator who isn't root. He reaches the customers' records, but must not get at
    // root's files through the panel.
    Must("admin.edit sok=ok name=low passwd=low-secret1");
    Must("webdomain.edit sok=ok name=shop.example owner=bob ipaddrs=192.0.2.1");
    Install();
  }

  static std::string Sh(const std::string& line) { return InPanel(line).text; }
  // Goes past the panel to its database. sqlite3 ends each row with a line break and prints
  // nothing without rows, so a comparison with "" means that no record is left.
  static std::string Sql(const std::string& query) { return Sh("sqlite3 etc/panvera.db " + testkit::Quote(query)); }

  // Without its line break the value can be put into a request.
  static std::string Line(const std::string& query) {
    const std::string text = Sql(query);
    return text.substr(0, text.find('\n'));
  }
  // Belongs to the scan just made only as long as no other report has been added since.
  static std::string Newest() { return Line("SELECT max(id) FROM virusdie_reports"); }

  /// A report whose archive is whatever the shell line makes at $A.
  static void Awaited(const std::string& user, const std::string& stamp, const std::string& line) {
    // The stamp names both the archive and the folder $S that is packed into it, in which
    // stats.json and scan.json lie.
    const std::string folder = "/var/www/" + user + "/data/virusdie", archive = folder + "/" + stamp + ".tar.gz";
    // The steps are joined by &&, so that a failure of any shows in the code below. chown needs
    // -h: one of the archives is a link to /etc/shadow, and the link is to change its owner, not
    // the file behind it.
    const auto made = InPanel("mkdir -p " + folder + " && cd " + folder + " && A=" + archive + " && S=" + stamp +
                              " && mkdir -p $S && " + line + " && chown -hR " + user + ": " + folder);
    ASSERT_EQ(made.code, 0) << made.text;
    // Looks as if a scan had been started: not read yet, not missed yet, nobody told. The user's
    // id comes from the SELECT, so an unknown name would add nothing.
    Sql("INSERT INTO virusdie_reports(users, filename, processed, prevchecked, reported, started) SELECT id, '" +
        archive + "', 'off', 'off', 'off', '2024-03-05 07:04:09' FROM users WHERE name='" + user + "'");
  }
  static std::string State(const std::string& stamp) {
    return Sql("SELECT processed, threats FROM virusdie_reports WHERE filename LIKE '%" + stamp + "%'");
  }
};

// Claims one threat, whatever the list beside it holds. It ends in &&, so a further command has to
// follow.
const std::string Pack = R"(echo '{"threats":1}' >$S/stats.json && )";

TEST_F(Reports, TellWhatAScanHasFoundAndWhere) {
  // One file lies in the home and one in the site's folder, so the details below show one threat
  // for shop.example and one under "files".
  Sh("cd " + Home + " && " + Malware + "bad.php && " + Malware + "www/shop.example/worse.php && chown -R bob: .");
  Must("virusdie.userrun su=bob");
  // userrun doesn't wait for the scan, so first the archive has to be waited for, then a
  // collection that names bob.
  ASSERT_TRUE(Soon("ls " + Home + "/virusdie/*.tar.gz"));
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera -o xml virusdie.repcollect", "bob"));
  EXPECT_THAT(Must("virusdie.userreports su=bob"), testing::ContainsRegex(" 2 +0 +0"));
  const std::string id = Newest();
  EXPECT_THAT(Must("virusdie.userreports.details su=bob elid=" + id),
              AllOf(testing::ContainsRegex("shop.example +1"), testing::ContainsRegex("files +1")));
  EXPECT_NE(Call("virusdie.userreports.details su=ann elid=" + id).code, 0);
  Must("admin.edit sok=ok name=cid passwd=cid-secret");
  // Shows that cid can open the report at first. After the filter has left him ann alone, the
  // refusals below must come from the filter.
  Must("virusdie.userreports.details su=cid elid=" + id);
  Must("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=ann");
  for (const std::string& page : {std::string("userreports elid=bob"), "userreports.details elid=" + id})
    EXPECT_NE(Call("virusdie." + page + " su=cid").code, 0) << page;
  // The panel's copy is for its owner alone, unlike the archive, which lies in the customer's
  // home.
  EXPECT_EQ(Sh("stat -c %a var/virusdie/reports/bob/*"), "600\n");

  // Has to come before bob's own deletion, which leaves nothing to refuse.
  EXPECT_NE(Call("virusdie.userreports.delete su=ann elid=" + id).code, 0);
  Must("virusdie.userreports.delete su=bob elid=" + id);
  // Deleting takes the archive in the home, the panel's copy, the record, and the sites noted for
  // its threats.
  EXPECT_EQ(Sh("ls " + Home + "/virusdie/*.tar.gz var/virusdie/reports/bob/* 2>/dev/null") +
                Sql("SELECT * FROM virusdie_reports; SELECT * FROM virusdie_report_webent"),
            "");
}

// What is done about a threat holds for all in the same file.
TEST_F(Reports, ThreatsAreCuredDeletedAndBroughtBack) {
  // This is the name of one file, though it reads like a list of two. Both index.php and
  // index.html exist as well, and would be hit if the name were split at the comma.
  const std::string list = "index.php, index.html", code = "eval(base64_decode($x));";
  Sh("cd " + Home + " && rm -r virusdie www/shop.example/* bad.php; touch index.php index.html && " + Malware + "'" +
     list + "' && echo '<?php " + code + " keep();' >cure.php && chown -R bob: .");
  // Content, owner and mode of each file, to be compared after everything has been restored.
  const std::string before = Sh("cd " + Home + " && md5sum *.* && stat -c '%n %U %a' *.*");
  Must("virusdie.userrun su=bob");
  ASSERT_TRUE(Soon("ls " + Home + "/virusdie/*.tar.gz"));
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera -o xml virusdie.repcollect", "bob"));
  const std::string place = "plid=" + Newest();
  const std::string threats = "virusdie.userreports.threatlist";
  // `plid` is the report and `elid` the threat's place in it: 0 is cure.php, 1 the file with the
  // comma.
  const auto act = [&](const std::string& action, int threat) {
    return Must("-o xml " + threats + "." + action + " su=bob " + place + " elid=" + std::to_string(threat));
  };
  const auto states = [&] { return Must(threats + " su=bob elid=files " + place); };
  EXPECT_THAT(states(), AllOf(HasSubstr("cure.php"), HasSubstr(list), Not(HasSubstr("filedeleted"))));
  EXPECT_THAT(act("showcode", 0), HasSubstr(code.substr(0, code.size() - 1)));
  EXPECT_THAT(act("gofile", 0), HasSubstr("highlight_content=eval"));

  act("cure", 0);
  // A cure cuts out the found code and nothing else, which is why the blanks before and after it
  // now stand side by side.
  EXPECT_EQ(Sh("cat " + Home + "/cure.php"), "<?php  keep();\n");
  act("delete", 1);
  // The file with the comma is gone, its two namesakes are still there.
  EXPECT_EQ(Sh("ls " + Home + " | grep index"), "index.html\nindex.php\n");
  EXPECT_THAT(states(), AllOf(HasSubstr("viruscured"), HasSubstr("filedeleted")));
  for (const int threat : {0, 1}) act("restore", threat);
  EXPECT_THAT(states(), AllOf(Not(HasSubstr("viruscured")), Not(HasSubstr("filedeleted"))));
  // Restoring brings back owner and mode too, not just the content.
  EXPECT_EQ(Sh("cd " + Home + " && md5sum *.* && stat -c '%n %U %a' *.*"), before);
  EXPECT_NE(Call(threats + ".delete su=ann elid=0 " + place).code, 0);
  EXPECT_THAT(Must("-o xml " + threats + ".filter su=bob"), HasSubstr("curable_on"));
}

TEST_F(Reports, AreReadInABrowser) {
  testkit::Browser browser(system());
  // A page is good if the browser met no error and the panel shows no bad notice. The page's name
  // is there for the failure message.
  const auto good = [&](const std::string& page) {
    EXPECT_EQ(browser.Errors() + browser.Text(".notice.bad"), "") << page;
  };
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=virusdie.userreports']");
  // Each press goes one level deeper. The check comes before the press, so a round looks at the
  // page that the one before has opened; where the last press leads is read below the loop.
  for (const char* page : {"the report's sites", "a site's threats", "the code"}) {
    good(page);
    browser.Press("tbody a");
  }
  EXPECT_THAT(browser.Text("form.sheet"), HasSubstr("cure.php"));
  // Bends an existing link to the editor's address, so that a real press leads there. The '' at
  // the end is what the script returns.
  browser.Eval("document.querySelector('.brand').search = 'func=file.edit&elid=cure.php&highlight_content=keep()'; ''");
  browser.Press(".brand");
  // The editor must have selected the text that `highlight_content` names, so the selection is cut
  // out and compared.
  EXPECT_EQ(browser.Eval("(text => text.value.slice(text.selectionStart, text.selectionEnd))"
                         "(document.querySelector('textarea'))"),
            "keep()");
  for (const char* page : {"usersettings", "userexcludes.edit", "signatures.filetree", "blacklist"}) {
    browser.Open(PanelUrl + "?func=virusdie." + page);
    good(page);
  }
  LogIn(browser, "root");
  // An administrator finds a customer's file below his home.
  browser.Open(PanelUrl + "?func=virusdie.signatures.filetree");
  const std::string homes = "[...document.querySelectorAll('select[name=tree] option')]";
  // The tree's keys are paths in hex: "~bob" is 7e626f62, and what lies below it begins with the
  // same digits and 2f for the slash.
  const std::string key = Sh("printf %s ~bob | od -An -v -tx1 | tr -d ' \\n'");
  browser.Type("select[name=tree]", key);
  browser.Await("select[name=tree] option[value^='" + key + "2f']");
  // Opening the home must not list it a second time.
  EXPECT_EQ(browser.Eval("String(" + homes + ".filter(o => o.value === '" + key + "').length)"), "1");
  browser.Open(PanelUrl);
  browser.Press("nav a[href='?func=virusdie']");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("bob"));
  browser.Press("tbody a");
  good("the customer's settings");
  browser.Open(PanelUrl + "?func=virusdie.settings");
  EXPECT_THAT(browser.Text("form.sheet"), HasSubstr("3.1.9"));
  good("settings");
}

// The customer can write all of it.
TEST_F(Reports, ComeInWhateverOthersPutInTheirPlace) {
  // Opening a pipe would wait for a writer, and the link leads to a file that the customer may not
  // read.
  Awaited("ann", "pipe", "mkfifo $A");
  Awaited("ann", "link", "ln -s /etc/shadow $A");
  Awaited("ann", "garbage", "echo garbage >$A");
  Awaited("ann", "empty", "echo '{}' >$S/stats.json && tar czf $A $S");
  Awaited("ann", "deep", Pack + "head -c 100000 /dev/zero | tr '\\0' '[' >$S/scan.json && tar czf $A $S");
  Awaited("ann", "none", Pack + "tar czf $A $S");
  // Random bytes hardly shrink, so the whole archive is well over 5000000 bytes and this one
  // breaks off in the middle.
  Awaited("ann", "torn",
          Pack +
              "head -c 9999999 /dev/urandom >$S/scan.json && tar czf whole $S && "
              "head -c 5000000 whole >$A");
  // A sound report of another customer, to see that ann's don't keep it from being read.
  Awaited("bob", "good", Pack + "echo '[[\"/etc/passwd\",1,2,3,4,5,6]]' >$S/scan.json && tar czf $A $S");
  EXPECT_THAT(Must("-o xml virusdie.repcollect"), AllOf(HasSubstr("bob"), HasSubstr("ann")));
  // Endless nesting or a missing list spoils only the threats' details. stats.json can be read, so
  // the report counts as processed with the one threat it claims.
  EXPECT_EQ(State("good") + State("deep") + State("none"), "on|1\non|1\non|1\n");
  // Neither has been read, but the records still wait.
  EXPECT_EQ(State("pipe").substr(0, 3) + State("link").substr(0, 3), "offoff");
  // An archive that is none, or whose stats.json is empty, costs the record at once.
  EXPECT_EQ(State("garbage") + State("empty"), "");
  Sh("rm -r /var/www/ann/data/virusdie");
  // The first round only notes that an archive is missing, the second finds it missing again and
  // drops the record.
  for (int run = 0; run < 2; ++run) Must("virusdie.repcollect");
  EXPECT_EQ(State("pipe") + State("link") + State("torn"), "");
}

TEST_F(Reports, ThatAreTooLargeAreDropped) {
  Sql("INSERT INTO virusdie_settings VALUES('report_maxsize', '1000')");
  // Zeros pack well: an archive of a few kilobytes unpacks to nearly 10 MB.
  Awaited("ann", "large", Pack + "head -c 9999999 /dev/zero >$S/scan.json && tar czf $A $S");
  for (int run = 0; run < 2; ++run) Must("virusdie.repcollect");
  EXPECT_EQ(State("large"), "");
  // No half-made copy stays behind in the panel's folder.
  EXPECT_EQ(Sh("ls var/virusdie/reports/ann | grep new"), "");
}

TEST_F(Reports, AreToldToTheCustomerAndOnceToTheAdministrator) {
  Must("usrparam authinfo=bob:bob-secret sok=ok lang=en email=bob@far.example");
  // Takes the place of the customer's own confirmation, without which the address isn't written
  // to.
  Sql("UPDATE core_usrparam SET confirm='' WHERE name='bob'");
  // The mail server gets an address of its own on the loopback device. setsid and & let it outlive
  // this shell line.
  InPanel("ip address add 198.51.100.2/32 dev lo; setsid python3 " + testkit::SourceDir() +
          "/panel/email/tests/far_host.py smtp >/dev/null 2>&1 & "
          "printf 'SMTPServer 198.51.100.2\\nSMTPPort 25\\n' >>etc/panvera.conf");
  ASSERT_TRUE(Soon("ss -lnt", ":25 "));
  // The panel has to read the new SMTP lines.
  Restart();
  // Gives the recipients and decoded texts of the mails that have come, and removes them, so that
  // each call sees only what is new.
  const auto mail = [] { return Sh("cd /tmp && grep ^To: far.* && sed '1,/^\r*$/d' far.* | base64 -di; rm -f far.*"); };
  Must("virusdie.settings sok=ok sendvdemail=on send_admin_reports=on email=boss@far.example");
  Must("virusdie.usersettings sok=ok su=bob sendvdemail=on");
  // Uses up the earlier reports, and the call below empties the mailbox. What comes later is about
  // "told" alone.
  Must("virusdie_send_admin_reports");  // about all earlier ones
  mail();

  // The name holds markup, which has to be escaped in the mail, and __owner__, which has to come
  // out as it stands.
  const std::string threat = "[\"" + Home + "/www/shop.example/<b>&__owner__.php\",1,\"EICAR\",1,0,0,\"\"]";
  Awaited("bob", "told", Pack + "echo '[" + threat + "]' >$S/scan.json && tar czf $A $S");
  Must("virusdie.repcollect");
  const std::string file = "EICAR in the file \"&lt;b&gt;&amp;__owner__.php\", folder \"/www/shop.example\"";
  EXPECT_THAT(mail(), AllOf(HasSubstr("To: bob@far.example"), HasSubstr(file)));
  // Behind the letter's link root logs in.
  InPanel("sbin/webgated 127.0.0.1 1500");
  // This request names a foreign host and comes before the administrator's mail is made. The links
  // in that mail must not take the name over.
  EXPECT_TRUE(
      Soon("curl -ksS -H 'Host: evil.example' '" + PanelUrl + "?func=virusdie&out=xml&authinfo=low:low-secret1'",
           "<name>bob"));
  Must("virusdie_send_admin_reports");
  EXPECT_THAT(mail(),
              AllOf(HasSubstr("To: boss@far.example"), HasSubstr("User bob: " + file), Not(HasSubstr("evil.example"))));
  // The report has been told by now, so a second round has nothing to send.
  Must("virusdie_send_admin_reports");
  EXPECT_THAT(mail(), Not(HasSubstr("To:")));
}

TEST_F(Reports, AFileIsSentToTheMakerOnceAndHisWordIsAsked) {
  // The link belongs to bob, but what it leads to doesn't.
  Sh("cd " + Home + " && echo '<?php 1;' >'odd, name.php' && ln -s /etc/shadow link && chown -h bob: odd* link");
  const std::string list = "virusdie.signatures", state = "SELECT filename, status FROM virusdie_signature";
  const auto send = [&](const std::string& user, const std::string& file) {
    // The form takes the path in hex, as the tree's keys are.
    const std::string tree = Sh("printf %s " + testkit::Quote(file) + " | od -An -v -tx1 | tr -d ' \\n'");
    return Call(list + ".filetree sok=ok type=1 su=" + user + " tree=" + tree).code == 0;
  };
  samples = {R"({"error":0,"result":{"ticket":7,"sample":70}})"};
  const std::string file = Home + "/odd, name.php";
  // A link in his own home, a file outside of it, and a folder.
  for (const std::string& refused : {Home + "/link", std::string("/etc/passwd"), Home})
    EXPECT_FALSE(send("bob", refused)) << refused;
  EXPECT_FALSE(send("ann", file));
  // Root would read in its own home for him.
  EXPECT_FALSE(send("low", "/root/.bashrc"));
  // None of the refused files has got as far as the vendor.
  EXPECT_EQ(asked, "");
  EXPECT_TRUE(send("bob", file));
  // The file's name goes without its folder, and its content is the body.
  EXPECT_EQ(asked, "/api/sample_upload_false?filename=odd%2C%20name.php&type=1 <?php 1;\n\n");
  // The vendor's answer is still the good one, so the refusal comes from the panel, which has a
  // record of this file.
  EXPECT_FALSE(send("bob", file));
  EXPECT_THAT(Must(list + " su=bob"), HasSubstr("odd, name.php"));
  EXPECT_THAT(Must(list + " su=ann"), Not(HasSubstr("odd")));
  EXPECT_THAT(Must("-o xml " + list + ".filetree su=bob"), HasSubstr("odd, name.php"));

  // A new status is stored, a failing service changes nothing, and an error that the vendor
  // himself reports removes the record. The empty status stands for that.
  const std::pair<Service::Answer, const char*> answers[] = {
      {{R"({"error":0,"result":[{"id":70,"status":"clean"}]})"}, "clean\n"},
      {{"", 503}, "clean\n"},
      {{R"({"error":3,"message":"Unknown ticket"})"}, ""}};
  for (const auto& [answer, status] : answers) {
    samples = answer;
    Must(list + ".refresh su=bob");
    EXPECT_EQ(Sql(state), *status ? file + "|" + status : "");
  }
}

TEST_F(Reports, BringASearchOfBlacklists) {
  // The left joins keep a site that has no blacklist or no page. Two blacklists and one page make
  // two rows, each with the same page.
  const std::string known =
      "SELECT b.status, d.blacklist_database, d.unblock_instructions_ru, p.url FROM vd_webdomain_blacklist b "
      "LEFT JOIN vd_blacklist_databases d ON d.vd_webdomain_blacklist=b.id "
      "LEFT JOIN vd_infected_page p ON p.vd_webdomain_blacklist=b.id ORDER BY 2";
  const auto check = [&](const Service::Answer& answer) {
    listed = answer;
    Must("virusdie.blacklist.request su=bob");
    return Sql(known);
  };
  // Each blacklist may lack some of its fields, and Yandex has a detail of 300 characters. Neither
  // keeps the others from being stored.
  EXPECT_EQ(
      check(
          {R"({"status":2,"datescanned":1700000000,"blacklisted":{"Google":{"unblock_instructions":"ask","unblock_url":"https://black.example/"},
                       "Yandex":{"detail":")" +
           std::string(300, 'x') + R"("}},
                       "results":[["shop.example/x.php",7,"Bad",1,"eA=="]]})"}),
      "2|Google|ask|shop.example/x.php\n2|Yandex||shop.example/x.php\n");
  const std::string list = "virusdie.blacklist", site = " elid=" + Line("SELECT id FROM vd_webdomain_blacklist");
  EXPECT_THAT(Must(list + " su=bob"), HasSubstr("Google, Yandex"));
  EXPECT_THAT(Must(list + " su=ann"), Not(HasSubstr("shop")));
  EXPECT_THAT(Must(list + ".databases su=bob" + site), AllOf(HasSubstr("Google"), HasSubstr("ask")));
  EXPECT_THAT(Must(list + ".pages su=bob" + site), HasSubstr("x.php"));
  const std::string page = " elid=" + Line("SELECT id FROM vd_infected_page");
  EXPECT_THAT(Must("-o xml " + list + ".pages.gofile su=bob" + page), HasSubstr("highlight_content=x"));
  // Blacklists and pages have no user of their own. Whose they are follows from the site's record,
  // which ann must not reach by any of the three ways.
  for (const std::string& request : {".databases" + site, ".pages" + site, ".pages.gofile" + page})
    EXPECT_NE(Call(list + request + " su=ann").code, 0) << request;
  // An address that would run a script in the browser is no target for the redirect.
  EXPECT_NE(Call(list + ".databases.redirect su=bob value=javascript:alert").code, 0);
  EXPECT_EQ(check({"", 503}), Sql(known));
  // Google is no longer named and goes. The page stays, since this answer has no "results" at all.
  EXPECT_EQ(check({R"({"status":2,"blacklisted":{"Yandex":{}}})"}), "2|Yandex||shop.example/x.php\n");
  // Status 0 removes the site's record with all that hangs on it, even though "blacklisted" is a
  // list here and not an object.
  EXPECT_EQ(check({R"({"status":0,"blacklisted":[]})"}), "");
}

// The last one: it presses "Delete" too.
TEST_F(Reports, HaveButtonsThatLeadToPagesAndBack) {
  ReachCore();
  for (const auto& [user, list] : {std::pair("bob", "virusdie.userreports"), {"root", "virusdie"}}) {
    trials::Person person(user);
    // Pressing this would remove the scanner and with it the pages still to be walked.
    person.untouched = {"virusdie.settings uninstall"};
    person.WalkFrom(std::string("func=") + list);
    EXPECT_THAT(person.troubles, testing::IsEmpty()) << user;
    // No troubles would mean little if the walk had ended early.
    EXPECT_GT(person.presses, 30) << user;
  }
}

}  // namespace
