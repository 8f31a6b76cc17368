// What the daily picture of the server tells of its backups.
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvocommonbase/specstat.h>

#include <cstdint>

#include "pieces.h"

namespace tvopriv_action_backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

// Running totals of one group of backups: each counted row raises all three figures together.
struct Sum {
  void Add(std::int64_t more_size, std::int64_t more_duration) {
    ++count;
    size += more_size;
    duration += more_duration;
  }
  std::int64_t count = 0, size = 0, duration = 0;
};

// For dated lists `all` is the sum of `full` and `increment`; for "custom" only `all` is filled.
struct BackupStatCounter {
  Sum all, full, increment;
};

class BackupSpecStatEvent : public specstat::EventSpecStat {
 public:
  BackupSpecStatEvent() : EventSpecStat("backup") {}

  void Collect(specstat::StatRawData& data) const override {
    try {
      BackupStatCounter dates;
      for (const auto& key : tvo_api::InternalCall("backup2.superlist", "out=xml").GetNodes("/doc/elem/keydate")) {
        if (key.Str() != "custom") {
          ProcessList(key.Str(), dates);
          continue;
        }
        // Counted apart from the dates and written at once, so these backups never enter the
        // "bydate" totals.
        BackupStatCounter custom;
        ProcessList("custom", custom);
        Add(data, "custom", {{"", custom.all}});
      }
      // Written once after the loop, with zeros if there was no dated list.
      Add(data, "bydate", {{"total_", dates.all}, {"full_", dates.full}, {"increment_", dates.increment}});
    } catch (const std::exception& error) {
      // A failed call ends the collecting here, without "bydate"; a "custom" record added before
      // it stays in `data`.
      AXO_DEBUG(logger, "Failed to collect config stat. Error: %s", error.what());
    }
  }

 private:
  static void ProcessList(const std::string& backup, BackupStatCounter& counter) {
    const auto page = tvo_api::InternalCall("backup2.superlist.users", "out=xml&elid=" + str::url::Encode(backup));
    // Yellow rows are left out; a row without a colour counts.
    for (const auto& cell : page.GetNodes("/doc/elem[not(@color) or @color!='yellow']/size")) {
      const auto row = cell.Parent();
      const std::int64_t size = str::Int64(cell.GetProp("orig")), duration = str::Int64(row.Text("duration"));
      counter.all.Add(size, duration);
      if (backup == "custom") continue;
      const auto name = row.FindNode("name");
      // Blue marks a full backup, and a row without a name counts as an increment. Sizes 100
      // (blue) and 20 give all 120, full 100, increment 20.
      const bool full = name && name.GetProp("color") == "blue";
      (full ? counter.full : counter.increment).Add(size, duration);
    }
  }

  static void Add(specstat::StatRawData& data, const std::string& type,
                  const std::vector<std::pair<std::string, Sum>>& sums) {
    std::vector<std::pair<std::string, std::string>> record = {{"type", type}};
    // The prefix keeps the groups of one record apart: "full_" gives "full_count", "full_size" and
    // "full_duration", an empty one plain "count".
    for (const auto& [prefix, sum] : sums)
      record.insert(record.end(), {{prefix + "count", std::to_string(sum.count)},
                                   {prefix + "size", std::to_string(sum.size)},
                                   {prefix + "duration", std::to_string(sum.duration)}});
    data.AddData(record);
  }
};

}  // namespace

void AddUsage() {
  new BackupSpecStatEvent;
}

}  // namespace tvopriv_action_backup2
