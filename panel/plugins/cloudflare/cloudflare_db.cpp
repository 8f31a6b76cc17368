#include <plugins/cloudflare/cloudflare_db.h>
#include <tvodb/named_values.h>
#include <tvodb/tvodb.h>

namespace cloudflare_db {
namespace {

using axo_db::IndexType;
using axo_db::ReferenceType;
using tvo_db::GetCache;
using tvo_db::GetPrivateKey;

void SetKey(axo_db::Field& field) {
  field.info().primary = true;
  field.info().nullable = false;
}

void SetDefault(axo_db::Field& field, const char* value) {
  field.info().has_default = true;
  field.info().default_value = value;
}

}  // namespace

CFSettings::CFSettings() : CustomTable("cloudflare_settings"), Name(this, "name", 255), Value(this) {
  SetKey(Name);
}

bool CFSettings::Set(const std::string& name, const std::string& value) {
  return tvo_db::SetNamedValue(*this, name, value);
}

CFSettings::ValueField::ValueField(CFSettings* settings)
    : CryptedField(settings, "value", GetPrivateKey()), settings_(settings) {}

bool CFSettings::ValueField::IsSecret() const {
  return settings_->Name == "host_api_key";
}

void CFSettings::ValueField::Set(const std::string& value) {
  IsSecret() ? CryptedField::Set(value) : TextField::Set(value);
}

std::string CFSettings::ValueField::AsString() const {
  return IsSecret() ? CryptedField::AsString() : TextField::AsString();
}

CFUser::CFUser()
    : IdTable("cloudflare_user"),
      User(this, "users", "users", ReferenceType::Cascade),
      Email(this, "email", 255),
      Passwd(this, "passwd", GetPrivateKey()),
      UserKey(this, "user_key", GetPrivateKey()),
      UserApiKey(this, "user_api_key", GetPrivateKey()) {
  AddIndex(IndexType::Unique, Email);
}

bool CFUser::FindByOwner(const std::string& owner) {
  return DbFind("users=?", owner);
}

void CFUser::AssertByEmail(const std::string& email) {
  if (!DbFind("email=?", email)) throw axo_err::Missed("email", email);
}

CFDomain::CFDomain()
    : CustomTable("cloudflare_domain"),
      User(this, "users", "users", ReferenceType::Cascade),
      WebDomain(this, "webdomain", "webdomain", ReferenceType::Cascade),
      Name(this, "name", 255),
      Status(this, "status", 64),
      Type(this, "type", 128),
      Subscription(this, "subscription", 128),
      Cname(this, "cname", 255),
      Aliases(this, "aliases"),
      Zone(this, "zone", 255),
      ZoneId(this, "zone_id", 255),
      AutoRecords(this, "auto_records"),
      CnameStatus(this, "cname_status", 64),
      ForwardTos(this, "forward_tos"),
      Account(this, "cloudflare_user", "cloudflare_user", ReferenceType::Cascade) {
  SetKey(Name);
  SetDefault(Status, "off");
  SetDefault(Subscription, "free");
  SetDefault(CnameStatus, "created");
  AddIndex(IndexType::Unique, Account, Name);
}

bool CFDomain::FindByName(const std::string& name) {
  return DbFind("name=?", name);
}

CFLog::CFLog()
    : IdTable("cloudflare_log"),
      DateTime(this, "date_time"),
      Event(this, "cf_event", 128),
      Result(this, "result", 64),
      Details(this, "details"),
      WebDomain(this, "webdomain", 255),
      User(this, "users", "users", ReferenceType::Cascade) {
  AddIndex(IndexType::Plain, User, WebDomain);
}

CFDomainRecords::CFDomainRecords()
    : IdTable("cloudflare_domain_record"),
      Name(this, "name", 255),
      Ttl(this, "ttl"),
      Type(this, "type", 16),
      Value(this, "value"),
      WebDomain(this, "webdomain", "webdomain", ReferenceType::Cascade),
      RecordId(this, "record_id", 255),
      Info(this, "info"),
      Rkey(this, "rkey"),
      RkeyName(this, "rkey_name"),
      Proxied(this, "proxied"),
      Account(this, "cloudflare_user", "cloudflare_user", ReferenceType::Cascade) {
  AddIndex(IndexType::Plain, Name, Type);
}

bool CFDomainRecords::FindByRkey(const std::string& rkey) {
  return DbFind("rkey=?", rkey);
}

bool CFDomainRecords::FindByRecordId(const std::string& id) {
  return DbFind("record_id=?", id);
}

CFRecordChange::CFRecordChange()
    : IdTable("cloudflare_record_change"),
      WebDomain(this, "webdomain", "webdomain", ReferenceType::Cascade),
      Rkey(this, "rkey"),
      Former(this, "former"),
      Fields(this, "fields"),
      Noted(this, "noted") {}

CFPageRules::CFPageRules()
    : IdTable("cloudflare_page_rule"),
      Url(this, "url", 255),
      PageId(this, "page_id", 255),
      WebDomain(this, "webdomain", "webdomain", ReferenceType::Cascade),
      Status(this, "status", 255),
      Priority(this, "priority"),
      Account(this, "cloudflare_user", "cloudflare_user", ReferenceType::Cascade) {
  SetDefault(Status, "active");
  AddIndex(IndexType::Unique, Url, Priority);
}

bool CFPageRules::FindByUrl(const std::string& url) {
  return DbFind("url=?", url);
}

bool CFPageRules::FindByPageId(const std::string& id) {
  return DbFind("page_id=?", id);
}

CFFirewallRules::CFFirewallRules()
    : IdTable("cloudflare_firewall_rule"),
      Target(this, "target", 128),
      Mode(this, "mode", 64),
      Value(this, "value", 255),
      RuleId(this, "rule_id", 255),
      Note(this, "note"),
      WebDomain(this, "webdomain", "webdomain", ReferenceType::Cascade),
      Account(this, "cloudflare_user", "cloudflare_user", ReferenceType::Cascade) {
  AddIndex(IndexType::Unique, Target, Value, WebDomain);
}

bool CFFirewallRules::FindByRuleId(const std::string& id) {
  return DbFind("rule_id=?", id);
}

CFInfoBanners::CFInfoBanners()
    : IdTable("cloudflare_info_banner"),
      User(this, "users", "users", ReferenceType::Cascade),
      Type(this, "type", 64),
      Msg(this, "msg", 64),
      Domain(this, "domain", 255) {
  AddIndex(IndexType::Unique, User, Type, Msg, Domain);
}

void RegisterTables() {
  auto* cache = GetCache();
  cache->Register<CFSettings>();
  cache->Register<CFUser>();  // others refer to it
  cache->Register<CFDomain>();
  cache->Register<CFLog>();
  cache->Register<CFDomainRecords>();
  cache->Register<CFRecordChange>();
  cache->Register<CFPageRules>();
  cache->Register<CFFirewallRules>();
  cache->Register<CFInfoBanners>();
}

std::string GetSettingsValue(const std::string& name) {
  const auto settings = GetCache()->Get<CFSettings>();
  return settings->DbFind("name=?", name) ? settings->Value.AsString() : "";
}

void SetSettingsValue(const std::string& name, const std::string& value) {
  GetCache()->Get<CFSettings>()->Set(name, value);
}

void CleenUpTable(const std::string& table, const CFDomainCur& domain) {
  GetCache()->Query("DELETE FROM " + table + " WHERE webdomain=?", domain->WebDomain.AsString());
  GetCache()->ClearCache(table, axo_db::ClearReason::Deleted);
}

void PurgePageRulesTable(const CFDomainCur& domain) {
  CleenUpTable("cloudflare_page_rule", domain);
}

void CleenUpTablesOnDelete(const CFDomainCur& domain) {
  for (const char* table :
       {"cloudflare_domain_record", "cloudflare_record_change", "cloudflare_page_rule", "cloudflare_firewall_rule"})
    CleenUpTable(table, domain);
}

int GetFirstPageRulePriority(const CFDomainCur& domain) {
  return GetCache()
             ->Query("SELECT MAX(priority) FROM cloudflare_page_rule WHERE webdomain=?", domain->WebDomain.AsString())
             ->Int() +
         1;
}

int GetAfterPageRulePriority(const std::string& url) {
  const auto rule = GetCache()->Get<CFPageRules>();
  return rule->FindByUrl(url) ? int(rule->Priority) : 1;
}

}  // namespace cloudflare_db
