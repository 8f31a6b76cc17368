#pragma once
#include <web/webdomain/action_webdomain.h>

#include <string>

/// Parts of a site's description for the web servers' plug-ins, as the tables hold them at this moment of the request.
namespace tvopriv_action_webdomain {

/// Where a site listens: "192.0.2.1:80 [2001:db8::1]:80".
struct DomainAddrs {
  std::string listen_on;
  std::string listen_on_ssl;  // empty for a site without a port for HTTPS
};
DomainAddrs GetAddrsDomain(const SiteCursor& site);

/// What the stored row says, whatever was changed in the cursor since.
bool HasSSL(const SiteCursor& site);

/// The site's other names, sorted, with blanks between them.
std::string GetAliases(const SiteCursor& site);

/// Sets the internal parameter `php_fcgi_nginxfpm`: how many working sites of that user need his pool of PHP-FPM. The
/// plug-ins make and drop the pool by it. Does nothing on a server without PHP-FPM.
void AddFPMInfo(Session& ses, const std::string& owner_id);

}  // namespace tvopriv_action_webdomain
