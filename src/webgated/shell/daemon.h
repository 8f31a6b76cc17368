#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>

#include <map>

#include "../relay.h"

/// The program that serves the terminals of one session of the panel, on this server or on another node.
///
/// The panel allows them by a descriptor, the file shell/MANAGER.SESSION.KEY, and takes that away when the session
/// ends. It is either the script that runs in each terminal, or the line "USER GROUP HOST:PORT IDENTITY" and then the
/// script for that node. The script prints something, and then waits for the password.
class ShellDaemon {
 public:
  /// Types the password into one terminal, a character with each request.
  class Session {
   public:
    enum State { Typing, Done, Failed };

    /// `prefix` is the body of a request that names the terminal.
    Session(ShellDaemon& daemon, std::string prefix);
    void GetEvents(Events& events) const;
    void Process(const Events& events);

    State state = Typing;

   private:
    void SendPassword();

    ShellDaemon& daemon_;
    const std::string prefix_;
    Link link_;
    std::string request_;
    size_t next_ = 0;
  };

  /// Starts it. Throws HttpError.
  ShellDaemon(const std::string& script, const std::string& password);
  /// Ends it with its terminals. The descriptor goes too, unless it was written anew.
  ~ShellDaemon();
  ShellDaemon(const ShellDaemon&) = delete;

  void Touch() { expire = Events::SameTime(60000); }
  /// Whether the descriptor is still the one from which it was started.
  bool IsAllowed() const;
  void Stop();

  axo_proc::Execute process;
  long long expire = 0;
  const std::string script;
  axo_net::SockAddr address{"127.0.0.1", 0};
  std::map<std::string, Session> sessions;  // by the terminal's id
  const std::string password;
  StringVector remote_command;  // a shell on the node
  long long next_sign_of_life = 0;

 private:
  void StartHere();
  void StartOnNode(std::string descriptor);
  void Start(const StringVector& command, const std::string& input);
  /// Where it listens, for the log.
  std::string Place() const;

  /// A second name of the descriptor. The first holds the session's id, and command lines are read by everybody.
  const std::string alias_;
  const axo_file::Info file_;
  std::string socket_;  // of a daemon on this server, which only root can reach
  bool running_ = false;
};
