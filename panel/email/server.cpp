// In which order the servers are told of a change, and how they are put right when it was cut short.
#include <core/feature/catalog/change.h>
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotask.h>
#include <tvoapi/execute.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <functional>

namespace tvopriv_email {
namespace {

using email::GetEmailName;
using email::Mta;
using email::Pop3;
using email::PwdInterface;
using tvo_db::GetCache;

const std::string WrittenFor = "email.mta";  // the property with the mail server whose files agree with the rows
const std::string SetAside = "var/email.set-aside";  // a set-up script has taken those files away

void Note(const Domain& domain, StringMap facts = {}) {
  if (domain->Secure) facts["alias"] = domain->SecureAlias;
  tvo_api::NoteUnfinished("emaildomain", domain->Name, facts);
}

void Note(const Box& box, const StringMap& facts = {}) {
  tvo_api::NoteUnfinished("email", GetEmailName(box), facts);
}

/// Facts by which a folder goes when its row isn't there.
StringMap Doomed(const Domain& domain, const std::string& folder) {
  return {{"owner", domain->User.AsString()}, {"folder", folder}};
}

// What a user has put in the way must not keep his boxes, or himself, from being deleted.
void RemoveFolder(const UserCursor& owner, const std::string& path) {
  std::pair<axo_file::safe::Folder, std::string> place;
  try {
    place = safe_file::SplitAbsPath(owner, path);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The mail in '%s' is left alone: %s", path.c_str(), error.what());
  }
  if (place.first) new axo_job::safe::RemoveFile(place.first, place.second);
}

bool HoldsFiles(const axo_file::safe::Folder& folder) {
  if (!folder) return false;
  for (auto dir = folder.GetDir(); dir.Read();)
    if (!dir.Info().IsDir() || HoldsFiles(folder.GetFolder(dir.name()))) return true;
  return false;
}

void RemoveDoomed(StringMap& facts) {
  const auto owner = GetCache()->Get<tvo_db::User>();
  if (facts["folder"].empty() || !owner->Find(facts["owner"])) return;
  // The note of a new box can be years old, when its repair has failed at every start.
  if (facts["new"] == "on" && HoldsFiles(owner->GetHomeSubdirAbs(facts["folder"]))) return;
  RemoveFolder(owner, facts["folder"]);
}

// No server has a mark for a suspended box that stops its log-in: the box has no line then.
bool MayLogIn(const Box& box) {
  return box->Active && email::GetDomain(box->Domain)->Active;
}

void OpenLogin(const Box& box) {
  Pop3()->Create(box);
  if (PwdInterface()) PwdInterface()->Create(GetEmailName(box), box->Passwd);
}

void CloseLogin(const Box& box) {
  Pop3()->Delete(box);
  if (PwdInterface()) PwdInterface()->Delete(GetEmailName(box));
  Pop3()->EndSessions(box);
}

email::Responder ResponderOf(const Box& box) {
  const auto responder = GetCache()->Get<tvo_db::EmailResponderTable>();
  responder->Find(box->Id.AsString());
  return responder;
}

void RemoveLines(const Box& box) {
  Mta()->DeleteEmail(box);
  CloseLogin(box);
  WriteAnswer(GetEmailName(box), nullptr);
}

// Whatever the mail server has of them is replaced.

void RewriteDomain(const Domain& domain) {
  Mta()->DeleteDomain(domain);
  Mta()->CreateDomain(domain);
  if (!domain->Active) Mta()->SuspendDomain(domain);
  try {
    ShowCertificate(domain);
  } catch (const axo_err::Error& error) {  // its mail still comes, under the server's certificate
    AXO_LOG(logger, WARNING, "The certificate of '%s' is not set: %s", domain->Name.AsString().c_str(), error.what());
  }
}

// The servers know a certificate's files only by a row, so one stands in.
void RemoveStrayCertificate(const std::string& name, const std::string& alias) {
  if (!Column("SELECT id FROM emaildomain WHERE secure='on' AND secure_alias=?", alias).empty()) return;
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  domain->New();  // never stored
  domain->Name = name;
  domain->Secure = true;
  domain->SecureAlias = alias;
  Mta()->DeleteDomain(domain);
  Pop3()->OnDeleteDomain(domain);
}

void RewriteAddresses(const Box& box) {
  const StringVector aliases = email::GetAliases(box), forwards = email::GetForwards(box);
  Mta()->DeleteEmail(box);  // takes those rows along
  Mta()->CreateEmail(box);
  email::StoreAliases(box, aliases);
  email::StoreForwards(box, forwards);
  Mta()->SetAliases(box, {});
  if (!box->Active) Mta()->SuspendEmail(box);
}

// Somebody has edited the mail server's tables, or brought back older ones. That must not keep a customer from being
// suspended.
void ChangeLines(const std::function<void()>& change, const std::function<void()>& write_anew) try {
  change();
} catch (const axo_err::Missed& error) {
  AXO_LOG(logger, WARNING, "A line is missing and is written anew: %s", error.what());
  write_anew();
}

void RewriteLogin(const Box& box) {
  MayLogIn(box) ? OpenLogin(box) : CloseLogin(box);
}

void RepairDomain(const std::string& name, StringMap facts) {
  email::Lock();
  for (const char* fact : {"alias", "old_alias"})
    if (!facts[fact].empty()) RemoveStrayCertificate(name, facts[fact]);
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  if (domain->Name.Lookup(name)) {
    RewriteDomain(domain);
    if (facts.contains("logins"))
      for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next()) RewriteLogin(walk.box());
  } else {
    domain->New();  // never stored
    domain->Name = name;
    Mta()->DeleteDomain(domain);
    RemoveDoomed(facts);
  }
  Mta()->Flush();
}

// The servers know a box only by its row, and look its domain up. So both stand in for a moment.
void RemoveStrayLines(const std::string& address, const Box& box, const Domain& domain) {
  const auto nobody = GetCache()->Get<tvo_db::User>();
  if (domain->Eof()) {
    nobody->New();
    nobody->Name = "mail repair";
    nobody->Post();
    domain->New();
    domain->Name = str::CRGetWord(address, '@');
    domain->User = nobody->Id;
    domain->Post();
  }
  box->New();
  box->Name = str::CGetWord(address, '@');
  box->Domain = domain->Id;
  box->Post();
  RemoveLines(box);
  box->Delete();
  if (nobody->Eof()) return;
  domain->Delete();
  nobody->Delete();
}

void RepairBox(const std::string& address, StringMap facts) {
  email::Lock();
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = GetCache()->Get<tvo_db::EmailTable>();
  if (email::FindByEmailName(address, box, domain)) {
    RewriteAddresses(box);
    RewriteLogin(box);
    WriteAnswer(address, ResponderOf(box));
  } else {
    RemoveStrayLines(address, box, domain);
    RemoveDoomed(facts);
  }
  Mta()->Flush();
}

// A box that the server can't take as it is, such as one with too many forwards for Sendmail, has its mail kept here.
void KeepMail(const Box& box, const StringVector& aliases, const StringVector& forwards) {
  const bool dont_save = box->DontSave;
  email::StoreAliases(box, aliases);
  email::StoreForwards(box, {});
  box->DontSave = false;
  try {
    RewriteAddresses(box);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "'%s' gets no mail: %s", GetEmailName(box).c_str(), error.what());
  }
  box->DontSave = dont_save;
  email::StoreAliases(box, aliases);
  email::StoreForwards(box, forwards);
}

