/*
 * Finds the folder of the challenge answers, makes the web servers' alias files that point there,
 * and helps a certificate plug-in with its placeholder certificate and its table. CreateLEAliases
 * fills in a template for a server that the panel has and hands the text to CreateLEAlias. The
 * folder and the templates are found from the current directory, so the panel must run in its own.
 */
#include <core/ssl/cert.h>
#include <core/ssl/plugin_letsencrypt.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvodb/tvodb.h>

namespace plugin_letsencrypt {

using sslcert::logger;

std::string GetWellknownDir() {
  return axo_file::ConcatPath(axo_file::GetCurrentDir(), "www/letsencrypt");
}

std::string GetApacheLEConf() {
  return axo_file::ConcatPath(axo_cf::GetPath("apache-conf.d"), "letsencrypt.conf");
}

std::string GetNginxLEConf() {
  return axo_file::ConcatPath(axo_cf::GetPath("nginx-vhosts-includes"), "letsencrypt.conf");
}

bool CreateLEAlias(const std::string& path, const std::string& text) {
  if (axo_file::Exists(path)) return false;
  AXO_DEBUG(logger, "create config file %s", path.c_str());
  const axo_file::Attrs attrs(0644);
  axo_file::Create(path, text, &attrs);
  return true;
}

void CreateLEAliases() {
  const struct {
    std::string feature, title, path;
  } servers[] = {{"apache", "Apache", GetApacheLEConf()}, {"nginx", "Nginx", GetNginxLEConf()}};
  bool created = false;
  for (const auto& server : servers) {
    if (!tvo_api::HasFeature(server.feature)) continue;
    AXO_DEBUG(logger, "create letsencrypt alias for %s", server.title.c_str());
    const std::string text = axo_file::Read("etc/dist/letsencrypt/" + server.feature + ".conf");
    // Unlike ||, this operator still makes the call once `created` is true, so a new Apache file
    // does not keep Nginx from getting its own.
    created |= CreateLEAlias(server.path, str::Replace(text, "__DIR__", GetWellknownDir()));
  }
  // One restart serves both files. With both in place already, the call for the next challenge
  // leaves the servers running.
  if (created) tvo_api::InternalCall("web.restart");
}

void UpdateLETable(const std::string& statement) {
  tvo_db::GetCache()->Query(statement);
  // Comes after the statement: cleared earlier, the cache could fill with the old rows again.
  tvo_db::GetCache()->ClearCache("letsencrypt_ssl");
}

void CreateSelfsigned(tvo_api::Session& ses, const std::string& owner, const std::string& name,
                      const std::string& email, const std::string& domain) {
  StringMap cert = {{"su", owner},    {"crttype", "selfsigned"}, {"domain", domain},
                    {"email", email}, {"name", name},            {"end_date", sslcert::SelfsignedEndDate()}};
  for (const char* unknown : {"code", "state", "city", "org", "department"}) cert[unknown] = "XX";
  tvo_api::Submit(ses, "sslcert.add", cert);
}

std::string GetEmaildomainAliases(tvo_api::Session& ses, const std::string& name) {
  const std::string alias = ses.Param("secure_alias");
  return alias == name ? name : str::Append(name, alias, " ");
}

}  // namespace plugin_letsencrypt
