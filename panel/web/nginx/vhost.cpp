/*
 * Turns the parameters of a site's request into the values of the nginx templates and merges these
 * into the site's stored text. Create lets one step after another write into the shared parser_,
 * takes out of the feature set what nginx serves itself, and hands the rest to a back end before
 * the template is applied and the result staged. The order of the steps counts, since later ones
 * depend on what earlier ones took out or set. When nginx takes nothing, Create ends in Delete.
 * The free functions at the end serve other hooks with the same values and rules.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <web/fpm_pool.h>
#include <web/nginx/fronttools.h>
#include <web/nginx/vhost.h>
#include <web/own_lines.h>
#include <web/patterns.h>
#include <web/site_values.h>
#include <web/web_last.h>
#include <web/web_misc.h>

#include <algorithm>

namespace tvopriv_template_nginx {
namespace {

axo_log::Module logger("web", "panvera");

using axo_file::ConcatPath;
using axo_template::NullValue;
using axo_template::Value;
using fronttools::Nginx;
using tvo_api::Session;
using web::Trusted;

const std::string FpmMode = "php_mode_fcgi_nginxfpm";

std::string AliasList(const std::string& aliases) {
  // The set drops repeated names: "a.com a.com" becomes "a.com". Old and new lists both come
  // through here, so a mere repetition doesn't look like a change.
  return str::Join(str::Split<StringSet>(aliases, " "), " ");
}

/// The addresses of a site, or the loopback address behind a local proxy.
std::string Addresses(bool proxied, const std::string& ipaddrs) {
  return proxied ? "127.0.0.1" : web::RegularizeIPAddr(str::Replace(ipaddrs, ",", " "));
}

/// "7d" for the period 7 and the unit "expire_times_d".
std::string Expires(const std::string& period, const std::string& unit) {
  const std::string suffix = str::CRGetWord(unit, '_');
  // "expire_times_max" gives "max" without the period, as nginx's `expires max` takes no number.
  return suffix == "max" ? suffix : period + suffix;
}

/// The folder in which those of the automatic subdomains lie.
std::string SubdomainBase(const std::string& mode, const std::string& docroot) {
  // With the docroot "/www/example.com" that is "/www" for "autosubdomain_dir", and the docroot
  // itself for every other mode.
  return mode == "autosubdomain_dir" ? axo_file::SplitPath(docroot).first : docroot;
}

/// It can be older than the newest variables of ours.
bool HasOwnTemplate() {
  // Callers then choose plain values such as "$uri" or "=404" over variables and named locations
  // that such a template may not define.
  return axo_file::Exists("etc/templates/nginx-vhosts.template");
}

/// The text into which a save merges.
std::string StoredText(Session& ses) {
  const std::string stored = Nginx.ReadConfig(ses);
  // This changes the request while the constructor is still running: the flag is set for a site
  // without a stored text, or for one with handed_from.
  if (stored.empty() || ses.IHas("handed_from")) ses.SetIParam("nginx_create_config", "on");
  if (ses.IParam("enable_ssl") != "on") return stored;
  // The text comes back unchanged unless it has lines of somebody's own and no host for TLS yet.
  // The first word of the last argument, "server", is also what finds the block to copy.
  return web::WithTlsHost(stored, Nginx, Trusted(ses, "name"), "server {\n\tssl_prefer_server_ciphers on;");
}

}  // namespace

// The members are set up in the order of their declaration, so a missing owner throws before
// StoredText has touched the request.
VHost::VHost(Session& ses)
    : ses_(ses),
      name_(Trusted(ses, "name")),
      owner_(tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"))),
      parser_(Nginx.Parser(StoredText(ses))) {}

void VHost::Create(StringSet& features) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string resources = web::GetDataPath(owner_->Name);
  if (!axo_file::Exists(resources)) new axo_job::CreateDir(resources);

  // Counted before the steps shrink the set; the comparison below tells whether nginx took
  // anything.
  const size_t offered = features.size();
  // "http" goes first, because BaseConfig fills in the values on which the later steps build. Both
  // run even when their feature isn't in the set, as they also set the values for "not wanted".
  for (const auto& [feature, build] : {std::pair{"http", &VHost::BaseConfig}, {"php", &VHost::ProcessPHP}}) {
    AXO_LOG(logger, TRACE, "%s name = '%s'", "ProcessFeature", feature);
    if ((this->*build)(features.contains(feature))) features.erase(feature);
  }
  // This has to leave the set before CreateBackend looks at it, or TLS alone would bring in a back
  // end.
  const bool ssl = features.erase("ssl");
  // Whatever is left needs another server. From {"http", "php", "ssl"} nothing is left with
  // PHP-FPM, while with another PHP mode "php" stays and requests are passed on.
  CreateBackend(!features.empty());
  ProcessSSI(ses_.Param("ssi") != "off");
  ProcessSSL(ssl);
  AXO_LOG(logger, EXT, "Features before = %d, after = %d", static_cast<int>(offered),
          static_cast<int>(features.size()));
  // The values set so far are dropped with parser_, and the caller's set keeps all its features.
  if (features.size() == offered) return Delete();

  if (ses_.IHas("new_bind")) Nginx.ReloadOnCommit();
  const bool has_subdomains = Trusted(ses_, "autosubdomain") != "off";
  // Both passes merge into the same parser_, so the second works on the result of the first. The
  // last pass is "on" in either case, and the text is staged once, after it.
  for (const char* chosen : has_subdomains ? std::vector{"off", "on"} : std::vector{"on"}) {
    Set("ROOT_IS_CHOSEN", chosen);
    web::ApplyTemplate(parser_, "nginx-vhosts.template");
  }
  Nginx.StageEdit(ses_, parser_);
}

void VHost::Delete() {
  // The pool belongs to the owner and not to the site, so other sites of his may still need it.
  if (ses_.IParam("php_fcgi_nginxfpm") == "0") fronttools::DropPhpFpm(owner_->Name);
  // Older installations named the file like the site. For a site "a.conf.conf" that is the file of "a.conf".
  const std::string live = Nginx.LiveFile(ses_), bare = live.substr(0, live.rfind(".conf"));
  if (!bare.ends_with(".conf")) new axo_job::RemoveFile(bare);
  Nginx.Remove(ses_);
  Nginx.ReloadOnCommit();
}

void VHost::Set(const std::string& name, const std::string& value) {
  parser_.SetValue(name, NullValue(), value);
}

std::string VHost::OwnPlace(const std::string& aliases, const std::string& port) const {
  return std::ranges::count(str::Words(name_ + " " + aliases), str::Lower(axo_net::GetHostName()))
             ? " 127.0.1.1:" + port
             : "";
}

// ---- The plain server block

bool VHost::BaseConfig(bool) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_DEBUG(logger, "Base config '%s' server", name_.c_str());
  const bool proxied = ses_.Checked("nginx_proxy_local");
  // Set before FillSiteValues, which passes the request's parameters on to the parser.
  if (ses_.Checked("foreground")) ses_.SetParam("nginx_foreground", "on");
  FillSiteValues(ses_, parser_);

  parser_.SetValue("NAME", name_, name_);
  Set("LINKS_FROM", " " + web::QuotePath("from=" + ConcatPath(axo_cf::GetPath("DefaultHomeDir"), owner_->Name)));
  Set("FOREGROUND", str::OnOff(!proxied && ses_.Checked("foreground")));
  Set("SRV_GZIP", str::OnOff(ses_.Checked("srv_gzip")));
  parser_.SetValue("GZIP_LEVEL", ses_.OldValue("gzip_level"), Trusted(ses_, "gzip_level"));
  Set("GZIP_TYPES", axo_cf::GetPath("nginx-gzip-types"));
  Set("SRV_CACHE", str::OnOff(ses_.Checked("srv_cache")));
  Set("REDIRECT_HTTP", str::OnOff(ses_.Checked("redirect_http")));
  parser_.SetValue("ALIASES", AliasList(ses_.OldValue("aliases")), AliasList(Trusted(ses_, "aliases")));
  // The old value is put together again from the old addresses and aliases, so that the merge can
  // tell it from the new one. Behind a local proxy the new value is the loopback address alone,
  // without OwnPlace.
  parser_.SetValue("NGINX_LISTEN_ON",
                   web::ListenList(Addresses(ses_.Checked("nginx_proxy_local_old"), ses_.OldValue("ipaddrs")), "80") +
                       OwnPlace(ses_.OldValue("aliases"), "80"),
                   proxied
                       ? "127.0.0.1:80"
                       : web::RegularizeIPAddr(ses_.IParam("listen_on")) + OwnPlace(Trusted(ses_, "aliases"), "80"));
  // The value is thus defined, and empty, when srv_cache is off.
  Set("EXPIRES_VALUE", "");
  if (ses_.Checked("srv_cache")) {
    const std::string unit = ses_.OldValue("expire_times");
    // Without an old unit there was no old text. Expires("7", "") would give "7", which looks like
    // a value that had been there.
    parser_.SetValue("EXPIRES_VALUE", unit.empty() ? Value(NullValue()) : Expires(ses_.OldValue("expire_period"), unit),
                     Expires(Trusted(ses_, "expire_period"), Trusted(ses_, "expire_times")));
  }
  CreateLogs();
  AutoSubdomain();
  CreateWebstatLoc();
  return true;
}

void VHost::CreateLogs() {
  web::PrepareLogs(ses_, *owner_, parser_);
  // The sense is turned round: log_access off gives "on".
  Set("NO_TRAFF_COUNT", str::OnOff(!ses_.Checked("log_access")));
}

void VHost::AutoSubdomain() {
  const std::string mode = Trusted(ses_, "autosubdomain"), old = ses_.OldValue("autosubdomain");
  const std::string docroot = web::SafeInQuotes(Trusted(ses_, "docroot"));
  const auto [parent, folder] = axo_file::SplitPath(docroot);
  const bool beside = mode == "autosubdomain_dir", inside = mode == "autosubdomain_subdir";

  // Any other mode counts as "off", so the template sees three values at most.
  parser_.SetValue("AUTOSUBDOMAIN", old, beside || inside ? mode : "off");
  parser_.SetValue("VIRTUAL_DOCROOT", old.empty() ? Value(NullValue()) : SubdomainBase(old, docroot),
                   SubdomainBase(mode, docroot));
  Set("AUTOSUBDOMAIN_SUBDOMAIN_PART", folder);
  Set("AUTOSUBDOMAIN_DOCROOT_PART", parent);
  // What follows VIRTUAL_DOCROOT in the root, for the site itself and for a subdomain. These are values, not branches
  // of the template: a line of a branch is added anew, behind the others, and their order matters to nginx.
  Set("ROOT_FOLDER", beside || inside ? "$root_folder" : "");
  // For the docroot "/www/example.com", "autosubdomain_dir" gives the roots "/www" +
  // "/example.com" for the site and "/www" + "/$host" for a subdomain. With "autosubdomain_subdir"
  // the site has the docroot itself, and a subdomain "/$1" below it.
  Set("OWN_FOLDER", beside ? "/" + folder : "");
  Set("SUBDOMAIN_FOLDER", beside ? "/$host" : "/$1");
  parser_.SetValue("OWN_HOSTS", web::OwnHostsPattern(name_, ses_.OldValue("aliases")),
                   web::OwnHostsPattern(name_, Trusted(ses_, "aliases")));
  // For the parent "/home/bob/www" this is "/www/([^/]+)$", which captures the last folder of a
  // path and matches nothing deeper.
  Set("BESIDE_ROOT", "/" + web::LiteralPattern(axo_file::Name(parent)) + "/([^/]+)$");
  // Each site has a folder there. Its file wouldn't do for the test: nginx's workers can't open that.
  Set("SITE_FOLDERS", web::GetValidConfPath("nginx-vhosts-resources"));
}

void VHost::CreateWebstatLoc() {
  const std::string folder = ses_.IParam("statdir_rel"), encoding = ses_.IParam("WebstatEncoding");
  if (folder.empty()) return;
  // "stat" and "stat/" both become "/stat/". Without a folder none of the three values is set.
  Set("WEBSTAT_LOCATION", "/" + folder + (folder.ends_with('/') ? "" : "/"));
  Set("WEBSTAT_ENCODING", encoding.empty() ? "utf-8" : encoding);
  Set("ANALYZER", Trusted(ses_, "analyzer"));
}

bool VHost::ProcessSSI(bool on) {
  Set("SSI", "off");  // told in nginx-vhosts.template
  // The request's choice travels in INCLUDES, as SSI is "off" either way.
  Set("INCLUDES", str::OnOff(on));
  return true;
}

void VHost::CreateBackend(bool have_backend) {
  AXO_LOG(logger, TRACE, "%s have_backend = %s", "CreateBackend", have_backend ? "true" : "false");
  Set("REDIRECT_TO_APACHE", str::OnOff(have_backend));
  if (have_backend) RedirectToBackend();
}

void VHost::RedirectToBackend() {
  // SetBackendParams gives the web server behind nginx the same BackendBind to listen on; the two
  // have to agree.
  Set("BACKEND_BIND_URI", "http://" + axo_cf::GetParam("BackendBind"));
  // Replaces what CreateLogs chose from log_access, and so has to come after BaseConfig.
  Set("NO_TRAFF_COUNT", "on");
}

// ---- TLS

bool VHost::ProcessSSL(bool ssl) {
  Set("SSL", str::OnOff(ssl));
  const std::string oldPort = ses_.OldValue("ssl_port");
  if (!ssl) {
    // A site that loses TLS still hands over the port it had; certificate and addresses are left
    // alone.
    if (ses_.OldValue("secure") == "on") Set("SSL_PORT", oldPort);
    return true;
  }
  SetCertificate();
  if (const std::string size = web::ObtainDhParam(); !size.empty()) Set("SSL_DHPARAM", size);

  // Without an old port the new one stands for both, so the port doesn't count as changed. The old
  // addresses below fall back to the new ones in the same way.
  const std::string port = Trusted(ses_, "ssl_port"), old_port = oldPort.empty() ? port : oldPort;
  const std::string addresses = Addresses(ses_.Checked("nginx_proxy_local"), Trusted(ses_, "ipaddrs"));
  const std::string old = Addresses(ses_.Checked("nginx_proxy_local_old"), ses_.OldValue("ipaddrs"));
  parser_.SetValue(
      "NGINX_SSL_LISTEN_ON",
      web::ListenList(old.empty() ? addresses : old, old_port) + OwnPlace(ses_.OldValue("aliases"), old_port),
      web::ListenList(addresses, port) + OwnPlace(Trusted(ses_, "aliases"), port));
  return true;
}

void VHost::SetCertificate() {
  // The bundle is preferred, because nginx reads the site's certificate and its chain from one
  // file.
  const std::string chained = ses_.IParam("ssl_crtbundle");
  const auto [crt, key] = web::NextCertificate(
      ses_, Nginx.ReadConfig(ses_),
      {web::QuotePath(chained.empty() ? ses_.IParam("ssl_crt") : chained), web::QuotePath(ses_.IParam("ssl_key"))});
  const auto [oldCrt, oldKey] = web::PreviousCertificate(ses_, *owner_);
  // Both change together: nginx refuses a key that doesn't belong to the certificate.
  parser_.SetValue("SSL_CRT_BUNDLE_PATH", oldCrt, crt).SetValue("SSL_KEY_PATH", oldKey, key);
}

// ---- PHP

bool VHost::ProcessPHP(bool found) {
  const std::string mode = Trusted(ses_, "php_mode");
  Set("PHP", Trusted(ses_, "php"));
  Set("PHP_MODE", mode);
  const char* const front_page = HasOwnTemplate() ? "/index.php$is_args$args" : "@front_page";
  // With PHP-FPM a missing file ends at the front page, otherwise at nginx's own 404.
  Set("NOT_FOUND", found && mode == FpmMode ? front_page : "=404");
  Set("SHOWN_FILE", found && mode == FpmMode && !HasOwnTemplate() ? "$shown_file" : "$uri");
  Set("SHOWN_SCRIPT", HasOwnTemplate() ? "$uri" : "$shown_script");
  Set("MISSING_SCRIPT", HasOwnTemplate() ? "=404" : "@missing_script");
  if (found && mode == FpmMode) {
    Set("REDIRECT_TO_PHPFPM", "on");
    Set("PHPFPM_USER_SOCKET_PATH", "unix:" + web::GetFpmSocket(owner_->Name));
    // A suspended site gets its values all the same, but doesn't call for a pool.
    if (ses_.Param("enabled") != "off") fronttools::SetupPhpFpm(owner_->Name);
    return true;
  }
  // The count is of active sites, from before this save: a suspended one is not among them.
  const bool counted = ses_.OldValue("php") == "on" && ses_.OldValue("php_mode") == FpmMode &&
                       !ses_.Param("elid").empty() && ses_.Param("enabled") != "off";
  // A count of "1" is this site alone. At "2" another site of the owner still runs on the pool,
  // and it stays.
  if (counted && mode != FpmMode && ses_.IParam("php_fcgi_nginxfpm") == "1") fronttools::DropPhpFpm(owner_->Name);
  // "php" stays in the set if it was there, so Create turns on the back end for it.
  return false;
}

// ---- For all hooks of the plug-in

void FillSiteValues(Session& ses, axo_template::ParserTemplate& parser) {
  web::FillParserValues(ses, parser);
  // own_lines.cpp puts the paths of the includes and of the fallback, PHP and static locations
  // into the templates by itself. A path changed only here would make HasOwnLines take the panel's
  // lines for somebody's own.
  const StringMap values = {
      {"INCLUDE_RESOURCE_PATH", ConcatPath(web::GetDataPath(Trusted(ses, "name")), "*.conf")},
      {"NGINX_VHOST_INCLUDES", ConcatPath(web::GetValidConfPath("nginx-vhosts-includes"), "*.conf")},
      {"LISTEN_FLAGS", web::GetNginxListenFlags(ses)},
      {"LISTEN_SSL_FLAGS", web::GetNginxSslListenFlags(ses)},
      {"SSL_SECURE_PROTOCOLS", axo_cf::GetParam("SSLSecureProtocols")},
      {"SSL_SECURE_CHIPHERS", axo_cf::GetParam("SSLSecureChiphers")},
      {"NGINX_FALLBACK", web::GetValidConfPath("nginx-fallback")},
      {"NGINX_PHP", web::GetValidConfPath("nginx-php")},
      {"NGINX_STATIC", web::GetValidConfPath("nginx-static")},
      {"STATIC_FILE", HasOwnTemplate() ? "$uri" : "$static_file"},
  };
  for (const auto& [name, value] : values) parser.SetValue(name, NullValue(), value);
}

bool WantsPhpFpm(const Session& ses) {
  return ses.Checked("php") && ses.Param("php_mode") == FpmMode;
}

void GetNginxConfigPath(Session& ses) {
  ses.SetIParam("nginx_path_filled", web::GetNginxStashConfigPath(ses, ses.Param("elid")));
}

// BaseConfig and Create read several of these parameters, so this must not run before the site's
// nginx file is made. TLS and the redirect to it end at nginx, and the back end is spoken to in
// plain HTTP.
void SetBackendParams(Session& ses) {
  ses.SetParam("listen_on", axo_cf::GetParam("BackendBind"));
  ses.SetParam("listen_on_ssl", "");
  ses.SetParam("ssl", "off");
  ses.SetParam("redirect_http", "off");
  ses.SetParam("nginx_frontend", "on");
}

std::string RewritePath(const std::string& path, bool with_rest) {
  const std::string literal = str::badchars::Escape(path, "\\^$|?*+()[]{}", '\\');
  // "/old/" gives "^/old/(.*)$" with the rest and "^/old/$" without; "/old" gives "^/old$" either
  // way.
  return "^" + literal + (with_rest && path.ends_with('/') ? "(.*)$" : "$");
}

std::string GetRewriteFlag(int code) {
  // With "last" nginx sends no redirect, but goes on itself with the rewritten address.
  return code == 301 ? "permanent" : code == 302 ? "redirect" : "last";
}

}  // namespace tvopriv_template_nginx
