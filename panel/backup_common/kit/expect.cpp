/*
 * Waits with poll(2) on the descriptors of its workers and lets the result of each call steer the
 * loop. Each pass of Run first copies the workers that aren't suspended, then calls those whose
 * descriptors have events. SetEvents changes only what the next pass reads, so a worker suspended
 * during a pass may still be called in it.
 */
#include <backup_common/kit/expect.h>
#include <libaxo/axolog.h>
#include <poll.h>

#include <algorithm>
#include <cstdint>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// They are compared, never followed.
Expect::Result* Mark(std::intptr_t value) {
  return reinterpret_cast<Expect::Result*>(value);
}

}  // namespace

Expect::Result* const Expect::erOk = nullptr;
Expect::Result* const Expect::erClose = Mark(-1);
Expect::Result* const Expect::erFinish = Mark(-2);
Expect::Result* const Expect::erSuspend = Mark(-3);

Expect::~Expect() {
  for (const auto& worker : workers_) worker->handle.Close();
}

void Expect::Run(int timeout) {
  for (bool finish = false; !finish;) {
    // The copies keep a worker alive while it runs, and keep the indexes equal to those of
    // `entries` when workers_ grows or shrinks.
    std::vector<std::shared_ptr<BaseWorker>> waiting;
    std::vector<pollfd> entries;
    for (const auto& worker : workers_) {
      if (!worker->events) continue;
      waiting.push_back(worker);
      entries.push_back({worker->handle, worker->events, 0});
    }
    if (entries.empty()) return;
    finish = timeout != -1;
    // Nothing ready, or a signal: with -1 it waits again, with another timeout `finish` already
    // ends the loop.
    if (poll(entries.data(), entries.size(), timeout) <= 0) continue;

    for (size_t i = 0; i < entries.size(); ++i) {
      if (!entries[i].revents) continue;
      const auto& worker = waiting[i];
      const int descriptor = entries[i].fd;
      const Result* result = worker->Do(worker->handle);
      if (result == erSuspend) {
        AXO_DEBUG(logger, "Fd %d, got suspend result", descriptor);
        worker->events = 0;
      } else if (result == erFinish) {
        AXO_DEBUG(logger, "Fd %d, got finish result", descriptor);
        finish = true;
      } else if (result == erClose) {
        AXO_DEBUG(logger, "Fd %d, got close result", descriptor);
        std::erase(workers_, worker);
      }
    }
  }
}

void Expect::SetEvents(int descriptor, short events) {
  AXO_LOG(logger, TRACE, "%s fd = %d, events = %x", __func__, descriptor, static_cast<unsigned>(events));
  const auto worker = std::find_if(workers_.begin(), workers_.end(),
                                   [&](const auto& known) { return known->handle.fd() == descriptor; });
  if (worker != workers_.end()) (*worker)->events = events;
}

}  // namespace backup2
