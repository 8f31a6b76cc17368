/*
 * Runs LimitProcessor over a table of backup lists and compares what isn't marked Delete with the
 * expected list. Kept turns the short notation into Backup records, fixes the present at 10 May
 * 2026, 15:00, and writes the survivors back in that notation.
 */
#include <backup/engine/backup_limit.h>
#include <kit/testkit.h>
#include <libaxo/axostr.h>

using namespace backup_engine::backup_limit;

namespace {

// Backups of May 2026 as DAY.HOUR, with "i" behind an incremental one and "f" behind one with a failed item. What stays
// is listed in the same way.
std::string Kept(const char* all, const char* days, const char* weeks, const char* months, bool rewrite) {
  std::list<Backup> backups;
  for (const auto& id : str::Split<StringList>(all, " ")) {
    std::string hour = id;
    // GetWord cuts the day off hour: "04.02i" gives day "04" and leaves "02i", whose first two
    // characters are the hour.
    const std::string day = str::GetWord(hour, '.');
    const int time = dt2ts("2026-05-" + day + " " + hour.substr(0, 2) + ":00:00");
    backups.push_back({id, id.ends_with('i') ? "inc" : "full", time, None, id.ends_with('f')});
  }
  LimitProcessor().Process(dt2ts("2026-05-10 15:00:00"), days, weeks, months, rewrite, backups);
  std::string kept;
  for (const Backup& backup : backups)
    if (backup.action != Delete) str::inpl::Append(kept, backup.id, " ");
  return kept;
}

// In the case with failures one day is to be kept: 08.02 stays as the newest backup without a
// failed item, 10.02f as the newest of all, while 07.02 and 09.02f go.
TEST(BackupLimit, KeepsWhatThePlanSays) {
  const struct {
    const char *all, *days, *weeks, *months;
    bool rewrite;
    const char* kept;
  } cases[] = {
      {"01.02 02.02 03.02", "2", "", "", true, "02.02 03.02"},
      {"10.02 10.09 10.12", "1", "", "", true, "10.12"},
      {"10.02 10.09 10.12", "1", "", "", false, "10.02 10.09 10.12"},
      {"03.02 05.02 09.02", "", "", "1", false, "03.02 09.02"},
      {"03.02 04.02 06.02 10.02", "", "1", "", false, "04.02 10.02"},  // the 3rd and the 10th are Sundays
      {"08.02 09.02 10.02", "0", "", "", true, "10.02"},
      {"08.02 09.02 10.02", "", "", "", false, "08.02 09.02 10.02"},
      {"01.02 02.02i 03.02 04.02i", "", "", "", true, "01.02 03.02 04.02i"},
      {"02.02i 04.02i", "0", "0", "0", true, "02.02i 04.02i"},
      {"07.02 08.02 09.02f 10.02f", "1", "", "", true, "08.02 10.02f"},
      {"", "1", "1", "1", true, ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Kept(c.all, c.days, c.weeks, c.months, c.rewrite), c.kept) << c.all;
}

}  // namespace
