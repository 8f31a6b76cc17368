// Tells administrators that root's password grows too old, or the account expires, as hosters' images and tutorials on
// hardening have it. Then cron runs none of root's jobs, and so there are no backups, no renewed certificates and no
// monitor.
#include <shadow.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>

#include <ctime>

namespace tvopriv_root_password {
namespace {

constexpr char OldPassword[] = "root_password", Period[] = "RootPasswordCheckPeriod";

/// Whether it is too old now, or will be within two weeks.
bool IsEnding() {
  char buffer[4096];
  spwd entry{}, *found = nullptr;
  if (getspnam_r("root", &entry, buffer, sizeof buffer, &found) != 0 || !found) return false;
  const long today = std::time(nullptr) / 86400;
  if (found->sp_expire >= 0 && found->sp_expire < today + 14) return true;
  return found->sp_lstchg == 0 || (found->sp_lstchg > 0 && found->sp_max >= 0 && found->sp_max < 99999 &&
                                   found->sp_lstchg + found->sp_max < today + 14);
}

void Tell() {
  tvo_api::RegisterProblem(OldPassword, "root", tvo_api::ProblemError, 60).Post();
}

struct CheckRootPassword : tvo_api::Action {
  CheckRootPassword() : Action("root.password", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session&) const override {
    IsEnding() ? Tell() : void(tvo_api::DeleteProblem(OldPassword, "root"));
  }
};

/// Cron may not call it any more.
struct EventDesktop : tvo_api::Event {
  EventDesktop() : Event("desktop", "root.password", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.auth.level() >= axo_access::Admin && IsEnding()) Tell();
  }
};

TVO_MODULE(root_password, "periodic problems") {
  axo_cf::AddParam(Period, "60");
  new CheckRootPassword;
  periodic::RegisterAction("root.password", "", Period);
  new EventDesktop;
  if (IsEnding()) Tell();
}

}  // namespace
}  // namespace tvopriv_root_password
