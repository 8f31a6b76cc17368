#include "copier.h"

#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <limits.h>
#include <sys/sendfile.h>

#include <algorithm>

namespace datapass {
namespace {

using axo_file::raw::Descriptor;

constexpr mode_t SetId = S_ISUID | S_ISGID;
constexpr int Deepest = 300;  // each level holds three descriptors

void Must(bool done, const std::string& path) {
  if (!done) throw CopyFailure{path, errno};
}

/// Whether a call has failed because the owner has taken the entry away, or put another kind in its place.
bool IsGone() {
  return errno == ENOENT || errno == ELOOP || errno == ENXIO;
}

/// Up to `end`, or less when the file has shrunk.
bool CopyRange(int from, int to, off_t at, off_t end) {
  while (at < end) {
    off_t target = at;
    ssize_t count = copy_file_range(from, &at, to, &target, end - at, 0);
    if (count < 0 && (errno == EXDEV || errno == EINVAL || errno == EOPNOTSUPP || errno == ENOSYS))
      count = lseek(to, at, SEEK_SET) < 0 ? -1 : sendfile(to, from, &at, end - at);
    if (count <= 0) return count == 0;
  }
  return true;
}

/// Holes stay holes: a file can be far longer than its owner's quota.
bool CopyContent(int from, int to, const struct stat& status) {
  if (status.st_blocks * 512 >= status.st_size) return CopyRange(from, to, 0, status.st_size);
  for (off_t at = 0; at < status.st_size;) {
    const off_t data = lseek(from, at, SEEK_DATA);
    at = data < 0 ? -1 : lseek(from, data, SEEK_HOLE);
    if (at < 0 && errno == ENXIO) break;
    if (at < 0 || !CopyRange(from, to, data, std::min(at, status.st_size))) return false;
  }
  return ftruncate(to, status.st_size) == 0;
}

}  // namespace

struct stat Copier::Translate(struct stat status) const {
  if (status.st_uid == from_.uid || status.st_gid == from_.gid) status.st_mode &= ~SetId;
  if (status.st_uid == from_.uid) status.st_uid = to_.uid;
  if (status.st_gid == from_.gid) status.st_gid = to_.gid;
  return status;
}

void Copier::Finish(int copy, const struct stat& original, const std::string& path) const {
  const struct stat status = Translate(original);
  const timespec times[] = {status.st_atim, status.st_mtim};
  // The owner first: giving it clears the set-id bits.
  Must(!fchown(copy, status.st_uid, status.st_gid) && !fchmod(copy, status.st_mode & 07777) && !futimens(copy, times),
       path);
}

void Copier::CopyLink(int from, int to, const char* name, const struct stat& original, const std::string& path) const {
  char target[PATH_MAX + 1];
  const ssize_t size = readlinkat(from, name, target, PATH_MAX);
  if (size < 0 && (errno == ENOENT || errno == EINVAL)) return;
  Must(size >= 0, path);
  target[size] = '\0';
  const struct stat status = Translate(original);
  const timespec times[] = {status.st_atim, status.st_mtim};
  Must(!symlinkat(target, to, name) && !fchownat(to, name, status.st_uid, status.st_gid, AT_SYMLINK_NOFOLLOW) &&
           !utimensat(to, name, times, AT_SYMLINK_NOFOLLOW),
       path);
}

void Copier::CopyFile(int source, int to, const char* name, struct stat status, const std::string& path) const {
  Descriptor copy(openat(to, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  Must(copy && CopyContent(source, copy.get(), status), path);
  if (status.st_mode & SetId) {  // whoever has written to it meanwhile has cleared them
    struct stat now;
    Must(!fstat(source, &now), path);
    status.st_mode &= now.st_mode | ~SetId;
  }
  Finish(copy.get(), status, path);
  Must(copy.Close(), path);
}

void Copier::CopyFolder(int source, int to, const char* name, const struct stat& status, const std::string& path,
                        int depth) const {
  if (depth > Deepest) throw CopyFailure{path, ENAMETOOLONG};
  Must(!mkdirat(to, name, 0700), path);
  const Descriptor copy(openat(to, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  axo_file::raw::Entries entries(source);
  Must(copy && entries, path);
  while (const char* entry = entries.Next()) {
    try {
      Copy(source, copy.get(), entry, path + "/" + entry, depth + 1);
    } catch (const CopyFailure& failure) {
      if (failure.error != EEXIST) throw;  // a name that is replaced while its folder is read can come twice
    }
  }
  Must(errno == 0 || errno == ENOENT, path);
  Finish(copy.get(), status, path);
}

void Copier::Copy(int from, int to, const char* name, const std::string& path, int depth) const {
  struct stat status;
  if (fstatat(from, name, &status, AT_SYMLINK_NOFOLLOW)) return Must(IsGone(), path);
  if (S_ISLNK(status.st_mode)) return CopyLink(from, to, name, status, path);
  if (S_ISFIFO(status.st_mode)) {
    Must(!mkfifoat(to, name, 0600), path);
    return Finish(Descriptor(openat(to, name, O_RDONLY | O_NONBLOCK | O_CLOEXEC)).get(), status, path);
  }
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) return;

  // From here on only what was really opened counts.
  const Descriptor source(openat(from, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!source) return Must(IsGone(), path);
  Must(!fstat(source.get(), &status), path);
  if (S_ISREG(status.st_mode)) CopyFile(source.get(), to, name, status, path);
  if (S_ISDIR(status.st_mode)) CopyFolder(source.get(), to, name, status, path, depth);
}

}  // namespace datapass
