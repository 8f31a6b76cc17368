#pragma once
#include <tvoapi/action.h>

#include <functional>

namespace tvo_dns {

/// A function for the panel's own programs: only root on this machine and the panel itself may call it.
class LocalFunction : public tvo_api::Action {
 public:
  using Body = std::function<void(tvo_api::Session&)>;
  LocalFunction(const std::string& name, Body body) : Action(name, axo_access::AccessAdmin), body_(std::move(body)) {}

  void Validate(tvo_api::Session& ses) const override {
    if (!ses.conn.isAdmin() && !ses.conn.isInternal()) throw axo_err::Access("function", name());
  }
  void Execute(tvo_api::Session& ses) const override {
    Validate(ses);
    body_(ses);
  }

 private:
  const Body body_;
};

}  // namespace tvo_dns
