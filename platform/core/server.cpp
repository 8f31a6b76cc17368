#include "server.h"
#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/spawn.h>
#include <libaxo/axostr.h>
#include <malloc.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <tvoapi/stdconfig.h>
#include <unistd.h>
#include "framing.h"
#include "request.h"
#include "upload.h"
#include "workers.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace core {
namespace {

axo_log::Module logger("server", "core");

constexpr size_t MaxClients = 2000;
constexpr size_t MaxQueue = 1000;
constexpr time_t SilentSeconds = 120;  // how long a client may say nothing in the middle of a request or an answer
constexpr time_t LastSilence = 1;      // the same in a request when the process ends
constexpr time_t LastSeconds = 5;      // and how long the request may take to come then
constexpr time_t RestSeconds = 21600;  // how long answers and downloads are still sent after that
constexpr time_t ShortSeconds = 2;     // for how long a request may keep others waiting before the end
constexpr time_t LateSeconds = 10;     // how long one may run when the end is overdue
constexpr size_t UsableRate = 2048;    // bytes a second: who sends less loses his place when others need it
constexpr time_t PlaceSeconds = 3;     // for how long he can send ahead
constexpr size_t SmallRequest = 64 << 10;
constexpr long LargeWork = 300;  // milliseconds of a processor
constexpr size_t DiskThreads = 2;
constexpr size_t DiskTurn = 16 << 20;  // after so many bytes of a file others have their turn

// Written to by whoever has news for the loop.
int wake = -1;
std::atomic<bool> stop{false};

void Wake() {
  const std::uint64_t one = 1;
  [[maybe_unused]] const auto written = write(wake, &one, sizeof(one));
}

// Somebody may set the machine's clock.
time_t Now() {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec + 1;  // 0 is never
}

// The processor time that this thread has had, in milliseconds.
long Worked() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return time.tv_sec * 1000 + time.tv_nsec / 1'000'000;
}

int Listen(const std::string& path, mode_t mode) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (path.size() >= sizeof(address.sun_path)) throw axo_err::Value("socket", path);
  path.copy(address.sun_path, path.size());
  const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (fd < 0) throw axo_err::System("socket", errno);
  axo_file::RemoveFile(path);  // left by a process that was killed: this one holds the manager's lock
  // Nobody gets in between the making of the socket and its rights. The process's mask stays as it is: requests may be
  // making files now.
  if (fchmod(fd, 0) || bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address)) || chmod(path.c_str(), mode) ||
      listen(fd, SOMAXCONN)) {
    const int error = errno;
    close(fd);
    throw axo_err::System("bind", error);
  }
  return fd;
}

// What all large requests may take of the memory together. Anybody may send them, and the sites need theirs.
size_t MaxHeld() {
  static const auto memory = static_cast<size_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<size_t>(sysconf(_SC_PAGESIZE));
  return std::min<size_t>(memory / 16, 512 << 20);
}

}  // namespace

struct Server::Impl {
  struct Client {
    Client(Workers& bin, int descriptor, Door in, uid_t who, bool calls_itself)
        : disk(bin), fd(descriptor), door(in), user(who), nested(calls_itself) {}
    ~Client() {
      close(fd);
      // A file without a name goes when the last one closes it. For a large one that takes a while.
      if (upload || download.file) disk.Add([body = std::move(upload), file = download.file] {}, false);
    }
    Client(const Client&) = delete;

    void Heard(size_t received) {
      heard = Now();
      const auto earned = static_cast<time_t>(received / UsableRate - total / UsableRate);
      if (earned) placed = std::min(std::max(placed, heard - 1) + earned, heard + PlaceSeconds);
      total = received;
    }

    Workers& disk;
    const int fd;
    const Door door;
    const uid_t user;
    const bool nested;  // this process asks itself in the middle of another request
    Framing framing;
    std::string data;                // the request as far as it has come, then what is left of the answer
    std::shared_ptr<Upload> upload;  // its body, when that is large
    size_t held = 0;                 // what the request may take of the memory, until it is answered
    size_t sent = 0;
    Answer download;  // what is left of the file
    // In Storing, Working and Sending the client is a thread's, and stays.
    enum { Reading, Storing, Working, Writing, Sending } phase = Reading;
    time_t heard = Now();
    size_t total = 0;       // of the request, so far
    time_t placed = Now();  // until when that secures his place
    time_t began = 0;       // the upload, then the work
  };
  /// What a thread has to tell about its client.
  struct News {
    int fd;
    std::function<void(Client&)> tell;
  };

