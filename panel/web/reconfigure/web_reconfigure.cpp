// When the set-up of web servers changes, all sites are taken out of the old one and saved into the new one. Their rows
// stay meanwhile, marked as dropped, so the second half can be repeated.
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action_group.h>
#include <tvoapi/problems.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/lost_addresses.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <web/bulk_change.h>

#include <algorithm>
#include <optional>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

using tvo_api::Session;
using tvo_api::SessionConnection;

constexpr axo_access::AccessMask SuperAndSystem = 0xC0000000;

/// A parameter of webreconfigure.finalize: its caller has the servers tested and reloaded when all sites are back.
const std::string Bulk = "bulk";

StringVector Texts(const axo_xml::Xml& reply, const std::string& path) {
  StringVector texts;
  for (const auto& node : reply.GetNodes(path)) texts.push_back(node.Str());
  return texts;
}

const std::string LostAddresses = "webdomain.lostaddresses";

StringVector SitesWithoutAddress() {
  return tvo_api::WithLostAddress(
      "SELECT w.name, i.value FROM webdomain w INNER JOIN webdomain_ipaddr i ON i.webdomain=w.id WHERE "
      "w.dropped_down<>'on' ORDER BY w.name");
}

/// Those whose file nginx lacks: a purge of its package takes all that is in its folder.
StringVector SitesWithoutFile() {
  StringVector sites;
  if (!tvo_api::HasFeature("nginx")) return sites;
  for (auto row = tvo_db::GetCache()->Query("SELECT w.name, u.name FROM webdomain w INNER JOIN users u ON u.id=w.users "
                                            "WHERE w.dropped_down<>'on' ORDER BY w.name");
       !row->Eof(); row->Next())
    if (!axo_file::Exists(
            axo_file::ConcatPath(axo_cf::GetPath("nginx-vhosts"), row->AsString(1), row->AsString(0) + ".conf")))
      sites.push_back(row->AsString(0));
  return sites;
}

// ---- What a site has besides its own settings

struct Children {
  const char* list;
  const char* key;
  const char* flag;  // the internal parameter with which a save of the site asks for that
};

// The users of a protected folder come back with its password file, which stays while there is nothing to mend:
// thousands can have a password, and all other changes wait while a site is saved.
const Children SiteChildren[] = {
    {"webdomain.error", "code", "fix_child_error"},
    {"webdomain.redirect", "path", "fix_child_redirect"},
    {"webdomain.diraccess", "path", "fix_child_diraccess"},
};

/// Saves such children of a site again. As the panel itself: who may save a site need not have the right to its lists,
/// and a refused call would leave the site without its passwords, in silence.
void ChildRestore(Session& ses, const std::string& site, const Children& kind) {
  if (!tvo_api::HasAction(kind.list)) return;
  SessionConnection connection(ses);
  const auto call = [&connection](const std::string& func) {
    return tvo_api::Submit(connection, tvo_api::Authenticate(), func);
  };
  connection.del_param("su");
  connection.del_param("restore");
  connection.del_param("tconvert");
  connection.set_param("plid", "");
  connection.set_param("elid", site);
  connection.set_param("webreconfigure", "on");
  connection.set_param("child_restore", "on");
  StringVector keys = Texts(call(kind.list), std::string("/doc/elem/") + kind.key);
  std::ranges::sort(keys, std::greater());  // a redirect of a folder hides those within that stand behind it
  connection.set_param("plid", site);
  connection.set_param("sok", "ok");
  for (const auto& key : keys) {
    connection.set_param("elid", key);
    call(std::string(kind.list) + ".edit");
  }
}

/// A file that Apache's plug-in has begun anew has nothing of the site's children.
struct ApacheFixChild : tvo_api::Event {
  ApacheFixChild() : Event("webdomain.edit", "apache_fixchild", After, "apache") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("elid").empty() || ses.IParam("apache_create_config") != "on") return;
    for (const auto& kind : SiteChildren) ses.SetIParam(kind.flag, "on");
  }
};

struct ActionProcessFixes : tvo_api::Event {
  ActionProcessFixes() : Event("webdomain.edit", "action_process", After, "apache_fixchild") {}

  void AfterExecute(Session& ses) const override {
    AXO_DEBUG(logger, "%s", "Reconfigure child objects for Apache");
    for (const auto& kind : SiteChildren)
      if (ses.IHas(kind.flag)) ChildRestore(ses, ses.Param("elid"), kind);
  }
};

