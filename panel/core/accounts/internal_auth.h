#pragma once
#include <core/accounts/account.h>
#include <tvoapi/auth_method.h>
#include <tvodb/user.h>

#include <memory>

/// Checks administrators and resellers against the panel's own accounts. Hosting users and super administrators are
/// accounts of the server too, and derive from this.
class InternalAuth : public tvo_api::AuthMethod {
 public:
  using AuthMethod::AuthenByName;
  using AuthMethod::AuthenByPassword;
  using AuthMethod::AuthMethod;
  using AuthMethod::Find;

  bool IsOwner(const tvo_api::Authen& who, const std::string& name) const override;
  void SetPassword(const std::string& name, const std::string& password) const override;
  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override;
  void AuthenByPassword(axo_xml::Xml& reply, const std::string& name, const std::string& password) const override;
  bool Find(const std::string& name) const override;

  using Cursor = std::shared_ptr<tvo_db::User>;
  /// Finds the account if it is one that this method answers for.
  virtual bool Lookup(const Cursor& user, const std::string& name) const;

 protected:
  static Cursor GetCursor();
  /// Says in the reply who this is.
  void Fillup(axo_xml::Xml& reply, const Cursor& user) const;
};
