/*
 * Runs a child program, connects its standard streams to the caller and collects its exit status.
 * Setters only record wishes in Data; Start() turns them into a Program for Spawn(), called by
 * Run() or by the first use of a stream or result. Finish() then feeds the input, keeps the
 * output, watches the time and reaps the child. The field ended says that waitpid has given its
 * last answer, finished that nothing is left to wait for. Copies of an Execute share one Data, and
 * its destructor waits for a child that nobody has finished.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/pidfd.h>
#include <libaxo/axoprofiler.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <libaxo/axouser.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <exception>
#include <optional>

#include "pipes.h"
#include "spawn.h"
#include "tree.h"

using std::chrono::milliseconds;
using std::chrono::seconds;

namespace axo_proc {

namespace {

using Clock = std::chrono::steady_clock;

/// How long somebody else who holds a pipe, a daemon that the child has started for example, keeps us reading after the
/// child's end.
constexpr seconds kLateOutput{5};
// A child of another user that stands stopped for longer than this counts as late and is killed.
constexpr seconds kLongestHalt{10};
constexpr milliseconds kLook{500};  // how often a waiting thread looks whether it was told to stop

axo_log::Module logger("proc", "core");

Program::User FindUser(const std::string& name) {
  const gid_t gid = axo_user::Gid(name);
  return {axo_user::Uid(name), gid, axo_user::Groups(name, gid)};
}

}  // namespace

struct Execute::Data {
  Data(std::vector<std::string> arguments, int bits) : flags(bits), argv(std::move(arguments)) {
    axo_thread::SetStateC("execute");
  }
  ~Data();

  void Start(int more_flags);
  /// Reads what is left, waits for the end and collects the child.
  void Finish();
  /// Looks whether the child has ended.
  bool Collect();
  void SetStatus(int raw);
  void Kill();
  /// Whether the child's time is over; it is killed then.
  bool IsLate();
  /// Whether its user has halted the child. He must not hold up who waits for it.
  bool IsHalted();
  /// Asks the child and what it has started to end, and makes sure of the child.
  void Stop();

  StringVector Environment();
  std::string GetCommand() const;
  void AssertPrepared(std::source_location at = std::source_location::current()) const {
    if (pid) axo_err::Fault("Process already started", at);
  }

  int flags;
  StringVector argv;
  std::string user;
  std::string dir;
  int priority = 100;  // none
  StringMap env;
  bool whole_env = false;
  std::optional<ResHandle> redirected[3];  // an empty handle: closed
  std::optional<Clock::time_point> deadline;
  Clock::time_point last_look, last_seen_running;

  Pid_t pid = 0;
  Pipes pipes;
  int status = -1;
  // Set even when waitpid fails. From then on the number may belong to another process, so pid
  // must not be signalled any more.
  std::optional<Clock::time_point> ended;
  bool killed = false;
  bool finished = false;
  std::string text;
  const int exceptions = std::uncaught_exceptions();
};

// Blocks for as long as the child runs, unless Finish() or Stop() came before. Exceptions end
// here, because one that left a destructor would terminate the process.
Execute::Data::~Data() {
  axo_thread::NoFail finish;
  if (!pid) {
    AXO_LOG(logger, WARNING, "axo_proc::Execute class with command '%s' destroyed but not executed",
            GetCommand().c_str());
    return;
  }
  if (finished) return;
  try {
    // Undoing runs programs too: only an exception that came since the object was made cuts its child short.
    std::uncaught_exceptions() > exceptions ? Stop() : Finish();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "axo_proc::Execute('%s') exception on destroy: %s", GetCommand().c_str(), e.what());
  } catch (...) {
    // A fault of the program; it was logged where it was found.
  }
}

std::string Execute::Data::GetCommand() const {
  std::string command;
  for (const std::string& argument : argv) str::inpl::Append(command, Escape(argument), " ");
  return command;
}

// A child with a user or a whole environment of its own inherits nothing but PATH, and that only
// if it isn't given. Others inherit everything except LD_LIBRARY_PATH, which needs KeepLibraryPath
// or a SetEnv() of that name.
StringVector Execute::Data::Environment() {
  StringMap all = env;
  const bool inherits = !whole_env && user.empty();
  if (inherits) {
    axo_env::GetAllEnvs(all);
    if (!(flags & KeepLibraryPath) && !env.contains("LD_LIBRARY_PATH")) all.erase("LD_LIBRARY_PATH");
  }
  StringVector entries;
  for (const auto& [name, value] : all) entries.push_back(name + "=" + value);
  if (!inherits && !env.contains("PATH")) {
    const char* path = getenv("PATH");
    entries.push_back(std::string("PATH=") + (path ? path : "/bin:/usr/bin"));
  }
  return entries;
}

// Does nothing once there is a pid, so flags that come later open no pipe: Out() after a Run()
// without OutPipe fails its assertion. An empty argv starts nothing either, and the status stays
// -1.
void Execute::Data::Start(int more_flags) {
  if (pid || argv.empty()) return;
  axo_profiler::Task task("execute");
  flags |= more_flags;
  AXO_LOG(logger, TRACE, "%s m_flags = %X", "Run", flags);

  Program program;
  if (!user.empty()) program.user = FindUser(user);

  ResHandle ends[3];
  for (int i = 0; i < 3; ++i) {
    if (redirected[i]) ends[i] = *redirected[i];
  }
  if (flags & InPipe && !ends[0]) {
    AXO_DEBUG(logger, "Create input pipe");
    ends[0] = pipes.in.Open();
  }
  if (flags & OutPipe && !ends[1]) {
    AXO_DEBUG(logger, "Create output pipe");
    ends[1] = pipes.out.Open();
  }
  // Standard error gets whatever standard output got, be it a pipe or a redirected handle. A
  // usable handle from RedirectErrTo() goes first.
  if (!ends[2] && (flags & OutAndErr) == OutAndErr) {
    AXO_DEBUG(logger, "Merge streams");
    ends[2] = ends[1];
  } else if (!ends[2] && flags & ErrPipe) {
    AXO_DEBUG(logger, "Create error pipe");
    ends[2] = pipes.err.Open();
  }
  // A descriptor is passed on; an empty handle that was set on purpose closes the stream; a stream
  // that nobody mentioned gets /dev/null. An empty handle doesn't count against a pipe asked for
  // above.
  for (int i = 0; i < 3; ++i) {
    program.streams[i] = ends[i] ? ends[i].fd() : redirected[i] ? Program::Closed : Program::DevNull;
  }

  program.path = FindProgram(argv[0]);
  program.argv = argv;
  program.env = Environment();
  program.dir = dir;
  program.keep_descriptors = flags & KeepDescriptors;
  constexpr char kStackLimit[] = "STACK_RLIMIT=";
  // This entry is an order to Spawn() and no variable for the child: its number becomes the soft
  // and hard stack limit in bytes, and the entry is taken out.
  const auto limit = std::find_if(program.env.begin(), program.env.end(),
                                  [&](const std::string& entry) { return entry.starts_with(kStackLimit); });
  if (limit != program.env.end()) {
    program.stack_limit = static_cast<int>(str::Int(str::CRGetWord(*limit, '=')));
    program.env.erase(limit);
  }

  // A program that can't be run still gives a pid: the new process exits with a status other than
  // 0, and the caller learns it from Result(). Only a failed fork throws, and pid stays 0 then.
  pid = Spawn(program);
  last_seen_running = Clock::now();
  // Without a deadline or a user IsLate() has nothing to watch, so the default answer, false,
  // stays. The captured pointer holds because pipes is a member of this same object.
  if (deadline || !user.empty()) pipes.is_over = [this] { return IsLate(); };
  if (priority >= -20 && priority <= 19) setpriority(PRIO_PROCESS, static_cast<id_t>(pid), priority);
  for (auto& handle : redirected) handle.reset();
  AXO_LOG(logger, EXTINFO, "Run '%s' pid %d", GetCommand().c_str(), pid);
}

// A signal gives -1, the same as a child that has not ended yet. Exit code 3 arrives as raw 0x300
// and gives 3; a SIGKILL arrives as 9 and gives -1.
void Execute::Data::SetStatus(int raw) {
  status = WIFSIGNALED(raw) ? -1 : WEXITSTATUS(raw);
  ended = Clock::now();
  AXO_LOG(logger, EXTINFO, "Process %d finished with status %d", pid, status);
}

// Never blocks. On a failure ended is set before the throw, so the next call returns true instead
// of asking waitpid again.
bool Execute::Data::Collect() {
  if (ended) return true;
  int raw = 0;
  const Pid_t found = waitpid(pid, &raw, WNOHANG);
  if (!found || (found < 0 && errno == EINTR)) return false;
  if (found < 0) {
    const int error = errno;
    ended = Clock::now();
    throw axo_err::System("waitpid", error);
  }
  SetStatus(raw);
  return true;
}

void Execute::Data::Kill() {
  KillTree(pid);
  killed = true;
}

// Looks at most every 500 ms. After a gap of more than 2 s the count begins anew: a child seen
// stopped just before and just after a long pause of the caller may have run in between.
bool Execute::Data::IsHalted() {
  const auto now = Clock::now();
  if (user.empty() || ended || now < last_look + kLook) return false;
  // Who did something else in between doesn't know since when.
  if (now > last_look + 4 * kLook) last_seen_running = now;
  last_look = now;
  std::string state = axo_file::ReadE("/proc/" + ToString(pid) + "/stat");
  state = str::Trim(str::RGetWord(state, ')'));  // the name may hold anything
  // T is stopped by a signal, t by a tracer. An empty text has a null character at [0] and so
  // counts as running.
  if (state[0] != 'T' && state[0] != 't') last_seen_running = now;
  return now > last_seen_running + kLongestHalt;
}

// Collects before it kills: a child that has ended by itself is reaped and not signalled, but the
// answer is still true. After a kill it stays true, which ends the waiting of the streams.
bool Execute::Data::IsLate() {
  if (killed) return true;
  if (!IsHalted() && (!deadline || Clock::now() < *deadline)) return false;
  if (!killed && !Collect()) {
    AXO_LOG(logger, WARNING, "Process %d is killed: its time is over", pid);
    Kill();
  }
  return true;
}

// Sets finished first, so that an exception from here doesn't make the destructor try again. The
// last waitpid blocks until the child is reaped.
void Execute::Data::Stop() {
  axo_thread::NoFail finish;
  finished = true;
  pipes.in.Drop();
  if (ended) return;
  StopTree(pid, 3);
  AXO_LOG(logger, WARNING, "Process %d killed. waitpid still need", pid);
  int raw = 0;
  while (waitpid(pid, &raw, 0) < 0) {
    if (errno != EINTR) throw axo_err::System("waitpid", errno);
  }
  SetStatus(raw);
}

void Execute::Data::Finish() {
  if (finished || !pid) return;
  axo_profiler::Task task("execute");
  try {
    ResHandle pidfd;
    for (;;) {
      axo_thread::SetStateC("waitpid");
      // Closing the input once all is written lets a child that reads to the end of its input go
      // on. Until then each round writes what fits.
      if (pipes.in.IsOpen() && pipes.in.Push()) pipes.in.Drop();
      const auto now = Clock::now();
      const bool late = IsLate(), gone = Collect();
      if (gone && !pipes.out.IsOpen() && !pipes.err.IsOpen()) break;

      // Somebody else still holds an output. 32 rounds of at most 64 KB take up to 2 MB from each
      // pipe, so a writer without end can't keep this loop going.
      if (gone && (late || killed || now >= *ended + kLateOutput)) {
        // What is in the pipes by now is still the child's.
        for (int pieces = 32; pieces && pipes.Wait(-1, 0); --pieces) {
        }
        break;
      }
      if (!gone && !pidfd) pidfd = pidfd_open(pid, 0);
      // With 120.4 ms left it waits 121 ms; rounding down would wake it too early. After the
      // deadline the difference is negative, which poll takes as waiting without end, so kLook is
      // used again.
      const auto look = deadline && !late ? std::min<Clock::duration>(kLook, *deadline - now) : kLook;
      // The pidfd of an ended process stays readable and would make each poll return at once,
      // hence -1 after the end.
      pipes.Wait(gone ? -1 : pidfd.fd(), static_cast<int>(std::chrono::ceil<milliseconds>(look).count()),
                 pipes.in.IsOpen());
    }
  } catch (...) {
    if (!finished) Stop();
    throw;
  }
  finished = true;
  pipes.in.Drop();
  // Only what no stream has read yet, with the error output after the whole of the standard
  // output, not in the order of writing.
  text = pipes.out.TakeRest() + pipes.err.TakeRest();
  pipes.out.Drop();
  pipes.err.Drop();
}

Execute::Execute() = default;

Execute::Execute(const std::vector<std::string>& argv, int flags) : data_(std::make_shared<Data>(argv, flags)) {}

Execute::Execute(std::initializer_list<std::string> argv, int flags)
    : data_(std::make_shared<Data>(StringVector(argv), flags)) {}

// The shell interprets the whole command, so a part that must stand as it is has to go through
// Escape().
Execute::Execute(const std::string& command, int flags) : Execute({"/bin/sh", "-c", command}, flags) {}

Execute::Execute(const char** argv, int flags) : data_(std::make_shared<Data>(StringVector(), flags)) {
  for (; argv && *argv; ++argv) data_->argv.emplace_back(*argv);
}

// The pid must be a child of this process, as waitpid collects no other. Since it is set, Start()
// does nothing and only the output can be read.
Execute Execute::Adopt(Pid_t pid, const ResHandle& output) {
  Execute child(StringVector(), OutPipe);
  child.data_->pipes.out.Adopt(output);
  child.data_->pid = pid;
  return child;
}

Execute::Data& Execute::Get() const {
  axo_err::Assert(data_ != nullptr, "Empty process handle");
  return *data_;
}

// Counts from this call and not from the start. SetTimeout(5) at 10.7 gives 10 + 5 + 1 = 16, that
// is 5.3 s: more than asked for, by one second at most.
Execute& Execute::SetTimeout(int time) {
  Get().AssertPrepared();
  // Whole seconds, of which the current one does not count.
  Get().deadline = std::chrono::floor<seconds>(Clock::now()) + seconds(time) + seconds(1);
  return *this;
}

Execute& Execute::SetDir(const std::string& dir) {
  Get().AssertPrepared();
  axo_err::Assert(Get().dir.empty(), "SetDir second call");
  Get().dir = dir;
  return *this;
}

Execute& Execute::SetUser(const std::string& user) {
  Get().AssertPrepared();
  axo_err::Assert(Get().user.empty(), "SetUser second call");
  Get().user = user;
  return *this;
}

Execute& Execute::SetPriority(int nice) {
  Get().priority = nice;
  return *this;
}

Execute& Execute::SetEnv(const std::string& name, const std::string& value) {
  Get().AssertPrepared();
  axo_err::Assert(!Get().whole_env, "SetEnv second call");
  Get().env[name] = value;
  return *this;
}

// Even an empty map counts as the whole environment and stops the inheriting.
Execute& Execute::SetEnv(const std::map<std::string, std::string>& environment) {
  Get().AssertPrepared();
  axo_err::Assert(!Get().whole_env, "SetEnv second call");
  axo_err::Assert(Get().env.empty(), "Some env was already set");
  Get().env = environment;
  Get().whole_env = true;
  return *this;
}

Execute& Execute::RedirectInTo(const ResHandle& handle) {
  Get().AssertPrepared();
  Get().redirected[0] = handle;
  return *this;
}

Execute& Execute::RedirectOutTo(const ResHandle& handle) {
  Get().AssertPrepared();
  Get().redirected[1] = handle;
  return *this;
}

Execute& Execute::RedirectErrTo(const ResHandle& handle) {
  Get().AssertPrepared();
  Get().redirected[2] = handle;
  return *this;
}

Execute& Execute::Run() {
  Get().Start(0);
  return *this;
}

std::ostream& Execute::In() {
  Data& data = Get();
  data.Start(InPipe);
  axo_err::Assert(data.pipes.in.made, "Input stream not available");
  return data.pipes.in.stream;
}

std::istream& Execute::Out() {
  Data& data = Get();
  data.Start(OutPipe);
  axo_err::Assert(data.pipes.out.made, "Output stream not available");
  return data.pipes.out.stream;
}

// With merged streams there is no error pipe, and both kinds of output come from the stream of
// Out().
std::istream& Execute::Err() {
  Data& data = Get();
  data.Start(ErrPipe);
  if (data.pipes.err.made) return data.pipes.err.stream;
  axo_err::Assert((data.flags & OutAndErr) == OutAndErr && data.pipes.out.made, "Error stream not available");
  return data.pipes.out.stream;
}

// Waits until the child has taken what was written; its output is kept meanwhile.
void Execute::CloseIn() {
  axo_err::Assert(Get().pid, "Process is not started yet");
  Get().pipes.in.Close();
}

void Execute::CloseOut() {
  axo_err::Assert(Get().pid, "Process is not started yet");
  Get().pipes.out.Drop();
}

void Execute::CloseErr() {
  axo_err::Assert(Get().pid, "Process is not started yet");
  (Get().pipes.err.made ? Get().pipes.err : Get().pipes.out).Drop();
}

Pid_t Execute::Pid() {
  axo_err::Assert(Get().pid, "Proccess not started yet");
  return Get().pid;
}

bool Execute::IsAlive() const {
  if (!data_ || !data_->pid || data_->ended) return false;
  try {
    data_->IsLate();  // who only asks, and never waits, has it killed in time too
    return !data_->Collect();
  } catch (const axo_err::System&) {
    return false;  // somebody else has collected it
  }
}

int Execute::Result() {
  Get().Start(0);
  Get().Finish();
  return Get().status;
}

// Asks for the output only if the flags name no pipe at all. A second call returns the same text.
std::string Execute::Str() {
  Data& data = Get();
  data.Start(data.flags & (OutPipe | ErrPipe) ? 0 : OutPipe);
  data.Finish();
  axo_thread::SetStateC("exec");
  return data.text;
}

// Since killed is set, Finish() doesn't wait the 5 s for others who hold the pipes.
void Execute::Terminate() {
  if (!IsAlive()) return;
  AXO_LOG(logger, EXTINFO, "Terminate process pid %d", data_->pid);
  data_->Kill();
  data_->Finish();
}

std::string Escape(const std::string& text) {
  std::string word;
  for (const char c : text) {
    if (c == '\n') {
      word += "'\n'";  // a backslash would make it vanish
      continue;
    }
    if (std::string_view("[]{}()'&;|$\"\\ <>?*`\t#~").find(c) != std::string_view::npos) word += '\\';
    word += c;
  }
  return word;
}

// The shell has to expand the result, so it must not go through Escape(), which would put a
// backslash before the $.
std::string DecorateEnvParam(const std::string& name) {
  return "$" + name;
}

// The temporary object dies at the end of the statement, and its destructor waits for the command.
void Reboot() {
  Execute(axo_file::GetFullPath("reboot"), 0).Run();
}

}  // namespace axo_proc
