#pragma once
#include <database/common.h>
#include <libaxo/axojob.h>

#include <string>

/// The accounts on database servers that the panel has made: whose they are, and their passwords.
///
/// On MySQL anybody may have got rights on a customer's database in SQL, also a neighbour's account or root: customers
/// themselves could once give them. So an account counts as his only when it is recorded here. Only such a one may be
/// shown with password or hash, changed, switched or dropped; any other can only lose its rights on his database.
namespace tvopriv_action_database {

/// Empty when none is stored.
std::string GetUserPassword(const std::string& server_id, const std::string& user);
/// Also empty when the server has another one by now: everybody can change his own there, as in phpMyAdmin.
std::string PasswordInUse(const Driver& driver, const std::string& server_id, const std::string& user);
/// Doesn't make the account anybody's.
void SetUserPassword(const std::string& server_id, const std::string& user, const std::string& password);
/// Forgets the account altogether.
void DropUserPassword(const std::string& server_id, const std::string& user);

/// To be called for the name of an account that is to be made or renamed, before any row changes: this can take long.
/// Nothing else answers to it afterwards, and no other request gets it. Throws Value and Exists("username"), and Error for
/// a reserved name.
void TakeUserName(const tvo_api::Session& ses, const Driver& driver, const std::string& server_id,
                  const std::string& owner_id, const std::string& name);

/// Records an account as this panel user's.
void SetUserOwner(const std::string& server_id, const std::string& user, const std::string& owner_id);
/// Owner and password follow a renamed account.
void RenameStoredUser(const std::string& server_id, const std::string& from, const std::string& to);

/// The accounts that are recorded for a panel user. The server's administrator is never among them.
StringSet AccountsOf(const std::string& owner_id, const ServerCursor& server);
/// Before these accounts of the owner lose the database. Those that have no other of his lose their rights on other
/// people's at commit: these would keep the account, which no page shows any more.
void LeaveOthers(const Driver& driver, const DatabaseCursor& database, const StringSet& users);
bool IsOwnAccount(const DatabaseCursor& database, const std::string& user);
/// The database's users that are its owner's.
StringSet OwnUsers(const Driver& driver, const DatabaseCursor& database);
/// Those that it had before the server lost it. PostgreSQL doesn't tell: there it is the owner's account without any
/// database, and of several the one of the database's name.
StringSet FormerUsers(const Driver& driver, const DatabaseCursor& database);
/// The owner's accounts that have rights on any of these databases of his.
StringSet OwnUsers(const Driver& driver, const ServerCursor& server, const std::string& owner_id,
                   const StringSet& databases);

struct Rights {
  StringSet privileges;
  bool remote = false;
  StringSet hosts;
};

Rights RightsOf(const Driver& driver, const std::string& database, const std::string& user);
/// Who of these may do most on the database, and write before all; of equals, who has most databases: triggers and
/// views can reach into them. Empty when there is nobody.
std::string MostPrivileged(const Driver& driver, const std::string& database, const StringSet& users);

/// Whether the owner isn't suspended. It asks anew: that may have happened since the request began.
bool IsActive(const std::string& owner_id);
/// At commit: lets the owner's accounts on the database log in, or no longer.
void SwitchUsers(const Driver& driver, const DatabaseCursor& database, bool on);

/// When these databases get another owner, with these accounts: nobody else keeps rights on them, nor the accounts
/// elsewhere. To be called before the rows change.
void HandOver(const Driver& driver, const StringSet& databases, const StringSet& accounts);
/// Whether the account was handed over, and has its old password since.
bool IsPassed(const std::string& server_id, const std::string& user);
/// For such an account that gets another one. With the old one its earlier owner could let himself in again, so the
/// same ends once more on those of the new owner's databases that the account reaches.
void EndHandOver(const Driver& driver, const DatabaseCursor& database, const std::string& user);

/// At commit: drops the database, and those of its owner's accounts that have no other. It is noted on disk; the row is
/// the caller's to delete.
void DropDatabase(const Driver& driver, const DatabaseCursor& database);

/// Forgets an account at commit if the server no longer has it by then: to be made after the driver's DropUser.
class jDropUserPassword : public axo_job::SafeJob {
 public:
  jDropUserPassword(Driver driver, std::string server_id, std::string user);

 protected:
  void onCommit() override;

 private:
  const Driver driver_;
  const std::string server_id_;
  const std::string user_;
};

/// The same for the users of a database that is dropped.
class jCheckAndDropUserPasswd : public axo_job::SafeJob {
 public:
  jCheckAndDropUserPasswd(Driver driver, std::string database, std::string server_id, StringSet users);

 protected:
  void onCommit() override;

 private:
  const Driver driver_;
  const std::string database_;
  const std::string server_id_;
  const StringSet users_;
};

}  // namespace tvopriv_action_database
