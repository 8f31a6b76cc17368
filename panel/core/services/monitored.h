#pragma once
#include <core/services/services.h>
#include <libaxo/axofile.h>

namespace services::monitoring {

/// The services that are watched: var/srvmon_cache.xml. Changes are saved at once, and no rollback takes them back.
///
/// An object keeps all others waiting, also those of its own thread: let it go before anything that can take long.
class ServMonitor {
 public:
  using iterator = ServiceMap::iterator;

  ServMonitor();

  /// These three return false, and write nothing, when there is nothing to do.
  bool Add(const std::string& name);
  bool Add(const Service& service);
  bool Remove(const std::string& name);

  /// Reads the file anew, lets go of it, and finds the entries that are Stopped or NotResponding, paused ones too.
  void Update(ServiceMap& failed);

  /// What is changed through `where` needs a Save.
  bool Find(const std::string& name, iterator& where);
  bool Find(const std::string& name) const { return entries_.contains(name); }
  size_t Count() const { return entries_.size(); }
  const ServiceMap& entries() const { return entries_; }

  void Save();
  void Load();

 private:
  void Hold();

  ServiceMap entries_;
  axo_file::Lock lock_;
};

/// The same test of one entry: Running, Stopped or NotResponding.
State Examine(const Service& entry);

}  // namespace services::monitoring
