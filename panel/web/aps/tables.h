#pragma once
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>

#include <memory>
#include <string>

/// What the panel knows of web applications: the catalogue, and what is installed where.
namespace aps_common {

/// "aps": one version of an application. All its versions have the same name.
class APS : public axo_db::IdTable {
 public:
  APS();
  /// Throws Missed("aps", id).
  void AssertByCatalogId(const std::string& catalog_id);

  axo_db::StringField Name;
  axo_db::StringField CatalogId;
  axo_db::DateTimeField Timestamp;  // of the refresh that last found it
  axo_db::BoolField UserUsable;
  axo_db::BoolField UserDefault;
};
using ApsCursor = std::shared_ptr<APS>;

/// "aps_entry": what the catalogue says of a version, a row for each item and language.
class APSEntry : public axo_db::IdTable {
 public:
  static constexpr size_t LangSize = 5;
  APSEntry();
  void Add(const APS& version, const std::string& name, const std::string& lang, const std::string& value);

  axo_db::StringField Name;
  axo_db::TextField Value;
  axo_db::StringField Lang;
  axo_db::ReferenceField Aps;
};

/// "aps_assign": an application in a site.
class APSAssign : public axo_db::IdTable {
 public:
  APSAssign();
  /// Does nothing when that version is known to lie there.
  void Add(const std::string& version_id, const std::string& site_id, const std::string& path);

  axo_db::ReferenceField Aps;
  axo_db::ReferenceField WebDomain;
  axo_db::StringField Path;  // absolute
};

/// "aps_autoinstall": the administrator's password of an application that was installed along with its site.
class APSAutoInstall : public axo_db::IdTable {
 public:
  APSAutoInstall();

  axo_db::ReferenceField WebDomain;
  axo_db::CryptedField AdminPassword;
};

/// The longest name, catalogue id and path.
inline constexpr size_t MaxText = 255;

/// Throws Missed("aps", id).
ApsCursor VersionById(const std::string& catalog_id);

void RegisterTables();

}  // namespace aps_common
