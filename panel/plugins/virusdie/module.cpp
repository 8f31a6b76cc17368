/*
 * Sets up the plugin inside the panel: parameters, paths, tables, actions, events and the repairs
 * that run once. The main module works from top to bottom and the order counts, since some repairs
 * must precede what uses their result, and two of them change the same option. The actions hang
 * below one shared list object, which the Make functions receive as their parent. The second
 * module adds the link between reports and sites, and its feature flag tells the collector and the
 * mails' sources whether that link can be used.
 */
#include <libaxo/axoclient.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/scanner.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/happyfilter.h>
#include <tvodb/tvodb.h>

namespace plugin_virusdie {

axo_log::Module logger("auxiliary", "panvera");

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {
namespace {

using namespace plugin_virusdie;

void AddParams() {
  const struct {
    const char *name, *value;
  } params[] = {{"VirusdieRepcollectPeriod", "1"},
                {"VirusdieAdminReportsPeriod", "60"},
                {"VirusdieDownloadServer", "https://virusdie.com"},
                {"VirusdieApiKey", ""},
                {"VirusdieInjectKey", ""},
                {"VirusdieSamplesApi", "https://virusdie.com/api/"},
                {"VirusdieSiteScanApi", "https://virusdie.com/"},
                {"VirusdieThreatInfoSite", "https://virusdie.com/"},
                {"VirusdieThreatInfoSiteRu", "https://virusdie.com/ru/"}};
  for (const auto& param : params) axo_cf::AddParam(param.name, param.value);
  for (const char* secret : {"VirusdieApiKey", "VirusdieInjectKey"}) axo_client::ParamHide(secret);
  axo_cf::SetPathDefault("vdscanner", "/usr/local/bin/vdscan");
  axo_cf::SetPathDefault("vdserver", ScannerDir);
  axo_cf::SetPathDefault("vdserver-config", ScannerDir + "/config.json");
}

// The fold over the comma registers the tables one after another, in the order in which they are
// written.
template <class... Tables>
void Register() {
  (tvo_db::GetCache()->Register<Tables>(), ...);
}

// The fix object lives until the end of the if statement, so it is still there while the repair
// runs and is destroyed after that, also when the repair throws.
void FixOnce(const char* name, void (*repair)()) {
  if (const tvo_api::Fix fix(name, true); fix) repair();
}

TVO_MODULE(virusdie_mintu, "tvolimit tvodb periodic") {
  AddParams();
  // This may drop the settings table and rename another into its place, so it comes before
  // VDUserSettings is registered.
  FixOnce("fix_TVO-930_virusdie_usersettings_table", FixUserSettingsTable);
  Register<VDUserSettings, VDUserExcludes, VDReports, VDReportEntStat, VDSettings, VDSignaturesTable, VDDomainBlacklist,
           VDInfectedPages, VDBlacklistDatabases>();
  tvo_api::AddFeature("virusdie_mintu");
  FixOnce("fix_27917_change_virusdie_settings_location", VirusdieSettingsFix);

  MakeSettingsPage();
  // Nothing here deletes the list: the actions made below keep it as their parent.
  const auto list = new Virusdie;
  MakeUserSettings(list);
  MakeUserExcludes(list);
  MakeScans(list);
  MakeCollection(list);
  MakeNotices();
  MakeReports(list);
  MakeSignatures(list);
  MakeBlacklistCheck();
  MakeBlacklistPages(list);
  new tvo_api::EventHappyFilter("virusdie", "name", "name");
  MakeUserEvents();
  MakeUpdates();

  const bool installed = VirusdieInstalled();
  if (installed) {
    AXO_LOG(logger, EXTINFO, "%s", "Virusdie installed");
    FixOnce("fix_27917_set_old_reports_reported", VirusdieReportsFix);
    InstallPeriodic();
    InstallBin();
  }
  // No test is needed here, as the repair itself returns at once where no scanner is installed.
  FixOnce("fix_28120_virusdie_updateserver", DownloadServerFix);
  // This must stay behind VirusdieSettingsFix(), which switches VirusdieAutoUpdate off after
  // copying it. When both run in one start, the option ends up on; the other way round it would
  // end up off.
  if (installed || axo_cf::FindOption("VirusdieNodeInstalled")) FixOnce("fix_29042_virusdie_autoupdate", AutoUpdateFix);
  FixOnce("fix_TVO-833_virusdie_blacklist_db", VirusdieBlacklistDbFix);
}

/// What needs the sites' tables.
TVO_MODULE(virusdie_web, "virusdie_mintu webdomain") {
  AXO_DEBUG(logger, "%s", "virusdie_web module init");
  // Without the sites neither the table nor the flag exists, and ProcessTreats() then stores a
  // report without looking for sites.
  if (!tvo_api::HasFeature("web")) return;
  Register<VDReportWebEnt>();
  tvo_api::AddFeature("virusdie_web");
}

}  // namespace
}  // namespace tvopriv_virusdie
