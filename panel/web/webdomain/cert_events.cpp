/*
 * Links certificates to the sites that use them. One hook counts a certificate's secure sites
 * before an action runs and leaves the number in the request; another marks the used ones in a
 * finished list; the last asks for a web restart afterwards. The first two match by owner and
 * certificate name, as two owners may use the same name.
 */
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/events.h>

#include <algorithm>
#include <map>

namespace tvopriv_action_webdomain {

using tvo_db::Sql;

void EventSSLCheck::BeforeExecute(Session& ses) const {
  std::string owner = ses.Param("elid");
  if (owner.empty()) return;
  const std::string name = str::RGetWord(owner, std::string("%#%"));
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // A hosting user is looked up by login, whatever owner the `elid` names.
  if (!user->Name.Lookup(ses.auth.level() == axo_access::User ? ses.auth.name() : owner)) return;

  int count = tvo_db::GetCache()
                  ->Query("SELECT COUNT(*) FROM webdomain WHERE users=? AND ssl_cert=? AND secure='on'", user->Id, name)
                  ->Int();
  // Adds to the number sent along: 2 sites here and 3 from the request give 5, while -5 counts as
  // 0.
  if (ses.Has("use_count")) {
    // A caller could send a negative one, and have the files of a running site deleted.
    count += static_cast<int>(std::clamp(str::Int(ses.Param("use_count")), 0L, 1'000'000L));
    AXO_DEBUG(logger, "use_count = %d", count);
  }
  ses.SetParam("use_count", str::Str(count));
}

void SslListBusyEvent::AfterExecute(Session& ses) const {
  const auto names = ses.xml.GetNodes("/doc/elem/name");
  const bool own = ses.auth.level() == axo_access::User;
  // Levels between user and administrator get no marks.
  if (names.empty() || (!own && ses.auth.level() < axo_access::Admin)) return;

  std::map<std::string, StringMap> sites;  // by owner and certificate
  const auto row = tvo_db::GetCache()->Query(
      "SELECT u.name, w.ssl_cert, w.name FROM webdomain w INNER JOIN users u ON u.id=w.users WHERE w.secure = 'on'" +
      (own ? Sql(" AND u.id = ?", ses.auth.ext("id")) : ""));
  for (; !row->Eof(); row->Next()) str::inpl::Append(sites[row->AsString(0)][row->AsString(1)], row->AsString(2), " ");

  for (const auto& name : names) {
    const auto cert = name.Parent();
    const std::string users = sites[own ? ses.auth.name() : cert.Text("owner")][name.Str()];
    if (users.empty()) continue;
    const auto active = cert.FindNode("active");
    (active ? active : cert.AppendChild("active")).SetContent("on");
    cert.AppendChild("webdomains", users);
  }
}

void EventWebRestartOn::AfterExecute(Session& ses) const {
  // A form that is merely opened has changed nothing yet.
  if (!is_form_ || ses.IsSubmitted()) tvo_api::InternalCall("web.restart");
}

}  // namespace tvopriv_action_webdomain
