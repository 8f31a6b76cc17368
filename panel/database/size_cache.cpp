#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <mutex>

#include "common.h"
#include "parts.h"

namespace tvopriv_action_database {
namespace {

using namespace std::chrono_literals;

constexpr double ShortestDelay = 300;

/// Runs it as a transaction of its own. False when it has failed.
template <class Work>
bool Guarded(const char* failure, const char* unknown, Work work) {
  try {
    work();
    axo_job::Commit();
    return true;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "%s: %s", failure, error.what());
  } catch (const std::exception&) {
    AXO_LOG(logger, WARNING, "%s", unknown);
  }
  axo_job::Rollback();
  return false;
}

/// Keeps db_cache. The less a database has changed for its size, the later it is measured again.
class Cacher {
 public:
  Cacher() : thread_(axo_thread::RunIt_t(*this)) {}

  ~Cacher() {
    AXO_DEBUG(logger, "Stop database cacher");
    {
      const std::lock_guard lock(mutex_);
      stop_ = true;
    }
    stopped_.notify_one();
    thread_.join();
    AXO_DEBUG(logger, "Database cacher stopped");
  }

  void operator()() {
    do {
      AXO_DEBUG(logger, "DbCacher: Check database list");
      std::map<std::string, StringMap> due;
      Guarded("List db to cache", "List db to cache unknown error", [&] { ListDue(due); });
      for (const auto& [server_id, databases] : due) Measure(server_id, databases);
      AXO_DEBUG(logger, "DbCacher: Finished DB checking");
    } while (Pause(std::chrono::seconds(std::min(max_delay_, 60))));
  }

 private:
  /// False when the thread is to end.
  bool Pause(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex_);
    return !stopped_.wait_for(lock, time, [&] { return stop_.load(); });
  }

  /// The names of databases by their ids, by their servers' ids. Sizes of those that are gone are forgotten.
  void ListDue(std::map<std::string, StringMap>& due) const {
    std::map<std::string, DbSizeState> states;
    GetDbCheckState(states);
    const auto rows = tvo_db::GetCache()->Query(
        "SELECT dbs.id, dba.id, dba.name FROM db_assign dba INNER JOIN db_server dbs ON dbs.id=dba.db_server");
    for (; !rows->Eof() && !stop_; rows->Next()) {
      const auto state = states.extract(rows->AsString(1));
      if (!state || state.mapped() == SizeDue) due[rows->AsString(0)][rows->AsString(1)] = rows->AsString(2);
    }
    for (const auto& [id, unused] : states)
      if (!stop_) GetSizeDb()->Get<DbCache>()->DbDelete("db_assign = ?", id);
  }

  /// A server that doesn't answer is left alone until the next pass.
  void Measure(const std::string& server_id, const StringMap& databases) {
    Driver driver;
    for (const auto& database : databases) {
      if (!Pause(100ms)) return;
      const bool done = Guarded("db cache error", "db cache unknown error", [&] {
        if (!driver) driver = Connect(tvo_db::GetCache()->Get<DbServer>(server_id));
        UpdateSize(driver, database.first, database.second);
      });
      if (!driver) return;
      if (!done) driver.reset();  // it may be the connection that has failed
    }
  }

  void UpdateSize(const Driver& driver, const std::string& id, const std::string& name) const {
    AXO_DEBUG(logger, "DbCacher: Check database '%s' (%s) size", name.c_str(), id.c_str());
    const double size = driver->GetDatabaseSize(name);
    const auto row = GetSizeDb()->Get<DbCache>();
    if (!row->DbFind("db_assign = ?", id)) {
      row->New();
      row->Database.Set(id);
    }
    double impact = 0, delay = max_delay_;
    if (const double old = str::Double(row->Size); old != 0) {
      impact = old / (std::abs(std::trunc(old - size)) + 1 + str::Double(row->Impact) * 0.7);
      delay = std::log2(impact + 1) * max_delay_ / std::log2(old + 2);
      delay = delay > max_delay_ ? max_delay_ : std::max(delay, ShortestDelay);
      AXO_DEBUG(logger, "DbCacher: Database '%s' (%s) next update after %f seconds, impact: %f", name.c_str(),
                id.c_str(), delay, impact);
    } else {
      AXO_DEBUG(logger, "DbCacher: Database '%s' (%s) - impact: %f", name.c_str(), id.c_str(), impact);
    }
    row->NextCheck = axo_date::DateTime() + static_cast<int>(delay);
    row->Size = str::Str(size, 3);
    row->Impact = str::Str(impact, 3);
    row->Post();
  }

  // Without a pause between its passes the thread would take a whole processor.
  const int max_delay_ = static_cast<int>(std::clamp(str::Int64(axo_cf::GetParam("DBCacheMaxDelay")), 1LL, 1LL << 30));
  std::atomic<bool> stop_ = false;
  std::mutex mutex_;
  std::condition_variable stopped_;
  axo_thread::Handle thread_;  // last: it runs at once
};

class StartCacherJob : public axo_job::SafeJob {
  void onCommit() override {
    const auto cacher = std::make_shared<Cacher>();
    AXO_DEBUG(logger, "Start database cacher");
    tvo_api::_RegisterComponent(cacher);
  }
};

}  // namespace

void AddSizeCache() {
  new StartCacherJob;
}

}  // namespace tvopriv_action_database
