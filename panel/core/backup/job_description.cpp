#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <unistd.h>

// "backup2.item.info": what a backup of a user holds, and where it goes. Events of other modules add the files and what
// each module dumps itself.
namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

const std::string AdminData = "var/backup/panvera";

/// Where backups go, and how many of them may lie there.
struct Place {
  std::string token, local_dir, size_limit, count_limit;
};

Place PanelPlace() {
  return {axo_cf::GetParam("BackupToken"), AdminData, axo_cf::GetParam("BackupSizeLimit"),
          axo_cf::GetParam("BackupCountLimit")};
}

Place OwnPlace(const tvo_db::User& user) {
  return {user.BackupToken, axo_file::ConcatPath(AdminData + ".private", user.Name), user.BackupSizeLimit,
          user.BackupCountLimit};
}

/// Adds "storage", or with the prefix "user_" the second one, and what goes with it.
axo_xml::XmlNode AddPlace(tvo_api::Session& ses, const Place& place, const std::string& prefix = "") {
  const auto storage = ses.NewNode(prefix + "storage", place.token);
  storage.SetProp("local_dir", place.local_dir).SetProp("slice_size", axo_cf::GetParam("BackupSliceSize"));
  storage.SetProp("size_limit", place.size_limit).SetProp("count_limit", place.count_limit);
  ses.NewNode(prefix + "size_limit", place.size_limit);
  ses.NewNode(prefix + "local_dir", place.local_dir);
  return storage;
}

/// Nobody has said where backups go: only imports take this.
void SetDefaultSettings(tvo_api::Session& ses) {
  Place place = PanelPlace();
  place.token = "type=local;path=/var/backup";
  AddPlace(ses, place).DropProp("size_limit");
  ses.NewNode("disabled");
}

class ActionBackupInfo : public tvo_api::Action {
 public:
  ActionBackupInfo() : Action("backup2.item.info", axo_access::AccessAdmin) {}

  bool IsModify(const tvo_api::Session&) const override { return false; }

  void Execute(tvo_api::Session& ses) const override {
    // The storage's log-in and the archive password open root's own backup too.
    if (!ses.conn.isInternal() && ses.auth.level() < axo_access::Super) throw axo_err::Access("function", name());
    ses.NewNode("count_limit", axo_cf::GetParam("BackupCountLimit"));
    ses.NewNode("command_prefix", axo_cf::GetParam("BackupCommandPrefix"));
    const bool configured = HasBackup();
    if (ses.Has("userdata") && ses.Param("userdata") != "on") {
      if (!configured) return SetDefaultSettings(ses);
      AddPlace(ses, PanelPlace()).DropProp("size_limit");
      return;
    }

    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const bool found = user->FindByField(user->Name, ses.Param("elid"));
    const bool ordinary = found && user->Level == 16;
    const bool own = found && BackupToken(user->BackupToken);
    const bool taken = found && user->Backup && configured;  // into the panel's storage
    if (ses.Has("userdata")) {
      if (ordinary && own)
        AddPlace(ses, OwnPlace(*user));
      else if (taken)
        AddPlace(ses, PanelPlace());
      else
        SetDefaultSettings(ses);
    } else if (ordinary && !taken) {
      if (own)
        AddPlace(ses, OwnPlace(*user)).SetProp("user", user->Name);
      else
        SetDefaultSettings(ses);
    } else {
      if (configured)
        AddPlace(ses, PanelPlace());
      else
        SetDefaultSettings(ses);
      if (own) AddPlace(ses, OwnPlace(*user), "user_").SetProp("user", user->Name);
    }
  }
};

/// The administrator may keep the archives elsewhere, on another disk for example.
void BindLocalDir(const std::string& place) {
  if (place.empty() || place == AdminData) return;
  const axo_file::Info there(AdminData, axo_file::NoFollow | axo_file::IgnoreMissed);
  // Only an empty folder goes: another one holds backups.
  if (there.IsDir() && rmdir(AdminData.c_str()) != 0) {
    AXO_LOG(logger, ERROR, "'%s' holds backups: move them to '%s', and remove the folder", AdminData.c_str(),
            place.c_str());
    return;
  }
  axo_file::MkDir(axo_file::SplitPath(AdminData).first);
  axo_file::Remove(AdminData);
  axo_file::MkLink(place, AdminData);
}

TVO_MODULE(backup_common, "") {
  BindLocalDir(axo_cf::GetPath("BackupLocalDir"));
  for (const auto& [name, value] :
       std::initializer_list<std::pair<const char*, const char*>>{{"BackupTimeInterval", ""},
                                                                  {"BackupSizeLimit", ""},
                                                                  {"BackupCountLimit", "7:7"},
                                                                  {"BackupType", ""},
                                                                  {"BackupToken", "/var/backup"},
                                                                  {"BackupCommandPrefix", "nice -n 10 ionice -c2 -n7"},
                                                                  {"BackupSliceSize", "100M"}})
    axo_cf::AddParam(name, value);
  new ActionBackupInfo;
}

}  // namespace
}  // namespace backup2
