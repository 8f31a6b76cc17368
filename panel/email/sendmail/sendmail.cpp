#include <email/email.h>
#include <email/sendmaillike/sendmaillike.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>

namespace email {
namespace {

// A key with two lines makes makemap fail, though the map is then whole and has the first of them. The lines pass sed's
// script on their way.
void Makemap(const ConfRef& file, const std::string& script = "") {
  MakeMap("makemap", file.FileName(),
          "said=$(sed '" + script + R"sh(' "$table" | /usr/sbin/makemap hash "$table" 2>&1) || )sh" +
              R"sh(! printf '%s\n' "$said" | grep -v ': duplicate key$')sh");
}

}  // namespace

void LocalHostNames::AfterSave(const ConfRef&, SaveReason reason) {
  if (reason == SaveReason::Ordinary) tvo_api::InternalCall("sendmail.reload", "");
}

// The command is the administrator's, who may have none.
void AliasTable::AfterSave(const ConfRef&, SaveReason) {
  RunAfterSave("newaliases", axo_cf::GetPath("sendmail-newaliases"));
}

// Any user can make a domain and suspend it. Sendmail would apply that line to senders too, and to all domains below.
// So in the map it has a tag that only sendmail.mc asks for.
void AccessDb::AfterSave(const ConfRef& file, SaveReason) {
  Makemap(file, "/^[^#:]*[[:space:]]550 Account disabled/s/^/Held:/");
}

// A domain leads its unknown addresses on to another one by "%1@". For "ann+shop" that is only "ann"; the rest is "%3".
// In the aliases' map, those who are suspended or gone get no copies. With a mistake in Sendmail's own file that map can't be
// made, and the old one serves.
void VirtualUserTable::AfterSave(const ConfRef& file, SaveReason) {
  Makemap(file, "s/%1@/%1%3@/");
  RunAfterSave("newaliases", "sendmail -bP >/dev/null 2>&1 || exit 0\n" + axo_cf::GetPath("sendmail-newaliases"));
}

void OwnerTable::AfterSave(const ConfRef& file, SaveReason) {
  Makemap(file);
}

}  // namespace email

namespace tvopriv_mxmod_sendmail {
namespace {

using email::Box;
using email::Domain;

const std::string SameUser = "%1@", ClientTag = "Connect:", SixTag = "IPv6:";
constexpr size_t LongestEntry = 8000;  // newaliases has 8 KiB for one

/// The target that is the box itself: the backslash keeps it from being looked up again.
std::string LocalCopy(const Box& box) {
  return str::Replace(email::GetEmailName(box), "@", "\\@");
}

/// Every box has an entry in the aliases file, and its line leads only there.
class SendmailInterface : public email::SendmailLikeInterface {
 public:
  SendmailInterface()
      : SendmailLikeInterface("sendmail", "error:nouser No such user here", "error:nouser Account temporary disabled") {
    EnsureAlias(DevNull, "\"/dev/null\"");
  }

  void CreateEmail(const Box& box) override;
  void CacheAliases(const Box& box) override;
  void SetAliases(const Box& box, const StringVector& dropped) override;
  bool CanBindToIp() override { return false; }
  void SetSSLCertForDomain(const std::string&, const std::string&, const std::string&) override {
    throw axo_err::Error("not_supported");
  }

 private:
  void CacheOne(const Domain&) override {}
  void SetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) override {
    WriteDefAction(*line, domain, SameUser);
  }
  void GetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) override {
    ReadDefAction(*line, domain, SameUser);
  }
  std::string GetVirtuserTarget(const Box& box, const Domain&) override { return EntryName(box); }
  std::string ToListVal(const std::string& value) override;
  std::string FromListVal(const std::string& key) override;
  void SetTargets(const std::string& name, const StringVector& targets) override;

  /// Not watched: the restart is left to the commit.
  Cursor<email::HostNames> HostLines() const override {
    return email::LocalHostNames::Get<email::HostNames>(localhostnames_, true);
  }
};

// One empty list would make newaliases fail, for everybody.
void SendmailInterface::SetTargets(const std::string& name, const StringVector& targets) {
  if (name.size() + str::Join(targets, ", ").size() > LongestEntry)
    throw axo_err::Error("emailbox", "forwards").add_param("input", "forward");
  const auto entry = AliasLines();
  entry->Create(name);
  entry->alias = targets.empty() ? StringVector{DevNull} : targets;
  entry->Post();
}

void SendmailInterface::CreateEmail(const Box& box) {
  SendmailLikeInterface::CreateEmail(box);
  SetTargets(EntryName(box), box->DontSave ? StringVector() : StringVector{LocalCopy(box)});
}

void SendmailInterface::SetAliases(const Box& box, const StringVector& dropped) {
  SetAliasLines(box, dropped);
  AliasLines()->Assert(EntryName(box));
  StringVector targets = email::GetForwards(box);
  if (!box->DontSave) targets.push_back(LocalCopy(box));
  SetTargets(EntryName(box), targets);
  RestoreResponder(box);
}

void SendmailInterface::CacheAliases(const Box& box) {
  CacheAliasLines(box);
  if (!axo_file::Exists(aliases_)) return;
  const StringVector* const targets = FindTargets(box);
  if (!targets) throw axo_err::Missed("aliases", EntryName(box));
  StringVector forwards = *targets;
  std::erase(forwards, email::GetResponderAction(box));
  std::erase(forwards, DevNull);
  box->DontSave = std::erase(forwards, LocalCopy(box)) == 0;
  box->Post();
  email::StoreForwards(box, forwards);
}

std::string SendmailInterface::ToListVal(const std::string& value) {
  if (!test::Const<&test::Ip>(value)) return value;
  return ClientTag + (test::Const<&test::Ip6>(value) ? SixTag : "") + value;
}

// Before the beginning of an address, as in Debian's "Connect:169.254", the tag stays: ToListVal wouldn't bring it
// back.
std::string SendmailInterface::FromListVal(const std::string& key) {
  if (key.size() <= ClientTag.size() || !key.substr(1).starts_with(ClientTag.substr(1))) return key;
  std::string ip = key.substr(ClientTag.size());
  if (ip.starts_with(SixTag)) ip.erase(0, SixTag.size());
  return test::Const<&test::Ip>(ip) ? ip : key;
}

TVO_MODULE(email_mta, "email_interface") {
  if (axo_cf::GetParam("MTA") != "sendmail") return;
  axo_cf::SetPathDefault("sendmail-mc", "/etc/mail/sendmail.mc");
  axo_cf::SetPathDefault("sendmail-restart", "make -C /etc/mail restart");
  email::SendmailLikeInterface::SetPathDefaults("sendmail");
  const auto sendmail = std::make_shared<SendmailInterface>();
  apistat::ModuleInterface("mail", "sendmail");
  email::RegisterMta(sendmail);
  // A hang-up ends it, too, when there is a mistake in its file.
  const std::string test = "sendmail -bP >/dev/null";
  const std::string restart = reloader::UnlessOff("sendmail", axo_cf::GetPath("sendmail-restart"));
  new email::EmailReload("email.reload", "sendmail.reload", "EmailReloadDelay", test + " && " + restart, restart,
                         test);
}

}  // namespace
}  // namespace tvopriv_mxmod_sendmail
