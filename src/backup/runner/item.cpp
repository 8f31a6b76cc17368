#include <backup/engine/archiver.h>
#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/helper.h>
#include <backup/engine/listing_maker.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/runner/panel.h>
#include <backup/runner/runner.h>
#include <grp.h>
#include <libaxo/axofile_as.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <fstream>
#include <map>
#include <set>
#include <stdexcept>

namespace backup_runner {

namespace {

using namespace backup_engine;
using backup_system::Data;
using Listing = DataListing<Data>;

const axo_log::Module logger("backuprun", "core");
const axo_file::Attrs Closed(0700);

std::string ListingPath(const std::string& plan, const std::string& backup, const std::string& key) {
  return axo_file::ConcatPath(GetBackupTmpDir(), CheckName(plan) + "/" + CheckName(backup),
                              listing::FilenameFromId(CheckName(key)));
}

void SetState(Listing& listing, const char* state) {
  AXO_DEBUG(logger, "set_state '%s'", state);
  listing.data.set("state", state);
  listing.Save();
}

std::set<uid_t> Customers() {
  std::set<uid_t> customers;
  for (const auto& name : InternalCall("user").GetNodes("/doc/elem/name"))
    if (axo_user::Exists(name.Str())) customers.insert(axo_user::Uid(name.Str()));
  return customers;
}

// What no backup of the server's files needs, unless somebody names it: what the kernel and running programs show as
// files, or swap to; and the backups' own, wherever that lies by now. Each one would hold all earlier ones, and a
// restore would replace its own temporary folder.
StringSet Useless(const StringSet& wanted) {
  StringSet paths{filter::Literal(axo_file::RealPath(GetBackupTmpDir()))};
  for (const std::string folder : {"/dev", "/proc", "/run", "/sys"})
    if (!wanted.contains(folder)) paths.insert(folder);
  std::ifstream swaps("/proc/swaps");
  for (std::string line; std::getline(swaps, line);)
    if (line.starts_with('/')) paths.insert(filter::Literal(str::GetWord(line)));
  for (const Storage& storage : Storages()) {
    if (storage.get("type") != "local") continue;
    const std::string path = Settings::GetAbsolutePath(storage.settings()["path"]);
    for (const std::string& folder : {filter::Literal(path), filter::Literal(axo_file::RealPath(path))})
      if (std::ranges::none_of(wanted, [&](const auto& rule) { return (rule + "/").starts_with(folder + "/"); }))
        paths.insert(folder + "/" + backup_system::Backup::Prefix() + "20*-*-*_*-*-*");
  }
  return paths;
}

// Where a storage is an FTP account here, or two servers keep each other's backups, they lie in a customer's home: each
// night's archive would hold all earlier ones. The last rule is for those of the nightly backups.
const StringSet Backups{"backup_20*-*-*_*-*-*/*/*-*-[0-9]*.[lt][sg][tz]",
                        "backup_20*-*-*_*-*-*/files-[0-9]*.[lt][sg][tz]", "20*-*-*/[FI]20*-*-*.*.tgz*"};

// Lines for what a plan lets through, but for files and folders above its sizes, and what goes with its owner.
class Sized : public filter::FileProcessor {
 public:
  Sized(WriteListing& out, std::int64_t max_file, std::int64_t max_dir, const std::set<uid_t>& strangers,
        const StringSet& left_out, const std::string& home)
      : maker_(out), max_file_(max_file), max_dir_(max_dir), strangers_(strangers), left_out_(left_out), home_(home) {}

  bool operator()(const std::string& path, const axo_file::Info& info) const override {
    if (info.IsDir() && info.Owner() != 0 && GoesWithOwner(info)) return false;
    if (strangers_.contains(info.Owner())) {
      theirs.push_back(path);
      return false;
    }
    const std::int64_t limit = info.IsDir() ? max_dir_ : max_file_;
    if (info.IsLink() && !home_.empty()) LookBehind(path);
    if (limit <= 0 || info.Size() <= limit) return maker_(path, info);
    str::inpl::Append(info.IsDir() ? ignored_dirs : ignored_files,
                      (info.IsDir() ? "Dir: " : "File: ") + path + ". Size (KiB): " + str::Str(info.Size() / 1024),
                      "\n");
    return false;
  }

