/*
 * Drives apt by passing one order through the same script in several modes: simulated, downloaded
 * only, then carried out. Prepare refreshes the package lists, reads from the simulation what apt
 * would do, refuses removals that nobody ordered and fetches the files, so a refusal comes before
 * Apply touches the system. A command that fails throws Failure out of Run; only a failed refresh
 * and a failed Keep are swallowed.
 */
#include "apt.h"

#include <fcntl.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/reshandle.h>

#include <algorithm>
#include <chrono>
#include <sstream>

#include "run.h"

namespace tvo_features::apt {
namespace {

const std::string Script = "sbin/pkgapt.sh";

std::string Install(const Order& order, const std::string& mode, const std::string& trouble) {
  StringVector argv = {Script, "--keep-down", mode, "--no-install-recommends", "install", "--"};
  argv.insert(argv.end(), order.install.begin(), order.install.end());
  // apt reads a trailing minus as a removal, so postfix in place of exim4 becomes "postfix exim4-"
  // in a single run.
  for (const auto& deb : order.remove) argv.push_back(deb + "-");
  return Run(argv, trouble);
}

/// What apt would do for an order.
Order Simulate(const Order& order) {
  Order effect;
  std::istringstream plan(Install(order, "--simulate", "The server's package sources don't offer this software."));
  for (std::string line; std::getline(plan, line);) {
    // Each GetWord takes the next word off the line, as in "Inst postfix ...", so the order of
    // these two declarations matters.
    const std::string step = str::GetWord(line), deb = str::GetWord(line);
    if (step == "Inst") effect.install.insert(deb);
    if (step == "Remv") effect.remove.insert(deb);
  }
  return effect;
}

/// "exim4" for "exim4-config".
std::string Family(const std::string& deb) {
  return str::CGetWord(deb, '-');
}

void RefuseStrangers(const Order& order, StringSet going, const StringSet& rivals) {
  for (const auto& deb : order.remove) going.erase(deb);
  going.erase("dbconfig-mysql");  // only sets up others: it comes with a phpMyAdmin that was installed by hand
  if (!going.empty() && !order.install.empty()) {
    // Simulated without the ordered removals, whatever still goes is pushed out by the new
    // packages themselves. Of that, a rival "exim4" also lets "exim4-base" go, since both shorten
    // to "exim4".
    for (const auto& deb : Simulate({order.install, {}}).remove)
      if (std::ranges::any_of(rivals, [&](const auto& rival) { return Family(rival) == Family(deb); }))
        going.erase(deb);
  }
  if (!going.empty())
    throw Failure("Nothing was changed, because this software would have been removed too: " + str::Join(going, ", "));
}

bool IsBusy() {
  const ResHandle lock = open("/var/lib/dpkg/lock-frontend", O_RDWR | O_CLOEXEC);
  struct flock holder {};
  holder.l_type = F_WRLCK;
  // F_GETLK takes no lock; it sets l_type to F_UNLCK when no other process holds a conflicting
  // one. A lock file that can't be opened counts as free.
  return lock && fcntl(lock.fd(), F_GETLK, &holder) == 0 && holder.l_type != F_UNLCK;
}

}  // namespace

void AwaitTurn() {
  using Clock = std::chrono::steady_clock;
  for (const auto limit = Clock::now() + std::chrono::minutes(10); IsBusy(); axo_proc::Sleep(500))
    if (Clock::now() > limit)
      throw Failure("Nothing was changed: another program is at the server's packages, perhaps waiting for an answer.");
}

void Repair() {
  Run({Script, "--keep-down"}, "The package manager can't be run.");
}

StringSet Prepare(const Order& order, const StringSet& rivals) {
  if (order.install.empty() && order.remove.empty()) return {};
  try {
    if (!order.install.empty()) Run({Script, "--keep-down", "update"}, "");
  } catch (const Failure&) {
    // One source is out of reach, which is in the log. The others may have all that is needed.
  }
  const Order effect = Simulate(order);
  RefuseStrangers(order, effect.remove, rivals);
  if (!effect.install.empty()) Install(order, "--download-only", "The software could not be downloaded.");
  // This includes the dependencies that apt adds, so the caller can tell later which packages the
  // change brought in.
  return effect.install;
}

void Apply(const Order& order) {
  if (order.install.empty() && order.remove.empty()) return;
  Install(order, "--quiet", order.install.empty() ? "The removal failed." : "The installation failed.");
}

void Keep(const StringSet& debs) try {
  StringVector argv = {"apt-mark", "manual", "--"};
  argv.insert(argv.end(), debs.begin(), debs.end());
  Run(argv, "");
} catch (const Failure&) {
  // All of them run, and the reason is in the log.
}

}  // namespace tvo_features::apt
