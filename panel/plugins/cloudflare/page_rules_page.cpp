// The page rules of a domain.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <plugins/cloudflare/sub_lists.h>
#include <tvoapi/unsent.h>
#include <tvodb/tvodb.h>

namespace tvopriv_cloudflare {
namespace {

// Shows a domain's page rules as a list and a form, and turns the sent form into the JSON that
// Cloudflare takes. The list comes from the local table, while the form also asks Cloudflare for
// the rule's actions. ShowAction spreads these over the form's fields, and ReadActions gathers
// them again, so the two have to agree on names and values. Each change goes out through
// PageRulesCommand, which then refills the table. A rule is known here by its encoded URL pattern
// within its domain, not by Cloudflare's id.
axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;
using cloudflare_common::CFDomainCur;
using cloudflare_common::CFPageCur;
using cloudflare_common::CFUserCur;
using tvo_api::Session;
using tvo_db::GetCache;

constexpr int Hour = 3600, Day = 24 * Hour;
// In seconds, from 1800 for half an hour to 31536000 for 365 days.
const int BrowserTtls[] = {Hour / 2,  Hour,      2 * Hour, 3 * Hour, 4 * Hour, 5 * Hour,  8 * Hour, 12 * Hour,
                           16 * Hour, 20 * Hour, Day,      2 * Day,  3 * Day,  4 * Day,   5 * Day,  8 * Day,
                           12 * Day,  16 * Day,  24 * Day, 31 * Day, 62 * Day, 186 * Day, 365 * Day};
// In hours, unlike the browser's times: TtlSelects multiplies them, so 2 is offered as 7200.
const int EdgeHours[] = {2, 3, 4, 5, 8, 12, 16, 20};

// The entries go to the select made just before, so a caller can add more of them right after this
// call, as TtlSelects does.
void Select(Session& ses, const std::string& field, std::initializer_list<const char*> choices) {
  ses.NewSelect(field);
  for (const char* choice : choices) ses.AddChildNode("msg", choice);
}

// Both lists begin with "*", which ReadActions takes as no action at all. After the single hours
// the edge times go on with 1 to 14 days and end with 28 days, which is 2419200.
void TtlSelects(Session& ses) {
  Select(ses, "browser_cache_ttl", {"*"});
  for (const int seconds : BrowserTtls) ses.AddChildNode("msg", str::Str(seconds));
  Select(ses, "edge_cache_ttl", {"*"});
  for (const int hours : EdgeHours) ses.AddChildNode("msg", str::Str(hours * Hour));
  for (int days = 1; days <= 14; ++days) ses.AddChildNode("msg", str::Str(days * Day));
  ses.AddChildNode("msg", str::Str(28 * Day));
}

// The patterns are shown decoded; ReadPriority encodes the chosen one again to find it in the
// table.
void PrioritySelect(Session& ses, const StringVector& urls) {
  Select(ses, "priority", {"first", "last", "custom"});
  ses.NewSelect("custom_priority");
  for (const auto& url : urls) ses.AddChildNode("val", str::puny::Decode(url));
}

// The reverse of ReadActions. A redirection is spread over three fields, and the "disable_"
// actions share one field.
void ShowAction(Session& ses, const Json::Value& action) {
  const std::string id = JsonMember(action, "id");
  if (id.empty()) return;
  if (id == "always_use_https") {
    ses.NewNode(id, "on");
  } else if (id.find("disable_") != std::string::npos) {
    // The id itself is the value here: "disable_apps" becomes a "disable" node that holds
    // "disable_apps", and a rule with two such actions gets two nodes.
    ses.NewNode("disable", id);
  } else if (id == "forwarding_url") {
    ses.NewNode("enable_forward", "on");
    ses.NewNode("forward_url", JsonMember(action["value"], "url"));
    ses.NewNode("forward_type", JsonMember(action["value"], "status_code"));
  } else {
    ses.NewNode(id, JsonMember(action, "value"));
  }
}

Json::Value Action(const std::string& id) {
  Json::Value action;
  action["id"] = id;
  return action;
}

// Builds the whole list of actions from the form. A redirection stands alone: when it is checked,
// the function returns at once and the other fields aren't read.
Json::Value ReadActions(const Session& ses) {
  Json::Value actions = Json::arrayValue;
  if (ses.Checked("enable_forward")) {
    auto& forward = actions.append(Action("forwarding_url"));
    forward["value"]["url"] = ses.Param("forward_url");
    // The status code goes out as a JSON number: the choice "301" becomes 301.
    forward["value"]["status_code"] = static_cast<int>(str::Int(ses.Param("forward_type")));
    return actions;
  }
  if (ses.Checked("always_use_https")) actions.append(Action("always_use_https"));
  // These actions have no value: "disable_security,disable_apps" gives two objects with nothing
  // but an id.
  for (const auto& id : str::Split<StringVector>(ses.Param("disable"), ",")) actions.append(Action(id));
  for (const char* name : {"browser_cache_ttl", "edge_cache_ttl", "cache_level", "ssl", "security_level"}) {
    std::string value = ses.Param(name);
    // Both "*" and a field that wasn't sent mean that the rule gets no such action.
    if (value == "*" || !ses.Has(name)) continue;
    auto& action = actions.append(Action(name));
    // Times must be numbers in the JSON and levels strings: "7200" is sent as 7200, "bypass" stays
    // as it is.
    if (test::Numeric(value))
      action["value"] = static_cast<int>(str::Int(value));
    else
      action["value"] = value;
  }
  return actions;
}

/// Adds those of the rule's actions that the form doesn't know.
void KeepOthers(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule, Json::Value& actions) {
  // This has to follow ReadActions. An id that the form sends but that is missing here would be in
  // the list twice; one that stands here but that the form doesn't read would be lost with the
  // next update.
  static const StringSet known = {"always_use_https",    "forwarding_url", "disable_security",
                                  "disable_performance", "disable_apps",   "browser_cache_ttl",
                                  "edge_cache_ttl",      "cache_level",    "ssl",
                                  "security_level"};
  Json::Value answer;
  cloudflare_common::PageRulesCommand(user, domain, rule, "info", answer);
  const auto& result = answer["result"];
  if (!result.isObject() || !result["actions"].isArray()) return;
  for (const auto& action : result["actions"])
    if (!known.contains(JsonMember(action, "id"))) actions.append(action);
}

// "first" and "custom" are worked out from the priorities in the table; "last" and whatever else
// is sent give 1.
int ReadPriority(const Session& ses, const CFDomainCur& domain) {
  const std::string place = ses.Param("priority");
  if (place == "first") return cloudflare_db::GetFirstPageRulePriority(domain);
  if (place != "custom") return 1;
  return cloudflare_db::GetAfterPageRulePriority(str::puny::Encode(ses.Param("custom_priority")));
}

// In all methods elid is the encoded pattern that List gives out as "url"; it is empty for a new
// rule.
class CFPages : public cloudflare_common::CFListRefreshAction {
 public:
  explicit CFPages(const CloudFlare& list) : CFListRefreshAction("pages", list) {}

