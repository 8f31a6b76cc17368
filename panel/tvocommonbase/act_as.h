#pragma once
#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

/// Steps that the panel makes with a user's rights instead of root's.
namespace tvo_user {

/// A user of the system, with all his groups.
struct Account {
  /// Throws axo_user::Fail for an unknown one.
  explicit Account(const std::string& user);

  std::string name;
  uid_t uid;
  gid_t gid;
  std::vector<gid_t> groups;
};

/// While it lives, this thread has that user's rights and his quota, and so can't use the panel's database or files.
/// Other threads stay root. Throws axo_err::Error when the system refuses.
class ActAs {
 public:
  explicit ActAs(const Account& account);
  ~ActAs();
  ActAs(const ActAs&) = delete;
  ActAs& operator=(const ActAs&) = delete;
};

/// Runs a step with the user's rights. The jobs that it makes are committed and rolled back with them too.
void ChangeAs(const Account& account, const std::function<void()>& step);

/// Kills whatever a user runs, all at once: nothing can multiply faster, and nothing of his can stop it. False when the
/// system refuses.
bool EndProcesses(uid_t uid);

/// Who has started a process; -1 once it has ended. Its name, its arguments and what it has opened can be anybody's.
uid_t StarterOf(int pid);

}  // namespace tvo_user
