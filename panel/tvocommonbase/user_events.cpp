/*
 * Finds out where disk space runs short and tells of it in two ways: a banner on the page, made
 * from numbers the caller passes in, and rows in the session for users and mailboxes close to
 * their limits. Closing the banner stores the time in a property that CheckBannerHideDate reads
 * back; ShowDiskSpaceBanner doesn't ask for it, so its caller has to. A last event takes entries
 * out of the menu.
 */
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvocommonbase/user_events.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace common_user_space_events {
namespace {

using tvo_api::Session;

axo_log::Module logger("account", "panvera");

const std::string BannerId = "diskspace_notify";
const std::string HideProp = "hide_diskspace_notify";

// Chooses where the time of closing is kept: in one shared property from Super upwards, else in
// the user's own. Reading and writing must both go by this, or a closed banner would stay up.
bool InCommon(const Session& ses) {
  return ses.auth.level() >= axo_access::Super;
}

// The setting comes from a LEFT JOIN, so it is NULL for a user who has none stored; that counts as
// "off".
std::string Enabled(const axo_db::QueryPtr& row) {
  return row->IsNull(row->ColId("enabled")) ? "off" : row->AsString("enabled");
}

// In MiB. Who is told only when nothing is left never reads it: all letters to his mailboxes here are refused then.
bool HasRoom(std::int64_t limit, std::int64_t used, std::int64_t enough) {
  // A limit of 0 means unlimited. Otherwise a tenth of the limit is held in reserve, but no more
  // than `enough`. With `enough` at 250, a limit of 1000 has no room from 900 on, and one of 10000
  // from 9750 on. With `enough` at 0 there is room until the whole limit is used.
  return !limit || limit - std::min(limit / 10, enough) > used;
}

}  // namespace

void ShowDiskSpaceBanner(Session& ses, const std::string& total, const std::string& used,
                         const std::string& threshold) {
  AXO_DEBUG(logger, "check show disk space banner. total %s, used %s", total.c_str(), used.c_str());
  if (total.empty() || used.empty() || threshold.empty()) return;
  const std::int64_t all = str::Int64(total), taken = str::Int64(used);
  if (all <= 0) return;
  // Use above the total counts as nothing free; a negative number would turn into a huge one in
  // the unsigned cast below.
  const std::int64_t free = std::max<std::int64_t>(all - taken, 0);
  // A server's bytes times 100 may be more than 64 bits hold.
  const auto percent =
      static_cast<long>(static_cast<unsigned __int128>(free) * 100 / static_cast<unsigned __int128>(all));
  // The division rounds down: 109 free of 1000 gives 10, so a threshold of 10 still shows the
  // banner.
  if (percent > str::Int(threshold)) return;
  AXO_DEBUG(logger, "%s", "show banner");
  ses.NewBanner(BannerId, Session::Banner::Warning)
      .SetParam("total", total)
      .SetParam("free", str::Str(free))
      .SetParam("value", str::Str(percent));
}

bool CheckBannerHideDate(const Session& ses) {
  const std::string hidden = InCommon(ses)
                                 ? tvo_db::GetProp(HideProp)
                                 : tvo_db::GetUserProp(static_cast<int>(str::Int(ses.auth.ext("id"))), HideProp);
  if (hidden.empty()) return true;
  axo_date::DateTime until(hidden);
  // Closed at 15:00, the banner stays away until 15:00 on the next day.
  until.AddDays(1);
  if (!(until > axo_date::DateTime())) return true;
  AXO_DEBUG(logger, "%s", "disk space banner is currently hidden");
  return false;
}

void EventHideDiskSpace::AfterExecute(Session& ses) const {
  const std::string id = ses.Param("id");
  AXO_DEBUG(logger, "user '%s' dismiss '%s'", ses.auth.name().c_str(), id.c_str());
  // Both ids end in the same property, so closing either banner counts for both.
  if (ses.auth.level() < 2 || (id != BannerId && id != BannerId + "_nodes")) return;
  const std::string now = axo_date::DateTime().AsDateTime();
  if (InCommon(ses)) {
    tvo_db::SetProp(HideProp, now);
  } else {
    tvo_db::SetUserProp(static_cast<int>(str::Int(ses.auth.ext("id"))), HideProp, now);
  }
}

void EventDiskSpaceEmailNotify::BeforeExecute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // The test of ens.name belongs to the join: in WHERE it would drop the users who have no setting
  // stored.
  for (auto row = tvo_db::GetCache()->Query(
           "SELECT u.id AS user, ens.value AS enabled FROM users AS u LEFT JOIN email_notify_settings AS ens"
           " ON u.id=ens.users AND ens.name='free_space' WHERE u.level='16' OR u.level='24'");
       !row->Eof(); row->Next()) {
    const std::string id = row->AsString("user");
    // One cursor serves all rows, so it has to be moved to this user before his limits are read.
    user->Assert(id);
    const std::string quota = tvo_limit::GetLimit(user, "quota");
    const std::string used = tvo_limit::GetUsed(user, "quota");
    // Of resellers it is what they have given away, and nothing is refused for that.
    const int enough = user->Level == axo_access::User ? 250 : 0;
    if (HasRoom(str::Int64(quota), str::Int64(used), enough)) continue;
    ses.NewElem();
    ses.AddChildNode("key", "free_space.disk");
    ses.AddChildNode("user", id);
    ses.AddChildNode("quota", quota);
    ses.AddChildNode("used", used);
    ses.AddChildNode("enabled", Enabled(row));
  }
}

void EventEmailBoxFreeSpaceNotify::BeforeExecute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // A mailbox gets its user through its domain, and the setting is that user's, not the mailbox's
  // own.
  for (auto row = tvo_db::GetCache()->Query(
           "SELECT e.name AS name, e.maxsize AS maxsize, e.used AS used, ed.users AS user, ens.value AS enabled,"
           " ed.name AS domain FROM email AS e INNER JOIN emaildomain AS ed ON e.domain=ed.id"
           " LEFT JOIN email_notify_settings AS ens ON ed.users=ens.users AND ens.name='free_space'");
       !row->Eof(); row->Next()) {
    const std::string size = row->AsString("maxsize"), used = row->AsString("used");
    if (HasRoom(str::Int64(size), str::Int64(used), 25)) continue;  // a letter with large files may take that
    ses.NewElem();
    ses.AddChildNode("key", "free_space.email");
    ses.AddChildNode("maxsize", size);
    ses.AddChildNode("used", used);
    ses.AddChildNode("user", row->AsString("user"));
    // Gives name@domain, with the domain turned back from punycode for people to read.
    ses.AddChildNode("box", str::Append(row->AsString("name"), str::puny::Decode(row->AsString("domain")), "@"));
    ses.AddChildNode("enabled", Enabled(row));
  }
}

}  // namespace common_user_space_events

void common_user_database_events::EventRemoveMyAdmin::AfterExecute(tvo_api::Session& ses) const {
  // Administrators keep the entries, whatever their limit is.
  if (ses.auth.level() < axo_access::User || ses.auth.level() >= axo_access::Admin) return;
  const auto user = tvo_db::UserByName(ses.auth.name());
  if (tvo_limit::GetLimit(user, "db") == "0")
    ses.xml.RemoveNodes("/doc/mainmenu/node/node[@name='phpmyadmin' or @name='phppgadmin']");
}
