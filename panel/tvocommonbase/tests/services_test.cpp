/*
 * Runs a real panel with the "borrower" module on a host and looks at what requests do to files,
 * services, pages and var/calls. The tests share one panel, with the users bob and ann, so files,
 * settings and sites that one test makes are still there for the next. Work in the background is
 * awaited with Soon, or finished by a Restart before the calls are compared.
 */
#include <kit/browser.h>
#include <kit/panel.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

const std::string Label = "answer: ";
const std::string Panel = "https://127.0.0.1:1500/panvera";
const std::string Home = "/var/www/bob/data";

class ServicesTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    // Without a host there is nothing to set up, and TearDown must not ask the panel either.
    if (!Host({.installed = "mariadb-client nginx-light nsd"})) return;
    AddModule("borrower");
    testkit::WriteFile("menu.xml", R"(<axodata>
      <mainmenu level="user+"><node name="tools"><node name="phpmyadmin"/></node></mainmenu></axodata>)");
    InPanel("cp " + testkit::WorkDir() + "/menu.xml etc/xml/borrower_menu.xml");
    // The module and its menu are there only after the panel has started anew.
    Restart();
    // The limits differ so that bob may have no database and ann may have one.
    AddUser("bob", "limit_db=0");
    AddUser("ann", "limit_db=1");
    InPanel("sbin/webgated 127.0.0.1 1500");
  }

  void TearDown() override {
    // Empties var/calls, so lines that a test didn't ask for don't reach the next one.
    if (!IsSkipped()) Calls();
  }

  /// What the module has told since this was last asked.
  static std::string Calls() { return InPanel("cat var/calls 2>/dev/null; rm -f var/calls").text; }

  static std::string Answer(const std::string& request) {
    const std::string reply = Must(request);
    // Cuts off the label and the line break at the end: "answer: yes\n" has 12 characters, and 12
    // - 8 - 1 leaves the 3 of "yes".
    return reply.substr(Label.size(), reply.size() - Label.size() - 1);
  }
};

// A panel that ends carries out what it owes, so after a Restart no further reload can come.

TEST_F(ServicesTest, ManyChangesShareOneReloadAndAFailedOneGetsNone) {
  // The reloads wait for the commit, which a failed request never reaches.
  EXPECT_NE(Call("daemons.change fail=on").code, 0);
  Restart();
  EXPECT_EQ(Calls(), "");

  Must("daemons.change");
  EXPECT_TRUE(Soon("cat var/calls", "soft"));
  Restart();
  // Fifty calls, one line.
  EXPECT_EQ(Calls(), "soft\n");

  // The parameter "with" has the value "hard=on", which only one of the fifty calls gets. It makes
  // the shared reload a hard one, and no soft one comes besides.
  Must("daemons.change with=hard=on");
  Restart();
  EXPECT_EQ(Calls(), "hard\n");
}

TEST_F(ServicesTest, AChangeDuringAReloadGetsAnotherAfterThePause) {
  // While var/slow is there the soft command doesn't end, so the second change surely falls into
  // the first reload.
  InPanel("echo 'CounterDelay 4' >>etc/panvera.conf; touch var/slow");
  Must("daemons.change");
  ASSERT_TRUE(Soon("cat var/calls", "soft"));
  Must("daemons.change");
  InPanel("touch var/released; rm var/slow");
  EXPECT_TRUE(Soon("cat var/calls", "soft\nsoft\n"));
  // The first file's time is the moment when the first reload was let go, the other's is the last
  // line of the second reload. Between them must lie the pause of 4 seconds.
  EXPECT_GE(std::stoi(InPanel("echo $(($(stat -c %Y var/calls) - $(stat -c %Y var/released)))").text), 4);
}

TEST_F(ServicesTest, AServiceThatCannotBeReloadedIsRestarted) {
  Must("server.reload");
  // An answer from nginx shows that the restart worked; the log below shows that the reload was
  // tried first and failed.
  EXPECT_TRUE(Soon("curl -sI http://192.0.2.1/", "nginx"));
  EXPECT_TRUE(
      Soon("grep Failed var/panvera.log", "Failed to call 'server.reload' (soft). Need to call hard. Reason: nginx"));
}

