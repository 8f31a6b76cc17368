#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <functional>
#include <map>
#include <memory>
#include <string>

namespace backup_engine {

/// The process's only object of a class, made when it is first asked for.
template <class T>
struct Singleton {
  static T& Instance() {
    static T& instance = *new T;  // stays to the end: other objects may ask for it while the process ends
    return instance;
  }
};

namespace factory {

/// Makes objects of a family by the names of their kinds. Names are registered while the program starts; a name that
/// is there already gets the new kind.
template <class Product, class... Args>
class FactoryInit {
 public:
  template <class Kind>
  void Register(const std::string& name) {
    creators_[name] = [](const Args&... args) { return std::make_shared<Kind>(args...); };
  }

  /// Throws axo_err::Missed "Product" for an unknown name.
  std::shared_ptr<Product> Create(const std::string& name, const Args&... args) const {
    const auto creator = creators_.find(name);
    if (creator == creators_.end()) throw axo_err::Missed("Product", name);
    return creator->second(args...);
  }

  bool Has(const std::string& name) const { return creators_.contains(name); }

  /// In their order.
  StringList Names() const {
    StringList names;
    for (const auto& [name, creator] : creators_) names.push_back(name);
    return names;
  }

 private:
  std::map<std::string, std::function<std::shared_ptr<Product>(const Args&...)>> creators_;
};

template <class Product>
using Factory = FactoryInit<Product>;

}  // namespace factory
}  // namespace backup_engine
