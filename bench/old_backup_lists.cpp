// The pages of the older backups with 90 backups of 10,000 items each. Once the panel has read them: at most 100 ms a
// page.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

#include "ask.h"

namespace {

using bench::Ask;

// The suite's setup writes the backups once, straight into the panel's folder. Speed then
// registers one benchmark for each entry of Pages, and all of them go through Page.
class OldBackupLists : public testkit::PanelTest {
 public:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    InPanel("echo 'Option EnableOldBackup' >>etc/panvera.conf");
    Restart();
    Must("backup.storages.edit sok=ok type=local path=/srv/kept name=kept");
    // The script makes the text of the 10,000 items once and writes it into each of the 90
    // backups. Its output folders are relative, so it has to run in the panel's folder.
    testkit::WriteFile(testkit::WorkDir() + "/fill.py", R"py(
import os, datetime
items = "".join("<data><type>user</type><name>user%d</name><owner/><partname/><destination>b/user%d</destination>"
                "<size>1048576</size><storages>1</storages><archive>b/user%d.tgz</archive><archiver>tgz</archiver>"
                "<hide>off</hide><available name='user%d' level='user'/></data>\n" % (i, i, i, i) for i in range(10000))
for day in range(90):
    date = datetime.datetime(2026, 1, 1, 3) + datetime.timedelta(day)
    folder = "etc/.panvera-backup/backups/backup_" + date.strftime("%Y-%m-%d_%H-%M-%S")
    os.makedirs(folder)
    with open(folder + "/info", "w") as info:
        info.write("<doc>\n<date>%s</date>\n<parent/>\n<plan>night</plan>\n<plantype>full</plantype>\n<type>full</type>\n"
                   "<cache>\n%s</cache>\n</doc>\n" % (date, items))
)py");
    if (InPanel("python3 " + testkit::WorkDir() + "/fill.py").code) throw std::runtime_error("no backups");
    // Day 89 after 1 January 2026 is 31 March, so this date shows that the panel lists the last
    // backup written.
    EXPECT_THAT(Must("backups"), testing::HasSubstr("2026-03-31"));
  }

  // The first request is not timed: it lets the panel read the backups, and the loop measures what
  // a page costs after that.
  static void Page(benchmark::State& state, const char* query) {
    Ask(query);
    for (auto _ : state) Ask(query);
  }
};

// The elid of KindsOfOne begins with a date the script writes: 1 January at 3:00 plus four days.
const std::pair<const char*, const char*> Pages[] = {
    {"Backups", "func=backups&out=html&p_cnt=50"},
    {"KindsOfOne", "func=backupdata&out=html&elid=2026-01-05_03-00-00%201"},
    {"KindsOfAll", "func=backupdata&out=html"},
};

TEST_F(OldBackupLists, Speed) {
  bench::Reach(system());
  for (const auto& [name, query] : Pages)
    benchmark::RegisterBenchmark(name, OldBackupLists::Page, query)->Unit(benchmark::kMillisecond)->UseRealTime();
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
