#include "values.h"

#include <libaxo/axostr.h>

namespace apiprobe {

// ---- Where a sent form leads

void ExtractOkUrlParams(const Xml& reply) {
  const auto ok = reply.GetNode("/doc/ok");
  if (!ok) return;
  const std::string type = ok.GetProp("type");
  std::string target = ok.Str();
  if (type.empty() || type == "list" || target.empty()) return;
  if (type == "url" || type == "blank") str::GetWord(target, '?');
  std::string prefix;
  StringMap values;
  while (!target.empty()) {
    std::string value = str::GetWord(target, '&');
    const std::string name = str::GetWord(value, '=');
    if (name == "func")
      prefix = str::GetWord(value, '.');
    else
      values[name] = value;
  }
  OkUrlParams[prefix] = values;
}

void ModifyOkUrlParams(const XmlNode& request) {
  if (OkUrlParams.empty() || !request.FindNode("params")) return;
  Parameters parameters(request);
  for (const auto& [prefix, values] : OkUrlParams)
    if (request.GetProp("action").starts_with(prefix))
      for (const auto& [name, value] : values) parameters.Set(name, value);
  parameters.Store();
}

// ---- Variables

XmlNode VariableKeeper::Item(const XmlNode& variable) const {
  return GetNode("/doc/variableitem[@getrequest=" + Quoted(variable.GetProp("getcreatestep")) + "]");
}

void VariableKeeper::AddValue(const Xml& reply, const XmlNode& variable) {
  const auto item = Item(variable);
  const std::string row = Text(reply, "/doc/metadata/@key") + "=" + Quoted(item ? item.GetProp("elid") : "");
  item.SetProp("paramvalue", Text(reply, "/doc/elem[" + row + "]/" + variable.GetProp("paramname")));
}

void VariableKeeper::ModifyVariableRequest(const XmlNode& request, const XmlNode& variable) const {
  const auto item = Item(variable);
  std::string value = item ? item.GetProp("paramvalue") : "";
  str::RGetWord(value, ')');
  str::GetWord(value, '(');
  Parameters parameters(request, Parameters::Twice);
  parameters.SetPair(variable.GetProp("applyparam"), value);
  parameters.Store();
}

void ApplyVariable(const Xml& test, const Xml& reply, const XmlNode& request) {
  const std::string id = request.GetProp("id");
  for (const auto& variable : test.GetNodes("//globalvariable")) {
    if (variable.GetProp("getcreatestep") == id) {
      const auto item = variable_keeper.GetRoot().AppendChild("variableitem");
      item.SetProp("getrequest", id).SetProp("elid", Text(Recorded(request).FindNode("id")));
    } else if (variable.GetProp("getparamstep") == id) {
      variable_keeper.AddValue(reply, variable);
    }
  }
}

void ModifyVariable(const Xml& test, const XmlNode& request) {
  for (const auto& variable : test.GetNodes("//globalvariable")) {
    const auto users = str::Split<StringSet>(variable.Str(), ",");
    if (users.contains(request.GetProp("id"))) variable_keeper.ModifyVariableRequest(request, variable);
  }
}

// ---- Rows

void ListObjectsKeeper::AddListObject(const Xml& reply, const std::string& function) {
  const auto metadata = reply.GetNode("/doc/metadata");
  if (!metadata || metadata.GetProp("type") != "list" || lists.GetNode("/doc/" + function)) return;
  const std::string keyname = metadata.GetProp("keyname");
  const auto list = lists.GetRoot().AppendChild(function);
  for (const auto& button : reply.GetNodes("//toolbtn[(@func)]")) list.AppendChild(button.GetProp("func"));
  for (const auto& row : reply.GetNodes("//elem")) {
    const std::string name = keyname.empty() ? "" : Text(row.FindNode(keyname)), id = Text(row.FindNode("id"));
    if (!name.empty() && !id.empty()) list.AppendChild("elid").SetProp("keyvalue", name).SetProp("newelid", id);
  }
  list.AppendChild("keyname", keyname);
}

std::string ListObjectsKeeper::FindIdFromList(const XmlNode& request) const {
  const bool modifying = IsModifying(request);
  if (!modifying && request.GetProp("findfromlist") != "yes") return {};
  const auto function = lists.GetNode("//" + request.GetProp("action"));
  if (!function || !Below(request, {"answer", "doc", "tparams", "elid"})) return {};
  const auto list = function.Parent();
  const std::string keyname = modifying ? Text(list.FindNode("keyname")) : "elname";
  if (keyname.empty()) return {};

  const Parameters parameters(request, Parameters::Twice);
  std::string name = GetMultipartValue(parameters.text, keyname);
  if (name.empty()) name = parameters.GetPair(keyname);
  for (const auto& row : Elements(list))
    if (row.Name() == "elid" && row.GetProp("keyvalue") == name) return row.GetProp("newelid");
  return {};
}

}  // namespace apiprobe
