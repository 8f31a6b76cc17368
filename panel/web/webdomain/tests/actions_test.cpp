/*
 * Checks the smaller site functions on an nginx server, partly through calls whose replies are
 * matched and partly through a browser that works the list's buttons. A test adds its sites first,
 * for bob unless another owner is passed, and then looks at the reply, the files on disk or the
 * page that the server gives. Steps within a test build on each other: a site suspended, renamed
 * in the form or deleted earlier decides what the later lines expect.
 */
#include <kit/browser.h>
#include <web/tests/sites.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

// The buttons of the list of sites, and the other small functions around a site.
using Actions = web::tests::SitesOn<web::tests::Nginx>;

// The targets end with the bracket that closes the address, so a stray port or path would not
// match. Both sites have ssl_port=8443, but only the secure one gets https and the port;
// plain.example is opened as http without it. The same site is shown as пример.example by "go" and
// in its ASCII form by "stat".
TEST_F(Actions, ASiteLeadsToItsPlacesButNotForStrangers) {
  const std::string name = "xn--e1afmkfd.example";
  AddSite("пример.example", "secure=on ssl_port=8443");
  AddSite("plain.example", "ssl_port=8443");
  const struct {
    std::string request, target;
  } cases[] = {{"go elid=пример.example", "\"blank\">https://пример.example:8443<"},
               {"go elid=plain.example", "\"blank\">http://plain.example<"},
               {"stat elid=" + name, "\"blank\">http://" + name + "/webstat/<"},
               {"file elid=plain.example", "path=%2Fvar%2Fwww%2Fbob%2Fdata%2Fwww%2Fplain%2Eexample<"}};
  // The request that succeeds for bob is repeated as eve, so her refusal can't come from a wrong
  // name or a missing site.
  for (const auto& c : cases) {
    EXPECT_THAT(Must("-o xml webdomain." + c.request + " su=bob"), HasSubstr(c.target));
    EXPECT_NE(Call("webdomain." + c.request + " su=eve").code, 0) << c.request;
  }
  // The owner in the target is the site's, since the request itself names no user. The ampersands
  // appear escaped because the reply is XML.
  EXPECT_THAT(Must("-o xml webdomain.passredirect elid=plain.example"),
              HasSubstr("func=passdomain&amp;name=plain%2Eexample&amp;owner=bob"));
}

TEST_F(Actions, TheConfigurationIsEditedAsText) {
  AddSite("text.example");
  const std::string file = "/etc/nginx/vhosts/bob/text.example.conf";
  // The file is read when the lambda is called, not when the save is sent. The new line goes in
  // after the first line of the configuration as it stands at that moment.
  const auto with = [&](const std::string& line) {
    return "webdomain.plain sok=ok elid=text.example nginx_data=" + Quote(Sh("sed '1a " + line + "' " + file));
  };
  EXPECT_THAT(Must("webdomain.plain elid=text.example"), HasSubstr("server_name text.example"));
  // Bob owns the site, yet he may not save its configuration as text: the same save without su=
  // succeeds below.
  EXPECT_NE(Call(with("add_header X-Hand yes;") + " su=bob").code, 0);
  EXPECT_THAT(Call(with("nonsense;")).text, HasSubstr("unknown directive"));
  // The next save would bring it back beside the other.
  EXPECT_THAT(
      Call("webdomain.plain sok=ok elid=text.example nginx_data=" + Quote(Sh("sed 's/if_not_owner.*;/off;/' " + file)))
          .text,
      HasSubstr("duplicate"));
  Must(with("add_header X-Hand yes;"));
  EXPECT_TRUE(Answers("http://text.example/", "X-Hand: yes"));

  // Built while the site is still active, so it holds the full working configuration with X-Hand.
  // Built after the suspension, it would start from whatever file is in place then.
  const std::string more = with("add_header X-Asleep yes;");
  Must("webdomain.suspend elid=text.example");
  // During a suspension the form still shows the site's own configuration, with the line saved
  // before. A save then must not reach the live file, and the resumption puts the saved text in
  // place.
  EXPECT_THAT(Must("webdomain.plain elid=text.example"), HasSubstr("X-Hand"));
  Must(more);
  EXPECT_THAT(Sh("cat " + file), Not(HasSubstr("X-Asleep"))) << "it still rests";
  Must("webdomain.resume elid=text.example");
  EXPECT_TRUE(Answers("http://text.example/", "X-Asleep: yes"));
}

