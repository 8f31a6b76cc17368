#pragma once
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>

#include <string>

/// Whose the zones are. Their records live in the name server's files: <dns/dns.h>.
namespace dns_db {

/// Whether a caller of that level and id may touch what belongs to that user; an empty owner is the administrators.
/// A user reaches what is his, a reseller also what is his users'.
bool MayReach(int level, const std::string& caller, const std::string& owner);

/// A row for each zone. No form fills any of its columns.
class DomainTable : public axo_db::IdTable {
 public:
  DomainTable();

  /// By the ASCII form of the name.
  bool FindByName(const std::string& name);
  /// Throws axo_err::Missed("domain").
  void AssertByName(const std::string& name);
  bool CheckAccess(int level, const std::string& caller) override;
  bool IsSlave() const { return Type == "slave"; }

  axo_db::IDNField Name;
  axo_db::ReferenceField Owner;  // NULL: the administrators
  axo_db::StringField Type;      // "master" or "slave"
  axo_db::StringField Origin;    // of a slave zone that another panel has made: the address from which it called
  /// Its owner is deleted, and it stays with the administrators for the names that others have in it. Their requests
  /// and imports can give it to him again, or to somebody else, as if it had gone too.
  axo_db::BoolField Kept;
};

/// The panels of the name servers that keep copies of all master zones.
class SlaveServerTable : public axo_db::IdTable {
 public:
  SlaveServerTable();

  /// "USER@URL".
  std::string Title() const { return UserName + "@" + Url; }
  bool FindByTitle(std::string title);

  axo_db::StringField Url;
  axo_db::StringField UserName;
  axo_db::CryptedField Password;
  axo_db::TextField Addresses;  // those of the URL's host: they may fetch zones
  axo_db::StringField Master;   // from which address, as it was told last
};

/// The slave name servers as earlier versions kept them.
class SlaveNSTable : public axo_db::IdTable {
 public:
  SlaveNSTable();

  axo_db::StringField Name;  // the address of its panel
  axo_db::StringField UserName;
  axo_db::CryptedField Password;
  axo_db::StringField DeprPassword;
};

}  // namespace dns_db
