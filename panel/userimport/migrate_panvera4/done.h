#pragma once
#include <libaxo/axotypes.h>

#include <functional>
#include <string>

namespace migrate {

/// What an import has done of the store, so that a later one does only what is missing. It is noted step by step: a
/// kill loses nothing.
class Done {
 public:
  Done();

  /// Does the step that goes by this name, unless it was done before. Its error is passed on, and it counts as missing.
  /// A step that a kill may have cut off is done again, and then "exists" means that it was through.
  void Once(const std::string& step, const std::function<void()>& work);
  bool Has(const std::string& step) const { return done_.contains(step); }

 private:
  void Note(char result, const std::string& step);

  StringSet done_, failed_;
  bool cutOff_;  // the first step that isn't noted may have been under way
};

}  // namespace migrate
