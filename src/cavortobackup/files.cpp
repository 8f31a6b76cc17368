// Files of a backup that come back without the program that restores whole items.
#include <backup/engine/backup.h>
#include <backup/engine/error.h>
#include <backup/engine/extractor.h>
#include <backup/engine/helper.h>
#include <backup/engine/tmpdir.h>
#include <backup/engine/unpacked.h>
#include <backup/kit/request.h>
#include <backup/runner/restore.h>
#include <cavortobackup/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/action.h>

namespace cavorto_backup {
namespace {

using axo_file::safe::Folder;
using backup_engine::EBackup;
using backup_engine::backup_system::Backup;
using backup_engine::backup_system::Data;
using backup_pages::logger;
using tvo_api::Session;
namespace helper = backup_engine::helper;

std::string InTmp(const char* name) {
  return axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), name);
}

/// The folder of an item that has the path, or lies right in it. Throws EBackup("wrong_archive").
std::string BaseOf(const Data& item, const std::string& path) {
  // The first part that fits decides. With a base of /home/u/m1, the paths /home/u/m1,
  // /home/u/m1/disk and the parent /home/u fit; /home/u/m10 doesn't, as the prefix is compared
  // with a slash at its end.
  for (const Data& part : item.parts()) {
    const std::string base = helper::NoBackSlashed(part.get("basepath"));
    if (base.empty()) continue;
    if (path == base || path.starts_with(helper::BackSlashed(base)) || path == axo_file::SplitPath(base).first)
      return base;
  }
  throw EBackup("wrong_archive");
}

/// In whose home a path lies. Elsewhere it is the server's own, and nobody's but the highest administrators' to write.
std::string HomeOwner(const Session& ses, const std::string& owner, const std::string& path) {
  // An owner whose account is gone counts as none, so the check for the highest administrators
  // applies.
  if (!owner.empty() && axo_user::Exists(owner)) {
    const std::string home = axo_file::GoodPath(axo_user::GetHome(owner));
    // A home of / would take in the whole server, hence the size. The added slash keeps /home/ann2
    // out of /home/ann.
    if (home.size() > 1 && axo_file::GoodPath(path).starts_with(home + "/")) return owner;
  }
  backup_pages::RequireSuper(ses, "path", path);
  return {};
}

/// Unpacks archives that somebody has fetched already.
class ExtractAndSetAttrs : public tvo_api::Action {
 public:
  ExtractAndSetAttrs() : Action("extract_and_set_attrs", axo_access::AccessAdmin) {}

