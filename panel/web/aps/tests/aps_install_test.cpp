// An application with its database, from the catalogue into a site.
#include <kit/browser.h>

#include "aps.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using ApsInstall = web::tests::ApsWithDatabase;

// Installs an application by three ways: by hand in a browser, together with a new site and
// together with a new user. In the browser, root fetches the feed and enables an application, then
// bob follows the pages to the end; the other two tests call Enable and work with commands.
// Success is judged by the page that the installed application serves, failure by what is left of
// sites, databases and configuration.
TEST_F(ApsInstall, InABrowserFromTheFeedToTheApplicationsPage) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Press("nav a[href='?func=aps.catalog']");
  browser.Press(".do-refresh");
  browser.Press("main button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Picky"));
  browser.Press("tbody a");
  browser.Tick("tbody input[name=elid]");
  browser.Press(".do-resume");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Default"));
  browser.Tick("tbody input[name=elid]");
  browser.Press(".do-install");
  browser.Type("[name=owner]", "eve");
  // Typing another owner must also change the proposed site to one of that owner's.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=webdomain]').value"), "eve.example");
  browser.Open(PanelUrl + "?func=aps.catalog.filter");
  browser.Type("[name=status]", "on");
  browser.Press("form.sheet button.main");
  browser.Open(PanelUrl + "?func=aps.catalog");
  // The filter leaves the enabled applications, so Picky, which the unfiltered list showed above,
  // has to be gone.
  EXPECT_THAT(browser.Text("tbody"), testing::AllOf(HasSubstr("Blog"), Not(HasSubstr("Picky"))));

  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=aps.user_catalog']");
  browser.Press(".do-install");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Eval("document.querySelector('textarea').value"), HasSubstr("Be kind"));
  // Sent without the tick on purpose: the page has to come back and ask for it.
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("main"), HasSubstr("only if you accept"));
  browser.Tick("#in-my_blog_must_accept");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("#field-msg_current_php"), HasSubstr("Met"));
  // The suggestion made below for the database password must not touch these two fields; the page
  // served at the end still has to name boss-secret.
  for (const std::string field : {"admin_password", "admin_password_confirm"})
    browser.Type("#in-my_blog_" + field, "boss-secret");
  browser.Tick("#field-requirements_my_blog_password .suggest");  // leaves the other password alone
  for (const std::string field : {"newname", "newusername"}) browser.Type("#in-requirements_my_blog_" + field, "blog");
  for (const std::string field : {"password", "confirm"})
    browser.Type("#in-requirements_my_blog_" + field, "db-secret");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("main"), HasSubstr("installed into /www/a.example"));
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("#page-info_installed"), HasSubstr(Root("a.example")));
  EXPECT_EQ(browser.Errors(), "");

  // The application repeats what it was given, so this one comparison covers the address, the
  // installing user, the database type and the administrator's login.
  EXPECT_TRUE(
      Answers("http://a.example/", "My blog at a.example/, install by bob on mysql, dark, for boss:boss-secret"));
  EXPECT_THAT(Get("http://a.example/images/mine.txt"), HasSubstr("Mine"));
  EXPECT_THAT(Get("http://a.example/images/logo.txt"), HasSubstr("logo"));
  EXPECT_EQ(InPanel("grep -ra -e boss-secret -e db-secret var/*.log").text, "");
}

TEST_F(ApsInstall, ComesWithANewSiteOrLeavesNone) {
  Enable();
  const std::string site = "webdomain.edit sok=ok su=bob 'script_selector=Blog 1.0-1' php=off name=";
  // Taken before the attempt, because a failed installation has to undo the site it came with
  // completely.
  const std::string before = State(), servers = Configuration();
  EXPECT_THAT(Refusal(site + "fail.example"), HasSubstr("aps_install(script)"));
  EXPECT_EQ(State(), before);
  EXPECT_EQ(Configuration(), servers);
  // With noerror=on the same failure lets the command succeed: the site stays, and only the
  // database has to be gone.
  Must(site + "fail.example noerror=on");
  EXPECT_THAT(Must("db"), Not(HasSubstr("fail.example")));
  EXPECT_THAT(Must("webdomain"), HasSubstr("fail.example"));
  Must("webdomain.delete elid=fail.example");

  Must(site + "new.example");
  ASSERT_TRUE(Answers("http://new.example/", "at new.example/, install by bob on mysql, dark, for admin:"));
  // The page ends with the generated password, which begins six characters after the start of
  // "admin:".
  const std::string page = Get("http://new.example/"), password = page.substr(page.rfind("admin:") + 6);
  // The shell looks up the notice's id while it runs the command, taking the first match among
  // bob's problems.
  const std::string notice =
      "problems.edit \"elid=$(sbin/axoctl -m panvera problems su=bob | grep -o 'aps_script_installed_user [0-9a-f]*' | "
      "head -1)\"";
  EXPECT_THAT(Must(notice + " su=bob"), HasSubstr("password: " + password));
  // The notice can show the password, yet it must not lie readable in any file below etc or var.
  EXPECT_EQ(InPanel("grep -rlaF -e " + testkit::Quote(password) + " etc var").text, "");
}

TEST_F(ApsInstall, ComesWithANewUser) {
  Enable();
  const std::string add =
      "user.add sok=ok passwd=ann-secret confirm=ann-secret limit_webdomains=1 limit_db=1 limit_db_users=1"
      " limit_php_mode_fcgi_nginxfpm=on php_mode=php_mode_fcgi_nginxfpm webdomain=on"
      " webdomain_ip=192.0.2.1 'script_selector=Blog 1.0-1' name=";
  const std::string reply = Must(add + "ann webdomain_name=ann.example");
  ASSERT_TRUE(Answers("http://ann.example/", "install by ann"));
  const std::string page = Get("http://ann.example/");
  // The password is generated during the request, so the reply has to hand it over.
  EXPECT_THAT(reply, HasSubstr(page.substr(page.rfind("admin:") + 6)));

  // Unlike webdomain.edit without noerror, user.add succeeds although the script fails, and the
  // new user keeps the site.
  Must(add + "abe webdomain_name=fail.example");
  EXPECT_THAT(Must("webdomain su=abe"), HasSubstr("fail.example"));
  // Without its htdocs the unpacked package can't be installed. The directory is put back before
  // the checks, so a failed one doesn't leave the package broken.
  Sh("mv var/aps/Blog/1.0/htdocs var/kept");
  Must(add + "amy webdomain_name=amy.example");
  Sh("mv var/kept var/aps/Blog/1.0/htdocs");
  EXPECT_THAT(Must("webdomain su=amy"), HasSubstr("amy.example"));
  EXPECT_THAT(Must("problems"), HasSubstr("installation of \"Blog"));
}

}  // namespace
