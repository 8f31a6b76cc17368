#include "action_ftp_user.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/filter.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "backend.h"
#include "settings.h"

namespace tvopriv_action_ftp_user {
namespace {

using tvo_api::Session;
using UserCursor = std::shared_ptr<tvo_db::User>;

constexpr size_t LongestPassword = 511;  // that crypt(3) takes

bool ChoosesOwner(const Session& ses) {
  return ses.auth.level() > axo_access::User;
}

UserCursor OwnerOfLogin(const std::string& name) {
  const auto account = tvo_db::GetCache()->Get<FTPUsers>();
  account->AssertByName(name);
  return account->Owner();
}

/// An account has its owner's rights on the server: he is a hosting user, and for a reseller one of his own.
UserCursor NewOwner(const Session& ses) {
  const std::string name = ChoosesOwner(ses) ? ses.Param("owner") : ses.auth.name();
  const auto owner = tvo_db::UserByName(name);
  const bool reseller = ChoosesOwner(ses) && ses.auth.level() < axo_access::Admin;
  if (int(owner->Level) != axo_access::User || (reseller && owner->Owner != tvo_db::UserByName(ses.auth.name())->Id))
    throw axo_err::Missed("users", name);
  owner->AssertForUpdate(owner->Id.AsString());  // he may just be suspended
  return owner;
}

/// What all three servers take as it stands.
void CheckName(const std::string& name) {
  const auto word = [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '_'); };
  const auto allowed = [&](unsigned char c) { return word(c) || c == '.' || c == '-' || c == '@'; };
  if (name.empty() || !word(name[0]) || !std::ranges::all_of(name, allowed) || name == "ftp" || name == "root")
    throw axo_err::Value("name", name);
}

bool BreaksLine(unsigned char c) {
  return c < ' ' || c == 127 || c == ':';
}

/// The folder as it is stored. It may be given with the owner's home before it, or with "~" for that.
std::string NormalHome(const std::string& given, const UserCursor& owner) {
  std::string home = axo_file::GoodPath(given);
  if ((home + "/").starts_with("~/")) home.erase(0, 1);
  const std::string top = axo_file::GoodPath(owner->Home);
  if ((home + "/").starts_with(top + "/")) home.erase(0, top.size());
  if (!home.starts_with('/')) home.insert(0, "/");
  // The servers resolve dots: ".." leaves the home, and "/./" tells Pure-FTPd where the root is. A blank
  // at the end doesn't fit into vsftpd's files, and would stop a change to that server for everybody.
  const std::string parts = home + "/";
  if (parts.find("/../") != std::string::npos || parts.find("/./") != std::string::npos || home.ends_with(' ') ||
      std::ranges::any_of(home, BreaksLine))
    throw axo_err::Access("home", home);
  return home;
}

/// The folder itself, where a link in the owner's home leads to another one there.
std::string WithoutLinks(const std::string& home, const UserCursor& owner) {
  const std::string top = axo_file::RealPath(owner->Home), real = axo_file::RealPath(owner->Home + home);
  return real.starts_with(top + "/") ? NormalHome(real.substr(top.size()), owner) : home;
}

bool MakeHome(const std::string& home, const UserCursor& owner) {
  if (home.size() <= 1) return true;
  // A site may follow, and the web server has to get in there.
  const int mode = (home + "/").starts_with("/www/") ? 0755 : 0750;
  try {
    safe_file::JobCreateOddDir(owner->GetHome(), home.substr(1), axo_file::Attrs(mode, owner->Uid, owner->Gid));
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

void SetPassword(const Session& ses, const Account& account) {
  const std::string password = ses.Param("passwd");
  const bool hash = ses.Param("hash") == "on";
  // An empty hash lets in with any password. "*" and "!" lock the account, and are welcome. A hash can also name how
  // long it takes to check: after each try, root's process would take a processor for hours, also when the guest has
  // left.
  const bool bad_hash = hash && (std::ranges::any_of(password, BreaksLine) || password.find(' ') != std::string::npos ||
                                 str::IsCostlyHash(password) || ftp_user::IsHashOf("", password));
  // One that can't be hashed could be stored with a suspended account, and would then fail everybody's backup.
  const bool hashable = password.size() <= LongestPassword && password.find('\0') == std::string::npos;
  if (password.empty() || !hashable || bad_hash) throw axo_err::Value("passwd", "");
  account->Password = password;
  account->Hash = hash;
}

/// Calls from inside act for the owner, and keep what was chosen for the account itself.
void RememberChoice(const Session& ses, const Account& account) {
  if (!ses.conn.isInternal()) account->Enabled = bool(account->Active);
}

}  // namespace

bool MaySeePasswords(const Session& ses) {
  if (tvo_api::HasAllRights(ses.auth)) return true;
  tvo_api::FieldAccessList rights;
  tvo_api::GetFieldAccess(ses.auth.name(), ses.auth.level(), "ftp.user.edit", rights);
  const auto own = rights.fields.find("passwd");
  return (own == rights.fields.end() ? rights.access : own->second) & tvo_api::AccessRead;
}

class ActionFTPUser::Filter : public tvo_api::DbFilterAction {
 public:
  explicit Filter(ActionFTPUser* list) : DbFilterAction(list) {}

  void FormTune(Session& ses) const override {
    ses.NewSelect("active");
    for (const char* choice : {"null", "on", "off"}) ses.AddChildNode("msg", choice);
    if (ChoosesOwner(ses)) {
      tvo_api::GetUsersSelectForFilter(ses, "owner", true);
    } else {  // he must not learn the others' names
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='owner']");
    }
  }
};

class ActionFTPUser::HappyFilter : public tvo_api::HappyFilterAction {
 public:
  using HappyFilterAction::HappyFilterAction;
  UserCursor GetOwnerByElid(Session&, const std::string& name) const override { return OwnerOfLogin(name); }
};

class ActionFTPUser::ActionFTPUserSU : public tvo_api::Action {
 public:
  explicit ActionFTPUserSU(const Action* list) : Action("su", axo_access::AccessAdmin, list) {}

