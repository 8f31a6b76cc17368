// A site's error pages, redirects and protected folders in its Apache file, and what else keeps that file in step.
#include <libaxo/axofile.h>
#include <tvoapi/stdconfig.h>
#include <web/apache/vhost.h>
#include <web/bulk_change.h>
#include <web/httpdtools/httpdtools.h>
#include <web/patterns.h>
#include <web/site_children.h>
#include <web/web_misc.h>

namespace tvopriv_template_apache {
namespace {

using axo_file::ConcatPath;
using axo_template::NullValue;
using axo_template::ParserTemplate;
using httpdtools::Apache;
using tvo_api::Event;
using tvo_api::Session;
using web::EventFinishChild;
using web::SavesOldSite;

const web::ChildRoute PageRoute{Apache,          web::GetStashApacheConfigPath, FillSiteValues, "#10",
                                "curr_confpath", "tmp_apache_base_path"};
// Folders have a parameter of their own for the temporary path, so that their merges are kept
// apart from those of error pages and redirects.
const web::ChildRoute AccessRoute = PageRoute.WithTmpParam("tmp_access_path");

// ---- Error pages and redirects

/// Merges a template in which that value says whether its lines come or go.
class EventWebExt : public Event {
 public:
  // The subclasses differ only in these four arguments. Deleting merges the same template as
  // creating, with the state "off" instead of "on".
  EventWebExt(const std::string& function, const char* text, const char* value, const char* state)
      : Event(function, "apache." + function, After, "#200"), template_(text), value_(value), state_(state) {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    PageRoute.Merge(ses, [&](ParserTemplate& parser) {
      // A redirect's. RedirectMatch encodes "%" once more.
      const bool exact = ses.IParam("leads_below") == "on" && ses.Param("url").find('%') == std::string::npos;
      // With leads_below "on", the address "/old" gives "on" and "/a%20b" gives "off". Error pages
      // pass through here as well and get the value too.
      parser.SetValue("EXACT", NullValue(), str::OnOff(exact));
      web::ApplyTemplate(parser.SetValue(value_, NullValue(), state_), template_);
    });
  }

