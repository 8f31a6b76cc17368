/*
 * Reads a user's cron table as text, walks through its entries and writes changes back. First
 * copies the entries into a list, on which the getters work; New, Suspend, Resume and Set only
 * prepare a draft, which Post stores. Changes other than Remove go through Change, which reads the
 * table again under a lock, lets a function edit the text, writes it and leaves an Undo for a
 * rollback. Since the table may differ by then from what First saw, entries are found again by
 * their key, not by their position.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <scheduler/scheduler.h>
#include <tvoapi/autotask/command.h>
#include <tvoapi/autotask/crontab.h>

#include <map>

namespace axo_scheduler {
namespace {

axo_log::Module logger("scheduler", "core");

using tvo_api::task::CronCommand;
using tvo_api::task::Crontab;

/// The program is asked again only when cron's own file has changed, for it can take longer than the rest of a page.
std::string Read(const std::string& user) {
  static axo_file::Kept tables;
  const std::string folder = "/var/spool/cron/crontabs";
  return tables.Get(user, {axo_file::ConcatPath(folder, user)}, [&](std::string& text) {
    const Crontab table = tvo_api::task::ReadCrontab(user);
    // Without the program this is no error: the text isn't set, and the result tells Kept so.
    if (table.status == Crontab::NoProgram) return false;
    if (table.status) throw axo_err::Error("scheduler", "read", user).add_param("output", table.errors);
    text = table.text;
    return axo_file::Exists(folder);  // other systems have it elsewhere
  });
}

void Write(const std::string& user, const std::string& text) {
  const Crontab failed = tvo_api::task::WriteCrontab(user, text);
  if (failed.status) throw axo_err::Error("scheduler", "write", user).add_param("output", failed.errors);
}

/// Brings back the table as it was.
class Undo : public axo_job::SafeJob {
 public:
  Undo(std::string user, std::string table) : user_(std::move(user)), table_(std::move(table)) {}

 protected:
  void onRollback() override {
    // An empty text is also what a user without a table has, so the table is removed rather than
    // an empty one written.
    if (table_.empty()) {
      tvo_api::task::RemoveCrontab(user_);
    } else {
      Write(user_, table_);
    }
  }

 private:
  std::string user_, table_;
};

// "@reboot" is missing, for no five fields can express it. It stays a word, and Field has to look
// for it.
const std::map<std::string, std::string> Words = {
    {"@hourly", "0 * * * *"}, {"@daily", "0 0 * * *"},    {"@weekly", "0 0 * * 0"},   {"@monthly", "0 0 1 * *"},
    {"@yearly", "0 0 1 1 *"}, {"@annually", "0 0 1 1 *"}, {"@midnight", "0 0 * * *"},
};

std::string TimeOf(const CronCommand& line) {
  return Scheduler::InFields(line.Time());
}

// Has the form that Key gives for an entry read by First, so that one is found again in a newer
// table. "@daily" and "0 0 * * *" give the same key here.
std::string KeyOf(const CronCommand& line) {
  return TimeOf(line) + "\t" + line.command;
}

// "MAILTO" in MAILTO="root".
std::string VariableName(const std::string& line) {
  const size_t sign = line.find('=');
  if (sign == std::string::npos || line.front() == '#') return {};
  const std::string name = str::Trim(line.substr(0, sign));
  // A job can have a sign too: "0 5 * * * A=1 run" gives "0 5 * * * A", whose blanks show that it
  // is no variable. Blanks around a real name are trimmed before, so "MAILTO = root" gives
  // "MAILTO".
  return name.find_first_of(" \t*") == std::string::npos ? name : "";
}

bool SetsOtherVariable(const std::string& line) {
  const std::string name = line.empty() ? "" : VariableName(line);
  return !name.empty() && name != "MAILTO" && name != "PATH";
}

}  // namespace

Scheduler::Scheduler(const std::string& user, bool) : user_(user) {}

void Scheduler::First() {
  // Read comes before Forget: when it throws, the former entries and position remain. The text is
  // a copy of its own, for CronCommand works on the string that it is given.
  std::string table = Read(user_);
  Forget();
  for (CronCommand line(table); line.Next();)
    entries_.push_back({TimeOf(line), line.command, line.comment, !line.disabled, line.StaysOff()});
}

void Scheduler::Forget() {
  entries_.clear();
  at_ = 0;
  deleted_ = false;
}

void Scheduler::Next() {
  // After Delete the following entry has already moved to at_. If B is deleted from A, B, C, then
  // C stands at 1, and a step to 2 would skip it.
  if (deleted_) {
    deleted_ = false;
  } else {
    ++at_;
  }
}

// Reads the table anew, so a walk that is under way loses its place. Without a match it ends at
// Eof, and there is no current entry.
bool Scheduler::Find(const std::string& key) {
  for (First(); !Eof(); Next())
    if (GetKey() == key) return true;
  return false;
}

const Scheduler::Entry& Scheduler::Current() const {
  axo_err::Assert(!Eof(), "no entry is chosen");
  return entries_[at_];
}

std::string Scheduler::GetKey() const {
  return Key(Current());
}

std::string Scheduler::Field(int number) const {
  std::string time = Current().time;
  if (time.front() == '@') return {};
  // Each GetWord cuts a field off the copy: for number 2 of "0 5 1 * *" the "0" and the "5" go,
  // and "1" is returned.
  for (; number; --number) str::GetWord(time);
  return str::GetWord(time);
}

// ---- Changes

Scheduler& Scheduler::New(bool enabled) {
  draft_ = {};
  draft_.enabled = enabled;
  // The empty key tells Post to add an entry instead of replacing one.
  posted_key_.clear();
  return *this;
}

Scheduler& Scheduler::Suspend() {
  draft_ = Current();
  // The key is kept from before Set can change the time or command, for Post looks for the entry
  // as it stands in the table.
  posted_key_ = GetKey();
  draft_.enabled = false;
  return *this;
}

Scheduler& Scheduler::Resume() {
  Suspend();
  draft_.enabled = true;
  return *this;
}

std::string Scheduler::InFields(const std::string& time) {
  const auto word = Words.find(time);
  return word == Words.end() ? time : word->second;
}

bool Scheduler::IsTime(const std::string& time) {
  std::string none;
  // SetTime is tried on an empty text that is thrown away, so no table is touched.
  return CronCommand(none).SetTime(time);
}

// Leaves the enabled flag and posted_key_ alone: the New, Suspend or Resume before it decides
// whether Post adds or replaces. All three values are checked first, so a refused one leaves the
// draft as it was.
Scheduler& Scheduler::Set(const std::string& time, const std::string& command, const std::string& description) {
  if (!IsTime(time)) throw axo_err::Value("time", time);
  // A line end would begin another entry.
  if (command.empty() || command.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("command", command);
  if (description.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("description", description);
  draft_.time = time;
  draft_.command = command;
  draft_.description = description;
  return *this;
}

void Scheduler::Post() {
  Change([this](std::string& table) {
    // A new one that is there already, as when it is restored twice, would run twice.
    const std::string key = posted_key_.empty() ? Key(draft_) : posted_key_;
    CronCommand line(table);
    bool found = false;
    while (!found && line.Next()) found = KeyOf(line) == key;
    // The entry to be replaced has gone from the table since it was read. The throw leaves Change
    // before anything is written.
    if (!found && !posted_key_.empty()) throw axo_err::Missed("elid", posted_key_);
    line.SetTime(draft_.time);
    line.command = draft_.command;
    line.comment = draft_.description;
    line.disabled = !draft_.enabled;
    // For a new entry, a match is overwritten with the draft's description and state rather than
    // doubled.
    found ? line.Save() : line.Insert();
  });
  // Keeps the walk in step without reading again, so it must still stand on the entry that Suspend
  // or Resume copied. A new entry shows up only after the next First. posted_key_ keeps the old
  // key, so a further change begins with Suspend or Resume.
  if (!posted_key_.empty() && !Eof()) entries_[at_] = draft_;
}

void Scheduler::Delete() {
  const std::string key = GetKey();
  Change([&key](std::string& table) {
    for (CronCommand line(table); line.Next();)
      if (KeyOf(line) == key) return line.Delete();
  });
  // Comes after Change, so a failed write leaves the walk untouched. An entry that is no longer in
  // the table leaves the walk all the same.
  entries_.erase(entries_.begin() + at_);
  deleted_ = true;
}

void Scheduler::Switch(bool on) {
  Change([on](std::string& table) {
    for (CronCommand line(table); line.Next();) line.SwitchWithAll(on);
  });
  // The entries that were read still have their former states, so they are dropped until First
  // reads them again.
  Forget();
}

void Scheduler::DisableAllTasks() {
  Switch(false);
}

void Scheduler::EnableAllTasks() {
  Switch(true);
}

void Scheduler::Remove() {
  // Read before the removal, since Undo needs the text afterwards.
  const std::string table = Read(user_);
  // One without jobs has a file too, beside which the next user of that name could write none himself.
  const Crontab failed = tvo_api::task::RemoveCrontab(user_);
  // With no text there is nothing to bring back, and a failure to remove doesn't matter.
  if (table.empty()) return;
  if (failed.status) throw axo_err::Error("scheduler", "remove", user_).add_param("output", failed.errors);
  new Undo(user_, table);
  Forget();
}

std::string Scheduler::GetVariable(const std::string& name) {
  std::string table = Read(user_);
  while (!table.empty()) {
    const std::string line = str::GetWord(table, '\n');
    if (line.empty() || VariableName(line) != name) continue;
    std::string value = str::Trim(line.substr(line.find('=') + 1));
    // Quotes go only as a pair of one kind: "root" in quotes becomes root, while a value that is a
    // single quote mark stays.
    if (value.size() > 1 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
      value = value.substr(1, value.size() - 2);
    return value;
  }
  return {};
}

void Scheduler::SetVariable(const std::string& name, const std::string& value) {
  // cron takes what stands behind a variable's first thousand bytes for a line of its own.
  if (name.size() + value.size() > 990 || value.find_first_of("\"\r\n") != std::string::npos)
    throw axo_err::Value(name, value);
  Change([&](std::string& table) {
    // The new line goes to the top, for a variable counts only for the lines below it. The loop
    // then drops each former line of that name, and with an empty value nothing replaces them.
    std::string result = value.empty() ? "" : name + "=\"" + value + "\"\n";
    while (!table.empty()) {
      const std::string line = str::GetWord(table, '\n');
      if (line.empty() || VariableName(line) != name) result += line + "\n";
    }
    table = result;
  });
}

std::string Scheduler::GetOtherVariables() {
  std::string table = Read(user_), lines;
  while (!table.empty())
    if (const std::string line = str::GetWord(table, '\n'); SetsOtherVariable(line)) lines += line + "\n";
  return lines;
}

void Scheduler::SetOtherVariables(const std::string& lines) {
  std::string rest = str::Replace(lines, "\r\n", "\n"), result;
  while (!rest.empty()) {
    const std::string line = str::Trim(str::GetWord(rest, '\n'));
    if (line.empty()) continue;
    // Also refuses jobs, comments, MAILTO and PATH. Every line is checked before Change, so one
    // bad line leaves the whole table as it is.
    if (!SetsOtherVariable(line) || line.find('\r') != line.npos || line.size() > 990)
      throw axo_err::Value("variables", line);
    result += line + "\n";
  }
  if (result == GetOtherVariables()) return;  // they stay where they are, for they count for the lines below them
  Change([&](std::string& table) {
    // All other lines, with MAILTO, PATH and the jobs, follow in their old order.
    while (!table.empty())
      if (const std::string line = str::GetWord(table, '\n'); !SetsOtherVariable(line)) result += line + "\n";
    table = result;
  });
}

void Scheduler::Change(const std::function<void(std::string&)>& edit) {
  axo_file::Lock lock;
  // Held until the end of the method, over reading, editing and writing, so that two changes made
  // this way don't overwrite each other. The name is the same for all users.
  lock.DoLock("tmp/cron", true);
  const std::string before = Read(user_);
  std::string table = before;
  edit(table);
  if (table == before) return;
  AXO_LOG(logger, EXT, "Change the cron table of %s", user_.c_str());
  Write(user_, table);
  // Made only after Write has succeeded, so a failed change leaves nothing to take back. It holds
  // the whole former text, not just the entry.
  new Undo(user_, before);
}

namespace {

// Behind several commands the usual one silences only the last, and behind "dump >file" it leaves the file empty.
const std::string Silence = " >/dev/null 2>&1", SilenceFirst = "exec >/dev/null 2>&1; ";

}  // namespace

std::string Silenced(const std::string& command) {
  // Any of these signs puts the silence in front: behind "run # nightly" it would be part of the
  // comment. A plain "bin/report" becomes "bin/report >/dev/null 2>&1".
  return command.find_first_of(">;&|#") == std::string::npos ? command + Silence : SilenceFirst + command;
}

std::string WithoutSilence(const std::string& command) {
  // The front is looked at first, and then the end is left alone: a command that had its own "
  // >/dev/null 2>&1" was silenced in front and gets that back.
  if (command.starts_with(SilenceFirst)) return command.substr(SilenceFirst.size());
  return command.ends_with(Silence) ? command.substr(0, command.size() - Silence.size()) : command;
}

}  // namespace axo_scheduler
