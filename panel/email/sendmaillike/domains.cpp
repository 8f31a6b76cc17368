/*
 * Carries each mail domain between its database row and the servers' tables. Creating, switching
 * and deleting go from row to tables, and CacheDomains goes back from tables to rows. The access
 * table's suspension marks decide whether a target is read as a default action. Changed tables
 * wait for Flush, which SetOwners alone calls here; the other methods leave it to their caller.
 */
#include <email/email.h>
#include <email/sendmaillike/sendmaillike.h>
#include <libaxo/axofile.h>
#include <libaxo/axotest.h>
#include <tvodb/tvodb.h>

namespace email {

void SendmailLikeInterface::WriteDefAction(VirtualDomains& line, const Domain& domain,
                                           const std::string& same_user) const {
  const StringMap targets = {{"error", no_user_},
                             {"ignore", DevNull},
                             {"redir_email", domain->RedirVal.AsString()},
                             {"redir_domain", same_user + domain->RedirVal.AsString()}};
  if (const auto found = targets.find(domain->DefAction); found != targets.end()) line.target.Set(found->second);
}

void SendmailLikeInterface::ReadDefAction(const VirtualDomains& line, const Domain& domain,
                                          const std::string& same_user) const {
  const std::string target = line.target.Str();
  if (target == no_user_) {
    domain->DefAction = "error";
  } else if (target == DevNull) {
    domain->DefAction = "ignore";
  } else if (target.starts_with(same_user) && test::Const<&test::Domain>(target.substr(same_user.size()))) {
    domain->DefAction = "redir_domain";
    domain->RedirVal = target.substr(same_user.size());
  } else if (test::Const<&test::Email>(target)) {
    domain->DefAction = "redir_email";
    domain->RedirVal = target;
  }
}

void SendmailLikeInterface::SetOwner(const Domain& domain) const {
  const auto line = OwnerLines();
  const std::string owner = tvo_db::GetCache()->Get<tvo_db::User>(domain->User.AsString())->Uid.AsString();
  line->Create(domain->Name);
  // An unchanged number isn't posted, so a pass over all domains leaves a correct owners table
  // alone.
  if (line->target.Str() == owner) return;
  line->target.Set(owner);
  line->Post();
}

void SendmailLikeInterface::SetOwners() {
  if (!axo_file::Exists(owners_)) return;
  for (const std::string& id : tvo_db::GetCache()->Column("SELECT id FROM emaildomain"))
    SetOwner(email::GetDomain(static_cast<int>(str::Int(id))));
  Flush();
}

void SendmailLikeInterface::CreateDomain(const Domain& domain) {
  const auto line = DomainLines();
  // A row that was read from another server's files may have no action that we know.
  if (line->Create(domain->Name)) line->target.Set(no_user_);
  SetDefAction(line, domain);
  line->Post();
  if (const auto host = HostLines(); host->Create(domain->Name)) host->Post();
  SetOwner(domain);
}

void SendmailLikeInterface::DeleteDomain(const Domain& domain) {
  // Find starts again after each Delete, so lines that somebody has doubled by hand go too.
  for (const auto host = HostLines(); host->Find(domain->Name);) host->Delete();
  for (const auto line = DomainLines(); line->Find(domain->Name);) line->Delete();
  if (const auto owner = OwnerLines(); owner->Find(domain->Name)) owner->Delete();
  UnmarkSuspended(domain->Name);
}

void SendmailLikeInterface::SuspendDomain(const Domain& domain) {
  const auto line = DomainLines();
  // The line has to be there already. ChangeLines in server.cpp catches the error for a missing
  // one and writes the domain anew.
  line->Assert(domain->Name);
  // This overwrites the default action, which then stands only in the row; ResumeDomain writes it
  // back from there.
  line->target.Set(disabled_);
  line->Post();
  MarkSuspended(domain->Name);
}

void SendmailLikeInterface::ResumeDomain(const Domain& domain) {
  const auto line = DomainLines();
  line->Assert(domain->Name);
  SetDefAction(line, domain);
  line->Post();
  UnmarkSuspended(domain->Name);
}

void SendmailLikeInterface::UpdateDomain(const Domain& domain) {
  domain->Active ? ResumeDomain(domain) : SuspendDomain(domain);
  SetOwner(domain);
}

void SendmailLikeInterface::CacheDomains() {
  // Both are asked: a suspension that was written by hand is read too.
  const bool marks = FileIsChanged("domains", accessdb_) && axo_file::Exists(virtusertable_);
  if (!FileIsChanged("domains", virtusertable_) && !marks) return;
  const StringSet suspended = Suspended();
  StringSet hosts;
  const auto host = HostLines();
  for (host->First(); !host->Eof(); host->Next()) hosts.insert(host->name.Str());

  // Rows seen in this pass get the new tag. It lets a second line of the same name be skipped, and
  // tells DeleteUnseen which rows had no line.
  const int tag = NewTag();
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto line = DomainLines();
  for (line->First(); !line->Eof(); line->Next()) {
    const std::string name = line->name.Str();
    // Of two lines the servers read the first.
    if (!FindOrAdoptDomain(name, domain) || domain->Tag == tag) continue;
    if (!hosts.contains(name) && host->Create(name)) host->Post();
    if (suspended.contains(name)) {
      domain->Active = false;
    } else if (!domain->Active) {
      // The row says suspended but the mark is gone: the mark is restored, and the domain isn't
      // resumed. Its target is not read either, as it may be the disabled one.
      MarkSuspended(name);
    } else {
      GetDefAction(line, domain);
    }
    CacheOne(domain);
    SetOwner(domain);
    domain->Tag = tag;
    domain->Post();
  }
  DeleteUnseen(*domain, tag, virtusertable_);
}

}  // namespace email