  void Execute(Session& ses) const override {
    ses.xml = tvo_api::Submit(ses, "su", {{"elid", OwnerOfLogin(ses.Param("elid"))->Name}});
  }
};

ActionFTPUser::ActionFTPUser() : NameKeyed("ftp.user", axo_access::AccessUser, *tvo_db::GetCache()) {
  new Filter(this);
  new FtpSettings<ActionFTPUser>(this);
  new FtpSettingsDownload<ActionFTPUser>(this);
  new HappyFilter(this);
  new ActionFTPUserSU(this);
}

bool ActionFTPUser::CheckAccess(const tvo_api::Authen& who) const {
  return who.level() >= axo_access::Admin || tvo_api::HasAllRights(who) ||
         tvo_limit::GetLimit(tvo_db::UserByName(who.name()), "ftp_users") != "0";
}

void ActionFTPUser::List(Session& ses) const {
  std::string sql =
      "SELECT ftp_users.name AS name, users.name, ftp_users.home, users.home, ftp_users.active FROM ftp_users"
      " LEFT JOIN users ON ftp_users.users = users.id WHERE users.level = 16";
  if (ses.auth.level() < axo_access::Admin) sql += tvo_db::Sql(" AND users.name = ?", ses.auth.name());
  const bool owners = ChoosesOwner(ses);
  if (!owners) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='owner']");
  for (auto rows = cache().Query(AddFilter(ses, sql)); !rows->Eof(); rows->Next()) {
    ses.NewElem();
    ses.AddChildNode("name", rows->AsString(0));
    if (owners) ses.AddChildNode("owner", rows->AsString(1));
    ses.AddChildNode("home", axo_file::GoodPath((owners ? rows->AsString(3) : "") + "/" + rows->AsString(2)));
    ses.AddChildNode("active", rows->AsString(4));
  }
}

