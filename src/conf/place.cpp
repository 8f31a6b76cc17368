/*
 * Reads, compares, replaces and removes a file, named by a path or from a folder's descriptor, and
 * tells its versions apart by what stat says of it. The methods that touch the entry begin with
 * Find, which settles how the *at calls name it. Replace writes a hidden neighbour and renames it
 * over the entry; where the entry is a mount point it writes in place instead, and PutBack does so
 * too when Replace fails on a plain path. A WriteLock holds one byte of a common lock file, and
 * its end raises the counter behind ConfRef::Changes.
 */
#include <conf/config.h>
#include <conf/place.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <functional>

namespace raw = axo_file::raw;

namespace conf {
namespace {

// A file of short lines takes a hundred times its size of our memory.
constexpr size_t LargestUserFile = 1 << 20;

std::int64_t Nanoseconds(const timespec& time) {
  return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

// The time of change stands beside the time of writing because a program can set the latter back,
// but not the former.
Version VersionOf(const struct stat& status) {
  return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size), Nanoseconds(status.st_ctim),
          Nanoseconds(status.st_mtim)};
}

// Access lists and labels. A file system without them is no error.
void CopyExtended(int from, int to) {
  // Without attributes the first call gives 0, or -1 where the file system has none. The string
  // then has one byte or none, length isn't positive and the loop doesn't run.
  std::string names(flistxattr(from, nullptr, 0) + 1, '\0');
  const ssize_t length = flistxattr(from, names.data(), names.size());
  for (ssize_t at = 0; at < length; at += strlen(&names[at]) + 1) {
    char value[4096];
    const ssize_t size = fgetxattr(from, &names[at], value, sizeof value);
    if (size >= 0) fsetxattr(to, &names[at], value, size, 0);
  }
}

// Containers mount single files, such as /etc/hosts, which can't be replaced. The old text keeps its room on the disk
// until the new one is written, and can go back there.
bool WriteInPlace(int file, const std::string& text) {
  const auto write = [file](const std::string& content) {
    return lseek(file, 0, SEEK_SET) == 0 && raw::WriteAll(file, content) && fdatasync(file) == 0;
  };
  std::string old;
  if (lseek(file, 0, SEEK_SET) != 0 || !raw::ReadAll(file, old)) return false;
  // The file is cut only once the new text is on the disk. Until then the rest of a longer old
  // text keeps its blocks, so that the way back needs no new ones.
  if (write(text)) return ftruncate(file, text.size()) == 0;
  // The way back may set errno anew, but the caller reports why the first write failed.
  const int error = errno;
  if (write(old)) (void)!ftruncate(file, old.size());
  errno = error;
  return false;
}

}  // namespace

// An entry as system calls name it.
struct Place::Entry {
  axo_file::safe::Folder folder;
  int at;
  std::string name;
};

// Without a folder, follow resolves links, so that a rename replaces the target and not the link.
// Below a folder follow changes nothing: the last name stays as it is, and the calls refuse a link
// there. The Entry must live as long as its descriptor is used, since its folder holds that open.
Place::Entry Place::Find(bool follow) const {
  if (!folder_) return {{}, AT_FDCWD, follow ? axo_file::RealPath(path_) : path_};
  const auto folder = axo_file::safe::GetFolder(folder_, axo_file::SplitPath(path_).first);
  return {folder, folder.fd().fd(), axo_file::Name(path_)};
}

std::string Place::RealPath() const {
  return axo_file::RealPath(folder_ && !path_.starts_with('/') ? axo_file::ConcatPath(folder_.RealName(), path_)
                                                               : path_);
}

bool Place::IsAt(const std::string& real_path) const {
  try {
    return RealPath() == real_path;
  } catch (const axo_err::Error&) {
    return false;
  }
}

Version Place::Look() const {
  struct stat status;
  const Entry entry = Find(false);
  if (fstatat(entry.at, entry.name.c_str(), &status, folder_ ? AT_SYMLINK_NOFOLLOW : 0) != 0) return {};
  return VersionOf(status);
}

std::optional<std::string> Place::Read(Version& version) const {
  const Entry entry = Find(false);
  // Without O_NONBLOCK the open would hang on a pipe that nobody writes to. What is no regular
  // file is turned away below.
  const raw::Descriptor file(
      openat(entry.at, entry.name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | (folder_ ? O_NOFOLLOW : 0)));
  version = {};
  if (!file && (errno == ENOENT || errno == ENOTDIR || entry.at == ResHandle::BadHandle)) return {};
  struct stat status;
  std::string text;
  if (!file || fstat(file.get(), &status) != 0) throw raw::Failed("open_r", path_);
  if (!S_ISREG(status.st_mode)) throw axo_file::Fail("open_r", path_);
  if (!raw::ReadAll(file.get(), text, folder_ ? LargestUserFile : PTRDIFF_MAX)) throw raw::Failed("read", path_);
  // This was taken before the text was read. If somebody writes meanwhile, the version no longer
  // fits the file, and the text isn't mistaken for the current one.
  version = VersionOf(status);
  return text;
}

