#include "macros.h"

#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>

#include <iostream>
#include <optional>

#include "calls.h"
#include "print.h"
#include "run.h"

namespace apiprobe {
namespace {

std::optional<std::string> Behind(const std::string& name, const std::string& prefix) {
  const auto at = name.find(prefix);
  if (at == std::string::npos) return {};
  return name.substr(at + prefix.size());
}

std::string LocalValue(const XmlNode& request, const XmlNode& macro, const std::string& manager) {
  const std::string name = macro.GetProp("name");
  if (!Behind(name, "mpre_")) return macro.Str();
  const std::string value = GetPresetMacrosValue(request, name, manager);
  return macro.GetProp("composite") == "yes" ? str::Replace(macro.GetProp("cvalue"), "(" + name + ")", value) : value;
}

}  // namespace

std::string NodeOf(const XmlNode& request, const std::string& manager) {
  const bool cluster = CoreSays(manager, "-F").find("Panvera Gravon") != std::string::npos;
  return cluster ? request.Parent().GetProp("node") : std::string();
}

std::string GetPresetMacrosValue(const XmlNode& request, const std::string& name, const std::string& manager) {
  if (name == "mpre_HostIP") {
    StringList addresses;
    axo_net::GetIpList(addresses);
    return addresses.empty() ? std::string() : addresses.front();
  }
  if (name == "mpre_CurrentDate") return axo_date::Date().AsDate();
  if (const auto node = Behind(name, "mpre_nodeip_")) {
    try {
      return Text(Ask(manager, "func=node&out=xml"), "/doc/elem[name=" + Quoted(*node) + "]/mainip");
    } catch (...) {
      std::cerr << "cant get preset macros values: " << name << print->line_break;
      return {};
    }
  }
  const auto path = Behind(name, "mpre_path_");
  if (!path) return {};
  const std::string node = NodeOf(request, manager);
  return Text(Ask(node.empty() ? manager : node, "func=pathlist&out=xml"), "/doc/elem/" + *path);
}

void ApplyMacros(const XmlNode& request, const std::string& manager) {
  auto given = str::Split<StringList>(macros_values, ", ");
  given.unique();
  const auto container = request.FindNode("localmacro");
  Parameters parameters(request);
  StringMap values;
  for (const auto& macro : container ? Elements(container) : std::vector<XmlNode>()) {
    const std::string field = macro.GetProp("field");
    std::string& value = values[field];
    if (!given.empty()) continue;
    value += (value.empty() ? "" : " ") + LocalValue(request, macro, manager);
    parameters.SetPair(field, value);
  }
  for (std::string entry : given)
    if (const std::string field = str::GetWord(entry, ':'); values.contains(field)) parameters.SetPair(field, entry);
  parameters.Store();
}

void RegenerateRandomNumber(const XmlNode& request, const std::string& manager) {
  if (manager != Billing || !request.FindNode("params")) return;
  Parameters parameters(request);
  const std::string& text = parameters.text;
  if (!text.starts_with("randomnumber") && !Behind(text, "&randomnumber=") && !Behind(text, "\"randomnumber\"")) return;
  constexpr std::string_view alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  std::string value = str::Random(12);
  for (char& c : value) c = alphabet[static_cast<std::uint64_t>(static_cast<signed char>(c)) % alphabet.size()];
  parameters.Set("randomnumber", value);
  parameters.Store();
}

}  // namespace apiprobe
