#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/table.h>

#include <memory>
#include <string>

/// Where and how each account wants to be told: address, language, and what about. It lives in the panel's database,
/// and in the caller's transaction.
namespace tvo_api {

class Session;

/// The account's address, if it was confirmed.
std::string GetVerifiedEmail(const std::string& user);
/// The language in which to write to the account.
std::string GetNotifyLang(const std::string& user, const std::string& fallback);
/// The panel's address for links in mails.
std::string GetNotifyAxoUrl(const Session& ses);

namespace email_notify {

class UserParamTable : public axo_db::IdTable {
 public:
  UserParamTable();

  axo_db::StringField Name;
  axo_db::StringField Email;
  axo_db::StringField Confirm;  // the key that the account still has to bring back from its mail
  axo_db::BoolField RestorePasswd;
  axo_db::StringField Lang;
  axo_db::DateField ConfirmDismiss;
  axo_db::BoolField DnssecNotify;
};

/// The account's record, a new one if there is none yet.
std::shared_ptr<UserParamTable> GetCursor(const std::string& user);

// The first setter makes the account's record.
void SetEmail(const std::string& user, const std::string& email);
void SetConfirmKey(const std::string& user, const std::string& key);
void SetLang(const std::string& user, const std::string& lang);
void SetAllowRestorePasswd(const std::string& user, bool allow);
void SetDnssecNotify(const std::string& user, bool notify);

// An account without a record has empty texts and may nothing.
std::string GetEmail(const std::string& user);
std::string GetConfirmKey(const std::string& user);
std::string GetLang(const std::string& user);
bool CanRestorePasswd(const std::string& user);
bool CanDnssecNotify(const std::string& user);

/// Whether to ask the account to confirm its address. After a refusal it isn't asked for a month.
bool AllowShowConfirmEmail(const std::string& user);
void SetAllowShowConfirmEmail(const std::string& user, bool allow);

StringVector GetUsersByEmail(const std::string& email);

}  // namespace email_notify
}  // namespace tvo_api
