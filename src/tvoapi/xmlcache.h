#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <set>
#include <string>
#include <vector>

/// What pages look like and say: descriptions (metadata) and texts (messages) by function name, from the files that
/// modules install. What features switch on or off is settled already.
namespace tvo_api {

/// A page's description; an empty handle when there is none.
axo_xml::Xml GetMetadata(const std::string& name);
/// The levels that may call the function, as its description says; empty when it doesn't.
std::string GetMetadataLevel(const std::string& name);
/// False when the pages could not be put together, and there are none from before: nobody knows then who may call what.
bool HasPages();
/// The main menu of a level.
axo_xml::Xml GetMenu(int level);
/// A page's texts: "messages" with "msg" elements.
axo_xml::Xml GetMessages(const std::string& lang, const std::string& module);
/// What a page is called in the words of another one: its title without the place for its subject, "User" for
/// "User __name__".
std::string PlainTitle(std::string title);
/// Lays one description over another.
void MergeXml(axo_xml::Xml& target, axo_xml::Xml source);
/// Lets texts be installed anew at their next use.
void ClearMessagesCache();

/// Texts of one language from several modules. The module loaded first wins.
class Messages {
 public:
  /// With `cache` each text is looked up fast; without it MsgByPrefix works.
  Messages(const std::string& lang, bool cache) : cache_(cache), lang_(lang) {}
  Messages(const std::string& lang, const std::string& module, bool cache);
  Messages(const std::string& lang, const char* module, bool cache);

  Messages& Load(const std::string& module);
  /// Empty when there is none.
  std::string Msg(const std::string& name) const;
  bool Has(const std::string& name) const;
  /// Copies the messages whose names begin so, but for those seen already.
  void MsgByPrefix(const std::string& prefix, const axo_xml::XmlNode& node, StringSet& seen) const;

 private:
  bool cache_;
  std::string lang_;
  std::vector<std::pair<std::string, axo_xml::Xml>> modules_;
  StringMap texts_;
};

/// The languages that users may choose, and all that have texts.
void GetLangs(StringSet& langs);
void GetAllLangs(StringSet& langs);
std::string GetDefaultLang();

/// Names that modules announce while they start, such as software that they found: pages depend on them.
void AddFeature(const std::string& name);
bool HasFeature(const std::string& name);

// For modules outside: nothing in this repository calls these.

void SetDefaultLang(const std::string& lang);
std::string GetFeatureHash();

}  // namespace tvo_api
