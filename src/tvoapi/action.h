#pragma once
#include <libaxo/axoaccess.h>
#include <libaxo/axoxml.h>
#include <tvoapi/auth.h>
#include <tvoapi/module.h>
#include <tvoapi/session.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <string>

/// Panel functions. Every page, click, command and call between modules runs one, by its dotted name: "user",
/// "user.edit", "user.delete". Modules make them in their constructors, mostly of the kinds in action_kinds.h.
///
/// The road of a call: Authorize and AuthorizeBySession say whether the caller may; then the hooks of other modules run
/// before the function, the function itself, and the hooks after it.
///
/// The objects are shared by all threads and don't change after their construction: what belongs to a call lives in its
/// session.
namespace tvo_api {

class Event;
using EventList = std::list<const Event*>;

class Action {
 public:
  /// A child's full name is its parent's, a dot and its own. `access` says which levels may call it, within what the
  /// page's description says; 0 leaves it to the description alone. A name that is taken stays with the first function.
  Action(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);
  /// With the parent's access.
  Action(const std::string& name, const Action* parent);
  virtual ~Action();
  Action(const Action&) = delete;
  Action& operator=(const Action&) = delete;

  /// A word for the kind: "", "form", "list", "report", "group", "one", "check", "event".
  virtual std::string type() const { return {}; }
  /// Whether this request changes data: it then needs the right to write.
  virtual bool IsModify(const Session& ses) const;
  /// Whether the main menu of that level leads here.
  virtual bool IsInMenu(int level) const;
  virtual std::string FlowId(const BaseConnection& connection) const;
  virtual void set_flow_flags(int flags, const std::string& target);

  virtual bool Authorize(const Authen& who) const;
  virtual bool AuthorizeBySession(Session& ses) const;
  /// Refuses parameters before anything runs, by throwing.
  virtual void Validate(Session& ses) const;
  virtual void Execute(Session& ses) const = 0;
  /// A further condition on the caller.
  virtual bool CheckAccess(const Authen& who) const;

  /// Runs the function with its hooks.
  void Run(Session& ses) const;

  std::string name() const { return name_; }
  const Action* parent() const { return parent_; }
  /// The levels that may call it.
  axo_access::AccessMask access() const;
  /// The hooks of this function, in the order in which they run.
  const EventList& events() const;
  void SetInMenu(int level);

 private:
  friend class Event;
  void Init();

  mutable std::atomic<axo_access::AccessMask> access_;
  std::string name_;
  const Action* parent_;
  mutable std::atomic<const EventList*> events_{nullptr};
  ModuleGuard guard_;
  mutable std::atomic<bool> access_unsettled_{true};
  std::atomic<std::uint32_t> menu_{0};
  int flow_flags_ = 0;
  std::string flow_target_;
};

/// A function that only reads.
class ConstAction : public Action {
 public:
  using Action::Action;
  bool IsModify(const Session&) const override { return false; }
};

/// A function that does nothing: others hang their events on its name. Only the panel itself calls it.
class EventEntry : public Action {
 public:
  explicit EventEntry(const std::string& name) : Action(name, axo_access::AccessSystem) {}
  std::string type() const override { return "event"; }
  bool Authorize(const Authen& who) const override { return who.level() == 31; }
  void Execute(Session&) const override {}
};

/// A module's hook on another module's function. It goes with its module.
///
///   struct AddQuota : tvo_api::Event {
///     AddQuota() : Event("user.edit", "quota", After, "") {}
///     void AfterExecute(Session& ses) const override;
///   };
class Event {
 public:
  enum Priority { Before = 0, After = 1 };

  /// Its place: before or after the event `relative` of the same function, or before or after all others when that is
  /// empty. "name#200" or "#200" gives a number as well; of events in the same place the greater number runs first, 100
  /// when there is none. The order is the same before and after the function.
  Event(const std::string& action, const std::string& name, Priority priority, const std::string& relative);
  virtual ~Event();
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  /// An error thrown here keeps the function from running.
  virtual void BeforeExecute(Session& ses) const;
  virtual void AfterExecute(Session& ses) const;

  std::string name() const { return name_; }
  /// The place in words: "after user#100".
  std::string priority() const;

  static EventList& Sort(EventList& list);

 private:
  std::string action_;
  std::string name_;
  Priority priority_;
  std::string relative_;
  ModuleGuard guard_;
  int number_ = 100;
  const int came_;
};

/// A hook on every call that has a reply of its own.
class GlobalEvent : public Event {
 public:
  GlobalEvent(const std::string& name, Priority priority, const std::string& relative)
      : Event("*", name, priority, relative) {}

  virtual void BeforeAction(Session& ses) const;
  virtual void AfterAction(Session& ses) const;

  void BeforeExecute(Session& ses) const override { BeforeAction(ses); }
  void AfterExecute(Session& ses) const override { AfterAction(ses); }
};

bool HasAction(const std::string& name);
/// Throws axo_err::Missed, as DropAction does.
const Action& GetAction(const std::string& name);
/// Deletes a function.
void DropAction(const std::string& name);

// Calls inside the process: with the same gates and hooks as a request, in the caller's thread and transaction. They
// return the reply. Errors are thrown, with the messages of the functions that they passed.
//
// A query needs its values encoded with str::url::Encode; a map holds them as they are.
//
// The parameter "su" runs the function as another user, whom the caller must own.

/// For changes: sends a form, or runs an operation, and returns only when that was done. Throws axo_err::Missed for an
/// unknown function, axo_err::Access for one that the caller may not call, else the function's own error; of a group
/// operation the first element's that failed. Where a module may be absent, ask HasAction first.
///
///   tvo_api::Submit(ses, "sslcert.add", {{"name", name}, {"su", owner}});
axo_xml::Xml Submit(const Session& ses, const std::string& func, const StringMap& params = {});
/// As the panel itself.
axo_xml::Xml Submit(const std::string& func, const StringMap& params = {});
/// With a request made by hand. It sends a form only when its parameter "sok" says so; the others add that.
axo_xml::Xml Submit(const BaseConnection& connection, const Authen& who, const std::string& func);

/// For reading what must be there, as a backup does: throws like Submit, but only opens a form.
axo_xml::Xml Fetch(const Session& ses, const std::string& func, const StringMap& params = {});

// For reading what may be missing, and for telling an EventEntry's hooks. An unknown function, or one that the caller
// may not call, gives an empty document, and nothing else says so.

axo_xml::Xml InternalCall(const BaseConnection& connection, const Authen& who, const Action& action);
axo_xml::Xml InternalCall(const BaseConnection& connection, const Authen& who, const std::string& func,
                          const std::string& query);
/// As the session's user.
axo_xml::Xml InternalCall(const Session& ses, const std::string& func, const std::string& query = {});
axo_xml::Xml InternalCall(const Session& ses, const std::string& func, const StringMap& params);
/// As the panel itself.
axo_xml::Xml InternalCall(const std::string& func, const std::string& query = {});
axo_xml::Xml InternalCall(const std::string& func, const StringMap& params);

/// The address of a function that the configuration says is served elsewhere.
std::string ExtAction(const std::string& name);

// For modules outside: nothing in this repository calls these.

/// Lets every call inside the process pass the rights that are kept in the database.
void SetAllowAllInternalCalls();

}  // namespace tvo_api
