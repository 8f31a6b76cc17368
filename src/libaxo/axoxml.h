#pragma once
#include <libaxo/axotypes.h>

#include <cstddef>
#include <iosfwd>
#include <iterator>
#include <memory>
#include <string>

/// XML documents. Xml, XmlNode and XPath are handles: copies share what they denote, and a document lives as long as
/// any handle on it or into it. A document with all its handles is used by one thread at a time.
///
/// Failures throw an axo_err::Error of type "xml"; working on an empty node is an assertion.
namespace axo_xml {

/// A zero-terminated name, taken from a literal or a std::string.
class Name {
 public:
  Name(const char* text) : text_(text) {}
  Name(const std::string& text) : text_(text.c_str()) {}
  operator const char*() const { return text_; }

 private:
  const char* text_;
};

/// An element, attribute, text or other node of a document. A node taken out of its tree belongs to the handles on it
/// and goes with the last one.
class XmlNode {
 public:
  XmlNode() = default;
  XmlNode(const XmlNode& other) noexcept;
  XmlNode(XmlNode&& other) noexcept : data_(other.data_) { other.data_ = nullptr; }
  XmlNode& operator=(XmlNode other) noexcept;
  ~XmlNode();

  explicit operator bool() const { return data_ != nullptr; }
  /// Whether both denote the same node.
  bool operator==(const XmlNode& other) const;

  /// With the prefix of its name space, if it has one.
  std::string Name() const;
  bool IsNode() const;  // an element
  bool IsText() const;
  bool IsCData() const;
  /// All text inside; the value of an attribute.
  std::string Str() const;

  /// Attributes. A name "prefix:name" needs a name space that is declared here or above; without one, reading gives an
  /// empty text and setting throws.
  std::string GetProp(axo_xml::Name name) const;
  const XmlNode& SetProp(axo_xml::Name name, const std::string& value) const;
  void DropProp(axo_xml::Name name) const;
  /// An empty value drops the attribute.
  const XmlNode& SetNotEmptyProp(axo_xml::Name name, const std::string& value) const;
  /// Appends the names of all attributes.
  void AllProps(StringList& list) const;
  /// An empty prefix declares the default name space.
  const XmlNode& RegisterNamespace(const std::string& prefix, const std::string& uri) const;

  /// Neighbours of any kind, text and comments too; an empty node where there is none.
  XmlNode FirstChild() const;
  XmlNode LastChild() const;
  XmlNode Next() const;
  XmlNode Prev() const;
  /// The root element's parent is the document.
  XmlNode Parent(int levels = 1) const;
  /// The first child element of that name.
  XmlNode FindNode(const std::string& name) const;
  /// Its text; empty when there is none, or no node here.
  std::string Text(const std::string& child) const;

  /// A detached copy with all that is inside.
  XmlNode Clone() const;
  /// Takes the node out of its tree.
  XmlNode Unlink() const;

  XmlNode AppendChild(axo_xml::Name name) const;
  XmlNode AppendChild(axo_xml::Name name, const std::string& text) const;
  XmlNode AppendCData(const std::string& text) const;
  /// These three insert a detached node of this document itself, and a copy of any other. They return what stands in
  /// the tree then.
  XmlNode AppendChild(const XmlNode& node) const;
  XmlNode AddPrevSibling(const XmlNode& node) const;
  XmlNode AddNextSibling(const XmlNode& node) const;
  /// Replaces all that is inside by a text, which reads back as it was given.
  const XmlNode& SetContent(const std::string& text) const;

  /// Add the name spaces declared on this node, or from its own name space on, as prefix and URI. `defaultKey` stands
  /// for the prefix of the default one.
  void GetXmlNsDefinitions(StringMap& map, const std::string& defaultKey) const;
  void GetXmlNs(StringMap& map, const std::string& defaultKey) const;

  /// For sources that speak to libxml2 themselves, see axoxml/native.h.
  struct Data;
  explicit XmlNode(Data* data) noexcept : data_(data) {}
  Data* Record() const { return data_; }

 private:
  Data* data_ = nullptr;
};

class XPath;

/// A document. An empty handle gets the default document, an element "doc", when it is first asked for its root or
/// text.
class Xml {
 public:
  Xml() = default;
  explicit Xml(std::istream& stream);
  Xml(const Xml& other) noexcept;
  Xml(Xml&& other) noexcept : data_(other.data_) { other.data_ = nullptr; }
  Xml& operator=(Xml other) noexcept;
  ~Xml();

  XmlNode GetRoot() const;
  /// Replace the root element. They return the new root, or with `returnOld` the old one.
  XmlNode SetRoot(Name name, bool returnOld = false) const;
  XmlNode SetRoot(const XmlNode& node, bool returnOld = false) const;

  /// These read another document; copies of this handle keep the old one. Control characters that XML doesn't allow are
  /// dropped from streams and texts. An empty file or text gives an empty handle and a warning.
  void Load(std::istream& stream);
  void LoadFromFile(const std::string& path);
  void LoadFromString(const std::string& text);

  /// Formatted text is indented; the document itself stays as it is.
  void Save(std::ostream& stream, bool formatted = false) const;
  void Save(const std::string& path, bool formatted = false) const;
  std::string Str(bool formatted = false) const;

