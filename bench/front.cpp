// The front server beside what it stands before. A file over kept HTTPS connections: at least 0.8 times as many a
// second as nginx with one worker. A panel request: at most 150 us more than the
// same one on the core's socket. The echo of a key in a terminal: at most twice as long as at the terminal's daemon.
// Packages: nginx-light shellinabox
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

namespace {

const std::string kIp = "127.18.5.1";
const std::string kCore = "tmp/panvera.sock";
constexpr int kFront = 1500, kNginx = 1600;

int Connect(const axo_net::SockAddr& address) {
  const int fd = socket(address.family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
  const timeval limit{5, 0};
  setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
  for (int tries = 500; tries && connect(fd, address.addr(), address.addrsize()); --tries) usleep(10000);
  return fd;
}

/// A kept HTTPS connection.
class Client {
 public:
  explicit Client(int port) : ssl_(SSL_new(Context())) {
    SSL_set_fd(ssl_, Connect({kIp, port}));
    if (SSL_connect(ssl_) != 1) throw std::runtime_error("no handshake");
  }
  ~Client() {
    close(SSL_get_fd(ssl_));
    SSL_free(ssl_);
  }
  Client(const Client&) = delete;

  void Send(const std::string& path) { Write("GET " + path + " HTTP/1.1\r\nHost: " + kIp + "\r\n\r\n"); }
  void Write(const std::string& request) { SSL_write(ssl_, request.data(), static_cast<int>(request.size())); }
  /// Up to the end of the answer, which is known; one in chunks has another one behind it.
  std::string Read(const std::string& end) {
    std::string answer;
    char buffer[16384];
    while (!answer.ends_with(end) && !answer.ends_with("\r\n0\r\n\r\n")) {
      const int got = SSL_read(ssl_, buffer, sizeof(buffer));
      if (got <= 0) throw std::runtime_error("the connection broke off");
      answer.append(buffer, static_cast<size_t>(got));
    }
    return answer;
  }

 private:
  static SSL_CTX* Context() {
    static SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
    return context;
  }
  SSL* ssl_;
};

/// Answers like a core process that has nothing to do.
void ServeCore() {
  const axo_net::SockAddr address(kCore);
  const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  bind(listener, address.addr(), address.addrsize());
  chmod(kCore.c_str(), 0666);
  listen(listener, 100);
  for (;;) {
    const int fd = accept(listener, nullptr, nullptr);
    std::string request;
    char buffer[65536];
    while (!request.ends_with(std::string(8, '\0'))) {
      const ssize_t got = recv(fd, buffer, sizeof(buffer), 0);
      if (got <= 0) break;
      request.append(buffer, static_cast<size_t>(got));
    }
    const std::string answer = "Content-Type: text/plain\n\nhere";
    send(fd, answer.data(), answer.size(), MSG_NOSIGNAL);
    close(fd);
  }
}

/// An installation with both servers, as long as the program runs.
class Place {
 public:
  Place() : folder_("/tmp/panel-bench") {
    const std::string panel = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "panel";
    std::filesystem::current_path(folder_.path);
    for (const char* name : {"bin", "sbin", "etc", "tmp", "skins", "shell"}) axo_file::MkDir(name);
    axo_file::CopyFile(panel + "/bin/launcher", "bin/launcher");
    axo_file::MkLink(panel + "/lib", "lib");
    axo_file::MkLink("../bin/launcher", "sbin/webgated");
    axo_file::Write("skins/page.css", std::string(4096, 'x') + "end");
    axo_file::Write("nginx.conf",
                    str::Format("user root; worker_processes 1; pid %s/nginx.pid; error_log stderr;"
                                "events {} http { keepalive_requests 100000000; access_log access.log;"
                                "server { listen %s:%d ssl; ssl_certificate etc/manager.crt;"
                                "ssl_certificate_key etc/manager.key; location /manimg/ { alias %s/skins/; } } }",
                                folder_.path.c_str(), kIp.c_str(), kNginx, folder_.path.c_str()));
    std::thread(ServeCore).detach();
    axo_proc::Execute({"sbin/webgated", kIp, std::to_string(kFront)}, 0).Result();
    Client wait(kFront);  // it has made the certificate
    axo_proc::Execute({"nginx", "-p", folder_.path, "-c", "nginx.conf"}, 0).Result();
  }
  ~Place() {
    for (const char* file : {"var/webgated.pid", "nginx.pid"})
      if (const long pid = str::Int(axo_file::ReadE(file))) kill(static_cast<pid_t>(pid), SIGTERM);
    std::filesystem::current_path("/");
  }

 private:
  axo_file::TmpDir folder_;
};

void Prepare() {
  static const Place place;
}

void File(benchmark::State& state, int port) {
  Prepare();
  std::list<Client> clients;
  for (int i = 0; i < 16; ++i) clients.emplace_back(port);
  const std::string file = "/manimg/page.css";
  for (auto& client : clients) client.Send(file);
  for (auto _ : state) {
    for (auto& client : clients) {
      client.Read("end");
      client.Send(file);  // the others' requests are on their way meanwhile
    }
  }
  state.SetItemsProcessed(state.iterations() * static_cast<long>(clients.size()));
}

void PanelThroughFront(benchmark::State& state) {
  Prepare();
  Client client(kFront);
  for (auto _ : state) {
    client.Send("/panvera?func=x");
    client.Read("here");
  }
}

void PanelOnItsSocket(benchmark::State& state) {
  Prepare();
  const std::string entry = "QUERY_STRING=func=x";
  const std::uint64_t size = entry.size();
  const std::string request = std::string(reinterpret_cast<const char*>(&size), 8) + entry + std::string(8, '\0');
  for (auto _ : state) {
    const int fd = Connect(axo_net::SockAddr(kCore));
    send(fd, request.data(), request.size(), 0);
    char buffer[1000];
    while (recv(fd, buffer, sizeof(buffer), 0) > 0) {
    }
    close(fd);
  }
}

std::string Behind(const std::string& text, const std::string& mark) {
  return text.substr(text.rfind(mark) + mark.size());
}

std::string Post(const std::string& path, const char* version, const std::string& form) {
  return "POST " + path + " " + version + "\r\nHost: " + kIp +
         "\r\nCookie: mses5=s\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: " +
         std::to_string(form.size()) + "\r\n\r\n" + form;
}

/// To a terminal through the front server, with a code that is empty.
struct ThroughFront {
  void Send(const std::string& form) { client.Write(Post("/shell/m/1//", "HTTP/1.1", form)); }
  std::string Read(const std::string& end) { return client.Read(end); }

  Client client{kFront};
};

/// To the daemon that the front server has started, as that speaks to it: a plain connection for each request.
struct AtDaemon {
  void Send(const std::string& form) {
    const std::string request = Post("/", "HTTP/1.0", form);
    fd = Connect(address);
    send(fd, request.data(), request.size(), MSG_NOSIGNAL);
  }
  std::string Read(const std::string&) {
    char buffer[1000];
    while (recv(fd, buffer, sizeof(buffer), 0) > 0) {
    }
    close(fd);
    return {};
  }

  const axo_net::SockAddr address{
      str::CGetWord(Behind(axo_file::Read("var/webgated.log"), "Start shell daemon on socket "), '\n')};
  int fd = -1;
};

/// As in a browser: one request waits for output while another brings the key.
template <class Way>
void Echo(benchmark::State& state) {
  Prepare();
  static const std::string terminal = [] {
    const axo_file::Attrs program(0500, 0, 0);
    axo_file::Replace("shell/m.s.1", "#!/bin/sh\nstty -icanon\nexec cat >/dev/null\n", &program);
    ThroughFront opener;
    opener.Send("width=80&height=24");
    const std::string id = str::CGetWord(Behind(opener.Read("}"), "\"session\":\""), '"');
    return "width=80&height=24&session=" + str::url::Encode(id);
  }();
  Way screen, keyboard;
  for (auto _ : state) {
    screen.Send(terminal);
    keyboard.Send(terminal + "&keys=78");
    screen.Read("}");
    keyboard.Read("</html>\n");
  }
}

}  // namespace

BENCHMARK_CAPTURE(File, Front, kFront)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK_CAPTURE(File, Nginx, kNginx)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(PanelThroughFront)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(PanelOnItsSocket)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(Echo<ThroughFront>)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(Echo<AtDaemon>)->Unit(benchmark::kMicrosecond)->UseRealTime();
