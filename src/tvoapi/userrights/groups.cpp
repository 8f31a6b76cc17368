#include <libaxo/axolog.h>
#include <tvoapi/userrights.h>

#include <map>

namespace tvo_api {
namespace {

axo_log::Module logger("action", "core");

std::map<std::string, StringList>& Groups() {
  static auto groups = new std::map<std::string, StringList>;
  return *groups;
}

}  // namespace

void AddActionToGroup(const std::string& action, const std::string& group) {
  AXO_LOG(logger, EXT, "Add action '%s' to action group '%s'", action.c_str(), group.c_str());
  Groups()[group].push_back(action);
}

void DropActionFromGroup(const std::string& action, const std::string& group) {
  const auto members = Groups().find(group);
  if (members == Groups().end()) return;
  members->second.remove(action);
  if (members->second.empty()) Groups().erase(members);
}

const StringList& GetActionGroup(const std::string& group) {
  static const StringList none;
  const auto members = Groups().find(group);
  return members == Groups().end() ? none : members->second;
}

}  // namespace tvo_api
