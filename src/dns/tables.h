#pragma once
#include <libaxo/db/cache.h>

/// What the library keeps in the database that Init was given. Records are not among it: they live in the zones' files.
namespace tvo_dns {

axo_db::JobCache& Database();

/// The digest of the text that a zone's last committed change gave it. After a crash it tells whether a text that still
/// waits beside the zone's file is to hold. The name is "VIEW/ZONE".
class ZoneTextTable : public axo_db::Table {
 public:
  ZoneTextTable();
  axo_db::StringField Digest;
};

/// A zone that is signed, or is about to be.
class DnssecDomainTable : public axo_db::IdTable {
 public:
  DnssecDomainTable();
  bool FindZone(const std::string& view, const std::string& name);

  axo_db::StringField User;  // the owner's name
  axo_db::StringField Domain;
  axo_db::StringField ViewName;
  axo_db::StringField Type;
  axo_db::StringField Status;
  axo_db::BoolField HasDefaultView;
  axo_db::BoolField HasNsec3;
  axo_db::BoolField Published;  // the parent zone has all its DS records
  axo_db::IntField MaxTtl;
  axo_db::TextField OriginalFile;
  axo_db::TextField SignedFile;
  axo_db::BoolField Rollback;
  /// When its signatures are renewed, or with a minus when the restore of its keys has begun. All times here are
  /// seconds since the epoch.
  axo_db::LongField UpdateTime;

  /// From here until EndRestore a backup brings the keys. Signing tools that still work with the former ones have no
  /// say meanwhile; after ten minutes the restore counts as given up.
  void BeginRestore();
  bool IsRestored() const;
  void EndRestore();

  /// The SQL condition for its rows in the tables below.
  std::string Own() const;
  /// Whether it has keys of both kinds to sign with.
  bool HasKeys() const;
  /// "protected" when the parent zone vouches for its active key, else "signed".
  std::string SignedStatus() const;
  /// A notice stands once.
  void AddBanner(const std::string& banner, long long time);
  void DelBanner(const std::string& banner);
};

/// A key is pending, then active, then old: neither flag, Active (and NextKey once it has a successor), NextKey alone.
class DnssecKeyTable : public axo_db::IdTable {
 public:
  DnssecKeyTable();

  axo_db::ReferenceField Domain;
  axo_db::StringField Identifier;  // what the name server's tools call it
  axo_db::StringField Type;        // "ksk" or "zsk"
  axo_db::IntField KeyTag;
  axo_db::BoolField Active;
  axo_db::BoolField NextKey;
  axo_db::BoolField Published;  // the parent zone has a DS record of it
  axo_db::IntField Algorithm;
  axo_db::IntField Size;
  axo_db::IntField Period;
  axo_db::LongField PublishTime, ActivateTime, RevokeTime, InactiveTime, DeleteTime;
};

/// A DNSKEY or DS record of a key.
class DnssecRecordTable : public axo_db::IdTable {
 public:
  DnssecRecordTable();

  axo_db::ReferenceField Domain;
  axo_db::ReferenceField Key;
  axo_db::StringField RecordName;
  axo_db::IntField KeyTag;
  axo_db::StringField Flags;
  axo_db::StringField Protocol;
  axo_db::IntField Algorithm;
  axo_db::StringField DigestType;
  axo_db::TextField Data;
};

/// A notice for the owner of such a zone.
class DnssecBannerTable : public axo_db::IdTable {
 public:
  DnssecBannerTable();

  axo_db::ReferenceField Domain;
  axo_db::StringField Banner;
  axo_db::LongField Raised;  // it isn't shown before
};

/// The rows of a table that meet an SQL condition, oldest first.
template <class T>
std::vector<std::shared_ptr<T>> Rows(const std::string& condition) {
  std::vector<std::shared_ptr<T>> rows;
  const std::string select = "SELECT id FROM " + Database().Get<T>()->name() + " WHERE " + condition + " ORDER BY id";
  for (auto ids = Database().Query(select); !ids->Eof(); ids->Next())
    if (auto row = Database().Get<T>(); row->DbFind("id=" + ids->AsString(0))) rows.push_back(std::move(row));
  return rows;
}

}  // namespace tvo_dns
