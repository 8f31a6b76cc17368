// "backup2.superlist.roots": the server's own files in a backup, and the way back from a restore of them.
#include <backup_common/kit/encode.h>
#include <core/backup/state.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>

#include "contents.h"
#include "page.h"
#include "pieces.h"
#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

using axo_file::safe::Folder;
using tvo_api::Authen;
using tvo_api::Session;

axo_log::Module logger("backup", "panvera");

/// Where restores keep what they replace, by its path from "/" on.
std::string GetUndoPath(const std::string& path) {
  return axo_file::ConcatPath(AdminData, "undo/root", path);
}

/// What an undo could bring back in a folder, with the time of its last change.
StringMap GetMapFiles(const std::string& folder) {
  StringMap files;
  for (axo_file::Dir dir(GetUndoPath(folder), axo_file::IgnoreMissed); dir.Read();) {
    const auto info = dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    if (info.IsFile() || info.IsDir()) files[dir.name()] = axo_date::DateTime(info.Time()).AsDateTime();
  }
  return files;
}

/// The folders that are saved every night, and those above them: a listing has no lines for these.
StringSet GetSavedFolders(const Session& ses) {
  StringSet folders;
  const auto job = tvo_api::Fetch(ses, "backup2.item.info", {{"elid", GetOwner(ses.auth)}});
  for (const auto& folder : job.GetNodes("/doc/files/folder"))
    for (std::string path = folder.Str(); !path.empty(); str::RGetWord(path, '/')) folders.insert(path);
  return folders;
}

class ActionRootBackupList : public tvo_api::ListAction {
 public:
  ActionRootBackupList() : ListAction("backup2.superlist.roots", axo_access::AccessSuper), restore_(this) {}
  bool CheckAccess(const Authen&) const override { return backup2::HasBackup(); }

  void List(Session& ses) const override {
    const Catalog place(ses);
    place.FixBackLink("backup2.superlist.users");
    place.MakeBreadCrumbs(name(), "backup2.superlist.users");
    std::string folder = place.folder();
    if (str::GetWord(folder, '/') != "root") throw axo_err::Value("plid", ses.Param("plid"));

    AXO_DEBUG(logger, "Find path %s", folder.c_str());
    const StringMap undo = GetMapFiles(folder);
    const EntryRows rows(ses, place.folder());
    StringSet shown;
    const auto add = [&](const Entry& entry) {
      // The panel's databases come with a download. No restore puts them under a running panel.
      if (folder.empty() && entry.name == ".system") return;
      const auto copy = undo.find(entry.name);
      const std::string time = copy == undo.end() ? "" : copy->second;
      if (shown.insert(entry.name).second) rows.AddFile(entry, &time);
    };
    ReadFolder(GetListing(ses, place.catalog()), folder, add);
    for (const std::string& saved : GetSavedFolders(ses))
      if (axo_file::SplitPath(saved).first == folder) add(Entry(backup2::EncodeFileName(saved) + "\t\t\t\tdir"));
  }

 private:
  ActionRestore restore_;
};

/// Swaps files with the copies that a restore has kept of them, so that a second undo brings the restored ones back.
class ActionUndo : public tvo_api::Action {
 public:
  ActionUndo() : Action("backup2.superlist.roots.undo", axo_access::AccessSuper) {}
  bool CheckAccess(const Authen& who) const override { return HasLocalDir(who); }

  void Execute(Session& ses) const override {
    std::string folder = ses.Param("plid");
    str::GetWord(folder, '/');  // the date
    if (str::GetWord(folder, '/') != "root") throw axo_err::Value("plid", ses.Param("plid"));
    AXO_DEBUG(logger, "plid %s - path %s", ses.Param("plid").c_str(), folder.c_str());
    StringVector items;
    axo_session::SplitElid(ses.Param("elid"), items);
    for (const std::string& item : items) UndoFiles(backup2::DecodeBadFileName(item), backup2::DecodeBadPath(folder));
    ses.Ok();
  }

 private:
  static void UndoFiles(const std::string& name, const std::string& folder) {
    const std::string kept = GetUndoPath(folder), path = axo_file::GoodPath("/" + folder + "/");
    if (!axo_file::Exists(kept) || !axo_file::Exists(path)) return;  // the other files are brought back all the same
    const Folder saved(kept), live(path);
    if (saved.Info(name).IsMissed()) return;
    const auto now = live.Info(name);
    if (now.IsFile() && saved.Info(name).IsFile()) {
      Swap(name, saved, live);
    } else if (saved.Info(name).IsDir() &&
               axo_file::Info(axo_file::ConcatPath(path, name), axo_file::IgnoreMissed).IsDir()) {
      // A link to a folder by now, perhaps: the restore went through it too.
      for (auto dir = saved.GetFolder(name).GetDir(); dir.Read();)
        UndoFiles(dir.name(), axo_file::ConcatPath(folder, name));
    }
  }

  /// Each file is whole at any moment: a full disk or a reader in between finds the old one or the new one. Restores
  /// know by its time whether a file is the one that they have brought.
  static void Swap(const std::string& name, const Folder& saved, const Folder& live) {
    const std::string fresh = name + ".tmp-panvera";
    live.CopyWhole(name, saved, fresh);
    try {
      saved.CopyWhole(name, live, fresh);
      live.Move(fresh, live, name);
    } catch (...) {
      live.Remove(fresh, false);
      saved.Remove(fresh, false);
      throw;
    }
    saved.Move(fresh, saved, name);
  }
};

}  // namespace

void AddServerFiles() {
  new ActionRootBackupList;
  new ActionUndo;
}

}  // namespace tvopriv_action_backup2
