#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_ssh.h>
#include <libssh/callbacks.h>
#include <libssh/libssh.h>

#include <chrono>
#include <functional>
#include <istream>
#include <optional>
#include <ostream>

namespace axo_rpc {

extern axo_log::Module ssh_logger;

struct SSH::Implementation {
  Implementation(const std::string& host, const std::string& user, int port);
  ~Implementation();

  // Connecting. What fails leaves no connection.
  void Connect();
  void Close() noexcept;
  std::string Error() const;

  /// Waits until the other side has said something, or can be told more. False when the time is over; from then on at
  /// once, until the next command.
  bool Wait();
  /// Repeats a call of the library until it doesn't ask for that any more. -1, the library's error, also when the time
  /// is over.
  int Repeat(int again, const std::function<int()>& call);

  // The running command.
  void Start(const std::string& command);
  int Result();
  void Listen();
  void CloseIn();
  /// No more of its output will come.
  bool IsOver() const { return !channel || ssh_channel_is_eof(channel.get()) || ssh_channel_is_closed(channel.get()); }
  void Write(const char* from, size_t size);

  const std::string host, user;
  const int port;
  std::function<void()> login;  // throws when the server refuses the user
  std::string known_hosts;
  int host_key_action = HostKeyNoCheck;
  int timeout = 300;
  std::optional<std::chrono::steady_clock::time_point> deadline;
  size_t buffer_size = 65536;

  std::string id;  // of a command, in the log
  Owner<ssh_session_struct, ssh_free> session;
  Owner<ssh_event_struct, ssh_event_free> event;  // takes in what the server sends while a command runs
  Owner<ssh_channel_struct, ssh_channel_free> channel;
  ssh_channel_callbacks_struct callbacks{};
  std::unique_ptr<std::streambuf> in_buffer, out_buffer;
  std::ostream in{nullptr};
  std::istream out{nullptr};
  std::string output;   // has come and was not read yet
  bool wanted = false;  // the output
  bool idle = true;
  bool timed_out = false;
  int reported = -1;  // by the server
  int status = -1;
};

std::string NewId();

/// The key types that a file knows of a host come first, so that the server shows a key that can be compared.
std::string HostKeyTypes(const SSH::Implementation& ssh);
/// Throws Fail("hostkey") unless the server is known, or may become so.
void VerifyHostKey(const SSH::Implementation& ssh);

}  // namespace axo_rpc
