/*
 * Fills a panel with numbered customers, and puts questions to the server. Crowd takes the next
 * free number, and Do puts that customer's name into a query of Making and sends it through Ask,
 * which throws on an error. Exchange goes past the panel and talks to a port over its own socket.
 * Now and Median turn such calls into figures in milliseconds.
 */
#pragma once
#include <arpa/inet.h>
#include <libaxo/axostr.h>
#include <libaxo/reshandle.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <future>
#include <string>
#include <vector>

#include "ask.h"

// A server full of customers, and those who ask it.
namespace bench {

using Times = std::vector<double>;  // milliseconds

// Given the CPU clock of a process, it tells the processor time used instead.
inline double Now(clockid_t clock = CLOCK_MONOTONIC) {
  timespec time{};
  clock_gettime(clock, &time);
  return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
}

// Sorts its own copy. Of an even count it takes the upper middle, such as the third of four; an
// empty list throws.
inline double Median(Times times) {
  std::sort(times.begin(), times.end());
  return times.at(times.size() / 2);
}

/// "#" is the customer's name.
struct Operation {
  std::string name, query;
};

inline void Do(const Operation& operation, const std::string& customer) {
  Ask("func=" + str::Replace(operation.query, "#", customer) + "&out=xml");
}

// Has to stay above Making, whose initialiser reads it.
inline const std::string Limits =
    "&limit_webdomains=5&limit_domains=5&limit_emaildomains=5&limit_emails=5&limit_db=5&limit_db_users=5"
    "&limit_ftp_users=5";

/// What each customer has.
inline const std::vector<Operation> Making = {
    {"new customer", "user.edit&sok=ok&name=#&passwd=#-secret" + Limits},
    {"new zone", "domain.edit&sok=ok&su=#&name=#.example&ip_existing=192.0.2.1"},
    {"new site", "webdomain.edit&sok=ok&su=#&name=#.example&ipaddrs=192.0.2.1&log_access=off"},
    {"new database", "db.edit&sok=ok&su=#&server=MySQL&name=#&username=#&password=#-secret"},
    {"new mail domain", "emaildomain.edit&sok=ok&su=#&name=#.example"},
    {"new mail box", "email.edit&sok=ok&su=#&name=info&domainname=#.example&passwd=#-secret"},
    {"new FTP account", "ftp.user.edit&sok=ok&su=#&name=#ftp&passwd=#-secret"},
};

/// The customers "c1", "c2" and on.
class Crowd {
 public:
  /// Until there are so many, with several clients at once.
  void Grow(int count, int clients = 1) {
    const auto make = [this, count] {
      // The atomic increment gives a number to one client only. Each client ends by taking one too
      // many: four of them growing to 100 leave 104.
      for (int number; (number = ++size_) <= count;) {
        for (const Operation& operation : Making) Do(operation, "c" + std::to_string(number));
        if (number % 100 == 0) printf("%d customers after %.0f s\n", number, (Now() - began_) / 1000);
      }
    };
    std::vector<std::future<void>> all;
    while (clients-- > 0) all.push_back(std::async(std::launch::async, make));
    // Rethrows what a client's Do threw, and size_ then isn't set back.
    for (auto& client : all) client.get();
    // Takes back the surplus, or the next call would skip numbers.
    size_ = count;
  }

  int size() const { return size_; }

 private:
  const double began_ = Now();
  std::atomic<int> size_ = 0;
};

/// What a port of the server answers, on a stream until it closes it; empty when it doesn't answer.
inline std::string Exchange(int type, int port, const std::string& question) {
  const ResHandle peer(socket(AF_INET, type | SOCK_CLOEXEC, 0));
  const timeval patience{5, 0};
  // Five seconds for each call on the socket, not for the whole exchange.
  for (const int way : {SO_RCVTIMEO, SO_SNDTIMEO}) setsockopt(peer, SOL_SOCKET, way, &patience, sizeof patience);
  const sockaddr_in server{AF_INET, htons(port), {inet_addr("192.0.2.1")}};
  if (connect(peer, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0) return "";
  send(peer, question.data(), question.size(), MSG_NOSIGNAL);
  std::string answer;
  char piece[1024];
  ssize_t size;
  do {
    size = recv(peer, piece, sizeof piece, 0);
    // A failed or timed-out recv gives -1, which is taken as no bytes, so what came before it is
    // kept.
    answer.append(piece, std::max<ssize_t>(size, 0));
  } while (size > 0 && type == SOCK_STREAM);
  return answer;
}

}  // namespace bench
