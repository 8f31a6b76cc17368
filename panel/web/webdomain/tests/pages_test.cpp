/*
 * Runs the pages that list and edit sites, partly through direct requests and partly through a
 * browser, and compares the replies with what was set up just before. List pages are read as XML
 * and cut down to their rows by Rows, so that neighbouring fields can be matched as one string,
 * while forms are matched as "name: value" lines. The browser tests change a site from both sides,
 * the page and a direct request, to see which value wins. Steps inside a test build on the users,
 * sites and settings left by earlier steps, so their order matters. A second fixture starts from a
 * host with just nginx and logrotate, where the default user has to be made fit to own sites.
 */
#include <kit/browser.h>
#include <web/tests/sites.h>

#include <regex>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The list of sites and their form.
class Pages : public web::tests::SitesOn<web::tests::Nginx> {
 protected:
  /// A list's rows in XML, without blanks between the elements.
  static std::string Rows(const std::string& request) {
    const std::string reply = std::regex_replace(Must("-o xml " + request), std::regex(">\\s+<"), "><");
    // The piece runs from the first "<elem>" to the end of the last "</elem>", whose length is the
    // 7 below. Two rows therefore meet as "</elem><elem>", and a list without rows gives an empty
    // string.
    const auto first = reply.find("<elem>");
    return first == std::string::npos ? "" : reply.substr(first, reply.rfind("</elem>") + 7 - first);
  }
};

TEST_F(Pages, EverybodySeesHisOwnSites) {
  AddSite("bob.example", "secure=on 'ipaddrs=2001:db8::1 192.0.2.1' aliases=www.bob.example");
  AddSite("eve.example", "", "eve");
  // The addresses were sent with IPv6 first and are listed with IPv4 first. The owner column is
  // expected here, but not in the list that eve gets below.
  EXPECT_THAT(Rows("webdomain"),
              AllOf(HasSubstr("<name orig=\"bob.example\">bob.example</name><owner>bob</owner><docroot>" +
                              Root("bob.example") + "<"),
                    HasSubstr("<ipaddr>192.0.2.1, 2001:db8::1</ipaddr>"),
                    HasSubstr("<name orig=\"eve.example\">eve.example</name>")));
  // Comparing the whole string also proves that bob's site is absent and that no further column
  // has slipped in.
  EXPECT_EQ(
      Rows("webdomain su=eve"),
      "<elem><name "
      "orig=\"eve.example\">eve.example</name><docroot>/www/eve.example</docroot><php_mode>php_mode_nophp</php_mode>"
      "<active>on</active><analyzer>off</analyzer><ipaddr>192.0.2.1</ipaddr></elem>");
  // The site's own name comes first among its aliases, though only the www name was sent as one.
  EXPECT_THAT(Rows("webdomain.aliases"),
              HasSubstr("<name>bob.example</name><alias>bob.example</alias><alias>www.bob.example</alias></elem>"));
  // Ivy is an administrator whose filter on users leaves her eve alone, so the list of aliases has
  // to follow the same filter.
  Must("admin.edit sok=ok name=ivy passwd=secret1");
  Must("userrights.filter plid=ivy elid=user sok=ok fullname= active=any name=eve");
  EXPECT_THAT(Rows("webdomain.aliases su=ivy"), AllOf(HasSubstr("eve.example"), Not(HasSubstr("bob.example"))));

  AddUser("sam");
  // Each of these has to fail, including the field update on bob's site: sv_field must not be a
  // way round the check that opening the form makes.
  for (const char* request :
       {"webdomain su=sam", "webdomain su=eve webreconfigure=on", "webdomain.edit su=eve elid=bob.example",
        "webdomain.edit su=eve elid=bob.example sv_field=php php=on",
        "webdomain.get_conf_values elid=none.example owner=bob"})
    EXPECT_NE(Call(request).code, 0) << request;
  EXPECT_THAT(Must("webdomain.edit su=eve sv_field=owner owner=sam"), Not(HasSubstr("limit_webdomains: 0")));
}

