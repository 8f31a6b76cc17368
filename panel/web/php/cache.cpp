#include <libaxo/axojob/end.h>
#include <web/php/cache.h>

namespace php {
namespace {

struct Learnt {
  Params params;
  Extensions extensions;
};

Learnt& Find(const std::string& version, const std::string& owner) {
  thread_local std::map<std::pair<std::string, std::string>, Learnt> cache;
  if (cache.empty()) axo_job::AfterAllJobs([] { cache.clear(); });
  return cache[{version, owner}];
}

}  // namespace

Params& GetCachedParams(const std::string& version, const std::string& owner) {
  return Find(version, owner).params;
}

Extensions& GetCachedExtensions(const std::string& version, const std::string& owner) {
  return Find(version, owner).extensions;
}

}  // namespace php
