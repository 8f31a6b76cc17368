/*
 * Drives the analyzers through the panel and looks at what comes out: the reports as a visitor
 * gets them, the crontabs, the files under /etc and the rotation rules. The servers are set up
 * once for the suite, and the tests use sites with names of their own. Edit changes a site and
 * Visit fills its log; a report then comes from Night, or from the script when its owner runs it.
 */
#include <kit/browser.h>

#include "logs.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class Analyzers : public web::tests::LogTest {
 protected:
  static void SetUpTestSuite() { Serve(web::tests::NginxBeforeApache, "awstats webalizer", "+awstats +webalizer"); }

  static std::string Jobs() { return InPanel("crontab -u bob -l").text; }
  // Finds files alone, named after a "plan" site, in the folders of the scripts and of the
  // configs. It is empty when both are gone.
  static std::string Files() { return InPanel("find /etc/webanalyzer*.d -type f -name '*plan*' | sort").text; }
};

TEST_F(Analyzers, EachCountsAVisitBehindThePassword) {
  // The words are German, so a report that ignores analyzer_lang fails.
  const struct { std::string analyzer, word; } cases[] = {{"awstats", "Zugriffe"}, {"webalizer", "Anfragen"}};
  for (const auto& c : cases)
    AddSite(c.analyzer + ".example",
            "analyzer=" + c.analyzer + " analyzer_lang=de analyzer_secure=on analyzer_passwd=open-sesame");
  // Left open for a format to follow. On 15 March 2024 it goes back from 1 March to 29 February,
  // so it hits the last day of the month before, however long that was.
  const std::string last = R"(date -d "$(date +%Y-%m-01) -1 day" )";
  // Written before the visits, so that the log stays in order of time. It gives last month a page,
  // before.html, that this month doesn't have.
  Sh("echo \"198.51.100.7 - - [$(" + last + R"(+%d/%b/%Y):10:00:00 +0000] \"GET /before.html HTTP/1.1\" 200 9 )" +
     R"(\"-\" \"Firefox/115.0\"" >>)" + Live("awstats.example.access.log"));
  for (const auto& c : cases) {
    Put(c.analyzer + ".example", "counted.html", "Hello");
    ASSERT_TRUE(Visit(c.analyzer + ".example", "/counted.html"));
  }
  EXPECT_EQ(Night(), "");
  for (const auto& c : cases) {
    const std::string site = c.analyzer + ".example", url = "http://" + site + "/webstat/";
    // Saving something unrelated must leave the report and its password in place.
    Edit(site, "ssi=off");
    EXPECT_TRUE(Answers(url, c.word, "-u bob:open-sesame"));
    EXPECT_THAT(Get(url), HasSubstr(" 401 "));
    // The last command prints what doesn't belong to the site's owner, and there must be nothing.
    EXPECT_EQ(Sh("cd " + Root(site) + "/webstat && grep -q counted.html *.html && find ! -user bob"), "");
    EXPECT_THAT(Sh("zcat " + Home(site + ".access.log.1.gz")), HasSubstr("counted.html"));
  }
  EXPECT_THAT(Get("http://awstats.example/awstatsicons/other/vv.png"), HasSubstr("image/png"));

  // The months before can still be read, and no link leads nowhere.
  const std::string page = Sh(last + "+awstats.awstats.example.%Y-%m.html | tr -d '\\n'");
  // The whole output is compared, so there is exactly one such link, to last month's page.
  EXPECT_EQ(Sh("cd " + Root("awstats.example") + R"(/webstat && grep -o "href=['\"]awstats[^ >]*" *.html)"),
            "index.html:href='" + page + "'\n");
  EXPECT_TRUE(Answers("http://awstats.example/webstat/" + page, "before.html", "-u bob:open-sesame"));
  // Whoever switches the package off has to be told which site uses it.
  EXPECT_THAT(Call("feature.edit sok=ok elid=web package_awstats=off").text, HasSubstr("awstats.example"));

  // The protection outlasts the analyzer, and the next one brings a new password.
  const std::string url = "http://awstats.example/webstat/";
  Edit("awstats.example", "analyzer=off");
  // The old report has been set aside under the analyzer's name, and it must not be open to
  // visitors there.
  EXPECT_THAT(Get("http://awstats.example/webstat.awstats/"), HasSubstr(" 403 "));
  Edit("awstats.example", "analyzer=awstats analyzer_secure=on analyzer_passwd=second-one");
  EXPECT_TRUE(Answers(url, "Zugriffe", "-u bob:second-one"));
  Edit("awstats.example", "analyzer_secure=off");
  EXPECT_TRUE(Answers(url, "Zugriffe"));
}

TEST_F(Analyzers, AScriptHasOneJobAndGoesWithAllItsFiles) {
  AddSite("plan.example", "analyzer=awstats analyzer_period=every_day");
  // In capitals, DOCROOT would fill the same placeholder as the checked docroot. The report found
  // under the site's root below shows that it was passed over.
  Edit("plan.example", "analyzer_period=every_hour analyzer=webalizer DOCROOT=/etc");
  // A fixed minute with any hour: the daily job has become an hourly one. The count below shows
  // that no second job was added.
  EXPECT_THAT(Jobs(), ContainsRegex("\n[0-9]+ \\* \\* \\* \\*\t/etc/webanalyzer.d/bob/plan.example\n"));
  EXPECT_EQ(Sh("crontab -u bob -l | grep -c bob/plan.example"), "1\n");
  EXPECT_EQ(Files(), "/etc/webanalyzer.conf.d/webalizer/plan.example.conf\n/etc/webanalyzer.d/bob/plan.example\n");
  ASSERT_TRUE(Visit("plan.example", "/index.html"));
  EXPECT_EQ(As("bob", "/etc/webanalyzer.d/bob/plan.example"), "");
  EXPECT_THAT(Sh("cat " + Root("plan.example/webstat/index.html")), HasSubstr("Usage statistics for plan.example"));

  Edit("plan.example", "analyzer_period=rotate");
  EXPECT_THAT(Jobs(), Not(HasSubstr("plan.example")));
  // One by one, a million files in there would keep everybody waiting.
  As("bob",
     "mkdir " + Root("plan.example/webstat.webalizer") + " && touch " + Root("plan.example/webstat.webalizer/own"));
  Edit("plan.example", "analyzer=off");
  // The owner already had a folder by the name that the old report gets. It is moved aside as a
  // whole, to a longer name, and the report takes its place. Since one folder matches the pattern,
  // ls prints just its content, "own".
  EXPECT_EQ(Sh("cd " + Root("plan.example") + " && ls webstat.webalizer.* && ls webstat.webalizer/index.html"),
            "own\nwebstat.webalizer/index.html\n");
  EXPECT_THAT(Rules("plan.example"), Not(HasSubstr("prerotate")));
  EXPECT_EQ(Files(), "");

  AddSite("plan2.example", "analyzer=awstats analyzer_period=every_week", "eve");
  Must("userrights.policy sok=ok plid=eve policy=denyall");
  // Though eve's rights are gone, a new period must go through and leave one job. The $ in the
  // pattern also shows that nothing stands behind the command.
  Edit("plan2.example", "analyzer_period=every_day");
  EXPECT_EQ(Sh("crontab -u eve -l | grep -c eve/plan2.example$"), "1\n");
  Must("webdomain.delete elid=plan2.example");
  Must("userrights.policy sok=ok plid=eve policy=allowall");
  EXPECT_EQ(Files(), "");
  // The owner's folder goes with the last script in it.
  EXPECT_EQ(InPanel("crontab -u eve -l | grep plan2; ls -A /etc/webanalyzer.d | grep eve").text, "");
}

TEST_F(Analyzers, NoValueBecomesCodeInAScript) {
  // Covers a quote and backquotes in a path, an unknown language, an unknown period, and two
  // passwords that differ.
  for (const std::string fields : {"home=\"www/a'b\"", "'home=www/a`id`'", "analyzer_lang=xx", "analyzer_period=never",
                                   "analyzer_secure=on analyzer_passwd=open-sesame analyzer_confirm=other"})
    EXPECT_NE(Call("webdomain.edit sok=ok name=bad.example owner=bob analyzer=awstats " + fields).code, 0) << fields;
  // A refused request leaves no script, config, rotation rule or site folder.
  EXPECT_EQ(InPanel("find /etc/webanalyzer* /etc/logrotate.d /var/www -name '*bad.example*'").text, "");
}

TEST_F(Analyzers, AnAdministratorDescribesHisOwn) {
  const std::string edit = "webanalyzer.edit name=mine binpath=/bin/true confpath=/etc/mine/__NAME__ ";
  Must(edit + "'langlist=en, de'");
  // The same name again changes the entry: "fr" replaces both languages from before.
  Must(edit + "langlist=fr");
  EXPECT_THAT(Sh("cat etc/panvera.conf"),
              HasSubstr("Analyzer mine {\n\tConfPath /etc/mine/__NAME__\n\tBinPath /bin/true\n\tLang fr\n}\n"));
  // Without a HASH line MakeScript writes the script on each edit. __EMAIL__ is filled from the
  // request, while the password has to stay a placeholder.
  Sh("printf '#!/bin/sh\\n__BIN__ __EMAIL__ __ANALYZER_PASSWD__\\n' >etc/templates/mine");
  AddSite("mine.example",
          "analyzer=mine email=a@b.example analyzer_lang=fr analyzer_secure=on analyzer_passwd=open-sesame");
  EXPECT_EQ(Sh("tail -1 /etc/webanalyzer.d/bob/mine.example"), "/bin/true a@b.example __ANALYZER_PASSWD__\n");

  // A language that is gone costs nobody his site, nor one that only the server had from which a site moves in.
  Must(edit + "langlist=en");
  Edit("mine.example", "ssi=off");
  AddSite("moved.example", "analyzer=mine analyzer_lang=fr skip_wwwskel=on");

  Must("webanalyzer.delete elid=mine");
  // This leads to ReportMissed: the edit goes through without a script, a problem is registered,
  // and /webstat is still among the protected folders.
  Edit("mine.example", "analyzer_secure=on");
  EXPECT_THAT(Rules("mine.example"), Not(HasSubstr("prerotate")));
  EXPECT_THAT(Must("problems"), HasSubstr("A site gets no statistics"));
  EXPECT_THAT(Must("webdomain.diraccess elid=mine.example"), HasSubstr("/webstat"));
}

TEST_F(Analyzers, AUserSwitchesStatisticsOnAndTheirPasswordOffInABrowser) {
  AddSite("form.example");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  const auto open = [&] {
    browser.Open(PanelUrl + "?func=webdomain.edit&elid=form.example");
    browser.Tick("#page-logs summary");
  };
  open();
  browser.Type("[name=analyzer]", "webalizer");
  // The languages appear after the analyzer is chosen, so the form must not be sent before.
  browser.Await("[name=analyzer_lang] option[value=de]");
  for (const std::string field : {"passwd", "confirm"}) browser.Type("[name=analyzer_" + field + "]", "Open-sesame7");
  browser.Press("button.main");
  EXPECT_TRUE(Answers("http://form.example/webstat/", " 401 "));

  open();
  // Once a password is set, the form doesn't ask for it again.
  EXPECT_FALSE(browser.Has("[name=analyzer_passwd]"));
  browser.Tick("[type=checkbox][name=analyzer_secure]");
  browser.Press("button.main");
  // No analyzer has run yet, so a page that says so stands where the report will be.
  EXPECT_TRUE(Answers("http://form.example/webstat/", "There is no report yet"));
}

// They come with his requests, and the report is read at the site's own address.
TEST_F(Analyzers, AStrangersScriptsDontRunInAReport) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  testkit::Browser browser(system());
  // The page that webalizer writes for the current month, such as usage_202403.html.
  const std::string month = Sh("date +usage_%Y%m.html | tr -d '\\n'");
  const std::string cases[][3] = {{"awstats", "cgi=on", "index.html"}, {"webalizer", "cgi=off", month}};
  for (const auto& [analyzer, fields, page] : cases) {
    const std::string site = "read-" + analyzer + ".example";
    AddSite(site, fields + " analyzer=" + analyzer);
    // Lets the browser find the site by its own name.
    Sh("echo 192.0.2.1 " + site + " >>/etc/hosts");
    ASSERT_TRUE(Visit(site, "/"));
    // The login name and the referring address carry markup that would set the title to 7 if the
    // browser ran it. A title with the site's name shows that it didn't.
    Get("http://" + site + "/",
        "-u '<script>document.title=7</script>:x' -A Firefox/115.0 "
        "-e 'http://evil.example/\"autofocus/onfocus=document.title=7//'");
    As("bob", "/etc/webanalyzer.d/bob/" + site);
    browser.Open("http://" + site + "/webstat/" + page);
    EXPECT_THAT(browser.Eval("document.title"), HasSubstr(site));
    EXPECT_EQ(browser.Eval("document.characterSet"), "UTF-8");
  }
}

TEST_F(Analyzers, GoWithACustomerWhoseAccountSomebodyHasRemoved) {
  AddUser("zoe", "limit_webdomains= limit_ssl=on");
  // The daily job matters: on deletion Unschedule has to notice that the account is gone and leave
  // the scheduler alone.
  AddSite("gone.example", "analyzer=awstats analyzer_period=every_day", "zoe");
  // Removes the system's account alone; the panel still knows the customer, and must be able to
  // suspend and delete him.
  Sh("userdel zoe");
  Must("user.suspend elid=zoe");
  EXPECT_TRUE(Answers("http://gone.example/", "has been suspended"));
  Must("user.delete elid=zoe");
  EXPECT_EQ(Sh("find /etc/webanalyzer*.d /etc/nginx/vhosts /etc/apache2/vhosts /var/www -name '*gone.example*'"), "");
}

}  // namespace
