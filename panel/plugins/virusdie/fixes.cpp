// What older installations need once.
#include <libaxo/axostr.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using plugin_virusdie::SetPropValue;
using tvo_db::GetCache;

namespace {

bool HasTable(const std::string& name) {
  const bool sqlite = GetCache()->params().type == "sqlite";
  return !GetCache()
              ->Query(sqlite ? "SELECT 1 FROM sqlite_master WHERE name=?"
                             : "SELECT 1 FROM information_schema.tables WHERE table_name=?",
                      name)
              ->Eof();
}

}  // namespace

// An interrupted change of the table has left its rows under another name.
void FixUserSettingsTable() {
  const std::string table = "virusdie_usersettings", left = table + "_tmp";
  if (!HasTable(left) || !HasTable(table)) return;
  try {
    if (GetCache()->Query("SELECT * FROM " + left)->Eof() || !GetCache()->Query("SELECT * FROM " + table)->Eof())
      return;
    GetCache()->Query("DROP TABLE " + table);
    GetCache()->Query("ALTER TABLE " + left + " RENAME TO " + table);
  } catch (const axo_err::Error&) {
    // It is in the log. The panel starts all the same.
  }
}

void VirusdieSettingsFix() {
  const bool updates = axo_cf::FindOption("VirusdieAutoUpdate");
  SetPropValue("auto_update", str::OnOff(updates));
  if (updates) axo_cf::SetOption("VirusdieAutoUpdate", false);
  SetPropValue("report_maxsize", axo_cf::GetParam("VirusdieReportMaxSize"));
  for (const auto& [name, otherwise] : {std::pair("virusdie_user_chunk", "5"), {"virusdie_scan_priority", "0"}}) {
    const std::string value = tvo_db::GetProp(name);
    SetPropValue(name, value.empty() ? otherwise : value);
    tvo_db::SetProp(name, "");
  }
}

// Nobody wants a mail about each scan of the last years.
void VirusdieReportsFix() {
  GetCache()->Query("UPDATE virusdie_reports SET reported='on'");
  GetCache()->ClearCache("virusdie_reports");
}

void DownloadServerFix() {
  if (!plugin_virusdie::VirusdieInstalled()) return;
  std::string host = axo_cf::GetParam("VirusdieDownloadServer");
  if (const auto scheme = host.find("://"); scheme != std::string::npos) host.erase(0, scheme + 3);
  plugin_virusdie::SetConfigValueStr("vdbHost", host.substr(0, host.find_first_of(":/")));
}

void AutoUpdateFix() {
  axo_cf::SetOption("VirusdieAutoUpdate", true);
}

// What was stored by older versions lacks the blacklists' names.
void VirusdieBlacklistDbFix() {
  try {
    for (const auto& user : GetCache()->Column("SELECT u.name FROM users u INNER JOIN vd_webdomain_blacklist wb "
                                               "ON u.id=wb.users GROUP BY u.name"))
      plugin_virusdie::ScanBlacklistForUser(user);
  } catch (const axo_err::Error&) {
    // It is in the log, and the next report brings a check too.
  }
}

}  // namespace tvopriv_virusdie
