// A zone's settings, and those that it begins with.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_cloudflare {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using cloudflare_common::ZoneSettings;
using cloudflare_db::CFDomainCur;
using tvo_api::Session;

/// The fields that are settings by themselves.
const std::pair<const char*, std::string ZoneSettings::*> Texts[] = {
    {"security_level", &ZoneSettings::security_level},
    {"ssl", &ZoneSettings::ssl},
    {"development_mode", &ZoneSettings::development_mode},
    {"email_obfuscation", &ZoneSettings::email_obfuscation},
    {"hotlink_protection", &ZoneSettings::hotlink_protection},
    {"always_online", &ZoneSettings::always_online},
    {"tls_1_3", &ZoneSettings::tls_1_3},
    {"server_side_exclude", &ZoneSettings::server_side_exclude},
    {"automatic_https_rewrites", &ZoneSettings::automatic_https_rewrites},
    {"ipv6", &ZoneSettings::ipv6}};

// Keeps the form's other parameters, such as "auto_records", from going to Cloudflare as settings.
// The names with "mr_" or "sh_" and "minify" aren't known here, since ReadItems deals with them
// before it asks.
bool IsSetting(const std::string& name) {
  return name == "challenge_ttl" ||
         std::ranges::any_of(Texts, [&name](const auto& setting) { return setting.first == name; });
}

bool IsValueChanged(const Session& ses, const std::string& name) {
  return ses.Param(name) != ses.OldValue(name);
}

// The test for a number comes first, so "14400" becomes the integer 14400 whatever as_boolean
// says. "on" becomes true with as_boolean and stays the text "on" without it.
void AddJsonValue(Json::Value& json, std::string value, bool as_boolean) {
  if (test::Numeric(value))
    json = static_cast<int>(str::Int(value));
  else if (as_boolean && (value == "on" || value == "off"))
    json = value == "on";
  else
    json = value;
}

void ChallengeTTLSelect(Session& ses) {
  ses.NewSelect("challenge_ttl");
  for (const char* seconds : {"300", "900", "1800", "2700", "3600", "7200", "10800", "14400", "28800", "57600", "86400",
                              "604800", "2592000", "31536000"})
    ses.AddChildNode("val", seconds);
}

Json::Value Item(const std::string& id) {
  Json::Value item;
  item["id"] = id;
  return item;
}

// Sends just the kinds that differ. With "css,js" before and "css,html" now, the value is {"html":
// "on", "js": "off"}, and css isn't mentioned.
Json::Value MinifyItem(const Session& ses) {
  const auto former = str::Split<StringSet>(ses.OldValue("minify"), ","),
             chosen = str::Split<StringSet>(ses.Param("minify"), ",");
  Json::Value item = Item("minify");
  for (const auto& kind : chosen)
    if (!former.contains(kind)) item["value"][kind] = "on";
  for (const auto& kind : former)
    if (!chosen.contains(kind)) item["value"][kind] = "off";
  return item;
}

/// Takes the fields out of the form that Cloudflare no longer has: it refuses them, and with them all others.
void DropFields(Session& ses, const StringSet& shown) {
  static const StringSet withdrawn = {"minify", "server_side_exclude", "mr_status", "mr_mobile_subdomain",
                                      "mr_strip_uri"};
  // A withdrawn field that this zone still reports has its name in "shown" and stays in the form.
  for (const auto& name : withdrawn)
    if (const auto field = ses.xml.GetNode("/doc/metadata/form/field[@name='" + name + "']");
        field && !shown.contains(name))
      field.Unlink();
}

// Get fills the form from Cloudflare's present answer, and Set sends back the fields that were
// changed in it. Of all the fields only AutoRecords is kept in the panel's own table. The names of
// the fields tie the two together: "mr_" and "sh_" mark members of the nested settings, and
// ReadItems cuts these prefixes off again.
class CFZoneSettings : public Child<tvo_api::FormAction> {
 public:
  explicit CFZoneSettings(const CloudFlare& list) : Child("zone_settings", list) {}