TEST_F(Actions, AChallengeIsPutIntoASiteAndRemoved) {
  AddSite("acme.example");
  const std::string manage = "webdomain.file.manage domain_name=acme.example content=answer ";
  const std::string folder = Root("acme.example/.well-known");
  // Deleting a token that was never created succeeds, even before the folder exists.
  Must(manage + "type=acme action=delete file_name=token");
  // One call has an unknown type, and two have file names that would leave the challenge folder.
  // The check after the loop shows that a refused call doesn't even create .well-known.
  for (const char* bad : {"type=other file_name=token", "type=acme file_name=../token", "type=acme file_name=.."})
    EXPECT_NE(Call(manage + "action=create " + bad).code, 0) << bad;
  Sh("! test -e " + folder);

  Must(manage + "type=acme action=create file_name=token");
  // The first line of the result is .well-known itself, the second the token: both belong to bob,
  // not to the panel's user. The content has no newline at its end.
  EXPECT_EQ(Sh("cd " + folder + " && stat -c '%U %a' . acme-challenge/token && cat acme-challenge/token"),
            "bob 755\nbob 755\nanswer");
  // Only the token goes. The listing would fail if acme-challenge had been removed with it.
  Must(manage + "type=acme action=delete file_name=token");
  EXPECT_EQ(Sh("ls -A " + folder + "/acme-challenge"), "");

  // Bob puts a link to /etc where the folder was. Following it would create the token below /etc,
  // so the call has to fail.
  As("bob", "rm -r " + folder + " && ln -s /etc " + folder);
  EXPECT_NE(Call(manage + "type=acme action=create file_name=token").code, 0);
}

TEST_F(Actions, SizesAndShieldsAreAskedOfAllSites) {
  // Without a shielded site the reply has no "ddos" at all; afterwards one shielded site among two
  // is enough for "on".
  EXPECT_EQ(Must("checkddos").find("ddos"), std::string::npos);
  AddSite("big.example", "ddosshield=on");
  AddSite("big2.example", "", "eve");
  EXPECT_THAT(Must("checkddos"), HasSubstr("ddos: on"));

  // Bob's file of 3000000 bytes counts in both sums, the other of 2000000 only in the whole:
  // 5000000 and 3000000. The patterns leave up to 99999 bytes for the other files of the sites.
  As("bob", "head -c 3000000 /dev/urandom >" + Root("big.example/own"));
  Sh("head -c 2000000 /dev/urandom >" + Root("big2.example/roots", "eve"));
  EXPECT_THAT(
      Must("webdomain.getsize 'elids=big.example, big2.example'"),
      AllOf(testing::ContainsRegex("whole_size: 50[0-9]{5}\n"), testing::ContainsRegex("owner_size: 30[0-9]{5}\n")));
  // One unknown name fails the whole request, although big.example could be measured.
  EXPECT_NE(Call("webdomain.getsize 'elids=big.example, none.example'").code, 0);
}

TEST_F(Actions, AListIsReadPageByPage) {
  AddUser("pam", "limit_webdomains=");
  // The sites are added in another order than the default list shows. Numbers in names are
  // compared as numbers: site2 comes before site10, also when sorting by docroot.
  for (const char* name : {"site10.example", "site2.example", "site1.example"}) AddSite(name, "", "pam");
  testkit::Browser browser(system());
  LogIn(browser, "pam");
  // With two rows a page, three sites make a full page and a second one with the last site.
  // Without p_cnt all three come at once.
  const struct {
    std::string request, sites;
  } cases[] = {{"&p_cnt=2", "site1.example site2.example"},
               {"&p_cnt=2&p_num=2", "site10.example"},
               {"&p_cnt=2&p_sort=name&p_order=desc", "site10.example site2.example"},
               {"&p_cnt=2&p_sort=docroot", "site1.example site2.example"},
               {"", "site1.example site2.example site10.example"}};
  for (const auto& c : cases) {
    browser.Open(PanelUrl + "?func=webdomain" + c.request);
    EXPECT_EQ(browser.Eval("[...document.querySelectorAll('tbody input')].map(box => box.value).join(' ')"), c.sites)
        << c.request;
  }
}

