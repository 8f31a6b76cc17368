#include <libaxo/axofactory.h>

#include <tuple>

namespace axo_factory {

BaseFactory::FactoryCache::FactoryCache(int index, Creator creator, axo_thread::SafeLock& lock)
    : lock_(lock), creator_(creator), index_(index) {}

BaseFactory::FactoryCache::~FactoryCache() {
  while (BaseElem* elem = free_) {
    free_ = elem->next;
    delete elem;
  }
}

BaseFactory::BaseElem* BaseFactory::FactoryCache::get() {
  {
    axo_thread::SafeSection section(lock_);
    if (BaseElem* elem = free_) {
      free_ = elem->next;
      elem->next = nullptr;
      return elem;
    }
  }
  BaseElem* elem = creator_();
  elem->cache = this;
  return elem;
}

void BaseFactory::FactoryCache::put(BaseElem* elem) {
  axo_thread::SafeSection section(lock_);
  elem->next = free_;
  free_ = elem;
}

void BaseFactory::RealRegister(const std::string& name, Creator creator) {
  const int index = static_cast<int>(caches_.size());
  const bool added = caches_
                         .emplace(std::piecewise_construct, std::forward_as_tuple(name),
                                  std::forward_as_tuple(index, creator, std::ref(lock_)))
                         .second;
  axo_err::Assert(added, "Duplicate class");
}

BaseFactory::BaseElem* BaseFactory::RealGet(const std::string& name) {
  const auto cache = caches_.find(name);
  axo_err::Assert(cache != caches_.end(), "Uregistered class");
  return cache->second.get();
}

int BaseFactory::Index(const std::string& name) const {
  const auto cache = caches_.find(name);
  axo_err::Assert(cache != caches_.end(), "Unregistered class");
  return cache->second.index();
}

void BaseFactory::Deleter(BaseElem* elem) {
  elem->cache->put(elem);
}

}  // namespace axo_factory
