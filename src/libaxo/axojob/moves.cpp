#include <libaxo/axofile_safe.h>
#include <libaxo/axojob/change.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axojob/moves.h>

namespace axo_job {
namespace {

using axo_file::safe::Folder;

thread_local std::function<void(const Move&)> watching;

// Empty when the folder is gone, or when the path leads elsewhere by now.
Folder FolderOf(const std::string& path) {
  const std::string parent = axo_file::GoodPath(axo_file::SplitPath(path).first + "/");
  if (!axo_file::Info(parent, axo_file::IgnoreMissed).IsDir()) return {};
  const Folder folder(parent);
  return folder.RealName() == parent ? folder : Folder();
}

// The folder in which the move has ended; empty when it was never made, or has been ended already.
Folder Arrival(const Move& move) {
  const Folder folder = FolderOf(move.to);
  if (!folder) return {};
  const axo_file::Info there = folder.Info(axo_file::Name(move.to));
  return !there.IsMissed() && there.Inode() == move.inode ? folder : Folder();
}

}  // namespace

void WatchMoves(std::function<void(const Move&)> watcher) {
  watching = std::move(watcher);
  AfterAllJobs([] { watching = nullptr; });
}

const std::function<void(const Move&)>& MoveWatcher() {
  return watching;
}

void TakeBack(const Move& move) {
  const Folder now = Arrival(move), before = FolderOf(move.from);
  if (!now || !before) return;
  before.Remove(axo_file::Name(move.from), true);
  now.Move(axo_file::Name(move.to), before, axo_file::Name(move.from));
}

void MakeFinal(const Move& move) {
  if (!move.aside) return;
  if (const Folder folder = Arrival(move)) folder.Remove(axo_file::Name(move.to), true);
}

}  // namespace axo_job
