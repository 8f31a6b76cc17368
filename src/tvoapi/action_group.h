#pragma once
#include <libaxo/axosession.h>
#include <tvoapi/action.h>

#include <string>

namespace tvo_api {

/// What the kinds of pages have in common.
class ModuleAction : public Action {
 public:
  using Action::Action;
  bool Authorize(const Authen& who) const override;
  void Execute(Session& ses) const override;
  virtual void ModuleExecute(Session& ses) const = 0;
};

/// How a group operation runs two or more elements: in the request itself, or each in a request of its own, so that one
/// that fails doesn't undo the others.
enum GroupModeType {
  GroupModeInProcess = 0,
  GroupModeOnePerProc = 1,
  GroupModeOnePerProcExternal = 2,  // only when the group's request comes from outside
};

/// An operation on the elements of "elid", such as "user.delete". Its child "one" stands for each single element: other
/// modules hang their events on it ("user.delete.one").
class GroupAction : public ModuleAction {
 public:
  GroupAction(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);

  std::string type() const override { return "group"; }
  bool IsModify(const Session&) const override { return modify_; }
  void ModuleExecute(Session& ses) const override;

  /// "elid" is this element while it runs, "elids" all of them. An error ends the operation; SkipOne leaves this
  /// element alone.
  virtual void ProcessOne(Session& ses, const std::string& elid) const = 0;

  void set_modify(bool modify) { modify_ = modify; }
  void set_one_per_proc(GroupModeType mode) { mode_ = mode; }

 private:
  class OneAction : public Action {
   public:
    explicit OneAction(const GroupAction* group) : Action("one", group), group_(group) {}
    std::string type() const override { return "one"; }
    bool Authorize(const Authen&) const override { return false; }
    void Execute(Session& ses) const override;

   private:
    const GroupAction* group_;
  };

  bool RunsApart(const Session& ses, size_t count) const;
  void RunApart(Session& ses, const std::string& elid, const Authen& who, const axo_xml::Xml& report) const;
  void Report(Session& ses, size_t count, const axo_xml::Xml& report) const;

  OneAction one_action_;
  GroupModeType mode_ = GroupModeInProcess;
  bool modify_ = true;
};

}  // namespace tvo_api

namespace axo_session {

/// Takes a list of elements apart.
template <class Container>
void SplitElid(const std::string& list, Container& out) {
  for (size_t place = 0; place < list.size();) out.push_back(GetElid(list, place));
}

}  // namespace axo_session
