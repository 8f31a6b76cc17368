// Installed applications in backups: only their records. Files and databases are elements of their own.
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <web/aps/action_aps.h>

namespace tvopriv_action_aps {
namespace {

using tvo_db::GetCache;

const std::string EntryPrefix = "entry_";

void AddElement(Session& ses, const APS& version, const std::string& owner, const std::string& site,
                const std::string& path) {
  const auto element = ses.NewElem(), backup = element.AppendChild("backup");
  backup.AppendChild("type", "aps");
  backup.AppendChild("name", version.Name + ":" + path);
  backup.AppendChild("owner", owner);
  backup.AppendChild("webdomain", site);
  backup.AppendChild("catalog_id", version.CatalogId.AsString());
  for (const auto& [type, name] : {std::pair{"user", owner}, {"webdomain", site}})
    backup.AppendChild("depend").SetProp("type", type).SetProp("name", name).SetProp("inside", "on");
  for (auto row = GetCache()->Query("SELECT name, lang, value FROM aps_entry WHERE aps = " + version.Id); !row->Eof();
       row->Next()) {
    const std::string key = str::Append(row->AsString(0), str::Replace(row->AsString(1), "-", "_"), "_");
    backup.AppendChild(EscapeApsField(EntryPrefix + key), row->AsString(2));
  }
  if (!ses.Checked("alldata")) return;
  const auto data = element.AppendChild("data");
  data.AppendChild("owner", owner);
  data.AppendChild("path", path);
}

struct EventBackupList : tvo_api::Event {
  EventBackupList() : Event("backup.list", "aps.backup.list", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const bool filtered = ses.Checked("filter") && ses.Has("username");
    auto rows = GetCache()->Query(
        "SELECT w.users, a.aps, w.name, a.path FROM aps_assign AS a LEFT JOIN webdomain AS w ON a.webdomain = w.id");
    for (; !rows->Eof(); rows->Next()) {
      const std::string owner = GetCache()->Get<tvo_db::User>(rows->AsString(0))->Name;
      if (!filtered || owner == ses.Param("username"))
        AddElement(ses, *GetCache()->Get<APS>(rows->AsString(1)), owner, rows->AsString(2), rows->AsString(3));
    }
  }
};

/// One that the catalogue doesn't have is recorded as the backup describes it, but not enabled.
ApsCursor ObtainVersion(const Session& ses) {
  const auto version = GetCache()->Get<APS>();
  if (version->DbFind("catalog_id = ?", ses.Param("catalog_id"))) return version;
  version->New();
  version->Name = ses.Param("entry_name");
  version->CatalogId = ses.Param("catalog_id");
  version->Post();
  StringVector params;
  ses.GetParams(params);
  for (const auto& param : params) {
    if (!param.starts_with(EntryPrefix)) continue;
    std::string lang = param.substr(EntryPrefix.size());
    const std::string name = str::GetWord(lang, '_');
    GetCache()->Get<APSEntry>()->Add(*version, name, str::Replace(lang, "_", "-"), ses.Param(param));
  }
  return version;
}

struct ActionRestoreAPS : tvo_api::Action {
  ActionRestoreAPS() : Action("restore.aps", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string site =
        GetCache()
            ->Query("SELECT w.id FROM webdomain AS w JOIN users AS u ON u.id = w.users WHERE w.name = ? AND u.name = ?",
                    ses.Param("webdomain"), ses.Param("owner"))
            ->Str();
    if (site.empty()) throw axo_err::Missed("webdomain", ses.Param("webdomain"));
    if (IsGoodCatalogId(ses.Param("catalog_id"))) {
      GetCache()->Get<APSAssign>()->Add(ObtainVersion(ses)->Id, site, ses.Param("path"));
    } else {
      AXO_LOG(logger, WARNING, "Skip APS package with bad id '%s'", ses.Param("catalog_id").c_str());
    }
    ses.NewNode("node");
  }
};

}  // namespace

void AddBackup() {
  new EventBackupList;
  new ActionRestoreAPS;
}

}  // namespace tvopriv_action_aps
