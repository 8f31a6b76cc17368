/*
 * Drives an installed panel with nginx and BIND through its commands and a browser, and checks
 * pages, database and real DNS answers. The suite is set up once, and the tests build on each
 * other: the last one neither enters a partner key nor links bob's account, but goes on from what
 * the first one saved. Each test that needs Cloudflare starts its own service and writes its
 * address to etc/panvera.conf. For the partial zone, Delegate adds a name server in a network
 * namespace of its own, which plays both the root and a public resolver.
 */
#include <kit/browser.h>
#include <trials/person.h>
#include <web/tests/sites.h>

#include "service.h"

namespace {

using testing::HasSubstr;
using testing::Not;

struct Installed : web::tests::SiteTest {
  static void SetUpTestSuite() {
    // Without a served system there is no panel to command, so the setup stops here. Otherwise
    // bob's limits are lifted once for the sites and domains of the tests.
    if (!Serve(web::tests::Nginx, "bind9 bind9-utils bind9-dnsutils", "+bind")) return;
    Must("user.edit sok=ok elid=bob limit_webdomains= limit_domains= limit_ssl=on");
  }

  /// The world's name servers know shop.com at this one's address, and so does a public resolver.
  static void Delegate() {
    Sh(R"(mkdir -p /tmp/world && chmod 777 /tmp/world && cd /tmp/world &&
      printf '$TTL 1\n. SOA a. a. 1 1 1 1 1\n. NS a.\na. A 8.8.8.8\nshop.com. NS ns1.server.example.\n%s\n%s\n' \
        'ns1.server.example. A 192.0.2.1' 'ns2.server.example. A 192.0.2.1' >root &&
      printf 'options { directory "/tmp/world"; listen-on { 8.8.8.8; }; listen-on-v6 { none; }; pid-file none; recursion yes;
        allow-recursion { any; }; max-cache-ttl 1; max-ncache-ttl 1; dnssec-validation no; session-keyfile none; };
        controls {}; zone "." { type primary; file "root"; };' >named.conf)");
    // The address has to exist before named can listen on it. setsid and the ampersand let the
    // server outlive the shell that starts it.
    Sh("ip -n outside address add 8.8.8.8/32 dev lo && { setsid ip netns exec outside named -c /tmp/world/named.conf "
       "-f "
       ">/tmp/world/log 2>&1 & }");
    // This answer needs the whole chain, including the panel's own zone, so shop.com and its site
    // must exist before Delegate is called. A failed ASSERT leaves only this function, not the
    // test that called it.
    ASSERT_TRUE(Soon("dig +short @8.8.8.8 www.shop.com", "192.0.2.1"));
  }
};

TEST_F(Installed, ACustomerLinksHisAccountOnceThereIsAPartnerKey) {
  AddSite("bücher.com");
  const Cloudflare service({.system = system().Pid()});
  InPanel("echo 'CloudFlareApi " + service.Address() + "' >>etc/panvera.conf");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  // As long as no partner key is saved, the menu has no entry for bob.
  EXPECT_THAT(browser.Text("nav"), Not(HasSubstr("Cloudflare")));

  LogIn(browser, "root");
  browser.Press("nav a[href='?func=cloudflare.settings']");
  EXPECT_THAT(browser.Text("form.sheet"), HasSubstr("Cloudflare has withdrawn its interface"));
  browser.Type("[name=host_api_key]", Cloudflare::PartnerKey);
  browser.Press("form.sheet button.main");
  browser.Open(PanelUrl + "?func=cloudflare.settings");
  // The form is opened anew, so the asterisks are what the panel gives back in place of the saved
  // key.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=host_api_key]').value"), "**********");

  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=cloudflare.usersettings']");
  browser.Type("[name=email]", Cloudflare::Email);
  browser.Type("[name=password]", "his-secret");
  browser.Press("form.sheet button.main");
  browser.Press("nav a[href='?func=cloudflare']");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("bücher.com"));
  // He may lose thousands of domains there at once, and all of them have a notice.
  InPanel(R"(for i in $(seq 12); do echo "INSERT INTO cloudflare_info_banner (users, domain, type, msg)
    SELECT id, 'gone$i.com', 'warning', 'zone_gone' FROM users WHERE name='bob';"; done | sqlite3 etc/panvera.db)");
  // Ten notices are shown in full and the rest are counted: of 12 rows gone10.com is the last one
  // named, and "+ 2" stands for the others.
  browser.Press("nav a[href='?func=cloudflare']");
  EXPECT_THAT(browser.Text("main"), testing::AllOf(HasSubstr("gone10.com"), HasSubstr(" … + 2")));
  EXPECT_EQ(browser.Errors(), "");
  // The database etc/panvera.db is among the files searched, so neither secret may stand there in
  // clear text.
  EXPECT_EQ(InPanel("grep -rlE 'partner-key|his-secret' var etc").text, "");
  EXPECT_THAT(Complaints(), Not(HasSubstr("ERROR")));
}

