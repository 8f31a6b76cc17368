#pragma once
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axojob/moves.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread_state.h>
#include <stdio.h>

#include <exception>
#include <optional>
#include <string>
#include <vector>

namespace axo_job {

extern axo_log::Module logger;

/// What WatchMoves has set in this thread, if anything.
const std::function<void(const Move&)>& MoveWatcher();

/// A name or path from which a hidden name can be made: those that users give their files can be as long as the system
/// takes them.
inline std::string Stem(const std::string& path) {
  constexpr size_t longest = 230;  // of 255
  return path.substr(0, path.rfind('/') + 1 + longest);
}

/// Set aside with its target, a source would be gone with the commit.
inline axo_file::Fail CopyOntoItself(const std::string& source, const std::string& target) {
  axo_file::Fail fail("copy");
  fail.add_param("from", source).add_param("to", target);
  return fail;
}

/// How a file job changes the tree so that nothing is lost before the commit: every step is one that Undo can take back
/// from what stands on the disk, wherever the work stopped. It needs no room for that, so a full disk doesn't matter.
///
/// An Entry names a place, by its path or in an open folder, and knows how to
///   folder(), name()   be named in system calls
///   RealPath()         be found again by another process
///   Child(name)        name what is below it
///   Hidden()           find a free hidden name beside it
///   CopyTo(entry)      be copied with everything, where renaming is refused
///   MkDir(attrs)       become a folder
template <class Entry>
class Change {
 public:
  virtual ~Change() = default;

