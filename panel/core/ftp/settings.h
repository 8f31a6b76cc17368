#pragma once
#include <tvoapi/action_kinds.h>

#include <string>

/// Connection profiles for desktop FTP clients. `List` is a list of FTP accounts with a GetDefaultFtpIp.
namespace tvopriv_action_ftp_user {

void ShowSettings(tvo_api::Session& ses, const std::string& login, const std::string& host);
void RedirectToProfile(tvo_api::Session& ses, const std::string& login);
/// Answers nothing for a client that it doesn't know.
void SendProfile(tvo_api::Session& ses, const std::string& client, const std::string& login, const std::string& host);

/// The address for the account that the request names; throws unless the caller may use it.
template <class List>
std::string DefaultHost(const List& list, tvo_api::Session& ses) {
  const auto account = list.GetCursor();
  const std::string login = ses.Param("elid");
  if (!list.FindAndCheck(ses, account, login)) throw axo_err::Access("ftp.user", login);
  return list.GetDefaultFtpIp(account);
}

template <class List>
class FtpSettings : public tvo_api::FormAction {
 public:
  explicit FtpSettings(const List* list) : FormAction("settings", axo_access::AccessUser, list), list_(list) {}
  bool IsModify(const tvo_api::Session&) const override { return false; }

  void Get(tvo_api::Session& ses, const std::string& elid) const override {
    ShowSettings(ses, elid, DefaultHost(*list_, ses));
  }
  void Set(tvo_api::Session& ses, const std::string& elid) const override { RedirectToProfile(ses, elid); }

 private:
  const List* list_;
};

template <class List>
class FtpSettingsDownload : public tvo_api::ConstAction {
 public:
  explicit FtpSettingsDownload(const List* list)
      : ConstAction("settings.download", axo_access::AccessUser, list), list_(list) {}

  void Execute(tvo_api::Session& ses) const override {
    const std::string host = DefaultHost(*list_, ses);
    SendProfile(ses, ses.Param("client"), ses.Param("elid"), ses.Has("host") ? ses.Param("host") : host);
  }

 private:
  const List* list_;
};

}  // namespace tvopriv_action_ftp_user
