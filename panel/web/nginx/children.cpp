// A site's error pages, redirects and protected folders in its nginx file, and what else keeps that file in step.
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

const web::ChildRoute PageRoute{Nginx, web::GetNginxStashConfigPath, FillSiteValues,
                                "#20", "current_confpath",           "tmp_nginx_base_path"};
// Differs from PageRoute only in the parameter that keeps the temporary path, so that the two
// kinds of change don't meet there.
const web::ChildRoute AccessRoute = PageRoute.WithTmpParam("tmp_nginx_access_path");

// ---- Error pages and redirects

class EventWebExt : public Event {
 public:
  explicit EventWebExt(const std::string& function) : Event(function, "nginx." + function, After, "#300") {}

  // The frame for the four hooks below: a request that changes nothing leaves nginx's file alone,
  // otherwise Execute fills the template and the backend's parameters follow the merge. The
  // finishing hooks registered at the end work on the same route.
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!web::HasChangedChild(ses)) return;
    PageRoute.Merge(ses, [&](ParserTemplate& parser) { Execute(ses, parser); });
    SetBackendParams(ses);
  }

 protected:
  virtual void Execute(const Session& ses, ParserTemplate& parser) const = 0;
};

// Making and removing go through one template, and only the state tells them apart.
void MergeErrorPage(ParserTemplate& parser, const char* state) {
  web::ApplyTemplate(parser.SetValue("ERROR", NullValue(), state), "nginx-error-page.template");
}

std::string Flag(const std::string& status, const std::string& url) {
  const std::string flag = GetRewriteFlag(static_cast<int>(str::Int(status)));
  // With "last" nginx takes any other URL for a path below the root, and follows its ".." out of there.
  return flag != "last" || url.starts_with("http://") || url.starts_with("https://") ? flag : "redirect";
}

// Creates, changes or removes a redirect, as the state says. SetValue gets the value before the
// change and the one after it, with NullValue where there was none, as for a new redirect.
void MergeRewrite(const Session& ses, ParserTemplate& parser, const char* state) {
  const std::string path = ses.Param("path"), url = ses.Param("url");
  const std::string old_path = ses.OldValue("path"), old_status = ses.OldValue("status");
  const bool with_rest = ses.IParam("leads_below") != "on";
  parser.SetValue("FLAG", old_status.empty() ? Value(NullValue()) : Flag(old_status, ses.OldValue("url")),
                  Flag(ses.Param("status"), url));
  // From "/old/" to "/new/" the rest of the path is carried over as $1. If either lacks the slash
  // at its end, or leads_below is "on", nothing is added to the URL.
  parser.SetValue("PATH_REST", NullValue(), with_rest && path.ends_with('/') && url.ends_with('/') ? "$1" : "");
  const auto merge = [&](bool rest, const char* there) {
    parser.SetValue("REDIRECT", NullValue(), there);
    parser.SetValue("PATH", old_path.empty() ? Value(NullValue()) : RewritePath(old_path, rest),
                    RewritePath(path, rest));
    web::ApplyTemplate(parser, "nginx-rewrite.template");
  };
  // A path with a slash at its end can be matched with or without its rest. The form that isn't
  // wanted is switched off first, and then the wanted one gets its state, so a changed leads_below
  // leaves no second rule behind.
  if (path.ends_with('/') || old_path.ends_with('/')) merge(!with_rest, "off");  // it may have led elsewhere before
  merge(with_rest, state);
}

struct EventCreateErrorPage : EventWebExt {
  EventCreateErrorPage() : EventWebExt("webdomain.error.edit") {}
  void Execute(const Session& ses, ParserTemplate& parser) const override {
    // Who is sent elsewhere is never asked for his password. Apache passes over such a page by itself.
    const bool is_lost = ses.Param("code") == "401" && ses.Param("uri").find("://") != std::string::npos;
    // A page for 401 with "://" in its address is merged as "off", just like a deleted one.
    MergeErrorPage(parser, is_lost ? "off" : "on");
  }
};

struct EventDeleteErrorPage : EventWebExt {
  EventDeleteErrorPage() : EventWebExt("webdomain.error.delete.one") {}
  void Execute(const Session&, ParserTemplate& parser) const override { MergeErrorPage(parser, "off"); }
};

struct EventCreateRewrite : EventWebExt {
  EventCreateRewrite() : EventWebExt("webdomain.redirect.edit") {}
  void Execute(const Session& ses, ParserTemplate& parser) const override { MergeRewrite(ses, parser, "on"); }
};

