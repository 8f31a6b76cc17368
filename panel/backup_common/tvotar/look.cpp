#include "look.h"

#include <backup_common/kit/encode.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <grp.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostream.h>
#include <libaxo/axouser.h>
#include <storage/patience.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <cinttypes>
#include <climits>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <functional>
#include <iostream>
#include <optional>
#include <set>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "draft.h"
#include "listing.h"
#include "pipe.h"

namespace tvotar {
namespace {

using axo_file::raw::Descriptor;

const std::string& NameOf(uid_t uid) {
  static std::map<uid_t, std::string> names;
  auto [name, is_new] = names.try_emplace(uid);
  if (is_new && (name->second = axo_user::NameByUid(uid)).empty()) name->second = std::to_string(uid);
  return name->second;
}

const std::string& NameOfGroup(gid_t gid) {
  static std::map<gid_t, std::string> names;
  auto [name, is_new] = names.try_emplace(gid);
  if (is_new && (name->second = axo_user::GroupByGid(gid)).empty()) name->second = std::to_string(gid);
  return name->second;
}

/// False with errno when nothing is there. Sockets and devices are "Other".
bool Stat(int folder, const char* name, Entry& entry, struct stat& status) {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  if (fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW)) return false;
  entry.type = S_ISREG(status.st_mode)    ? Entry::File
               : S_ISDIR(status.st_mode)  ? Entry::Folder
               : S_ISLNK(status.st_mode)  ? Entry::Link
               : S_ISFIFO(status.st_mode) ? Entry::Pipe
                                          : Entry::Other;
  if (entry.type == Entry::Link) {
    char target[PATH_MAX];
    const ssize_t size = readlinkat(folder, name, target, sizeof target);
    if (size < 0) return false;
    entry.target.assign(target, size);
  }
  entry.owner = NameOf(status.st_uid);
  entry.group = NameOfGroup(status.st_gid);
  entry.mode = status.st_mode;
  entry.time = status.st_mtime;
  entry.size = status.st_size;
  entry.changed = status.st_ctim;
  // A second change in the same tick of the kernel's clock would leave the same time: such a file is packed again.
  const bool is_past = std::tie(entry.changed.tv_sec, entry.changed.tv_nsec) < std::tie(now.tv_sec, now.tv_nsec);
  if (!is_past) entry.changed = {};
  return true;
}

class Counter {
 public:
  void Add(const struct stat& status) {
    if (!S_ISREG(status.st_mode)) return;
    const bool is_first = status.st_nlink < 2 || seen_.emplace(status.st_dev, status.st_ino).second;
    (is_first ? sizes_.real : sizes_.further) += status.st_blocks * 512;
  }
  void Miss() { ++sizes_.gone; }
  void Tell(WideOutput& out) const { out.Write(sizes_.Line() + '\n'); }
  /// Millions of files that haven't changed would pass for a process that is stuck.
  void TellSometimes(WideOutput& out) {
    const time_t now = time(nullptr);
    if (now < told_ + 30) return;
    Tell(out);
    out.Flush();
    told_ = now;
  }

 private:
  time_t told_ = time(nullptr);
  Sizes sizes_;
  std::set<std::pair<dev_t, ino_t>> seen_;
};

/// Whether the name to which a file's line refers, if it does, is still the same file's. Where a folder has got another
/// name, the files in it are what they were.
bool HasFirst(int root, const DraftLines& lines, const struct stat& status) {
  struct stat first;
  return lines.mark() != Draft::Linked ||
         (!fstatat(root, backup2::DecodeFileName(lines.first()).c_str(), &first, AT_SYMLINK_NOFOLLOW) &&
          first.st_dev == status.st_dev && first.st_ino == status.st_ino);
}

class Walker {
 public:
  Walker(int root, const Tree& tree, const StringVector& excluded, const Draft* known, WideOutput& out)
      : root_(root), entries_(tree.entries), excluded_(excluded), out_(out) {
    if (known) known_.emplace(*known);
    has_known_ = known_ && known_->Next();
  }

