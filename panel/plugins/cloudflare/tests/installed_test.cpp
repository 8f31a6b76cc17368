#include <kit/browser.h>
#include <web/tests/sites.h>

#include "service.h"

namespace {

using testing::HasSubstr;
using testing::Not;

using Installed = web::tests::SitesOn<web::tests::Nginx>;

TEST_F(Installed, ACustomerLinksHisAccountOnceThereIsAPartnerKey) {
  AddSite("bücher.com");
  const Cloudflare service({.system = system().Pid()});
  InPanel("echo 'CloudFlareApi " + service.Address() + "' >>etc/panvera.conf");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  EXPECT_THAT(browser.Text("nav"), Not(HasSubstr("Cloudflare")));

  LogIn(browser, "root");
  browser.Press("nav a[href='?func=cloudflare.settings']");
  EXPECT_THAT(browser.Text("form.sheet"), HasSubstr("Cloudflare has withdrawn its interface"));
  browser.Type("[name=host_api_key]", Cloudflare::PartnerKey);
  browser.Press("form.sheet button.main");
  browser.Open(PanelUrl + "?func=cloudflare.settings");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=host_api_key]').value"), "**********");

  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=cloudflare.usersettings']");
  browser.Type("[name=email]", Cloudflare::Email);
  browser.Type("[name=password]", "his-secret");
  browser.Press("form.sheet button.main");
  browser.Press("nav a[href='?func=cloudflare']");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("bücher.com"));
  EXPECT_EQ(browser.Errors(), "");
  EXPECT_EQ(InPanel("grep -rlE 'partner-key|his-secret' var etc").text, "");
  EXPECT_THAT(Complaints(), Not(HasSubstr("ERROR")));
}

}  // namespace
