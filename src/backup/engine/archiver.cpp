/*
 * Packs the new and changed files of an item into one archive, and unpacks such an archive again.
 * Archive() groups the base paths by owner, ConvertListing() sorts the listing's names into a list
 * per owner, and the format then adds one list after another to the same file. What the format
 * could not read goes through RemoveIgnoredFiles(), so that the listing claims no more than the
 * archive holds. A disk from WithoutLinks() has to stay open until Archive() returns, since root's
 * paths lead through its descriptor.
 */
#include <backup/engine/archiver.h>
#include <backup/engine/error.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/helper.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/engine/unpacked.h>
#include <fcntl.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <unordered_set>
#include <vector>

namespace backup_engine {

namespace {

const axo_log::Module logger("backup", "backup");

// How many bytes a file takes in an archive. One with holes, such as a machine's disk, can be mostly air.
std::uint64_t Stored(const ListRecord& record) {
  // Below 1 MiB the listed size is good enough and spares a call for each small file. Above it the
  // smaller number counts: st_blocks is in units of 512 bytes whatever the file system uses, so a
  // 10 GiB image with 2048 blocks counts as 1 MiB. A file that has vanished keeps its listed size.
  const std::uint64_t size = str::Int64(record.size());
  struct stat info;
  if (size < 1 << 20 || lstat(record.name().c_str(), &info) != 0) return size;
  return std::min<std::uint64_t>(size, std::uint64_t(info.st_blocks) * 512);
}

// An administrator has moved a folder to another disk, and rules name what is in it: the links behind which that lies,
// and where they lead.
StringMap Moved(const StringSet& rules) {
  StringMap moved;
  for (const std::string& rule : rules) {
    if (!rule.starts_with('/')) continue;
    // Only the folders above the named thing matter, so its last part is cut off. From there the
    // loop climbs to the nearest link: with /srv leading to /disk/srv, the rule "/srv/www/site"
    // gives "srv/" => "disk/srv/", without the leading slash, as in the lists.
    for (std::string path : filter::Here(rule.substr(0, rule.rfind('/')))) {
      while (!path.empty() && !axo_file::Info(path, axo_file::NoFollow | axo_file::IgnoreMissed).IsLink())
        path = axo_file::SplitPath(path).first;
      if (path.empty() || moved.contains(path.substr(1) + "/")) continue;
      try {
        if (const auto folder = OpenAnywhere(path))
          moved[path.substr(1) + "/"] = helper::BackSlashed(folder.RealName()).substr(1);
      } catch (const axo_err::Access&) {  // a customer's link
      }
    }
  }
  return moved;
}

using Owners = std::map<std::string, StringSet, std::greater<>>;  // base paths; root, who has no name, comes last

}  // namespace

std::uint64_t ConvertListing(const ReadListing& listing, const StringMap& lists) {
  // The same base in two spellings: "/home/ann" matches the folder itself, "/home/ann/" what is in
  // it. A bare prefix test would take "/home/anna" too.
  struct Base {
    std::string path, inside;
    std::ofstream* list;
  };
  // Several bases can share a list, so there is one stream for each file. The bases keep pointers
  // to them, which a std::map leaves valid as it grows.
  std::map<std::string, std::ofstream> files;
  std::vector<Base> bases;
  for (const auto& [base, path] : lists) {
    std::ofstream& list = files[path];
    if (!list.is_open()) list.open(path, std::ios::app);
    bases.push_back({helper::NoBackSlashed(base), helper::BackSlashed(base), &list});
  }
  std::uint64_t total = 0;
  for (auto record = listing.First(); !(record == ReadListing::End()); record = listing.Next()) {
    axo_thread::SetStateC("convert");
    const std::string name = record.name();
    if (name.empty() || record.state() == "old" || record.state() == "del") continue;
    // The longest base wins: with "/var" and "/var/www", "/var/www/a" goes only into the list of
    // the latter, and is packed once.
    const Base* nearest = nullptr;  // a part can lie inside another one, and be read with other rights
    for (const Base& base : bases)
      if ((name == base.path || name.starts_with(base.inside)) && (!nearest || base.path.size() > nearest->path.size()))
        nearest = &base;
    if (!nearest) continue;
    *nearest->list << name.substr(1) << '\n';
    total += Stored(record);
  }
  // Buffered lines may reach the disk only on closing, so the state is tested after that. A list
  // cut short would otherwise mean files missing from the archive without a word.
  for (auto& [path, file] : files) {
    file.close();
    if (!file) throw axo_file::Fail("write", path);
  }
  return total;
}

bool RemoveIgnoredFiles(const ReadListing& listing, const std::string& basedir, const std::string& ignored,
                        WriteListing& out) {
  if (ignored.empty()) return false;
  std::unordered_set<std::string> paths;
  // Each line is a path, a tab and a message; only the path is kept.
  for (std::string line : str::Split<StringList>(ignored, "\n")) paths.insert(str::GetWord(line, '\t'));
  const std::string base = helper::BackSlashed(basedir);
  for (auto record = listing.First(); !(record == ReadListing::End()); record = listing.Next()) {
    const std::string name = record.name();
    // The archiver names files relative to its base folder, the listing from the root: with "/" as
    // base, "/etc/x" is looked up as "etc/x".
    if (paths.contains(name.starts_with(base) ? name.substr(base.size()) : name)) {
      // A new file that was not read has no copy anywhere, so its line is dropped. A changed one
      // still has its earlier copy and stays, as "old".
      if (record.state() != "mod") continue;
      record.set_state("old");
      record.set_date("");  // so the next backup tries again, or hears that it is gone
    }
    out.Add(record);
  }
  return true;
}

// The clone is a detached copy of the mounts, so the attribute leaves the server's own ones alone.
// Links in it can still be read as links, and thus be packed; only following them is refused. The
// copy lasts as long as the handle.
ResHandle WithoutLinks() {
  ResHandle disk = open_tree(AT_FDCWD, "/", OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_RECURSIVE);
  mount_attr follow_none{};
  follow_none.attr_set = MOUNT_ATTR_NOSYMFOLLOW;
  if (disk && mount_setattr(disk, "", AT_EMPTY_PATH | AT_RECURSIVE, &follow_none, sizeof follow_none) == 0) return disk;
  AXO_LOG(logger, WARNING, "Links can't be kept from leading on: %s", strerror(errno));
  return {};
}

void Archiver::Archive(DataListing<backup_system::Data>& listing, const ResHandle& disk) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Owners owners;
  for (const auto& part : listing.data.parts()) {
    const std::string base = part.get("basepath"), owner = GuessUsername(part);
    if (base.empty()) continue;
    AXO_LOG(logger, EXTINFO, "Base path '%s' for user '%s'", base.c_str(), owner.c_str());
    owners[owner].insert(base);
  }
  if (owners.empty()) {
    AXO_LOG(logger, EXTINFO, "No users");
    return;
  }
  // One customer, root, or both together will do: {"ann", ""} passes, {"ann", "bob"} does not.
  if (owners.size() > 2 || (owners.size() == 2 && !owners.contains(""))) throw EBackup("incompatible_owners");

