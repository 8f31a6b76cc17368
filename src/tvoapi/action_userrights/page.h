#pragma once
#include <tvoapi/action_kinds.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/userconf_file.h>

#include <string>

namespace tvo_api::userrights {

/// What one subject may do, function by function: first those of its main menu, then those that each of them leads to.
///
/// "plid" is the way to the page, with "/" between its steps: the subject, then the functions that were opened.
class UserRightsAction : public ExtListAction {
 public:
  UserRightsAction();

  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& func) const override;
  void Set(Session& ses, const std::string& func) const override;
  void Del(Session& ses, const std::string& func) const override;
  void Resume(Session& ses, const std::string& func) const override;
  void Suspend(Session& ses, const std::string& func) const override;

 private:
  /// What holds where no rule decides.
  class ActionPolicy : public FormAction {
   public:
    explicit ActionPolicy(const Action* parent) : FormAction("policy", parent) {}
    void Get(Session& ses, const std::string& elid) const override;
    void Set(Session& ses, const std::string& elid) const override;
  };

  /// The fields of a function. "#default" stands for those without a rule of their own.
  class UserFieldRightsAction : public ExtListAction {
   public:
    explicit UserFieldRightsAction(const Action* parent)
        : ExtListAction("fields", axo_access::AccessRegistered, parent) {}
    void List(Session& ses) const override;
    void Get(Session& ses, const std::string& field) const override;
    void Set(Session& ses, const std::string& field) const override;
    void New(Session& ses) const override;
    void Del(Session& ses, const std::string& field) const override;
    void Resume(Session& ses, const std::string& field) const override;
    void Suspend(Session& ses, const std::string& field) const override;
  };

  /// The filter that is imposed on the subject in a list: the list's own filter form.
  class UserFilter : public FormAction {
   public:
    explicit UserFilter(const Action* parent) : FormAction("filter", axo_access::AccessRegistered, parent) {}
    void Get(Session& ses, const std::string& list) const override;
    void Set(Session& ses, const std::string& list) const override;
    /// Who fills in the form: for a group one of its users.
    static std::string GetEffectiveUser(const Session& ses, const std::string& subject);
  };

  ActionPolicy policy_;
  UserFieldRightsAction fields_;
  UserFilter filter_;
};

/// Calls a list's filter form, which then works on the filter that is imposed on the subject.
axo_xml::Xml CallFilterForm(SessionConnection& connection, Authen who, const std::string& form,
                            const std::string& subject);

/// Describes the filter that is imposed on the subject in a list, in a field of the current row. False: there is none.
bool ShowFilter(Session& ses, const char* field, const std::string& subject, const std::string& list);

}  // namespace tvo_api::userrights