 private:
  const std::string template_, value_, state_;
};

struct EventCreateErrorDocument : EventWebExt {
  EventCreateErrorDocument() : EventWebExt("webdomain.error.edit", "apache2-error-page.template", "ERROR", "on") {}
};

struct EventDeleteErrorDocument : EventWebExt {
  EventDeleteErrorDocument()
      : EventWebExt("webdomain.error.delete.one", "apache2-error-page.template", "ERROR", "off") {}
};

struct EventCreateRedirect : EventWebExt {
  EventCreateRedirect() : EventWebExt("webdomain.redirect.edit", "apache2-redirect.template", "REDIRECT", "on") {}
};

struct EventDeleteRedirect : EventWebExt {
  EventDeleteRedirect()
      : EventWebExt("webdomain.redirect.delete.one", "apache2-redirect.template", "REDIRECT", "off") {}
};

using FinishErrorPageEdit = EventFinishChild;
using FinishErrorPageDelete = EventFinishChild;
using FinishRedirectEdit = EventFinishChild;
using FinishRedirectDelete = EventFinishChild;

// ---- The site and its certificate

/// A new host for TLS has none of the three.
struct ApacheFixParams : Event {
  ApacheFixParams() : Event("webdomain.edit", "apache_fix_params", Before, "action_process") {}
  void AfterExecute(Session& ses) const override {
    if (SavesOldSite(ses) && ses.IParam("enable_ssl") == "on") web::RewriteAllChildren(ses);
  }
};

/// With other names, or other subdomains, requests reach a protected folder by other paths.
struct ApacheFixDirAccess : Event {
  // Must come before action_process, so that the flag is already in the session when the save
  // itself runs.
  ApacheFixDirAccess() : Event("webdomain.edit", "apache_fixdiraccess", Before, "action_process") {}
  void AfterExecute(Session& ses) const override {
    // Compares the plain text, so the same aliases in another order count as a change too. That
    // costs a needless rewrite but never misses a real one.
    const auto changed = [&ses](const char* field) { return ses.Param(field) != ses.OldValue(field); };
    if (SavesOldSite(ses) && (ses.Checked("analyzer_secure") || changed("autosubdomain") || changed("aliases")))
      ses.SetIParam("fix_child_diraccess", "on");
  }
};

struct EventSSLCaCrt : Event {
  explicit EventSSLCaCrt(const std::string& function) : Event(function, "apache.sslcacrt ", After, "#200") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // Its presence after the loop is taken as the sign that some site was changed. A value left
    // from the request would cause a test and a reload for nothing.
    ses.DelIParam("webdomain_name");
    {
      // One test for all: until the last site has changed, it may name a chain that is gone.
      const web::BulkChange bulk(web::BulkChange::None);
      // COALESCE keeps the sites without a PHP mode: in SQL, NULL != 'x' is not true, so they
      // would drop out. Sites in the nginx FPM mode are left out on purpose by this condition.
      web::ChangeChainOfSites(ses, Apache, " AND COALESCE(php_mode, '') != 'php_mode_fcgi_nginxfpm'",
                              httpdtools::ChangeSSLChainCertificate);
    }
    if (!ses.IHas("webdomain_name")) return;
    // The lock comes before the test, and the reload is only asked for once the test is through.
    // The reload itself waits for the commit.
    web::LockConfig();
    Apache.test("");
    Apache.ReloadOnCommit();
  }
};

// ---- Protected folders

/// The paths by which requests reach the folder `path`, with these settings of the site. Apache compares them as they
/// are written, before it follows a link.
StringSet Locations(const Session& ses, const std::string& mode, const std::string& aliases) {
  const std::string path = ses.Param("path");
  StringSet locations;
  for (const auto& root : Roots(ses, mode, aliases)) locations.insert(ConcatPath(root, path));
  // For "/" the root's own path is enough, since a Directory section also holds for the folders
  // below it.
  if (mode == "autosubdomain_subdir" && path != "/") locations.insert(ConcatPath(ses.Param("docroot"), "*", path));
  return locations;
}

// With the settings as they are being saved. FixAccessDir calls the longer form to get the paths
// of the old ones.
StringSet Locations(const Session& ses) {
  return Locations(ses, ses.Param("autosubdomain"), ses.Param("aliases"));
}

// Only LOCATION_PATH changes from one round to the next, so whatever else the template needs must
// be set in the parser beforehand. An empty set merges nothing.
void MergeEach(ParserTemplate& parser, const StringSet& locations, const char* text) {
  for (const auto& location : locations)
    web::ApplyTemplate(parser.SetValue("LOCATION_PATH", NullValue(), web::SafeInQuotes(location)), text);
}

// Locking and unlocking share this path, and `locked` tells the template whether the sections come
// or go.
void MergeAccess(const Session& ses, ParserTemplate& parser, const StringSet& locations, bool locked) {
  const std::string realm = axo_cf::GetParam("AuthRealm");
  parser.SetValue("ACCESS", NullValue(), str::OnOff(locked));
  // The quotes are part of the value when locking: a realm Private is given as "Private" then, and
  // bare when unlocking.
  parser.SetValue("AUTH_REALM", NullValue(), locked ? '"' + realm + '"' : realm);
  parser.SetValue("AUTH_FILE", NullValue(), web::SafeInQuotes(ses.IParam("served_path")));
  parser.SetValue("PUBLIC_SCRIPT", NullValue(), str::OnOff(locked && web::HasPublicScript(ses)));
  MergeEach(parser, locations, "apache2-access.template");
  // The pattern already contains the folder's path, so it is merged once for each root and not for
  // each location. A protected root has no detour.
  if (const std::string path = ses.Param("path"); path != "/") {
    parser.SetValue("DETOUR", NullValue(), web::DetourPattern(path));
    MergeEach(parser, Roots(ses, ses.Param("autosubdomain"), ses.Param("aliases")), "apache2-detour.template");
  }
}

struct EventAccessEdit : Event {
  // FixAccessDir names this event, "apache", as the one it must precede. Another name here would
  // lose that order.
  EventAccessEdit() : Event("webdomain.diraccess.edit", "apache", After, "") {}
  void AfterExecute(Session& ses) const override {
    AccessRoute.Merge(ses, [&ses](ParserTemplate& parser) { MergeAccess(ses, parser, Locations(ses), true); });
  }
};

struct EventAccessDelete : Event {
  EventAccessDelete() : Event("webdomain.diraccess.delete.one", "apache", After, "") {}
  void AfterExecute(Session& ses) const override {
    AccessRoute.Merge(ses, [&ses](ParserTemplate& parser) {
      StringSet locations = Locations(ses);
      // Adds the path under the site's name beside the root, whatever the mode is now. For the
      // root /www/shop, the name shop.example and the path /private that is
      // /www/shop.example/private. If the set has it already, nothing changes.
      locations.insert(
          ConcatPath(axo_file::SplitPath(ses.Param("docroot")).first, ses.Param("name"), ses.Param("path")));
      MergeAccess(ses, parser, locations, false);
    });
  }
};

/// In a save of the site: takes out the sections of the paths that no longer lead to the folder.
struct FixAccessDir : Event {
  FixAccessDir() : Event("webdomain.diraccess.edit", "fix_access_dir", Before, "apache") {}