  void Suspend(Session& ses, const std::string& elid) const override { Switch(ses, elid, "disabled"); }
  void Resume(Session& ses, const std::string& elid) const override { Switch(ses, elid, "active"); }

  void List(Session& ses, CFUserCur user, CFDomainCur domain) const override {
    list_.AddPlid(ses, domain->Name);
    const std::string site = domain->WebDomain.AsString();
    // This has to come before the query, which reads only the table and would otherwise show old
    // rows.
    if (ShouldUpdateRecords("cloudflare_page_rule", site)) cloudflare_common::GetPageRules(user, domain);
    const auto row = GetCache()->Query("SELECT url, status FROM cloudflare_page_rule WHERE webdomain=?", site);
    for (; !row->Eof(); row->Next()) {
      ses.NewElem();
      // This one stays encoded because it comes back as the elid; "url_name" is the readable form.
      ses.AddChildNode("url", row->AsString(0));
      ses.AddChildNode("url_name", str::puny::Decode(row->AsString(0)));
      ses.AddChildNode("active", row->AsString(1));
    }
  }

  // Fills in the choices first, as a new rule needs them too, and then the values of a rule that
  // exists. Set also calls this to complete a form that was sent in part.
  void Get(Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    Select(ses, "forward_type", {"301", "302"});
    Select(ses, "status", {"active", "disabled"});
    SSLSelect(ses);
    SecurityLevelSelect(ses);
    TtlSelects(ses);
    Select(ses, "cache_level", {"*", "bypass", "basic", "simplified", "aggressive", "cache_everything"});
    Select(ses, "disable", {"disable_security", "disable_performance", "disable_apps"});
    const auto urls =
        GetCache()->Column("SELECT url FROM cloudflare_page_rule WHERE webdomain=?", domain->WebDomain.AsString());
    // Without other rules there is nothing to be placed before or after, so the choice is hidden.
    if (urls.empty())
      ses.NewNode("hide_priority", "hide");
    else
      PrioritySelect(ses, {urls.begin(), urls.end()});
    const auto rule = Find(elid, domain);
    if (!rule) return;
    ses.NewNode("url", rule->Url);
    ses.NewNode("status", rule->Status);
    Json::Value answer;
    cloudflare_common::PageRulesCommand(user, domain, rule, "info", answer);
    const auto& result = answer["result"];
    if (result.isObject() && result["actions"].isArray())
      for (const auto& action : result["actions"]) ShowAction(ses, action);
  }

