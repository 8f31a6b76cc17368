/*
 * Hands made-up times to the profiler instead of using the clock, so that its sums can be compared
 * exactly. Further cases look at the reports it writes under var and at the text form of its
 * figures, with entries separated by tabs.
 */
#include <libaxo/axofile.h>
#include <libaxo/axoprofiler.h>

#include "kit/testkit.h"

using axo_profiler::Task;
using axo_profiler::Usage;

TEST(Profiler, OnlyTheInnermostStepGathersTime) {
  Task outer("db"), inner("execute");
  const timeval at[] = {{100, 900000}, {101, 100000}, {103, 0}, {104, 0}};
  outer.RealResume(&at[0]);
  inner.RealResume(&at[1]);
  inner.RealResume(&at[2]);  // runs already
  inner.RealSuspend(&at[2]);
  outer.RealSuspend(&at[3]);
  // The outer task runs from 100.9 to 104.0, 3.1 seconds in all. The inner one takes 1.9 of them,
  // which leaves 1.2 as its own share, the second figure.
  const std::string line = axo_profiler::Str({{"in", inner.Time()}, {"out", outer.Time()}});
  EXPECT_EQ(line, "in:1900000:1900000\tout:3100000:1200000");
}

TEST(Profiler, ReportsLocksThatTookTooLong) {
  axo_file::MkDir("var");
  axo_profiler::SetMaxUsageTime(1000000);
  for (const char* name : {"lock", "db"}) {
    // Exactly one second does not exceed the limit, 1.5 does. Only "lock" gets a report; "db" has
    // none for the same times.
    for (const long end : {1000000, 1500000}) {
      Task task(name);
      const timeval from{100, 0}, to{100 + end / 1000000, end % 1000000};
      task.RealResume(&from);
      task.RealSuspend(&to);
    }
  }
  // The limit is shared by the whole process, so it is cleared for the tests that follow.
  axo_profiler::SetMaxUsageTime(0);
  EXPECT_FALSE(axo_file::Exists("var/long_db.log"));
  const std::string report = testkit::ReadFile("var/long_lock.log");
  EXPECT_THAT(report, testing::MatchesRegex("(....-..-.. ..:..:.. 1.5000 .* \\[\\*0x[0-9a-f]+\\]\n)+=+\n"));
}

TEST(Profiler, StatisticsTravelAsText) {
  Usage usage{{"old", {{1, 0}, {2, 0}}}};
  // The last two fields are the figures, so a name may contain colons. An entry without figures
  // counts as zeros under an empty name, and "old" is replaced, not added to.
  axo_profiler::ParseLine("x:y:3:4\tnothing\told:600000:0", usage);
  EXPECT_EQ(axo_profiler::Str(usage), ":0:0\told:600000:0\tx:y:3:4");
  // Here figures are added: 600000 + 600000 microseconds carry over into a full second.
  axo_profiler::AddUsageStat(usage, {{"old", {{0, 600000}, {0, 0}}}, {"new", {{0, 0}, {0, 7}}}});
  EXPECT_EQ(axo_profiler::Str(usage), ":0:0\tnew:0:7\told:1200000:0\tx:y:3:4");
}
