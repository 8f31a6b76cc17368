/*
 * Acts as the user bob in a browser: the first order has to fail because one of its names doesn't
 * lead to the server, and the second, without that name, has to succeed. The steps build on each
 * other, as the later pages show what the failed order left behind.
 */
#include "kit/browser.h"
#include "pebble.h"

namespace {

using testing::HasSubstr;

struct Pages : PebbleTest {
  static void SetUpTestSuite() { ServeWithAuthority(web::tests::Nginx); }
};

TEST_F(Pages, ACustomerLearnsWhyAnOrderFailedAndOrdersWithoutThatName) {
  AddSite("a.example");
  AddSite("shop.example", "aliases=www.shop.example");
  Point("shop.example");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=webdomain']");
  browser.Tick("tbody [value='shop.example']");
  browser.Press(".toolbar .do-letsencrypt");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(browser.Has("[data-autoupdate]"));
  ASSERT_TRUE(Marked("shop.example_le", "letsencrypt_failed"));

  browser.Open(PanelUrl + "?func=sslcert");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Order failed"));
  EXPECT_FALSE(browser.Has("[data-autoupdate]"));
  browser.Press(".toolbar .do-letsencrypt");
  browser.Type("[name=domain]", "shop.example");
  browser.Await("#field-failure:not([hidden])");
  const std::string told = browser.Eval("document.querySelector('[name=failure]').value");
  EXPECT_THAT(told, HasSubstr("doesn't lead to this server"));
  EXPECT_THAT(told, HasSubstr("www.shop.example"));
  browser.Type("[name=aliases]", "shop.example");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(Trusted("shop.example"));
  EXPECT_EQ(browser.Errors(), "");
  EXPECT_THAT(Complaints(), testing::Not(HasSubstr("ERROR")));
}

}  // namespace
