#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/spawn.h>
#include <libaxo/axostr.h>
#include "framing.h"
#include "request.h"
#include "server.h"
#include "workers.h"
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <tvoapi/stdconfig.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <ctime>
#include <map>
#include <memory>
#include <vector>

namespace core {
namespace {

axo_log::Module logger("server", "core");

constexpr size_t MaxClients = 2000;
constexpr size_t MaxQueue = 1000;
constexpr time_t SilentSeconds = 120;  // how long a client may say nothing in the middle of a request or an answer
constexpr time_t LastSeconds = 5;      // the same for all that a client still has to say or hear when the process ends
constexpr size_t SmallRequest = 64 << 10;
constexpr size_t MaxHeld = 1 << 30;  // what all large requests may take together

// Written to by whoever has news for the loop: a finished request, or the end.
int wake = -1;
std::atomic<bool> stop{false};

void Wake() {
  const std::uint64_t one = 1;
  [[maybe_unused]] const auto written = write(wake, &one, sizeof(one));
}

int Listen(const std::string& path, mode_t mode) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (path.size() >= sizeof(address.sun_path)) throw axo_err::Value("socket", path);
  path.copy(address.sun_path, path.size());
  const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (fd < 0) throw axo_err::System("socket", errno);
  axo_file::RemoveFile(path);  // left by a process that was killed: this one holds the manager's lock
  // Nobody gets in between the making of the socket and its rights.
  const mode_t before = umask(0777);
  const int bound = bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address));
  const int error = errno;
  umask(before);
  if (bound || chmod(path.c_str(), mode) || listen(fd, SOMAXCONN)) {
    close(fd);
    throw axo_err::System("bind", bound ? error : errno);
  }
  return fd;
}

}  // namespace

struct Server::Impl {
  struct Client {
    Client(int descriptor, Door in, uid_t who, bool calls_itself)
        : fd(descriptor), door(in), user(who), nested(calls_itself) {}
    ~Client() { close(fd); }
    Client(const Client&) = delete;

    const int fd;
    const Door door;
    const uid_t user;
    const bool nested;  // this process asks itself in the middle of another request
    Framing framing;
    std::string data;  // the request as far as it has come, then what is left of the answer
    size_t held = 0;   // the request's size, until it is answered
    size_t sent = 0;
    enum { Reading, Working, Writing } phase = Reading;
    time_t heard = time(nullptr);
  };
  struct Answer {
    int fd;
    std::string text;
  };

  explicit Impl(const std::string& manager);
  ~Impl();

  void Watch(int fd, std::uint32_t events, int how);
  void Accept(int listener);
  void Read(Client& client);
  void Start(Client& client);
  void Write(Client& client);
  void Finished();
  void DropSilent();
  void Handle(const epoll_event& event);
  size_t Working() const;
  bool IsCrowded(uid_t user) const;
  bool HasRoom(const Client& client) const;
  void Reply(Client& client, std::string text);
  void Close();
  void SendAway();

  std::string manager;
  int poll = epoll_create1(EPOLL_CLOEXEC);
  std::map<int, Door> listeners;
  std::map<int, std::unique_ptr<Client>> clients;
  bool parking = false;
  std::vector<int> parked;  // clients that wait for the end to be decided
  Workers workers;
  axo_thread::Mutex mutex;  // guards the answers
  std::vector<Answer> answers;
};

Server::Impl::Impl(const std::string& name)
    : manager(name),
      workers(static_cast<size_t>(std::clamp(str::Int(axo_cf::GetParam("ConnectionLimit")), 4l, 500l)), MaxQueue) {
  wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  Watch(wake, EPOLLIN, EPOLL_CTL_ADD);
  const std::string base = "tmp/" + name;
  // Whoever may connect to the public one still has to say who he is; the others trust their caller.
  listeners[Listen(base + ".sock", 0666)] = Door::Public;
  listeners[Listen(base + ".adm.sock", 0600)] = Door::Admin;
  listeners[Listen(base + ".adm.internal", 0600)] = Door::Internal;
}