/// Whether "Software" is just replacing this mail server. The panel knows the next one only when it starts anew.
bool IsGoing(const std::string& mta) {
  return axo_file::Exists(tvo_features::UnfinishedFile) &&
         !axo_file::Exists("etc/panvera.conf.d/panvera-pkg-" + mta + ".conf");
}

// One that can't be written doesn't keep all others without mail.
void MoveIn() {
  AXO_LOG(logger, INFO, "All mail domains and boxes are written for '%s'", axo_cf::GetParam("MTA").c_str());
  StringVector failed;
  const auto attempt = [&](const std::string& name, const std::function<void()>& write) {
    try {
      write();
      return true;
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, ERROR, "'%s' can't be written as it is: %s", name.c_str(), error.what());
      failed.push_back(name);
      return false;
    }
  };
  for (const std::string& id : Column("SELECT id FROM emaildomain ORDER BY id")) {
    const Domain domain = email::GetDomain(static_cast<int>(str::Int(id)));
    attempt(domain->Name, [&] { RewriteDomain(domain); });
    for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next()) {
      const Box& box = walk.box();
      const StringVector aliases = email::GetAliases(box), forwards = email::GetForwards(box);
      if (!attempt(GetEmailName(box), [&] { RewriteAddresses(box); })) KeepMail(box, aliases, forwards);
    }
  }
  for (const std::string& entry : Column("SELECT name FROM email_whitelist UNION SELECT name FROM email_blacklist"))
    attempt(entry, [&] { WriteSender(entry); });
  Mta()->Flush();
  if (failed.empty()) return;
  constexpr size_t MostToName = 20;
  const std::string more = failed.size() > MostToName ? ", ..." : "";
  failed.resize(std::min(failed.size(), MostToName));
  tvo_api::RegisterProblem("email.leftout", axo_cf::GetParam("MTA"), tvo_api::ProblemError, 0)
      .add_param("names", str::Join(failed, ", ") + more)
      .Post();
}

