#pragma once
#include <tvoapi/action.h>

#include <string>

namespace tvo_api {

/// Lets the functions of a list find a row by its domain as people write it, too: "münchen.example", "Example.com.".
/// Their names begin with the list's. Behind a "/" the row's key may have a path.
class StoredNames : public GlobalEvent {
 public:
  explicit StoredNames(const std::string& list) : GlobalEvent(list + ".stored_name", Before, ""), list_(list) {}
  void BeforeAction(Session& ses) const override;

 private:
  const std::string list_;
};

}  // namespace tvo_api
