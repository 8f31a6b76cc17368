/*
 * Copies, moves, removes and makes files, folders and links by ordinary paths. Copy and
 * raw::CopyWhole go through CopyTree, which refuses to copy a folder into itself, to CopyEntry,
 * which recurses into folders and leaves regular files to CopyRegular; CopyFile enters there
 * directly. The flag `whole` marks the copy for a move, which also carries times and special
 * files. Many errors take their number from errno, so steps before the throw must preserve it.
 */
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

#include <cerrno>

namespace axo_file {

namespace {

Fail CopyFailed(const std::string& source, const std::string& target) {
  const int error = errno;
  Fail fail("copy");
  fail.add_param("from", source);
  fail.add_param("to", target);
  fail.add_param("err", error);
  return fail;
}

Fail LinkFailed(const std::string& path) {
  if (errno == EACCES) return Fail("symlink_access", path);
  if (errno == EEXIST) return Fail("symlink_exists", path);
  return raw::Failed("symlink", path);
}

// A descriptor for a file that wasn't there; whatever was is replaced, never written through.
int MakeAnew(const std::string& path, const struct stat& source) {
  constexpr int flags = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
  // Mode 0 gives nobody a permission until CopyRegular has set the final attributes.
  const int made = open(path.c_str(), flags, 0);
  struct stat old;
  if (made != -1 || errno != EEXIST || lstat(path.c_str(), &old) != 0) return made;
  // With more links the content keeps another name, so this one can go.
  if (raw::IsSame(old, source) && old.st_nlink == 1) {
    errno = EINVAL;  // the source itself: it must not go before it is copied
    return -1;
  }
  unlink(path.c_str());
  return open(path.c_str(), flags, 0);
}

void CopyRegular(const std::string& source, const std::string& target, const Attrs* attrs, bool whole, int follow) {
  // Without O_NONBLOCK, opening a pipe would wait for a writer.
  const raw::Descriptor from(open(source.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | follow));
  struct stat status;
  if (!from || fstat(from.get(), &status) != 0) throw Fail("open_r", source);
  raw::Descriptor to(MakeAnew(target, status));
  if (!to) throw Fail("open_w", target);
  // The opens stay outside: if the target is the source itself, MakeAnew refuses it, and the
  // unlink below would delete it.
  try {
    if (raw::CopyContent(from.get(), to.get()) != raw::CopyResult::Done) throw CopyFailed(source, target);
    Attrs all(status.st_mode, status.st_uid, status.st_gid);
    // A source with 0640 and owner 1000, given only owner 33, becomes 0640 with owner 33.
    if (attrs) all.set(*attrs);
    all.Set(to.get());
    const timespec times[] = {status.st_atim, status.st_mtim};
    // Comes after the writing, which would set the modification time anew.
    if (whole) futimens(to.get(), times);
    if (!to.Close()) throw CopyFailed(source, target);
  } catch (...) {
    unlink(target.c_str());
    throw;
  }
}

void SetFolder(const std::string& path, const Attrs& attrs) {
  const raw::Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder) throw Fail("security", path);
  attrs.Set(folder.get());
}

void CopyEntry(const std::string& source, const std::string& target, const Attrs* attrs, bool whole) {
  axo_thread::SetStateC("file.copy");
  struct stat status;
  if (lstat(source.c_str(), &status) != 0) throw Info::InfoFail("stat", source);
  if (S_ISREG(status.st_mode)) {
    CopyRegular(source, target, attrs, whole, O_NOFOLLOW);
  } else if (S_ISLNK(status.st_mode)) {
    // Unlike CopyRegular this replaces nothing: MkLink throws when the target exists.
    MkLink(ReadLink(source), target);
    // Web servers follow one that is left root's to whatever root has.
    Attrs owner(-1, status.st_uid, status.st_gid);
    if (attrs) owner.set(*attrs);
    owner.drop_mode();
    owner.Set(AT_FDCWD, target);
  } else if (S_ISDIR(status.st_mode)) {
    Attrs all(status.st_mode, status.st_uid, status.st_gid);
    if (attrs) all.set(*attrs);
    // A new folder is its owner's when it is full: before, he could lay links where we write.
    const bool made = mkdir(target.c_str(), 0700) == 0;
    // An existing folder keeps its attributes here; missing parents are made and given the same
    // ones.
    if (!made) MkDir(target, &all);
    for (Dir dir(source); dir.Read();) CopyEntry(dir.FullName(), ConcatPath(target, dir.name()), attrs, whole);
    if (made) SetFolder(target, all);
  } else if (whole && !raw::MakeSpecial(AT_FDCWD, target, status)) {
    throw CopyFailed(source, target);
  }
  // Set last, because filling a folder changes its modification time; CopyRegular has already set
  // those of regular files.
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (whole && !S_ISREG(status.st_mode)) utimensat(AT_FDCWD, target.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void CopyTree(const std::string& source, const std::string& target, const Attrs* attrs, bool whole) {
  if (Info(source, NoFollow | IgnoreMissed).IsDir()) {
    const std::string from = RealPath(source), to = RealPath(target);
    // The added slash keeps siblings apart: from /a/b, a copy to /a/b/c is refused, while /a/bc
    // passes.
    if (to == from || to.starts_with(from == "/" ? from : from + "/")) {
      errno = EINVAL;
      throw CopyFailed(source, target);
    }
  }
  CopyEntry(source, target, attrs, whole);
}

// What an object leaves behind when it goes; nobody can be told but the log.
void CleanUp(const std::string& path) noexcept {
  const axo_thread::NoFail undisturbed;
  try {
    Remove(path);
  } catch (const std::exception&) {
    // The error has written itself to the log.
  }
}

}  // namespace

void raw::CopyWhole(const std::string& source, const std::string& target) {
  CopyTree(source, target, nullptr, true);
}

void Copy(const std::string& source, const std::string& target, const Attrs* attrs) {
  CopyTree(source, target, attrs, false);
}

// Follows a link given as source, where Copy makes a link.
void CopyFile(const std::string& source, const std::string& target, const Attrs* attrs) {
  CopyRegular(source, target, attrs, false, 0);
}

void Move(const std::string& source, const std::string& target) {
  if (rename(source.c_str(), target.c_str()) == 0) return;
  // Any refused rename leads here; the source goes only once the copy has ended without a throw.
  raw::CopyWhole(source, target);
  Remove(source);
}

void Remove(const std::string& path) {
  // With a slash at its end a link would lead into the folder behind it.
  const std::string entry = GoodPath(path);
  std::string failed;
  if (entry.empty() || raw::Remove(AT_FDCWD, entry, true, &failed)) return;
  const int error = errno;
  const bool folder = Info(failed, NoFollow | IgnoreMissed).IsDir();
  errno = error;
  throw raw::Failed(folder ? "delete" : "remove", failed);
}

void RemoveFile(const std::string& path) {
  if (unlink(path.c_str()) != 0 && errno != ENOENT) throw raw::Failed("remove", path);
}

void MkLink(const std::string& target, const std::string& path) {
  if (symlink(target.c_str(), path.c_str()) != 0) throw LinkFailed(path);
}

void MkHardLink(const std::string& existing, const std::string& path) {
  if (link(existing.c_str(), path.c_str()) != 0) throw LinkFailed(path);
}

// Makes the parents first: for /a/b/c with only /a there, b is made, then c, both with the
// attributes; /a keeps its own.
void MkDir(const std::string& path, const Attrs* attrs) {
  if (Exists(path)) {
    if (!Info(path, 0).IsDir()) throw Fail("mkdir_not_folder_exists", path);
    return;
  }
  const std::string parent = SplitPath(GoodPath(path)).first;
  if (!parent.empty()) MkDir(parent, attrs);
  if (Name(path) == "..") throw Fail("mkdir", path);
  if (mkdir(path.c_str(), 0777) != 0) {
    const int error = errno;
    // Somebody else may have made the folder since the check above; that counts as success.
    const bool made = error == EEXIST && Info(path, IgnoreMissed).IsDir();
    errno = error;
    if (!made) throw raw::Failed("mkdir", path);
  }
  if (attrs) SetFolder(path, *attrs);
}

Tmp::Tmp(const std::string& prefix) {
  // The limit leaves room for the closing null in PATH_MAX; cutting into the six X's makes
  // mkostemp fail.
  std::string name = (prefix + ".XXXXXX").substr(0, 4095);
  // The descriptor closes with the constructor; the empty file stays and holds the name.
  const raw::Descriptor file(mkostemp(name.data(), O_CLOEXEC));
  if (!file) {
    Fail fail("tmp_file", prefix);
    fail.add_param("id", -1);
    throw fail;
  }
  path = name;
}

Tmp::~Tmp() {
  if (!keep) CleanUp(path);
}

TmpDir::TmpDir(const std::string& prefix) {
  std::string name = (prefix + "_XXXXXX").substr(0, 4095);
  // The chosen name is written into the string itself, so it can be taken over only after success.
  if (!mkdtemp(name.data())) throw Fail("tmp_dir", prefix);
  path = name;
}

TmpDir::~TmpDir() {
  if (!keep) CleanUp(path);
}

}  // namespace axo_file
