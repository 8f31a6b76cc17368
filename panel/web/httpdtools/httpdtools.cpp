/*
 * Describes Apache as one of the panel's web servers and offers the plug-in short ways to it. The
 * functions for temporary files and quoting just pass the call on. The last two work on a site's
 * file through apache::Conf: one changes the certificate chain and saves, the other only reads the
 * Directory sections.
 */
#include <libaxo/axofile.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/httpdtools.h>
#include <web/web_misc.h>

namespace httpdtools {

const web::WebServer Apache{.name = "apache",
                            .syntax = "Apache",
                            .extension = "",
                            .suspend_template = "apache2-suspend.template",
                            .templates = "apache2-",
                            .test = apache::RunConfigtest};

std::string WriteTmpFile(const std::string& content, const std::string& name) {
  return Apache.WriteTmpFile(content, name);
}

void FinishProcessApache(const std::string& tmp, const std::string& target) {
  Apache.Finish(tmp, target);
}

std::string QuotePath(const std::string& path) {
  return web::QuotePath(path);
}

bool CheckPhpFpm(const tvo_api::Session& ses) {
  return ses.Checked("php") && ses.Param("php_mode") == "php_mode_fcgi_nginxfpm";
}

void ChangeSSLChainCertificate(tvo_api::Session& ses, const std::shared_ptr<tvo_db::User>&, const std::string& file) {
  const std::string site = ses.IParam("webdomain_name"), chain = ses.Param("cacrt_path");
  if (!axo_file::Exists(file) || site.empty()) return;
  web::LockConfig();
  const auto conf = apache::Conf::Config(file, false);
  const auto hosts = conf.Get<apache::Host>();
  // Throws when the plain host is missing, before anything in the file is changed.
  hosts->Assert(site);
  // Find also moves the cursor, so the field below belongs to the TLS host. A site without one
  // skips the change, but the file is still saved and tested.
  if (hosts->Find(site + " ssl")) {
    dd::Field& line = hosts->SSLCertificateChainFile;
    if (axo_file::Exists(chain)) {
      line.Set(QuotePath(chain));
    } else if (const std::string old = apache::Unquote(line.Str()); old.starts_with('/') && !axo_file::Exists(old)) {
      line.Erase();  // the new certificate came without a chain, and Apache would not start with the line
    }
    hosts->Post();
  }
  conf.Save();
}

void GetDirectoriesPath(const tvo_api::Session& ses, const std::string& file, StringSet& paths) {
  if (!axo_file::Exists(file)) return;
  const std::string below = ses.Param(ses.Param("path").empty() ? "elid" : "path");
  const std::string full = axo_file::ConcatPath(ses.Param("docroot"), below), real = axo_file::RealPath(full);
  // The folder itself is in the set even when no section names it.
  paths.insert(full);
  const auto sections = apache::Conf::Get<apache::Directory>(file, false);
  for (sections->First(); !sections->Eof(); sections->Next()) {
    const std::string path = apache::Unquote(sections->path.Str());
    const auto [parent, name] = axo_file::SplitPath(path);
    const bool wildcard = name == axo_file::Name(real) && axo_file::Name(parent).starts_with('*');
    if (wildcard || axo_file::RealPath(path) == real) paths.insert(path);
  }
}

}  // namespace httpdtools
