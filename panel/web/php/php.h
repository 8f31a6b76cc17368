#pragma once
#include <libaxo/axotypes.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// The versions of PHP on this server, and who may run it how. A version is named by its key: "native" is the system's
/// own. Modules that ask for versions name "php" among their dependencies.
namespace php {

/// One version of PHP.
class PHPModule {
 public:
  virtual ~PHPModule() = default;
  /// The key.
  virtual std::string Name() const = 0;
  /// As people read it: "8.2.7 (native)".
  virtual std::string GetDecoratedVersion() const = 0;
};

/// For a module's constructor. Throws axo_err::Exists when the key is taken.
void RegisterPHPModule(const std::shared_ptr<PHPModule>& module);

/// Sets the entry of each version's key to its text for people. Other entries stay.
void GetPHPVersions(StringMap& versions);
/// That text of one version. Throws axo_err::Missed.
std::string GetVersionRepr(const std::string& version);
/// The version that runs inside Apache, for all sites.
std::string GetApacheVersion();

/// Whether the server has that mode, and the user the right to it.
bool UserHasFpmRights(const std::shared_ptr<tvo_db::User>& user);
bool UserHasLsApiRights(const std::shared_ptr<tvo_db::User>& user);

}  // namespace php
