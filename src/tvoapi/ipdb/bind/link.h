#pragma once
#include <optional>
#include <string>

/// The network interfaces as they are now. An interface may be a label of one, such as "eth0:1".
namespace ippool::link {

/// Where new addresses go: the setting DefaultInterface, or the first interface that leads out of the server.
std::string Main();
/// The next free label of an interface.
std::string NextLabel(const std::string& interface);

struct Place {
  std::string interface;
  int prefix;
};
std::optional<Place> Find(const std::string& ip);
bool HasAddress(const std::string& interface, int family);
/// Whether programs can use the address; it is waited for, up to ten seconds.
bool Works(const std::string& ip);

// Throw errors of type "ipbind".
void Add(const std::string& ip, const Place& place);
void AddGateway(const std::string& gateway);
// These only log.
void Drop(const std::string& ip, const Place& place);
void DropGateway(const std::string& gateway);

}  // namespace ippool::link
