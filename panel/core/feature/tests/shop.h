#pragma once
#include <kit/panel.h>

/// A panel whose software is that of shop.sh, and whose modules of hosting are those of hosting/.
class ShopTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    const auto made = InPanel("sh " + testkit::Quote(testkit::SourceDir() + "/panel/core/feature/tests/shop.sh"));
    ASSERT_EQ(made.code, 0) << made.text;
    AddModule("feature_hosting");
    Restart();
  }

  /// Waits until no row of the list is busy, and returns the list.
  static std::string Settled() {
    const std::string idle = "list=$(sbin/axoctl -m panvera -o xml feature) && case $list in *'<busy>'*) false; esac";
    // A change that is taken back runs apt many times, which takes minutes on a loaded machine.
    bool ended = false;
    for (int round = 0; round < 6 && !ended; ++round) ended = Soon(idle);
    EXPECT_TRUE(ended) << InPanel("tail -n 30 var/feature.log").text;
    return Call("feature").text;
  }

  /// Sends a feature's form and waits for the task.
  static std::string Send(const std::string& feature, const std::string& fields) {
    Must("feature.edit sok=ok elid=" + feature + " " + fields);
    return Settled();
  }

  /// "7021=ftpa 7080=back": who answers where.
  static std::string Daemons() {
    return InPanel(
               "for p in 7000 7021 7022 7080 7081; do n=$(bash -c \"cat </dev/tcp/127.0.0.1/$p\" 2>/dev/null) &&"
               " echo $p=$n; done | xargs | tr -d '\\n'")
        .text;
  }

  /// The shop's packages that dpkg has in any state but "only the configuration is left".
  static std::string Debs() {
    return InPanel(
               "dpkg-query -W -f '${db:Status-Abbrev}${Package}\\n' $(ls /srv/shop/src) 2>/dev/null |"
               " sed '/^.[nc]/d; s/^ii //' | xargs | tr -d '\\n'")
        .text;
  }

  /// What the modules were asked since the last look.
  static std::string Calls() { return InPanel("cat var/calls 2>/dev/null; rm -f var/calls").text; }
};
