// A site's error pages, redirects and protected folders in its nginx file, and what else keeps that file in step.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <web/nginx/fronttools.h>
#include <web/nginx/vhost.h>
#include <web/patterns.h>
#include <web/site_children.h>
#include <web/web_misc.h>

namespace tvopriv_template_nginx {
namespace {

axo_log::Module logger("web", "panvera");

using axo_template::NullValue;
using axo_template::ParserTemplate;
using axo_template::Value;
using fronttools::Nginx;
using tvo_api::Event;
using tvo_api::Session;
using web::EventFinishChild;

const EventFinishChild::Route PageRoute{Nginx, "#20", "tmp_nginx_base_path", "current_confpath"};
const EventFinishChild::Route AccessRoute{Nginx, "#20", "tmp_nginx_access_path", "current_confpath"};

/// Empty when there is nothing to merge.
std::string FileToChange(Session& ses) {
  return web::HasChangedChild(ses) ? Nginx.ChildTarget(ses, web::GetNginxStashConfigPath) : "";
}

ParserTemplate Open(Session& ses, const std::string& file) {
  ParserTemplate parser = Nginx.Parser(axo_file::Read(file));
  FillSiteValues(ses, parser);
  return parser;
}

// ---- Error pages and redirects

class EventWebExt : public Event {
 public:
  explicit EventWebExt(const std::string& function) : Event(function, "nginx." + function, After, "#300") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!web::HasChangedChild(ses)) return;
    if (const std::string file = FileToChange(ses); !file.empty()) Execute(ses, file);
    SetBackendParams(ses);
  }

 protected:
  virtual void Execute(Session& ses, const std::string& file) const = 0;
};

void MergeErrorPage(Session& ses, const std::string& file, const char* state) {
  ParserTemplate parser = Open(ses, file);
  web::ApplyTemplate(parser.SetValue("ERROR", NullValue(), state), "nginx-error-page.template");
  PageRoute.Stage(ses, parser, file);
}

std::string Flag(const std::string& status, const std::string& url) {
  const std::string flag = GetRewriteFlag(static_cast<int>(str::Int(status)));
  // With "last" nginx takes any other URL for a path below the root, and follows its ".." out of there.
  return flag != "last" || url.starts_with("http://") || url.starts_with("https://") ? flag : "redirect";
}

void MergeRewrite(Session& ses, const std::string& file, const char* state) {
  const std::string path = ses.Param("path"), url = ses.Param("url");
  const std::string old_path = ses.OldValue("path"), old_status = ses.OldValue("status");
  ParserTemplate parser = Open(ses, file);
  parser.SetValue("REDIRECT", NullValue(), state);
  parser.SetValue("PATH", old_path.empty() ? Value(NullValue()) : RewritePath(old_path), RewritePath(path));
  parser.SetValue("FLAG", old_status.empty() ? Value(NullValue()) : Flag(old_status, ses.OldValue("url")),
                  Flag(ses.Param("status"), url));
  parser.SetValue("PATH_REST", NullValue(), path.ends_with('/') && url.ends_with('/') ? "$1" : "");
  web::ApplyTemplate(parser, "nginx-rewrite.template");
  PageRoute.Stage(ses, parser, file);
}

struct EventCreateErrorPage : EventWebExt {
  EventCreateErrorPage() : EventWebExt("webdomain.error.edit") {}
  void Execute(Session& ses, const std::string& file) const override { MergeErrorPage(ses, file, "on"); }
};

struct EventDeleteErrorPage : EventWebExt {
  EventDeleteErrorPage() : EventWebExt("webdomain.error.delete.one") {}
  void Execute(Session& ses, const std::string& file) const override { MergeErrorPage(ses, file, "off"); }
};

struct EventCreateRewrite : EventWebExt {
  EventCreateRewrite() : EventWebExt("webdomain.redirect.edit") {}
  void Execute(Session& ses, const std::string& file) const override { MergeRewrite(ses, file, "on"); }
};

struct EventDeleteRewrite : EventWebExt {
  EventDeleteRewrite() : EventWebExt("webdomain.redirect.delete.one") {}
  void Execute(Session& ses, const std::string& file) const override { MergeRewrite(ses, file, "off"); }
};

using FinishCreateErrorPage = EventFinishChild;
using FinishDeleteErrorPage = EventFinishChild;
using FinishCreateRewrite = EventFinishChild;
using FinishDeleteRewrite = EventFinishChild;

// ---- The site and its certificate

/// The location of a protected folder repeats settings of the site, so each save writes it again.
struct NginxFixDirAccess : Event {
  NginxFixDirAccess() : Event("webdomain.edit", "nginx_fixdiraccess", Before, "action_process") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("elid").empty()) return;
    ses.SetIParam("fix_child_diraccess", "on");
    // A new server block has none of the three.
    if (ses.IParam("enable_ssl") != "on" && !ses.IHas("nginx_create_config")) return;
    for (const char* flag : {"fix_child_error", "fix_child_redirect"}) ses.SetIParam(flag, "on");
  }
};

struct EventSSLCaCrt : Event {
  explicit EventSSLCaCrt(const std::string& function) : Event(function, "nginx.sslcacrt ", After, "#200") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    web::ChangeChainOfSites(ses, Nginx, "", fronttools::ChangeSSLChainCertificate);
  }
};

