#include <tvoapi/rights.h>
#include <tvoapi/userrights.h>

namespace tvo_api {

int GetFuncAccess(const std::string& user, int level, const std::string& func) {
  constexpr int all = AccessRead | AccessWrite | AccessCreate;
  if (rights::GetGlobalAccessPolicy() != rights::PolicyFiles) {
    if (level > 29 || rights::GetSuperAccess(user)) return all;
    return rights::GetFuncAccess(user, func).isNone() ? 0 : all;
  }
  return AccessDefault | all;
}

}  // namespace tvo_api
