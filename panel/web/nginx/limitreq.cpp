/*
 * Ties nginx's request limits to the panel's functions for sites, users and the front server.
 * Saving a site writes its limit file and counting zone or removes both, and deleting a site takes
 * its resource folder and zone away. The events of sites and users queue their file changes as
 * jobs under web::LockConfig and ask for a reload on commit. An event of the front server only
 * leaves a mark in the property webgated_event, which the periodic action finds, acts on and
 * clears. The modules at the end register all this and see that the shared include exists.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/nginx/fronttools.h>
#include <web/web_misc.h>

// A shield against floods: a site takes so many requests in a second from one address, and answers the others with 429.
namespace tvopriv_nginx_template_limitreq {
namespace {

axo_log::Module logger("web", "panvera");

using fronttools::Nginx;
using tvo_api::Session;

constexpr char NoteKind[] = "nginx.resources";

// Asks the table by the exact name, so it tells a site from a user whose folder bears the same
// name.
bool SiteExists(const std::string& name) {
  return !tvo_db::GetCache()->Query("SELECT id FROM webdomain WHERE name = ?", name)->Eof();
}

// Serves both the deletion of a site and the handler for unfinished work. It may run for a site
// without a limit, since removing a zone that has no line changes nothing.
void RemoveResources(const std::string& site) {
  web::LockConfig();
  tvo_api::NoteUnfinished(NoteKind, site);
  const std::string folder = web::GetDataPath(site);
  new axo_job::RemoveFile(folder);
  AXO_DEBUG(logger, "deleted resource directory: '%s'", folder.c_str());
  fronttools::EraseTVOLimitRequest(site);
  Nginx.ReloadOnCommit();
}

struct EventWebdomainEdit : tvo_api::Event {
  EventWebdomainEdit() : Event("webdomain.edit", "nginx.limitreq", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    // An empty elid means a new site, whose name comes from the form; otherwise elid is the name
    // of the edited one.
    const std::string site = ses.Param(ses.Param("elid").empty() ? "name" : "elid");
    if (site.empty()) throw axo_err::Error("webdomain", "unknown_webdomain");
    web::LockConfig();
    if (const std::string folder = web::GetDataPath(site); !axo_file::Exists(folder)) {
      // Noted before the folder is made, so that the handler registered below can clear it away if
      // the site never gets into the table.
      tvo_api::NoteUnfinished(NoteKind, site);
      new axo_job::CreateDir(folder);
    }

    if (ses.Checked("ddosshield")) {
      Shield(site, static_cast<int>(str::Int(ses.Param("nginx_burstrequest"))), ses.Param("nginx_limitrequest"));
    } else {
      // The limit file and the zone go together, because nginx refuses a limit_req whose zone is
      // defined nowhere.
      new axo_job::RemoveFile(web::GetReqLimitPath(site));
      fronttools::DeleteTVOLimitRequest(site);
    }
    fronttools::FollowUploads(site);
    Nginx.ReloadOnCommit();
  }

  // For a.example with burst 5 and rate "10" the zone gets "rate=10r/s", and the site's file gets
  // "limit_req zone=a.example burst=5;". The zone comes first, as a rate that is no positive
  // number throws there, before the site's file is touched.
  static void Shield(const std::string& site, int burst, const std::string& rate) {
    fronttools::AppendTVOLimitRequest(site, burst, rate);
    // nginx refuses "burst=0", which is its default.
    const std::string limit = "limit_req zone=" + site + (burst > 0 ? " burst=" + str::Str(burst) : "") + ";\n";
    // nginx refuses with 503 by default; this turns it into 429 and lets the blacklist location
    // give the answer.
    const std::string answer = "error_page 503 =429 " + web::GetValidConfPath("nginx-blacklist") + ";\n";
    new axo_job::CreateFile(web::GetReqLimitPath(site), limit + answer);
  }
};

/// It acts after the function: only that knows whether there is such a site, and whether the caller may delete it.
struct EventWebdomainDelete : tvo_api::Event {
  EventWebdomainDelete() : Event("webdomain.delete.one", "nginx.limitreq.delete", After, "") {}

  void AfterExecute(Session& ses) const override {
    // A site that is dropped for a reconfiguration comes back, and the administrator's includes with it.
    if (!ses.Checked("webreconfigure")) RemoveResources(ses.Param("name"));
  }
};

struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.delete.one", "nginx.limitreq.delete", After, "") {}

  // Only before the function can one see whether the user was there. The answer is kept for
  // AfterExecute, which so tells a deletion from a name that never was a user's.
  void BeforeExecute(Session& ses) const override {
    ses.SetIParam("nginx_user_found", str::OnOff(UserExists(ses.Param("elid"))));
  }

  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("elid");
    if (ses.IParam("nginx_user_found") != "on" || UserExists(name)) return;
    // The folders of users and of sites lie side by side, and a user can be named like somebody's site.
    if (SiteExists(name)) return;
    web::LockConfig();
    new axo_job::RemoveFile(web::GetDataPath(name));
    Nginx.ReloadOnCommit();
  }

  static bool UserExists(const std::string& name) { return tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(name); }
};

struct EventWebgatedEdit : tvo_api::Event {
  EventWebgatedEdit() : Event("webgated.edit", "limitreq.webgated.edit", After, "") {}
  void AfterExecute(Session& ses) const override {
    // Merely opening the form leaves no mark. The periodic action asks only whether the property
    // is empty, not what it says.
    if (ses.IsSubmitted()) tvo_db::SetProp("webgated_event", "edit");
  }
};

struct EventWebgatedDelete : tvo_api::Event {
  EventWebgatedDelete() : Event("webgated.delete", "limitreq.webgated.delete", After, "") {}
  void AfterExecute(Session&) const override { tvo_db::SetProp("webgated_event", "delete"); }
};

/// Writes the answer for refused requests anew once the front server's addresses have changed.
struct ActionWebgatedPeriodic : tvo_api::Action {
  ActionWebgatedPeriodic() : Action("nginx.limitreq", axo_access::AccessAdmin) {}
  void Execute(Session&) const override {
    if (tvo_db::GetProp("webgated_event").empty()) return;
    web::LockConfig();
    // CheckBlackConf leaves an existing file alone, so the old one has to go first. The mark is
    // cleared last: an error before that leaves it for the next run.
    new axo_job::RemoveFile(fronttools::GetBlackConf());
    fronttools::CheckBlackConf();
    tvo_db::SetProp("webgated_event", "");
  }
};

// Only removes the file; the module nginx_limitreq_check, which depends on this one, writes it
// again from the template.
void Fix26006() {
  if (tvo_api::Fix fix("fix_26006_nginx_blacklist", true); fix) axo_file::RemoveFile(fronttools::GetBlackConf());
}

TVO_MODULE(nginx_limitreq, "nginx tvodb tvolimit periodic") {
  new EventWebdomainEdit;
  new EventWebdomainDelete;
  new EventWebgatedEdit;
  new EventWebgatedDelete;
  new ActionWebgatedPeriodic;
  new EventUserDelete;
  // A site that did get into the table keeps its folder and zone.
  tvo_api::OnUnfinished(NoteKind, [](const std::string& site, StringMap) {
    if (!SiteExists(site)) RemoveResources(site);
  });
  axo_cf::AddParam("LimitReqPeriod", "1");
  periodic::RegisterAction("nginx.limitreq", "", "LimitReqPeriod");
  // Written only when missing, so the random text stays the same from one start to the next.
  if (!axo_file::Exists("var/tvolimitreq")) axo_file::Create("var/tvolimitreq", str::hex::Encode(str::Random(128)));
  Fix26006();
}

TVO_MODULE(nginx_limitreq_check, "nginx_limitreq axo:finish") {
  fronttools::CheckBlackConf();
}

}  // namespace
}  // namespace tvopriv_nginx_template_limitreq
