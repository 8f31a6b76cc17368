#include <core/accounts/account.h>
#include <core/accounts/backup_list.h>
#include <core/accounts/forms.h>
#include <core/accounts/sysuser.h>
#include <core/backup/metadata/settings.h>
#include <core/backup/old_part.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace account {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;
using tvo_api::Session;

const char NoSecurePhp[] = "DisableSecurePhpBin";

/// Tells the backup what there is of each user.
class EventBackup : public tvo_api::Event {
 public:
  EventBackup() : Event("backup.list", "user", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto module = ses.NewNode("module").SetProp("name", "user").SetProp("auto_filter_default", "on");
    module.AppendChild("type")
        .SetProp("name", "user")
        .SetProp("use_in_destination", "on")
        .SetProp("filter_files", "on");
    ses.NewNode("module").SetProp("name", "userconf").AppendChild("type").SetProp("name", "userconf");

    const Xml users = tvo_api::InternalCall("user");
    // A backup of one user must not hold anything of the others.
    const bool one = ses.Has("username");
    for (const auto& name : users.GetNodes("/doc/elem/name"))
      if (!one || name.Str() == ses.Param("username")) backup2::ListUnlessGone(ses, [&] { AddUser(ses, name); });
  }

 private:
  static void AddUser(Session& ses, const XmlNode& row) {
    const std::string name = row.Str();
    const bool all = ses.Checked("alldata");
    const auto backup = backup_list::AddPart(ses, "user", name, "metadata");
    if (const std::string created = tvo_db::UserByName(name)->CreateTime.AsString(); !created.empty())
      backup.AppendChild("created", created);
    if (all) backup_list::AddData(ses, backup, "user.edit", row);
    if (const auto groups = tvopriv_action_metadata::GroupsOf(name); !groups.empty())
      backup.AppendChild("groups", str::Join(groups, "\n"));
    if (all && !axo_cf::FindOption(NoSecurePhp)) {
      const auto php = backup_list::AddPart(ses, "user", name, "phpsecparam");
      Depend(php, name);
      php.AppendChild("rootarchiver", "on");
      php.AppendChild("prepfunc", "phpsec.dump");
    }
    AddFile(ses, name, "dashboard", DashboardFile(name));
    AddFile(ses, name, "userconf", ConfFile(name));
  }

  static void AddFile(Session& ses, const std::string& name, const char* part, const std::string& path) {
    if (path.empty() || !axo_file::Exists(path)) return;
    const auto file = backup_list::AddPart(ses, "userconf", name, part);
    file.AppendChild("path", path);
    file.AppendChild("rootarchiver", "on");
    Depend(file, name);
    file.AppendChild("available").SetProp("level", "admin");
  }

  static void Depend(const XmlNode& part, const std::string& name) {
    part.AppendChild("depend").SetProp("type", "user").SetProp("name", name);
  }
};

/// By it a restore tells the customer from a later one of his name.
void KeepAge(const std::string& name, const std::string& created) {
  const auto user = tvo_db::UserByName(name);
  user->CreateTime = axo_date::DateTime(created);
  user->Post();
}

/// Else he could open what his group is denied.
void JoinGroups(Session& ses, const std::string& name) {
  ses.NewNode("rights", "on");
  backup2::OldPart administrator(ses, ses.Param("owner"));
  for (const auto& group : str::Split<StringVector>(ses.Param("groups"), "\n")) {
    try {
      administrator.Send("userrights.group.users.resume", {{"plid", group}, {"elid", name}});
    } catch (const axo_err::Error& error) {  // this server needn't have it
      AXO_LOG(logger, WARNING, "'%s' isn't in the group '%s': %s", name.c_str(), group.c_str(), error.what());
    }
  }
}

/// A backup that others could have changed may name an administrator.
void AssertUser(const Session& ses) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (const std::string name = ses.Param("name"); !user->Name.Lookup(name) || user->Level != account::User)
    throw axo_err::Missed("users", name);
}

/// Puts a part back, or says where its files belong.
class ActionRestore : public tvo_api::Action {
 public:
  explicit ActionRestore(const std::string& type) : Action("restore." + type, axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const std::string part = ses.Param("partname"), name = ses.Param("name");
    if (part == "metadata") {
      // The form takes it from the panel itself, and each try to log in would take a processor for days.
      if (str::IsCostlyHash(ses.Param("safepasswd"))) throw axo_err::Value("safepasswd", "");
      const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
      const bool is_new = !user->Name.Lookup(name);
      if (!is_new) sys_user::interface()->RenewHome(user);  // its disk may have died
      // His limits are all in here, and a preset may be gone or never have been saved.
      const std::string preset = ses.Param("preset");
      if (!preset.empty() && !tvo_db::GetCache()->Get<tvo_db::Preset>()->Name.Lookup(preset))
        ses.SetParam("preset", "#custom");
      // The home is the new account's, wherever the old one was.
      if (const auto home = backup_list::Restore(ses, "user.edit").GetNode("/doc/home"))
        ses.NewNode("path", home.Str());
      if (is_new && ses.Has("groups")) JoinGroups(ses, name);
      if (is_new && ses.Has("created")) KeepAge(name, ses.Param("created"));
    } else if (part == "phpsecparam") {
      tvo_api::Submit(ses, "phpsec.restore", {{"name", name}});
    } else if (part == "dashboard" || part == "userconf") {
      AssertUser(ses);
      const std::string path = part == "dashboard" ? DashboardFile(name) : ConfFile(name);
      if (!path.empty()) ses.NewNode("path", path);
    } else if (part == "settings") {  // the same file, already here
      backup_list::TakeSettings(ses, false);
    }
  }
};

/// Writes down whether sites run PHP from their homes.
class ActionPhpSecDump : public tvo_api::Action {
 public:
  ActionPhpSecDump() : Action("phpsec.dump", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    if (!ses.Has("backuptmpdir")) return;
    AssertUser(ses);
    const std::string path = axo_file::ConcatPath(ses.Param("backuptmpdir"), "phpsec.data");
    new axo_job::CreateFile(path, std::string(NoSecurePhp) + " " + str::OnOff(axo_cf::FindOption(NoSecurePhp)));
    ses.NewNode("path", path);
  }
};

class ActionPhpSecRestore : public tvo_api::Action {
 public:
  ActionPhpSecRestore() : Action("phpsec.restore", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    if (axo_cf::FindOption(NoSecurePhp) || !tvo_api::HasFeature("web")) return;
    AssertUser(ses);
    tvo_api::Submit(ses, "phpconf.restorelinks", {{"username", ses.Param("name")}});
    ses.Ok();
  }
};

}  // namespace

void MakeUserBackup() {
  new EventBackup;
  new ActionRestore("user");
  new ActionRestore("userconf");
  new ActionPhpSecDump;
  new ActionPhpSecRestore;
}

}  // namespace account
