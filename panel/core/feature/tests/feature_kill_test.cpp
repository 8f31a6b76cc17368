/*
 * Interrupts changes of software with SIGKILL and checks that the server still reaches the state
 * of an undisturbed run. A change is cut off at a random or a chosen moment, and is then taken up
 * again by the same command, a restart of the panel or a call of feature.removed. The tests share
 * one server, so the packages and settings that one leaves are what the next begins with.
 */
#include <chrono>
#include <random>

#include "shop.h"

namespace {

class FeatureKillTest : public ShopTest {
 protected:
  /// Starts the task, and kills it with apt and all else that it has started as soon as the line of shell has ended.
  static void Kill(const std::string& wishes, const std::string& moment) {
    // setsid gives the task a process group of its own, so -$! reaches its children too. The plain
    // $! covers a kill that comes before setsid has made the group.
    InPanel("setsid sbin/feature " + wishes + " >/dev/null 2>&1 & " + moment + "; kill -9 -$! $!; wait");
  }

  // Only the last webreconfigure call counts, because a change that was cut off and repeated makes
  // more calls than one that ran through.
  static std::string State() {
    return Daemons() + "\n" + Debs() + "\n" +
           InPanel(
               "grep -r '' etc/panvera.conf.d | sort; ls /usr/sbin/policy-rc.d* var/feature.unfinished 2>/dev/null;"
               " dpkg --audit; ls /var/lib/dpkg/updates; grep webreconfigure var/calls | tail -n 1")
               .text;
  }
};

TEST_F(FeatureKillTest, EndsInTheSameStateWhenAskedAgain) {
  // Each change undoes the other, so by taking turns every round has real work to do.
  const std::string wishes[] = {"+pkg-ftpa +pkg-front", "+pkg-ftpb -pkg-front"};
  ASSERT_EQ(InPanel("sbin/feature +pkg-lang +pkg-ftpb && echo a.example >var/webdomain").code, 0);
  std::string states[2];
  const auto began = std::chrono::steady_clock::now();
  for (const int way : {0, 1}) {
    ASSERT_EQ(InPanel("sbin/feature " + wishes[way]).code, 0);
    states[way] = State();
  }
  const std::chrono::duration<double> both = std::chrono::steady_clock::now() - began;

  std::random_device random;
  for (int round = 0; round < 10; ++round) {
    const int way = round % 2;
    // Each round kills in its own tenth of an average change. If both took 40 s, round 3 kills
    // between 6 and 8 s.
    const double moment = both.count() / 2 * (round + std::uniform_real_distribution()(random)) / 10;
    Kill(wishes[way], "sleep " + std::to_string(moment));
    const auto again = InPanel("sbin/feature " + wishes[way]);
    Settled();
    ASSERT_EQ(again.code, 0) << "killed after " << moment << " s: " << again.text;
    ASSERT_EQ(State(), states[way]) << "killed after " << moment << " s\n"
                                    << InPanel("tail -n 60 var/feature.log").text;
  }
}

TEST_F(FeatureKillTest, TheNextStartOrCheckGoesOnWithAChangeThatWasCutOff) {
  for (const bool starts : {true, false}) {
    ASSERT_EQ(InPanel("sbin/feature -pkg-front").code, 0);
    // Empties var/calls, or the wait below would find an "initialize" from an earlier change and
    // kill too soon.
    Calls();
    Kill("+pkg-front", "timeout 100 sh -c 'until grep -qs initialize var/calls; do sleep 0.01; done'");
    if (starts)
      Restart();
    else
      Must("feature.removed");
    Settled();
    EXPECT_EQ(Daemons(), "7022=ftpb 7080=front 7081=back");
    EXPECT_THAT(Calls(), testing::EndsWith("webreconfigure.restore [trial_back trial_front]\n"));
  }
}

TEST_F(FeatureKillTest, ANewVersionSetsUpOnceWhatStandsAlready) {
  // The wrong port shows whether the set-up has run: 7022 means that the port was written again,
  // 7099 that the start left it alone.
  const auto port_after_start = [] {
    InPanel("echo 7099 >/etc/ftpb.port");
    Restart();
    Settled();
    return InPanel("cat /etc/ftpb.port").text;
  };
  InPanel("sbin/feature +pkg-ftpb; echo '0 etc/features/common.sh' >var/installed");
  EXPECT_EQ(port_after_start(), "7022\n");
  EXPECT_EQ(port_after_start(), "7099\n");

  InPanel("systemctl disable ftpb; systemctl stop ftpb; echo '1 etc/features/common.sh' >var/installed");
  EXPECT_EQ(port_after_start(), "7022\n");
  EXPECT_THAT(Daemons(), testing::Not(testing::HasSubstr("ftpb"))) << "an administrator has stopped it for good";
  EXPECT_THAT(Call("feature").text, testing::Not(testing::HasSubstr("failed")));
  InPanel("sbin/feature +pkg-ftpb");
  EXPECT_THAT(Daemons(), testing::HasSubstr("ftpb"));
  // Also when it comes while another change is at work.
  InPanel("(flock var/feature.lock sleep 5 &) >/dev/null 2>&1; echo '3 etc/features/common.sh' >var/installed");
  port_after_start();
  // The restart may return before the set-up is done, so its port is not compared. flock -n fails
  // while a change holds the lock, and grep therefore sees only a finished one.
  EXPECT_TRUE(Soon("flock -n var/feature.lock grep -x 7022 /etc/ftpb.port"));

  // Nobody waits for it: he has long been told that the panel is ready.
  InPanel("sed -i '2i [ ! -e /run/refuse ] || exit 1' etc/features/pkg-ftpb.sh; touch /run/refuse");
  InPanel("echo '2 etc/features/common.sh' >var/installed");
  port_after_start();
  const std::string told = "sbin/axoctl -m panvera problems | grep -q 'Second FTP could not be set up'";
  EXPECT_TRUE(Soon(told)) << InPanel("tail -n 30 var/feature.log").text;
  EXPECT_EQ(InPanel("sbin/feature --update").code, 1);
  EXPECT_EQ(InPanel("rm /run/refuse; sbin/feature --update").code, 0);
  EXPECT_NE(InPanel(told).code, 0);
}

TEST_F(FeatureKillTest, APackageThatWasHalfWayGoesOnAsItWas) {
  ASSERT_EQ(InPanel("sbin/feature +pkg-front").code, 0);
  const std::string unreadable = "/var/lib/dpkg/updates/0000";
  EXPECT_EQ(InPanel("head -c 99 /dev/zero >" + unreadable + "; sbin/feature +pkg-back").code, 1);
  InPanel("rm " + unreadable);
  EXPECT_THAT(Daemons(), testing::HasSubstr("front")) << "nobody could tell that it is on";
  // The first word of the status is what was wanted of the package, and it decides the end:
  // "install" is completed, "deinstall" goes on to the removal.
  for (const auto& [status, end] : {std::pair{"install reinstreq half-installed", "installed"},
                                    std::pair{"deinstall ok half-configured", "config-files"}}) {
    InPanel("sed -i '/^Package: front$/,/^$/s/^Status: .*/Status: " + std::string(status) + "/' /var/lib/dpkg/status");
    EXPECT_THAT(InPanel("dpkg --audit").text, testing::HasSubstr("front"));
    const auto done = InPanel("sbin/pkgapt.sh");
    EXPECT_EQ(InPanel("dpkg --audit").text, "") << done.text;
    EXPECT_THAT(InPanel("dpkg-query -W -f '${db:Status-Status}' front").text, testing::StartsWith(end)) << done.text;
  }
}

// After a kill its package's own script may not run again to stop it.
TEST_F(FeatureKillTest, ADaemonWithOnlyAnInitScriptIsDownOnceItIsSwitchedOff) {
  ASSERT_EQ(InPanel("sbin/feature +pkg-ftpb && etc/features/pkg-ftpb.sh off").code, 0);
  EXPECT_THAT(Daemons(), testing::Not(testing::HasSubstr("ftpb")));
}

}  // namespace
