#include <core/accounts/account.h>
#include <core/accounts/run.h>
#include <fcntl.h>
#include <libaxo/axoproc.h>
#include <libaxo/reshandle.h>
#include <tvocommonbase/act_as.h>

#include <csignal>
#include <ctime>
#include <ostream>

namespace account {
namespace {

// A customer's "passwd" runs as his own process, and he can halt it while it has the accounts' files: nobody could be
// made, changed or suspended any more. It needs them for a few milliseconds, and loses nothing when it ends.
void FreeAccounts() {
  const ResHandle file(open("/etc/.pwd.lock", O_RDWR | O_CLOEXEC));
  constexpr int patience = 100, most = 1000;  // a second: an honest one waits for a slow disk
  for (int tries = 0; file && tries < most; ++tries, axo_proc::Sleep(10)) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    if (fcntl(file, F_GETLK, &lock) || lock.l_type == F_UNLCK || lock.l_pid <= 0) return;
    const uid_t starter = tvo_user::StarterOf(lock.l_pid);
    if (starter == 0 || starter == static_cast<uid_t>(-1)) return;  // root's, or nobody can tell whose
    if (tries > patience) kill(lock.l_pid, SIGKILL);
  }
}

}  // namespace

Outcome Run(const std::vector<std::string>& command, const std::string& input) {
  axo_proc::Execute process(command, axo_proc::Execute::OutAndErr | (input.empty() ? 0 : axo_proc::Execute::InPipe));
  process.SetEnv("LC_ALL", "C");  // callers read what it says, and many a server speaks another language
  if (!input.empty()) {
    process.In() << input << std::flush;
    process.CloseIn();
  }
  Outcome outcome{0, process.Str()};
  outcome.code = process.Result();
  return outcome;
}

// While another one has the files, these tools change nothing and say so: some at once, some after 15 seconds. Whoever
// wants to write to the database may wait for us.
Outcome Change(const std::vector<std::string>& command, const std::string& input) {
  constexpr time_t patience = 15;
  for (const time_t began = time(nullptr);; axo_proc::Sleep(1000)) {
    FreeAccounts();
    const auto outcome = Run(command, input);
    const bool full = outcome.output.find("No space left") != std::string::npos;  // they can't write their locks then
    const bool busy = outcome.code && !full && outcome.output.find("cannot lock") != std::string::npos;
    if (!busy || time(nullptr) - began >= patience) return outcome;
    AXO_LOG(logger, WARNING, "%s waits: %s", command[0].c_str(), outcome.output.c_str());
  }
}

}  // namespace account
