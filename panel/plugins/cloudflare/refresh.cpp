// Follows what becomes of the domains at Cloudflare: at a user's wish, and for all users from time to time.
#include <json/json.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_cloudflare {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;
using cloudflare_db::CFDomainCur;
using cloudflare_db::CFUserCur;
using cloudflare_db::GetSettingsValue;
using cloudflare_db::SetSettingsValue;
using tvo_api::Session;
using tvo_db::GetCache;

constexpr int RefreshPeriod = 1800;  // seconds
const std::string PublicResolvers = "8.8.8.8 8.8.4.4 77.88.8.8 77.88.8.1 1.1.1.1";

void Log(const CFDomainCur& domain, const std::string& act, const std::string& result, const std::string& msg = "") {
  StringMap outcome = {{"act", act}, {"result", result}, {"msg", msg}};
  cloudflare_common::WriteCFLog(domain->User.AsString(), domain->Name, outcome);
}

/// Whether the zone is the one that this panel's domain has there. Cloudflare no longer tells whose customer a zone is;
/// then only one that is known already counts.
bool IsOurs(const Json::Value& zone, const std::string& name, const CFDomainCur& domain) {
  if (!zone["host"].isObject()) {
    if (domain && domain->ZoneId != "" && domain->ZoneId == JsonMember(zone, "id")) return true;
    AXO_LOG(logger, WARNING, "Zone '%s' has no partner. Skip it", name.c_str());
    return false;
  }
  const std::string partner = JsonMember(zone["host"], "name");
  if (partner == GetSettingsValue("partner_name")) return true;
  AXO_LOG(logger, WARNING, "Zone '%s' has different partner '%s'. Skip it.", name.c_str(), partner.c_str());
  return false;
}

class CFRefresh : public Child<tvo_api::Action> {
 public:
  explicit CFRefresh(const CloudFlare& list) : Child("refresh", list) {}

  void Execute(Session& ses) const override {
    const auto account = OwnAccount(ses);
    if (!account) return;
    Json::Value zones;
    cloudflare_common::GetZoneList(account, zones);
    const auto gone = FindGone(ses, account, zones["result"]);
    StringVector activated;
    for (const auto& zone : zones["result"]) {
      const std::string name = str::puny::Encode(JsonMember(zone, "name"));
      const auto domain = OwnDomain(ses, name);
      AXO_DEBUG(logger, "zone name '%s'", name.c_str());
      if (IsOurs(zone, name, domain) && domain && Update(ses, domain, zone)) activated.push_back(name);
    }
    for (const auto& name : gone) {
      const auto domain = OwnDomain(ses, name);
      Log(domain, "zone_refresh", "missing");
      cloudflare_db::CleenUpTablesOnDelete(domain);
      SwitchOff(domain);
      AddBanner(domain->User, name, "warning", "zone_gone");
    }
    for (const auto& name : activated) Begin(ses, OwnDomain(ses, name));
  }

 private:
  /// The domains whose zones Cloudflare says it doesn't have; it drops those for which nobody sets the name servers.
  /// That a list lacks them proves nothing.
  static StringVector FindGone(const Session& ses, const CFUserCur& account, const Json::Value& zones) {
    auto missing = GetCache()->Column<StringSet>("SELECT name FROM cloudflare_domain WHERE status<>'off' AND users=?",
                                                 ses.auth.ext("id"));
    for (const auto& zone : zones) missing.erase(str::puny::Encode(JsonMember(zone, "name")));
    StringVector gone;
    for (const auto& name : missing) {
      if (const auto domain = OwnDomain(ses, name); cloudflare_common::IsGone(account, domain)) gone.push_back(name);
    }
    return gone;
  }

  /// Whether Cloudflare has begun to serve it.
  static bool Update(const Session& ses, const CFDomainCur& domain, const Json::Value& zone) {
    // The periodic check comes first.
    if (domain->Type == "partial" && domain->CnameStatus != "verified") return false;
    const std::string status = JsonMember(zone, "status");
    const bool news = domain->Status != status, begins = news && status == "active";
    if (!begins) domain->Status = status;  // see Begin
    domain->Type = JsonMember(zone, "type");
    domain->ZoneId = JsonMember(zone, "id");
    // From now on changes of the panel's records are sent there.
    if (begins && domain->Type == "full") domain->AutoRecords = true;
    domain->Post();
    if (!news) return false;
    Log(domain, "zone_refresh", "success");
    if (status == "pending") {
      std::string todo;
      if (domain->Type == "full")
        todo = cloudflare_common::GetlocalizedMsg(ses, "ns_require") + " " +
               cloudflare_common::JsonToNonstyledString(zone["name_servers"]);
      Log(domain, "zone_pending", "pending", todo);
      AddBanner(domain->User, domain->Name, "info", "pending_info");
    }
    return begins;
  }

  /// The zone counts as active once Cloudflare has its settings and records. When it can't be reached the next refresh
  /// sends them; what it refuses is not sent again.
  void Begin(const Session& ses, const CFDomainCur& domain) const {
    GetCache()->Commit();  // all this is so at Cloudflare, and others want to write while it is asked
    try {
      list_.SendDefaultZoneSettings(domain, ses);
    } catch (const axo_err::Error& error) {
      Log(domain, "zone_settings", "error", error.what());
      if (error.type() == cloudflare_common::Unreachable) return;
    }
    if (domain->Type == "full" && !cloudflare_common::SendAllDomainRecords(ses, domain)) return;
    domain->Status = "active";
    domain->Post();
  }
};

