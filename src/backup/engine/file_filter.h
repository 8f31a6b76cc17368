#pragma once
#include <backup/engine/tree.h>
#include <libaxo/axofile.h>

#include <functional>
#include <list>
#include <string>

/// Which files and folders below a folder are saved, by rules that include and exclude.
namespace backup_engine::filter {

/// One rule. A path that begins with "/" is meant as it is; another one is a name, or the end of a path, anywhere.
/// Both may have "*", "?" and "[...]".
struct Filter {
  std::string path;
  bool include = true;

  std::string Str() const { return path; }
  bool IsSame(const Filter& other) const { return path == other.path; }
  bool IsGroup(const Filter&) const { return true; }
  void Take(const Filter& other) { include = other.include; }
  /// Whether the other path lies below this one.
  bool IsAbove(const Filter& other) const;
};

/// Groups beside each other, as T's `IsGroup` tells: the first one of a group stays on top, the others lie below it.
template <class T>
class Tree : public tree::Tree<T> {
 public:
  void ViewInsert(const T& value) override {
    if (!this->element) {
      this->element = std::make_unique<T>(value);
      return;
    }
    const bool group = this->element->IsGroup(value);
    auto& next = group ? this->child : this->sibling;
    if (!next) next = std::make_unique<Tree<T>>();
    if (group) {
      next->Insert(value);
    } else {
      next->ViewInsert(value);
    }
  }
};
using Node = tree::Tree<Filter>;

/// Gets each file, link and folder that the rules let through. For a folder it says whether to go into it.
class FileProcessor {
 public:
  virtual bool operator()(const std::string& path, const axo_file::Info& info) const = 0;

 protected:
  ~FileProcessor() = default;
};

/// Told of what had to be passed over: a folder that can't be read, a name that no listing can hold.
using Passed = std::function<void(const std::string& path, const std::string& reason)>;

/// Goes through all that the rules let through: a folder, then what is in it, in the order of the names. Links are
/// reported and never followed; what vanishes meanwhile is passed over. Without a rule for names anywhere, only the
/// included paths themselves are looked at, wherever they lie.
void DoFilter(const std::string& basedir, const std::list<Filter>& rules, const FileProcessor& processor,
              const Passed& passed = {});

/// Sorts rules by their form: paths, names, and names with wildcards.
void FillTrees(const std::list<Filter>& rules, Node& paths, Node& names, Node& patterns);

// Each looks at a node, what is below it and what is beside it; none is an empty tree.

bool Includes(const Node* tree, const std::string& path);
/// Whether a rule fits the end of the path.
bool Includes2(const Node* tree, const std::string& path);
const Node* FindInclude(const Node* tree);

/// A rule's path for exactly this file, whatever its name holds.
std::string Literal(const std::string& path);
/// The paths on this server that a pattern stands for, as in a shell.
StringVector Here(const std::string& pattern);
/// "*" and "?" stand for slashes too.
bool match(const std::string& text, const std::string& pattern);
bool contains_glob(const std::string& text);
std::size_t count_symbol(const std::string& text, const std::string& what);

// For modules outside: nothing in this repository calls these.

/// Includes, Includes2 and FindInclude for the rules that leave something out.
bool Excludes(const Node* tree, const std::string& path);
bool Excludes2(const Node* tree, const std::string& path);
const Node* FindExclude(const Node* tree);

}  // namespace backup_engine::filter
