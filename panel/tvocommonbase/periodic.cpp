#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/autotask.h>
#include <tvoapi/error.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/safethread.h>

#include <map>
#include <mutex>

namespace tvopriv_helpers {

axo_log::Module logger("auxiliary", "panvera");

namespace {

struct Job {
  std::string params;
  std::string period;  // the setting's name
};

struct Jobs {
  std::mutex mutex;  // a plug-in that is switched on has more
  std::map<std::string, Job> all;
};
Jobs* jobs = nullptr;
axo_thread::List* autojoin_list = nullptr;

class PeriodicThread : public axo_thread::SafeThread {
 public:
  PeriodicThread(const std::string& func, const std::string& params) : func_(func), params_(params) {}

 protected:
  void Process() override { tvo_api::InternalCall(func_, params_); }

 private:
  std::string func_;
  std::string params_;
};

bool IsDue(const std::string& func, const Job& job) {
  const int minutes = static_cast<int>(str::Int(axo_cf::GetParam(job.period)));
  return minutes < 2 || cached::IsInvalid("periodic_" + func, minutes);
}

class PeriodicAction : public tvo_api::ConstAction {
 public:
  PeriodicAction() : ConstAction("periodic", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session& ses) const override {
    if (!ses.conn.isAdmin()) throw axo_err::Access("function", name());
    AXO_DEBUG(logger, "Process periodic tasks");
    const auto all = [] {
      const std::lock_guard lock(jobs->mutex);
      return jobs->all;
    }();
    for (const auto& [func, job] : all) {
      if (!IsDue(func, job)) continue;
      try {
        autojoin_list->Start("periodic." + func, PeriodicThread(func, job.params));
      } catch (const axo_err::Exists&) {
        // The last round isn't over yet. One beside it would make both slower, and so on.
        AXO_DEBUG(logger, "%s still runs", func.c_str());
      }
    }
  }
};

TVO_MODULE(periodic, "tvodb") {
  const auto registry = std::make_shared<Jobs>();
  jobs = registry.get();
  tvo_api::_RegisterComponent(registry);
  const auto threads = std::make_shared<axo_thread::List>(0, 500);
  autojoin_list = threads.get();
  tvo_api::_RegisterComponent(threads);

  new PeriodicAction;
  tvo_api::task::Schedule(
      axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl -m " + tvo_api::GetAxoName() + " periodic"),
      "* * * * *", "Panvera periodic tasks handler (panvera)");
}

/// What runs in these threads uses all modules, so it ends before the first of them goes. Nobody is served meanwhile,
/// so what takes longer than some seconds is taken back.
class EndThreadsFirst : public axo_job::SafeJob {
  void onCommit() override {
    tvo_api::_RegisterComponent(std::shared_ptr<void>(nullptr, [](void*) { autojoin_list->WaitAll(5); }));
  }
};

TVO_MODULE(periodic_end, "periodic axo:services") {
  new EndThreadsFirst;
}

}  // namespace
}  // namespace tvopriv_helpers

void periodic::RegisterAction(const std::string& func, const std::string& params, const std::string& period) {
  axo_err::Assert(tvopriv_helpers::jobs,
                  "Periodic internal interface not initialized yet. Check you module load order "
                  "and add 'periodic' to dependencies");
  const std::lock_guard lock(tvopriv_helpers::jobs->mutex);
  tvopriv_helpers::jobs->all[func] = {params, period};
}

axo_thread::List& axo_thread::GetAutoThreadList() {
  axo_err::Assert(tvopriv_helpers::autojoin_list,
                  "Autojoin list internal interface not initialized yet. Check you "
                  "module load order and add 'periodic' to dependencies");
  return *tvopriv_helpers::autojoin_list;
}
