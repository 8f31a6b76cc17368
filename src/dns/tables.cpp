#include <dns/dns.h>
#include <dns/tables.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>

namespace tvo_dns {
namespace {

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
  AddIndex(axo_db::IndexType::Unique, Domain, ViewName);
}

bool DnssecDomainTable::FindZone(const std::string& view, const std::string& name) {
  return DbFind("domain=" + cache()->EscapeValue(name) + " AND view=" + cache()->EscapeValue(view));
}

DnssecBannerTable::DnssecBannerTable()
    : IdTable("core_dnssec_banner"),
      Domain(this, "core_dnssec_domain", axo_db::ReferenceType::Cascade),
      Banner(this, "banner", 64),
      Raised(this, "datetime") {
  AddIndex(axo_db::IndexType::Unique, Domain, Banner);
}

void Init(axo_db::JobCache& cache) {
  axo_cf::AddParam("DNS", "");
  axo_cf::AddParam("DomainTTL", &test::Numeric, "3600");
  axo_cf::AddParam("DnsHostname", "");

  database = &cache;
  cache.Register<ZoneTextTable>();
  cache.Register<DnssecDomainTable>();
  cache.Register<DnssecBannerTable>();
}

}  // namespace tvo_dns
