#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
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

  bool InUse() const { return !Special && !Domain.AsString().empty(); }
  void Free();
};

/// Null before axo_ipdb::Init.
axo_db::JobCache* GetCache();

/// Dotted for IPv4; for IPv6 the length itself.
std::string GetStringMask(int family, int prefix);
/// The reverse for IPv4: how many ones the mask begins with.
int StrMaskToIntMask(const std::string& mask);
std::string AppendLastDot(const std::string& text);
/// An address as the system writes it, so that it has one row. Other text stays as it is.
std::string Canonical(std::string address);
/// Throws axo_err::Value with that object, also for an empty text.
axo_net::Ip ParseIp(const std::string& object, std::string text);

/// Keeps the gateway of a stored range from being given out, if it lies in there, and frees the former one. Throws
/// axo_err::Exists when it is in use.
void ReserveGateway(const RangeTable& range, const std::string& former);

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

 private:
  std::vector<std::string> Allocate(const Params& params, std::vector<Address> list);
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

  /// Takes the source that the settings name.
  IPDBAccessor(bool any_address, std::vector<std::string> types);
  /// The same after they have changed; waits for the calls into the former one. A failed request takes it back.
  void FollowSettings();

  /// Reserves an address of a range under the name WORD.INTERNALDOMAIN, unless it is in use.
  void AddSpecialAddress(const std::string& address, const std::string& word, int range);

  const std::vector<std::string>& Types() const { return types_; }
  const std::string& DefaultType() const { return types_.front(); }

 private:
  std::unique_ptr<IpDb> MakeSource() const;
  void Exchange(std::unique_ptr<IpDb>& source);

  axo_thread::RwLock lock_;
  const bool any_address_;
  const std::vector<std::string> types_;
  std::unique_ptr<IpDb> source_;
};

}  // namespace ippool
