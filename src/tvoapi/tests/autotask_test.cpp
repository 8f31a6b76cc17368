/*
 * Checks how the lines of a crontab are read and edited, first on plain strings and then through
 * the crontab command. CronCommand keeps hold of the string it is given: Next walks from entry to
 * entry, Str writes the current one in a uniform shape, and Delete and SwitchWithAll change the
 * string itself. Schedule and Remove only collect wishes, which axo_job::Commit carries out in the
 * table and axo_job::Rollback drops. The CrontabTest cases work on crontab.txt in the work
 * directory, with calls of the command noted in crontab.log, while RootsCrontab uses the table of
 * the real program.
 */
#include <kit/system.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <tvoapi/autotask.h>
#include <tvoapi/autotask/command.h>
#include <tvoapi/autotask/crontab.h>
#include <tvoapi/stdconfig.h>

#include "panelkit.h"

using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;
using namespace tvo_api;

// SetTime takes five fields or one @ word. Words behind the fifth field do no harm, but behind an
// @ word they do: "1 2 3 4 5 more words" passes and "@daily x" doesn't.
TEST(CronTime, AcceptsWhatCronUnderstands) {
  std::string text;
  task::CronCommand entry(text);
  // Weekdays go from 0 to 7, names have three letters in either case, and a step may exceed its
  // range, as 90 does for minutes.
  for (const char* good : {"* * * * *", "*/5 1-5 1-5/2 jan Mon", "0,30 7 31 12 7", "59 23 1 1 0", "@daily", "@midnight",
                           "0 9 * jan,JUL-sep/2 mon-fri", "*/90 * * * *", "1 2 3 4 5 more words"})
    EXPECT_TRUE(entry.SetTime(good)) << good;
  // A step needs a star or a range before it, so 5/2 fails, and it can't be 0. Ranges don't run
  // backwards, lists have no empty members, and a name counts only in the fields of months and
  // weekdays.
  for (const char* bad : {"", "61 * * * *", "*/0 * * * *", "* 5-1 * * *", "* * 0 * *", "* * * jan,13 *",
                          "* * * * monday", "5/2 * * * *", "* * * * 8", "*-5 * * * *", "jan * * * *", "* * * *",
                          "@daily x", "@sometimes", ", * * * *", "1, * * * *", "-1 * * * *"})
    EXPECT_FALSE(entry.SetTime(bad)) << bad;
}

TEST(CronCommand, FindsEntriesAmongOtherLines) {
  std::string text =
      "# a comment of the administrator\n"
      "## of nothing\n"
      "## Backup\n\nMAILTO=root\n"
      "0  3 * *   *\t/bin/backup  now\n"
      "### 0 4 * * *\t/bin/off\n"
      "### no entry, but words\n"
      "@reboot\n@reboot /bin/boot\n"
      " 1 1 1 1 1 /bin/indented\n"
      "5;='x' *x 1-2; */5. 1,2;,x /bin/odd\n"
      "* * * * *";
  task::CronCommand entry(text);
  std::string found;
  while (entry.Next()) found += "[" + entry.Str() + "]";
  // A line with ## describes the next entry, even across a blank line or a variable, and a later
  // one replaces an earlier one. Three # before a valid time mean an entry that is switched off.
  // Spaces in the time shrink to one while the command keeps its own, and junk behind the valid
  // part of a field goes, so 1-2; becomes 1-2. A bare @reboot is no entry, but five fields without
  // a command are.
  EXPECT_EQ(found,
            "[## Backup\n0 3 * * *\t/bin/backup  now\n]"
            "[### 0 4 * * *\t/bin/off\n]"
            "[@reboot\t/bin/boot\n]"
            "[1 1 1 1 1\t/bin/indented\n]"
            "[5 * 1-2 */5 1,2\t/bin/odd\n]"
            "[* * * * *\t\n]");

  // First goes back to the start after the walk has reached the end. Delete then takes the whole
  // stretch from "## Backup" to the command, so the line that was switched off follows "## of
  // nothing" directly.
  EXPECT_TRUE(entry.First());
  entry.Delete();
  EXPECT_TRUE(str::StartsWith(text, "# a comment of the administrator\n## of nothing\n### 0 4")) << text;
}

