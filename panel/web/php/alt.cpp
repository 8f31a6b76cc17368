#include <core/feature/catalog/catalog.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <web/php/alt.h>
#include <web/php/fpm.h>
#include <web/php/log.h>
#include <web/php/mode_changer.h>
#include <web/php/readers.h>
#include <web/php/report.h>
#include <web/php/version_events.h>

#include <mutex>

namespace tvopriv_php_alt {
namespace {

using php::logger;
using tvo_api::AddFeature;
using tvo_api::HasFeature;

constexpr char Upgraded[] = "AltPhpFpmUpgraded";

bool IsInstalled(const std::string& package) {
  return tvo_features::GetPackageInfo(package).state == tvo_features::Installed;
}

void CheckAddFpmUpgradeLongtask(const std::string& package) {
  if (axo_cf::FindOption(Upgraded)) return;
  axo_task::LongTask("sbin/pkgupgrade.sh", package, "feature")
      .SetParams({package, "panvera", "fpm.autostart.fix"})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

void DescribeService(const std::string& version, php::CgiMainValues& main) {
  main.fpm_service = str::Replace(version, "tvo-php", "php-fpm");
  php::SetServiceCommands(main);
  if (axo_env::IsRedHatFamily(axo_env::GetOsType()) || !axo_env::IsSystemdOS()) return;
  main.enable_cmd = "systemctl enable " + axo_proc::Escape(main.fpm_service);
  main.disable_cmd = "systemctl disable " + axo_proc::Escape(main.fpm_service);
}

class AltPHP : public php::PHPModule {
 public:
  AltPHP(const std::string& name, const std::string& package, const std::string& program, const std::string& ini)
      : name_(name), program_(program) {
    AXO_DEBUG(logger, "Register AltPHP module '%s'", name.c_str());
    php::CgiMainValues main;
    main.bin_folder = "php-bin-" + name;
    main.wrapper_cgi = main.cgi_bin = program;
    main.server_ini = ini;
    main.confd_name = "php.d";

    if (IsInstalled(package + "_mod_apache")) duty_.insert("apache");
    if (HasFeature("webmodule_load_nginx") && IsInstalled(package + "_fpm")) {
      duty_.insert("fpm");
      AddFeature("has_any_php_fpm");
      DescribeService(name, main);
      CheckAddFpmUpgradeLongtask(name + "-fpm");
    }
    for (const auto& mode : duty_) ini_paths_[mode] = ini;
    php::RegisterCgiModule(name, main, std::make_shared<AltExtensions>(main),
                           std::make_shared<php::ModeChanger>(name, duty_, name.substr(name.find('-') + 1)));
  }

  std::shared_ptr<php::PHPConfig> GetRootPHPConfig() const override {
    return std::make_shared<php::PHPConfig>(std::make_shared<php::CgiBasedRootReader>(name_, ini_paths_, false),
                                            std::make_shared<AltRootWriter>(name_, ini_paths_, duty_));
  }

  std::shared_ptr<php::PHPConfig> GetUserPHPConfig(const php::UserCursor& user) const override {
    return std::make_shared<php::PHPConfig>(std::make_shared<php::CgiBasedUserReader>(name_, duty_, user, ""),
                                            std::make_shared<php::CgiBasedUserWriter>(name_, duty_, user, ""));
  }

  std::string Name() const override { return name_; }
  void GetDuty(StringSet& duty) const override { duty = duty_; }
  std::string GetVersion() const override { return GetAltPHPVersion(program_); }
  std::string GetDecoratedVersion() const override { return GetVersion() + " (alt)"; }

 private:
  std::string name_;
  std::string program_;
  StringMap ini_paths_;
  StringSet duty_{"cgi"};
};

/// What is found becomes a setting, where an administrator can name another program. Empty when there is none.
std::string FindProgram(const std::string& version) {
  const std::string setting = version + "_cgi-bin";
  if (const std::string known = axo_cf::GetPath(setting); !known.empty()) return known;
  std::string files;
  if (!php::PkgInfo("content", axo_proc::Escape(version), files)) return {};
  while (!files.empty()) {
    const std::string file = str::GetWord(files, '\n');
    if (!file.ends_with("/bin/php-cgi")) continue;
    axo_cf::SetPath(setting, file);
    return file;
  }
  AXO_LOG(logger, WARNING, "Failed to determine php-bin path (path %s) for '%s' package. Skip registering",
          setting.c_str(), version.c_str());
  return {};
}

std::string FindIni(const std::string& version, const std::string& program) {
  const std::string setting = version + "_ini";
  if (axo_cf::GetPath(setting).empty())
    axo_cf::SetPath(setting, axo_file::ConcatPath(str::CGetWord(program, "bin/"), "etc/php.ini"));
  return axo_cf::GetPath(setting);
}

void Register(const tvo_features::PackageInfo& package) {
  const std::string& version = package.sysname;
  AXO_DEBUG(logger, "AltPHP package found name '%s', sysname '%s', dispname '%s', version '%s'", package.name.c_str(),
            version.c_str(), package.dispname.c_str(), package.sysversion.c_str());
  const std::string program = FindProgram(version);
  if (program.empty()) return;
  if (!axo_file::Exists(program)) {
    AXO_LOG(logger, WARNING, "php-bin file (%s) for '%s' package is missed. Skip registering", program.c_str(),
            version.c_str());
    return;
  }
  const std::string ini = FindIni(version, program);
  if (!axo_file::Exists(ini)) {
    AXO_LOG(logger, WARNING, "Main ini file (%s) for '%s' package is missed. Skip registering", ini.c_str(),
            version.c_str());
    return;
  }
  php::RegisterPHPModule(std::make_shared<AltPHP>(version, package.name, program, ini));
}

// After the system's PHP, which may be the one that has PHP-FPM.
TVO_MODULE(php_alt, "php php_cgi_based php_native") {
  if (!HasFeature("php_load") || php::IsCloudLinux()) return;
  AddFeature("altphp");
  AddFeature("web_alt_version");
  tvo_features::PackageList packages;
  tvo_features::GetFeatureGroupPackagesList(tvo_features::GetFeaturesXml(), "altphp", packages);

  MakeFeatureChecks();
  for (const char* form : {"preset.edit", "user.edit", "reseller.edit"}) {
    new tvo_api::PhpCgiLimitFillEvent(form, "limit_php_cgi_version");
    new tvo_api::PhpFpmLimitFillEvent(form);
  }
  new tvo_api::PhpCgiLimitFillEvent("webdomain.edit", "php_cgi_version");

  for (const auto& package : packages)
    if (package.state == tvo_features::Installed && package.primary) Register(package);
  if (HasFeature("has_any_php_fpm")) {
    AddFeature("alt_php_fpm");
    tvo_api::task::Schedule(axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/phpmasters.sh --tidy"), "* * * * *",
                            "Panvera PHP-FPM cleaning task");
  }
  if (!axo_cf::FindOption(Upgraded)) axo_cf::SetOption(Upgraded, true);
}

}  // namespace

std::string GetAltPHPVersion(const std::string& program) {
  static std::mutex mutex;
  static StringMap known;
  if (const std::lock_guard lock(mutex); known.contains(program)) return known.at(program);
  const std::string version = php::AskVersion(program, __func__);
  const std::lock_guard lock(mutex);
  return known[program] = version;
}

std::string FeatureToVersion(std::string feature) {
  str::GetWord(feature, "altphp");
  const std::string version = "tvo-php" + feature;
  return !feature.empty() && php::GetPHPVersionKeys().contains(version) ? version : "";
}

}  // namespace tvopriv_php_alt
