#pragma once
#include <tvoapi/action_kinds.h>

namespace tvo_api {

/// Whom to tell of problems, and how long to keep them.
class ActionProblemsSettings : public FormAction {
 public:
  ActionProblemsSettings() : FormAction("problems.settings", 0xE0000000) {}
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;
};

/// Lets programs outside of the panel report problems. What a report says is done by its solver, with the panel's own
/// rights, or by who reads it: some texts have root type a command, with a folder that the report names.
class ActionRegisterProblem : public Action {
 public:
  ActionRegisterProblem() : Action("problems.register", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override;
};

}  // namespace tvo_api
