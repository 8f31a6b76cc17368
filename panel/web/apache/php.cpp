// How Apache runs a site's PHP.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/fileoperations.h>
#include <web/apache/vhost.h>
#include <web/php/cgi_modules.h>
#include <web/php/user_env.h>
#include <web/site_values.h>
#include <web/web_misc.h>

namespace tvopriv_template_apache {
namespace {

using axo_template::NullValue;
using axo_template::Value;
using web::Trusted;

// Values of the site's php_mode. For any mode without a branch in Handler, such as
// php_mode_fcgi_nginxfpm, the handler is null and FILES_MATCH is off.
const std::string ModuleMode = "php_mode_mod";
const std::string LsapiMode = "php_mode_lsapi";
const std::string CgiMode = "php_mode_cgi";
const std::string FastCgiMode = "php_mode_fcgi_apache";
const std::string ModuleTmp = "mod-tmp";

std::string OrNative(const std::string& version) {
  return version.empty() ? php::Native : version;
}

/// A site must be able to leave a version that is gone.
bool IsInstalled(const std::string& version) {
  // Without a list of versions every one counts as gone, the native one too.
  return php::cgi_modules && php::cgi_modules->contains(OrNative(version));
}

/// Null for a mode that Apache doesn't run.
Value Handler(const std::string& mode, const std::string& lsapi_version) {
  // Only this mode looks up a version, so for an old setting the caller must first check that the
  // version is still installed.
  if (mode == LsapiMode) return php::GetCgiMainValues(OrNative(lsapi_version)).extra["lsphp_handler_name"];
  if (mode == ModuleMode) return "application/x-httpd-php";
  if (mode == CgiMode) return "application/x-httpd-php5";
  if (mode == FastCgiMode) return "fcgid-script";
  return NullValue();
}

/// The one for the site's own files.
Value FileHandler(const std::string& mode, const std::string& lsapi_version) {
  // In FastCGI mode these files get the CGI handler, "application/x-httpd-php5", and not
  // "fcgid-script". In the other modes both handlers are the same.
  return Handler(mode == FastCgiMode ? CgiMode : mode, lsapi_version);
}

}  // namespace

void VHost::ProcessPHP(bool on) {
  const std::string mode = Trusted(ses_, "php_mode");
  const bool inApache = mode == ModuleMode || mode == LsapiMode;
  const Value handler = Handler(mode, Trusted(ses_, "php_lsapi_version"));
  Set("PHP_MODE", mode);
  Set("PHP", Trusted(ses_, "php"));
  Set("PHP_MODULE", php_module);
  Set("MOD_TMP_PATH", web::SafeInQuotes(axo_file::ConcatPath(owner_->Home, ModuleTmp)));
  // FastCGI mode needs fcgid itself: where only fastcgi_module is loaded, this is "off" although
  // the mode has a handler.
  Set("FILES_MATCH", str::OnOff(!handler.IsNull() && (mode != FastCgiMode || fcgid_loaded)));
  if (!handler.IsNull()) {
    const std::string oldMode = ses_.OldValue("php_mode"), oldVersion = ses_.OldValue("php_lsapi_version");
    // Matters for LSAPI alone, whose handler is looked up by version. The old value is then null
    // instead of a lookup for a version that isn't there.
    const bool gone = oldMode == LsapiMode && !IsInstalled(oldVersion);
    parser_.SetValue("PHP_HANDLER", gone ? Value(NullValue()) : Handler(oldMode, oldVersion), handler);
    parser_.SetValue("PHP_FILE_HANDLER", gone ? Value(NullValue()) : FileHandler(oldMode, oldVersion),
                     FileHandler(mode, Trusted(ses_, "php_lsapi_version")));
    // For the home /home/user the value is "/home/user:.", which also allows the script's current
    // folder. PHP takes "none" as no limit.
    if (inApache) Set("BASEDIR_PATH", ses_.Checked("basedir") ? Trusted(ses_, "home") + ":." : "none");
  }
  // Must stay before the next step, where PrepareCgiWrapper puts the real wrapper in place of this
  // empty value.
  parser_.SetValue("PHP_BIN_WRAPPER", "", "");
  if (on) inApache ? PrepareModuleTmp() : PrepareCgiWrapper();
  ConfigureResources(parser_, "", on && inApache);
}

void VHost::PrepareCgiWrapper() {
  const std::string version = OrNative(Trusted(ses_, "php_cgi_version")), old = ses_.OldValue("php_cgi_version");
  const php::PHPEnvParams env = php::ObtainPhpCGIEnv(owner_, version, php::obtain);
  Value oldFolder = NullValue(), oldWrapper = NullValue();
  // A version that is gone has no environment to obtain, so its old values stay null. An unchanged
  // version reuses the one just obtained.
  if (!old.empty() && IsInstalled(old)) {
    const php::PHPEnvParams before = old == version ? env : php::ObtainPhpCGIEnv(owner_, old, php::obtain);
    oldFolder = before.bin_dir + "/";
    oldWrapper = before.wrapper;
  }
  parser_.SetValue("PHP_BIN_DIR", oldFolder, web::SafeInQuotes(env.bin_dir) + "/");
  Set("APACHE_FCGID", str::OnOff(fcgid_loaded));
  parser_.SetValue("PHP_BIN_WRAPPER", oldWrapper, web::SafeInQuotes(env.wrapper));
}

/// For uploads and sessions, which don't belong among those of other users.
void VHost::PrepareModuleTmp() {
  const auto home = owner_->GetHome();
  // With ITK the scripts run as the owner. nginx follows his links to whatever belongs to an owner of his own entries,
  // so none of them may be its account's.
  const std::string web_user = web::GetValidConfParam("WebUser");
  // Mode 02770 shuts out other users, and its setgid bit gives new files the owner's group.
  // Without ITK the scripts run as the web server's user, so the folder must belong to that
  // account.
  const axo_file::Attrs shared(02770, axo_cf::FindOption("ApacheITK") ? int(owner_->Uid) : axo_user::Uid(web_user),
                               owner_->Gid);
  safe_file::JobCreateOddDir(home, ModuleTmp, shared);
  // An entry called "tmp" that is already there stays as it is. The link's target is relative to
  // the home.
  if (home.Info("tmp").IsMissed()) new axo_job::safe::SymLink(home, "tmp", ModuleTmp, Owners());
}

void ConfigureResources(axo_template::ParserTemplate&, const std::string&, bool) {}

}  // namespace tvopriv_template_apache
