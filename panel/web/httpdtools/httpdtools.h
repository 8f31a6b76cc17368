#pragma once
#include <libaxo/axotypes.h>
#include <web/web_server.h>

#include <memory>
#include <string>

namespace tvo_db {
class User;
}

/// What Apache's plug-in needs beside the texts of the sites. Every change is made under web::LockConfig and undone
/// with a failed request; Apache hears of it after the commit.
namespace httpdtools {

extern const web::WebServer Apache;

/// As those of Apache.
std::string WriteTmpFile(const std::string& content, const std::string& name);
void FinishProcessApache(const std::string& tmp, const std::string& target);

/// As web::QuotePath.
std::string QuotePath(const std::string& path);

/// Whether the request's site has PHP, and leaves it to nginx and PHP-FPM.
bool CheckPhpFpm(const tvo_api::Session& ses);

/// Have Apache listen on these ADDRESS:PORT, with blanks between them, or no longer; IPv6 with or without brackets. A
/// port of the setting ApacheWidePorts is opened on all addresses and never closed, nor is BackendBind. Only after a
/// change Apache is tested, and restarted when its sockets are others.
void CreateNameVirtualHost(std::string binds);
void DropNameVirtualHost(std::string binds);

/// Lets the TLS host of the site `webdomain_name` (internal) send the chain in the file `cacrt_path`; without that
/// file, a line that names a missing one goes. Always tests and reloads. Nothing for a missing site file; throws
/// axo_err::Missed when it lacks the site's plain host.
void ChangeSSLChainCertificate(tvo_api::Session& ses, const std::shared_ptr<tvo_db::User>& owner,
                               const std::string& file);

/// Adds the folder `path`, or else `elid`, below `docroot`, and the paths of those Directory sections of the file that
/// stand for it: through a link, or under a folder that begins with "*". Nothing for a missing file.
void GetDirectoriesPath(const tvo_api::Session& ses, const std::string& file, StringSet& paths);

}  // namespace httpdtools