TEST_F(Actions, AnAdministratorFindsSuspendsAndDeletesSitesAndBecomesTheirOwner) {
  AddUser("ann", "limit_webdomains=");
  AddSite("one.example", "aliases=лавка.example", "ann");
  AddSite("two.example", "ipaddrs=2001:db8::1", "ann");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=webdomain.edit");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=owner]').value"), "") << "a user who wasn't chosen";
  browser.Type("[name=name]", "three.example");
  browser.Type("[name=owner]", "ann");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(Must("webdomain.edit elid=three.example"),
              AllOf(HasSubstr("owner: ann\n"), HasSubstr("aliases: www.three.example\n")));
  // Removed again, because the lists below are compared with exactly the two other sites.
  Must("webdomain.delete elid=three.example");

  const auto press = [&browser](const std::string& site, const std::string& button) {
    browser.Tick("tbody input[value='" + site + "']");
    browser.Press(".toolbar button.do-" + button);
  };
  const auto names = [&browser] {
    return browser.Eval("[...document.querySelectorAll('tbody input')].map(box => box.value).join(' ')");
  };

  browser.Open(PanelUrl + "?func=webdomain");
  press("two.example", "suspend");
  // Asked over IPv6, since two.example was given the address 2001:db8::1.
  EXPECT_TRUE(Answers("http://two.example/", "has been suspended", "", Ip6));
  press("one.example", "happyfilter");
  browser.Open(PanelUrl + "?func=webdomain");
  EXPECT_EQ(names(), "one.example two.example");

  // "авк" is a piece of лавка and doesn't occur in the ASCII form of that alias, so the search has
  // to work on the readable name. The text with quotes must be taken as a plain value: as SQL it
  // would match every row. The third column is the value that lifts the filter again.
  const struct {
    const char *field, *value, *none, *found;
  } searches[] = {{"alias", "авк", "", "one.example"},
                  {"alias", "' OR ''='", "", ""},
                  {"name", "two", "", "two.example"},
                  {"ipaddr", "2001:db8::1", "*", "two.example"},
                  {"prop", "on", "*", "one.example"}};
  for (const auto& search : searches) {
    const std::string field = std::string("[name=") + search.field + "]";
    for (const char* value : {search.value, search.none}) {
      browser.Tick(".toolbar button.do-filter");
      browser.Await("form.sheet " + field);
      browser.Type(field, value);
      browser.Press("form.sheet button.main");
      // This compares pointers, not texts. In the first round value is a copy of search.value, so
      // the filtered list is expected; in the second it points to the other text, and both sites
      // must be back.
      EXPECT_EQ(names(), value == search.value ? search.found : "one.example two.example") << field << value;
    }
  }

  press("one.example", "plain");
  EXPECT_EQ(browser.Text("h1"), "Configuration of one.example");
  EXPECT_FALSE(browser.Has("[name=apache_data]"));
  browser.Press("form.sheet button.main");
  press("one.example", "passredirect");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=new_owner]').value"), "") << "a user who wasn't chosen";
  browser.Open(PanelUrl + "?func=webdomain");
  press("two.example", "delete");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(names(), "one.example");
  // Nothing was ticked in the confirmation, so the folder goes by the form's preset.
  Sh("! test -e " + Root("two.example", "ann"));

  press("one.example", "su");
  browser.Open(PanelUrl + "?func=webdomain");
  browser.Tick("tbody input[value='one.example']");
  // The owner does have this button, which shows that the toolbar is there and that the three
  // below are really withheld from him.
  EXPECT_TRUE(browser.Has("button.do-go"));
  for (const std::string button : {"plain", "su", "passredirect"}) EXPECT_FALSE(browser.Has("button.do-" + button));
  // Replaces window.open so that the address is kept instead of a window being opened. The empty
  // string at the end is the value of the whole expression.
  browser.Eval("window.open = address => window.opened = address; ''");
  browser.Tick(".toolbar button.do-go");
  // With redirect set to manual, fetch reports a redirection as the type "opaqueredirect" without
  // following it. The type becomes a class of the body, for which the next line can wait.
  browser.Eval("fetch(opened, {redirect: 'manual'}).then(reply => document.body.classList.add(reply.type)); ''");
  browser.Await("body.opaqueredirect");
  EXPECT_EQ(browser.Errors(), "");
}
