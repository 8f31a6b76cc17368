#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace common_functions {

/// Replaces the map by the versions of the server's main software: "perl_version", "mysql_version", "apache_version",
/// "php_version" and "kernel_version". What isn't installed is left out.
void GetVersions(StringMap& versions);

/// The address under which the internet sees this server, asked from the services in the setting PublicIpServices.
/// Empty when none of them answers within five seconds.
std::string GetPublicIp();

/// Switches backups on in all presets of an installation from before there was that choice.
void FixPresetBackup();

}  // namespace common_functions

namespace axo_env {

/// Bytes in a word of the machine.
int GetOSArchitecture();

}  // namespace axo_env
