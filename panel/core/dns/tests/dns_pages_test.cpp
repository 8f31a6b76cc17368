// The DNS pages in a browser.
#include <gmock/gmock.h>
#include <kit/browser.h>

#include "dnskit.h"

namespace {

using testing::HasSubstr;

// Works through the domain pages as a user would and checks what they show, in the first test also
// what BIND answers. Enter logs in and ends on the list of domains, which is where AddZone has to
// start. From there each test goes on from the page that its last click left, so the order of the
// clicks matters.
class DnsPages : public dnskit::On<dnskit::Bind> {
 protected:
  static void Enter(testkit::Browser& browser, const std::string& user) {
    LogIn(browser, user);
    browser.Press("nav a[href='?func=domain']");
  }

  static void AddZone(testkit::Browser& browser, const std::string& name) {
    browser.Press(".toolbar button.new");
    browser.Type("[name=name]", name);
    browser.Press("form.sheet button.main");
  }
};

TEST_F(DnsPages, AUserMakesADomainChangesItsRecordsAndDeletesIt) {
  testkit::Browser browser(system());
  Enter(browser, "ann");
  AddZone(browser, "пример.test");
  // The name server knows the domain only in its ASCII form, while the page shows it as it was
  // typed.
  EXPECT_TRUE(Answers("xn--e1afmkfd.test A", "192.0.2.1"));
  EXPECT_EQ(browser.Text("tbody td a"), "пример.test");

  browser.Press("tbody td a");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "note");
  browser.Type("[name=rtype]", "txt");
  // The comma, semicolon and quotes each have a meaning of their own in a list of keys or in a
  // zone file, and have to arrive as plain text.
  browser.Type("[name=value]", "one, two; \"three\"");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(Answers("note.xn--e1afmkfd.test TXT", R"("one, two; \"three\"")"));

  // The record's key has what stands between the elements of a list.
  browser.Press("tbody a[href*='elid=note']");
  browser.Type("[name=ttl]", "60");
  browser.Press("form.sheet button.main");
  const std::string server = "[name=elid][value*=' NS ']";
  browser.Tick(server);
  browser.Tick(".toolbar button.do-delete");
  EXPECT_THAT(browser.Text("dialog.ask li"), HasSubstr("NS")) << "all of the domain's own records have one name";
  browser.Tick("dialog.ask .cancel");
  // After the cancelled dialog the box is still ticked, so this second click clears it and only
  // the note is deleted.
  browser.Tick(server);
  browser.Tick("[name=elid][value^=note]");
  browser.Press(".toolbar button.do-delete");
  EXPECT_TRUE(Answers("note.xn--e1afmkfd.test TXT", ""));

  browser.Press("nav a[href='?func=domain']");
  browser.Tick("tbody [name=elid]");
  browser.Press(".toolbar button.do-delete");
  EXPECT_EQ(browser.Text("h1"), "Delete пример.test");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Domain names");
  EXPECT_TRUE(Unknown("xn--e1afmkfd.test"));

  // Several are deleted together, but only one can be opened.
  for (const std::string zone : {"one.test", "two.test"}) AddZone(browser, zone);
  browser.Tick("thead .all");
  EXPECT_TRUE(browser.Has(".toolbar button.do-record[hidden]"));
  browser.Press(".toolbar button.do-delete");
  browser.Press("form.sheet button.main");
  for (const std::string zone : {"one.test", "two.test"}) EXPECT_TRUE(Unknown(zone));
  // This comes last so that it covers the whole visit.
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(DnsPages, WhoTypesWwwIsTold) {
  EXPECT_THAT(Must("-o xml domain.edit sok=ok name=www.typed.test owner=ann ip=192.0.2.1"),
              testing::HasSubstr("zone_with_www"));
}

TEST_F(DnsPages, TheWayLeadsBackToAZoneWithASlashInItsName) {
  testkit::Browser browser(system());
  Enter(browser, "root");
  browser.Press(".toolbar button.new");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=owner]').value"), "") << "a user who wasn't chosen";
  browser.Type("[name=owner]", "ann");
  // The slash is part of the name, as in reverse zones for less than a whole /24, and has to
  // survive in the links from page to page.
  browser.Type("[name=name]", "0/25.2.0.192.in-addr.arpa");
  browser.Press("form.sheet button.main");
  browser.Tick("tbody [name=elid]");
  browser.Press(".toolbar button.do-edit");
  EXPECT_EQ(browser.Text("[name=owner]"), "ann");  // it can't be changed
  browser.Press("form.sheet button.main");
  browser.Press("tbody td a");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "7");
  // The final dot makes this a full name outside the zone, whereas the 7 above is taken relative
  // to it.
  browser.Type("[name=domain]", "host.test.");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("7.0/25.2.0.192.in-addr.arpa."));
}

TEST_F(DnsPages, AUserSignsADomainAndReadsItsKeys) {
  // Signing has to be switched on before the form is opened, because the test ticks its checkbox.
  Must("dnsparam sok=ok usednssec=on");
  testkit::Browser browser(system());
  Enter(browser, "bob");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "signed.test");
  browser.Tick("[name=dnssec][type=checkbox]");
  browser.Press("form.sheet button.main");
  // The zone is signed only some time after the form is saved, and the keys can't be read before
  // that.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera domain su=bob", " signed "));

  browser.Tick("tbody [name=elid]");
  browser.Press(".toolbar button.do-dnssecinfo");
  EXPECT_THAT(browser.Text("#page-ds"), HasSubstr("signed.test. IN DS"));
  browser.Press("button.do-show_dnskey");
  EXPECT_THAT(browser.Text("#page-dnskey"), HasSubstr("signed.test. IN DNSKEY"));
  // The button has done its work once the keys are shown, and goes.
  EXPECT_FALSE(browser.Has("button.do-show_dnskey"));
}

}  // namespace
