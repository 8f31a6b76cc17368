#pragma once
#include <tvoapi/action.h>

#include <string>

namespace datapass {

/// A list's child "passredirect", behind a button for administrators: it leads from the chosen row to the form that
/// passes it on, "passdomain". There is none while the server has fewer than two users.
class PassDomainRedirect : public tvo_api::Action {
 public:
  PassDomainRedirect(const tvo_api::Action* parent, const std::string& target);

  bool IsModify(const tvo_api::Session&) const override { return false; }
  void Execute(tvo_api::Session& ses) const override;
  bool CheckAccess(const tvo_api::Authen& who) const override;

  /// The domain name of the request's element, and the name of its owner.
  virtual void GetNameAndOwner(tvo_api::Session& ses, std::string& name, std::string& owner) const = 0;

 private:
  std::string target_;
};

}  // namespace datapass