struct ActionMoveIn : tvo_api::Action {
  ActionMoveIn() : Action("email.movein", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    BeginChange();
    ses.Ok();
  }
};

void MoveInAtStart() {
  const std::string mta = axo_cf::GetParam("MTA");
  if (tvo_db::GetProp(WrittenFor) == mta && !axo_file::Exists(SetAside)) return;
  const bool empty =
      Column("SELECT id FROM emaildomain UNION SELECT id FROM email_whitelist UNION SELECT id FROM email_blacklist")
          .empty();
  // The last domain may have gone while the server was changed: that one still refuses nobody for good.
  if (mta.empty() || (empty && axo_file::ReadE(SetAside).empty())) {
    tvo_db::SetProp(WrittenFor, mta);
  } else if (tvo_api::HasAction("email.movein")) {
    axo_task::LongTask task("sbin/axoctl", "email.movein", "email");
    task.SetParams({"-m", "panvera", "email.movein"}).Start(axo_task::AtCommit | axo_task::Reenter);
  }
}

/// Hands on what waited when the server before was stopped.
void HandOnMail() {
  if (axo_file::Exists("var/mailqueue"))
    axo_task::LongTask("sbin/mailqueue.sh", "mailqueue", "email").Start(axo_task::AtCommit | axo_task::Reenter);
}

/// For what couldn't be handed on at the start, for lack of room perhaps.
struct ActionHandOn : tvo_api::Action {
  ActionHandOn() : Action("email.handon", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    HandOnMail();
    ses.Ok();
  }
};

TVO_MODULE(email_movein, "email execute axo:services") {
  MoveInAtStart();
  if (Mta() && Pop3()) HandOnMail();
}

}  // namespace

void BeginChange() {
  email::Lock();
  const std::string mta = axo_cf::GetParam("MTA");
  const auto written = GetCache()->Get<tvo_db::Props>();
  if (written->FindForUpdate(WrittenFor) && written->Value == mta && !axo_file::Exists(SetAside)) return;
  MoveIn();
  if (!IsGoing(mta)) {  // else the next one has yet to get its tables
    new axo_job::RemoveFile(SetAside);
    tvo_api::ExecuteOnCommit("etc/features/mail/moved.sh");
  }
  tvo_db::SetProp(WrittenFor, mta);
}

std::string DomainFolder(const Domain& domain) {
  return axo_file::ConcatPath(GetOwner(domain)->Home, axo_cf::GetPath("MailHomeDir"), domain->Name);
}

bool HasOwnFolder(const Box& box) {
  return box->Path.AsString().ends_with("/" + email::GetDomain(box->Domain)->Name + "/" + box->Name);
}

void AddDomain(const Domain& domain) {
  Note(domain);
  Mta()->CreateDomain(domain);
  if (!domain->Active) Mta()->SuspendDomain(domain);
  ShowCertificate(domain);
}

void ChangeDomain(const Domain& domain, const email::domain::Changing& before) {
  Note(domain, before.alias.empty() ? StringMap() : StringMap{{"old_alias", before.alias}});
  WriteDomain(domain);
  Pop3()->OnUpdateDomain(domain);
  if (domain->SecureAlias != before.alias || domain->SslName != before.cert) ShowCertificate(domain);
}

void WriteDomain(const Domain& domain) {
  Note(domain);
  ChangeLines([&] { Mta()->UpdateDomain(domain); }, [&] { RewriteDomain(domain); });
}

void ShowCertificate(const Domain& domain) {
  if (!domain->Secure) return;
  const CertificateFiles files = GetCertificateFiles(domain);
  Note(domain);
  StringSet names = {domain->SecureAlias};
  // Many mail programs are set to the domain itself, above all where it comes from another panel.
  if (files.names.contains(str::puny::Decode(domain->Name)) && !tvo_api::IsServersName(domain->Name) &&
      !email::domain::IsAliasOfAnother(domain))
    names.insert(domain->Name);
  for (const std::string& name : names) {
    Pop3()->SetSSLCertForDomain(name, files.cert, files.key);
    try {
      Mta()->SetSSLCertForDomain(name, files.cert, files.key);
    } catch (const axo_err::Error& error) {
      if (error.type() != "not_supported") throw;  // such a server shows its own for all domains
    }
  }
}

