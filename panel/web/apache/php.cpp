// How Apache runs a site's PHP.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axouser.h>
#include <tvocommonbase/fileoperations.h>
#include <web/apache/vhost.h>
#include <web/site_values.h>
#include <web/web_misc.h>

namespace tvopriv_template_apache {
namespace {

using axo_template::NullValue;
using axo_template::Value;
using web::OnOff;
using web::Trusted;

const std::string ModuleMode = "php_mode_mod";
const std::string LsapiMode = "php_mode_lsapi";
const std::string CgiMode = "php_mode_cgi";
const std::string FastCgiMode = "php_mode_fcgi_apache";
const std::string ModuleTmp = "mod-tmp";

/// Null for a mode that Apache doesn't run.
Value Handler(const std::string& mode) {
  if (mode == ModuleMode) return "application/x-httpd-php";
  if (mode == CgiMode) return "application/x-httpd-php5";
  if (mode == FastCgiMode) return "fcgid-script";
  return NullValue();
}

}  // namespace

void VHost::ProcessPHP(bool on) {
  const std::string mode = Trusted(ses_, "php_mode");
  const bool inApache = mode == ModuleMode || mode == LsapiMode;
  const Value handler = Handler(mode);
  Set("PHP_MODE", mode);
  Set("PHP", Trusted(ses_, "php"));
  Set("PHP_MODULE", php_module);
  Set("MOD_TMP_PATH", web::SafeInQuotes(axo_file::ConcatPath(owner_->Home, ModuleTmp)));
  Set("FILES_MATCH", OnOff(!handler.IsNull() && (mode != FastCgiMode || fcgid_loaded)));
  if (!handler.IsNull()) {
    parser_.SetValue("PHP_HANDLER", Handler(ses_.OldValue("php_mode")), handler);
    if (inApache) Set("BASEDIR_PATH", ses_.Checked("basedir") ? Trusted(ses_, "home") + ":." : "none");
    parser_.SetValue("PHP_BIN_WRAPPER", "", "");
  }
  if (on) inApache ? PrepareModuleTmp() : PrepareCgiWrapper();
  ConfigureResources(parser_, "", on && inApache);
}

/// No version of PHP has a wrapper to give.
void VHost::PrepareCgiWrapper() {
  throw axo_err::Error("web", "php_mode", ses_.Param("php_mode"));
}

/// For uploads and sessions, which don't belong among those of other users.
void VHost::PrepareModuleTmp() {
  const auto home = owner_->GetHome();
  const axo_file::Attrs shared(02770, axo_user::Uid(web::GetValidConfParam("WebUser")),
                               static_cast<axo_file::GidType>(int(owner_->Gid)));
  safe_file::JobCreateOddDir(home, ModuleTmp, shared);
  if (home.Info("tmp").IsMissed()) new axo_job::safe::SymLink(home, "tmp", ModuleTmp);
}

void ConfigureResources(axo_template::ParserTemplate&, const std::string&, bool) {}

}  // namespace tvopriv_template_apache
