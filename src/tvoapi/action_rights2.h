#pragma once
#include <tvoapi/filter.h>

#include <string>

/// Pages for the rights that are kept in the database. A module that wants them makes one for users, and one for groups
/// under a name of its own.
namespace tvo_api::rights {

/// What a subject may do, function by function: first its main menu, then what each function leads to.
///
/// "plid" is the way to the page, with "/" between its steps: the subject, then the functions that were opened. A row
/// is a function; "FUNCTION#read", "#write" and "#create" are single rights of a form.
class ActionRights : public ExtListAction {
 public:
  ActionRights(const std::string& name, axo_access::AccessMask access, const Action* parent);

  void List(Session& ses) const override;
  void Del(Session& ses, const std::string& elid) const override;
  /// Allows a function with all that it leads to.
  void Resume(Session& ses, const std::string& elid) const override;
  /// Denies it. A rule of a function above it gives way to rules for its neighbours.
  void Suspend(Session& ses, const std::string& elid) const override;

  /// The first page of a subject.
  virtual void ShowTopMenu(Session& ses, const std::string& subject) const = 0;
  /// Throws axo_err::Access unless the caller may change the subject's rights.
  virtual void CheckUser(const Authen& caller, const std::string& subject) const = 0;
  /// The subject with which "plid" begins, checked.
  virtual std::string GetUser(Session& ses) const = 0;
  virtual std::string GetUserName(Session& ses, const std::string& subject) const;
  /// Whose level counts, and who fills in filters for the subject.
  virtual std::string GetFilterUser(Session& ses, const std::string& subject) const;
  virtual int GetLevel(Session& ses, const std::string& subject) const = 0;
  virtual std::string GroupName(Session& ses, const std::string& group) const;

 protected:
  /// Shows a main menu, as the function "desktop" answers it, and what the menu lacks at that level.
  void ShowMenu(Session& ses, const std::string& subject, int level, const axo_xml::Xml& menu) const;

 private:
  /// The filter that is imposed on the subject in a list: the list's own filter form.
  class UserFilter : public FormAction {
   public:
    explicit UserFilter(const ActionRights* owner);
    void Get(Session& ses, const std::string& list) const override;
    void Set(Session& ses, const std::string& list) const override;

   private:
    const ActionRights* owner_;
  };

  void DropFilter(Session& ses, const std::string& subject, const std::string& func) const;
  void DropAccess(Session& ses, const std::string& subject, StringSet& done, const std::string& func) const;

  UserFilter hard_filter_;
  FilterAction filter_;
};

/// The page "rights2.user".
class ActionRightsUser : public ActionRights {
 public:
  ActionRightsUser();
  void ShowTopMenu(Session& ses, const std::string& user) const override;
  void CheckUser(const Authen& caller, const std::string& user) const override;
  std::string GetUser(Session& ses) const override;
  int GetLevel(Session& ses, const std::string& user) const override;
};

/// Here "plid" names a group without its "#". Levels and filters are those of the caller.
class GroupRights : public ActionRights {
 public:
  GroupRights(const std::string& name, axo_access::AccessMask access, const Action* parent);
  void ShowTopMenu(Session& ses, const std::string& group) const override;
  void CheckUser(const Authen& caller, const std::string& group) const override;
  std::string GetUser(Session& ses) const override;
  std::string GetUserName(Session& ses, const std::string& group) const override;
  std::string GetFilterUser(Session& ses, const std::string& group) const override;
  int GetLevel(Session& ses, const std::string& group) const override;
};

}  // namespace tvo_api::rights
