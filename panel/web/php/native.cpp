/*
 * Registers the PHP of the system's packages under the key php::Native. When the module loads, the
 * family of the operating system picks DebianPHP or RedhatPHP, whose constructor works out the
 * modes and their php.ini files from features and path settings. Register then hands the modes to
 * the CGI side, with an extension reader and a mode changer, and the object itself to the list of
 * PHP modules. Apart from that, a second module moves the lines of PDO's drivers to a file of
 * their own, and the version number is asked from the program and remembered.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <web/php/fpm.h>
#include <web/php/log.h>
#include <web/php/mode_changer.h>
#include <web/php/native.h>
#include <web/php/native_extensions.h>
#include <web/php/readers.h>
#include <web/php/report.h>
#include <web/php/user_env.h>

namespace tvopriv_php_native {
namespace {

using axo_cf::GetPath;
using php::logger;
using tvo_api::HasFeature;

void RegisterModule(const StringSet& modes, const std::string& confdir) {
  php::CgiMainValues main;
  main.bin_folder = "php-bin";
  main.wrapper_cgi = main.cgi_bin = GetPath("php-cgi");
  main.server_ini = GetPath("php_ini");
  main.ext_dir = GetPath("php_ext");
  main.confd_name = confdir;
  main.fpm_service = GetPath("fpm-service");
  php::SetServiceCommands(main);
  // "nativeconf" names the module's files for Apache. When it is empty, registering still works;
  // the error comes at the first attempt to load or unload the module.
  php::RegisterCgiModule(php::Native, main, std::make_shared<NativeExtensions>(main),
                         std::make_shared<php::ModeChanger>(php::Native, modes, GetPath("nativeconf")));
}

// The base knows just CGI. A subclass adds its modes in its constructor, before Register reads
// them, and each configuration object is built anew from these members.
class NativePHP : public php::PHPModule {
 public:
  std::shared_ptr<php::PHPConfig> GetRootPHPConfig() const override {
    return std::make_shared<php::PHPConfig>(std::make_shared<php::CgiBasedRootReader>(Name(), ini_paths, multi_mode_),
                                            std::make_shared<NativeRootWriter>(Name(), ini_paths, duty));
  }

  std::shared_ptr<php::PHPConfig> GetUserPHPConfig(const php::UserCursor& user) const override {
    // Empty when FPM has no php.ini of its own, which is the case for RedhatPHP even when it
    // serves FPM.
    const std::string fpm_ini = ini_paths.contains("fpm") ? ini_paths.at("fpm") : "";
    return std::make_shared<php::PHPConfig>(std::make_shared<php::CgiBasedUserReader>(Name(), duty, user, fpm_ini),
                                            std::make_shared<php::CgiBasedUserWriter>(Name(), duty, user, fpm_ini));
  }

  std::string Name() const override { return php::Native; }
  // Replaces what the caller's set held, rather than adding to it.
  void GetDuty(StringSet& modes) const override { modes = duty; }
  std::string GetVersion() const override { return GetNativePHPVersion(); }
  std::string GetDecoratedVersion() const override { return GetVersion() + " (native)"; }

 protected:
  explicit NativePHP(bool multi_mode) : multi_mode_(multi_mode) {}

  StringMap ini_paths{{"cgi", GetPath("php_cgi_ini")}};
  StringSet duty{"cgi"};

 private:
  bool multi_mode_;
};

/// Whether nginx can hand requests to PHP-FPM, and the path setting is there that tells of it.
bool HasFpm(const char* path) {
  return HasFeature("webmodule_load_nginx") && HasFeature("php_fcgi_nginxfpm") && !GetPath(path).empty();
}

/// Each mode has its own php.ini.
struct DebianPHP : NativePHP {
  DebianPHP() : NativePHP(true) {
    if (HasFeature("php_mod") && !GetPath("php_apache_ini").empty()) ini_paths["apache"] = GetPath("php_apache_ini");
    if (HasFpm("php_fpm_ini")) ini_paths["fpm"] = GetPath("php_fpm_ini");
    // Here a mode is served exactly when it has a php.ini, so the keys are the modes: with both
    // settings present, "apache", "cgi" and "fpm".
    for (const auto& [mode, ini] : ini_paths) duty.insert(mode);
  }
};

/// All modes read the same one.
struct RedhatPHP : NativePHP {
  // Adds to the modes alone; ini_paths keeps its single entry, "cgi".
  RedhatPHP() : NativePHP(false) {
    if (HasFeature("php_mod")) duty.insert("apache");
    if (HasFpm("fpm-pool.d")) duty.insert("fpm");
  }
};

void Register(const std::shared_ptr<NativePHP>& system, const std::string& confdir) {
  StringSet duty;
  system->GetDuty(duty);
  // Without this feature UserHasFpmRights refuses every user, and administrators can't call
  // "setuserfpm".
  if (duty.contains("fpm")) tvo_api::AddFeature("has_any_php_fpm");
  RegisterModule(duty, confdir);
  php::RegisterPHPModule(system);
}

/// Its set-up may have changed the values with which each user's PHP as CGI begins.
struct EventSetUp : tvo_api::Event {
  EventSetUp() : Event("feature.check", "php.native.set_up", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.Param("elid") == "panvera-pkg-php") php::MergeUserINIs(php::Native);
  }
};

TVO_MODULE(php_native, "php php_cgi_based") {
  // The module php adds this feature when the setting php_bin is there. It is named as a
  // dependency, so it has run by now.
  if (!HasFeature("php_load")) return;
  new EventSetUp;
  // Must come before either object is made, since NativePHP reads "php_cgi_ini" while it is
  // constructed. Without a setting of its own, CGI uses the common php.ini.
  axo_cf::SetPathDefault("php_cgi_ini", GetPath("php_ini"));
  if (axo_env::IsDebianFamily(axo_env::GetOsType())) {
    Register(std::make_shared<DebianPHP>(), "conf.d");
  } else if (axo_env::IsRedHatFamily(axo_env::GetOsType())) {
    Register(std::make_shared<RedhatPHP>(), "php.d");
  }
}

/// PDO's drivers must be loaded after the other extensions; earlier panels had all in one file.
void FixExtIniFiles() {
  const tvo_api::Fix fix("fix_TVO-23_change_ini_file_for_pdo", true);
  const std::string folder = GetPath("php_cfg"), source = axo_file::ConcatPath(folder, "panvera.ini");
  if (!fix || folder.empty() || !axo_file::Exists(source)) return;
  const auto line = misc_cf::INIFile::Get<misc_cf::MultiOption>(source, false);
  const auto later = misc_cf::INIFile::Get<misc_cf::MultiOption>(axo_file::ConcatPath(folder, "pdo_panvera.ini"), true);
  for (line->First(); !line->Eof(); line->Next()) {
    AXO_DEBUG(logger, "[%s]%s", line->name.Str().c_str(), line->value.Str().c_str());
    // "pdo_mysql.so" moves and "mysqli.so" stays. A value with a full path doesn't begin with
    // "pdo" and stays too.
    if (!line->value.Str().starts_with("pdo")) continue;
    // The copy is made before the deletion, because name and value are read from the very line
    // that goes.
    later->Set(line->name.Str(), line->value.Str());
    line->Delete();
  }
  // Reached also when no line had to be moved.
  tvo_api::InternalCall("web.restart");
}

TVO_MODULE(php_fix, "axo:services") {
  FixExtIniFiles();
}

std::string AskVersion() {
  const std::string program = GetPath("php_bin");
  if (program.empty()) throw axo_err::Missed("path", "php_bin");
  return php::AskVersion(program, "GetNativePHPVersion");
}

}  // namespace

// The answer is kept as long as the process runs, so an upgraded PHP shows its new number after
// the panel's restart.
std::string GetNativePHPVersion() {
  static const std::string version = AskVersion();  // asked again when that throws
  return version;
}

bool ValidOSVersion(const std::string& version) {
  // For a system "11.7" the major version is "11", so "11" fits and "11.7" does not.
  return version.empty() || version == str::CGetWord(axo_env::GetOsVersion(), '.');
}

}  // namespace tvopriv_php_native