Server::Impl::~Impl() {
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

void Server::Impl::Accept(int listener) {
  while (true) {
    const int fd = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd < 0) return;
    ucred peer{};
    socklen_t size = sizeof(peer);
    getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &size);
    const Door door = listeners[listener];
    const bool nested = door == Door::Internal || peer.pid == getpid();
    if (!nested && IsCrowded(peer.uid)) {
      close(fd);
      continue;
    }
    clients[fd] = std::make_unique<Client>(fd, door, peer.uid, nested);
    if (parking && !nested) {
      parked.push_back(fd);
    } else {
      Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
    }
  }
}

// One user of this machine can't take all places, but for root, as whom the front server comes.
bool Server::Impl::IsCrowded(uid_t user) const {
  if (clients.size() >= MaxClients) return true;
  if (!user || clients.size() < MaxClients / 4) return false;
  const auto same = [user](const auto& entry) { return entry.second->user == user; };
  return std::count_if(clients.begin(), clients.end(), same) >= static_cast<long>(MaxClients / 4);
}

// Small requests always have: their number is limited.
bool Server::Impl::HasRoom(const Client& client) const {
  if (client.held <= SmallRequest || client.nested) return true;
  size_t all = 0;
  for (const auto& [fd, other] : clients) all += other->held;
  return all <= MaxHeld;
}

void Server::Impl::Read(Client& client) {
  char buffer[65536];
  bool closed = false;
  // After a while the others have their turn.
  for (int pieces = 0; !closed && pieces < 16; ++pieces) {
    const ssize_t got = recv(client.fd, buffer, sizeof(buffer), 0);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0 && errno == EAGAIN) break;
    closed = got <= 0;
    if (got > 0) client.data.append(buffer, static_cast<size_t>(got));
    if (client.framing.Look(client.data, false) != Framing::More) break;
  }
  client.heard = time(nullptr);
  client.held = client.data.size();
  if (!HasRoom(client)) return Reply(client, Refuse(client.door, "unavailable", "busy"));
  switch (client.framing.Look(client.data, closed)) {
    case Framing::More: return;
    case Framing::Complete: return Start(client);
    case Framing::Broken:
      AXO_LOG(logger, WARNING, "A request of %zu bytes makes no sense and is dropped", client.data.size());
      clients.erase(client.fd);
  }
}

void Server::Impl::Start(Client& client) {
  client.phase = Client::Working;
  Watch(client.fd, 0, EPOLL_CTL_MOD);
  const auto task = [this, fd = client.fd, door = client.door,
                     request = std::make_shared<std::string>(std::move(client.data))] {
    std::string text = Serve(door, std::move(*request));
    mutex.Lock();
    answers.push_back({fd, std::move(text)});
    mutex.Unlock();
    Wake();
  };
  client.data.clear();
  if (!workers.Add(task, client.nested)) Reply(client, Refuse(client.door, "unavailable", "busy"));
}

void Server::Impl::Reply(Client& client, std::string text) {
  client.data = std::move(text);
  client.held = 0;
  client.phase = Client::Writing;
  client.heard = time(nullptr);
  Write(client);
}

void Server::Impl::Finished() {
  std::uint64_t count;
  [[maybe_unused]] const auto got = read(wake, &count, sizeof(count));
  std::vector<Answer> finished;
  mutex.Lock();
  finished.swap(answers);
  mutex.Unlock();
  for (auto& answer : finished) {
    // A client stays as long as his request runs, so its number is still his.
    Reply(*clients.at(answer.fd), std::move(answer.text));
  }
}

