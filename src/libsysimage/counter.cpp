/*
 * Turns growing counters into increases and keeps the last readings between runs, with helpers for
 * time blocks, paths and lists of files. At the centre is counter::Cache::Normalize: it loads the
 * stored readings, replaces a field by its growth since the last one and stores the raw reading
 * for the next time. A run has to end with Flush, or the next one starts from the older readings
 * in the file.
 */
#include <fts.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/counter.h>
#include <libsysimage/str_utils.h>

#include <ctime>

static axo_log::Module logger("stat", "core");

namespace counter {

namespace {

constexpr char Path[] = "var/stat.counters";

bool IsWord(const std::string& text) {
  return !text.empty() && text.find_first_of(" \t\r\n") == std::string::npos;
}

}  // namespace

void Value::Normalize(const Value& current) {
  // After 100, a reading of 130 gives 30. A reading of 40 means that the counter began anew, so
  // all 40 count as growth.
  value_ = current.value_ >= value_ ? current.value_ - value_ : current.value_;
}

void Cache::Load() {
  if (loaded_) return;
  const axo_thread::LockWrite lock(lock_);
  // Another thread may have loaded the file while this one waited for the lock. Without the second
  // look, clear() would drop readings stored since. For the same reason loaded_ is set last, when
  // the map is complete.
  if (loaded_) return;
  counters_.clear();
  if (axo_file::Exists(Path)) {
    for (std::string line : str::Lines(axo_file::Read(Path))) {
      str::inpl::Trim(line);
      if (line.empty() || line.starts_with('#')) continue;
      // The key is taken before the name, as declarators are evaluated from left to right. A line
      // with fewer than three words leaves nothing for the value and is skipped.
      const std::string key = str::GetWord(line), name = str::GetWord(line);
      if (!line.empty()) counters_[key][name] = str::Int64(line);
    }
  }
  loaded_ = true;
}

void Cache::Flush() {
  // Without a Load the map lacks what the file holds, and writing it would lose those readings.
  if (!loaded_) return;
  const axo_thread::LockRead lock(lock_);
  std::string text = "# counter cache data\n#name cname value\n";
  for (const auto& [key, counters] : counters_)
    for (const auto& [name, value] : counters)
      if (IsWord(key) && IsWord(name)) text += key + " " + name + " " + str::Str(value.Val()) + "\n";
  axo_file::Replace(Path, text);
}

bool Cache::HasCounter(const std::string& key, const std::string& name) {
  const axo_thread::LockRead lock(lock_);
  const auto counters = counters_.find(key);
  return counters != counters_.end() && counters->second.contains(name);
}

Value Cache::GetCounter(const std::string& key, const std::string& name) {
  const axo_thread::LockRead lock(lock_);
  return counters_.at(key).at(name);
}

void Cache::UpdateCounter(const std::string& key, const std::string& name, const Value& value) {
  const axo_thread::LockWrite lock(lock_);
  counters_[key][name] = value;
}

void Cache::Normalize(const std::string& key, Stat::DataField& field) {
  Load();
  const Value current = field;
  // Without a stored reading the current one is compared with itself, which gives 0.
  Value increase = current;
  if (HasCounter(key, field.Name())) increase = GetCounter(key, field.Name());
  increase.Normalize(current);
  field = increase.Val();
  // The raw reading is stored, not the increase now in the field; `current` was copied before the
  // field was overwritten.
  UpdateCounter(key, field.Name(), current);
}

}  // namespace counter

Stat::CountersTable::CountersTable()
    : IdTable("counters"), Name(this, "name", 64), CName(this, "cname", 64), Value(this, "value") {}

namespace StatUtils {

static std::shared_ptr<axo_db::Cache> database;

void InitStatsDB(std::shared_ptr<axo_db::Cache> cache) {
  database = std::move(cache);
}

std::shared_ptr<axo_db::Cache> DB() {
  if (!database) throw axo_err::Error("db_doesnt_init");
  return database;
}

long block_offset() {
  const std::time_t now = std::time(nullptr);
  tm local;
  localtime_r(&now, &local);
  return local.tm_gmtoff;
}

long block_left(long time, long length) {
  const long offset = block_offset();
  // With an offset of 7200 and a length of 86400, the time 100000 becomes 107200, is rounded down
  // to 86400 and moved back to 79200, which is local midnight. The block then ends at 165599.
  return (time + offset) / length * length - offset;
}

long block_right(long time, long length) {
  return block_left(time, length) + length - 1;
}

StringVector SplitPath(std::string path) {
  StringVector names;
  while (!path.empty()) {
    const std::string name = str::GetWord(path, '/');
    if (!name.empty()) names.push_back(name);
  }
  return names;
}

StringVector SplitKeys(std::string path) {
  StringVector keys;
  // From "/a/@b//@c" SplitPath makes "a", "@b" and "@c", dropping the empty names, and this keeps
  // "b" and "c".
  for (const auto& name : SplitPath(std::move(path)))
    if (name.starts_with('@')) keys.push_back(name.substr(1));
  return keys;
}

}  // namespace StatUtils

namespace fts {

std::int64_t GetList(const std::string& path, std::vector<std::string>& files) {
  char* const paths[] = {const_cast<char*>(path.c_str()), nullptr};
  // FTS_PHYSICAL reports links as links, so the test for FTS_F leaves them out. FTS_NOCHDIR keeps
  // the working directory, which all threads share, and lets relative paths stay valid.
  FTS* const walk = fts_open(paths, FTS_PHYSICAL | FTS_NOCHDIR, nullptr);
  if (!walk) throw axo_err::Error("fts_open").add_param("path", path);
  std::int64_t count = 0;
  while (const FTSENT* entry = fts_read(walk)) {
    if (entry->fts_info != FTS_F) continue;
    AXO_DEBUG(logger, "add file %s", entry->fts_path);
    // The path is copied into a string, as the entry is only good until the next fts_read. Files
    // already in the list stay and aren't counted.
    files.emplace_back(entry->fts_path);
    ++count;
  }
  if (fts_close(walk) != 0) throw axo_err::Error("fts_close").add_param("path", path);
  return count;
}

}  // namespace fts
