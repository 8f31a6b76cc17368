#pragma once
#include <tvoapi/dbaction.h>

#include "ftp_users.h"

namespace tvopriv_action_ftp_user {

/// The page "ftp.user" with all its children.
class ActionFTPUser : public tvo_api::ExtTableNameListAction<FTPUsers> {
 public:
  using Session = tvo_api::Session;
  ActionFTPUser();

  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(Session& ses) const override;
  void TableGet(Session& ses, const Account& account) const override;
  void TableDefaults(Session& ses) const override;
  void TableFormTune(Session& ses, const Account& account) const override;
  void TableSet(Session& ses, const Account& account) const override;
  void TableBeforeDelete(Session& ses, const Account& account) const override;
  void TableSuspend(Session& ses, const Account& account) const override;
  void TableResume(Session& ses, const Account& account) const override;

  /// The address that FTP clients are told.
  virtual std::string GetDefaultFtpIp(const Account& account) const;

 private:
  class Filter;
  class HappyFilter;
  class ActionFTPUserSU;
};

/// Whether the caller may see the accounts' passwords. A hash does as well as one.
bool MaySeePasswords(const tvo_api::Session& ses);

}  // namespace tvopriv_action_ftp_user
