/*
 * Checks how long the next reload of PHP is put off after reloads that waited for scripts. The
 * fixture plays a reload without any sleeping, by moving the pid file's modification time.
 */
#include <gtest/gtest.h>
#include <libaxo/axofile.h>
#include <utime.h>
#include <web/php/reload_pace.h>

#include "kit/testkit.h"

namespace {

using std::chrono::seconds;

class ReloadPace : public testing::Test {
 protected:
  /// A reload that waits that long for scripts. Returns for how long the next one is put off.
  seconds After(int wait) {
    pace_.Begun();
    axo_file::Replace(pid_file_, "1");
    // The second value is the modification time: After(10) sets it ten seconds ahead. It has to
    // follow Replace, whose write would reset it.
    const utimbuf end{std::time(nullptr), std::time(nullptr) + wait};
    EXPECT_EQ(utime(pid_file_.c_str(), &end), 0);
    return pace_.Rest();
  }

  void SetUp() override {
    axo_file::Write(pid_file_, "1");
    EXPECT_EQ(pace_.Rest(), seconds(0));
  }

 private:
  const std::string pid_file_ = testkit::WorkDir() + "/pid";
  php::ReloadPace pace_{pid_file_};
};

TEST_F(ReloadPace, NoCustomerKeepsPhpWaitingForHisScripts) {
  EXPECT_EQ(After(10), seconds(0));
  seconds rest(0);
  for (int i = 0; i < 20; ++i) rest = After(10);
  EXPECT_GT(rest, seconds(50));
  EXPECT_LE(rest, seconds(60));
}

TEST_F(ReloadPace, ReloadsThatWaitForNothingAreNeverPutOff) {
  for (int i = 0; i < 100; ++i) ASSERT_EQ(After(0), seconds(0));
}

}  // namespace
