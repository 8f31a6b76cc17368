#include "forwarder.h"

#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <sys/socket.h>

#include <list>
#include <map>
#include <sstream>

#include "../config.h"
#include "../pages.h"
#include "../relay.h"

namespace {

axo_log::Module logger("ipmi", "core");

constexpr int kIdleLife = 600000;
constexpr int kFirstPort = 49000, kLastPort = 50000;
constexpr size_t kBuffer = 4096;
constexpr size_t kMostPairs = 32;  // anybody may connect, and the loop can watch only so many sockets

std::pair<int, int> PortRange() {
  BindingList blocks;
  for (const char* section : {"listen", "ipmiproxy"}) {
    std::istringstream text(axo_file::ReadE(kConfigFile));
    ParseConfig({}, text, blocks, section);
  }
  if (blocks.empty()) AXO_LOG(logger, WARNING, "%s", "WebgatedProxy: Empty binding got after parse!");
  const int first = blocks.empty() ? 0 : blocks.back().ipmiproxy_startport;
  const int last = blocks.empty() ? 0 : blocks.back().ipmiproxy_endport;
  AXO_DEBUG(logger, "WebgatedProxy: Got range (%i - %i) from webgated.conf", first, last);
  if (first > 0 && last >= first) return {first, std::min(last, 65535)};
  AXO_LOG(logger, WARNING,
          "Failed to get proper ports for IPMI proxy via webgated from config file, default values (%i - %i) will be "
          "used instead!",
          kFirstPort, kLastPort);
  return {kFirstPort, kLastPort};
}

class IpmiProxy {
 public:
  IpmiProxy(const std::string& own_ip, const axo_net::SockAddr& target) : target_(target) {
    listener_ = socket(axo_net::SockAddr(own_ip, 0).family(), SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (!listener_ || listener_ >= Events::kCapacity) return;
    const auto [first, last] = PortRange();
    for (int number = first; number <= last && port.empty(); ++number) {
      AXO_DEBUG(logger, "WebgatedProxy: Trying port %i", number);
      const axo_net::SockAddr address(own_ip, number);
      if (bind(listener_, address.addr(), address.addrsize()) || listen(listener_, 10)) {
        AXO_DEBUG(logger, "WebgatedProxy: Chosen port %i is unavailable", number);
        continue;
      }
      AXO_DEBUG(logger, "WebgatedProxy: Assigned port %i", number);
      port = std::to_string(number);
    }
  }

  void GetEvents(Events& events) const {
    if (pairs_.empty()) events.SetTimeout(expiry_ + 1);
    if (!port.empty()) events.Expect(listener_, Events::In);
    for (const auto& pair : pairs_) {
      pair.client.GetEvents(events, !pair.from_server.empty(), pair.from_client.size() < kBuffer);
      pair.server.GetEvents(events, !pair.from_client.empty(), pair.from_server.size() < kBuffer);
    }
  }

  void Process(const Events& events) {
    if (std::erase_if(pairs_, [&events](SockPair& pair) { return !pair.Process(events); })) {
      AXO_LOG(logger, EXT, "Drop IPMI connection on port %s", port.c_str());
      Touch();
    }
    if (!port.empty() && events.HasIn(listener_)) Accept();
  }

  void Touch() { expiry_ = Events::SameTime(kIdleLife); }
  bool IsOver() const { return pairs_.empty() && expiry_ < Events::CurrentTime(); }

  std::string port;

 private:
  struct SockPair {
    /// False when it is over. What one side has sent before it closed still reaches the other.
    bool Process(const Events& events) {
      const auto move = [&events](Link& side, std::string& out, std::string& in) {
        if (side && side.Process(events, out, in, kBuffer - in.size()) != Link::Open) side.Close();
      };
      move(client, from_server, from_client);
      move(server, from_client, from_server);
      return (client || (server && !from_client.empty())) && (server || (client && !from_server.empty()));
    }

    Link client, server;
    std::string from_client, from_server;
  };

  void Accept() {
    const ResHandle client(accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!client || client >= Events::kCapacity || pairs_.size() >= kMostPairs) return;
    SockPair pair{Link(client)};
    try {
      pair.server.Connect(target_);
    } catch (const std::runtime_error&) {
      return;  // no room now: he sees his connection end
    }
    pairs_.push_back(std::move(pair));
    AXO_LOG(logger, EXT, "New IPMI connection on port %s", port.c_str());
  }

  ResHandle listener_;
  const axo_net::SockAddr target_;
  std::list<SockPair> pairs_;
  long long expiry_ = 0;
};

std::map<std::string, IpmiProxy> forwarders;

}  // namespace

std::string ForwardPort(const std::string& own_ip, const std::string& board_ip, int port) {
  const std::string key = own_ip + " " + board_ip + ":" + std::to_string(port);
  IpmiProxy& forwarder = forwarders.try_emplace(key, own_ip, axo_net::SockAddr(board_ip, port)).first->second;
  forwarder.Touch();
  return forwarder.port;
}

void IpmiGetEvents(Events& events) {
  for (const auto& [key, forwarder] : forwarders) forwarder.GetEvents(events);
}

void IpmiProcess(const Events& events) {
  for (auto& [key, forwarder] : forwarders) forwarder.Process(events);
  std::erase_if(forwarders, [](const auto& entry) {
    if (entry.second.IsOver()) AXO_LOG(logger, EXT, "Stop IPMI proxy on port %s", entry.second.port.c_str());
    return entry.second.IsOver();
  });
}
