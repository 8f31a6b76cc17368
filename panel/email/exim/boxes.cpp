/*
 * Carries boxes, aliases, forwards and automatic answers between the panel's cache tables and
 * Exim's passwd and aliases files. A writer opens a table, moves to a line with Create, Assert or
 * Find, sets its fields and ends with Post. CreateEmail and UpdateEmail touch just passwd;
 * SetAliases and SetResponder write the lines in the aliases file. On the way back, CacheEmails
 * reads passwd by means of a tag, while CacheAliases and GetResponder share one index of the
 * aliases file, which is rebuilt when its content changes.
 */
#include <email/email.h>
#include <email/exim/exim.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_mxmod_exim {
namespace {

using email::GetEmailName;

// The caller must have moved `line` to the right record, as Post writes whichever is current. The
// uid and gid are those of the box's owner, looked up at each call.
void Store(Emails& line, const Box& box, const std::string& mark) {
  const auto owner = email::GetEmailOwner(box);
  line.active.Set(mark);
  line.uid.Set(owner->Uid.AsString());
  line.gid.Set(owner->Gid.AsString());
  line.quota.Set(box->MaxSize.AsString());
  line.path.Set(box->Path);
  line.Post();
}

}  // namespace

void EximInterface::CreateEmail(const Box& box) {
  const auto line = EmailsConfig::Get<Emails>(passwd_, true);
  line->Create(GetEmailName(box));
  Store(*line, box, Mark(box->Active));
}

void EximInterface::UpdateEmail(const Box& box) {
  const auto line = EmailsConfig::Get<Emails>(passwd_, true);
  line->Assert(GetEmailName(box));
  Store(*line, box, Mark(box->Active));
}

void EximInterface::DeleteEmail(const Box& box) {
  const std::string address = GetEmailName(box);
  // A line that has gone already is no obstacle: aliases and forwards are cleared all the same.
  if (const auto line = EmailsConfig::Get<Emails>(passwd_, true); line->Find(address)) line->Delete();
  email::StoreAliases(box, {});
  email::StoreForwards(box, {});
  const auto line = AliasTable::Get<Aliases>(aliases_, true);
  // Drops the box's own line and each "fwd" line whose whole target list is this address. A line
  // with a second target stays.
  for (line->First(); !line->Eof(); line->Next())
    if (line->name.Str() == address || (line->alias.Str() == address && line->mod.Str() == "fwd")) line->Delete();
}

void EximInterface::MarkEmail(const Box& box, bool active) {
  const auto line = EmailsConfig::Get<Emails>(passwd_, true);
  line->Assert(GetEmailName(box));
  line->active.Set(Mark(active));
  line->Post();
}

void EximInterface::CacheEmails() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!email::FileIsChanged("emails", passwd_)) return;
  // Rows met in this pass get the tag, which lets DeleteUnseen tell them from rows without a line.
  const int tag = email::NewTag();
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  const auto line = EmailsConfig::Get<Emails>(passwd_, true);
  for (line->First(); !line->Eof(); line->Next()) {
    // A miss with `domain` at its end means that the domain is unknown as well, so the line is
    // skipped. If the domain is known, a line added by hand becomes a new box.
    if (!email::FindByEmailName(line->name.Str(), box, domain)) {
      if (domain->Eof()) continue;
      box->New();
      box->Name = str::CGetWord(line->name.Str(), '@');
      box->Domain = domain->Id;
      box->Path = line->path.Str();
    } else if (box->Tag == tag) {
      continue;  // of two lines Exim reads the first
    }
    // Mark(true) is "no", so a box with another value, even an empty one, counts as suspended.
    box->Active = line->active.Str() == Mark(true);
    box->MaxSize = static_cast<int>(str::Int(line->quota.Str()));
    box->Tag = tag;
    box->Post();
  }
  email::DeleteUnseen(*box, tag, passwd_);
}

