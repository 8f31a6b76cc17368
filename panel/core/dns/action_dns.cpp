// The modules of the DNS pages. Without a name server there are none.
#include <core/feature/catalog/change.h>
#include <core/feature/catalog/in_use.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/happyfilter.h>
#include <tvodb/limit_totals.h>
#include <tvodb/tvodb.h>

#include "action_domain.h"
#include "action_record.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;

StringVector ZoneNames(const std::string& query) {
  StringVector names;
  for (auto rows = tvo_db::GetCache()->Query(query); !rows->Eof(); rows->Next()) names.push_back(rows->AsString(0));
  return names;
}

class DomainsLimit : public tvo_limit::Limit, public tvo_limit::CountsAll {
 public:
  DomainsLimit() : Limit("domains", 1u << axo_access::User) {}

  std::string GetUsed(const tvo_limit::UserCursor& user) const override {
    return tvo_db::GetCache()->Query("SELECT COUNT(*) FROM domain WHERE users=?", user->Id)->Str();
  }
  tvo_limit::UsedByUser GetUsedByAll() const override {
    return ByUser("SELECT users, COUNT(*) FROM domain GROUP BY users");
  }
};

/// Only files of the panel's move to the other name server: a zone that was made by hand or by an earlier panel, and
/// has never been changed since, gets one before.
void TakeOver(const std::string& name) {
  auto view = OpenView();
  if (!view.SelectZone(name)) return;
  try {
    view.GetZone(name).Commit();
  } catch (const tvo_dns::Fail& error) {
    AXO_LOG(logger, WARNING, "The zone '%s' has a fault: %s", name.c_str(), error.what());
    throw axo_err::Error("dns", "zone_stays", Readable(name));
  }
}

struct EventServerChange : tvo_api::Event {
  EventServerChange() : Event("feature.edit", "dns_zones", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("elid") != "dns") return;
    const std::string wanted = ses.Param("packagegroup_dns");
    if (wanted == tvo_features::TurnOff || wanted == ses.OldValue("packagegroup_dns")) return;
    // The keys of signed zones move along, but not half of them, and no other upkeep could begin to fetch them.
    const bool upkeep = !axo_file::Lock().TryLock(axo_proc::SingleInstance::PidFile("dnssec"), true);
    const auto names = ZoneNames("SELECT domain FROM core_dnssec_domain WHERE status" +
                                 std::string(upkeep ? "<>'off'" : "='queue'") + " LIMIT 1");
    if (!names.empty()) throw axo_err::Conflict("domain_is_signing_with_dnssec", Readable(names.front()));
    const std::string view = axo_cf::GetParam("ViewName");
    if (!view.empty() && !ZoneNames("SELECT name FROM domain LIMIT 1").empty())
      throw axo_err::Error("dns", "view_stays", view);
    for (const std::string& name : ZoneNames("SELECT name FROM domain WHERE dtype='master'")) TakeOver(name);
  }
};

TVO_MODULE(dns, "tvodb") {
  tvo_dns::Init(*tvo_db::GetCache());
  axo_cf::AddParam("NsIps", "");
  axo_cf::AddParam("ZoneRecords", &test::Numeric, "10000");  // of a user's zone
}

TVO_MODULE(dnsdomain, "dns dnsdb tvodb tvolimit") {
  axo_cf::AddParam("DnsNsMasterIp", "");
  const std::string server = axo_cf::GetParam("DNS");
  if (server.empty()) return;
  apistat::ModuleInterface("dnsdomain", server);
  tvo_api::AddFeature("dns");
  axo_cf::AddParam("ViewName", "");
  axo_cf::AddParam("SPFRelayIP", "");

  new DomainsLimit;
  new DomainManagement;
  new DomainRecordManagement;
  new tvo_api::EventHappyFilter("domain", "user", "id");
  new EventServerChange;
  tvo_features::KeepWhileInUse({"bind", "pdns"}, [] { return ZoneNames("SELECT name_idn FROM domain ORDER BY name"); });
  tvo_dns::RepairZonesAtStart(
      [](const std::string& name) { return tvo_db::GetCache()->Get<dns_db::DomainTable>()->FindByName(name); });
}

// The name server may be another one than at the last start.
TVO_MODULE(dnstransfers, "dnsdomain axo:services") {
  if (!tvo_api::HasFeature("dns")) return;
  try {
    AllowTransfers();
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Can't tell the name server who may fetch zones: %s", error.what());
  }
}

}  // namespace
}  // namespace tvopriv_action_dns
