#include <fcntl.h>
#include <libaxo/axofile_as.h>
#include <libaxo/axofile_safe/internal.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axothread_state.h>

#include <cerrno>
#include <climits>

namespace axo_file::safe {

namespace {

axo_log::Module logger("libaxo", "core");

// Whether an entry still is what a handle holds.
bool StandsAt(const ResHandle& handle, const ResHandle& folder, const std::string& name) {
  struct stat held, there;
  return fstat(handle.fd(), &held) == 0 && fstatat(folder.fd(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0 &&
         raw::IsSame(held, there);
}

}  // namespace

// Temporary entries remove themselves, unless they were moved or replaced.

struct File::TmpData {
  ResHandle folder, file;
  std::string name;

  ~TmpData() {
    if (StandsAt(file, folder, name)) unlinkat(folder.fd(), name.c_str(), 0);
  }
};

struct Folder::TmpData {
  ResHandle parent, folder;
  std::string name;
  bool keep = false;

  ~TmpData() {
    if (keep || !StandsAt(folder, parent, name)) return;
    const axo_thread::NoFail undisturbed;
    if (!raw::Remove(parent.fd(), name, true)) AXO_LOG(logger, WARNING, "Can't remove '%s'", name.c_str());
  }
};

std::string MakeTmp(const std::string& name, const std::function<int(const char*)>& make) {
  // The names that users give their files can be as long as the system takes them.
  constexpr size_t longest = NAME_MAX - sizeof(".XXXXXXXX.tmp") + 1;
  const std::string stem = CheckName(name).substr(0, longest);
  for (;;) {
    const std::string tmp = stem + "." + str::hex::Encode(str::Random(4)) + ".tmp";
    if (make(tmp.c_str()) != -1) return tmp;
    if (errno != EEXIST) throw raw::Failed("mktemp");
  }
}

File Folder::MkFile(const std::string& name, const Attrs& attrs) const {
  constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
  const File file(openat(handle_, CheckName(name).c_str(), flags, CreationMode(attrs, 0666)), handle_, name);
  if (!file) throw raw::Failed("create", name);
  attrs.Set(file.fd());
  return file;
}

Folder Folder::MkFolder(const std::string& path, const Attrs& attrs) const {
  Folder folder = *this;
  std::string rest = path;
  do {
    const std::string name = str::GetWord(rest, '/');
    if (mkdirat(folder.handle_, name.c_str(), CreationMode(attrs, 0777)) != 0 && errno != EEXIST)
      throw raw::Failed("create", path);
    folder = folder.GetFolder(name);
    attrs.Set(folder.handle_);
  } while (!rest.empty());
  return folder;
}

File Folder::MkTmpFile(const std::string& name, const Attrs& attrs) const {
  ResHandle handle;
  const std::string tmp = MakeTmp(name, [&](const char* free) {
    constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
    handle = ResHandle(openat(handle_, free, flags, CreationMode(attrs, 0666)));
    return handle.fd();
  });
  File file(handle, handle_, tmp);
  file.tmp_.reset(new File::TmpData{handle_, handle, tmp});
  attrs.Set(handle);
  return file;
}

Folder Folder::MkTmpFolder(const std::string& name, const Attrs& attrs) const {
  const std::string tmp =
      MakeTmp(name, [&](const char* free) { return mkdirat(handle_, free, CreationMode(attrs, 0777)); });
  Folder folder = GetFolder(tmp);
  folder.tmp_.reset(new TmpData{handle_, folder.handle_, tmp});
  attrs.Set(folder.handle_);
  return folder;
}

void Folder::Keep(bool keep) const {
  if (tmp_) tmp_->keep = keep;
}

void Folder::MkSymLink(const std::string& name, const std::string& target, const Attrs& attrs) const {
  const std::string leaf = CheckName(name);
  // Web servers follow a link to whatever its owner has. One that is root's for a moment could end up in a user's
  // hands, so he makes it himself: in a folder of his own, for he may not write everywhere in his home.
  const bool his = geteuid() == 0 && attrs.has_owner();
  const Folder own = his ? MkTmpFolder("link", Attrs(0700, attrs.owner(), attrs.group())) : Folder();
  if (own) {
    const FilesAs user(attrs.owner(), attrs.group());
    if (symlinkat(target.c_str(), own.handle_, leaf.c_str()) != 0) throw Fail("create", name);
  }
  const int result = own ? linkat(own.handle_, leaf.c_str(), handle_, leaf.c_str(), 0)
                         : symlinkat(target.c_str(), handle_, leaf.c_str());
  if (result != 0 && (errno != EEXIST || ReadLink(name) != target)) throw Fail("create", name);
  if (!own) Attrs(-1, attrs.owner(), attrs.group()).Set(handle_, leaf);
  // By its name he could have something else given to him.
  else if (result != 0 && renameat(own.handle_, leaf.c_str(), handle_, leaf.c_str()) != 0)
    throw Fail("create", name);
}

void Folder::Remove(const std::string& name, bool recursive) const {
  std::string failed;
  if (!raw::Remove(handle_, CheckName(name), recursive, &failed)) throw Fail("remove", Name(failed));
}

void Folder::Set(const Attrs& attrs, bool recursive) const {
  attrs.Set(handle_);
  if (!recursive) return;
  for (Dir dir = GetDir(); dir.Read();) {
    const axo_file::Info info = dir.Info();
    if (info.IsMissed()) continue;
    if (info.IsDir()) {
      if (const Folder folder = GetFolder(dir.name())) folder.Set(attrs, true);
    } else if (const ResHandle file = OpenRegular(handle_, dir.name(), O_RDONLY)) {
      // A user may have linked somebody else's file into his folder.
      if (axo_file::Info(file).HardLinkCount() < 2)
        attrs.Set(file);
      else
        AXO_LOG(logger, WARNING, "Attr::SafeSet skipped '%s' (too many links)", dir.name().c_str());
    }
  }
}

}  // namespace axo_file::safe