TEST(CronCommand, APercentSignDoesntEndTheCommand) {
  for (const std::string written : {"date +\\%F", "printf '\\\\\\%'"}) {
    std::string text = "* * * * *\t" + written + "\n";
    task::CronCommand entry(text);
    ASSERT_TRUE(entry.Next());
    // A bare percent sign ends the command for cron, so the table has a backslash before it.
    // Reading takes that one away: date +\%F becomes date +%F. The printf line has three
    // backslashes, and one of them still stands before the sign afterwards.
    EXPECT_EQ(entry.command.find("\\%") == std::string::npos, written[0] == 'd') << entry.command;
    EXPECT_EQ(entry.Str(), text);
  }
  std::string text;
  task::CronCommand entry(text);
  // A command that is set directly holds the plain percent sign; Str adds the backslash.
  entry.command = "curl -w '%{http_code}'";
  EXPECT_TRUE(str::EndsWith(entry.Str(), "\tcurl -w '\\%{http_code}'\n")) << entry.Str();
}

// cron makes one backslash of two.
TEST(CronCommand, AnEscapedFileNameDoesntEndTheCommand) {
  std::string text;
  task::CronCommand entry(text);
  entry.SetTime("* * * * *");
  const std::string command = "scan " + axo_proc::Escape("a\\;") + " 'C:\\\\x' \\";
  entry.command = command;
  // Only backslashes in pairs are doubled. The escaped name has three before its semicolon: the
  // first two become four and the third stays, which makes five. The two in C:\\x become four, and
  // the single one at the end stays single.
  EXPECT_EQ(entry.Str(), "* * * * *\tscan a\\\\\\\\\\; 'C:\\\\\\\\x' \\\n");
  text = entry.Str();
  task::CronCommand read(text);
  ASSERT_TRUE(read.Next());
  EXPECT_EQ(read.command, command);
}

TEST(CronCommand, StaysOffWhenAllAreSwitchedOnAgain) {
  const std::string before = "1 1 * * *  /bin/on\n### 2 2 * * * /bin/off\n";
  std::string text = before;
  // Each call walks the text from its start with a new CronCommand, which rewrites entries while
  // it goes on to the next.
  const auto all = [&text](bool on) {
    for (task::CronCommand entry(text); entry.Next();) entry.SwitchWithAll(on);
  };
  all(false);
  task::CronCommand entry(text);
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(entry.Next() && entry.disabled) << text;
  all(true);
  // The entry that was off before has to be told from the one that all(false) switched off, or
  // all(true) would start it too. The text comes back exactly, with the two spaces behind the
  // first time.
  EXPECT_EQ(text, before);
}

class CrontabTest : public testing::Test {
 protected:
  // The tests share one work directory, so each starts without the tables and logs of the last. A
  // wrapper left in sbin would change the commands that the next test expects.
  CrontabTest() {
    axo_file::MkDir("tmp");
    axo_file::MkDir("etc");
    SetAxoName("panvera");
    Shell("rm -rf crontab.* sbin/cron-panvera");
  }
  const std::string home = testkit::WorkDir();
  const std::string job = home + "/sbin/job -v";
};

TEST_F(CrontabTest, ChangesOnlyThePanelsEntriesAndOnlyAtTheCommit) {
  // The last line has no line end. The commit has to add one, or the first new line would be glued
  // to this command.
  const std::string foreign = "MAILTO=\"\"\n#  odd   spacing\t\n5  4 * * *   /usr/bin/other  >/dev/null 2>&1";
  WriteFile("crontab.txt", foreign);
  task::Schedule(job, "*/5 * * * *", "Job");
  // The same command is already waiting, so this second time is ignored. The next two are dropped
  // as well: 61 is no minute, and a line break in a command would smuggle a second entry into the
  // table.
  task::Schedule(job, "1 1 * * *", "Another time of the same");
  task::Schedule(home + "/sbin/never", "61 * * * *", "Bad");
  task::Schedule("x\n* * * * * root", "* * * * *", "Two lines");
  EXPECT_FALSE(task::Exists(job));
  axo_job::Commit();
  const std::string with_job = foreign + "\n## Job\n*/5 * * * *\t" + job + " >/dev/null 2>&1\n";
  EXPECT_EQ(ReadFile("crontab.txt"), with_job);
  EXPECT_EQ(task::GetSchedule(job + "  "), "*/5 * * * *");

  task::Remove(job);
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("crontab.txt"), with_job);

  // Both wishes go into one commit, in this order. Without the removal the old entry would count
  // as present and keep its time and description.
  task::Remove(job);
  task::Schedule(job, "@daily", "New");
  axo_job::Commit();
  EXPECT_EQ(ReadFile("crontab.txt"), foreign + "\n## New\n@daily\t" + job + " >/dev/null 2>&1\n");
  task::Remove(job);
  axo_job::Commit();
  EXPECT_EQ(ReadFile("crontab.txt"), foreign + "\n");
  EXPECT_EQ(task::GetSchedule(job), "");
}

