#pragma once
#include <backup/engine/data.h>
#include <backup/engine/listing.h>
#include <libaxo/axofile.h>

#include <list>
#include <map>
#include <string>

namespace backup_engine {

/// Turns what a listing says of a file, "420:web:web", into this server's numbers. The web server's user may be called
/// otherwise here.
class StringToAttr {
 public:
  /// Throws axo_user::Fail for an unknown user or group. The answer lives as long as this object.
  const axo_file::Attrs& operator()(const std::string& text);

 private:
  std::map<std::string, axo_file::Attrs> cache_;
  std::map<std::string, axo_file::UidType> uids_;
  std::map<std::string, axo_file::GidType> gids_;
};

namespace backup_extract {

/// What an archive and its listing leave open.
struct Gaps {
  StringList strangers;    // files whose owner this server doesn't have; they belong to the item's owner
  StringSet unlisted{""};  // folders above what was saved, "" for the topmost: nobody knows what rights they had
};

/// Brings an item's archives back to files. For an incremental backup, one after another, the full one first.
///
/// Archive and listing may come from a storage that others write to: nothing is made or changed outside the target.
class Extractor {
 public:
  /// An archive that was fetched.
  class DownloadedArchive {
   public:
    /// `name` is ARCHIVE_BACKUPID. Throws EBackup("bad_id").
    DownloadedArchive(const std::string& filename, const std::string& name);
    DownloadedArchive(const std::string& filename, const std::string& archive, const std::string& backup_id);

    static void CheckId(const std::string& id);

    std::string id() const { return id_; }
    std::string backup_id() const { return backup_id_; }
    std::string archive() const { return archive_; }
    std::string filename() const { return filename_; }

   private:
    std::string id_, backup_id_, archive_, filename_;
  };

  /// Unpacks into the folder and does what the listing says: removes what was deleted, gives owners and rights.
  Gaps Do(const DownloadedArchive& archive, const std::string& directory) const;

  /// The second half alone.
  Gaps SetAttrs(const ReadListing& listing, const std::string& directory, const std::string& owner = {}) const;

  /// Quota files are never restored.
  void RemoveExclusions(const std::string& directory) const;
  bool IsExclusion(const std::string& name) const;
};

}  // namespace backup_extract
}  // namespace backup_engine
