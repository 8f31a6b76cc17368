/*
 * Lays out the tables for the digests of zone texts and for the DNSSEC state of zones, keys,
 * records and notices. Init must run before anything else here: it keeps the caller's cache and
 * registers the tables in it, and Database asserts that this has happened. The row of a domain is
 * the centre. Keys, records and notices refer to it and go when it goes, and its methods find them
 * with the condition that Own builds.
 */
#include <dns/dns.h>
#include <dns/signing.h>
#include <dns/tables.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>

#include <ctime>

namespace tvo_dns {
namespace {

// Borrowed from the caller of Init, who must keep the cache alive as long as zones are used.
axo_db::JobCache* database = nullptr;

}  // namespace

axo_db::JobCache& Database() {
  axo_err::Assert(database, "zones are used before tvo_dns::Init");
  return *database;
}

ZoneTextTable::ZoneTextTable() : Table("core_dns_zone", 320), Digest(this, "digest", 64) {}

DnssecDomainTable::DnssecDomainTable()
    : IdTable("core_dnssec_domain"),
      User(this, "user", 64),
      Domain(this, "domain", 254),
      ViewName(this, "view", 64),
      Type(this, "type", 8),
      Status(this, "status", 16),
      HasDefaultView(this, "has_default_view"),
      HasNsec3(this, "has_nsec3"),
      Published(this, "published"),
      MaxTtl(this, "maxttl"),
      OriginalFile(this, "original_file"),
      SignedFile(this, "signed_file"),
      Rollback(this, "rollback"),
      UpdateTime(this, "update_time") {
  // One name may be signed in several views, but has one row in each.
  AddIndex(axo_db::IndexType::Unique, Domain, ViewName);
}

bool DnssecDomainTable::FindZone(const std::string& view, const std::string& name) {
  return DbFind("domain=? AND view=?", name, view);
}

void DnssecDomainTable::BeginRestore() {
  // Changes the field alone; unlike EndRestore it leaves Post to the caller.
  UpdateTime = -std::time(nullptr);
}

bool DnssecDomainTable::IsRestored() const {
  // With UpdateTime at -1000 the restore holds at 1599, since 1599 - 1000 = 599, and is over at
  // 1600.
  return UpdateTime < 0 && std::time(nullptr) + UpdateTime < 600;
}

void DnssecDomainTable::EndRestore() {
  // Without a running restore nothing is touched, so a proper renewal time is not wiped out.
  if (!IsRestored()) return;
  // Zero lies before the present, so the signatures count as due for renewal.
  UpdateTime = 0;
  Post();
}

std::string DnssecDomainTable::Own() const {
  return "core_dnssec_domain=" + Id;
}

bool DnssecDomainTable::HasKeys() const {
  // Distinct types are counted, not keys: two active ZSKs give 1, a KSK and a ZSK give 2.
  return cache()->Query("SELECT COUNT(DISTINCT type) FROM core_dnssec_key WHERE active='on' AND " + Own())->Int() == 2;
}

std::string DnssecDomainTable::SignedStatus() const {
  const auto key = cache()->Get<DnssecKeyTable>();
  // A pending KSK whose DS record is already with the parent doesn't count; the key must be active
  // too.
  return key->DbFind(Own() + " AND type='ksk' AND active='on' AND published='on'") ? "protected" : "signed";
}

void DnssecDomainTable::AddBanner(const std::string& banner, long long time) {
  const auto row = cache()->Get<DnssecBannerTable>();
  if (!row->DbFind(Own() + " AND banner=?", banner)) {
    row->New();
    row->Domain = Id;
    row->Banner = banner;
  }
  // Set for a notice that was there already as well, so a repeated call moves its time.
  row->Raised = time;
  row->Post();
}

void DnssecDomainTable::DelBanner(const std::string& banner) {
  const auto row = cache()->Get<DnssecBannerTable>();
  if (row->DbFind(Own() + " AND banner=?", banner)) row->Delete();
}

DnssecKeyTable::DnssecKeyTable()
    : IdTable("core_dnssec_key"),
      Domain(this, "core_dnssec_domain", axo_db::ReferenceType::Cascade),
      Identifier(this, "identifier", 255),
      Type(this, "type", 3),
      KeyTag(this, "key_tag"),
      Active(this, "active"),
      NextKey(this, "next_key"),
      Published(this, "published"),
      Algorithm(this, "algorithm"),
      Size(this, "size"),
      Period(this, "period"),
      PublishTime(this, "publish_time"),
      ActivateTime(this, "activate_time"),
      RevokeTime(this, "revoke_time"),
      InactiveTime(this, "inactive_time"),
      DeleteTime(this, "delete_time") {
  AddIndex(axo_db::IndexType::Unique, Domain, KeyTag);  // keys are changed and deleted by their tags
}

DnssecRecordTable::DnssecRecordTable()
    : IdTable("core_dnssec_record"),
      Domain(this, "core_dnssec_domain", axo_db::ReferenceType::Cascade),
      Key(this, "core_dnssec_key", axo_db::ReferenceType::Cascade),
      RecordName(this, "record_name", 8),
      KeyTag(this, "key_tag"),
      Flags(this, "flags", 5),
      Protocol(this, "protocol", 3),
      Algorithm(this, "algorithm"),
      DigestType(this, "digest_type", 3),
      Data(this, "data") {
  // Plain indexes, since one key can have several records.
  AddIndex(axo_db::IndexType::Plain, Domain);
  AddIndex(axo_db::IndexType::Plain, Key);
}

DnssecBannerTable::DnssecBannerTable()
    : IdTable("core_dnssec_banner"),
      Domain(this, "core_dnssec_domain", axo_db::ReferenceType::Cascade),
      Banner(this, "banner", 64),
      Raised(this, "datetime") {
  // Backs up the search in AddBanner, which looks for the same pair before it makes a row.
  AddIndex(axo_db::IndexType::Unique, Domain, Banner);
}

void Init(axo_db::JobCache& cache) {
  axo_cf::AddParam("DNS", "");
  axo_cf::AddParam("DomainTTL", &test::Numeric, "3600");
  axo_cf::AddParam("DnsHostname", "");

  database = &cache;
  // Tables that others refer to come first: domain, then key, then record.
  cache.Register<ZoneTextTable>();
  cache.Register<DnssecDomainTable>();
  cache.Register<DnssecKeyTable>();
  cache.Register<DnssecRecordTable>();
  cache.Register<DnssecBannerTable>();
  InitDnssec();
  AddDnssecFunctions();
}

}  // namespace tvo_dns
