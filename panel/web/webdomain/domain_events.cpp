/*
 * Carries the creation and deletion of DNS domains over to web sites. Both hooks act only on a
 * submitted form with its "webdomain" box ticked. They read the tables at most, and make each
 * change by submitting webdomain.edit or webdomain.delete in the caller's session.
 */
#include <libaxo/axostr.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/events.h>
#include <web/webdomain/limits.h>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

// The ids of the sites that have one of these names, by their own names. For a hosting user only his.
StringMap SitesCalled(const Session& ses, const StringSet& names) {
  // The LEFT JOIN keeps sites without an alias.
  std::string sql =
      Sql("SELECT webdomain.name, webdomain.id FROM webdomain"
          " LEFT JOIN webdomain_alias ON webdomain.id = webdomain_alias.webdomain"
          " INNER JOIN users ON webdomain.users = users.id"
          " WHERE (webdomain.name IN (?) OR webdomain_alias.name IN (?))",
          names, names);
  // The brackets around the OR above matter here: AND binds tighter, so without them another
  // user's site would still match by its own name.
  if (ses.auth.level() == axo_access::User) sql += Sql(" AND users.name = ?", ses.auth.name());
  StringMap sites;
  // A site matched through several aliases comes in several rows; the map keeps one.
  for (const auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next())
    sites[row->AsString(0)] = row->AsString(1);
  return sites;
}

}  // namespace

void EventAutoCreate::AfterExecute(Session& ses) const {
  // A filled elid means that an existing domain was saved.
  if (!ses.IsSubmitted() || !ses.Param("elid").empty() || !ses.Checked("webdomain")) return;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string name = ses.Param("name"), address = ses.Param("ip_existing");
  const UserCursor owner = ChooseOwner(ses, ses.Param("owner"));
  tvo_api::Submit(ses, "webdomain.edit",
                  {{"name", name},
                   {"aliases", name.starts_with("www.") ? "" : "www." + name},
                   {"email", "webmaster@" + name},
                   {"owner", owner->Name},
                   {"php", str::OnOff(BeginsWithPhp(owner))},
                   {"ipsrc", address.empty() ? "auto" : "manual"},  // the domain's form doesn't always offer a choice
                   {"ipaddrs", address},
                   {"log_access", "on"},
                   {"log_error", "on"}});
}

void EventDomainEvent::AfterExecute(Session& ses) const {
  if (!ses.IsSubmitted() || !ses.Checked("webdomain")) return;
  const auto deleted = str::Split<StringSet>(str::Trim(ses.Param("elid")), ", ");
  if (deleted.empty()) return;

  const StringMap sites = SitesCalled(ses, deleted);
  // A loop of its own, so that a throw here comes before the first change.
  for (const auto& [name, id] : sites) tvo_api::RequireSeen(ses, "webdomain", name);
  for (const auto& [name, id] : sites)
    if (deleted.contains(name)) tvo_api::Submit(ses, "webdomain.delete", {{"elid", name}});
  for (const auto& [name, id] : sites) {
    if (deleted.contains(name)) continue;
    auto names = str::Split<StringVector>(str::Append(name, ActionWebDomain::GetAliasesById(id, name), " "), " ");
    std::erase_if(names, [&deleted](const std::string& alias) { return deleted.contains(alias); });
    tvo_api::Submit(ses, "webdomain.edit", {{"elid", name}, {"aliases", str::Join(names, " ")}});
  }
}

}  // namespace tvopriv_action_webdomain
