/*
 * Looks up message texts by name in one or more modules of a language. Load adds the modules in
 * turn, and in both modes the one loaded first wins where a name occurs twice. With cache_ set the
 * texts go into a map and the documents aren't kept; otherwise the documents stay and each lookup
 * searches them.
 */
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace tvo_api {

// Only the first pair of "__" goes, with what it encloses: "__list__Users" becomes "Users".
// Without a second "__" the title is just trimmed.
std::string PlainTitle(std::string title) {
  const auto begin = title.find("__"), end = begin == std::string::npos ? begin : title.find("__", begin + 2);
  if (end != std::string::npos) title.erase(begin, end + 2 - begin);
  return str::Trim(title);
}

Messages::Messages(const std::string& lang, const std::string& module, bool cache) : Messages(lang, cache) {
  Load(module);
}

Messages::Messages(const std::string& lang, const char* module, bool cache)
    : Messages(lang, std::string(module), cache) {}

Messages& Messages::Load(const std::string& module) {
  if (std::any_of(modules_.begin(), modules_.end(), [&](auto& known) { return known.first == module; })) return *this;
  const auto document = GetMessages(lang_, module);
  if (cache_) {
    for (auto msg = document.GetRoot().FirstChild(); msg; msg = msg.Next())
      if (msg.IsNode()) texts_.try_emplace(msg.GetProp("name"), msg.Str());
  }
  // An empty document is enough in cached mode: the entry lets the check above recognise the
  // module.
  modules_.emplace_back(module, cache_ ? axo_xml::Xml() : document);
  return *this;
}

namespace {

axo_xml::XmlNode Find(const std::vector<std::pair<std::string, axo_xml::Xml>>& modules, const std::string& name) {
  const std::string path = "/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]";
  for (const auto& [module, document] : modules)
    if (const auto msg = document.GetNode(path)) return msg;
  return {};
}

}  // namespace

// Empty for a missing name as well as for an empty text; Has tells the two apart.
std::string Messages::Msg(const std::string& name) const {
  if (cache_) {
    const auto text = texts_.find(name);
    return text == texts_.end() ? std::string() : text->second;
  }
  const auto msg = Find(modules_, name);
  return msg ? msg.Str() : std::string();
}

bool Messages::Has(const std::string& name) const {
  return cache_ ? texts_.contains(name) : static_cast<bool>(Find(modules_, name));
}

void Messages::MsgByPrefix(const std::string& prefix, const axo_xml::XmlNode& node, StringSet& seen) const {
  // In this mode there are no documents to search.
  if (cache_) return;
  for (const auto& [module, document] : modules_)
    for (const auto& msg :
         document.GetNodes("/messages/msg[starts-with(@name, " + axo_xml::EscapePropValue(prefix) + ")]"))
      if (seen.insert(msg.GetProp("name")).second) node.AppendChild(msg);
}

}  // namespace tvo_api
