// Requests to the core process, with the small panel of its tests. The limits:
//   LoggedInCall   at most 4 times BareEcho, which only passes bytes through a socket and a pool of threads
//   InProcessCall  below 20 microseconds
//   ListPage       below 5 milliseconds: 100 rows out of 100,000, drawn for a browser
//   Memory         after 100,000 requests as much as after 1,000, but for a few MiB
// "p99" is the time in which 99 of 100 calls are answered.
#include <benchmark/benchmark.h>
#include <core/tests/client.h>
#include <libaxo/axofile.h>
#include <poll.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <fstream>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

using corekit::Bytes;
using corekit::Socket;

// Returns what lies between `start` and the next `end`. In "<each>850</each>" the start is at 0
// and 6 long, the end is at 9, so 9 - 0 - 6 = 3 characters remain: "850". Without `end` the rest
// of the text is returned.
std::string Between(const std::string& text, const std::string& start, const std::string& end) {
  const auto at = text.find(start);
  if (at == std::string::npos) throw std::runtime_error("no " + start + " in " + text);
  return text.substr(at + start.size(), text.find(end, at) - at - start.size());
}

/// A core process in a folder of its own. It sees an empty crontab in place of the machine's.
class Panel {
 public:
  // The order matters. The paths are relative, so the folder is entered first; the settings are
  // written before the core starts; logging in needs its socket. Fill creates no table, so `note`
  // has to exist by then.
  Panel() {
    std::filesystem::current_path(folder_.path);
    corekit::Install(HOUSE_PANEL_DIR, HOUSE_SOURCE_DIR);
    std::filesystem::create_directories("var/userconf");
    std::ofstream("var/userconf/trial.ann") << "RecordLimit 100\n";
    pid_ = fork();
    if (pid_ == 0) {
      // The mount namespace keeps the empty folder from the rest of the machine. unshare and the
      // shell each replace themselves by exec, so pid_ ends up as the core's own number, which
      // Memory and the destructor rely on.
      execlp("unshare", "unshare", "-m", "sh", "-c", "mount -t tmpfs none /var/spool/cron && exec bin/core trial",
             nullptr);
      // Reached if execlp fails. Unlike exit, it runs no destructors of static objects in the
      // child.
      _exit(127);
    }
    while (!Socket("tmp/trial.sock").Connected()) usleep(100000);
    id_ = Between(Ask("func=auth&username=ann&password=ann%27s+word"), "<auth ", "</auth>");
    // The tag may carry attributes: of `x="1">abc` this keeps "abc". Until here id_ was empty, so
    // the login itself went out with an empty cookie.
    id_ = id_.substr(id_.find('>') + 1);
    Fill();
  }
  // Waits for the core to end before the members are destroyed, and with them the folder it works
  // in.
  ~Panel() {
    kill(pid_, SIGTERM);
    waitpid(pid_, nullptr, 0);
  }

  /// What the process has in memory, in MiB.
  double Memory() const {
    // Goes through the file word by word. The number after "VmRSS:" is in KiB, so 51200 gives 50.
    // A process that has ended has no such line.
    std::ifstream status("/proc/" + std::to_string(pid_) + "/status");
    for (std::string word; status >> word;)
      if (double size; word == "VmRSS:" && status >> size) return size / 1024;
    throw std::runtime_error("the core process is gone");
  }

  // Opens a connection for each request and changes no member, so the threads of Memory can share
  // one Panel. A query without "out=" gets "&out=xml"; ListPage brings its own.
  std::string Ask(const std::string& query) const {
    const Socket core("tmp/trial.sock");
    core.Send(Bytes(query + (query.find("out=") == std::string::npos ? "&out=xml" : ""),
                    {{"HTTP_COOKIE", "trialses5=" + id_}}));
    return core.Receive();
  }

 private:
  static void Fill() {
    sqlite3* db = nullptr;
    sqlite3_open("etc/trial_core.db", &db);
    // One statement is one transaction, so the 100,000 rows are not committed one by one. The
    // recursion ends with i = 100000.
    const int done = sqlite3_exec(
        db,
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000) "
        "INSERT INTO note (id, owner, text, kind, active) SELECT i, 'bob', 'note ' || i, 'idea', 'on' FROM n",
        nullptr, nullptr, nullptr);
    if (done != SQLITE_OK) throw std::runtime_error(sqlite3_errmsg(db));
    sqlite3_close(db);
  }

  const axo_file::TmpDir folder_{"/tmp/bench"};
  std::string id_;
  pid_t pid_;
};

// The core starts at the first call and serves all benchmarks until the program exits.
const Panel& TheCore() {
  static const Panel panel;
  return panel;
}

