/*
 * Keeps a text file with one user name on a line, for users whose work was skipped over their
 * quota. Names gather in memory until Save appends them under a lock. While the file has content,
 * administrators get a banner on list pages that leads to the names, and closing it removes the
 * file.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/tvoapi.h>
#include <tvocommonbase/user_quota.h>

namespace {

const std::string BannerId = "user_quota_exceeded";

// Administrators see the notice, and only they can close it.
bool IsFor(const tvo_api::Session& ses) {
  return ses.auth.level() >= axo_access::Admin;
}

std::string Path() {
  return "var/" + tvo_api::GetAxoName() + "_exceeded_quota_users";
}

}  // namespace

namespace quota {

// A limit of 0 means none. Use equal to the limit is already too much: 100 of 100 is exceeded, 99
// is not.
bool IsExceeded(const tvo_limit::UserCursor& user) {
  const long limit = str::Int(tvo_limit::GetLimit(user, "quota"));
  return limit && str::Int(tvo_limit::GetUsed(user, "quota")) >= limit;
}

void UserExceeded::Save() {
  if (names_.empty()) return;
  axo_file::Lock file;
  if (!file.TryLock(Path(), true)) return;
  // Has is asked under the lock, so no other holder of it can append in between. Without the line
  // break the last old name and the first new one would run together.
  file.Append((Has() ? "\n" : "") + str::Join(names_, "\n"));
  names_.clear();
}

// The file may hold a name several times, as Save only appends; the set keeps one of each.
void UserExceeded::List(StringSet& names) const {
  for (const auto& name : str::Split<StringVector>(axo_file::ReadE(Path()), "\n"))
    if (!name.empty()) names.insert(name);
}

bool UserExceeded::Has() const {
  const axo_file::Info file(Path(), axo_file::IgnoreMissed);
  return !file.IsMissed() && file.Size() > 0;
}

void UserExceeded::Clear() {
  axo_file::RemoveFile(Path());
}

}  // namespace quota

namespace common_quotaexceeded_actions {

void ActionQuotaExceeded::List(tvo_api::Session& ses) const {
  StringSet names;
  quota::UserExceeded().List(names);
  for (const auto& name : names) {
    ses.NewElem();
    ses.AddChildNode("name", name);
  }
}

}  // namespace common_quotaexceeded_actions

namespace common_quotaexceeded_events {

void EventQuotaExceededBanner::AfterAction(tvo_api::Session& ses) const {
  using Banner = tvo_api::Session::Banner;
  if (!IsFor(ses) || ses.action.type() != "list" || !quota::UserExceeded().Has()) return;
  ses.NewBanner(BannerId, Banner::Warning).SetLink(BannerId, Banner::Func);
}

void EventDismissQuotaExceededBanner::BeforeExecute(tvo_api::Session& ses) const {
  if (IsFor(ses) && ses.Param("id") == BannerId) quota::UserExceeded().Clear();
}

}  // namespace common_quotaexceeded_events
