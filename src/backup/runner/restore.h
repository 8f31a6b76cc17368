#pragma once
#include <backup/engine/backup.h>
#include <backup/engine/extractor.h>
#include <backup/runner/runner.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <map>
#include <string>
#include <vector>

/// What the parts of a restore share.
namespace backup_runner {

/// The folder of a restore, with a listing for each item. Throws EBackup("bad_id").
std::string RestoreDir(const std::string& backup);
/// Beside a listing: what its run has to know.
std::string TaskOf(const std::string& listing);
void WriteTasks(const Run& run, const StringVector& listings);

/// Where an archive lies.
struct Archive {
  std::string backup, name, storages, size;

  Archive(const std::string& backup, const backup_engine::backup_system::CachedData& item)
      : backup(backup), name(item.get("archive")), storages(item.get("storages")), size(item.get("size")) {}
  explicit Archive(const axo_xml::XmlNode& node);
  void AddTo(const axo_xml::XmlNode& parent) const;
};

/// All archives of a backup, and of those that it builds on.
class Archives {
 public:
  /// Throws EBackup("no_parent_backup").
  explicit Archives(const std::string& backup);
  /// What brings an item back, the oldest first. Throws EBackup("no_parent_backup").
  std::vector<Archive> Of(const backup_engine::backup_system::Data& item) const;

 private:
  struct Saved {
    Archive archive;
    std::string builds_on;
  };
  std::map<std::string, std::vector<Saved>> archives_;
};

/// Unpacks the archives one over another into a folder.
backup_engine::backup_extract::Gaps Unpack(const std::vector<Archive>& archives, const std::string& folder);
/// Fetches them into a folder as they are, for a module that opens them itself. It knows each by KeyOf.
void FetchAll(const std::vector<Archive>& archives, const std::string& folder);
std::string KeyOf(const Archive& archive);

/// Moves a file, or all in a folder, from where archives were unpacked to its place. False when nothing of it was
/// saved. The archives may hold links, which lead nowhere here. Whatever belongs to a customer gets no further than his
/// home, where he may have laid links too; on the way to the server's own files only root's links are followed.
/// Folders that stand keep their rights when the backup has none for them. Those that would have to make way for a file
/// or a link stay, and so does what nobody can replace. They join `standing`.
bool PutBack(const std::string& unpacked, const backup_engine::backup_extract::Gaps& gaps, const std::string& path,
             const std::string& target, const std::string& owner, StringList& standing);

/// Whose backup an item belongs to. The panel's settings for a customer are the server's files.
std::string CustomerOf(const backup_engine::backup_system::Data& item);

/// Tells the panel that a restore is over.
void Finish(const Run& run, const std::string& dir);

/// The server's own files may be older than services that were set up since: those would run as their makers ship them.
void SetUpServices();

}  // namespace backup_runner
