#pragma once
#include <libaxo/axofile_attrs.h>
#include <libaxo/reshandle.h>

#include <cstdint>
#include <ctime>
#include <memory>
#include <string>
#include <utility>

/// Files and folders by path. What is done here is done at once and not undone: for changes that a failed request must
/// take back there are the jobs of axojob.h, for folders that users write to those of axofile_safe.h.
///
/// Failures are thrown as Fail. A path is bytes with "/" between the names.
namespace axo_file {

// Paths.

/// One slash where there were several, none at the end. "." and ".." stay.
std::string GoodPath(std::string path);

/// The text before the last slash and the name behind it. Without a slash all of it is the name.
std::pair<std::string, std::string> SplitPath(const std::string& path);
std::string Name(const std::string& path);

/// Joined with slashes and made good. Empty parts add nothing; a part that begins with a slash is one below the others.
std::string ConcatPath(const std::string& a, const std::string& b);
std::string ConcatPath(const std::string& a, const std::string& b, const std::string& c);
/// As many zero-terminated texts as `count` says.
std::string ConcatNPath(int count, ...);

/// Whether something stands there; a link that leads nowhere does.
bool Exists(const std::string& path);

/// The absolute path without links and dots, as far as it exists; the rest as it is written.
std::string RealPath(const std::string& path);

/// Whether the path lies below the parent when all links are followed. A link that leads nowhere may lead anywhere, so
/// nothing through it is a child.
bool IsChild(const std::string& parent, const std::string& path);

/// Empty when the folder is gone.
std::string GetCurrentDir();

/// Where a program lies: in the system's own folders or in PATH. Empty when nowhere.
std::string GetFullPath(const std::string& program);

/// What a link says.
std::string ReadLink(const std::string& path);

// Whole files.

std::string Read(const std::string& path);
/// Empty when there is none; one that is there and can't be read is an error.
std::string ReadAny(const std::string& path);
/// Empty when it is missing or can't be read.
std::string ReadE(const std::string& path) noexcept;

/// Replaces the content of the file, or of the one that a link leads to; owner and permissions stay. Who reads at the
/// same time may see a part.
void Write(const std::string& path, const std::string& content);
void Append(const std::string& path, const std::string& content);

/// Makes a new file, for the owner only unless the attributes say otherwise. Refuses when anything stands there.
void Create(const std::string& path, const std::string& content, const Attrs* attrs = nullptr);

/// Puts a new file in place of the old one, for the owner only unless the attributes say otherwise. Who reads at the
/// same time sees the one or the other. Who has locked the old one holds nothing then.
void Replace(const std::string& path, const std::string& content, const Attrs* attrs = nullptr);

/// Sets the length; what is added is zeros.
void Truncate(const std::string& path, std::int64_t length);

// What stands there.

using InodeType = std::uint64_t;

enum Flags : int {
  NoFollow = 1,      // look at a link itself
  IgnoreMissed = 2,  // nothing there is no error
};

/// What was known of a file at one moment. Copies share it.
class Info {
 public:
  class InfoFail : public Fail {
   public:
    using Fail::Fail;
  };

  /// Asking this one is an assertion.
  Info() = default;
  /// Throw InfoFail when nothing is there. With IgnoreMissed they never do.
  Info(const std::string& path, bool nofollow);
  explicit Info(const std::string& path, int flags = 0);
  /// An open file, and an entry of an open folder (never followed). Nothing there is no error.
  explicit Info(int descriptor);
  Info(int directory, const std::string& name);

  std::time_t Time() const;  // of the last change of its content
  InodeType Inode() const;
  UidType Owner() const;
  GidType Group() const;
  std::int64_t Size() const;
  std::int64_t HardLinkCount() const;
  bool IsDev() const;
  bool IsDir() const;
  bool IsFile() const;
  bool IsLink() const;
  /// A file that its owner may run.
  bool IsExecutable() const;
  bool IsMissed() const;
  Attrs GetAttrs() const;

  /// Whether both are the same file, under whatever names. What is missing is the same as nothing.
  bool IsSame(const Info& other) const;

 private:
  struct Data;
  const Data& Get(const char* fault) const;

