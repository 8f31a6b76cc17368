/*
 * Measures what a user's disk space is spent on and remembers the answer in a file per user below
 * var/disk_stat. GetStatDisk takes the entries from a snapshot that is young enough; otherwise
 * GetStat adds up the databases, walks the folders and works out the free rest of the quota, and
 * PushData stores the result. The events in the second half remove a snapshot when its account is
 * edited or deleted. Both halves must build the file's path alike, from the snapshot folder and
 * the account's name.
 */
#include <core/system/disk_stat.h>
#include <fts.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <tvoapi/action.h>
#include <tvocommonbase/act_as.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <memory>

namespace disk_stat {
namespace {

constexpr char Snapshots[] = "var/disk_stat";
constexpr long Lifetime = 900;  // seconds

// In whole blocks, as the file would need them.
std::int64_t Size(const struct stat& info) {
  const std::int64_t block = info.st_blksize;
  // Rounds up to the next block: with blocks of 4096 bytes, a file of 5000 takes two and counts as
  // 8 KiB.
  return block / 1024 * ((info.st_size + block - 1) / block);
}

}  // namespace

void StatDisk::GetStatDisk(Usage& usage, tvo_api::Session& ses) {
  const std::string path = axo_file::ConcatPath(Snapshots, ses.auth.name());
  const long taken = str::Int(str::CGetWord(axo_file::ReadE(path), std::string("#\n")));
  // The map must come in empty. Anything left in it would pass for a snapshot below, and nothing
  // would be measured.
  if (time(nullptr) - taken < Lifetime) GetData(usage, path);
  if (!usage.empty()) return;
  GetStat(usage, ses);
  axo_file::MkDir(Snapshots);
  PushData(usage, path);
}

void StatDisk::GetStat(Usage& usage, tvo_api::Session& ses) {
  usage.clear();
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  user->Assert(ses.auth.ext("id"));

  // The sizes may have fractions, which are cut off only after adding up: 0.6 and 0.6 make 1, not
  // 0.
  double databases = 0;
  for (const auto& size : tvo_api::InternalCall(ses, "db").GetNodes("/doc/elem/size"))
    databases += str::Double(size.Str());
  usage["db"] = static_cast<std::int64_t>(databases);

  // From the name in the result to the folder in the user's home; the two differ for logs and web
  // files.
  const std::map<std::string, std::string> folders = {
      {"tmp", "tmp"}, {"email", "email"}, {"log", "logs"}, {"web", "www"}};
  {
    // The home is read before the change of account, and the end of the block changes back before
    // the quota is looked up.
    const std::string home = user->Home;
    const tvo_user::ActAs owner(tvo_user::Account(user->Name));  // any of them may be his link to somebody else's
    // KiB become MiB and are rounded down, so a folder of 1023 KiB shows as 0.
    for (const auto& [name, folder] : folders) usage[name] = GetFolderSize(axo_file::ConcatPath(home, folder)) / 1024;
  }

  const std::int64_t limit = str::Int64(tvo_limit::GetLimit(user, "quota"));
  const std::int64_t used = str::Int64(tvo_limit::GetUsed(user, "quota"));
  // Who is over his quota has nothing free, not a negative size: a limit of 500 with 620 used
  // gives 0. So does a limit of 0.
  usage["free"] = std::max<std::int64_t>(limit - used, 0);
}

void StatDisk::PushData(const Usage& usage, const std::string& path) {
  // GetStatDisk and GetData both cut at "#" and the line break, and GetData expects a tab between
  // name and size. A change of the format has to be made in all three.
  std::string text = str::Str(static_cast<long>(time(nullptr))) + "#\n";
  for (const auto& [name, size] : usage) text += name + "\t" + str::Str(static_cast<long>(size)) + "\n";
  axo_file::Replace(path, text);
}

void StatDisk::GetData(Usage& usage, const std::string& path) {
  std::string text = axo_file::ReadE(path);
  str::GetWord(text, std::string("#\n"));
  for (const auto& line : str::Split<StringVector>(text, "\n"))
    usage.emplace(str::CGetWord(line, '\t'), str::Int64(str::CRGetWord(line, '\t')));
}

std::int64_t StatDisk::GetFolderSize(const std::string& path) {
  // A file there, or a link to one, is no folder. The walk is not recursive: users may nest folders as deep as they
  // like.
  struct stat top {};
  // stat follows a link, so a link to a folder passes here.
  if (stat(path.c_str(), &top) != 0 || !S_ISDIR(top.st_mode)) return 0;
  // FTS_COMFOLLOW follows the starting path if it is a link, FTS_PHYSICAL none of those inside.
  // FTS_NOCHDIR leaves the working directory of the process alone, on which relative paths such as
  // that of the snapshots depend.
  char* const start[] = {const_cast<char*>(path.c_str()), nullptr};
  const std::unique_ptr<FTS, int (*)(FTS*)> walk(fts_open(start, FTS_PHYSICAL | FTS_COMFOLLOW | FTS_NOCHDIR, nullptr),
                                                 fts_close);
  std::int64_t size = 0;
  // If the walk can't be opened, the loop ends at once and the size is 0.
  while (const FTSENT* entry = walk ? fts_read(walk.get()) : nullptr) {
    // A folder is met twice, on the way in and on the way out; only the first, FTS_D, counts.
    // Links and special files are of other kinds and add nothing.
    if (entry->fts_info == FTS_D || entry->fts_info == FTS_F) size += Size(*entry->fts_statp);
    if (entry->fts_info == FTS_DNR) size -= Size(*entry->fts_statp);  // it was counted on the way in
  }
  return size;
}

std::int64_t StatDisk::GetRealFileSize(const std::string& path) {
  struct stat info {};
  // lstat measures a link itself, not what it leads to.
  return lstat(path.c_str(), &info) == 0 ? Size(info) : 0;
}

std::int64_t StatDisk::GetDiskFreeSize(const std::string& path) {
  struct statfs info {};
  return statfs(path.c_str(), &info) == 0 ? info.f_bsize / 1024 * static_cast<std::int64_t>(info.f_bfree) : 0;
}

std::int64_t StatDisk::GetDiskSize(const std::string& path) {
  struct statfs info {};
  return statfs(path.c_str(), &info) == 0 ? info.f_bsize / 1024 * static_cast<std::int64_t>(info.f_blocks) : 0;
}

}  // namespace disk_stat

namespace tvopriv_disk_stat {
namespace {

axo_log::Module logger("stat", "panvera");

using tvo_api::Session;

// Only a user's name makes a path here: a request may hold anything.
void Forget(const Session& ses) {
  const std::string name = ses.Param("elid");
  if (name.empty() || name.find('/') != std::string::npos || name[0] == '.') return;
  // A name that isn't among the users leaves the folder untouched.
  if (!tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(name)) return;
  axo_file::RemoveFile(axo_file::ConcatPath(disk_stat::Snapshots, name));
}

struct EventUserEdit : tvo_api::Event {
  EventUserEdit() : Event("user.edit", "disk_cache", After, "") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // The event also comes when the form is merely opened, and then the snapshot is still good.
    if (ses.IsSubmitted()) Forget(ses);
  }
};

struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.delete.one", "disk_cache.delete", After, "") {}
  // This has to happen ahead of the deletion, because Forget accepts only names that are still
  // among the users.
  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    Forget(ses);
  }
};

TVO_MODULE(user_disk_stat, "") {
  new EventUserEdit;
  new EventUserDelete;
}

}  // namespace
}  // namespace tvopriv_disk_stat
