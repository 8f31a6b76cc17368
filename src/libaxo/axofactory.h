#pragma once
#include <libaxo/axothread.h>

#include <map>
#include <memory>
#include <string>

namespace axo_factory {

/// Makes objects by the name of their class, and keeps those given back to hand them out again as they were left.
/// All classes are registered before the first object is asked for; the factory outlives its objects.
class BaseFactory {
 public:
  class FactoryCache;

  /// One object in the pool of its class.
  class BaseElem {
   public:
    BaseElem(void* object, void* base) : object(object), base(base) {}
    BaseElem(const BaseElem&) = delete;
    BaseElem& operator=(const BaseElem&) = delete;
    virtual ~BaseElem() = default;

    BaseElem* next = nullptr;  // in the list of free ones
    FactoryCache* cache = nullptr;
    void* current = nullptr;  // what the user got
    void* object;
    void* base;  // the object as its family's base class
  };
  using Creator = BaseElem* (*)();

  /// The free objects of one class.
  class FactoryCache {
   public:
    FactoryCache(int index, Creator creator, axo_thread::SafeLock& lock);
    FactoryCache(const FactoryCache&) = delete;
    FactoryCache& operator=(const FactoryCache&) = delete;
    ~FactoryCache();

    /// The object given back last, or a new one.
    BaseElem* get();
    void put(BaseElem* elem);
    int index() const { return index_; }

   private:
    axo_thread::SafeLock& lock_;
    Creator creator_;
    BaseElem* free_ = nullptr;
    int index_;
  };

  /// Classes are numbered from 0 in the order of registration. A name that is registered twice, or is unknown, is an
  /// AssertError.
  void RealRegister(const std::string& name, Creator creator);
  BaseElem* RealGet(const std::string& name);
  int Index(const std::string& name) const;

  /// Gives an object back to its pool.
  static void Deleter(BaseElem* elem);

 private:
  axo_thread::SafeLock lock_;  // outlives the pools
  std::map<std::string, FactoryCache> caches_;
};

/// A factory for the classes that derive from T.
template <class T>
class Factory : public BaseFactory {
 public:
  template <class X>
  class Elem : public BaseElem {
   public:
    Elem() : BaseElem(&value_, static_cast<T*>(&value_)) {}

   private:
    X value_;
  };

  template <class X>
  static BaseElem* Constructor() {
    return new Elem<X>;
  }

  template <class X>
  void Register(const std::string& name) {
    RealRegister(name, &Constructor<X>);
  }

  /// The object returns to its pool when its last holder goes.
  std::shared_ptr<T> Get(const std::string& name) {
    BaseElem* elem = RealGet(name);
    elem->current = elem->base;
    std::shared_ptr<BaseElem> owner(elem, &Deleter);  // calls Deleter when it cannot be made
    return std::shared_ptr<T>(owner, static_cast<T*>(elem->current));
  }
};

}  // namespace axo_factory