  void Get(Session& ses, const std::string& elid) const override {
    const auto user = OwnAccount(ses);
    if (!user) return;
    const auto domain = Domain(ses, elid);
    ChallengeTTLSelect(ses);
    SecurityLevelSelect(ses);
    ses.NewSelect("minify");
    for (const char* kind : {"css", "html", "js"}) ses.AddChildNode("val", kind);
    SSLSelect(ses);

    ZoneSettings settings;
    cloudflare_common::GetZoneSettings(user, domain, settings);
    StringSet shown;
    // Puts a value into the form and notes its name, by which DropFields later knows that the zone
    // has this setting.
    const auto show = [&](const std::string& name, const std::string& value) {
      ses.NewNode(name, value);
      shown.insert(name);
    };
    // An empty text means that the answer had no value for the setting, so the field gets none
    // either.
    for (const auto& [name, text] : Texts)
      if (!(settings.*text).empty()) show(name, settings.*text);
    show("challenge_ttl", str::Str(settings.challenge_ttl));
    // With all kinds off the loop below shows nothing. The name is noted here so that the field
    // stays and a kind can be switched on.
    if (!settings.minify.empty()) shown.insert("minify");
    for (const auto& [kind, value] : settings.minify)
      if (value == "on") show("minify", kind);
    // Cloudflare's booleans turn into what a checkbox takes: strip_uri "true" is shown as
    // mr_strip_uri "on". Other values, such as the name of a subdomain, pass unchanged.
    for (const auto& [key, value] : settings.mobile_redirect)
      show("mr_" + key, value == "true" ? "on" : value == "false" ? "off" : value);
    show("sh_enabled", str::OnOff(settings.hsts_enabled));
    show("sh_max_age", str::Str(settings.hsts_max_age));
    show("sh_include_subdomains", str::OnOff(settings.hsts_include_subdomains));
    show("sh_nosniff", str::OnOff(settings.hsts_nosniff));
    if (domain->Type == "partial")
      ses.NewNode("hide_auto_records", "on");
    else
      ses.NewNode("auto_records", str::OnOff(domain->AutoRecords));
    // Has to come after all calls of show: a name that isn't noted by now loses its field if it is
    // a withdrawn one.
    DropFields(ses, shown);
  }

  void Set(Session& ses, const std::string& elid) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const auto user = OwnAccount(ses);
    if (!user) return;
    const auto domain = Domain(ses, elid);
    const Json::Value items = ReadItems(ses);
    // With nothing changed no request is made, and a change of auto_records alone stays within the
    // panel.
    if (!items.empty()) {
      Json::Value body;
      body["items"] = items;
      AXO_DEBUG(logger, "settings json '%s'", body.toStyledString().c_str());
      cloudflare_common::SetZoneSettings(user, domain, cloudflare_common::JsonToNonstyledString(body));
    }
    // A partial zone's form gets no value for this field, and the defaults of a new zone don't
    // carry it: without it the stored choice stays. If Cloudflare refuses the settings above, the
    // exception skips this part too.
    if (!ses.Has("auto_records")) return;
    domain->AutoRecords = ses.Checked("auto_records");
    domain->Post();
  }

 private:
  // Throws rather than return an empty cursor, so that Get and Set can use the domain without a
  // check of their own.
  static CFDomainCur Domain(const Session& ses, const std::string& name) {
    if (const auto domain = OwnDomain(ses, name)) return domain;
    throw axo_err::Missed("name", str::puny::Decode(name));
  }

  /// What has changed since the form was shown.
  static Json::Value ReadItems(const Session& ses) {
    // The members of mobile_redirect and security_header come as separate fields but go out as one
    // item each. Both values stay null until the first changed field of their group.
    Json::Value items = Json::arrayValue, redirect, header;
    StringVector names;
    ses.GetParams(names);
    for (const auto& name : names) {
      const std::string value = ses.Param(name);
      // "*" is an entry of the lists for ssl and security_level; choosing it sends nothing for
      // that setting.
      if (!IsValueChanged(ses, name) || value == "*") continue;
      if (name == "minify") {
        items.append(MinifyItem(ses));
      } else if (name.starts_with("mr_")) {
        redirect["id"] = "mobile_redirect";
        const std::string member = name.substr(3);
        // The status goes out as the text "on" or "off", the other members as booleans: mr_status
        // "on" stays "on", while mr_strip_uri "on" becomes true.
        AddJsonValue(redirect["value"][member], value, member != "status");
      } else if (name.starts_with("sh_")) {
        header["id"] = "security_header";
        // sh_max_age "86400" ends up as the number 86400 in
        // value.strict_transport_security.max_age, and sh_enabled "on" as true in "enabled" beside
        // it.
        AddJsonValue(header["value"]["strict_transport_security"][name.substr(3)], value, true);
      } else if (IsSetting(name)) {
        // append returns a reference to the new element, so the value is written straight into the
        // list. Switches among these settings are sent as the texts "on" and "off", not as
        // booleans.
        AddJsonValue(items.append(Item(name))["value"], value, false);
      }
    }
    for (const auto& item : {redirect, header})
      if (!item.isNull()) items.append(item);
    return items;
  }
};

}  // namespace

