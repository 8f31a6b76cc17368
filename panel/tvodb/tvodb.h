#pragma once
#include <libaxo/axocrypto.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/crypted.h>

#include <memory>
#include <string>
#include <utility>

namespace tvo_api {
class Session;
}

/// The panel's own database: its users, presets and settings. Modules that use it name "tvodb" among their
/// dependencies; before that module is made all of this is an assertion.
namespace tvo_db {

class User;

axo_db::JobCache* GetCache();
/// How to reach it with a connection of one's own.
axo_db::ConnectionParams GetConnParams();
/// A condition with values in place of its "?" marks, to be put together with more SQL:
///
///   std::string own = tvo_db::Sql("users = ?", user->Id);
template <class... Args>
std::string Sql(const std::string& condition, const Args&... args) {
  return GetCache()->Sql(condition, args...);
}

// -- Settings of the installation, by name. An empty value removes the whole entry.

class Props : public axo_db::CustomTable {
 public:
  Props();
  /// Whether something changed.
  bool Set(const std::string& name, const std::string& value);

  axo_db::StringField Name;
  axo_db::StringField Value;
  axo_db::CryptedField CryptedValue;
  axo_db::TextField TextValue;
};

std::string GetProp(const std::string& name);
void SetProp(const std::string& name, const std::string& value);
/// A long text beside the value. It can be empty.
std::string GetTextProp(const std::string& name);
void SetTextProp(const std::string& name, const std::string& text);

/// Parameters are settings with a default; the one registered first holds.
void RegisterDbParam(const std::string& name, const std::string& value);
std::string GetDbParam(const std::string& name);
void SetDbParam(const std::string& name, const std::string& value);
bool FindDbOption(const std::string& name);
void SetDbOption(const std::string& name, bool on);

// -- Secrets. Columns of passwords are stored encrypted with the panel's key.

axo_crypto::RsaPrivateKey GetPrivateKey();
/// The plain text of a value that was read from such a column with SQL.
std::string Decode(const std::string& stored);
/// Encrypts a column of plain texts, once for each installation. The other column gets the same. The names are the
/// program's own, never a request's.
void UpdateToCryptoField(const std::string& table, const std::string& column, const std::string& backup_column);

// -- Helpers.

/// A random password of the characters that the administrator has chosen.
std::string GenPasswd(int length);

/// Whether a file has changed since the last time it was asked about, and whether an item is older than so many
/// minutes. A yes is remembered as up to date, so the caller must renew then what he keeps of it; `id` names the entry.
bool FileIsChanged(const std::string& path, std::string& id);
bool IsInvalid(const std::string& name, int minutes, std::string& id);

// For modules outside: nothing in this repository calls these.

/// The value as an SQL literal with its quotes.
std::string Escape(const std::string& value);
/// First and last second of a named period such as "lastweek", as seconds since the epoch.
std::pair<std::string, std::string> GetPeriodStamp(const std::string& period);
/// The same for the dates of a report's form; false when it has none.
bool GetSesReportStamp(const tvo_api::Session& ses, const std::string& prefix,
                       std::pair<std::string, std::string>& stamps);

}  // namespace tvo_db

namespace tvo_api {

/// A condition for queries: that the column names nobody who is hidden from the caller. For lists of which a page is
/// chosen by the query itself.
std::string IsSeenUser(const Session& ses, const std::string& column);
/// The user whom an administrator's request names in a parameter. Throws axo_err::Missed for one hidden from him, and
/// for a fellow administrator unless he is a super administrator: root would read and write in its own home for him.
std::shared_ptr<tvo_db::User> ChosenUser(const Session& ses, const std::string& param);
/// The same for one whom a request names otherwise, as by a file of his.
void RequireReachable(const Session& ses, const tvo_db::User& user);
/// The users that the caller may choose in a list's filter, by id or by name.
void GetUsersSelectForFilter(Session& ses, const std::string& field, bool by_id);
/// Has a page begin without an owner where it offers several, and returns whether it does: whoever forgets to choose would
/// give what he makes to the first customer, who could read it from then on. Programs are offered all as before.
bool AskForOwner(Session& ses, const std::string& field);
/// Makes a first user for an administrator who creates something that needs an owner, and returns its name. When that
/// fails he is sent to the form of a new user, with these parameters.
std::string UserCheckNotConfigured(Session& ses, const std::string& params);

}  // namespace tvo_api