  explicit Impl(const std::string& manager);
  ~Impl();

  void Turn();
  void Handle(const epoll_event& event);
  void Watch(int fd, std::uint32_t events, int how);
  void Tell(int fd, std::function<void(Client&)> tell);
  void Hear();

  bool Accept(int listener);
  void Read(Client& client);
  void BeginUpload(Client& client);
  void Store(Client& client);
  void Stored(Client& client, Upload::State state);
  void Cut(Client& client);
  void Start(Client& client);
  void Reply(Client& client, Answer answer);
  void Refuse(Client& client);
  void Write(Client& client);
  void Send(Client& client);
  void Sent(Client& client, ssize_t size, int error);

  bool HasPlace(uid_t user);
  bool HasRoom(const Client& client) const;
  void DropSilent();

  void Open();
  void Close();
  void Park(bool on);
  template <class Test>
  void SendAway(Test test);
  time_t OldestWork() const;
  bool HasOnlyAnswers() const;

  std::string manager;
  int poll = epoll_create1(EPOLL_CLOEXEC);
  std::map<int, Door> listeners;
  std::map<int, std::unique_ptr<Client>> clients;
  bool parking = false;
  std::vector<int> parked;  // clients that wait for the end to be decided
  time_t checked = Now();
  Workers workers;
  Workers disk{DiskThreads, MaxClients};  // a slow disk keeps only uploads waiting
  axo_thread::Mutex mutex;                // guards the news
  std::vector<News> news;
};

Server::Impl::Impl(const std::string& name) : manager(name), workers(static_cast<size_t>(MostRequests()), MaxQueue) {
  wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  Watch(wake, EPOLLIN, EPOLL_CTL_ADD);
  Open();
}

Server::Impl::~Impl() {
  disk.Finish();
  if (!listeners.empty()) Close();
  clients.clear();
  close(poll);
}

void Server::Impl::Watch(int fd, std::uint32_t events, int how) {
  epoll_event event{};
  event.events = events;
  event.data.fd = fd;
  if (epoll_ctl(poll, how, fd, &event)) throw axo_err::System("epoll_ctl", errno);
}

// Whether more may be waiting. After a while the others have their turn.
bool Server::Impl::Accept(int listener) {
  for (int count = 0; count < 64; ++count) {
    const int fd = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd < 0) return false;
    ucred peer{};
    socklen_t size = sizeof(peer);
    getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &size);
    const Door door = listeners[listener];
    const bool nested = door == Door::Internal || peer.pid == getpid();
    // Root can always find out what goes on.
    if (door == Door::Public && !nested && !HasPlace(peer.uid)) {
      const std::string& busy = Busy(door);
      send(fd, busy.data(), busy.size(), MSG_NOSIGNAL);
      close(fd);
      continue;
    }
    clients[fd] = std::make_unique<Client>(disk, fd, door, peer.uid, nested);
    if (parking && !nested) {
      parked.push_back(fd);
    } else {
      Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
    }
  }
  return true;
}

// One user of this machine can't take all places, but for root, as whom the front server comes. When there is none
// left, the client who is slowest in sending his request makes room.
bool Server::Impl::HasPlace(uid_t user) {
  const auto same = [user](const auto& entry) { return entry.second->user == user; };
  const bool greedy = user && clients.size() >= MaxClients / 4 &&
                      std::count_if(clients.begin(), clients.end(), same) >= static_cast<long>(MaxClients / 4);
  if (!greedy && clients.size() < MaxClients) return true;
  if (parking) return false;  // it is us who keep them waiting
  Client* slowest = nullptr;
  for (const auto& [fd, client] : clients) {
    if (client->phase != Client::Reading || (greedy && client->user != user)) continue;
    if (!slowest || client->placed < slowest->placed) slowest = client.get();
  }
  if (!slowest || slowest->placed > Now()) return false;
  Refuse(*slowest);
  return true;
}

