/*
 * Answers which rights a subject has from two layers of memory: a map that all threads share, and
 * a view that one thread keeps until its transaction ends. GetUserAccess asks the view, then the
 * shared map, and otherwise loads the subject from the database and files the result in the layer
 * that may hold it. DropUserAccess marks a subject as changed in the view, which makes this thread
 * load it anew; at the end of the transaction the view removes the marked subjects from the shared
 * map.
 */
#include <libaxo/axojob.h>
#include <tvoapi/action.h>
#include <tvoapi/rights/store.h>
#include <tvoapi/stddb.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>

#include <atomic>
#include <vector>

namespace tvo_api::rights {
namespace {

using UserAccess = AccessPrivate::UserAccess;
using UserAccessPtr = AccessPrivate::UserAccessPtr;
using Entries = std::map<std::string, UserAccessPtr>;

// Atomic, as it is read without the lock that guards the shared map.
std::atomic<AccessPolicy> global_policy{PolicyFiles};

// What all threads share, under the lock of the sessions.
struct Shared {
  Entries entries;
  int changed = 0;  // the commit that changed rights last: older transactions must not fill the cache
};
Shared& Common() {
  static auto shared = new Shared;
  return *shared;
}

// The cast to void gives both branches one type, since erase returns a count.
void Forget(Entries& entries, const std::string& subject) {
  subject.empty() ? entries.clear() : void(entries.erase(subject));
}

// What a thread knows until its transaction ends, because it is newer or older than what the others may know.
class View;
thread_local View* view = nullptr;

class View : public axo_job::SafeJob {
 public:
  static View& Get() {
    if (!view) view = new View;
    return *view;
  }

  Entries entries;
  StringSet changed;

  // Asks without creating a view. The entry "" makes every subject count as changed, for instance
  // after a group has been deleted.
  static bool Changed(const std::string& subject) {
    return view && (view->changed.contains(subject) || view->changed.contains(""));
  }

 protected:
  void onCommit() override { End(); }
  void onRollback() override { End(); }

