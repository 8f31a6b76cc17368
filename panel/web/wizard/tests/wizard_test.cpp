/*
 * Runs the wizard for a new user on a panel with Nginx, once page by page in a browser and then in
 * single calls that start at its last step or give all at once. The site must answer when it was
 * asked for, be absent when it was not ticked or not allowed, and take the user with it when its
 * name is in use.
 */
#include <kit/browser.h>
#include <web/tests/sites.h>

using testing::HasSubstr;
using testing::Not;

using Wizard = web::tests::SitesOn<web::tests::Nginx>;

TEST_F(Wizard, MakesAUserWithHisFirstSite) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user.add");
  browser.Type("[name=name]", "dan");
  for (const char* field : {"[name=passwd]", "[name=confirm]"})
    if (browser.Has(field)) browser.Type(field, "dan-secret-12");
  browser.Type("[name=limit_webdomains]", "2");
  // MakeSite passes limit_ssl on as "secure", which the https address below needs.
  browser.Eval("document.querySelector('[type=checkbox][name=limit_ssl]').checked = true; ''");
  browser.Press("form.sheet button.main");
  browser.Type("[name=webdomain_name]", "пример.example");
  browser.Await("[name=webdomain_name][aria-invalid=false]");  // checked, and still as he wrote it
  browser.Press("form.sheet button.main");
  // This is the last page already, where EventFinish shows the name again, and not in punycode.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=webdomain_name]').value"), "пример.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Errors(), "");

  EXPECT_TRUE(Answers("https://www.xn--e1afmkfd.example/", "<h1>пример.example"));
  EXPECT_THAT(Must("webdomain su=dan"), HasSubstr("xn--e1afmkfd.example"));
}

TEST_F(Wizard, MakesNoSiteUnaskedAndNoUserWhenHisSiteFails) {
  AddSite("taken.example");
  const std::string finish = "user.add step=user.add.finish sok=ok passwd=secret1 webdomain_ip=192.0.2.1 ";
  Must(finish + "name=fay limit_webdomains=1 webdomain=off webdomain_name=fay.example");
  // The box is ticked here, but with a limit of 0 WizState takes the site's block out.
  Must(finish + "name=gil limit_webdomains=0 webdomain=on webdomain_name=gil.example");
  EXPECT_THAT(Must("webdomain"), Not(testing::ContainsRegex("(fay|gil).example")));

  EXPECT_THAT(Call(finish + "name=hal limit_webdomains=1 webdomain=on webdomain_name=taken.example").text,
              HasSubstr("taken.example"));
  // getent fails when one of its names is missing, so both fay and gil have to be there.
  Sh("getent passwd fay gil && ! getent passwd hal");
}

TEST_F(Wizard, MakesAUserWithHisSiteInOneCall) {
  Must("preset.edit sok=ok name=gold limit_webdomains=");
  // The name is sent with a capital and a blank at its end, yet the user is found as "ivy".
  Must("user.add sok=ok 'name=Ivy ' passwd=secret1 preset=gold webdomain=on webdomain_name=ivy.example");
  EXPECT_THAT(Must("webdomain su=ivy"), HasSubstr("ivy.example"));
}
