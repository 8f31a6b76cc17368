/*
 * Answers HTTP/1.1 requests on loopback with what a handler returns, one request to a connection.
 * The constructor opens the socket and starts a thread that accepts; for each client this starts
 * another thread, in which Serve reads the request through a chain of OpenSSL BIOs, calls the
 * handler under a lock and sends the answer. A standard exception on that way ends just the one
 * connection. The destructor ends the accepting before it waits for the clients, so whatever the
 * handler refers to has to outlive the object.
 */
#include "kit/service.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <openssl/bio.h>
#include <openssl/ssl.h>
#include <sched.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace testkit {
namespace {

struct Freer {
  // Frees the BIOs behind the first one, too. The socket's BIO is the last, and closes the
  // descriptor.
  void operator()(BIO* chain) const { BIO_free_all(chain); }
};
using Connection = std::unique_ptr<BIO, Freer>;

std::string Line(BIO* from) {
  char piece[65536];
  const int size = BIO_gets(from, piece, sizeof piece);
  if (size <= 0) throw std::runtime_error("the client has gone");
  std::string line(piece, static_cast<size_t>(size));
  // For a blank line find_last_not_of gives npos, and npos + 1 is 0, so the result is empty. That
  // ends the headers.
  return line.substr(0, line.find_last_not_of("\r\n") + 1);
}

void Read(BIO* from, size_t size, std::string& body) {
  const size_t begin = body.size();
  body.resize(begin + size);
  // BIO_read may bring less than was asked for. Pieces of at most 1 MiB keep the size within an
  // int.
  for (size_t done = 0; done < size;) {
    const int piece =
        BIO_read(from, body.data() + begin + done, static_cast<int>(std::min<size_t>(size - done, 1 << 20)));
    if (piece <= 0) throw std::runtime_error("the request breaks off");
    done += static_cast<size_t>(piece);
  }
}

void Send(BIO* to, const std::string& text) {
  for (size_t done = 0; done < text.size();) {
    const int piece =
        BIO_write(to, text.data() + done, static_cast<int>(std::min<size_t>(text.size() - done, 1 << 20)));
    if (piece <= 0) throw std::runtime_error("the client has gone");
    done += static_cast<size_t>(piece);
  }
  // The buffer in the chain holds text back until it is flushed, and the client may be waiting for
  // just that.
  BIO_flush(to);
}

Service::Request ReadRequest(BIO* client) {
  Service::Request request;
  const auto first = Line(client);
  const size_t blank = first.find(' ');
  request.method = first.substr(0, blank);
  // In "GET /a?b HTTP/1.1" the blanks are at 3 and 8, so the target has 8 - 3 - 1 = 4 characters
  // from 4 on.
  request.target = first.substr(blank + 1, first.rfind(' ') - blank - 1);
  for (std::string line; !(line = Line(client)).empty();) {
    const size_t colon = line.find(':');
    auto name = line.substr(0, colon);
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
    // A header without a value gives npos here; min makes it the line's length, from which substr
    // returns an empty text.
    request.headers[name] = line.substr(std::min(line.size(), line.find_first_not_of(' ', colon + 1)));
  }
  // Has to precede the body, for such a client may hold it back until it reads this.
  if (request.headers.contains("expect")) Send(client, "HTTP/1.1 100 Continue\r\n\r\n");
  if (request.headers.contains("content-length")) {
    Read(client, std::stoull(request.headers["content-length"]), request.body);
  } else if (request.headers.contains("transfer-encoding")) {
    // A chunk's size is hexadecimal: "1a" announces 26 bytes. The size 0 ends the loop.
    while (const size_t size = std::stoull(Line(client), nullptr, 16)) {
      Read(client, size, request.body);
      // The line end that follows the chunk's data; left there, it would be read as the next size.
      Line(client);
    }
    Line(client);
  }
  return request;
}

std::string Text(const Service::Request& request, Service::Answer answer) {
  // insert leaves a Content-Length of the handler's as it is.
  answer.headers.insert({"Content-Length", std::to_string(answer.body.size())});
  std::string text = "HTTP/1.1 " + std::to_string(answer.status) + " Answer\r\nConnection: close\r\n";
  for (const auto& [name, value] : answer.headers) text += name + ": " + value + "\r\n";
  return text + "\r\n" + (request.method == "HEAD" ? "" : answer.body);
}

}  // namespace

