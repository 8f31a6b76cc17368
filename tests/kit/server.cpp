#include "kit/server.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <stdexcept>

namespace testkit {
namespace {

sockaddr_in Loopback(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

bool Answers(int port) {
  const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const auto address = Loopback(port);
  const bool answers = connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  close(fd);
  return answers;
}

}  // namespace

void Must(const std::string& line) {
  const auto done = Shell(line);
  if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
}

std::string Seclude() {
  if (unshare(CLONE_NEWNET | CLONE_NEWNS) != 0 || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
    return "a network of its own is for root";
  Must("ip link set lo up");
  std::filesystem::permissions(WorkDir(), std::filesystem::perms(0711));  // servers change to users of their own
  return "";
}

void Cover(const std::string& machines, const std::string& with) {
  if (mount(with.c_str(), machines.c_str(), nullptr, MS_BIND, nullptr) != 0)
    throw std::runtime_error("cannot cover " + machines);
}

void Uncover(const std::string& machines) {
  umount2(machines.c_str(), MNT_DETACH);
}

std::string Certificate(const std::string& host) {
  const std::string make = "openssl req -newkey rsa:2048 -nodes -days 2 -subj ";
  if (!std::filesystem::exists("ca.pem")) Must(make + "/CN=authority -x509 -keyout ca.key -out ca.pem");
  WriteFile(host + ".ext", "subjectAltName=DNS:" + host);
  Must(make + "/CN=" + host + " -keyout " + host + ".pem -out " + host + ".csr && openssl x509 -req -days 2 -in " +
       host + ".csr -CA ca.pem -CAkey ca.key -CAcreateserial -extfile " + host + ".ext >>" + host + ".pem");
  return WorkDir() + "/" + host + ".pem";
}

void TrustOwnAuthority() {
  Must("mkdir -p authorities && cd authorities && cp ../ca.pem . && openssl rehash . && cp ca.pem ca-certificates.crt");
  Cover("/etc/ssl/certs", "authorities");
}

Server::Server(const std::string& line, int port) : end_(SIGTERM) {
  Start("exec " + line, [port] { return Answers(port); });
}

Server::Server(const std::string& line, const std::string& ready, int end) : end_(end) {
  Start(line, [&ready] { return Shell(ready).code == 0; });
}

void Server::Start(const std::string& line, const std::function<bool()>& ready) {
  static int count = 0;
  const std::string log = WorkDir() + "/server" + std::to_string(++count) + ".log";
  pid_ = fork();
  if (pid_ == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    setpgid(0, 0);
    const int out = open(log.c_str(), O_CREAT | O_WRONLY | O_TRUNC | O_CLOEXEC, 0600);
    dup2(open("/dev/null", O_RDONLY), 0);
    dup2(out, 1);
    dup2(out, 2);
    execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    _exit(127);
  }
  for (int i = 0; i < 2400; ++i) {
    if (ready()) return;
    if (waitpid(pid_, nullptr, WNOHANG) == pid_) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  throw std::runtime_error(line + " did not start: " + ReadFile(log));
}

Server::~Server() {
  kill(pid_, end_);
  for (int i = 0; i < 100 && waitpid(pid_, nullptr, WNOHANG) == 0; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  kill(-pid_, SIGKILL);  // helpers that it has left behind
  waitpid(pid_, nullptr, 0);
}

Impostor::Impostor(int port, std::string text) : socket_(socket(AF_INET, SOCK_STREAM, 0)), text_(std::move(text)) {
  const int on = 1;
  setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  const auto address = Loopback(port);
  if (bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 || listen(socket_, 20) != 0)
    throw std::runtime_error("port " + std::to_string(port) + " is taken");
  thread_ = std::thread([this] {
    for (int client; (client = accept(socket_, nullptr, nullptr)) >= 0; close(client)) {
      ++connections_;
      char piece[4096];
      pollfd input{client, POLLIN, 0};
      while (poll(&input, 1, 100) == 1 && recv(client, piece, sizeof piece, 0) > 0) {
      }
      send(client, text_.data(), text_.size(), MSG_NOSIGNAL);
    }
  });
}

Impostor::~Impostor() {
  shutdown(socket_, SHUT_RDWR);
  thread_.join();
  close(socket_);
}

}  // namespace testkit
