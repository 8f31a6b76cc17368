#pragma once
#include <tvocommonbase/datapass/pass.h>
#include <tvodb/user.h>

#include <list>
#include <memory>
#include <string>

namespace datapass {

/// Orders a transfer. It is worked off in the background once the request has succeeded, and never if that fails.
class Passer {
 public:
  Passer(std::shared_ptr<tvo_db::User> old_owner, std::shared_ptr<tvo_db::User> new_owner)
      : old_owner_(std::move(old_owner)), new_owner_(std::move(new_owner)) {}

  /// What people know the transfer by.
  void SetHint(const std::string& hint) { hint_ = hint; }
  void SetCommitMaxTrys(int trys) { commit_maxtrys_ = trys; }
  /// Objects are prepared in the order in which they are added. Throws what PassDescr::Validate throws.
  void AddNextPass(const PassDescr& descr);
  /// Writes the queue; none without a pass.
  void Post();

 private:
  int commit_maxtrys_ = 3;
  std::shared_ptr<tvo_db::User> old_owner_;
  std::shared_ptr<tvo_db::User> new_owner_;
  std::list<PassDescr> passes_;
  std::string hint_;
};

}  // namespace datapass
