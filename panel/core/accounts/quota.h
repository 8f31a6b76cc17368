#pragma once
#include <tvodb/user.h>

#include <cstdint>
#include <memory>

/// How much disk space users may take. Servers whose file system can't limit it have no such limit: the feature "quota"
/// is missing then, and nobody asks here.
namespace sys_quota {

using User = std::shared_ptr<tvo_db::User>;

/// Sizes are bytes; 0 is no limit.
class Interface {
 public:
  virtual ~Interface() = default;

  /// Not undone by itself: the limit "quota" sets the old one again when the request fails.
  void DoSetQuota(const User& user, std::uint64_t size) const;
  std::uint64_t DoGetQuota(const User& user) const;
  std::uint64_t DoGetUsed(const User& user) const;

 protected:
  virtual void SetQuota(const User& user, std::uint64_t size) const = 0;
  virtual std::uint64_t GetQuota(const User& user) const = 0;
  virtual std::uint64_t GetUsed(const User& user) const = 0;
};

/// The one for this server. There is one in a process; asking before it is registered is an assertion.
Interface* interface();
/// Makes the limits "quota" of users and resellers as well.
void RegisterInterface(Interface* backend);

}  // namespace sys_quota
