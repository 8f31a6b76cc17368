/*
 * Sets the plug-in up when its module is constructed: it hides secret parameters, registers tables
 * and default settings, then builds the list of domains and the functions around it.
 */
#include <libaxo/axoclient.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace tvopriv_cloudflare {
namespace {

TVO_MODULE(cloudflare, "tvodb webdomain periodic") {
  for (const char* secret : {"host_api_key", "user_key", "user_api_key"}) axo_client::ParamHide(secret);
  cloudflare_db::RegisterTables();
  axo_cf::AddParam("CloudFlarePeriod", "5");
  axo_cf::AddParam(cloudflare_common::ApiParam, cloudflare_common::DefaultApi);
  axo_cf::AddParam(PartnersPageParam, "https://www.cloudflare.com/partners/");
  axo_cf::AddParam(LoginPageParam, "https://dash.cloudflare.com/login");
  axo_cf::AddParam(CountriesPageParam, "https://developers.cloudflare.com/waf/tools/ip-access-rules/parameters/");
  // Must come before the parts that take `list`. Functions derived from Child keep this reference
  // for their access checks, so the list has to outlive them.
  const CloudFlare& list = MakeDomains();
  MakeAccounts(list);
  MakeAddAndDelete(list);
  MakeRecords(list);
  MakeRecordEvents();
  MakePages(list);
  MakeFirewall(list);
  MakeZoneSettings(list);
  MakeCacheAndLog(list);
  MakeRefresh(list);
  MakeAdminList();
  MakeRemoval();
}

}  // namespace
}  // namespace tvopriv_cloudflare
