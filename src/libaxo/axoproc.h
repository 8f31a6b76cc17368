#pragma once
#include <libaxo/reshandle.h>

#include <initializer_list>
#include <iosfwd>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace axo_date {
class DateTime;
}
namespace axo_file {
class Lock;
}

/// Other programs: running them, finding them, stopping them.
namespace axo_proc {

using Pid_t = int;

/// A child process. Copies are handles on the same child. When the last one goes, the child is waited for; while an
/// exception is passing through, it is stopped instead. No child outlives its handle unnoticed.
///
///   std::string version = axo_proc::Execute({"nginx", "-v"}, axo_proc::Execute::OutAndErr).Str();
///
/// The program gets only the three standard streams, /dev/null where nothing else was asked for, and the caller's
/// environment without LD_LIBRARY_PATH. A program that cannot be started looks like one that ended with status 1.
/// A thread that is told to stop while it waits kills the child and passes the abort on.
class Execute {
 public:
  enum Flags : int {
    InPipe = 1,
    OutPipe = 2,
    ErrPipe = 4,
    MergeErr = 128,  // with both output pipes: errors go into the output, in the order in which they were written
    KeepLibraryPath = 256,   // the child sees the caller's LD_LIBRARY_PATH
    KeepDescriptors = 1024,  // the child inherits every open descriptor
    OutAndErr = OutPipe | ErrPipe | MergeErr,
  };

  Execute();
  /// The first element names the program. Without a slash it is looked for in the caller's PATH.
  Execute(const std::vector<std::string>& argv, int flags);
  Execute(std::initializer_list<std::string> argv, int flags);
  Execute(const char** argv, int flags);
  /// A line for /bin/sh: outside values in it must have gone through Escape, or travel by SetEnv.
  Execute(const std::string& command, int flags);
  /// A child that this process has already, and the end of a pipe with its output.
  static Execute Adopt(Pid_t pid, const ResHandle& output);

  // Before the start only; a later call is an assertion.

  /// The child is killed this many seconds from now, and so ends whoever keeps its output open.
  Execute& SetTimeout(int seconds);
  Execute& SetDir(const std::string& dir);
  /// He can read the child's environment, and ours may hold passwords: it gets PATH and what SetEnv gives it.
  Execute& SetUser(const std::string& user);
  Execute& SetPriority(int nice);
  Execute& SetEnv(const std::string& name, const std::string& value);
  /// The child's whole environment; the caller's PATH is added when it names none.
  Execute& SetEnv(const std::map<std::string, std::string>& environment);
  /// The child's stream is this descriptor; with an empty handle it is closed.
  Execute& RedirectInTo(const ResHandle& handle);
  Execute& RedirectOutTo(const ResHandle& handle);
  Execute& RedirectErrTo(const ResHandle& handle);

  /// Starts the child unless it was started. Throws axo_user::Fail for a missing user, axo_err::System when there is no
  /// room for a pipe or a process.
  Execute& Run();

  /// Streams to and from the child. They start it with that pipe if it was not started.
  std::ostream& In();
  std::istream& Out();
  std::istream& Err();
  /// Closes this side's end; after CloseIn the child reads to the end of its input.
  void CloseIn();
  void CloseOut();
  void CloseErr();

  Pid_t Pid();
  /// Never waits.
  bool IsAlive() const;
  /// Waits for the end: the exit code, or -1 when a signal ended the child.
  int Result();
  /// Waits for the end: all that was left to read of the output, then of the errors. A failed program is no error here.
  std::string Str();
  /// Kills a running child and collects it.
  void Terminate();

 private:
  struct Data;
  Data& Get() const;

  std::shared_ptr<Data> data_;
};

/// One word of a shell line that reads back as exactly this text.
std::string Escape(const std::string& text);

/// A reference to an environment variable in a shell line. It stands in double quotes there: "$NAME".
std::string DecorateEnvParam(const std::string& name);

/// Restarts the machine.
void Reboot();

/// An anonymous pipe; both ends block and are inherited by children.
class Pipe {
 public:
  /// Throws std::runtime_error when there is no room for one.
  Pipe();

  /// Flags such as O_NONBLOCK are added to the end's own.
  ResHandle& read_side(int flags = 0);
  ResHandle& write_side(int flags = 0);
  /// Hands the end over: the pipe's own handle is empty then.
  ResHandle move_read_side(int flags = 0);
  ResHandle move_write_side(int flags = 0);

 private:
  ResHandle read_;
  ResHandle write_;
};

Pid_t Id();

/// A signal cuts it short. A thread that is told to stop stops here, as in every function below that looks at
/// processes.
void Sleep(unsigned long milliseconds);

/// Whether the process runs; one that has ended and only waits to be collected doesn't.
bool Exists(const Pid_t& pid);
bool Exists(const std::string& name);

/// Asks the process to end and kills it when it still lives after so many seconds (at least 1). It does not collect a
/// child of the caller.
void Kill(const Pid_t& pid, int timeout);
/// The same for every process of that name, 3 seconds each; returns how many there were.
int Kill(const std::string& name);

/// Finds the processes with that name (as the system knows it, which is at most 15 characters): all, or the first.
bool List(const std::string& name, std::vector<Pid_t>& pids, bool all);

std::string ToString(const Pid_t& pid);
Pid_t FromString(const std::string& text);

/// When the machine was started.
axo_date::DateTime GetBootTime();

/// Closes every other descriptor of this process.
void CloseFiles(const std::set<int>& keep);

/// Makes a program the only one of its name in this installation: its pid stands in var/NAME.pid, locked, as long as
/// the object lives. Throws axo_err::Exists when another one runs.
class SingleInstance {
 public:
  explicit SingleInstance(const std::string& name);
  ~SingleInstance();
  SingleInstance(const SingleInstance&) = delete;
  SingleInstance& operator=(const SingleInstance&) = delete;

  static std::string PidFile(const std::string& name);

 private:
  std::string path_;
  std::unique_ptr<axo_file::Lock> lock_;
};

}  // namespace axo_proc

/// A path as the user of a command-line tool meant it: relative to the folder in which he called the tool.
std::string GetArgPath(const std::string& path);
