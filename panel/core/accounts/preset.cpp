#include <core/accounts/account.h>
#include <core/accounts/backup_list.h>
#include <core/accounts/forms.h>
#include <core/accounts/sysuser.h>
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/error.h>
#include <tvoapi/filter.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_preset {
namespace {

using account::logger;
using tvo_api::Session;

// What users without a preset have in its place.
const std::string Custom = "#custom";

// The users made from a preset. Those of resellers are none of ours.
std::string UsersOf(const std::string& preset) {
  return tvo_db::Sql(" WHERE users IS NULL AND preset=?", preset);
}

void RenameInUsers(const std::string& from, const std::string& value) {
  tvo_db::GetCache()->Query("UPDATE users SET preset=" + value + UsersOf(from));
  tvo_db::GetCache()->Get<tvo_db::User>()->ClearCache(false);
}

/// Templates with limits for new users. Resellers may look at them; they belong to the administrators.
class ActionPreset : public tvo_api::TableNameListAction<tvo_db::Preset> {
 public:
  ActionPreset() : NameKeyed("preset", axo_access::AccessReseller, *tvo_db::GetCache()), filter_(this) {}

  std::string TableList(Session&, const std::string& table) const override {
    return "SELECT name, " + cache().GetConnection()->ConcatValues("'level_'", "level", "") + " AS level FROM " +
           table + " WHERE users IS NULL";
  }

  bool Find(Session&, const Record& preset, const std::string& elid) const override {
    return preset->Name.Lookup(elid) && preset->Owner.IsNull();
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    account::SetEnabled(ses, field, value);
  }

  void TableFormTune(Session& ses, const Record&) const override {
    if (ses.auth.level() >= account::Admin) {
      ses.NewSelect("level");
      for (const char* level : {"24", "16"}) {
        ses.AddChildNode("msg", std::string("level_") + level);
        ses.NodeProp("key", level);
      }
    }
    account::TuneForm(ses);
  }

  void TableGet(Session& ses, const Record& preset) const override { tvo_limit::GetLimits(preset, ses, true); }

  void TableDefaults(Session& ses) const override {
    ses.NewNode("backup", "on");  // or nobody would save the data of the users made from it
    for (const char* limit : {"limit_db", "limit_webdomains", "limit_emaildomains"})
      ses.NewNode(std::string(limit) + "_enabled", "on");
    ses.NewNode("level", str::Str(account::User));
    ses.NewNode("limit_ssl", "on");  // as in the form of a user
  }

  void TableSet(Session& ses, const Record& preset) const override {
    CheckLevel(ses);
    if (preset->Name == Custom) throw axo_err::Value("name", Custom);
    if (preset->Level.IsNull()) preset->Level = account::User;
    if (preset->IsNew() && !ses.Has("backup")) preset->Backup = true;
    if (preset->Level != account::User && preset->Level != account::Reseller)
      throw axo_err::Value("level", preset->Level);
    const std::string before = preset->IsNew() ? std::string() : preset->Name.OldValue();
    preset->Post();
    if (!before.empty() && !tvo_limit::SendsLimits(ses))
      tvo_api::KeepUnsent(ses, [&](Session& form) { tvo_limit::GetLimits(preset, form, false); });
    tvo_limit::SetLimits(preset, ses);
    account::WarnOfLittleSpace(ses);
    if (ses.Checked("apply")) {
      Apply(ses, preset, before);
    } else if (!before.empty() && preset->Name != before) {
      RenameInUsers(before, tvo_db::Sql("?", preset->Name));
    }
  }

  void TableBeforeDelete(Session& ses, const Record&) const override { CheckLevel(ses); }
  void TableAfterDelete(Session&, const Record& preset) const override { RenameInUsers(preset->Name, "NULL"); }

 private:
  class Filter : public tvo_api::DbFilterAction {
   public:
    using DbFilterAction::DbFilterAction;
    void FormTune(Session& ses) const override {
      ses.NewSelect("level");
      ses.AddChildNode("msg", "*");
      ses.AddChildNode("msg", "16");
      ses.NodeProp("color", "green");
      ses.AddChildNode("msg", "24");
      ses.NodeProp("color", "blue");
    }
  };

  // The page admits resellers, whose rights end at their own users.
  static void CheckLevel(const Session& ses) {
    if (ses.auth.level() < account::Admin) throw axo_err::Access("function", ses.action.name());
  }

  // Gives the preset's users what the form holds now. Only new ones get its version of PHP, for another one may break
  // the sites of those who are there.
  static void Apply(Session& ses, const Record& preset, const std::string& before) {
    const auto cache = tvo_db::GetCache();
    StringVector ids;
    for (auto rows = cache->Query("SELECT id FROM users" + UsersOf(before)); !rows->Eof(); rows->Next())
      ids.push_back(rows->AsString(0));
    tvo_api::HiddenUsers hidden(ses);
    const std::string version = "limit_php_fpm_version", preset_version = ses.Param(version);
    for (const auto& id : ids) {
      const auto user = cache->Get<tvo_db::User>(id);
      user->Preset = preset->Name.AsString();
      if (hidden.Has(user->Name, user->Level)) {
        user->Post();  // he follows the preset's name, and keeps his limits
        continue;
      }
      user->Backup = bool(preset->Backup);
      user->Post();
      ses.SetParam(version, tvo_db::GetUserProp(user->Id, version));
      try {
        tvo_limit::SetLimits(user, ses);
        sys_user::interface()->DoSet(user);
      } catch (const axo_err::Error& error) {
        throw axo_err::Error("preset", "apply", user->Name)
            .add_param("reason", tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang()));
      }
      user->Post();
      tvo_api::RefreshDesktop(user->Name);
    }
    ses.SetParam(version, preset_version);
  }

