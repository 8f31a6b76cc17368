/*
 * Keeps in the panel's database whose the zones are and which slave panels hold copies, and
 * registers these tables when the module starts. MayReach holds the rule of access: DomainTable
 * applies it to its rows, and the DNS pages reach it through CheckUserAccess. Once the tables are
 * registered, older passwords are converted and missing Unicode names filled in.
 */
#include "dnsdb.h"

#include <libaxo/axolog.h>
#include <tvoapi/module.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace dns_db {

bool MayReach(int level, const std::string& caller, const std::string& owner) {
  if (level >= axo_access::Admin) return true;
  // Empty ids stop here, or a caller without one would equal a zone without an owner in the next
  // line.
  if (owner.empty() || caller.empty() || (level != axo_access::User && level != axo_access::Reseller)) return false;
  if (owner == caller) return true;
  return level == axo_access::Reseller && tvo_db::GetCache()->Get<tvo_db::User>(owner)->Owner.AsString() == caller;
}

// Rows go with their user by the cascade, so a zone that is to outlive him must lose its owner
// first, as EventUserDelete sees to.
DomainTable::DomainTable()
    : IdTable("domain"),
      Name(this, "name"),
      Owner(this, "users", axo_db::ReferenceType::Cascade),
      Type(this, "dtype", 8),
      Origin(this, "origin", 64),
      Kept(this, "kept") {
  AddIndex(axo_db::IndexType::Unique, Name);
  AddIndex(axo_db::IndexType::Plain, Owner);
  Owner.info().nullable = true;
  Name.SetIndexIt();
  Name.info().access_write = Owner.info().access_write = Type.info().access_write = 0;
  Origin.info().access_write = Origin.info().access_read = 0;
  Kept.info().access_write = Kept.info().access_read = 0;
}

bool DomainTable::FindByName(const std::string& name) {
  return Name.Lookup(name);
}

void DomainTable::AssertByName(const std::string& zone) {
  if (!FindByName(zone)) throw axo_err::Missed(name(), zone);
}

bool DomainTable::CheckAccess(int level, const std::string& caller) {
  return Eof() || MayReach(level, caller, Owner.AsString());
}

SlaveServerTable::SlaveServerTable()
    : IdTable("core_slaveserver"),
      Url(this, "url", 255),
      UserName(this, "username", 255),
      Password(this, "password", tvo_db::GetPrivateKey()),
      Addresses(this, "addresses"),
      Master(this, "master", 255) {
  AddIndex(axo_db::IndexType::Unique, Url, UserName);
}

bool SlaveServerTable::FindByTitle(std::string title) {
  // Cut at the first "@", so the user's name can't hold one, while the URL may.
  const std::string user = str::GetWord(title, '@');
  return DbFind("username=? AND url=?", user, title);
}

SlaveNSTable::SlaveNSTable()
    : IdTable("slave_ns"),
      Name(this, "name", 255),
      UserName(this, "username", 255),
      Password(this, "password", tvo_db::GetPrivateKey()),
      DeprPassword(this, "depr_password", 255) {
  AddIndex(axo_db::IndexType::Unique, Name, UserName);
}

}  // namespace dns_db

namespace tvopriv_dnsdb {
namespace {

axo_log::Module logger("dnsdomain", "panvera");

void FillUnicodeNames() {
  const auto cache = tvo_db::GetCache();
  for (auto ids = cache->Query("SELECT id FROM domain WHERE COALESCE(name_idn, '') = ''"); !ids->Eof(); ids->Next()) {
    const auto domain = cache->Get<dns_db::DomainTable>(ids->AsString(0));
    // Assigned to itself so that the field works out name_idn again, which the query found empty.
    domain->Name = domain->Name.AsString();
    domain->Post();
  }
}

TVO_MODULE(dnsdb, "tvodb") {
  tvo_db::GetCache()->Register<dns_db::DomainTable>();
  tvo_db::GetCache()->Register<dns_db::SlaveNSTable>();
  tvo_db::GetCache()->Register<dns_db::SlaveServerTable>();
  tvo_db::UpdateToCryptoField("slave_ns", "password", "depr_password");
  // A failure here is only logged, and the module still loads. Rows that are still empty are found
  // again by the query at the next start.
  try {
    FillUnicodeNames();
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, INFO, "Some domains can't be searched by their Unicode names: %s", error.what());
  }
}

}  // namespace
}  // namespace tvopriv_dnsdb
