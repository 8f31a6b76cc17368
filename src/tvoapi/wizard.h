#pragma once
#include <tvoapi/action_kinds.h>

#include <string>

namespace tvo_api {

/// A step of a wizard: a form that leads on to others. Any module may add steps to any wizard by its name, and the
/// first one makes the wizard. What the user enters travels with his page; the server keeps nothing of it. When he
/// sends the last step, every step does its share of the work, in their order and as one unit.
///
///   struct ChooseSite : tvo_api::Wizard {
///     ChooseSite() : Wizard("mail.setup", "mail.setup.site", axo_access::AccessUser, After, "") {}
///     void WizGet(Session& ses) const override;   // fills the form
///     void WizDone(Session& ses) const override;  // does the work
///   };
class Wizard : public FormAction {
 public:
  enum Priority { Before = 0, After = 1 };
  enum State { Normal = 0, Skip = 1, Unavailable = 2 };

  /// Its place: next to the step `after`, or before or behind all others when that names none. "name#200" gives a
  /// weight as well; of neighbours next to the same step the heavier comes first, and 100 is the usual weight. Throws
  /// axo_err::Exists when the wizard's name belongs to another kind of function.
  Wizard(const std::string& wizard, const std::string& name, axo_access::AccessMask access, Priority priority,
         const std::string& after, const Action* parent = nullptr);
  ~Wizard() override;

  void Execute(Session& ses) const override;
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;

  /// Where to go from here; the following step when it is empty.
  virtual std::string NextStep(Session& ses) const;
  /// Whether this run of the wizard needs the step.
  virtual bool Relevant(Session& ses) const;
  /// Normal; Skip leaves the step out, Unavailable shows that it exists but can't be opened.
  virtual int WizState(Session& ses) const;
  /// Fills the form.
  virtual void WizGet(Session& ses) const;
  /// Refuses what was entered, by throwing, or adds values for the following steps to the reply.
  virtual void WizSet(Session& ses) const;
  /// Does the step's work. What it adds with saveoutput="yes" gets into the wizard's reply.
  virtual void WizDone(Session& ses) const;

 private:
  const std::string wizard_name_;
};

/// Whether somebody outside has sent this form: alone, or as a step of a wizard, which then sends it in his name.
/// Values of earlier steps have been on his way too, so they are checked again at the end.
bool IsSentFromOutside(const Session& ses);

void RegisterWizardAction(const std::string& wizard, const Action* step, Wizard::Priority priority,
                          const std::string& after);
void UnregisterWizardAction(const std::string& wizard, const Action* step);

/// Makes a step of a form that exists already. The form is shown as it is, and sent when the wizard ends.
class ActionForm2Wizard : public Wizard {
 public:
  /// The step's name is WIZARD.FORM. Throws axo_err::Missed when there is no such form.
  ActionForm2Wizard(const std::string& wizard, const std::string& form, Priority priority, const std::string& after);

  void SetValues(Session& ses, const std::string& field, const std::string& value) const override;
  void WizGet(Session& ses) const override;
  void WizDone(Session& ses) const override;

  /// Adjusts the values that the form shows.
  virtual void ChangeValues(Session& ses) const;

 protected:
  void ChangeValue(Session& ses, const std::string& name, const std::string& value) const;

 private:
  ActionForm2Wizard(const std::string& wizard, const Action& form, Priority priority, const std::string& after);
  void ShowForm(Session& ses) const;

  const Action& form_action_;
};

}  // namespace tvo_api
