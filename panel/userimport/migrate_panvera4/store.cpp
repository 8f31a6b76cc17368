/*
 * Holds what was collected in one XML document and carries it from one run of the program to the
 * next through files. Stages get a "data" element from AddData or GetDataNode, fill its rows with
 * TakeFields, and look up the old panel's settings with the GetStored functions. SaveStore and
 * LoadStore write and read the main document; SaveTaken and LoadTaken do so for a second one,
 * which may be absent. The const of a store doesn't keep its tree from changing: AddData appends
 * through it.
 */
#include "store.h"

#include <libaxo/axofile.h>

namespace migrate {
namespace {

constexpr char TakenFile[] = "var/panvera4data/taken.xml";

// The setting's name is the name of an element, not a prop, hence name()=. Only `name` is escaped;
// `list` must be a plain word, as the literals passed below are.
axo_xml::XmlNode Setting(const axo_xml::Xml& store, const std::string& list, const std::string& name) {
  return store.GetNode("/doc/storelist[@type='" + list + "']/elem/*[name()=" + axo_xml::EscapePropValue(name) + "]");
}

std::string SettingText(const axo_xml::Xml& store, const std::string& list, const std::string& name) {
  const auto setting = Setting(store, list, name);
  return setting ? setting.Str() : "";
}

axo_xml::Xml Load(const std::string& path) {
  const axo_xml::XmlFile store(path);
  // A field that holds nothing but blanks loses them here too, and reads back as empty.
  store.RemoveNodes("//text()[normalize-space(.) = '']");  // the indentation
  return store;
}

}  // namespace

axo_xml::XmlNode AddData(const axo_xml::Xml& store, const std::string& type, const std::string& name) {
  return store.GetRoot().AppendChild("data").SetProp("type", type).SetProp("name", name);
}

axo_xml::XmlNode GetDataNode(const axo_xml::Xml& store, const std::string& type, const std::string& name) {
  const auto data = store.GetNode("/doc/data[@type=" + axo_xml::EscapePropValue(type) +
                                  " and @name=" + axo_xml::EscapePropValue(name) + "]");
  return data ? data : AddData(store, type, name);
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
  // The note goes first: a stop between the two lines leaves the earlier store without its note,
  // never a new store with the note of the earlier one.
  axo_file::RemoveFile(DoneNote);
  axo_file::Replace(StoreFile, store.Str(true));
}

axo_xml::Xml LoadStore() {
  return Load(StoreFile);
}

axo_xml::Xml LoadTaken() {
  return axo_file::Exists(TakenFile) ? Load(TakenFile) : axo_xml::Xml();
}

void SaveTaken(const axo_xml::Xml& store) {
  axo_file::Replace(TakenFile, store.Str(true));
}

void TakeFields(const axo_xml::XmlNode& from, const axo_xml::XmlNode& row, std::span<const Field> fields) {
  for (auto child = from.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.Name(), value = child.Str();
    for (const auto& field : fields) {
      if (name != field.old) continue;
      // An empty value is still appended; only a converter's nullopt drops it. There is no break,
      // so that later lines of the table for the same field get their turn.
      if (const auto now = field.convert ? field.convert(value) : value) row.AppendChild(field.now, *now);
    }
  }
}

std::string LastText(const axo_xml::XmlNode& node, const std::string& child) {
  std::string text;
  for (auto next = node.FirstChild(); next; next = next.Next())
    if (next.Name() == child) text = next.Str();
  return text;
}

StringMap LastTexts(const axo_xml::XmlNode& node) {
  StringMap texts;
  for (auto child = node.FirstChild(); child; child = child.Next())
    if (child.IsNode()) texts[child.Name()] = child.Str();
  return texts;
}

}  // namespace migrate
