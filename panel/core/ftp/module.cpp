// The module of the FTP pages, and how accounts follow their owners. Without an FTP server there is none of it.
#include <core/backup/old_part.h>
#include <core/feature/catalog/in_use.h>
#include <libaxo/axofile.h>
#include <libaxo/axotest.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/wizard.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/default_user.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/user_add_event.h>
#include <tvodb/limit_totals.h>
#include <tvodb/tvodb.h>

#include "action_ftp_user.h"
#include "backend.h"

namespace tvopriv_action_ftp_user {
namespace {

using ftp_user::logger;
using tvo_api::Session;

struct FTPUsersLimit : tvo_limit::Limit, tvo_limit::CountsAll {
  FTPUsersLimit() : Limit("ftp_users", 1u << axo_access::User) {}

  std::string GetUsed(const tvo_limit::UserCursor& user) const override {
    return tvo_db::GetCache()->Query("SELECT COUNT(*) FROM ftp_users WHERE users = ?", user->Id)->Str();
  }
  tvo_limit::UsedByUser GetUsedByAll() const override {
    return ByUser("SELECT users, COUNT(*) FROM ftp_users GROUP BY users");
  }
};

/// Writes every active account into the server's files.
struct ActionFTPReconfigure : tvo_api::Action {
  ActionFTPReconfigure() : Action("ftp.reconfigure", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const auto& name : Logins()) tvo_api::Submit("ftp.user.edit", {{"elid", name}});
  }
};

/// The wizard for a new user gives him an account for his whole home.
struct ActionUserAdd : tvo_api::UserAddEvent {
  ActionUserAdd() : UserAddEvent("ftp", "#150") {}

  int WizState(Session& ses) const override {
    const bool offered = ses.Has("limit_ftp_users") && ses.Param("limit_ftp_users") != "0";
    AXO_LOG(logger, TRACE, "%s ftp.user result = %s", "WizState", offered ? "true" : "false");
    return offered ? tvo_api::Wizard::Normal : tvo_api::Wizard::Skip;
  }

  void WizGet(Session& ses, const std::string&) const override {
    ses.NewNode("ftp_user", "on");
    const std::string name = ses.Param("name");
    // What was proposed follows when he has gone back and corrected the user's name.
    if (!ses.Has("ftp_user_name") || ses.Param("ftp_user_name") == ses.Param("ftp_proposed"))
      ses.NewNode("ftp_user_name", name);
    ses.NewNode("ftp_proposed", name);
  }

  void WizDone(Session& ses) const override {
    if (!ses.Checked("ftp_user")) return;
    try {
      tvo_api::Submit(ses, "ftp.user.edit",
                      {{"owner", ses.Param("name")},
                       {"name", ses.Param("ftp_user_name")},
                       {"passwd", ses.Param("passwd")},
                       {"home", "/"}});
    } catch (axo_err::Error& error) {
      if (error.object() == "name") error.add_param("input", "ftp_user_name");  // here "name" is the user's
      throw;
    }
  }
};

struct EventUserAddFinish : tvo_api::Event {
  EventUserAddFinish() : Event("user.add.finish", "ftp.user", After, "#150") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet() || ses.Param("sback") == "ok" || !ses.conn.isInternal()) return;
    if (ses.Param("limit_ftp_users") == "0" || !ses.Checked("ftp_user")) return;
    ses.NewField("text", "ftp_user_name").SetReadOnly();
    ses.NewNode("ftp_user_name", ses.Param("ftp_user_name"));
  }
};

struct EventNewUser : tvo_api::Event {
  EventNewUser() : Event("user.edit", "ftp.user.former", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || !ses.Param("elid").empty()) return;
    if (const auto home = ses.xml.GetNode("/doc/home")) DropFormerAccounts(home.Str());
  }
};

/// The account that the wizard makes for a whole home has its owner's password, and mostly his name. Both passwords go
/// on being one when he changes it: an old one that others know must open nothing.
struct EventPassword : tvo_api::Event {
  EventPassword() : Event("user.edit", "ftp.user.password", After, "") {}

