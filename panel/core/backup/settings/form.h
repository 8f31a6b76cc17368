#pragma once
#include <storage/token.h>
#include <tvoapi/action_kinds.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

namespace backup2 {

/// "backup2.settings": where backups go, how many are kept and what is left out. Administrators choose for the server,
/// customers for a storage of their own.
class ActionBackupSettings : public tvo_api::FormAction {
 public:
  ActionBackupSettings();

  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void SetValues(tvo_api::Session& ses, const std::string& field, const std::string& value) const override;
};

/// What the caller has chosen by now. An administrator's choice is the panel's settings, a customer's stands in his
/// record.
struct Choice {
  /// Throws axo_err::Missed for a customer without a record.
  explicit Choice(const tvo_api::Session& ses);

  std::shared_ptr<tvo_db::User> user;  // none for an administrator
  BackupToken token;
  std::string size_limit;
  std::string count_limit;
};

/// In the panel's settings, where an empty number of backups would turn into the usual one.
constexpr char Unlimited[] = "0:0";

/// How much is kept. Who takes another server's folder over keeps all that lies there, unless he says otherwise.
constexpr const char* Limits[] = {"full_count", "daily_count", "size_limit"};

/// Whether the caller chooses the storage, its log-in and the archive password: customers do for their own, and super
/// administrators for the server's, which holds all passwords.
bool ChoosesStorage(const tvo_api::Session& ses);
/// "local" for "stype_local".
std::string GetStorageType(const std::string& word);
/// Suggests half of the free disk space, as long as backups have no place yet and are to stay on this server. Where
/// some lie already, nothing: they may need more.
void SetSizeLimit(tvo_api::Session& ses, const std::string& storage, const std::string& path);

/// Whether each line is a path that doesn't begin with a slash.
bool AreRelativePaths(const std::string& lines);

/// Makes sure that the nightly run is in the crontab, at a time at which it may work.
void ScheduleBackups();
/// Its command, by which the crontab knows it.
std::string BackupCommand();

/// Brings settings of older versions into their present form. For the start of the panel.
void MigrateSettings();

}  // namespace backup2
