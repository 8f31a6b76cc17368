#pragma once
#include <web/php/php.h>

#include <string>

namespace php {

/// Makes one version the one that runs inside Apache, or the one of a user's pool. A change is: disable the old
/// version, enable the new one. Files are changed as jobs.
///
/// Enabling throws axo_err::Missed for a mode that the version doesn't serve, and the error "php", "same_version" for
/// the one in use; disabling "other_version" for any other.
class ModeChanger {
 public:
  /// `apache_pref` is the name of the files that load it into Apache, without their ending.
  ModeChanger(const std::string& version, const StringSet& modes, const std::string& apache_pref)
      : version(version), modes(modes), apache_pref(apache_pref) {}
  virtual ~ModeChanger() = default;

  virtual void DisableApache() const;
  virtual void EnableApache() const;
  /// These throw the error "php", "change_cgi": each site has its own version.
  virtual void DisableCGI(const UserCursor& user) const;
  virtual void EnableCGI(const UserCursor& user) const;
  /// His pool of this version is parked after either.
  virtual void DisableFPM(const UserCursor& user) const;
  virtual void EnableFPM(const UserCursor& user) const;

  /// After a change that was cut off: loads it into Apache if it is the chosen one, and else unloads it.
  void RepairApache() const;

  std::string Version() const { return version; }

 private:
  virtual void DoDisableApache() const;
  virtual void DoEnableApache() const;
  virtual void DoDisableFPM(const UserCursor& user) const;
  virtual void DoEnableFPM(const UserCursor& user) const;

  void CheckMode(const std::string& mode) const;
  void CheckVersionIsSame(const std::string& other) const;
  void CheckVersionDiffers(const std::string& other) const;

  std::string version;
  StringSet modes;
  std::string apache_pref;
};

}  // namespace php

namespace tvopriv_php_cgi_based {

/// For the module's constructor: "setapache", "setuserfpm" and what goes with them.
void MakeModeActions();

}  // namespace tvopriv_php_cgi_based