// Small requests always have it: their number is limited.
bool Server::Impl::HasRoom(const Client& client) const {
  if (client.held <= SmallRequest || client.nested) return true;
  size_t all = 0;
  for (const auto& [fd, other] : clients) all += other->held;
  return all <= MaxHeld();
}

void Server::Impl::Read(Client& client) {
  if (client.upload) return Store(client);
  char buffer[65536];
  bool closed = false;
  auto state = Framing::More;
  // After a while the others have their turn.
  for (int pieces = 0; state == Framing::More && pieces < 16; ++pieces) {
    const ssize_t got = recv(client.fd, buffer, sizeof(buffer), 0);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0 && errno == EAGAIN) break;
    closed = got <= 0;
    if (closed) break;
    client.data.append(buffer, static_cast<size_t>(got));
    state = client.framing.Look(client.data);
  }
  client.Heard(client.data.size());
  client.held = client.data.size();
  if (!HasRoom(client)) return Refuse(client);
  switch (state) {
    case Framing::More:
      if (closed) Cut(client);
      return;
    case Framing::Large:
      return BeginUpload(client);
    case Framing::Complete:
      return Start(client);
    case Framing::Broken:
      AXO_LOG(logger, WARNING, "A request of %zu bytes makes no sense and is dropped", client.data.size());
      clients.erase(client.fd);
  }
}

void Server::Impl::BeginUpload(Client& client) {
  const size_t begin = client.framing.begin();
  client.upload = std::make_shared<Upload>(client.framing.body(), client.data.substr(begin));
  client.data.resize(begin);
  client.began = client.heard;
  Store(client);
}

void Server::Impl::Store(Client& client) {
  client.phase = Client::Storing;
  Watch(client.fd, EPOLLONESHOT, EPOLL_CTL_MOD);
  const auto task = [this, fd = client.fd, upload = client.upload] {
    const auto state = upload->Take(fd);
    Tell(fd, [this, state](Client& his) { Stored(his, state); });
  };
  if (!disk.Add(task, false)) Refuse(client);
}

void Server::Impl::Stored(Client& client, Upload::State state) {
  client.phase = Client::Reading;
  client.Heard(client.data.size() + client.upload->stored());
  if (state == Upload::More) return Watch(client.fd, EPOLLIN, EPOLL_CTL_MOD);
  if (state == Upload::Cut) return Cut(client);
  Start(client);  // without space, it says so
}

// He has sent less than he announced. When he still listens, that was his last word. When he is gone, nobody knows what
// else he wanted, and half of a form must not be taken for the whole.
void Server::Impl::Cut(Client& client) {
  pollfd socket{client.fd, 0, 0};
  const bool gone = ::poll(&socket, 1, 0) > 0;  // POLLHUP always counts
  if (!gone && client.framing.has_environment()) return Start(client);
  AXO_LOG(logger, WARNING, "%s", "A request breaks off and is dropped");
  clients.erase(client.fd);
}

void Server::Impl::Start(Client& client) {
  // What else than files was uploaded comes into memory now.
  if (client.upload) client.held += std::min(client.framing.body(), tvo_api::Body::MaxText);
  if (!HasRoom(client)) return Refuse(client);
  client.phase = Client::Working;
  client.began = client.heard;
  Watch(client.fd, EPOLLONESHOT, EPOLL_CTL_MOD);
  // When he goes away meanwhile, it runs to its end: what he asked for is not half done.
  const auto sender = client.user == 0 || client.user == geteuid() ? Sender::Trusted : Sender::Local;
  const auto task = [this, fd = client.fd, door = client.door, sender, upload = std::move(client.upload),
                     request = std::make_shared<std::string>(std::move(client.data))] {
    const long began = Worked();
    Answer answer = Serve(door, sender, std::move(*request), upload.get());
    // What a large request took isn't given back by itself, nor what a list of 100,000 rows did.
    if (upload || Worked() - began > LargeWork) malloc_trim(0);
    Tell(fd, [this, answer = std::move(answer)](Client& his) mutable { Reply(his, std::move(answer)); });
  };
  client.data.clear();
  if (!workers.Add(task, client.nested)) Refuse(client);
}

void Server::Impl::Refuse(Client& client) {
  Reply(client, {Busy(client.door), {}, 0});
}

