#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axoregex.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <optional>

namespace axo_env {
namespace {

axo_log::Module logger("libaxo", "core");

const char kRedHatRelease[] = "/etc/redhat-release";
const char kContainerCounters[] = "/proc/user_beancounters";

// What was found out about the system. Everything is read and found under the lock.
struct OsInfo {
  axo_thread::SafeLock lock;
  OsTypeEnum type = Unknown;
  std::string version;
  std::string architecture;
  std::optional<bool> container;
};

OsInfo& Known() {
  static OsInfo& info = *new OsInfo;  // never destroyed: threads may still ask while the process ends
  return info;
}

std::string OsName(OsTypeEnum type) {
  switch (type) {
    case FreeBSD:
      return "FreeBSD";
    case SunOS:
      return "SunOS";
    case MacOS:
      return "MacOS";
    case Gentoo:
      return "Gentoo";
    case RedHat:
      return "RedHat";
    case CentOS:
      return "CentOS";
    case CloudLinux:
      return "CloudLinux";
    case VirtuozzoLinux:
      return "VirtuozzoLinux";
    case Debian:
      return "Debian";
    case Ubuntu:
      return "Ubuntu";
    case Windows:
      return "Windows";
    case Fedora:
    case Unknown:
      return "";
  }
  return "";
}

// The distribution that a release text names at its start.
OsTypeEnum RedHatKind(const std::string& release) {
  static const struct {
    const char* start;
    OsTypeEnum type;
  } kinds[] = {{"Fedora release", Fedora},       {"CentOS release", CentOS},
               {"CentOS Linux release", CentOS}, {"Scientific Linux release", CentOS},
               {"CloudLinux", CloudLinux},       {"Virtuozzo Linux release", VirtuozzoLinux}};
  for (const auto& kind : kinds) {
    if (str::StartsWith(release, kind.start)) return kind.type;
  }
  return RedHat;
}

void DetectType(OsTypeEnum& type) {
  // The family is stored first, and stays when the closer look fails.
  if (axo_file::Exists(kRedHatRelease)) {
    type = RedHat;
    type = RedHatKind(axo_file::Read(kRedHatRelease));
  } else if (axo_file::Exists("/etc/debian_version")) {
    type = Debian;
    const std::string release = "/etc/lsb-release";
    if (axo_file::Exists(release) && axo_file::Read(release).find("Ubuntu") != std::string::npos) type = Ubuntu;
  } else if (axo_file::Exists("/etc/gentoo-release")) {
    type = Gentoo;
  }
  AXO_LOG(logger, EXTINFO, "Detected OS: %s", OsName(type).c_str());
}

std::string DebianVersion() {
  std::string text = axo_file::ReadE("/etc/debian_version");
  if (str::EndsWith(text, "\n")) text.pop_back();
  std::string major = str::GetWord(text, '.');
  std::string minor = str::GetWord(text, '.');
  if (minor.empty()) minor = "0";
  if (!major.empty() && test::Numeric(major) && test::Numeric(minor)) return major + "." + minor;

  // A system under development has a code name there; the greeting may still tell a number.
  std::string greeting = axo_file::ReadE("/etc/issue");
  for (;;) {
    const std::string word = str::GetWord(greeting);
    std::string first = word.substr(0, 1);
    if (word.empty() || test::Numeric(first)) return word;
  }
}

}  // namespace

void SetEnv(const std::string& name, const std::string& value) {
  if (setenv(name.c_str(), value.c_str(), 1) != 0) throw axo_err::System("setenv", errno);
}

void DropEnv(const std::string& name) {
  if (unsetenv(name.c_str()) != 0) throw axo_err::System("unsetenv", errno);
}

std::string GetEnv(const std::string& name) {
  const char* value = getenv(name.c_str());
  return value ? value : "";
}

void GetAllEnvs(StringMap& envs) {
  for (char** entry = environ; entry && *entry; ++entry) {
    std::string value = *entry;
    const std::string name = str::GetWord(value, '=');
    if (!name.empty()) envs.emplace(name, value);
  }
}

OsTypeEnum GetOsType() {
  OsInfo& known = Known();
  axo_thread::SafeSection section(known.lock);
  if (known.type == Unknown) DetectType(known.type);
  return known.type;
}

std::string GetOsVersion() {
  OsInfo& known = Known();
  axo_thread::SafeSection section(known.lock);
  if (!known.version.empty()) return known.version;
  const OsTypeEnum type = GetOsType();
  if (IsRedHatFamily(type)) {
    known.version = axo_proc::Execute({"rpm", "-q", "--qf", "%{version}.%{release}", "-f", kRedHatRelease}, 0).Str();
  } else if (IsDebianFamily(type)) {
    known.version = DebianVersion();
  }
  return known.version;
}

std::string GetOs() {
  return str::Append(OsName(GetOsType()), GetOsVersion(), " ");
}

std::string GetOsArch() {
  OsInfo& known = Known();
  axo_thread::SafeSection section(known.lock);
  if (known.architecture.empty()) {
    utsname system{};
    uname(&system);
    known.architecture = system.machine;
  }
  return known.architecture;
}

bool IsOpenVZChild() {
  OsInfo& known = Known();
  axo_thread::SafeSection section(known.lock);
  if (!known.container) {
    // Only the host lists the counters of container 0.
    known.container = axo_file::Exists(kContainerCounters) &&
                      !axo_regex::RegExMatch(axo_file::Read(kContainerCounters), axo_regex::RegEx("\n *0:", 0));
  }
  return *known.container;
}

std::string GetRepoFile() {
  const std::string apt = "/etc/apt/sources.list.d/veltrano.list", yum = "/etc/yum.repos.d/veltrano.repo";
  const OsTypeEnum type = GetOsType();
  if (IsDebianFamily(type)) return apt;
  if (IsRedHatFamily(type)) return yum;
  for (const auto& path : {apt, yum}) {
    if (axo_file::Exists(axo_file::SplitPath(path).first)) return path;
  }
  return "";
}

}  // namespace axo_env