struct EventDeleteRewrite : EventWebExt {
  EventDeleteRewrite() : EventWebExt("webdomain.redirect.delete.one") {}
  void Execute(const Session& ses, ParserTemplate& parser) const override { MergeRewrite(ses, parser, "off"); }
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
    if (!web::SavesOldSite(ses)) return;
    // Each save of an existing site sets this, while the rewriting of all children below waits for
    // SSL or a new server block.
    ses.SetIParam("fix_child_diraccess", "on");
    // A new server block has none of the three.
    if (ses.IParam("enable_ssl") == "on" || ses.IHas("nginx_create_config")) web::RewriteAllChildren(ses);
  }
};

struct EventSSLCaCrt : Event {
  explicit EventSSLCaCrt(const std::string& function) : Event(function, "nginx.sslcacrt ", After, "#200") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    web::ChangeChainOfSites(ses, Nginx, "", fronttools::ChangeSSLChainCertificate);
  }
};

// ---- Protected folders

void MergeLocation(ParserTemplate& parser, bool locked, bool location, const std::string& passwords) {
  parser.SetValue("ACCESS", NullValue(), str::OnOff(locked));
  parser.SetValue("CREATE_ACCESS_LOCATION", NullValue(), str::OnOff(location));
  parser.SetValue("AUTH_FILE", NullValue(), web::SafeInQuotes(passwords));
  parser.SetValue("AUTH_REALM", NullValue(), axo_cf::GetParam("AuthRealm"));
  web::ApplyTemplate(parser, "nginx-access.template");
}

// Covers the other paths that lead to a protected folder. For "/private/docs" of the site
// example.com the label is "private" and the part below it "docs/", so AS_SUBDOMAIN matches
// "private/docs/" and "private.example.com/docs/", where the folder's first part stands as a host
// name. The path must begin with a slash, which is cut off here.
void MergeDetours(const Session& ses, ParserTemplate& parser) {
  const std::string path = ses.Param("path");
  std::string below = path.substr(1) + "/";
  const std::string label = str::GetWord(below, '/');
  parser.SetValue("DETOUR", NullValue(), web::DetourPattern(path));
  // The slash at the end keeps "/private" from taking in "/private2".
  parser.SetValue("INSIDE", NullValue(), web::LiteralPattern(path) + "/");
  // The look-ahead leaves out the site's own name. Without it the folder "/docs" of a site
  // "docs.example" would match everything below that site's name, since the label may be followed
  // by a dot and more.
  parser.SetValue("AS_SUBDOMAIN", NullValue(),
                  "^(?!" + web::LiteralPattern(ses.Param("name")) + "/)" + web::LiteralPattern(label) +
                      "(?:[.][^/]*)?/" + web::LiteralPattern(below));
  web::ApplyTemplate(parser, "nginx-detour.template");
}

/// The location of the statistics stands beside that of "/". Without a password of its own it gets the whole site's.
void MergeStatistics(const Session& ses, ParserTemplate& parser) {
  if (web::IsProtected(ses, "/webstat")) return;
  const std::string analyzer = ses.Param("analyzer");
  // This overwrites LOCATION_PATH in the parser that the folder's own merges use, so it must come
  // after them.
  parser.SetValue("LOCATION_PATH", NullValue(), "/webstat/");
  MergeLocation(parser, web::IsProtected(ses, "/"), analyzer == "awstats" || analyzer == "webalizer",
                ses.IParam("site_served_path"));
}

void MergeAccess(Session& ses, bool locked, bool location) {
  AccessRoute.Merge(ses, [&](ParserTemplate& parser) {
    const std::string path = ses.Param("path");
    parser.SetValue("PUBLIC_SCRIPT", NullValue(), str::OnOff(web::HasPublicScript(ses)));
    MergeLocation(parser, locked, location, ses.IParam("served_path"));
    // For "/" there would be no label to build a pattern from.
    if (path != "/") MergeDetours(ses, parser);
    // A change at either can change whose password guards the statistics: once "/webstat" loses
    // its own, that of "/" applies.
    if (path == "/" || path == "/webstat") MergeStatistics(ses, parser);
  });
}

struct EventAccessEdit : Event {
  EventAccessEdit() : Event("webdomain.diraccess.edit", "nginx", After, "") {}
  void AfterExecute(Session& ses) const override { MergeAccess(ses, true, true); }
};

// Goes through the same merge as an edit, with access off. Where none of the three conditions
// holds, the folder's location is switched off as well.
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

// A hook that merges needs a finishing hook for the same function and on the same route, so a new
// kind of child has to add both.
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
  web::RegisterReadBack(Nginx, "#1000", GetNginxConfigPath);
  for (const char* function : {"sslcert.hardreplace", "sslcert.prolong"}) new EventSSLCaCrt(function);
}

}  // namespace tvopriv_template_nginx
