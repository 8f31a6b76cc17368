#pragma once
#include <backup_common/kit/side_files.h>
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>
#include <libaxo/reshandle.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>

namespace backup2 {

/// How large ".system/metadata.xml" may be in a backup that strangers had in their hands. The panel itself reads it,
/// several at once, and one of small elements takes fifty times its size there.
std::int64_t LargestDocument();

/// Paths with all below them, in the form of a listing. An empty path is everything.
class ChosenPaths {
 public:
  void Add(const std::string& path) { paths_.insert(path); }
  bool Has(std::string_view path) const;
  /// Whether it was chosen by itself, and not with a folder above it.
  bool Names(std::string_view path) const { return paths_.contains(path); }

 private:
  std::set<std::string, std::less<>> paths_;
};

/// Throws axo_err::Missed("backup", date) when the backup, or the one on which it builds, isn't the user's own: see
/// IsHis.
void CheckOwner(const std::string& local_dir, const std::string& user, const std::string& date);

/// A finished backup that is read from its storage, with the one on which it builds. Nobody deletes them meanwhile.
/// Pieces come one after another, so it needs little room here.
///
/// BACKUP_TOKEN names the storage: see SetStorageEnv.
class StoredBackup {
 public:
  /// `local_dir` is the storage's local folder. Throws axo_err::Missed("backup", date) when there is no such backup,
  /// and "backup2_invalid_password" when it was made with another archive password than the token's.
  StoredBackup(const std::string& local_dir, const std::string& user, const std::string& date);

  /// Whether a path is wanted, by its line of the listing.
  using Choice = std::function<bool(std::string_view line)>;
  /// Of such a line: the path, as EncodeFileName writes it, and "file", "dir", "link" or another type.
  static std::string_view PathOf(std::string_view line) { return line.substr(0, line.find('\t')); }
  static std::string_view TypeOf(std::string_view line);
  /// Of which day the archive is that holds it.
  static std::string_view DateOf(std::string_view line) { return line.substr(line.rfind('\t') + 1); }

  /// Asks for each file, and returns the days of the archives that hold what is wanted, in the order in which they come
  /// back.
  StringVector DatesOf(const Choice& wanted);
  /// Reads the archive of that day to its end, and throws when it is damaged: unpacked, it would spoil good files
  /// before anybody knows. What was fetched for it stays where the disk has much room.
  void Check(const std::string& date) const;

  // These throw when not all that was chosen has come.

  /// The panel's own data: regular files in ".system", which now lie in that folder of folder(). Nothing else of the
  /// archive must be read for it.
  void UnpackSystem(const Choice& wanted);
  /// Writes them as tar, without an end mark.
  void PassSystem(const Choice& wanted, const ResHandle& out);
  /// The same with all other files as they were that day.
  void PassFiles(const Choice& wanted, const ResHandle& out);

  /// Whether each piece shows as soon as it comes that it is whole.
  bool HasSeals() const { return !own_.seals.empty(); }

  /// Bytes in the storage, with those of the one on which it builds.
  std::int64_t Size() const { return own_.size + (base_ ? base_->size : 0); }

  /// Whether nobody else can have written it: it lies in a folder of this server that is root's alone, or each piece
  /// has a seal (seal.h).
  bool IsSealed() const;
  /// Whether anybody who can write in the storage may have packed it: the panel encrypts, this one or the one on which
  /// it builds isn't encrypted, and only the storage tells of that.
  bool IsDoubtful() const { return own_.doubtful || (base_ && base_->doubtful); }

  /// Fetches the first piece, which shows whether the storage answers.
  void Probe();

  /// For root only, and gone with this object.
  std::string folder() const { return temporary_.path; }

 private:
  struct Archive {
    std::string date;
    std::string last;  // its last piece, by its path in the storage
    std::int64_t size = 0;
    std::string seals;
    std::unique_ptr<Lock> lock;
    bool doubtful = false;
  };

  Archive Open(const std::string& date) const;
  /// Visits all lines of the listing, or those of the panel's own data.
  void Look(bool system, const std::function<void(const std::string& line)>& visit);
  std::string Fetch(const std::string& path) const;
  std::string FetchPiece(const Archive& archive, const std::string& piece) const;
  std::string FetchListing() const;
  /// Without `out` they become files.
  void Pass(const Choice& wanted, const ResHandle* out, bool system);
  void PassArchive(const Archive& archive, const std::string& names, const ResHandle* out, bool keep) const;

  const std::string local_dir_, user_;
  std::unique_ptr<Archive> base_;
  Archive own_;
  axo_file::TmpDir temporary_;
  std::string listing_;
  mutable std::string gone_;  // why nothing comes from the storage any more
};

}  // namespace backup2
