#include "metric.h"

#include <libaxo/axostr.h>

#include <algorithm>

#include "calls.h"

namespace apiprobe {

void Metric::AddAction(const std::string& action) {
  if (std::ranges::find(tested_actions, action) == tested_actions.end()) tested_actions.push_back(action);
}

size_t Metric::CalculateAllActionsCount() {
  if (manager.empty()) return all_actions.size();
  for (const auto& row : Ask(manager, "func=actionlist&out=devel").GetNodes("//elem")) {
    const std::string action = Text(row.FindNode("action"));
    if (Text(row.FindNode("type")) == "one" || action.ends_with(".one")) continue;
    if (str::Int(Text(row.FindNode("access"))) & 0x7FFFFFFF) all_actions.push_back(action);
  }
  all_actions.unique();
  return all_actions.size();
}

}  // namespace apiprobe
