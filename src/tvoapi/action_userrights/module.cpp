#include <tvoapi/action_userrights/events.h>
#include <tvoapi/action_userrights/group.h>
#include <tvoapi/action_userrights/page.h>

namespace tvo_api::userrights {
namespace {

/// Names of groups go into ids and quoted texts.
struct CheckGroupName : CheckValue {
  CheckGroupName() : CheckValue("groupname", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override {
    return value.find_first_of("\\\n\"") == std::string::npos;
  }
};

TVO_MODULE(userrights, "") {
  MakeEvents();
  MakeFilterEvents();
  new RightsGroup;
  new UserRightsAction;
  new CheckGroupName;
}

}  // namespace
}  // namespace tvo_api::userrights
