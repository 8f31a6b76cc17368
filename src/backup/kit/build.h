#pragma once
#include <libaxo/axoaccess.h>
#include <tvoapi/session.h>

#include <string>

/// The pages of backups and restores, and what the panel's build and that for virtual machines differ in there.
namespace backup_pages {

/// A file or folder of an item, as somebody has chosen it in a backup.
struct ChosenFile {
  std::string backup, item, path;
  bool is_dir = false;
};

struct Build {
  /// The program that saves and restores.
  std::string runner;
  /// What the names of its tasks begin with.
  std::string tasks;
  /// Whether it saves virtual machines: only administrators have to do with it, and there is no cluster.
  bool machines = false;
  /// Puts it back to where it was.
  void (*restore_file)(tvo_api::Session& ses, const ChosenFile& file) = nullptr;
};

/// Makes settings and folders, and lets the engine know its program. To be called once, before any page is made.
void Start(const Build& build);
const Build& GetBuild();
/// Where the program works unless an administrator has chosen another folder.
std::string DefaultTmpDir();
/// Once in the life of an installation: has all storages searched for backups, and makes the short forms of the known
/// ones anew.
void ConvertRecords();

// Each makes the functions of one source. `level` may see backups, and save and restore what is its own.

/// "backup.list", "backup.settings".
void MakeSettingPages();
/// "backup.plan.run", "backup.status", "backup.finish" and so on.
void MakeRunPages();
/// "backups".
void MakeListPages(axo_access::AccessMask level);
/// "backupdata".
void MakeDataPages(axo_access::AccessMask level);

/// Starts a backup by a plan.
void StartBackup(tvo_api::Session& ses, const std::string& plan, const StringVector& more = {});
/// Starts a restore from a backup. Throws EBackup("is_running") when there is one.
void StartRestore(tvo_api::Session& ses, const std::string& backup, StringVector params, const char* mode);

}  // namespace backup_pages
