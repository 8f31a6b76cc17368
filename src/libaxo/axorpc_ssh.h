#pragma once
#include <libaxo/axorpc.h>

namespace axo_rpc {

/// The connection could not be made, or the server refused the user.
class ConnectErr : public Fail {
 public:
  explicit ConnectErr(const std::string& value, const std::string& detail = {});
};

/// Something went wrong in a connection, or there is none.
class InternalErr : public Fail {
 public:
  explicit InternalErr(const std::string& value);
};

/// What to do with a server whose key is not the one in the file of known hosts.
enum HostKeyAction {
  HostKeyNoCheck = 1,
  HostKeyStrict = 2,        // refuse it
  HostKeyAddNew = 4,        // note down a server that is new, refuse one with another key than before
  HostKeyAddOrReplace = 8,  // note down both
  HostKeyNoPort = 16,       // added to one of the others: note hosts without their port
};

/// Runs commands on another machine, one after the other:
///
///   axo_rpc::SSHkey ssh(host, "root", "etc/ssh_id_rsa", "", 22);
///   const auto text = ssh.Execute("cat /etc/passwd").Str();
///   if (ssh.Result() != 0) ...
///
/// The first command connects. Copies share the connection and the running command; the last one ends both.
class SSH {
 public:
  static constexpr int TimedOut = -100501;  // as a result

  SSH(const std::string& host, const std::string& user, int port);
  virtual ~SSH();

  /// Seconds to wait for each sign of life, 300 at first; 0 waits for ever.
  void SetTimeout(int seconds);
  /// Seconds for all that is done from now on, signs of life or not. For servers of strangers.
  void SetDeadline(int seconds);
  /// Bytes of input that are sent at once, from the next command on.
  void SetBufferSize(size_t bytes);
  /// From the next connection on the server's key is checked before anything secret is sent. The file is one of
  /// OpenSSH's.
  void EnableVerifyHostKey(const std::string& file, HostKeyAction action);

  void Connect();
  /// Ends a running command first.
  void Disconnect();

  /// Starts a command, once the running one has ended.
  SSH& Execute(const std::string& command);
  /// Its input and output, until the next one starts. What it says on standard error is dropped.
  std::ostream& In();
  std::istream& Out();
  /// Ends its input, and waits until it has closed its output.
  void CloseIn();
  /// What is left of its output. One of more bytes ends the connection and throws InternalErr.
  std::string Str(size_t most = 16 << 20);
  /// Waits for its end and returns its exit status: -1 before the first command, TimedOut when the server fell silent,
  /// 255 when there is none because a signal killed it or the connection broke.
  int Result();

  struct Implementation;

 protected:
  std::shared_ptr<Implementation> impl_;
};

/// Logs in with a password.
class SSHpass : public SSH {
 public:
  SSHpass(const std::string& host, const std::string& user, const std::string& password, int port);
};

/// Logs in with a private key. A missing public key is made beside it.
class SSHkey : public SSH {
 public:
  SSHkey(const std::string& host, const std::string& user, const std::string& key, const std::string& passphrase,
         int port);
};

}  // namespace axo_rpc
