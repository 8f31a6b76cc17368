/*
 * Keeps records of text with their times in files, and one shared copy of each file in memory. A
 * change passes through three stages: a MemFileCache collects it, Save moves it to this thread's
 * `pending`, and SaveCacheJob merges it into the shared File and writes that on commit, or drops
 * it on rollback. Reading searches the same stages, from the newest to the shared one. IsInvalid
 * uses such records as time stamps.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/private.h>

namespace cached {
namespace {

using Changes = MemFileCache::Changes;

/// What everybody sees of one file. It is read once: nobody else writes it.
struct File {
  axo_thread::SafeLock lock;
  bool loaded = false;
  std::map<std::string, CacheRecord> records;

  void Load(const std::string& path);
  void Save(const std::string& path) const;
};

// The lock and the map are never deleted, so they can still be used while the program ends. A
// std::map doesn't move its elements, so the reference stays valid after the lock is released.
File& GetFile(const std::string& path) {
  static auto lock = new axo_thread::SafeLock;
  static auto files = new std::map<std::string, File>;
  axo_thread::SafeSection section(*lock);
  return (*files)[path];
}

// The caller holds the file's lock. The flag is set last, so a read that throws is tried again
// next time.
void File::Load(const std::string& path) {
  if (loaded) return;
  for (std::string text = axo_file::ReadAny(path); !text.empty();) {
    std::string line = str::GetWord(text, "\n");
    const std::string key = str::GetWord(line, "\t");
    if (key.empty() || line.empty()) continue;
    const long time = str::Int(str::GetWord(line, "\t"));
    records[key] = {axo_date::DateTime(time), line};
  }
  loaded = true;
}

// Writes a line for each record: key, tab, time and, if there is data, another tab and the data.
// As the data comes last, Load takes the whole rest of the line for it, tabs included.
void File::Save(const std::string& path) const {
  std::string text;
  for (const auto& [key, record] : records) {
    if (key.empty()) continue;
    str::inpl::Append(text, key + "\t" + str::Str(static_cast<long>(record.time)), "\n");
    if (!record.data.empty()) text += "\t" + record.data;
  }
  axo_file::MkDir(axo_file::SplitPath(path).first);
  axo_file::Replace(path, text);
}

// What this thread's transaction is to change, by file.
thread_local std::map<std::string, Changes> pending;

class SaveCacheJob : public axo_job::SafeJob {
 public:
  explicit SaveCacheJob(const std::string& path) : path_(path) {}

 protected:
  void onCommit() override {
    AXO_DEBUG(tvopriv_helpers::logger, "Commit filecache changes on '%s'", path_.c_str());
    // Taking the entry out lets the next Save on this thread start a new one, with a new job.
    const Changes changes = std::move(pending.extract(path_).mapped());
    File& file = GetFile(path_);
    axo_thread::SafeSection section(file.lock);
    file.Load(path_);
    // Merges key by key under the lock, so what other threads have committed to other keys in the
    // meantime is kept.
    for (const auto& [key, record] : changes) {
      if (record) {
        file.records[key] = *record;
      } else {
        file.records.erase(key);
      }
    }
    file.Save(path_);
  }
  void onRollback() override {
    AXO_DEBUG(tvopriv_helpers::logger, "Rollback filecache changes on '%s'", path_.c_str());
    pending.erase(path_);
  }

 private:
  std::string path_;
};

}  // namespace

MemFileCache::~MemFileCache() {
  if (!aborted_) Save();
}

bool MemFileCache::GetRecord(const std::string& key, CacheRecord& record) const {
  if (const auto own = changes_.find(key); own != changes_.end() && own->second) {
    record = *own->second;
    return true;
  }
  if (const auto mine = pending.find(path_); mine != pending.end()) {
    if (const auto change = mine->second.find(key); change != mine->second.end()) {
      // An empty change is a removal and ends the search: the shared file still has the old record
      // until the commit.
      if (change->second) record = *change->second;
      return change->second.has_value();
    }
  }
  File& file = GetFile(path_);
  axo_thread::SafeSection section(file.lock);
  file.Load(path_);
  const auto found = file.records.find(key);
  if (found == file.records.end()) return false;
  record = found->second;
  return true;
}

bool MemFileCache::GetData(const std::string& key, std::string& data) const {
  CacheRecord record;
  if (!GetRecord(key, record)) return false;
  data = record.data;
  return true;
}

bool MemFileCache::GetTime(const std::string& key, axo_date::DateTime& time) const {
  CacheRecord record;
  if (!GetRecord(key, record)) return false;
  time = record.time;
  return true;
}

// A DateTime made without arguments is the present time, so each write renews the stamp.
void MemFileCache::SetData(const std::string& key, const std::string& data) {
  changes_[key] = CacheRecord{axo_date::DateTime(), data};
}

void MemFileCache::RemoveData(const std::string& key) {
  changes_[key].reset();
}

void MemFileCache::Save() {
  if (changes_.empty()) return;
  // However many caches save to a path within a transaction, they share one entry and one job. For
  // the same key the last one to save wins.
  const auto [mine, is_new] = pending.try_emplace(path_);
  if (is_new) new SaveCacheJob(path_);
  for (auto& [key, record] : changes_) mine->second[key] = std::move(record);
  changes_.clear();
}

// True when the key has no stamp, or one that is too old or lies in the future; the key is then
// stamped anew, so the next call within the period says false. With 5 minutes and the present at
// second 1000, stamps from 700 to 1000 are valid. The new stamp is saved when `cache` is destroyed
// and reaches the file with the commit; after a rollback the key is due again.
bool IsInvalid(const std::string& key, int minutes) {
  if (axo_cf::FindOption("DisableCacheCheck")) return false;
  MemFileCache cache("var/.tvocache/panvera.cached.res");
  const axo_date::DateTime now;
  axo_date::DateTime time;
  if (cache.GetTime(key, time) && time <= now && static_cast<long>(time) >= static_cast<long>(now) - 60L * minutes)
    return false;
  cache.SetData(key, "");
  return true;
}

}  // namespace cached