void Server::Impl::Write(Client& client) {
  while (client.sent < client.data.size()) {
    const ssize_t sent = send(client.fd, client.data.data() + client.sent, client.data.size() - client.sent, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0 && errno == EAGAIN) return Watch(client.fd, EPOLLOUT, EPOLL_CTL_MOD);
    if (sent < 0) break;  // he is gone
    client.sent += static_cast<size_t>(sent);
    client.heard = time(nullptr);
  }
  clients.erase(client.fd);
}

void Server::Impl::DropSilent() {
  const time_t now = time(nullptr);
  for (const int fd : parked) clients.at(fd)->heard = now;  // it is us who keep him waiting
  std::erase_if(clients, [now](const auto& entry) {
    const Client& client = *entry.second;
    return client.phase != Client::Working && now - client.heard > SilentSeconds;
  });
}

void Server::Impl::Handle(const epoll_event& event) {
  const int fd = event.data.fd;
  if (fd == wake) return Finished();
  if (listeners.contains(fd)) return Accept(fd);
  const auto found = clients.find(fd);
  if (found == clients.end()) return;  // dropped by an event before this one
  Client& client = *found->second;
  if (client.phase == Client::Reading) return Read(client);
  if (client.phase == Client::Writing) return Write(client);
  // He is gone while his request runs. It runs to its end: what he asked for is not half done.
  epoll_ctl(poll, EPOLL_CTL_DEL, fd, nullptr);
}

size_t Server::Impl::Working() const {
  return static_cast<size_t>(std::count_if(
      clients.begin(), clients.end(), [](const auto& entry) { return entry.second->phase == Client::Working; }));
}

void Server::Impl::Close() {
  for (const char* suffix : {".sock", ".adm.sock", ".adm.internal"}) unlink(("tmp/" + manager + suffix).c_str());
  parking = false;
  for (const auto& [fd, door] : listeners) {
    Accept(fd);
    close(fd);
  }
  listeners.clear();
  for (const int fd : parked) Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
  parked.clear();
}

// The next process can't begin before this one has ended, so nobody may hold it up by saying nothing, or little.
void Server::Impl::SendAway() {
  std::vector<int> late;
  for (const auto& [fd, client] : clients)
    if (client->phase != Client::Working) late.push_back(fd);
  for (const int fd : late) {
    Client& client = *clients.at(fd);
    if (client.phase == Client::Reading) Reply(client, Refuse(client.door, "unavailable", "busy"));
    clients.erase(fd);
  }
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

// The end comes in two steps. While requests still run, new ones wait, but for those that a running one needs. Then the
// sockets go, and whoever had got through is served before the process ends; the others find the next one.
void Server::Run() {
  for (const auto& [fd, door] : impl_->listeners) impl_->Watch(fd, EPOLLIN, EPOLL_CTL_ADD);
  time_t checked = time(nullptr);
  time_t swept = 0;
  time_t stopped = 0;
  time_t closed = 0;
  while (!impl_->listeners.empty() || !impl_->clients.empty()) {
    epoll_event events[64];
    const int count = epoll_wait(impl_->poll, events, 64, 1000);
    for (int i = 0; i < count; ++i) {
      try {
        impl_->Handle(events[i]);
      } catch (const std::exception& e) {  // for lack of memory most likely: it costs one client, not all
        AXO_LOG(logger, ERROR, "A client is dropped: %s", e.what());
        impl_->clients.erase(events[i].data.fd);
      }
    }
    const time_t now = time(nullptr);
    if (now - checked > 5) {
      impl_->DropSilent();
      checked = now;
    }
    if (!stop && now - swept >= 60) {
      StartTasks();
      swept = now;
    }
    if (!stop) continue;
    if (!stopped) {
      stopped = now;
      impl_->parking = true;
    }
    if (now - stopped > str::Int(axo_cf::GetParam("LongRequest"))) AbortAll();
    if (!impl_->Working() && !impl_->listeners.empty()) {
      impl_->Close();
      closed = now;
    }
    if (closed && now - closed > LastSeconds) impl_->SendAway();
  }
  impl_->workers.Finish();
}

}  // namespace core
