#pragma once
#include <libaxo/axotypes.h>

#include "calls.h"

/// The objects that a test file makes have other ids than when it was recorded. The pairs of old and new ones are kept
/// in a tree of the manager's lists and their functions, so that all functions of a list know what one of them has
/// made. Only the billing manager gets such a tree: without it no pair is kept.
namespace apiprobe {

class ActionTreeManager {
 public:
  /// Once for a process, as the administrator.
  void BuildActionTree();
  void GetBasedActions();
  /// Adds the buttons that the user sees to whom this request has switched, once for each level.
  void MergeLowLevelActionTree(const XmlNode& request, const std::string& manager_name);
  bool IsLowLevelTreeMerged(const Xml& desktop) const;
  void AddMergeLevel(const Xml& desktop);

  void AddObjectElid(const std::string& function, const std::string& old_id, const std::string& new_id) const;
  bool HasNewElid(const std::string& function, const std::string& old_id) const;
  /// The old id itself when no new one is known.
  std::string GetObjectElid(const std::string& function, const std::string& old_id) const;
  /// The first element of that function.
  XmlNode Find(const std::string& function) const;

  bool built = false;
  std::string manager;
  Xml action_tree;  // shared with copies
  SimpleRequest merge_req;
  StringList merged_levels;

 private:
  std::string NewElid(const std::string& function, const std::string& old_id) const;
};

inline ActionTreeManager tree_manager;
inline StringMap OldNewElid;

/// The pairs that environment tests have made.
constexpr char EnvironmentFile[] = "var/environment_objects";
void LoadEnvironmentPairs();

/// False when the reply names another id than the recorded one. The pair of a new object is kept.
bool IsEqualElid(const Xml& reply, const XmlNode& request);
/// Keeps the pair of a new item of the billing manager, and is false for all requests to it.
bool PutServiceElid(const Xml& reply, const XmlNode& request, const std::string& manager);
/// For such a request in a list below another one.
void ModifySuspendResumeRequest(const XmlNode& request);

/// Lists that belong to a row of another list, which requests name as `plid`.
class NestedListUpdater {
 public:
  /// Asks which lists a new object has.
  void AddNestedGroupAction(const XmlNode& request, const std::string& function, const std::string& old_id,
                            const std::string& new_id) const;
  void ModifyNestedListRequest(const XmlNode& request) const;
  /// Gives a basket the order to which an earlier reply has led.
  void ModifyBasketRequest(const XmlNode& request) const;
  static constexpr auto& UpdateQuery = apiprobe::UpdateQuery;

  ActionTreeManager action_tree;
  SimpleRequest list_req;

 private:
  bool IsNested(std::string function) const;
  std::string TwoLevelParent(const XmlNode& request, std::string function) const;
};

inline NestedListUpdater nested_list_updater;

}  // namespace apiprobe
