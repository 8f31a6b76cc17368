/*
 * Drives the panel's web terminal through a real browser and with curl. The suite starts a web
 * server for the panel and a customer bob; he logs in with a key, opens the terminal from the menu
 * and types into it. The tests then check who else can reach it, what is cleaned up when he is
 * suspended, and that a terminal can run on another node over SSH. The first test installs
 * shellinabox and the later ones don't, so they rely on its having run.
 */
#include <kit/browser.h>
#include <kit/panel.h>

#include <chrono>
#include <thread>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

const std::string Server = "https://127.0.0.1:1500", Link = "nav a[href*='func=usershell']";

class TerminalTest : public testkit::PanelTest {
 protected:
  // The package is merely offered at first, so that the menu can be seen without it.
  static void SetUpTestSuite() {
    if (!Host({.installed = "openssh-server", .offered = "shellinabox"})) return;
    AddUser("bob", "limit_shell=on");
    InPanel("sbin/webgated 127.0.0.1 1500");
  }

  // Waits until the server answers, then logs bob in with a fresh key. A failed ASSERT ends just
  // this helper, not the test that called it.
  static void Enter(testkit::Browser& browser) {
    ASSERT_TRUE(Soon("curl -ks " + Server + "/panvera"));
    Must("session.newkey username=bob key=0123456789abcdef");
    browser.Open(Server + "/panvera?func=auth&key=0123456789abcdef");
  }

