/*
 * Each restore holds a shared flock on its user's file, and whoever asks tries for the exclusive
 * one.
 */
#include "coming_back.h"

#include <libaxo/axotask.h>
#include <sys/file.h>
#include <unistd.h>

namespace backup2 {
namespace {

/// The name may come from a backup that others could change.
std::string PathOf(const std::string& user) {
  return axo_file::ConcatPath("var/restoring", axo_file::Name(user));
}

}  // namespace

ComingBack::ComingBack(const std::string& user) : path_(PathOf(user)) {
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(axo_file::SplitPath(path_).first, &closed);
  lock_.DoLock(path_, false);
}

ComingBack::~ComingBack() {
  // Succeeds only when no other restore shares the lock, so the last one removes the file.
  if (flock(lock_.GetResHandle(), LOCK_EX | LOCK_NB) == 0) unlink(path_.c_str());
}

bool IsComingBack(const std::string& user) {
  const std::string path = PathOf(user);
  axo_file::Lock lock;
  // A file left by a killed process doesn't count: its lock died with it.
  return (axo_file::Exists(path) && !lock.TryLock(path, true)) ||
         axo_task::IsRuning("sbin/userimport", user, "userimport");
}

}  // namespace backup2
