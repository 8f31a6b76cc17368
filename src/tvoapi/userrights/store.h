#pragma once
#include <conf/config.h>
#include <libaxo/axolog.h>
#include <tvoapi/userrights.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

/// The rights as the configuration files have them, read once for as long as the files stay as they are.
namespace tvo_api::userrights {

extern axo_log::Module logger;

constexpr int All = AccessRead | AccessWrite | AccessCreate;

/// A user; or a group, named "#" and its id.
struct Subject {
  /// Its rule for a function.
  struct Function {
    bool disabled = false;  // against the policy
    bool inherits = true;   // it holds for the functions below too
    std::vector<std::pair<std::string, int>> fields;
  };

  bool allow = true;
  std::map<std::string, Function> functions;
  /// What it sees of a list.
  struct Filter {
    std::vector<std::pair<std::string, std::string>> fields;
    std::string data;
  };
  std::map<std::string, Filter> filters;

  bool Grants(const Function& rule) const { return rule.disabled != allow; }
};

struct Group {
  std::string id;
  std::string name;
  std::string owner;
  int level = 0;
  bool by_default = false;  // it holds for everybody of the level, not for its members
  StringSet members;

  std::string subject() const { return "#" + id; }
  bool Applies(const std::string& user, int user_level) const;
};
using Groups = std::vector<Group>;

std::shared_ptr<const Subject> GetSubject(const std::string& name);
std::shared_ptr<const Groups> GetGroups();
/// The groups that apply to a user, as subjects.
std::shared_ptr<const StringVector> GetGroupsOf(const std::string& user, int level);
/// Whether anything is forbidden to an administrator that his equals may do; and whether records are hidden from him.
bool IsLimited(const std::string& admin, int level);
bool HasFilters(const std::string& admin, int level);

}  // namespace tvo_api::userrights
