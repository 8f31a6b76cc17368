#pragma once
#include <libaxo/axofile_safe.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace conf {

/// Tells two versions of a file apart.
struct Version {
  std::uint64_t device = 0, inode = 0, size = 0;
  std::int64_t changed = 0, written = 0;  // nanoseconds; of the entry, and of the content

  bool operator==(const Version&) const = default;
  bool IsMissing() const { return inode == 0; }
};

/// Where a file stands: at a path, or below a folder that a user writes to, where no link is followed.
class Place {
 public:
  Place(axo_file::safe::Folder folder, std::string path) : folder_(std::move(folder)), path_(std::move(path)) {}

  const std::string& path() const { return path_; }
  bool IsUsers() const { return bool(folder_); }
  std::string RealPath() const;
  /// False when the folder was removed or moved since it was opened.
  bool IsAt(const std::string& real_path) const;
  Version Look() const;
  /// None when nothing is there.
  std::optional<std::string> Read(Version& version) const;
  /// Whether a file is there and has this text. For a long one that is much cheaper than to get its text.
  bool Holds(std::string_view text, Version& version) const;

  /// Puts a text in place of the file's, which keeps its owner, permissions and other attributes; a new file gets the
  /// given ones. Readers, and a crash, find the old text or the new one. Throws Fail("write"); the old one then stands.
  Version Replace(const std::string& text, const axo_file::Attrs& new_file) const;
  /// The same for a change that is taken back. When the disk is full, the text goes where the changed one stands.
  void PutBack(const std::string& text, const axo_file::Attrs& new_file) const;
  void Remove() const;

 private:
  struct Entry;
  Entry Find(bool follow) const;

  axo_file::safe::Folder folder_;
  std::string path_;
};

/// Keeps other threads and programs from changing the same file. Readers don't ask for it.
class WriteLock {
 public:
  explicit WriteLock(const Place& place);
  ~WriteLock();
  WriteLock(const WriteLock&) = delete;

 private:
  ResHandle file_;
};

}  // namespace conf