TEST_F(Pages, ASiteThatIsDroppedDownIsListedApartUntilItIsSaved) {
  AddSite("down.example");
  // The state is written straight into the database, with name_idn emptied as well. The form
  // further down has to fill that field from the plain name.
  Sh("python3 -c \"import sqlite3; db = sqlite3.connect('etc/panvera.db'); "
     "db.execute('UPDATE webdomain SET dropped_down=?, name_idn=NULL WHERE name=?', ('on', 'down.example')); "
     "db.commit()\"");
  Restart();
  EXPECT_THAT(Must("-o xml webdomain"), AllOf(HasSubstr("webdomain_has_bad"), Not(HasSubstr("down.example"))));
  // No "</elem><elem>" in the result means that there is a single row.
  EXPECT_THAT(Rows("webdomain.bad"), AllOf(HasSubstr("down.example"), Not(HasSubstr("</elem><elem>"))));
  EXPECT_THAT(Must("webdomain.edit elid=down.example"), HasSubstr("name_idn: down.example"));
  // A save without any changed field is enough to bring the site back to the ordinary list.
  Edit("down.example", "");
  EXPECT_THAT(Must("-o xml webdomain"), AllOf(Not(HasSubstr("webdomain_has_bad")), HasSubstr("down.example")));
}

TEST_F(Pages, FieldsFollowEachOther) {
  // The user's limit_dirindex is the source for the php cases below: switching php off takes
  // a.PHP5 out of the index list, switching it on puts it back in its place.
  AddUser("ida", "limit_webdomains= 'limit_dirindex=a.PHP5 index.html'");
  const struct {
    const char *changed, *follows;
  } cases[] = {
      {"name name=A.example autosubdomain=off",
       "home: www/a.example\naliases: www.a.example\nemail: webmaster@a.example\n"},
      {"name name=a.example autosubdomain=autosubdomain_dir", "aliases: www.a.example *.a.example\n"},
      {"name name=www.a.example autosubdomain=autosubdomain_dir", "aliases: a.example *.www.a.example\n"},
      {"name name=www.a.example currname=a.example 'aliases=www.a.example m.a.example'",
       "aliases: a.example m.www.a.example\n"},
      {"name name=b.example currname=a.example aliases=m.a.example email=me@a.example",
       "aliases: m.b.example\nemail: me@b.example\n"},
      {"name name=b.example currname=a.example email=a.example@c.example", "email: a.example@c.example\n"},
      {"autosubdomain autosubdomain=off name=a.example 'aliases=*.a.example x.example'", "aliases: x.example\n"},
      {"autosubdomain autosubdomain=autosubdomain_dir name=a.example aliases=x.example",
       "aliases: x.example *.a.example\n"},
      {"nginx_limitrequest nginx_limitrequest=150 nginx_burstrequest=100", "nginx_burstrequest: 150\n"},
      {"php php=off 'dirindex=a.PHP5 index.html'", "dirindex: index.html\n"},
      {"php php=on dirindex=index.html", "dirindex: a.PHP5 index.html\n"}};
  for (const auto& [changed, follows] : cases)
    EXPECT_THAT(Must(std::string("webdomain.edit su=ida sv_field=") + changed), HasSubstr(follows)) << changed;
  // The burst is only raised: a limit of 150 lifts 100 to 150, but a limit of 10 leaves 100 alone
  // and the field is not sent back.
  EXPECT_THAT(Must("webdomain.edit su=ida sv_field=nginx_limitrequest nginx_limitrequest=10 nginx_burstrequest=100"),
              Not(HasSubstr("nginx_burstrequest")));
}

