/*
 * Starts workers, passes on what they print and drops those that have ended. A worker counts as
 * accepting as long as its pipe is open: when Process reads end of file there, Start may launch
 * the next, while the full one stays in the list until Collect finds it ended. Collect also sets
 * next_start_ after a failure, which holds Start back and gives GetEvents its time-out.
 */
#include "child.h"

#include <fcntl.h>
#include <libaxo/axolog.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>

namespace {

axo_log::Module logger("main", "core");

constexpr int kAfterFailure = 1000;  // milliseconds until a worker follows one that could not work

}  // namespace

Children::Child::Child(int fd) : process({"./././././sbin/webgated", "-c"}, axo_proc::Execute::KeepDescriptors) {
  // Nobody but the worker may hold the end that it writes to, and the worker not the other one.
  axo_proc::Pipe output;
  pipe = output.move_read_side(O_NONBLOCK);
  // Checked before Run, so no worker is left behind when this throws.
  if (pipe >= Events::kCapacity) throw std::runtime_error("Too many open files");
  fcntl(pipe, F_SETFD, FD_CLOEXEC);
  process.RedirectOutTo(output.move_write_side()).SetEnv("SETTINGS", std::to_string(fd)).Run();
  AXO_LOG(logger, INFO, "Start new child process %d", process.Pid());
}

bool Children::Accepting() const {
  return std::any_of(children_.begin(), children_.end(), [](const Child& child) { return bool(child.pipe); });
}

void Children::Start(int fd) {
  if (!Accepting() && next_start_ <= Events::CurrentTime()) children_.emplace_back(fd);
}

void Children::GetEvents(Events& events) {
  for (const auto& child : children_)
    if (child.pipe) events.Expect(child.pipe, Events::In);
  if (next_start_ > Events::CurrentTime()) events.SetTimeout(next_start_);
}

void Children::Process(Events& events) {
  for (auto& child : children_) {
    if (!child.pipe || !events.HasIn(child.pipe)) continue;
    char buffer[1024];
    ssize_t got;
    while ((got = read(child.pipe, buffer, sizeof(buffer))) > 0) child.output.append(buffer, static_cast<size_t>(got));
    // Only whole lines go out. With ab, a newline and cd in the buffer, end is 3, and cd waits for
    // its rest. Without a newline, npos + 1 wraps to 0 and nothing is printed.
    if (const size_t end = child.output.rfind('\n') + 1) {
      std::cout << child.output.substr(0, end) << std::flush;
      child.output.erase(0, end);
    }
    // Here got is 0 at end of file, and -1 while the pipe is merely empty.
    if (got) continue;
    AXO_LOG(logger, INFO, "Child %d is full", child.process.Pid());
    std::cout << child.output << std::flush;
    child.output.clear();
    child.pipe.Close();
  }
}

void Children::Collect() {
  std::erase_if(children_, [this](const Child& child) {
    if (!Child::Finished(child)) return false;
    // One that can't even start must not be followed at once, again and again.
    if (child.process.Result()) next_start_ = Events::CurrentTime() + kAfterFailure;
    return true;
  });
}

void Children::Kill() {
  for (const auto& child : children_) kill(child.process.Pid(), SIGINT);
}

void Children::WaitAll() {
  children_.clear();
}