void Server::Impl::Reply(Client& client, Answer answer) {
  client.data = std::move(answer.text);
  client.download = std::move(answer);
  client.held = 0;
  client.phase = Client::Writing;
  client.heard = Now();
  Write(client);
}

void Server::Impl::Write(Client& client) {
  while (client.sent < client.data.size()) {
    const ssize_t sent =
        send(client.fd, client.data.data() + client.sent, client.data.size() - client.sent, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0 && errno == EAGAIN) return Watch(client.fd, EPOLLOUT, EPOLL_CTL_MOD);
    if (sent < 0) break;  // he is gone
    client.sent += static_cast<size_t>(sent);
    client.heard = Now();
  }
  if (client.sent == client.data.size() && client.download.size) return Send(client);
  clients.erase(client.fd);
}

void Server::Impl::Send(Client& client) {
  client.phase = Client::Sending;
  Watch(client.fd, EPOLLONESHOT, EPOLL_CTL_MOD);
  const auto task = [this, fd = client.fd, file = client.download.file, size = client.download.size] {
    const ssize_t sent = sendfile(fd, file, nullptr, std::min(size, DiskTurn));
    Tell(fd, [this, sent, error = errno](Client& his) { Sent(his, sent, error); });
  };
  if (!disk.Add(task, false)) clients.erase(client.fd);
}

void Server::Impl::Sent(Client& client, ssize_t size, int error) {
  client.phase = Client::Writing;
  if (size > 0) {
    client.heard = Now();
    client.download.size -= static_cast<size_t>(size);
  }
  const bool goes_on = size > 0 ? client.download.size > 0 : size < 0 && (error == EAGAIN || error == EINTR);
  if (goes_on) return Watch(client.fd, EPOLLOUT, EPOLL_CTL_MOD);
  clients.erase(client.fd);
}

void Server::Impl::DropSilent() {
  const time_t now = Now();
  for (const int fd : parked) clients.at(fd)->heard = now;  // it is us who keep him waiting
  std::erase_if(clients, [now](const auto& entry) {
    const Client& client = *entry.second;
    const bool waits = client.phase == Client::Reading || client.phase == Client::Writing;
    return waits && now - client.heard > SilentSeconds;
  });
}

// ---- The loop

void Server::Impl::Turn() {
  epoll_event events[64];
  const int count = epoll_wait(poll, events, 64, 1000);
  for (int i = 0; i < count; ++i) {
    try {
      Handle(events[i]);
    } catch (const std::exception& e) {  // for lack of memory most likely: it costs one client, not all
      AXO_LOG(logger, ERROR, "A client is dropped: %s", e.what());
      clients.erase(events[i].data.fd);
    }
  }
  if (Now() - checked <= 5) return;
  DropSilent();
  checked = Now();
}

void Server::Impl::Handle(const epoll_event& event) {
  const int fd = event.data.fd;
  if (fd == wake) return Hear();
  if (listeners.contains(fd)) return void(Accept(fd));
  const auto found = clients.find(fd);
  if (found == clients.end()) return;  // dropped by an event before this one
  Client& client = *found->second;
  if (client.phase == Client::Reading) return Read(client);
  if (client.phase == Client::Writing) return Write(client);
}

void Server::Impl::Tell(int fd, std::function<void(Client&)> tell) {
  mutex.Lock();
  news.push_back({fd, std::move(tell)});
  mutex.Unlock();
  Wake();
}

void Server::Impl::Hear() {
  std::uint64_t count;
  [[maybe_unused]] const auto got = read(wake, &count, sizeof(count));
  std::vector<News> heard;
  mutex.Lock();
  heard.swap(news);
  mutex.Unlock();
  for (const auto& [fd, tell] : heard) {
    try {
      tell(*clients.at(fd));
    } catch (const std::exception& e) {
      AXO_LOG(logger, ERROR, "A client is dropped: %s", e.what());
      clients.erase(fd);
    }
  }
}

// ---- Beginning and end

void Server::Impl::Open() {
  const std::string base = "tmp/" + manager;
  // Whoever may connect to the public one still has to say who he is; the others trust their caller.
  listeners[Listen(base + ".sock", 0666)] = Door::Public;
  listeners[Listen(base + ".adm.sock", 0600)] = Door::Admin;
  listeners[Listen(base + ".adm.internal", 0600)] = Door::Internal;
  for (const auto& [fd, door] : listeners) Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
}

