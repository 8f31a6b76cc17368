#pragma once
#include <libaxo/axoerr.h>

#include <cstdint>
#include <string>

namespace axo_file {

/// An error of type "file": the step that failed, and the path.
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object);
  Fail(const std::string& object, const std::string& value);
};

using UidType = std::uint32_t;
using GidType = std::uint32_t;

/// The permissions, owner and group that a file shall have; each may be left open.
class Attrs {
 public:
  static constexpr UidType NoId = 0xFFFFFFFF;

  explicit Attrs(int mode = -1, UidType owner = NoId, GidType group = NoId) : owner_(owner), group_(group) {
    set_mode(mode);
  }

  int mode() const { return mode_; }
  UidType owner() const { return owner_; }
  GidType group() const { return group_; }
  bool has_mode() const { return mode_ != -1; }
  bool has_owner() const { return owner_ != NoId; }
  bool has_group() const { return group_ != NoId; }

  /// Keeps the permission bits; -1 leaves the mode open.
  void set_mode(int mode) { mode_ = mode == -1 ? -1 : mode & 07777; }
  void set_owner(UidType owner) { owner_ = owner; }
  void set_group(GidType group) { group_ = group; }
  void drop_mode() { mode_ = -1; }
  void drop_owner() { owner_ = NoId; }
  void drop_group() { group_ = NoId; }
  /// Takes over what is set in the other.
  void set(const Attrs& other);

  /// Give them to a file. The owner changes only when the process runs as root; a file system without owners or modes
  /// is no error. Throw Fail.
  void Set(int descriptor) const;
  /// Follows links.
  void Set(const std::string& path, bool recursive = false) const;
  /// An entry of an open directory; a link itself gets the owner only.
  void Set(int directory, const std::string& name, bool recursive = false) const;
  /// All below an open directory; the path only names entries in messages.
  void SetRecursive(int directory, const std::string& path, bool safe) const;
  /// For trees that users write to: follows no link and leaves out files with several names.
  void SafeSet(const std::string& path, bool recursive = false) const;

 private:
  int mode_ = -1;
  UidType owner_;
  GidType group_;
};

}  // namespace axo_file
