#pragma once
#include <libaxo/axostr_parser.h>

#include <string>

namespace tvo_api::task {

/// Walks through the entries of a crontab. An entry is a line, and the comment above it if that begins with "## ":
///
///   ## Panvera metrics
///   */5 * * * *<tab>/opt/panvera/sbin/metric >/dev/null 2>&1
///
/// A line that begins with "### " is an entry that is switched off. One that was so when all were switched off has the
/// mark twice, and is still off when all are switched on.
class CronCommand : public str::SimpleParser {
 public:
  explicit CronCommand(std::string& crontab) : SimpleParser(crontab) {}

  bool Next() override;
  std::string Str() const override;

  /// The word "@daily" or the like, or the five fields with blanks between them.
  std::string Time() const;
  /// Takes a time over; false for one that cron wouldn't understand. More than five fields don't matter.
  bool SetTime(std::string time);
  /// Switches the entry in the table together with all others, and leaves the rest of its line as its author wrote it.
  void SwitchWithAll(bool on);
  /// Whether it would still be off when all are switched on.
  bool StaysOff() const { return was_off_; }

  std::string comment;
  std::string command;
  bool disabled = false;

 private:
  bool ReadTime(std::string& line);

  std::string fields_[5];
  std::string special_;  // in place of the fields
  std::string written_;  // time and command, as they were read
  bool as_written_ = false;
  bool was_off_ = false;  // when all were switched off
};

/// The command as it has to be written for cron to run it unchanged.
std::string ForCron(const std::string& command);

/// The command as entries are compared by it: single blanks, without the redirection of its output and without the
/// wrapper that calls it.
std::string Normalize(const std::string& command);

/// sbin/cron-MANAGER, which runs the panel's commands if it is installed.
std::string WrapperPath();
/// The command as it stands in a new entry: through the wrapper if there is one.
std::string Wrap(const std::string& command);

}  // namespace tvo_api::task