  mutable std::string ignored_dirs, ignored_files, moved;
  mutable StringList theirs;

 private:
  // Somebody has moved a folder to a larger disk, and linked to it: the archive has the link alone. What is another's
  // isn't missing, and perhaps he may not even know its name.
  void LookBehind(const std::string& link) const try {
    const axo_file::Info there(link, axo_file::IgnoreMissed);
    if (there.IsMissed() || !there.IsDir() || there.Owner() != axo_file::Info(home_).Owner() || moved.size() > 4000)
      return;
    if (const std::string path = axo_file::RealPath(link); !(path + "/").starts_with(home_))
      str::inpl::Append(moved, link + ": all that lies in " + path, "\n");
  } catch (const axo_file::Fail&) {  // it leads to itself
  }

  // A link or a mount can show a customer's home under a second name. A restore would bring old files over his.
  bool GoesWithOwner(const axo_file::Info& folder) const {
    const auto [known, is_new] = homes_.try_emplace(folder.Owner(), "", axo_file::IgnoreMissed);
    if (const std::string owner = is_new ? axo_user::NameByUid(folder.Owner()) : ""; !owner.empty()) {
      const std::string home = axo_user::GetHome(owner);
      if (left_out_.contains(filter::Literal(home)))
        known->second = axo_file::Info(home, axo_file::NoFollow | axo_file::IgnoreMissed);
    }
    return known->second.IsSame(folder);
  }

  ListingMaker maker_;
  std::int64_t max_file_, max_dir_;
  const std::set<uid_t>& strangers_;  // whose files are passed over
  const StringSet& left_out_;
  const std::string& home_;
  mutable std::map<uid_t, axo_file::Info> homes_;
};

class ItemRun {
 public:
  ItemRun(const Run& run, const std::string& path)
      : run_(run), plan_(CheckName(run["plan"])), path_(path), listing_(path) {}

  void Do() {
    SetState(listing_, "preparing");
    for (Data& part : listing_.data.parts())
      if (!part.get("prepfunc").empty()) Prepare(part);
    SetState(listing_, "filefilter");
    StringList unread;
    const std::string passed = ListFiles(unread);
    SetState(listing_, "typefilter");
    Singleton<backup_type::Types>::Instance()
        .Create(listing_.data.get("backuptype"))
        ->Filter(listing_, plan_.id(), listing_.data.get("parent"), unread);
    SetState(listing_, "archiving");
    if (const ResHandle now = disk_ ? WithoutLinks() : disk_) disk_ = now;  // with disks that came at the first look
    Archiver(plan_.get("archiver")).Archive(listing_, disk_);
    if (!passed.empty()) {
      const auto& warnings = listing_.data.warnings();
      const auto said = warnings.find("tar_ignored");
      listing_.data.AddWarning("tar_ignored", said == warnings.end() ? passed : passed + "\n" + said->second);
    }
    for (const auto& folder : prepared_) axo_file::Remove(folder);
    SetState(listing_, "storing");
    Store();
    SetState(listing_, "done");
  }

 private:
  void Prepare(Data& part);
  std::string ListFiles(StringList& unread);
  void Store();
  std::int64_t Limit(const char* name) const { return str::Int64(plan_.get(name)) << 20; }

