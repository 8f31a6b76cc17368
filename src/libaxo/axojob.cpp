/*
 * Keeps the undoable jobs of each thread in a list and ends them. A Job enters the list in its
 * constructor; Commit takes jobs from the front, Rollback from the back, and both delete them
 * before Finish runs the functions that were left for the end. A job destroyed in any other way is
 * sorted out by IsFailed. The list belongs to the calling thread, so jobs have to be ended in the
 * thread that made them.
 */
#include <libaxo/axojob.h>
#include <libaxo/axojob/change.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axothread.h>

#include <algorithm>
#include <exception>
#include <list>
#include <vector>

namespace axo_job {

axo_log::Module logger("libaxo", "core");

namespace {

// The pending jobs of a thread, oldest first.
struct JobList {
  std::list<Job*> jobs;
  const Job* left = nullptr;  // is being destroyed and has left the list
  std::vector<std::function<void()>> before_commit, afterwards;
  std::list<std::function<void()>> at_leisure;

  void Delete(Job* job) {
    // The destructor of `job` asks IsFailed, which must know that the job has left the list
    // already. The old value returns afterwards, since deletions can be nested.
    const Job* const outer = std::exchange(left, job);
    delete job;
    left = outer;
  }

  ~JobList() {
    const axo_thread::NoFail undisturbed;
    for (Job* job : std::exchange(jobs, {})) {
      AXO_LOG(logger, WARNING, "Drop job %p without commit/rollback", static_cast<void*>(job));
      Delete(job);
    }
  }
};

// Never destroyed: threads may end later than this library's other objects.
JobList& Pending() {
  static auto* const key = new axo_thread::AutoKey<JobList>;
  return key->Get();
}

void RollbackNewest(JobList& pending) {
  Job* const job = pending.jobs.back();
  // Taken off before its Rollback: a job made there becomes the newest and is undone next.
  pending.jobs.pop_back();
  job->Rollback();
  pending.Delete(job);
}

// Runs the end of a SafeJob; the other jobs must have theirs whatever happens here.
template <class End>
void Guard(const char* what, End end) {
  try {
    end();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Error in SafeJob::%s: %s", what, e.what());
  } catch (...) {
    AXO_LOG(logger, WARNING, "Unknown error in SafeJob::%s", what);
  }
}

void CommitAll(JobList& pending) {
  while (!pending.jobs.empty()) {
    // The list is swapped out first, so a function may register another one; that one runs before
    // the next job.
    for (const auto& first : std::exchange(pending.before_commit, {})) Guard("Commit", first);
    Job* const job = pending.jobs.front();
    pending.jobs.pop_front();
    job->Commit();
    pending.Delete(job);
  }
}

void Finish(JobList& pending) {
  for (;;) {
    // What is still here found no job to precede, or the jobs were rolled back.
    pending.before_commit.clear();
    for (const auto& last : std::exchange(pending.afterwards, {})) Guard("End", last);
    if (pending.at_leisure.empty()) return;
    // One step at a time: the jobs it made are committed, and the functions it left in
    // `afterwards` run, before the next step starts.
    const auto step = std::move(pending.at_leisure.front());
    pending.at_leisure.pop_front();
    Guard("End", step);
    CommitAll(pending);
  }
}

}  // namespace

void BeforeCommit(std::function<void()> first) {
  Pending().before_commit.push_back(std::move(first));
}

void AfterAllJobs(std::function<void()> last) {
  Pending().afterwards.push_back(std::move(last));
}

void AtLeisure(std::function<void()> step) {
  Pending().at_leisure.push_back(std::move(step));
}

// Both ends run to their end also in a thread that was asked to stop.

void Commit() noexcept {
  const axo_thread::NoFail undisturbed;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  JobList& pending = Pending();
  CommitAll(pending);
  Finish(pending);
}

void Rollback() noexcept {
  const axo_thread::NoFail undisturbed;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  JobList& pending = Pending();
  while (!pending.jobs.empty()) RollbackNewest(pending);
  // Steps put off so far belong to a commit and are dropped; those that Finish still brings up do
  // run.
  pending.at_leisure.clear();
  Finish(pending);
}

Job::Job() {
  AXO_LOG(logger, TRACE, "%s %p", "Job", static_cast<void*>(this));
  JobList& pending = Pending();
  if (pending.left == this) pending.left = nullptr;  // an address that is used again
  pending.jobs.push_back(this);
}

Job::~Job() {
  // When a derived destructor has asked already, `left` is this job and the call returns at once.
  IsFailed();
}

bool Job::IsFailed() noexcept {
  JobList& pending = Pending();
  if (pending.left == this) return false;
  const axo_thread::NoFail undisturbed;
  const auto place = std::find(pending.jobs.rbegin(), pending.jobs.rend(), this);
  // Without an exception under way this is a plain deletion. std::next(place).base() is the
  // forward iterator to the element that `place` denotes, as erase needs it.
  if (std::uncaught_exceptions() == 0) {
    // Deleted by its owner, who wants neither end.
    if (place != pending.jobs.rend()) pending.jobs.erase(std::next(place).base());
    pending.left = this;
    return false;
  }
  if (place == pending.jobs.rend()) {
    AXO_LOG(logger, ERROR, "Where is failed job ???");
    return false;
  }
  AXO_LOG(logger, WARNING, "Job was destroyed because exception in job destructor");
  while (pending.jobs.back() != this) RollbackNewest(pending);
  pending.jobs.pop_back();
  // Makes a second call, from ~Job, answer false, so the change is taken back only once.
  pending.left = this;
  return true;
}

void SafeJob::Commit() noexcept {
  // onCommit may throw, but an exception leaving this noexcept method would end the process.
  Guard("Commit", [this] { onCommit(); });
}

void SafeJob::Rollback() noexcept {
  Guard("Rollback", [this] { onRollback(); });
}

}  // namespace axo_job