/// Reads what comes, answers as much, and hangs up.
class EchoServer {
 public:
  // One thread accepts and queues the clients, four others serve them. The threads are detached
  // and use the members, so the object has to live as long as the program.
  EchoServer() : fd_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // At most all bytes but the last are copied into a zeroed address, so the path stays
    // terminated.
    std::string("tmp/echo.sock").copy(address.sun_path, sizeof address.sun_path - 1);
    if (bind(fd_, reinterpret_cast<sockaddr*>(&address), sizeof address) || listen(fd_, 64))
      throw std::runtime_error("bind");
    for (int i = 0; i < 4; ++i) std::thread([this] { Work(); }).detach();
    std::thread([this] {
      for (int client; (client = accept(fd_, nullptr, nullptr)) >= 0;) {
        const std::lock_guard guard(mutex_);
        clients_.push_back(client);
        added_.notify_one();
      }
    }).detach();
  }

 private:
  void Work() {
    while (true) {
      std::unique_lock guard(mutex_);
      // The condition covers clients queued before this thread began to wait, as well as wakeups
      // without a reason.
      added_.wait(guard, [this] { return !clients_.empty(); });
      const int client = clients_.front();
      clients_.pop_front();
      // The lock goes before the slow part, so the other threads can take clients meanwhile.
      guard.unlock();
      char bytes[4096];
      const ssize_t got = recv(client, bytes, sizeof bytes, 0);
      // A failed recv gives -1, which would turn into a huge size; this sends nothing instead.
      // MSG_NOSIGNAL keeps a client that has gone from ending the program with SIGPIPE.
      send(client, bytes, static_cast<size_t>(std::max<ssize_t>(0, got)), MSG_NOSIGNAL);
      close(client);
    }
  }

  const int fd_;
  std::mutex mutex_;
  std::condition_variable added_;
  std::deque<int> clients_;
};

template <class Call>
void Measure(benchmark::State& state, Call call) {
  std::vector<double> times;
  for (auto _ : state) {
    const auto began = std::chrono::steady_clock::now();
    benchmark::DoNotOptimize(call());
    times.push_back(std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - began).count());
  }
  // Of 1,000 times this is index 990. nth_element puts there the value that full sorting would,
  // without sorting the rest. It needs at least one time.
  const auto place = times.begin() + static_cast<std::ptrdiff_t>(times.size() * 99 / 100);
  std::nth_element(times.begin(), place, times.end());
  state.counters["p99"] = *place;
  state.SetItemsProcessed(state.iterations());
}

void BareEcho(benchmark::State& state) {
  // Called for its side effect: it enters the folder in which the server puts its socket.
  TheCore();
  // The library may call this function several times, but the path can be bound once. The server
  // is never deleted, because its threads go on using it.
  static auto server = new EchoServer;
  benchmark::DoNotOptimize(server);
  const std::string request =
      Bytes("func=echo&text=x&out=xml", {{"HTTP_COOKIE", "trialses5=0123456789abcdef01234567"}});
  Measure(state, [&request] {
    const Socket echo("tmp/echo.sock");
    echo.Send(request);
    return echo.Receive();
  });
}

void LoggedInCall(benchmark::State& state) {
  const Panel& core = TheCore();
  Measure(state, [&core] { return core.Ask("func=echo&text=x"); });
}

// The core times 1,000 calls within itself and reports nanoseconds for each, so the socket is not
// counted: 12000 becomes 0.000012 s.
void InProcessCall(benchmark::State& state) {
  const Panel& core = TheCore();
  for (auto _ : state)
    state.SetIterationTime(std::stod(Between(core.Ask("func=calls&count=1000"), "<each>", "</each>")) / 1e9);
}

void ListPage(benchmark::State& state) {
  const Panel& core = TheCore();
  for (auto _ : state) {
    const std::string page = core.Ask("func=note&out=html");
    // The "<" keeps "note 1000" from passing for "note 100".
    if (page.find("note 100<") == std::string::npos) state.SkipWithError("this is no list");
  }
}

void Memory(benchmark::State& state) {
  const Panel& core = TheCore();
  // Eight threads share the requests: 1000 / 8 = 125 and 99000 / 8 = 12375, both without
  // remainder. All are joined before the memory is read.
  const auto ask = [&core](int count) {
    std::vector<std::thread> clients;
    for (int client = 0; client < 8; ++client)
      clients.emplace_back([&core, count] {
        for (int i = 0; i < count / 8; ++i) core.Ask("func=echo&text=x");
      });
    for (auto& client : clients) client.join();
    return core.Memory();
  };
  for (auto _ : state) {
    state.counters["after_1000"] = ask(1000);
    // With the 1,000 from before, this makes 100,000.
    state.counters["after_100000"] = ask(99000);
  }
}

}  // namespace

BENCHMARK(BareEcho)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(LoggedInCall)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(InProcessCall)->Unit(benchmark::kMicrosecond)->UseManualTime()->Iterations(20);
BENCHMARK(ListPage)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Memory)->Unit(benchmark::kSecond)->UseRealTime()->Iterations(1);
