#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace axo_file::raw {

Fail Failed(const std::string& object, const std::string& value) {
  const int error = errno;
  Fail fail(object, value);
  fail.add_param("fserr", str::Str(static_cast<long>(error)));
  return fail;
}

Fail Failed(const std::string& object) {
  const int error = errno;
  Fail fail(object);
  fail.add_param("fserr", str::Str(static_cast<long>(error)));
  return fail;
}

bool WriteAll(int fd, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(fd, text.data(), text.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) {
      if (written == 0) errno = ENOSPC;
      return false;
    }
    text.remove_prefix(written);
  }
  return true;
}

bool ReadAll(int fd, std::string& text, size_t most) {
  // One byte more than the file has, so that the second read can tell the end. Files of /proc don't know their size.
  struct stat status {};
  const bool sized = fstat(fd, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
  const size_t begin = text.size(), expected = sized ? status.st_size : 4095;
  size_t filled = begin;
  text.resize(begin + std::min(expected, most) + 1);
  ssize_t count;
  while ((count = read(fd, text.data() + filled, text.size() - filled)) != 0) {
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) break;
    filled += count;
    if (filled - begin > most) {
      errno = EFBIG;
      count = -1;
      break;
    }
    if (filled == text.size()) text.resize(begin + std::min(2 * (filled - begin), most + 1));
  }
  text.resize(filled);
  return count == 0;
}

namespace {

// Whether a file has holes, and whoever copies it can leave them out: behind the end of the copy nothing stands yet.
bool HasHoles(int from, int to) {
  struct stat source {
  }, copy{};
  return fstat(from, &source) == 0 && S_ISREG(source.st_mode) && source.st_blocks * 512 < source.st_size &&
         fstat(to, &copy) == 0 && S_ISREG(copy.st_mode) && lseek(to, 0, SEEK_CUR) == copy.st_size &&
         !(fcntl(to, F_GETFL) & O_APPEND);
}

// Passes a hole in both files. Returns how much can be copied then, 0 at the end, and -1 when the copy can't grow.
off_t PassHole(int from, int to) {
  constexpr off_t unknown = 1 << 30;
  const off_t here = lseek(from, 0, SEEK_CUR), data = lseek(from, here, SEEK_DATA);
  if (data < 0 && errno != ENXIO) return unknown;
  if (data < 0) {
    const off_t rest = std::max<off_t>(0, lseek(from, 0, SEEK_END) - here);
    return ftruncate(to, lseek(to, rest, SEEK_CUR)) == 0 ? 0 : -1;
  }
  const off_t end = lseek(from, data, SEEK_HOLE);
  lseek(from, data, SEEK_SET);
  lseek(to, data - here, SEEK_CUR);
  return end > data ? end - data : unknown;
}

}  // namespace

CopyResult CopyContent(int from, int to) {
  const bool sparse = HasHoles(from, to);
  size_t piece = 8 << 20;
  bool inKernel = true, any = false;
  char buffer[128 << 10];
  for (;;) {
    axo_thread::SetStateC("file.copy");
    if (sparse) {
      const off_t data = PassHole(from, to);
      if (data <= 0) return data == 0 ? CopyResult::Done : CopyResult::CantWrite;
      piece = std::min<off_t>(data, 8 << 20);
    }
    if (inKernel) {
      const ssize_t count = copy_file_range(from, nullptr, to, nullptr, piece, 0);
      if (count > 0) {
        any = true;
        continue;
      }
      // Nothing at once may also mean a file that doesn't know its size; reading tells.
      if (count == 0 && any) return CopyResult::Done;
      if (count < 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG)) return CopyResult::CantWrite;
      inKernel = false;
    }
    const ssize_t count = read(from, buffer, std::min(sizeof buffer, piece));
    if (count == 0) return CopyResult::Done;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return CopyResult::CantRead;
    if (!WriteAll(to, {buffer, static_cast<size_t>(count)})) return CopyResult::CantWrite;
  }
}