struct EventWebFillDbValuesOnGet : Event {
  EventWebFillDbValuesOnGet()
      : Event("webdomain.edit", "webdomain.edit.fill_nginxpath_to_ses", After, "webdomain.edit.fill_db_to_ses#1000") {}
  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.IsGet() && ses.Has("elid") && ses.IHas("dbvalue_filled")) GetNginxConfigPath(ses);
  }
};

struct EventGetWebdomainConfigValues : Event {
  EventGetWebdomainConfigValues()
      : Event("webdomain.get_conf_values", "webdomain.get_conf_values.nginx_path", After, "#1000") {}
  void AfterExecute(Session& ses) const override {
    if (ses.IsGet() && ses.Has("elid")) GetNginxConfigPath(ses);
  }
};

// ---- Protected folders

void MergeLocation(ParserTemplate& parser, bool locked, bool location, const std::string& passwords) {
  parser.SetValue("ACCESS", NullValue(), locked ? "on" : "off");
  parser.SetValue("CREATE_ACCESS_LOCATION", NullValue(), location ? "on" : "off");
  parser.SetValue("AUTH_FILE", NullValue(), web::SafeInQuotes(passwords));
  parser.SetValue("AUTH_REALM", NullValue(), axo_cf::GetParam("AuthRealm"));
  web::ApplyTemplate(parser, "nginx-access.template");
}

void MergeDetours(const Session& ses, ParserTemplate& parser) {
  const std::string path = ses.Param("path");
  std::string below = path.substr(1) + "/";
  const std::string label = str::GetWord(below, '/');
  parser.SetValue("DETOUR", NullValue(), web::DetourPattern(path));
  parser.SetValue("AS_SUBDOMAIN", NullValue(),
                  "^(?!" + web::LiteralPattern(ses.Param("name")) + "/)" + web::LiteralPattern(label) +
                      "(?:[.][^/]*)?/" + web::LiteralPattern(below));
  web::ApplyTemplate(parser, "nginx-detour.template");
}

bool IsProtected(const Session& ses, const std::string& path) {
  return !tvo_db::GetCache()
              ->Query("SELECT d.id FROM webdomain_access_dir d JOIN webdomain w ON w.id = d.webdomain WHERE w.name = " +
                      tvo_db::Escape(ses.Param("name")) + " AND d.path = " + tvo_db::Escape(path))
              ->Eof();
}

/// The location of the statistics stands beside that of "/". Without a password of its own it gets the whole site's.
void MergeStatistics(const Session& ses, ParserTemplate& parser) {
  if (IsProtected(ses, "/webstat")) return;
  const std::string analyzer = ses.Param("analyzer");
  parser.SetValue("LOCATION_PATH", NullValue(), "/webstat/");
  MergeLocation(parser, IsProtected(ses, "/"), analyzer == "awstats" || analyzer == "webalizer",
                ses.IParam("site_conf_path"));
}

void MergeAccess(Session& ses, bool locked, bool location) {
  const std::string file = FileToChange(ses), path = ses.Param("path");
  if (file.empty()) return;
  ParserTemplate parser = Open(ses, file);
  MergeLocation(parser, locked, location, ses.IParam("conf_path"));
  if (path != "/") MergeDetours(ses, parser);
  if (path == "/" || path == "/webstat") MergeStatistics(ses, parser);
  AccessRoute.Stage(ses, parser, file);
}

struct EventAccessEdit : Event {
  EventAccessEdit() : Event("webdomain.diraccess.edit", "nginx", After, "") {}
  void AfterExecute(Session& ses) const override { MergeAccess(ses, true, true); }
};

struct EventAccessDelete : Event {
  EventAccessDelete() : Event("webdomain.diraccess.delete.one", "nginx", After, "") {}
  void AfterExecute(Session& ses) const override {
    // These locations are the site's own.
    MergeAccess(ses, false,
                ses.Has("analyzer_secure") || ses.Param("elid") == "/webstat" || ses.Param("location_path") == "/");
  }
};

using FinishAccessEdit = EventFinishChild;
using FinishAccessDelete = EventFinishChild;

TVO_MODULE(nginx_access, "") {
  new EventAccessEdit;
  new EventAccessDelete;
  new FinishAccessEdit("webdomain.diraccess.edit", "nginxfin_access_edit", AccessRoute);
  new FinishAccessDelete("webdomain.diraccess.delete.one", "nginxfin_access_delete", AccessRoute);
}

}  // namespace

void RegisterChildEvents() {
  new EventCreateErrorPage;
  new EventDeleteErrorPage;
  new EventCreateRewrite;
  new EventDeleteRewrite;
  new NginxFixDirAccess;
  new FinishDeleteErrorPage("webdomain.error.delete.one", "nginxfin_delete_error_page", PageRoute);
  new FinishCreateErrorPage("webdomain.error.edit", "nginxfin_create_error_page", PageRoute);
  new FinishCreateRewrite("webdomain.redirect.edit", "nginxfin_create_error_page", PageRoute);
  new FinishDeleteRewrite("webdomain.redirect.delete.one", "nginxfin_create_error_page", PageRoute);
  new EventWebFillDbValuesOnGet;
  for (const char* function : {"sslcert.hardreplace", "sslcert.prolong"}) new EventSSLCaCrt(function);
  new EventGetWebdomainConfigValues;
}

}  // namespace tvopriv_template_nginx
