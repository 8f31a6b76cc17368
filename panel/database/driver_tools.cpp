#include <database/driver_tools.h>
#include <database/repair.h>
#include <fcntl.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <future>
#include <limits>
#include <map>
#include <mutex>
#include <optional>

namespace tvopriv_dbms {

axo_log::Module logger("database", "panvera");

namespace {

using axo_proc::Execute;
using namespace std::chrono_literals;

constexpr std::size_t Block = 256 * 1024;
constexpr std::size_t MostErrors = 1024 * 1024, MostToReport = 8 * 1024;
/// An owner can lock a table, and servers let a dump wait for a day: the backups of the others wait behind it.
constexpr std::chrono::minutes LongestSilence{10};
/// Computed columns, defaults of columns that came later and long names of values take no room in a table, and fill its
/// dump in each row. Without a bound a customer could fill the storage, where everybody's older backups would make room
/// for his. Honest dumps can be nearly 30 times as large: an empty field is a bit in a table, and five letters there.
constexpr double MostGrowth = 40;

/// By owner: since when his dumps' waits are counted, and how long they were.
std::map<std::string, std::pair<std::chrono::steady_clock::time_point, std::chrono::steady_clock::duration>> waits;
std::mutex waits_mutex;

/// Nothing when the server runs afterwards, else the reason.
using Failure = std::optional<std::string>;

Failure RestartContainer(const std::string& container) {
  try {
    tvo_api::Submit("docker.exec", {{"command", "restart"}, {"container", container}});
    tvo_api::Submit("docker.check.restart", {{"container", container}});
    return {};
  } catch (const axo_err::Error& error) {
    return error.what();
  }
}

Failure Restart(const std::string& type, const std::string& container) {
  if (!container.empty()) return RestartContainer(container);
  // systemd refuses the sixth start in ten seconds, and leaves the server down.
  if (axo_file::Exists("/run/systemd/system"))
    Execute({"systemctl", "reset-failed", type + "*.service", type == "mysql" ? "mariadb.service" : type}, 0).Result();
  Execute restart(GetValidCfPath(type + "_restart"), Execute::OutAndErr);
  const std::string output = restart.Str();
  return restart.Result() == 0 ? Failure() : output;
}

/// What a server says against its files; nothing when it would start with them. An administrator's own mistake there
/// would leave it down, however good the panel's change is.
Failure Refusal(const std::string& type, const std::string& container) {
  const std::string test = container.empty() ? axo_cf::GetPath(type + "_test") : "";
  if (test.empty()) return {};
  Execute check(test, Execute::OutAndErr);
  const std::string output = check.Str();
  return check.Result() == 0 ? Failure() : output;
}

Failure RestartIfSound(const std::string& type, const std::string& container) {
  const auto refusal = Refusal(type, container);
  return refusal ? refusal : Restart(type, container);
}

/// The request never ended, so its change is taken back.
void RepairSetting(const std::string& type, const std::string& path, StringMap facts) {
  if (!axo_file::Exists(path)) return;
  // A link in the path has come since, perhaps from the server's own account.
  const axo_file::safe::Folder folder(axo_file::SplitPath(path).first);
  if (folder.RealName() != folder.name()) throw axo_file::Fail("open", path);
  folder.GetFile(axo_file::Name(path)).Write(facts["before"]);
  if (const auto failure = RestartIfSound(type, facts["container"]))
    throw axo_err::Error("dbms", "restart_settings", *failure);
}

std::string ReadAt(const ResHandle& file, std::int64_t offset, std::size_t size) {
  std::string text(size, '\0');
  const auto got = pread(file, text.data(), size, offset);
  if (got < 0) throw axo_err::System("pread", errno);
  text.resize(got);
  return text;
}

/// Unless it succeeds.
template <class End>
void KeepNotesUnless(const End& end, void (*keep)()) noexcept {
  try {
    try {
      return end();
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "A database server has yet to follow a change: %s", error.what());
    }
    keep();
  } catch (...) {
    AXO_LOG(logger, ERROR, "%s", "A database server doesn't follow a change, and no note of it could be kept");
  }
}

void Feed(std::ostream& client, const ResHandle& dump, DumpFilter& filter, const std::string& data_folder) {
  std::string text, out;
  std::int64_t offset = 0;
  for (bool last = false; !last && client;) {
    // MariaDB ends when it finds no room, with everybody's databases. Small dumps still fit there.
    std::error_code unknown;
    if (!data_folder.empty() && axo_file::IsFull(data_folder) &&
        static_cast<std::uintmax_t>(offset) > std::filesystem::space(data_folder, unknown).available)
      throw RestoreRefused("There is no room left for it on this server");
    const std::string more = ReadAt(dump, offset, Block);
    offset += more.size();
    last = more.empty();
    text += more;
    out.clear();
    text.erase(0, filter.Pass(text, text.size() - (last ? 0 : std::min(text.size(), DumpFilter::Lookahead)), out));
    client << out;
  }
}

}  // namespace

