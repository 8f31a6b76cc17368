#include "port.h"

#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

#include "config.h"
#include "crowd.h"

namespace {

axo_log::Module logger("main", "core");

constexpr int kBacklog = 500;
constexpr int kPause = 1000;  // milliseconds without accepting after the system had no room for a connection

void Drop(int fd) {
  crowd::Remove(fd);
  shutdown(fd, SHUT_RDWR);
  close(fd);
}

}  // namespace

class Main::Port : public Binding {
 public:
  explicit Port(const Binding& binding) : Binding(binding) {
    if (!fd) fd = Listen(ip, port);
    plain_ = std::make_unique<Daemon>(*this, false);
    tls_ = std::make_unique<Daemon>(*this, true);
  }

  ~Port() {
    for (const auto& connection : waiting_) close(connection.fd);
  }

  void GetListen(Events& events) {
    if (fd && pause_until_ <= Events::CurrentTime()) events.Expect(fd, Events::In);
  }
  void GetEvents(Events& events);
  void Process(const Events& events, int& load);

 private:
  /// Accepted, but hasn't said anything yet.
  struct ConnDesc {
    int fd;
    long long deadline;
  };

  static ResHandle Listen(const std::string& address, int port);
  void Accept(int& load);
  bool Sort(const Events& events, ConnDesc& connection);

  std::unique_ptr<Daemon> plain_;
  std::unique_ptr<Daemon> tls_;
  std::list<ConnDesc> waiting_;
  long long pause_until_ = 0;
};

ResHandle Main::Port::Listen(const std::string& address, int port) {
  const axo_net::SockAddr where(address, port);
  // Other processes of ours inherit it.
  const ResHandle socket(::socket(where.family(), SOCK_STREAM | SOCK_NONBLOCK, 0));
  if (!socket) throw std::runtime_error("socket");
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
  // After a boot an address can be late.
  setsockopt(socket, IPPROTO_IP, IP_FREEBIND, &on, sizeof(on));
  // Else IPv4 clients come with addresses that no rule for IPv4 knows.
  if (where.family() == AF_INET6) setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof(on));
  if (bind(socket, where.addr(), where.addrsize())) throw std::runtime_error("bind");
  if (listen(socket, kBacklog)) throw std::runtime_error("listen");
  return socket;
}

void Main::Port::GetEvents(Events& events) {
  plain_->GetEvents(events);
  tls_->GetEvents(events);
  for (const auto& connection : waiting_) {
    events.Expect(connection.fd, Events::In);
    events.SetTimeout(connection.deadline + 1);
  }
  if (pause_until_ > Events::CurrentTime()) events.SetTimeout(pause_until_);
}

void Main::Port::Process(const Events& events, int& load) {
  plain_->ProcessConnections(events);
  tls_->ProcessConnections(events);
  std::erase_if(waiting_, [&](ConnDesc& connection) { return Sort(events, connection); });
  if (fd && events.HasIn(fd)) Accept(load);
}

void Main::Port::Accept(int& load) {
  // A process that listens beyond its load does so because nobody else does.
  const bool crowded = load > kMaxLoad;
  while (load <= (crowded ? kCrowdedLoad : kMaxLoad)) {
    const int socket = accept4(fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket >= 0) {
      waiting_.push_back({socket, Events::CurrentTime() + timeout * 1000LL});
      ++load;
      crowd::Add(socket);
      continue;
    }
    // The client went before we came, or another process was faster.
    if (errno == ECONNABORTED || errno == EINTR || errno == EPROTO) continue;
    if (errno == EAGAIN) return;
    AXO_LOG(logger, WARNING, "Accept error %d. No new connections for a second", errno);
    pause_until_ = Events::CurrentTime() + kPause;
    return;
  }
}

// Whether the connection need not be looked at any more: it has spoken, or is gone.
bool Main::Port::Sort(const Events& events, ConnDesc& connection) {
  if (connection.deadline < Events::CurrentTime()) {
    AXO_LOG(logger, WARNING, "Shutdown bad connection %d. timeout", connection.fd);
    Drop(connection.fd);
    return true;
  }
  if (!events.HasIn(connection.fd)) return false;
  char first = 0;
  errno = 0;
  if (recv(connection.fd, &first, 1, MSG_PEEK) == 1) {
    AXO_LOG(logger, TRACE, "%s Recv %d: %02X", "Process", connection.fd, static_cast<unsigned>(first));
    const bool plain = first != 0x16;  // with which each TLS connection begins
    crowd::Remove(connection.fd);  // until the library has taken it
    (plain ? plain_ : tls_)->AddConnection(connection.fd);
    return true;
  }
  if (errno == EAGAIN) {
    AXO_LOG(logger, WARNING, "Select try to trick us %d", connection.fd);
    connection.deadline -= 1000;
    return false;
  }
  AXO_LOG(logger, WARNING, "Shutdown bad connection %d errno %d", connection.fd, errno);
  Drop(connection.fd);
  return true;
}

Main::Main(BindingList& bindings) {
  for (const auto& binding : bindings) {
    AXO_LOG(logger, INFO,
            "Adding binding. IP:'%s', port: %d, cert key: '%s', cert path: '%s', ca cert path: '%s', cgi path: '%s', "
            "fd: %d, ssl_cipher: '%s'",
            binding.ip.c_str(), binding.port, binding.certkey.c_str(), binding.cert.c_str(), binding.cacert.c_str(),
            binding.cgi.c_str(), binding.fd.fd(), binding.ssl_cipher.c_str());
    try {
      ports_.push_back(std::make_shared<Port>(binding));
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Failed to listen: ip '%s', port '%d'. Reason: %s", binding.ip.c_str(), binding.port,
              e.what());
    }
  }
  bindings.clear();
  if (ports_.empty()) throw std::runtime_error("All bindings failed. Nothing to listen");
}

void Main::GetListen(Events& events) {
  for (const auto& port : ports_) port->GetListen(events);
}

template <class Action>
void Main::ForPorts(Action action) {
  for (const auto& port : ports_) {
    try {
      action(*port);
    } catch (const std::exception& e) {
      // The others go on, and so does this one in the next turn.
      AXO_LOG(logger, ERROR, "Port %d: %s", port->port, e.what());
    }
  }
}

void Main::GetEvents(Events& events) {
  ForPorts([&](Port& port) { port.GetEvents(events); });
}

int Main::Process(const Events& events, int load) {
  ForPorts([&](Port& port) { port.Process(events, load); });
  return load;
}

void Main::Shutdown() {
  for (const auto& port : ports_) port->fd.Close();
  settings_.Close();
}

ResHandle Main::Settings() {
  if (settings_) return settings_;
  const axo_file::Attrs folder(0751);
  axo_file::MkDir("tmp", &folder);
  const axo_file::Tmp file("tmp/webgated");
  ResHandle settings(open(file.path.c_str(), O_RDWR));
  if (!settings) throw axo_file::Fail("open_w", file.path);

  std::string text;
  for (const auto& port : ports_) text += ConfigText(*port, port->fd);
  AXO_LOG(logger, EXTINFO, "Config: %s", text.c_str());
  if (write(settings, text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
    // With a part of it, the next process would listen nowhere, while we no longer do.
    AXO_LOG(logger, WARNING, "%s", "Failed to save current config");
    throw axo_file::Fail("write", file.path);
  }
  return settings_ = settings;
}
