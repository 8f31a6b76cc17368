#include <kit/browser.h>
#include <web/tests/sites.h>

#include <cstdlib>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The list of sites and their form.
class Pages : public web::tests::SitesOn<web::tests::Nginx> {};

TEST_F(Pages, EverybodySeesHisOwnSites) {
  AddSite("bob.example", "secure=on 'ipaddrs=2001:db8::1 192.0.2.1' aliases=www.bob.example");
  AddSite("eve.example", "", "eve");
  EXPECT_THAT(Must("webdomain"), AllOf(HasSubstr("name=bob.example owner=bob docroot=" + Root("bob.example")),
                                       HasSubstr("ipaddr=192.0.2.1, 2001:db8::1\n"), HasSubstr("name=eve.example")));
  EXPECT_EQ(Must("webdomain su=eve"),
            "name=eve.example docroot=/www/eve.example php_mode=php_mode_nophp active=on analyzer=off "
            "ipaddr=192.0.2.1\n");
  EXPECT_THAT(Must("webdomain.aliases"), HasSubstr("name=bob.example alias=bob.example alias=www.bob.example\n"));

  AddUser("sam");
  for (const char* request : {"webdomain su=sam", "webdomain su=eve webreconfigure=on",
                              "webdomain.edit su=eve elid=bob.example",
                              "webdomain.edit su=eve elid=bob.example sv_field=php php=on",
                              "webdomain.get_conf_values elid=none.example owner=bob"})
    EXPECT_NE(Call(request).code, 0) << request;
  EXPECT_THAT(Must("webdomain.edit su=eve sv_field=owner owner=sam"), Not(HasSubstr("limit_webdomains=0")));
}

TEST_F(Pages, ASiteThatIsDroppedDownIsListedApartUntilItIsSaved) {
  AddSite("down.example");
  Sh("python3 -c \"import sqlite3; db = sqlite3.connect('etc/panvera.db'); "
     "db.execute('UPDATE webdomain SET dropped_down=?, name_idn=NULL WHERE name=?', ('on', 'down.example')); "
     "db.commit()\"");
  Restart();
  EXPECT_THAT(Must("-o xml webdomain"), AllOf(HasSubstr("webdomain_has_bad"), Not(HasSubstr("down.example"))));
  EXPECT_THAT(Must("webdomain.bad"), testing::MatchesRegex("name=down.example [^\n]*\n"));
  EXPECT_THAT(Must("webdomain.edit elid=down.example"), HasSubstr("name_idn=down.example"));
  Edit("down.example", "");
  EXPECT_THAT(Must("-o xml webdomain"), AllOf(Not(HasSubstr("webdomain_has_bad")), HasSubstr("down.example")));
}

TEST_F(Pages, FieldsFollowEachOther) {
  AddUser("ida", "limit_webdomains= 'limit_dirindex=a.PHP5 index.html'");
  const struct {
    const char *changed, *follows;
  } cases[] = {
      {"name name=A.example autosubdomain=off", "home=www/a.example\naliases=www.a.example\nemail=webmaster@a.example\n"},
      {"name name=a.example autosubdomain=autosubdomain_dir", "aliases=www.a.example *.a.example\n"},
      {"name name=b.example currname=a.example aliases=m.a.example email=me@a.example",
       "aliases=m.b.example\nemail=me@b.example\n"},
      {"name name=b.example currname=a.example email=a.example@c.example", "email=a.example@c.example\n"},
      {"autosubdomain autosubdomain=off name=a.example 'aliases=*.a.example x.example'", "aliases=x.example\n"},
      {"autosubdomain autosubdomain=autosubdomain_dir name=a.example aliases=x.example",
       "aliases=x.example *.a.example\n"},
      {"php php=off 'dirindex=a.PHP5 index.html'", "dirindex=index.html\n"},
      {"php php=on dirindex=index.html", "dirindex=a.PHP5 index.html\n"}};
  for (const auto& [changed, follows] : cases)
    EXPECT_THAT(Must(std::string("webdomain.edit su=ida sv_field=") + changed), HasSubstr(follows)) << changed;
}

TEST_F(Pages, SomebodyTypesANameAndPressesTheButton) {
  const std::string panel = "https://127.0.0.1:1500/panvera", key = "0123456789abcdef1";
  AddUser("ann", "limit_webdomains=");
  Sh("sbin/webgated 127.0.0.1 1500");
  ASSERT_TRUE(Soon("curl -ks " + panel));
  Must("session.newkey username=ann key=" + key);
  testkit::Browser browser(system());
  browser.Open(panel + "?func=auth&key=" + key);
  browser.Press("nav a[href='?func=webdomain']");
  browser.Press(".toolbar button.new");
  EXPECT_TRUE(browser.Has("#field-secure[hidden]"));  // she has no right to it
  browser.Type("[name=name]", "ann.example");
  browser.Await("[name=currname][value='ann.example']");
  browser.Picture("/tmp/wd-new.png");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("192.0.2.1, 2001:db8::1"));
  browser.Picture("/tmp/wd-list.png");
  EXPECT_TRUE(Answers("http://www.ann.example/", "<h1>ann.example</h1>"));

  // Opened and sent again it is the same site, on both its addresses.
  const std::string before = Must("webdomain.edit elid=ann.example");
  browser.Press("tbody a");
  EXPECT_EQ(browser.Text("h1"), "Site ann.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Sites");
  EXPECT_EQ(Must("webdomain.edit elid=ann.example"), before);
  EXPECT_EQ(browser.Errors(), "");
  Must("session.newkey username=root key=" + key + "2");
  browser.Open(panel + "?func=auth&key=" + key + "2");
  browser.Open(panel + "?func=webdomain.edit&elid=bob.example");
  browser.Eval("document.querySelectorAll('details').forEach(d => d.open = true), 'x'");
  browser.Picture("/tmp/wd-edit.png", 1280, 1900);
  browser.Open(panel + "?func=user.edit");
  browser.Picture("/tmp/wd-user.png", 1280, 1000);
}
