#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/private.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace common_functions {
namespace {

constexpr char PublicIpServices[] = "PublicIpServices";

TVO_MODULE(common_functions, "") {
  axo_cf::AddParam(PublicIpServices, "");
}

/// The packages that may bring each program; the first one that is installed tells the version.
std::map<std::string, StringVector> Packages() {
  std::map<std::string, StringVector> packages = {
      {"mysql_version", {"mysql-server", "mariadb-server", "MariaDB-server"}},
      {"perl_version", {"perl"}},
  };
  if (axo_env::IsDebianFamily(axo_env::GetOsType())) {
    packages["apache_version"] = {"apache2"};
    packages["php_version"] = {"php5-common", "php7.0-common", "php7.2-common", "php7.3-common", "php8.2-common"};
  } else if (axo_env::IsRedHatFamily(axo_env::GetOsType())) {
    packages["apache_version"] = {"httpd"};
    packages["php_version"] = {"php-common"};
  }
  return packages;
}

std::string Output(const std::vector<std::string>& program) {
  axo_proc::Execute run(program, axo_proc::Execute::OutPipe);
  return run.Str();
}

// All packages in one question: each costs the package manager as much as all of them.
StringMap FindVersions() {
  const auto wanted = Packages();
  std::vector<std::string> question = {"sbin/pkginfo.sh", "show"};
  for (const auto& [name, packages] : wanted) question.insert(question.end(), packages.begin(), packages.end());
  StringMap installed, versions;
  std::istringstream answer(Output(question));
  for (std::string line; std::getline(answer, line);) {
    const std::string package = str::GetWord(line, '\t');
    installed[package] = str::Trim(line);
  }
  for (const auto& [name, packages] : wanted)
    for (const auto& package : packages)
      if (const auto found = installed.find(package); found != installed.end()) {
        versions[name] = found->second;
        break;
      }
  versions["kernel_version"] = str::Trim(Output({"uname", "-r"}));
  std::erase_if(versions, [](const auto& item) { return item.second.empty(); });
  return versions;
}

// Changes whenever a package is installed, upgraded or removed.
long PackagesTime() {
  long time = 0;
  for (const char* database : {"/var/lib/dpkg/status", "/var/lib/rpm"})
    if (const axo_file::Info info(database, axo_file::IgnoreMissed); !info.IsMissed()) time += info.Time();
  return time;
}

}  // namespace

// Package managers take their time, and people open the page often.
void GetVersions(StringMap& versions) {
  static auto lock = new axo_thread::SafeLock;
  static auto known = new StringMap;
  static long known_time = 0;
  const long time = PackagesTime();
  {
    axo_thread::SafeSection section(*lock);
    if (time && time == known_time) {
      versions = *known;
      return;
    }
  }
  versions = FindVersions();
  axo_thread::SafeSection section(*lock);
  *known = versions;
  known_time = time;
}

std::string GetPublicIp() {
  StringVector urls;
  str::Split(axo_cf::GetParam(PublicIpServices), " ", urls);
  std::vector<std::ostringstream> answers(urls.size());
  try {
    axo_rpc::Multi multi;
    for (size_t i = 0; i < urls.size(); ++i)
      axo_rpc::HttpQuery().SetTimeout(5).SetMaxSize(4096).SetMulti(&multi).Get(urls[i], answers[i]);
    while (!multi.empty()) {
      const auto done = multi.Wait();
      const std::string answer = str::Trim(static_cast<std::ostringstream*>(done.out)->str());
      if (std::string ip = answer; test::Ip(ip)) return answer;
    }
  } catch (const std::exception& error) {
    AXO_LOG(tvopriv_helpers::logger, WARNING, "Failed to get public IP: %s", error.what());
  } catch (...) {
    AXO_LOG(tvopriv_helpers::logger, WARNING, "Failed to get public IP: unknown exception");
  }
  return {};
}

void FixPresetBackup() {
  const tvo_api::Fix fix("fix_preset_backup", true);
  if (!fix) return;
  tvo_db::GetCache()->Query("UPDATE preset SET backup='on'");
  tvo_db::GetCache()->ClearCache("preset");
}

}  // namespace common_functions

int axo_env::GetOSArchitecture() {
  return sizeof(void*);
}
