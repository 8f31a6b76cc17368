#include <backup/engine/archiver.h>
#include <backup/engine/backup.h>
#include <backup/engine/extractor.h>
#include <backup/engine/storage.h>
#include <backup/engine/unpacked.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>

#include <algorithm>

namespace backup_engine {

namespace {

const axo_log::Module logger("backup", "attr");

// The names of the web server's user on one system and another.
const char* const WebUsers[] = {"www", "apache", "www-data"};

std::string HereCalled(const std::string& user) {
  if (std::find(std::begin(WebUsers), std::end(WebUsers), user) == std::end(WebUsers) || axo_user::Exists(user))
    return user;
  for (const char* other : WebUsers)
    if (axo_user::Exists(other)) return other;
  return user;
}

// The user whose files are restored.
struct Owner {
  explicit Owner(const std::string& name) : known(name.empty() || axo_user::Exists(name)) {
    if (name.empty() || !known) return;
    uid = axo_user::Uid(name);
    gid = axo_user::Gid(name);
    groups = axo_user::Groups(name, gid);
  }

  // Whether a program with these rights does no more than he could do anyway.
  bool MayLend(const axo_file::Attrs& attrs) const {
    return known && (uid == 0 ||
                     (attrs.owner() == uid && std::find(groups.begin(), groups.end(), attrs.group()) != groups.end()));
  }

  bool known;
  uid_t uid = 0;
  gid_t gid = 0;
  std::vector<gid_t> groups;
};

// The folders of a listing, one open at a time: it names a folder's files one after another.
class Target {
 public:
  explicit Target(const std::string& path) : root_(path) {}

  /// Empty when it is missing, or lies behind a link.
  const axo_file::safe::Folder& Get(const std::string& path) {
    if (!folder_ || path != path_) {
      path_ = path;
      folder_ = FolderBelow(root_, path);
    }
    return folder_;
  }
  /// Does nothing where a folder on the way became something else while it was saved.
  void Make(const std::string& path) {
    folder_ = {};
    axo_file::safe::Folder above;
    for (std::string rest = path; !above;) {
      const auto [folder, name] = axo_file::SplitPath(rest);
      above = FolderBelow(root_, folder);
      if (above && !above.Info(name).IsMissed() && !above.Info(name).IsDir()) return;
      rest = folder;
    }
    root_.MkFolder(path);
  }
  const axo_file::safe::Folder& root() const { return root_; }

 private:
  axo_file::safe::Folder root_, folder_;
  std::string path_;
};

// The folders around a listing's files that have no line themselves. Those of earlier versions are sorted by name: what
// is in a folder can stand behind its neighbour.
class Above {
 public:
  void Add(const std::string& path, bool is_dir) {
    std::string folder = path;
    do {
      folder = axo_file::SplitPath(folder).first;
    } while (!listed_.contains(folder) && unlisted_.insert(folder).second);
    if (!is_dir) return;
    listed_.insert(path);
    unlisted_.erase(path);
  }
  const StringSet& unlisted() const { return unlisted_; }

