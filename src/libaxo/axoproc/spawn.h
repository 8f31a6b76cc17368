#pragma once
#include <libaxo/axoproc.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace axo_proc {

/// All that a new process needs. It is prepared before the process exists, because nothing can be prepared in it.
struct Program {
  static constexpr int DevNull = -1;
  static constexpr int Closed = -2;

  struct User {
    uid_t uid;
    gid_t gid;
    std::vector<gid_t> groups;
  };

  std::string path;
  std::vector<std::string> argv;
  std::vector<std::string> env;  // NAME=value
  int streams[3] = {DevNull, DevNull, DevNull};
  std::string dir;
  std::optional<User> user;
  std::optional<int> stack_limit;  // bytes; -1 is none
  bool keep_descriptors = false;
};

/// This process's environment, for a program that is to see the same.
std::vector<std::string> OwnEnvironment();

/// Where the caller's PATH finds a program. The name itself when it has a slash, or when it is found nowhere.
std::string FindProgram(const std::string& name);

/// Starts the program as a child. Costs the same for a small process and for one with gigabytes of memory. A child that
/// can't become the program ends with status 1, and the log tells why; that of a user, his standard error output.
/// Throws axo_err::System "fork".
Pid_t Spawn(const Program& program);

/// Starts a program as nobody's child, in a process group of its own and with nothing open. Of `program` only path,
/// arguments and environment count. False when it can't be started.
bool SpawnDetached(const Program& program);

}  // namespace axo_proc