  // Takes one archive from "filename" and "archive", or else a list from "archives_names", whose
  // files lie in "archives_dir". When both are given, the list is ignored.
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string destination = ses.Param("destination"), file = ses.Param("filename"),
                      archive = ses.Param("archive");
    backup_pages::RequireSuper(ses, "path", destination);
    if (!destination.starts_with('/')) throw axo_err::Value("destination", destination);
    const backup_engine::UseBackupTmp in_use;
    if (!file.empty() && !archive.empty()) return Do(destination, {file, archive});
    // The order counts: Do removes what an archive records as deleted, so an increment has to
    // stand after the archive that it builds on.
    for (const auto& name : str::Split<StringList>(ses.Param("archives_names"), ", ")) {
      // A name with folders, such as backup_1/user/m1.tgz, is looked up as m1.tgz in
      // "archives_dir", but goes on to Do in full.
      const std::string local = axo_file::ConcatPath(ses.Param("archives_dir"), axo_file::Name(name));
      if (!axo_file::Exists(local)) throw EBackup("missed_archive", axo_file::Name(name));
      Do(destination, {local, name});
    }
  }

 private:
  // Unpacks into a temporary folder, moves what stands at the base path of each part to the
  // destination, and then applies the deletions that the listing records.
  static void Do(const std::string& destination,
                 const backup_engine::backup_extract::Extractor::DownloadedArchive& one) {
    const axo_file::TmpDir folder(InTmp("extract"));
    const backup_engine::backup_extract::Extractor extractor;
    extractor.Do(one, folder.path);
    const auto listing = Backup(one.backup_id(), false).FindListing(one.archive());
    const Folder unpacked(folder.path);
    for (const Data& part : listing.data.parts()) {
      const std::string base = helper::NoBackSlashed(part.get("basepath"));
      if (base.empty() || !backup_engine::FolderBelow(unpacked, axo_file::SplitPath(base).first)) continue;
      // Nothing lies there when nothing has changed since the archive before.
      new axo_job::MoveFile(folder.path + (base == "/" ? "" : base), destination);
    }
    // What was deleted since the archive before is gone here too.
    for (auto record = listing.listing.First(); !(record == backup_engine::ReadListing::End());
         record = listing.listing.Next())
      if (record.state() == "del") Delete(listing.data, record.name(), destination);
  }

  // Cuts the base path of a part off the recorded path and takes the rest below the destination.
  // With a base of /home/u/m1/ the path /home/u/m1/logs/a gives the folder /logs and the name a.
  static void Delete(const Data& item, const std::string& path, const std::string& destination) {
    // The added slash makes a path that ends in /.. match too.
    if ((path + "/").find("/../") != std::string::npos) return;
    if (!axo_file::Info(destination, axo_file::IgnoreMissed).IsDir()) return;
    for (const Data& part : item.parts()) {
      const std::string base = helper::BackSlashed(part.get("basepath"));
      if (base == "/" || !path.starts_with(base)) continue;
      const auto [above, name] = axo_file::SplitPath(axo_file::GoodPath("/" + path.substr(base.size())));
      // Without such a folder there is nothing to remove, and an empty name would mean the
      // destination itself.
      if (const Folder folder = backup_engine::FolderBelow(Folder(destination), above); folder && !name.empty())
        new axo_job::safe::RemoveFile(folder, name);
    }
  }
};

}  // namespace

// More than one entry of the backup may have the wanted Id, so the loop goes through them all.
// Files that stand in the way are gathered and reported only after the loop, so that one of them
// doesn't keep the rest from coming back.
void RestoreFile(Session& ses, const backup_pages::ChosenFile& file) {
  const std::string path = helper::NoBackSlashed(file.path);
  if ((path + "/").find("/../") != std::string::npos) throw axo_err::Value("elid", path);
  const backup_runner::Archives archives(file.backup);
  StringList restored, standing;
  for (const Data& item : Backup(file.backup, false).GetAlldata(backup_pages::MakeAuth(ses.auth))) {
    if (item.Id() != file.item) continue;
    // BaseOf lets only the parent of the base be shorter than it. A choice of /home/u for a base
    // of /home/u/m1 thus restores /home/u/m1, and not its neighbours.
    const std::string base = BaseOf(item, path), target = path.size() < base.size() ? base : path;
    // Asked before anything is unpacked, since it refuses those who may not write there.
    const std::string owner = HomeOwner(ses, backup_engine::backup_system::OwnerOf(item), target);
    const axo_file::TmpDir folder(InTmp("extract"));
    // An unchanged file lies in an earlier archive.
    const auto gaps = backup_runner::Unpack(archives.Of(item), folder.path + "/files");
    if (backup_runner::PutBack(folder.path + "/files", gaps, target, target, owner, standing))
      restored.push_back(target);
  }
  // The list is empty too when no entry has the wanted Id.
  if (restored.empty()) throw EBackup("no_archive", path);
  // All others are back.
  if (!standing.empty()) throw axo_err::Exists("file", str::Join(standing, ", "));
  const std::string what = restored.size() > 1 ? "files" : file.is_dir ? "dir" : "file";
  ses.NewBanner(what + "_restored", Session::Banner::Info).SetParam("file", str::Join(restored, ", "));
}

void MakeExtraction() {
  new ExtractAndSetAttrs;
}

}  // namespace cavorto_backup