Service::Service(Handler handler, const Place& place) : handler_(std::move(handler)) {
  if (!place.certificate.empty()) {
    // Comes before Listen, which chooses between http and https by tls_.
    tls_ = SSL_CTX_new(TLS_server_method());
    if (SSL_CTX_use_certificate_file(tls_, place.certificate.c_str(), SSL_FILETYPE_PEM) != 1 ||
        SSL_CTX_use_PrivateKey_file(tls_, place.certificate.c_str(), SSL_FILETYPE_PEM) != 1)
      throw std::runtime_error("no certificate and key in " + place.certificate);
  }
  // Only the thread that makes the socket moves into the system; the socket stays there.
  std::thread([&] { Listen(place); }).join();
  if (socket_ < 0) throw std::runtime_error("port " + std::to_string(place.port) + " is taken");
  thread_ = std::thread([this] {
    // Writing to a client that has hung up would otherwise end the test program by SIGPIPE. The
    // clients' threads inherit the mask.
    sigset_t gone;
    sigemptyset(&gone);
    sigaddset(&gone, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &gone, nullptr);
    for (int client; (client = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0 || !ends_;)
      if (client >= 0) clients_.emplace_back([this, client] { Serve(client); });
  });
}

Service::~Service() {
  // The order matters: shutdown wakes accept4 with an error, and the loop ends only if ends_ is
  // set by then. The thread appends to clients_, so it is joined before they are.
  ends_ = true;
  shutdown(socket_, SHUT_RDWR);
  thread_.join();
  for (auto& client : clients_) client.join();
  close(socket_);
  SSL_CTX_free(tls_);
}

void Service::Listen(const Place& place) {
  if (place.system) {
    const int space = open(("/proc/" + std::to_string(place.system) + "/ns/net").c_str(), O_RDONLY | O_CLOEXEC);
    const bool inside = setns(space, CLONE_NEWNET) == 0;
    close(space);
    if (!inside) return;
  }
  const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
  setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in at{};
  at.sin_family = AF_INET;
  at.sin_port = htons(static_cast<uint16_t>(place.port));
  at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof at;
  if (bind(fd, reinterpret_cast<sockaddr*>(&at), size) != 0 || listen(fd, 50) != 0) {
    close(fd);
    return;
  }
  // For port 0 the kernel has chosen one, and this tells which.
  getsockname(fd, reinterpret_cast<sockaddr*>(&at), &size);
  address_ = (tls_ ? "https://localhost:" : "http://127.0.0.1:") + std::to_string(ntohs(at.sin_port));
  socket_ = fd;
}

void Service::Serve(int fd) {
  const timeval patience{10, 0};  // for clients that connect and say nothing
  setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  Connection client(BIO_new_socket(fd, BIO_CLOSE));
  if (tls_) client.reset(BIO_push(BIO_new_ssl(tls_, 0), client.release()));
  // The buffer goes on top because BIO_gets needs it to read lines.
  client.reset(BIO_push(BIO_new(BIO_f_buffer()), client.release()));
  try {
    const auto request = ReadRequest(client.get());
    Answer answer;
    {
      // Covers the handler alone, so a slow client doesn't hold up the others.
      const std::lock_guard lock(one_at_a_time_);
      answer = handler_(request);
    }
    Send(client.get(), Text(request, std::move(answer)));
    if (tls_) BIO_ssl_shutdown(client.get());
  } catch (const std::exception&) {
    // It has gone, or the handler wants it to see a connection that breaks off.
  }
}

}  // namespace testkit
