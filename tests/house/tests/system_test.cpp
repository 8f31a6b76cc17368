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
