#include <tvoapi/action/registry.h>
#include <tvoapi/connection.h>
#include <tvoapi/rights.h>
#include <tvoapi/userrights.h>

#include <atomic>

namespace tvo_api {

using action::logger;

namespace {

std::atomic<bool> allow_all_internal_calls{false};

// A list that reaches its limit of rows is cut, not refused.
template <class Step>
void Limited(Session& ses, Step step) {
  try {
    step();
  } catch (const axo_session::BaseSession::RecordLimitExceeded&) {
    AXO_LOG(logger, WARNING, "RecordLimit exceeded in function %s", ses.action.name().c_str());
    ses.NewBanner("recordlimit", axo_session::BaseSession::Banner::Warning);
  }
}

}  // namespace

void SetAllowAllInternalCalls() {
  allow_all_internal_calls = true;
}

bool Action::CheckAccess(const Authen&) const {
  return true;
}

bool Action::Authorize(const Authen& who) const {
  const int level = who.level();
  if (level == 31 || who.ext("ext_internal") == "on") return true;
  const auto mask = access();
  if (level == 0) return mask & 1;
  if (mask & 2) return true;
  return mask & 1u << (level & 31) && CheckAccess(who) && HasFuncAccess(who, mask, name_);
}

bool Action::AuthorizeBySession(Session& ses) const {
  if (!Authorize(ses.auth)) return false;
  if (allow_all_internal_calls && ses.conn.isInternal()) return true;
  if (ses.auth.ext("ext_internal") == "on") return true;  // to see what there is, allowed or not
  const auto mask = access();
  if (ses.auth.level() > 29 || mask & 2 || HasAllRights(ses.auth)) return true;
  // Whoever acts as another user keeps his own limits, as in HasFuncAccess.
  for (auto user = ses.auth.data().get(); user; user = user->parent.get()) {
    if (user->level > 29) continue;
    const auto rule = rights::GetFuncAccess(user->name, name_);
    if (!ses.Has("elid") && rule.hasCreate()) continue;
    if (!(tvo_api::IsModify(ses) ? rule.hasWrite() : rule.hasRead())) return false;
  }
  return true;
}

void Action::Run(Session& ses) const {
  const auto& hooks = events();
  for (const Event* event : hooks) Limited(ses, [&] { event->BeforeExecute(ses); });
  Limited(ses, [&] { Execute(ses); });
  for (const Event* event : hooks) Limited(ses, [&] { event->AfterExecute(ses); });
}

}  // namespace tvo_api
