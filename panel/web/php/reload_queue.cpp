#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <web/php/log.h>
#include <web/php/reload_queue.h>
#include <web/web_server.h>

#include <algorithm>
#include <chrono>

namespace php {
namespace {

constexpr char ReloadNote[] = "php.reload";

PhpReloadQueue* php_reload_queue = nullptr;

void Run(const std::string& command) {
  try {
    axo_proc::Execute program(web::Locked(command), axo_proc::Execute::OutAndErr);
    const std::string output = program.Str();
    const int status = program.Result();
    if (status == 0) return;
    AXO_LOG(logger, WARNING, "Command '%s' failed with result: %d, output: %s", command.c_str(), status,
            output.c_str());
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Command '%s' failed with result: %d, output: %s", command.c_str(), -1, error.what());
  }
}

}  // namespace

PhpReloadQueue::PhpReloadQueue() {
  tvo_api::OnUnfinished(ReloadNote, [](const std::string& command, StringMap) { new PhpReloadJob(command); });
  thread_ = axo_thread::Handle(axo_thread::RunIt_t(*this));
  php_reload_queue = this;
}

PhpReloadQueue::~PhpReloadQueue() {
  php_reload_queue = nullptr;
  {
    const std::lock_guard lock(mutex_);
    running_ = false;
  }
  wake_.notify_one();
  thread_.join();
}

void PhpReloadQueue::Add(const std::string& command) {
  auto note = tvo_api::unfinished::NoteOwed(ReloadNote, command);
  const std::lock_guard lock(mutex_);
  const auto equal = std::ranges::find(commands_, command, &Command::line);
  if (equal != commands_.end()) commands_.erase(equal);
  commands_.push_back({command, std::move(note)});
  wake_.notify_one();
}

void PhpReloadQueue::operator()() {
  axo_thread::InitState("php_fpm_reload", "started");
  const std::chrono::seconds pause(str::Int(axo_cf::GetParam("PhpReloadDelay")));
  std::unique_lock lock(mutex_);
  while (wake_.wait(lock, [this] { return !commands_.empty() || !running_; }), !commands_.empty()) {
    Command next = std::move(commands_.front());
    commands_.pop_front();
    lock.unlock();
    Run(next.line);
    next.note.reset();
    lock.lock();
    wake_.wait_for(lock, pause, [this] { return !running_; });
  }
}

PhpReloadJob::PhpReloadJob(const std::string& command) : command_(command) {
  if (!command.empty()) tvo_api::NoteUnfinished(ReloadNote, command);
}

void PhpReloadJob::onCommit() {
  axo_err::Assert(php_reload_queue, "Php reload queue not initialized");
  if (!command_.empty()) php_reload_queue->Add(command_);
}

}  // namespace php
