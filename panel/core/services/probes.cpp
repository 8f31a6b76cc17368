/*
 * Finds out whether a daemon answers on its TCP port. GetValidator turns a protocol into a check;
 * the checks that use the network go through Ask, which connects, sends a question and returns the
 * first bytes. POP3, IMAP and SMTP compare these with the greeting of their protocol, while FTP
 * and HTTP settle for any result that isn't empty.
 */
#include <core/services/log.h>
#include <core/services/probes.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <libaxo/reshandle.h>
#include <sys/time.h>

#include <cerrno>

namespace services::check {
namespace {

// Holds for each blocking call, not for the whole exchange: a connect of 4 seconds and an answer
// after another 4 still pass.
constexpr timeval Patience = {5, 0};
constexpr size_t GreetingSize = 4;

bool Fails(const char* why) {
  AXO_DEBUG(logger, "%s", why);
  return false;
}

class Client {
 public:
  bool Conn(const std::string& host, int port) {
    std::string ip = host == "*" ? "127.0.0.1" : host;
    if (!test::Ip(ip)) {
      StringList addresses;
      ResolveHostname(host, addresses);
      if (addresses.empty()) {
        AXO_DEBUG(logger, "Failed to resolve hostname: '%s'", host.c_str());
        return false;
      }
      // Only the first address is tried, which is one of IPv4 if the name has any.
      ip = addresses.front();
    }
    AXO_DEBUG(logger, "Checking on ip '%s'", ip.c_str());
    const axo_net::SockAddr address(ip, port);
    const int made = socket(address.family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (made < 0) return Fails("Could not create socket");
    socket_ = made;
    // The limit for sending holds for connecting too.
    for (const int option : {SO_SNDTIMEO, SO_RCVTIMEO})
      setsockopt(made, SOL_SOCKET, option, &Patience, sizeof Patience);
    return connect(made, address.addr(), address.addrsize()) == 0 || Fails("Connect failed");
  }

  bool SendData(const std::string& data) {
    // Without MSG_NOSIGNAL, a peer that has closed the connection would end the whole process with
    // SIGPIPE.
    return send(socket_.fd(), data.data(), data.size(), MSG_NOSIGNAL) >= 0 || Fails("Send failed");
  }

  /// What came, filled up with zeros to that size; empty after a failure. A greeting may come in pieces.
  std::string Receive(size_t size) {
    std::string buffer(size, '\0');
    // Waits for four bytes, not for the full size: with a size of 1024, an answer of 300 bytes
    // ends the loop after one recv.
    for (size_t have = 0; have < std::min(size, GreetingSize);) {
      const ssize_t count = recv(socket_.fd(), buffer.data() + have, size - have, 0);
      if (count < 0 && errno == EINTR) continue;
      // An error after the first bytes doesn't discard them; the loop ends below and they are
      // returned.
      if (count < 0 && have == 0) {
        Fails("Recv failed");
        return {};
      }
      if (count <= 0) break;
      have += static_cast<size_t>(count);
    }
    return buffer;
  }

 private:
  ResHandle socket_;
};

std::string Ask(const char* probe, const std::string& host, int port, const std::string& question, size_t size) {
  AXO_DEBUG(logger, "%s", probe);
  Client client;
  if (!client.Conn(host, port)) return {};
  // The result of sending isn't looked at, since what Receive gets decides.
  client.SendData(question);
  return client.Receive(size);
}

}  // namespace

void ResolveHostname(const std::string& host, StringList& addresses) {
  AXO_DEBUG(logger, "Resolving '%s'...", host.c_str());
  StringVector found;
  for (const int family : {AF_INET, AF_INET6}) axo_net::GetHostIp(host, family, found);
  for (const auto& ip : found) {
    AXO_DEBUG(logger, "\tResolved to %s", ip.c_str());
    addresses.push_back(ip);
  }
}

bool CheckFtp(const std::string& host, int port) {
  return !Ask("Check FTP", host, port, "PASV\r\n", 1024).empty();
}

bool CheckHttp(const std::string& host, int port) {
  return !Ask("Check Http", host, port, "GET / HTTP/1.1\r\n\r\n", 1024).empty();
}

bool CheckPOP3(const std::string& host, int port) {
  return Ask("Check POP3", host, port, "\n", GreetingSize) == "+OK ";
}

bool CheckIMAP(const std::string& host, int port) {
  return Ask("Check IMAP", host, port, "\n", GreetingSize) == "* OK";
}

bool CheckSMTP(const std::string& host, int port) {
  const std::string greeting = Ask("Check SMTP", host, port, "", GreetingSize);
  // The server speaks first, so nothing is asked. "220-" opens a greeting of several lines; a
  // refusal such as "554 " fails.
  return greeting == "220 " || greeting == "220-";
}

bool CheckDNS(const std::string&, int) {
  AXO_DEBUG(logger, "Check DNS");
  return true;
}

bool nullCheck(const std::string&, int) {
  return false;
}

Validator GetValidator(ServicesType type) {
  // The order is that of ServicesType: Pop3 is 3 and picks CheckPOP3. A new protocol needs its
  // place here, and the range below must cover it.
  constexpr Validator validators[] = {nullCheck, CheckFtp, CheckHttp, CheckPOP3, CheckIMAP, CheckSMTP, CheckDNS};
  return validators[type >= Ftp && type <= Dns ? type : Unknown];
}

}  // namespace services::check
