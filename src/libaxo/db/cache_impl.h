#pragma once
#include <libaxo/axothread.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/revision.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace axo_db {

/// The objects of one table that wait for the next user.
struct TablePool {
  Cache::Fabric fabric;
  size_t number;
  axo_thread::SafeLock lock;
  std::vector<std::unique_ptr<CustomTable>> idle;
};

/// The last number that a column has given out.
struct IncCounter {
  axo_thread::SafeLock lock;
  int last = -1;  // not known yet
};

/// The descriptions for which tables were last made, by table name. The file outlives the process, so that a start
/// with unchanged tables touches none of them.
class Fingerprints {
 public:
  explicit Fingerprints(const ConnectionParams& params);

  static std::string Of(const TableDesc& desc);
  bool Knows(const std::string& table);
  bool Knows(const std::string& table, const std::string& fingerprint);
  void Set(const std::string& table, const std::string& fingerprint);
  /// Writes the file if something changed.
  void Save();

 private:
  std::string path_;
  StringMap known_;
  bool changed_ = false;
};

/// The add-on columns of one directory: by name, what their files say.
using Addons = std::map<std::string, StringMap>;

struct Cache::Impl {
  Impl(const ConnectionParams& params, size_t limit) : connections(params), common(limit), fingerprints(params) {}

  TConnection connections;
  Revision common;
  axo_thread::Key revision{&Revision::Free};  // of the calling thread
  axo_thread::SafeLock commit;                // keeps records in the order of the database's commits

  // Written while modules load, read without a lock afterwards.
  std::map<std::string, TablePool> pools;     // by registered name
  std::map<std::string, std::string> tables;  // table name to registered name
  std::multimap<std::string, RevReference> references;

  axo_thread::SafeLock counters_lock;
  std::map<std::string, std::shared_ptr<IncCounter>> counters;

  axo_thread::SafeLock addons_lock;
  std::map<std::string, Addons> addons;

  enum { NotTried, Created, Existed } global_index = NotTried;
  // Under `commit`.
  std::vector<std::string> rebuild;  // tables whose searched words are still missing
  Fingerprints fingerprints;
};

template <class F>
auto Cache::WithFingerprints(F use) {
  const axo_thread::SafeSection section(impl_->commit);
  return use(impl_->fingerprints);
}

}  // namespace axo_db
