/*
 * Tests the test kit itself: that its throwaway systems are separate from this machine and from
 * each other, and that a killed test program leaves no traces. The first two tests run commands
 * inside a system and compare the outcome with the host or with a second system. The last one
 * starts its own program again, lets that copy kill itself, and follows the paths it wrote down.
 */
#include "kit/system.h"

#include <signal.h>

#include <filesystem>
#include <sstream>

#include "kit/sweeper.h"

class ThrowawaySystem : public testkit::SystemTest {};

TEST_F(ThrowawaySystem, ChangesLeaveThisMachineAlone) {
  const auto made = system().Run(
      "useradd -m throwawaybob && printf '[Service]\\nExecStart=/bin/sleep 1000\\n' "
      ">/etc/systemd/system/throwaway-trial.service"
      " && systemctl start throwaway-trial && systemctl is-active throwaway-trial && getent passwd throwawaybob");
  EXPECT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, testing::HasSubstr("active\nthrowawaybob:"));

  // The same lookup on the host has to fail, or the user was created here too.
  EXPECT_NE(testkit::Shell("getent passwd throwawaybob").code, 0);
  EXPECT_NE(testkit::Shell("ls /home/throwawaybob /etc/systemd/system/throwaway-trial.service").code, 0);
}

TEST_F(ThrowawaySystem, TwoHaveTheirOwnPackagesAndServices) {
  const testkit::System other({.installed = "vsftpd", .offered = "nsd pure-ftpd"});
  EXPECT_NE(system().Run("which vsftpd").code, 0);
  EXPECT_EQ(other.Run("systemctl is-active vsftpd").text, "inactive\n");
  const auto swapped = other.Run(
      "apt-get -qq update && DEBIAN_FRONTEND=noninteractive apt-get -qq -y --no-install-recommends install pure-ftpd");
  EXPECT_EQ(swapped.code, 0) << swapped.text;

  // Reading from standard input makes wc print the bare number, without a file name.
  const std::string members = "wc -l </sys/fs/cgroup/system.slice/cron.service/cgroup.procs";
  EXPECT_EQ(system().Run(members).text, "1\n");
  // A transient unit has no lasting unit file, so it is gone after the restart, while installed
  // services come back.
  other.Run("systemd-run --unit=passing sleep 1000");
  other.Reboot();
  EXPECT_EQ(other.Run("systemctl is-active cron pure-ftpd passing").text, "active\nactive\ninactive\n");
}

TEST(TestProgram, LeavesNothingBehindWhenItIsKilled) {
  // Only the second run, started below with KILLED_TEST set, comes in here. It notes its
  // directory, its control group and a detached process.
  if (const char* note = getenv("KILLED_TEST")) {  // this program once more
    testkit::WriteFile(note, testkit::WorkDir() + "\n" + testkit::ControlGroup() + "\n" +
                                 testkit::Shell("setsid sleep 1000 >/dev/null 2>&1 & echo /proc/$!").text);
    // SIGKILL can't be caught, so no destructor or exit handler gets to clean up.
    raise(SIGKILL);
  }
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  // With exec the program takes the shell's place, so its death by signal 9 shows as 128 + 9 =
  // 137.
  EXPECT_EQ(testkit::Shell("KILLED_TEST=$PWD/note exec " + self + " --gtest_filter=TestProgram.*").code, 128 + SIGKILL);
  std::istringstream traces(testkit::ReadFile("note"));
  // Each path gets up to 30 seconds to vanish, and an empty line passes at once. When the time is
  // up, timeout returns a nonzero code.
  for (std::string path; std::getline(traces, path);)
    EXPECT_EQ(testkit::Shell("timeout 30 sh -c 'while [ -n \"$0\" ] && [ -e \"$0\" ]; do sleep 0.1; done' " +
                             testkit::Quote(path))
                  .code,
              0)
        << path << " is still there";
}
