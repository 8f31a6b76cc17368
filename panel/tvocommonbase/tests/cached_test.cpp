/*
 * Tests what the cache files, the renewal marks and stoppable threads do with a transaction. A
 * change is seen by its own thread at once, by other threads and in the file after the commit, and
 * by nobody after a rollback. The helpers make a new cache object for each question, so nothing
 * depends on one object's life.
 */
#include <kit/testkit.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <tvoapi/tvoapi.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/safethread.h>

#include <thread>

using cached::MemFileCache;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

std::string Data(const std::string& path, const std::string& key) {
  // Stays if the key is missing, which tells that apart from an empty value.
  std::string data = "(none)";
  MemFileCache(path).GetData(key, data);
  return data;
}

// What another thread sees.
std::string Elsewhere(const std::string& path, const std::string& key) {
  std::string data;
  std::thread([&] { data = Data(path, key); }).join();
  return data;
}

TEST(MemFileCache, ChangesWithTheTransaction) {
  // A line has a key, a time and a value, which may contain tabs or be missing. The broken and the
  // empty line are gone after the next commit.
  WriteFile("var/a.res", "old\t100\tkept\twith tab\nbroken\n\nplain\t200");
  MemFileCache("var/a.res").SetData("new", "1");
  EXPECT_EQ(Data("var/a.res", "new"), "1");
  EXPECT_EQ(Elsewhere("var/a.res", "new"), "(none)");
  axo_job::Rollback();
  EXPECT_EQ(Data("var/a.res", "new"), "(none)");

  {
    // The object ends before the commit, so its changes must outlive it.
    MemFileCache cache("var/a.res");
    cache.SetData("new", "2");
    cache.RemoveData("plain");
  }
  axo_job::Commit();
  EXPECT_EQ(Elsewhere("var/a.res", "new"), "2");
  EXPECT_EQ(Elsewhere("var/a.res", "plain"), "(none)");
  EXPECT_THAT(ReadFile("var/a.res"), testing::MatchesRegex("new\t[0-9]+\t2\nold\t100\tkept\twith tab"));

  MemFileCache("var/a.res").RemoveData("new");
  MemFileCache("var/a.res").SetData("new", "3");  // the last word counts
  axo_job::Commit();
  EXPECT_EQ(Data("var/a.res", "new"), "3");
}

TEST(MemFileCache, KeepsWhatWasWrittenToAFileThatNobodyHasRead) {
  WriteFile("var/b.res", "old\t100");
  MemFileCache("var/b.res").SetData("new", "");
  axo_job::Commit();
  // The line that was there is merged in, and an empty value is written without a tab behind the
  // time.
  EXPECT_THAT(ReadFile("var/b.res"), testing::MatchesRegex("new\t[0-9]+\nold\t100"));
  MemFileCache aborted("var/b.res");
  aborted.SetData("x", "y");
  aborted.Abort();
  EXPECT_EQ(Data("var/b.res", "x"), "(none)");
}

TEST(IsInvalid, AsksForARenewalOnceInAPeriod) {
  tvo_api::SetAxoName("panvera");
  const std::string file = "var/.tvocache/panvera.cached.res";
  const long now = time(nullptr);
  // The period of 2 lies between these ages: 100 seconds is fresh, 130 is stale. A time in the
  // future counts as stale, or a clock set back would stop renewals.
  WriteFile(file, "fresh\t" + std::to_string(now - 100) + "\nfuture\t" + std::to_string(now + 3600) + "\nstale\t" +
                      std::to_string(now - 130));
  const std::pair<const char*, bool> cases[] = {{"fresh", false}, {"stale", true}, {"future", true}, {"unknown", true}};
  for (const auto& [key, invalid] : cases) {
    EXPECT_EQ(cached::IsInvalid(key, 2), invalid) << key;
    // The first question has taken on the renewal, so the second gets a no even for a stale key.
    EXPECT_FALSE(cached::IsInvalid(key, 2)) << key;
  }
  axo_job::Rollback();
  EXPECT_TRUE(cached::IsInvalid("stale", 2)) << "the renewal failed";
}

TEST(SafeThread, TakesBackWhatItHasChangedWhenItIsStopped) {
  struct Long : axo_thread::SafeThread {
    void Process() override {
      new axo_job::CreateFile("half", "done");
      // Outlasts the wait below, so the thread is stopped after it has made the file and before it
      // could end normally.
      axo_proc::Sleep(60'000);
    }
  };
  axo_thread::List threads(0, 10);
  threads.Start("long", Long());
  threads.WaitAll(1);
  EXPECT_FALSE(axo_file::Exists("half"));
}

}  // namespace
