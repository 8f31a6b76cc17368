#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <optional>
#include <span>
#include <string>

/// What was collected from the old panel: a document whose "data" elements each hold rows ("elem") for one function,
/// table or restorer of the new one, and its "storelist" elements the old panel's settings.
namespace migrate {

constexpr char StoreDir[] = "var/panvera4data/";
constexpr char StoreFile[] = "var/panvera4data/meta.xml";
/// Noted when the old panel gives up its sites: "begun", then "done".
constexpr char DroppedNote[] = "var/panvera4data/dropped";
/// What an import has made of the store.
constexpr char DoneNote[] = "var/panvera4data/done";
constexpr char PackageList[] = "var/pkg5set";

/// Appends an element for rows. Type "func": each row is a call of the function `name`. "db": each is a record of that
/// table. "email" and "custom" are left to their restorers. The import goes through them in this order.
axo_xml::XmlNode AddData(const axo_xml::Xml& store, const std::string& type, const std::string& name);
/// The element of that kind, which is appended when there is none.
axo_xml::XmlNode GetDataNode(const axo_xml::Xml& store, const std::string& type, const std::string& name);

/// Settings of the old panel; empty when it had none of that name.
std::string GetStoredPath(const axo_xml::Xml& store, const std::string& name);
std::string GetStoredParam(const axo_xml::Xml& store, const std::string& name);
/// Whether it knew the option, on or off.
bool HasStoredOption(const axo_xml::Xml& store, const std::string& name);

/// Puts it in place of an earlier one, and forgets what was imported of that. It holds passwords: only root can read
/// it.
void SaveStore(const axo_xml::Xml& store);
/// Throws when there is none.
axo_xml::Xml LoadStore();

/// The rights and firewall rules of the old panel, which reading it takes away there: they are saved before that, and a
/// later collecting begins with them. Empty when there was none.
axo_xml::Xml LoadTaken();
void SaveTaken(const axo_xml::Xml& store);

/// What becomes of one field of the old panel. A table of them says all that a stage carries over:
///
///   const Field fields[] = {{"name", "name"}, {"addr", "host"}, {"dbtype", "type", ServerType}};
///   TakeFields(CallFunc("dbconf.edit", {{"elid", name}}).GetRoot(), row, fields);
struct Field {
  const char* old;
  const char* now;
  /// Makes the new value; nothing leaves the field out. Without it the value stays.
  std::optional<std::string> (*convert)(const std::string& value) = nullptr;
};

/// Appends to a row what the table makes of the element's children, in their order. An old field that stands in several
/// lines of the table becomes as many; one that stands in none is dropped.
void TakeFields(const axo_xml::XmlNode& from, const axo_xml::XmlNode& row, std::span<const Field> fields);

/// The text of the last child of that name; empty when there is none. And those of all names.
std::string LastText(const axo_xml::XmlNode& node, const std::string& child);
StringMap LastTexts(const axo_xml::XmlNode& node);

}  // namespace migrate
