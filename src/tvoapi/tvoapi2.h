#pragma once
#include <json/value.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_api {
class Authen;
class BaseConnection;
}  // namespace tvo_api

/// Functions that answer with JSON, in a registry of their own.
namespace tvo_api2 {

class Session;

class Action {
 public:
  explicit Action(const std::string& name, axo_access::AccessMask access = axo_access::AccessAll);
  virtual ~Action();
  Action(const Action&) = delete;
  Action& operator=(const Action&) = delete;

  virtual void Run(Session& ses) const = 0;
  virtual bool AuthorizeBySession(Session& ses) const;

  std::string name() const { return name_; }

 private:
  std::string name_;
  axo_access::AccessMask access_;
};

/// Throws axo_err::Missed.
const Action& GetAction(const std::string& name);

/// One call: its parameters, and the reply to fill.
class Session {
 public:
  const tvo_api::BaseConnection& conn;
  const tvo_api::Authen& auth;
  const Action& action;
  Json::Value reply;

  Session(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who, const Action& function)
      : conn(connection), auth(who), action(function) {}

  std::string Param(const std::string& name) const;
  bool Checked(const std::string& name) const;
  std::string IParam(const std::string& name) const;
  void GetParams(StringVector& names) const;

  /// A new object at the end of the reply's list of that name.
  Json::Value& NewArray(const std::string& name);
  Json::Value& NewElem() { return NewArray("elem"); }
  Json::Value& NewNode(const std::string& name);
};

}  // namespace tvo_api2