void SSLSelect(Session& ses) {
  ses.NewSelect("ssl");
  for (const char* mode : {"*", "off", "full", "flexible", "strict"}) ses.AddChildNode("msg", mode);
}

void SecurityLevelSelect(Session& ses) {
  ses.NewSelect("security_level");
  for (const char* level : {"*", "under_attack", "high", "medium", "low", "essentially_off"})
    ses.AddChildNode("msg", level);
}

// Derives a zone's first settings from how its site is set up in the panel. The keys are the names
// of the form's fields, because the map is submitted to that form. What the site doesn't tell is
// left out, so that nothing is sent for it.
void CloudFlare::GetDomainSettings(const Session& ses, const CFDomainCur& domain, StringMap& settings) const {
  const std::string name = domain->Name;
  const auto site = tvo_api::InternalCall(ses, "webdomain.edit", StringMap{{"elid", name}});
  const auto text = [&site](const char* field) { return site.GetRoot().Text(field); };
  if (site.GetNode("/doc/redirect_http")) settings["automatic_https_rewrites"] = text("redirect_http");
  if (const std::string cert = text("ssl_cert"); !cert.empty()) {
    // A site without HTTPS names a certificate too.
    if (text("secure") != "on" || cert == "off") {
      settings["ssl"] = settings["sh_enabled"] = "off";
    } else {
      const auto type = tvo_api::InternalCall(ses, "sslcert", StringMap{{"out", "xml"}})
                            .GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(cert) + "]/type");
      // "strict" makes Cloudflare check who issued the certificate, which a self-signed one can't
      // pass; "full" encrypts without that check. A certificate that isn't in the list leaves the
      // mode unset.
      if (type) settings["ssl"] = type.Str() == "ssl_selfsigned" ? "full" : "strict";
      if (text("hsts") == "on") settings["sh_enabled"] = "on";
    }
  }
  const auto conf =
      tvo_api::InternalCall("webdomain.get_conf_values", StringMap{{"ssl", "on"},
                                                                   {"owner", ses.auth.name()},
                                                                   {"elid", name},
                                                                   {"headers", "Strict-Transport-Security"},
                                                                   {"params", "ssl_protocols"}});
  AXO_DEBUG(logger, "conf xml '%s'", conf.Str().c_str());
  if (const auto header = conf.GetNode("/doc/elem[name='Strict-Transport-Security']/value")) {
    std::string age = header.Str();
    // GetWord cuts the first word off and returns it. From "max-age=31536000; includeSubDomains"
    // this call leaves "31536000; includeSubDomains", and the next one returns "31536000".
    if (age.find("max-age=") != std::string::npos) str::GetWord(age, '=');
    settings["sh_max_age"] = str::GetWord(age, ';');
  }
  // Without its time Cloudflare would take another one.
  if (settings["sh_max_age"].empty()) {
    // The lookup in the condition has itself put an empty entry into the map, which must not be
    // submitted. An "off" in sh_enabled needs no time and stays.
    settings.erase("sh_max_age");
    if (settings.contains("sh_enabled") && settings["sh_enabled"] == "on") settings.erase("sh_enabled");
  }
  if (const auto protocols = conf.GetNode("/doc/elem[name='ssl_protocols']/value"))
    settings["tls_1_3"] = str::OnOff(protocols.Str().find("TLSv1.3") != std::string::npos);
}

// Submits the zone's form in the name of the session's user, so the defaults take the same way
// through Set and ReadItems as a choice made by hand. IPv6 is switched on if the server has at
// least one such address.
void CloudFlare::SendDefaultZoneSettings(const CFDomainCur& domain, const Session& ses) const {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  const bool ipv6 = std::ranges::any_of(addresses, [](std::string address) { return test::Ip6(address); });
  StringMap params = {{"su", ses.auth.name()}, {"elid", domain->Name}, {"ipv6", str::OnOff(ipv6)}};
  GetDomainSettings(ses, domain, params);
  for (const auto& [name, value] : params) AXO_DEBUG(logger, "param [%s]%s", name.c_str(), value.c_str());
  tvo_api::Submit("cloudflare.zone_settings", params);
}

void MakeZoneSettings(const CloudFlare& list) {
  new CFZoneSettings(list);
}

}  // namespace tvopriv_cloudflare
