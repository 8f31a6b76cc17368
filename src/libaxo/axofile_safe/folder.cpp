/*
 * Opens folders and what they hold relative to open descriptors, and lists them. Folder::GetFolder
 * walks down a path and lets IsBelow judge where it ended, while files are opened by a single name
 * that CheckName has passed. The free functions with a base split off the last name, find its
 * folder with FolderOf and hand the name to the method. A Dir advances with Read(), and its other
 * methods speak of the entry read last.
 */
#include <fcntl.h>
#include <libaxo/axofile_safe/internal.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <sys/file.h>

#include <cerrno>
#include <climits>

namespace axo_file::safe {

namespace {

// Links are followed with these; callers add O_NOFOLLOW where a link in the last place must be
// refused.
constexpr int FolderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

}  // namespace

// Climbs by ".." and compares identities, not paths. From /a/b/c with base /a it meets c, b and a
// and answers true; from /x it reaches the root, whose parent is the root itself, and answers
// false.
bool IsBelow(const Folder& base, Folder folder) {
  const axo_file::Info top = base.Info();
  axo_file::Info here = folder.Info();
  while (!here.IsSame(top)) {
    folder = folder.GetParent();
    const axo_file::Info above = folder.Info();
    if (above.IsSame(here)) return false;  // the root
    here = above;
  }
  return true;
}

const std::string& CheckName(const std::string& name) {
  if (name.find('/') != std::string::npos) throw Fail("name", name);
  return name;
}

ResHandle OpenRegular(const ResHandle& folder, const std::string& name, int access) {
  // O_NONBLOCK keeps the opening of a FIFO from waiting for its other end.
  ResHandle file(openat(folder, CheckName(name).c_str(), access | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!file && errno == ENOENT) return file;
  // The type is taken from the open descriptor, since the name could stand for something else by
  // now.
  struct stat status;
  if (!file || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) throw Fail("open", name);
  return file;
}

Folder::Folder(const std::string& path) : handle_(open(path.c_str(), FolderFlags)), path_(path) {
  if (!handle_) throw Fail("open", path);
}

std::string Folder::RealName() const {
  char path[PATH_MAX];
  const std::string link = "/proc/self/fd/" + std::to_string(handle_.fd());
  // The kernel's link gives the present path even after a rename. readlink adds no final zero, so
  // only the returned length counts; a failure gives an empty name.
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  const std::string name(path, length > 0 ? length : 0);
  if (!axo_file::Info(name, NoFollow | IgnoreMissed).IsSame(Info())) throw Fail("real_name");  // it was removed
  return name;
}

axo_file::Info Folder::Info() const {
  return axo_file::Info(handle_.fd());
}
axo_file::Info Folder::Info(const std::string& name) const {
  return axo_file::Info(handle_.fd(), CheckName(name));
}

std::string Folder::ReadLink(const std::string& name) const {
  std::string target(1024, '\0');
  for (;;) {
    const ssize_t length = readlinkat(handle_, CheckName(name).c_str(), target.data(), target.size());
    if (length < 0) throw Fail("readlink", name);
    // readlinkat cuts a long target without an error, so a full buffer proves nothing: 1023 bytes
    // are returned at once, 1024 are read again into 2048.
    if (static_cast<size_t>(length) < target.size()) return target.substr(0, length);
    target.resize(target.size() * 2);
  }
}

Folder Folder::GetParent() const {
  ResHandle parent(openat(handle_, "..", FolderFlags | O_NOFOLLOW));
  if (!parent) throw Fail("open", "..");
  // The new path is only cut from the old one as text; after a link it can differ from where ".."
  // has led.
  return Folder(std::move(parent), SplitPath(path_).first);
}

Folder Folder::GetFolder(const std::string& path) const {
  Folder result;
  if (path.starts_with('/')) {
    result = Folder(path);
  } else {
    result.path_ = ConcatPath(path_, path);
    if (path.find('/') == std::string::npos) {
      if (path == "..") throw Fail("notchild", path);
      // O_NOFOLLOW makes a link fail here, and only then does the walk below follow it. Other
      // errors, such as a missing name, give a Folder with an empty handle.
      result.handle_ = openat(handle_, path.c_str(), FolderFlags | O_NOFOLLOW);
      // A folder of its own needs no proof; a link does.
      if (result.handle_ || (errno != ENOTDIR && errno != ELOOP)) return result;
    }
    ResHandle here = handle_;
    for (std::string rest = path; !rest.empty() && here;) {
      const std::string name = str::GetWord(rest, '/');
      here = ResHandle(openat(here, name.c_str(), FolderFlags));
      if (!here && errno == ENOTDIR) throw Fail("open", path);
    }
    result.handle_ = here;
  }
  // Only the end of the way counts: "a/../b" passes, "../x" throws.
  if (result.handle_ && !IsBelow(*this, result)) throw Fail("notchild", path);
  return result;
}

File Folder::GetFile(const std::string& name) const {
  ResHandle file = OpenRegular(handle_, name, O_RDWR);
  return file ? File(std::move(file), handle_, name) : File();
}

File Folder::GetFileLocked(const std::string& name, int flags) const {
  for (int attempt = 0; attempt < 100; ++attempt) {
    const int opened = openat(handle_, CheckName(name).c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NOCTTY, 0666);
    const File file(opened, handle_, name);
    if (!file || !file.Info().IsFile()) throw Fail("open", name);
    if (!file.Lock(flags)) return File();
    // A lock on a file that no longer bears the name would exclude nobody who opens the name now,
    // so the next attempt opens it anew.
    if (file.Info().IsSame(Info(name))) return file;  // else it was replaced while we waited
  }
  throw Fail("lock", name);
}

Folder GetFolder(const Folder& base, const std::string& path) {
  if (!base) return Folder(path);
  // The empty path means the base itself; the method would look for an entry without a name and
  // find none.
  return path.empty() ? base : base.GetFolder(path);
}

namespace {

// The folder in which the last name of a path stands.
Folder FolderOf(const Folder& base, const std::string& path) {
  const std::string folder = SplitPath(path).first;
  // Without a base, "/f" belongs to the root and "f" to the current folder.
  if (!base && folder.empty()) return Folder(path.starts_with('/') ? "/" : ".");
  return GetFolder(base, folder);
}

}  // namespace

File GetFile(const Folder& base, const std::string& path) {
  return FolderOf(base, path).GetFile(Name(path));
}

File GetFileLocked(const Folder& base, const std::string& path, int flags) {
  return FolderOf(base, path).GetFileLocked(Name(path), flags);
}

axo_file::Info Info(const Folder& base, const std::string& path) {
  return FolderOf(base, path).Info(Name(path));
}

File MkFile(const Folder& base, const std::string& path, const Attrs& attrs) {
  return FolderOf(base, path).MkFile(Name(path), attrs);
}

File MkTmpFile(const Folder& base, const std::string& path, const Attrs& attrs) {
  return FolderOf(base, path).MkTmpFile(Name(path), attrs);
}

// Listing.

struct Dir::Data {
  Folder folder;
  raw::Entries entries;
  std::string name;
};

Dir Folder::GetDir() const {
  return Dir(*this);
}

Dir::Dir(const Folder& folder) : data_(new Data{folder, raw::Entries(static_cast<int>(folder.handle_)), ""}) {
  if (!data_->entries) throw Fail("opendir");
}

bool Dir::Read() {
  axo_thread::SetStateC("readdir");
  const char* const name = data_->entries.Next();
  // Next() answers null both at the end and on an error; only errno tells them apart.
  if (!name && errno) throw raw::Failed("read_folder", data_->folder.name());
  data_->name = name ? name : "";
  return name;
}

std::string Dir::name() const {
  return data_->name;
}
axo_file::Info Dir::Info() const {
  return data_->folder.Info(data_->name);
}
bool Dir::HasPrefix(const std::string& prefix) const {
  return data_->name.starts_with(prefix);
}
bool Dir::HasExt(const std::string& ext) const {
  // The dot has to be part of `ext`: "conf" would also fit "myconf".
  return data_->name.ends_with(ext);
}
const Folder& Dir::folder() const {
  return data_->folder;
}

}  // namespace axo_file::safe
