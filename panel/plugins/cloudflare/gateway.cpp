// The gateway for hosting partners, which makes accounts and puts zones on Cloudflare.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/stdconfig.h>

#include <sstream>

namespace cloudflare_common {
namespace {

axo_log::Module logger("ddos_security", "panvera");

constexpr size_t Patience = 30;  // seconds; somebody waits

const char* const Secrets[] = {"cloudflare_pass", "user_key", "user_api_key"};

std::string ForLog(StringMap params) {
  for (const char* name : Secrets)
    if (const auto secret = params.find(name); secret != params.end()) secret->second = "***";
  return "host_key=***&" + str::Join(params, "&");
}

std::string ForLog(std::string reply) {
  const auto parsed = axo_rpc::ParseJson(reply);
  if (!parsed.isObject()) return "no JSON, " + str::Str(reply.size()) + " bytes";  // nobody knows where its secrets are
  for (const char* name : Secrets)
    if (const auto value = axo_rpc::JsonMember(parsed["response"], name); !value.empty())
      str::inpl::Replace(reply, value, "***");
  return reply;
}

int SendAccount(const CFUserCur& user, const char* act, std::stringstream& reply) {
  return SendPartnerQuery({{"act", act}, {"cloudflare_email", user->Email}, {"cloudflare_pass", user->Passwd}}, reply);
}

}  // namespace

int SendPartnerQuery(const StringMap& params, std::stringstream& reply) {
  std::string body = "host_key=" + GetHostApiKey();
  ParamsToQuery(params, body);
  AXO_DEBUG(logger, "send CF query '%s'", ForLog(params).c_str());
  axo_rpc::HttpQuery query;
  query.AcceptAnyResponse().SetTimeout(Patience).SetFollowRedirect(false);
  query.Post(axo_cf::GetParam(ApiParam) + "/host-gw.html", body, reply);
  AXO_DEBUG(logger, "CF return code '%d'\n response '%s'", query.Status(), ForLog(reply.str()).c_str());
  return query.Status();
}

void ParseCFResponse(const std::string& reply, StringMap& answer) {
  const auto parsed = axo_rpc::ParseJson(reply);
  if (!parsed.isObject()) return;
  if (const auto& request = parsed["request"]; request.isObject() && request.isMember("act"))
    answer["act"] = axo_rpc::JsonMember(request, "act");
  for (const char* name : {"result", "msg"})
    if (parsed.isMember(name) && parsed[name].isConvertibleTo(Json::stringValue))
      answer[name] = parsed[name].asString();
  const auto& response = parsed["response"];
  if (!response.isObject()) return;
  for (const auto& name : response.getMemberNames()) {
    const auto& value = response[name];
    answer[name] = value.isConvertibleTo(Json::stringValue) ? value.asString() : value.toStyledString();
  }
}

int CreateCFUser(const CFUserCur& user, std::stringstream& reply) {
  return SendAccount(user, "user_create", reply);
}

void AuthCFUser(const CFUserCur& user, std::stringstream& reply) {
  SendAccount(user, "user_auth", reply);
  GetCFUserData(user, reply);
}

void GetCFUserData(const CFUserCur& user, const std::stringstream& reply) {
  StringMap answer;
  ParseCFResponse(reply.str(), answer);
  if (answer["result"] != "success") throw axo_err::Error("cloudflare", answer["act"], answer["msg"]);
  user->UserKey = answer["user_key"];
  user->UserApiKey = answer["user_api_key"];
  user->Post();
}

void SimpleZoneRequest(const CFUserCur& user, const CFDomainCur& domain, const std::string& act,
                       std::stringstream& reply) {
  SendPartnerQuery({{"act", act}, {"user_key", user->UserKey}, {"zone_name", domain->Zone}}, reply);
}

void FullZoneSet(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply) {
  SimpleZoneRequest(user, domain, "full_zone_set", reply);
}

void ZoneLookup(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply) {
  SimpleZoneRequest(user, domain, "zone_lookup", reply);
}

void ZoneSet(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply) {
  SendPartnerQuery({{"act", "zone_set"},
                    {"user_key", user->UserKey},
                    {"zone_name", domain->Zone},
                    {"subdomains", str::Replace(domain->Aliases, " ", ",")},
                    {"resolve_to", domain->Cname}},
                   reply);
}

bool DeleteZone(const CFUserCur& user, const CFDomainCur& domain) {
  std::stringstream reply;
  SimpleZoneRequest(user, domain, "zone_delete", reply);
  StringMap answer;
  ParseCFResponse(reply.str(), answer);
  WriteCFLog(domain->User.AsString(), domain->Name, answer);
  return answer["result"] == "success";
}

}  // namespace cloudflare_common
