/*
 * Runs a real webgated server in the test's own folder and talks to it over loopback sockets.
 * Front lays out that folder, starts the server there and waits until its port takes a connection;
 * Client, Raw, Get and Curl then play the visitors. Core listens on a Unix socket below tmp, where
 * the server finds it as a manager's process. Paths are relative to the current folder, which is
 * what ties server, Core and test files together. Destroying Front ends the server and fails the
 * test if a process stays behind.
 */
#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <functional>
#include <map>
#include <optional>
#include <thread>

#include "kit/testkit.h"

/// Looks again and again for some seconds.
inline bool Soon(const std::function<bool()>& condition, int seconds = 20) {
  // 100 tries a second, 10 ms apart: 20 seconds make 2000 tries. The time that the condition
  // itself takes comes on top, so a slow condition stretches the limit.
  for (int tries = seconds * 100; tries; --tries) {
    if (condition()) return true;
    axo_proc::Sleep(10);
  }
  return condition();
}

/// One connection of a client. Reading gives up after 30 seconds.
class Client {
 public:
  explicit Client(const std::string& ip, const std::string& from = "127.0.0.1", int port = 1500) {
    const axo_net::SockAddr server(ip, port), own(from, 0);
    const timeval limit{30, 0};
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
    setsockopt(socket_, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof(limit));
    // Port 0 lets the kernel pick the source port, while the source address decides as whom the
    // server sees this client. A failure is kept in open_ and is no test failure, because callers
    // also probe ports that should be closed.
    open_ = !bind(socket_, own.addr(), own.addrsize()) && !connect(socket_, server.addr(), server.addrsize());
  }

  explicit operator bool() const { return open_; }
  int fd() const { return socket_; }
  bool Send(const std::string& text) const {
    // A server that has hung up gives an error here instead of a SIGPIPE that would end the test.
    // A send cut short by the time limit counts as failed, too.
    return send(socket_, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size());
  }
  /// Up to that text, or to the end.
  std::string Read(const std::string& end = {}) const {
    std::string text;
    for (char buffer[65536]; end.empty() || text.find(end) == std::string::npos;) {
      // With an end text it takes single bytes, so that nothing behind that text is swallowed and
      // a later Read finds it.
      const ssize_t got = recv(socket_, buffer, end.empty() ? sizeof(buffer) : 1, 0);
      // A close, an error and the time limit all end the reading alike; the caller gets what came
      // until then.
      if (got <= 0) break;
      text.append(buffer, static_cast<size_t>(got));
    }
    return text;
  }

 private:
  const ResHandle socket_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  bool open_ = false;
};

/// The front server in an installation that is the test's folder. Its address is its own, so that tests run side by
/// side.
class Front {
 public:
  /// Starts it with these lines in its "listen" block.
  explicit Front(const std::string& lines = {}) : Front({}, "listen {\n ip " + Ip() + "\n " + lines + "\n}\n") {}
  Front(const std::string& arguments, const std::string& config) {
    Install();
    // Without the file, the server has its settings from the command line alone.
    if (config.empty()) {
      axo_file::Remove("etc/webgated.conf");
    } else {
      testkit::WriteFile("etc/webgated.conf", config);
    }
    const auto out = testkit::Shell("sbin/webgated " + arguments);
    EXPECT_EQ(out.code, 0) << out.text;
    output = out.text;
    // The command may return before the port is open, so a connection that succeeds is the sign
    // that tests can begin.
    EXPECT_TRUE(Soon([] { return bool(Client(Ip())); })) << Log();
  }
  ~Front() {
    const auto pid = Pid();
    // Signal 0 or a negative number as pid would reach a whole group of processes, among them the
    // test.
    if (pid > 0) kill(pid, SIGTERM);
    const bool gone = Soon([] { return Processes().empty(); }, 10);
    EXPECT_TRUE(gone) << Log();
    // What is left has already failed the test; it is killed so that it can't hold the address any
    // longer.
    for (const int left : Processes()) kill(left, SIGKILL);
  }
  Front(const Front&) = delete;

  static std::string Ip() {
    const int pid = getpid();
    // Spreads the pid over three bytes from 1 to 250 each. Pid 70000 gives 1 + 1, 70000 / 250 %
    // 250 = 30 and 1 + 0, hence 127.2.30.1.
    return str::Format("127.%d.%d.%d", 1 + pid / 62500 % 250, pid / 250 % 250, 1 + pid % 250);
  }
  static int Pid() { return static_cast<int>(str::Int(axo_file::ReadE("var/webgated.pid"))); }
  static std::string Log() { return axo_file::ReadE("var/webgated.log"); }

  /// Its processes, masters and workers.
  static std::vector<int> Processes() {
    std::vector<int> all;
    axo_proc::List("webgated", all, true);
    std::erase_if(all, [](int pid) {
      char path[4096] = {};
      // Servers of other tests have the same name, but another working folder. A process whose
      // link can't be read, perhaps because it has just ended, is left out. readlink writes no
      // final zero, so the last byte of the zeroed buffer stays free for it.
      return readlink(str::Format("/proc/%d/cwd", pid).c_str(), path, sizeof(path) - 1) < 0 ||
             path != testkit::WorkDir();
    });
    return all;
  }

