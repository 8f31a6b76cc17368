#pragma once
#include <libaxo/axofile.h>

#include <functional>
#include <string>

/// What file jobs have moved or set aside, for a later process to end their work when this one is killed.
namespace axo_job {

struct Move {
  std::string from, to;  // absolute, through no link
  axo_file::InodeType inode = 0;
  bool aside = false;  // what stands at `to` goes with the commit
};

/// Tells of each step of this thread's file jobs before it is taken, until the jobs have been ended.
void WatchMoves(std::function<void(const Move&)> watcher);

/// What a rollback would have done; several moves are to be taken back newest first. Both do nothing unless that very
/// file stands at `to`, and follow no link that was put in the way since. They throw axo_file::Fail.
void TakeBack(const Move& move);
/// What a commit would have done.
void MakeFinal(const Move& move);

}  // namespace axo_job
