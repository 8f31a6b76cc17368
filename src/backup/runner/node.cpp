#include <backup/engine/helper.h>
#include <backup/engine/listing.h>
#include <backup/engine/listing_pack.h>
#include <backup/runner/restore.h>
#include <backup/runner/runner.h>
#include <libaxo/axofile.h>

// A node's share of a cluster's work. The master has sent the listings of the items and the settings that count for
// them; they say what became of each item, and are fetched again and again until all are done.
namespace backup_runner {

namespace {

using namespace backup_engine;
using Listing = DataListing<backup_system::RestoreData>;

StringVector Listings(const std::string& folder) {
  StringVector keys;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (listing::IsListingFilename(dir.name())) keys.push_back(listing::IdFromFilename(dir.name()));
  return keys;
}

void DoAll(const Run& run, const std::string& mode, const std::string& mark) {
  for (const auto& key : Listings(run["listings"])) {
    StringVector arguments{"--backup",   run["backup"],   "--listkey",  key,
                           "--listings", run["listings"], "--settings", run["settings"]};
    if (!run["plan"].empty()) arguments.insert(arguments.end(), {"--plan", run["plan"]});
    arguments.push_back(mode);
    const std::string error = ErrorOf(Child(run, arguments));
    Listing listing(axo_file::ConcatPath(run["listings"], listing::FilenameFromId(key)));
    listing.data.set("state", error.empty() ? "done" : "fail");
    listing.data.set("error", helper::Message(error));
    listing.Save();
  }
  axo_file::Write(mark, "");
}

void Report(const Run& run, const std::string& folder, const std::string& mark) {
  ListingPack pack;
  for (const auto& key : Listings(folder)) {
    const std::string path = axo_file::ConcatPath(folder, listing::FilenameFromId(key));
    if (const std::string state = Listing(path).data.get("state"); state == "done" || state == "fail")
      pack.Append(path);
  }
  const auto root = run.reply.GetRoot();
  root.AppendChild("pack", pack.Str());
  if (axo_file::Exists(mark)) root.AppendChild("finished");
}

std::string BackupMark(const Run& run) {
  return axo_file::ConcatPath(run["settings"], "finished");
}
std::string RestoreMark(const Run& run) {
  return axo_file::ConcatPath(run["workdir"], "restore_finished");
}

}  // namespace

void BackupNode(const Run& run) {
  DoAll(run, "backupone", BackupMark(run));
}

void GetBackuped(const Run& run) {
  // The page names both folders after the run.
  static const std::string end = "-settings";
  std::string folder = run["settings"];
  if (folder.ends_with(end)) folder.resize(folder.size() - end.size());
  Report(run, folder + "-listings", BackupMark(run));
}

void RestoreNode(const Run& run) {
  StringVector listings;
  for (const auto& key : Listings(run["listings"]))
    listings.push_back(axo_file::ConcatPath(run["listings"], listing::FilenameFromId(key)));
  WriteTasks(run, listings);
  DoAll(run, "restoreone", RestoreMark(run));
}

void GetRestored(const Run& run) {
  Report(run, axo_file::ConcatPath(run["workdir"], "listings"), RestoreMark(run));
}

}  // namespace backup_runner
