/*
 * Carries what happens to a user over to his sites. EventUserEvent submits the matching action for
 * them before the user's own one runs, and ActionWake resumes the sites of a user who is active.
 * Both take the configuration lock before they read the sites, and gather the names into one elid
 * for a single call.
 */
#include <tvodb/tvodb.h>
#include <web/web_server.h>
#include <web/webdomain/events.h>
#include <web/webdomain/repairs.h>

namespace tvopriv_action_webdomain {

void EventUserEvent::BeforeExecute(Session& ses) const {
  const std::string name = ses.Param("elid");
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (name.empty() || !user->Name.Lookup(name)) return;
  // For an active user this compares with ".resume", for a suspended one with ".suspend", so a
  // change that has already happened ends here. ".delete" equals neither and goes on.
  if (suffix_ == (user->Active ? ".resume" : ".suspend")) {
    AXO_DEBUG(logger, "user '%s' already %s", name.c_str(), user->Active ? "resumed" : "suspended");
    return;
  }

  web::LockConfig();  // from here on he gets no more sites
  std::string sites;
  const auto site =
      tvo_db::GetCache()->Query("SELECT webdomain.name FROM webdomain WHERE webdomain.users = ?", user->Id);
  for (; !site->Eof(); site->Next()) sites = axo_session::AppendElid(sites, site->AsString(0));
  if (sites.empty()) return;

  StringMap params = {{"elid", sites}};
  if (const std::string proxied = ses.Param("nginx_proxy_local_domains"); !proxied.empty())
    params["nginx_proxy_local_domains"] = proxied;
  tvo_api::Submit("webdomain" + suffix_, params);
}

void ActionWake::Execute(Session& ses) const {
  web::LockConfig();  // he may just be suspended
  const UserCursor user = tvo_db::UserByName(ses.Param("user"));
  if (!user->Active) return;
  std::string sites;
  // Takes up only the sites that bear int_suspend; one that is off without it stays off.
  const auto site = tvo_db::GetCache()->Query(
      "SELECT name FROM webdomain WHERE users=? AND active='off' AND int_suspend='on'", user->Id);
  for (; !site->Eof(); site->Next()) sites = axo_session::AppendElid(sites, site->AsString(0));
  if (!sites.empty()) tvo_api::Submit("webdomain.resume", {{"elid", sites}});
}

void EventAwaitReload::BeforeExecute(Session&) const {
  web::AwaitReload();
}

void EventWebDomainAfterCreate::AfterExecute(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  const SiteCursor site = GetDomain(ses, ses.Param("name"));
  // A missing parameter counts as false, since just "on" is taken for a yes.
  site->ApacheUsed = ses.IParam("apache_used") == "on";
  site->Post();
}

}  // namespace tvopriv_action_webdomain
