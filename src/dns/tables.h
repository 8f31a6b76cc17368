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
  axo_db::DateTimeField UpdateTime;  // when its signatures are renewed
};

/// A notice for the owner of such a zone.
class DnssecBannerTable : public axo_db::IdTable {
 public:
  DnssecBannerTable();

  axo_db::ReferenceField Domain;
  axo_db::StringField Banner;
  axo_db::DateTimeField Raised;
};

}  // namespace tvo_dns
