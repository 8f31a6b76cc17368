#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvocommonbase/home_files.h>
#include <tvocommonbase/private.h>
#include <unistd.h>

#include <ctime>
#include <map>
#include <mutex>
#include <tuple>

namespace home_files {
namespace {

using tvopriv_helpers::logger;

/// Whether a container has something in that folder. On a disk of their own the homes have a shorter path for it.
bool IsInContainer(const std::string& folder) {
  return InContainers().find(folder.substr(folder.rfind('/', folder.rfind('/') - 1)) + "/") != std::string::npos;
}

}  // namespace

std::string InContainers() {
  const char* const look =
      "cut -sd' ' -f3,4 /proc/[0-9]*/mountinfo 2>/dev/null | sort -u | "
      "grep -vxF \"$(cut -d' ' -f3,4 /proc/self/mountinfo)\" | sed 's|$|/|'";
  return axo_proc::Execute(look, axo_proc::Execute::OutPipe).Str();
}

bool Return(const axo_file::safe::Folder& folder, const std::string& owner, std::optional<uid_t> taker,
            const std::string& servers) {
  constexpr time_t hour = 3600;
  static std::mutex access;
  static std::map<std::string, std::tuple<uid_t, std::string, time_t>> coming;  // whose files, who got in, until when
  std::unique_lock lock(access);
  auto& [former, group, until] = coming[folder.name()];
  if (taker) {
    AXO_LOG(logger, WARNING, "'%s' goes back to its owner", folder.name().c_str());
    former = *taker;
    group = servers;
    until = time(nullptr) + hour;
  }
  const std::string number = str::Str(int(former)), let_in = group;
  if (time(nullptr) > until) return false;
  lock.unlock();
  if (!taker && IsInContainer(folder.name())) return false;
  // Its owner can put a link in any place on the way, so it is changed as it was opened.
  const std::string opened = "/proc/" + str::Str(getpid()) + "/fd/" + str::Str(int(folder.fd())) + "/.";
  // Its last word tells whether anything came: else the owner can have opened a folder again.
  const char* const change =
      "{ [ -z \"$3\" ] || chown -Rc --from=$0:$3 -- $1 $2; chown -Rc --from=$0 -- $1: $2; } | sed -n '$q1'";
  if (axo_proc::Execute({"sh", "-c", change, number, owner, opened, let_in}, 0).Result() != 1) return false;
  lock.lock();
  until = time(nullptr) + hour;
  lock.unlock();
  if (!let_in.empty()) LetServersIn(folder, owner, let_in);
  return true;
}

void LetServersIn(const axo_file::safe::Folder& folder, const std::string& owner, const std::string& group) {
  // It runs as him. Who halts it has all sites wait once, and not in each round.
  static std::mutex access;
  static StringSet killed;
  if (const std::lock_guard lock(access); killed.contains(owner)) return;
  // His live logs have a second name in a folder that all customers pass.
  const char* const open =
      "exec find -H \"$0\" -group $1 ! -type l '(' -type f -links +1 -o -exec chmod o+g,o-w {} + ')' "
      "-exec chown $2: {} +";
  const int result =
      axo_proc::Execute({"sh", "-c", open, folder.name(), group, owner}, 0).SetUser(owner).SetTimeout(300).Result();
  if (const std::lock_guard lock(access); result < 0) killed.insert(owner);
}

bool IsPlanted(const std::string& path) {
  const axo_file::Info link(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  return !link.IsMissed() && link.IsLink() && link.Owner() >= 100;  // below that Debian numbers its own accounts
}

}  // namespace home_files
