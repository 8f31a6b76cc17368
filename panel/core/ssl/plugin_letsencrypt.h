#pragma once
#include <string>

namespace tvo_api {
class Session;
}

/// What the main module does for a plug-in that gets certificates from an ACME authority. The plug-in has the answers
/// to the authority's challenges written by the function "letsencrypt_challenge"; every site then serves them below
/// /.well-known/acme-challenge/.
namespace plugin_letsencrypt {

/// The folder of the answers.
std::string GetWellknownDir();
/// The files that lead the web servers to that folder.
std::string GetApacheLEConf();
std::string GetNginxLEConf();

/// Writes a file, at once and for good. False when it was there already; it then stays as it is.
bool CreateLEAlias(const std::string& path, const std::string& text);
/// Writes the files of the web servers that there are, and restarts them if one is new.
void CreateLEAliases();

/// A certificate that serves until the real one has come. `domain` holds its names between blanks.
void CreateSelfsigned(tvo_api::Session& ses, const std::string& owner, const std::string& name,
                      const std::string& email, const std::string& domain);

// For modules outside: nothing in this repository calls these.

/// Runs a statement that changes the table "letsencrypt_ssl", so that its cursors see the change. Values have got into
/// it by tvo_db::Sql.
void UpdateLETable(const std::string& statement);
/// The name of a mail domain, and behind it the request's "secure_alias" if that is another one.
std::string GetEmaildomainAliases(tvo_api::Session& ses, const std::string& name);

}  // namespace plugin_letsencrypt
