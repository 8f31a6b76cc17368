/*
 * Enters backups into the panel's records, from a folder of files or from the notes on a storage.
 * Either way a Found gathers what the listings say, Take rewrites and saves each of them, IsTaken
 * rules out a clash of ids, and Register makes or extends the record. Between these steps listings
 * travel as paths and are read from disk again. Register comes last for each backup, so a transfer
 * that throws leaves its record as it was.
 */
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

#include <algorithm>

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
    // The first plan that isn't empty stays, while the fields below follow the last listing.
    if (plan.empty()) plan = data.get("plan");
    type = data.get("backuptype");
    plantype = data.get("plantype");
    server = data.get("server");
    parent = backup_system::IsBackupId(data.get("parent")) ? data.get("parent") : "";
    listing.data.set("backupdate", id);
    // What it says of other storages would have their archives unpacked for whom it likes.
    listing.data.set("storages", storage);
    // Register opens the path anew, so the changes must be on disk by then. The path is added
    // last: a listing whose Save throws isn't registered.
    listing.Save();
    listings.push_back(listing.path);
  }
};

bool IsFile(const std::string& path) {
  const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  return !info.IsMissed() && info.IsFile();
}

// Cuts at the last dot of the whole path, so the file name needs one of its own: "/a.b/c" would
// become "/a". Without any dot the path comes back whole.
std::string WithoutExtension(const std::string& path) {
  return path.substr(0, path.rfind('.'));
}

// The items that are known already, by what makes them the same.
StringSet KnownItems(const std::string& id) {
  StringSet items;
  if (!Backup::Exists(id)) return items;
  for (const auto& item : Backup(id, false).GetCachedData(backup_system::SuperAuth())) items.insert(item.Id());
  return items;
}

// Two servers, or two plans, can begin a backup in the same second. Their items are called alike.
bool IsTaken(const Found& found) {
  if (!Backup::Exists(found.id)) return false;
  const Backup known(found.id, false);
  const auto items = known.GetCachedData(backup_system::SuperAuth());
  if (items.empty()) return false;
  const auto item = known.FindListing(items.front()).data;
  const auto differ = [](const std::string& a, const std::string& b) {  // earlier versions wrote neither
    return !a.empty() && !b.empty() && helper::space2under(a) != helper::space2under(b);
  };
  return differ(item.get("plan"), found.plan) || differ(item.get("server"), found.server);
}

// A backup that the panel didn't know.
Backup MakeRecord(const Found& found) {
  Backup backup(found.id, found.plan, found.plantype, found.type, found.parent);
  if (found.server != axo_net::GetHostName()) backup.MarkForeign(found.server);
  return backup;
}

// New items are added to the record, while known ones only learn of one more storage. A backup
// that exists without items counts as unknown here, and its record is made anew.
void Register(const Found& found, const std::string& storage) {
  const StringSet known = KnownItems(found.id);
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
  // KnownItems and IsTaken ask GetCachedData, so the cache is renewed after the last change to the
  // listings.
  backup.UpdateDataCache();
}

// Throws when the storage can't tell.
bool IsStored(const Storage& storage, std::string path) {
  // Takes one name off the path per turn: "a/b" looks for "a" in "/", then for "b" in "a/". The
  // first name that isn't there ends the search.
  for (std::string folder; !path.empty();) {
    const std::string name = str::GetWord(path, '/');
    StringList names;
    storage.Listing(folder.empty() ? "/" : folder, names);
    if (std::find(names.begin(), names.end(), name) == names.end()) return false;
    folder += name + "/";
  }
  return true;
}

