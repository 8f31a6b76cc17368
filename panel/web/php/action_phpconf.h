#pragma once
#include <tvoapi/action_kinds.h>
#include <tvoapi/filter.h>
#include <web/php/config.h>

#include <memory>
#include <string>

// The pages of PHP's settings. The list gets its version as "elid", all that is opened from it as "plid".
namespace tvopriv_action_php {

using tvo_api::Authen;
using tvo_api::Session;

/// What the caller works on: an administrator on the server's configuration, a user on his own. An empty key is the
/// system's PHP. Throws axo_err::Access for others.
std::shared_ptr<php::PHPConfig> GetConfig(const Session& ses, const std::string& version);

/// A value as people read and type it: without the quotes that it has in a file.
std::string Shown(const php::ParamVal& value);
/// Whether these pages can't change it: it is set elsewhere, and that counts.
bool IsFixed(const php::ParamVal& value);

/// Whether the caller is a user, and the administrator hasn't opened that directive to users.
bool IsWithheld(const Session& ses, const std::string& name);
/// Throws the error "php", "withheld" then, unless it is the panel that acts for him.
void RefuseWithheld(const Session& ses, const std::string& name);

/// An operation on the rows of a list, for those who may open the list. Each row is a request of its own.
template <class List>
class RowAction : public tvo_api::GroupAction {
 public:
  using Work = void (List::*)(Session&, const std::string&) const;
  RowAction(const std::string& name, axo_access::AccessMask access, const List* list, Work work)
      : GroupAction(name, access, list), list_(list), work_(work) {
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
  }

  bool CheckAccess(const Authen& who) const override { return list_->CheckAccess(who); }
  void ProcessOne(Session& ses, const std::string& elid) const override { (list_->*work_)(ses, elid); }

 private:
  const List* list_;
  Work work_;
};

/// All directives of a version.
class ActionPHPConf : public tvo_api::StdListAction {
 public:
  ActionPHPConf();

  bool CheckAccess(const Authen& who) const override;
  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& name) const override;
  void Set(Session& ses, const std::string& name) const override;

  /// Gives a directive its default back.
  virtual void Drop(Session& ses, const std::string& name) const;
  /// Open a directive to users, and close it.
  virtual void Resume(Session& ses, const std::string& name) const;
  virtual void Suspend(Session& ses, const std::string& name) const;

 private:
  struct Filter : tvo_api::FilterAction {
    using FilterAction::FilterAction;
    void FormTune(Session& ses) const override;
  };

  /// The few directives that matter most, in fields that suit them.
  struct SettingsAction : tvo_api::FormAction {
    explicit SettingsAction(const ActionPHPConf* list) : FormAction("settings", axo_access::AccessUser, list) {}
    bool CheckAccess(const Authen& who) const override { return parent()->CheckAccess(who); }
    void Get(Session& ses, const std::string&) const override;
    void Set(Session& ses, const std::string&) const override;
    void SetValues(Session& ses, const std::string& field, const std::string& value) const override;
  };

  /// Sets a directive without its form.
  struct SetErrorRep : tvo_api::Action {
    explicit SetErrorRep(const ActionPHPConf* list) : Action("set_param", axo_access::AccessAdmin, list), list(list) {}
    void Execute(Session& ses) const override;
    const ActionPHPConf* list;
  };

  /// Opens just the directives "params" to users.
  struct SetAvail : tvo_api::Action {
    explicit SetAvail(const ActionPHPConf* list) : Action("setavail", axo_access::AccessAdmin, list) {}
    void Execute(Session& ses) const override;
  };

  using DefaultAction = RowAction<ActionPHPConf>;
  using ResumeAction = RowAction<ActionPHPConf>;
  using SuspendAction = RowAction<ActionPHPConf>;

  Filter filter_{this};
  DefaultAction default_{"default", axo_access::AccessUser, this, &ActionPHPConf::Drop};
  ResumeAction resume_{"resume", axo_access::AccessAdmin, this, &ActionPHPConf::Resume};
  SuspendAction suspend_{"suspend", axo_access::AccessAdmin, this, &ActionPHPConf::Suspend};
  SettingsAction settings_{this};
  SetErrorRep set_param_{this};
  SetAvail set_avail_{this};
};

/// Gives every version the server's new time zone.
struct EventChangeTimeZone : tvo_api::Event {
  EventChangeTimeZone() : Event("srvparam", "change_timezone", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// Refuses the signs that mean something in a php.ini. With any argument the value is one of error_reporting.
struct CheckBadSymbol : tvo_api::CheckValue {
  CheckBadSymbol() : CheckValue("phpbadsymbol", true, axo_access::AccessAll) {}
  using CheckValue::Check;
  bool Check(std::string& value, const std::string& args) const override;
};

// For the module's constructor: the pages "phpversions" with the statistics, and "phpextensions".
void MakeVersionsPage();
void MakeExtensionsPage();

}  // namespace tvopriv_action_php
