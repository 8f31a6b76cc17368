// "backup2.list": the caller's own backups, and what each of them holds.
#include <backup_common/kit/journal.h>
#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <storage/names.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/error.h>
#include <tvoapi/xmlcache.h>

#include <utility>

#include "contents.h"
#include "page.h"
#include "pieces.h"
#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

using tvo_api::Authen;
using tvo_api::Session;

// The key of a row in ActionType, the folder in the listing that holds the databases, and the one
// "elid" that ActionDBList accepts.
const std::string System = ".system";

// `info` is a copy because its operator[] adds what is missing: a side file without a size gives
// an empty cell, not an error.
void AddRow(Session& ses, const std::string& file_name, StringMap info) {
  const std::string date = backup2::GetDate(file_name);
  ses.NewElem();
  if (date == "custom") {
    ses.AddChildNode("custom", "");
  } else {
    for (const std::string key : {"finished", "duration"}) ses.AddChildNode(key, info[key]);
  }
  // Stays "custom" for an imported backup, as that is how other pages find it; the date that
  // people see stands in "name".
  ses.AddChildNode("date", date);
  const auto name = ses.AddChildNode("name", date == "custom" ? info["date"] : date);
  if (info["type"] == "full") name.SetProp("color", "blue");
  ses.AddChildNode("size", info["size"]);
}

// The first page inside a backup. It has at most two rows, and their ids are the names of the
// folders that the next pages open.
class ActionType : public tvo_api::ListAction {
 public:
  explicit ActionType(const Action* list) : ListAction("type", axo_access::AccessUser, list) {}
  bool CheckAccess(const Authen& who) const override { return HasLocalDir(who); }

  void List(Session& ses) const override {
    std::string backup = ses.Param("elid");
    if (backup.empty()) throw axo_err::Missed("elid", "");
    // The order counts: the name must be that of a backup before the right to it is tested, and
    // both come before its listing is fetched.
    if (!backup2::CheckDate(backup)) throw axo_err::Value("list_type", backup);
    CheckUserAccess(ses, backup);
    ses.NewNode("plid", backup);
    BreadCrumb(ses.NewNode("breadcrumb"), GetTitle(ses, backup), name(), ses.Param("elid"));

    const Kinds kinds = GetKinds(GetListing(ses, backup));
    if (kinds.databases) AddKind(ses, System);
    if (kinds.files) AddKind(ses, "data");
    // The button would lead to a list without rows.
    if (!kinds.databases) RemoveToolBtn(ses, "db");
  }

 private:
  static void AddKind(Session& ses, const std::string& kind) {
    ses.NewElem();
    ses.AddChildNode("id", kind);
    ses.AddChildNode("name", kind);
  }
};

class ActionFiles : public tvo_api::ListAction {
 public:
  explicit ActionFiles(const Action* list) : ListAction("files", axo_access::AccessUser, list), restore_(this) {}
  bool CheckAccess(const Authen& who) const override { return HasLocalDir(who); }

  void List(Session& ses) const override {
    // Its constructor throws on a bad place, so the lines below work with a checked one.
    const Catalog place(ses);
    CheckUserAccess(ses, place.catalog());
    place.FixBackLink("backup2.list.type");
    place.MakeBreadCrumbs(name(), "backup2.list.type");
    // Takes the folder by its names in the archive, as ReadFolder does below, not by the keys in
    // the links.
    const EntryRows rows(ses, place.folder());
    ReadFolder(GetListing(ses, place.catalog()), place.folder(), [&](const Entry& entry) { rows.AddFile(entry); });
  }

 private:
  // A member made with `this`, so it is the child of this list and lives as long. ActionDBList has
  // one of its own.
  ActionRestore restore_;
};

class ActionDBList : public tvo_api::ListAction {
 public:
  explicit ActionDBList(const Action* list) : ListAction("db", axo_access::AccessUser, list), restore_(this) {}
  bool CheckAccess(const Authen& who) const override { return HasLocalDir(who); }

  void List(Session& ses) const override {
    std::string backup = ses.Param("plid");
    const std::string elid = ses.Param("elid");
    if (elid.empty()) throw axo_err::Missed("elid", "");
    if (!backup2::CheckDate(backup)) throw axo_err::Value("plid", backup);
    CheckUserAccess(ses, backup);
    if (elid != System) throw axo_err::Value("elid", elid);
    // Here "plid" came as the backup alone. The reply adds the folder, as the pages of files do,
    // so a restore from here gets the whole way.
    ses.NewNode("plid", backup + "/" + elid);
    const auto crumbs = ses.NewNode("breadcrumb");
    BreadCrumb(crumbs, GetTitle(ses, backup), "backup2.list.type", backup);
    // The reader sees a translated word, while the link keeps the real name of the folder.
    BreadCrumb(crumbs, tvo_api::Messages(ses.conn.lang(), name(), false).Msg("system"), name(), System, backup);
    const EntryRows rows(ses, System);
    ReadFolder(GetListing(ses, backup), System, [&](const Entry& entry) {
      // Other entries of the folder are passed over.
      if (str::StartsWith(entry.name, "db")) rows.AddDatabase(entry);
    });
  }

 private:
  ActionRestore restore_;
};

// Owns the pages below it. Each gets `this` as its parent, which makes their names begin with this
// one's: "backup2.list.type".
class ActionBackupList : public tvo_api::ListAction {
 public:
  ActionBackupList() : ListAction("backup2.list", axo_access::AccessUser), type_(this), files_(this), db_(this) {}

  void List(Session& ses) const override {
    const std::string local_dir = backup2::GetLocalDir(ses.auth), user = GetOwner(ses.auth);
    if (local_dir.empty()) tvo_api::NotConfiguredAlternate("nobackup", "backup2.settings", "enabled=on");
    const bool saving = axo_task::IsRuning("sbin/backup2", user, "backup2");
    if (saving) ses.NewBanner("backup2_backup_run", Session::Banner::Info);
    const std::string hash = GetStorageToken(ses.auth).Hash();
    StringSet restored;
    GetRestoreList(ses, restored);
    // Holds for the user, not for one backup, so while it is true every row is marked.
    const bool restoring = !restored.empty() || IsRestoring(user);
    if (saving || restoring) LookAgain(ses);
    bool dar = false;
    StringVector info_files;
    backup2::GetInfoFiles(info_files, local_dir, true, user, "");
    for (const std::string& info_file : info_files) {
      // Tested by the file's name alone, before the file is read.
      if (!IsShown(info_file)) continue;
      const StringMap info = backup2::GetInfo(info_file);
      if (!backup2::IsHis(info)) continue;
      // After IsHis, so that another's archive brings no banner, and before the password, which
      // doesn't matter for these. The exchange lets only the first one add the banner.
      if (IsDar(info)) {
        if (!std::exchange(dar, true)) AddDarBanner(ses);
        continue;
      }
      // One made with another password than the present one is left out without a word.
      if (NeedsPassword(info, hash)) continue;
      AddRow(ses, axo_file::Name(info_file), info);
      if (restoring) ses.AddChildNode("restore", "on");
    }
  }

 private:
  ActionType type_;
  ActionFiles files_;
  ActionDBList db_;
};

}  // namespace

// One object is enough, as the pages inside a backup are its members.
void AddOwnLists() {
  new ActionBackupList;
}

}  // namespace tvopriv_action_backup2