 private:
  StringSet listed_, unlisted_{""};
};

}  // namespace

const axo_file::Attrs& StringToAttr::operator()(const std::string& text) {
  if (const auto known = cache_.find(text); known != cache_.end()) return known->second;
  std::string group = text;
  const int mode = int(str::Int(str::GetWord(group, ':')));
  const std::string user = HereCalled(str::GetWord(group, ':'));
  group = str::GetWord(group, ':');
  if (group == "wheel") group = "root";
  if (!uids_.contains(user)) uids_[user] = axo_user::Uid(user);
  if (!gids_.contains(group)) gids_[group] = axo_user::GroupGid(group);
  AXO_DEBUG(logger, "New attrs '%s' - mode: %04o, uid: %d, gid: %d", text.c_str(), unsigned(mode), int(uids_[user]),
            int(gids_[group]));
  return cache_.emplace(text, axo_file::Attrs(mode & 07777, uids_[user], gids_[group])).first->second;
}

namespace backup_extract {

Extractor::DownloadedArchive::DownloadedArchive(const std::string& filename, const std::string& archive,
                                                const std::string& backup_id)
    : id_(archive + "_" + backup_id), backup_id_(backup_id), archive_(archive), filename_(filename) {}

Extractor::DownloadedArchive::DownloadedArchive(const std::string& filename, const std::string& name)
    : id_(name), filename_(filename) {
  CheckId(name);
  std::string rest = name;
  const std::string time = str::RGetWord(rest, '_'), date = str::RGetWord(rest, '_');
  backup_id_ = date + "_" + time;
  archive_ = rest;
}

void Extractor::DownloadedArchive::CheckId(const std::string& id) {
  const std::size_t length = 19;
  if (id.size() < length || !backup_system::IsBackupId(id.substr(id.size() - length))) throw EBackup("bad_id", id);
}

Gaps Extractor::Do(const DownloadedArchive& archive, const std::string& directory) const {
  if (!axo_file::Info(archive.filename()).IsFile()) throw EBackup("archive_is_not_file", archive.filename());
  const auto listing = backup_system::Backup(archive.backup_id(), false).FindListing(archive.archive());
  const std::string base = axo_file::GoodPath("/" + axo_file::SplitPath(listing.data.get("basepath")).first).substr(1);
  axo_file::MkDir(directory);
  axo_file::safe::Folder place(directory);
  if (!base.empty()) place = place.MkFolder(base);  // it leaves through no link that an earlier archive has laid
  Archiver(listing.data.get("archiver")).Extract(archive.filename(), place.RealName());
  RemoveExclusions(directory);
  return SetAttrs(listing.listing, directory, OwnerOf(listing.data));
}

Gaps Extractor::SetAttrs(const ReadListing& listing, const std::string& directory,
                         const std::string& owner_name) const {
  Gaps gaps;
  StringSet unknown;  // each look-up leaves a line in the log
  StringToAttr convert;
  const Owner owner(owner_name);
  Target target(directory);
  Above above;
  for (auto record = listing.First(); !(record == ReadListing::End()); record = listing.Next()) {
    if (IsExclusion(record.name()) || ("/" + record.name() + "/").find("/../") != std::string::npos) continue;
    const std::string path = axo_file::GoodPath("/" + record.name()).substr(1);
    if (path.empty()) continue;  // the folder itself is the caller's
    const auto [folder, name] = axo_file::SplitPath(path);
    if (record.state() == "del") {
      if (const auto& parent = target.Get(folder)) parent.Remove(name, true);
      continue;
    }
    if (record.IsDir() && (!target.Get(folder) || target.Get(folder).Info(name).IsMissed())) target.Make(path);
    const auto& parent = target.Get(folder);
    if (!parent) continue;
    above.Add(path, record.IsDir());  // not sooner: a forged line can name any number of folders
    const auto info = parent.Info(name);
    if (info.IsMissed()) continue;

    axo_file::Attrs attrs;
    bool is_known = !unknown.contains(record.attrs());
    try {
      if (is_known) attrs = convert(record.attrs());
    } catch (const axo_user::Fail&) {
      unknown.insert(record.attrs());
      is_known = false;
    }
    if (!is_known) {
      gaps.strangers.push_back(record.name());
      attrs = axo_file::Attrs(int(str::Int(record.attrs())) & 0777, owner.uid, owner.gid);
    }
    if (!owner.MayLend(attrs)) attrs.set_mode(attrs.mode() & ~06000);
    attrs.Set(parent.fd(), name);
  }
  gaps.unlisted = above.unlisted();
  for (const auto& path : gaps.unlisted) {
    const auto [folder, name] = axo_file::SplitPath(path);
    if (const auto& parent = target.Get(folder); parent && !name.empty() && parent.Info(name).IsDir())
      axo_file::Attrs(0755, owner.uid, owner.gid).Set(parent.fd(), name);
  }
  return gaps;
}

void Extractor::RemoveExclusions(const std::string& directory) const {
  for (const char* name : {"aquota.user", "aquota.group"}) axo_file::Remove(axo_file::ConcatPath(directory, name));
}

bool Extractor::IsExclusion(const std::string& name) const {
  return name == "/aquota.user" || name == "/aquota.group";
}

}  // namespace backup_extract
}  // namespace backup_engine
