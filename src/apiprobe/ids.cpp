#include "ids.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>

#include "run.h"
#include "values.h"

namespace apiprobe {
namespace {

XmlNode AddButton(const XmlNode& list, const XmlNode& button) {
  const auto element = list.AppendChild(button.GetProp("func"));
  if (button.GetProp("type") == "editlist") element.SetProp("nestedlist", "yes");
  return element;
}

/// Adds the buttons of a list's page, and the steps of the wizards behind them, which `open` shows.
void AddToolbar(const XmlNode& list, const Xml& page, bool only_new, const std::function<Xml(std::string)>& open) {
  for (const auto& button : page.GetNodes("//toolbtn")) {
    const std::string func = button.GetProp("func");
    if (!only_new || !list.FindNode(func)) AddButton(list, button);
    if (button.GetProp("type") != "new") continue;
    for (const auto& step : open(func).GetNodes("//step"))
      if (!only_new || !list.FindNode(step.GetProp("name"))) list.AppendChild(step.GetProp("name"));
  }
}

std::string NewElidBelow(const XmlNode& parent, const std::string& old_id) {
  for (const auto& child : Elements(parent))
    if (child.GetProp("oldelid") == old_id) return child.GetProp("newelid");
  return {};
}

void AddPair(const XmlNode& parent, const std::string& old_id, const std::string& new_id) {
  parent.AppendChild("elid").SetProp("oldelid", old_id).SetProp("newelid", new_id);
}

std::string ListQuery(const std::string& func, const std::string& elid) {
  return "func=" + func + "&elid=" + str::url::Encode(elid);
}

constexpr char Openers[] = "//toolbtn[@type='editlist']";
constexpr char ButtonsButBack[] = "//toolbtn[not(@type='back')]";

}  // namespace

// ---- The tree

void ActionTreeManager::GetBasedActions() {
  const std::string lists = "/doc/elem[(type='list') and (axo=" + Quoted(manager) + ")]/action[1]";
  for (const auto& action : Ask(manager, "func=actionlist&out=devel").GetNodes(lists))
    action_tree.GetRoot().AppendChild(action.Str());
}

void ActionTreeManager::BuildActionTree() {
  if (built || manager != Billing) return;
  GetBasedActions();
  const Xml desktop = Ask(manager, "func=desktop&out=devel&su=admin");
  if (IsLowLevelTreeMerged(desktop)) return;
  for (const auto& list : action_tree.GetNodes("/doc/*")) {
    try {
      AddToolbar(action_tree.GetRoot().FindNode(list.Name()),
                 Ask(manager, "func=" + list.Name() + "&out=devel&su=admin"), false,
                 [this](const std::string& func) { return Ask(manager, "func=" + func + "&out=devel"); });
    } catch (...) {  // many lists can't be opened without a row of another
    }
  }
  AddMergeLevel(desktop);
  built = true;
}

void ActionTreeManager::MergeLowLevelActionTree(const XmlNode& request, const std::string& manager_name) {
  if (manager_name != Billing) return;
  merge_req.manager = manager_name;
  const auto open = [&](const std::string& func) { return merge_req.Query(request, "func=" + func); };
  const Xml desktop = open("desktop");
  if (IsLowLevelTreeMerged(desktop)) return;
  for (const auto& entry : desktop.GetNodes("//doc/mainmenu/node/node[@action != '']")) {
    try {
      const Xml page = open(entry.GetProp("action"));
      if (const auto list = action_tree.GetNode("/doc/" + entry.GetProp("action"))) AddToolbar(list, page, true, open);
    } catch (...) {  // the other entries still count
    }
  }
  AddMergeLevel(desktop);
}

bool ActionTreeManager::IsLowLevelTreeMerged(const Xml& desktop) const {
  return std::ranges::count(merged_levels, Text(desktop, "/doc/mainmenu/@level")) > 0;
}

void ActionTreeManager::AddMergeLevel(const Xml& desktop) {
  if (const std::string level = Text(desktop, "/doc/mainmenu/@level"); !level.empty()) merged_levels.push_back(level);
}

// ---- The pairs

XmlNode ActionTreeManager::Find(const std::string& function) const {
  return action_tree.GetNode("/doc//*[name()=" + Quoted(function) + "]");
}

void ActionTreeManager::AddObjectElid(const std::string& function, const std::string& old_id,
                                      const std::string& new_id) const {
  if (const auto element = Find(function)) AddPair(element.Parent(), old_id, new_id);
}

// What the function and its siblings have made comes before what the functions below it have.
std::string ActionTreeManager::NewElid(const std::string& function, const std::string& old_id) const {
  const auto element = Find(function);
  if (!element) return {};
  const std::string id = NewElidBelow(element.Parent(), old_id);
  return id.empty() ? NewElidBelow(element, old_id) : id;
}

bool ActionTreeManager::HasNewElid(const std::string& function, const std::string& old_id) const {
  return !NewElid(function, old_id).empty();
}

std::string ActionTreeManager::GetObjectElid(const std::string& function, const std::string& old_id) const {
  const std::string id = NewElid(function, old_id);
  return id.empty() ? old_id : id;
}

void LoadEnvironmentPairs() {
  if (!axo_file::Exists(EnvironmentFile)) return;
  for (const auto& object : axo_xml::XmlFile(EnvironmentFile).GetNodes("//object")) {
    const std::string function = object.GetProp("action"), old_id = object.GetProp("old_elid");
    if (!tree_manager.HasNewElid(function, old_id))
      tree_manager.AddObjectElid(function, old_id, object.GetProp("new_elid"));
  }
}

bool IsEqualElid(const Xml& reply, const XmlNode& request) {
  const std::string new_id = IdOf(reply.GetRoot()), old_id = IdOf(Recorded(request));
  const auto edited = reply.GetNode("/doc/tparams/elid"), edited_before = Below(Recorded(request), {"tparams", "elid"});
  if (new_id.empty() || old_id.empty() || new_id == old_id)
    return Text(edited).empty() || Text(edited_before).empty() || Text(edited) == Text(edited_before);
  if (edited || edited_before || !reply.GetNode("/doc/ok")) return true;

  const std::string function = request.GetProp("action");
  tree_manager.AddObjectElid(function, old_id, new_id);
  nested_list_updater.AddNestedGroupAction(request, function, old_id, new_id);
  if (env_played) {
    const Xml pairs = axo_file::Exists(EnvironmentFile) ? axo_xml::XmlFile(EnvironmentFile) : Xml();
    const auto object = pairs.GetRoot().AppendChild("object");
    object.SetProp("action", function).SetProp("new_elid", new_id).SetProp("old_elid", old_id);
    pairs.Save(std::string(EnvironmentFile));
  }
  return false;
}

bool PutServiceElid(const Xml& reply, const XmlNode& request, const std::string& manager) {
  if (manager != Billing) return true;
  const std::string new_id = Text(reply, "/doc/item.id"), old_id = Text(Recorded(request).FindNode("item.id"));
  if (!new_id.empty() && !old_id.empty() && new_id != old_id && reply.GetNode("/doc/ok"))
    tree_manager.AddObjectElid(request.GetProp("action"), old_id, new_id);
  return false;
}

namespace {

bool SuspendsOrResumes(const std::string& function) {
  return function.ends_with(".suspend") || function.ends_with(".resume");
}

}  // namespace

void ModifySuspendResumeRequest(const XmlNode& request) {
  std::string function = request.GetProp("action");
  if (!SuspendsOrResumes(function) || !request.FindNode("params")) return;
  const std::string outer = str::GetWord(function, '.'), inner = str::GetWord(function, '.');
  if (inner == "suspend" || inner == "resume") return;
  Parameters parameters(request);
  for (const auto& [list, name] : {std::pair(outer, "plid"), std::pair(inner, "elid")})
    if (const std::string id = parameters.GetPair(name); tree_manager.HasNewElid(list, id))
      parameters.SetPair(name, tree_manager.GetObjectElid(list, id));
  parameters.Store();
}

// ---- Nested lists

void NestedListUpdater::AddNestedGroupAction(const XmlNode& request, const std::string& function,
                                             const std::string& old_id, const std::string& new_id) const {
  const auto open = [&](const std::string& func) {
    return list_req.Query(request, ListQuery(func, new_id) + "&out=devel");
  };
  Xml list;
  try {
    list = open(WithoutLastWord(function));
  } catch (...) {
    return;  // not every function has a list
  }
  for (const auto& opener : list.GetNodes(Openers)) {
    const Xml page = open(opener.GetProp("func"));
    const auto nested = action_tree.Find(opener.GetProp("func"));
    if (!page.GetNode("//toolbtn[@type='back']") || !nested) continue;
    if (nested.GetProp("nestedlist") != "yes" || nested.FirstChild()) continue;
    for (const auto& button : page.GetNodes(ButtonsButBack)) AddButton(nested, button);
    AddPair(nested, old_id, new_id);
  }
}

bool NestedListUpdater::IsNested(std::string function) const {
  for (; !function.empty(); function = WithoutLastWord(function))
    if (const auto element = action_tree.Find(function); element && element.GetProp("nestedlist") == "yes") return true;
  return false;
}

// "OUTER/INNER", by the first object of each level; empty when they aren't known.
std::string NestedListUpdater::TwoLevelParent(const XmlNode& request, std::string function) const {
  XmlNode pair;
  while (!function.empty() && !(pair = Below(action_tree.action_tree.GetNode("/doc/*/" + function), {"elid"})))
    function = WithoutLastWord(function);
  if (!pair) return {};
  const std::string inner = pair.GetProp("newelid");
  for (const auto& opener : list_req.Query(request, ListQuery(function, inner)).GetNodes(Openers)) {
    const Xml page = list_req.Query(request, ListQuery(opener.GetProp("func"), inner));
    const auto nested = action_tree.Find(opener.GetProp("func"));
    if (!nested || !page.GetNode("//toolbtn[@func=" + Quoted(request.GetProp("action")) + "]")) continue;
    for (const auto& button : page.GetNodes(ButtonsButBack)) nested.AppendChild(button.GetProp("func"));
  }
  const auto outer = pair.Parent(2).FindNode("elid");
  return outer ? outer.GetProp("newelid") + "/" + inner : std::string();
}

void NestedListUpdater::ModifyNestedListRequest(const XmlNode& request) const {
  std::string function = request.GetProp("action");
  if (SuspendsOrResumes(function)) return;
  if (function.ends_with(".edit")) function = WithoutLastWord(function);
  if (!IsNested(function)) return;

  const auto recorded = Recorded(request);
  std::string parent = Text(Below(recorded, {"doc", "plid"}));
  if (parent.empty()) parent = Text(recorded.FindNode("plid"));
  Parameters parameters(request, Parameters::Twice);
  if (parent.find('/') == std::string::npos)
    parameters.SetPair("plid", action_tree.GetObjectElid(function, parent));
  else if (const std::string path = TwoLevelParent(request, function); !path.empty())
    parameters.SetPair("plid", path);
  if (recorded.FindNode("tparams") && !Below(recorded, {"tparams", "elid"})) parameters.SetPair("elid", "");
  parameters.Store();
}

void NestedListUpdater::ModifyBasketRequest(const XmlNode& request) const {
  if (const std::string function = request.GetProp("action"); function != "basket" && function != "basket.edit") return;
  Parameters parameters(request, Parameters::Twice);
  parameters.SetPair("id", OkUrlParams["basket"]["billorder"]);
  parameters.StoreAs(parameters.IsBody() ? str::url::Decode(parameters.text) : parameters.text);
}

}  // namespace apiprobe