bool MakeSpecial(int folder, const std::string& name, const struct stat& like) {
  if (mknodat(folder, name.c_str(), like.st_mode & S_IFMT, like.st_rdev) != 0) return false;
  Attrs(-1, like.st_uid, like.st_gid).Set(folder, name);
  return fchmodat(folder, name.c_str(), like.st_mode & 07777, AT_SYMLINK_NOFOLLOW) == 0 || errno == EOPNOTSUPP;
}

Entries::Entries(int folder) {
  // A duplicate of the descriptor would share its place with other readers of the same folder.
  const int own = openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  stream_ = own == -1 ? nullptr : fdopendir(own);
  if (!stream_ && own != -1) close(own);
}

const char* Entries::Next() {
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(stream_);
    if (!entry) return nullptr;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") return entry->d_name;
  }
}

namespace {

// Each level costs a descriptor, and users can nest folders deeper than those last. What lies deeper is lifted into the
// folder that the removal began with, to be removed from there.
constexpr int MostLevels = 100;

// Others may still write there, as the scripts of a customer who is deleted do while visitors come: what they add after
// a folder was read keeps it, and it is emptied again. With that somebody could keep root busy for as long as he likes.
// Lifting needs repeats, too, and with folders as deep as that he could do the same.
constexpr std::chrono::seconds MostRepeats(10), MostLifting(600);

struct Removal {
  std::string* failed;
  int top = -1;
  long lifted = 0;
  std::chrono::steady_clock::duration repeats{};

  bool Fail(const std::string& name) const {
    if (failed) *failed = name;
    return false;
  }

  bool Lift(int folder, const std::string& name) {
    do {
      const std::string place = ".todelete." + str::Str(++lifted);
      if (renameat(folder, name.c_str(), top, place.c_str()) == 0) return true;
    } while (errno == ENOTEMPTY || errno == EEXIST || errno == ENOTDIR);
    return Fail(name);
  }

  bool Empty(int folder, const std::string& name, int level) {
    const int opened = openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    Entries entries(opened == -1 ? nullptr : fdopendir(opened));
    if (!entries) {
      const int error = errno;
      if (opened != -1) close(opened);
      errno = error;
      return error == ENOENT || Fail(name);  // who writes there may also remove it first
    }
    if (level == 0) top = entries.fd();
    while (const char* entry = entries.Next()) {
      if (Remove(entries.fd(), entry, true, level + 1)) continue;
      if (failed) *failed = ConcatPath(name, *failed);
      return false;
    }
    return errno ? Fail(name) : true;
  }

  bool Remove(int folder, const std::string& name, bool recursive, int level) {
    axo_thread::SetStateC("file.remove");
    if (unlinkat(folder, name.c_str(), 0) == 0 || errno == ENOENT || errno == ENOTDIR) return true;
    if (errno != EISDIR) return Fail(name);
    for (bool emptied = false, again = false;; again = true) {
      if (unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0 || errno == ENOENT) return true;
      if (!recursive || (errno != ENOTEMPTY && errno != EEXIST)) return Fail(name);
      if (repeats > (emptied ? MostRepeats : MostLifting)) return Fail(name);
      if (level == MostLevels) return Lift(folder, name);
      const long before = lifted;
      const auto begin = std::chrono::steady_clock::now();
      if (!Empty(folder, name, level)) return false;
      if (again) repeats += std::chrono::steady_clock::now() - begin;
      emptied = level != 0 || lifted == before;
    }
  }
};

}  // namespace

bool Remove(int folder, const std::string& name, bool recursive, std::string* failed) {
  // A folder can't be removed by way of one below it. Emptying it first would only destroy it.
  const bool leadsUp = Name(name) == "..";
  return Removal{failed}.Remove(folder, name, recursive && !leadsUp, 0);
}

}  // namespace axo_file::raw
