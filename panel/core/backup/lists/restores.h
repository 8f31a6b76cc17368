#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <string>

/// Restores run in the background: pages start them, and show what they work on.
namespace tvopriv_action_backup2 {

/// A run of the restore program. Its report is for the one who started it.
struct Restore {
  std::string id;                // of two with the same one the second would be dropped
  std::string user;              // whose backup it is
  StringVector what;             // "--date" or "--files", with its value
  std::string password = {};     // of the archive, in Base64, if it isn't the storage's present one
  StringVector more = {};        // further arguments
  std::string type = "restore";  // or "import"
};

/// Begins when the request has succeeded. Throws axo_err::Exists("restore") while the same one waits or runs, and
/// axo_err::Value for an argument that would become several.
void StartRestore(const tvo_api::Session& ses, const Restore& restore);
bool IsRestoring(const std::string& id);
/// Whether all of some user is being restored or imported.
bool IsAnyoneRestoring();

// Whose a customer's backup can become.

/// Whether that is a customer for whom the caller may act.
bool IsCustomer(const tvo_api::Session& ses, const std::string& name);
/// Throws unless an account of that name, which stands in the field `field`, can be made.
void CheckNewName(const std::string& field, std::string& name);

/// Whether the caller has backups at all.
bool HasLocalDir(const tvo_api::Authen& who);

/// "restore" of a page that shows what is in one of the caller's own backups.
class ActionRestore : public tvo_api::Action {
 public:
  explicit ActionRestore(const Action* list) : Action("restore", list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return HasLocalDir(who); }
  void Execute(tvo_api::Session& ses) const override;
};

/// Restores the rows `elids` of the place `plid` in one of the caller's own backups. `password` as in Restore.
void RestoreUserData(const tvo_api::Session& ses, const std::string& plid, const std::string& elids,
                     const std::string& password = {});
/// Adds the paths that such restores of the caller are to bring back.
void GetRestoreList(const tvo_api::Session& ses, StringSet& paths);
std::string GetRestoreListDir(const tvo_api::Session& ses);

}  // namespace tvopriv_action_backup2
