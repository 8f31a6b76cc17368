/*
 * Reads and writes the settings of a Cloudflare zone. GetZoneSettings asks for the zone's list and
 * sorts each item by its id into a ZoneSettings: plain texts through a table of member pointers,
 * numbers, maps and the nested HSTS object through branches of their own. SetZoneSettings sends a
 * JSON body that its caller has built. Both hand the answer to ThrowErrorOnResponse before they
 * use it or return.
 */
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <plugins/cloudflare/cloudflare_common.h>

#include <map>
#include <sstream>

namespace cloudflare_common {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;

const std::string Settings = "settings";

// Keyed by the ids in Cloudflare's answer. A setting whose value is plain text needs no more than
// an entry here to be read.
const std::map<std::string, std::string ZoneSettings::*> Texts = {
    {"security_level", &ZoneSettings::security_level},
    {"development_mode", &ZoneSettings::development_mode},
    {"email_obfuscation", &ZoneSettings::email_obfuscation},
    {"hotlink_protection", &ZoneSettings::hotlink_protection},
    {"server_side_exclude", &ZoneSettings::server_side_exclude},
    {"automatic_https_rewrites", &ZoneSettings::automatic_https_rewrites},
    {"ipv6", &ZoneSettings::ipv6},
    {"ssl", &ZoneSettings::ssl},
    {"always_online", &ZoneSettings::always_online},
    {"tls_1_3", &ZoneSettings::tls_1_3}};

void ReadHsts(const Json::Value& value, ZoneSettings& settings) {
  // Indexing a text or a number by name is an error in JsonCpp, so such a value leaves the HSTS
  // fields as they were.
  if (!value.isObject()) return;
  const auto& header = value["strict_transport_security"];
  settings.hsts_enabled = JsonMember(header, "enabled") == "true";
  settings.hsts_include_subdomains = JsonMember(header, "include_subdomains") == "true";
  settings.hsts_nosniff = JsonMember(header, "nosniff") == "true";
  settings.hsts_max_age = str::Int(JsonMember(header, "max_age"));
}

}  // namespace

void GetZoneSettings(const CFUserCur& user, const CFDomainCur& domain, ZoneSettings& settings) {
  std::stringstream reply;
  ExecuteZoneCommand(user, domain, Settings, reply);
  Json::Value answer;
  ParseJsonWithThrow(answer, reply.str());
  ThrowErrorOnResponse(answer, Settings);
  for (const auto& item : answer["result"]) {
    const std::string id = JsonMember(item, "id");
    // An id that neither the table nor a branch knows is passed over, and its value is lost.
    if (const auto text = Texts.find(id); text != Texts.end()) {
      settings.*text->second = JsonMember(item, "value");
    } else if (id == "challenge_ttl") {
      settings.challenge_ttl = str::Int(JsonMember(item, "value"));
    } else if (id == "minify") {
      FillSettingsMap(item["value"], settings.minify);
    } else if (id == "mobile_redirect") {
      FillSettingsMap(item["value"], settings.mobile_redirect);
    } else if (id == "security_header") {
      ReadHsts(item["value"], settings);
    }
  }
}

void SetZoneSettings(const CFUserCur& user, const CFDomainCur& domain, const std::string& body) {
  Json::Value answer;
  SendCommand(user, "PATCH", GetZoneUrl(domain, Settings), body, answer);
  ThrowErrorOnResponse(answer, Settings);
}

// Adds to the map and overwrites equal names, but doesn't clear it: entries from an earlier call
// stay.
void FillSettingsMap(const Json::Value& value, StringMap& map) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!value.isObject()) return;
  for (const auto& name : value.getMemberNames()) map[name] = JsonMember(value, name.c_str());
}

}  // namespace cloudflare_common
