#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

namespace tvopriv_action_ftp_user {

/// The FTP accounts. The server's files are written from these rows. A form fills only name, home and active.
class FTPUsers : public axo_db::Table {
 public:
  FTPUsers();
  /// An account is for its owner and for administrators. `user` is an id or a name; throws axo_err::Missed for a
  /// stranger.
  bool CheckAccess(int level, const std::string& user) override;

  std::shared_ptr<tvo_db::User> Owner() const;

  axo_db::BoolField Active;   // the server knows the account
  axo_db::BoolField Enabled;  // what was last chosen for the account itself; its owner's suspension leaves it alone
  axo_db::StringField Home;   // within the owner's home, beginning with "/"
  axo_db::CryptedField Password;
  axo_db::StringField DeprPassword;
  axo_db::BoolField Hash;  // the password is a ready hash
  axo_db::ReferenceField Users;
};

using Account = std::shared_ptr<FTPUsers>;

/// The logins that a query for them yields when `rest` is added to it.
StringVector Logins(const std::string& rest = {});

// Changes to the server. Each notes the login on disk first.

void Publish(const Account& account);
void RenameOnServer(const std::string& old_name, const std::string& new_name);
/// Ends the login's connections once the request has succeeded.
void CutOff(const Account& account, const std::string& name);
/// `name` is the login by which the server knows the account. Its connections end.
void Withdraw(const Account& account, const std::string& name);

/// For the module's constructor: logins that a killed panel was changing are made to agree with their rows.
void RepairAccountsAtStart();
/// For the module's constructor. While the server's program is missing, customers are deleted and suspended without
/// their logins. The first notes the logins; once the server is back, the second takes away those that have to go.
void NoteUnserved();
void CatchUpWithOwners();
/// For a new customer: a login without a row that leads into his home is one of somebody before him who had his name.
/// Any other without a row stays, for administrators add some by hand.
void DropFormerAccounts(const std::string& home);

}  // namespace tvopriv_action_ftp_user
