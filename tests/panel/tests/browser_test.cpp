#include <kit/browser.h>
#include <kit/panel.h>

#include <unistd.h>

// The panel as people meet it: in a browser, through the front server.
class BrowserTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    const auto started = InPanel("sbin/webgated 127.0.0.1 1500 && for i in $(seq 50); do curl -ks " + Panel +
                                 " >/dev/null && exit; sleep 0.1; done; exit 1");
    ASSERT_EQ(started.code, 0) << started.text;
  }

  // As the address that ./run prints.
  static void Enter(testkit::Browser& browser, const std::string& user) {
    static int number = 0;
    const std::string key = "0123456789abcdef" + std::to_string(++number);
    ASSERT_EQ(Call("session.newkey username=" + user + " key=" + key).code, 0);
    browser.Open(Panel + "?func=auth&key=" + key);
  }

  static const std::string Panel;
};
const std::string BrowserTest::Panel = "https://127.0.0.1:1500/panvera";

TEST_F(BrowserTest, CreatesChangesAndDeletesAUser) {
  testkit::Browser browser(system());
  Enter(browser, "root");
  EXPECT_EQ(browser.Text("h1"), "Start");

  browser.Press("nav a[href='?func=user']");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "root");  // taken
  browser.Type("[name=fullname]", "Bob <b>Builder</b>");
  browser.Type("[name=passwd]", "secret-one");
  browser.Press("form.sheet button.main");
  EXPECT_NE(browser.Text(".notice.bad"), "");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=fullname]').value"), "Bob <b>Builder</b>");

  browser.Type("[name=name]", "bob");
  browser.Type("[name=passwd]", "secret-one");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Users");
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Bob <b>Builder</b>"));
  EXPECT_EQ(system().Run("id bob").code, 0);

  browser.Tick("tbody [value=bob]");
  browser.Press(".toolbar [value='user.suspend']");
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Suspended"));
  browser.Tick("tbody [value=bob]");
  browser.Press(".toolbar [value='user.delete']");
  EXPECT_FALSE(browser.Has("tbody [value=bob]"));
  EXPECT_NE(system().Run("id bob").code, 0);
  EXPECT_EQ(browser.Errors(), "");

  browser.Press("header [value=logout]");
  EXPECT_TRUE(browser.Has("[name=password]"));
}

// A choice in one field changes what others offer.
TEST_F(BrowserTest, ComputesFieldsAnew) {
  testkit::Browser browser(system());
  Enter(browser, "root");
  browser.Open(Panel + "?func=srvparam");
  browser.Type("[name=region]", "Europe");
  for (int i = 0; i < 100 && !browser.Has("option[value=Berlin]"); ++i) usleep(50000);
  browser.Type("[name=location]", "Berlin");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text(".notice.bad"), "");
  EXPECT_THAT(system().Run("readlink /etc/localtime").text, testing::HasSubstr("Europe/Berlin"));
}

TEST_F(BrowserTest, ChecksFieldsThatAreSeen) {
  testkit::Browser browser(system());
  Enter(browser, "root");
  browser.Open(Panel + "?func=problems.settings");
  browser.Type("[name=keep_solved]", "0");
  for (int i = 0; i < 100 && !browser.Has(".wrong"); ++i) usleep(50000);
  EXPECT_THAT(browser.Text(".wrong"), testing::HasSubstr("from 1 to 3650"));
  browser.Type("[name=keep_solved]", "77");

  // No mail is wanted, so that its address may stay empty.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=address_to]').value"), "");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(InPanel("cat etc/panvera.conf").text, testing::HasSubstr("77"));
  EXPECT_EQ(browser.Errors(), "");
}

// Found by walking the menus: no page fails, and none shows a name where words belong.
TEST_F(BrowserTest, OpensAllThatTheMenusOffer) {
  ASSERT_EQ(Call("user.edit sok=ok name=ann passwd=secret-two").code, 0);
  for (const std::string user : {"root", "ann"}) {
    testkit::Browser browser(system());
    Enter(browser, user);
    std::string links = browser.Eval("[...document.querySelectorAll('nav a')].map(a => a.href).join(' ') + ' '");
    EXPECT_GT(links.size(), 10u) << user;
    while (!links.empty()) {
      const std::string link = links.substr(0, links.find(' '));
      links.erase(0, link.size() + 1);
      browser.Open(link);
      SCOPED_TRACE(user + " " + link);
      EXPECT_TRUE(browser.Has("main h1"));
      EXPECT_EQ(browser.Text(".notice.bad"), "");
      EXPECT_EQ(browser.Eval("[...document.querySelectorAll('h1,h2,legend,label,th,button,a,option')]"
                             ".map(e => e.textContent.trim()).filter(t => /^[a-z]+(_[a-z0-9]+)+$/.test(t)).join(' ')"),
                "");
      EXPECT_EQ(browser.Errors(), "");
    }
  }
}

TEST_F(BrowserTest, TakesAPageAwayFromAnAdministrator) {
  ASSERT_EQ(Call("admin.edit sok=ok name=amy passwd=secret-two").code, 0);
  testkit::Browser browser(system());
  Enter(browser, "root");
  browser.Press("nav a[href='?func=admin']");
  browser.Tick("tbody [value=amy]");
  browser.Press(".toolbar [value=userrights]");
  EXPECT_EQ(browser.Text(".subject"), "amy");
  browser.Tick("tbody [value=user]");
  browser.Press(".toolbar [value='userrights.suspend']");
  EXPECT_EQ(browser.Text(".subject"), "amy");  // the same page again
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Denied"));
  browser.Press(".toolbar .back");
  EXPECT_EQ(browser.Text("h1"), "Administrators");
  EXPECT_EQ(browser.Errors(), "");

  Enter(browser, "amy");
  EXPECT_TRUE(browser.Has("nav a[href='?func=session']"));
  EXPECT_FALSE(browser.Has("nav a[href='?func=user']"));
}
