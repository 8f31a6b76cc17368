#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <unistd.h>

#include <stdexcept>

#include "messages.h"
#include "oldpanel.h"
#include "phases.h"
#include "store.h"

namespace migrate {
namespace {

/// The old panel saves a list of its sites first. A second time that list would be empty, and so only the dropping is
/// done again after a run that was cut off in it.
void DropSites() {
  const std::string noted = axo_file::ReadE(DroppedNote);
  if (noted == "done") return;
  if (noted.empty() && CallFunc("wwwdomain").GetNode("/doc/elem") &&
      !LoadStore().GetNode("/doc/data[@name='webdomain']"))
    throw std::runtime_error("Panvera 4 has web domains that were not collected, and they would be lost");
  OutMsg("\tDropping Panvera 4 www domains...");
  if (noted.empty()) CallFunc("wwwdomain.backup");
  axo_file::Replace(DroppedNote, "begun");
  if (CallFunc("wwwdomain.dropall").GetNode("/doc/error"))
    throw std::runtime_error("Panvera 4 still has its web domains: run 'prepare' again");
  axo_file::Replace(DroppedNote, "done");
}

/// These have nothing here that takes their place, unless somebody has added a description.
bool IsMissing(const std::string& package) {
  static const StringSet names = {"panvera-pkg-roundcube", "panvera-pkg-greylisting-sendmail"};
  return names.contains(package) && axo_proc::Execute({"sbin/feature", "--knows", package}, 0).Result() != 0;
}

void Install(const std::string& package) {
  OutMsg("\tinstalling package '" + package + "'...");
  axo_proc::Execute script({"sbin/pkginstall.sh", package}, 0);
  script.RedirectOutTo(dup(STDOUT_FILENO)).RedirectErrTo(dup(STDERR_FILENO)).SetEnv("MIGRATION", "axo5");
  if (script.Result() == 0) return;
  // The disk's options wait for the administrator. The sites needn't.
  if (package != "panvera-pkg-quota") throw std::runtime_error("Failed to install package '" + package + "'");
  OutLogError("Disk space isn't limited until the page \"Software\" can set up '%s'", package.c_str());
}

}  // namespace

void PrepareServer() {
  if (!axo_file::Exists(StoreFile))
    throw std::runtime_error("Nothing is collected yet, and the web domains would be lost: run 'collect' first");
  DropSites();
  std::string packages = axo_file::ReadE(PackageList);
  while (!packages.empty()) {
    const std::string package = str::GetWord(packages, '\n');
    if (IsMissing(package))
      OutLogError("Package '%s' is left out: Panvera 5 has none that takes its place", package.c_str());
    else
      Install(package);
  }
}

}  // namespace migrate