TEST_F(CrontabTest, KeepsWhatTheAdministratorChanged) {
  // The entry is switched off and has another time and description, yet its command matches. That
  // is enough for Schedule to leave it as it is.
  const std::string changed = "## Mine now\n### 7 7 * * 1\t" + job + " >/dev/null 2>&1\n";
  WriteFile("crontab.txt", changed);
  WriteFile("crontab.log", "");
  for (int start = 0; start < 3; ++start) {
    task::Schedule(job, "*/5 * * * *", "Job");
    axo_job::Commit();
  }
  EXPECT_EQ(ReadFile("crontab.txt"), changed);
  // Each commit reads the table once and doesn't write it back when nothing has changed.
  EXPECT_EQ(ReadFile("crontab.log"), "crontab -l\ncrontab -l\ncrontab -l\n") << "nothing to write";
}

TEST_F(CrontabTest, CallsThroughTheWrapperOnceItIsThere) {
  const std::string arguments = " --url=http://host//x";
  const std::string wrapped = home + "/sbin/cron-panvera sbin/job -v" + arguments + " >/dev/null 2>&1\n";
  WriteFile("crontab.txt", "## Job\nPATH=/bin\n1 1 * * *\t" + job + arguments + " >/dev/null 2>&1\n");
  // An empty file will do, since only its presence counts.
  WriteFile("sbin/cron-panvera", "");
  for (int start = 0; start < 2; ++start) {
    task::Schedule(job + arguments, "* * * * *", "Job");
    axo_job::Commit();
    // The path below the home directory becomes an argument of the wrapper, while the old time and
    // the // in the arguments stay. The second round finds the entry in its new form and doesn't
    // wrap it again.
    EXPECT_EQ(ReadFile("crontab.txt"), "## Job\nPATH=/bin\n1 1 * * *\t" + wrapped);
  }
  // Without a description no ## line is written.
  task::Schedule(home + "/sbin/new", "@hourly", "");
  axo_job::Commit();
  EXPECT_EQ(ReadFile("crontab.txt"), "## Job\nPATH=/bin\n1 1 * * *\t" + wrapped + "@hourly\t" + home +
                                         "/sbin/cron-panvera sbin/new >/dev/null 2>&1\n");
}

TEST_F(CrontabTest, WritesNothingWhenTheCrontabCannotBeRead) {
  WriteFile("crontab.txt", "1 1 * * *\t/bin/precious\n");
  // The copy is needed because setenv may change the text that getenv points to.
  const std::string path = getenv("PATH");
  setenv("PATH", (home + "/broken:" + path).c_str(), 1);
  for (const char* failure :
       {"exit 1", "echo 'crontab: disk error' >&2; exit 1", "kill -9 $$", "head -c9 crontab.txt; exit 2"}) {
    // Called without -l, the script stores its input in crontab.txt, so a write after a failed
    // read would show. If a failure passed for an empty table, the job would replace the precious
    // entry. The last variant prints nine bytes before it fails, which mustn't pass for the whole
    // table.
    WriteFile("broken/crontab", "#!/bin/sh\n[ $1 = -l ] || { cat >crontab.txt; exit; }\n" + std::string(failure));
    Shell("chmod +x broken/crontab");
    task::Schedule(job, "* * * * *", "Job");
    axo_job::Commit();
    EXPECT_EQ(ReadFile("crontab.txt"), "1 1 * * *\t/bin/precious\n") << failure;
  }
  setenv("PATH", path.c_str(), 1);
}