  /// The first, the last or all matches of an XPath query. Outside values in it pass through EscapePropValue.
  XmlNode GetNode(const std::string& xpath) const;
  XmlNode GetNode(const std::string& xpath, const StringMap& namespaces) const;
  XmlNode GetNode(const std::string& xpath, const std::string& prefix, const std::string& uri) const;
  XmlNode GetLastNode(const std::string& xpath) const;
  XmlNode GetLastNode(const std::string& xpath, const StringMap& namespaces) const;
  XmlNode GetLastNode(const std::string& xpath, const std::string& prefix, const std::string& uri) const;
  XPath GetNodes(const std::string& xpath) const;
  XPath GetNodes(const std::string& xpath, const StringMap& namespaces) const;
  XPath GetNodes(const std::string& xpath, const std::string& prefix, const std::string& uri) const;

  /// Both return how many nodes matched. Attributes are removed only by the second.
  std::size_t RemoveNodes(const std::string& xpath) const;
  std::size_t RemoveProps(const std::string& xpath, Name name) const;

  /// For sources that speak to libxml2 themselves, see axoxml/native.h: takes a new record over, and gives the record,
  /// that of the default document if there was none.
  struct Data;
  explicit Xml(Data* data) noexcept : data_(data) {}
  Data& Record() const;

 private:
  mutable Data* data_ = nullptr;
};

/// A document read from a file, or from a text.
class XmlFile : public Xml {
 public:
  explicit XmlFile(const std::string& path) { LoadFromFile(path); }
};
class XmlString : public Xml {
 public:
  explicit XmlString(const std::string& text) { LoadFromString(text); }
};

/// The nodes that a query matched, in document order. Later changes of the document don't change the list.
class XPath {
 public:
  XPath(const Xml& xml, const std::string& xpath);
  XPath(const Xml& xml, const std::string& xpath, const StringMap& namespaces);
  XPath(const Xml& xml, const std::string& xpath, const std::string& prefix, const std::string& uri);

  /// 0 too when the query gives a number, a text or a truth value.
  std::size_t size() const;
  bool empty() const { return size() == 0; }
  explicit operator bool() const { return size() != 0; }

  /// Throws std::out_of_range.
  XmlNode operator[](std::size_t index) const;
  /// An empty node when there is none.
  XmlNode front() const;
  XmlNode back() const;

  template <int Step>
  class Iterator {
   public:
    using iterator_category = std::input_iterator_tag;
    using value_type = XmlNode;
    using difference_type = std::ptrdiff_t;
    using pointer = const XmlNode*;
    using reference = XmlNode;

    Iterator() = default;

    XmlNode operator*() const { return Cached(*nodes_, index_); }
    const XmlNode* operator->() const { return &Cached(*nodes_, index_); }
    Iterator& operator++() {
      index_ += Step;  // below the first one it wraps to a number that is past the last
      if (index_ >= Count(*nodes_)) nodes_.reset();
      return *this;
    }
    Iterator operator++(int) {
      Iterator before = *this;
      ++*this;
      return before;
    }
    bool operator==(const Iterator& other) const {
      return nodes_ && other.nodes_ ? index_ == other.index_ : !nodes_ && !other.nodes_;
    }

   private:
    friend class XPath;
    std::shared_ptr<struct XPathData> nodes_;  // none at the end
    std::size_t index_ = 0;
  };
  using iterator = Iterator<1>;
  using reverse_iterator = Iterator<-1>;

  iterator begin() const { return At<iterator>(0); }
  iterator end() const { return {}; }
  reverse_iterator rbegin() const { return At<reverse_iterator>(size() - 1); }
  reverse_iterator rend() const { return {}; }

 private:
  static const XmlNode& Cached(XPathData& nodes, std::size_t index);
  static std::size_t Count(const XPathData& nodes);
  template <class It>
  It At(std::size_t index) const {
    It it;
    if (!empty()) {
      it.nodes_ = data_;
      it.index_ = index;
    }
    return it;
  }

  std::shared_ptr<XPathData> data_;
};

/// The text as a quoted string of a query: "/doc/user[@name=" + EscapePropValue(name) + "]".
std::string EscapePropValue(const std::string& value);

/// Drops from a piece of a stream what XML can't hold: control characters and broken UTF-8. The buffer begins with the
/// unfinished character of the piece before (`sequence` - `expected` bytes) and `count` new bytes follow; `length` is
/// what remains. `sequence` and `expected` carry an unfinished character to the next call, 0 at the start.
void RemoveBadChars(char* buffer, std::size_t count, std::size_t& length, int& sequence, int& expected);

inline std::string operator+(const std::string& text, const XmlNode& node) {
  return text + node.Str();
}
inline std::string operator+(const char* text, const XmlNode& node) {
  return text + node.Str();
}
inline std::string operator+(const XmlNode& node, const std::string& text) {
  return node.Str() + text;
}
inline std::string operator+(const XmlNode& node, const char* text) {
  return node.Str() + text;
}
inline std::string& operator+=(std::string& text, const XmlNode& node) {
  return text += node.Str();
}

}  // namespace axo_xml