void EximInterface::SetAliases(const Box& box, const StringVector& dropped) {
  const std::string address = GetEmailName(box), at_domain = "@" + email::GetDomain(box->Domain)->Name;
  const auto line = AliasTable::Get<Aliases>(aliases_, true);
  for (const std::string& alias : email::GetAliases(box)) {
    // Create is false if the address has a line already; that line keeps its target.
    if (!line->Create(alias + at_domain)) continue;
    line->alias = {address};
    line->mod.Set("fwd");
    line->Post();
  }
  // The domain is appended to bare names, so an entry that is a full address itself is passed
  // over.
  for (const std::string& alias : dropped)
    if (!test::Const<&test::Email>(alias) && line->Find(alias + at_domain)) line->Delete();

  // The line is written once, whole: Exim may read it at any moment.
  StringVector targets = email::GetForwards(box);
  if (!box->DontSave) targets.insert(targets.begin(), address);
  const auto responder = tvo_db::GetCache()->Get<tvo_db::EmailResponderTable>();
  // The list replaces the old one whole, so an enabled responder has to be added again or it would
  // be lost.
  if (responder->DbFind("email = " + box->Id) && responder->Enable) targets.push_back(email::GetResponderAction(box));
  if (line->Create(address)) line->mod.Set("user");
  line->alias = targets;
  line->Post();
}

EximInterface::AliasIndex& EximInterface::IndexOfAliases() {
  const ConfRef file = AliasTable::Config(aliases_, true);
  const auto content = file.Content();
  // Compares pointers, not text. The index holds on to its content, so that address can't be
  // reused for newer content meanwhile.
  if (content == index_.content) return index_;
  AliasIndex index{content};
  const auto line = file.Get<Aliases>();
  for (line->First(); !line->Eof(); line->Next()) {
    // Of two lines with one name the first counts, for targets and for alias names alike.
    const bool first = index.targets.emplace(line->name.Str(), line->alias.List()).second;
    if (first && line->mod.Str() == "fwd") index.names[line->alias.Str()].push_back(line->name.Str());
  }
  return index_ = std::move(index);
}

void EximInterface::CacheAliases(const Box& box) {
  if (!axo_file::Exists(aliases_)) return;
  const std::string address = GetEmailName(box), at_domain = address.substr(address.find('@'));
  AliasIndex& index = IndexOfAliases();

  StringVector forwards;
  if (const auto line = index.targets.find(address); line != index.targets.end()) {
    forwards = line->second;
    // The responder's action is no forward. Then the box's own address is taken out: if none was
    // there (erase gives 0), the box keeps no copy.
    std::erase(forwards, email::GetResponderAction(box));
    box->DontSave = std::erase(forwards, address) == 0;
    box->Post();
  }
  email::StoreForwards(box, forwards);

  StringVector aliases;
  // The lookup adds an empty entry for a box without aliases, which is why the index isn't const.
  for (const std::string& name : index.names[address])
    if (name != address && name.ends_with(at_domain)) aliases.push_back(str::CGetWord(name, '@'));
  email::StoreAliases(box, aliases);
}

void EximInterface::GetResponder(const email::Responder& responder) {
  if (!axo_file::Exists(aliases_)) return;
  const Box box = email::GetBox(responder->Email);
  const auto& targets = IndexOfAliases().targets;
  const auto line = targets.find(GetEmailName(box));
  responder->Enable = line != targets.end() && std::ranges::count(line->second, email::GetResponderAction(box));
  responder->Post();
}

void EximInterface::SetResponder(const email::Responder& responder) {
  const Box box = email::GetBox(responder->Email);
  const std::string address = GetEmailName(box), action = email::GetResponderAction(box);
  const auto line = AliasTable::Get<Aliases>(aliases_, true);
  // A new line starts with the box's own address; with the action alone the box would stop keeping
  // its mail.
  if (line->Create(address)) {
    line->alias = {address};
    line->mod.Set("user");
  }
  // Nothing to change, so nothing is posted, not even a line that Create has just begun.
  if (line->alias.Has(action) == bool(responder->Enable)) return;
  responder->Enable ? line->alias.Append(action) : line->alias.Delete(action);
  line->Post();
}

}  // namespace tvopriv_mxmod_exim
