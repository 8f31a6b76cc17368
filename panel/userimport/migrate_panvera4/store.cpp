#include "store.h"

#include <libaxo/axofile.h>

namespace migrate {
namespace {

axo_xml::XmlNode Setting(const axo_xml::Xml& store, const std::string& list, const std::string& name) {
  return store.GetNode("/doc/storelist[@type='" + list + "']/elem/*[name()=" + axo_xml::EscapePropValue(name) + "]");
}

std::string SettingText(const axo_xml::Xml& store, const std::string& list, const std::string& name) {
  const auto setting = Setting(store, list, name);
  return setting ? setting.Str() : "";
}

}  // namespace

axo_xml::XmlNode AddData(const axo_xml::Xml& store, const std::string& type, const std::string& name) {
  return store.GetRoot().AppendChild("data").SetProp("type", type).SetProp("name", name);
}

std::string GetStoredPath(const axo_xml::Xml& store, const std::string& name) {
  return SettingText(store, "pathlist", name);
}

std::string GetStoredParam(const axo_xml::Xml& store, const std::string& name) {
  return SettingText(store, "paramlist", name);
}

bool HasStoredOption(const axo_xml::Xml& store, const std::string& name) {
  return bool(Setting(store, "optionlist", name));
}

void SaveStore(const axo_xml::Xml& store) {
  axo_file::RemoveFile(DoneNote);
  axo_file::Replace(StoreFile, store.Str(true));
}

axo_xml::Xml LoadStore() {
  const axo_xml::XmlFile store(StoreFile);
  store.RemoveNodes("//text()[normalize-space(.) = '']");  // the indentation
  return store;
}

void TakeFields(const axo_xml::XmlNode& from, const axo_xml::XmlNode& row, std::span<const Field> fields) {
  for (auto child = from.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.Name(), value = child.Str();
    for (const auto& field : fields) {
      if (name != field.old) continue;
      if (const auto now = field.convert ? field.convert(value) : value) row.AppendChild(field.now, *now);
    }
  }
}

}  // namespace migrate
