#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <concepts>
#include <map>
#include <memory>
#include <string>
#include <utility>

namespace axo_xml {

/// Folds XML documents into one by the rules of a schema: which elements are the same one, and what becomes of them.
/// A schema is an XML file, or a folder of them, with one element per rule:
///
///   <field merge="xml" key="name"> ... rules for the elements inside ... </field>
///
/// key    attributes that tell two elements of this name apart (blanks between them)
/// merge  xml      the same element is extended: attributes are set, the elements inside are merged by their own rules
///        replace  the later element takes the place of the earlier one
///        text     the content of the later one is added behind the earlier one's
///        no       never the same element: added, with the elements inside merged by their rules
///        ignore   never the same element: added as it is
/// root   "yes" makes the rule hold at the top of documents too
/// share  a name under which <tvo:include name="..."/> puts the rule into other places, its own inside too
///
/// An element without a rule replaces the one of its name.
class XmlMerge {
 public:
  /// One rule.
  class Node {
   public:
    enum MergeType { No = 0, Ignore = 1, Replace = 2, Xml = 3, Text = 4 };

    Node(const std::string& name, const std::string& keys, MergeType type);
    Node(const XmlNode& schema, MergeType type);

    const std::string& Name() const { return name_; }
    MergeType Type() const { return type_; }
    const StringList& Keys() const { return keys_; }
    bool IsRoot() const { return root_; }

    /// The rule for elements of that name inside, or an empty pointer.
    std::shared_ptr<Node> Find(const std::string& name) const;
    /// What tells an element from others of its name; empty when the rule has no key.
    std::string Key(const XmlNode& node) const;

    /// The first rule of a name holds.
    void AddNode(const std::shared_ptr<Node>& node);
    void AddInclude(const std::shared_ptr<Node>& node);

   private:
    std::string name_;
    MergeType type_;
    StringList keys_;
    std::map<std::string, std::shared_ptr<Node>> children_;
    std::map<std::string, std::weak_ptr<Node>> includes_;  // weak: a rule may include itself
    bool root_;
  };

  /// A view of the rules, for code that walks a document beside them.
  class SchemaNode {
   public:
    SchemaNode() = default;
    explicit SchemaNode(std::shared_ptr<Node> node) : node_(std::move(node)) {}
    virtual ~SchemaNode() = default;
    virtual SchemaNode FindNode(const std::string& name) const;
    /// Whether there may be several such elements side by side. With `exceptRoot`, top elements count as single.
    virtual bool IsArray(bool exceptRoot) const;

   private:
    std::shared_ptr<Node> node_;
  };

  /// Tells CheckAndMove which nodes stay.
  class BaseFunctor {
   public:
    virtual bool Do(XmlNode node) = 0;
    virtual ~BaseFunctor() = default;
  };

  template <class Call>
  class Functor : public BaseFunctor {
   public:
    explicit Functor(Call call) : call_(std::move(call)) {}
    bool Do(XmlNode node) override { return call_(node); }

   private:
    Call call_;
  };

  /// Reads a schema file or all schema files of a folder. A missing path is a merger without rules, with a warning.
  /// A file that can't be parsed throws.
  explicit XmlMerge(const std::string& path);

  /// Merges the source element into the destination element. The source loses its text between elements.
  void Merge(const XmlNode& source, const XmlNode& dest) const;

  /// For a finished document: puts each element below the node where its attribute before, after (the key of another
  /// element of its name), first or last ("yes") asks for, and removes the nodes that the functor turns down.
  void CheckAndMove(const XmlNode& node, BaseFunctor* functor) const;
  template <std::predicate<XmlNode&> Call>
  void CheckAndMove(const XmlNode& node, Call call) const {
    Functor<Call> functor(std::move(call));
    CheckAndMove(node, static_cast<BaseFunctor*>(&functor));
  }

  /// The rule for a top element; for one without a rule, the rule that holds all top rules.
  std::shared_ptr<Node> Schema(const XmlNode& node) const;

 private:
  void ParseXml(const XmlNode& schema, const std::shared_ptr<Node>& parent);

  std::shared_ptr<Node> root_;
  std::map<std::string, std::shared_ptr<Node>> shares_;
};

}  // namespace axo_xml
