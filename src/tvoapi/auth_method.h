#pragma once
#include <libaxo/axoxml.h>
#include <tvoapi/action.h>
#include <tvoapi/auth.h>

namespace tvo_api {

/// One way to find out who a caller is. A module makes one in its constructor.
///
/// A method that recognises a user adds an element "ok" below the root, with attributes "method" (its name), "level"
/// and "name", and elements "ext" (attribute "name") for more facts; else it adds nothing, and the next method is
/// asked. Operations run in any thread.
class AuthMethod : public Event {
 public:
  AuthMethod(const std::string& name, Priority priority, const std::string& relative);

  std::string name() const { return name_; }

  void BeforeExecute(Session& ses) const override;

  /// By anything else in the request.
  virtual void Authenticate(Session& ses) const;
  virtual void AuthenByName(Session& ses, const std::string& name) const;
  virtual void AuthenByPassword(Session& ses, const std::string& name, const std::string& password) const;
  virtual bool Find(Session& ses, const std::string& name) const;
  /// Whether the caller may act for that user; by default administrators may.
  virtual bool IsOwner(const Authen& who, const std::string& name) const;
  virtual void SetPassword(const std::string& name, const std::string& password) const;

  // Most methods need only these.
  virtual void AuthenByName(axo_xml::Xml& reply, const std::string& name) const;
  virtual void AuthenByPassword(axo_xml::Xml& reply, const std::string& name, const std::string& password) const;
  virtual bool Find(const std::string& name) const;

 private:
  class AuthFind;
  class AuthIsOwner;
  class AuthSetPass;

  std::string name_;
};

}  // namespace tvo_api
