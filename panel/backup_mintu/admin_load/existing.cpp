#include "existing.h"

#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <backup_mintu/import.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <storage/token.h>

#include <algorithm>
#include <stdexcept>

namespace backup_import {
namespace {

using axo_file::ConcatPath;

axo_log::Module logger("main", "panvera");

constexpr char Part[] = ".part";

class Takeover {
 public:
  explicit Takeover(const PutParams& params)
      : folder_(params.folder),
        caller_(params.caller),
        same_users_(params.same_users),
        settings_("panvera", "", ""),
        storage_(OpenStorage()),
        local_("type=local") {
    if (!params.password.empty()) local_.SetParam("arch_password", str::base64::Encode(params.password));
    local_.SetParam("path", folder_);
  }

  void Take(const std::string& name) {
    const StringMap info = backup2::GetInfo(ConcatPath(folder_, name));
    known.insert(name);
    const auto hash = info.find("key_hash");
    if (hash != info.end() && hash->second != local_.Hash()) throw axo_err::Error("backup2_invalid_password");
    try {
      // One of a cluster's node is described by another side file too.
      TakeFiles(name, info, name.find('#') == std::string::npos);
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "Cant process info: %s: %s", name.c_str(), error.what());
      Report(name, caller_, error);
    }
  }

  StringSet known;

 private:
  backup2::StoragePtr OpenStorage() const {
    const auto token = settings_.storage().find("BACKUP_TOKEN");
    backup2::BackupToken given(token == settings_.storage().end() ? "" : token->second);
    given.DropParam("arch_password");  // they are encrypted already
    given.SetParam("copy", "yes");     // the administrator keeps his own files
    const backup2::StoragePtr storage = backup2::GetStorage(given);
    storage->CheckServer();
    return storage;
  }

  void TakeFiles(const std::string& name, const StringMap& info, bool put) {
    const auto last = info.find("last-slice");
    const auto [place, slice] = axo_file::SplitPath(last == info.end() ? "" : last->second);
    const auto [user, date] = axo_file::SplitPath(place);
    if (!backup2::IsSafeName(user) || !backup2::IsSafeName(date) || !backup2::IsSafeName(slice))
      throw std::runtime_error("It doesn't tell where it belongs");
    const std::string index = ConcatPath(settings_.local_dir(), user, date);
    std::string trouble;
    if (put && axo_file::Exists(ConcatPath(index, name))) {
      trouble = "The panel has a backup of " + user + " from " + date + " already";
      put = false;
    }
    // A customer sees all backups of his name, and these may be somebody else's.
    const bool is_taken = put && !same_users_ && user != "root" && !info.contains("deleted") && axo_user::Exists(user);
    if (is_taken) put = false;

    std::string archive = slice;
    StringVector pieces = {slice};
    const size_t part = slice.rfind(Part);
    if (part != std::string::npos && !str::EndsWith(slice, backup2::GetExtByInfo(info))) {
      archive.resize(part);
      pieces = backup2::GetPieces(slice);
      std::ranges::reverse(pieces);
    }
    // Nobody is to rely on a backup with holes.
    for (const std::string& piece : pieces)
      if (!Has(piece)) {
        put = false;
        trouble = "Not found: " + piece;
      }
    if (put) storage_->MkDir(place);
    for (const std::string& piece : pieces) Put(place, piece, put);

    std::string listing = archive.substr(1);
    if (archive.starts_with('C')) listing.replace(0, std::min<size_t>(listing.size(), 10), "custom");
    const bool listed = Has(listing);
    if (listed) Put(place, listing, put);
    if (is_taken) throw axo_err::Error("account_taken", "", user);
    if (!trouble.empty()) throw std::runtime_error(trouble);
    if (!put) return;
    backup2::MkLocalDir(settings_.local_dir(), user, date);
    if (listed)
      backup2::GetStorage(local_)->Get(listing, ConcatPath(index, backup2::StripSliceNumber(listing) + ".tgz"));
    Put(place, name, put);
    axo_file::Copy(ConcatPath(folder_, name), ConcatPath(index, name));
  }

  bool Has(const std::string& name) const {
    const std::string path = ConcatPath(folder_, name);
    const bool has = axo_file::Info(path, axo_file::IgnoreMissed | axo_file::NoFollow).IsFile();
    if (!has) AXO_LOG(logger, WARNING, "Not found: %s", path.c_str());
    return has;
  }

  void Put(const std::string& place, const std::string& name, bool put) {
    known.insert(name);
    if (put && !storage_->Put(ConcatPath(place, name), ConcatPath(folder_, name)))
      throw std::runtime_error("There is no room for " + name);
  }

  const std::string folder_, caller_;
  const bool same_users_;
  const backup2::Settings settings_;
  const backup2::StoragePtr storage_;
  backup2::BackupToken local_;
};

}  // namespace

StringSet PutBackups(const StringVector& infos, const PutParams& params) {
  if (infos.empty()) return {};
  Takeover takeover(params);
  for (const std::string& name : infos) takeover.Take(name);
  return takeover.known;
}

}  // namespace backup_import
