/*
 * Carries disk quotas between the panel's limits, counted in MiB, and one registered backend,
 * which counts in bytes. RegisterInterface has to run first: it keeps the backend and creates both
 * limits, whose methods reach it through interface(). The limit of a user reads and sets the
 * backend's values, while that of a reseller adds up the quotas of his users. Calls to the backend
 * pass through the Do methods, which trace them.
 */
#include <core/accounts/account.h>
#include <core/accounts/quota.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <tvoapi/module.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

namespace sys_quota {
namespace {

using account::logger;

constexpr int MiB = 20;  // as a power of two

Interface* registered = nullptr;

// Rounds down: 1048575 bytes give "0", 1048576 give "1".
std::string InMiB(std::uint64_t bytes) {
  return str::Str(static_cast<std::int64_t>(bytes >> MiB));
}

class QuotaUserLimit : public tvo_limit::Limit {
 public:
  QuotaUserLimit() : Limit("quota", 1u << account::User) {}
  std::string GetUsed(const User& user) const override { return InMiB(interface()->DoGetUsed(user)); }
  void SetLimit(const User& user, const std::string& value) const override {
    interface()->DoSetQuota(user, static_cast<std::uint64_t>(str::Int64(value)) << MiB);
  }
  /// A quota of 0 is none.
  bool IsLess(const std::string& limit, const std::string& used) const override {
    // With a limit of "0" the first operand is false, so no usage exceeds it.
    return str::Int64(limit) && Limit::IsLess(limit, used);
  }
};

/// What a reseller has given to his users, whether they use it or not.
class QuotaResellerLimit : public tvo_limit::Limit {
 public:
  QuotaResellerLimit() : Limit("quota", 1u << account::Reseller) {}
  std::string GetUsed(const User& reseller) const override {
    // Stands for a user whose quota is 0, who would otherwise add nothing to the sum: 2^40 bytes,
    // shown as 1048576 MiB.
    constexpr std::uint64_t unlimited = 1ull << 40;
    std::uint64_t sum = 0;
    const auto cache = tvo_db::GetCache();
    const auto user = cache->Get<tvo_db::User>();
    for (auto rows = cache->Query("SELECT id FROM users WHERE users=" + str::Str(reseller->Id)); !rows->Eof();
         rows->Next()) {
      user->Assert(rows->AsString(0));
      const std::uint64_t quota = interface()->DoGetQuota(user);
      sum += quota ? quota : unlimited;
    }
    return InMiB(sum);
  }
};

void Trace(const char* what, const User& user, const char* name, std::uint64_t size) {
  AXO_LOG(logger, TRACE, "%s user = '%s' %s = %llu", what, user->Name.AsString().c_str(), name,
          static_cast<unsigned long long>(size));
}

}  // namespace

void Interface::DoSetQuota(const User& user, std::uint64_t size) const {
  // Traced before the call, so the log has the attempt even if the backend throws.
  Trace("DoSetQuota", user, "size", size);
  SetQuota(user, size);
}

std::uint64_t Interface::DoGetQuota(const User& user) const {
  const std::uint64_t size = GetQuota(user);
  Trace("DoGetQuota", user, "result", size);
  return size;
}

std::uint64_t Interface::DoGetUsed(const User& user) const {
  const std::uint64_t size = GetUsed(user);
  Trace("DoGetUsed", user, "result", size);
  return size;
}

Interface* interface() {
  axo_err::Assert(registered, "Try to use system quota management interface before it was created");
  return registered;
}

void RegisterInterface(Interface* backend) {
  axo_err::Assert(!registered, "System quota management interface already created");
  // The shared_ptr takes ownership, so the caller must not delete the backend; the raw pointer
  // below owns nothing.
  tvo_api::_RegisterComponent(std::shared_ptr<Interface>(backend));
  registered = backend;
  tvo_api::AddFeature("quota");
  new QuotaUserLimit;
  new QuotaResellerLimit;
}

}  // namespace sys_quota
