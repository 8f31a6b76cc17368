/*
 * Finds the caller's account and domain for each operation of a list and hands both to the
 * overload that does the work.
 */
#include <plugins/cloudflare/sub_lists.h>
#include <tvodb/tvodb.h>

namespace cloudflare_common {

CFListRefreshAction::CFListRefreshAction(const std::string& name, const tvopriv_cloudflare::CloudFlare& list)
    : Child(name, list), refresh_(this) {
  set_one_per_proc(tvo_api::GroupModeOnePerProc);  // each asks Cloudflare, which can't be taken back
}

void CFListRefreshAction::Redirect(tvo_api::Session& ses, MethodType method, const std::string& elid) const {
  const auto user = tvopriv_cloudflare::OwnAccount(ses);
  // A list is opened from a domain, so the domain is its elid; in the other operations elid is the
  // element and plid the domain.
  const auto domain = tvopriv_cloudflare::OwnDomain(ses, ses.Param(method == MethodType::List ? "elid" : "plid"));
  if (!user || !domain) return;
  switch (method) {
    case MethodType::List:
      return List(ses, user, domain);
    case MethodType::Get:
      return Get(ses, elid, user, domain);
    case MethodType::Set:
      return Set(ses, elid, user, domain);
    case MethodType::Del:
      return Del(ses, elid, user, domain);
    case MethodType::Refresh:
      return Refresh(ses, user, domain);
  }
}

}  // namespace cloudflare_common

bool tvopriv_cloudflare::ShouldUpdateRecords(const std::string& table, const std::string& webdomain) {
  // A count of 0 gives true. Only the site can be bound, as a placeholder can't stand for a
  // table's name.
  return !tvo_db::GetCache()->Query("SELECT COUNT(*) FROM " + table + " WHERE webdomain=?", webdomain)->Int();
}
