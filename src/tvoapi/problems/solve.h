#pragma once
#include <libaxo/axothread.h>
#include <tvoapi/action_group.h>

#include <string>

/// Functions that have problems solved.
namespace tvo_api {

/// Tries to solve the chosen problems now.
class ActionProblemsSolve : public GroupAction {
 public:
  explicit ActionProblemsSolve(const Action* list);
  /// A failure stays recorded although it ends the request. With "autosolve" nobody waits for an answer, and a problem
  /// that goes on is no error.
  void ProcessOne(Session& ses, const std::string& elid) const override;
};

/// Has all problems solved whose column equals the element, as far as that goes without help.
class ActionProblemsSolveByQuery : public GroupAction {
 public:
  ActionProblemsSolveByQuery(const std::string& name, const std::string& column);
  void ProcessOne(Session& ses, const std::string& elid) const override;

 private:
  const std::string column_;
};

/// The regular run: starts a task for each problem whose time has come, and forgets old ones.
class ProblemsAutosolve : public ConstAction {
 public:
  ProblemsAutosolve();
  void Execute(Session& ses) const override;

 private:
  mutable axo_thread::RwLock lock_;  // one run at a time
};

}  // namespace tvo_api
