/*
 * Reads and changes the nodes of a libxml2 tree through counted handles, where an empty handle
 * stands for no node. Copies of a handle share one record, while a step to a child or sibling
 * makes a new record on the node it reaches. A record with linked set looks at a node that its
 * tree owns; without it the record owns the node and hands it to Bury at its end. Insertion passes
 * a free node of the same document on through Insertable, copies others, and then sets linked.
 * What is taken out is buried and not freed at once, since other records may still name it.
 */
#include <libaxo/axostr.h>
#include <libaxo/axoxml/native.h>

#include <cstring>
#include <string_view>

namespace axo_xml {
namespace {

constexpr char Blanks[] = " \t\r\n";

// Nodes that have no neighbours and no parent: a document, and what an element has beside its content.
bool StandsAlone(const xmlNode* node) {
  // An attribute does have neighbours in libxml2, but they are other attributes and no content, so
  // it counts as alone. A name space entry is an xmlNs, which shares with xmlNode the place of its
  // type but not its links: the type has to be tested before parent, next or children are read.
  return node->type == XML_DOCUMENT_NODE || node->type == XML_HTML_DOCUMENT_NODE ||
         node->type == XML_DOCUMENT_FRAG_NODE || node->type == XML_ATTRIBUTE_NODE || node->type == XML_NAMESPACE_DECL;
}

bool HoldsNodes(const xmlNode* node) {
  return node->type == XML_ELEMENT_NODE || (StandsAlone(node) && node->type != XML_NAMESPACE_DECL);
}

// Turns an empty handle into an error with the caller's text. The reference stays good only while
// some handle on that record lives.
XmlNode::Data& Get(const XmlNode& node, const char* fault) {
  axo_err::Assert(node, fault);
  return *node.Record();
}

// The text of a node's children.
std::string TextOf(xmlDocPtr doc, const xmlNode* list) {
  if (!list) return {};
  const bool single = !list->next && (list->type == XML_TEXT_NODE || list->type == XML_CDATA_SECTION_NODE);
  // A lone text needs no joined copy from libxml2. Several pieces, or an entity reference among
  // them, go through xmlNodeListGetString, whose last argument asks for entities to be replaced by
  // their text.
  if (single) return list->content ? Chars(list->content) : std::string();
  return Take(xmlNodeListGetString(doc, list, 1));
}

// A short text stands in the node itself, where the parser puts it too: a long list has many of them.
xmlNodePtr NewText(xmlDocPtr doc, const std::string& text) {
  // The fields properties and psvi lie side by side in xmlNode, and a text has no other use for
  // them. With pointers of 8 bytes, 15 bytes of text and the closing zero just fill the 16; a text
  // of 16 bytes goes to the heap. libxml2 knows this form by content pointing at properties, and
  // doesn't free it then.
  const xmlNodePtr node = xmlNewDocText(doc, nullptr);
  if (!node) return nullptr;
  const auto place = reinterpret_cast<xmlChar*>(&node->properties);
  const bool fits = text.size() < sizeof node->properties + sizeof node->psvi;
  node->content = fits ? place : xmlStrdup(Utf8(text));
  if (fits) std::memcpy(place, text.c_str(), text.size() + 1);
  return node;
}

// Compares with "prefix:name" without building that string. For "svg:g" and the prefix "svg",
// name[3] is the colon and the rest from 4 on must be "g". An element in a default name space has
// no prefix and is found by its bare name.
bool HasName(const xmlNode* node, const std::string& name) {
  if (!node->ns || !node->ns->prefix) return name == Chars(node->name);
  const std::string_view prefix = Chars(node->ns->prefix);
  return name.size() > prefix.size() && name[prefix.size()] == ':' && name.starts_with(prefix) &&
         name.compare(prefix.size() + 1, std::string::npos, Chars(node->name)) == 0;
}

// An attribute's name in parts: the name space is looked up at the element.
struct PropName {
  // Keeps a pointer into the caller's name, so that text must outlive this object. For
  // "xlink:href" local becomes "href" and the prefix is searched from the element upwards. If
  // nobody declares it, known turns false, which keeps the name from being taken for one without a
  // prefix.
  PropName(const XmlNode::Data& element, const char* name) : local(name) {
    const char* colon = std::strchr(name, ':');
    if (!colon) return;
    local = colon + 1;
    const std::string prefix(name, colon);
    space = xmlSearchNs(element.doc->doc, element.node, Utf8(prefix));
    known = space != nullptr;
  }