void Server::Impl::Close() {
  for (const char* suffix : {".sock", ".adm.sock", ".adm.internal"}) unlink(("tmp/" + manager + suffix).c_str());
  for (const auto& [fd, door] : listeners) {
    shutdown(fd, SHUT_RDWR);  // who comes from now on sees that nobody is here
    while (Accept(fd)) {
    }
    close(fd);
  }
  listeners.clear();
  Park(false);
}

void Server::Impl::Park(bool on) {
  parking = on;
  if (on) return;
  for (const int fd : parked) {
    clients.at(fd)->heard = Now();  // until now it was us who kept him waiting
    Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
  }
  parked.clear();
}

// The next process can't begin before this one lets go, so nobody may hold it up by saying nothing, or little.
template <class Test>
void Server::Impl::SendAway(Test test) {
  std::vector<int> late;
  for (const auto& [fd, client] : clients)
    if (client->phase == Client::Reading && test(*client)) late.push_back(fd);
  for (const int fd : late) Refuse(*clients.at(fd));
}

// When the oldest request that runs or is uploaded has begun; 0 when there is none.
time_t Server::Impl::OldestWork() const {
  time_t oldest = 0;
  for (const auto& [fd, client] : clients) {
    if (client->phase != Client::Working && !(client->upload && client->phase < Client::Working)) continue;
    oldest = oldest ? std::min(oldest, client->began) : client->began;
  }
  return oldest;
}

bool Server::Impl::HasOnlyAnswers() const {
  return std::all_of(clients.begin(), clients.end(),
                     [](const auto& entry) { return entry.second->phase >= Client::Writing; });
}

Server::Server(const std::string& manager) : impl_(new Impl(manager)) {}

Server::~Server() {
  delete impl_;
}

void Server::Stop() {
  stop = true;
  Wake();
}

// Long tasks that nobody has started, because their runner died or the server was restarted.
static void StartTasks() {
  axo_proc::Program runner;
  runner.path = "sbin/jobrunner";
  runner.argv = {runner.path};
  runner.env = axo_proc::OwnEnvironment();
  try {
    axo_proc::SpawnDetached(runner);
  } catch (const axo_err::Error&) {
    // No room for a process now; it is in the log, and a minute later there may be.
  }
}

// The next process can't serve beside this one: each has the databases' records and the settings in memory, and keeps
// its own requests out of each other's way. So the end waits for a moment in which nothing runs. It comes by itself or,
// when there is much to do, by letting new requests wait; but for short ones only. While a long one runs, all are
// served as ever, until it has had its time.
void Server::Run() {
  time_t swept = 0;
  time_t stopped = 0;
  time_t closed = 0;
  while (!impl_->listeners.empty() || !impl_->HasOnlyAnswers()) {
    impl_->Turn();
    const time_t now = Now();
    if (!stop) {
      if (now - swept < 60) continue;
      StartTasks();
      swept = now;
      continue;
    }
    if (!stopped) stopped = now;
    const bool late = now - stopped > str::Int(axo_cf::GetParam("LongRequest"));
    if (late) {
      Abort(LateSeconds);
      impl_->SendAway([now](const auto& client) { return client.upload && now - client.began > LateSeconds; });
    }
    const time_t since = impl_->OldestWork();
    const bool is_short = late || now - since <= ShortSeconds;
    if (!impl_->listeners.empty()) {
      impl_->Park(is_short);
      if (since) continue;
      // Whoever has got through is served still; the others find the next process.
      impl_->Close();
      closed = now;
    } else if (since && !is_short) {
      try {
        impl_->Open();
      } catch (const axo_err::Error& error) {
        AXO_LOG(logger, ERROR, "The sockets can't be opened again: %s", error.what());
        impl_->Close();
      }
    } else {
      const bool all = now - closed > LastSeconds;
      impl_->SendAway([=](const auto& client) { return all || now - client.heard > LastSilence; });
    }
  }
  impl_->workers.Finish();
}

void Server::SendRest() {
  stop = false;
  const time_t end = Now() + RestSeconds;
  while (!impl_->clients.empty() && !stop && Now() < end) impl_->Turn();
}

}  // namespace core