  // Where nothing is new there is an archive without files all the same: the item belongs to this backup too, and what
  // was deleted must stay away after a restore.
  if (listing.listing.First() == ReadListing::End()) {
    AXO_LOG(logger, EXTINFO, "Empty listing");
    return;
  }

  const std::string tmp = GetBackupTmpDir(), stem = listing.data.ConstructDestinationName();
  const std::string name = stem + "." + archiver_, path = axo_file::ConcatPath(tmp, name);
  std::map<std::string, axo_file::Tmp> files;
  StringMap lists;
  for (const auto& [owner, bases] : owners) {
    const auto& list = files.try_emplace(owner, axo_file::ConcatPath(tmp, stem + ".tbk")).first->second;
    for (const auto& base : bases) lists[base] = list.path;
  }
  // The sum covers the lists of all owners and is taken before compression, so the test for space
  // leaves nothing to the hope that the files shrink.
  const std::uint64_t total = ConvertListing(listing.listing, lists);
  const std::uint64_t space = fs::FreeSpaceSize(tmp);
  AXO_DEBUG(logger, "size %lu space %lu", total, space);
  if (total > space) throw EBackup("no_enough_space", tmp);

  const auto format = Singleton<archiver::Formats>::Instance().Create(archiver_);
  // The format adds to what it finds, so a leftover of that name would end up in this archive.
  axo_file::Remove(path);
  std::string ignored, unparsed;
  const auto take = [](const axo_xml::Xml& result, const char* part, std::string& text) {
    const std::string file = result.GetRoot().Text(part);
    str::inpl::Append(text, axo_file::ReadE(file), "\n");
    axo_file::Remove(file);
  };
  for (const auto& [owner, bases] : owners) {
    // Compression has to wait for the last list, since nothing can be added afterwards. Names sort
    // in descending order, so of "ann" and "" the empty one comes second; a single owner is first
    // and last at once.
    const bool last = owners.size() == 1 || owner.empty();
    const bool is_apart = owner.empty() && disk;
    // The path names this process by its number, because "/proc/self" would mean another one to a
    // program that is started for the packing.
    const std::string top = is_apart ? "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(disk.fd()) : "/";
    const auto result = format->Archive(files.at(owner).path, top, path, owner, last, total,
                                        is_apart ? Moved(listing.data.GetIncludePathList()) : StringMap());
    take(result, "ignored", ignored);
    take(result, "unparsed", unparsed);
  }
  // Only after the last owner is the text of ignored files complete. The listing is replaced just
  // when there are any.
  if (WriteListing rest; RemoveIgnoredFiles(listing.listing, "/", ignored, rest)) listing.set_listing(rest);
  if (!ignored.empty()) listing.data.AddWarning("tar_ignored", ignored);
  if (!unparsed.empty()) listing.data.AddWarning("tar_unparsed", unparsed);
  listing.data.set("archiver", archiver_);
  listing.data.set("archive", name);
  listing.data.set("size", str::Str(long(axo_file::Info(path).Size())));
}

void Archiver::Extract(const std::string& archive, const std::string& directory) const {
  const auto format = Singleton<archiver::Formats>::Instance().Create(archiver_);
  axo_file::MkDir(directory);
  // Into a folder of its own first: where an earlier archive has left a link, this one would write through it.
  const axo_file::TmpDir fresh(axo_file::ConcatPath(directory, ".unpacked"));
  format->Extract(archive, fresh.path);
  // A listing of the item's own name at the top is not part of the data. For "x.tgz" in the format
  // "tgz" four characters go, and the file is looked for under the name "x" with the ending of
  // listings.
  if (std::string name = axo_file::Name(archive); name.ends_with("." + archiver_)) {
    name.resize(name.size() - archiver_.size() - 1);
    axo_file::Remove(axo_file::ConcatPath(fresh.path, listing::AddExtension(name)));
  }
  KeepPlain(fresh.path, true);
  StringList standing;  // nothing: nobody else has been in there
  MoveOver(axo_file::safe::Folder(fresh.path), axo_file::safe::Folder(directory), standing);
}

}  // namespace backup_engine
