#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread_state.h>

#include <functional>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace backup_engine {

namespace tree {

/// Things that contain each other, as folders do: below a node stands what it contains, beside it what it doesn't. The
/// tree itself is its first node. T says how they relate: `IsSame`, `IsAbove`, and `Take` for a second one that is the
/// same; `Str` is for the log.
template <class T>
class Tree {
 public:
  Tree() = default;
  Tree(const Tree&) = delete;
  Tree& operator=(const Tree&) = delete;

  virtual void ViewInsert(const T&) {}

  /// Not by recursion: chains can be long.
  virtual ~Tree() {
    std::vector<std::unique_ptr<Tree>> nodes;
    const auto collect = [&nodes](Tree& node) {
      if (node.child) nodes.push_back(std::move(node.child));
      if (node.sibling) nodes.push_back(std::move(node.sibling));
    };
    for (collect(*this); !nodes.empty();) {
      const std::unique_ptr<Tree> node = std::move(nodes.back());
      nodes.pop_back();
      collect(*node);
    }
  }

  void Insert(const T& value) {
    axo_thread::SetStateC("Tree::Insert");
    Tree* node = this;
    while (node->element) {
      if (node->element->IsSame(value)) return node->element->Take(value);
      if (value.IsAbove(*node->element)) return node->PutAbove(value);
      auto& next = node->element->IsAbove(value) ? node->child : node->sibling;
      if (!next) next = std::make_unique<Tree>();
      node = next.get();
    }
    node->element = std::make_unique<T>(value);
  }

  /// A node, what is below it, then what is beside it. The level counts from 0.
  void Walk(const std::function<void(const T&, int level)>& visit) const {
    std::vector<std::pair<const Tree*, int>> nodes{{this, 0}};
    while (!nodes.empty()) {
      const auto [node, level] = nodes.back();
      nodes.pop_back();
      if (!node->element) continue;
      visit(*node->element, level);
      if (node->sibling) nodes.emplace_back(node->sibling.get(), level);
      if (node->child) nodes.emplace_back(node->child.get(), level + 1);
    }
  }

  void MakeList(std::list<T>* list) const {
    Walk([list](const T& value, int) { list->push_back(value); });
  }

  void DebugTree() const {
    static const axo_log::Module logger("backup", "backup");
    if (!logger.Check(axo_log::DEBUG)) return;
    AXO_DEBUG(logger, "Tree");
    Walk([](const T& value, int level) {
      AXO_DEBUG(logger, "Elem %s %s", std::string(2 * level, ' ').c_str(), value.Str().c_str());
    });
  }

  std::unique_ptr<T> element;
  std::unique_ptr<Tree> child, sibling;

 private:
  /// The value takes this node's place. What stood beside it is sorted in again: some of it may belong below.
  void PutAbove(const T& value) {
    auto below = std::make_unique<Tree>();
    below->element = std::move(element);
    below->child = std::move(child);
    element = std::make_unique<T>(value);
    child = std::move(below);
    std::list<T> beside;
    if (const auto old = std::move(sibling)) old->MakeList(&beside);
    for (const T& other : beside) Insert(other);
  }
};

}  // namespace tree
}  // namespace backup_engine
