/*
 * Records client connections and shuts down those that hold a place without moving data, or that
 * come from a crowded origin. Notify adds and removes records, and SetServed marks the time in
 * which a request is answered; a served connection is spared. MakeRoom frees places at once, while
 * Thin looks at most once a second and sets the time of its next look. They share guests without a
 * lock, so they must run in one thread.
 */
#include "crowd.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstddef>
#include <map>
#include <string>
#include <tuple>
#include <vector>

namespace crowd {
namespace {

constexpr long long kUsableRate = 2048;  // bytes a second
constexpr long long kGreeting = 16384;   // a handshake and a head buy no time
constexpr size_t kMostOfOneAddress = 64;
constexpr long kFewOfOneAddress = 8;  // a browser has six
constexpr int kSecond = 1000, kLastWait = 60000;

struct Guest {
  int socket;
  std::string origin;
  long long since = Events::CurrentTime();  // the end of its last request
  long long moved_before = 0;
  bool served = false;
};

std::map<int, Guest> guests;

int SocketOf(MHD_Connection* connection) {
  return MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
}

// One machine can have all addresses of an IPv6 network.
std::string OriginOf(int socket) {
  sockaddr_in6 peer{};
  socklen_t size = sizeof(peer);
  getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size);
  // The first 8 of the 16 bytes are the network. An IPv4 key has 4 bytes, so the two kinds can't
  // meet.
  if (peer.sin6_family == AF_INET6) return {reinterpret_cast<const char*>(&peer.sin6_addr), 8};
  return {reinterpret_cast<const char*>(&peer) + offsetof(sockaddr_in, sin_addr), sizeof(in_addr)};
}

// Counts what has arrived and what the client has acknowledged; data that only waits to be sent
// doesn't count.
long long Moved(int socket) {
  tcp_info info{};
  socklen_t size = sizeof(info);
  getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
  return static_cast<long long>(info.tcpi_bytes_received + info.tcpi_bytes_acked);
}

// After 10 seconds a guest needs 16384 + 2048 * 10 = 36864 bytes since its last request. With no
// minimum age, a new one that has moved less than 16384 bytes stalls at once.
bool Stalls(const Guest& guest, long long for_at_least) {
  const long long age = Events::CurrentTime() - guest.since;
  return !guest.served && age >= for_at_least &&
         (Moved(guest.socket) - guest.moved_before - kGreeting) * kSecond < kUsableRate * age;
}

// Whoever owns the socket sees its end, and closes it.
void SendAway(int socket) {
  shutdown(socket, SHUT_RDWR);
  guests.erase(socket);
}

/// Each address's connections, the oldest first.
std::vector<std::vector<const Guest*>> ByOrigin() {
  std::map<std::string_view, std::vector<const Guest*>> found;
  for (const auto& [socket, guest] : guests) found[guest.origin].push_back(&guest);
  std::vector<std::vector<const Guest*>> origins;
  for (auto& [origin, own] : found) {
    std::ranges::sort(own, {}, &Guest::since);
    origins.push_back(std::move(own));
  }
  return origins;
}

}  // namespace

void Add(int socket) {
  guests.insert_or_assign(socket, Guest{socket, OriginOf(socket)});
}

void Remove(int socket) {
  guests.erase(socket);
}

void Notify(void*, MHD_Connection* connection, void**, MHD_ConnectionNotificationCode code) {
  code == MHD_CONNECTION_NOTIFY_STARTED ? Add(SocketOf(connection)) : Remove(SocketOf(connection));
}

void SetServed(MHD_Connection* connection, bool served) {
  const auto found = guests.find(SocketOf(connection));
  if (found == guests.end()) return;
  Guest& guest = found->second;
  guest.served = served;
  if (served) return;
  guest.since = Events::CurrentTime();
  guest.moved_before = Moved(guest.socket);
}

void MakeRoom(int places) {
  std::vector<std::tuple<long, long long, int>> turns;
  for (const auto& own : ByOrigin()) {
    long left = std::ssize(own);
    for (const Guest* guest : own) {
      // Take ten unserved guests of one address, all moving well: left is 10, then 9, so the two
      // oldest are greedy and the other eight stay. Their ranks, -10 and -9, sort before those of
      // smaller crowds.
      const bool greedy = left > kFewOfOneAddress && !guest->served;
      if (greedy || Stalls(*guest, 0)) turns.emplace_back(-left--, guest->since, guest->socket);
    }
  }
  std::ranges::sort(turns);
  for (const auto& [rank, since, socket] : turns)
    if (places-- > 0) SendAway(socket);
}

void Thin(Events& events, bool leaving) {
  static long long next = 0;
  if (guests.size() <= kMostOfOneAddress && !leaving) return;
  if (next <= Events::CurrentTime()) {
    next = Events::CurrentTime() + kSecond;
    for (const auto& own : ByOrigin()) {
      size_t left = own.size();
      for (const Guest* guest : own) {
        if (!(left > kMostOfOneAddress && Stalls(*guest, kSecond)) && !(leaving && Stalls(*guest, kLastWait))) continue;
        // The pointer is dead after this, but the others stay good, since erasing from a map moves
        // no element.
        SendAway(guest->socket);
        --left;
      }
    }
  }
  events.SetTimeout(next);
}

}  // namespace crowd
