#pragma once
#include <backup/engine/data.h>
#include <backup/engine/plan.h>
#include <libaxo/axostr.h>

#include <string>

/// What a plan saves, as one text.
namespace selection {

/// Rules "+type/owner/name" with more values behind blanks: "+user/*/bob filename=/www".
inline backup_engine::Plan Plan(const std::string& rules) {
  const backup_engine::Plan plan;
  for (std::string rule : str::Split<StringList>(rules, "; ")) {
    backup_engine::Filter filter;
    filter.set("include", rule.starts_with('+') ? "on" : "off");
    std::string head = str::GetWord(rule).substr(1);
    for (const char* name : {"type", "owner", "name"}) filter.set(name, str::GetWord(head, '/'));
    for (std::string more : str::Split<StringList>(rule, " ")) {
      const std::string name = str::GetWord(more, '=');
      filter.set(name, more);
    }
    plan.filters().push_back(filter);
  }
  return plan;
}

/// "NAME +SAVED -LEFT_OUT" for each item.
inline std::string Show(const std::list<backup_engine::backup_system::Data>& items) {
  std::string text;
  for (const auto& item : items) {
    std::string line = item.name();
    for (const auto& path : item.GetIncludePathList()) line += " +" + path;
    for (const auto& path : item.GetExcludePathList()) line += " -" + path;
    str::inpl::Append(text, line, "; ");
  }
  return text;
}

}  // namespace selection