TEST_F(Pages, SomebodyTypesANameAndPressesEnter) {
  AddUser("ann", "limit_webdomains=");
  testkit::Browser browser(system());
  LogIn(browser, "ann");
  browser.Press("nav a[href='?func=webdomain']");
  browser.Press(".toolbar button.new");
  EXPECT_TRUE(browser.Has("#field-secure[hidden]"));  // she has no right to it
  // The name is all that is typed. The addresses and the www alias asked for below have to come
  // from the form's own proposals.
  browser.Enter("[name=name]", "ann.example");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("192.0.2.1, 2001:db8::1"));
  EXPECT_TRUE(Answers("http://www.ann.example/", "<h1>ann.example</h1>"));

  // Opened and sent again it is the same site, on both its addresses.
  Edit("ann.example", "charset=KOI8-R");  // none that the form offers by itself
  // The form is read before the page is sent back untouched and must be the same afterwards, so
  // the browser has to return the unusual charset too.
  const std::string before = Must("webdomain.edit elid=ann.example");
  browser.Press("tbody a");
  EXPECT_EQ(browser.Text("h1"), "Site ann.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Sites");
  EXPECT_EQ(Must("webdomain.edit elid=ann.example"), before);
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(Pages, APageThatWasOpenWhileACertificateCameLeavesItThere) {
  AddSite("old.example", "secure=on");
  AddSite("new.example", "secure=on");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Open(PanelUrl + "?func=webdomain.edit&elid=old.example");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=ssl_cert]').value"), "old.example");
  // The page still holds old.example while the site already has new.example. Sending the page with
  // another field changed must not bring the old certificate back.
  Edit("old.example", "ssl_cert=new.example");
  browser.Type("[name=dirindex]", "start.html");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("webdomain.edit elid=old.example"),
              AllOf(HasSubstr("ssl_cert: new.example\n"), HasSubstr("dirindex: start.html\n")));

  // The opposite case: a certificate that is really typed into the page has to be saved.
  browser.Open(PanelUrl + "?func=webdomain.edit&elid=old.example");
  browser.Type("[name=ssl_cert]", "old.example");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("webdomain.edit elid=old.example"), HasSubstr("ssl_cert: old.example\n"));

  AddSite("plain.example");
  browser.Open(PanelUrl + "?func=webdomain.edit&elid=plain.example");
  Edit("plain.example", "secure=on ssl_cert=new.example");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("webdomain.edit elid=plain.example"),
              HasSubstr("\nsecure: on\nssl_port: 443\nssl_cert: new"));
  browser.Open(PanelUrl + "?func=webdomain.edit&elid=plain.example");
  // Setting "checked" from a script fires no change event, so the page can't learn of it that way.
  // The trailing '' makes the script's value an empty string.
  browser.Eval("document.querySelector('[type=checkbox][name=secure]').checked = false; ''");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("webdomain.edit elid=plain.example"), HasSubstr("\nsecure: off\n"));
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(Pages, DomainsAreCheckedWhileTheyAreTyped) {
  // Capitals are lowered, the closing dot is dropped and the Cyrillic label becomes its ASCII
  // form.
  EXPECT_EQ(Must("check.domain value=Пример.Example."), "value: xn--e1afmkfd.example\n");
  EXPECT_EQ(Must("check.domainlist args=wildcard 'value=A.example  *.b.example'"), "value: a.example *.b.example\n");
  // Without args=wildcard the same kind of entry is refused, and the message has to name the entry
  // at fault.
  EXPECT_THAT(Call("check.domainlist 'value=a.example *.b.example'").text,
              AllOf(HasSubstr("\"*.b.example\""), HasSubstr("a domain name")));
}

class NewServer : public web::tests::SiteTest {
 protected:
  static void SetUpTestSuite() {
    if (Host({.installed = "nginx logrotate"})) Software(web::tests::Nginx.software);
  }
};

TEST_F(NewServer, TheFirstSiteGetsAnOwnerWhoMayHaveIt) {
  // Opening the form for a new site, without saving it, already proposes www-root.
  EXPECT_THAT(Must("webdomain.edit"), HasSubstr("owner: www-root\n"));
  AddSite("first.example", "secure=on", "www-root");
  EXPECT_TRUE(Answers("https://first.example/", "<h1>first.example</h1>"));
}

TEST_F(NewServer, TheDefaultUserMayHaveSitesAndDatabasesWhateverHeWasMadeFor) {
  // The panel uses the same database, so sqlite3 waits up to 9000 milliseconds for a lock instead
  // of failing at once.
  const std::string sql = "sqlite3 -cmd '.timeout 9000' etc/panvera.db ";
  const std::string limits =
      " FROM userprops WHERE name IN ('limit_webdomains', 'limit_db', 'limit_db_users') AND "
      "users=(SELECT id FROM users WHERE name='www-root')";
  // The count is 3 only if all three limits have a row and none has a value; COALESCE lets NULL
  // count as empty.
  const auto lifted = [&] { return Sh(sql + "\"SELECT COUNT(*)" + limits + " AND COALESCE(value, '')=''\""); };
  Must("webdomain.edit");
  EXPECT_EQ(lifted(), "3\n");
  // As one who was there before those modules.
  Sh(sql + "\"DELETE" + limits + "\"");
  // This time no form is opened after the rows are gone, so the start itself has to put them back.
  Restart();
  EXPECT_EQ(lifted(), "3\n");
  AddSite("second.example", "", "www-root");
}
