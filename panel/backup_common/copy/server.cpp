#include <backup_common/kit/expect.h>
#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <stdexcept>

#include "accounting.h"
#include "commands.h"
#include "deletion.h"
#include "frame.h"
#include "master.h"
#include "protocol.h"
#include "rescan.h"

// Two files in var/ tell processes of each other. Whoever needs the server shares the lock of the ".lock" file; the
// server ends when it gets that lock alone. The ".pid" file has two locks of different kinds: a flock that the server
// inherits from its starter, so that there is never a second one, and a POSIX lock, by which others see that it is
// ready and which process it is. The POSIX lock goes as soon as the server closes any descriptor of that file: it never
// opens it again.
namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

/// How the pid file of a server begins that couldn't start with these settings.
std::string FailureMark(const axo_args::Result& args) {
  return "failed\n" + str::CGetWord(ControlParams(args), '\n') + "\n";
}

/// The server that is ready, and what its pid file says; 0 when there is none.
pid_t ReadyServer(const std::string& pid_file, std::string& content) {
  const ResHandle file(open(pid_file.c_str(), O_RDWR | O_CLOEXEC));
  if (!file) return 0;
  struct flock lock {};
  lock.l_type = F_WRLCK;
  lock.l_whence = SEEK_SET;
  if (fcntl(file, F_GETLK, &lock) != 0 || lock.l_type != F_WRLCK) return 0;
  content = Read(file);
  return lock.l_pid;
}

/// The day of a server. Imports have none of their own.
std::string ServerDate(const axo_args::Result& args) {
  const std::string date = args.Param("date");
  return date.empty() || date == "custom" ? axo_date::Date().AsDate() : date;
}

