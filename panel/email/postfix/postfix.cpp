/*
 * Carries out the panel's mail settings for Postfix, mostly as lines in its tables of addresses
 * and aliases. A box's address line names its own target and, when it forwards or answers by
 * itself, also an entry among the aliases that holds those further targets. LinkEntry keeps the
 * first in step with the second, so changes to forwards and responders both pass through it. What
 * no table can express is left to scripts that run on commit.
 */
#include <email/email.h>
#include <email/postfix/postfix.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotest.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>

namespace tvopriv_mxmod_postfix {
namespace {

const std::string NoUser = "postfix_err_nouser", ClientTag = "connect:";

}  // namespace

PostfixInterface::PostfixInterface()
    : SendmailLikeInterface("postfix", NoUser, NoUser),
      domainips_(axo_cf::GetPath("postfix-domainips")),
      master_(axo_cf::GetPath("postfix-master")) {
  // Postfix bounces mail when a piped command ends with this code. Both names serve as targets, so
  // they must exist as aliases.
  EnsureAlias(NoUser, "\"| exit 67\"");  // EX_NOUSER
  EnsureAlias(DevNull, "\"/dev/null\"");
  apistat::ModuleInterface("mail", "postfix");
}

std::string PostfixInterface::GetVirtuserTarget(const Box& box, const Domain& domain) {
  return box->DontSave ? DevNull : box->Name + "@" + domain->Name;
}

void PostfixInterface::SetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) {
  WriteDefAction(*line, domain, "@");
}

void PostfixInterface::GetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) {
  ReadDefAction(*line, domain, "@");
}

// Only IP addresses get the tag; FromListVal takes it off again.
std::string PostfixInterface::ToListVal(const std::string& value) {
  return test::Const<&test::Ip>(value) ? ClientTag + value : value;
}

// The first letter may be a capital, as Sendmail has it.
std::string PostfixInterface::FromListVal(const std::string& key) {
  // Compares from the second letter on, so "Connect:" and "connect:" both match. The size is asked
  // first, as substr(1) would throw for an empty key.
  const bool tagged = key.size() > ClientTag.size() && key.substr(1).starts_with(ClientTag.substr(1));
  return tagged ? key.substr(ClientTag.size()) : key;
}

void PostfixInterface::ShowCertificates() {
  tvo_api::ExecuteOnCommit("etc/features/postfix/certificates.sh");
}

void PostfixInterface::SetSSLCertForDomain(const std::string&, const std::string&, const std::string&) {
  ShowCertificates();
  throw axo_err::Error("not_supported");  // a single one
}

void PostfixInterface::UpdateEmail(const Box& box) {
  // The line of a suspended box holds its suspension, which a new target would overwrite.
  if (!box->Active) return;
  const auto line = AddressLines();
  line->Assert(email::GetEmailName(box));
  line->target.Set(GetVirtuserTarget(box, email::GetDomain(box->Domain)));
  line->Post();
}

void PostfixInterface::HoldSent(const Domain& domain) {
  tvo_api::ExecuteOnCommit("etc/features/postfix/hold.sh " + axo_proc::Escape(domain->Name));
}

void PostfixInterface::HoldSentBy(int uid) {
  tvo_api::ExecuteOnCommit("etc/features/postfix/hold.sh " + str::Str(uid));
}

void PostfixInterface::SetTargets(const std::string& name, const StringVector& targets) {
  const auto entry = AliasLines();
  entry->Create(name);
  // No targets means no entry, and not one with an empty list.
  if (targets.empty()) return entry->Delete();
  entry->alias = targets;
  entry->Post();
}

void PostfixInterface::LinkEntry(const Box& box, bool linked) {
  const std::string name = EntryName(box);
  const auto line = AddressLines();
  line->Assert(email::GetEmailName(box));
  // With a second target a suspended box would forward, and read back as active. Resuming writes its line anew.
  if (line->target.Str() == disabled_ || line->target.Has(name) == linked) return;
  linked ? line->target.Append(name) : line->target.Delete(name);
  line->Post();
}

void PostfixInterface::SetAliases(const Box& box, const StringVector& dropped) {
  const StringVector forwards = email::GetForwards(box);
  LinkEntry(box, !forwards.empty());
  // Replaces the entry's whole list, in which the responder's action stands, too. RestoreResponder
  // therefore has to come after it.
  SetTargets(EntryName(box), forwards);
  RestoreResponder(box);
  SetAliasLines(box, dropped);
}

void PostfixInterface::SetResponder(const email::Responder& responder) {
  const Box box = email::GetBox(responder->Email);
  // Forwards and responder share the entry, so switching the responder off must not unlink it
  // while there are forwards.
  LinkEntry(box, responder->Enable || !email::GetForwards(box).empty());
  SendmailLikeInterface::SetResponder(responder);
}

void PostfixInterface::CacheAliases(const Box& box) {
  CacheAliasLines(box);
  // Without the file nothing is known about forwards, so the stored ones stay. A box that merely
  // has no entry in it gets an empty list.
  if (!axo_file::Exists(aliases_)) return;
  const StringVector* const targets = FindTargets(box);
  StringVector forwards = targets ? *targets : StringVector();
  // The responder's action is among the targets but is no forward; stored as one, it would come
  // back as an address of the user's.
  std::erase(forwards, email::GetResponderAction(box));
  email::StoreForwards(box, forwards);
}

}  // namespace tvopriv_mxmod_postfix