std::string GetValidCfPath(const std::string& name) {
  const std::string path = axo_cf::GetPath(name);
  if (path.empty()) throw axo_err::Error("dbms", "no_path", name);
  return path;
}

StringVector SplitArguments(const std::string& line) {
  StringVector words(1);
  char quote = 0;
  for (const char c : line) {
    if (quote ? c == quote : c == '"' || c == '\'') {
      quote = quote ? 0 : c;
    } else if (!quote && (c == ' ' || c == '\t')) {
      words.emplace_back();
    } else {
      words.back() += c;
    }
  }
  std::erase(words, "");
  return words;
}

StringVector ClientProgram(const std::string& tool) {
  if (const StringVector command = SplitArguments(axo_cf::GetPath(tool)); !command.empty()) return command;
  StringVector names = {tool};
  // First: by the old names newer ones complain of these, and a dump that meets a change reads what they say.
  if (const std::string mysql = "mysql"; tool.starts_with(mysql))
    names.insert(names.begin(), str::Append("mariadb", tool.substr(mysql.size()), "-"));
  for (const auto& name : names)
    if (const std::string path = axo_file::GetFullPath(name); !path.empty()) return {path};
  return {};
}

void CheckLogin(const std::string& name, const std::string& password) {
  if (name.empty()) throw axo_err::Value("username", "");
  if (password.empty()) throw axo_err::Value("password", "");
}

StringSet Column(const axo_db::QueryPtr& rows) {
  StringSet values;
  for (; !rows->Eof(); rows->Next()) values.insert(rows->AsString(0));
  return values;
}

void RegisterDriver(const std::string& type, std::shared_ptr<dbms::Provider::Base> factory) {
  dbms::ProviderPtr->drivers[type] = std::move(factory);
  tvo_api::OnUnfinished(type + "_setting", std::bind_front(RepairSetting, type));
}

void ServerJob::Commit() noexcept {
  KeepNotesUnless([this] { onCommit(); }, &tvopriv_action_database::KeepNotes);
}

void ServerJob::Rollback() noexcept {
  KeepNotesUnless([this] { onRollback(); }, &tvopriv_action_database::KeepNotesOfFailure);
}

void SettingJob::Check(const std::string& name, const std::string& value) {
  const auto plain = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-' || c == '.'; };
  if (name.empty() || !std::ranges::all_of(name, plain)) throw axo_err::Value("name", name);
  // MariaDB and MySQL take what stands behind a line's first 4094 bytes for a line of its own.
  constexpr std::size_t longest = 3000;
  if (value.size() > longest || std::ranges::any_of(value, [](unsigned char c) { return c < ' ' || c == 0x7F; }))
    throw axo_err::Value("value", value);
}

void SettingJob::Change(const ConfRef& file, const std::function<bool()>& edit) {
  if (container_.empty()) GetValidCfPath(type_ + "_restart");
  const std::string path = axo_file::RealPath(file.FileName());
  tvo_api::NoteUnfinished(type_ + "_setting", path,
                          {{"before", axo_file::safe::GetFile({}, path).Read()}, {"container", container_}});
  if (!edit()) return;
  file.Save();
  const auto refusal = Refusal(type_, container_), failure = refusal ? refusal : Restart(type_, container_);
  restart_ = !failure;
  if (!failure) return;

  AXO_LOG(logger, ERROR, "Failed to restart %s service. Output:\n%s", type_.c_str(), failure->c_str());
  file.Rollback();
  file.Drop();
  if (refusal) throw axo_err::Error("dbms", "restart_settings", *failure);  // it has run on all the time
  const auto again = Restart(type_, container_);
  if (!again) throw axo_err::Error("dbms", "restart_settings", *failure);
  AXO_LOG(logger, ERROR, "Failed to restart %s service after config rollback. Output:\n%s", type_.c_str(),
          again->c_str());
  throw axo_err::Error("dbms", "restart_settings_badrollback", *failure).add_param("revalue", *again);
}

// The edit is a newer job than this one, so the old file is back by now.
void SettingJob::onRollback() {
  if (!restart_) return;
  if (const auto failure = RestartIfSound(type_, container_))
    AXO_LOG(logger, ERROR, "Failed to restart %s service on job rollback. Output:\n%s", type_.c_str(),
            failure->c_str());
}

axo_err::Error ClientFailure(const std::string& object, const std::string& output) {
  return dbms::Fail(object).add_param("errval", output, axo_access::AccessAdmin);
}

axo_err::Error RestoreRefused(const std::string& reason) {
  return axo_err::Error("dbms", "restore_refused", reason);
}

LockPatience::LockPatience(std::string owner) : owner_(std::move(owner)) {
  const std::lock_guard lock(waits_mutex);
  auto& [since, waited] = waits.try_emplace(owner_, began_, 0s).first->second;
  if (began_ - since > 12h) std::tie(since, waited) = std::tuple(began_, 0s);
}

LockPatience::~LockPatience() {
  const std::lock_guard lock(waits_mutex);
  waits[owner_].second += std::chrono::steady_clock::now() - began_;
}