  void BeforeExecute(Session& ses) const override {
    StringVector shared;
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const auto account = tvo_db::GetCache()->Get<FTPUsers>();
    if (ses.IsSubmitted() && !ses.Param("passwd").empty() && user->Name.Lookup(ses.Param("elid")))
      // He can have thousands, and each password takes its time.
      for (const auto& login :
           Logins(tvo_db::Sql("WHERE users = ? AND (name = ? OR home = '/') ORDER BY name <> ?, id LIMIT 10", user->Id,
                              user->Name, user->Name)))
        if (account->Name.Lookup(login) &&
            ftp_user::HashFor(account->Password, account->Hash, user->SafePasswd) == user->SafePasswd)
          shared.push_back(login);
    ses.SetIParam(Shared, str::Join(shared, "\n"));
  }

  void AfterExecute(Session& ses) const override {
    const std::string shared = ses.IParam(Shared), password = ses.Param("passwd");
    // Not every administrator may change it.
    if (shared.empty() || !ftp_user::IsHashOf(password, tvo_db::UserByName(ses.Param("elid"))->SafePasswd)) return;
    for (const auto& login : str::Split<StringVector>(shared, "\n"))
      tvo_api::Submit("ftp.user.edit", {{"elid", login}, {"passwd", password}});
  }

 private:
  static constexpr char Shared[] = "ftp_shares_password";
};

/// Before something is done to a user, calls `function` for those of his accounts that meet the condition.
class EventUserEvent : public tvo_api::Event {
 public:
  EventUserEvent(const std::string& hooked, const std::string& function, const std::string& condition)
      : Event(hooked, function, After, ""), condition_(condition) {}

  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    // From here on he gets no more of them.
    if (!user->DbFindForUpdate("name=?", ses.Param("elid"))) return;
    const bool active = user->Active;
    if (name() == (active ? "ftp.user.resume" : "ftp.user.suspend")) {
      AXO_LOG(logger, DEBUG, "%s:%d user already %s", __FILE__, __LINE__, active ? "resumed" : "suspended");
      return;
    }
    for (const auto& login : Logins(tvo_db::Sql("WHERE users = ? " + condition_, user->Id)))
      tvo_api::Submit(name(), {{"elid", login}});
  }

 private:
  const std::string condition_;
};

class EventBackupList : public tvo_api::Event {
 public:
  EventBackupList() : Event("backup.list", "ftp.user.backup.list", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const auto module = ses.NewNode("module").SetProp("name", "ftp.user").SetProp("showowner", "on");
    module.AppendChild("type").SetProp("name", "ftp.user").SetProp("filter_files", "on");

    std::string filter;
    if (ses.Checked("filter") && ses.Has("username"))
      filter = tvo_db::Sql("WHERE users IN (SELECT id FROM users WHERE name = ?)", ses.Param("username"));
    const bool passwords = ses.Checked("alldata") && MaySeePasswords(ses);
    const auto account = tvo_db::GetCache()->Get<FTPUsers>();
    for (const auto& login : Logins(filter)) {
      if (!account->Name.Lookup(login)) continue;
      const auto elem = ses.NewNode("elem");
      Describe(elem.AppendChild("backup"), account);
      if (ses.Checked("alldata")) AddData(elem.AppendChild("data"), account, passwords);
    }
  }

 private:
  static void Describe(const axo_xml::XmlNode& backup, const Account& account) {
    const auto owner = account->Owner();
    backup.AppendChild("type", "ftp.user");
    backup.AppendChild("name", account->Name.AsString());
    backup.AppendChild("owner", owner->Name.AsString());
    const std::string path = axo_file::ConcatPath(owner->Home, account->Home);
    if (path != axo_file::GoodPath(owner->Home)) backup.AppendChild("path", path);
    backup.AppendChild("depend").SetProp("type", "user").SetProp("name", owner->Name).SetProp("inside", "on");
  }

  static void AddData(const axo_xml::XmlNode& data, const Account& account, bool password) {
    data.AppendChild("name", account->Name.AsString());
    data.AppendChild("home", account->Home.AsString());
    if (password)
      data.AppendChild("passwd", ftp_user::HashFor(account->Password, account->Hash, account->Owner()->SafePasswd));
    data.AppendChild("active", account->Active.AsString());
    data.AppendChild("enabled", account->Enabled.AsString());
    data.AppendChild("owner", account->Owner()->Name.AsString());
    if (password) data.AppendChild("hash", "on");
  }
};