 private:
  void End() {
    // Cleared even when nothing was changed, so that later questions don't meet entries of the
    // ended transaction.
    view = nullptr;
    if (changed.empty()) return;
    {
      axo_thread::LockWrite lock(GetLock());
      // Set under the same lock as the removal, so that a thread that read before this commit
      // can't put the old rights back afterwards.
      Common().changed = GetDb()->LastCommit();
      for (const auto& subject : changed) Forget(Common().entries, subject);
    }
    // Browsers that read their menu before the commit have to read it again.
    for (const auto& subject : changed)
      if (!subject.empty()) RefreshDesktop(subject);
  }
};

// The subject's own setting counts only under PolicyFiles and PolicySubject; the other policies
// decide for everybody.
bool PolicyOf(bool own) {
  switch (global_policy.load()) {
    case PolicyFiles:
    case PolicySubject:
      return own;
    case PolicyAllow:
      return true;
    default:
      return false;
  }
}

// Rules are spread only after all rows are in the map, because Reach takes a function that is
// already there as settled. So a stored rule beats an inherited one, and if two spreading rules
// reach the same function, the one whose row came first wins.
void LoadRules(UserAccess& access, const std::string& id) {
  std::vector<std::string> spreading;
  for (auto row = GetDb()->Prepare("SELECT * FROM core_funcs WHERE users=?").Execute(id); !row->Eof(); row->Next()) {
    const std::string func = row->AsString("name");
    AccessRule& rule = access.rules[func];
    rule.setSource(func);
    rule.deserialize(row->AsString("access"));
    rule.hasInherit() ? spreading.push_back(func) : rule.setDirect();
  }
  for (const auto& func : spreading) {
    access.BuildAccess(func, AccessRule(access.rules[func]));
    // Marked after the spreading, so that the reached functions get the rule as it was before.
    access.rules[func].setDirect();
  }
}

UserAccessPtr Load(const std::string& subject) {
  AXO_LOG(logger, TRACE, "%s name = '%s'", "UserAccess", subject.c_str());
  auto access = std::make_shared<UserAccess>();
  const auto user = GetDb()->Get<TableUserAccess>();
  if (!user->Name.Lookup(subject)) {
    // A name without a record is no error: it gets an entry without rules, which is remembered
    // like any other.
    access->policy = PolicyOf(true);
    return access;
  }
  access->super = user->Super;
  access->policy = access->super || PolicyOf(user->Policy);
  // Rules and groups stay empty here, for GetFuncAccess looks at super before either.
  if (access->super) return access;

  const std::string id = user->Id;
  LoadRules(*access, id);
  // A group's name comes from its own record with the "#" in front, so it can be passed to
  // GetUserAccess as it is.
  const auto groups =
      GetDb()->Prepare("SELECT g.name FROM core_members m LEFT JOIN core_users g ON g.id=m.group_id WHERE m.user_id=?");
  for (auto row = groups.Execute(id); !row->Eof(); row->Next()) access->groups.push_back(row->AsString(0));
  return access;
}

}  // namespace

AccessPolicy GetGlobalAccessPolicy() {
  return global_policy;
}

void SetGlobalAccessPolicy(AccessPolicy policy) {
  // The new policy is in place before the entries go, so whatever is loaded after the clearing
  // uses it.
  if (global_policy.exchange(policy) == policy) return;
  axo_thread::LockWrite lock(GetLock());
  Common().entries.clear();  // they hold defaults of the former policy
}

// Goes on only if the function was new to the map. This also ends circles: when A leads to B and B
// back to A, the second visit to A stops.
void UserAccess::Reach(const std::string& func, const AccessRule& rule) {
  if (rules.try_emplace(func, rule).second) BuildAccess(func, rule);
}

void UserAccess::BuildAccess(const std::string& func, const AccessRule& rule) {
  const auto metadata = GetMetadata(func);
  for (const auto& button : metadata.GetNodes("/metadata/toolbar//toolbtn[@func and @type!='back' and @type!='url']"))
    Reach(button.GetProp("func"), rule);
  for (const auto& member : GetActionGroup(func)) Reach(member, rule);
  if (func != "reportlist") return;
  const auto reports = InternalCall(func);
  for (const auto& id : reports.GetNodes("/doc/elem/id")) {
    // An id "disk" gives "report.disk"; reports without such a function are passed over.
    const std::string report = "report." + id.Str();
    if (HasAction(report)) Reach(report, rule);
  }
}

UserAccessPtr AccessPrivate::GetUserAccess(const std::string& subject) {
  if (view) {
    const auto known = view->entries.find(subject);
    if (known != view->entries.end()) return known->second;
  }
  // After a change of its own this thread must not use the shared entry, which may still show the
  // rights from before.
  if (!View::Changed(subject)) {
    axo_thread::LockRead lock(GetLock());
    const auto known = Common().entries.find(subject);
    if (known != Common().entries.end()) return known->second;
  }

  // Not under the lock: this reads pages and the database, and calls functions.
  const int snapshot = GetDb()->Snapshot();
  const auto access = Load(subject);
  if (!view || view->changed.empty()) {
    axo_thread::LockWrite lock(GetLock());
    // The snapshot was taken before loading, so a commit in between makes it too old. If commit 12
    // changed rights, a result read at snapshot 11 is kept in the thread's view, and one read at
    // 12 is shared.
    if (snapshot >= Common().changed) return Common().entries[subject] = access;
  }
  return View::Get().entries[subject] = access;
}

void AccessPrivate::DropUserAccess(const std::string& subject) {
  auto& own = View::Get();
  own.changed.insert(subject);
  Forget(own.entries, subject);
  if (!subject.empty()) RefreshDesktop(subject);
}

}  // namespace tvo_api::rights
