/*
 * Does the same jobs for entries named by an open folder and a simple name. FolderEntry gives the
 * Change template its operations, and Data keeps what a move replaces in a temporary folder beside
 * the target. A job ends once, through End for a commit or Back for a rollback, and the destructor
 * picks one of them if neither was called for a failed job or a move. The jobs that make an entry
 * set the old one aside in their RemoveFile base first.
 */
#include <libaxo/axofile_safe/internal.h>
#include <libaxo/axojob/change.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

#include <set>

namespace axo_job::safe {

using axo_file::safe::File;
using axo_file::safe::Folder;

namespace {

class FolderEntry {
 public:
  FolderEntry(const Folder& folder, const std::string& name) : folder_(folder), name_(name) {}

  int folder() const { return folder_.fd(); }
  const std::string& name() const { return name_; }
  std::string RealPath() const { return axo_file::ConcatPath(folder_.RealName(), name_); }

  FolderEntry Child(const std::string& name) const {
    // Opened at the first call and kept, so that all children made from this entry share one open
    // folder.
    if (!inside_) inside_ = folder_.GetFolder(name_);
    return {inside_, name};
  }

  FolderEntry Hidden() const { return {folder_, RemoveFile::TmpName(folder_, name_)}; }
  void CopyTo(const FolderEntry& to) const { folder_.CopyWhole(name_, to.folder_, to.name_); }
  void MkDir(const axo_file::Attrs& attrs) const { folder_.MkFolder(name_, attrs); }
  void MkHardLink(const File& file) const { file.MkHardLink(folder_, name_); }

 private:
  Folder folder_;
  std::string name_;
  mutable Folder inside_;  // for the entries below
};

// Returns one of its arguments by reference, so the result must not outlive them.
const std::string& Either(const std::string& newname, const std::string& name) {
  return newname.empty() ? name : newname;
}

// The name for a copy, unless the source lies there.
const std::string& PlaceOutside(const Folder& from, const std::string& name, const Folder& to,
                                const std::string& newname) {
  const std::string& place = Either(newname, name);
  // Compares the folders themselves, as two open folders may be the same one.
  const bool same = place == name && from.Info().IsSame(to.Info());
  // A target folder that holds the source would be set aside together with it: copying f out of
  // a/b to the name a is refused.
  if (same || (to.Info(place).IsDir() && axo_file::safe::IsBelow(to.GetFolder(place), from)))
    throw CopyOntoItself(name, place);
  return place;
}

}  // namespace

struct MoveFile::Data : Change<FolderEntry> {
  void MoveInto(const Folder& from, const std::string& name, const Folder& to, const std::string& newname) {
    std::optional<FolderEntry> backup;
    if (!to.Info(newname).IsMissed()) {
      // Made only when the name is taken. The backup keeps its own name inside, and kept_ stays
      // empty otherwise, which Back relies on.
      kept_ = to.MkTmpFolder(Stem(newname) + ".todelete");
      backup.emplace(kept_, newname);
    }
    Move({from, name}, {to, newname}, backup);
  }

  /// The markers of a merge are names of empty files that nobody else has.
  void Mark(const FolderEntry& backup, const FolderEntry&) override {
    constexpr long mostNames = 30000;  // of one file; some file systems take no more than 65000
    // A new file has one name and each marker adds one, so after 30000 markers the count is 30001
    // and the next marker gets a new file.
    if (!marker_ || marker_.Info().HardLinkCount() > mostNames) {
      // Noted before the file is made, so that Back tries to remove it even if MkFile fails.
      names_.push_back("dummy." + str::hex::Encode(str::Random(4)));
      marker_ = kept_.MkFile(names_.back());
      markers_.insert(marker_.Info().Inode());
    }
    backup.MkHardLink(marker_);
  }

  bool IsMark(const FolderEntry& backup, const FolderEntry&) const override {
    // A hard link shares the inode of its file, which tells a marker from an entry that was really
    // set aside. A missing backup is no marker.
    const auto status = Look(backup);
    return status && markers_.contains(status->st_ino);
  }

