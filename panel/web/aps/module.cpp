/*
 * Sets up the package catalogue, its tables first and then the pages, steps and events, when the
 * panel has both the web and the PHP feature; a second module may start a refresh under the same
 * condition.
 */
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>
#include <web/aps/action_aps.h>

namespace tvopriv_action_aps {
namespace {

bool HasSitesWithPhp() {
  return tvo_api::HasFeature("web") && tvo_api::HasFeature("php_load");
}

TVO_MODULE(aps, "webdomain php") {
  if (!HasSitesWithPhp()) return;
  // The HTTPS addresses of the catalogue's feed, and of a further one.
  axo_cf::AddParam("ApsRepository", "");
  axo_cf::AddParam("ApsExtRepository", "");
  apistat::ConfParamCheck("ApsExtRepository");
  RegisterTables();
  DropHalfUnpacked();
  AddCatalogPages();
  AddRefresh();
  AddWizardPages();
  AddExecuteStep();
  AddUserCatalog();
  AddSiteEvents();
  tvo_api::AddFeature("aps_interface");
  AddBackup();
  apistat::ModuleUse("aps");
}

TVO_MODULE(aps_update, "aps axo:services") {
  // Starts nothing while ApsRepositoryUpdated is set or no feed address is configured.
  if (HasSitesWithPhp()) AutoupApsRepo();
}

}  // namespace
}  // namespace tvopriv_action_aps
