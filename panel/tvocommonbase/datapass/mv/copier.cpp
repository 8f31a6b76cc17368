/*
 * Copies a tree entry by entry, brings such a copy up to date, and later fetches what was still
 * written to the original. Copy looks at an entry's type and hands it to the method for that type;
 * CopyFolder calls Copy again for each name inside. Owner, mode and times come last, through
 * Finish, since filling a file or folder would change its times. Renew and BringLate walk two
 * trees side by side and leave the copying itself to Copy. Failures travel up as CopyFailure.
 */
#include "copier.h"

#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <limits.h>
#include <sys/sendfile.h>

#include <algorithm>
#include <set>

#include "links.h"

namespace datapass {
namespace {

using axo_file::raw::Descriptor;

constexpr mode_t SetId = S_ISUID | S_ISGID;
constexpr int Deepest = 300;  // each level holds three descriptors

// Takes errno as it stands, so the call that failed must be the last one that set it. In a chain
// with && the first failure ends the chain and its errno is kept.
void Must(bool done, const std::string& path) {
  if (!done) throw CopyFailure{path, errno};
}

/// Whether a call has failed because the owner has taken the entry away, or put another kind in its place.
bool IsGone() {
  return errno == ENOENT || errno == ELOOP || errno == ENXIO;
}

bool IsSameTime(const timespec& a, const timespec& b) {
  return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}

bool IsBefore(const timespec& a, const timespec& b) {
  return a.tv_sec < b.tv_sec || (a.tv_sec == b.tv_sec && a.tv_nsec < b.tv_nsec);
}

/// Whether a file was changed behind another one. An upload can end by setting the time of what it has sent.
bool IsNewer(const struct stat& file, const struct stat& other) {
  // Example for the second half: the file there has mtime 100 and ctime 100, the upload has mtime
  // 50 and ctime 200. Its mtime looks older, but the later ctime with a different mtime makes it
  // newer. With equal mtimes a later ctime alone, as after a chmod, doesn't count.
  return IsBefore(other.st_mtim, file.st_mtim) ||
         (IsBefore(other.st_ctim, file.st_ctim) && !IsSameTime(other.st_mtim, file.st_mtim));
}

/// Up to `end`, or less when the file has shrunk.
bool CopyRange(int from, int to, off_t at, off_t end) {
  while (at < end) {
    off_t target = at;
    ssize_t count = copy_file_range(from, &at, to, &target, end - at, 0);
    // The two files may be on different file systems, or theirs may not support the call. sendfile
    // writes at the current position of `to`, hence the lseek; like copy_file_range it moves `at`
    // on by itself.
    if (count < 0 && (errno == EXDEV || errno == EINVAL || errno == EOPNOTSUPP || errno == ENOSYS))
      count = lseek(to, at, SEEK_SET) < 0 ? -1 : sendfile(to, from, &at, end - at);
    if (count <= 0) return count == 0;
  }
  return true;
}

/// Holes stay holes: a file can be far longer than its owner's quota.
bool CopyContent(int from, int to, const struct stat& status) {
  // st_blocks counts units of 512 bytes. A size of 10000 with 24 blocks has 12288 bytes on disk,
  // so it is copied in one go; with 8 blocks only 4096 are there, and the holes are looked for.
  if (status.st_blocks * 512 >= status.st_size) return CopyRange(from, to, 0, status.st_size);
  for (off_t at = 0; at < status.st_size;) {
    const off_t data = lseek(from, at, SEEK_DATA);
    at = data < 0 ? -1 : lseek(from, data, SEEK_HOLE);
    // ENXIO means that no data follows: the rest is a hole, which ftruncate adds below by setting
    // the full length.
    if (at < 0 && errno == ENXIO) break;
    if (at < 0 || !CopyRange(from, to, data, std::min(at, status.st_size))) return false;
  }
  return ftruncate(to, status.st_size) == 0;
}

}  // namespace

// A third user's folder would stay open to him: nginx follows his link to it, and shows him whatever comes there later.
struct stat Copier::Translate(struct stat status) const {
  // This must look at the owner and group before they are replaced. With 1001 as old and 1002 as
  // new user and group, a file of 33:33 with mode 4755 becomes 1002:33 with 0755, while one of
  // root:root keeps 4755.
  if (status.st_uid != 0 || status.st_gid == from_.gid) status.st_mode &= ~SetId;
  if (status.st_uid != 0) status.st_uid = to_.uid;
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
  // The link has vanished or is no longer a link, so it is left out.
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
    // Takes away only set-id bits that are gone by now: 4755 with a present mode of 0755 gives
    // 0755. The other bits stay as first read.
    status.st_mode &= now.st_mode | ~SetId;
  }
  Finish(copy.get(), status, path);
  // Some file systems report a failed write only on closing.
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
  // Next returns null both at the end and on an error, and errno tells which. ENOENT comes when
  // the folder itself was deleted while it was read.
  Must(errno == 0 || errno == ENOENT, path);
  Finish(copy.get(), status, path);
}