  void End() noexcept {
    ended_ = true;
    Finish();
  }

  void Back() noexcept {
    const axo_thread::NoFail undisturbed;
    ended_ = true;
    Undo();
    if (!kept_) return;
    // The folder of the backup goes with this job, unless something could not be put back.
    kept_.Keep(true);
    Attempt("Rollback", [&] {
      // The marker files must go before the folder is read, or they would count as something left
      // in it.
      for (const auto& name : names_) kept_.Remove(name, false);
      kept_.Keep(kept_.GetDir().Read());
    });
  }

  // Set by End and Back, so that the destructor does not finish a move a second time.
  bool ended_ = false;
  // Set only by the constructor that moves; the destructor leaves a dropped job that merely set an
  // entry aside unfinished.
  bool moves_ = false;

 private:
  Folder kept_;
  File marker_;
  std::set<axo_file::InodeType> markers_;
  std::vector<std::string> names_;
};

MoveFile::MoveFile(std::unique_ptr<Data> data) : data_(std::move(data)) {}

MoveFile::MoveFile(const Folder& from, const std::string& name, const Folder& to, const std::string& newname)
    : MoveFile(std::make_unique<Data>()) {
  const std::string& target = Either(newname, name);
  const axo_file::Info source = from.Info(name), old = to.Info(target);
  // The same inode is not enough: a and b may be two hard links to one file, and moving a to b is
  // still work to do. Only the same name in the same folder is none.
  if (source.IsMissed() || (source.IsSame(old) && from.Info().IsSame(to.Info()) && name == target)) return;
  AXO_LOG(logger, TRACE, "%s src = '%s', dst = '%s'", "PrivateMove", name.c_str(), target.c_str());
  data_->moves_ = true;
  data_->MoveInto(from, name, to, target);
}

MoveFile::MoveFile(const Folder& folder, const std::string& name) : MoveFile(std::make_unique<Data>()) {
  folder.Info(name);  // refuses a name that is none
  data_->Remove({folder, name});
}

MoveFile::~MoveFile() {
  // Failure is checked first, so a move that broke off is taken back and not finished.
  if (IsFailed()) data_->Back();
  // Dropped with its thread, a move stays; its backup goes with the job.
  else if (data_->moves_ && !data_->ended_)
    data_->End();
}

void MoveFile::Commit() noexcept {
  data_->LeaveFolder();
  data_->End();
}
void MoveFile::Rollback() noexcept {
  data_->Back();
}

// Draws random names until one is free; for f they look like .f.todelete. and hex digits, if Stem
// leaves f as it is.
std::string RemoveFile::TmpName(const Folder& folder, const std::string& name) {
  for (;;) {
    const std::string hidden = "." + Stem(name) + ".todelete." + str::hex::Encode(str::Random(4));
    if (folder.Info(hidden).IsMissed()) return hidden;
  }
}

CreateFile::CreateFile(const Folder& folder, const std::string& name, const std::string& content,
                       const axo_file::Attrs& attrs)
    : RemoveFile(folder, name) {
  folder.MkFile(name, attrs).Write(content);
}

CopyFile::CopyFile(const Folder& from, const std::string& name, const Folder& to, const std::string& newname,
                   const axo_file::Attrs& attrs)
    : RemoveFile(to, PlaceOutside(from, name, to, newname)) {
  from.Copy(name, to, newname, attrs);
}

CreateDir::CreateDir(const Folder& folder, const std::string& name, const axo_file::Attrs& attrs)
    : RemoveFile(folder, name) {
  folder.MkFolder(name, attrs);
}

SymLink::SymLink(const Folder& folder, const std::string& name, const std::string& target, const axo_file::Attrs& attrs)
    : RemoveFile(folder, name) {
  folder.MkSymLink(name, target, attrs);
}

HardLink::HardLink(const File& file, const Folder& folder, const std::string& name)
    : RemoveFile(folder, Either(name, axo_file::Name(file.name()))) {
  file.MkHardLink(folder, name);
}

}  // namespace axo_job::safe
