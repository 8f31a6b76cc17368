#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axoproc/pidfd.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <stdexcept>

#include "tree.h"

namespace axo_proc {

namespace {

std::string ProcPath(Pid_t pid, const char* file) {
  return "/proc/" + ToString(pid) + "/" + file;
}

/// Calls `look` with the pid of every process until it answers false.
template <class Look>
void EachProcess(Look look) {
  for (axo_file::Dir dir("/proc"); dir.Read();) {
    const std::string name = dir.name();
    if (name[0] >= '1' && name[0] <= '9' && !look(FromString(name))) return;
  }
}

ResHandle& WithFlags(ResHandle& end, int flags) {
  if (flags) {
    const int fd = end;
    fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | flags);
  }
  return end;
}

ResHandle HandOver(ResHandle& end, int flags) {
  ResHandle result = WithFlags(end, flags);
  end.Close();
  return result;
}

}  // namespace

Pipe::Pipe() {
  int ends[2];
  if (pipe(ends)) throw std::runtime_error("Failed to open pipe");
  read_ = ends[0];
  write_ = ends[1];
}

ResHandle& Pipe::read_side(int flags) {
  return WithFlags(read_, flags);
}

ResHandle& Pipe::write_side(int flags) {
  return WithFlags(write_, flags);
}

ResHandle Pipe::move_read_side(int flags) {
  return HandOver(read_, flags);
}

ResHandle Pipe::move_write_side(int flags) {
  return HandOver(write_, flags);
}

Pid_t Id() {
  return getpid();
}

void Sleep(unsigned long milliseconds) {
  // In pieces, because a thread that is told to stop notices it only between them.
  constexpr unsigned long kPiece = 500;
  do {
    axo_thread::SetStateC("sleep");
    const unsigned long piece = std::min(milliseconds, kPiece);
    const timespec time{static_cast<time_t>(piece / 1000), static_cast<long>(piece % 1000 * 1000000)};
    if (nanosleep(&time, nullptr)) return;
    milliseconds -= piece;
  } while (milliseconds);
}

bool Exists(const Pid_t& pid) {
  axo_thread::SetStateC("exists");
  if (pid <= 0) return false;
  const Stat stat = ReadStat(pid);
  return stat.state && stat.state != 'Z';
}

bool Exists(const std::string& name) {
  std::vector<Pid_t> pids;
  return List(name, pids, false);
}

void Kill(const Pid_t& pid, int timeout) {
  axo_err::Assert(timeout >= 1, "Invalid kill timeout");
  // 0 and negative numbers would reach whole groups, the caller's own among them.
  if (pid <= 0) return;
  const ResHandle pidfd = pidfd_open(pid, 0);
  const auto send = [&](int signal) { pidfd ? pidfd_send_signal(pidfd, signal, nullptr, 0) : kill(pid, signal); };
  send(SIGTERM);
  try {
    for (int tries = timeout * 10; tries; --tries) {
      if (!Exists(pid)) return;
      WaitForEnd(pidfd.fd(), 100);
    }
  } catch (const axo_thread::Aborted&) {
    send(SIGKILL);
    throw;
  }
  send(SIGKILL);
}

int Kill(const std::string& name) {
  std::vector<Pid_t> pids;
  List(name, pids, true);
  for (const Pid_t pid : pids) Kill(pid, 3);
  return static_cast<int>(pids.size());
}

bool List(const std::string& name, std::vector<Pid_t>& pids, bool all) {
  axo_thread::SetStateC("proc.list");
  pids.clear();
  EachProcess([&](Pid_t pid) {
    if (axo_file::ReadE(ProcPath(pid, "comm")) == name + "\n") pids.push_back(pid);
    return all || pids.empty();
  });
  return !pids.empty();
}

std::string ToString(const Pid_t& pid) {
  return str::Str(pid);
}

Pid_t FromString(const std::string& text) {
  return static_cast<Pid_t>(str::Int(text));
}

axo_date::DateTime GetBootTime() {
  static const axo_date::DateTime boot = [] {
    std::string stat = axo_file::ReadE("/proc/stat");
    while (!stat.empty()) {
      std::string line = str::GetWord(stat, '\n');
      if (str::GetWord(line) == "btime") return axo_date::DateTime(static_cast<time_t>(str::Int64(line)));
    }
    return axo_date::DateTime();
  }();
  return boot;
}

void CloseFiles(const std::set<int>& keep) {
  unsigned from = 0;
  const auto close_up_to = [&from](unsigned last) {
    if (from > last || !close_range(from, last, 0)) return;
    // An old kernel.
    for (unsigned fd = from; fd <= std::min<unsigned>(last, getdtablesize()); ++fd) close(static_cast<int>(fd));
  };
  for (const int fd : keep) {
    if (fd > 0) close_up_to(static_cast<unsigned>(fd) - 1);
    from = static_cast<unsigned>(fd + 1);
  }
  close_up_to(std::numeric_limits<unsigned>::max());
}

SingleInstance::SingleInstance(const std::string& name)
    : path_(PidFile(name)), lock_(std::make_unique<axo_file::Lock>()) {
  if (!lock_->TryLock(path_, true)) throw axo_err::Exists("proc", name);
  lock_->Write(ToString(Id()));
}

SingleInstance::~SingleInstance() {
  unlink(path_.c_str());
}

std::string SingleInstance::PidFile(const std::string& name) {
  return axo_file::ConcatPath("var", name + ".pid");
}

}  // namespace axo_proc

std::string GetArgPath(const std::string& path) {
  if (path.empty() || path[0] == '/') return path;
  const std::string caller = axo_env::GetEnv("ORIGWD");
  if (caller.empty()) throw axo_err::Error("bad_work_dir");
  return axo_file::ConcatPath(caller, path);
}
