/*
 * Runs XPath queries on a document and hands out the nodes found. A query is evaluated once, when
 * an XPath is built, and its result is kept in an XPathData; handles on single nodes are made at
 * first access and then kept. The result counts as a user of nodes, so that removed nodes stay in
 * memory while it points at them. The methods of Xml at the end are short ways to build such a
 * result and take, unlink or change its nodes.
 */
#include <libaxo/axolog.h>
#include <libaxo/axoxml/native.h>
#include <libxml/xpathInternals.h>

#include <stdexcept>

namespace axo_xml {
namespace {

axo_log::Module logger("libaxo", "core");

using Context = std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)>;

Context NewContext() {
  Context context(xmlXPathNewContext(nullptr), xmlXPathFreeContext);
  if (!context) throw Fail("xpath_context");
  return context;
}

// The context may serve many queries of a thread, so it must not keep pointers into a document
// that can go before the next one. They are cleared before the throw too. The caller owns the
// result.
xmlXPathObjectPtr Run(xmlXPathContext& context, xmlDocPtr doc, const std::string& xpath) {
  AXO_LOG(logger, TRACE, "%s path = '%s'", __func__, xpath.c_str());
  context.doc = doc;
  const xmlXPathObjectPtr result = xmlXPathEvalExpression(Utf8(xpath), &context);
  context.doc = nullptr;
  context.node = nullptr;
  if (!result) throw Fail("xpath", xpath);
  return result;
}

}  // namespace

struct XPathData {
  // The members are built in the order document, doc, result, and each needs the one before it.
  // Hold comes last: if the query throws, the destructor doesn't run and there must be nothing to
  // drop.
  XPathData(const Xml& xml, const std::string& xpath, const StringMap& namespaces)
      : document(xml), doc(&document.Record()), result(Evaluate(doc->doc, xpath, namespaces), xmlXPathFreeObject) {
    const xmlNodeSet* set = result->type == XPATH_NODESET ? result->nodesetval : nullptr;
    // Makes empty handles only, so the count is known at no great cost. A query that yields a
    // number, text or truth value has no nodes and a size of 0.
    if (set) nodes.resize(set->nodeNr);
    doc->Hold(Xml::Data::NodeUser);
  }
  ~XPathData() {
    nodes.clear();
    result.reset();  // it looks at its nodes, which can go with the last who used them
    doc->Drop(Xml::Data::NodeUser);
  }
  XPathData(const XPathData&) = delete;
  XPathData& operator=(const XPathData&) = delete;

  static xmlXPathObjectPtr Evaluate(xmlDocPtr doc, const std::string& xpath, const StringMap& namespaces) {
    if (namespaces.empty()) {
      // A new context learns all functions of the language anew, which takes longer than most queries.
      thread_local const Context known = NewContext();
      return Run(*known, doc, xpath);
    }
    // Prefixes stay registered in a context, so a query that brings its own gets a fresh one and
    // leaves the thread's context as it was.
    const Context context = NewContext();
    for (const auto& [prefix, uri] : namespaces) {
      AXO_LOG(logger, TRACE, "%s namespace: %s = '%s'", __func__, prefix.c_str(), uri.c_str());
      if (xmlXPathRegisterNs(context.get(), Utf8(prefix), Utf8(uri)) != 0) throw Fail("xpath_namespace", uri);
    }
    return Run(*context, doc, xpath);
  }

  const Xml document;
  Xml::Data* const doc;
  std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> result;
  std::vector<XmlNode> nodes;  // made when somebody asks for them
};

XPath::XPath(const Xml& xml, const std::string& xpath) : XPath(xml, xpath, StringMap()) {}

XPath::XPath(const Xml& xml, const std::string& xpath, const StringMap& namespaces)
    : data_(std::make_shared<XPathData>(xml, xpath, namespaces)) {}

XPath::XPath(const Xml& xml, const std::string& xpath, const std::string& prefix, const std::string& uri)
    : XPath(xml, xpath, StringMap{{prefix, uri}}) {}

std::size_t XPath::size() const {
  return data_->nodes.size();
}

XmlNode XPath::operator[](std::size_t index) const {
  if (index >= size()) throw std::out_of_range("xpath: out of range");
  return Cached(*data_, index);
}

// With no match this gives an empty handle, while the index operator throws.
XmlNode XPath::front() const {
  return empty() ? XmlNode() : Cached(*data_, 0);
}

XmlNode XPath::back() const {
  return empty() ? XmlNode() : Cached(*data_, size() - 1);
}

// The index must be below the size; for an empty result nodesetval may be null.
const XmlNode& XPath::Cached(XPathData& data, std::size_t index) {
  XmlNode& node = data.nodes[index];
  if (!node) node = MakeNode(data.result->nodesetval->nodeTab[index], data.doc);
  return node;
}

std::size_t XPath::Count(const XPathData& data) {
  return data.nodes.size();
}

// The result is gone after this line, but the node's record holds the document for itself.
XmlNode Xml::GetNode(const std::string& xpath) const {
  return GetNodes(xpath).front();
}

XmlNode Xml::GetNode(const std::string& xpath, const StringMap& namespaces) const {
  return GetNodes(xpath, namespaces).front();
}

XmlNode Xml::GetNode(const std::string& xpath, const std::string& prefix, const std::string& uri) const {
  return GetNodes(xpath, prefix, uri).front();
}

XmlNode Xml::GetLastNode(const std::string& xpath) const {
  return GetNodes(xpath).back();
}

XmlNode Xml::GetLastNode(const std::string& xpath, const StringMap& namespaces) const {
  return GetNodes(xpath, namespaces).back();
}

XmlNode Xml::GetLastNode(const std::string& xpath, const std::string& prefix, const std::string& uri) const {
  return GetNodes(xpath, prefix, uri).back();
}

XPath Xml::GetNodes(const std::string& xpath) const {
  return {*this, xpath};
}

XPath Xml::GetNodes(const std::string& xpath, const StringMap& namespaces) const {
  return {*this, xpath, namespaces};
}

XPath Xml::GetNodes(const std::string& xpath, const std::string& prefix, const std::string& uri) const {
  return {*this, xpath, prefix, uri};
}

// The result lives until the return, so a match inside another removed match can still be
// unlinked. The count is that of the matches, including those Unlink leaves in place, such as
// attributes.
std::size_t Xml::RemoveNodes(const std::string& xpath) const {
  const XPath nodes = GetNodes(xpath);
  for (const XmlNode& node : nodes) node.Unlink();
  return nodes.size();
}

// Counts the nodes found, whether or not they had the attribute.
std::size_t Xml::RemoveProps(const std::string& xpath, Name name) const {
  const XPath nodes = GetNodes(xpath);
  for (const XmlNode& node : nodes) node.DropProp(name);
  return nodes.size();
}

}  // namespace axo_xml