// The plug-in hooks the deletion of each record, also where nobody uses Cloudflare.
TEST_F(Installed, ASiteWhoseDeletionFailsAtItsLastStepIsStillThere) {
  Must("domain.edit sok=ok su=bob name=whole.com ip_existing=192.0.2.1");
  AddSite("sub.whole.com");
  const std::string zone = "/etc/bind/zones/whole.com";
  // A CNAME may not share its name with another record, so these two lines for x make the zone
  // invalid and the deletion fails when it comes to the zone. The copy is taken first, to undo
  // this later.
  Sh("cp -a " + zone + " /tmp/whole && echo 'x CNAME a.whole.com.\nx A 192.0.2.1' >>" + zone);
  EXPECT_NE(Call("webdomain.delete elid=sub.whole.com").code, 0);
  EXPECT_THAT(Must("webdomain"), HasSubstr("sub.whole.com"));
  // Writing into the existing file keeps its owner and mode and replaces only the text. The same
  // deletion must then succeed.
  Sh("cat /tmp/whole >" + zone);
  Must("webdomain.delete elid=sub.whole.com");
  EXPECT_THAT(Must("webdomain"), Not(HasSubstr("sub.whole.com")));
}

// He keeps his own name servers; records there lead his visitors to Cloudflare.
TEST_F(Installed, APartialZoneIsServedOnceItsRecordsAreThere) {
  Must("domain.edit sok=ok su=bob name=shop.com ip_existing=192.0.2.1");
  AddSite("shop.com");
  Delegate();
  Cloudflare service({.system = system().Pid()});
  // The line left by the first test names a service that is gone, so it is removed before the new
  // one is added. The restart makes the panel read the new address.
  InPanel("sed -i /CloudFlareApi/d etc/panvera.conf; echo 'CloudFlareApi " + service.Address() +
          "' >>etc/panvera.conf");
  Restart();
  testkit::Browser browser(system());
  // Each call starts from the list again, since the tick and the toolbar belong to that page.
  const auto choose = [&](const std::string& button) {
    browser.Open(PanelUrl + "?func=cloudflare");
    browser.Tick("tbody input[value='shop.com']");
    browser.Press(".toolbar button.do-" + button);
  };
  LogIn(browser, "bob");
  choose("add_domain");
  browser.Type("[name=type]", "partial");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Being set up"));
  EXPECT_TRUE(Soon("dig +short @8.8.8.8 cloudflare-resolve-to.shop.com", "192.0.2.1"));
  Must("ipaddrlist.edit sok=ok elid=192.0.2.1 public=198.51.100.1");  // Cloudflare comes by the router

  // The panel leaves his own record "www" alone, and tells him what to set in its place.
  const std::string state =
      "sqlite3 etc/panvera.db \"SELECT cname_status, status FROM cloudflare_domain WHERE name='shop.com'\"";
  // The existing "www" is an address record and not the alias that Cloudflare needs, so the state
  // is by_user, and the log names the record to set.
  Must("cloudflare.periodic");
  EXPECT_TRUE(Soon(state, "by_user|pending"));
  choose("log");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("www.shop.com. CNAME www.shop.com.cdn.cloudflare.net."));
  // The A record has to go first, because a CNAME cannot stand beside it. The key has two blanks
  // for the empty priority, and its address is the public one set above.
  Must("domain.record.delete su=bob plid=shop.com elid='www.shop.com. A  198.51.100.1'");
  Must("domain.record.edit sok=ok su=bob plid=shop.com rtype=cname name=www domain=www.shop.com.cdn.cloudflare.net.");
  service.Add("zones", R"({"id":"z1","name":"shop.com","status":"active","type":"partial","host":{"name":"Host"}})");
  for (const char* list : {"dns_records", "pagerules", "firewall/access_rules/rules", "settings"})
    service.lists[std::string("zones/z1/") + list] = Json::arrayValue;
  // The check runs again with each try, because it succeeds only once the new alias can be seen in
  // DNS.
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera cloudflare.periodic; " + state, "verified|"));
  // The zone in the service has a host named "Host"; the partner name is set to the same before
  // the refresh that is to make the domain active.
  Must("cloudflare.settings sok=ok partner_name=Host");
  Must("cloudflare.refresh su=bob");
  EXPECT_TRUE(Soon(state, "verified|active"));

  // The panel logs in to its storage by FTP, wherever that name is kept.
  const std::string lead = "cloudflare.records.edit sok=ok su=bob plid=shop.com rtype=a name=box ttl=300 ip=192.0.2.66";
  // The same command is refused while the storage address contains box.shop.com and accepted once
  // the parameter is empty, so only the parameter makes the difference.
  Must("paramlist.edit sok=ok elid=BackupToken 'value=type=ftp;url=box.shop.com'");
  EXPECT_THAT(Call(lead).text, HasSubstr("The panel logs in to a host of such a name"));
  Must("paramlist.edit sok=ok elid=BackupToken value=");
  Must(lead);

  for (const char* page : {"zone_settings", "records", "pages", "firewall", "stat"}) {
    choose(page);
    EXPECT_EQ(browser.Errors() + browser.Text(".notice.bad"), "") << page;
    // A page without a "new" button has no form to open and is done here.
    if (!browser.Has(".toolbar button.new")) continue;
    browser.Press(".toolbar button.new");
    EXPECT_EQ(browser.Errors() + browser.Text(".notice.bad"), "") << page;
    EXPECT_TRUE(browser.Has("form.sheet button.main")) << page;
  }

  ReachCore();
  trials::Person person("bob");
  person.WalkFrom("func=cloudflare");
  EXPECT_THAT(person.troubles, testing::IsEmpty());
  // A walk that found nothing to press would report no troubles either, so a minimum of presses is
  // required.
  EXPECT_GT(person.presses, 30);
}

}  // namespace