// ---- The two halves

struct ActionWebReconfigureInitialize : tvo_api::Action {
  ActionWebReconfigureInitialize() : Action("webreconfigure.initialize", SuperAndSystem) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.Checked("shutdown")) DropSites(ses);
    ses.Ok();
  }

  // The servers hear of it from their own hooks on this function.
  static void DropSites(const Session& ses) {
    const BulkChange bulk(BulkChange::None);
    SessionConnection connection(ses);
    connection.del_param("webreconfigure");
    const StringVector sites = Texts(tvo_api::Submit(connection, ses.auth, "webdomain"), "/doc/elem/name");
    connection.set_param("sok", "ok");
    connection.set_param("webreconfigure", "on");
    for (const auto& site : sites) {
      AXO_LOG(logger, INFO, "dropping web domain '%s' for reconfigure", site.c_str());
      connection.set_param("elid", str::puny::Encode(site));
      for (const char* server : {"apache", "nginx"}) new axo_job::RemoveFile(KeptFile(server, str::puny::Encode(site)));
      tvo_api::Submit(connection, ses.auth, "webdomain.delete");
    }
  }
};

/// Others hang their hooks on it, which prepare the servers for the sites.
struct ActionWebReconfigureWebserver : tvo_api::Action {
  ActionWebReconfigureWebserver() : Action("webreconfigure.webserver", SuperAndSystem) {}
  void Execute(Session& ses) const override { ses.Ok(); }
};

/// Each site has a request of its own: one that fails stays dropped alone.
struct ActionWebReconfigureFinalize : tvo_api::GroupAction {
  ActionWebReconfigureFinalize() : GroupAction("webreconfigure.finalize", SuperAndSystem) {
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
  }

  void ProcessOne(Session& ses, const std::string& site) const override {
    AXO_LOG(logger, INFO, "restoring dropped web domain '%s'", site.c_str());
    std::optional<BulkChange> bulk;
    if (ses.Checked(Bulk)) bulk.emplace(BulkChange::EachAlone);
    SessionConnection connection(ses);
    connection.set_param("sok", "ok");
    if (ses.Checked("restore") && ses.Has("backupdir_apache"))
      connection.set_param("backup_apache_conf", axo_file::ConcatPath(ses.Param("backupdir_apache"), site + ".conf"));
    tvo_api::Submit(connection, ses.auth, "webdomain.edit");
    for (const auto& kind : SiteChildren) ChildRestore(ses, site, kind);
  }
};

/// Each server's hook on it ends with a whole test and a reload. Until its queries are answered this request must write
/// no row: they would wait for its lock.
class ActionWebReconfigureRestore : public tvo_api::Action {
 public:
  ActionWebReconfigureRestore() : Action("webreconfigure.restore", SuperAndSystem) {
    tvo_api::OnUnfinished(name(), [](const std::string&, StringMap) { new axo_job::CallOnCommit("web.restart", ""); });
  }

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    AXO_LOG(logger, INFO, "%s", "Restoring all web-domains");
    axo_client::Local core("panvera", "webreconfigure");

    AXO_LOG(logger, INFO, "%s", "Get webdomain list");
    const auto list = [&core](const std::string& dropped) {
      return Texts(core.Query("func=webdomain", {{"webreconfigure", dropped}, {"out", "devel"}}).xml, "/doc/elem/name");
    };
    StringVector sites = list("on");
    // Sites from before a new version get what it does otherwise by one more save.
    const tvo_api::Fix fix("sites_saved_again_", true, tvo_api::SetUpVersion());
    if (fix)
      for (const auto& site : list("off")) sites.push_back(site);
    else if (ses.Checked(LostAddresses))
      for (const auto& site : SitesWithoutAddress()) sites.push_back(site);
    else
      for (const auto& site : SitesWithoutFile()) sites.push_back(site);

    AXO_LOG(logger, INFO, "%s", "Configuring webservers");
    core.Query("func=webreconfigure.webserver", StringMap{{"listen_default", "on"}, {"out", "devel"}});
    if (sites.empty()) {
      AXO_LOG(logger, INFO, "%s", "Webdomain list is empty. Skip webdomain reconfiguring");
      return;
    }

