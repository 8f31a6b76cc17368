#pragma once
#include <libaxo/axofile.h>
#include <libaxo/reshandle.h>

#include <memory>
#include <string>

/// Files in folders that users write to: home directories, web roots, mail folders. A user can put a link or another
/// folder in the way at any moment, so everything here starts from an open folder and names one entry in it. A link is
/// never followed there, and what a longer path leads to is proven to lie below the folder where it began.
///
///   axo_file::safe::Folder home(user.Home);
///   if (auto site = home.GetFolder("www/" + domain)) site.MkFile("index.html", attrs).Write(page);
///
/// A name with a slash is refused with Fail("name"). Folders and files are handles: copies share the open descriptor.
/// Looking up something missing gives an empty one.
namespace axo_file::safe {

class Dir;
class File;

/// For GetFileLocked and File::Lock.
enum LockFlags : int {
  Exclusive = 1,  // else shared
  NoWait = 2,
};

class Folder {
 public:
  Folder() = default;
  /// The trusted way in: links in this path are followed.
  explicit Folder(const std::string& path);

  explicit operator bool() const { return handle_; }
  const ResHandle& fd() const { return handle_; }
  /// The path as it was asked for. The folder may lie elsewhere by now: see RealName.
  std::string name() const { return path_; }
  /// Where the folder lies now, without links.
  std::string RealName() const;

  axo_file::Info Info() const;
  axo_file::Info Info(const std::string& name) const;
  std::string ReadLink(const std::string& name) const;

  Folder GetParent() const;
  /// A folder below this one, by a relative or absolute path. Links may lead there as long as they stay below; else
  /// it throws Fail("notchild").
  Folder GetFolder(const std::string& path) const;
  /// A regular file, for reading and writing. Throws Fail("open") when something else stands there.
  File GetFile(const std::string& name) const;
  /// Makes the file if needed and locks it. Empty when NoWait is set and somebody else holds the lock.
  File GetFileLocked(const std::string& name, int flags) const;
  Dir GetDir() const;

  /// A new file; anything there is an error.
  File MkFile(const std::string& name, const Attrs& attrs = Attrs()) const;
  /// All folders of a relative path; those that are there get the attributes too.
  Folder MkFolder(const std::string& path, const Attrs& attrs = Attrs()) const;
  /// A new entry called NAME.XXXXXXXX.tmp that goes with the last copy of its handle, unless it was moved by then.
  File MkTmpFile(const std::string& name, const Attrs& attrs = Attrs()) const;
  Folder MkTmpFolder(const std::string& name, const Attrs& attrs = Attrs()) const;
  /// Whether a folder of MkTmpFolder is to stay.
  void Keep(bool keep) const;
  /// The same link there already is no error. The owner is given to the link, the mode to nothing.
  void MkSymLink(const std::string& name, const std::string& target, const Attrs& attrs = Attrs()) const;

  /// Nothing there is no error.
  void Remove(const std::string& name, bool recursive) const;
  /// Stops at the first entry below that is neither file nor folder. Files with several names are left out.
  void Set(const Attrs& attrs, bool recursive) const;

  /// Copies a file, a link as a link, or a folder with all in it; the attributes go on top of the source's own. What is
  /// in the way is replaced, folders are filled up. Pipes, devices and sockets are left out. An empty new name keeps
  /// the old one.
  void Copy(const std::string& name, const Folder& to, const std::string& newname, const Attrs& attrs = Attrs()) const;
  /// The same from anywhere by an ordinary path.
  void CopyIn(const std::string& path, const std::string& newname, const Attrs& attrs = Attrs()) const;
  /// Renames; copies and removes where that is refused: to another file system, onto a folder that isn't empty.
  void Move(const std::string& name, const Folder& to, const std::string& newname) const;
  /// The copy that a move makes: with times, pipes, devices and sockets.
  void CopyWhole(const std::string& name, const Folder& to, const std::string& newname) const;

 private:
  friend class Dir;
  friend class File;
  struct TmpData;
  struct Copier;
  Folder(ResHandle handle, std::string path) : handle_(std::move(handle)), path_(std::move(path)) {}

  ResHandle handle_;
  std::string path_;
  std::shared_ptr<TmpData> tmp_;
};

class File {
 public:
  File() = default;

  explicit operator bool() const { return handle_; }
  const ResHandle& fd() const { return handle_; }
  Folder folder() const;
  std::string name() const { return name_; }
  axo_file::Info Info() const;

  /// False when NoWait is set and somebody else holds the lock.
  bool Lock(int flags) const;
  void Unlock() const;
  /// Makes this handle empty.
  void Release();

  void Set(const Attrs& attrs) const;
  /// Refuses more than that: a file of holes costs its owner nothing, and would take all our memory.
  std::string Read(std::size_t largest = 256 << 20) const;
  /// Replaces the content in place. After a failure the file may hold a part of it.
  void Write(const std::string& data) const;
  void Append(const std::string& data) const;
  void Truncate(long length) const;

  /// Another name for this very file. The same link there already is no error. An empty name keeps the old one.
  void MkHardLink(const Folder& to, const std::string& name) const;
  /// Copies what follows the place where this handle reads, in place of whatever file is there.
  File Copy(const Folder& to, const std::string& name, const Attrs& attrs = Attrs()) const;
  File Move(const Folder& to, const std::string& name) const;

 private:
  friend class Folder;
  struct TmpData;
  File(ResHandle handle, ResHandle folder, std::string name)
      : handle_(std::move(handle)), folder_(std::move(folder)), name_(std::move(name)) {}
  std::string RealName() const;

  ResHandle handle_;
  ResHandle folder_;
  std::string name_;
  std::shared_ptr<TmpData> tmp_;
};

/// Reads the names in a folder, as axo_file::Dir does. Folder operations on the entries go through the arrow:
/// `dir->Remove(dir.name(), true)`.
class Dir {
 public:
  Dir() = default;

  explicit operator bool() const { return data_ != nullptr; }
  bool Read();
  std::string name() const;
  axo_file::Info Info() const;
  bool HasPrefix(const std::string& prefix) const;
  bool HasExt(const std::string& ext) const;
  const Folder& folder() const;
  const Folder* operator->() const { return &folder(); }

 private:
  friend class Folder;
  struct Data;
  explicit Dir(const Folder& folder);

  std::shared_ptr<Data> data_;
};

/// The same for a path below a folder, or for any path when the folder is empty. A missing folder in the path is an
/// error except for Info and GetFolder.
Folder GetFolder(const Folder& base, const std::string& path);
File GetFile(const Folder& base, const std::string& path);
File GetFileLocked(const Folder& base, const std::string& path, int flags);
axo_file::Info Info(const Folder& base, const std::string& path);
File MkFile(const Folder& base, const std::string& path, const Attrs& attrs = Attrs());
File MkTmpFile(const Folder& base, const std::string& path, const Attrs& attrs = Attrs());

}  // namespace axo_file::safe
