/*
 * Checks commands that run in the background some time after they were asked for. ExecuteLater
 * queues a command at once and ExecuteOnCommit only when the transaction is committed. The
 * commands append lines to files, and Lines waits for them, since the calls themselves return
 * immediately.
 */
#include <libaxo/axolog.h>
#include <tvoapi/execute.h>

#include <chrono>
#include <thread>

#include "panelkit.h"

using Clock = std::chrono::steady_clock;

namespace {

/// The file's text once it has that many lines, or after ten seconds.
std::string Lines(const std::string& path, long count) {
  std::string text;
  for (const auto end = Clock::now() + std::chrono::seconds(10); Clock::now() < end;) {
    text = std::filesystem::exists(path) ? testkit::ReadFile(path) : "";
    if (std::count(text.begin(), text.end(), '\n') >= count) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return text;
}

}  // namespace

TEST(ExecuteLater, RunsWhatWasAskedForManyTimesOnce) {
  EXPECT_THROW(tvo_api::ExecuteLater("true"), axo_err::AssertError) << "before the module is there";
  panelkit::StartFramework();
  const auto began = Clock::now();
  // Equal commands that are still waiting become one, so a hundred requests write a single line.
  for (int i = 0; i < 100; ++i) tvo_api::ExecuteLater("echo reload >>done");
  tvo_api::ExecuteLater("echo failed >&2; exit 3");
  tvo_api::ExecuteOnCommit("echo dropped >>done");
  axo_job::Rollback();
  tvo_api::ExecuteOnCommit("echo last >>done");
  EXPECT_LT(Clock::now() - began, std::chrono::milliseconds(500)) << "nobody waits";
  panelkit::Commit();
  // The rollback drops only what waited for the commit, not the reload. The command that ends with
  // 3 doesn't keep later ones from running.
  EXPECT_EQ(Lines("done", 2), "reload\nlast\n");
  EXPECT_GE(Clock::now() - began, std::chrono::milliseconds(900)) << "later ones would come too late for this run";

  tvo_api::ExecuteLater("sleep 1; echo slow >>done");
  Lines("done", 3);
  // The first reload has long run, so the same text counts as a new request and runs again.
  tvo_api::ExecuteLater("echo reload >>done");
  EXPECT_EQ(Lines("done", 4), "reload\nlast\nslow\nreload\n");
}

TEST(ExecuteLater, DoesNotWaitForEverForACommandThatKeepsComing) {
  panelkit::StartFramework();
  const auto began = Clock::now();
  // If each new request put the start off again, the command wouldn't run while they come every
  // 100 ms. The loop gives up after eight seconds, so that a failure ends too.
  while (!std::filesystem::exists("again") && Clock::now() - began < std::chrono::seconds(8)) {
    tvo_api::ExecuteLater("echo >>again");
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  EXPECT_LT(Clock::now() - began, std::chrono::seconds(5));
}

TEST(ExecuteLater, LosesNothingWhenThePanelEnds) {
  panelkit::StartFramework();
  tvo_api::ExecuteLater("sleep 1; echo first >>left");
  tvo_api::ExecuteLater("echo last >>left");
  const auto began = Clock::now();
  tvo_api::DeinitCoreModules();
  // The first command alone sleeps for a second, so the shutdown can't have waited for it. Both
  // still run afterwards, in their order.
  EXPECT_LT(Clock::now() - began, std::chrono::milliseconds(900)) << "nor does its end wait";
  EXPECT_EQ(Lines("left", 2), "first\nlast\n");
}