std::string LockPatience::Seconds() const {
  const std::lock_guard lock(waits_mutex);
  return waits[owner_].second + (std::chrono::steady_clock::now() - began_) < 30min ? "600" : "5";
}

void WriteDump(Execute program, const ResHandle& file, const std::function<double()>& size_on_disk,
               const std::function<bool(const std::string&)>& forgives) {
  using Clock = std::chrono::steady_clock;
  // Into a file: nobody reads a pipe while we watch the dump grow.
  const axo_file::Tmp said("tmp/dump_errors");
  program.RedirectOutTo(file).RedirectErrTo(open(said.path.c_str(), O_WRONLY | O_CLOEXEC)).Run();
  long size = 0;
  double room = MostGrowth;  // in MiB
  Clock::time_point grown = Clock::now();
  bool runs = true;  // the last look comes after its end
  for (unsigned long pause = 5; runs; pause = std::min(2 * pause, 500UL)) {
    axo_proc::Sleep(pause);
    runs = program.IsAlive();
    if (axo_file::IsFull("/proc/self/fd/" + std::to_string(file.fd()))) {
      program.Terminate();
      throw ClientFailure("dump_error", "There is no room left for it on this server");
    }
    if (const long now = axo_file::Info(file.fd()).Size(); now != size) {
      size = now;
      grown = Clock::now();
      const double megabytes = static_cast<double>(size) / 1024 / 1024;
      if (megabytes > room) room = MostGrowth * (1 + size_on_disk());
      if (megabytes > room) {
        program.Terminate();
        throw ClientFailure("dump_error", "It gets far larger than the database is");
      }
    } else if (Clock::now() - grown > LongestSilence) {
      program.Terminate();
    }
  }
  const int result = program.Result();
  if (result == 0) return;
  std::string errors = ReadAt(open(said.path.c_str(), O_RDONLY | O_CLOEXEC), 0, MostErrors);
  if (result > 0 && forgives && forgives(errors)) return;  // it has come to its end
  errors.resize(std::min(errors.size(), MostToReport));
  if (errors.empty()) errors = "It was stopped. A table may be locked";
  AXO_LOG(logger, ERROR, "Failed to dump: '%s'", errors.c_str());
  throw ClientFailure("dump_error", errors);
}

void CheckDumpIsWhole(const ResHandle& dump, const StringVector& headings, const std::string& last_words) {
  const std::string head = "\n" + ReadAt(dump, 0, 256);
  if (head.size() == 1) throw RestoreRefused("The dump is empty");
  // No dump has holes, and one that a stranger has made can take years to read.
  const std::int64_t size = axo_file::Info(dump.fd()).Size(), hole = lseek(dump, 0, SEEK_HOLE);
  if (hole >= 0 && hole < size) throw RestoreRefused("The dump has a hole at byte " + str::Str(hole));
  if (std::ranges::none_of(headings, [&](const auto& line) { return head.find("\n" + line) != std::string::npos; }))
    return;
  // Room for statements that somebody has added by hand.
  const auto tail = std::max<std::int64_t>(0, size - static_cast<std::int64_t>(Block));
  if (ReadAt(dump, tail, Block).find("\n" + last_words) == std::string::npos)
    throw RestoreRefused("The dump is cut off: it lacks the line \"" + last_words + "\"");
}

void RunAs(Execute& client, const std::string& user, StringMap environment) {
  environment.insert({{"HOME", "/nonexistent"}, {"LC_ALL", "C"}});
  client.SetUser(user).SetDir("/").SetEnv(environment);
}

void LoadDump(Execute& client, const ResHandle& dump, DumpFilter& filter, const std::string& data_folder,
              const std::function<std::string(std::istream&)>& complaint) {
  axo_proc::Pipe pipe;
  client.RedirectErrTo(pipe.move_write_side());
  std::ostream& in = client.In();
  // A client that waited for room in the pipe would stop reading; a file for it could grow as large as the dump.
  auto listener = std::async(std::launch::async, [&complaint, end = pipe.move_read_side()] {
    axo_stream::Stream errors(axo_stream::Stream::Desc{end}, std::ios::in);
    std::string said = complaint(errors), rest(MostToReport, '\0');
    errors.read(rest.data(), static_cast<std::streamsize>(rest.size()));
    rest.resize(static_cast<std::size_t>(errors.gcount()));
    errors.ignore(std::numeric_limits<std::streamsize>::max());
    return std::pair(said, rest);
  });
  try {
    Feed(in, dump, filter, data_folder);
  } catch (...) {
    client.Terminate();  // else the listener would go on
    throw;
  }
  client.CloseIn();
  const bool failed = client.Result() != 0;
  auto [output, rest] = listener.get();
  if (!failed && output.empty()) return;
  if (output.empty()) output = rest;
  AXO_LOG(logger, ERROR, "Failed to restore: '%s'", output.c_str());
  throw ClientFailure("restore_error", output);
}

}  // namespace tvopriv_dbms