  const Run& run_;
  const Plan plan_;
  const std::string path_;
  Listing listing_;
  StringList prepared_;
  ResHandle disk_;  // as root reads the server's files, which lie among customers' folders
};

void ItemRun::Prepare(Data& part) {
  const std::string key = run_["plan"] + ":" + run_["backup"] + ":" + run_["listkey"];
  // The module's own folder, from the beginning: what is given up is removed there, never where the data lies.
  const std::string folder = Settings::GetAbsolutePath(
      axo_file::ConcatPath(GetBackupTmpDir(), key + (prepared_.empty() ? "" : "." + str::Str(long(prepared_.size())))));
  new axo_job::CreateDir(folder, &Closed);
  prepared_.push_back(folder);
  part.set("basepath", folder);
  part.set("rootarchiver", "on");  // nobody else can enter there
  listing_.Save();

  StringMap params{{"sok", "ok"}};
  helper::FillCallbackParams(part.Xml(), params);
  params.erase("elid");  // with one, some modules take it for a customer's download
  params["backupkey"] = key;
  params["backuptmpdir"] = folder;
  const auto reply = InternalCall(part.get("prepfunc"), params);
  if (reply.GetNode("/doc/path")) return;
  if (const auto data = reply.GetNode("/doc/data")) {
    if (part.Xml().GetNode("/elem/data")) throw EBackup("data_here_and_there", part.Id());
    part.Xml().GetRoot().AppendChild(data);
    part.set("basepath", "");
    return;
  }
  if (WaitForModule(path_, "preparing") == "fail") throw std::runtime_error(Listing(path_).data.get("error"));
}

std::string ItemRun::ListFiles(StringList& unread) {
  listing_.data.set("walked", str::Str(long(time(nullptr))));
  WriteListing lines;
  std::string passed, ignored_files, ignored_dirs;
  std::set<uid_t> strangers;
  if (listing_.data.typeonly() == "files" && !run_.build.machines) {
    disk_ = WithoutLinks();
    if (!disk_) strangers = Customers();
  }
  const std::string owner = OwnerOf(listing_.data);
  const auto [above, name] = axo_file::SplitPath(axo_user::Exists(owner) ? axo_user::GetHome(owner) : "");
  const std::string home = name.empty() ? name : axo_file::ConcatPath(axo_file::RealPath(above), name) + "/";
  for (const Data& part : listing_.data.parts()) {
    const std::string base = helper::NoBackSlashed(part.get("basepath"));
    if (base.empty()) continue;
    const bool is_prepared = !part.get("prepfunc").empty();
    if (!axo_file::Exists(base)) {
      // A customer may remove what is his; a disk that isn't there looks different.
      if (run_.build.machines || !axo_file::Exists(axo_file::SplitPath(base).first))
        throw EBackup("path_is_missed", base);
      str::inpl::Append(passed, base + ": there is no such file or folder", "\n");
      continue;
    }
    std::list<filter::Filter> rules;
    if (is_prepared) rules.push_back({filter::Literal(base), true});
    const auto add = [&](const StringSet& paths, bool include) {
      for (const auto& path : paths)
        if (!path.starts_with('/') || path == filter::Literal(base) ||
            path.starts_with(helper::BackSlashed(filter::Literal(base))))
          rules.push_back({path, include});
    };
    if (!is_prepared) {
      add(listing_.data.GetIncludePathList(), true);
      add(listing_.data.GetExcludePathList(), false);
      add(Useless(listing_.data.GetIncludePathList()), false);
      if (listing_.data.typeonly() != "files") add(Backups, false);
    }
    const Sized sized(lines, is_prepared ? 0 : Limit("max_file_size"), is_prepared ? 0 : Limit("max_dir_size"),
                      strangers, listing_.data.GetExcludePathList(), home);
    const auto pass = [&](const std::string& path, const std::string& reason) {
      str::inpl::Append(passed, path + ": " + reason, "\n");
      unread.push_back(path);
    };
    {
      // As who packs it: a customer can have put a link to his neighbour's folder in the way, and takes the names out
      // of what runs as him.
      const std::string reader = GuessUsername(part), user = axo_user::Exists(reader) ? reader : "root";
      const gid_t group = axo_user::Gid(user);
      const auto groups = axo_user::Groups(user, group);
      if (setgroups(groups.size(), groups.data())) throw axo_err::System("setgroups", errno);
      const axo_file::FilesAs as(axo_user::Uid(user), group);
      if (axo_file::Exists(base))
        filter::DoFilter(base, rules, sized, pass);
      else
        pass(base, "its owner can't get there");
    }
    for (const auto& path : sized.theirs)
      pass(path, "a customer's, whose links this server can't keep from leading elsewhere");
    str::inpl::Append(passed, sized.moved, "\n");
    // The server's lie below "/", which is always there: nobody would hear of a path that he has misspelt.
    if (listing_.data.typeonly() == "files")
      for (const auto& rule : listing_.data.GetIncludePathList())
        if (rule.starts_with('/') && filter::Here(rule).empty())
          str::inpl::Append(passed, rule + ": there is no such file or folder", "\n");
    str::inpl::Append(ignored_files, sized.ignored_files, "\n");
    str::inpl::Append(ignored_dirs, sized.ignored_dirs, "\n");
  }
  listing_.set_listing(lines);
  if (!ignored_dirs.empty()) listing_.data.AddWarning("size_ignored_dirs", ignored_dirs);
  if (!ignored_files.empty()) listing_.data.AddWarning("size_ignored_files", ignored_files);
  return passed;
}

void ItemRun::Store() {
  Data& data = listing_.data;
  const std::string folder = helper::BackSlashed(data.ConstructDestinationDir());
  const std::string archive = data.get("archive"), local = axo_file::ConcatPath(GetBackupTmpDir(), archive);
  if (!archive.empty()) data.set("archive", folder + archive);

  // As it is read there, should this server be lost. Its name is the archive's.
  const std::string copy =
      axo_file::ConcatPath(GetBackupTmpDir(), listing::FilenameFromId(data.ConstructDestinationName()));
  const std::string state = data.get("state");
  data.set("state", "done");
  new axo_job::RemoveFile(copy);
  listing_.Save(copy);
  data.set("state", state);

  std::string errors;
  const auto reachable = str::Split<StringSet>(run_["storage"], ",");
  for (const Storage& storage : Storages(plan_.get("storage"))) {
    try {
      if (!reachable.empty() && !reachable.contains(storage.id())) throw EBackup("no_storage_available");
      const auto store = [&] {
        if (!archive.empty()) storage.Upload(local, folder);
        storage.Upload(copy, folder);
      };
      try {
        store();
      } catch (const EBackup&) {  // it has no room
        throw;
      } catch (const axo_err::Error& e) {  // a connection may have broken off
        if (!storage.IsAvailable()) throw;
        AXO_LOG(logger, WARNING, "Storage %s is tried again: %s", storage.id().c_str(), e.what());
        store();
      }
      data.AddStorage(storage.id());
    } catch (const axo_err::Error& e) {
      str::inpl::Append(errors, "Storage '" + storage.get("name") + "': '" + Words(e) + "'", "\n");
    }
  }
  if (!archive.empty()) axo_file::Remove(local);
  axo_file::Remove(copy);
  if (data.get("storages").empty()) throw EBackup("storage_put", errors);
  if (!errors.empty()) data.AddWarning("storage_put", errors);
}

}  // namespace

void BackupOne(const Run& run) {
  const std::string path =
      run["listings"].empty()
          ? ListingPath(run["plan"], run["backup"], run["listkey"])
          : axo_file::ConcatPath(run["listings"], listing::FilenameFromId(CheckName(run["listkey"])));
  if (!axo_file::Exists(path)) throw axo_err::Missed("listing", run["listkey"]);
  ItemRun(run, path).Do();
}

void SetPrepared(const Run& run, bool good) {
  // A plan's id may hold colons itself.
  std::string plan = run["backupkey"];
  const std::string key = str::RGetWord(plan, ':'), backup = str::RGetWord(plan, ':');
  const std::string path = ListingPath(plan, backup, key);
  if (!axo_file::Exists(path)) throw axo_err::Missed("listing", run["backupkey"]);
  Listing listing(path);
  if (!good) listing.data.set("error", "Error while preparing data");
  SetState(listing, good ? "prepared" : "fail");
}

}  // namespace backup_runner