TEST_F(ServicesTest, MakesOnlyTheMissingFoldersAndTakesThemBack) {
  const std::string look = "cd " + Home + " && find a -printf '%p %u %m\\n'";
  // Root's folder with an unusual mode, to show that a folder that exists keeps its owner and
  // mode.
  InPanel("mkdir -m 711 " + Home + "/a");
  EXPECT_NE(Call("mkdirs fail=on path=" + Home + "/a/b/c").code, 0);
  // The failed request had made "b" and "c"; both must be gone, and "a" must stay.
  EXPECT_EQ(InPanel(look).text, "a root 711\n");
  // Doubled slashes, "." and a slash at the end don't count as folders.
  EXPECT_EQ(Answer("mkdirs path=" + Home + "/a//b/./c/"), Home + "/a/b/c");
  EXPECT_EQ(InPanel(look).text, "a root 711\na/b bob 750\na/b/c bob 750\n");
  EXPECT_EQ(Answer("mkdirs path=" + Home), Home);

  EXPECT_EQ(Answer("split path=" + Home + "/x"), Home + " x");
  EXPECT_EQ(Answer("split path=" + Home + "/a/b/x"), Home + "/a/b x");
  // Splitting makes no folder: "none" is missing before and after.
  EXPECT_EQ(Answer("split path=" + Home + "/a/none/x"), "nowhere x");
}

TEST_F(ServicesTest, FollowsNoLinkAndReplacesNothingInAHome) {
  // Links are refused wherever they lead: inside the home, outside it, or nowhere.
  InPanel("cd " + Home + " && mkdir real && touch file && ln -s real inner && ln -s /etc outer && ln -s no dangling");
  const std::string look = "find " + Home + " -printf '%p %y\\n' | sort", before = InPanel(look).text;
  for (const std::string name : {"inner", "outer", "dangling", "file", "..", "new/../.."})
    for (const std::string func : {"mkdirs", "split"})
      EXPECT_NE(Call(func + " path=" + Home + "/" + name + "/x").code, 0) << func << " " << name;
  // Refused paths must leave no half of their folders behind, "new" for instance.
  EXPECT_EQ(InPanel(look).text, before);
}

TEST_F(ServicesTest, AFixThatFailsStaysOnItsListAndNoneIsMadeTwice) {
  const std::string run = "sbin/axoctl -m panvera repairs.run && ";
  InPanel("echo a c >var/fixable");
  // Soon runs the fixes again with each attempt, until only "b" is left on the list.
  EXPECT_TRUE(Soon(run + "grep -x b var/repairs && ! grep '[ac]' var/repairs"));
  // The order of the fixes isn't promised.
  EXPECT_THAT(Calls(), testing::AnyOf("fixed a\nfixed c\n", "fixed c\nfixed a\n"));
  Restart();
  // "a" and "c" could be made again now, but they are off the list, so "b" is the only one that is
  // told.
  InPanel("echo a b c >var/fixable");
  EXPECT_TRUE(Soon(run + "! test -e var/repairs"));
  Restart();
  // The module has called FillList again at the restart. One more run shows that this doesn't
  // bring back fixes that were made.
  Must("repairs.run");
  EXPECT_EQ(Calls(), "fixed b\n");
  EXPECT_NE(InPanel("test -e var/repairs").code, 0);
}

TEST_F(ServicesTest, EachOtherServerHasAKeyThatIsMadeOnceAndNeverReplaced) {
  const std::string ask = "masterkey url=https://old.example:1500/panvera", key = Answer(ask);
  // The public half is worked out anew from the private key and must match the answer. Only one
  // server has been asked for so far, so the first file is its key. The beginning is compared,
  // because a comment may follow the key itself.
  EXPECT_THAT(key, HasSubstr(InPanel("ssh-keygen -y -f $(ls -d etc/.ssh/* | head -1)").text.substr(0, 100)));
  // The same host and port: neither capitals nor the path make another server.
  EXPECT_EQ(Answer("masterkey url=https://Old.example:1500/"), key);
  // Whoever listens there would get root's rights on the first one.
  for (const char* other : {"https://old.example:1600/panvera", "https://far.example:1500/panvera"})
    EXPECT_NE(Answer("masterkey url=" + std::string(other)), key) << other;
  // The public file is removed while the private key stays. The next request must then report it
  // and not make a new pair, which the other server wouldn't know.
  EXPECT_EQ(InPanel("stat -c %a etc/.ssh; rm etc/.ssh/*.pub").text, "700\n");
  EXPECT_THAT(Call(ask).text, HasSubstr("public half"));
}

