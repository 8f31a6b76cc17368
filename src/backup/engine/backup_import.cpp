#include <backup/engine/archiver.h>
#include <backup/engine/backup.h>
#include <backup/engine/backup_import.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/helper.h>
#include <backup/engine/tmpdir.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>

namespace backup_engine::backup_import {

namespace {

const axo_log::Module logger("backup", "backup");

using backup_system::Backup;
using Listing = DataListing<backup_system::Data>;

// What the listings of a backup say of it; the last one counts.
struct Found {
  std::string id, plan, type, plantype, parent, server;
  StringList listings;

  void Take(Listing& listing, const std::string& storage) {
    const auto& data = listing.data;
    if (plan.empty()) plan = data.get("plan");
    type = data.get("backuptype");
    plantype = data.get("plantype");
    server = data.get("server");
    parent = backup_system::IsBackupId(data.get("parent")) ? data.get("parent") : "";
    listing.data.set("backupdate", id);
    listing.data.AddStorage(storage);
    listing.Save();
    listings.push_back(listing.path);
  }
};

bool IsFile(const std::string& path) {
  const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  return !info.IsMissed() && info.IsFile();
}

std::string WithoutExtension(const std::string& path) {
  return path.substr(0, path.rfind('.'));
}

// The items that are known already, by what makes them the same.
StringMap KnownArchives(const std::string& id, const backup_system::Auth& auth) {
  StringMap archives;
  if (!Backup::Exists(id)) return archives;
  for (const auto& item : Backup(id, false).GetCachedData(auth)) archives[item.Id()] = item.get("archive");
  return archives;
}

// A backup that the panel didn't know.
Backup MakeRecord(const Found& found) {
  Backup backup(found.id, found.plan, found.plantype, found.type, found.parent);
  if (found.server != axo_net::GetHostName()) backup.MarkForeign();
  return backup;
}

void Register(const Found& found, const std::string& storage) {
  const StringMap known = KnownArchives(found.id, backup_system::SuperAuth());
  Backup backup = known.empty() ? MakeRecord(found) : Backup(found.id, false);
  StringSet again;
  for (const auto& path : found.listings) {
    if (const std::string id = Listing(path).data.Id(); known.contains(id)) {
      again.insert(id);
    } else {
      backup.AddList(path);
    }
  }
  // By the item, since many have no archive.
  for (Listing& listing : again.empty() ? std::list<Listing>() : backup.GetListings(backup_system::SuperAuth())) {
    if (!again.contains(listing.data.Id())) continue;
    listing.data.AddStorage(storage);
    listing.Save();
  }
  backup.UpdateDataCache();
}

void Fetch(const Storage& storage, const std::string& note, const std::string& folder, Found& found) {
  for (std::string line : str::Split<StringList>(note, "\n")) {
    const std::string path = str::GetWord(line, " - ");
    const std::string remote = listing::AddExtension(path.ends_with(".tgz") ? WithoutExtension(path) : path);
    const std::string local = axo_file::ConcatPath(folder, axo_file::Name(remote));
    try {
      storage.Fetch(remote, local);
      Listing listing(local);
      found.Take(listing, storage.id());
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "'%s' is left out of backup %s: %s", remote.c_str(), found.id.c_str(), e.what());
    }
  }
}

}  // namespace

void ImportBackup(const std::string& directory, const Storage& storage, const backup_system::Auth& caller) {
  const UseBackupTmp guard;
  Found found;
  for (axo_file::Dir dir(directory); dir.Read();) {
    if (!listing::IsListingFilename(dir.name()) || !IsFile(dir.FullName())) continue;
    Listing listing(dir.FullName());
    if (!listing.data.IsAvailable(caller)) continue;
    std::string words = WithoutExtension(dir.name());
    str::RGetWord(words, '.');
    const std::string id = str::RGetWord(words, '.'), plan = str::RGetWord(words, '.');
    if (found.id.empty()) found.id = listing.data.get("backupdate");
    if (found.id.empty()) found.id = id;
    found.Take(listing, storage.id());
    if (found.plan.empty()) found.plan = plan;
  }
  if (found.type != "full") throw EBackup("only_full_supported");

  const StringMap known = KnownArchives(found.id, caller);
  Backup backup = known.empty() ? MakeRecord(found) : Backup(found.id, false);
  for (const auto& path : found.listings) {
    const auto item = Listing(path).data;
    if (!known.contains(item.Id())) backup.AddList(path);
    const std::string target = helper::BackSlashed(item.ConstructDestinationDir());
    if (!item.get("archive").empty()) {
      // The format is a word of the listing, and could lead anywhere.
      if (!Singleton<archiver::Formats>::Instance().Has(item.get("archiver"))) continue;
      const std::string archive = WithoutExtension(path) + "." + item.get("archiver");
      if (!IsFile(archive)) continue;
      storage.Upload(archive, target);
    }
    storage.Upload(path, target);
  }
  backup.UpdateDataCache();
}

void ImportBackups(const backup_system::Auth&, const Storage& storage, bool known_too) {
  static const std::string end = ".readme";
  static const std::size_t id_length = 19;
  const UseBackupTmp guard;
  const std::string folder = (new axo_job::BTmpDir("import"))->path;
  StringList names;
  storage.Listing("/", names);
  for (const auto& name : StringSet(names.begin(), names.end())) {
    if (!name.ends_with(end) || name.size() <= end.size() + id_length) continue;
    // A plan may be called anything, with dots too.
    Found found;
    const std::size_t at = name.size() - end.size() - id_length;
    found.id = name.substr(at, id_length);
    if (name[at - 1] != '.' || !backup_system::IsBackupId(found.id)) continue;
    if (Backup::Exists(found.id) && !known_too) continue;

    const std::string place = axo_file::ConcatPath(folder, found.id), note = place + end;
    axo_file::MkDir(place);
    storage.Fetch(name, note);
    Fetch(storage, axo_file::ReadE(note), place, found);
    if (found.plan.empty()) found.plan = name.substr(0, at - 1);
    const auto& types = Singleton<backup_type::Types>::Instance();
    if (found.listings.empty() || !types.Has(found.type)) {
      AXO_LOG(logger, WARNING, "'%s' announces nothing that can be read", name.c_str());
      continue;
    }
    if (found.type != "full" && found.parent.empty()) {
      found.parent =
          types.Create(found.type)->GetBaseBackup(found.plan, backup_system::Backupid2Datetime(found.id).AsDateTime());
    }
    Register(found, storage.id());
  }
  new axo_job::RemoveFile(folder);
}

}  // namespace backup_engine::backup_import