  void Set(Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    // A browser leaves out a choice of several of which none is chosen, but then sends the rest of the form.
    if (ses.Has("url") && ses.Has("cache_level") && !ses.Has("disable")) ses.SetParam("disable", "");
    // The body below carries the whole list of actions, so a call that sends only a status needs
    // the rule's present values as well.
    if (!elid.empty()) tvo_api::KeepUnsent(ses, [&](Session& form) { Get(form, elid, user, domain); });
    const std::string url = ses.Param("url");
    if (ses.Checked("always_use_https") && url.find("https://") != std::string::npos)
      throw axo_err::Error("cloudflare", "https", url);
    const bool is_new = elid.empty();
    // For a new rule this is an empty row. That is enough, since "create" doesn't read the PageId.
    const auto rule = is_new ? GetCache()->Get<cloudflare_db::CFPageRules>() : Find(elid, domain);
    // An elid that has no row in this domain ends the call without an error.
    if (!rule) return;
    Json::Value body, target;
    // A new rule starts active, whatever the form says.
    body["status"] = is_new ? "active" : ses.Param("status");
    body["actions"] = ReadActions(ses);
    // Cloudflare refuses others beside a redirection.
    if (!is_new && !ses.Checked("enable_forward")) KeepOthers(user, domain, rule, body["actions"]);
    target["target"] = "url";
    target["constraint"]["operator"] = "matches";
    // Cloudflare gets the readable pattern; ParsePageRule encodes it again when the list comes
    // back.
    target["constraint"]["value"] = str::puny::Decode(url);
    body["targets"].append(target);
    // If the field is missing, the body names no priority, and an update leaves the rule where it
    // stands.
    if (ses.Has("priority")) body["priority"] = ReadPriority(ses, domain);
    AXO_DEBUG(logger, "page rule json '%s'", body.toStyledString().c_str());
    cloudflare_common::PageRulesCommand(user, domain, rule, is_new ? "create" : "update",
                                        cloudflare_common::JsonToNonstyledString(body));
  }

  void Del(Session&, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    // The body is empty, but this form of the command also reads the list again, which removes the
    // row.
    if (const auto rule = Find(elid, domain))
      cloudflare_common::PageRulesCommand(user, domain, rule, "delete", std::string());
  }

  void Refresh(Session&, CFUserCur user, CFDomainCur domain) const override {
    cloudflare_common::GetPageRules(user, domain);
  }

 private:
  static CFPageCur Find(const std::string& url, const CFDomainCur& domain) {
    // The domain is part of the search, so a pattern that only another domain has finds nothing.
    const auto rule = GetCache()->Get<cloudflare_db::CFPageRules>();
    return rule->DbFind("url=? AND webdomain=?", url, domain->WebDomain.AsString()) ? rule : nullptr;
  }

  /// All else of the rule stays as it is.
  static void Switch(const Session& ses, const std::string& elid, const char* status) {
    // Suspend and Resume get no account or domain, so both are looked up here, the domain by
    // "plid". If either is missing, or the rule is, nothing is sent.
    const auto user = OwnAccount(ses);
    const auto domain = OwnDomain(ses, ses.Param("plid"));
    const auto rule = user && domain ? Find(elid, domain) : nullptr;
    if (!rule) return;
    Json::Value body;
    body["status"] = status;
    cloudflare_common::PageRulesCommand(user, domain, rule, "update", cloudflare_common::JsonToNonstyledString(body));
  }
};

}  // namespace

void MakePages(const CloudFlare& list) {
  new CFPages(list);
}

}  // namespace tvopriv_cloudflare