  /// `path` is empty or ends with a slash. Unless the folder is packed whole, only what leads to entries counts.
  void Folder(int folder, const std::string& path, bool whole) {
    // Encoded, and with the tab that follows in a line: so they sort like lines.
    const StringVector names = whole ? Names(folder, path) : Steps(path);
    // "a-b" stands between "a" and what lies in "a", so folders wait for their turn.
    StringVector waiting;
    for (const std::string& name : names) {
      while (!waiting.empty() && waiting.back() < name) Enter(folder, path, waiting, whole);
      const std::string plain = backup2::DecodeFileName(name.substr(0, name.size() - 1));
      if (See(folder, path, plain, whole)) waiting.push_back(name.substr(0, name.size() - 1) + '/');
    }
    while (!waiting.empty()) Enter(folder, path, waiting, whole);
  }

  bool found() const { return found_; }
  const Counter& counter() const { return counter_; }

 private:
  static StringVector Sorted(StringVector names) {
    for (std::string& name : names) name = backup2::EncodeFileName(name) + '\t';
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
  }

  StringVector Names(int folder, const std::string& path) const {
    StringVector names;
    axo_file::raw::Entries entries(folder);
    while (const char* name = entries ? entries.Next() : nullptr) names.emplace_back(name);
    if (errno) std::cerr << "tvotar: " << path << ": " << std::strerror(errno) << '\n';
    return Sorted(std::move(names));
  }

  StringVector Steps(const std::string& path) const {
    StringVector names;
    for (const std::string& entry : entries_)
      if (entry.starts_with(path))
        names.push_back(entry.substr(path.size(), entry.find('/', path.size()) - path.size()));
    return Sorted(std::move(names));
  }

  bool IsEntry(const std::string& path) const {
    return std::find(entries_.begin(), entries_.end(), path) != entries_.end();
  }

  /// Tells of a path; true when there may be more below it.
  bool See(int folder, const std::string& path, const std::string& name, bool whole) {
    entry_.path = path + name;
    const bool asked = !whole && IsEntry(entry_.path);
    struct stat status;
    if (!Stat(folder, name.c_str(), entry_, status)) {
      // Files go at any time. But what a damaged disk has lost would be missing without a word.
      if (const int error = errno; !whole || error != ENOENT)
        std::cerr << "tvotar: " << backup2::EncodeFileName(entry_.path) << ": " << std::strerror(error) << '\n';
      else
        counter_.Miss();
      return false;
    }
    if (asked) found_ = true;
    // A home may lie elsewhere, and its name here be a link. Root follows none: what he packs can be a stranger's.
    if (asked && entry_.type == Entry::Link && geteuid() != 0) return true;
    const auto excludes = [this](const std::string& pattern) {
      return fnmatch(pattern.c_str(), entry_.path.c_str(), 0) == 0;
    };
    if (entry_.type == Entry::Other || std::any_of(excluded_.begin(), excluded_.end(), excludes)) return false;
    if (const std::string line = Line(entry_); !IsKnown(line, status)) {
      counter_.Add(status);
      out_.Write(line + '\n');
    }
    // tar can't reach anything below a longer path.
    return entry_.type == Entry::Folder && entry_.path.size() < PATH_MAX;
  }

  /// Both have the same order.
  bool IsKnown(const std::string& line, const struct stat& status) {
    if (known_) counter_.TellSometimes(out_);
    while (has_known_ && known_->line() < line) has_known_ = known_->Next();
    if (!has_known_ || !known_->line().starts_with(line + '\t')) return false;
    // A folder may only have been away for a moment, as when an update is taken back.
    if (known_->mark() == Draft::Lost) return faccessat(root_, entry_.path.c_str(), R_OK, AT_SYMLINK_NOFOLLOW) != 0;
    return HasFirst(root_, *known_, status);
  }

