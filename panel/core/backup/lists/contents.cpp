/*
 * Reads what a backup holds from its listing, an archive that sbin/tvotar prints line by line, and
 * turns the lines into rows for the panel. GetListing finds the listing and has IndexDecryptor
 * open it first if it is still encrypted. ReadFolder passes the lines of one folder on as Entry
 * objects, which EntryRows adds to the reply as files or databases. GetKinds only tells whether
 * there are files and databases at all. A listing that can't be had counts as empty.
 */
#include "contents.h"

#include <backup_common/kit/encode.h>
#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream.h>
#include <storage/beside.h>
#include <storage/crypt.h>

#include <stdexcept>

#include "page.h"
#include "restores.h"
#include "stored.h"

namespace {

axo_log::Module logger("backup", "panvera");

/// Each takes a kilobyte of the panel's memory, and more with a long name, whatever its folder's. A small archive from
/// elsewhere can have millions in a folder.
constexpr std::size_t MostRows = 100'000, UsualLine = 256;

axo_proc::Execute ListFolder(const std::string& listing, const std::string& folder) {
  StringVector call = {"sbin/tvotar", "--extract", listing, "--list-only"};
  if (!folder.empty()) call.push_back(folder);
  return axo_proc::Execute(call, axo_proc::Execute::OutPipe);
}

/// openssl takes some wrong passwords in a thousand for right ones.
bool IsListing(const std::string& path) {
  auto lines = ListFolder(path, "");
  bool any = false;
  // Reads to the end even after a hit, so that the tool can finish and its result counts. A
  // listing without a single entry is refused too.
  for (std::string line; axo_stream::GetLine(lines.Out(), line);) any |= line.find('\t') != std::string::npos;
  return any && lines.Result() == 0;
}

}  // namespace

namespace backup2 {

// failed_ holds, for each listing still encrypted, the hash of the password that last failed on
// it. If the file is missing, nothing waits to be decrypted.
IndexDecryptor::IndexDecryptor(const std::string& local_dir, const BackupToken& token)
    : local_dir_(local_dir), list_file_(axo_file::ConcatPath(local_dir, ".encrypted_indexes")), token_(token) {
  if (!axo_file::Exists(list_file_)) return;
  axo_file::Lock lock;
  failed_ = str::Split<StringMap>(lock.DoLock(list_file_, false).Read(), "\n");
}

std::string IndexDecryptor::KeyOf(const std::string& info_file) const {
  // Some paths come with two slashes behind the local folder.
  const std::string path = axo_file::GoodPath(info_file), folder = local_dir_ + "/";
  if (!str::StartsWith(path, folder)) return {};
  // With the local folder "/b", "/b//ann/x.info" becomes "ann/x.tgz.aes".
  return path.substr(folder.size(), path.rfind(".info") - folder.size()) + ".tgz.aes";
}

bool IndexDecryptor::TryDecrypt(const std::string& info_file) {
  const std::string key = KeyOf(info_file);
  // Not in the list means that there is nothing to decrypt, which counts as success.
  if (!failed_.contains(key)) return true;
  const std::string encrypted = axo_file::ConcatPath(local_dir_, key);
  const std::string listing = encrypted.substr(0, encrypted.rfind(".aes"));
  const std::string hash = token_.Hash();
  // This password has failed already. A new one has another hash, and so gets its try.
  if (failed_[key] == hash) return false;
  bool open = false;
  try {
    MakeBeside(listing, [&](const std::string& fresh) {
      Cipher(Cipher::Decrypt, str::base64::Decode(token_.GetParam("arch_password")), encrypted, fresh).Finish();
      // Throwing here treats a wrong password that the cipher let pass like one that it refused.
      if (!IsListing(fresh)) throw std::runtime_error("The password doesn't open it");
    });
    open = true;
  } catch (const std::exception& error) {
    AXO_LOG(logger, INFO, "'%s' stays encrypted: %s", encrypted.c_str(), error.what());
  }

  // The copy utility changes the list too: only this entry is ours.
  axo_file::Lock lock;
  // The decryption ran without the lock, so the list is read again before it is changed.
  failed_ = str::Split<StringMap>(lock.DoLock(list_file_, true).Read(), "\n");
  open |= axo_file::Exists(listing);  // another request was quicker
  if (!open)
    failed_[key] = hash;
  else
    failed_.erase(key);
  lock.Write(str::Join(failed_, "\n"));
  if (failed_.empty()) axo_file::RemoveFile(list_file_);
  // Goes last, once the listing is there and the entry is off the list.
  if (open) axo_file::RemoveFile(encrypted);
  return open;
}

}  // namespace backup2

