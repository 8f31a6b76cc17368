// Access rules: whom Cloudflare lets through to a domain, by address or country.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <plugins/cloudflare/sub_lists.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace cloudflare_common {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;

const std::string AccessRules = "firewall/access_rules/rules";

}  // namespace

void FirewallCommand(const CFUserCur& user, const CFDomainCur& domain, const CFFirewallCur& rule,
                     const std::string& command, const std::string& body) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string url = GetZoneUrl(domain, AccessRules);
  Json::Value answer;
  if (command == "create") {
    SendCommand(user, "POST", url, body, answer);
    ThrowErrorOnResponse(answer, AccessRules);
    ParseFirewallRecord(domain, rule, answer["result"]);
  } else if (SendCommand(user, "DELETE", url + "/" + rule->RuleId, "", answer) != 404) {
    ThrowErrorOnResponse(answer, AccessRules);
  }
}

void GetFirewallRules(const CFUserCur& user, const CFDomainCur& domain) {
  std::stringstream reply;
  Json::Value answer;
  GetDataList(user, domain, reply, answer, AccessRules);
  const auto rules = tvo_db::GetCache()->Get<cloudflare_db::CFFirewallRules>();
  Mirror(domain, *rules, "rule", answer["result"],
         [&](const Json::Value& rule) { ParseFirewallRecord(domain, rules, rule); });
}

void ParseFirewallRecord(const CFDomainCur& domain, const CFFirewallCur& rules, const Json::Value& rule) {
  if (!rule.isObject()) return;
  if (rules->Eof()) {
    rules->New();
    rules->WebDomain = domain->WebDomain;
    rules->Account = domain->Account;
  }
  const auto& configuration = rule["configuration"];
  rules->RuleId = JsonMember(rule, "id");
  rules->Mode = JsonMember(rule, "mode");
  rules->Target = JsonMember(configuration, "target");
  rules->Value = JsonMember(configuration, "value");
  if (!rule["notes"].isNull()) rules->Note = JsonMember(rule, "notes");
  rules->Post();
}

}  // namespace cloudflare_common

namespace tvopriv_cloudflare {
namespace {

using cloudflare_common::CFDomainCur;
using cloudflare_common::CFFirewallCur;
using cloudflare_common::CFUserCur;
using cloudflare_common::logger;
using tvo_api::Session;
using tvo_db::GetCache;

const std::pair<const char*, const char*> Modes[] = {
    {"whitelist", "green"}, {"challenge", "yellow"}, {"js_challenge", "yellow"}, {"block", "red"}};

/// What Cloudflare calls it.
std::string TargetOf(std::string& address) {
  if (test::Ip6(address)) return "ip6";
  return test::Ip(address) ? "ip" : "ip_range";
}

std::string RuleJson(const std::string& target, const std::string& value, const std::string& mode,
                     const std::string& note) {
  Json::Value rule;
  rule["configuration"]["target"] = target;
  rule["configuration"]["value"] = value;
  rule["mode"] = mode;
  if (!note.empty()) rule["notes"] = note;
  return cloudflare_common::JsonToNonstyledString(rule);
}

class CFFirewall : public cloudflare_common::CFListRefreshAction {
 public:
  explicit CFFirewall(const CloudFlare& list) : CFListRefreshAction("firewall", list) {}

  void List(Session& ses, CFUserCur user, CFDomainCur domain) const override {
    list_.AddPlid(ses, domain->Name);
    const std::string site = domain->WebDomain.AsString();
    if (ShouldUpdateRecords("cloudflare_firewall_rule", site)) cloudflare_common::GetFirewallRules(user, domain);
    const auto row =
        GetCache()->Query("SELECT mode, value, rule_id, note FROM cloudflare_firewall_rule WHERE webdomain=?", site);
    for (; !row->Eof(); row->Next()) {
      ses.NewElem();
      for (const char* column : {"mode", "value", "rule_id", "note"}) ses.AddChildNode(column, row->AsString(column));
    }
  }

  void Get(Session& ses, const std::string& elid, CFUserCur, CFDomainCur domain) const override {
    ses.NewSelect("mode");
    for (const auto& [mode, color] : Modes) ses.AddChildNode("msg", mode).SetProp("color", color);
    ses.NewSelect("target");
    for (const char* target : {"ip/ip_range", "country"}) ses.AddChildNode("msg", target);
    ses.NewNode("country_cf", axo_cf::GetParam(CountriesPageParam));
    const auto rule = Find(elid, domain);
    if (!rule) return;
    const bool country = rule->Target == "country";
    const std::string field = country ? "value_country" : "value_ip";
    ses.NewNode("target", country ? "country" : "ip/ip_range");
    ses.NewNode(field, rule->Value);
    ses.NewNode("mode", rule->Mode);
    ses.NewNode("note", rule->Note);
    for (const auto& fixed : {std::string("target"), field})
      if (const auto input = ses.xml.GetNode("/doc/metadata/form/field/*[@name='" + fixed + "']"))
        input.SetProp("readonly", "yes");
  }

  void Set(Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    if (!elid.empty()) {
      if (const auto rule = Find(elid, domain)) Replace(ses, user, domain, rule);
      return;
    }
    std::string target = ses.Param("target"), value = ses.Param("value_country");
    if (target != "country") {
      value = ses.Param("value_ip");
      target = TargetOf(value);
    }
    const std::string body = RuleJson(target, value, ses.Param("mode"), ses.Param("note"));
    AXO_DEBUG(logger, "create firewall rule '%s'", body.c_str());
    cloudflare_common::FirewallCommand(user, domain, GetCache()->Get<cloudflare_db::CFFirewallRules>(), "create", body);
  }

  void Del(Session&, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    const auto rule = Find(elid, domain);
    if (!rule) return;
    cloudflare_common::FirewallCommand(user, domain, rule, "delete", "");
    rule->Delete();
  }

  void Refresh(Session&, CFUserCur user, CFDomainCur domain) const override {
    cloudflare_common::GetFirewallRules(user, domain);
  }

 private:
  static CFFirewallCur Find(const std::string& id, const CFDomainCur& domain) {
    const auto rule = GetCache()->Get<cloudflare_db::CFFirewallRules>();
    return rule->DbFind("rule_id=? AND webdomain=?", id, domain->WebDomain.AsString()) ? rule : nullptr;
  }

  /// There can't be two rules for one target, so the old one has to go first. Whom it is for doesn't change.
  static void Replace(const Session& ses, const CFUserCur& user, const CFDomainCur& domain, const CFFirewallCur& rule) {
    const std::string note = ses.Has("note") ? ses.Param("note") : rule->Note;
    const std::string mode = ses.Has("mode") ? ses.Param("mode") : rule->Mode;
    const std::string former = RuleJson(rule->Target, rule->Value, rule->Mode, rule->Note);
    const std::string changed = RuleJson(rule->Target, rule->Value, mode, note);
    cloudflare_common::FirewallCommand(user, domain, rule, "delete", "");
    try {
      cloudflare_common::FirewallCommand(user, domain, rule, "create", changed);
      if (note.empty() && rule->Note != "") {
        rule->Note = "";
        rule->Post();
      }
    } catch (const axo_err::Error&) {
      cloudflare_common::FirewallCommand(user, domain, rule, "create", former);
      GetCache()->Commit();  // it has a new id there, and this request fails
      throw;
    }
  }
};

}  // namespace

void MakeFirewall(const CloudFlare& list) {
  new CFFirewall(list);
}

}  // namespace tvopriv_cloudflare
