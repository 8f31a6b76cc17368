#include "taskstate.h"

#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <unistd.h>

#include "log.h"

using axo_task::Owner;

namespace {

std::string Now() {
  return axo_date::AccurateDateTime().AsDateTime();
}

}  // namespace

bool IsTrusted(const std::string& path) {
  const axo_file::Info info(path, axo_file::IgnoreMissed);
  if (info.IsMissed()) return false;
  constexpr int kOthersMayWrite = 2;
  if ((info.Owner() == 0 || info.Owner() == geteuid()) && !(info.GetAttrs().mode() & kOthersMayWrite)) return true;
  AXO_LOG(logger, WARNING, "'%s' is left alone: others than root may change it", path.c_str());
  return false;
}

TaskState::TaskState(const std::string& name, const std::string& queue)
    : name_(name), queue_(queue), path_(axo_file::ConcatPath(axo_task::QueueDir(queue), name)), text_("") {
  AXO_LOG(logger, TRACE, "%s filename = '%s'", "TaskState", path_.c_str());
  if (!IsTrusted(path_) || axo_task::FindOwner(path_) != Owner::None || !lock_.TryLock(path_, true)) return;
  locked_ = lock_.GetResHandle();
  text_ = axo_task::StateText(lock_.Read());
}

TaskState::TaskState(const std::string& name, const std::string& queue, const ResHandle& locked,
                     const axo_proc::Execute& program)
    : name_(name),
      queue_(queue),
      path_(axo_file::ConcatPath(axo_task::QueueDir(queue), name)),
      locked_(locked),
      text_(axo_file::ReadE(path_)),
      program_(program) {}

bool TaskState::IsCurrent() const {
  return axo_file::Info(locked_.fd()).IsSame(axo_file::Info(path_, axo_file::IgnoreMissed));
}

bool TaskState::CheckDepends() {
  bool ready = true;
  for (const std::string& name : text_.GetAll("depend")) {
    AXO_LOG(logger, EXT, "Depend '%s'", name.c_str());
    const std::string path = axo_file::ConcatPath(axo_task::QueueDir(queue_), name);
    if (axo_task::FindOwner(path) != Owner::None) {
      ready = false;
      continue;
    }
    const std::string status = axo_task::StateText(axo_task::ReadHead(path)).Get("status");
    if (status == "RUN") axo_task::MarkFailed(path, axo_task::Died);
    if (status == "RUN" || status == "ERR" || status == "SKIP") {
      text_.Set("status", "SKIP");
      axo_file::Replace(path_, text_.Str("Was skipped because of " + name));
      return false;
    }
    if (status == "PRE") ready = false;
  }
  return ready;
}

void TaskState::Start() {
  // The shell waits for a word and then becomes the program. Without the word, because we died, it ends.
  StringVector argv{"/bin/sh", "-c", "read -r go && exec \"$@\" </dev/null", "sh", text_.Get("realname")};
  for (const std::string& param : text_.Section("[params]")) argv.push_back(param);
  using axo_proc::Execute;
  program_ = Execute(argv, Execute::InPipe | Execute::OutAndErr | Execute::KeepLibraryPath);
  for (std::string line : text_.Section("[environment]")) {
    const std::string name = str::GetWord(line, '=');
    program_.SetEnv(name, line);
  }
  program_.SetEnv("AXO_LT_PID", "dummy").SetEnv("PWD", axo_file::GetCurrentDir()).Run();

  text_.Set("status", "RUN");
  text_.Set("startdate", Now());
  text_.Set("pid", axo_proc::ToString(program_.Pid()));
  text_.Sort();
  lock_.Write(text_.Str());
}

void TaskState::Release() {
  program_.In() << "go\n";
  program_.CloseIn();
}

void TaskState::Record(bool good, const std::string& output) {
  if (!IsCurrent()) {
    AXO_LOG(logger, INFO, "Task '%s' in queue '%s' has been started anew", name_.c_str(), queue_.c_str());
  } else if (good) {
    axo_file::RemoveFile(path_);
    LogSuccess(queue_, name_);
  } else {
    text_.Set("status", "ERR");
    text_.Drop("pid");
    text_.Set("enddate", Now());
    text_.Sort();
    axo_file::Replace(path_, text_.Str(output));
  }
}

void TaskState::Finish() {
  const bool good = program_.Result() == 0;
  const std::string output = program_.Str();
  try {
    Record(good, output);
  } catch (const axo_err::Error&) {
    // A full disk, for example. It is in the log; the queue must go on.
  }
  AXO_LOG(logger, INFO, "Task '%s' in queue '%s' finished with status %s", name_.c_str(), queue_.c_str(),
          good ? "OK" : "ERR");
  AXO_LOG(logger, EXT, "Output '%s'", output.c_str());
  lock_.Release();
  locked_.Close();
}

void LogSuccess(const std::string& queue, const std::string& name) {
  // One write in append mode: whole lines, however many tasks end at once.
  axo_file::Append("var/longtask.success", Now() + " " + axo_file::ConcatPath(queue, name) + "\n");
}
