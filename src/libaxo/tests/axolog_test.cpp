/*
 * Drives the log from the outside: rules go into files under etc, modules write lines, and the
 * outcome is read back from var, from stderr or through the level checks. The log is state of the
 * whole process and its files lie in the working directory, so the fixture clears both folders
 * before a test and closes the log after it. Rules take effect when the log is opened or reloaded,
 * so a test has to write them before that. Several tests add threads or forked processes to see
 * that lines stay whole and none is lost.
 */
#include <kit/testkit.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

// The second argument is the group by which GetModulesList filters: "ring" is in "core" so that a
// list for "panel" has something to leave out.
axo_log::Module db("db", "panel"), web("web", "panel"), ring("ring", "core");

// A log with the given rules, in a folder of its own.
class Log : public testing::Test {
 protected:
  // Clears before the test, not after it, so leftovers of a run that crashed can't add rules or
  // lines to this one.
  Log() {
    fs::remove_all("etc");
    fs::remove_all("var");
  }
  ~Log() override { axo_log::Close(); }

  void Rules(const std::string& text) { testkit::WriteFile("etc/debug.conf", text + "\n"); }
  void Open() { axo_log::Init("panvera", axo_log::INFO); }
  static std::string Text() { return testkit::ReadFile("var/panvera.log"); }

  // The highest level that is wanted, -1 when none is.
  static int Max(const axo_log::Module& module) {
    // Climbs as long as the next level passes, so a gap would end the count early. With level 3,
    // Check(0) to Check(3) pass, Check(4) fails and the result is 3.
    int level = -1;
    while (level < axo_log::DEBUG && module.Check(level + 1)) ++level;
    return level;
  }
};

// The folder needn't exist before the first rotation, so a missing one counts as no backups.
// Entries come in no fixed order, which is why the tests only count them.
std::vector<fs::path> Backups() {
  std::vector<fs::path> found;
  if (fs::exists("var/logs")) found.assign(fs::directory_iterator("var/logs"), {});
  return found;
}

TEST_F(Log, IsSilentUntilItIsOpen) {
  EXPECT_EQ(Max(db), -1);
  db.Write(axo_log::INFO, "lost");
  EXPECT_FALSE(axo_log::Has());
  EXPECT_EQ(axo_log::Id(), std::to_string(getpid()));
}

TEST_F(Log, WritesLines) {
  Rules("SET color=off");
  Open();
  const std::string large(10'000, 'x');
  db.Write(axo_log::INFO, "%s %d", "Module loaded", 7);
  db.Write(axo_log::FATAL, "%s", large.c_str());
  axo_log::Close();
  // The day is padded with a blank, hence [ 1-3] for its first character. The brackets hold the
  // process ID and a second number.
  const std::string text = Text(),
                    head = "[A-Z][a-z][a-z] [ 1-3][0-9] [0-9:]* \\[" + std::to_string(getpid()) + ":[0-9]+\\] ";
  // MatchesRegex wants the whole text to match, so this also proves that nothing else was written
  // and that closing adds the "Finished" line.
  EXPECT_THAT(text,
              MatchesRegex(head + "db INFO Module loaded 7\n" + head + "db FATAL x+\n" + head + "log INFO Finished\n"));
  EXPECT_THAT(text, HasSubstr(large + "\n"));
  struct stat info {};
  stat("var/panvera.log", &info);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
}

TEST_F(Log, KeepsWhatAStrangerSentOnOneLine) {
  Rules("SET color=off");
  Open();
  // Each control character becomes one blank: \r\n gives the two after "x", and \033 gives the
  // second one before "[1m". Otherwise a value could start a line that looks like a genuine entry.
  db.Write(axo_log::INFO, "func=%s", "x\r\nDec 27 11:11:11 [1:1] request INFO \033[1m");
  EXPECT_THAT(Text(), EndsWith("db INFO func=x  Dec 27 11:11:11 [1:1] request INFO  [1m\n"));
}

TEST_F(Log, ColorsTheLevelUnlessToldNotTo) {
  Rules("SET color = off");  // blanks belong to the name, so this sets nothing
  Open();
  db.Write(axo_log::INFO, "hello");
  EXPECT_THAT(Text(), EndsWith("db \033[1;32mINFO hello\033[0m\n"));
}

TEST_F(Log, FollowsItsRules) {
  // A rule that names the program beats a plain one even when the plain one comes later:
  // "panvera.db 3" wins over "db 9". Among equals the last match wins, so "db 3" then "db 7" gives
  // 7. A rule for another program or with a false condition is passed over, and a word in place of
  // a number counts as 0.
  const struct {
    const char* rules;
    int db, web;
  } cases[] = {
      {"", 5, 5},
      {"* 9", 9, 9},
      {"panvera.db 3\ndb 9", 3, 5},
      {"other.db 3\n# db 4\n*.db 7 # seven", 7, 5},
      {"db 3\ndb 7", 7, 5},
      {"panvera.* 2\ndb 9", 2, 2},
      {"db -1\nweb word", -1, 0},
      {"db 9 user=root\ndb 4", 4, 5},
      {"db 9 user=root", 9, 5},
      {"db 9 user=bob\nweb 8 user~oo", 5, 8},
      {"db 9 ( user=bob or user=root ) and level~3\nweb 8 user=bob or user=root and level=1", 9, 5},
      // A fault ends the load: the rules before it hold, the usual level doesn't.
      {"db 8\ndb 7 user=bob and\nweb 6 user=root", 8, -1},
  };
  // Conditions are compared with this thread's info: "=" wants the whole value, "~" a part of it,
  // so user~oo matches "root" and level~3 matches "130".
  axo_thread::InitState("rules", "test");
  axo_thread::SetInfo("user", "root");
  axo_thread::SetInfo("level", "130");
  for (const auto& c : cases) {
    Rules(c.rules);
    testing::internal::CaptureStderr();
    Open();
    const std::string complaint = testing::internal::GetCapturedStderr();
    EXPECT_EQ(Max(db), c.db) << c.rules;
    EXPECT_EQ(Max(web), c.web) << c.rules;
    // Only the faulty rules have -1 for web, so that value also tells in which case a complaint is
    // due.
    EXPECT_EQ(!complaint.empty(), c.web == -1) << complaint;
    axo_log::Close();
    EXPECT_THAT(Text(), HasSubstr("Finished"));  // there is a log in any case
  }
}

TEST_F(Log, NamesTheFaultInACondition) {
  // A missing operator and an open bracket both leave more than one value at the end, hence the
  // same message for "a=1 b=2" and "( a=1".
  const std::pair<const char*, const char*> cases[] = {{"a=1 and", "bad and"},       {"a=1 b=2", "too many values"},
                                                       {"( a=1", "too many values"}, {"a=1 )", "bad ')'"},
                                                       {"not a=1", "bad op: not"},   {"or a=1", "bad or"}};
  for (const auto& [condition, fault] : cases) {
    Rules("db 5 " + std::string(condition));
    testing::internal::CaptureStderr();
    Open();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(fault)) << condition;
    axo_log::Close();
  }
}

