#pragma once
#include <libaxo/axotypes.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// The versions of PHP on this server, and who may run it how. A version is named by its key: "native" is the system's
/// own. It serves some of the modes "cgi" (FastCGI under Apache too), "apache" (the module) and "fpm".
///
/// Modules that ask for versions name "php" among their dependencies. An unknown key throws axo_err::Missed.
namespace php {

class PHPConfig;  // config.h

using UserCursor = std::shared_ptr<tvo_db::User>;

/// The key of the system's own PHP.
inline constexpr char Native[] = "native";

/// One version of PHP.
class PHPModule {
 public:
  virtual ~PHPModule() = default;
  /// Its settings and extensions for the whole server, and for one user; for one request.
  virtual std::shared_ptr<PHPConfig> GetRootPHPConfig() const = 0;
  virtual std::shared_ptr<PHPConfig> GetUserPHPConfig(const UserCursor& user) const = 0;
  /// The key.
  virtual std::string Name() const = 0;
  /// Replaces the set by the modes that it serves.
  virtual void GetDuty(StringSet& duty) const = 0;
  /// "8.2.7", and as people read it: "8.2.7 (native)".
  virtual std::string GetVersion() const = 0;
  virtual std::string GetDecoratedVersion() const = 0;
};

/// An assertion that the module "php" stands.
void CheckModules();
/// For a module's constructor. Throws axo_err::Exists when the key is taken.
void RegisterPHPModule(const std::shared_ptr<PHPModule>& module);

/// The keys of all versions. No program is started for this.
StringSet GetPHPVersionKeys();
/// Sets the entry of each version's key to its text for people. Other entries stay.
void GetPHPVersions(StringMap& versions);

// -- What the PHPModule of that key says.

std::shared_ptr<PHPConfig> GetRootPHPConfig(const std::string& version);
std::shared_ptr<PHPConfig> GetUserPHPConfig(const std::string& version, const UserCursor& user);
void GetDutyByVersion(const std::string& version, StringSet& duty);
std::string GetVersionNumber(const std::string& version);
std::string GetVersionRepr(const std::string& version);

// -- Which version is chosen. These only keep the choice.

/// The one that runs inside Apache, for all sites.
std::string GetApacheVersion();
void SetApacheVersion(const std::string& version);
/// The one that a user's pool is to run; the first is empty when nobody has chosen.
std::string GetRealUserFPMVersion(const UserCursor& user);
std::string GetUserFPMVersion(const UserCursor& user);
/// The one that his pool runs. It differs while a form that chooses another is being saved.
std::string GetCurrentUserFPMVersion(const UserCursor& user);
/// Sets both.
void SetUserFPMVersion(const UserCursor& user, const std::string& version);

// -- Whether the server has that mode, and the user the right to it. CGI stands for FastCGI under Apache too.

bool UserHasCgiRights(const UserCursor& user);
bool UserHasFpmRights(const UserCursor& user);
bool UserHasLsApiRights(const UserCursor& user);

/// The modes of sites that a user can be given the right to: "php_mode_mod" and so on.
const StringVector& GetPhpLimits();

/// Whether the system's PHP is set up. The feature "php_load" says the same.
bool HasPHP();
bool IsCloudLinux();

}  // namespace php
