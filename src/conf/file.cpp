/*
 * Shares one parsed document of a file among threads and keeps track of the edits that are still
 * open. Read gives out the known document as long as the file's version shows no change, and
 * otherwise parses as little as it can. lock_ guards the shared state but isn't held while the
 * file is read or parsed. Finish and Rollback pick the calling thread's edits out of the common
 * list.
 */
#include <conf/edit.h>
#include <time.h>

#include <algorithm>

namespace conf {
namespace {

std::int64_t Now() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

}  // namespace

std::shared_ptr<const Document> File::Read() {
  const auto format = this->format();
  const Version look = place_.Look();
  std::shared_ptr<const Document> known;
  {
    const axo_thread::SafeSection section(lock_);
    used_ = time(nullptr);
    // Another format object means other rules, so the text is then read from scratch.
    known = document_ && document_->format == format ? document_ : nullptr;
    // The system's clock for files is coarse: a file that was read right after a change may have changed again since.
    const bool settled = look.IsMissing() || read_at_ > std::max(look.written, look.changed) + 20'000'000;
    // The margin is 20 ms: a file written at 1000 ms and read at 1010 is compared again, one read
    // at 1030 is not.
    if (known && version_ == look && settled) return known;
  }
  // Taken before the reading, so that a change during it counts as later.
  const std::int64_t now = Now();
  Version version;
  if (!known) {
    known = std::make_shared<Document>(format, place_.Read(version).value_or(""));
  } else if (!place_.Holds(known->text, version)) {
    std::string text = place_.Read(version).value_or("");
    if (text != known->text) known = std::make_shared<Document>(*known, std::move(text));
  }
  const axo_thread::SafeSection section(lock_);
  // Stored even when the text was the same, since the newer time lets later calls return early.
  return Keep(known, version, now);
}

// The caller holds lock_.
std::shared_ptr<const Document> File::Keep(std::shared_ptr<const Document> document, const Version& version,
                                           std::int64_t read_at) {
  document_ = std::move(document);
  version_ = version;
  read_at_ = read_at;
  return document_;
}

void File::Write(const Document& now, std::shared_ptr<const Document> next) {
  new Edit(shared_from_this(), now, std::move(next));
}

void File::Drop() {
  const axo_thread::SafeSection section(lock_);
  document_.reset();
}

std::time_t File::Used() const {
  const axo_thread::SafeSection section(lock_);
  return edits_.empty() ? used_ : 0;
}

void File::Save() {
  Finish(SaveReason::Asked);
}

// The class does what follows a change, once for all that this thread has changed since the last time.
void File::Finish(SaveReason reason) {
  {
    const axo_thread::SafeSection section(lock_);
    // Numbers begin at 1, as 0 marks an edit that no save has covered.
    ++saves_;
    for (Edit* edit : edits_) {
      if (edit->thread_ == axo_thread::Current() && !edit->save_) edit->save_ = saves_;
    }
  }
  owner_.AfterSave(ConfRef(shared_from_this()), reason);
}

void File::Rollback() {
  std::vector<Edit*> mine;  // newest first; nobody else touches them
  {
    const axo_thread::SafeSection section(lock_);
    std::copy_if(edits_.rbegin(), edits_.rend(), std::back_inserter(mine),
                 [](Edit* edit) { return edit->thread_ == axo_thread::Current() && !edit->undone_; });
  }
  for (Edit* edit : mine) {
    // Takes back one group: with the numbers 0, 0, 2 from the newest on, the first two go and the
    // third stays. Going backwards lets each patch find the text that its edit left.
    if (edit->save_ == mine[0]->save_) edit->Undo();
  }
}

}  // namespace conf
