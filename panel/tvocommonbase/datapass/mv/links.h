#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace datapass {

/// The links of a copy that only root can reach. The old owner has written them, and whoever reads the new owner's
/// files follows them with his rights: they may lead to nothing but what is handed over.
class Links {
 public:
  /// By these absolute paths the links of the old owner call the place that is handed over.
  explicit Links(StringVector places) : places_(std::move(places)) {}

  /// Takes out of a finished copy what leads out of it, and makes those absolute links relative that lead within. With
  /// `apart` each folder in it is closed to the others: a mailbox has a password of its own. `path` names the copy in a
  /// CopyFailure and in Left.
  void Settle(int folder, const std::string& path, bool apart);

  /// The paths of those that were taken out, in one line.
  std::string Left() const;

 private:
  struct Root;
  void SettleFolder(int folder, const Root& root, const std::string& inner, const std::string& path);
  bool SettleLink(int folder, const Root& root, const std::string& inner, const char* name, const std::string& path);
  std::string Relative(const std::string& target, const Root& root, const std::string& inner) const;

  const StringVector places_;
  StringVector left_;
  size_t number_left_ = 0;
};

}  // namespace datapass