  Filter filter_;
};

// Puts a preset's limits into the form of a user. Whoever is there keeps his version of PHP, for another one may break
// his sites.
void ShowLimits(Session& form, const tvo_limit::PresetCursor& preset) {
  tvo_limit::GetLimits(preset, form, false);
  const std::string version = "limit_php_fpm_version";
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (const auto shown = form.xml.GetNode("/doc/" + version + "[last()]");
      shown && user->Name.Lookup(form.Param("elid")))
    shown.SetContent(tvo_db::GetUserProp(user->Id, version));
}

// A call that gives somebody a preset, and names no limits, means those of the preset.
void TakeLimits(Session& ses) {
  const std::string name = ses.Param("preset");
  if (name.empty() || name == Custom || tvo_limit::SendsLimits(ses)) return;
  const auto preset = tvo_db::GetCache()->Get<tvo_db::Preset>();
  preset->AssertByName(name);
  tvo_api::KeepUnsent(ses, [&](Session& form) { ShowLimits(form, preset); });
}

/// Offers the presets in the form of a user, and fills it in when one is chosen.
class EventUserEdit : public tvo_api::Event {
 public:
  EventUserEdit() : Event("user.edit", "preset", After, "") {}

  // Who stays with his preset keeps what he has got beside it.
  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const bool stays = user->Name.Lookup(ses.Param("elid")) && user->Preset.AsString() == ses.Param("preset");
    if (ses.IsSubmitted() && !stays) TakeLimits(ses);
  }

  void AfterExecute(Session& ses) const override {
    const bool shown = ses.IsGet(), chosen = ses.IsSetValues() && ses.Param("sv_field") == "preset";
    if ((shown || chosen) && ses.Has("preset") && ses.Param("preset") != Custom) Fill(ses, ses.Param("preset"));
    if (!shown) return;
    tvo_api::DbSelect(ses, "preset",
                      tvo_db::GetCache()->Query(
                          "SELECT name, name AS title FROM preset WHERE users IS NULL AND level=16 ORDER BY name"),
                      Custom);
  }

 private:
  static void Fill(Session& ses, const std::string& name) {
    const auto preset = tvo_db::GetCache()->Get<tvo_db::Preset>();
    preset->AssertByName(name);
    ShowLimits(ses, preset);
    // A page shows the first value of a field: that was the user's.
    StringSet filled;
    for (auto node = ses.xml.GetRoot().LastChild(); node;) {
      const auto value = node;
      node = node.Prev();
      if (str::StartsWith(value.Name(), "limit_") && !filled.insert(value.Name()).second) value.Unlink();
    }
    ses.GetNode("backup").SetContent(str::OnOff(preset->Backup));
  }
};

/// In the wizard the limits also decide whether a site, a mail domain and an FTP account are made along with the user.
struct EventUserAdd : tvo_api::Event {
  EventUserAdd() : Event("user.add", "preset", Before, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IHas("sok") || ses.Has("snext") || ses.Has("sback")) return;  // a page has the limits in its fields
    ses.xml.GetRoot().AppendChild(tvo_api::GetMetadata("user.edit").GetRoot());
    TakeLimits(ses);
    ses.xml.RemoveNodes("/doc/metadata");
  }
};

class EventBackup : public tvo_api::Event {
 public:
  EventBackup() : Event("backup.list", "preset", After, "user") {}

  void AfterExecute(Session& ses) const override {
    if (ses.Checked("filter") && ses.Has("username")) {
      AXO_DEBUG(logger, "filtered by username, nothing to do");
      return;
    }
    const auto module = ses.NewNode("module").SetProp("name", "preset").SetProp("auto_filter_default", "on");
    module.AppendChild("type").SetProp("name", "preset");
    const auto presets = tvo_api::InternalCall("preset");
    for (const auto& name : presets.GetNodes("/doc/elem/name"))
      backup2::ListUnlessGone(ses, [&] {
        const auto part = backup_list::AddPart(ses, "preset", name.Str(), "metadata");
        if (ses.Checked("alldata")) backup_list::AddData(ses, part, "preset.edit", name);
      });
    for (const auto& preset :
         ses.xml.GetNodes("/doc/elem[string(backup/type)='user']/data/preset[text()!='" + Custom + "']"))
      preset.Parent()
          .Parent()
          .FindNode("backup")
          .AppendChild("depend")
          .SetProp("type", "preset")
          .SetProp("name", preset.Str())
          .SetProp("inside", "off");
  }
};

class ActionRestore : public tvo_api::Action {
 public:
  ActionRestore() : Action("restore.preset", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override { backup_list::Restore(ses, "preset.edit"); }
};

TVO_MODULE(preset, "tvolimit") {
  new ActionPreset;
  new EventUserEdit;
  new EventUserAdd;
  new EventBackup;
  new ActionRestore;
  common_functions::FixPresetBackup();
}

}  // namespace
}  // namespace tvopriv_action_preset
