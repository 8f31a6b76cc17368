// An application with its database, from the catalogue into a site.
#include <kit/browser.h>

#include "aps.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class ApsInstall : public web::tests::ApsTest {
 protected:
  static void SetUpTestSuite() {
    if (!Prepare("+mysql")) return;
    Feed("pack picky 'sed -i s/mysqli/nosuch/ APP-META.xml'; { entry Blog 1.0; entry Picky 1.0 picky; } | page 1 1");
    AddSite("a.example", Php);
    Put("a.example", "images/mine.txt", "Mine");
    AddSite("eve.example", "", "eve");
  }

  static void Enable() {
    Must("aps.cache");
    Must("aps.catalog.apps.resume 'elid=feed/Blog/1.0, feed/Picky/1.0'");
  }

  /// All that the wizard sends; later fields hold.
  static std::string Install(const std::string& fields, const std::string& application = "Blog") {
    std::string request = "aps.install sok=ok su=bob webdomain=a.example elid=feed/" + application + "/1.0";
    for (const char* field : {"type=mysql", "mysql_id=main", "name=--newdb--", "newname=second", "password=db-secret"})
      request += std::string(" requirements_my_blog_") + field;
    return request + " my_blog_admin_name=boss my_blog_admin_password=boss-secret my_blog_look=dark " + fields;
  }

  /// bob's files, and the databases and their users.
  static std::string State() {
    return Sh("find /var/www/bob/data/www /var/www/bob/data/aps_tmp/* -type d -print -o -exec md5sum {} + 2>/dev/null "
              "| sort;"
              "mariadb -Ne 'SHOW DATABASES; SELECT user, host FROM mysql.user'") +
           Sql("SELECT name FROM db_assign; SELECT name FROM webdomain; SELECT path FROM aps_assign");
  }

  static inline const std::string NewUser =
      " requirements_my_blog_username=--newusr-- requirements_my_blog_newusername=second";
};

TEST_F(ApsInstall, InABrowserFromTheFeedToTheApplicationsPage) {
  const std::string panel = "https://192.0.2.1:1500/panvera";
  InPanel("sbin/webgated 192.0.2.1 1500");
  ASSERT_TRUE(Soon("curl -ks " + panel));
  Must("session.newkey username=root key=0123456789abcdef");
  Must("session.newkey username=bob key=fedcba9876543210");
  testkit::Browser browser(system());
  browser.Open(panel + "?func=auth&key=0123456789abcdef");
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
  EXPECT_EQ(browser.Eval("document.querySelector('[name=webdomain]').value"), "eve.example");
  browser.Open(panel + "?func=aps.catalog.filter");
  browser.Type("[name=status]", "on");
  browser.Press("form.sheet button.main");
  browser.Open(panel + "?func=aps.catalog");
  EXPECT_THAT(browser.Text("tbody"), testing::AllOf(HasSubstr("Blog"), Not(HasSubstr("Picky"))));

  browser.Open(panel + "?func=auth&key=fedcba9876543210");
  browser.Press("nav a[href='?func=aps.user_catalog']");
  browser.Press(".do-install");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Eval("document.querySelector('textarea').value"), HasSubstr("Be kind"));
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("main"), HasSubstr("only if you accept"));
  browser.Tick("#in-my_blog_must_accept");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("#field-msg_current_php"), HasSubstr("Met"));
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

  EXPECT_TRUE(
      Answers("http://a.example/", "My blog at a.example/, install by bob on mysql, dark, for boss:boss-secret"));
  EXPECT_THAT(Get("http://a.example/images/mine.txt"), HasSubstr("Mine"));
  EXPECT_THAT(Get("http://a.example/images/logo.txt"), HasSubstr("logo"));
  EXPECT_EQ(InPanel("grep -ra -e boss-secret -e db-secret var/*.log").text, "");
}