void SwitchDomain(const Domain& domain) {
  Note(domain, {{"logins", "on"}});
  ChangeLines([&] { domain->Active ? Mta()->ResumeDomain(domain) : Mta()->SuspendDomain(domain); },
              [&] {
                RewriteDomain(domain);  // its boxes' lines may be missing too
                for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next()) RewriteAddresses(walk.box());
              });
  for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next())
    if (walk.box()->Active) RewriteLogin(walk.box());
  Mta()->HoldSent(domain);
}

void RemoveDomain(const Domain& domain) {
  const std::string folder = DomainFolder(domain);
  Note(domain, Doomed(domain, folder));
  Mta()->DeleteDomain(domain);
  Pop3()->OnDeleteDomain(domain);
  RemoveFolder(GetOwner(domain), folder);
}

void AddBox(const Box& box) {
  const bool made_here = HasOwnFolder(box) && !axo_file::Exists(box->Path);
  StringMap facts;
  if (made_here) facts = Doomed(email::GetDomain(box->Domain), box->Path);
  facts["new"] = "on";
  Note(box, facts);
  Mta()->CreateEmail(box);
  if (MayLogIn(box)) OpenLogin(box);
  Mta()->SetAliases(box, {});
  Mta()->HoldSent(email::GetDomain(box->Domain));
}

void ChangeBox(const Box& box, const BoxChange& change) {
  Note(box);
  ChangeLines([&] { Mta()->UpdateEmail(box); }, [&] { RewriteAddresses(box); });
  if (MayLogIn(box)) {
    ChangeLines(
        [&] {
          if (change.size || (change.password && !PwdInterface())) Pop3()->Update(box);
          if (change.password && PwdInterface()) PwdInterface()->Update(GetEmailName(box), box->Passwd);
        },
        [&] { RewriteLogin(box); });
  }
  if (change.password) Pop3()->EndSessions(box);   // somebody else may have had the old one
  Mta()->SetAliases(box, change.dropped_aliases);  // last: UpdateEmail may have wiped forwards and responder
}

void SwitchBox(const Box& box) {
  Note(box);
  ChangeLines([&] { box->Active ? Mta()->ResumeEmail(box) : Mta()->SuspendEmail(box); },
              [&] { RewriteAddresses(box); });
  RewriteLogin(box);
  Mta()->HoldSent(email::GetDomain(box->Domain));
}

void RemoveBox(const Box& box) {
  const Domain domain = email::GetDomain(box->Domain);
  const bool own_folder = HasOwnFolder(box);  // else the next box of that name would inherit the mail
  Note(box, own_folder ? Doomed(domain, box->Path) : StringMap());
  RemoveLines(box);
  Mta()->HoldSent(domain);
  if (own_folder) RemoveFolder(GetOwner(domain), box->Path);
}

void ChangeResponder(const email::Responder& responder) {
  const Box box = email::GetBox(responder->Email);
  Note(box);
  WriteAnswer(GetEmailName(box), responder);
  Mta()->SetResponder(responder);
}

void WriteSender(const std::string& entry) {
  tvo_api::NoteUnfinished("emailsender", entry);
  Mta()->DeleteFromWhitelist(entry);
  Mta()->DeleteFromBlacklist(entry);
  if (GetCache()->Get<tvo_db::EmailWhitelist>()->Name.Lookup(entry)) Mta()->AddToWhitelist(entry);
  if (GetCache()->Get<tvo_db::EmailBlacklist>()->Name.Lookup(entry)) Mta()->AddToBlacklist(entry);
}

void MakeRepairs() {
  tvo_api::OnUnfinished("emaildomain", RepairDomain);
  tvo_api::OnUnfinished("email", RepairBox);
  tvo_api::OnUnfinished("emailsender", [](const std::string& entry, StringMap) {
    email::Lock();
    WriteSender(entry);
    Mta()->Flush();
  });
  new ActionMoveIn;
  new ActionHandOn;
  axo_cf::AddParam("EmailHandOnPeriod", "10");
  periodic::RegisterAction("email.handon", "", "EmailHandOnPeriod");
}

}  // namespace tvopriv_email
