#include <backup/engine/backup_type.h>
#include <backup/engine/extractor.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/helper.h>
#include <backup/engine/storage.h>
#include <backup/engine/unpacked.h>
#include <backup/runner/restore.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <storage/arrived.h>

#include <algorithm>
#include <cstdint>
#include <exception>
#include <functional>

namespace backup_runner {

namespace {

using namespace backup_engine;
using axo_file::safe::Folder;
using backup_system::Data;
using Record = backup_system::Backup;

const axo_log::Module logger("backuprun", "core");

// From the first storage whose copy is whole, which `use` shows.
void FetchOne(const Archive& archive, const std::string& local, const std::function<void()>& use) {
  const std::string folder = axo_file::SplitPath(local).first;
  if (std::uint64_t(str::Int64(archive.size)) > fs::FreeSpaceSize(folder) / 10 * 9)  // the server needs the rest
    throw EBackup("no_enough_space", folder);
  std::exception_ptr failure;
  for (const Storage& storage : Storages(archive.storages)) {
    try {
      axo_file::RemoveFile(local);
      storage.Fetch(archive.name, local);
      return use();
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "'%s' can't be had from storage %s: %s", archive.name.c_str(), storage.id().c_str(),
              e.what());
      failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
  throw EBackup("no_storage_available", archive.name);
}

// Not its id, in which "shop" of "test" reads like "shop-test": an altered storage would get that one's files.
std::string Identity(const backup_system::CachedData& item) {
  return str::Join(StringVector{item.type(), item.name(), item.owner(), item.partname()}, "\n");
}

// The rights of an unpacked folder, or of one that many steps above it.
axo_file::Attrs AsSaved(std::string folder, std::size_t steps, const axo_file::Attrs& otherwise) {
  for (; steps > 0; --steps) folder = axo_file::SplitPath(folder).first;
  const axo_file::Info info(folder, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (info.IsMissed() || !info.IsDir()) return otherwise;
  const auto attrs = info.GetAttrs();
  return attrs.owner() == otherwise.owner() ? attrs : otherwise;
}

// Anywhere on the server, made where it is missing as the unpacked one was.
Folder MakeAnywhere(const std::string& path, const std::string& unpacked) {
  return OpenAnywhere(path, [&unpacked](const Folder& at, const std::string& name, std::size_t left) {
    return at.MkFolder(name, AsSaved(unpacked, left, axo_file::Attrs(0755, 0, 0)));
  });
}

// A folder, made where it is missing as the unpacked one was. With an owner, in his home.
Folder Open(const std::string& path, const std::string& owner, const std::string& unpacked) {
  if (owner.empty()) return MakeAnywhere(path, unpacked);
  if (axo_user::Uid(owner) == 0) throw axo_err::Access("owner", owner);  // no customer: only a forged listing names him
  const std::string home = axo_file::GoodPath(axo_user::GetHome(owner)), good = axo_file::GoodPath(path);
  if (home.size() < 2 || !(good + "/").starts_with(home + "/")) throw axo_err::Access("path", path);
  const Folder top = axo_file::safe::OpenHome(owner, home);
  const axo_file::Attrs his(0755, axo_user::Uid(owner), axo_user::Gid(owner));
  Folder at = top;
  std::string below;
  const StringList names = PathNames(good.substr(home.size()));
  for (std::size_t left = names.size(); const auto& name : names) {
    --left;
    str::inpl::Append(below, name, "/");
    const Folder next = top.GetFolder(below);
    at = next ? next : at.MkFolder(name, AsSaved(unpacked, left, his));
  }
  return at;
}

// A path in his home, as his mailboxes know it.
std::string BelowHome(const std::string& owner, const std::string& path) {
  return str::Join(PathNames(axo_file::GoodPath(path).substr(axo_file::GoodPath(axo_user::GetHome(owner)).size())),
                   "/");
}

bool HoldsAnything(const Folder& folder, const std::string& name) {
  return folder.Info(name).IsDir() && folder.GetFolder(name).GetDir().Read();
}

// A folder on its way over one that stands.
struct Arrival {
  const StringSet& unlisted;
  StringList& standing;
  backup2::Letters* letters;  // those of a customer's home

  // Leaves out what the home's mailboxes refuse, and what isn't a folder and would take the place of one: all that is
  // in there by now would go.
  void Fit(const Folder& unpacked, const Folder& here, const std::string& path) const {
    StringVector names;  // first: folders can lie a thousand deep, each with what is open
    for (auto dir = unpacked.GetDir(); dir.Read();) names.push_back(dir.name());
    for (const std::string& name : names) {
      const std::string place = str::Append(path, name, "/");
      if (unpacked.Info(name).IsDir()) {
        if (here.Info(name).IsDir()) Fit(unpacked.GetFolder(name), here.GetFolder(name), place);
        if (!letters) FollowLink(unpacked, here, name, place);
      } else if (letters && letters->Refuse(place)) {
        unpacked.Remove(name, false);
      } else if (HoldsAnything(here, name)) {
        standing.push_back(axo_file::ConcatPath(here.RealName(), name));
        unpacked.Remove(name, false);
      }
    }
  }

  // An administrator has moved the server's folder to another disk, and customers' homes with it.
  void FollowLink(const Folder& unpacked, const Folder& here, const std::string& name, const std::string& path) const {
    const std::string place = axo_file::ConcatPath(here.RealName(), name);
    const auto link = here.Info(name);
    // In a folder of his own a customer could have given a link of root's another name.
    if (link.IsMissed() || !link.IsLink() || link.Owner() != 0 || here.Info().Owner() != 0) return;
    if (!axo_file::Info(place, axo_file::IgnoreMissed).IsDir()) return;
    const Folder from = unpacked.GetFolder(name), behind = MakeAnywhere(place, from.RealName());
    Fit(from, behind, path);
    MoveOver(from, behind, standing, unlisted, path);
    unpacked.Remove(name, true);
  }
};

}  // namespace

Archive::Archive(const axo_xml::XmlNode& node)
    : backup(node.GetProp("backup")),
      name(node.GetProp("name")),
      storages(node.GetProp("storages")),
      size(node.GetProp("size")) {}

void Archive::AddTo(const axo_xml::XmlNode& parent) const {
  const auto node = parent.AppendChild("archive");
  node.SetProp("backup", backup).SetProp("name", name).SetProp("storages", storages).SetProp("size", size);
}

Archives::Archives(const std::string& backup) {
  StringList chain;
  const Record record(backup, false);
  Singleton<backup_type::Types>::Instance().Create(record.type())->ParentDependencies(backup, &chain);
  for (const auto& id : chain)
    for (const auto& item : Record(id, false).GetCachedData(backup_system::SuperAuth()))
      if (!item.get("archive").empty()) archives_[Identity(item)].push_back({{id, item}, item.BuildsOn()});
}

std::vector<Archive> Archives::Of(const Data& item) const {
  const auto found = archives_.find(Identity(item));
  if (found == archives_.end() || found->second.back().archive.backup != item.BackupId()) return {};
  std::vector<Archive> archives{found->second.back().archive};
  // What is always saved whole needs no earlier archive.
  const auto& parts = item.parts();
  const bool is_whole = std::all_of(parts.begin(), parts.end(),
                                    [](const Data& part) { return part.get("basepath").empty() || part.IsFull(); });
  if (is_whole) return archives;
  std::string next = found->second.back().builds_on;
  for (auto at = found->second.rbegin() + 1; at != found->second.rend(); ++at) {
    // One that not all storages had was passed over; what lies nowhere any more was saved again later.
    if (at->archive.storages.empty() || (!next.empty() && at->archive.backup != next)) continue;
    archives.insert(archives.begin(), at->archive);
    next = at->builds_on;
  }
  // With what is left, older text would pass for that of this backup.
  if (!next.empty() && next != Data::Whole) throw EBackup("no_parent_backup", next);
  return archives;
}

backup_extract::Gaps Unpack(const std::vector<Archive>& archives, const std::string& folder) {
  backup_extract::Gaps gaps;
  axo_file::MkDir(folder);
  for (const Archive& archive : archives) {
    const std::string local = axo_file::ConcatPath(axo_file::SplitPath(folder).first, axo_file::Name(archive.name));
    FetchOne(archive, local, [&] {
      gaps = backup_extract::Extractor().Do({local, archive.name, archive.backup}, folder);
    });
    axo_file::RemoveFile(local);
  }
  return gaps;
}

void FetchAll(const std::vector<Archive>& archives, const std::string& folder) {
  axo_file::MkDir(folder);
  for (const Archive& archive : archives)
    FetchOne(archive, axo_file::ConcatPath(folder, axo_file::Name(KeyOf(archive))), [] {});
}

std::string KeyOf(const Archive& archive) {
  return archive.name + "_" + archive.backup;
}

bool PutBack(const std::string& unpacked, const backup_extract::Gaps& gaps, const std::string& path,
             const std::string& target, const std::string& owner, StringList& standing) {
  if (!owner.empty()) GiveLinks(unpacked, owner);
  const Folder top(unpacked);
  const std::string source = axo_file::ConcatPath(unpacked, path);
  if (const Folder all = FolderBelow(top, path)) {
    const Folder place = Open(target, owner, source);
    const std::string above = axo_file::GoodPath("/" + path).substr(1);
    if (owner.empty()) {
      Arrival{gaps.unlisted, standing, nullptr}.Fit(all, place, above);
      MoveOver(all, place, standing, gaps.unlisted, above);
      return true;
    }
    backup2::Letters letters(axo_user::GetHome(owner));
    Arrival{gaps.unlisted, standing, &letters}.Fit(all, place, BelowHome(owner, target));
    const StringSet lists = backup2::LetterLists("root", all.RealName());
    MoveOver(all, place, standing, gaps.unlisted, above);
    backup2::SkipNumbers(owner, place.RealName(), lists);
    backup2::ShowFolders(owner, place.RealName(), lists);
    return true;
  }
  const auto [above, saved_name] = axo_file::SplitPath(axo_file::GoodPath("/" + path));
  const Folder from = FolderBelow(top, above);
  if (!from || from.Info(saved_name).IsMissed()) return false;
  const auto [to, name] = axo_file::SplitPath(target);
  const Folder place = Open(to, owner, axo_file::SplitPath(source).first);
  if (!owner.empty() && backup2::Letters(axo_user::GetHome(owner)).Refuse(BelowHome(owner, target))) return true;
  if (HoldsAnything(place, name) || !MoveInto(from, saved_name, place, name)) standing.push_back(target);
  if (!owner.empty() && name == "dovecot-uidlist") backup2::SkipNumbers(owner, place.RealName(), {name});
  return true;
}

std::string CustomerOf(const Data& item) {
  return item.type() == "userconf" ? item.name() : OwnerOf(item);
}

}  // namespace backup_runner
