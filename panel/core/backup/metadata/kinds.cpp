/*
 * Chooses by a function's name what saves or restores it. The areas put their makers into one
 * table, which is built at the first request and then only read. Both lookups first turn away what
 * backups leave alone, then take the special maker, and otherwise fall back to the general class.
 * Restoring also asks whether the panel has the function at all.
 */
#include <core/backup/metadata/kinds.h>
#include <tvoapi/action.h>

namespace tvopriv_action_metadata {
namespace {

const Kinds& All() {
  static const Kinds kinds = [] {
    Kinds all;
    // Makers are stored by name, so if two areas set the same one, the later in this list wins.
    for (const auto add : {AddDatabases, AddMailRules, AddObjects, AddPhp, AddSites, AddZones}) add(all);
    return all;
  }();
  return kinds;
}

/// Neither saved nor restored: files, logs, the system, the backups themselves, and how somebody logs in.
const StringSet LeftAlone = {
    "file",        "firewall",        "journal",   "userlogs", "aps.user_catalog", "userimport",
    "problems",    "diskusage",       "authlog",   "run",      "backups",          "backupdata",
    "backup.plan", "backup.storages", "usershell", "totp",     "userstat",         "userlogs.archive",
    "auth",        "chlevel",         "logout",    "su",
};

bool IsLeftAlone(const std::string& name) {
  // Names in the set match whole, the others by their beginning or end: "backup2.db" is left alone
  // through its prefix.
  return LeftAlone.contains(name) || name.starts_with("backup2.") || name.starts_with("test.") ||
         name.ends_with(".happyfilter") || name.starts_with("authenticate.") || name.starts_with("session.");
}

/// What this server has no software for.
class MissingRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string&, axo_xml::XmlNode, bool,
                   backup2::BackupReport& report) override {
    // Reported for each object, so that the rest of the restore can go on.
    AddError(report, elid, func, "backup2_not_here");
    return false;
  }
};

}  // namespace

std::shared_ptr<DummySaver> GetEditAction(Query& query, const std::string& func) {
  if (IsLeftAlone(func) || func == "test") return std::make_shared<DummySaver>();
  const auto kind = All().savers.find(func);
  return kind == All().savers.end() ? std::make_shared<BaseSaver>(query, func) : kind->second(query, func);
}

std::shared_ptr<DummyRestorer> GetRestorer(Query& query, const std::string& name) {
  // Comes before the check for a missing function, so these give no "backup2_not_here". Unlike
  // here, "ipaddr" isn't turned away when saving.
  if (IsLeftAlone(name) || name == "ipaddr") return std::make_shared<DummyRestorer>();
  // The functions of this plug-in have one restorer, which finds out what there is.
  const bool cloudflare = name.starts_with("cloudflare");
  if (!cloudflare && !tvo_api::HasAction(name)) return std::make_shared<MissingRestorer>(query, name);
  // The shared entry is found as "cloudflare", but its maker still gets the full name.
  const auto kind = All().restorers.find(cloudflare ? "cloudflare" : name);
  return kind == All().restorers.end() ? std::make_shared<BaseRestorer>(query, name) : kind->second(query, name);
}

}  // namespace tvopriv_action_metadata