/// Looks for the records that lead a partial zone's visitors to Cloudflare.
void CheckPartialZone(const std::string& name) {
  const auto domain = GetCache()->Get<cloudflare_db::CFDomain>(name);
  const std::string owner = GetCache()->Get<tvo_db::User>(domain->User.AsString())->Name;
  const bool created = domain->CnameStatus == "created";
  using cloudflare_common::RecordData;
  std::vector<RecordData> records;
  if (created) records.push_back({name, "cloudflare-resolve-a." + name + ".", GetDomainIp(owner, name), "a"});
  for (const auto& [record, target] : GetCnameList(domain)) records.push_back({name, record, target, "cname"});
  std::erase_if(records, [](const RecordData& record) {
    AXO_LOG(logger, TRACE, "%s check record '%s' for '%s' content", "CheckRecord", record.name.c_str(),
            record.value.c_str());
    const std::string answer = tvo_api::Dig(record.name, record.rtype, PublicResolvers);
    return !record.value.empty() && answer.find(record.value) != std::string::npos;
  });

  if (records.empty()) {
    domain->CnameStatus = "verified";
    return domain->Post();
  }
  // Without any answer nothing is known. The root's own names are always there.
  if (tvo_api::Dig(".", "NS", PublicResolvers).empty()) return;
  AddBanner(domain->User, name, "notify", "cname_error");
  // For the moment his name servers may give no answer, and "by_user" is for ever.
  if (!created || tvo_api::Dig(name, "SOA", PublicResolvers).empty()) return;
  domain->CnameStatus = "by_user";
  domain->Post();
  std::string missing;
  for (const auto& record : records)
    str::inpl::Append(missing, record.name + " " + str::Upper(record.rtype) + " " + record.value, "; ");
  Log(domain, "zone_pending", "error", missing);
  for (const auto& record : records) try {
      if (record.rtype == "a")
        cloudflare_common::DeleteARecord(record, owner);
      else
        cloudflare_common::DeleteCnameRecord(record, owner);
    } catch (const axo_err::Error& error) {  // it may never have been there
      AXO_LOG(logger, WARNING, "The record '%s' stays: %s", record.name.c_str(), error.what());
    }
}

void CheckPartialZones() {
  StringVector names;
  Unit([&names] {
    for (const auto& name : GetCache()->Column("SELECT name FROM cloudflare_domain WHERE NOT cname_status='verified' "
                                               "AND type='partial' AND status='pending'"))
      names.push_back(name);
  })();
  for (const auto& name : names) Unit([&name] { CheckPartialZone(name); })();
}

void RefreshAll() {
  StringVector names;
  Unit([&names] {
    const axo_date::DateTime now;
    const std::string last = GetSettingsValue("last_refresh_time");
    if (!last.empty() && now - axo_date::DateTime(last) < RefreshPeriod) return;
    SetSettingsValue("last_refresh_time", now.AsDateTime());
    AXO_DEBUG(logger, "%s", "start refresh CF data for all users");
    for (const auto& name :
         GetCache()->Column("SELECT u.name AS name FROM users AS u INNER JOIN cloudflare_user AS cf ON u.id=cf.users"))
      names.push_back(name);
  })();
  for (const auto& name : names) {
    AXO_DEBUG(logger, "refresh user '%s' CF data", name.c_str());
    Unit([&name] { tvo_api::Submit("cloudflare.refresh", {{"su", name}}); })();
  }
}

class CFPeriodic : public tvo_api::Action {
 public:
  CFPeriodic() : Action("cloudflare.periodic", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    AXO_LOG(logger, TRACE, "%s", name().c_str());
    using cloudflare_common::ConfigAct;
    AXO_DEBUG(logger, "periodic.cloudflare '%s'", GetSettingsValue("Uninstall").c_str());
    if (GetSettingsValue("Uninstall") == "on") {
      SetSettingsValue("Uninstall", "");
    } else {
      const bool nginx = tvo_api::HasFeature("nginx");
      AXO_DEBUG(logger, "%s",
                nginx ? "Add nginx config, Delete apache config" : "Add apache config, Delete nginx config");
      cloudflare_common::ConfigRemoteIp(nginx ? ConfigAct::AddNginx : ConfigAct::RemoveNginx);
      cloudflare_common::ConfigRemoteIp(nginx ? ConfigAct::RemoveApache : ConfigAct::AddApache);
    }
    new Ask;
  }

 private:
  /// Name servers and Cloudflare are asked after the commit and in the background: nothing here waits for them.
  struct Ask : axo_job::SafeJob {
    void onCommit() override {
      TellOfRecords();
      try {
        axo_thread::GetAutoThreadList().Start("cloudflare", [] {
          CheckPartialZones();
          RefreshAll();
        });
      } catch (const axo_err::Exists&) {  // the last round isn't over yet
      }
    }
  };
};

}  // namespace

void MakeRefresh(const CloudFlare& list) {
  new CFRefresh(list);
  new CFPeriodic;
  periodic::RegisterAction("cloudflare.periodic", "", "CloudFlarePeriod");
}

}  // namespace tvopriv_cloudflare
