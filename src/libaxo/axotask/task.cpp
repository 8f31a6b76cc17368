#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axothread_state.h>

#include "state.h"

namespace axo_task {

namespace {

axo_log::Module logger("longtask", "core");

class LongTaskJob : public axo_job::SafeJob {
 public:
  LongTaskJob(const LongTask& task, int mode) : task_(task), mode_(mode) {}

 protected:
  void onCommit() override { task_.Start(mode_); }

 private:
  const LongTask task_;
  const int mode_;
};

/// Whether somebody runs a task of this queue. He looks for the next one before he lets the queue's lock go. `running`
/// is what the queue's file says under it.
bool IsWorkedOn(const std::string& queue, const std::string& running) {
  if (queue.empty()) return false;  // there each task has its own runner
  for (const std::string& name : str::Split<StringVector>(running, "\n"))
    if (FindOwner(axo_file::ConcatPath(QueueDir(queue), name)) == Owner::Runner) return true;
  return false;
}

/// The runner cuts the content into lines: a second one would be another argument, an option of root's programs, say.
/// The error does not repeat the value, which may be a secret.
void CheckLine(const char* what, const std::string& value) {
  if (value.find('\n') != std::string::npos) throw axo_err::Value(what, "line feed");
}

/// Nor must an argument look like the name of a section.
void CheckParam(const std::string& value) {
  CheckLine("longtask_param", value);
  if (value == "[params]" || value == "[environment]" || value == "[result]")
    throw axo_err::Value("longtask_param", value);
}

}  // namespace

std::string TaskInfoFile(const std::string& name, const std::string& id, const std::string& queue) {
  std::string program = axo_file::Name(axo_file::GoodPath(name));
  const std::string file = str::Append(str::GetWord(program, '.'), id, ".");
  const std::string path = axo_file::ConcatPath(QueueDir(queue), file);
  // The queue's list of running tasks has one name a line.
  if ((path + "/").find("/../") != std::string::npos || path.find('\n') != std::string::npos) {
    throw axo_err::Value("longtask", path);
  }
  return path;
}

LongTask::LongTask(const std::string& name, const std::string& id, const std::string& queue)
    : name_(name), id_(id), queue_(queue) {}

LongTask& LongTask::SetParams(const std::vector<std::string>& params) {
  params_ = params;
  return *this;
}

LongTask& LongTask::SetParam(const std::string& param) {
  params_.push_back(param);
  return *this;
}

LongTask& LongTask::SetEnv(const std::string& name, const std::string& value) {
  env_[name] = value;
  return *this;
}

LongTask& LongTask::SetDepend(const std::string& name) {
  depend_.insert(name);
  return *this;
}

std::string LongTask::GetContent() const {
  CheckLine("longtask_name", name_);
  for (const std::string& depend : depend_) CheckLine("longtask_depend", depend);
  for (const std::string& param : params_) CheckParam(param);
  for (const auto& [name, value] : env_) CheckLine("longtask_env", name + value);

  const auto lines = [](const std::string& before, const auto& items, const std::string& separator) {
    const std::string joined = str::Join(items, separator);
    return joined.empty() ? joined : before + joined;
  };
  const std::string manager = axo_env::GetEnv("AXO_NAME");
  const std::string level = axo_thread::GetInfo("level");  // of whoever asks for it, in a request
  return "status=PRE\ncreated=" + axo_date::AccurateDateTime().AsDateTime() + "\nrealname=" + name_ +
         (manager.empty() ? "" : "\nmanager=" + manager) + (level.empty() ? "" : "\nlevel=" + level) +
         lines("\ndepend=", depend_, "\ndepend=") + lines("\n[params]\n", params_, "\n") +
         lines("\n[environment]\n", env_, "\n");
}

void LongTask::Start(int mode) const {
  axo_err::Assert(mode & (AtCommit | Now), "Unknown Longtask mode");
  axo_err::Assert(mode & (Reenter | Restart), "Unknown Longtask startup mode");
  if (!(mode & Now)) {
    new LongTaskJob(*this, mode | Now | Reenter);
    return;
  }
  const std::string path = TaskInfoFile(name_, id_, queue_);
  const axo_file::Attrs folder(0755);
  axo_file::MkDir(QueueDir(queue_), &folder);
  axo_file::Tmp content("tmp/longtask");
  axo_file::Write(content.path, GetContent());

  const auto place = [&] {
    axo_file::Lock queue;
    queue.DoLock(QueueFile(queue_), true);
    Place(path, content.path, mode & Restart);
    return IsWorkedOn(queue_, queue.Read());
  };
  // What a committed request asked for must not get lost: when no runner can start now, the next look into the queue
  // finds the task. Anybody else gets the error and no task.
  const bool committed = mode & AtCommit;
  if (committed && place()) return;  // a process for each of some thousand restores would take all memory
  Start(content.path, mode);
  if (!committed) place();
}

void LongTask::Start(const std::string& path, int mode) const {
  AXO_LOG(logger, EXTINFO, "Start longtask '%s' with id '%s' in queue '%s'", name_.c_str(), id_.c_str(),
          queue_.c_str());
  StartRunner(TaskInfoFile(name_, id_, queue_), path, mode & Restart);
}

bool IsRuning(const std::string& name, const std::string& id, const std::string& queue) {
  const std::string path = TaskInfoFile(name, id, queue);
  if (!axo_file::Exists(path)) return false;
  axo_file::Lock lock;
  lock.DoLock(QueueFile(queue), false);
  AXO_LOG(logger, EXTINFO, "Check longtask '%s' with id '%s' in queue '%s'", name.c_str(), id.c_str(), queue.c_str());
  return FindOwner(path) != Owner::None || StateText(ReadHead(path)).Get("status") == "PRE";
}

std::map<std::string, std::string> GetInfo(const std::string& name, const std::string& id, const std::string& queue) {
  const std::string path = TaskInfoFile(name, id, queue);
  std::string text;
  if (axo_file::Exists(QueueDir(queue))) {
    axo_file::Lock lock;
    lock.DoLock(QueueFile(queue), false);
    text = axo_file::ReadE(path);
  }
  if (text.empty()) return {{"status", "OK"}};

  StringMap info;
  const std::string result_section = "\n[result]\n";
  if (const size_t result = text.rfind(result_section); result != std::string::npos) {
    info["result"] = str::Trim(text.substr(result + result_section.size()));
    text.resize(result);
  }
  for (const char* section : {"\n[params]\n", "\n[environment]\n"})
    text.resize(std::min(text.find(section), text.size()));
  str::Split(text, "\n", info);
  info.erase("depend");
  return info;
}

void Kill(const std::string& name, const std::string& id, const std::string& queue, int timeout) {
  const std::string path = TaskInfoFile(name, id, queue);
  if (!axo_file::Exists(QueueDir(queue))) return;
  axo_file::Lock lock;
  lock.DoLock(QueueFile(queue), true);
  if (!axo_file::Exists(path)) return;
  if (FindOwner(path) != Owner::None) {
    StopProgram(path, timeout);
  } else {
    MarkFailed(path);
  }
}

}  // namespace axo_task