  /// Sends a request as it stands and reads what comes until the server closes the connection.
  static std::string Raw(const std::string& request, const std::string& from = "127.0.0.1") {
    const Client client(Ip(), from);
    client.Send(request);
    return client.Read();
  }
  /// The answer to a plain GET: status, headers, body.
  static std::string Get(const std::string& path, const std::string& headers = {},
                         const std::string& from = "127.0.0.1") {
    // HTTP/1.0 without keep-alive makes the server close after its answer, which is what Read
    // waits for. Extra headers must each bring their own line end.
    return Raw("GET " + path + " HTTP/1.0\r\nHost: panel.test\r\n" + headers + "\r\n", from);
  }
  /// Calls curl over HTTPS with these arguments and the address of the path behind them.
  static testkit::Output Curl(const std::string& arguments, const std::string& path) {
    // The arguments reach the shell as they are, so callers quote them; only the address is quoted
    // here. With -k curl accepts a certificate that nobody has signed.
    return testkit::Shell("timeout 60 curl -sk " + arguments + " " +
                          testkit::Quote("https://" + Ip() + ":1500" + path));
  }

  std::string output;  // what it said when it started

 private:
  static void Install() {
    // The link to lib marks a folder that is laid out already, so that a second Front in it leaves
    // its files alone.
    if (axo_file::Exists("lib")) return;
    for (const char* folder : {"bin", "sbin", "tmp", "etc", "var", "cgi", "skins"}) axo_file::MkDir(folder);
    axo_file::CopyFile(testkit::PanelDir() + "/bin/launcher", "bin/launcher");
    axo_file::MkLink(testkit::PanelDir() + "/lib", "lib");
    axo_file::MkLink("../bin/launcher", "sbin/webgated");
  }
};

/// In place of a manager's core process: answers each request on its socket by a function.
class Core {
 public:
  struct Request {
    // A multimap, so that a variable that is sent twice shows up twice.
    std::multimap<std::string, std::string> env;
    std::string body;

    std::string operator[](const std::string& name) const {
      const auto found = env.find(name);
      return found == env.end() ? "" : found->second;
    }
  };
  using Answer = std::function<std::string(const Request&)>;

  Core(const std::string& name, Answer answer, bool reads_body = true)
      : path_("tmp/" + name + ".sock"), answer_(std::move(answer)), reads_body_(reads_body) {
    axo_file::MkDir("tmp");
    // bind fails on a path that exists, such as a socket file left by an earlier Core.
    axo_file::RemoveFile(path_);
    const axo_net::SockAddr address(path_);
    EXPECT_EQ(bind(listener_, address.addr(), address.addrsize()), 0);
    // Connecting to a Unix socket takes write permission on its file; this grants it to every
    // user, whatever the umask is.
    chmod(path_.c_str(), 0666);
    listen(listener_, 500);
    // Starts last, when the socket listens and all members that Accept uses exist.
    thread_ = std::thread([this] { Accept(); });
  }
  ~Core() {
    // Wakes the thread that blocks in accept4, which then fails and ends Accept. Once that thread
    // is joined nobody adds to clients_, so the loop below needs no lock. It waits for answers
    // that are still being made.
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    for (auto& client : clients_) client.join();
    axo_file::RemoveFile(path_);
  }

 private:
  void Accept() {
    for (;;) {
      const ResHandle client(accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC));
      if (!client) return;
      clients_.emplace_back([this, client] { Serve(client); });
    }
  }
  // Reads variables until a length of zero, then the body, and sends the answer. Each variable is
  // an 8-byte length in the machine's own byte order and then that many bytes of text: HTTPS=on
  // comes as the number 8 and those 8 characters. A connection that ends before the zero gets no
  // answer.
  void Serve(int fd) const {
    Request request;
    const auto read = [fd](std::uint64_t size) {
      std::string text(size, '\0');
      // MSG_WAITALL gathers the whole size even if it comes in pieces; the text is shorter only if
      // the peer closes or an error cuts it off.
      text.resize(size ? static_cast<size_t>(std::max<ssize_t>(recv(fd, text.data(), size, MSG_WAITALL), 0)) : 0);
      return text;
    };
    for (;;) {
      std::uint64_t size = 0;
      const std::string length = read(sizeof(size));
      if (length.size() < sizeof(size)) return;
      std::memcpy(&size, length.data(), sizeof(size));
      if (!size) break;
      std::string value = read(size);
      // Cuts the name off the front, so that value keeps what is behind the first equals sign.
      const std::string name = str::GetWord(value, '=');
      request.env.emplace(name, value);
    }
    if (reads_body_) request.body = read(static_cast<std::uint64_t>(str::Int64(request["CONTENT_LENGTH"])));
    const std::string answer = answer_(request);
    send(fd, answer.data(), answer.size(), MSG_NOSIGNAL);
  }

  const std::string path_;
  const Answer answer_;
  const bool reads_body_;
  const ResHandle listener_{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::thread thread_;
  std::list<std::thread> clients_;
};
