/*
 * Brings side files, listings and pieces of backups from the storage to the local disk, and sends
 * a changed side file back. Single files go through Get, which retries and marks a transfer that
 * failed; DownloadInfoFile asks the storage directly, without Retry, and turns a failure into
 * false. What a side file says decides the rest: which listing belongs to it, whether that stays
 * encrypted, and which file a restore needs first. Storage and passwords come from BACKUP_TOKEN in
 * the environment.
 */
#include "fetch.h"

#include <backup_common/kit/side_files.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <limits.h>
#include <storage/beside.h>
#include <storage/names.h>

#include <algorithm>
#include <stdexcept>

#include "commands.h"
#include "frame.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

/// Bytes; the storage may be a customer's own server. With their seals a hundred thousand pieces take seven million.
constexpr std::int64_t MostInfo = 8 << 20;

/// Pages show these, of all backups at once.
void CheckValues(const std::string& name, const StringMap& info) {
  // Seals grow with the number of pieces, so they are exempt here and only MostInfo bounds them. A
  // value of exactly PATH_MAX bytes still passes.
  for (const auto& [key, value] : info)
    if (key != "seals" && value.size() > PATH_MAX) throw std::runtime_error("'" + name + "' is no backup's");
}

/// Whether the storage answers, and hasn't got the file.
bool IsMissing(backup2::Storage& storage, const std::string& remote) {
  try {
    return !IsListed(storage, remote);
  } catch (const std::exception&) {
    // An error, also the one IsListed throws for a storage that shows nothing, proves no absence:
    // with false, Retry goes on trying.
    return false;
  }
}

/// With which file a restore begins that asks for the first piece.
std::string FirstFile(backup2::Storage& storage, const std::string& remote_folder, const std::string& local) {
  const auto [folder, name] = axo_file::SplitPath(local);
  if (str::StartsWith(name, "custom") || (name[0] >= '0' && name[0] <= '9'))
    return backup2::StripSliceNumber(local) + (backup2::IsEncrypted(local) ? ".tgz.aes" : ".tgz");
  const std::string stem = backup2::StripSliceNumber(name);
  // After "C" and eleven more characters comes the rest of the name, so a stem of those twelve and
  // "ann" gives "custom.ann.info". Others lose one letter: "F2026-01-04.ann" gives
  // "2026-01-04.ann.info". The min keeps substr from throwing on a stem shorter than twelve.
  const std::string info =
      name[0] == 'C' ? "custom." + stem.substr(std::min<size_t>(12, stem.size())) + ".info" : stem.substr(1) + ".info";
  const std::string info_file = axo_file::ConcatPath(folder, info);
  if (!axo_file::Exists(info_file)) Get(storage, axo_file::ConcatPath(remote_folder, info), info_file);
  return axo_file::ConcatPath(folder, axo_file::Name(backup2::GetLastSliceLocalPath(info_file)));
}

void FetchListing(const std::string& base, const std::string& local, const StringMap& info, backup2::Storage& storage,
                  StringMap& encrypted) {
  const auto last = info.find("last-slice");
  if (last != info.end() && str::EndsWith(last->second, ".dar")) return storage.Get(base + ".1.dar", local + ".1.dar");
  const std::string ending = backup2::GetExtByInfo(info);
  backup2::BackupToken token(axo_env::GetEnv("BACKUP_TOKEN"));
  const auto hash = info.find("key_hash");
  if (hash == info.end() || hash->second == token.Hash()) return storage.Get(base + ending, local + ".tgz");
  // Taken before the password is dropped, so the map gets the hash of the full token. The entry is
  // made after the download: a failed one leaves none.
  const std::string ours = token.Hash();
  token.DropParam("arch_password");
  backup2::GetStorage(token)->Get(base + ending, local + ".tgz.aes");
  encrypted[base + ".tgz.aes"] = ours;
}

/// The storage may not know that the backup's user was deleted: it wasn't in use then.
void MarkDeleted(const std::string& folder, const std::string& user, const std::string& info_file) {
  const auto deleted = str::Split<StringMap>(axo_file::ReadE(axo_file::ConcatPath(folder, backup2::DeletedNote)), "\n");
  const auto noted = deleted.find(user);
  if (noted == deleted.end()) return;
  StringMap info = backup2::GetInfoToChange(info_file);
  // Imported ones only tell when they were stored.
  const std::string made = info[info.contains("created") ? "created" : "finished"];
  // The times are compared as text. A backup made after the noted deletion belongs to a later user
  // of that name and stays unmarked; one of the same moment gets the mark.
  if (info.contains("deleted") || made > noted->second) return;
  info["deleted"] = noted->second;
  info.erase("created");
  backup2::SetInfo(info_file, info);
}

