/*
 * Sets the defaults of the web settings, loads a plug-in for each server in WebModules, turns what
 * the plug-ins announce into limits, and registers the module of the sites. lib_init drives this,
 * and its order counts: the path of php-cgi must be set before AnnounceScripts looks for the file,
 * and EnableWebTemplate before LoadPlugins forms the names. The steps share the set of features,
 * which AnnounceScripts reads once the plug-ins have loaded. The module's constructor then makes
 * the actions and events and repairs old names.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/default_user.h>
#include <tvocommonbase/ssl_replace.h>
#include <tvocommonbase/stored_names.h>
#include <tvodb/tvodb.h>
#include <web/web_misc.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/certificate.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/events.h>
#include <web/webdomain/limits.h>
#include <web/webdomain/read_back.h>
#include <web/webdomain/repairs.h>
#include <web/webdomain/request.h>
#include <web/webdomain/site_lists.h>
#include <web/webdomain/transfer.h>

// The entry of the whole library, and the table of contents of the sites' module.
namespace tvopriv_action_webdomain {

axo_log::Module logger("web", "panvera");

namespace {

using tvo_api::AddFeature;
using tvo_api::HasFeature;

// ---- The module

// Rows from before names were kept in Unicode too.
template <class Table>
void FillUnicodeNames() {
  const auto row = tvo_db::GetCache()->Get<Table>();
  // COALESCE finds rows with NULL as well as those with an empty text. A row that has been filled
  // isn't picked at the next start.
  const auto ids = tvo_db::GetCache()->Query("SELECT id FROM " + row->name() + " WHERE COALESCE(name_idn, '') = ''");
  for (; !ids->Eof(); ids->Next()) {
    row->Assert(ids->AsString(0));
    // The assignment looks idle, but the loop has no other step that could fill name_idn. The name
    // itself stays as it was.
    row->Name = row->Name.AsString();
    row->Post();
  }
}

void RepairNames() {
  try {
    FillUnicodeNames<Domain>();
    FillUnicodeNames<Alias>();
  } catch (const axo_err::Error&) {  // in the log already; the sites work without
  }
}

// Without a row there is no site, so its folder is dealt with. With a row, webdomain.edit is
// submitted with nothing but the elid, unless the site is a dropped one, which is left as it is.
// The certificate has its turn in all three cases.
void RepairSite(const std::string& name, StringMap facts) {
  const auto site = tvo_db::GetCache()->Get<Domain>();
  if (!site->Name.Lookup(name)) {
    DropUnfinishedDocRoot(name, facts);
  } else if (!site->DroppedDown) {
    tvo_api::Submit("webdomain.edit", {{"elid", name}});
  }
  DropUnfinishedCertificate(facts["certificate"]);
}

/// A user's start pages are those of his new sites, which couldn't be made with others than these.
struct CheckDirIndex : tvo_api::CheckValue {
  CheckDirIndex() : CheckValue("dirindex", true, axo_access::AccessAll) {}
  using CheckValue::Check;
  // An empty result accepts the value; otherwise the result is the name of the complaint.
  Result Check(std::string& value, const std::string&, StringMap&) const override {
    return IsValidValue("dirindex", value) ? "" : "_site_words";
  }
};

// Making an object is what registers it, so the pointers aren't kept. Each must be made once,
// which holds because the module's constructor is the one caller.
void MakeFunctions() {
  new CheckDirIndex;
  new ActionCheckDdos;
  new ActionWebDomain;
  new ActionWebDomainBad;
  new ActionWebDomainError;
  new ActionWebDomainRedirect;
  new EventRedirectOrder;
  new ActionWebDomainAccessDir;
  new ActionWebDomainAccessUser;
  new ActionWebdomainAccessDirAdd;
  new ActionWebDomainAccessUserAdd;
  new ActionRecacheWebdomain;
  new ActionDirAccessRepair;
  new ActionDropFirstPage;
  new ActionWake;
  new ActionWebdomainFileManage;
  new ActionFileDirAccess;
  for (const char* name : {"web.restart", "web.configtest", "webdomain.chown"}) new tvo_api::EventEntry(name);
}

// Those on one function run in the order in which they are made.
void MakeEvents() {
  new tvo_api::StoredNames("webdomain");
  new EventWebRestartOn("sslcert.hardreplace", false);
  new EventWebRestartOn("sslcert.prolong", true);
  new EventSSLLimitWebDomain;
  new tvo_api::EventHappyFilter("webdomain", "owner", "id");
  new WebSpecStatEvent;
  for (const char* suffix : {".delete", ".suspend", ".resume"}) new EventUserEvent(suffix);
  for (const char* func :
       {"user.suspend.one", "user.resume.one", "user.delete.one", "sslcert.hardreplace", "sslcert.prolong"})
    new EventAwaitReload(func);
  new EventUserDelete;
  new EventAutoCreate;
  new EventDomainEvent;
  new EventMergePlain;
  new PassWebDomainEvent;
  new common_ssl_events::EventSSLCertReplaceWeb;
  new EventSSLCheck;
  new EventWebDomainBeforeDelete;
  new EventWebDomainAfterCreate;
  new EventWebFillDbValuesOnGet;
  new EventWebWriteDbValuesOnGet;
  new EventApacheVerChange;
  new EventCgiVerChange;
  new EventNginxFpmVerChange;
  new WebBusyEvent;
  new EventApacheCloudLinux;
  new SslListBusyEvent;
  new EventUpdateWebdomainOnResume;
  new EventFileList;
  for (const char* form : {"preset.edit", "user.edit"}) new EventFillEncode(form);
}

class __webdomainModule : public tvo_api::Module {
 public:
  __webdomainModule() : Module("webdomain") {
    axo_cf::AddParam("WebDefaultAliases", "www.__name__");
    axo_cf::AddParam("AwstatsEncoding", "UTF-8");
    axo_cf::AddParam("WebalizerEncoding", "UTF-8");
    axo_cf::AddParam("PHPSecHomeFixPeriod", "20");
    MakeFunctions();
    MakeEvents();
    // The number of sites is limited whatever the servers can run, so this limit is made here and
    // not in AnnounceScripts, where limits hang on features.
    new WebDomainsLimit;
    tvo_api::GrantDefaultUser("webdomain", {"limit_webdomains"});
    tvo_api::OnUnfinished("webdomain", RepairSite);
    AddFeature("web");
    RepairNames();
  }
};

// The limit for FPM has to wait for the modules "webdomain" and "php", which is too late for
// AnnounceScripts: that runs before "webdomain" is even registered. Without an FPM there is no
// such limit.
TVO_MODULE(web_fpm_limit, "webdomain php axo:last") {
  if (!HasFeature("has_any_php_fpm")) return;
  AddFeature("php");
  new PhpLimit(PhpModeFpm);
}

// ---- The entry

void AddServerParams() {
  axo_cf::AddParam("BackendBind", "127.0.0.1:8080");
  // With WebModules left at its empty default, lib_init ends early and makes no web module.
  for (const char* name : {"WebModules", "WebUser", "WebGroup", "WebRestartDelay"}) axo_cf::AddParam(name, "");
  axo_cf::AddParam("SSLSecureProtocols", web::GetDefaultSSLProtocols());
  axo_cf::AddParam("SSLSecureChiphers", "EECDH:+AES256:-3DES:RSA+AES:!NULL:!RC4");
}

std::string DefaultPhpCgi() {
  const auto os = axo_env::GetOsType();
  // Only the leading number counts: "18.04" gives 18, which is how the table below lists it.
  const long major = str::Int(axo_env::GetOsVersion());
  const struct {
    axo_env::OsTypeEnum os;
    long major;
    const char* version;
  } numbered[] = {{axo_env::Debian, 9, "7.0"},
                  {axo_env::Debian, 10, "7.3"},
                  {axo_env::Ubuntu, 16, "7.0"},
                  {axo_env::Ubuntu, 18, "7.2"},
                  {axo_env::Ubuntu, 20, "7.4"}};
  const std::string plain = "/usr/bin/php-cgi";
  for (const auto& system : numbered)
    if (os == system.os && major == system.major) return plain + system.version;
  // Reached by systems that aren't in the table. Debian 11 is recent and gets the plain path, as
  // does a system outside the Debian family, while Debian 8 gets php5-cgi. Debian 10 was found
  // above and has "/usr/bin/php-cgi7.3".
  const bool recent = (os == axo_env::Debian && major > 10) || (os == axo_env::Ubuntu && major > 20);
  return recent || !axo_env::IsDebianFamily(os) ? plain : "/usr/bin/php5-cgi";
}

// An installation that has sites goes on with the plug-ins that wrote their files.
void CheckOldWeb() {
  tvo_api::Fix fix("fix_12372_webtemplate", true);
  if (!fix) return;
  // Marked as done before the count, so the question is put once. An installation without sites
  // gets the option now, and the sites it makes later don't change the choice.
  fix.Done();
  if (tvo_db::GetCache()->Query("SELECT COUNT(*) FROM webdomain")->Int() == 0)
    axo_cf::SetOption("EnableWebTemplate", true);
}

bool LoadPlugins(const StringVector& servers) {
  // The server "nginx" leads to the plug-in "web_nginx_vhostgen" with the option and to
  // "web_nginx" without it. CheckOldWeb may set the option, so it must have run before.
  const std::string suffix = axo_cf::FindOption("EnableWebTemplate") ? "_vhostgen" : "";
  // Each must know of all the others.
  for (const auto& server : servers) AddFeature("webmodule_load_" + server);
  for (const auto& server : servers) {
    const std::string plugin = "web_" + server + suffix;
    // The first plug-in that fails ends lib_init with false, before limits and module are made.
    if (!tvo_api::LoadModule(plugin)) return false;
    AddFeature(plugin);
  }
  return true;
}

// What the plug-ins have said that their servers can run.
void AnnounceScripts() {
  const auto add_mode = [](const char* mode) {
    new PhpLimit(mode);
    AddFeature("php");
  };
  if (HasFeature("cgi")) new CheckboxLimit("cgi");
  if (HasFeature("php_mod")) add_mode("php_mode_mod");
  // This mode needs both a server that runs CGI and an interpreter at the path, for which
  // DefaultPhpCgi gives the default.
  if (HasFeature("cgi") && axo_file::Exists(axo_cf::GetPath("php-cgi"))) {
    AddFeature("php_cgi");
    add_mode("php_mode_cgi");
  }
  if (HasFeature("php_fcgi_apache")) add_mode("php_mode_fcgi_apache");
  // The mode's limit isn't made yet; web_fpm_limit does that later.
  if (HasFeature("php_fcgi_nginxfpm")) AddFeature("php");
  if (HasFeature("php_lsapi_load")) add_mode("php_mode_lsapi");
}

}  // namespace

/// Loads a plug-in for each web server of the setting WebModules. Without one there is no web module.
extern "C" bool lib_init() {
  AddServerParams();
  StringVector servers;
  // GetWord takes the first word off the text, so "nginx apache" gives two servers and the loop
  // ends at the empty rest.
  for (std::string words = str::Trim(axo_cf::GetParam("WebModules")); !words.empty();)
    servers.push_back(str::GetWord(words));
  if (servers.empty()) {
    AXO_LOG(logger, EXTINFO, "%s", "No modules");
    return false;
  }
  axo_cf::SetPathDefault("php-cgi", DefaultPhpCgi());
  RegisterTables();
  CheckOldWeb();
  if (!LoadPlugins(servers)) return false;
  AnnounceScripts();
  // Only now: loading a plug-in makes every module that is ready, and those that build on this one need all plug-ins.
  tvo_api::RegisterModule<__webdomainModule>{"tvodb tvolimit"};
  return true;
}

}  // namespace tvopriv_action_webdomain