TEST_F(CrontabTest, LeavesEntriesAloneWhenTheAdministratorSaysSo) {
  axo_cf::SetOption("DoNotRestoreTasks", true);
  task::Schedule(job, "* * * * *", "Job");
  axo_job::Commit();
  // The option holds for the whole process, so it is set back before other tests run.
  axo_cf::SetOption("DoNotRestoreTasks", false);
  EXPECT_FALSE(axo_file::Exists("crontab.log"));
}

TEST_F(CrontabTest, CutsATableOfManyMegabytesForGood) {
  const std::string job = "1 1 * * *\t/bin/true\n";
  WriteFile("crontab.txt", job + "#" + std::string(10'000'000, 'x') + "\n2 2 * * *\t/bin/hidden\n");
  const auto table = task::ReadCrontab();
  EXPECT_EQ(table.status, 0) << table.errors;
  // Reading already shortens the stored table. The cut falls at the end of a line, so no piece of
  // the long comment is left, and the entry behind it is gone too.
  EXPECT_EQ(table.text, job);
  EXPECT_EQ(ReadFile("crontab.txt"), job) << "what no page shows doesn't run";
}

// The real program, in a system of its own, which runs this test again.
TEST(RootsCrontab, KeepsForeignLinesThroughManyStarts) {
  // The outer run only starts this program again inside the separate system and checks its exit
  // code. TEST_INSIDE leads the inner run past this block to the real checks.
  if (!getenv("TEST_INSIDE")) {
    if (const auto obstacle = testkit::System::Obstacle(); !obstacle.empty()) GTEST_SKIP() << obstacle;
    const std::string self = testkit::Quote(axo_file::RealPath("/proc/self/exe"));
    const auto inside = testkit::System().Run("TEST_INSIDE=1 " + self + " --gtest_filter=RootsCrontab.*");
    EXPECT_EQ(inside.code, 0) << inside.text;
    return;
  }
  axo_file::MkDir("tmp");
  SetAxoName("panvera");
  const std::string foreign = "# mine\nMAILTO=\"\"\n\n5  4 * * *   echo  'a  b' % c\n   # indented\n";
  const std::string job = testkit::WorkDir() + "/sbin/job";
  task::Schedule(job, "* * * * *", "First of all");
  axo_job::Commit();
  EXPECT_EQ(task::GetSchedule(job), "* * * * *") << "there was no crontab";

  WriteFile("table", foreign);
  ASSERT_EQ(Shell("crontab table").code, 0);
  for (int start = 0; start < 100; ++start) {
    // Every tenth start removes the entry and adds it again, the others find it in place. After a
    // hundred there must still be one entry, below foreign lines that haven't changed by a byte.
    if (start % 10 == 9) task::Remove(job);
    task::Schedule(job, "*/5 * * * *", "Job");
    axo_job::Commit();
  }
  const std::string entry = "## Job\n*/5 * * * *\t" + job + " >/dev/null 2>&1\n";
  EXPECT_EQ(Shell("crontab -l").text, foreign + entry);

  // The program lists these two alike.
  const std::string returns = "6 6 * * * printf '\\r'\r\n";
  WriteFile("table", returns);
  ASSERT_EQ(Shell("crontab table").code, 0);
  task::Schedule(job, "*/5 * * * *", "Job");
  axo_job::Commit();
  // As crontab -l can't tell the two apart, cat takes the place of the editor and prints the table
  // itself.
  EXPECT_EQ(Shell("VISUAL=cat crontab -e 2>/dev/null").text, returns + entry);

  // A server's image can have a table that the program hasn't written.
  const std::string comments = "# one\n#0 3 * * * two\n# three\n# four\n";
  // Writing the file directly goes round the program. All four comments at its head have to
  // survive, also the one that looks like an entry behind a single #.
  WriteFile("/var/spool/cron/crontabs/root", comments);
  task::Schedule(job, "*/5 * * * *", "Job");
  axo_job::Commit();
  EXPECT_EQ(Shell("crontab -l").text, comments + entry);
}
