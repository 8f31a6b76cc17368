#pragma once
#include <string>
#include <vector>

namespace axo_access_file {

/// Which names are allowed, by a text file with one rule a line:
///
///   allow NAME [LIST]
///   deny  NAME [LIST]
///
/// "*" stands for every name or list, "#" begins a comment. The first rule for a name decides; without one it is
/// allowed.
class Access {
 public:
  /// Reads the rules of one list. A file that can't be read allows every name.
  Access(const std::string& path, const std::string& list);

  bool Good(const std::string& name) const;

 private:
  struct Rule {
    std::string name;  // empty for every name
    bool allowed;
  };
  std::vector<Rule> rules_;
};

}  // namespace axo_access_file
