#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <tvoapi/wizard.h>

#include <atomic>
#include <list>
#include <string>

namespace tvo_api {

namespace wizard {
extern axo_log::Module logger;
/// What the list of steps calls the step with this page.
std::string Title(const axo_xml::Xml& page);
}  // namespace wizard

/// The function that leads through the steps of one wizard. A request shows a step, goes on or back, or does the work.
class WizardAction : public Action {
 public:
  explicit WizardAction(const std::string& name) : Action(name, 0xFFFFFFFD) {}

  std::string type() const override { return "form"; }
  bool IsModify(const Session& ses) const override { return ses.IsSubmitted(); }
  void Execute(Session& ses) const override;

  void Add(const std::string& step, Wizard::Priority priority, const std::string& after);
  /// Whether steps are left.
  bool Remove(const std::string& step);

 private:
  struct Step {
    std::string step_name;
    int priority;
    std::string after;  // until the step has moved there
    std::string anchor;
    int weight;
  };
  using Steps = std::list<Step>;

  /// Puts the steps in order after some have come.
  void Sort() const;
  void ApplyAnchors() const;
  void ApplyWeights() const;

  /// Asks the steps for their state, lists them in the reply, and finds the one to show; `step` is empty when none is
  /// left. Returns that step's page.
  axo_xml::Xml BuildStepList(Session& ses, bool back, bool next, std::string& step) const;
  std::string GetErrorStep(const Session& ses) const;
  void Show(Session& ses, const axo_xml::Xml& page, const std::string& step) const;
  void Finish(Session& ses, const StringVector& steps, bool outputs) const;
  bool Has(const std::string& step) const;

  mutable std::atomic<bool> need_sort_{false};
  mutable axo_thread::SafeLock sort_lock_;
  mutable Steps steps_;
};

}  // namespace tvo_api
