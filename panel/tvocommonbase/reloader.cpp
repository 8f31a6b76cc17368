#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/problems.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished/notes.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/reloader.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace reloader {
namespace {

using tvopriv_helpers::logger;
using Clock = std::chrono::steady_clock;

/// How long the first request of a batch waits for others.
constexpr std::chrono::seconds Gathering{2};

/// The requests that one reload answers.
struct Batch {
  Clock::time_point due;
  bool hard = false;
  std::shared_ptr<tvo_api::unfinished::NoteFile> note;  // a panel that is killed before it leaves it to the next
};

constexpr char Refused[] = "reload.refused";
constexpr size_t MostToReport = 2000;

/// What a failed command said; nothing when it succeeded.
std::optional<std::string> Failure(const std::string& command) {
  try {
    axo_proc::Execute run(command, axo_proc::Execute::OutAndErr);
    if (run.Result() == 0) return std::nullopt;
    return str::Trim(run.Str());
  } catch (const std::exception& error) {
    return error.what();
  }
}

/// The mistake may be mended without any further change in the panel.
struct ReloadAgain : tvo_api::Problem {
  ReloadAgain() : Problem(Refused, axo_access::AccessAdmin) {}

  bool Solve(tvo_api::Session&, const std::string& name, const tvo_api::ProblemParams& params) const override {
    if (!tvo_api::HasAction(name)) return true;  // the service is no longer in use
    // Nothing else is called: whoever reports a problem may name any function, and this is done with all rights.
    const auto* reloader = dynamic_cast<const Reloader*>(&tvo_api::GetAction(name));
    if (!reloader || !reloader->Test()) return false;
    tvo_api::InternalCall(name, StringMap{{"hard", params["hard"]}});
    return true;
  }
};

TVO_MODULE(reloader, "") {
  new ReloadAgain;
}

}  // namespace

std::string UnlessOff(const std::string& service, const std::string& line) {
  if (line.empty()) return "";
  return "{ [ ! -d /run/systemd/system ] || systemctl -q is-enabled " + service + " || systemctl -q is-active " +
         service + "; } && { " + line + "; }";
}

void ReportRefusal(const std::string& name, bool hard, const std::string& reason) try {
  tvo_api::RegisterProblem(Refused, name, tvo_api::ProblemError, 5)
      .add_param("service", str::CGetWord(name, '.'))
      .add_param("hard", str::OnOff(hard))
      .add_param("reason", reason.substr(0, MostToReport))
      .Post();
} catch (const std::exception& error) {
  AXO_LOG(logger, ERROR, "Nobody is told that '%s' was refused: %s", name.c_str(), error.what());
}

struct Reloader::Data {
  /// Waits for a batch to be due and takes it; what is asked from then on belongs to the next. Nothing at the end.
  std::optional<Batch> Take(Clock::time_point not_before) {
    std::unique_lock lock(mutex);
    wake.wait(lock, [this] { return pending || stop; });
    if (pending) wake.wait_until(lock, std::max(pending->due, not_before), [this] { return stop; });
    return std::exchange(pending, std::nullopt);
  }

  bool IsCovered(bool hard) {
    const std::lock_guard lock(mutex);
    return pending && (pending->hard || !hard);
  }

  void Reload(const std::string& name, bool hard) const {
    if (!hard) {
      const auto reason = Failure(soft_command);
      if (!reason) return;
      AXO_LOG(logger, WARNING, "Failed to call '%s' (soft). Need to call hard. Reason: %s", name.c_str(),
              reason->c_str());
    }
    if (const auto reason = Refusal()) {
      AXO_LOG(logger, ERROR, "'%s' is left as it is, for it refuses its files: %s", name.c_str(), reason->c_str());
      return ReportRefusal(name, hard, *reason);
    }
    if (const auto reason = Failure(hard_command))
      AXO_LOG(logger, WARNING, "Failed to call '%s' (%s): %s", name.c_str(), hard ? "hard" : "hard after soft error",
              reason->c_str());
  }

  std::optional<std::string> Refusal() const { return test.empty() ? std::nullopt : Failure(test); }

  std::string delay_param;
  std::string soft_command;
  std::string hard_command;
  std::string test;

  std::mutex mutex;  // guards `pending` and `stop`
  std::condition_variable wake;
  std::optional<Batch> pending;
  bool stop = false;
  axo_thread::Handle worker;
};

class Reloader::EventGroupReload : public tvo_api::Event {
 public:
  EventGroupReload(const std::string& group, const std::string& reload) : Event(group, reload, After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    tvo_api::InternalCall(tvo_api::SessionConnection(ses), ses.auth, tvo_api::GetAction(name()));
  }
};

Reloader::Reloader(const std::string& group, const std::string& name, const std::string& delay_param,
                   const std::string& soft_command, const std::string& hard_command, const std::string& test)
    : Action(name, axo_access::AccessAdmin), data_(std::make_unique<Data>()) {
  data_->delay_param = delay_param;
  data_->soft_command = soft_command;
  data_->hard_command = hard_command;
  data_->test = test;
  new EventGroupReload(group, name);
  tvo_api::OnUnfinished(name,
                        [name](const std::string& hard, StringMap) { tvo_api::InternalCall(name, "hard=" + hard); });
  data_->worker = axo_thread::Handle(axo_thread::RunIt_t(*this));
}

Reloader::~Reloader() {
  {
    const std::lock_guard lock(data_->mutex);
    data_->stop = true;
  }
  data_->wake.notify_one();
  data_->worker.join();
}

bool Reloader::Test() const {
  return !data_->Refusal();
}

void Reloader::Execute(tvo_api::Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const bool hard = ses.Checked("hard");
  if (data_->IsCovered(hard)) return;  // all but the first request of a batch: no note is written for them
  auto note = tvo_api::unfinished::NoteOwed(name(), str::OnOff(hard));
  const std::lock_guard lock(data_->mutex);
  if (!data_->pending) {
    data_->pending.emplace().due = Clock::now() + Gathering;
    data_->wake.notify_one();
  }
  if (hard || !data_->pending->note) data_->pending->note.swap(note);
  data_->pending->hard |= hard;
}

void Reloader::operator()() {
  std::optional<std::chrono::seconds> delay;
  Clock::time_point not_before;
  while (const auto batch = data_->Take(not_before)) {
    // Not read when the thread starts: the module may register the setting after it has made the reloader.
    if (!delay) delay = std::chrono::seconds(static_cast<int>(str::Int(axo_cf::GetParam(data_->delay_param))));
    data_->Reload(name(), batch->hard);
    not_before = Clock::now() + *delay;
  }
}

}  // namespace reloader