TEST_F(ServicesTest, AsksAdministratorsForARestartUntilItHasHappened) {
  const std::string list = "-o xml user";
  // A time that can't be read doesn't count as a restart, so the request for one stays.
  InPanel("echo xfsquota >var/needreboot; echo garbage >var/needreboot.uptime");
  // Asked twice, because showing the message must not use it up.
  for (int twice = 0; twice < 2; ++twice) EXPECT_THAT(Must(list), HasSubstr("needreboot_xfsquota"));
  EXPECT_THAT(Must("-o xml things authinfo=bob:bob-secret"), Not(HasSubstr("needreboot")));
  // Two signs of a restart: the noted start of the system is an old one, or the request itself is
  // older than the present start.
  for (const std::string restart :
       {"echo '1999-01-01 00:00:00' >var/needreboot.uptime", "touch -d @9 var/needreboot"}) {
    InPanel("echo kernel >var/needreboot; " + restart);
    EXPECT_THAT(Must(list), Not(HasSubstr("needreboot"))) << restart;
    // Both files are gone, so the message can't come back later.
    EXPECT_EQ(InPanel("ls var | grep needreboot").text, "");
  }
}

TEST_F(ServicesTest, FiltersEveryListByAnOwner) {
  EXPECT_THAT(Must("-o xml things.happyfilter elid=bob"), HasSubstr("<ok type=\"form\">things</ok>"));
  // Each list is cleared before it is filtered. "picky" refuses the owner before it tells
  // anything, so only its "drop" is seen, and the refusal doesn't keep "things" from being
  // filtered.
  EXPECT_EQ(Calls(), "picky drop\nthings drop\nthings bob\n");
  // An unknown owner must not even clear the filters that are set.
  Must("things.happyfilter elid=nobody");
  EXPECT_EQ(Calls(), "");
}

TEST_F(ServicesTest, AResellerFiltersOnlyByHisOwnUsers) {
  AddUser("res");
  AddUser("hal");
  InPanel(
      "sqlite3 etc/panvera.db \"UPDATE users SET level=24 WHERE name='res';"
      "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='hal'\"");
  // The users were changed in the database behind the panel's back, so it has to read them again.
  Restart();
  const std::string as_reseller = " authinfo=res:res-secret";
  Must("things.happyfilter elid=hal" + as_reseller);
  EXPECT_THAT(Calls(), HasSubstr("things hal"));
  EXPECT_NE(Call("things.happyfilter elid=bob" + as_reseller).code, 0);
  // The other way in, with bob's id as a parameter in place of his name as the element. What
  // counts is that no list was touched, so the result of the call itself isn't looked at.
  Call("user.happyfilter happy_owner=$(sqlite3 etc/panvera.db \"SELECT id FROM users WHERE name='bob'\")" +
       as_reseller);
  EXPECT_EQ(Calls(), "");
}

TEST_F(ServicesTest, AModuleTakesPartInTheWizardWhereItsBlockApplies) {
  const std::string user = " sok=ok passwd=secret1 limit_ftp_users=5";
  // Submits the first step, so the answer is the step that has the module's block.
  const std::string next = "-o xml user.add step=user.add.user snext=ok" + user;
  EXPECT_THAT(Must(next + " name=dan toys=on"), AllOf(HasSubstr("<toy>ball</toy>"), Not(HasSubstr("toy_inaccess"))));
  // Where the block doesn't apply it isn't filled, and the form is told so by a mark.
  EXPECT_THAT(Must(next + " name=dan"), AllOf(Not(HasSubstr("ball")), HasSubstr("<toy_inaccess>on")));
  Must("user.add step=user.add.finish name=dan toys=on" + user);
  // Both users are finished in the same way, but only dan's request has "toys", so only he gets a
  // line.
  Must("user.add step=user.add.finish name=eve" + user);
  EXPECT_EQ(Calls(), "toy for dan\n");
}

TEST_F(ServicesTest, AsksNameServers) {
  // Names without a dot at the end are completed with the zone's name: "a" is a.shop.example.
  testkit::WriteFile("shop.zone", "$TTL 3600\n@ SOA a root 1 1 1 1 1\n@ NS a\n@ NS b\na A 192.0.2.5\n");
  InPanel("cp " + testkit::WorkDir() +
          "/shop.zone /etc/nsd/ && printf 'zone:\\n name: shop.example\\n zonefile: shop.zone\\n' >>/etc/nsd/nsd.conf; "
          "systemctl start nsd; echo 'PublicResolvers 127.0.0.1' >>etc/panvera.conf; echo a.shop.example >/tmp/names");
  // The server needs a moment to start, and without it the checks below would say nothing.
  ASSERT_TRUE(Soon("dig +short @127.0.0.1 a.shop.example", "192.0.2.5"));
  // Nobody listens on the other host.
  EXPECT_THAT(Answer("dig name=a.shop.example servers='192.0.2.2 127.0.0.1'"),
              testing::MatchesRegex("a.shop.example.[ \t]+3600[ \t]+IN[ \t]+A[ \t]+192.0.2.5"));
  // dig reads names from a file when it is given "-f". The file has a real name in it, so "shop"
  // in the answer would mean that the name was taken for an option.
  EXPECT_THAT(Must("dig name=-f/tmp/names servers=127.0.0.1"), Not(HasSubstr("shop")));
  // This function is given no server, hence the resolver in the configuration above.
  EXPECT_EQ(Answer("nameservers name=shop.example"), "a.shop.example., b.shop.example.");
  EXPECT_THAT(Answer("addresses"), AllOf(testing::StartsWith("first "), HasSubstr("192.0.2.1")));
}

