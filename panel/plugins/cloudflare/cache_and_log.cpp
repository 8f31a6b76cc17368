// What Cloudflare keeps of a domain, how much it is visited, and what was asked for it.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace cloudflare_common {
namespace {

// Purges what Cloudflare has cached of a domain, shows its visits, and lists the log of requests
// made for it. The first namespace talks to Cloudflare and throws when the answer holds an error;
// the actions below find the caller's own account and domains and hand them over. The statistics
// form works in two passes: sending it only opens it again with `get_stat` on, and that second
// opening fetches the figures.
axo_log::Module logger("ddos_security", "panvera");

const std::string Dashboard = "analytics/dashboard", PurgeCache = "purge_cache";

}  // namespace

void ClearCache(const CFUserCur& user, const CFDomainCur& domain, const std::string& body) {
  Json::Value answer;
  SendCommand(user, "DELETE", GetZoneUrl(domain, PurgeCache), body, answer);
  ThrowErrorOnResponse(answer, PurgeCache);
}

// `values` goes both ways: it comes with the parameters of the query and leaves with the figures
// in their place. If the answer has no result object, it stays as it came.
void GetZoneStat(const CFUserCur& user, const CFDomainCur& domain, StringMap& values) {
  std::string query;
  ParamsToQuery(values, query);
  std::stringstream reply;
  SendZoneQuery(user, str::Append(GetZoneUrl(domain, Dashboard), query, "?"), reply);
  Json::Value answer;
  ParseJsonWithThrow(answer, reply.str());
  ThrowErrorOnResponse(answer, Dashboard);
  if (!answer["result"].isObject()) return;
  const auto& totals = answer["result"]["totals"];
  // A missing group or figure is shown as "0", so a domain without visits still gets all three
  // values.
  const auto figure = [&totals](const char* group, const char* name) {
    const std::string text = totals.isObject() ? axo_rpc::JsonMember(totals[group], name) : "";
    return text.empty() ? "0" : text;
  };
  values = {{"request_count", figure("requests", "all")},
            {"cached_traffic", figure("bandwidth", "cached")},
            {"threats", figure("threats", "all")}};
}

}  // namespace cloudflare_common

namespace tvopriv_cloudflare {
namespace {

using cloudflare_common::logger;
using tvo_api::Session;

class CFStat : public Child<tvo_api::FormAction> {
 public:
  explicit CFStat(const CloudFlare& list) : Child("stat", list) {}

  void Get(Session& ses, const std::string& elid) const override {
    ses.NewSelect("period");
    // Minutes back from now: 1440 is 24 * 60, one day, and the others are 7 and 30 days.
    for (const char* minutes : {"-1440", "-10080", "-43200"}) ses.AddChildNode("msg", minutes);
    if (!ses.Checked("get_stat")) return;
    ses.NewNode("get_stat", "on");
    ses.NewNode("period", ses.Param("period"));
    const auto user = OwnAccount(ses);
    // Set puts the decoded name into the link, so it is encoded again before the row is looked up.
    const auto domain = OwnDomain(ses, str::puny::Encode(elid));
    if (!user || !domain) return;
    StringMap values = {{"since", ses.Param("period")}};
    cloudflare_common::GetZoneStat(user, domain, values);
    for (const auto& [name, value] : values) ses.NewNode(name, value);
  }

  /// Opens the form again, with the figures.
  void Set(Session& ses, const std::string& elid) const override {
    ses.Ok(Session::OkForm, "func=cloudflare.stat&get_stat=on&elid=" + str::url::Encode(str::puny::Decode(elid)) +
                                "&period=" + str::url::Encode(ses.Param("period")) +
                                "&su=" + str::url::Encode(ses.auth.name()));
  }
};

class CFClearCache : public Child<tvo_api::Action> {
 public:
  explicit CFClearCache(const CloudFlare& list) : Child("clear_cache", list) {}

  void Execute(Session& ses) const override {
    const auto user = OwnAccount(ses);
    if (!user) return;
    Json::Value body;
    body["purge_everything"] = true;
    AXO_DEBUG(logger, "cache purge json '%s'", body.toStyledString().c_str());
    // An error for one domain is thrown out of the loop. Those before it are purged by then, and
    // those after it aren't asked for.
    for (const auto& domain : Chosen(ses))
      cloudflare_common::ClearCache(user, domain, cloudflare_common::JsonToNonstyledString(body));
  }
};

class CFDomainLog : public Child<tvo_api::ListAction> {
 public:
  explicit CFDomainLog(const CloudFlare& list) : Child("log", list) {}

  void List(Session& ses) const override {
    const std::string name = ses.Param("elid");
    if (name.empty()) throw axo_err::Value("elid", name);
    list_.AddPlid(ses, name);
    // The caller's id is part of the condition, so the name of somebody else's domain doesn't
    // bring up that owner's entries.
    const auto row = tvo_db::GetCache()->Query(
        "SELECT date_time, cf_event, result, details FROM cloudflare_log WHERE users=? AND webdomain=?",
        ses.auth.ext("id"), name);
    for (; !row->Eof(); row->Next()) {
      ses.NewElem();
      // The cells follow the order of the columns in the SELECT.
      int column = 0;
      for (const char* cell : {"date", "event", "result", "details"}) ses.AddChildNode(cell, row->AsString(column++));
    }
  }
};

}  // namespace

void MakeCacheAndLog(const CloudFlare& list) {
  new CFDomainLog(list);
  new CFClearCache(list);
  new CFStat(list);
}

}  // namespace tvopriv_cloudflare