  static testing::AssertionResult Shows(testkit::Browser& browser, const std::string& text) {
    // 1200 tries with 100 ms between them give the console at least two minutes.
    for (int tries = 0; tries < 1200; ++tries, std::this_thread::sleep_for(std::chrono::milliseconds(100)))
      if (browser.Text("#console").find(text) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << browser.Text("body") << InPanel("tail var/webgated.log").text;
  }
};

TEST_F(TerminalTest, IsInTheMenuOnceItIsInstalled) {
  testkit::Browser browser(system());
  Enter(browser);
  EXPECT_FALSE(browser.Has(Link));
  browser.Open(Server + "/panvera?func=usershell");
  EXPECT_THAT(browser.Text("main"), HasSubstr("not installed"));
  Software("+shellinabox");
  // Installing the package must not leave its own service listening on 4200, its default port.
  EXPECT_EQ(InPanel("ss -Hltn sport 4200").text, "");
}

TEST_F(TerminalTest, IsHisAloneAndEndsWithHisSession) {
  testkit::Browser browser(system());
  Enter(browser);
  // The link gets a foreign fragment before it is pressed. The selector looks for a part of the
  // address, so it still matches, and the terminal must open as usual.
  browser.Eval("document.querySelector(\"" + Link + "\").hash = 'javascript:void(0),of_a_stranger'; ''");
  browser.Press(Link);
  ASSERT_TRUE(Shows(browser, "bob@"));
  const std::string address = browser.Eval("location.origin + location.pathname");
  // The address ends in the code and a slash: going back 33 characters and taking 32 leaves the
  // slash out.
  const std::string code = address.substr(address.size() - 33, 32);
  // The file is called panvera.SESSION.1, so the second field between the dots is the session's
  // id.
  const std::string session = InPanel("basename shell/panvera.*.1 | cut -d. -f2 | tr -d '\\n'").text;
  browser.Eval(R"js(const keys = document.getElementById('input');
    keys.value = 'id';
    for (const type of ['keydown', 'keypress', 'keyup']) keys.dispatchEvent(new KeyboardEvent(type, {keyCode: 13, which: 13}));
    '')js");
  // This text comes from the output of id and not from what was typed, so the command has run, and
  // as bob.
  EXPECT_TRUE(Shows(browser, "(bob) gid="));
  EXPECT_TRUE(Soon("grep whoami var/panvera.log", "bob")) << "typing keeps his session alive";
  // Eight characters from the middle are enough to find the code where just a part of it is shown.
  EXPECT_THAT(browser.Text("#console"), Not(HasSubstr(code.substr(8, 8))));
  EXPECT_THAT(InPanel("ps -eww -o args; cat var/*.log").text, AllOf(Not(HasSubstr(code)), Not(HasSubstr(session))));

  // A port would be free for a moment, and whoever takes it then answers him.
  EXPECT_EQ(InPanel("ss -Hltnp | grep shellinaboxd").text, "");
  // The terminal listens on a socket in a folder, and even bob himself must not get at it past the
  // web server.
  EXPECT_NE(InPanel("runuser -u bob -- curl -sS --unix-socket $(ls tmp/shell/*) http://localhost/").code, 0);
  EXPECT_THAT(InPanel("curl -ksi -b panverases5=" + session + " " + address).text,
              AllOf(HasSubstr("Content-Security-Policy: default-src 'self'"),
                    HasSubstr("Cross-Origin-Opener-Policy: same-origin")));

  EXPECT_THAT(InPanel("curl -ksi -H 'Accept: text/html' -H 'Sec-Fetch-Site: cross-site' -b panverases5=" + session + " " +
                      Server + "/panvera?func=usershell")
                  .text,
              AllOf(HasSubstr("You may not do this"), Not(HasSubstr("Location:"))));

  const auto status = [](const std::string& cookie, const std::string& url) {
    return InPanel("curl -ks -o /dev/null -w '%{http_code}' -b panverases5=" + cookie + " " + url).text;
  };
  // Session and code must both fit: with either one wrong the answer is 404.
  EXPECT_EQ(status(session, address), "200");
  EXPECT_EQ(status("0123456789abcdef01234567", address), "404");
  EXPECT_EQ(status(session, Server + "/shell/panvera/1/other/"), "404");

  // A neighbour's site below the panel's domain can set his cookie, too, and must not log him out.
  Must("session.newkey username=bob key=fedcba9876543210");
  // Logging in leaves two cookies with ses5 in their names. Just panverases5 is overwritten, so
  // bob is recognised by the other one.
  EXPECT_THAT(InPanel("curl -ksc jar '" + Server +
                      "/panvera?func=auth&key=fedcba9876543210'; "
                      "sed -i 's/\tpanverases5\t.*/\tpanverases5\tanother/' jar; "
                      "curl -ksb jar '" +
                      Server + "/panvera?func=whoami&out=xml'; grep -c ses5 jar")
                  .text,
              AllOf(HasSubstr("name=\"bob\""), testing::EndsWith("2\n")));

  // A process of his own has the terminal's name, and an administrator's terminal for its input.
  InPanel(
      "(script -qfc 'tty >/tmp/tty; exec sleep 600' /dev/null >/dev/null 2>&1 &); until [ -s /tmp/tty ]; do sleep 0.1; "
      "done; name=panvera." +
      session +
      ".1; own=/tmp/$(echo $name | cut -c-15); cp /bin/sleep $own; chmod 755 $own; "
      "(runuser -u bob -- python3 -c \"import os, sys; os.dup2(os.open(sys.argv[1], os.O_PATH), 0); "
      "os.execv('$own', ['shell/$name', '600'])\" $(tr -d '\\r' </tmp/tty) >/dev/null 2>&1 &)");
  EXPECT_TRUE(Soon("pgrep -u bob -f 'shell/panvera.* 600'"));

  Must("user.suspend elid=bob");
  // The administrator's sleep must live on, although bob's process had that terminal as its input.
  // The -x asks for the whole command line, so bob's own process doesn't match.
  EXPECT_EQ(InPanel("pgrep -fx 'sleep 600'").code, 0);
  // Limiting the states to S and R passes over processes that have ended but are not yet
  // collected.
  EXPECT_TRUE(Soon("! pgrep -u bob && ! pgrep -x shellinaboxd -r S,R && ! ls shell/* && ! ls tmp/shell/*"));
  EXPECT_EQ(status(session, address), "404");
}

TEST_F(TerminalTest, RunsOnAnotherNodeThatIsKnown) {
  // The node is this machine itself, reached by SSH. The first line of m.s.1 names users, address
  // and key; the rest is the script to run, which reads two characters and prints them.
  InPanel(R"sh(mkdir -p /usr/local/axo5/sbin ~/.ssh shell && ln -s $PWD/sbin/getport /usr/local/axo5/sbin/ &&
    ssh-keygen -qN '' -f etc/id && cp etc/id.pub ~/.ssh/authorized_keys && systemctl start ssh
    printf '%s\n' 'root root 192.0.2.1:22 etc/id' '#!/bin/bash' "read -rsp ' ' -n 2 code; echo \"got \$code on \`id -un\`\"; sleep 60" >shell/m.s.1)sh");
  // Cookie s and path m/1 lead to the file m.s.1, and pw is the code handed to the script, which
  // answers "got pw on root".
  const std::string post = "curl -ks -b mses5=s " + Server + "/shell/m/1/pw/ -d 'width=80&height=24'";
  EXPECT_THAT(InPanel(post + " -i").text, HasSubstr(" 500 ")) << "its key isn't known";
  ASSERT_TRUE(Soon("ssh-keyscan 192.0.2.1 >~/.ssh/known_hosts; test -s ~/.ssh/known_hosts"));
  // The first answer carries the terminal's own session id, which later requests must send back.
  ASSERT_TRUE(Soon(post + " | sed -n 's/.*\"session\":\"\\([^\"]*\\)\".*/\\1/p' >/tmp/id; test -s /tmp/id"));
  // What a terminal prints while nobody waits for it any more can be lost.
  EXPECT_TRUE(Soon(post + " -m 20 --data-urlencode session=$(cat /tmp/id)", "got pw on root"));
  // Removing the file must end the terminal, and what was put on the node for it has to go too.
  InPanel("rm shell/m.s.1");
  EXPECT_TRUE(Soon("! pgrep -x shellinaboxd -r S,R && ! ls /usr/local/axo5/shell/*"));
}

}  // namespace