TEST_F(ApsInstall, AFailingScriptLeavesTheSiteAsItWasAndNoDatabase) {
  Enable();
  AddSite("b.example", Php);
  Put("b.example", "index.php", "The old page");
  Must("db.edit sok=ok su=bob server=MySQL name=old username=old password=old-secret");
  EXPECT_THAT(Must("aps.install.settings su=bob elid=feed/Blog/1.0 sv_field=requirements_my_blog_username"
                   " requirements_my_blog_type=mysql requirements_my_blog_name=old requirements_my_blog_username=old"),
              HasSubstr("old-secret"));
  const std::string before = State();
  for (const std::string& fields :
       {NewUser, NewUser + " path=new/blog", std::string("requirements_my_blog_username=old"),
        NewUser + " requirements_my_blog_name=old"}) {
    EXPECT_THAT(Must("-o xml " + Install("webdomain=b.example my_blog_title=fail " + fields)),
                HasSubstr("func=problems"))
        << fields;
    EXPECT_EQ(State(), before) << fields;
  }
  EXPECT_THAT(Must("problems su=bob"), HasSubstr("script of \"Blog\" has failed"));
  EXPECT_EQ(Sh("grep -c 'Gave up with [*]* and [*]*.' var/panvera.log"), "4\n");
  Must("db.delete su=bob 'elid=old->MySQL'");
}

TEST_F(ApsInstall, RefusesBeforeAnythingIsMade) {
  Enable();
  As("bob", "ln -s /etc " + Root("a.example") + "/out");
  const std::string before = State();
  const std::pair<const char*, const char*> cases[] = {{"path=../../..", "access(path)"},
                                                       {"path=out/blog", "access(path)"},
                                                       {"webdomain=eve.example owner=eve", "ERROR"},
                                                       {"my_blog_posts=51", "value(my_blog_posts)"},
                                                       {"my_blog_admin_password_confirm=other", "aps_confirm"},
                                                       {"service=other", "value(service)"}};
  for (const auto& [fields, error] : cases)
    EXPECT_THAT(Refusal(Install(NewUser + " " + fields)), HasSubstr(error)) << fields;
  EXPECT_THAT(Refusal(Install(NewUser, "Picky")), HasSubstr("php-extension: nosuch"));
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_fcgi_nginxfpm=on limit_db_users=3 limit_db=" +
       std::string("$(sqlite3 etc/panvera.db 'SELECT COUNT(*) FROM db_assign')"));
  EXPECT_THAT(Refusal(Install(NewUser)), HasSubstr("ERROR limit"));
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_fcgi_nginxfpm=on limit_db_users=3 limit_db=3");
  EXPECT_EQ(State(), before);
  As("bob", "rm " + Root("a.example") + "/out");
}

TEST_F(ApsInstall, ComesWithANewSiteOrLeavesNone) {
  Enable();
  const std::string site = "webdomain.edit sok=ok su=bob 'script_selector=Blog 1.0-1' " + Php + " name=";
  const std::string before = State(), servers = Configuration();
  EXPECT_THAT(Refusal(site + "fail.example"), HasSubstr("aps_install(script)"));
  EXPECT_EQ(State(), before);
  EXPECT_EQ(Configuration(), servers);
  Must(site + "fail.example noerror=on");
  EXPECT_THAT(Must("db"), Not(HasSubstr("fail.example")));
  EXPECT_THAT(Must("webdomain"), HasSubstr("fail.example"));

  Must(site + "new.example");
  ASSERT_TRUE(Answers("http://new.example/", "at new.example/, install by bob on mysql, dark, for admin:"));
  const std::string page = Get("http://new.example/"), password = page.substr(page.rfind("admin:") + 6);
  const std::string notice =
      "problems.edit \"elid=$(sbin/axoctl -m panvera problems su=bob | grep -o 'aps_script_installed_user [0-9a-f]*' | "
      "head -1)\"";
  EXPECT_THAT(Must(notice + " su=bob"), HasSubstr("password: " + password));
  EXPECT_EQ(InPanel("grep -rlaF -e " + testkit::Quote(password) + " etc var").text, "");
}

TEST_F(ApsInstall, ComesWithANewUser) {
  Enable();
  Must(
      "user.add sok=ok name=ann passwd=ann-secret confirm=ann-secret limit_webdomains=1 limit_db=1 limit_db_users=1"
      " limit_php_mode_fcgi_nginxfpm=on php_mode=php_mode_fcgi_nginxfpm webdomain=on webdomain_name=ann.example"
      " webdomain_ip=192.0.2.1 'script_selector=Blog 1.0-1'");
  EXPECT_TRUE(Answers("http://ann.example/", "install by ann"));
}

}  // namespace
