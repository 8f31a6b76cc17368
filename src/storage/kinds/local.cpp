#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <storage/beside.h>
#include <storage/crypt.h>
#include <storage/kinds/local.h>
#include <storage/names.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <stdexcept>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// Pieces of archives are never changed, so that both places can have the same file. Side files are: each has its own.
bool IsArchive(const std::string& name) {
  const std::string file = axo_file::Name(name);
  return !str::EndsWith(file, ".info") && file.find_first_of("FIC") == 0;
}

/// And nothing else: the storage's disk may refuse the rest.
void CopyContent(const std::string& from, const std::string& to) {
  namespace raw = axo_file::raw;
  const raw::Descriptor source(open(from.c_str(), O_RDONLY | O_CLOEXEC));
  if (!source) throw raw::Failed("open", from);
  raw::Descriptor target(open(to.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
  if (!target) throw raw::Failed("open", to);
  if (raw::CopyContent(source.get(), target.get()) != raw::CopyResult::Done || !target.Close())
    throw raw::Failed("write", to);
}

/// Whether more than backups lies on the storage's disk. Then others can have filled it, and would fill it again: no
/// backup is given up for that.
bool IsShared(const std::string& root, const std::string& local) {
  const auto disk = [](const std::string& path) {
    struct stat place {};
    return stat(path.c_str(), &place) == 0 ? place.st_dev : 0;
  };
  const dev_t ours = disk(root);
  if (disk(local) == ours) return true;
  for (axo_file::Dir users(root); users.Read();)
    if (axo_user::Exists(users.name()) && disk(axo_user::GetHome(users.name())) == ours) return true;
  return false;
}

}  // namespace

bool HasRoom(const std::string& folder, const std::string& file) {
  struct statfs system;
  if (statfs(folder.c_str(), &system) != 0) {
    AXO_LOG(logger, WARNING, "Cant apply limit 95 pct");
    return true;
  }
  const auto available = static_cast<std::uint64_t>(system.f_bsize) * system.f_bavail >> 20;
  const auto limit = static_cast<std::uint64_t>(static_cast<double>(available) * 0.95);
  const auto size = static_cast<std::uint64_t>(axo_file::Info(file).Size()) >> 20;
  AXO_DEBUG(logger, "Available limit with restriction 95 pct '%lu' mib", limit);
  AXO_DEBUG(logger, "File size '%lu' mib", size);
  return size <= limit;
}

LocalStorage::LocalStorage(const BackupToken& token)
    : Storage(token), root_(token.GetParam("path")), copies_(token.GetParam("copy") == "yes") {}

bool LocalStorage::Put(const std::string& name, const std::string& local) {
  const std::string stored = axo_file::ConcatPath(root_, name);
  AXO_LOG(logger, INFO, "File DST - %s", stored.c_str());
  const bool plain = SkipEncrypt(name);
  const bool same = axo_file::Info(local).IsSame(axo_file::Info(stored, axo_file::IgnoreMissed));
  // What the disk has left belongs to the rest of the server: its databases and its mail.
  if (!same && IsArchive(name) && axo_file::IsFull(axo_file::SplitPath(stored).first) && IsShared(root_, local))
    throw std::runtime_error("There is no room left for backups on this server");
  // A second name needs no room.
  const bool linked = same || (!copies_ && plain && IsArchive(name) && link(local.c_str(), stored.c_str()) == 0);
  if (!linked) {
    if (!HasRoom(axo_file::SplitPath(stored).first, local)) return false;
    MakeBeside(stored, [&](const std::string& fresh) {
      if (plain)
        CopyContent(local, fresh);
      else
        Cipher(Cipher::Encrypt, password_, local, fresh).Finish();
    });
  }
  const std::string user = GetUserName(axo_file::Name(name));
  // Many network disks give no file away, not even to root. It is his for his quota alone.
  if (chown(stored.c_str(), axo_user::Exists(user) ? axo_user::Uid(user) : 0, 0) != 0)
    AXO_DEBUG(logger, "'%s' has no owner: %d", stored.c_str(), errno);
  axo_file::Attrs(0440).Set(stored);
  return true;
}

void LocalStorage::Get(const std::string& name, const std::string& local) {
  const std::string stored = axo_file::ConcatPath(root_, name);
  AXO_LOG(logger, INFO, "File SRC - %s", stored.c_str());
  if (SkipEncrypt(name) && IsArchive(name)) return Link(stored, local);
  MakeBeside(local, [&](const std::string& fresh) {
    const axo_file::Attrs ours(0600, 0, 0);
    if (SkipEncrypt(name))
      axo_file::CopyFile(stored, fresh, &ours);
    else
      Cipher(Cipher::Decrypt, password_, stored, fresh).Finish();
  });
}

void LocalStorage::List(StringList& list, const std::string& dir) {
  const std::string path = axo_file::ConcatPath(root_, dir);
  const axo_file::Info info(path);
  if (info.IsFile()) list.push_back(axo_file::Name(path));
  if (!info.IsDir()) return;
  for (axo_file::Dir entries(path); entries.Read();)
    if (IsSafeName(entries.name())) list.push_back(entries.name());
}

void LocalStorage::Delete(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s filename '%s'", __func__, name.c_str());
  axo_file::RemoveFile(axo_file::ConcatPath(root_, name));
}

void LocalStorage::RealMkDir(const std::string& path) {
  // The files are their user's, but only root gets to them: else he could change what is restored.
  const axo_file::Attrs attrs(0750);
  axo_file::MkDir(path, &attrs);
}

void LocalStorage::RmDir(const std::string& path) {
  const auto parent = FolderAbove(path);
  if (!parent) return;
  axo_file::Remove(axo_file::ConcatPath(root_, path));
  rmdir(axo_file::ConcatPath(root_, *parent).c_str());  // stays when anything is in it
}

void LocalStorage::Clear() {
  const std::string root = GetValidPath(root_);
  if (root.empty()) return;
  made_dirs_.clear();
  axo_file::Remove(root);
}

}  // namespace backup2
