#pragma once
#include <libaxo/axotypes.h>
#include <template/template.h>
#include <tvoapi/session.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

namespace tvopriv_template_nginx {

/// The nginx file of the request's site. It lives for one Create or Delete.
class VHost {
 public:
  /// Throws axo_err::Missed when the owner has no row.
  explicit VHost(tvo_api::Session& ses);

  /// Merges the site's settings into its text and stages the result. What nginx serves is taken out of the set; for the
  /// rest it passes requests on to the back end.
  void Create(StringSet& features);
  void Delete();

 private:
  bool BaseConfig(bool found);
  void CreateLogs();
  void AutoSubdomain();
  void CreateWebstatLoc();
  bool ProcessSSI(bool on);
  void CreateBackend(bool have_backend);
  void RedirectToBackend();
  bool ProcessSSL(bool ssl);
  void SetCertificate();
  bool ProcessPHP(bool found);

  /// A value of the template that has no old one.
  void Set(const std::string& name, const std::string& value);
  /// A further address for the site that is called like the server. Debian's /etc/hosts leads that name there, and
  /// applications call their own site, as WordPress does for its jobs.
  std::string OwnPlace(const std::string& aliases, const std::string& port) const;

  tvo_api::Session& ses_;
  std::string name_;
  std::shared_ptr<tvo_db::User> owner_;
  axo_template::ParserTemplate parser_;
};

/// The request's parameters, and the values that every template with a server block or a location may use: the
/// includes, the flags of `listen`, the TLS settings and the names of the locations.
void FillSiteValues(tvo_api::Session& ses, axo_template::ParserTemplate& parser);

/// For the module's constructor: the hooks on a site's error pages, redirects and certificate.
void RegisterChildEvents();

/// Whether the request's site has PHP on, and wants PHP-FPM to run it.
bool WantsPhpFpm(const tvo_api::Session& ses);

/// Leaves the path of the site's real file in the internal parameter nginx_path_filled.
void GetNginxConfigPath(tvo_api::Session& ses);

/// Turns the request into that of a site behind nginx, for the web servers whose hooks come later.
void SetBackendParams(tvo_api::Session& ses);

/// The pattern for a redirect of that path, and with the rest of all below it when it ends with a slash.
std::string RewritePath(const std::string& path, bool with_rest);
/// The last word of a `rewrite` that answers with that status.
std::string GetRewriteFlag(int code);

}  // namespace tvopriv_template_nginx