struct ActionRestoreFTPUsers : tvo_api::Action {
  ActionRestoreFTPUsers() : Action("restore.ftp.user", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    backup2::OldPart(ses).Restore(ses, "ftp.user", ses.Param("name"));
    if (!ses.Has("path")) return;
    const std::string home = tvo_db::UserByName(backup2::OldPart::Owner(ses))->Home;  // wherever the old one was
    ses.NewNode("path", axo_file::ConcatPath(home, ses.Param("home")));
  }
};

/// The panel's certificate can be another one since the servers' set-up copied it. ProFTPD reads the file at each
/// log-in, the others when they start.
void RenewCertificate() {
  const std::string file = "/etc/ssl/private/panvera-ftp.pem";
  const std::string text = tvo_api::PanelCertificate();
  if (text.empty() || !axo_file::Exists(file) || axo_file::Read(file) == text) return;
  const axo_file::Attrs closed(0600);
  try {
    axo_file::Replace(file, text, &closed);
    if (!ftp_user::ChosenStorage("proftpd")) tvo_api::ExecuteLater("systemctl try-restart '*ftpd.service'");
  } catch (const axo_err::Error& error) {  // the old one still works
    AXO_LOG(logger, ERROR, "The certificate for FTP can't be replaced: %s", error.what());
  }
}

/// Programs such as certbot renew the panel's while it runs.
struct EventRenewed : tvo_api::Event {
  EventRenewed() : Event("sslcert.endings", "ftp.certificate", Before, "") {}
  void BeforeExecute(Session&) const override { RenewCertificate(); }
};

/// Behind NAT the servers know only a private address, and would send those outside there for each file.
/// lib/homeguard.so reads here which public one leads to it. A server that has just started may have neither yet.
void NamePublicAddresses() try {
  const std::string file = "/etc/panvera-public-addresses";
  std::string text;
  for (std::string pair : str::Words(axo_cf::GetParam("PublicAddresses")))
    if (std::string own = str::GetWord(pair, '='); test::Ip4(own)) text += own + " " + pair + "\n";
  const axo_file::Attrs open(0644);
  if (axo_file::ReadE(file) != text) axo_file::Replace(file, text, &open);
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "FTP goes on with the old public addresses: %s", error.what());
}

struct EventPublicAddress : tvo_api::Event {
  EventPublicAddress() : Event("ipaddrlist.edit", "ftp.user.address", After, "") {}
  void AfterExecute(Session&) const override { NamePublicAddresses(); }
};

TVO_MODULE(ftpuser, "ftpuser_vsftpd ftpuser_proftpd ftpuser_pureftpd tvolimit execute") {
  if (!ftp_user::interface()) {
    NoteUnserved();
    return;
  }
  tvo_db::GetCache()->Register<FTPUsers>();
  tvo_db::UpdateToCryptoField("ftp_users", "password", "depr_password");

  new ActionFTPUser;
  new ActionFTPReconfigure;
  new ActionUserAdd;
  new EventUserAddFinish;
  new EventNewUser;
  new EventPassword;
  new tvo_api::EventHappyFilter("ftp.user", "owner", "id");
  new EventUserEvent("user.delete.one", "ftp.user.delete", "");
  new EventUserEvent("user.resume.one", "ftp.user.resume", "AND active = 'off' AND enabled = 'on'");
  new EventUserEvent("user.suspend.one", "ftp.user.suspend", "AND active = 'on'");
  new EventBackupList;
  new ActionRestoreFTPUsers;
  new EventPublicAddress;
  new EventRenewed;
  new FTPUsersLimit;
  tvo_api::GrantDefaultUser("ftp", {"limit_ftp_users"});

  tvo_api::AddFeature("ftpuser");
  tvo_api::AddFeature("ftp");
  apistat::ModuleUse("ftpuser");
  tvo_features::KeepWhileInUse({"vsftpd", "proftpd", "pureftpd"}, [] { return Logins("ORDER BY name"); });
  RepairAccountsAtStart();
  CatchUpWithOwners();
  RenewCertificate();
  NamePublicAddresses();
}

}  // namespace
}  // namespace tvopriv_action_ftp_user
