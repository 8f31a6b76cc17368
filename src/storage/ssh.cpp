/*
 * Runs a command on another server through an ssh child process, and starts it over when the
 * connection fails. The constructor builds the argument list once; Execute fills its last word and
 * prepares a process, so it goes before the redirections and In. Str and Result wait for the end,
 * through MakeAttempts, which prepares the process again and gives it the kept input once more.
 */
#include <libaxo/axolog.h>
#include <storage/ssh.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr int Attempts = 3;
constexpr int Pause = 2;  // seconds

}  // namespace

std::vector<std::string> SshCommand(const std::string& port, const std::string& key) {
  return {"ssh", "-q",
          "-o",  "StrictHostKeyChecking=accept-new",
          "-o",  "BatchMode=yes",
          "-o",  "ConnectTimeout=60",
          "-o",  "ServerAliveInterval=60",
          "-o",  "ServerAliveCountMax=10",
          "-p",  port,
          "-i",  key};
}

Ssh::Ssh(const std::string& host, const std::string& port, const std::string& key) : argv_(SshCommand(port, key)) {
  argv_.push_back(host);
  // The empty last word holds the place that Execute overwrites, so that one object can run
  // several commands in turn.
  argv_.emplace_back();
}

Ssh& Ssh::Execute(const std::string& command, int flags) {
  argv_.back() = "cd /usr/local/axo5; " + command;  // the other server's folder, whatever ours is
  flags_ = flags;
  input_.clear();
  redirected_ = false;
  Prepare();
  return *this;
}

Ssh& Ssh::Execute(int flags) {
  return Execute("/bin/sh", flags);
}

Ssh& Ssh::RedirectInTo(const ResHandle& handle) {
  process_.RedirectInTo(handle);
  redirected_ = true;
  return *this;
}

Ssh& Ssh::RedirectOutTo(const ResHandle& handle) {
  process_.RedirectOutTo(handle);
  redirected_ = true;
  return *this;
}

axo_proc::Execute& Ssh::In(const std::string& text) {
  if (!text.empty()) {
    input_ = text;
    process_.In() << text;
    process_.CloseIn();
  }
  return process_;
}

std::string Ssh::Str() {
  MakeAttempts(true);
  return process_.Str();
}

int Ssh::Result() {
  MakeAttempts(false);
  return process_.Result();
}

void Ssh::Prepare() {
  process_ = axo_proc::Execute(argv_, flags_);
}

void Ssh::MakeAttempts(bool output) {
  for (int attempt = 1; attempt <= Attempts; ++attempt) {
    if (output) process_.Str();
    // ssh itself ends with 255 when it can't connect; another status is the command's own and is
    // final. After the third failure a process is prepared once more, and the caller's Str or
    // Result runs that one.
    if (process_.Result() != 255 || redirected_) return;
    AXO_LOG(logger, WARNING, "SSH connection failed. Attempt: %d of %d", attempt, Attempts);
    AXO_LOG(logger, EXTINFO, "Wait %d seconds before next attempt", Pause);
    axo_proc::Sleep(Pause * 1000);
    Prepare();
    In(std::string(input_));  // a shell without its commands would end well
  }
}

}  // namespace backup2