  std::shared_ptr<const Data> data_;
};

/// Reads the names in a folder, unsorted:
///
///   for (axo_file::Dir dir("etc/xml"); dir.Read();)
///     if (dir.HasExt(".xml")) Load(dir.FullName());
///
/// Copies share the place where they read.
class Dir {
 public:
  Dir() = default;
  /// With IgnoreMissed a missing folder is an empty one.
  explicit Dir(const std::string& path, int flags = 0);
  /// The caller keeps his descriptor.
  explicit Dir(int descriptor);

  /// Steps to the next entry; false at the end. Throws Fail("read_folder") when the folder can't be read to its end.
  bool Read();
  std::string name() const;
  std::string FullName() const;
  axo_file::Info Info(bool nofollow) const;
  axo_file::Info Info(int flags) const;
  bool HasPrefix(const std::string& prefix) const;
  /// The extension with its dot.
  bool HasExt(const std::string& ext) const;

 private:
  struct Data;
  Data& Get(const char* fault) const;

  std::shared_ptr<Data> data_;
};

// Copying, moving, removing.

/// Copies a file, a link as a link, or a folder with all in it. Files and links in the way are replaced, folders
/// filled up. Everything gets its source's attributes and then the given ones. Pipes, devices and sockets are left out.
/// Refuses to copy a folder into itself. After a failure what was copied so far stays.
void Copy(const std::string& source, const std::string& target, const Attrs* attrs = nullptr);

/// One regular file. After a failure there is no target.
void CopyFile(const std::string& source, const std::string& target, const Attrs* attrs = nullptr);

/// Renames, or copies and removes where that is refused: to another file system, onto a folder that isn't empty.
void Move(const std::string& source, const std::string& target);

/// Removes a file, a link or a folder with all in it. Nothing there is no error.
void Remove(const std::string& path);
/// The same for anything but a folder.
void RemoveFile(const std::string& path);

void MkLink(const std::string& target, const std::string& path);
void MkHardLink(const std::string& existing, const std::string& path);

/// Makes the folder and its missing parents, each with the attributes. One that is there already stays as it is.
void MkDir(const std::string& path, const Attrs* attrs = nullptr);

/// A new empty file for the owner only, named by the prefix and a random end. It goes with the object unless it is to
/// be kept.
class Tmp {
 public:
  explicit Tmp(const std::string& prefix);
  ~Tmp();
  Tmp(const Tmp&) = delete;
  Tmp& operator=(const Tmp&) = delete;

  std::string path;
  bool keep = false;
};

/// The same for a folder with all that comes to stand in it.
class TmpDir {
 public:
  explicit TmpDir(const std::string& prefix);
  ~TmpDir();
  TmpDir(const TmpDir&) = delete;
  TmpDir& operator=(const TmpDir&) = delete;

  std::string path;
  bool keep = false;
};

/// A lock between programs, and between objects of one program, held on a file that stays afterwards:
///
///   axo_file::Lock lock;
///   if (lock.TryLock("var/job.lock", true)) lock.Write(str::Str(axo_proc::Id()));
///
/// Taking a lock lets go of the one held before.
class Lock {
 public:
  class LockFail : public Fail {
   public:
    using Fail::Fail;
  };

  Lock() = default;
  ~Lock() = default;
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  /// Waits for as long as it takes.
  Lock& DoLock(const std::string& path, bool exclusive);
  /// Never waits.
  bool TryLock(const std::string& path, bool exclusive);
  /// Tries every `step` seconds until the time is over, then throws LockFail("lock").
  Lock& DoLockWithTimeout(const std::string& path, bool exclusive, unsigned timeout, unsigned step);
  Lock& Release();
  explicit operator bool() const { return handle_; }

  /// The locked file's own content; without a lock these are assertions.
  Lock& Write(const std::string& text);
  Lock& Append(const std::string& text);
  /// From where the last call stopped: right after locking that is all of it.
  std::string Read();

  /// The lock is held until this handle is gone too.
  ResHandle GetResHandle() const { return handle_; }

 private:
  ResHandle handle_;
};

}  // namespace axo_file
