/*
 * Puts an owner, a group and a mode on a file or on a whole tree. The recursive walks go by
 * descriptors opened with O_NOFOLLOW, so a name swapped for a link midway leads nowhere else. Set
 * throws when the starting file can't be opened or changed. SetRecursive logs and skips entries it
 * can't open, and SafeSet also leaves files with several hard links alone.
 */
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axolog.h>

#include <cerrno>

namespace axo_file {

namespace {

axo_log::Module logger("libaxo", "core");

// Opening must neither wait for a pipe's other end nor follow what a user put there.
constexpr int OpenFlags = O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;

// Takes the result of the call directly, since errno has to be read before anything else can
// change it. A file system that has no such attributes counts as success.
bool Refused(int result) {
  return result != 0 && errno != EOPNOTSUPP;
}

// Giving files away takes root. For other users the owner part is left out without an error and
// the mode is still applied.
bool GivesOwner(const Attrs& attrs) {
  return (attrs.has_owner() || attrs.has_group()) && geteuid() == 0;
}

void Skip(const std::string& path, const char* reason) {
  AXO_LOG(logger, WARNING, "Attr::SafeSet skipped '%s' (%s)", path.c_str(), reason);
}

}  // namespace

void Attrs::Set(int descriptor) const {
  // Owner before mode: a chown can clear the setuid and setgid bits, so a mode such as 04755 would
  // lose its 4 if it were set first.
  if (GivesOwner(*this) && Refused(fchown(descriptor, owner_, group_))) throw Fail("set_owner");
  if (has_mode() && Refused(fchmod(descriptor, mode_))) throw Fail("set_permissions");
}

void Attrs::Set(const std::string& path, bool recursive) const {
  if (!recursive) {
    if (GivesOwner(*this) && Refused(chown(path.c_str(), owner_, group_))) throw Fail("set_owner", path);
    if (has_mode() && Refused(chmod(path.c_str(), mode_))) throw Fail("set_permissions", path);
    return;
  }
  const raw::Descriptor file(open(path.c_str(), OpenFlags));
  if (!file) throw Fail("open_r", path);
  struct stat status;
  if (fstat(file.get(), &status) != 0) throw Fail("stat", path);
  Set(file.get());
  if (S_ISDIR(status.st_mode)) SetRecursive(file.get(), path, false);
}

void Attrs::Set(int directory, const std::string& name, bool recursive) const {
  if (GivesOwner(*this) && Refused(fchownat(directory, name.c_str(), owner_, group_, AT_SYMLINK_NOFOLLOW)))
    throw Fail("set_owner");
  if (!has_mode() && !recursive) return;
  const raw::Descriptor file(openat(directory, name.c_str(), OpenFlags | O_NOFOLLOW));
  // O_NOFOLLOW makes a link fail with ELOOP. Its own owner is already set above, and the mode of
  // its target must stay as it is.
  if (!file && errno == ELOOP) return;
  if (!file) throw Fail("open");
  if (has_mode() && Refused(fchmod(file.get(), mode_))) throw Fail("set_permissions");
  if (!recursive) return;
  struct stat status;
  if (fstat(file.get(), &status) != 0) throw Fail("stat");
  if (!S_ISDIR(status.st_mode)) return;
  for (Dir dir(file.get()); dir.Read();) Set(file.get(), dir.name(), true);
}

void Attrs::SetRecursive(int directory, const std::string& path, bool safe) const {
  for (Dir dir(directory); dir.Read();) {
    const std::string entry = ConcatPath(path, dir.name());
    const raw::Descriptor file(openat(directory, dir.name().c_str(), OpenFlags | O_NOFOLLOW));
    struct stat status;
    if (!file) {
      Skip(entry, "open failed");
    } else if (fstat(file.get(), &status) != 0) {
      Skip(entry, "stat failed");
    } else if (safe && !S_ISDIR(status.st_mode) && status.st_nlink > 1) {
      Skip(entry, "too many links");
    } else {
      // A refused change throws here and ends the whole walk, unlike the skipped entries above.
      Set(file.get());
      if (S_ISDIR(status.st_mode)) SetRecursive(file.get(), entry, safe);
    }
  }
}

void Attrs::SafeSet(const std::string& path, bool recursive) const {
  const raw::Descriptor file(open(path.c_str(), OpenFlags | O_NOFOLLOW));
  if (!file) throw Fail("open_r", path);
  struct stat status;
  if (fstat(file.get(), &status) != 0) throw Fail("stat", path);
  // A second name may lie outside the tree, and its attributes would change along with this one.
  // Folders are exempt because their subfolders count as links.
  if (!S_ISDIR(status.st_mode) && status.st_nlink > 1) return Skip(path, "too many links");
  Set(file.get());
  if (recursive && S_ISDIR(status.st_mode)) SetRecursive(file.get(), path, true);
}

}  // namespace axo_file
