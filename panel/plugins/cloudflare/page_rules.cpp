// Page rules. Their actions are asked for when somebody opens one, and not stored.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace cloudflare_common {
namespace {

// Sends page rule commands to Cloudflare and mirrors the rules of a domain in a local table. Both
// forms of PageRulesCommand go through ExecutePageCommand, which sends one request and throws if
// the answer is an error. The form that takes an answer hands it to the caller and leaves the
// table alone; the form that takes a body reads the whole list anew afterwards, so that the table
// follows the change. GetPageRules does that reading, and ParsePageRule writes one row for each
// rule.
axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;

const std::string PageRules = "pagerules";

/// The pattern of the first target that has one.
std::string UrlOf(const Json::Value& rule) {
  const auto& targets = rule["targets"];
  if (targets.isArray())
    for (const auto& target : targets)
      if (JsonMember(target, "target") == "url") return JsonMember(target["constraint"], "value");
  return "";
}

}  // namespace

void ExecutePageCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                        const std::string& command, Json::Value& answer, const std::string& body) {
  // A PATCH changes only what the body names, so a caller may send a status alone. With a command
  // that isn't listed here, at() throws before anything is sent.
  static const StringMap verbs = {{"create", "POST"}, {"update", "PATCH"}, {"delete", "DELETE"}, {"info", "GET"}};
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_DEBUG(logger, "%s page rule", command.c_str());
  std::string url = GetZoneUrl(domain, PageRules);
  // A new rule has no id yet and is posted to the list itself; the other commands address one rule
  // by its id.
  if (command != "create") str::inpl::Append(url, rule->PageId, "/");
  SendCommand(user, verbs.at(command), url, command == "create" || command == "update" ? body : "", answer);
  ThrowErrorOnResponse(answer, PageRules);
}

void PageRulesCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                      const std::string& command, Json::Value& answer) {
  ExecutePageCommand(user, domain, rule, command, answer, "");
}

void PageRulesCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                      const std::string& command, const std::string& body) {
  Json::Value answer;
  ExecutePageCommand(user, domain, rule, command, answer, body);
  GetPageRules(user, domain);
}

void GetPageRules(const CFUserCur& user, const CFDomainCur& domain) {
  std::stringstream reply;
  Json::Value answer;
  GetDataList(user, domain, reply, answer, PageRules);
  // The old rows go only after the new list has come: if the request throws, the table keeps what
  // it had.
  cloudflare_db::PurgePageRulesTable(domain);
  for (const auto& rule : answer["result"]) ParsePageRule(domain, rule);
}

void ParsePageRule(const CFDomainCur& domain, const Json::Value& rule) {
  if (!rule.isObject()) return;
  const std::string url = str::puny::Encode(UrlOf(rule));
  // The size is that of the encoded pattern in bytes: 255 still fit, 256 don't.
  if (url.size() > 255) {  // the table can't hold it, and all others are to be seen
    AXO_LOG(logger, WARNING, "The page rule '%s' is left out: its pattern is too long", JsonMember(rule, "id").c_str());
    return;
  }
  const auto row = tvo_db::GetCache()->Get<cloudflare_db::CFPageRules>();
  row->New();
  row->WebDomain = domain->WebDomain;
  row->Account = domain->Account;
  row->PageId = JsonMember(rule, "id");
  row->Priority = str::Int(JsonMember(rule, "priority"));
  row->Status = JsonMember(rule, "status");
  row->Url = url;
  row->Post();
}

}  // namespace cloudflare_common
