/*
 * Carries boxes, aliases, forwards and automatic answers between the database rows and two of the
 * server's tables. In the address table a line leads an address to its target; in the aliases
 * table a box's entry lists where its mail goes. Creating, suspending and resuming write from the
 * rows to the tables, while the Cache functions and GetResponder read back. Two indexes, sources_
 * and targets_, keep the parsed tables until the content changes, so reading box after box doesn't
 * parse them each time.
 */
#include <email/email.h>
#include <email/sendmaillike/sendmaillike.h>
#include <libaxo/axofile.h>
#include <libaxo/axotest.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace email {
namespace {

/// Whether the line hands its mail to other addresses, as that of an alias does.
bool LeadsElsewhere(const VirtualEmails& line) {
  return line.target.Str().find('@') != std::string::npos && !line.target.Has(line.name.Str());
}

}  // namespace

std::string SendmailLikeInterface::EntryName(const Box& box) {
  return str::Replace(GetEmailName(box), "@", "+");
}

void SendmailLikeInterface::CreateEmail(const Box& box) {
  const Domain domain = GetDomain(box->Domain);
  const auto line = AddressLines();
  line->Create(GetEmailName(box));
  line->target.Set(GetVirtuserTarget(box, domain));
  const auto place = DomainLines();
  // The line of a single address goes in front of the domain's own line, if there is one.
  place->Find(domain->Name) ? line->Post(*place) : line->Post();
}

void SendmailLikeInterface::DeleteEmail(const Box& box) {
  const std::string address = GetEmailName(box);
  StoreAliases(box, {});
  StoreForwards(box, {});
  // Repeats because a name may have more than one entry, and a remaining one would still be
  // served.
  for (const auto entry = AliasLines(); entry->Find(EntryName(box));) entry->Delete();
  UnmarkSuspended(address);
  const auto line = AddressLines();
  // The second comparison catches the aliases, whose lines have the box's address as their target.
  for (line->First(); !line->Eof(); line->Next())
    if (line->name.Str() == address || line->target.Str() == address) line->Delete();
}

// The old target is overwritten and not kept; ResumeEmail works it out again from the box.
// CacheEmails knows a suspended box by this same text.
void SendmailLikeInterface::SuspendEmail(const Box& box) {
  const auto line = AddressLines();
  line->Assert(GetEmailName(box));
  line->target.Set(disabled_);
  line->Post();
  MarkSuspended(GetEmailName(box));
}

void SendmailLikeInterface::ResumeEmail(const Box& box) {
  const auto line = AddressLines();
  line->Assert(GetEmailName(box));
  line->target.Set(GetVirtuserTarget(box, GetDomain(box->Domain)));
  line->Post();
  SetAliases(box, {});
  UnmarkSuspended(GetEmailName(box));
}

void SendmailLikeInterface::CacheEmails() {
  if (!FileIsChanged("emails", virtusertable_)) return;
  // Each box met in this pass gets the new tag. Rows that still lack it at the end had no line in
  // the table, and DeleteUnseen goes by that.
  const int tag = NewTag();
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  const auto line = AddressLines();
  for (line->First(); !line->Eof(); line->Next()) {
    if (!FindByEmailName(line->name.Str(), box, domain)) {
      // An unknown address is skipped if its domain has no row, or if it is an alias, which must
      // not become a box.
      if (domain->Eof() || LeadsElsewhere(*line)) continue;
      box->New();
      box->Name = str::CGetWord(line->name.Str(), '@');
      box->Domain = domain->Id;
    } else if (box->Tag == tag) {
      continue;  // of two lines the servers read the first
    }
    box->Active = line->target.Str() != disabled_;
    box->Tag = tag;
    box->Post();
  }
  DeleteUnseen(*box, tag, virtusertable_);
}

void SendmailLikeInterface::SetAliasLines(const Box& box, const StringVector& dropped) const {
  const std::string address = GetEmailName(box), at_domain = address.substr(address.find('@'));
  const auto line = AddressLines();
  // In their order behind the box's line, for so they are read back.
  std::string previous = address;
  for (const std::string& alias : GetAliases(box)) {
    // A line that exists already is left as it is, but it still serves as the place behind which
    // the next new one goes.
    if (line->Create(alias + at_domain)) {
      line->target.Set(address);
      line->Post(previous);
    }
    previous = alias + at_domain;
  }
  // A dropped name may be a whole address, which is no alias here: with the domain added it would
  // have two.
  for (const std::string& alias : dropped)
    if (!test::Const<&test::Email>(alias) && line->Find(alias + at_domain)) line->Delete();
}

void SendmailLikeInterface::CacheAliasLines(const Box& box) {
  if (!axo_file::Exists(virtusertable_)) return;
  const ConfRef file = VirtualUserTable::Config(virtusertable_, true);
  if (const auto content = file.Content(); content != sources_.content) {
    Index index{content};
    const auto line = file.Get<VirtualEmails>();
    for (line->First(); !line->Eof(); line->Next()) index.lists[line->target.Str()].push_back(line->name.Str());
    sources_ = std::move(index);
  }
  const std::string address = GetEmailName(box), at_domain = address.substr(address.find('@'));
  StringVector aliases;
  // Lines of other domains may lead to this box too, but aliases are stored without a domain, so
  // only those of its own count. A box without lines gets an empty list.
  for (const std::string& name : sources_.lists[address])
    if (name != address && name.ends_with(at_domain)) aliases.push_back(str::CGetWord(name, '@'));
  StoreAliases(box, aliases);
}

// Returns null if the box has no entry, which differs from an empty list: CacheAliases of Sendmail
// throws on it. The pointer leads into the index and is good only until that is rebuilt.
const StringVector* SendmailLikeInterface::FindTargets(const Box& box) {
  const ConfRef file = AliasTable::Config(aliases_, true);
  if (const auto content = file.Content(); content != targets_.content) {
    Index index{content};
    const auto entry = file.Get<Aliases>();
    // Of two entries with one name, emplace keeps the first.
    for (entry->First(); !entry->Eof(); entry->Next()) index.lists.emplace(entry->name.Str(), entry->alias.List());
    targets_ = std::move(index);
  }
  const auto found = targets_.lists.find(EntryName(box));
  return found == targets_.lists.end() ? nullptr : &found->second;
}

void SendmailLikeInterface::GetResponder(const Responder& responder) {
  if (!axo_file::Exists(aliases_)) return;
  const Box box = GetBox(responder->Email);
  const StringVector* const targets = FindTargets(box);
  responder->Enable = targets && std::ranges::count(*targets, GetResponderAction(box));
  responder->Post();
}

void SendmailLikeInterface::SetResponder(const Responder& responder) {
  const Box box = GetBox(responder->Email);
  const std::string action = GetResponderAction(box);
  const auto entry = AliasLines();
  StringVector targets = entry->Find(EntryName(box)) ? entry->alias.List() : StringVector();
  const bool was_on = std::erase(targets, action) > 0;
  // When the entry already agrees with the row, nothing is written.
  if (was_on == bool(responder->Enable)) return;
  if (responder->Enable) targets.push_back(action);
  SetTargets(EntryName(box), targets);
}

// SetTargets replaces the whole list and so loses the responder's action. Whoever rebuilds an
// entry from the forwards calls this afterwards to add it again from the row.
void SendmailLikeInterface::RestoreResponder(const Box& box) {
  const auto responder = tvo_db::GetCache()->Get<tvo_db::EmailResponderTable>();
  if (responder->DbFind("email = " + box->Id)) SetResponder(responder);
}

}  // namespace email
