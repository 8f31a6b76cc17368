#pragma once
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>

#include <memory>
#include <string>

/// What the panel knows of mail. Names are in lower case, and domains in their ASCII form. What belongs to a domain or
/// a box goes with its row. Other modules read these tables with SQL: names and meanings of the columns stay.
namespace tvo_db {

/// "emaildomain".
class EmailDomainTable : public axo_db::IdTable {
 public:
  EmailDomainTable();

  axo_db::IDNField Name;
  axo_db::ReferenceField User;
  axo_db::StringField DefAction;  // for mail to no box: "error", "ignore", "redir_email" or "redir_domain"
  axo_db::StringField RedirVal;   // the address or the domain of the last two
  axo_db::StringField IpSrc;      // from which its mail goes out, and to which its DNS records lead
  axo_db::BoolField Active;
  axo_db::BoolField IntSuspend;  // suspended by the panel, with its owner: only then it is resumed with him
  axo_db::BoolField Secure;
  axo_db::StringField SslName;      // one of the owner's certificates
  axo_db::StringField SecureAlias;  // the host name for which it is shown
  axo_db::IntField Tag;             // of the last pass over the server's files that saw it
};

/// "email": the boxes.
class EmailTable : public axo_db::IdTable {
 public:
  EmailTable();

  axo_db::StringField Name;  // what stands before the "@"
  axo_db::ReferenceField Domain;
  axo_db::CryptedField Passwd;  // only its hash while a PasswdInterface is registered
  axo_db::IntField MaxSize;     // MiB, 0 for any
  axo_db::IntField Used;        // MiB
  axo_db::StringField Path;
  axo_db::BoolField Active;
  axo_db::BoolField DontSave;  // its mail is only forwarded
  axo_db::TextField Note;
  axo_db::IntField Tag;
};

/// Names that belong to a box.
class EmailNamesTable : public axo_db::IdTable {
 public:
  axo_db::StringField Name;
  axo_db::ReferenceField Email;

 protected:
  explicit EmailNamesTable(const std::string& table);
};

/// Its other names in the same domain, without the "@".
struct EmailAliasTable : EmailNamesTable {
  EmailAliasTable() : EmailNamesTable("email_alias") {}
};

/// The addresses that get copies of its mail.
struct EmailForwardTable : EmailNamesTable {
  EmailForwardTable() : EmailNamesTable("email_forward") {}
};

/// "email_responder"; its key is the box's id.
class EmailResponderTable : public axo_db::CustomTable {
 public:
  EmailResponderTable();

  axo_db::ReferenceField Email;
  axo_db::BoolField Enable;
  axo_db::TextField Subject;
  axo_db::TextField Body;
};

/// Senders: IP addresses, domains and mail addresses.
struct EmailWhitelist : axo_db::Table {
  EmailWhitelist() : Table("email_whitelist", 255) {}
};
struct EmailBlacklist : axo_db::Table {
  EmailBlacklist() : Table("email_blacklist", 255) {}
};

/// A row for each option that is on, such as "dkim" or "greylist". Deleting the row switches it off.
class OptionsTable : public axo_db::CustomTable {
 public:
  bool Find(const std::string& owner_id, const std::string& option);
  /// One that is there already is only made current.
  void Insert(const std::string& owner_id, const std::string& option);

  axo_db::ReferenceField Owner;
  axo_db::StringField Option;  // a reserved word: in SQL always "TABLE.option"

 protected:
  OptionsTable(const std::string& table, const std::string& column, const std::string& owners);
};

struct EmailDomainOptionsTable : OptionsTable {
  EmailDomainOptionsTable() : OptionsTable("emaildomain_options", "domain", "emaildomain") {}
};
struct EmailOptionsTable : OptionsTable {
  EmailOptionsTable() : OptionsTable("email_options", "email", "email") {}
};

/// "emaildomain_props": named values of a domain, found by "ID,NAME".
class EmailDomainProps : public axo_db::CustomTable {
 public:
  EmailDomainProps();
  void Set(int domain, const std::string& name, const std::string& value);

  axo_db::ReferenceField Domain;
  axo_db::StringField Name;
  axo_db::StringField Value;
};

/// "emailfilter": the rules by which a box's mail is sorted.
class EmailFilterTable : public axo_db::IdTable {
 public:
  EmailFilterTable();

  axo_db::ReferenceField Email;
  axo_db::StringField Name;
  axo_db::StringField AllAny;
  axo_db::BoolField Active;
  axo_db::IntField Tag;
  axo_db::IntField Pos;
  axo_db::TextField Rule;  // empty for a script that came from elsewhere, and stays as it is
};

}  // namespace tvo_db

namespace email {

// Cursors, each on one row.
using Domain = std::shared_ptr<tvo_db::EmailDomainTable>;
using Box = std::shared_ptr<tvo_db::EmailTable>;
using Responder = std::shared_ptr<tvo_db::EmailResponderTable>;

}  // namespace email
