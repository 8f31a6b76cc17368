#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace userimport {

/// The parameter of a run that has nothing left to do but to wake the user, and to let him rest on the other server.
constexpr char OnlyWakes[] = "only_wakes";

/// The file by which the panel tells the import program what to do. It holds passwords, and root alone may read it.
class BinParams {
 public:
  /// Without a path, the first Set makes a new file in `var` whose name begins with that prefix.
  BinParams(const std::string& path, const std::string& prefix) : path_(path), prefix_(prefix) {}

  /// Writes the whole file anew and returns its path. Throws axo_err::Value for a value with a line end.
  std::string Set(const StringMap& params);
  /// Adds what a file holds; its secrets don't get into the log.
  void Get(const std::string& path, StringMap& params) const;

 private:
  std::string path_;
  std::string prefix_;
};

}  // namespace userimport
