/*
 * Merges one XML tree into another by rules read from schema files, and then orders and filters
 * the outcome. ParseXml turns the schema into a tree of rules that are looked up by element name.
 * Merge walks source and rules side by side: MergeNode handles one element, and MergeChild picks
 * or makes the target of each child and goes back to MergeNode. CheckAndMove is a separate pass
 * for after the merges: it moves elements to where their attributes ask for and drops those that
 * the functor refuses.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml_merge.h>

namespace axo_xml {

namespace {

axo_log::Module logger("merge", "core");

using Rule = XmlMerge::Node;
using RulePtr = std::shared_ptr<Rule>;

// The first child of the rule's name with that key; an empty key takes any.
XmlNode FindByKey(const XmlNode& parent, const Rule& rule, const std::string& key) {
  // Key may join several attributes, so the whole joined key has to match.
  auto node = parent.FirstChild();
  while (node && !(node.IsNode() && node.Name() == rule.Name() && (key.empty() || rule.Key(node) == key)))
    node = node.Next();
  return node;
}

void Replace(const XmlNode& old, const XmlNode& by) {
  old.AddNextSibling(by);  // a copy, since it stands in a document of its own
  old.Unlink();
}

void MergeNode(const Rule& rule, const XmlNode& source, const XmlNode& dest);

// Decides where a child of the source goes. The rule's type is asked first, and only rules that
// group elements get as far as the key.
void MergeChild(const Rule& parent, const XmlNode& child, const XmlNode& dest) {
  const auto name = child.Name();
  const auto rule = parent.Find(name);
  if (!rule) {
    // An element without a rule is taken whole: the first of that name in the target gives way to
    // it, so the later source wins.
    if (auto same = dest.FindNode(name)) {
      AXO_LOG(logger, EXT, "Replace node %s", name.c_str());
      Replace(same, child);
    } else {
      AXO_DEBUG(logger, "Add node %s (node by name - not found)", name.c_str());
      dest.AppendChild(child);
    }
    return;
  }
  if (rule->Type() == Rule::Ignore) {
    AXO_DEBUG(logger, "Add node %s (do not group/analyze such nodes)", name.c_str());
    dest.AppendChild(child);
    return;
  }
  // Such an element may occur many times, so each gets a new place, but what is inside it is still
  // merged by its own rules.
  if (rule->Type() == Rule::No) {
    AXO_DEBUG(logger, "Add node %s (do not group such nodes)", name.c_str());
    MergeNode(*rule, child, dest.AppendChild(name));
    return;
  }

  const auto key = rule->Key(child);
  // A rule without keys allows one element of its name, and the empty key then finds it. If the
  // rule has keys but the element gives none, it can't be told from others.
  if (key.empty() && !rule->Keys().empty()) {
    AXO_LOG(logger, WARNING, "node '%s' without key attribute '%s'. Skip it", name.c_str(),
            str::Join(rule->Keys(), ",").c_str());
    return;
  }
  auto same = FindByKey(dest, *rule, key);
  if (same) {
    AXO_LOG(logger, EXT, "Merge node %s [%s]", name.c_str(), key.c_str());
  } else {
    AXO_DEBUG(logger, "Add node %s [%s] (not found)", name.c_str(), key.c_str());
    same = dest.AppendChild(name);
  }
  MergeNode(*rule, child, same);
}

// Attributes of the source overwrite those of the same name in the target; others in the target
// stay.
void MergeNode(const Rule& rule, const XmlNode& source, const XmlNode& dest) {
  StringList props;
  source.AllProps(props);
  for (const auto& prop : props) dest.SetProp(prop, source.GetProp(prop));

  if (rule.Type() == Rule::Text) {
    // The children are linked in the source, so copies are appended and the walk goes on
    // undisturbed.
    for (auto child = source.FirstChild(); child; child = child.Next()) dest.AppendChild(child);
    return;
  }
  if (rule.Type() == Rule::Replace) {
    if (const auto old = dest.Str(); !old.empty())
      AXO_LOG(logger, EXTINFO, "Replace '%s' by '%s'", old.c_str(), source.Str().c_str());
    Replace(dest, source);
    return;
  }
  for (auto child = source.FirstChild(); child;) {
    // Fetched first, since unlinking cuts the child off from its neighbours. Texts and comments
    // right below such an element are not merged but taken out of the source, so the source is
    // changed by a merge.
    const auto next = child.Next();
    if (child.IsNode())
      MergeChild(rule, child, dest);
    else
      child.Unlink();
    child = next;
  }
}

// Puts the element where its attributes ask for, and forgets them: nothing moves twice.
bool Move(const Rule& rule, const XmlNode& node) {
  const auto take = [&node](const char* name) {
    auto value = node.GetProp(name);
    node.DropProp(name);
    return value;
  };
  // All four are taken before anything moves, which also ends rings. With a after b and b after a,
  // moving a first moves b, which finds a without attributes and goes behind it; then a goes
  // behind b, and the order is b, a.
  const auto before = take("before"), after = take("after");
  const bool first = take("first") == "yes", last = take("last") == "yes";
  const auto parent = node.Parent();

  // A key goes before "first" and "last", and "before" goes before "after".
  if (const auto& key = before.empty() ? after : before; !key.empty()) {
    const auto base = FindByKey(parent, rule, key);
    if (!base) {
      AXO_LOG(logger, WARNING, "Base node with key '%s' for node '%s' not found", str::Join(rule.Keys(), ",").c_str(),
              rule.Name().c_str());
      return false;
    }
    if (base == node) {
      AXO_LOG(logger, WARNING, "Failed to insert node '%s' with name '%s' %s itself", rule.Name().c_str(), key.c_str(),
              before.empty() ? "after" : "before");
      return false;
    }
    // The base may have a wish of its own. It has to reach its place first, or the node would be
    // left beside the old one.
    Move(rule, base);
    if (before.empty())
      base.AddNextSibling(node.Unlink());
    else
      base.AddPrevSibling(node.Unlink());
    return true;
  }
  // Each such element goes to the very front, so of several the last one handled stands first: x,
  // a, b with a and b marked gives b, a, x.
  if (first) {
    const auto front = parent.FirstChild();
    if (front == node) return false;
    front.AddPrevSibling(node.Unlink());
    return true;
  }
  if (last && parent.LastChild() != node) {
    parent.AppendChild(node.Unlink());
    return true;
  }
  return false;
}

void PlaceAndPrune(const Rule& rule, const XmlNode& node, XmlMerge::BaseFunctor& functor) {
  if (rule.Type() != Rule::Xml) return;
  for (auto child = node.FirstChild(); child;) {
    const auto inner = child.IsNode() ? rule.Find(child.Name()) : nullptr;
    // A move changes what follows the child, so the walk starts again at the front. It comes to an
    // end because moved elements have lost their attributes.
    child = inner && Move(*inner, child) ? node.FirstChild() : child.Next();
  }
  // Runs after the moves, so the functor sees the children in their final order, texts and
  // comments included. What is inside a refused child is not visited.
  for (auto child = node.FirstChild(); child;) {
    const auto next = child.Next();
    if (!functor.Do(child)) {
      child.Unlink();
    } else if (child.IsNode()) {
      if (const auto inner = rule.Find(child.Name())) PlaceAndPrune(*inner, child, functor);
    }
    child = next;
  }
}

}  // namespace

XmlMerge::Node::Node(const std::string& name, const std::string& keys, MergeType type)
    : name_(name), type_(type), root_(true) {
  str::Split(keys, " ", keys_);
}

XmlMerge::Node::Node(const XmlNode& schema, MergeType type) : Node(schema.Name(), schema.GetProp("key"), type) {
  root_ = schema.GetProp("root") == "yes";
}

// Own rules go before included ones. Includes are held weakly because a shared rule may include
// itself, and counted pointers in a ring would never be freed.
RulePtr XmlMerge::Node::Find(const std::string& name) const {
  if (auto child = children_.find(name); child != children_.end()) return child->second;
  if (auto include = includes_.find(name); include != includes_.end()) return include->second.lock();
  return nullptr;
}

std::string XmlMerge::Node::Key(const XmlNode& node) const {
  std::string key;
  for (const auto& name : keys_) str::inpl::Append(key, node.GetProp(name), "|");
  return key;
}

// The first rule of a name stays; emplace ignores later ones.
void XmlMerge::Node::AddNode(const RulePtr& node) {
  children_.emplace(node->Name(), node);
}

void XmlMerge::Node::AddInclude(const RulePtr& node) {
  includes_.emplace(node->Name(), node);
}

XmlMerge::SchemaNode XmlMerge::SchemaNode::FindNode(const std::string& name) const {
  return node_ ? SchemaNode(node_->Find(name)) : SchemaNode();
}

// Tells whether an element can occur several times under one parent: it is never grouped, or keys
// tell it apart.
bool XmlMerge::SchemaNode::IsArray(bool exceptRoot) const {
  if (!node_ || (exceptRoot && node_->IsRoot())) return false;
  return node_->Type() == Node::No || node_->Type() == Node::Ignore || !node_->Keys().empty();
}

XmlMerge::XmlMerge(const std::string& path) : root_(std::make_shared<Node>("", "", Node::Xml)) {
  const axo_file::Info info(path, axo_file::IgnoreMissed);
  if (info.IsFile()) {
    ParseXml(XmlFile(path).GetRoot(), root_);
  } else if (info.IsDir()) {
    StringSet files;  // sorted: the first rule of a name holds, and that must not depend on the disk
    for (axo_file::Dir dir(path); dir.Read();)
      if (dir.HasExt(".xml") && dir.Info(axo_file::IgnoreMissed).IsFile()) files.insert(dir.FullName());
    for (const auto& file : files) ParseXml(XmlFile(file).GetRoot(), root_);
  } else {
    AXO_LOG(logger, WARNING, "Missed schema file '%s'", path.c_str());
  }
}

void XmlMerge::ParseXml(const XmlNode& schema, const RulePtr& parent) {
  static const std::map<std::string, Node::MergeType> types = {
      {"no", Node::No}, {"ignore", Node::Ignore}, {"replace", Node::Replace}, {"xml", Node::Xml}, {"text", Node::Text}};

  for (auto child = schema.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const auto name = child.Name();
    if (name == "tvo:include") {
      // Shares are looked up while reading, so a shared rule must stand before its include, in the
      // same file or one read earlier.
      const auto share = child.GetProp("name");
      if (const auto shared = shares_.find(share); shared != shares_.end())
        parent->AddInclude(shared->second);
      else
        AXO_LOG(logger, WARNING, "Shared node '%s' not found", share.c_str());
      continue;
    }
    const auto merge = child.GetProp("merge");
    const auto type = types.find(merge);
    // A rule without a merge attribute ends here as well, and the rules inside it are not read.
    if (type == types.end()) {
      AXO_LOG(logger, WARNING, "Unknown merge type '%s' for node '%s'", merge.c_str(), name.c_str());
      continue;
    }
    const auto rule = std::make_shared<Node>(child, type->second);
    // Registered before its children are read, so that an include inside can refer to the rule
    // itself.
    if (const auto share = child.GetProp("share"); !share.empty()) shares_.emplace(share, rule);
    // Also known at the top, so that Schema finds it when a merge starts at such an element.
    if (rule->IsRoot()) root_->AddNode(rule);
    parent->AddNode(rule);
    if (rule->Type() == Node::No || rule->Type() == Node::Xml)
      ParseXml(child, rule);
    else if (child.FirstChild())
      AXO_LOG(logger, WARNING, "Ignore child nodes for node '%s'", name.c_str());
  }
}

// For an unknown element the top rule serves, and its children are then looked up among the rules
// at the top.
RulePtr XmlMerge::Schema(const XmlNode& node) const {
  const auto rule = root_->Find(node.Name());
  return rule ? rule : root_;
}

void XmlMerge::Merge(const XmlNode& source, const XmlNode& dest) const {
  MergeNode(*Schema(source), source, dest);
}

// The functor is used without a check and must not be null.
void XmlMerge::CheckAndMove(const XmlNode& node, BaseFunctor* functor) const {
  PlaceAndPrune(*Schema(node), node, *functor);
}

}  // namespace axo_xml
