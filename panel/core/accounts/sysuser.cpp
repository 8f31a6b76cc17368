#include <core/accounts/account.h>
#include <core/accounts/sysuser.h>
#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axothread_state.h>
#include <libaxo/axouser.h>
#include <tvoapi/module.h>

namespace sys_user {
namespace {

Interface* registered = nullptr;

}  // namespace

/// Calls one operation for a user when the request ends one way, and nothing when it ends the other way.
class UndoJob : public axo_job::SafeJob {
 public:
  using Operation = void (Interface::*)(const User&) const;
  enum When { OnCommit, OnRollback };

  UndoJob(const Interface* backend, const User& user, When when, Operation operation)
      : backend_(backend), user_(user), when_(when), operation_(operation) {}

  static constexpr Operation Delete = &Interface::Delete;
  static constexpr Operation Suspend = &Interface::Suspend;
  static constexpr Operation Resume = &Interface::Resume;

 protected:
  void onCommit() override { Run(OnCommit); }
  void onRollback() override { Run(OnRollback); }

 private:
  void Run(When now) {
    if (now != when_) return;
    AXO_LOG(account::logger, TRACE, "%s user = '%s'", __PRETTY_FUNCTION__, user_->Name.AsString().c_str());
    if (now == OnRollback) return (backend_->*operation_)(user_);
    // A home may hold millions of files, and others wait for what the request has locked.
    axo_job::AtLeisure([backend = backend_, user = user_, operation = operation_] { (backend->*operation)(user); });
  }

  const Interface* backend_;
  const User user_;
  const When when_;
  const Operation operation_;
};

// A request that is told to stop does so only when its change has an undo.

void Interface::DoCreate(const User& user, bool returns) const {
  const axo_thread::NoFail whole;
  Create(user, returns);
  new UndoJob(this, user, UndoJob::OnRollback, UndoJob::Delete);
}
void Interface::DoSet(const User& user) const {
  const axo_thread::NoFail whole;
  Set(user);
}
void Interface::DoDelete(const User& user) const {
  const axo_thread::NoFail whole;
  // Whatever fails at the end, nobody gets in any more with an account that the panel doesn't know.
  Close(user);
  new UndoJob(this, user, UndoJob::OnCommit, UndoJob::Delete);
}
void Interface::DoSuspend(const User& user) const {
  const axo_thread::NoFail whole;
  const bool was_active = user->Active;
  Suspend(user);
  if (was_active) new UndoJob(this, user, UndoJob::OnRollback, UndoJob::Resume);
}
void Interface::DoResume(const User& user) const {
  const axo_thread::NoFail whole;
  const bool was_active = user->Active;
  Resume(user);
  if (!was_active) new UndoJob(this, user, UndoJob::OnRollback, UndoJob::Suspend);
}
void Interface::DoCache() const {
  Cache();
}

bool HasAccount(const User& user) {
  try {
    return axo_user::Uid(user->Name) == static_cast<uid_t>(int(user->Uid));
  } catch (const axo_user::Fail&) {
    return false;
  }
}

Interface* interface() {
  axo_err::Assert(registered, "Try to use system user management interface before it was created");
  return registered;
}

void RegisterInterface(Interface* backend) {
  axo_err::Assert(!registered, "System user management interface already created");
  tvo_api::_RegisterComponent(std::shared_ptr<Interface>(backend));
  registered = backend;
}

}  // namespace sys_user
