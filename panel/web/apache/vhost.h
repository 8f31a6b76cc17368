#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axotypes.h>
#include <template/template.h>
#include <tvoapi/session.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

namespace tvopriv_template_apache {

extern axo_log::Module logger;

// What the installed Apache has loaded. Both are written at the start only.
extern bool fcgid_loaded;
/// The name of PHP's module, for an IfModule.
extern std::string php_module;

/// The Apache file of the request's site. It lives for one Create or Delete.
class VHost {
 public:
  /// With `skip_no_file`, a site that has no file can only be deleted, and Apache hears nothing of that.
  /// Throws axo_err::Missed when the owner has no row.
  VHost(tvo_api::Session& ses, bool skip_no_file);

  /// Merges the site's settings into its text and stages the result. What Apache serves is taken out of the set; when
  /// that is nothing, the file is deleted.
  void Create(StringSet& features);
  void Delete();

 private:
  void BaseConfig(bool);
  void CreateLogs();
  void ProcessSSI(bool on);
  void ProcessCGI(bool on);
  void ProcessSSL(bool on);
  void Foreground(bool on);

  // php.cpp
  void ProcessPHP(bool on);
  void PrepareCgiWrapper();
  void PrepareModuleTmp();

  // directories.cpp
  void ProcessSubdomain(bool);
  void LinkOwnNames();
  void RemoveDirectory();
  void CreateDirectory();
  void RemoveWebstatDir();
  void CreateWebstatDir();
  /// Merges the template of a Directory section once for each folder, with its path as that value.
  void ApplyToEach(const char* value, const StringSet& folders, const std::string& below = {});

  /// A value of the template that has no old one.
  void Set(const std::string& name, const std::string& value);
  axo_file::Attrs Owners(int mode = -1) const;

  tvo_api::Session& ses_;
  std::shared_ptr<tvo_db::User> owner_;
  std::string name_;
  bool skip_no_file_;
  axo_template::ParserTemplate parser_;
};

/// For the module's constructor: after a kill, the link to a default site that never came goes again.
void RegisterLinkRepair();

/// The same for the hooks on a site's error pages, redirects and certificate.
void RegisterChildEvents();

/// The folders through which requests reach the request's site, with these automatic subdomains and aliases.
StringSet Roots(const tvo_api::Session& ses, const std::string& mode, const std::string& aliases);

/// For a template that is merged outside a site's own save: the request's parameters, with `listen_on` and
/// `listen_on_ssl` as they stand in the site's file. A virtual host is found by that text.
void FillSiteValues(tvo_api::Session& ses, axo_template::ParserTemplate& parser);

/// Leaves the path of the real file for the site `elid` in the internal parameter apache_path_filled.
void GetApacheConfigPath(tvo_api::Session& ses);

/// The place for limits of a site's processes, on systems that have such. `in_apache`: its PHP runs inside the server.
void ConfigureResources(axo_template::ParserTemplate& parser, const std::string& preset, bool in_apache);

// For modules outside: nothing in this repository calls these.

/// The text of the site's real file, the parked one when the request says that it is not active; empty without one.
std::string ReadConfig(tvo_api::Session& ses, const std::string& site);

}  // namespace tvopriv_template_apache