void ActionFTPUser::TableDefaults(Session& ses) const {
  ses.NewNode("home", "/");
  if (!ChoosesOwner(ses)) return;
  std::string sql = "SELECT name, name FROM users WHERE level = 16";
  if (ses.auth.level() < axo_access::Admin)
    sql += tvo_db::Sql(" AND users = ?", tvo_db::UserByName(ses.auth.name())->Id);
  if (const auto owners = cache().Query(sql); !owners->Eof()) {
    tvo_api::DbSelect(ses, "owner", owners, "");
    tvo_api::AskForOwner(ses, "owner");
    return;
  }
  const std::string first = tvo_api::UserCheckNotConfigured(ses, "limit_ftp_users=1");
  ses.NewSelect("owner");
  ses.AddChildNode("val", first);
}

void ActionFTPUser::TableGet(Session& ses, const Account& account) const {
  // Only a hash leaves the panel: after the wizard the password is also the owner's own.
  const bool backup = ses.Checked("backup2"), needhash = ses.Checked("needhash");
  const bool reveal = (backup || needhash) && MaySeePasswords(ses);
  ses.NewNode("hash", str::OnOff(reveal || bool(account->Hash)));
  if (!reveal) return;
  // His owner's where both have one password, so that they stay one after a restore.
  const std::string hash = ftp_user::HashFor(account->Password, account->Hash, account->Owner()->SafePasswd);
  if (backup) ses.NewNode("passwd", hash);
  if (needhash) ses.NewNode("password", hash);
}

void ActionFTPUser::TableFormTune(Session& ses, const Account& account) const {
  const bool is_new = account->Eof();
  if (!is_new || !ChoosesOwner(ses)) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='owner']");
  if (const auto input = ses.xml.GetNode("/doc/metadata//input[@name='passwd']"); input && is_new)
    input.SetProp("required", "yes");
}

void ActionFTPUser::TableSet(Session& ses, const Account& account) const {
  account->Edit();  // only then it has old values
  const bool is_new = account->IsNew();
  const std::string name = account->Name, stored_name = account->Name.OldValue();
  const bool was_active = !is_new && account->Active.OldValue() == "on";
  const bool new_home = is_new || account->Home.AsString() != account->Home.OldValue();

  if (is_new || name != stored_name) CheckName(name);
  const UserCursor owner = is_new ? NewOwner(ses) : account->Owner();
  account->Users = owner->Id;
  if (new_home) account->Home = WithoutLinks(NormalHome(account->Home, owner), owner);
  if (is_new || !ses.Param("passwd").empty()) SetPassword(ses, account);
  // That of a suspended customer wakes with him.
  const bool rests = is_new && !owner->Active;
  const bool active = !rests && (ses.Has("active") ? ses.Checked("active") : is_new || was_active);
  account->Active = active;
  if (is_new) {
    account->Enabled = true;
  } else if (active != was_active) {
    RememberChoice(ses, account);
  }
  account->Post();
  if (is_new) tvo_limit::CheckLimit(ses, owner, "ftp_users");

  // What one customer has put in the place of his folder must not keep "ftp.reconfigure" from writing everybody else.
  if (!MakeHome(account->Home, owner) && new_home) throw axo_err::Access("home", account->Home);

  if (was_active && !active) Withdraw(account, stored_name);
  if (was_active && active && name != stored_name) RenameOnServer(stored_name, name);
  if (active) Publish(account);
  if (was_active && active && (new_home || name != stored_name || !ses.Param("passwd").empty()))
    CutOff(account, stored_name);
}

void ActionFTPUser::TableBeforeDelete(Session&, const Account& account) const {
  Withdraw(account, account->Name);
}

void ActionFTPUser::TableSuspend(Session& ses, const Account& account) const {
  Withdraw(account, account->Name);
  NameKeyed::TableSuspend(ses, account);
  RememberChoice(ses, account);
}

void ActionFTPUser::TableResume(Session& ses, const Account& account) const {
  Publish(account);
  NameKeyed::TableResume(ses, account);
  RememberChoice(ses, account);
}

std::string ActionFTPUser::GetDefaultFtpIp(const Account&) const {
  return tvo_api::PublicAddress(ip_bind::GetDefaultIP());
}

}  // namespace tvopriv_action_ftp_user
