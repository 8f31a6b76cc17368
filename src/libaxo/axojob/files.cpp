/*
 * Does file jobs on entries named by path, so that each can be taken back until it is committed.
 * PathEntry gives the Change template its operations on a path, and Data adds the markers of a
 * merge and the parents that a job has made. CreateFile, CopyFile, CreateDir and SymLink first let
 * their RemoveFile base set aside what stands at the path, then make the new entry there.
 * Rollback, or the destructor after a failure, undoes the change and then removes the parents.
 */
#include <libaxo/axofile/raw.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/change.h>
#include <libaxo/axostr.h>

#include <set>

namespace axo_job {

namespace {

// Without links on the way to it; it may be one itself.
std::string RealPlace(const std::string& path) {
  // Only the part before the name is resolved: for /a/b that is /a/, so a link at b stays a link.
  const std::string name = axo_file::Name(path);
  return axo_file::ConcatPath(axo_file::RealPath(path.substr(0, path.size() - name.size())), name);
}

class PathEntry {
 public:
  explicit PathEntry(const std::string& path) : path_(axo_file::GoodPath(path)) {}

  // With this value the *at calls count a relative path from the working directory and take an
  // absolute one as it is.
  int folder() const { return AT_FDCWD; }
  const std::string& name() const { return path_; }
  std::string RealPath() const { return RealPlace(path_); }
  PathEntry Child(const std::string& name) const { return PathEntry(path_ + "/" + name); }

  // Counts up until a name is free. If Stem leaves /d/f as it is, /d/.f.todelete.0 is tried first,
  // then /d/.f.todelete.1.
  PathEntry Hidden() const {
    const auto [folder, name] = axo_file::SplitPath(Stem(path_));
    const std::string prefix = (path_.starts_with('/') ? folder + "/." : axo_file::ConcatPath(folder, ".")) + name;
    for (long n = 0;; ++n) {
      const std::string path = prefix + ".todelete." + str::Str(n);
      if (!axo_file::Exists(path)) return PathEntry(path);
    }
  }

  void CopyTo(const PathEntry& to) const { axo_file::raw::CopyWhole(path_, to.path_); }
  void MkDir(const axo_file::Attrs& attrs) const { axo_file::MkDir(path_, &attrs); }

 private:
  std::string path_;
};

// The place for a copy, unless the source lies there.
const std::string& PlaceOutside(const std::string& source, const std::string& target) {
  // The slash at the end keeps neighbours apart: /a/bc/ does not start with /a/b/, but /a/b/c/
  // does.
  const auto lies = [](const std::string& path) { return RealPlace(axo_file::GoodPath(path)) + "/"; };
  if (lies(source).starts_with(lies(target))) throw CopyOntoItself(source, target);
  return target;
}

}  // namespace

struct MoveFile::Data : Change<PathEntry> {
  // The markers of a merge are links, each to the one before it, so that a backup that a crash has left tells which
  // entries were new.
  void Mark(const PathEntry& backup, const PathEntry& added) override {
    // The first marker points to "." and each later one to the path of the entry added before it.
    // The link comes first, so that an entry counts as added only once its marker exists.
    axo_file::MkLink(newest_, backup.name());
    newest_ = added.name();
    added_.insert(newest_);
  }
  bool IsMark(const PathEntry&, const PathEntry& added) const override { return added_.contains(added.name()); }

  /// Parents that the job makes go with it, unless somebody uses them by then.
  void MakeParents(const std::string& path, const axo_file::Attrs* attrs) {
    // Goes up to the first folder that exists and makes the missing ones on the way back, so
    // parents_ holds the outermost first.
    const std::string parent = axo_file::SplitPath(axo_file::GoodPath(path)).first;
    if (parent.empty() || axo_file::Exists(parent)) return;
    MakeParents(parent, attrs);
    // Noted before it is made, so that no folder can exist that UndoAll does not know of.
    parents_.push_back(parent);
    axo_file::MkDir(parent, attrs);
  }

  void UndoAll() noexcept {
    Undo();
    // Runs after Undo, as rmdir takes only empty folders, and from the innermost out: /a/b before
    // /a. A folder in use makes rmdir fail, which is ignored.
    for (; !parents_.empty(); parents_.pop_back()) rmdir(parents_.back().c_str());
  }

 private:
  std::string newest_ = ".";
  std::set<std::string> added_;
  std::vector<std::string> parents_;
};

MoveFile::MoveFile(std::unique_ptr<Data> data) : data_(std::move(data)) {}

// A constructor that has delegated may fail: the destructor runs then and takes back what was done.
MoveFile::MoveFile(const std::string& source, const std::string& destination) : MoveFile(std::make_unique<Data>()) {
  const axo_file::Info info(source, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (info.IsMissed() || axo_file::GoodPath(source) == axo_file::GoodPath(destination)) return;
  std::optional<PathEntry> backup;
  if (data_->Look(PathEntry(destination))) {
    // Only the path outlives this block; the reservation itself ends before the move.
    const axo_file::Tmp reserved(Stem(axo_file::GoodPath(destination)) + ".todelete");
    backup.emplace(reserved.path);
  } else if (info.IsDir()) {
    // Missing parents of a moved folder get the attributes of that folder.
    const axo_file::Attrs attrs = info.GetAttrs();
    data_->MakeParents(destination, &attrs);
  }
  AXO_LOG(logger, TRACE, "%s src = '%s', dst = '%s', bak = '%s'", "PrivateMove", source.c_str(), destination.c_str(),
          backup ? backup->name().c_str() : "");
  data_->Move(PathEntry(source), PathEntry(destination), backup);
}

MoveFile::MoveFile(const std::string& path) : MoveFile(std::make_unique<Data>()) {
  data_->Remove(PathEntry(path));
}

// Also runs when the constructor of a derived job throws, since this base is complete by then.
MoveFile::~MoveFile() {
  if (IsFailed()) data_->UndoAll();
}

void MoveFile::Commit() noexcept {
  data_->LeaveFolder();
  data_->Finish();
}
void MoveFile::Rollback() noexcept {
  data_->UndoAll();
}

void MoveFile::MakeParents(const std::string& path, const axo_file::Attrs* attrs) {
  data_->MakeParents(path, attrs);
}

CreateFile::CreateFile(const std::string& path, const std::string& content, const axo_file::Attrs* attrs)
    : RemoveFile(path) {
  axo_file::Create(path, content, attrs);
}

CopyFile::CopyFile(const std::string& source, const std::string& target, const axo_file::Attrs* attrs)
    : RemoveFile(PlaceOutside(source, target)) {
  // The target has been set aside by now, so with a missing source the job only removes.
  const axo_file::Info info(source, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (info.IsMissed()) return;
  axo_file::Attrs all = info.GetAttrs();
  if (attrs) all.set(*attrs);
  if (info.IsDir()) MakeParents(target, &all);
  axo_file::Copy(source, target, attrs);
}

CreateDir::CreateDir(const std::string& path, const axo_file::Attrs* attrs) : RemoveFile(path) {
  // Makes the folders above the path only; the last one is made below.
  MakeParents(path, attrs);
  axo_file::MkDir(path, attrs);
}

SymLink::SymLink(const std::string& target, const std::string& path) : RemoveFile(path) {
  axo_file::MkLink(target, path);
}

}  // namespace axo_job
