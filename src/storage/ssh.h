#pragma once
#include <libaxo/axoproc.h>

#include <string>
#include <vector>

namespace backup2 {

/// "ssh" with the options that all calls have; the words that follow begin with the host. Nobody is asked for anything,
/// and a server that falls silent ends the call.
std::vector<std::string> SshCommand(const std::string& port, const std::string& key);

/// Runs commands in the panel's folder on another server. One that can't be reached is tried again, unless the command
/// has a redirected stream: what went through that can't be had twice.
class Ssh {
 public:
  /// `key` is the file of a private key.
  Ssh(const std::string& host, const std::string& port, const std::string& key);

  /// Prepares a command, or a shell that reads its commands from standard input. The flags are those of
  /// axo_proc::Execute.
  Ssh& Execute(const std::string& command, int flags);
  Ssh& Execute(int flags);
  /// Before the command starts.
  Ssh& RedirectInTo(const ResHandle& handle);
  Ssh& RedirectOutTo(const ResHandle& handle);

  /// Gives the command all of its input. An empty text does nothing.
  axo_proc::Execute& In(const std::string& text);
  axo_proc::Execute& GetExecute() { return process_; }

  /// These wait for the end: all output, and the exit status; 255 when the server can't be reached.
  std::string Str();
  int Result();

 private:
  void Prepare();
  void MakeAttempts(bool output);

  std::vector<std::string> argv_;  // the last one is the command
  axo_proc::Execute process_;
  int flags_ = 0;
  std::string input_;
  bool redirected_ = false;
};

}  // namespace backup2
