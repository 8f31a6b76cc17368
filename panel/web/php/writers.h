#pragma once
#include <web/php/cgi_modules.h>
#include <web/php/config.h>
#include <web/php/php.h>

#include <string>

/// Changes of the settings of a version that has a CGI program.
///
/// Names and values are checked here (see IniValue in ini.h), whoever the caller is. Post has PHP test the changed
/// files and throws the error "php", "conf_check"; a failed request takes all of it back, and reloads nothing.
namespace php {

/// What both writers collect. A later call for a name takes the place of an earlier one.
class CgiBasedWriter : public PHPConfWriter {
 public:
  void SetParam(const std::string& name, const ParamValues& values) override;
  void DropParam(const std::string& name) override;

 protected:
  CgiBasedWriter(const std::string& version, bool trusted) : version(version), trusted_(trusted) {}

  /// The values to be set in one mode, as they are to be written.
  StringMap ValuesFor(const std::string& mode) const;
  void WillEnable(const std::string& name, const ExtensionDesc& extension);
  void WillDisable(const std::string& name, const ExtensionDesc& extension);
  /// Also all that need it, as far as they are enabled.
  void WillDisableDependents(const std::string& name, const Extensions& known);
  void RefuseConflicts(const std::string& name, const Extensions& known) const;

  std::string version;
  std::map<std::string, ParamValues> set_params;
  StringSet drop_params;
  Extensions enable_exts;
  Extensions disable_exts;

 private:
  bool trusted_;
};

/// For the server. `modes` has the php.ini of each mode, `duty` the modes that the version serves.
class CgiBasedRootWriter : public CgiBasedWriter {
 public:
  CgiBasedRootWriter(const std::string& version, const StringMap& modes, const StringSet& duty)
      : CgiBasedWriter(version, true), modes(modes), duty(duty) {}

  /// With all that it needs, and with all that needs it.
  void EnableExtension(const std::string& name, const ExtensionDesc& extension) override;
  void DisableExtension(const std::string& name, const ExtensionDesc& extension) override;
  /// These throw axo_err::Access.
  void InstallExtension(const std::string& name, const ExtensionDesc& extension) override;
  void UninstallExtension(const std::string& name, const ExtensionDesc& extension) override;
  void Post() override;

 protected:
  /// Writes the lines of the extensions, which each kind of version keeps in its own way.
  virtual void ProcessExtsOnPost(const CgiMainValues& main, const Extensions& known, const Extensions& enable,
                                 const Extensions& disable) = 0;
  /// The last step of Post.
  virtual void onPost() {}
  const Extensions& Known() const;

  StringMap modes;
  StringSet duty;

 private:
  bool PostMode(const std::string& mode, const CgiMainValues& main) const;
};

/// For a user: his .php.ini and his pool, active or parked. Extensions are only for the first.
class CgiBasedUserWriter : public CgiBasedWriter {
 public:
  CgiBasedUserWriter(const std::string& version, const StringSet& modes, const UserCursor& user,
                     const std::string& fpm_conf);

  /// One that every user begins with gets that value back.
  void DropParam(const std::string& name) override;
  /// Throw errors of the types "ext" and "ext_resume" for what only the administrator can switch.
  void EnableExtension(const std::string& name, const ExtensionDesc& extension) override;
  void DisableExtension(const std::string& name, const ExtensionDesc& extension) override;
  /// These throw axo_err::Access.
  void InstallExtension(const std::string& name, const ExtensionDesc& extension) override;
  void UninstallExtension(const std::string& name, const ExtensionDesc& extension) override;
  void Post() override;

 private:
  const Extensions& Known() const;
  /// Who has PHP by PHP-FPM alone gets the same for CGI: his sites may come to Apache one day.
  StringMap CgiValues() const { return ValuesFor(UserHasCgiRights(user_) ? "cgi" : "fpm"); }
  void TestCgi() const;
  void PostCgi() const;
  void PostFpm() const;

  StringSet modes_;
  UserCursor user_;
  std::string fpm_conf_;
};

/// Sets or removes a directive where it stands: in a php.ini, or in the folder `confd` beside it. One that stands
/// nowhere, or only in a linked file, which other modes share, comes into the panel's section of the php.ini.
struct INIDirWriter {
  void UpdateParam(const std::string& name, const std::string& value, bool drop) const;

  std::string ini;
  std::string confd;
};

}  // namespace php
