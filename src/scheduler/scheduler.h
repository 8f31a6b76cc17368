#pragma once
#include <functional>
#include <string>
#include <vector>

/// The cron entries of the system's users.
namespace axo_scheduler {

/// Walks through the entries of one system user, and changes them:
///
///   Scheduler jobs("alice");
///   for (jobs.First(); !jobs.Eof(); jobs.Next())
///     if (jobs.GetCommand() == "bin/report") jobs.Suspend().Post();
///
/// A change is stored at once, into the table as it stands then, and taken back when the thread's jobs are. The rest
/// stays as the user wrote it. Throws axo_err::Error ("scheduler") when the table can't be read or written.
class Scheduler {
 public:
  /// The flag has no meaning.
  explicit Scheduler(const std::string& user, bool flag = false);

  /// Reads the table, as Find does. There is no current entry before.
  void First();
  void Next();
  bool Eof() const { return at_ >= entries_.size(); }
  /// Makes the entry with that key the current one.
  bool Find(const std::string& key);

  /// The time, a tab and the command: what two entries differ by.
  std::string GetKey() const;
  std::string GetCommand() const { return Current().command; }
  std::string GetDescription() const { return Current().description; }
  bool Enabled() const { return Current().enabled; }
  /// Whether it was off already when all were switched off.
  bool StaysOff() const { return Current().stays_off; }
  /// Five fields, or "@reboot".
  std::string GetTime() const { return Current().time; }
  // They are empty for "@reboot".
  std::string GetMinute() const { return Field(0); }
  std::string GetHour() const { return Field(1); }
  std::string GetDayOfMonth() const { return Field(2); }
  std::string GetMonth() const { return Field(3); }
  std::string GetDayOfWeek() const { return Field(4); }

  // Changes of the current entry, or of the new one, until Post stores it.
  Scheduler& New(bool enabled = true);
  Scheduler& Suspend();
  Scheduler& Resume();
  /// Whether cron knows such a time.
  static bool IsTime(const std::string& time);
  /// The five fields that a word such as "@daily" stands for; any other time as it is.
  static std::string InFields(const std::string& time);
  /// Throws axo_err::Value for a time that cron doesn't know, and for a command or a description of several lines.
  Scheduler& Set(const std::string& time, const std::string& command, const std::string& description);
  void Post();

  /// Next then steps to the entry after it.
  void Delete();

  // Of all entries. None is the current one then. What was off before is still off afterwards.
  void DisableAllTasks();
  void EnableAllTasks();
  /// Removes the whole table.
  void Remove();

  // Settings of the whole table, such as MAILTO.
  std::string GetVariable(const std::string& name);
  /// An empty value removes it.
  void SetVariable(const std::string& name, const std::string& value);
  /// The lines that set all others than MAILTO and PATH, as the user wrote them.
  std::string GetOtherVariables();
  void SetOtherVariables(const std::string& lines);

 private:
  struct Entry {
    std::string time, command, description;
    bool enabled = true, stays_off = false;
  };
  static std::string Key(const Entry& entry) { return entry.time + "\t" + entry.command; }
  const Entry& Current() const;
  std::string Field(int number) const;
  void Forget();
  void Switch(bool on);
  void Change(const std::function<void(std::string& table)>& edit);

  std::string user_;
  std::vector<Entry> entries_;
  size_t at_ = 0;
  Entry draft_;
  std::string posted_key_;  // the entry that the draft replaces; empty for a new one
  bool deleted_ = false;    // the current entry is the one after the deleted
};

/// The command of a job whose output nobody gets. What it writes to files itself still gets there.
std::string Silenced(const std::string& command);
/// Such a command without that; any other one as it is.
std::string WithoutSilence(const std::string& command);

}  // namespace axo_scheduler