TEST_F(Log, LetsTheOwnLineWin) {
  testkit::WriteFile("etc/debug.conf.d/a.conf", "SET panvera.max_log_size=200000\nlate 3\n");
  testkit::WriteFile("etc/debug.conf.d/b.txt", "* 9\n");
  // Both files set the size, but the line in a.conf names the program and so wins: 200000, not
  // 10000000. The level stays 5 because b.txt lacks the .conf ending and the unfinished "* 9" is
  // not applied.
  testkit::WriteFile("etc/debug.conf", "SET max_log_size=10000000\n* 9");  // the last line is not finished
  Open();
  EXPECT_EQ(axo_log::MaxLogSize(), 200'000u);
  EXPECT_EQ(Max(db), 5);
  EXPECT_EQ(Max(axo_log::Module("late", "panel")), 3);
  // A size of 7 is below the least one allowed, so 102400 is expected instead.
  testkit::WriteFile("etc/debug.conf.d/a.conf", "SET max_log_size=7\ndb 1\nlater 3\n");
  Rules("");
  axo_log::Reload();
  EXPECT_EQ(axo_log::MaxLogSize(), 102'400u);
  EXPECT_EQ(Max(db), 1);
  EXPECT_EQ(Max(axo_log::Module("later", "panel")), 5);  // it was unknown at the reload
}

TEST_F(Log, GoesToTheFileThatTheEnvironmentNames) {
  setenv("AXO_LOGFILE", "elsewhere/my.log", 1);
  Open();
  axo_log::Close();
  // The variable is used up: it is left empty, not unset, so getenv still returns a string.
  EXPECT_STREQ(getenv("AXO_LOGFILE"), "");
  EXPECT_THAT(testkit::ReadFile("elsewhere/my.log"), HasSubstr("Finished"));

  // No file can be created in /proc, so opening has to complain on stderr, and the write after it
  // must do no harm.
  setenv("AXO_LOGFILE", "/proc/my.log", 1);
  testing::internal::CaptureStderr();
  Open();
  db.Write(axo_log::INFO, "lost");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("AXO_LOGFILE"));
}

TEST_F(Log, KeepsAThreadsOwnLines) {
  Rules("SET color=off");
  Open();
  std::string kept;
  axo_thread::Handle thread([&] {
    axo_log::StartThreadLog();
    const std::string text(200, 'x');
    for (int i = 0; i < 30'000; ++i) db.Write(axo_log::INFO, "%s %d", text.c_str(), i);
    kept = axo_log::GetThreadLog();
  });
  thread.join();
  EXPECT_LE(kept.size(), 4'194'304u);
  EXPECT_GT(kept.size(), 4'000'000u);
  EXPECT_THAT(kept.substr(kept.size() - 100), EndsWith("xx 29999\n"));
  EXPECT_EQ(axo_log::GetThreadLog(), "");
}

TEST_F(Log, WritesAllFromItsOwnThread) {
  Rules("SET storage=thread\nSET color=off");
  Open();
  std::vector<axo_thread::Handle> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([] {
      for (int i = 0; i < 500; ++i) db.Write(axo_log::INFO, "line");
    });
  }
  // All writers must be done before the storage changes, as the count below expects their 4 * 500
  // = 2000 lines ahead of "Finished".
  for (auto& thread : threads) thread.join();
  Rules("SET storage=file\nSET color=off");
  axo_log::Reload();
  axo_log::Close();
  EXPECT_EQ(testkit::Shell("grep -c 'db INFO line$' var/panvera.log").text, "2000\n");
  EXPECT_EQ(testkit::Shell("tail -n1 var/panvera.log | grep -c Finished").text, "1\n");
}

// A program that forks closes the log in the child and opens it anew; the writer's thread stayed behind.
TEST_F(Log, CanBeReopenedInAChildProcess) {
  Rules("SET storage=thread\nSET color=off");
  Open();
  db.Write(axo_log::INFO, "parent");
  const pid_t child = fork();
  if (child == 0) {
    // Should the child hang on a lock or wait for the absent thread, the alarm ends it and the
    // status isn't 0.
    alarm(20);
    db.Write(axo_log::INFO, "child");
    axo_log::Close();
    Rules("SET color=off");  // the thread sanitizer bears no new thread here
    Open();
    db.Write(axo_log::INFO, "again");
    axo_log::Close();
    // Leaves without running destructors or the rest of the tests, which belong to the parent.
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  axo_log::Close();
  // "Finished" comes three times: twice from the child, which closes the log it inherited and the
  // one it reopened, and once from the parent.
  EXPECT_EQ(
      testkit::Shell("grep -oE 'parent|child|again|Finished' var/panvera.log | sort | uniq -c | tr -s ' \\n' ' '").text,
      " 3 Finished 1 again 1 child 1 parent ");
}

// Several processes write the same file while it is rotated again and again.
TEST_F(Log, LosesNoLineInARotation) {
  // The 4500 lines hold at least 150 characters each, 675,000 in all, so files of 102,400 bytes
  // must be rotated several times. Colors are off because their end code would follow the final
  // dot that the checks look for.
  Rules("SET max_log_size=102400\nSET color=off");
  constexpr int Writers = 3, Lines = 1500;
  std::vector<pid_t> children;
  for (int w = 0; w < Writers; ++w) {
    const pid_t child = fork();
    if (child == 0) {
      axo_log::Init("panvera", axo_log::INFO);
      const std::string text(150, static_cast<char>('a' + w));
      for (int i = 0; i < Lines; ++i) db.Write(axo_log::INFO, "%s %d.", text.c_str(), i);
      // The log isn't closed on purpose of the count below: a "Finished" line has no final dot and
      // would be taken for a torn one.
      _exit(0);
    }
    children.push_back(child);
  }
  for (const pid_t child : children) waitpid(child, nullptr, 0);
  EXPECT_GE(Backups().size(), 5u);
  // Letter and number make each line unique, so after sort -u a lost line lowers the count and a
  // doubled one can't make up for it.
  const std::string whole = "cat var/panvera.log var/logs/* | grep -oE ' db INFO (a{150}|b{150}|c{150}) [0-9]+\\.$'";
  EXPECT_EQ(testkit::Shell(whole + " | sort -u | wc -l").text, std::to_string(Writers * Lines) + "\n");
  EXPECT_EQ(testkit::Shell("cat var/panvera.log var/logs/* | grep -vcE '\\.$|^Rotated. Previous file is '").text,
            "0\n");
}

TEST_F(Log, KeepsOnlyItsNewestBackups) {
  // Thirty old backups, seconds 10 to 39. The one oversized line below forces a rotation; 20 are
  // then kept: the new one and 39 down to 21, so 20 is the newest to go. The file of webgated is
  // older still but belongs to another program, which makes 21.
  for (int second = 10; second < 40; ++second)
    testkit::WriteFile("var/logs/panvera.log.2020_01_01_00_00_" + std::to_string(second) + ".0.gz", "");
  testkit::WriteFile("var/logs/webgated.log.2019_01_01_00_00_00.0.gz", "");
  Rules("SET max_log_size=102400\nSET color=off");
  Open();
  db.Write(axo_log::INFO, "%s", std::string(110'000, 'x').c_str());
  EXPECT_EQ(Backups().size(), 21u);
  EXPECT_TRUE(fs::exists("var/logs/panvera.log.2020_01_01_00_00_39.0.gz"));
  EXPECT_FALSE(fs::exists("var/logs/panvera.log.2020_01_01_00_00_20.0.gz"));
}

TEST_F(Log, TellsWhatCanBeLogged) {
  StringList panel, all, programs;
  axo_log::GetModulesList("panel", panel);
  axo_log::GetModulesList(all);
  axo_log::AddBinary("webgated", 5);
  axo_log::GetBinarysList(programs);
  // Other modules linked into the test register too, so the lists may hold more than these names.
  EXPECT_THAT(panel, testing::IsSupersetOf({"db", "web"}));
  EXPECT_THAT(panel, testing::Not(testing::Contains("ring")));
  EXPECT_THAT(all, testing::IsSupersetOf({"db", "libaxo", "ring", "web"}));
  EXPECT_THAT(programs, testing::ElementsAre("webgated"));
}

}  // namespace
