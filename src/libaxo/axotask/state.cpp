#include "state.h"

#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/spawn.h>
#include <libaxo/axoproc/tree.h>
#include <libaxo/axostr.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

namespace axo_task {

namespace {

axo_log::Module logger("longtask", "core");

bool IsSection(std::string_view line) {
  return line == "[params]" || line == "[environment]" || line == "[result]";
}

/// Leaves no file where none was, and doesn't wait for the other end of a named pipe that somebody put there.
ResHandle Open(const std::string& path) {
  return open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
}

/// Whether a runner holds the state file.
bool IsLocked(const std::string& path) {
  const ResHandle file = Open(path);
  return file && flock(file, LOCK_SH | LOCK_NB) && errno == EWOULDBLOCK;
}

/// The pid of the task's program, 0 when that has ended. A process that began after the state was written has only come
/// by the same number.
axo_proc::Pid_t FindProgram(const std::string& path) {
  const axo_proc::Pid_t pid = axo_proc::FromString(StateText(ReadHead(path)).Get("pid"));
  if (pid <= 0 || !axo_proc::Exists(pid)) return 0;
  const axo_file::Info file(path, axo_file::IgnoreMissed);
  return !file.IsMissed() && axo_proc::ReadStat(pid).started <= file.Time() + 1 ? pid : 0;
}

}  // namespace

std::string QueueDir(const std::string& queue) {
  return axo_file::ConcatPath("var/run", queue);
}

std::string QueueFile(const std::string& queue) {
  return axo_file::ConcatPath(QueueDir(queue), ".state");
}

StateText::StateText(const std::string& text) {
  for (size_t at = 0; at < text.size();) {
    const size_t end = std::min(text.find('\n', at), text.size());
    std::string line = text.substr(at, end - at);
    if (IsSection(line)) {
      sections_ = text.substr(at);
      return;
    }
    std::string key = str::GetWord(line, '=');
    head_.emplace_back(std::move(key), std::move(line));
    at = end + 1;
  }
}

std::string StateText::Get(const std::string& key) const {
  const auto values = GetAll(key);
  return values.empty() ? std::string() : values.back();
}

std::vector<std::string> StateText::GetAll(const std::string& key) const {
  std::vector<std::string> values;
  for (const auto& [name, value] : head_) {
    if (name == key) values.push_back(value);
  }
  return values;
}

void StateText::Set(const std::string& key, const std::string& value) {
  const auto line = std::find_if(head_.begin(), head_.end(), [&key](const auto& one) { return one.first == key; });
  if (line == head_.end()) {
    head_.emplace_back(key, value);
    return;
  }
  line->second = value;
  head_.erase(std::remove_if(line + 1, head_.end(), [&key](const auto& one) { return one.first == key; }), head_.end());
}

void StateText::Drop(const std::string& key) {
  std::erase_if(head_, [&key](const auto& line) { return line.first == key; });
}

void StateText::Sort() {
  std::stable_sort(head_.begin(), head_.end(), [](const auto& a, const auto& b) {
    const bool a_last = a.first == "depend", b_last = b.first == "depend";
    return a_last != b_last ? b_last : a_last ? a.second < b.second : a.first < b.first;
  });
}

std::vector<std::string> StateText::Section(const std::string& name) const {
  std::vector<std::string> lines;
  std::string current;
  for (std::string rest = sections_; !rest.empty();) {
    const std::string line = str::GetWord(rest, '\n');
    if (IsSection(line)) {
      current = line;
    } else if (current == name) {
      lines.push_back(line);
    }
  }
  return lines;
}

std::string StateText::Str(const std::string& result) const {
  std::string text;
  for (const auto& [key, value] : head_) str::inpl::Append(text, key + "=" + value, "\n");
  str::inpl::Append(text, sections_, "\n");
  return str::Append(text, result, "\n[result]\n");
}

std::string ReadHead(const std::string& path) {
  const ResHandle file = Open(path);
  std::string text;
  char piece[4096];
  for (ssize_t count; file && (count = read(file, piece, sizeof piece)) > 0;) {
    text.append(piece, static_cast<size_t>(count));
    for (const char* section : {"\n[params]\n", "\n[environment]\n", "\n[result]\n"}) {
      if (const size_t end = text.find(section); end != std::string::npos) return text.substr(0, end);
    }
  }
  return text;
}

Owner FindOwner(const std::string& path) {
  if (IsLocked(path)) return Owner::Runner;
  return StateText(ReadHead(path)).Get("status") == "RUN" && FindProgram(path) ? Owner::Orphan : Owner::None;
}

void StopProgram(const std::string& path, int timeout) {
  if (const axo_proc::Pid_t pid = FindProgram(path)) axo_proc::StopTree(pid, timeout);
}

void MarkFailed(const std::string& path, const std::string& result) {
  StateText state(axo_file::Read(path));
  if (state.Get("status").empty()) return;
  state.Set("status", "ERR");
  state.Drop("pid");
  axo_file::Replace(path, state.Str(result));
}

bool Place(const std::string& path, const std::string& content_file, bool restart) {
  if (!axo_file::Exists(content_file)) return true;
  const Owner owner = FindOwner(path);
  const std::string status = StateText(ReadHead(path)).Get("status");
  if (restart) {
    if (owner != Owner::None) StopProgram(path, 3);
  } else if (owner != Owner::None || status == "PRE") {
    axo_file::RemoveFile(content_file);
    return false;
  } else if (status == "RUN") {
    AXO_LOG(logger, WARNING, "Longtask '%s' was killed or died; it starts again", path.c_str());
  }
  if (!std::rename(content_file.c_str(), path.c_str())) return true;
  axo_file::Replace(path, axo_file::Read(content_file));  // another file system
  axo_file::RemoveFile(content_file);
  return true;
}

void StartRunner(const std::string& path, const std::string& content_file, bool restart) {
  axo_proc::Program runner;
  runner.path = "sbin/jobrunner";
  runner.argv = {runner.path, path};
  if (!content_file.empty()) {
    runner.argv.push_back(restart ? "--restart" : "--reenter");
    runner.argv.push_back(content_file);
  }
  constexpr std::string_view kRunnerPid = "AXO_LT_PID=";
  runner.env = axo_proc::OwnEnvironment();
  std::erase_if(runner.env, [&](const std::string& entry) { return entry.starts_with(kRunnerPid); });
  runner.env.push_back(std::string(kRunnerPid) + "dummy");
  if (!axo_proc::SpawnDetached(runner)) throw axo_err::Error("longtask", "start", runner.path);
}

}  // namespace axo_task