/// The server's whole life, from its settings to the end of the last one who needs it.
void Serve(const axo_args::Result& args, axo_file::Lock& pid, const std::string& pid_file,
           const std::string& lock_file) {
  const std::string storage = args.Param("storage"), date = ServerDate(args), path = args["path"];
  ResHandle users;
  const backup2::StoragePtr place = GetStorageByEnv();
  place->CheckServer();
  GlobalSizeControl control(args, place);
  {
    backup2::Expect loop;
    axo_thread::SafeLock lock;
    axo_proc::Pipe silent;  // when the client has gone there is still something to wait for
    loop.Add(silent.read_side(), POLLIN, std::make_shared<FinishOnClose>(lock), &FinishOnClose::operator());
    auto client = MasterSide::Create(storage, control, loop);

    const std::string token = str::base64::Encode(str::Random(15));
    pid.Write(axo_proc::ToString(axo_proc::Id()) + "\n" + date + "\n" + token + "\n" + ControlParams(args));
    CleanUp(path, false);
    control.Init(date);

    while (!client->IsReady()) {
      if (!client->IsAlive()) throw std::runtime_error("Size control client has ended");
      loop.Run(100);
    }

    struct flock ready {};
    ready.l_type = F_WRLCK;
    ready.l_whence = SEEK_SET;
    if (fcntl(pid.GetResHandle(), F_SETLKW, &ready) != 0) throw axo_err::System("fcntl", errno);
    users = open(lock_file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    std::string today = axo_date::Date().AsDate();
    while (flock(users, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
      loop.Run(1000);
      if (const std::string now = axo_date::Date().AsDate(); now != today) {
        today = now;
        control.DropByCount();
      }
      // Backups that the old one had begun fail: the new one doesn't know their pieces. Others needn't.
      if (client->IsAlive()) continue;
      control.ForgetReservations();
      client = MasterSide::Create(storage, control, loop);
    }
    control.DropByCount();
  }
  CleanUp(path, true);
  axo_log::Close();
  // In this order, and both still locked: who comes now must neither take us for ready nor wait for a file that is
  // gone.
  axo_file::RemoveFile(pid_file);
  axo_file::RemoveFile(lock_file);
}

/// Runs in a child, which leaves everything behind that it shares with its parent, but for the pid file's lock.
[[noreturn]] void Detach(const axo_args::Result& args, axo_file::Lock& pid, const std::string& pid_file,
                         const std::string& lock_file) {
  try {
    axo_log::Close();
    setpgrp();
    std::signal(SIGPIPE, SIG_IGN);
    axo_proc::CloseFiles({pid.GetResHandle()});
    for (const int flags : {O_RDONLY, O_WRONLY, O_WRONLY})
      if (open("/dev/null", flags) < 0) throw axo_file::Fail("open_w", "/dev/null");
    const pid_t child = fork();
    if (child < 0) throw std::runtime_error("Failed to fork");
    if (child > 0) _exit(0);
    axo_log::Init("backup2_copy", axo_log::INFO);
    Serve(args, pid, pid_file, lock_file);
  } catch (...) {
    const std::string reason = Reason();
    axo_log::Init("backup2_copy", axo_log::INFO);
    AXO_LOG(logger, ERROR, "Size control server error: %s", reason.c_str());
    axo_log::Close();
    try {
      pid.Write(FailureMark(args) + reason);
    } catch (const std::exception&) {  // then its starter doesn't learn why
    }
  }
  std::_Exit(0);
}

void StartServer(const axo_args::Result& args, axo_file::Lock& pid, const std::string& pid_file,
                 const std::string& lock_file) {
  const pid_t child = fork();
  if (child < 0) throw std::runtime_error("Failed to fork");
  if (child == 0) Detach(args, pid, pid_file, lock_file);
  int status = 0;
  if (waitpid(child, &status, 0) != child || !WIFEXITED(status) || WEXITSTATUS(status) != 0)
    throw std::runtime_error("Waitpid failed ");
  AXO_LOG(logger, INFO, "Size control started");
}

/// Returns as soon as a server with these settings is ready. It stays for as long as the handle.
ResHandle SizeControlServerStart(const axo_args::Result& args) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  const std::string storage = args.Param("storage"), date = args.Param("date");
  const std::string pid_file = ServerFile("pid", storage), lock_file = ServerFile("lock", storage);
  ResHandle users;
  for (bool started = false, waited = false;;) {
    if (!users) users = Backup2Lock(lock_file, false);
    axo_file::Lock pid;
    pid_t server = 0;
    std::string content;
    // One that still prunes isn't ready: it has the file, but doesn't show.
    while (!pid.TryLock(pid_file, true) && !(server = ReadyServer(pid_file, content))) {
      axo_proc::Sleep(500);
      waited = true;
    }

    if (!pid) {
      const std::string id = str::GetWord(content, '\n'), day = str::GetWord(content, '\n');
      str::GetWord(content, '\n');
      // Of any day: a customer's backup that hangs must not hold up those of the next night.
      if (id == axo_proc::ToString(server) && content == ControlParams(args)) {
        AXO_LOG(logger, INFO, "Size control server is ready. Date: %s", date.c_str());
        return users;
      }
      AXO_LOG(logger, WARNING, "Other instanse of size control server is running. Date: %s", day.c_str());
      users.Close();
      axo_proc::Sleep(2000);
      continue;
    }

    // A server that has just ended took the lock's file away.
    users.Close();
    users = Backup2Lock(lock_file, false);
    content = pid.Read();
    const std::string mark = FailureMark(args);
    const bool told = str::StartsWith(content, mark);
    // A storage that is away can take minutes to say so: whoever has waited for another one's server knows it too.
    if (started || (waited && told))
      throw std::runtime_error(
          str::Append("Failed to start size control server", told ? content.substr(mark.size()) : "", ": "));
    started = true;
    StartServer(args, pid, pid_file, lock_file);
  }
}

}  // namespace

void CommandServer(int argc, char** argv, const axo_args::Result& args) {
  if (args.Has("rescan")) return Rescan(argc, argv, args);
  const ResHandle users = SizeControlServerStart(args);
  // Its end tells the caller that the server is ready.
  const ResHandle nowhere(open("/dev/null", O_WRONLY | O_CLOEXEC));
  dup2(nowhere, STDOUT_FILENO);

  axo_thread::SafeLock lock;
  backup2::Expect loop;
  loop.Add(ResHandle(STDIN_FILENO), POLLIN, std::make_shared<FinishOnClose>(lock), &FinishOnClose::operator());
  loop.Run(-1);
}

}  // namespace backup2_copy