void Fetch(const Storage& storage, const std::string& note, const std::string& folder, Found& found) {
  for (std::string line : str::Split<StringList>(note, "\n")) {
    const std::string path = str::GetWord(line, " - ");
    // The listing is fetched, not the archive: "a/b.tgz" becomes "a/b" before AddExtension, and
    // other names go in as they are.
    const std::string remote = listing::AddExtension(path.ends_with(".tgz") ? WithoutExtension(path) : path);
    const std::string local = axo_file::ConcatPath(folder, axo_file::Name(remote));
    const auto leave_out = [&](const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "'%s' is left out of backup %s: %s", remote.c_str(), found.id.c_str(), e.what());
    };
    try {
      storage.Fetch(remote, local);
    } catch (const axo_err::Error& e) {
      // A backup that is known isn't searched again, so none may be half known.
      if (IsStored(storage, remote)) throw;
      leave_out(e);
      continue;
    }
    try {
      Listing listing(local);
      found.Take(listing, storage.id());
    } catch (const axo_err::Error& e) {
      leave_out(e);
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
    // Read from the right: "x.PLAN.ID.y.ext" loses "ext" and "y", then gives ID and PLAN. Both
    // only fill in where the listings don't name them.
    std::string words = WithoutExtension(dir.name());
    str::RGetWord(words, '.');
    const std::string id = str::RGetWord(words, '.'), plan = str::RGetWord(words, '.');
    if (found.id.empty()) found.id = listing.data.get("backupdate");
    if (found.id.empty()) found.id = id;
    listing.data.set("uploaded", "on");
    found.Take(listing, storage.id());
    if (found.plan.empty()) found.plan = plan;
  }
  if (found.type != "full") throw EBackup("only_full_supported");
  // Both checks come before the first upload, so a refused backup puts nothing on the storage.
  if (IsTaken(found)) throw EBackup("same_second", found.id);

  const StringSet known = KnownItems(found.id);
  // The predicate does the uploads as well. It drops a known item whose archive isn't in the
  // folder, so that Register doesn't add this storage to it.
  found.listings.remove_if([&](const std::string& path) {
    const auto item = Listing(path).data;
    const std::string target = helper::BackSlashed(item.ConstructDestinationDir());
    if (!item.get("archive").empty()) {
      // The format is a word of the listing, and could lead anywhere.
      const std::string archive = WithoutExtension(path) + "." + item.get("archiver");
      if (!Singleton<archiver::Formats>::Instance().Has(item.get("archiver")) || !IsFile(archive))
        return known.contains(item.Id());  // what is known lies elsewhere
      storage.Upload(archive, target);
    }
    storage.Upload(path, target);
    return false;
  });
  Register(found, storage.id());
}

void ImportBackups(const backup_system::Auth&, const Storage& storage, bool known_too) {
  static const std::string end = ".readme";
  static const std::size_t id_length = 19;
  const UseBackupTmp guard;
  const std::string folder = (new axo_job::BTmpDir("import"))->path;
  StringList names;
  storage.Listing("/", names);
  // The set drops doubles and sorts by name, so within a plan the older ids come first, and a base
  // is registered before the backups that build on it look for one.
  for (const auto& name : StringSet(names.begin(), names.end())) {
    if (!name.ends_with(end) || name.size() <= end.size() + id_length) continue;
    // A plan may be called anything, with dots too.
    Found found;
    // With an ID of 19 characters, "p.q.ID.readme" has 30, so `at` is 30 - 7 - 19 = 4 and the plan
    // is the first 3. The size check above keeps `at` at 1 or more, which `at - 1` needs.
    const std::size_t at = name.size() - end.size() - id_length;
    found.id = name.substr(at, id_length);
    if (name[at - 1] != '.' || !backup_system::IsBackupId(found.id)) continue;
    if (Backup::Exists(found.id) && !known_too) {
      if (helper::BackupName(Backup(found.id, false).Plan(), found.id) + end != name)
        AXO_LOG(logger, WARNING, "'%s' stays unknown: another backup of that second is known", name.c_str());
      continue;
    }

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
    if (IsTaken(found)) {
      AXO_LOG(logger, WARNING, "'%s' stays unknown: another backup of that second is known", name.c_str());
      continue;
    }
    // The parent matters only to a new record; a known one keeps its own. GetBaseBackup looks
    // among the registered backups of that plan that began before this one.
    if (found.type != "full" && found.parent.empty()) {
      found.parent =
          types.Create(found.type)->GetBaseBackup(found.plan, backup_system::Backupid2Datetime(found.id).AsDateTime());
    }
    Register(found, storage.id());
  }
  new axo_job::RemoveFile(folder);
}

}  // namespace backup_engine::backup_import
