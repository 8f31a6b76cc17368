#pragma once
#include <libaxo/axoaccess.h>

#include <string>

/// The older backup system: plans that save accounts, sites, mail, databases and files, its lists and its restores.
namespace axo_backup {

struct InitInfo {
  /// What the setting "BackupBalancer" is when nobody has set it.
  std::string balancer;
  /// Without it, folders of this server are no storages, and those that are set up go.
  bool local_storage = true;
  /// Whether the server's own files can be saved.
  bool need_type_files = false;
  /// The lowest level that sees backups, and makes and restores its own.
  int level = 30;
};

/// Makes its functions and settings. To be called by a module's constructor; only the first call does anything.
void Init(const InitInfo& info);

/// What Init was told.
class BackupInit {
 public:
  void Init(const InitInfo& info);

  /// All levels from the lowest one.
  axo_access::AccessMask MinLevel() const { return ~0u << info_.level; }
  bool NeedTypeFiles() const { return info_.need_type_files; }

 private:
  void RegisterStorages() const;
  void RemoveAllLocalStorages() const;
  void AllocateActions() const;

  InitInfo info_;
};

BackupInit& GetBackupInit();

}  // namespace axo_backup
