#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/ostemplates.h>
#include <libsysimage/str_utils.h>

static axo_log::Module logger("quimbar", "core");

namespace ostemplate {

// The folder of an installed template; empty when there is none of that name.
std::string Manage::TemplateDir(const std::string& name) const {
  const std::string path = IsEntryName(name) ? axo_file::ConcatPath(template_dir, name) : "";
  return !path.empty() && axo_file::Exists(path) ? path : "";
}

void Manage::GetOsTemplateMacros(const std::string& name, TemplateMacroMap& macros) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string dir = TemplateDir(name), path = dir + "/metainfo.xml";
  if (dir.empty()) {
    AXO_LOG(logger, WARNING, "Template path '%s' does not exists", axo_file::ConcatPath(template_dir, name).c_str());
    return;
  }
  if (!axo_file::Exists(path)) {
    AXO_LOG(logger, WARNING, "Template description file '%s' does not exists", path.c_str());
    return;
  }
  StringMap values;
  GetMacroCustomValues(name, values);
  const axo_xml::XmlFile description(path);
  for (const auto& declared : description.GetNodes("/doc/macro/elem")) {
    const std::string macro_name = declared.GetProp("name");
    if (!MacroAxoCheck(declared.GetProp("axo"))) {
      AXO_DEBUG(logger, "macro '%s' skipped by axo name", macro_name.c_str());
      continue;
    }
    if (macros.contains(macro_name)) {
      AXO_DEBUG(logger, "macro '%s' already defined in map, skipped", macro_name.c_str());
      continue;
    }
    TemplateMacroInfo macro;
    macro.readonly = declared.GetProp("readonly") == "yes";
    macro.oninstall = declared.GetProp("oninstall") == "yes";
    const auto value = values.find(macro_name);
    macro.custom = value != values.end();
    macro.value = macro.custom ? value->second : declared.Str();
    const auto root = macro.description_xml.GetRoot();
    for (auto child = declared.FirstChild(); child; child = child.Next())
      if (child.IsNode()) root.AppendChild(child);
    AXO_DEBUG(logger, "add macro '%s' = '%s'", macro_name.c_str(), macro.value.c_str());
    macros[macro_name] = macro;
  }
}

void Manage::GetOsTemplateMacros(const std::string& name, StringMap& values) const {
  TemplateMacroMap macros;
  GetOsTemplateMacros(name, macros);
  for (const auto& [macro_name, macro] : macros)
    if (!macro.oninstall) values[macro_name] = macro.value;
}

bool Manage::MacroAxoCheck(const std::string& managers) const {
  if (managers.empty()) return true;
  const auto names = str::Split<StringSet>(str::Lower(managers), " ");
  return names.contains(str::Lower(manager_name));
}

std::string Manage::GetMacroCustomValues(const std::string& name, StringMap& values) const {
  const std::string dir = TemplateDir(name);
  if (dir.empty()) return {};
  const std::string path = dir + "/templatemacros.values";
  if (axo_file::Exists(path)) str::SplitConfig(axo_file::Read(path), values, "\t", "");
  return path;
}

void Manage::WriteMacroValues(const std::string& path, const StringMap& values) const {
  const axo_file::Tmp file(path);
  axo_file::Write(file.path, str::JoinParams(values, "\n", "\t"));
  new axo_job::MoveFile(file.path, path);
}

bool Manage::SetOsTemplateMacroValue(const std::string& name, const std::string& macro,
                                     const std::string& value) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // These would read back as other macros.
  if (macro.find_first_of("\t\n") != std::string::npos) throw axo_err::Value("name", macro);
  if (value.find('\n') != std::string::npos) throw axo_err::Value("value", value);
  StringMap values;
  const std::string path = GetMacroCustomValues(name, values);
  if (path.empty()) {
    AXO_LOG(logger, WARNING, "Template '%s' does not exists", name.c_str());
    return false;
  }
  values[macro] = value;
  WriteMacroValues(path, values);
  return true;
}

void Manage::ResetOsTemplateMacroValue(const std::string& name, const std::string& macro) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  StringMap values;
  const std::string path = GetMacroCustomValues(name, values);
  if (path.empty()) {
    AXO_LOG(logger, WARNING, "Template '%s' does not exists", name.c_str());
    return;
  }
  values.erase(macro);
  WriteMacroValues(path, values);
}

}  // namespace ostemplate
