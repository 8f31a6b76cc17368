#include <backup_common/kit/journal.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <storage/token.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// Two servers begin their nights in the same second.
constexpr unsigned long Together = 5000;

/// Bytes; a customer's storage may send whatever it likes.
constexpr std::int64_t LargestInfo = 8 << 20;

/// Whether a full backup of that day can be built on.
bool IsBase(StringMap info, const std::string& day, const std::string& hash) {
  // Without an end it never became one.
  if (info["type"] != "full" || info.contains("deleted") || info["created"].empty() || info["finished"].empty())
    return false;
  if (axo_date::DateTime(info["created"]) > axo_date::DateTime(info["finished"])) {
    AXO_LOG(logger, WARNING, "Ceated in %s backup belongs to restored user", day.c_str());
    return false;
  }
  // Without seals nothing tells that the storage still has what this user has saved.
  return info["key_hash"] == hash && (hash.empty() || !info["seals"].empty());
}

StringVector ArchiverLine(const Settings& settings, const std::string& put, const std::string& archive,
                          const std::string& listing, const std::string& base) {
  StringVector line = Cmdline2Vector(settings.command_prefix());
  const auto add = [&line](std::initializer_list<std::string> words) { line.insert(line.end(), words); };
  add({"sbin/tvotar", "--create", archive, "--slice", settings.slice_size()});
  if (!settings.folders().empty() && settings.user() != "root") add({"--user", settings.user()});
  add({"--root", settings.root(), "--save-listing", listing});
  if (!base.empty() && axo_file::Exists(base)) add({"--base", base});
  for (const std::string& pattern : settings.exclude_files())
    if (!pattern.empty()) add({"--exclude", (pattern[0] == '*' ? "data" : "") + pattern});
  // A storage can be an FTP account here, or two servers keep each other's: each backup would hold all earlier ones.
  const std::string day = "20[0-9][0-9]-[0-9][0-9]-[0-9][0-9]";
  add({"--exclude", "*/" + day + "/[FI]" + day + ".*.tgz*"});
  add({"--execute", "exec " + put + " --%c %p/%f"});
  if (!settings.system().empty())
    add({"--backup-hook", ".system/", "--backup-hook-execute",
         "exec sbin/backup2_sysdata --%c --user " + axo_proc::Escape(settings.user()) + " --manager " +
             axo_proc::Escape(settings.manager()) + " %p/%f",
         settings.system()});
  line.insert(line.end(), settings.folders().begin(), settings.folders().end());
  return line;
}

/// The first and the last lines of what a program has said. It names the customer's files, and he can have it say half
/// a gigabyte, which the panel would read, keep and show.
std::string InShort(const std::string& said) {
  constexpr std::size_t most = 32 << 10;
  if (said.size() <= 2 * most) return said;
  const std::size_t last = said.find('\n', said.size() - most);
  return said.substr(0, said.rfind('\n', most) + 1) + "..." + (last == said.npos ? "" : said.substr(last));
}

/// The program's output. `what` is the message of the log, with the status and the output.
std::string Finish(axo_proc::Execute program, const char* what) {
  const std::string output = program.Str();
  const int status = program.Result();
  if (status == 0) return output;
  const BackupFailed failure(output);
  AXO_LOG(logger, ERROR, "%s finished with error %d. Output: %s", what, status, failure.output.c_str());
  throw failure;
}

/// Whether that day's place in a customer's own storage is empty, and then kept for us, or has the backup `ours`, or
/// what is left of one that broke off here.
bool IsFree(const axo_xml::XmlNode& storage, const std::string& date, bool is_again, const StringMap& ours) {
  const std::string user = storage.GetProp("user"), name = date + "." + user;
  BackupToken token(storage.Str());
  const std::string folder = axo_file::ConcatPath(user, date),
                    listing = axo_file::ConcatPath(folder, GetName(token, name + ".tgz"));
  token.DropParam("arch_password");  // the other one's may differ
  const StoragePtr place = GetStorage(token);
  const axo_file::Tmp file("tmp/place#");
  StringList names;
  try {
    place->MkDir(folder);
    place->List(names, folder);
    names.remove_if(
        [&](const std::string& file) { return file.find(name) == file.npos; });  // a NAS adds some of its own
    if (names.empty()) {
      const std::string mark = str::hex::Encode(str::Random(16));
      axo_file::Write(file.path, mark);
      if (!place->Put(listing, file.path)) return true;  // the upload makes room
      axo_proc::Sleep(Together);
      place->Get(listing, file.path);
      return axo_file::Read(file.path) == mark;
    }
  } catch (const std::exception& error) {  // the upload tries again, and tells of it
    AXO_LOG(logger, WARNING, "Can't look for '%s': %s", folder.c_str(), error.what());
  }
  const bool is_whole = std::ranges::find(names, name + ".info") != names.end();
  if (names.empty() || (is_again && !is_whole)) return true;
  if (ours.empty()) return false;
  StringMap there = GetInfo(GetInfoFile(storage.GetProp("local_dir"), user, date));
  if (is_whole) {
    place->Get(axo_file::ConcatPath(folder, name + ".info"), file.path);
    if (axo_file::Info(file.path).Size() > LargestInfo) throw std::runtime_error("'" + name + ".info' is too large");
    there = GetInfo(file.path);
  }
  return IsCopy(there, ours);
}

}  // namespace

