#include "choices.h"

#include <libaxo/axostr_codec.h>

#include "calls.h"

namespace apiprobe {
namespace {

XmlNode FirstOf(const Xml& xml, std::initializer_list<const char*> lists, const std::string& name) {
  for (const std::string list : lists)
    if (const auto found = xml.GetNode(list + "[@name=" + Quoted(name) + "]")) return found;
  return {};
}

void CollectSelects(const Xml& page) {
  for (const auto& select : page.GetNodes("//select")) {
    const std::string name = select.GetProp("name");
    FieldSlist[name] = FirstOf(page, {"/doc/slist", "/doc/doc/slist"}, name);
  }
}

bool IsWizard(const XmlNode& metadata) {
  const auto form = Below(metadata, {"form"});
  return form && !form.GetProp("wizard").empty();
}

std::string LiveKey(const XmlNode& recorded, const XmlNode& live, const std::string& key) {
  std::string label;
  for (const auto& option : Elements(recorded)) {
    if (option.GetProp("key") != key) continue;
    label = option.Str();
    break;
  }
  for (const auto& option : Elements(live))
    if (option.Str() == label) return option.GetProp("key");
  return {};
}

/// What the test file posts to the form for that parameter.
std::string PostedValue(const Xml& test, const std::string& form, const std::string& name) {
  for (const auto& request : test.GetNodes("/doc/request[@action=" + Quoted(form) + "][params]")) {
    const Parameters parameters(request);
    if (parameters.IsBody() && !parameters.GetPair(name).empty()) return parameters.GetPair(name);
  }
  return {};
}

std::vector<XmlNode> TreeItems(const Xml& reply, const std::string& tree) {
  std::vector<XmlNode> items;
  for (const std::string list : {"/doc/tlist", "/doc/doc/tlist"})
    for (const auto& item : reply.GetNodes("(" + list + "[@name=" + Quoted(tree) + "])[1]//val")) items.push_back(item);
  return items;
}

}  // namespace

// ---- Selects

void GetAllSelects(const Xml& reply, const XmlNode& request) {
  if (!request.GetProp("modify").empty()) return;
  CollectSelects(reply);
  SelectSlist[request.GetProp("action")] = FieldSlist;
}

Xml GetWizardSelectData(const XmlNode& request, const std::string& manager) {
  return request.FindNode("params") ? Play(request, manager) : Xml();
}

void GetWizardSelects(const Xml& test, const XmlNode& request, const std::string& manager) {
  const auto metadata = Recorded(request).FindNode("metadata");
  if (!IsWizard(metadata)) return;
  const Xml page = GetWizardSelectData(request, manager);
  if (page.GetNode("//select")) {
    CollectSelects(page);
    SelectSlist[metadata.GetProp("name")] = FieldSlist;
  }
  field_list_updater.PutFieldList(test, page, request);
}

void ModifySelectValues(const Xml& test, const XmlNode& request) {
  const std::string action = request.GetProp("action");
  Parameters parameters(request);
  const auto seen = SelectSlist.find(action);
  if (seen == SelectSlist.end() || !IsModifying(request)) return;

  // The form as it was opened in the recording, or else as it came back when it was sent.
  const auto metadata = test.GetNode("/doc/request/answer/doc/metadata[@name=" + Quoted(action) + "]");
  Xml form;
  form.GetRoot().AppendChild((metadata ? metadata.Parent() : request).Clone());
  StringMap replaced;
  for (const auto& select : form.GetNodes("//select")) {
    const std::string name = select.GetProp("name");
    const auto live = seen->second[name];
    const auto recorded =
        FirstOf(form, {"/doc/request/answer/doc/doc/slist", "/doc/doc/slist", "/doc/doc/doc/slist"}, name);
    if (!live || !recorded) continue;
    // A select that stands twice in the form is translated once.
    if (replaced.contains(name)) continue;
    const std::string key = LiveKey(recorded, live, str::url::Decode(parameters.Get(name)));
    if (!key.empty()) parameters.Set(name, replaced[name] = key);
  }
  if (IsWizard(metadata)) ReplacedWizSelect[WithoutLastWord(action)] = replaced;
  if (!replaced.empty()) parameters.Store();
}

void ModifyNextWizardStep(const XmlNode& request) {
  Parameters parameters(request);
  const auto replaced = ReplacedWizSelect.find(WithoutLastWord(request.GetProp("action")));
  if (replaced == ReplacedWizSelect.end() || replaced->second.empty()) return;
  for (const auto& [name, key] : replaced->second) parameters.Set(name, key);
  parameters.Store();
}

// ---- A row of a list in a wizard

void FieldListUpdater::PutFieldList(const Xml& test, const Xml& page, const XmlNode& request) {
  const auto field = page.GetLastNode("//field/list");
  if (!field || field.GetProp("key").empty() || field.GetProp("name").empty()) return;
  const std::string key = field.GetProp("key"), rows = "/doc/list[@name=" + Quoted(field.GetProp("name")) + "]/elem";

  const Xml recorded = Apart(Recorded(request));
  const std::string chosen = PostedValue(test, Text(recorded, "/doc/metadata/@name"), key);
  StringMap cells;
  for (const auto& cell : Elements(recorded.GetNode(rows + "[" + key + "=" + Quoted(chosen) + "]")))
    if (cell.Name() != "image" && !cell.Str().empty()) cells[cell.Name()] = cell.Str();
  for (const auto& [column, text] : cells) {
    const auto row = page.GetNode(rows + "[" + column + "=" + Quoted(text) + "]");
    if (!row) continue;
    for (const auto& step : recorded.GetNodes("//step")) {
      const auto stored = step_params.GetRoot().AppendChild(step.GetProp("name"));
      stored.SetProp("paramname", key).SetProp("paramvalue", Text(row.FindNode(key)));
    }
    return;
  }
}

void FieldListUpdater::ModifyFieldListParams(const XmlNode& request) const {
  if (!request.FindNode("params")) return;
  for (const auto& stored : step_params.GetNodes("//" + request.GetProp("action"))) {
    Parameters parameters(request);
    parameters.Set(stored.GetProp("paramname"), stored.GetProp("paramvalue"));
    parameters.Store();
  }
}

// ---- Trees

void TreeUpdater::GetAllTree(const Xml& reply, const XmlNode& request) {
  if (!request.GetProp("modify").empty()) return;
  const auto record = [this](const XmlNode& item) {
    return tree_nodes.GetNode("/doc/treenode[@val=" + Quoted(item.Str()) + "]");
  };
  const Xml recorded = Apart(Recorded(request));
  for (const auto& tree : reply.GetNodes("//tree")) {
    for (const auto& item : TreeItems(recorded, tree.GetProp("name")))
      if (!record(item))
        tree_nodes.GetRoot().AppendChild("treenode").SetProp("val", item.Str()).SetProp("oldkey", item.GetProp("key"));
    for (const auto& item : TreeItems(reply, tree.GetProp("name")))
      if (const auto known = record(item)) known.SetProp("newkey", item.GetProp("key"));
  }
}

void TreeUpdater::UpdateTreeSVQueryNode(const XmlNode& request) const {
  const auto trees = Apart(Recorded(request)).GetNodes("//tree");
  if (!trees) return;
  Parameters parameters(request, Parameters::Twice);
  for (const auto& tree : trees) {
    const std::string name = tree.GetProp("name");
    const auto known = tree_nodes.GetNode("/doc/treenode[@oldkey=" + Quoted(parameters.GetPair(name)) + "]");
    if (known && !known.GetProp("newkey").empty()) parameters.SetPair(name, known.GetProp("newkey"));
  }
  parameters.Store();
}

}  // namespace apiprobe
