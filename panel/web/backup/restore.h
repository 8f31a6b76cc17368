#pragma once
#include <tvoapi/action.h>

#include <string>

/// The backup saves a site, and each thing that hangs on it, as the values of its form. A restore sends that form
/// again.
namespace tvopriv_web_backup {

/// "restore.TYPE": as a newer backup does, sends the form "TYPE.edit" as its owner. An object that has the saved key
/// already is changed.
class ActionRestore : public tvo_api::Action {
 public:
  ActionRestore(const std::string& type, const std::string& key)
      : Action("restore." + type, axo_access::AccessSuper), type_(type), key_(key) {}
  void Execute(tvo_api::Session& ses) const override;

 protected:
  /// Returns the form's answer.
  axo_xml::Xml Perform(tvo_api::Session& ses) const;

 private:
  const std::string type_, key_;
};

/// Answers in `path` where the site's files belong.
struct ActionRestoreWebDomain : ActionRestore {
  ActionRestoreWebDomain() : ActionRestore("webdomain", "name") {}
  void Execute(tvo_api::Session& ses) const override;
};

/// What customers have set for their PHP, which lies outside their homes.
void MakePhpBackup();

/// Asks in a form of the backup what becomes of saved addresses that the server doesn't have.
struct WebIpFormEvent : tvo_api::Event {
  explicit WebIpFormEvent(const std::string& form) : Event(form, form + "webip", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override;
};

/// Adds the fields of another form to the reply's node `xpath`, and its texts but the title to the reply's.
void AddAnotherForm(tvo_api::Session& ses, const std::string& func, const std::string& xpath);

}  // namespace tvopriv_web_backup
