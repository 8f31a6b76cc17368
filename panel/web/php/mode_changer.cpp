/*
 * Moves one PHP version into or out of Apache, or a user's pool. The public methods compare with
 * the recorded version and then call a private virtual method that does the work; the enabling
 * ones record the new version at the end. Because disabling checks the very record that enabling
 * overwrites, callers must disable the old version first. ModuleFiles works out Apache's paths for
 * the operating system and creates the jobs that link, remove or empty the files there.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <web/php/fpm.h>
#include <web/php/log.h>
#include <web/php/mode_changer.h>
#include <web/web_server.h>

namespace php {
namespace {

using axo_file::ConcatPath;

// Throws for an unset folder, naming the setting, so that no path is built without one.
std::string ModuleFolder(const std::string& setting) {
  const std::string folder = axo_cf::GetPath(setting);
  if (folder.empty()) throw axo_err::Missed("confpath", setting);
  return folder;
}

/// Where a version's files for Apache are kept, and where Apache loads them from; without their endings.
struct ModuleFiles {
  ModuleFiles(const std::string& version, const std::string& name) {
    if (name.empty()) throw axo_err::Missed("apache_pref", "");
    available = ConcatPath(ModuleFolder("available_mod_dir"), name);
    // On Red Hat a version other than the native one gets "10-" before its name: "mod_php82" is
    // loaded as "10-mod_php82". On Debian the name is the same in both folders.
    enabled = ConcatPath(ModuleFolder("enabled_mod_dir"), debian || version == Native ? name : "10-" + name);
    // After this check, "not debian" can be read as "Red Hat" in the methods that use these paths.
    if (!debian && !axo_env::IsRedHatFamily(axo_env::GetOsType())) throw axo_err::Error("unknown_os");
  }

  // The target is checked before the job is made, so Apache's folder doesn't get a link that leads
  // nowhere.
  void Link(const std::string& ending) const {
    const std::string target = available + ending, link = enabled + ending;
    if (!axo_file::Exists(target)) throw axo_err::Missed("file", target);
    AXO_DEBUG(logger, "Creating apache mod symlink '%s' -> '%s'", link.c_str(), target.c_str());
    new axo_job::SymLink(target, link);
  }

  void Unlink(const std::string& ending) const {
    AXO_DEBUG(logger, "Removind apache mod symlink '%s'", (enabled + ending).c_str());
    new axo_job::RemoveFile(enabled + ending);
  }

  /// For a file of a package: an upgrade would bring a missing one back.
  void Empty(const std::string& ending) const {
    const std::string kept = available + ending, file = enabled + ending;
    const axo_file::Info info(file, axo_file::NoFollow | axo_file::IgnoreMissed);
    if (info.IsMissed()) return;
    // The link stems from an earlier enabling, and its target is the kept copy. So there is
    // nothing to save, and an empty file takes the link's place.
    if (info.IsLink()) {
      AXO_DEBUG(logger, "Removind apache mod symlink '%s' and create empty file", file.c_str());
      new axo_job::CreateFile(file, "");
      return;
    }
    // The copy is made just once. At a second disabling the file is already empty, and copying it
    // again would overwrite the kept configuration with nothing.
    if (!axo_file::Exists(kept)) {
      AXO_DEBUG(logger, "Move apache mod conffile to base dir '%s' -> '%s'", file.c_str(), kept.c_str());
      new axo_job::CopyFile(file, kept);
    }
    AXO_DEBUG(logger, "Zero apache mod config '%s'", file.c_str());
    // The emptied file keeps the attributes of the one it replaces.
    const axo_file::Attrs same = info.GetAttrs();
    new axo_job::CreateFile(file, "", &same);
  }

  // Set before the constructor's body runs, which already needs it for the paths.
  const bool debian = axo_env::IsDebianFamily(axo_env::GetOsType());
  std::string available, enabled;
};

}  // namespace

void ModeChanger::CheckMode(const std::string& mode) const {
  if (!modes.contains(mode)) throw axo_err::Missed("duty", mode);
}

void ModeChanger::CheckVersionIsSame(const std::string& other) const {
  if (other != version) throw axo_err::Error("php", "other_version", other);
}

void ModeChanger::CheckVersionDiffers(const std::string& other) const {
  if (other == version) throw axo_err::Error("php", "same_version", other);
}

// The version is recorded last. When a check, a missing file or the configuration test throws, the
// record still names the old one.
void ModeChanger::EnableApache() const {
  AXO_DEBUG(logger, "Enabling Apache module for version '%s'", version.c_str());
  CheckMode("apache");
  CheckVersionDiffers(GetApacheVersion());
  DoEnableApache();
  SetApacheVersion(version);
}

void ModeChanger::DisableApache() const {
  AXO_DEBUG(logger, "Disabling Apache module for version '%s'", version.c_str());
  if (!modes.contains("apache"))
    AXO_LOG(logger, WARNING, "Can't disable apache for version %s. Skip disabling", version.c_str());
  CheckVersionIsSame(GetApacheVersion());
  DoDisableApache();
}

// Calls the inner methods directly: the checks of EnableApache and DisableApache would throw on
// the mixed state that a cut-off change leaves behind. A version that doesn't serve Apache is
// passed over.
void ModeChanger::RepairApache() const {
  if (modes.contains("apache")) version == GetApacheVersion() ? DoEnableApache() : DoDisableApache();
}

void ModeChanger::EnableCGI(const UserCursor&) const {
  throw axo_err::Error("php", "change_cgi");
}

// Goes through the virtual EnableCGI, so a subclass that overrides that one changes the outcome
// here as well.
void ModeChanger::DisableCGI(const UserCursor& user) const {
  EnableCGI(user);
}

// A user with no recorded version counts as one on the native version, so enabling that for him
// throws "same_version".
void ModeChanger::EnableFPM(const UserCursor& user) const {
  AXO_DEBUG(logger, "Enabling PHP-FPM for version '%s'", version.c_str());
  CheckMode("fpm");
  CheckVersionDiffers(GetCurrentUserFPMVersion(user));
  DoEnableFPM(user);
  SetUserFPMVersion(user, version);
}

void ModeChanger::DisableFPM(const UserCursor& user) const {
  AXO_DEBUG(logger, "Disabling PHP-FPM for version '%s'", version.c_str());
  if (!modes.contains("fpm"))
    AXO_LOG(logger, WARNING, "Can't disable FPM for version %s. Skip disabling", version.c_str());
  CheckVersionIsSame(GetCurrentUserFPMVersion(user));
  DoDisableFPM(user);
}

void ModeChanger::DoEnableApache() const {
  const ModuleFiles files(version, apache_pref);
  web::LockConfig();
  if (files.debian) files.Link(".load");
  // Debian splits a module into ".load", which must exist, and ".conf", which may be missing. On
  // Red Hat ".conf" is the one file, and Link throws without it.
  if (!files.debian || axo_file::Exists(files.available + ".conf")) files.Link(".conf");
  tvo_api::InternalCall("web.configtest", "server=apache");
}

void ModeChanger::DoDisableApache() const {
  const ModuleFiles files(version, apache_pref);
  web::LockConfig();
  // On Red Hat the native file is emptied in place; the files of other versions are links and can
  // simply be removed.
  if (!files.debian && version == Native) return files.Empty(".conf");
  files.Unlink(".conf");
  if (files.debian) files.Unlink(".load");
}

void ModeChanger::DoEnableFPM(const UserCursor& user) const {
  AXO_LOG(logger, TRACE, "%s new fpm version = '%s'", __func__, version.c_str());
  // Called for its effect and not for a result; the pool stays parked until ActivateFpmPool is
  // called.
  GetUserFPMPath(user, version);
}

void ModeChanger::DoDisableFPM(const UserCursor& user) const {
  AXO_LOG(logger, TRACE, "%s fpm version = '%s'", __func__, version.c_str());
  ParkFpmPool(user, version);
}

}  // namespace php