  void Enter(int folder, const std::string& path, StringVector& waiting, bool whole) {
    const std::string name = backup2::DecodeFileName(waiting.back());
    waiting.pop_back();
    const bool asked = !whole && IsEntry(path + name.substr(0, name.size() - 1));
    const Descriptor inside(openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (inside) return Folder(inside.get(), path + name, whole || asked);
    if (!whole) throw std::runtime_error(path + name + ": " + std::strerror(errno));
    if (errno != EACCES) counter_.Miss();
  }

  const int root_;
  const StringVector& entries_;
  const StringVector& excluded_;
  WideOutput& out_;
  std::optional<DraftLines> known_;
  bool has_known_;
  Entry entry_;
  Counter counter_;
  bool found_ = false;
};

/// Forks instead of starting a program: the user can't look into this process, nor change what it tells.
Look AsUser(const Tree& tree, std::set<int> kept, const std::function<void(int root, WideOutput&)>& work) {
  std::optional<std::tuple<uid_t, gid_t, std::vector<gid_t>>> user;
  if (!tree.user.empty()) {
    const gid_t gid = axo_user::Gid(tree.user);
    user = {axo_user::Uid(tree.user), gid, axo_user::Groups(tree.user, gid)};
  }
  axo_proc::Pipe pipe = WidePipe();
  const ResHandle out = pipe.move_write_side();
  const pid_t pid = fork();
  if (pid < 0) throw axo_err::System("fork", errno);
  if (pid) {
    const ResHandle lines = pipe.move_read_side();
    return {axo_proc::Execute::Adopt(pid, lines), std::make_unique<WideInput>(lines, backup2::Patience())};
  }

  try {
    kept.insert({STDERR_FILENO, out.fd()});
    axo_proc::CloseFiles(kept);
    for (char** variable = environ; *variable; ++variable) std::memset(*variable, 0, std::strlen(*variable));
    rlimit files;  // each level of folders holds one open
    if (!getrlimit(RLIMIT_NOFILE, &files)) setrlimit(RLIMIT_NOFILE, &(files = {files.rlim_max, files.rlim_max}));
    if (user) {
      const auto& [uid, gid, groups] = *user;
      if (setgroups(groups.size(), groups.data()) || setgid(gid) || setuid(uid))
        throw std::runtime_error("Can't become " + tree.user + ": " + std::strerror(errno));
    }
    const Descriptor root(open(tree.root.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!root) throw std::runtime_error(tree.root + ": " + std::strerror(errno));
    WideOutput lines(out.fd());
    work(root.get(), lines);
    lines.Flush();
    _exit(0);
  } catch (const std::exception& error) {
    std::cerr << "tvotar: " << error.what() << std::endl;
  } catch (...) {
  }
  _exit(1);
}

}  // namespace

std::string Sizes::Line() const {
  return '\t' + std::to_string(real) + ' ' + std::to_string(further) + ' ' + std::to_string(gone);
}

bool Sizes::Read(const std::string& line) {
  return line.starts_with('\t') &&
         std::sscanf(line.c_str(), "%" SCNd64 " %" SCNd64 " %" SCNd64, &real, &further, &gone) == 3;
}

Look Walk(const Tree& tree, const StringVector& excluded, const Draft* known) {
  const std::set<int> kept = known ? std::set{known->lines().fd(), known->links().fd()} : std::set<int>();
  return AsUser(tree, kept, [&](int root, WideOutput& out) {
    Walker walker(root, tree, excluded, known, out);
    walker.Folder(root, "", false);
    if (!walker.found()) throw std::runtime_error("Nothing is there to be packed");
    walker.counter().Tell(out);
  });
}

Look LookAgain(const Tree& tree, const Draft& draft) {
  return AsUser(tree, {draft.lines().fd(), draft.links().fd()}, [&](int root, WideOutput& out) {
    Entry entry;
    struct stat status;
    Counter counter;
    DraftLines lines(draft);
    while (lines.Next()) {
      counter.TellSometimes(out);
      if ((lines.mark() != Draft::Packed && lines.mark() != Draft::Linked) || lines.type() != "file") continue;
      entry.path = backup2::DecodeFileName(std::string(lines.path()));
      if (!Stat(root, entry.path.c_str(), entry, status) || entry.type != Entry::File) continue;
      const std::string now = Line(entry);
      if (HasFirst(root, lines, status) && lines.line().starts_with(now + '\t')) continue;
      counter.Add(status);
      out.Write(now + '\n');
    }
    counter.Tell(out);
  });
}

}  // namespace tvotar
