#pragma once
#include <string>

#include "kit/system.h"

namespace testkit {

class Browser;

/// Tests of the real panel. It manages the server as root, so it runs in a system that vanishes: a new installation, in
/// which nobody but root has an account.
///
///   class UserTest : public testkit::PanelTest {};
///   TEST_F(UserTest, ...) { EXPECT_EQ(Call("user.edit sok=ok name=bob passwd=secret1").code, 0); }
///
/// Tests of hosting name their daemons' packages, and switch them on as an administrator would:
///
///   static void SetUpTestSuite() {
///     if (!Host({.installed = "vsftpd libpam-pwdfile"})) return;
///     Software("+vsftpd");
///     AddUser("bob");
///   }
///   TEST_F(FtpTest, ...) {
///     Must("ftp.user.edit sok=ok name=files passwd=secret1 su=bob");
///     EXPECT_TRUE(Soon("curl -s ftp://files:secret1@192.0.2.1/", "index.html"));
///   }
///
/// Whatever the tests of a file do stays for the next one.
class PanelTest : public SystemTest {
 protected:
  static void SetUpTestSuite();

  /// For a SetUpTestSuite: the same with packages, and with a network. The server "server.example" has 192.0.2.1 and
  /// 2001:db8::1 on eth0. A line behind "ip netns exec outside" runs on another host, 192.0.2.2 and 2001:db8::2, which
  /// is also the gateway. False where no system can be started.
  static bool Host(const Packages& packages);

  /// Switches packages of "Software" on and off, and waits for the new core: "+nginx -httpd". A name that stands
  /// without its "panvera-pkg-" gets it. Throws what the task has printed when it fails.
  static void Software(const std::string& changes);

  /// A hosting user with the password NAME-secret, and more fields if given.
  static void AddUser(const std::string& name, const std::string& fields = "");

  /// Calls a function as root, and returns what `axoctl` prints. An error gives code 1. The request is read by a shell:
  /// "user.edit elid=bob"; "user.edit elid=bob su=ann" calls as another user, and "-o xml user" gives a document.
  static Output Call(const std::string& request);

  /// The same for a call that has to succeed: an error is thrown, and so ends the test.
  static std::string Must(const std::string& request);

  /// Runs a line of shell again and again until it succeeds and prints that text, for daemons read their files a moment
  /// after a change. Fails with what it printed last.
  static testing::AssertionResult Soon(const std::string& line, const std::string& text = "");

  /// Opens the panel in a browser as that user, the way the address does that ./run prints. Starts the front server
  /// unless it runs.
  static void LogIn(Browser& browser, const std::string& user);
  static inline const std::string PanelUrl = "https://127.0.0.1:1500/panvera";

  /// A line of shell that ends the panel as a crash does. Who asks it while it is still going gets no answer.
  static inline const std::string CrashPanel =
      "{ pid=$(cat var/panvera.pid); kill -9 $pid; tail --pid=$pid -f /dev/null; rm var/panvera.pid; }";

  /// Lets this program ask the core itself, by axo_client, without a process for each request.
  static void ReachCore();

  /// For twenty seconds a user locks what he can read of all that the daemons have written.
  static void LockAll(const std::string& user);

  /// The lines of the core's log that are warnings or worse.
  static std::string Complaints();

  /// Runs a line of shell in the installation, which no other test sees.
  static Output InPanel(const std::string& line);

  /// Lays a module that was built for tests, build/tests/lib/NAME.so, into the installation. The next core loads it.
  static void AddModule(const std::string& name);

  /// Root's password in there.
  static constexpr char RootPassword[] = "root-secret";

  /// Ends the core and starts it again; what fails in there is an error of the test.
  static void Restart();

 private:
  static void Install();
};

}  // namespace testkit