TEST_F(ServicesTest, KnowsWhetherNginxSpeaksHttp2) {
  // The nginx that is installed, before a script takes its place.
  EXPECT_EQ(Answer("http2"), "yes");
  InPanel(
      "printf '#!/bin/sh\\ncat /tmp/version >&2' >/tmp/nginx; chmod +x /tmp/nginx; "
      "echo 'path nginx /tmp/nginx' >>etc/panvera.conf");
  // Both are needed: the module, and OpenSSL from 1.0.2 on, which brought the ALPN that browsers
  // ask for. Another library doesn't count, even with a higher number.
  const std::pair<std::string, std::string> cases[] = {
      {"built with OpenSSL 1.0.2k-fips  26 Jan 2017\n--with-http_v2_module", "yes"},
      {"built with OpenSSL 1.0.1e\n--with-http_v2_module", "no"},
      {"built with OtherSSL 3.1.0\n--with-http_v2_module", "no"},
      {"built with OpenSSL 3.0.2\n--with-http_ssl_module", "no"}};
  for (const auto& [version, speaks] : cases) {
    InPanel("echo '" + version + "' >/tmp/version");
    EXPECT_EQ(Answer("http2"), speaks) << version;
  }
}

TEST_F(ServicesTest, RootsMysqlClientReadsTheNewPassword) {
  const std::string file = testkit::WorkDir() + "/password";
  const auto set = [&](const std::string& password, const std::string& more = "") {
    testkit::WriteFile(file, password);
    return Call("-o xml mycnf set=" + file + more).text;
  };
  set("new");
  // Where root has no such file, none is made.
  EXPECT_NE(InPanel("ls /root/.my.cnf").code, 0);

  InPanel(
      "printf '[mysqldump]\\npassword=dump\\n[client]\\npassword = old\\nuser=root\\n' >/root/.my.cnf; "
      "chmod 600 /root/.my.cnf");
  set("new", " fail=on");
  // The failed request has put the old file back. The spaces around "=" aren't part of the value.
  EXPECT_EQ(Answer("mycnf"), "old");
  // A quote with comment signs, a backslash at the end, a backslash with an "n" that must not
  // become a line break, and a real line break with a section behind it.
  for (const std::string password : {"it's #1; \"a\"", "ends\\", "a\\nb", "x'\n[mysql]\nhost=evil"}) {
    EXPECT_THAT(set(password), HasSubstr("<answer>" + password + "</answer>"));
    // The client's own tool reads the file. A section that got out of the password would show here
    // as a "--host" line.
    EXPECT_EQ(InPanel("my_print_defaults --defaults-file=/root/.my.cnf client mysql").text,
              "--password=" + password + "\n--user=root\n");
  }
  // The rewritten file keeps its mode and the other section.
  EXPECT_EQ(InPanel("stat -c %a /root/.my.cnf; head -2 /root/.my.cnf").text, "600\n[mysqldump]\npassword=dump\n");
}

