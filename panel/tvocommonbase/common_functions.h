#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_api {
class Session;
}

namespace common_functions {

/// Replaces the map by the versions of the server's main software: "perl_version", "mysql_version", "apache_version",
/// "php_version" and "kernel_version". What isn't installed is left out.
void GetVersions(StringMap& versions);

/// The address under which the internet sees this server, asked from the services in the setting PublicIpServices.
/// Empty when none of them answers within five seconds.
std::string GetPublicIp();

/// Puts a value into the reply, and into the request for those who run later.
void SetNodeAndParam(tvo_api::Session& ses, const std::string& name, const std::string& value);

/// Switches backups on in all presets of an installation from before there was that choice.
void FixPresetBackup();

// For modules outside: nothing in this repository calls these.

/// Names "mail." as the host of each secure mail domain, in an installation from before there was that choice.
void FixEmailDomainSecureAlias();

}  // namespace common_functions

namespace axo_env {

/// Bytes in a word of the machine.
int GetOSArchitecture();

/// Whether this is a release of Debian, Ubuntu or CentOS that comes with systemd.
bool IsSystemdOS();

}  // namespace axo_env

namespace common_web {

/// Whether nginx is installed and can speak HTTP/2 with browsers.
bool CheckNginxHttp2();

}  // namespace common_web

namespace sslcert {

/// The first of BASE, BASE_1, BASE_2 and so on that no certificate of that user is called.
std::string GetSelfsignedCertName(const std::string& base, const std::string& owner);

/// Whether a user's certificate is valid for less than a month more.
bool EndsSoon(const std::string& owner, const std::string& name);

/// When those end that the panel makes itself: nothing renews them, and people have told their programs to trust them.
std::string SelfsignedEndDate();

}  // namespace sslcert

namespace aps {

/// For the end of the wizard that makes a user: if an application was chosen for his site, the reply gets its
/// administrator's password as "aps_admin_password". Only for a caller who is in charge of the site's owner.
void AddAdminPasswordToXml(tvo_api::Session& ses);

}  // namespace aps