bool Place::Holds(std::string_view text, Version& version) const {
  const Entry entry = Find(false);
  const raw::Descriptor file(
      openat(entry.at, entry.name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | (folder_ ? O_NOFOLLOW : 0)));
  struct stat status;
  if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  version = VersionOf(status);
  // A different length settles it without reading. The version is set by now, also when the answer
  // is false.
  if (version.size != text.size()) return false;
  char piece[32 << 10];
  ssize_t count;
  while ((count = read(file.get(), piece, sizeof piece)) > 0 && text.starts_with(std::string_view(piece, count)))
    text.remove_prefix(count);
  // A piece that differs leaves count above 0 and a failed read leaves it at -1, so 0 means that
  // the end was reached with every piece equal.
  return count == 0 && text.empty();
}

Version Place::Replace(const std::string& text, const axo_file::Attrs& new_file) const {
  const Entry entry = Find(true);
  const auto [folder, name] = axo_file::SplitPath(entry.name);
  // Programs that read all files of a folder leave out names like this, should a crash let it stay.
  const std::string hidden =
      axo_file::ConcatPath(folder, "." + name + "." + str::hex::Encode(str::Random(6)) + ".dpkg-new");

  // Open for writing too, as WriteInPlace may need it. A link that has taken the name since Find
  // makes this fail with ELOOP, which throws.
  const raw::Descriptor old(openat(entry.at, entry.name.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!old && errno != ENOENT) throw raw::Failed("write", path_);
  if (old && (fstat(old.get(), &status) != 0 || !S_ISREG(status.st_mode))) throw axo_file::Fail("write", path_);

  // The name must be new and the mode is 0600, so that other users can't open the file before it
  // has its final owner and permissions.
  const raw::Descriptor file(
      openat(entry.at, hidden.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file) throw raw::Failed("write", path_);
  try {
    axo_file::Attrs attrs = new_file;
    if (old) {
      attrs = axo_file::Attrs(status.st_mode, status.st_uid, status.st_gid);
    } else if (folder_) {
      attrs.set_owner(entry.folder.Info().Owner());  // what stands in a user's folder is his
      attrs.set_group(entry.folder.Info().Group());
    }
    attrs.Set(file.get());
    // Comes after owner and mode, because a chown drops file capabilities and a chmod changes the
    // mask of an access list.
    if (old) CopyExtended(old.get(), file.get());
    // The text must be on the disk before the rename, or a crash could leave the name with an
    // empty file.
    if (!raw::WriteAll(file.get(), text) || fdatasync(file.get()) != 0) throw raw::Failed("write", path_);
    // Room for PutBack, on disks that can promise it.
    if (old && status.st_size > off_t(text.size()))
      (void)!fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, status.st_blocks * 512);
    const bool renamed = renameat(entry.at, hidden.c_str(), entry.at, entry.name.c_str()) == 0;
    if (!renamed) {
      // A rename onto a mount point gives EBUSY, and only then is the old file written in place.
      // The hidden one has served its purpose in that case and goes.
      if (errno != EBUSY || !old || !WriteInPlace(old.get(), text)) throw raw::Failed("write", path_);
      unlinkat(entry.at, hidden.c_str(), 0);
    }
    // Asked after the rename, which may itself change the time that VersionOf takes. After a write
    // in place the name still belongs to the old inode.
    fstat(renamed ? file.get() : old.get(), &status);
    return VersionOf(status);
  } catch (...) {
    unlinkat(entry.at, hidden.c_str(), 0);
    throw;
  }
}

void Place::PutBack(const std::string& text, const axo_file::Attrs& new_file) const {
  try {
    Replace(text, new_file);
  } catch (const axo_file::Fail&) {
    if (folder_) throw;  // what stands in a user's folder by now may be any file
    const Entry entry = Find(true);
    const raw::Descriptor file(openat(entry.at, entry.name.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    // If this fails as well, the error of Replace goes on to the caller.
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || !WriteInPlace(file.get(), text)) throw;
  }
}

void Place::Remove() const {
  const Entry entry = Find(true);
  if (unlinkat(entry.at, entry.name.c_str(), 0) != 0 && errno != ENOENT) throw raw::Failed("remove", path_);
}

WriteLock::WriteLock(const Place& place) {
  // Not the file itself: whoever may read that could lock it too, and hold up the panel.
  const std::string path = "var/.conf.lock";
  axo_file::MkDir("var");
  file_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (!file_) throw raw::Failed("lock", path);
  struct flock range {};
  range.l_type = F_WRLCK;
  // The shift keeps a hash of 64 bits below 2^62, so the offset is never negative. Two paths that
  // share an offset merely wait for each other.
  range.l_start = static_cast<off_t>(std::hash<std::string>()(place.RealPath()) >> 2);
  range.l_len = 1;
  int result;
  // The lock belongs to this open file and not to the process, so it also holds between threads,
  // each of which opens the file for itself.
  do result = fcntl(file_, F_OFD_SETLKW, &range);
  while (result != 0 && errno == EINTR);
  if (result != 0) throw raw::Failed("lock", path);
}

namespace {
std::atomic<std::uint64_t> changes{0};
}

// The body runs before file_ is destroyed, so the counter has risen by the time the next writer
// can get the lock.
WriteLock::~WriteLock() {
  ++changes;
}

}  // namespace conf

std::uint64_t ConfRef::Changes() {
  return conf::changes;
}
