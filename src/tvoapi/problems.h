#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <tvoapi/action_kinds.h>

#include <string>

/// Problems: conditions of the server that a module has noticed and that people should see, and where possible have put
/// right. A problem is known by its type and by an id of its own, such as the name of the service that stands still.
///
/// People read the messages "title" and "msg_desc" of "problem_TYPE", in which "__name__" stands for a parameter. The
/// function named like the type solves it.
namespace tvo_api {

enum ProblemLevel : int { ProblemWarning = 0, ProblemError = 1, ProblemCritical = 2, ProblemMessage = 3 };

/// Reports a problem. One that is known already and not solved yet is only renewed, and nobody is told again.
///
///   tvo_api::RegisterProblem("services.stop.problem", service, tvo_api::ProblemWarning, 60)
///       .add_param("service", service)
///       .Post();
class RegisterProblem {
 public:
  /// `period`: minutes between attempts to solve it automatically, 5 at least.
  RegisterProblem(const std::string& type, const std::string& id, ProblemLevel level, int period);
  RegisterProblem(const RegisterProblem&) = default;
  ~RegisterProblem();

  RegisterProblem& add_param(const std::string& name, const std::string& value);
  /// A parameter whose text is a message of the problem's type.
  RegisterProblem& add_message(const std::string& name, const std::string& message);
  /// Details for administrators.
  RegisterProblem& add_info(const std::string& text);
  /// Whose problem it is. Those of administrators belong to nobody. Throws for a name that no user has.
  RegisterProblem& add_owner(const std::string& user);
  /// A page of the documentation that helps; by default that of the type.
  RegisterProblem& set_help(const std::string& topic);
  /// After how many failures to stop trying; 0 never.
  RegisterProblem& set_max_autosolve_count(int count);
  /// Its solver waits until somebody asks for it.
  RegisterProblem& set_manual(bool manual = true);

  /// Stores it, at once, and tells those whom it concerns. While the panel starts it waits until there is a store.
  void Post();

 private:
  friend void PostWaitingProblems();
  axo_xml::XmlNode NewParam(const std::string& name);

  std::string id_;
  std::string type_;
  std::string owner_;
  axo_xml::Xml document_;
  ProblemLevel level_;
  bool autosolve_;
  int period_;
  bool pending_ = true;
  int max_count_ = 0;
  bool manual_ = false;
};

/// What was reported with a problem.
class ProblemParams {
 public:
  explicit ProblemParams(const std::string& document) : document_(axo_xml::XmlString(document)) {}
  /// Empty when there is none.
  std::string GetParam(const std::string& name) const;
  std::string operator[](const std::string& name) const { return GetParam(name); }

 private:
  axo_xml::Xml document_;
};

/// Whether there is one that isn't solved.
bool HasProblem(const std::string& type);
bool HasProblem(const std::string& type, const std::string& id);
/// True also when there was none.
bool DeleteProblem(const std::string& type, const std::string& id);
/// Throws axo_err::Missed.
ProblemParams GetProblemParams(const std::string& type, const std::string& id);
/// Adds the ids of all problems of some types, joined with ",", that aren't solved.
void GetProblems(const std::string& types, StringSet& ids);
/// The key of a problem's record. Pages name a problem by that key, or by its type, a blank and its id; an empty text
/// means that there is none.
std::string GetProblemByElid(const std::string& elid);

/// What people read of a problem; empty when there is none.
std::string GetProblemDescription(const std::string& type, const std::string& id, const std::string& lang);
/// The details for administrators.
std::string GetProblemInfo(const std::string& type, const std::string& id);

/// A function that solves the problems of its name.
class Problem : public Action {
 public:
  Problem(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);
  void Execute(Session& ses) const override;
  /// Says whether it is solved now.
  virtual bool Solve(Session& ses, const std::string& id, const ProblemParams& params) const;
};

/// The same for problems whose solution depends on what the user chooses in a form.
class ProblemForm : public FormAction {
 public:
  /// With `autosolve` there is a way to solve them without him too, SolveAuto.
  ProblemForm(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr,
              bool autosolve = false);
  void ModuleExecute(Session& ses) const override;

  /// Fills the form.
  virtual void SolveGet(Session& ses, const std::string& id, const ProblemParams& params) const;
  virtual bool Solve(Session& ses, const std::string& id, const ProblemParams& params) const;
  /// `key` is that of the problem's record.
  virtual bool SolveAuto(Session& ses, const std::string& key, const ProblemParams& params) const;

 private:
  class FormAutoProblem : public Action {
   public:
    explicit FormAutoProblem(const ProblemForm* form);
    void Execute(Session& ses) const override;

   private:
    const ProblemForm* form_;
  };
};

/// Whether problems of that type can be solved without anybody's help.
bool AutosolveAvailable(const std::string& type);

}  // namespace tvo_api