/// Who can write in the panel's storage could take the seals out, and have another customer's backup as his own. Where
/// the panel encrypts, he could also add one that isn't encrypted, with whatever he likes.
void MarkUnproven(const std::string& folder, const std::string& user, const std::string& info_file) {
  if (!backup2::IsAdminData(folder) || user == "root") return;
  StringMap info = backup2::GetInfoToChange(info_file);
  const backup2::BackupToken token(axo_env::GetEnv("BACKUP_TOKEN"));
  const bool could_be_added = token.IsEncrypted() && !backup2::IsForRootAlone(token);
  if (!could_be_added && !backup2::IsEncrypted(info["last-slice"])) return;
  // Seals that aren't empty, or a mark from before, end it here without a write. The lookup itself
  // adds an empty "seals" where there was none, which the erase below takes out again.
  if (!info["seals"].empty() || !info.try_emplace(backup2::Unproven, "yes").second) return;
  info.erase("seals");
  backup2::SetInfo(info_file, info);
}

}  // namespace

void Get(backup2::Storage& storage, const std::string& remote, const std::string& local) {
  try {
    Retry(
        "Failed download ", remote, [&] { storage.Get(remote, local); }, [&] { return IsMissing(storage, remote); });
  } catch (const std::exception& error) {
    // An "unauthorized" refusal leaves no mark, and a mark that is there already is kept as it is.
    const auto* refused = dynamic_cast<const axo_err::Error*>(&error);
    const bool marked = axo_file::Exists(local + ".attempts") || (refused && refused->type() == "unauthorized");
    if (!marked) backup2::CreateAttemptsFile(local);
    throw;
  }
}

void CommandGet(const axo_args::Result& args) {
  const auto storage = GetStorageByEnv();
  std::string local = GetArgPath(args.Args(0));
  AXO_LOG(logger, INFO, "Get '%s'", local.c_str());
  if (axo_file::Exists(local)) return;

  const std::string remote_folder = axo_file::SplitPath(str::CRGetWord(args.Args(0), "//")).first;
  const std::string folder = axo_file::SplitPath(local).first;
  // Comes before FirstFile, which may already fetch a side file into this folder.
  axo_file::MkDir(folder);
  if (args.Has("init") && (str::EndsWith(local, "part0") || str::EndsWith(local, "0.dar")))
    local = FirstFile(*storage, remote_folder, local);
  AXO_LOG(logger, EXT, "Download %s", local.c_str());

  const std::string note = GetArgPath(args.Param("tmp-file"));
  const std::string before = note.empty() ? "" : axo_file::ReadE(note);
  // The note names the file of an earlier call, so that files fetched one after another don't pile
  // up. It is rewritten only after Get succeeds; a failed fetch leaves the former path in it.
  if (!before.empty() && before != local) axo_file::RemoveFile(before);
  Get(*storage, axo_file::ConcatPath(remote_folder, axo_file::Name(local)), local);
  if (!note.empty()) axo_file::Replace(note, local);
}

void CommandUpdate(const std::string& info_file) {
  const std::string folder = axo_file::SplitPath(backup2::GetLastSliceLocalPath(info_file)).first;
  const std::string remote = axo_file::ConcatPath(folder, axo_file::Name(info_file));
  const auto storage = GetStorageByEnv();
  // Each attempt checks the server anew, and a Put that returns false becomes an exception, since
  // Retry repeats only what throws.
  const auto put = [&] {
    storage->CheckServer();
    if (!storage->Put(remote, info_file)) throw std::runtime_error("The storage has no room for '" + remote + "'");
  };
  // Others wait behind this one: nothing comes of a file that has gone.
  Retry("Cant update", remote, put, [&] { return !axo_file::Exists(info_file); });
}

bool DownloadInfoFile(const std::string& folder, backup2::Storage& storage, StringMap& encrypted,
                      const std::string& name) {
  const std::string ending = ".info";
  // Other names count as done: false is for failures.
  if (!str::EndsWith(name, ending) || name.find('#') != std::string::npos) return true;
  AXO_LOG(logger, EXTINFO, "Download %s", name.c_str());
  try {
    const std::string base = name.substr(0, name.size() - ending.size());
    const std::string local = axo_file::ConcatPath(folder, base);
    // Only with its listing it is a backup.
    backup2::MakeBeside(local + ending, [&](const std::string& fresh) {
      storage.Get(name, fresh);
      // Checked before the parsing, so that an oversized file isn't read into a map.
      if (axo_file::Info(fresh).Size() > MostInfo) throw std::runtime_error("'" + name + "' is too large");
      CheckValues(name, backup2::GetInfo(fresh));
      const std::string user = backup2::GetUserName(axo_file::Name(name));
      MarkDeleted(folder, user, fresh);
      MarkUnproven(folder, user, fresh);
      FetchListing(base, local, backup2::GetInfo(fresh), storage, encrypted);
    });
    return true;
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Cant download file: '%s'", error.what());
    return false;
  }
}

}  // namespace backup2_copy
