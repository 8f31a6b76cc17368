#pragma once
#include <string>

#include "kit/system.h"

namespace testkit {

/// Tests of the real panel. It manages the server as root, so it runs in a system that vanishes: a new installation, in
/// which nobody but root has an account.
///
///   class UserTest : public testkit::PanelTest {};
///   TEST_F(UserTest, ...) { EXPECT_EQ(Call("user.edit sok=ok name=bob passwd=secret1").code, 0); }
///
/// Whatever the tests of a file do stays for the next one.
class PanelTest : public SystemTest {
 protected:
  static void SetUpTestSuite();

  /// Calls a function as root, and returns what `axoctl` prints. An error gives code 1. The request is read by a shell:
  /// "user.edit elid=bob"; "user.edit elid=bob su=ann" calls as another user, and "-o xml user" gives a document.
  static Output Call(const std::string& request);

  /// Runs a line of shell in the installation, which no other test sees.
  static Output InPanel(const std::string& line);

  /// Lays a module that was built for tests, build/tests/lib/NAME.so, into the installation. The next core loads it.
  static void AddModule(const std::string& name);

  /// Root's password in there.
  static constexpr char RootPassword[] = "root-secret";

  /// Ends the core and starts it again; what fails in there is an error of the test.
  static void Restart();
};

}  // namespace testkit
