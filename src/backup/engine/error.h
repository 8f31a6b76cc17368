#pragma once
#include <libaxo/axoerr.h>

#include <string>

namespace backup_engine {

/// Whatever goes wrong with a backup itself. The object names the message, the value what it is about.
class EBackup : public axo_err::Error {
 public:
  explicit EBackup(const std::string& object) : Error("backup", object) {}
  EBackup(const std::string& object, const std::string& value) : Error("backup", object, value) {}
};

/// There is no such backup, or nothing that describes it.
class ENoBackupInfoFile : public EBackup {
 public:
  explicit ENoBackupInfoFile(const std::string& path) : EBackup("no_info_file", path) {}
};

}  // namespace backup_engine
