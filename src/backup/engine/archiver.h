#pragma once
#include <backup/engine/factory.h>
#include <backup/engine/listing.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <libaxo/reshandle.h>

#include <cstdint>
#include <string>

namespace backup_engine {

namespace archiver {

/// A format of archives.
class ArchiverBase {
 public:
  /// Adds the files that a list names, one path a line below `basedir`, to the archive, and reads them with that user's
  /// rights. The last call for an archive compresses it. Returns the paths of two files: "ignored", what couldn't be
  /// read (PATH, tab, message), and "unparsed", what else the program said. One that the user halts, or that takes far
  /// too long for so many files of `size` bytes in all, is ended: EBackup("archive_error"). What begins with a name of
  /// `moved` is read where that one leads, and keeps its own name: "srv/" can lie in "disk/srv/".
  virtual axo_xml::Xml Archive(const std::string& list, const std::string& basedir, const std::string& archive,
                               const std::string& user, bool compress, std::uint64_t size,
                               const StringMap& moved = {}) const = 0;
  /// Unpacks into a folder. Nothing in it gets another owner than the caller, nor rights beyond "rwx". Ends before the
  /// disk is full: EBackup("no_enough_space").
  virtual axo_xml::Xml Extract(const std::string& archive, const std::string& directory) const = 0;

 protected:
  ~ArchiverBase() = default;
};

using Formats = factory::Factory<ArchiverBase>;

/// Plain tar in gzip.
class TgzArchiver : public ArchiverBase {
 public:
  TgzArchiver();
  axo_xml::Xml Archive(const std::string& list, const std::string& basedir, const std::string& archive,
                       const std::string& user, bool compress, std::uint64_t size,
                       const StringMap& moved = {}) const override;
  axo_xml::Xml Extract(const std::string& archive, const std::string& directory) const override;

 private:
  std::string tar_, gzip_;
};

}  // namespace archiver

/// The server's disk as it looks to somebody for whom no link leads anywhere: root packs by paths, into which a
/// customer could lay one meanwhile. Empty where the kernel, or a container, doesn't allow that.
ResHandle WithoutLinks();

/// Packs an item into one archive, and unpacks it.
class Archiver {
 public:
  /// The name of the format, which is also the ending of the files.
  explicit Archiver(const std::string& archiver) : archiver_(archiver) {}
  std::string archiver() const { return archiver_; }

  /// Makes the archive in the temporary folder, and notes its name and size at the item. Files that couldn't be read
  /// leave the listing and become a warning; save it afterwards. An item without files gets no archive. Throws
  /// EBackup("incompatible_owners") for files of two customers, EBackup("no_enough_space"). With a disk of WithoutLinks
  /// root reads there, and only links of his own on the way to what the item includes lead on.
  void Archive(DataListing<backup_system::Data>& listing, const ResHandle& disk = {}) const;
  /// Unpacks into a folder, over what an earlier archive has left there.
  void Extract(const std::string& archive, const std::string& directory) const;

 private:
  std::string archiver_;
};

/// Writes what is new or changed into the lists of the base paths that it lies below; returns how many bytes that is.
std::uint64_t ConvertListing(const ReadListing& listing, const StringMap& lists);

/// Copies the lines of a listing but for the files that an archiver ignored. Of those that an earlier archive has, that
/// copy counts. False, and nothing is written, when there are none.
bool RemoveIgnoredFiles(const ReadListing& listing, const std::string& basedir, const std::string& ignored,
                        WriteListing& out);

}  // namespace backup_engine
