#pragma once
// What the handles of axoxml.h hold, for the sources that speak to libxml2.
#include <libaxo/axoerr.h>
#include <libaxo/axoxml.h>
#include <libxml/tree.h>
#include <libxml/xpath.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace axo_xml {

/// An error of type "xml". Callers catch it as an axo_err::Error.
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& step) : Error("xml", step) { set_report(); }
  Fail(const std::string& step, const std::string& value) : Error("xml", step, value) { set_report(); }
};

inline const xmlChar* Utf8(const char* text) {
  return reinterpret_cast<const xmlChar*>(text);
}
inline const xmlChar* Utf8(const std::string& text) {
  return Utf8(text.c_str());
}
inline const char* Chars(const xmlChar* text) {
  return reinterpret_cast<const char*>(text);
}

/// A text that libxml2 allocated.
inline std::string Take(xmlChar* text) {
  const std::unique_ptr<xmlChar, void (*)(void*)> owner(text, [](void* p) { xmlFree(p); });
  return text ? Chars(text) : std::string();
}

/// A libxml2 document with its handles.
///
/// A node that was removed is not freed while anybody holds any node of the document: another handle may have reached
/// it, or something inside it, on its own way. Such nodes wait in a list until the last node handle has gone.
struct Xml::Data {
  /// Owns the document, and begins with one handle: Xml(new Xml::Data(doc)).
  explicit Data(xmlDocPtr document) : doc(document) {}
  ~Data();
  Data(const Data&) = delete;
  Data& operator=(const Data&) = delete;

  /// Makes the default document.
  static Data* CreateDoc();

  // Documents are held by Xml handles, and by node records and query results as users of nodes.
  static constexpr std::uint64_t Handle = 1;
  static constexpr std::uint64_t NodeUser = std::uint64_t{1} << 32;
  void Hold(std::uint64_t as) { users.fetch_add(as, std::memory_order_relaxed); }
  void Drop(std::uint64_t as);

  /// Takes a node that stands in no tree and frees it in time.
  void Bury(xmlNodePtr node);

  const xmlDocPtr doc;

 private:
  void FreeBuried();

  std::atomic<std::uint64_t> users{Handle};
  std::atomic<xmlNodePtr> buried{nullptr};  // a list, linked by _private
  xmlNsPtr namespaces = nullptr;            // of nodes that were freed: others may still be named by them
};

struct XmlNode::Data {
  Data(xmlNodePtr item, bool inTree, Xml::Data* document) : node(item), doc(document), linked(inTree) {
    doc->Hold(Xml::Data::NodeUser);
  }
  ~Data() {
    if (!linked) doc->Bury(node);
    doc->Drop(Xml::Data::NodeUser);
  }
  Data(const Data&) = delete;
  Data& operator=(const Data&) = delete;

  xmlNodePtr node;
  Xml::Data* const doc;
  std::atomic<std::uint32_t> handles{1};
  bool linked;  // belongs to a tree; else to this record
};

/// A handle on a node of that document; an empty one for no node.
inline XmlNode MakeNode(xmlNodePtr node, Xml::Data* doc, bool linked = true) {
  return node ? XmlNode(new XmlNode::Data(node, linked, doc)) : XmlNode();
}

/// A detached copy of a node, with all that is inside, for that document.
XmlNode CopyFor(Xml::Data& doc, const XmlNode::Data& node);

/// What goes into that document when somebody inserts the node below `place`: the node itself when it is free and
/// doesn't hold that place, else a copy.
XmlNode Insertable(Xml::Data& doc, const XmlNode& node, const xmlNode* place);

/// Adds the name spaces of a list, from the given entry to its end.
void FillNsBy(xmlNsPtr list, StringMap& map, const std::string& defaultKey);

}  // namespace axo_xml
