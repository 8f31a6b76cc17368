/*
 * Carries mail domains between the panel's cache table and three Exim tables: domains for the
 * state and the handling of unknown addresses, domainips for the sending address, and owners for
 * the account. CreateDomain writes all three and UpdateDomain reuses it, while DeleteDomain clears
 * all three. CacheDomains goes the other way, tags the rows it meets and drops the rest.
 * SetDefAction and GetDefAction are inverses and have to change together.
 */
#include <email/email.h>
#include <email/exim/exim.h>
#include <tvodb/tvodb.h>

namespace tvopriv_mxmod_exim {
namespace {

const std::string Discard = "/dev/null";

// Two fields hold the action. For a.example, "error" gives redirect a.example and an empty
// catchall, "ignore" the same with /dev/null, "redir_email" the same with the address, and
// "redir_domain" the other domain with an empty catchall. An action not listed here leaves both
// fields as they are.
void SetDefAction(Domains& line, const Domain& domain) {
  const std::string action = domain->DefAction;
  if (action != "error" && action != "ignore" && action != "redir_email" && action != "redir_domain") return;
  line.redirect.Set(action == "redir_domain" ? domain->RedirVal.AsString() : domain->Name.AsString());
  line.catchall.Set(action == "redir_email" ? domain->RedirVal.AsString() : action == "ignore" ? Discard : "");
}

/// Empty for a line that the panel has no word for.
std::string GetDefAction(const Domains& line, std::string& target) {
  const std::string redirect = line.redirect.Str(), catchall = line.catchall.Str();
  target.clear();
  if (catchall.empty() && redirect == line.name.Str()) return "error";
  if (catchall == Discard) return "ignore";
  if (test::Const<&test::Email>(catchall)) {
    target = catchall;
    return "redir_email";
  }
  // The result is empty and `target` stays empty. Stored as DefAction, that makes SetDefAction
  // leave the fields of such a line untouched later.
  if (!catchall.empty() || !test::Const<&test::Domain>(redirect)) return {};
  target = redirect;
  return "redir_domain";
}

}  // namespace

void EximInterface::SetAddress(const Domain& domain) {
  const auto line = DomainIpsTable::Get<DomainIps>(domainips_, true);
  // The main address is expressed by having no line at all.
  if (email::IsMainAddress(domain->IpSrc)) {
    if (line->Find(domain->Name)) line->Delete();
    return;
  }
  line->Create(domain->Name);
  if (domain->IpSrc == line->ip.Str()) return;  // so there is no new line without an address
  line->ip.Set(domain->IpSrc);
  line->Post();
}

void EximInterface::SetOwner(const Domain& domain) {
  const auto line = OwnersTable::Get<Owners>(owners_, true);
  const std::string owner = "uid" + tvo_db::GetCache()->Get<tvo_db::User>(domain->User.AsString())->Uid.AsString();
  // Create either finds the line or begins one. A new line has an empty owner, differs and is
  // posted; an unchanged one costs no write.
  line->Create(domain->Name);
  if (line->owner.Str() == owner) return;
  line->owner.Set(owner);
  line->Post();
}

void EximInterface::SetOwners() {
  if (!axo_file::Exists(owners_)) return;
  for (const std::string& id : tvo_db::GetCache()->Column("SELECT id FROM emaildomain"))
    SetOwner(email::GetDomain(static_cast<int>(str::Int(id))));
}

void EximInterface::CreateDomain(const Domain& domain) {
  const auto line = DomainsConfig::Get<Domains>(domains_, true);
  line->Create(domain->Name);  // Exim would go by a line that is left from before
  line->active.Set(Mark(domain->Active));
  SetDefAction(*line, domain);
  line->Post();
  SetAddress(domain);
  SetOwner(domain);
}

void EximInterface::UpdateDomain(const Domain& domain) {
  email::domain::CleenUpCerts(domain, "update", "exim");
  // Asked first because CreateDomain would quietly begin a line that is missing.
  DomainsConfig::Get<Domains>(domains_, true)->Assert(domain->Name);
  CreateDomain(domain);
}

void EximInterface::DeleteDomain(const Domain& domain) {
  email::domain::CleenUpCerts(domain, "delete", "exim");
  if (const auto line = DomainsConfig::Get<Domains>(domains_, true); line->Find(domain->Name)) line->Delete();
  if (const auto line = DomainIpsTable::Get<DomainIps>(domainips_, true); line->Find(domain->Name)) line->Delete();
  if (const auto line = OwnersTable::Get<Owners>(owners_, true); line->Find(domain->Name)) line->Delete();
}

void EximInterface::MarkDomain(const Domain& domain, bool active) {
  const auto line = DomainsConfig::Get<Domains>(domains_, true);
  line->Assert(domain->Name);
  line->active.Set(Mark(active));
  line->Post();
}

void EximInterface::CacheDomains() {
  // Both are asked: an address that was changed by hand is read too.
  const bool addresses = email::FileIsChanged("domains", domainips_) && axo_file::Exists(domains_);
  if (!email::FileIsChanged("domains", domains_) && !addresses) return;
  StringMap ips;
  const auto ip = DomainIpsTable::Get<DomainIps>(domainips_, true);
  // With two lines for a domain, emplace keeps the first address.
  for (ip->First(); !ip->Eof(); ip->Next()) ips.emplace(ip->name.Str(), ip->ip.Str());

  const int tag = email::NewTag();
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto line = DomainsConfig::Get<Domains>(domains_, true);
  for (line->First(); !line->Eof(); line->Next()) {
    // Of two lines Exim reads the first.
    if (!email::FindOrAdoptDomain(line->name.Str(), domain) || domain->Tag == tag) continue;
    std::string target;
    domain->DefAction = GetDefAction(*line, target);
    domain->RedirVal = target;
    domain->Active = line->active.Str() == Mark(true);
    domain->Tag = tag;
    if (const auto found = ips.find(line->name.Str()); found != ips.end()) domain->IpSrc = found->second;
    domain->Post();
    // Gives domains added by hand an owner line too; where it is right already, nothing is
    // written.
    SetOwner(domain);
  }
  email::DeleteUnseen(*domain, tag, domains_);
}

}  // namespace tvopriv_mxmod_exim
