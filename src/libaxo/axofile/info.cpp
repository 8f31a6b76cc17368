/*
 * Takes snapshots of file status and walks through folders. An Info asks the system once, while it
 * is built, and its queries read that copy, so later changes to the file don't show. A Dir moves
 * on with Read, and its name, FullName and Info then speak of the entry read last. Using either
 * without data is an assertion failure, which is different from a missing file.
 */
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axothread_state.h>

#include <cerrno>

namespace axo_file {

// A real file has type bits in st_mode, so a mode of zero can stand for a missing one. Queries on
// it then give 0 or false.
struct Info::Data {
  struct stat status {};  // all zero: missing
};

struct Dir::Data {
  std::string path;  // with a slash at the end, or empty
  std::string name;
  raw::Entries entries;
};

namespace {

// What a device holds its status doesn't tell.
void Measure(int device, struct stat& status) {
  // The descriptor may belong to the caller, so its position is put back afterwards. A device that
  // can't seek gives -1 and keeps the size from its status.
  const off_t before = lseek(device, 0, SEEK_CUR);
  const off_t size = lseek(device, 0, SEEK_END);
  if (size >= 0) status.st_size = size;
  if (before >= 0) lseek(device, before, SEEK_SET);
}

// Character devices are left out, since merely opening one can act on it, as with a tape that
// rewinds. If the device can't be opened, the size stays as it was.
void MeasureNamed(int folder, const char* name, int follow, struct stat& status) {
  if (!S_ISBLK(status.st_mode)) return;
  const raw::Descriptor device(openat(folder, name, O_RDONLY | O_NONBLOCK | O_CLOEXEC | follow));
  if (device) Measure(device.get(), status);
}

}  // namespace

Info::Info(const std::string& path, bool nofollow) : Info(path, nofollow ? NoFollow : 0) {}

// With IgnoreMissed any failure of the status call, a denied one included, gives an Info that
// counts as missed.
Info::Info(const std::string& path, int flags) {
  auto data = std::make_shared<Data>();
  const bool nofollow = flags & NoFollow;
  if (fstatat(AT_FDCWD, path.c_str(), &data->status, nofollow ? AT_SYMLINK_NOFOLLOW : 0) == 0)
    MeasureNamed(AT_FDCWD, path.c_str(), nofollow ? O_NOFOLLOW : 0, data->status);
  else if (!(flags & IgnoreMissed))
    throw InfoFail("stat", path);
  data_ = std::move(data);
  axo_thread::SetStateC("fileinfo");
}

// A bad handle gives a missed Info instead of throwing. Character devices are measured here too,
// as they are already open.
Info::Info(int descriptor) {
  auto data = std::make_shared<Data>();
  if (descriptor != ResHandle::BadHandle) {
    if (fstat(descriptor, &data->status) != 0) {
      if (errno != ENOENT) throw InfoFail("stat");
    } else if (S_ISBLK(data->status.st_mode) || S_ISCHR(data->status.st_mode)) {
      Measure(descriptor, data->status);
    }
  }
  data_ = std::move(data);
  axo_thread::SetStateC("fileinfo");
}

// Describes a link itself, not its target. Just ENOENT counts as missed; other errors throw.
Info::Info(int directory, const std::string& name) {
  auto data = std::make_shared<Data>();
  if (directory != ResHandle::BadHandle) {
    if (fstatat(directory, name.c_str(), &data->status, AT_SYMLINK_NOFOLLOW) == 0)
      MeasureNamed(directory, name.c_str(), O_NOFOLLOW, data->status);
    else if (errno != ENOENT)
      throw InfoFail("stat");
  }
  data_ = std::move(data);
  axo_thread::SetStateC("fileinfo");
}

const Info::Data& Info::Get(const char* fault) const {
  axo_err::Assert(data_, fault);
  return *data_;
}

std::time_t Info::Time() const {
  return Get("get time of dummy info").status.st_mtime;
}
InodeType Info::Inode() const {
  return Get("get inode of dummy info").status.st_ino;
}
UidType Info::Owner() const {
  return Get("get owner of dummy info").status.st_uid;
}
GidType Info::Group() const {
  return Get("get group of dummy info").status.st_gid;
}
std::int64_t Info::Size() const {
  return Get("get size of dummy info").status.st_size;
}
std::int64_t Info::HardLinkCount() const {
  return Get("get link of dummy info").status.st_nlink;
}
bool Info::IsDir() const {
  return S_ISDIR(Get("get dir of dummy info").status.st_mode);
}
bool Info::IsFile() const {
  return S_ISREG(Get("get file of dummy info").status.st_mode);
}
bool Info::IsLink() const {
  return S_ISLNK(Get("get link of dummy info").status.st_mode);
}
bool Info::IsMissed() const {
  return Get("look for dummy info").status.st_mode == 0;
}

bool Info::IsDev() const {
  const mode_t mode = Get("get dev of dummy info").status.st_mode;
  return S_ISBLK(mode) || S_ISCHR(mode);
}

// Looks at the owner's bit alone: 0744 is executable, 0655 is not, though group and others may run
// it.
bool Info::IsExecutable() const {
  const mode_t mode = Get("get mode of dummy info").status.st_mode;
  return S_ISREG(mode) && (mode & S_IXUSR);
}

Attrs Info::GetAttrs() const {
  const struct stat& status = Get("copy permissions on dummy info").status;
  // The zeros of a missing file would otherwise pass for mode 0 and owner root.
  if (status.st_mode == 0) throw InfoFail("stat", "");
  return Attrs(status.st_mode, status.st_uid, status.st_gid);
}

bool Info::IsSame(const Info& other) const {
  // IsMissed comes first for two reasons: it asserts that data_ is there before it is used
  // directly, and it keeps two missing files from being equal.
  return !IsMissed() && raw::IsSame(data_->status, other.Get("compare with dummy info").status);
}

Dir::Dir(const std::string& path, int flags) {
  // The stored path ends in exactly one slash: "/a//" becomes "/a/", while "///" and an empty path
  // become "/".
  const size_t end = path.find_last_not_of('/');
  std::string stored = path.substr(0, end == std::string::npos ? 0 : end + 1) + "/";
  DIR* const stream = opendir(path.empty() ? "/" : path.c_str());
  // A missing folder that may be missing leaves the stream null, and Read then returns false at
  // once, as for an empty folder.
  if (!stream && !(errno == ENOENT && flags & IgnoreMissed)) throw Fail("open_folder", path);
  data_.reset(new Data{std::move(stored), "", raw::Entries(stream)});
}

Dir::Dir(int descriptor) : data_(new Data{"", "", raw::Entries(descriptor)}) {
  if (!data_->entries) throw Fail("open_folder");
}

Dir::Data& Dir::Get(const char* fault) const {
  axo_err::Assert(data_, fault);
  return *data_;
}

bool Dir::Read() {
  Data& data = Get("read from dummy dir");
  if (!data.entries) return false;
  axo_thread::SetStateC("readdir");
  const char* const name = data.entries.Next();
  // A null name means the end or an error. Next clears errno before it reads, so a value left
  // there means an error.
  if (!name && errno) throw raw::Failed("read_folder", data.path);
  data.name = name ? name : "";
  return name;
}

std::string Dir::name() const {
  return Get("get name from dummy dir").name;
}

// After the last entry the name is empty and this is the folder's own path. A Dir made from a
// descriptor knows no path and gives the bare name.
std::string Dir::FullName() const {
  const Data& data = Get("get full name from dummy dir");
  return data.path + data.name;
}

Info Dir::Info(bool nofollow) const {
  return axo_file::Info(FullName(), nofollow);
}
Info Dir::Info(int flags) const {
  return axo_file::Info(FullName(), flags);
}
bool Dir::HasPrefix(const std::string& prefix) const {
  return name().starts_with(prefix);
}
bool Dir::HasExt(const std::string& ext) const {
  return name().ends_with(ext);
}

}  // namespace axo_file
