// The front server as a process. The master holds the lock of its pid file. When it has enough connections, it starts
// workers for more; when it is told to restart, it starts the next master. The sockets on which they listen go from one
// process to the other and are never closed meanwhile.
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <launcher/tvomain.h>
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <set>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "child.h"
#include "config.h"
#include "crowd.h"
#include "http.h"
#include "pages.h"
#include "port.h"

namespace {

axo_log::Module logger("main", "core");

const std::string kPidFile = "var/webgated.pid";
constexpr char kSettings[] = "SETTINGS";         // names the descriptor of the text that tells where to listen
constexpr char kOptions[] = "WEBGATED_OPTIONS";  // what the master's command line says for all bindings
constexpr int kWorkerLife = 600000;
constexpr size_t kMostWorkers = 4;
constexpr int kCountAgain = 20;
constexpr int kTryAgain = 1000;

// ---- Signals

std::atomic<unsigned> caught{0};  // a bit for each
int wake = -1;

// Everything else is done in the loop.
void SigHandler(int signal) {
  const int error = errno;
  caught |= 1u << signal;
  const std::uint64_t one = 1;
  [[maybe_unused]] const auto written = write(wake, &one, sizeof(one));
  errno = error;
}

void CatchSignals() {
  if (wake < 0) wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  struct sigaction action {};
  action.sa_handler = SigHandler;
  sigaction(SIGUSR1, &action, nullptr);
  // The second one ends the process at once.
  action.sa_flags = static_cast<int>(SA_RESETHAND);
  for (const int signal : {SIGHUP, SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
  action = {};
  action.sa_handler = SIG_IGN;
  sigaction(SIGPIPE, &action, nullptr);
}

// ---- The running master, seen from the command line

/// Its pid file's text; empty when none runs.
std::string RunningMaster() {
  const ResHandle file(open(kPidFile.c_str(), O_RDWR | O_CLOEXEC));
  if (!file || !flock(file, LOCK_EX | LOCK_NB)) return {};
  return axo_file::ReadE(kPidFile);
}

/// Signals the running master and waits until it has gone; after a restart, until the next one is there.
void Signal(int signal) {
  const std::string old = RunningMaster();
  const pid_t pid = static_cast<pid_t>(str::Int(old));
  if (pid <= 0 || kill(pid, signal)) return;
  for (int reading = 0; reading < 100; ++reading) {
    const std::string now = axo_file::ReadE(kPidFile);
    if (now != old && (signal != SIGHUP || (!now.empty() && RunningMaster() == now))) return;
    axo_proc::Sleep(50);
  }
}

void Restart() {
  Signal(SIGHUP);
}

/// Ends the front servers of this installation at once, with all who are connected: the master, workers, and those that
/// only serve on. One may be left out.
void DropAll(axo_proc::Pid_t spared = 0) {
  std::vector<axo_proc::Pid_t> all;
  axo_proc::List("webgated", all, true);
  std::erase_if(all, [spared](axo_proc::Pid_t pid) {
    std::error_code gone;
    return pid == axo_proc::Id() || pid == spared ||
           !std::filesystem::equivalent("/proc/" + std::to_string(pid) + "/cwd", ".", gone);
  });
  for (const auto pid : all) kill(pid, SIGKILL);
  for (const auto pid : all)  // their lock and their sockets are free then
    for (int looking = 0; looking < 100 && axo_proc::Exists(pid); ++looking) axo_proc::Sleep(50);
}

/// The next master takes the sockets over, so that the door stays open whatever the new settings are. A master that
/// doesn't react goes too.
void HardRestart() {
  const std::string old = RunningMaster();
  Restart();
  const std::string now = RunningMaster();
  DropAll(now == old ? 0 : static_cast<axo_proc::Pid_t>(str::Int(now)));
}

/// Starts the next master, which is nobody's child. It inherits our descriptors and our arguments. False when there is
/// no way to run it.
bool StartMaster(int fd, char** argv) {
  axo_env::SetEnv(kSettings, std::to_string(fd));
  const pid_t pid = fork();
  if (!pid) {
    setpgid(0, 0);
    std::string program = "sbin/webgated";
    argv[0] = program.data();
    // The next process writes it into our memory, and we go on when it has become the master.
    volatile bool failed = false;
    const pid_t master = vfork();
    if (!master) {
      execv(argv[0], argv);
      failed = true;
      _exit(1);
    }
    _exit(failed || master < 0);
  }
  axo_env::DropEnv(kSettings);
  int status = 1;
  while (pid > 0 && waitpid(pid, &status, 0) < 0 && errno == EINTR) {
  }
  if (!status) AXO_LOG(logger, INFO, "%s", "Start new master process");
  return !status;
}

// ---- The server

class Server {
 public:
  Server(int argc, char** argv) : argc_(argc), argv_(argv) {}

  /// Finds out where to listen, and becomes a process of its own.
  enum Role { Serve, Done, Busy };
  Role Prepare() { return getenv(kSettings) ? Inherit() : FirstStart(); }
  void Run();

 private:
  Role FirstStart();
  Role Inherit();
  void Adopt(bool worker);
  Main Listen();
  void BecomeMaster();

  int Load();
  void HandleSignals();
  void MakeRoom(int load);
  void DecideListening(Main& main, Events& events, int load);
  void StartWorker(Main& main);
  bool StartNext(Main& main);
  void StopListening(Main& main);
  void SetTitle(const char* word);

  bool IsMaster() const { return bool(lock_); }

  const int argc_;
  char** const argv_;
  axo_file::Lock lock_;
  StringMap options_;
  BindingList bindings_;
  BindingList before_;   // where the last process listened
  std::string trouble_;  // found before there was a log

  Children children_;
  bool restart_ = false;
  bool listen_stopped_ = false;
  long long too_old_ = 0;      // a worker's last moment of accepting
  long long next_worker_ = 0;  // when the master may try again to start one
  int load_ = 0;
  long long counted_ = 0;
  long long room_made_ = 0;  // for the count of that time
};

Server::Role Server::FirstStart() {
  ParseArgs(argc_, argv_, options_, bindings_);
  const bool hard = options_.contains("forse");
  if (options_.contains("kill")) {
    hard ? DropAll() : Signal(SIGTERM);
    return Done;
  }
  if (bindings_.empty() && axo_file::Exists(kConfigFile)) {
    std::istringstream text(axo_file::Read(kConfigFile));
    ParseConfig(options_, text, bindings_, "listen");
  }
  if (bindings_.empty()) GetDefaults(options_, bindings_);
  std::cout << bindings_;
  if (hard) {
    HardRestart();
  } else if (options_.contains("restart")) {
    Restart();
  }
  if (!options_.contains("nodaemon") && daemon(1, 0)) throw std::runtime_error("Failed become daemon");
  if (!lock_.TryLock(kPidFile, true)) return Busy;  // another master serves
  BecomeMaster();
  return Serve;
}

Server::Role Server::Inherit() {
  const bool worker = argc_ == 2 && argv_[1] == std::string("-c");
  Adopt(worker);
  std::set<int> keep = {0, 1, 2};
  for (const auto& binding : bindings_)
    if (binding.fd) keep.insert(binding.fd);
  axo_proc::CloseFiles(keep);
  if (!worker) {
    // The last master lets go of it in this moment.
    lock_.DoLockWithTimeout(kPidFile, true, 3, 1);
    BecomeMaster();
  }
  axo_env::DropEnv(kSettings);
  return Serve;
}

/// What the last process has left for this one.
std::string HandedText() {
  const ResHandle file(static_cast<int>(str::Int(axo_env::GetEnv(kSettings))));
  struct stat info {};
  std::string text;
  if (file && !fstat(file, &info)) text.resize(static_cast<size_t>(info.st_size));
  // The file's position belongs to all processes that have it.
  if (text.empty() || pread(file, text.data(), text.size(), 0) != info.st_size)
    throw std::runtime_error("Failed to get config from FD");
  return text;
}

// The configuration file tells where to listen, and the last process lends its sockets.
void Server::Adopt(bool worker) {
  BindingList inherited;
  if (worker) {
    str::Split(axo_env::GetEnv(kOptions), "&", options_);
    for (auto& [name, value] : options_) value = str::url::Decode(value);
  } else {
    ParseArgs(argc_, argv_, options_, inherited);
    inherited.clear();  // those that could be opened are in the text
  }
  std::istringstream text(HandedText());
  ParseConfig(options_, text, inherited, "listen");
  try {
    std::istringstream file(axo_file::ReadE(kConfigFile));
    ParseConfig(options_, file, bindings_, "listen");
  } catch (const std::exception& e) {
    trouble_ = e.what();
    bindings_.clear();
  }
  if (bindings_.empty()) return bindings_.swap(inherited);  // no file, or none that can be used: as before
  before_ = inherited;
  for (auto& binding : bindings_) {
    const auto same = std::find_if(inherited.begin(), inherited.end(), [&binding](const Binding& other) {
      return other.ip == binding.ip && other.port == binding.port;
    });
    if (same == inherited.end()) continue;
    binding.fd = same->fd;
    inherited.erase(same);
  }
  // What the file doesn't name any more is closed: its address may be part of a new one.
  for (const auto& left : inherited)
    for (auto& binding : before_)
      if (binding.fd == left.fd) binding.fd.Close();
}

// A file of which nothing can be used, as when a certificate is missing, must not leave the server without a door.
Main Server::Listen() {
  try {
    return Main(bindings_);
  } catch (const std::exception& e) {
    if (before_.empty()) throw;
    AXO_LOG(logger, ERROR, "%s. Listening as before", e.what());
  }
  return Main(before_);
}

// The lock is held.
void Server::BecomeMaster() {
  lock_.Write(std::to_string(getpid()) + "\n");
  std::string text;
  for (const char* name : {"redirect", "nochunked", "cgi", "port", "timeout"})
    if (options_.contains(name)) str::inpl::Append(text, name + ("=" + str::url::Encode(options_[name])), "&");
  axo_env::SetEnv(kOptions, text);
}

// ---- The loop

/// The number of open descriptors.
int CountFiles() {
  std::vector<pollfd> all(static_cast<size_t>(std::min(Events::kCapacity, getdtablesize())));
  for (size_t fd = 0; fd < all.size(); ++fd) all[fd] = {static_cast<int>(fd), 0, 0};
  if (poll(all.data(), all.size(), 0) < 0) return kMaxLoad + 1;
  return static_cast<int>(
      std::count_if(all.begin(), all.end(), [](const pollfd& file) { return !(file.revents & POLLNVAL); }));
}

// Counting takes longer than a small request: between two counts, what was accepted is added.
int Server::Load() {
  if (const long long now = Events::CurrentTime(); now >= counted_ + kCountAgain) {
    load_ = CountFiles();
    counted_ = now;
  }
  return load_;
}

void Server::HandleSignals() {
  const unsigned signals = caught.exchange(0);
  if (!signals) return;
  std::uint64_t count;
  [[maybe_unused]] const auto got = read(wake, &count, sizeof(count));
  for (const int signal : {SIGHUP, SIGTERM, SIGINT}) {
    if (!(signals & 1u << signal)) continue;
    Finish = true;
    if (signal == SIGHUP) restart_ = true;
    AXO_LOG(logger, INFO, "Finish. Signal %d", signal);
  }
  if (signals & 1u << SIGUSR1) {
    AXO_LOG(logger, INFO, "Reload log settings. Signal %d", SIGUSR1);
    axo_log::Reload();
  }
}

// There may be no room for another process, or for its files. That must not cost us those who are connected.
void Server::StartWorker(Main& main) {
  if (Events::CurrentTime() < next_worker_) return;
  try {
    children_.Start(main.Settings());
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "Can't start a worker: %s", e.what());
    next_worker_ = Events::CurrentTime() + kTryAgain;
  }
}

bool Server::StartNext(Main& main) {
  try {
    return StartMaster(main.Settings(), argv_);
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "No settings for the next master: %s", e.what());
    return false;
  }
}

// By the load, not one for each newcomer: he may open a second descriptor, to the panel, long after he has come.
void Server::MakeRoom(int load) {
  constexpr int wanted = (kMaxLoad + kCrowdedLoad) / 2;
  if (load <= wanted || std::exchange(room_made_, counted_) == counted_) return;
  crowd::MakeRoom((load - wanted + 1) / 2);
}

void Server::DecideListening(Main& main, Events& events, int load) {
  if (load > kMaxLoad) {
    if (IsMaster()) {
      if (children_.Count() < kMostWorkers) {
        StartWorker(main);
      } else if (!Finish && !children_.Accepting()) {
        MakeRoom(load);
        if (load <= kCrowdedLoad) main.GetListen(events);
        events.SetTimeout(Events::CurrentTime() + kCountAgain);
      }
    } else if (!Finish) {
      Finish = true;
      AXO_LOG(logger, INFO, "%s", "Hi load. Finish child");
    }
    return;
  }
  if (!IsMaster() && !Finish && too_old_ < Events::CurrentTime()) {
    AXO_LOG(logger, INFO, "%s", "Finish. Child too old");
    Finish = true;
  }
  if (!Finish) main.GetListen(events);
}

void Server::StopListening(Main& main) {
  if (restart_ && IsMaster() && !StartNext(main)) {
    AXO_LOG(logger, ERROR, "%s", "Can't start a new master process. This one goes on");
    Finish = restart_ = false;
    return CatchSignals();
  }
  listen_stopped_ = true;
  AXO_LOG(logger, EXTINFO, "%s", "Stop listen");
  if (!IsMaster()) {
    SetTitle("(fin)");
    main.Shutdown();
    // The master waits for the end of this pipe: then it may start another worker.
    const ResHandle null(open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!null || dup2(null, STDOUT_FILENO) < 0) close(STDOUT_FILENO);
    return;
  }
  main.Shutdown();
  axo_file::RemoveFile(kPidFile);
  lock_.Release();
  children_.Kill();
}

// Into the place of the old one: there is no room for more.
void Server::SetTitle(const char* word) {
  const size_t size = std::strlen(argv_[0]);
  std::snprintf(argv_[0], size, "%s %-*s", "sbin/webgated", static_cast<int>(size), word);
}

void Server::Run() {
  axo_log::Init("webgated", axo_log::INFO);
  if (!trouble_.empty())
    AXO_LOG(logger, ERROR, "'%s' can't be used: %s. Listening as before", kConfigFile, trouble_.c_str());
  CatchSignals();
  Main main = Listen();
  before_.clear();
  if (!IsMaster()) SetTitle("(child)");
  Events events;
  too_old_ = Events::CurrentTime() + kWorkerLife;

  while (true) {
    HandleSignals();
    events.Clear();
    const int load = Load();
    DecideListening(main, events, load);
    if (Finish && !listen_stopped_) StopListening(main);
    crowd::Thin(events, !IsMaster() && Finish);
    main.GetEvents(events);
    if (events.empty() && !IsMaster()) break;
    events.Expect(wake, Events::In);
    children_.GetEvents(events);
    CgiGetEvents(events);
    ShellGetEvents(events);
    IpmiGetEvents(events);
    if (events.Wait()) {
      load_ = main.Process(events, load);
      children_.Process(events);
      CgiProcess();
      ShellProcess(events);
      IpmiProcess(events);
    }
    children_.Collect();
  }
  AXO_LOG(logger, INFO, "%s", "Exit. All connections was processed");
  AXO_LOG(logger, INFO, "%s", "Stop");
  ShellFinish();
  CgiFinish();
  children_.WaitAll();
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  const axo_file::Attrs folder(0750);
  axo_file::MkDir("var", &folder);
  Server server(argc, argv);
  switch (server.Prepare()) {
    case Server::Serve:
      server.Run();
      return 0;
    case Server::Done:
      return 0;
    case Server::Busy:
      return 1;
  }
  return 1;
}