TEST_F(ServicesTest, ProposesToRemoveOnlyFoldersThatNothingElseNeeds) {
  // "inner" lies in the folder of "outer", the path of "x" is the beginning of that of "xy", and
  // "linked" is another way to the folder of "same".
  const std::pair<std::string, std::string> roots[] = {
      {"alone", "www/alone"}, {"moved", "shared"}, {"outer", "www/outer"}, {"inner", "www/outer/in"},
      {"x", "www/x"},         {"xy", "www/xy"},    {"same", "www/same"},   {"linked", "www/linked"}};
  for (const auto& [name, root] : roots)
    ASSERT_EQ(InPanel("sqlite3 etc/panvera.db \"INSERT INTO webdomain (name, users, docroot) SELECT '" + name +
                      "', id, home || '/" + root + "' FROM users WHERE name='bob'\"")
                  .text,
              "");
  EXPECT_EQ(InPanel("cd ~bob && mkdir -p www/same && ln -s same www/linked").code, 0);
  // A folder that a remaining site shares or lies in turns the proposal off; choosing both sites
  // turns it on again. "x" alone is off as well, beside "xy". The last choice has quotes in a
  // name: it must stay a name that no site has, so the result is that of "alone".
  const std::pair<std::string, std::string> cases[] = {
      {"same", "off"},  {"linked", "off"}, {"same, linked", "on"}, {"alone", "on"}, {"alone, moved", "off"},
      {"outer", "off"}, {"x", "off"},      {"x, xy", "on"},        {"", "off"},     {"alone, x') OR ('1", "on"}};
  for (const auto& [sites, proposal] : cases)
    EXPECT_THAT(Must("webdomain.delete.confirm su=bob elid=" + testkit::Quote(sites)),
                HasSubstr("remove_directory: " + proposal))
        << sites;
  // The warning is for sites that would lose their folder without being chosen, so it goes away
  // once "inner" is deleted too.
  const auto told = testing::ContainsRegex("sites_inside.*inner");
  EXPECT_THAT(Must("-o xml webdomain.delete.confirm su=bob elid=outer"), told);
  EXPECT_THAT(Must("-o xml webdomain.delete.confirm su=bob elid='outer, inner'"), Not(told));
  EXPECT_THAT(Must("-o xml webdomain.delete.confirm su=ann elid=outer"), Not(told)) << "another's";
}

TEST_F(ServicesTest, DeletesSitesAsTheCallerAndTellsOfEachFailure) {
  const std::string confirm = "-o xml webdomain.delete.confirm sok=ok su=bob remove_directory=on elid=";
  EXPECT_THAT(Must(confirm + "one"), HasSubstr("<ok"));
  // A single failure is the result of the whole request; among several it becomes a warning, and
  // the others are still deleted.
  EXPECT_THAT(Call(confirm + "stuck").text, HasSubstr("<error"));
  EXPECT_THAT(Call(confirm + "'stuck, two'").text,
              AllOf(HasSubstr("<warning elid=\"stuck\""), HasSubstr("groupfail_delete")));
  // The lines name bob, though the administrator sent the request with "su".
  EXPECT_EQ(Calls(), "bob deletes one on\nbob deletes two on\n");
  EXPECT_EQ(Call("webdomain.delete.confirm sok=ok su=bob 'elid=stuck, two'").code, 1) << "not all is done";
}

TEST_F(ServicesTest, OnlyWhoMayHaveDatabasesSeesTheirWebInterface) {
  // The menu and the desktop are asked for separately, and the entry must be missing from both.
  // That usrparam is there shows that bob's page wasn't simply empty.
  for (const std::string page : {"-o xml menu", "-o xml desktop"}) {
    EXPECT_THAT(Must(page + " authinfo=bob:bob-secret"), AllOf(HasSubstr("usrparam"), Not(HasSubstr("phpmyadmin"))));
    EXPECT_THAT(Must(page + " authinfo=ann:ann-secret"), HasSubstr("phpmyadmin")) << page;
    EXPECT_THAT(Must(page), HasSubstr("phpmyadmin")) << page;
  }
  for (const std::string user : {"bob", "ann"}) {
    testkit::Browser browser(system());
    LogIn(browser, user);
    // Opens a page that both users have, so the menu is looked at in the browser as well.
    browser.Press("nav a[href='?func=usrparam']");
    EXPECT_EQ(browser.Has("nav a[href='?func=phpmyadmin']"), user == "ann");
  }
}

TEST_F(ServicesTest, ShowsWhyAModuleDidNotStartAndRestartsThePanel) {
  // A module that has no failure noted is no error.
  EXPECT_THAT(Must("notloaded.show elid=other"), HasSubstr("allok: yes"));
  EXPECT_NE(Call("notloaded.show elid=webdomain su=bob").code, 0);

  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Press("nav a[href='?func=notloaded']");
  browser.Press("tbody a");
  EXPECT_EQ(browser.Text("h1"), "Not running: Web sites");
  browser.Open(Panel + "?func=webdomain.notloaded");
  // The text for people must be there and no name of a message that was left untranslated.
  EXPECT_THAT(browser.Text("form.sheet"), AllOf(HasSubstr("a mistake in Apache's"), Not(HasSubstr("apachectl_"))));
  // The brackets come through as text and not as a tag.
  EXPECT_EQ(browser.Eval("document.querySelector('textarea').value"), "Syntax error on line 7 of <apache2.conf>");

  // Noted before the button is pressed, to compare with afterwards.
  const std::string core = InPanel("cat var/panvera.pid").text;
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Parts of the panel that didn't start");
  // An answer alone could still come from the old process, so its number must have changed too.
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera whoami && test $(cat var/panvera.pid) != " + testkit::Quote(core)));
}

}  // namespace
