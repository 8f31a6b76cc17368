#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <sys/syscall.h>
#include <tvocommonbase/act_as.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <memory>
#include <optional>

namespace tvo_user {
namespace {

constexpr uid_t Same = static_cast<uid_t>(-1);

thread_local std::vector<gid_t> own_groups;

// The C library's functions would change all threads. The real and saved ids stay root's: the user can neither signal
// nor trace this thread, and there is a way back.
bool SetGroups(gid_t gid, const std::vector<gid_t>& groups) {
  return !syscall(SYS_setgroups, groups.size(), groups.data()) && !syscall(SYS_setresgid, Same, gid, Same);
}

bool SetUser(uid_t uid) {
  return !syscall(SYS_setresuid, Same, uid, Same);
}

void Return() {
  // The thread would serve other users' requests as this one.
  if (!SetUser(getuid()) || !SetGroups(getgid(), own_groups)) std::abort();
}

/// Two of them stand around a step's jobs. Who comes first, in either direction, takes on the user's rights.
class Bracket : public axo_job::Job {
 public:
  struct Shared {
    Account account;
    std::optional<ActAs> acting;
  };
  explicit Bracket(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}

  // Where that fails, ending the panel is better than going on as root.
  void Commit() noexcept override {
    if (shared_->acting) return shared_->acting.reset();
    shared_->acting.emplace(shared_->account);
  }
  void Rollback() noexcept override { Commit(); }

 private:
  std::shared_ptr<Shared> shared_;
};

}  // namespace

Account::Account(const std::string& user)
    : name(user), uid(axo_user::Uid(user)), gid(axo_user::Gid(user)), groups(axo_user::Groups(user, gid)) {}

ActAs::ActAs(const Account& account) {
  own_groups.resize(static_cast<size_t>(getgroups(0, nullptr)));
  getgroups(static_cast<int>(own_groups.size()), own_groups.data());
  if (SetGroups(account.gid, account.groups) && SetUser(account.uid)) return;
  Return();
  throw axo_err::Error("fileaxo", "identity", account.name);
}

ActAs::~ActAs() {
  Return();
}

void ChangeAs(const Account& account, const std::function<void()>& step) {
  const auto shared = std::make_shared<Bracket::Shared>(account);
  new Bracket(shared);
  try {
    const ActAs acting(account);
    step();
  } catch (...) {
    new Bracket(shared);
    throw;
  }
  new Bracket(shared);
}

bool EndProcesses(uid_t uid) {
  // As the real id it keeps the user from signalling this thread, and this thread from signalling root's processes.
  constexpr uid_t nobodys = 65533;
  if (uid == 0 || uid == Same || syscall(SYS_setresuid, nobodys, uid, 0)) return false;
  // Where the first process could be reached, all would be.
  const bool limited = kill(1, 0) != 0;
  if (limited) kill(-1, SIGKILL);
  if (syscall(SYS_setresuid, 0, 0, 0)) std::abort();
  return limited;
}

uid_t StarterOf(int pid) {
  std::string status = axo_file::ReadE("/proc/" + str::Str(pid) + "/status");
  str::GetWord(status, "\nUid:\t");  // the real one: a program that anybody may run as root has only the others
  return status.empty() ? Same : static_cast<uid_t>(str::Int(str::CGetWord(status)));
}

}  // namespace tvo_user
