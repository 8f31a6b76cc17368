#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <memory>
#include <string>

/// The programs, files and service of each version of PHP, under the keys of php.h. Modules that use this name
/// "php_cgi_based" among their dependencies. An unknown key throws axo_err::Missed.
namespace php {

class ExtensionReader;
class ModeChanger;

struct CgiMainValues {
  std::string bin_folder;   // of a user's wrapper and php.ini, in his home and below DefaultHomeDir
  std::string wrapper_cgi;  // the program that the wrapper starts
  std::string cgi_bin;      // the program that is asked for settings and extensions
  std::string server_ini;
  std::string ext_dir;     // the libraries of extensions
  std::string confd_name;  // the folder of further .ini files beside server_ini

  // PHP-FPM. The commands are lines of the shell.
  std::string reload_cmd;
  std::string restart_cmd;
  std::string stop_cmd;
  std::string fpm_service;
  std::string enable_cmd;  // at the system's start; without these two, "services.enable" and "services.disable" do it
  std::string disable_cmd;

  StringMap extra;  // "lsphp_handler_name"
};

struct CgiModuleDesc : CgiMainValues {
  std::shared_ptr<ExtensionReader> ext_reader;
  std::shared_ptr<ModeChanger> mode_changer;
};

using CGIModules = std::map<std::string, CgiModuleDesc>;

/// All versions. Made by the module "php_cgi_based", filled while modules load, and only read afterwards.
extern CGIModules* cgi_modules;
/// An assertion that they are there.
void CheckModule();

/// For a module's constructor. Throws axo_err::Exists when the key is taken.
void RegisterCgiModule(const std::string& version, const CgiMainValues& values,
                       const std::shared_ptr<ExtensionReader>& ext_reader,
                       const std::shared_ptr<ModeChanger>& mode_changer);

CgiMainValues GetCgiMainValues(const std::string& version);
/// Throws axo_err::Missed for a version that has none.
std::shared_ptr<ExtensionReader> GetExtensionReader(const std::string& version);
std::shared_ptr<ModeChanger> GetModeChanger(const std::string& version);

/// Whether Apache runs PHP as a module, and the panel knows where to choose which.
bool NativePhpEnabled();

/// Runs sbin/pkginfo.sh; true when it succeeded. Both words go to the shell as they are: the caller quotes them.
bool PkgInfo(const std::string& operation, const std::string& argument, std::string& output);

}  // namespace php