  void AfterExecute(Session& ses) const override {
    if (!web::HasChangedChild(ses)) return;
    // What the old settings gave, less what the new ones give. If the alias b.example is dropped
    // in the mode autosubdomain_dir, only /www/b.example/private is left to take out. A path still
    // in use must not stay in the set, or its section would go as well.
    StringSet stale = Locations(ses, ses.OldValue("autosubdomain"), ses.OldValue("aliases"));
    for (const auto& location : Locations(ses)) stale.erase(location);
    if (stale.empty()) return;
    AccessRoute.Merge(ses,
                      [&stale](ParserTemplate& parser) { MergeEach(parser, stale, "apache2-directory.template"); });
    // Finished here and not left to the event at the end, so the removal is complete before
    // EventAccessEdit merges the present paths.
    AccessRoute.Finish(ses);
  }
};

using FinishAccessEdit = EventFinishChild;
using FinishAccessDelete = EventFinishChild;

TVO_MODULE(apache_access, "") {
  new EventAccessEdit;
  new EventAccessDelete;
  new FinishAccessEdit("webdomain.diraccess.edit", "apachefin_access_edit", AccessRoute);
  new FinishAccessDelete("webdomain.diraccess.delete.one", "apachefin_access_edit", AccessRoute);
  new FixAccessDir;
}

}  // namespace

void RegisterChildEvents() {
  new EventCreateErrorDocument;
  new EventDeleteErrorDocument;
  new EventCreateRedirect;
  new EventDeleteRedirect;
  new ApacheFixParams;
  new ApacheFixDirAccess;
  // Each of these four completes what the event of the same function has merged, so both must use
  // the same route.
  new FinishErrorPageEdit("webdomain.error.edit", "apachefin_errpage_edit", PageRoute);
  new FinishErrorPageDelete("webdomain.error.delete.one", "apachefin_errpage_delete", PageRoute);
  new FinishRedirectEdit("webdomain.redirect.edit", "apachefin_redirect_edit", PageRoute);
  new FinishRedirectDelete("webdomain.redirect.delete.one", "apachefin_redirect_delete", PageRoute);
  web::RegisterReadBack(Apache, "#1100", GetApacheConfigPath);
  for (const char* function : {"sslcert.hardreplace", "sslcert.prolong"}) new EventSSLCaCrt(function);
}

}  // namespace tvopriv_template_apache
