#pragma once
#include <string>

/// What every site needs of the server, made once.
namespace web {

/// The size of the server's Diffie-Hellman parameters in /etc/ssl/certs/dhparamSIZE.pem: "4096", else "2048". Empty
/// when there are none; they are then made in the background, after the commit.
std::string ObtainDhParam();

/// The absolute path of the folder whose index.html is shown in place of a suspended site.
std::string GetDisabledPageDir();

/// Replaces a page by the one that is delivered now, but only if it still is the earlier one with that marker and MD5
/// digest: what an administrator has changed stays.
void CheckUpdateTemplate(const std::string& source, const std::string& target, const std::string& marker,
                         const std::string& digest);

}  // namespace web
