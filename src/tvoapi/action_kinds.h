#pragma once
#include <tvoapi/action.h>
#include <tvoapi/action_group.h>

#include <map>
#include <string>

namespace axo_db {
class CustomTable;
}

/// The kinds of pages. Each knows what a request of its page means, and calls one of a few operations that a module
/// fills in. An element is a row of a list, named by "elid".
namespace tvo_api {

/// A form. It is shown with the values that Get gives, and sent back to Set or New.
class FormAction : public ModuleAction {
 public:
  using ModuleAction::ModuleAction;

  std::string type() const override { return "form"; }
  bool IsModify(const Session& ses) const override { return ses.IsSubmitted(); }
  void Execute(Session& ses) const override;
  void ModuleExecute(Session& ses) const override;

  /// Fills the form. Without an element it is for a new one.
  virtual void Get(Session& ses, const std::string& elid) const;
  virtual void Set(Session& ses, const std::string& elid) const;
  /// By default Set without an element.
  virtual void New(Session& ses) const;
  /// Computes other fields anew after one has changed in the browser.
  virtual void SetValues(Session& ses, const std::string& field, const std::string& value) const;
};

/// A form that asks what a report is to show, and the report.
class ReportAction : public FormAction {
 public:
  ReportAction(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);

  std::string type() const override { return "report"; }
  bool IsModify(const Session&) const override { return false; }
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;

  virtual void ReportFormTune(Session& ses) const;
  virtual void ReportExecute(Session& ses) const = 0;
};

class ListAction : public ModuleAction {
 public:
  using ModuleAction::ModuleAction;

  std::string type() const override { return "list"; }
  bool IsModify(const Session&) const override { return false; }
  void ModuleExecute(Session& ses) const override;

  /// Adds the rows that the caller may see, with Session::NewElem.
  virtual void List(Session& ses) const = 0;
  /// Changes the list's description: columns, buttons.
  virtual void BuildMetadata(Session& ses) const;
  /// A cell's hint.
  virtual std::string ActiveHint(Session& ses, const std::string& elid, const std::string& field,
                                 const std::string& value) const;
  virtual void HasRecord(Session& ses, const std::string& elid, const std::string& name,
                         const std::string& value) const;
  /// The key under which the list shows a database's record; empty when the record isn't one of its rows. By default a
  /// table belongs to the list of its name, and shows names.
  virtual std::string KeyOf(axo_db::CustomTable& record) const;
};

/// A list with a form "edit" for its elements and an operation "delete".
class StdListAction : public ListAction {
 public:
  StdListAction(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);

  // Each tests itself that the element is one that the caller may see.
  virtual void Get(Session& ses, const std::string& elid) const;
  virtual void Set(Session& ses, const std::string& elid) const;
  virtual void New(Session& ses) const;
  virtual void Del(Session& ses, const std::string& elid) const;
  virtual void FormValidate(Session& ses) const;
  virtual void FormSetValues(Session& ses, const std::string& field, const std::string& value) const;

  void set_one_per_proc(GroupModeType mode);

 private:
  class EditAction : public FormAction {
   public:
    EditAction(axo_access::AccessMask access, const StdListAction* parent);
    void Validate(Session& ses) const override;
    bool CheckAccess(const Authen& who) const override;
    void Get(Session& ses, const std::string& elid) const override;
    void Set(Session& ses, const std::string& elid) const override;
    void New(Session& ses) const override;
    void SetValues(Session& ses, const std::string& field, const std::string& value) const override;

   private:
    const StdListAction* list_;
  };
  class DelAction : public GroupAction {
   public:
    DelAction(axo_access::AccessMask access, const StdListAction* parent);
    bool CheckAccess(const Authen& who) const override;
    void ProcessOne(Session& ses, const std::string& elid) const override;

   private:
    const StdListAction* list_;
  };

  EditAction edit_;
  DelAction del_;
};

/// A list whose elements can be switched off and on as well: "suspend" and "resume".
class ExtListAction : public StdListAction {
 public:
  ExtListAction(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);

  virtual void Resume(Session& ses, const std::string& elid) const = 0;
  virtual void Suspend(Session& ses, const std::string& elid) const = 0;

  void set_one_per_proc(GroupModeType mode);

 private:
  class ResumeAction : public GroupAction {
   public:
    ResumeAction(axo_access::AccessMask access, const ExtListAction* parent);
    bool CheckAccess(const Authen& who) const override;
    void ProcessOne(Session& ses, const std::string& elid) const override;

   private:
    const ExtListAction* list_;
  };
  class SuspendAction : public GroupAction {
   public:
    SuspendAction(axo_access::AccessMask access, const ExtListAction* parent);
    bool CheckAccess(const Authen& who) const override;
    void ProcessOne(Session& ses, const std::string& elid) const override;

   private:
    const ExtListAction* list_;
  };

  ResumeAction resume_;
  SuspendAction suspend_;
};

/// A check of a form's field while the user types: the function "check.NAME".
class CheckValue : public Action {
 public:
  /// Good, or why not. The text, without a "_" at its start, chooses the explanation "desc_..." that the user reads;
  /// without that "_" it is added to the check's own name.
  struct Result {
    Result(bool good) : ok(good) {}
    Result(const char* text) : ok(!*text), message(text) {}
    Result(const std::string& text) : ok(text.empty()), message(text) {}
    operator bool() const { return ok; }

    bool ok;
    std::string message;
  };

  /// With `trim` blanks around the value don't count, and a blank value is good.
  CheckValue(const std::string& name, bool trim, axo_access::AccessMask access);

  std::string type() const override { return "check"; }
  bool IsModify(const Session&) const override { return false; }
  void Execute(Session& ses) const override;

  /// May rewrite a good value into its normal form.
  virtual bool Check(std::string& value, const std::string& args) const;
  /// The parameters fill places of the explanation; those named "#..." are messages themselves.
  virtual Result Check(std::string& value, const std::string& args, StringMap& params) const;

 private:
  bool trim_;
};

}  // namespace tvo_api