    AXO_LOG(logger, INFO, "%s", "Reconfiguring webdomains");
    tvo_api::NoteUnfinished(name(), "reload");
    std::string bad, renewed;
    for (const auto& site : BringBack(ses, core, sites, renewed)) {
      const auto row = tvo_db::GetCache()->Query("SELECT id FROM webdomain WHERE name = ?", str::puny::Encode(site));
      if (!row->Eof()) str::inpl::Append(bad, str::puny::Decode(site), ", ");  // else it was deleted meanwhile
    }
    if (!renewed.empty()) ses.NewNode("renewed_domains", renewed);
    if (!bad.empty()) Report(ses, bad);
  }

 private:
  // These return the sites that failed.

  /// What was written by hand for the old servers must not keep a site from the new ones. `renewed` are those that have
  /// lost it.
  static StringVector BringBack(const Session& ses, axo_client::Client& core, const StringVector& sites,
                                std::string& renewed) {
    const StringVector refused = Finalize(ses, core, sites, "off");
    if (refused.empty()) return {};
    const StringVector failed = Finalize(ses, core, refused, "on");
    for (const auto& site : refused) {
      if (std::ranges::count(failed, site)) continue;
      AXO_LOG(logger, WARNING,
              "The web servers refuse the old files of '%s', kept in var/webreconfigure. It has new ones.",
              site.c_str());
      str::inpl::Append(renewed, str::puny::Encode(site), " ");
    }
    return failed;
  }

  static StringVector Finalize(const Session& ses, axo_client::Client& core, const StringVector& sites,
                               const std::string& without_kept) {
    StringMap params = {
        {"out", "devel"}, {"restore", "on"}, {Bulk, "on"}, {"without_kept", without_kept}, {"elid", ""}};
    for (const auto& site : sites) str::inpl::Append(params["elid"], str::puny::Encode(site), ", ");
    StringVector forwarded;
    ses.GetParams(forwarded);
    for (const auto& name : forwarded)
      if (name != "func") params.emplace(name, ses.Param(name));

    try {
      const auto reply = core.Query("func=webreconfigure.finalize", params);
      StringVector failed;
      for (const auto& warning : reply.xml.GetNodes("/doc/warning")) failed.push_back(warning.GetProp("elid"));
      return failed;
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "webreconfigure.finalize failed with '%s'", error.what());
      return sites;
    }
  }

  static void Report(Session& ses, const std::string& bad) {
    AXO_LOG(logger, ERROR, "web-domains '%s' did not turned on after reconfigure, registering problem", bad.c_str());
    const std::string id = "webreconfigure." + std::string(axo_date::DateTime());
    tvo_api::RegisterProblem("web_reconfigure", id, tvo_api::ProblemError, 0).add_message("object", "domains").Post();
    ses.NewNode("bad_domains", bad);
  }
};

/// Gives each of the sites another address. One may also only be late, so that by itself it only sees whether all are
/// back.
struct SolveLostAddresses : tvo_api::Problem {
  SolveLostAddresses() : Problem(LostAddresses, axo_access::AccessAdmin) {}
  bool Solve(Session& ses, const std::string&, const tvo_api::ProblemParams&) const override {
    if (ses.Checked("autosolve") || SitesWithoutAddress().empty()) return SitesWithoutAddress().empty();
    tvo_api::RequirePublicAddress("SELECT DISTINCT value FROM webdomain_ipaddr");
    axo_client::Local("panvera", "webreconfigure").Query("func=webreconfigure.restore&" + LostAddresses + "=on");
    return SitesWithoutAddress().empty();
  }
};

/// An administrator changes and saves them one by one.
struct SolveDroppedSites : tvo_api::Problem {
  SolveDroppedSites() : Problem("web_reconfigure", axo_access::AccessAdmin) {}
  bool Solve(Session&, const std::string&, const tvo_api::ProblemParams&) const override {
    return !tvo_db::GetCache()->Query("SELECT count(*) FROM webdomain WHERE dropped_down='on'")->Int();
  }
};

TVO_MODULE(weblostaddresses, "webreconfigure problems") {
  tvo_api::WatchLostAddresses(LostAddresses, SitesWithoutAddress);
}

TVO_MODULE(webreconfigure, "webdomain") {
  new SolveLostAddresses;
  new SolveDroppedSites;
  new ActionWebReconfigureInitialize;
  new ActionWebReconfigureFinalize;
  new ActionWebReconfigureRestore;
  new ActionWebReconfigureWebserver;
  new ApacheFixChild;
  new ActionProcessFixes;
}

}  // namespace
}  // namespace web
