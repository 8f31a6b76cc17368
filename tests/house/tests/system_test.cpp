#include "kit/system.h"

class ThrowawaySystem : public testkit::SystemTest {};

TEST_F(ThrowawaySystem, ChangesLeaveThisMachineAlone) {
  const auto made = system().Run(
      "useradd -m throwawaybob && printf '[Service]\\nExecStart=/bin/sleep 1000\\n' "
      ">/etc/systemd/system/throwaway-trial.service"
      " && systemctl start throwaway-trial && systemctl is-active throwaway-trial && getent passwd throwawaybob");
  EXPECT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, testing::HasSubstr("active\nthrowawaybob:"));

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

  const std::string members = "wc -l </sys/fs/cgroup/system.slice/cron.service/cgroup.procs";
  EXPECT_EQ(system().Run(members).text, "1\n");
  other.Run("systemd-run --unit=passing sleep 1000");
  other.Reboot();
  EXPECT_EQ(other.Run("systemctl is-active cron pure-ftpd passing").text, "active\nactive\ninactive\n");
}