void Copier::Copy(int from, int to, const char* name, const std::string& path, int depth) const {
  struct stat status;
  if (fstatat(from, name, &status, AT_SYMLINK_NOFOLLOW)) return Must(IsGone(), path);
  if (S_ISLNK(status.st_mode)) return CopyLink(from, to, name, status, path);
  if (S_ISFIFO(status.st_mode)) {
    Must(!mkfifoat(to, name, 0600), path);
    // Without O_NONBLOCK this open would wait for a writer.
    return Finish(Descriptor(openat(to, name, O_RDONLY | O_NONBLOCK | O_CLOEXEC)).get(), status, path);
  }
  // The name may be replaced between this check and the open. O_NONBLOCK keeps the open from
  // hanging if a FIFO stands there by then, and O_NOFOLLOW makes it fail on a link.
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) return;

  // From here on only what was really opened counts.
  const Descriptor source(openat(from, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!source) return Must(IsGone(), path);
  Must(!fstat(source.get(), &status), path);
  if (S_ISREG(status.st_mode)) CopyFile(source.get(), to, name, status, path);
  if (S_ISDIR(status.st_mode)) CopyFolder(source.get(), to, name, status, path, depth);
}

void Copier::RenewFolder(int from, int to, const char* name, time_t since, const std::string& path, int depth) const {
  if (depth > Deepest) throw CopyFailure{path, ENAMETOOLONG};
  constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
  const Descriptor source(openat(from, name, flags)), copy(openat(to, name, flags));
  axo_file::raw::Entries originals(source.get()), copies(copy.get());
  Must(source && copy && originals && copies, path);
  std::set<std::string, std::less<>> names;
  while (const char* entry = originals.Next()) {
    names.insert(entry);
    Renew(source.get(), copy.get(), entry, since, path + "/" + entry, depth + 1);
  }
  // This has to come before the removal below: if reading had stopped early, names would be
  // missing from the set and good copies would be deleted.
  Must(errno == 0, path);
  while (const char* entry = copies.Next())
    if (!names.contains(entry)) Must(axo_file::raw::Remove(copy.get(), entry, true), path + "/" + entry);
  Must(errno == 0, path);

  struct stat status, made;
  Must(!fstat(source.get(), &status) && !fstat(copy.get(), &made), path);
  if ((status.st_mode & 07777) == 0) status.st_mode = made.st_mode;  // the panel keeps its owner out by now
  Finish(copy.get(), status, path);
}

void Copier::Renew(int from, int to, const char* name, time_t since, const std::string& path, int depth) const {
  struct stat status, made;
  const bool there = fstatat(from, name, &status, AT_SYMLINK_NOFOLLOW) == 0;
  Must(there || IsGone(), path);
  const bool copied =
      there && fstatat(to, name, &made, AT_SYMLINK_NOFOLLOW) == 0 && ((status.st_mode ^ made.st_mode) & S_IFMT) == 0;
  // A folder is always entered, since its own times don't show changes further down.
  if (copied && S_ISDIR(status.st_mode)) return RenewFolder(from, to, name, since, path, depth);
  // The owner can set mtime back but not ctime. The comparison is strict because `since` has whole
  // seconds: with 1000, a file changed at 1000 is copied again, and one of 999 with equal size and
  // mtime is left alone.
  if (copied && status.st_ctime < since && status.st_size == made.st_size && IsSameTime(status.st_mtim, made.st_mtim))
    return;
  // Copy creates each entry anew and fails on a name that exists.
  Must(axo_file::raw::Remove(to, name, true), path);
  if (there) Copy(from, to, name, path, depth);
}

void Copier::BringLate(int from, int to, int stage, const timespec& shut, Links& links, const std::string& path,
                       int depth) const {
  if (depth > Deepest) throw CopyFailure{path, ENAMETOOLONG};
  constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
  axo_file::raw::Entries entries(from);
  Must(bool(entries), path);
  while (const char* name = entries.Next()) {
    struct stat late, there;
    if (fstatat(from, name, &late, AT_SYMLINK_NOFOLLOW)) continue;
    const bool taken = !fstatat(to, name, &there, AT_SYMLINK_NOFOLLOW);
    const std::string inner = path + "/" + name;
    if (taken && S_ISDIR(late.st_mode) && S_ISDIR(there.st_mode)) {
      const Descriptor source(openat(from, name, flags)), target(openat(to, name, flags));
      if (source && target) BringLate(source.get(), target.get(), stage, shut, links, inner, depth + 1);
      continue;
    }
    const bool wins = !taken || (S_ISREG(late.st_mode) && S_ISREG(there.st_mode) && IsNewer(late, there));
    // What hasn't changed since the shutting was already copied. If it is missing from the target,
    // the new owner has removed it, and it must not come back.
    if (!wins || IsBefore(late.st_ctim, shut)) continue;
    Copy(from, stage, name, inner, depth);
    // The links are settled while only root can reach the copy; after the rename the new owner
    // could follow them.
    links.Settle(stage, path, false);
    // Its new owner may be changing the folder: he loses nothing, and what isn't copied can't be moved.
    Must(!renameat2(stage, name, to, name, taken ? 0 : RENAME_NOREPLACE) || errno == EEXIST || errno == ENOENT, inner);
    // Clears what the rename didn't take, so that the stage is empty for the next name, also in
    // the calls for folders below, which share it.
    Must(axo_file::raw::Remove(stage, name, true), inner);
  }
  Must(errno == 0, path);
}

}  // namespace datapass
