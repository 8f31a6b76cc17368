#pragma once
#include <string>

#include "kit/testkit.h"

namespace testkit {

/// Debian packages, with blanks between their names. The machine itself never gets them. The first use of a set takes
/// as long as its installation, so tests do well to name the same sets.
struct Packages {
  std::string installed;  // with their services stopped and disabled
  std::string offered;    // apt can install these in there, also some that exclude each other
};

/// A copy of this machine that vanishes with the object: own files (a layer above this machine's), processes, services
/// (systemd is process 1), users and network (loopback only). Everything that changes a server is tried in here.
///
/// A file of tests shares one, since it takes about a second to start:
///
///   class UserTest : public testkit::SystemTest {};
///   TEST_F(UserTest, ...) { EXPECT_EQ(system().Run("useradd bob").code, 0); }
class System {
 public:
  explicit System(const Packages& packages = {});
  ~System();
  System(const System&) = delete;
  System& operator=(const System&) = delete;

  /// Why no such system can be started here; empty when it can.
  static std::string Obstacle();

  /// Runs a line of shell (bash) as root; the test program's folder is the same inside. After so many seconds the shell,
  /// or the line's only program, is ended.
  Output Run(const std::string& line, const std::string& folder = WorkDir(), unsigned seconds = 0) const;

  /// Stops every service that isn't systemd's own, and starts those that are enabled.
  void Reboot() const;

  /// Its process 1 as this machine sees it: what a test needs to enter the system by itself.
  int Pid() const { return pid_; }

 private:
  void Stop();

  std::string group_;  // its control group
  int top_ = -1;
  int pid_ = -1;
  int spaces_ = -1;  // a descriptor of process 1, by which its name spaces are entered
};

/// Tests that share one system; they are skipped where none can be started.
class SystemTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Boot({}); }
  /// For a SetUpTestSuite that wants packages. False where no system can be started.
  static bool Boot(const Packages& packages);
  static void TearDownTestSuite();
  void SetUp() override;
  static System& system();
};

}  // namespace testkit
