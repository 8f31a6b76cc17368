#include "links.h"

#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>
#include <limits.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

#include <algorithm>

#include "copier.h"

namespace datapass {
namespace {

using axo_file::raw::Descriptor;

constexpr size_t MostNamed = 20;

/// What Dovecot does with a box's mail. No page shows it: the old owner could have each letter sent to him for ever,
/// also of boxes that are made later. The panel writes that of its rules anew.
constexpr const char* SortingScripts[] = {".dovecot.sieve", ".dovecot.svbin"};

void Must(bool done, const std::string& path) {
  if (!done) throw CopyFailure{path, errno};
}

/// Whether "..", once the path has gone down, leads up again. Where that ends changes with the folders on the way, and
/// these can be changed later.
bool TurnsBack(std::string target) {
  bool is_down = false;
  while (!target.empty()) {
    const std::string name = str::GetWord(target, '/');
    if (name == ".." && is_down) return true;
    is_down |= !name.empty() && name != "." && name != "..";
  }
  return false;
}

/// What the kernel finds when it follows that path without ever leaving the folder: 0, or an error.
int Follow(int folder, const std::string& path) {
  open_how how{};
  how.flags = O_PATH | O_CLOEXEC;
  how.resolve = RESOLVE_BENEATH;
  // Any rename on the system at that moment makes it unsure of a "..".
  for (int round = 0; round < 10000; ++round) {
    const Descriptor found(static_cast<int>(syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how)));
    if (found) return 0;
    if (errno != EAGAIN && errno != EINTR) return errno;
  }
  return EAGAIN;
}

}  // namespace

/// A folder that no link below it may leave.
struct Links::Root {
  int folder;
  std::string below;  // its path in what is handed over: empty, or with "/" at its end
  bool apart;         // each folder in it is such a root, and none has a link beside it
};

std::string Links::Left() const {
  StringVector sorted = left_;
  std::ranges::sort(sorted);
  std::string names = str::Join(sorted, ", ");
  if (number_left_ > left_.size()) names += ", ...";
  std::ranges::replace_if(
      names, [](unsigned char letter) { return letter < ' ' || letter == 127; }, '?');
  return names;
}

std::string Links::Relative(const std::string& target, const Root& root, const std::string& inner) const {
  if (!target.starts_with('/')) return target;
  for (const std::string& place : places_) {
    const std::string start = place + "/" + root.below;
    if (!(target + "/").starts_with(start)) continue;
    std::string result;
    for (auto levels = std::ranges::count(inner, '/'); levels > 0; --levels) result += "../";
    result += target.size() > start.size() ? target.substr(start.size()) : "";
    return result.empty() ? "." : result;
  }
  return target;
}

/// False when it has to stay behind.
bool Links::SettleLink(int folder, const Root& root, const std::string& inner, const char* name,
                       const std::string& path) {
  char text[PATH_MAX + 1];
  const ssize_t size = readlinkat(folder, name, text, PATH_MAX);
  Must(size >= 0, path);
  const std::string old(text, size), target = Relative(old, root, inner);
  if (TurnsBack(target)) return false;
  if (target != old) {
    struct stat status;
    Must(!fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW), path);
    const timespec times[] = {status.st_atim, status.st_mtim};
    Must(!unlinkat(folder, name, 0) && !symlinkat(target.c_str(), folder, name) &&
             !fchownat(folder, name, status.st_uid, status.st_gid, AT_SYMLINK_NOFOLLOW) &&
             !utimensat(folder, name, times, AT_SYMLINK_NOFOLLOW),
         path);
  }
  const int error = Follow(root.folder, inner + name);
  if (error == EAGAIN) throw CopyFailure{path, error};
  return !error || error == ENOENT || error == ENOTDIR;  // what is missing within may come yet
}

void Links::SettleFolder(int folder, const Root& root, const std::string& inner, const std::string& path) {
  StringVector links, folders;
  {
    axo_file::raw::Entries entries(folder);
    Must(bool(entries), path);
    while (const char* name = entries.Next()) {
      struct stat status;
      Must(!fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW), path);
      if (S_ISLNK(status.st_mode)) links.push_back(name);
      if (S_ISDIR(status.st_mode)) folders.push_back(name);
    }
    Must(errno == 0, path);
  }

  struct stat before;
  Must(!fstat(folder, &before), path);
  for (const std::string& name : links) {
    const std::string full = path + "/" + name;
    if (!root.apart && SettleLink(folder, root, inner, name.c_str(), full)) continue;
    Must(!unlinkat(folder, name.c_str(), 0), full);
    if (++number_left_ <= MostNamed) left_.push_back(full);
  }
  const timespec times[] = {before.st_atim, before.st_mtim};
  if (!links.empty()) Must(!futimens(folder, times), path);

  for (const std::string& name : folders) {
    const std::string full = path + "/" + name;
    const Descriptor next(openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    Must(bool(next), full);
    if (!root.apart) {
      SettleFolder(next.get(), root, inner + name + "/", full);
      continue;
    }
    for (const char* script : SortingScripts) Must(axo_file::raw::Remove(next.get(), script, true), full);
    SettleFolder(next.get(), {next.get(), name + "/", false}, "", full);
  }
}

void Links::Settle(int folder, const std::string& path, bool apart) {
  SettleFolder(folder, {folder, "", apart}, "", path);
}

}  // namespace datapass
