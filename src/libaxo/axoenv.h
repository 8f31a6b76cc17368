#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// The process environment, and which operating system the server runs. Facts about the system are found once and kept.
namespace axo_env {

/// Replaces or removes a variable. Both throw axo_err::System. Programs change their environment before they start
/// threads.
void SetEnv(const std::string& name, const std::string& value);
void DropEnv(const std::string& name);

/// The variable's value, empty when it is not set.
std::string GetEnv(const std::string& name);

/// Adds every variable to the map; names that it holds already keep their value.
void GetAllEnvs(StringMap& envs);

/// Codes of operating systems, in families.
enum OsTypeEnum {
  Unknown = 0,
  FreeBSD = 0x10001,
  SunOS = 0x10101,
  MacOS = 0x10201,
  Gentoo = 0x20001,
  RedHat = 0x20101,
  Fedora = 0x20102,
  CentOS = 0x20103,
  CloudLinux = 0x20104,
  VirtuozzoLinux = 0x20105,
  Debian = 0x20201,
  Ubuntu = 0x20202,
  Windows = 0x400001
};

constexpr bool IsRedHatFamily(int type) {
  return (type & 0x20100) == 0x20100;
}
constexpr bool IsDebianFamily(int type) {
  return (type & 0x20200) == 0x20200;
}

OsTypeEnum GetOsType();

/// The version, such as "12.5"; empty when none can be found.
std::string GetOsVersion();

/// Name and version, such as "Debian 12.5".
std::string GetOs();

/// The machine's architecture, such as "x86_64".
std::string GetOsArch();

/// Whether the system is an OpenVZ container.
bool IsOpenVZChild();

/// Path of the file that names our package repository to the system's package manager; it need not exist. Empty when
/// the system has no package manager that we know.
std::string GetRepoFile();

}  // namespace axo_env
