#pragma once
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>

#include <memory>
#include <string>

/// What the panel knows of its users' zones at Cloudflare. The rows of records and rules only mirror what Cloudflare
/// holds.
///
/// A finder makes the first row current that matches, whoever it belongs to, and says whether there is one.
namespace cloudflare_db {

/// The plug-in's settings, by name. An empty value is none.
class CFSettings : public axo_db::CustomTable {
 public:
  CFSettings();
  /// Whether something changed.
  bool Set(const std::string& name, const std::string& value);

  axo_db::StringField Name;

  /// The partner key alone is stored encrypted.
  class ValueField : public axo_db::CryptedField {
   public:
    explicit ValueField(CFSettings* settings);
    using CryptedField::operator=;
    void Set(const std::string& value) override;
    std::string AsString() const override;

   private:
    bool IsSecret() const;
    const CFSettings* settings_;
  } Value;
};

/// A user's account at Cloudflare.
class CFUser : public axo_db::IdTable {
 public:
  CFUser();
  bool FindByOwner(const std::string& owner);
  /// Throws axo_err::Missed.
  void AssertByEmail(const std::string& email);

  axo_db::ReferenceField User;
  axo_db::StringField Email;
  axo_db::CryptedField Passwd;
  axo_db::CryptedField UserKey;     // for the partner gateway
  axo_db::CryptedField UserApiKey;  // for the v4 API
};

/// A site that could be served through Cloudflare, or is.
class CFDomain : public axo_db::CustomTable {
 public:
  CFDomain();
  bool FindByName(const std::string& name);

  axo_db::ReferenceField User;
  axo_db::ReferenceField WebDomain;
  axo_db::StringField Name;          // the key, in ASCII form
  axo_db::StringField Status;        // "off", or Cloudflare's word: "pending", "active" ...
  axo_db::StringField Type;          // "full" with Cloudflare's name servers, "partial" with CNAME records
  axo_db::StringField Subscription;  // the plan
  axo_db::StringField Cname;
  axo_db::TextField Aliases;
  axo_db::StringField Zone;
  axo_db::StringField ZoneId;
  axo_db::BoolField AutoRecords;    // the panel's records have been sent there
  axo_db::StringField CnameStatus;  // "created", "verified", or "by_user" when he has to set the records himself
  axo_db::TextField ForwardTos;
  axo_db::ReferenceField Account;
};

/// What Cloudflare was asked for, and what it said.
class CFLog : public axo_db::IdTable {
 public:
  CFLog();

  axo_db::DateTimeField DateTime;
  axo_db::StringField Event;
  axo_db::StringField Result;
  axo_db::TextField Details;
  axo_db::StringField WebDomain;  // its name
  axo_db::ReferenceField User;
};

class CFDomainRecords : public axo_db::IdTable {
 public:
  CFDomainRecords();
  bool FindByRkey(const std::string& rkey);
  bool FindByRecordId(const std::string& id);

  axo_db::StringField Name;
  axo_db::IntField Ttl;
  axo_db::StringField Type;
  axo_db::TextField Value;
  axo_db::ReferenceField WebDomain;
  axo_db::StringField RecordId;  // at Cloudflare
  axo_db::TextField Info;
  axo_db::TextField Rkey;      // the key of the same record in the panel's own list
  axo_db::TextField RkeyName;  // the same in Unicode
  axo_db::BoolField Proxied;
  axo_db::ReferenceField Account;
};

/// Records that were saved or deleted in the panel's own zone, until Cloudflare has been told of them.
class CFRecordChange : public axo_db::IdTable {
 public:
  CFRecordChange();

  axo_db::ReferenceField WebDomain;
  axo_db::TextField Rkey;    // the record's key in the panel's own list; empty when it was deleted
  axo_db::TextField Former;  // the one that it had before
  axo_db::TextField Fields;  // of "cloudflare.records.edit", or "delete", as a query text
  axo_db::LongField Noted;   // when, in seconds since the epoch
};

class CFPageRules : public axo_db::IdTable {
 public:
  CFPageRules();
  bool FindByUrl(const std::string& url);
  bool FindByPageId(const std::string& id);

  axo_db::StringField Url;
  axo_db::StringField PageId;  // at Cloudflare
  axo_db::ReferenceField WebDomain;
  axo_db::StringField Status;  // "active" or "disabled"
  axo_db::IntField Priority;   // the greatest comes first
  axo_db::ReferenceField Account;
};

class CFFirewallRules : public axo_db::IdTable {
 public:
  CFFirewallRules();
  bool FindByRuleId(const std::string& id);

  axo_db::StringField Target;  // "ip", "ip_range" or "country"
  axo_db::StringField Mode;    // "block", "challenge", "js_challenge" or "whitelist"
  axo_db::StringField Value;
  axo_db::StringField RuleId;  // at Cloudflare
  axo_db::TextField Note;
  axo_db::ReferenceField WebDomain;
  axo_db::ReferenceField Account;
};

/// Notices that wait for a user to open his list.
class CFInfoBanners : public axo_db::IdTable {
 public:
  CFInfoBanners();

  axo_db::ReferenceField User;
  axo_db::StringField Type;
  axo_db::StringField Msg;
  axo_db::StringField Domain;
};

// Each on one row, from the panel's database: tvo_db::GetCache()->Get<CFUser>().
using CFUserCur = std::shared_ptr<CFUser>;
using CFDomainCur = std::shared_ptr<CFDomain>;
using CFRecordCur = std::shared_ptr<CFDomainRecords>;
using CFPageCur = std::shared_ptr<CFPageRules>;
using CFFirewallCur = std::shared_ptr<CFFirewallRules>;

/// For the module's constructor.
void RegisterTables();

std::string GetSettingsValue(const std::string& name);
void SetSettingsValue(const std::string& name, const std::string& value);

/// Forget what a table, or all of them, mirror of a domain. Its own row stays. The table's name is the program's own.
void CleenUpTable(const std::string& table, const CFDomainCur& domain);
void PurgePageRulesTable(const CFDomainCur& domain);
void CleenUpTablesOnDelete(const CFDomainCur& domain);

/// The priority with which a new page rule comes before all others of its domain.
int GetFirstPageRulePriority(const CFDomainCur& domain);
/// The priority of the rule with that pattern; 1 when there is none.
int GetAfterPageRulePriority(const std::string& url);

}  // namespace cloudflare_db
