/*
 * Takes down a site, and a deleted user's folders in the web servers' settings. Before a site
 * goes, its error pages, redirects and protected folders are deleted through their own functions,
 * while the site can still be asked for them by name. The deletion then describes the site in the
 * session's parameters, drops or removes its row, and last works out what this has freed. That
 * order matters: the description reads rows that the removal takes away, and the freed addresses
 * can only be told afterwards.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvodb/tvodb.h>
#include <web/web_server.h>
#include <web/webdomain/description.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/events.h>

namespace tvopriv_action_webdomain {
namespace {

// Has to run while the rows of names and addresses still exist, as two of the values are queried
// by the site's Id.
void Describe(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  ses.SetIParam("owner", owner->Id);
  ses.SetParam("owner", owner->Name);
  ses.SetParam("analyzer", site->Analyzer);
  ses.SetParam("name", site->Name);
  ses.SetParam("aliases", ActionWebDomain::GetAliasesById(site->Id, site->Name));
  ses.SetParam("ipaddrs", ActionWebDomain::GetIpAddrsById(site->Id));
  ses.SetParam("foreground", site->Foreground);
  ses.SetParam("secure", site->Secure);
}

// When the site no longer counts. `ssl_port` is empty for one without HTTPS.
void DescribeFreedBinds(Session& ses, const std::string& ssl_port) {
  const std::string addresses = ses.Param("ipaddrs");
  std::string binds = ActionWebDomain::GetUnusedIp(addresses);
  if (!ssl_port.empty()) str::inpl::Append(binds, ActionWebDomain::GetUnusedBind(addresses, ssl_port), " ");
  ses.DelIParam("unused_bind");  // those of the group's site before
  if (!binds.empty()) ses.SetIParam("unused_bind", binds);
}

}  // namespace

// Lists the site's entries, joins the values of `key` into one "elid" and deletes them in a single
// request. A site without entries causes no request.
void EventWebDomainBeforeDelete::ChildDelete(Session& ses, const std::string& site, const std::string& list,
                                             const std::string& key) {
  const auto children = tvo_api::InternalCall(ses, list, {{"elid", site}, {"out", "devel"}});
  std::string keys;
  for (const auto& child : children.GetNodes("/doc/elem/" + key)) keys = axo_session::AppendElid(keys, child.Str());
  if (keys.empty()) return;
  const std::string func = list + ".delete";
  const auto request = tvo_api::InternalConnection(ses.conn, func, "");
  request->set_param("plid", site);
  request->set_param("elid", keys);
  request->set_param("internal_site_going", "on");  // the web servers' files go whole
  if (ses.Checked("webreconfigure")) request->set_param("webreconfigure", "on");
  tvo_api::Submit(*request, ses.auth, func);
}

void EventWebDomainBeforeDelete::BeforeExecute(Session& ses) const {
  const std::string name = ses.Param("elid");
  // Taken before the lookup, so that the check and the deletions below see the same state.
  web::LockConfig();  // as in ActionWebDomain::Find
  if (!tvo_db::GetCache()->Get<Domain>()->Name.Lookup(name)) return;
  GetDomain(ses, name);  // refuses a stranger
  tvo_api::NoteUnfinished("webdomain", name);
  ChildDelete(ses, name, "webdomain.error", "code");
  ChildDelete(ses, name, "webdomain.redirect", "path");
  ChildDelete(ses, name, "webdomain.diraccess", "path");
}

void ActionWebDomain::Del(Session& ses, const std::string& elid) const {
  const Record site = GetCursor();
  if (!FindAndCheck(ses, site, elid)) tvo_api::SkipOne();
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const UserCursor owner = GetOwner(site);
  // Read now, since the record is gone when the freed binds are worked out.
  const std::string ssl_port = site->Secure ? site->SslPort.AsString() : "";
  Describe(ses, site, owner);

  if (ses.Checked("webreconfigure")) {
    if (ses.auth.level() < axo_access::Super)
      throw axo_err::Access("function", ses.action.name()).add_message("msgval", ses.action.name());
    // The row stays here and is only marked. AddFPMInfo counts rows with dropped_down = 'off', so
    // the site leaves the count as a deleted one does.
    site->DroppedDown = true;
    site->Post();
  } else {
    if (ses.Checked("remove_directory")) RemoveDocRoot(site, owner);
    site->Delete();  // with its names and addresses
  }
  DescribeFreedBinds(ses, ssl_port);
  // Comes after the change, so that this site is no longer in the number.
  AddFPMInfo(ses, owner->Id);
}

void RemoveVhostsDirectories(const std::string& user, const StringVector& servers) {
  for (const auto& server : servers) {
    // For "nginx" this looks up "nginx-vhosts". A server without such a path is skipped, or the
    // user's name alone would be the path to remove.
    const std::string vhosts = axo_cf::GetPath(server + "-vhosts");
    if (vhosts.empty()) continue;
    AXO_DEBUG(logger, "Remove %s vhosts directory", server.c_str());
    web::LockConfig();
    new axo_job::RemoveFile(axo_file::ConcatPath(vhosts, user));
  }
}

void EventUserDelete::BeforeExecute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  RemoveVhostsDirectories(tvo_db::UserByName(ses.Param("elid"))->Name, {"apache", "nginx"});
}

}  // namespace tvopriv_action_webdomain
