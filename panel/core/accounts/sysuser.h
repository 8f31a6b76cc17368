#pragma once
#include <tvodb/user.h>

#include <memory>

/// Users of the panel as accounts of the server. Whatever a request does to them is undone when it fails, and put right
/// at the next start when the panel is killed in it.
namespace sys_user {

using User = std::shared_ptr<tvo_db::User>;

class Interface {
 public:
  virtual ~Interface() = default;

  /// Makes the account, with its group and home. Who `returns` may have a name that has been reserved since.
  void DoCreate(const User& user, bool returns = false) const;
  /// Brings it in line with the user after an edit.
  void DoSet(const User& user) const;
  /// Closes it, and removes it with its jobs and home when the request has succeeded.
  void DoDelete(const User& user) const;
  // To be called before the user's "active" changes: what is undone is only what they have changed.
  void DoSuspend(const User& user) const;
  void DoResume(const User& user) const;
  /// Reads the server's own administrators into the panel.
  void DoCache() const;
  /// Makes an empty home where it is gone, for what a backup brings back.
  virtual void RenewHome(const User& user) const = 0;

 protected:
  virtual void Create(const User& user, bool returns) const = 0;
  virtual void Set(const User& user) const = 0;
  virtual void Delete(const User& user) const = 0;
  virtual void Suspend(const User& user) const = 0;
  virtual void Resume(const User& user) const = 0;
  virtual void Cache() const = 0;
  /// Keeps everybody out of an account that is about to be deleted. Undone when the request fails.
  virtual void Close(const User& user) const = 0;

 private:
  friend class UndoJob;
};

/// Whether the server's account of that name is the user's: an administrator may have deleted it, and made another one.
bool HasAccount(const User& user);

/// The one for this server. There is one in a process; asking before the module "sysuser" has made it is an assertion.
Interface* interface();
void RegisterInterface(Interface* backend);

}  // namespace sys_user
