/*
 * Copies and moves files, links and folder trees between open folders. Folder::Copy, CopyWhole and
 * CopyIn lead to Copier::Begin, which refuses a copy onto or into itself, and then to the
 * recursive Copier::Copy; regular files end in CopyFile, which File::Copy and File::Move call
 * directly. A move first tries renameat and copies only after certain errors; the source is
 * removed last, so a copy that throws leaves it in place.
 */
#include <fcntl.h>
#include <libaxo/axofile_safe/internal.h>
#include <libaxo/axothread_state.h>

#include <cerrno>

namespace axo_file::safe {

namespace {

void SetTimes(int folder, const char* name, const struct stat& status) {
  const timespec times[] = {status.st_atim, status.st_mtim};
  utimensat(folder, name, times, AT_SYMLINK_NOFOLLOW);
}

// Copies what follows the source's offset into a new file, which gets its rights when it is complete.
File CopyFile(const ResHandle& source, const std::string& name, const Folder& to, const std::string& newname,
              const Attrs& attrs, bool whole) {
  struct stat status;
  if (fstat(source, &status) != 0) throw Fail("read", name);
  // The source is read through its descriptor, so it stays readable even if the removed name was a
  // hard link to it. The new file is 0600 until its content is complete, which keeps other users
  // from opening it early.
  to.Remove(newname, false);
  const File target = to.MkFile(newname, Attrs(0600));
  try {
    const raw::CopyResult result = raw::CopyContent(source, target.fd());
    if (result != raw::CopyResult::Done)
      throw result == raw::CopyResult::CantRead ? Fail("read", name) : Fail("write", newname);
    Attrs all(status.st_mode, status.st_uid, status.st_gid);
    all.set(attrs);
    all.Set(target.fd());
  } catch (...) {
    to.Remove(newname, false);  // half of it
    throw;
  }
  if (whole) SetTimes(to.fd(), newname.c_str(), status);
  return target;
}

}  // namespace

struct Folder::Copier {
  // Only a reference: the temporary Attrs in CopyWhole lives until its Begin call has returned, so
  // a Copier must not outlive its statement.
  const Attrs& attrs;
  const bool whole;

  void Copy(const Folder& from, const std::string& name, const Folder& to, const std::string& newname,
            int depth = 0) const {
    axo_thread::SetStateC("file.copy");
    constexpr int deepest = 300;  // each level holds descriptors that others need, too
    // Begin starts at depth 0, so depth 300 still passes and 301 throws.
    if (depth > deepest) throw Fail("create", newname);
    struct stat status;
    // An entry that vanished since it was listed is passed over without an error.
    if (fstatat(from.handle_, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
    const Attrs own(status.st_mode, status.st_uid, status.st_gid);
    if (S_ISREG(status.st_mode)) {
      const ResHandle file = OpenRegular(from.handle_, name, O_RDONLY);
      if (file) CopyFile(file, name, to, newname, attrs, whole);
      return;
    }
    if (S_ISDIR(status.st_mode)) {
      const Folder target = to.MkFolder(newname, own);
      attrs.Set(target.handle_);
      for (Dir dir = from.GetFolder(name).GetDir(); dir.Read();)
        Copy(dir.folder(), dir.name(), target, dir.name(), depth + 1);
    } else if (S_ISLNK(status.st_mode)) {
      to.MkSymLink(newname, from.ReadLink(name), whole ? own : attrs);
    } else if (whole && !raw::MakeSpecial(to.handle_, newname, status)) {
      throw Fail("create", newname);
    }
    // Done after the entries, because each one made in the folder changes its modification time
    // again.
    if (whole) SetTimes(to.handle_, newname.c_str(), status);
  }

  void Begin(const Folder& from, const std::string& name, const Folder& to, const std::string& newname) const {
    const std::string target = newname.empty() ? CheckName(name) : CheckName(newname);
    // With two or more hard links a file may be copied onto itself: CopyFile removes one name,
    // while the open descriptor and the other name keep the content.
    const axo_file::Info source = from.Info(name);
    // Copied into itself a folder has no end, and a file is gone if the disk is full.
    if ((source.IsSame(to.Info(target)) && (source.IsDir() || source.HardLinkCount() == 1)) ||
        (source.IsDir() && IsBelow(from.GetFolder(name), to)))
      throw Fail("create", target);
    Copy(from, name, to, target);
  }
};

void Folder::Copy(const std::string& name, const Folder& to, const std::string& newname, const Attrs& attrs) const {
  Copier{attrs, false}.Begin(*this, name, to, newname);
}

void Folder::CopyWhole(const std::string& name, const Folder& to, const std::string& newname) const {
  Copier{Attrs(), true}.Begin(*this, name, to, newname);
}

void Folder::CopyIn(const std::string& path, const std::string& newname, const Attrs& attrs) const {
  const std::string folder = SplitPath(path).first;
  // Without a folder part, "/a" is looked up in the root and "a" in the current folder.
  const Folder from(!folder.empty() ? folder : path.starts_with('/') ? "/" : GetCurrentDir());
  from.Copy(Name(path), *this, newname, attrs);
}

void Folder::Move(const std::string& name, const Folder& to, const std::string& newname) const {
  const std::string target = newname.empty() ? CheckName(name) : CheckName(newname);
  if (renameat(handle_, CheckName(name).c_str(), to.handle_, target.c_str()) == 0) return;
  // A filled folder at the target or another file system stops a rename, but not a copy.
  if (errno != ENOTEMPTY && errno != EEXIST && errno != EXDEV) throw Fail("move", name);
  CopyWhole(name, to, target);
  Remove(name, true);
}

File File::Copy(const Folder& to, const std::string& name, const Attrs& attrs) const {
  return CopyFile(handle_, name_, to, name.empty() ? Name(name_) : CheckName(name), attrs, false);
}

File File::Move(const Folder& to, const std::string& name) const {
  const std::string source = Name(name_), target = name.empty() ? source : CheckName(name);
  if (renameat(folder_, source.c_str(), to.fd(), target.c_str()) == 0)
    return File(handle_, to.fd(), ConcatPath(to.name(), target));
  if (errno != EXDEV) throw Fail("move", target);
  // CopyFile begins at the current offset, and this handle may have been read already.
  lseek(handle_, 0, SEEK_SET);
  File moved = CopyFile(handle_, source, to, target, Attrs(), true);
  folder().Remove(source, false);
  return moved;
}

}  // namespace axo_file::safe
