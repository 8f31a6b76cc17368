/*
 * Lays out the four tables of the catalogue and of what is installed, and finds and writes their
 * rows. Entries and assignments point to a version by its row's id, while callers name a version
 * by its catalogue id, which VersionById turns into a cursor on the row. That cursor comes from
 * the cache in which RegisterTables enters the tables.
 */
#include <tvodb/tvodb.h>
#include <web/aps/tables.h>

namespace aps_common {

constexpr auto Cascade = axo_db::ReferenceType::Cascade;

APS::APS()
    : IdTable("aps"),
      Name(this, "name", MaxText),
      CatalogId(this, "catalog_id", MaxText),
      Timestamp(this, "timestamp"),
      UserUsable(this, "userusable"),
      UserDefault(this, "userdefault") {
  AddIndex(axo_db::IndexType::Plain, CatalogId);
}

void APS::AssertByCatalogId(const std::string& catalog_id) {
  if (!CatalogId.Lookup(catalog_id)) throw axo_err::Missed(name(), catalog_id);
}

APSEntry::APSEntry()
    : IdTable("aps_entry"),
      Name(this, "name", MaxText),
      Value(this, "value"),
      Lang(this, "lang", LangSize),
      Aps(this, "aps", Cascade) {
  AddIndex(axo_db::IndexType::Plain, Aps);
}

void APSEntry::Add(const APS& version, const std::string& name, const std::string& lang, const std::string& value) {
  New();
  Name = name;
  Lang = lang;
  Value = value;
  Aps = version.Id;
  Post();
}

APSAssign::APSAssign()
    : IdTable("aps_assign"),
      Aps(this, "aps", Cascade),
      WebDomain(this, "webdomain", Cascade),
      Path(this, "path", MaxText) {}

void APSAssign::Add(const std::string& version_id, const std::string& site_id, const std::string& path) {
  // All three values count: the same version at another path of the site gets a row of its own.
  if (DbFind("aps = ? AND webdomain = ? AND path = ?", version_id, site_id, path)) return;
  New();
  Aps.Set(version_id);
  WebDomain.Set(site_id);
  Path = path;
  Post();
}

APSAutoInstall::APSAutoInstall()
    : IdTable("aps_autoinstall"),
      WebDomain(this, "webdomain", Cascade),
      AdminPassword(this, "admin_password", tvo_db::GetPrivateKey()) {}

ApsCursor VersionById(const std::string& catalog_id) {
  const auto version = tvo_db::GetCache()->Get<APS>();
  version->AssertByCatalogId(catalog_id);
  return version;
}

void RegisterTables() {
  const auto cache = tvo_db::GetCache();
  cache->Register<APS>();
  cache->Register<APSEntry>();
  cache->Register<APSAssign>();
  cache->Register<APSAutoInstall>();
}

}  // namespace aps_common
