/*
 * Hands out free numbers from a table that holds for each a time until which it isn't offered, and
 * keeps that table in a file. Take searches and reserves under the lock, and Release gives a
 * number back. Both leave a Job behind, so that the table follows the commit or rollback of the
 * work around them.
 */
#include <core/accounts/account.h>
#include <core/accounts/ids.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>

#include <cstring>
#include <ctime>
#include <vector>

namespace tvopriv_sysuser_unix {
namespace {

constexpr std::int64_t Released = 1;
constexpr std::int64_t ProbeAgain = 86400;
constexpr std::int64_t Year = 31536000;

void WriteTable(const std::string& path, const void* table, size_t size) {
  axo_file::Replace(path, std::string(static_cast<const char*>(table), size));
}

}  // namespace

// A taken number is saved on commit and marked released on rollback. A released one is marked and
// saved on commit, and a rollback leaves it as it was.
class Ids::Job : public axo_job::SafeJob {
 public:
  Job(Ids& ids, int id, bool taken) : ids_(ids), id_(id), taken_(taken) {}

 protected:
  void onCommit() override { End(!taken_, true); }
  void onRollback() override { End(taken_, false); }

 private:
  void End(bool free, bool save) {
    axo_thread::SafeSection section(ids_.lock_);
    if (free) ids_.until_[static_cast<size_t>(id_)] = Released;
    if (save) ids_.Save();
  }

  Ids& ids_;
  const int id_;
  const bool taken_;
};

Ids::Ids(const Kind& kind, const std::string& path) : kind_(kind), path_(path) {
  const std::string known = axo_file::ReadE(path);
  // A table of another size is ignored as a whole.
  if (known.size() == sizeof(until_)) std::memcpy(until_.data(), known.data(), known.size());
}

void Ids::Save() {
  WriteTable(path_, until_.data(), sizeof(until_));
}

int Ids::Take() {
  axo_thread::SafeSection section(lock_);
  int id = Search(false);
  // Released numbers come only when no other is left. What the first pass found busy is blocked
  // for a day by now, so this one doesn't probe it again.
  if (id < 0) id = Search(true);
  if (id < 0) throw axo_err::Missed(kind_.missed, "");
  new Job(*this, id, true);
  return id;
}

// The caller holds the lock, since entries change during the search.
int Ids::Search(bool reuse) {
  const std::int64_t now = time(nullptr);
  for (long id = std::max(0l, str::Int(axo_cf::GetParam(kind_.param))); id < Count; ++id) {
    std::int64_t& until = until_[static_cast<size_t>(id)];
    if (until > now || (until == Released && !reuse)) continue;
    until = now + ProbeAgain;  // also when it turns out to be in use: the next search needn't ask again today
    if (kind_.exists(static_cast<unsigned>(id))) {
      AXO_LOG(account::logger, EXTINFO, "%s %ld busy by passwd", kind_.arg, id);
    } else if (tvo_api::InternalCall(kind_.func, std::string(kind_.arg) + "=" + str::Str(id)).GetNode("/*/fail")) {
      AXO_LOG(account::logger, EXTINFO, "%s %ld busy by some service", kind_.arg, id);
    } else {
      until = now + Year;
      return static_cast<int>(id);
    }
  }
  return -1;
}

void Ids::Release(int id) {
  if (id >= str::Int(axo_cf::GetParam(kind_.param)) && id < Count) new Job(*this, id, false);
}

// Moves a table that began with number `first` to one that begins with 0. With first 500 and count
// 1000 the old entry 0 becomes entry 500, and what exceeds 500 entries is cut off. `first` may not
// exceed `count`, and a second run would shift the entries again.
void FixCache(const std::string& path, int first, int count) {
  const std::string old = axo_file::ReadE(path);
  if (old.empty()) return;
  std::vector<std::int64_t> table(static_cast<size_t>(count));
  const size_t room = (table.size() - static_cast<size_t>(first)) * sizeof(std::int64_t);
  std::memcpy(table.data() + first, old.data(), std::min(old.size(), room));
  WriteTable(path, table.data(), table.size() * sizeof(std::int64_t));
}

}  // namespace tvopriv_sysuser_unix