  // The result may be a default from the document type instead of a real attribute. It is then an
  // xmlAttribute behind the same pointer, so callers check its type before they use more of it.
  xmlAttrPtr Find(const XmlNode::Data& element) const {
    return known ? xmlHasNsProp(element.node, Utf8(local), space ? space->href : nullptr) : nullptr;
  }

  const char* local;
  xmlNsPtr space = nullptr;
  bool known = true;
};

// Reads the first child anew each time, as unlinking makes the next one the first. The children
// are buried because handles on them, or on something inside them, may still be around.
void RemoveChildren(const XmlNode::Data& data) {
  while (const xmlNodePtr child = data.node->children) {
    xmlUnlinkNode(child);
    data.doc->Bury(child);
  }
}

using Inserter = xmlNodePtr (*)(xmlNodePtr place, xmlNodePtr node);

// Both handles must hold a record. If libxml2 refuses, the record still has its old node and stays
// its owner, so nothing is lost by the throw.
XmlNode Insert(const XmlNode::Data& place, const XmlNode& node, Inserter insert) {
  const XmlNode item = Insertable(*place.doc, node, place.node);
  XmlNode::Data& data = *item.Record();
  // A text may be merged into its neighbour, and libxml2 frees it then: it gets a copy, as others may hold this one.
  const bool isText = data.node->type == XML_TEXT_NODE;
  const xmlNodePtr given = isText ? xmlDocCopyNode(data.node, place.doc->doc, 1) : data.node;
  const xmlNodePtr placed = given ? insert(place.node, given) : nullptr;
  if (!placed) {
    if (isText && given) xmlFreeNode(given);
    throw Fail("insert_node");
  }
  if (isText) place.doc->Bury(data.node);
  // The record follows the node to where it now stands. For a text that can be the neighbour it
  // was merged into: "ab" appended after "cd" leaves a handle that reads "cdab".
  data.node = placed;
  data.linked = true;
  return item;
}

// A node without a parent may be owned by a record. A sibling put beside it would belong to no
// tree, and no record would free it.
XmlNode InsertBeside(const XmlNode::Data& place, const XmlNode& node, Inserter insert) {
  if (StandsAlone(place.node) || !place.node->parent) throw Fail("insert_node");
  return Insert(place, node, insert);
}

}  // namespace

// The last argument of 1 copies attributes and content too. The copy starts unlinked, so its
// record owns it until it is inserted. A whole document can't become a node of another one and is
// refused.
XmlNode CopyFor(Xml::Data& doc, const XmlNode::Data& node) {
  const bool isDocument = node.node->type == XML_DOCUMENT_NODE || node.node->type == XML_HTML_DOCUMENT_NODE;
  const xmlNodePtr copy = isDocument ? nullptr : xmlDocCopyNode(node.node, doc.doc, 1);
  if (!copy) throw Fail("clone");
  return MakeNode(copy, &doc, false);
}

// Walks up from the place to see whether the node is among its ancestors, as a node put below
// itself would close a ring. Being free is a matter of the record: a second record that a walk
// made on the same node says linked, and so leads to a copy.
XmlNode Insertable(Xml::Data& doc, const XmlNode& node, const xmlNode* place) {
  const XmlNode::Data& data = *node.Record();
  while (place && place != data.node) place = place->parent;
  return !data.linked && data.doc == &doc && !place ? node : CopyFor(doc, data);
}

// An entry without a prefix goes under defaultKey. When two entries have the same key, the later
// one in the list wins.
void FillNsBy(xmlNsPtr list, StringMap& map, const std::string& defaultKey) {
  for (; list; list = list->next) {
    map[list->prefix ? Chars(list->prefix) : defaultKey] = list->href ? Chars(list->href) : "";
  }
}

XmlNode::XmlNode(const XmlNode& other) noexcept : data_(other.data_) {
  if (data_) data_->handles.fetch_add(1, std::memory_order_relaxed);
}

// The argument is already a counted copy, so after the swap it drops the old record as it goes out
// of scope. Assigning a handle to itself works the same way.
XmlNode& XmlNode::operator=(XmlNode other) noexcept {
  std::swap(data_, other.data_);
  return *this;
}

XmlNode::~XmlNode() {
  // The last handle must see what other threads wrote through theirs before it deletes the record,
  // hence acq_rel; adding a handle needs no such order.
  if (data_ && data_->handles.fetch_sub(1, std::memory_order_acq_rel) == 1) delete data_;
}

// Compares nodes and not records, as two walks to one node make two records. Two empty handles are
// equal, an empty and a full one are not.
bool XmlNode::operator==(const XmlNode& other) const {
  return data_ && other.data_ ? data_->node == other.data_->node : data_ == other.data_;
}

std::string XmlNode::Name() const {
  const xmlNode* node = Get(*this, "get name of dummy node").node;
  const std::string name = node->name ? Chars(node->name) : "";
  if (node->type != XML_ELEMENT_NODE || !node->ns || !node->ns->prefix) return name;
  return str::Append(Chars(node->ns->prefix), name, ":");
}

bool XmlNode::IsNode() const {
  return Get(*this, "get type of dummy node").node->type == XML_ELEMENT_NODE;
}

bool XmlNode::IsText() const {
  return Get(*this, "get type of dummy node").node->type == XML_TEXT_NODE;
}

bool XmlNode::IsCData() const {
  return Get(*this, "get type of dummy node").node->type == XML_CDATA_SECTION_NODE;
}

// An element with no child or a single text is read directly, which spares an allocation in
// libxml2. Other nodes give the joined text of all that is inside.
std::string XmlNode::Str() const {
  if (!data_) return {};
  const xmlNode* node = data_->node;
  const bool flat = node->type == XML_ELEMENT_NODE && (!node->children || !node->children->next) &&
                    (!node->children || node->children->type == XML_TEXT_NODE);
  return flat ? TextOf(data_->doc->doc, node->children) : Take(xmlNodeGetContent(node));
}

// A missing attribute and an empty one both give an empty string.
std::string XmlNode::GetProp(axo_xml::Name name) const {
  const Data& data = Get(*this, "get property of dummy node");
  const xmlAttr* attr = PropName(data, name).Find(data);
  if (!attr) return {};
  if (attr->type == XML_ATTRIBUTE_NODE) return TextOf(data.doc->doc, attr->children);
  const xmlChar* value = reinterpret_cast<const xmlAttribute*>(attr)->defaultValue;  // declared in the document's head
  return value ? Chars(value) : "";
}

const XmlNode& XmlNode::SetProp(axo_xml::Name name, const std::string& value) const {
  const Data& data = Get(*this, "set property for dummy node");
  axo_err::Assert(name && *name, "try to create attribute with empty name");
  const PropName prop(data, name);
  // An undeclared prefix is an error here, while GetProp and DropProp take it as a missing
  // attribute.
  if (!prop.known || !xmlSetNsProp(data.node, prop.space, Utf8(prop.local), Utf8(value))) {
    throw Fail("node_property", value).add_param("name", std::string(name));
  }
  return *this;
}

void XmlNode::DropProp(axo_xml::Name name) const {
  const Data& data = Get(*this, "drop property for dummy node");
  const xmlAttrPtr attr = PropName(data, name).Find(data);
  // A default from the document type has no node at this element, so there is nothing to unlink.
  if (!attr || attr->type != XML_ATTRIBUTE_NODE) return;
  const auto node = reinterpret_cast<xmlNodePtr>(attr);
  xmlUnlinkNode(node);
  data.doc->Bury(node);
}

const XmlNode& XmlNode::SetNotEmptyProp(axo_xml::Name name, const std::string& value) const {
  if (!value.empty()) return SetProp(name, value);
  DropProp(name);
  return *this;
}

void XmlNode::AllProps(StringList& list) const {
  const xmlNode* node = Get(*this, "get properties of dummy node").node;
  if (node->type != XML_ELEMENT_NODE) return;
  for (const xmlAttr* attr = node->properties; attr; attr = attr->next) {
    const bool prefixed = attr->ns && attr->ns->prefix;
    list.push_back(str::Append(prefixed ? Chars(attr->ns->prefix) : "", Chars(attr->name), ":"));
  }
}

const XmlNode& XmlNode::RegisterNamespace(const std::string& prefix, const std::string& uri) const {
  const Data& data = Get(*this, "register namespace for dummy node");
  // xmlNewNs gives null when this element already declares the prefix, so a second call with the
  // same prefix throws.
  if (!xmlNewNs(data.node, Utf8(uri), prefix.empty() ? nullptr : Utf8(prefix))) {
    throw Fail("create_ns", prefix).add_param("href", uri);
  }
  return *this;
}

XmlNode XmlNode::FirstChild() const {
  const Data& data = Get(*this, "get first child of dummy node");
  // An entity reference has a child link too, but it leads to the declaration, which is not
  // content of this place.
  return HoldsNodes(data.node) ? MakeNode(data.node->children, data.doc) : XmlNode();
}

XmlNode XmlNode::LastChild() const {
  const Data& data = Get(*this, "get last child of dummy node");
  return HoldsNodes(data.node) ? MakeNode(data.node->last, data.doc) : XmlNode();
}

XmlNode XmlNode::Next() const {
  const Data& data = Get(*this, "get next from dummy node");
  return StandsAlone(data.node) ? XmlNode() : MakeNode(data.node->next, data.doc);
}

XmlNode XmlNode::Prev() const {
  const Data& data = Get(*this, "get prev from dummy node");
  return StandsAlone(data.node) ? XmlNode() : MakeNode(data.node->prev, data.doc);
}

// Levels below 1 give the node itself, and running past the top gives an empty handle. From a
// child of the root element, 1 gives the root, 2 the document and 3 nothing.
XmlNode XmlNode::Parent(int levels) const {
  const Data& data = Get(*this, "get parent of dummy node");
  if (levels < 1) return *this;
  xmlNodePtr node = StandsAlone(data.node) ? nullptr : data.node;
  while (node && levels-- > 0) node = node->parent;
  return MakeNode(node, data.doc);
}

XmlNode XmlNode::FindNode(const std::string& name) const {
  const Data& data = Get(*this, "get first child of dummy node");
  if (!HoldsNodes(data.node)) return {};
  for (xmlNodePtr child = data.node->children; child; child = child->next) {
    if (child->type == XML_ELEMENT_NODE && HasName(child, name)) return MakeNode(child, data.doc);
  }
  return {};
}

std::string XmlNode::Text(const std::string& child) const {
  return data_ ? FindNode(child).Str() : std::string();
}

XmlNode XmlNode::Clone() const {
  const Data& data = Get(*this, "do clone of dummy node");
  return CopyFor(*data.doc, data);
}

XmlNode XmlNode::Unlink() const {
  // Without a parent it was detached already, perhaps through another handle, which then owns it.
  if (data_ && data_->linked && !StandsAlone(data_->node) && data_->node->parent) {
    xmlUnlinkNode(data_->node);
    // From here the record owns the node, and a later insertion into the same document moves it
    // without a copy. If nobody inserts it, it is buried with the last handle.
    data_->linked = false;
  }
  return *this;
}

XmlNode XmlNode::AppendChild(axo_xml::Name name) const {
  const Data& data = Get(*this, "apped child for dummy node");
  axo_err::Assert(name && *name, "try to create node with empty name");
  // Whoever chose such a name would put elements of his own into the document, and browsers run scripts in it.
  if (std::strpbrk(name, "<> \t\r\n")) throw Fail("new_node", std::string(name));
  // Without a name space of its own the new element takes that of its parent.
  const xmlNodePtr child = xmlNewTextChild(data.node, nullptr, Utf8(name), nullptr);
  if (!child) throw Fail("new_node", std::string(name));
  return MakeNode(child, data.doc);
}

XmlNode XmlNode::AppendChild(axo_xml::Name name, const std::string& text) const {
  // Readers and the formatted writer drop a text of blanks, but not a CDATA section.
  if (!text.empty() && text.find_first_not_of(Blanks) == std::string::npos) {
    const XmlNode child = AppendChild(name);
    child.AppendCData(text);
    return child;
  }
  const XmlNode child = AppendChild(name);
  if (!text.empty() && !xmlAddChild(child.data_->node, NewText(data_->doc->doc, text)))
    throw Fail("new_node", std::string(name));
  return child;
}

XmlNode XmlNode::AppendCData(const std::string& text) const {
  const Data& data = Get(*this, "apped child for dummy node");
  const xmlNodePtr section = xmlNewCDataBlock(data.doc->doc, Utf8(text), static_cast<int>(text.size()));
  if (!section) throw Fail("new_node", "CDATA");
  // The section starts as a free node of this document, so it is inserted itself, and if that
  // throws its record still buries it.
  return AppendChild(MakeNode(section, data.doc, false));
}

// Callers should go on with the returned handle: it is the given one if that was free, but one on
// the copy otherwise.
XmlNode XmlNode::AppendChild(const XmlNode& node) const {
  const Data& data = Get(*this, "append to dummy node");
  Get(node, "append dummy node");
  if (!HoldsNodes(data.node)) throw Fail("insert_node");
  return Insert(data, node, xmlAddChild);
}

XmlNode XmlNode::AddPrevSibling(const XmlNode& node) const {
  const Data& data = Get(*this, "add before dummy node");
  Get(node, "add dummy node");
  return InsertBeside(data, node, xmlAddPrevSibling);
}

XmlNode XmlNode::AddNextSibling(const XmlNode& node) const {
  const Data& data = Get(*this, "add after dummy node");
  Get(node, "add dummy node");
  return InsertBeside(data, node, xmlAddNextSibling);
}

const XmlNode& XmlNode::SetContent(const std::string& text) const {
  const Data& data = Get(*this, "set content of dummy node");
  if (!HoldsNodes(data.node)) {
    xmlNodeSetContent(data.node, Utf8(text));  // a text or comment is its content
    return *this;
  }
  RemoveChildren(data);
  if (text.empty()) return *this;
  // An attribute can't hold a CDATA section, so its blanks stay a plain text.
  if (text.find_first_not_of(Blanks) == std::string::npos && data.node->type != XML_ATTRIBUTE_NODE) {
    AppendCData(text);
    return *this;
  }
  // A text node takes the characters as they are. xmlNodeSetContent would read entities in them
  // when the node is an element, and "&amp;" would end up as "&".
  const xmlNodePtr content = xmlNewDocText(data.doc->doc, Utf8(text));
  if (!content || !xmlAddChild(data.node, content)) throw Fail("content", text);
  return *this;
}

void XmlNode::GetXmlNsDefinitions(StringMap& map, const std::string& defaultKey) const {
  if (data_ && data_->node->type == XML_ELEMENT_NODE) FillNsBy(data_->node->nsDef, map, defaultKey);
}

// The entry stands in the list of the element that declares it, so the declarations that follow it
// there are added as well.
void XmlNode::GetXmlNs(StringMap& map, const std::string& defaultKey) const {
  if (data_ && data_->node->type == XML_ELEMENT_NODE) FillNsBy(data_->node->ns, map, defaultKey);
}

}  // namespace axo_xml