BackupFailed::BackupFailed(const std::string& said, const char* what) : runtime_error(what), output(InShort(said)) {}

std::string WithOutput(const std::exception& error) {
  const auto* failed = dynamic_cast<const BackupFailed*>(&error);
  return str::Append(error.what(), failed ? str::Trim(failed->output) : "", "\n");
}

bool IsCopy(StringMap copy, StringMap original) {
  return copy["created"] == original["created"] && copy["finished"] == original["finished"];
}

bool IsStored(const BackupToken& token, const std::string& last) {
  using Clock = std::chrono::steady_clock;
  if (last.empty()) return false;
  for (const auto end = Clock::now() + std::chrono::seconds(10);; axo_proc::Sleep(2000)) try {
      StringList names;
      GetStorage(token)->List(names, axo_file::SplitPath(last).first);
      const StringSet stored(names.begin(), names.end());
      const StringVector pieces = GetPieces(last);
      return std::all_of(pieces.begin(), pieces.end(),
                         [&](const std::string& piece) { return stored.contains(axo_file::Name(piece)); });
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "Can't look for '%s': %s", last.c_str(), error.what());
      if (token.IsLocal() || Clock::now() > end) return false;
    }
}

void TakePlace(const axo_xml::XmlNode& storage, const std::string& date, Cleanup& journal, const StringMap& ours) {
  if (storage.GetProp("user").empty()) return;
  try {
    if (IsFree(storage, date, journal.IsAgain(), ours)) return;
    throw std::runtime_error(
        "Your storage has another backup of " + date +
        " in the place of this one. Does another server use the same folder, or did one before? Then "
        "enter another folder here.");
  } catch (...) {
    journal.RemoveItem();  // else the other one would be deleted
    throw;
  }
}

std::string LookupLastFull(const Settings& settings, const std::string& user, const std::string& date) {
  const std::string folder = settings.local_dir();
  if (axo_file::Exists(GetInfoFile(folder, user, date))) {
    AXO_LOG(logger, WARNING, "Backup of user '%s' for %s already exists", user.c_str(), date.c_str());
    return "exists";
  }
  const BackupToken token(settings.storage().at("BACKUP_TOKEN"));
  const std::string hash = token.Hash();
  const axo_date::Date today(date);
  for (axo_date::Date day = today - today.weekday(); day < today; day += 1) {
    const std::string info = GetInfoFile(folder, user, day.AsDate());
    if (!axo_file::Exists(info) || !IsBase(GetInfo(info), day.AsDate(), hash)) continue;
    const std::string listing = GetIndexFile(folder, user, day.AsDate());
    if (!axo_file::Exists(listing)) continue;
    if (IsStored(token, str::CGetWord(GetInfo(info)["last-slice"]))) return listing;
    AXO_LOG(logger, WARNING, "The storage lacks the full backup of '%s' for %s", user.c_str(), day.AsDate().c_str());
  }
  return {};
}

axo_proc::Execute BackupSizeControl(const axo_xml::XmlNode& storage, const std::string& date) {
  StringVector line{"sbin/backup2_copy", "--server", "--path", storage.GetProp("local_dir"), "--date", date};
  for (const auto& [option, name] : {std::pair("--size-limit", "size_limit"), std::pair("--count-limit", "count_limit"),
                                     std::pair("--storage", "user")})
    if (const std::string value = storage.GetProp(name); !value.empty()) line.insert(line.end(), {option, value});
  axo_env::SetEnv("BACKUP_TOKEN", storage.Str());
  axo_env::DropEnv("BACKUP_STORAGE");  // another one's

  axo_proc::Pipe ready;
  axo_proc::Execute server(line, axo_proc::Execute::InPipe | axo_proc::Execute::ErrPipe);
  server.RedirectOutTo(ready.move_write_side()).Run();
  const ResHandle end = ready.move_read_side();
  char byte;
  for (ssize_t size = 1; size > 0 || (size < 0 && errno == EINTR);) size = read(end, &byte, 1);
  if (const std::string own = storage.GetProp("user"); !own.empty()) axo_env::SetEnv("BACKUP_STORAGE", own);
  return server;
}

std::string BackupLocal(const Settings& settings, const std::string& info_file, const std::string& archive,
                        const std::string& listing, const std::string& base) {
  const std::string put = "sbin/backup2_copy --put --info-file " + axo_proc::Escape(info_file);
  const std::string said = Finish(
      axo_proc::Execute(ArchiverLine(settings, put, archive, listing, base), axo_proc::Execute::OutAndErr), "tvotar");
  Finish(axo_proc::Execute("exec " + put + " --isolated --no-delete " + axo_proc::Escape(listing),
                           axo_proc::Execute::OutAndErr),
         "final backup2_copy call");
  axo_file::RemoveFile(info_file);
  return said;
}

StringVector Cmdline2Vector(const std::string& text) {
  return str::Split<StringVector>(text, " ");
}

}  // namespace backup2