  /// Throws when it can't be told: what is taken for missing would be deleted by Undo.
  static std::optional<struct stat> Look(const Entry& entry) {
    struct stat status;
    if (fstatat(entry.folder(), entry.name().c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) return status;
    if (errno != ENOENT && errno != ENOTDIR) throw axo_file::raw::Failed("stat", entry.name());
    return {};
  }

  /// Sets an entry aside, if there is one.
  void Remove(const Entry& entry) {
    // The source is noted last: from then on Undo clears its place.
    if (Look(entry)) aside_ = entry.Hidden();
    source_ = entry;
    if (aside_) SetAside(entry, *aside_);
  }

  /// Moves an entry. `backup` is where a replaced entry is kept, or those that a merge replaces; none when the
  /// destination is free.
  void Move(const Entry& source, const Entry& destination, const std::optional<Entry>& backup) {
    source_ = source;
    destination_ = destination;
    backup_ = backup;
    if (backup && IsFolder(source) && IsFolder(destination)) {
      // A merge takes the source apart. Out of the way first, it can also be merged into the folder in which it lay.
      SetAside(source, aside_.emplace(source.Hidden()));
      Merge(*aside_, destination, *backup);
      return;
    }
    if (backup) SetAside(destination, *backup);
    renamed_ = Bring(source, destination);
    if (!renamed_) SetAside(source, aside_.emplace(source.Hidden()));
  }

  /// For a commit, before Finish. A folder may hold millions of files, and others wait for what the thread has locked.
  void LeaveFolder() noexcept {
    Attempt("Commit", [&] {
      // What is done with a customer's rights goes with them, while the thread still has them.
      if (!aside_ || geteuid() != 0 || !IsFolder(*aside_)) return;
      AtLeisure([entry = *aside_] { Delete(entry); });
      aside_.reset();
    });
  }

  /// Deletes what was set aside.
  void Finish() noexcept {
    const axo_thread::NoFail undisturbed;
    if (aside_) Attempt("Commit", [&] { Delete(*aside_); });
    if (backup_) Attempt("Commit", [&] { Delete(*backup_); });
  }

  /// Puts everything back.
  void Undo() noexcept {
    const axo_thread::NoFail undisturbed;
    if (!source_) return;
    Attempt("Rollback", [&] {
      const bool aside = aside_ && Look(*aside_);
      if (destination_)
        Attempt("Rollback",
                [&] { Return(aside ? *aside_ : *source_, *destination_, backup_ ? &*backup_ : nullptr, !renamed_); });
      if (aside) PutBack(*aside_, *source_);
      if (!aside_ && !destination_) Discard(*source_);
    });
  }

 protected:
  /// Notes in a backup that an entry was not there before.
  virtual void Mark(const Entry& backup, const Entry& added) = 0;
  virtual bool IsMark(const Entry& backup, const Entry& added) const = 0;

  /// Errors are logged, since the other steps of an undo have to follow.
  template <class Step>
  static void Attempt(const char* what, Step step) noexcept {
    try {
      step();
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Exception during MoveFile::%s. %s", what, e.what());
    } catch (...) {
      AXO_LOG(logger, WARNING, "Exception during MoveFile::%s", what);
    }
  }

 private:
  static bool IsFolder(const Entry& entry) {
    const auto status = Look(entry);
    return status && S_ISDIR(status->st_mode);
  }

  static void Delete(const Entry& entry) {
    std::string failed;
    if (!axo_file::raw::Remove(entry.folder(), entry.name(), true, &failed))
      throw axo_file::raw::Failed("remove", failed);
  }

  /// For an undo. A customer who goes on writing in a folder that was made in vain keeps nobody else waiting. In the
  /// server's own places, which jobs name by their paths, nobody does so, and an older job's undo can still move them.
  /// The backup of a move has to be empty at its end.
  void Discard(const Entry& entry) const {
    const bool at_once =
        destination_ || entry.folder() == AT_FDCWD || geteuid() != 0 || std::uncaught_exceptions() != 0;
    if (at_once || !IsFolder(entry)) return Delete(entry);
    const Entry hidden = entry.Hidden();
    if (!Rename(entry, hidden)) return Delete(entry);
    AfterAllJobs([hidden] { Delete(hidden); });
  }

  static bool Rename(const Entry& from, const Entry& to, unsigned flags = 0) {
    return renameat2(from.folder(), from.name().c_str(), to.folder(), to.name().c_str(), flags) == 0;
  }

  static std::vector<std::string> Names(const Entry& folder) {
    const int opened = openat(folder.folder(), folder.name().c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    axo_file::raw::Entries entries(opened == -1 ? nullptr : fdopendir(opened));
    if (!entries) throw axo_file::raw::Failed("open_folder", folder.name());
    std::vector<std::string> names;
    while (const char* name = entries.Next()) names.emplace_back(name);
    if (errno) throw axo_file::raw::Failed("read_folder", folder.name());
    return names;
  }

  /// `file` is what will stand at `to` when the step is whole.
  static void Tell(const Entry& from, const Entry& to, const Entry& file, bool aside) {
    const auto& watcher = MoveWatcher();
    if (!watcher) return;
    if (const auto status = Look(file)) watcher({from.RealPath(), to.RealPath(), status->st_ino, aside});
  }

  /// Fills a free place. False when renaming was refused: the place has a copy then, and the source stays.
  static bool Bring(const Entry& from, const Entry& to, bool aside = false) {
    Tell(from, to, from, aside);
    if (Rename(from, to)) return true;
    if (errno == EBUSY) throw axo_file::raw::Failed("remove", from.name());  // a mounted file system can't go
    try {
      from.CopyTo(to);
    } catch (...) {
      const axo_thread::NoFail undisturbed;
      Attempt("Rollback", [&] { Delete(to); });
      throw;
    }
    Tell(from, to, to, aside);
    return false;
  }

  static void SetAside(const Entry& entry, const Entry& hidden) {
    if (!Bring(entry, hidden, true)) Delete(entry);
  }

  void Merge(const Entry& source, const Entry& destination, const Entry& backup) {
    const auto old = Look(destination);
    if (!old) {
      Mark(backup, destination);
      Bring(source, destination);
    } else if (S_ISDIR(old->st_mode) && IsFolder(source)) {
      backup.MkDir(axo_file::Attrs(old->st_mode, old->st_uid, old->st_gid));
      for (const auto& name : Names(source)) Merge(source.Child(name), destination.Child(name), backup.Child(name));
    } else {
      SetAside(destination, backup);
      Bring(source, destination);
    }
  }

  /// Takes away what stands at the place now, whatever it is, and puts the hidden entry there. Readers of the place see
  /// the one or the other where the file system can swap them.
  void PutBack(const Entry& hidden, const Entry& place) const {
    if (Rename(hidden, place, RENAME_EXCHANGE)) return Discard(hidden);
    Attempt("Rollback", [&] { Discard(place); });
    if (Rename(hidden, place)) return;
    hidden.CopyTo(place);
    Delete(hidden);
  }

  /// Takes a destination back from what its backup holds. `original`: what stands at the source stood there at first,
  /// so that it is complete and the destination only a copy; else it is something new.
  void Return(const Entry& source, const Entry& destination, const Entry* backup, bool original) {
    if (backup && !Look(*backup)) return;  // the work stopped before it came here
    const bool added = !backup || IsMark(*backup, destination);
    const bool stayed = original && Look(source);
    if (!added && stayed && IsFolder(source) && IsFolder(*backup)) {
      for (const auto& name : Names(*backup)) {
        const Entry kept = backup->Child(name);
        Attempt("Rollback", [&] { Return(source.Child(name), destination.Child(name), &kept, true); });
      }
      // Not with all below it: what could not be put back is not to be lost.
      if (unlinkat(backup->folder(), backup->name().c_str(), AT_REMOVEDIR) != 0)
        throw axo_file::raw::Failed("delete", backup->name());
      return;
    }
    if (stayed && added) Delete(destination);
    if (!stayed && Look(destination)) PutBack(destination, source);
    if (!added) PutBack(*backup, destination);
    if (added && backup) Delete(*backup);
  }

  std::optional<Entry> source_;       // none: there was nothing to do
  std::optional<Entry> aside_;        // where the source was set aside
  std::optional<Entry> destination_;  // none: the source was only set aside
  std::optional<Entry> backup_;
  bool renamed_ = false;  // the source went as it was
};

}  // namespace axo_job