namespace tvopriv_action_backup2 {

// A line has seven fields with tabs between them: path, owner, group, mode, type, detail, size. Of
// "data/a.txt" only "a.txt" is kept as the name. The detail is the time of a file, or the target
// of a link.
Entry::Entry(const std::string& line) {
  std::string rest = line;
  name = backup2::DecodeFileName(axo_file::Name(str::GetWord(rest, '\t')));
  for (int skipped = 0; skipped < 3; ++skipped) str::GetWord(rest, '\t');  // owner, group, mode
  type = str::GetWord(rest, '\t');
  detail = str::GetWord(rest, '\t');
  size = str::GetWord(rest, '\t');
}

std::string GetListing(const tvo_api::Session& ses, const std::string& backup) {
  const std::string local_dir = backup2::GetLocalDir(ses.auth), user = GetOwner(ses.auth);
  const std::string listing = backup2::GetIndexFile(local_dir, user, backup);
  if (!axo_file::Exists(listing))
    backup2::IndexDecryptor(local_dir, GetStorageToken(ses.auth))
        .TryDecrypt(backup2::GetInfoFile(local_dir, user, backup));
  // The path is returned even if decryption failed; ReadFolder and GetKinds then find no file and
  // give nothing.
  return listing;
}

void ReadFolder(const std::string& listing, const std::string& folder, const std::function<void(const Entry&)>& each) {
  if (!axo_file::Exists(listing)) return;
  auto lines = ListFolder(listing, folder);
  std::size_t rows = 0;
  for (std::string line; axo_stream::GetLine(lines.Out(), line, '\n', true); each(Entry(line)))
    if ((rows += 1 + (line.size() - folder.size()) / UsualLine) > MostRows)
      throw axo_session::BaseSession::RecordLimitExceeded();
}

Kinds GetKinds(const std::string& listing) {
  Kinds kinds;
  if (!axo_file::Exists(listing)) return kinds;
  axo_proc::Execute lines({"sbin/tvotar", "--list", listing}, axo_proc::Execute::OutPipe);
  // They are in the order of their bytes: what comes behind the first file needn't be read.
  for (std::string line; !kinds.files && axo_stream::GetLine(lines.Out(), line, '\n', true);) {
    // ".system/db" sorts before "data/", so databases have been seen by the time the first file
    // ends the loop.
    kinds.databases |= line.starts_with(".system/db");
    kinds.files |= line.starts_with("data/");
  }
  // The tool may still be writing when the loop stops early.
  lines.Terminate();
  return kinds;
}

EntryRows::EntryRows(tvo_api::Session& ses, const std::string& folder) : ses_(ses), folder_(folder) {
  GetRestoreList(ses, restored_);
  if (!restored_.empty()) LookAgain(ses);
}

void EntryRows::AddState(const Entry& entry) const {
  // As long as anything is being restored no row offers a download, while "restore" marks just the
  // entries concerned.
  if (!restored_.empty()) ses_.AddChildNode("disabled_download", "on");
  if (restored_.contains(axo_file::ConcatPath(folder_, entry.name))) ses_.AddChildNode("restore", "on");
}

// undo_time is null in an ordinary list. In a list with undo it points to a text, and an empty one
// sets "undo_type" to off.
void EntryRows::AddFile(const Entry& entry, const std::string* undo_time) const {
  const auto [key, shown] = backup2::EncodeBadFileName(entry.name);
  ses_.NewElem();
  ses_.AddChildNode("kname", key.empty() ? shown : key);
  ses_.AddChildNode("name", shown);
  AddState(entry);
  const bool link = entry.type == "link" || entry.type == "hard";
  if (link) {
    const std::string target = backup2::EncodeBadFileName(backup2::DecodeFileName(entry.detail)).second;
    ses_.AddChildNode(entry.type, shown + " -> " + target);
  }
  // An ordinary list tells a link by the node named after its type, so "type" is left out there.
  if (!link || undo_time) ses_.AddChildNode("type", entry.type);
  if (undo_time && !undo_time->empty()) ses_.AddChildNode("undo_time", *undo_time);
  if (undo_time) ses_.AddChildNode("undo_type", str::OnOff(!undo_time->empty()));
  // Only for a file is the detail a time, in seconds, so links and folders stop here.
  if (entry.type != "file") return;
  ses_.AddChildNode("time", axo_date::DateTime(str::Int64(entry.detail)).AsDateTime());
  ses_.AddChildNode("size", entry.size);
  ses_.AddChildNode("fileson", "yes");
}

void EntryRows::AddDatabase(const Entry& entry) const {
  std::string name = entry.name;  // "db.mysql.shop"
  str::GetWord(name, '.');
  // "db.mysql.shop" gives the server "mysql" and leaves "shop". Further dots stay in the name, and
  // "elname" keeps the whole.
  const std::string server = str::GetWord(name, '.');
  ses_.NewElem();
  ses_.AddChildNode("elname", entry.name);
  AddState(entry);
  ses_.AddChildNode("name", name);
  ses_.AddChildNode("db_type", server);
  ses_.AddChildNode("size", entry.size);
}

}  // namespace tvopriv_action_backup2
