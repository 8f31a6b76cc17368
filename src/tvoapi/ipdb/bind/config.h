#pragma once
#include <memory>
#include <string>

namespace ippool {

/// Where a server keeps its interfaces' addresses for the next start. Changes belong to the thread's transaction.
class NetConfig {
 public:
  virtual ~NetConfig() = default;

  /// Whether the interface has no address of that family yet.
  virtual bool IsEmpty(const std::string& interface, int family) = 0;
  /// Whether it was added to the interface's own address. Others may not be taken off: the server could become
  /// unreachable, and they would be back after its next start.
  virtual bool IsFurther(const std::string& interface, const std::string& ip) = 0;
  /// What a further IPv4 address is bound to: a label, or the interface itself.
  virtual std::string PlaceForNext(const std::string& interface) = 0;
  /// The gateway may be empty.
  virtual void AddFirst(const std::string& interface, const std::string& ip, int prefix,
                        const std::string& gateway) = 0;
  virtual void Add(const std::string& interface, const std::string& ip) = 0;
  virtual void Drop(const std::string& interface, const std::string& ip) = 0;
};

/// /etc/network/interfaces.
std::unique_ptr<NetConfig> MakeDebianConfig();
/// The files of systemd-networkd.
std::unique_ptr<NetConfig> MakeNetworkdConfig();
/// Whether one of them is for this device.
bool HasNetworkdFile(const std::string& device);
/// /etc/sysconfig/network-scripts: further IPv4 addresses are numbered keys of the interface's file, or else labels
/// with a file each.
std::unique_ptr<NetConfig> MakeRedHatConfig(bool numbered);

}  // namespace ippool
