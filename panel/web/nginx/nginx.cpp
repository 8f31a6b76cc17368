/*
 * Makes nginx the front web server of the panel's sites. At start the module sets the default
 * paths, checks that nginx can be run, looks for PHP-FPM and registers the events; the paths come
 * first because the later steps read them. EventNginx then creates, deletes, shows, suspends and
 * resumes a site's configuration, while FinishNginxEdit and FinishSuspend complete edits and
 * suspensions in events of their own. The feature php_fcgi_nginxfpm, set at start, decides whether
 * resuming a site also brings back its owner's PHP-FPM pool.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>
#include <web/nginx/fronttools.h>
#include <web/nginx/vhost.h>
#include <web/panel_host.h>
#include <web/web.h>
#include <web/web_misc.h>

// nginx as the front web server of all sites.
namespace tvopriv_template_nginx {
namespace {

axo_log::Module logger("web", "panvera");

using fronttools::Nginx;
using tvo_api::Session;

struct EventNginx : web::EventWeb {
  EventNginx() : EventWeb("nginx", "#300") {}

  void Edit(Session& ses, StringSet& features) const override {
    VHost(ses).Create(features);
    SetBackendParams(ses);
  }

  void Delete(Session& ses) const override { VHost(ses).Delete(); }

  // Has three uses: with own_lines it returns only the administrator's lines, before the check for
  // the file; a submitted form saves the text; otherwise the file is shown. A file of nothing but
  // blanks yields no nginx_data.
  void Plain(Session& ses) const override {
    const std::string file = Nginx.RealFile(ses);
    AXO_DEBUG(logger, "nginx config path: '%s'", file.c_str());
    if (ses.Checked("own_lines")) return (void)ses.NewNode("nginx_data", Nginx.OwnText(ses));
    if (!axo_file::Exists(file)) throw axo_err::Error("web", "nginx_config", file);
    if (ses.IsSubmitted()) return Nginx.SavePlain(ses);
    if (const std::string text = axo_file::Read(file); !str::Trim(text).empty()) ses.NewNode("nginx_data", text);
  }

  // Fills the template's values from the site and only stages the result; FinishSuspend completes
  // it.
  void Suspend(Session& ses) const override {
    if (ses.IHas("suspend_ignore")) return;
    auto values = Nginx.Parser("");
    FillSiteValues(ses, values);
    Nginx.StageSuspend(ses, values);
    SetBackendParams(ses);
  }

  void Resume(Session& ses) const override {
    if (ses.IHas("resume_ignore")) return;
    Nginx.Resume(ses);
    // The pool may have been parked when the owner's sites were suspended. If it was kept for
    // another site, setting it up again does no harm.
    if (WantsPhpFpm(ses) && tvo_api::HasFeature("php_fcgi_nginxfpm")) fronttools::SetupPhpFpm(ses.Param("owner"));
    SetBackendParams(ses);
  }
};

struct FinishNginxEdit : tvo_api::Event {
  FinishNginxEdit() : Event("webdomain.edit", "nginxfin_edit", After, "#20") {}
  void AfterExecute(Session& ses) const override { Nginx.FinishEdit(ses); }
};

struct FinishSuspend : tvo_api::Event {
  FinishSuspend() : Event("webdomain.suspend.one", "nginxfin_suspend", After, "#20") {}
  void AfterExecute(Session& ses) const override {
    if (ses.IHas("suspend_ignore") || !Nginx.FinishSuspend(ses)) return;
    // Only a "0" parks the pool. A missing or different value leaves it running, since the owner's
    // other sites may share it.
    if (ses.IParam("php_fcgi_nginxfpm") == "0") fronttools::DropPhpFpm(ses.Param("owner"));
  }
};

// The whole command, by default "service nginx reload", is escaped so that the script gets it as
// one argument.
std::string ReloadCommand() {
  return "sbin/nginxreload.sh " + axo_proc::Escape(axo_cf::GetPath("nginxctl") + " reload");
}

/// Makes nginx forget the dropped sites, and free their ports. The reloader would come too late for that, and start an
/// nginx that has been switched off meanwhile.
struct EventReconfigureInitialize : tvo_api::Event {
  EventReconfigureInitialize() : Event("webreconfigure.initialize", "nginx.webreconfigure.initialize", After, "") {}

  struct ReloadOnCommit : axo_job::SafeJob {
    // By now the transaction is committed and nothing can be taken back, so a failed reload is
    // only logged.
    void onCommit() override {
      if (std::string output; !web::RunCmd(web::WithManyFiles(ReloadCommand()), output))
        AXO_LOG(logger, WARNING, "nginx was not reloaded: %s", output.c_str());
    }
  };

  void AfterExecute(Session& ses) const override {
    // Without "shutdown" nginx keeps running as it is, and neither the panel's host nor the reload
    // is touched.
    if (!ses.Checked("shutdown")) return;
    web::LockConfig();
    web::ClosePanelHost(Nginx);
    new ReloadOnCommit;
  }
};

void RegisterPaths() {
  const std::pair<const char*, const char*> paths[] = {
      {"nginx-conf", "/etc/nginx/nginx.conf"},
      {"nginx-conf.d", "/etc/nginx/conf.d"},
      {"nginx-vhosts", "/etc/nginx/vhosts"},
      {"nginx-rootpath", "/etc/nginx"},
      {"nginx-vhosts-includes", "/etc/nginx/vhosts-includes"},
      {"nginx-vhosts-resources", "/etc/nginx/vhosts-resources"},
      {"nginx-fallback", "@fallback"},
      {"nginx-blacklist", "@blacklist"},
      {"nginx-php", "@php"},
      {"nginx-static", R"(~* ^.+\.(jpg|jpeg|gif|png|svg|js|css|mp3|ogg|mpe?g|avi|zip|gz|bz2?|rar|swf)$)"},
      {"nginxctl", "service nginx"},
      {"fpm-pool.d", "/etc/php5/fpm/pool.d"},
      {"fpm-sock.d", "/var/www/php-fpm"},
      {"fpm-service", "php5-fpm"},
      {"nginx", "nginx"},
      {"nginx-gzip-types",
       "text/plain text/css application/json application/x-javascript text/xml application/xml application/xml+rss "
       "text/javascript application/javascript"},
  };
  for (const auto& [name, value] : paths) axo_cf::SetPathDefault(name, value);
  // Built after the loop, as it takes its beginning from nginxctl: by default it becomes "service
  // nginx configtest", and with another nginxctl it follows that.
  axo_cf::SetPathDefault("nginx-configtest", axo_cf::GetPath("nginxctl") + " configtest");
}

void MakeForwardedSecret() {
  // A secret that is set stays. Replacing it at each start would part nginx from whatever still
  // holds the former one.
  if (!axo_cf::GetParam("ForwardedSecret").empty()) return;
  axo_cf::SetParam("ForwardedSecret", str::base64::Encode(str::Random(12)));
  AXO_LOG(logger, INFO, "New ForwardedSecret created");
}

// Ubuntu, and the Red Hat family from version 7 on, are asked through systemctl whether the
// service is enabled. Elsewhere, as on version 6 of that family, the init script's presence
// decides, even if the service is switched off.
bool HasPhpFpm() {
  const auto os = axo_env::GetOsType();
  if (os == axo_env::Ubuntu || (axo_env::IsRedHatFamily(os) && str::Int(axo_env::GetOsVersion()) > 6))
    return fronttools::SystemCtlEnabledPhpFpm();
  return axo_file::Exists("/etc/init.d/" + axo_cf::GetPath("fpm-service"));
}

TVO_MODULE(nginx, "") {
  RegisterPaths();
  MakeForwardedSecret();
  web::GarbageCollect(axo_cf::GetPath("nginx-rootpath"));
  web::GarbageCollect(axo_cf::GetPath("fpm-pool.d"));
  // "nginx -V" only prints how nginx was built, so it shows without side effects that the program
  // runs. On failure the module stops here, before it registers an event or a feature.
  if (axo_proc::Execute(axo_cf::GetPath("nginx") + " -V", 0).Result() != 0) throw axo_err::Missed("nginx", "");

  if (HasPhpFpm()) {
    tvo_api::AddFeature("php_fcgi_nginxfpm");
    apistat::ModuleInterface("web", "phpfpm");
  }

  Nginx.Register();
  new EventNginx;
  // Takes three commands: the gentle reload, the full restart, and the test of the configuration.
  new web::WebRestart("web.restart", "nginx.restart", ReloadCommand(),
                      reloader::UnlessOff("nginx", axo_cf::GetPath("nginxctl") + " restart"),
                      axo_cf::GetPath("nginx-configtest"));
  new EventReconfigureInitialize;
  new FinishNginxEdit;
  new FinishSuspend;
  RegisterChildEvents();

  tvo_api::AddFeature("nginx");
  tvo_api::AddFeature("https_redirect");
  apistat::ModuleInterface("web", "nginx_template");
}

}  // namespace
}  // namespace tvopriv_template_nginx
