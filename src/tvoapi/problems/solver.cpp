#include <libaxo/axofile.h>
#include <tvoapi/autotask.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>

namespace tvo_api {
namespace {

/// The problem that the request names, if it is one of the solver's own. Every administrator may report others, and
/// what they say is done with the panel's rights.
ProblemPtr ProblemFor(const Action& solver, const Session& ses) {
  auto problem = FindProblem(ses, ses.Param("elid"));
  if (problem->Name.AsString() != solver.name()) throw axo_err::Missed("problems", ses.Param("elid"));
  return problem;
}

}  // namespace

Problem::Problem(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : Action(name, access, parent) {
  AddActionToGroup(this->name(), "problems");
}

void Problem::Execute(Session& ses) const {
  const auto problem = ProblemFor(*this, ses);
  if (Solve(ses, problem->ProblemId, ProblemParams(problem->Description))) ses.Ok();
}

bool Problem::Solve(Session&, const std::string&, const ProblemParams&) const {
  return false;
}

ProblemForm::ProblemForm(const std::string& name, axo_access::AccessMask access, const Action* parent, bool autosolve)
    : FormAction(name, access, parent) {
  AddActionToGroup(this->name(), "problems.edit");
  if (autosolve) new FormAutoProblem(this);
}

void ProblemForm::ModuleExecute(Session& ses) const {
  const auto problem = ProblemFor(*this, ses);
  const ProblemParams params(problem->Description);
  if (!ses.IsSubmitted()) {
    SolveGet(ses, problem->ProblemId, params);
  } else if (Solve(ses, problem->ProblemId, params)) {
    problem->Solved = true;
    problem->Post();
    ses.Ok();
  } else {
    RecordFailure(*problem);
    db_problems->Commit();
    throw axo_err::Error("problem_notsolved", "", ses.Param("elid"));
  }
}

void ProblemForm::SolveGet(Session&, const std::string&, const ProblemParams&) const {}
bool ProblemForm::Solve(Session&, const std::string&, const ProblemParams&) const {
  return false;
}
bool ProblemForm::SolveAuto(Session&, const std::string&, const ProblemParams&) const {
  return false;
}

ProblemForm::FormAutoProblem::FormAutoProblem(const ProblemForm* form)
    : Action("auto", axo_access::AccessSystem, form), form_(form) {}

void ProblemForm::FormAutoProblem::Execute(Session& ses) const {
  const auto problem = FindProblem(ses, ses.Param("elid"));
  if (form_->SolveAuto(ses, problem->Id, ProblemParams(problem->Description))) ses.Ok();
}

const Action* FindSolver(const std::string& type) {
  if (!HasAction(type)) return nullptr;
  const Action* action = &GetAction(type);
  const bool solves = dynamic_cast<const Problem*>(action) || dynamic_cast<const ProblemForm*>(action);
  return solves ? action : nullptr;
}

bool AutosolveAvailable(const std::string& type) {
  const Action* solver = FindSolver(type);
  return solver && (solver->type() != "form" || HasAction(type + ".auto"));
}

void InitAutosolveTask(const std::string& cron_time) {
  try {
    const std::string home = axo_file::GetCurrentDir();
    const std::string command =
        axo_file::ConcatPath(home, "sbin/axoctl") + " -m " + GetAxoName() + " problems.autosolve";
    if (cron_time.empty()) {
      task::Remove(command);
    } else {
      task::Schedule(command, cron_time, "Veltrano problems autosolve task (" + home + ")");
    }
  } catch (const axo_err::Error& error) {
    AXO_LOG(problem_log, WARNING, "Failed to create autosolve task schedule, reason: %s", error.value().c_str());
  }
}

}  // namespace tvo_api
