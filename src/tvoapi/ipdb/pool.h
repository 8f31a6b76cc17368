#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/db/cache.h>
#include <tvoapi/ipdb/ipdb.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

/// What the pool's sources share.
namespace ippool {

extern axo_log::Module logger;

struct RangeTable : axo_db::IdTable {
  RangeTable();
  axo_db::StringField Name;  // as axo_net::IpRange reads it
  axo_db::StringField Gateway;
  axo_db::StringField Netmask;  // for IPv6 the length of the prefix
  axo_db::IntField Family;
  axo_db::StringField Type;
};

/// Addresses that were given out, and some of each range that can be next.
struct IpTable : axo_db::IdTable {
  IpTable();
  axo_db::StringField Name;
  axo_db::ReferenceField Range;
  axo_db::StringField Domain;    // empty: it is free
  axo_db::BoolField Special;     // the pool's own, such as a gateway
  axo_db::BoolField Persistent;  // the server's own: never bound or unbound
};

/// Null before axo_ipdb::Init.
axo_db::JobCache* GetCache();

/// Where addresses come from.
class IpDb {
 public:
  using Params = axo_ipdb::Allocator::Params;
  struct Address {
    std::string ip;  // wanted, or empty for any; then the one that was given
    bool persistent = false;
  };

  virtual ~IpDb() = default;
  virtual void IpAllocation(const Params& params, std::vector<Address>& list) = 0;
  virtual void FreeIp(const axo_ipdb::Deleter::Params& params, const std::string& address) = 0;
  virtual std::string GetDomain(const std::string& address) = 0;
  virtual void SetDomain(const std::string& address, const std::string& domain) = 0;
  virtual void NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) = 0;
  virtual axo_ipdb::StringPairList GetAvailableNetworks() = 0;
  /// Makes more addresses of a range ready to be given out.
  virtual void IncreaseIPCount(const std::string& range_id, const std::string& range_name);

  // With the interfaces, if the request wants that.
  std::string AllocIp(const Params& params, const std::string& address);
  void AllocIpBlock(const Params& params, std::vector<std::string>* addresses);
};

std::unique_ptr<IpDb> MakeLocal(bool any_address);

/// Holds the current source for a call into it.
class IPDBAccessor {
 public:
  /// An assertion before axo_ipdb::Init.
  static IPDBAccessor& Get();
  /// Calls use(source).
  template <class Use>
  auto With(Use use) {
    const axo_thread::LockRead guard(lock_);
    return use(*source_);
  }

  IPDBAccessor(std::unique_ptr<IpDb> source, std::vector<std::string> types)
      : source_(std::move(source)), types_(std::move(types)) {}
  const std::string& DefaultType() const { return types_.front(); }

 private:
  axo_thread::RwLock lock_;
  std::unique_ptr<IpDb> source_;
  const std::vector<std::string> types_;
};

}  // namespace ippool
