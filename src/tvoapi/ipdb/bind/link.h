#pragma once
#include <libaxo/axotypes.h>

#include <optional>
#include <string>

/// The network interfaces as they are now. An interface may be a label of one, such as "eth0:1".
namespace ippool::link {

/// Where new addresses go: the setting DefaultInterface, else the interface of the default route, else the first one.
std::string Main();
/// Whether an IPv4 address is the machine by which this server reaches others.
bool IsGateway(const std::string& ip);
/// "eth0" for "eth0:1", and for "eth0".
std::string Device(const std::string& interface);
/// The next label of an interface that is neither in use nor among those names.
std::string NextLabel(const std::string& interface, StringSet taken = {});

struct Place {
  std::string interface;
  int prefix;
};
std::optional<Place> Find(const std::string& ip);
/// Those of a device and its labels under which others can reach it.
StringSet Addresses(const std::string& device, int family);
inline bool HasAddress(const std::string& device, int family) {
  return !Addresses(device, family).empty();
}
/// Whether programs can use the address; it is waited for, up to ten seconds.
bool Works(const std::string& ip);

// Changes are made with "ip", or else with "ifconfig" and "route". These throw errors of type "ipbind".
void Add(const std::string& ip, const Place& place);
void AddGateway(const std::string& gateway);
// These only log.
void Drop(const std::string& ip, const Place& place);
void DropGateway(const std::string& gateway);

}  // namespace ippool::link
