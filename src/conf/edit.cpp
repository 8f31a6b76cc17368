/*
 * Writes a new text to a file and remembers the difference, so that the change can be taken back
 * later. An Edit makes its Patch before it replaces the text, then enters itself in the file's
 * list. Commit lets the file finish all open edits of the thread at once, while Rollback reads the
 * file again and reverses just this patch, leaving what others wrote.
 */
#include <conf/edit.h>
#include <libaxo/axolog.h>

#include <algorithm>

namespace conf {
namespace {

axo_log::Module logger("config", "core");

size_t LineBefore(const std::string& text, size_t position) {
  // Expects the start of a line. Searching from position - 2 skips the newline that ends the line
  // before: in "a\nb\nc" 4 gives 2.
  return position < 2 ? 0 : text.rfind('\n', position - 2) + 1;
}
size_t LineAfter(const std::string& text, size_t position) {
  const size_t end = text.find('\n', position);
  return end == std::string::npos ? text.size() : end + 1;
}

}  // namespace

// From "a\nb\nc\n" to "a\nx\nc\n" the ends share 2 and 3 characters. That makes "x\n" added, "b\n"
// removed, and "a\n" and "c\n" the lines around them.
Patch::Patch(const std::string& before, const std::string& after) {
  const auto [same, rest] = SameEnds(before, after);
  // Whole lines, and one more on each side to find the place by.
  const size_t begin = same ? after.rfind('\n', same - 1) + 1 : 0;
  const size_t end = rest ? LineAfter(after, after.size() - rest) : after.size();
  begin_ = LineBefore(after, begin);
  const size_t stop = LineAfter(after, end);
  before_ = after.substr(begin_, begin - begin_);
  added_ = after.substr(begin, end - begin);
  after_ = after.substr(end, stop - end);
  // What follows end is the same in both texts, so its length tells where the removed part stops
  // in the old one.
  removed_ = before.substr(begin, before.size() - (after.size() - end) - begin);
}

std::optional<std::string> Patch::Revert(const std::string& text) const {
  const std::string whole = before_ + added_ + after_;
  const auto replace = [&](size_t at, const std::string& from, const std::string& to) {
    return text.substr(0, at) + to + text.substr(at + from.size());
  };
  // The minimum is there because compare throws for a position behind the end of the text.
  if (text.compare(std::min(begin_, text.size()), whole.size(), whole) == 0) {
    return replace(begin_, whole, before_ + removed_ + after_);
  }
  // Somebody has changed the file since. The more is the same around the place, the surer it is.
  const struct {
    std::string from, to;
  } tries[] = {{whole, before_ + removed_ + after_},
               {before_ + added_, before_ + removed_},
               {added_ + after_, removed_ + after_},
               {added_, removed_}};
  for (const auto& [from, to] : tries) {
    // An empty string would match anywhere. A mere deletion has nothing added, so it is put back
    // only beside a line that is still found. Matches inside a line are passed over.
    size_t at = from.empty() ? std::string::npos : text.find(from);
    while (at != std::string::npos && at > 0 && text[at - 1] != '\n') at = text.find(from, at + 1);
    if (at != std::string::npos) return replace(at, from, to);
  }
  return {};
}

Edit::Edit(std::shared_ptr<File> file, const Document& now, std::shared_ptr<const Document> next)
    : file_(std::move(file)), patch_(now.text, next->text), created_(file_->place().Look().IsMissing()) {
  // Both the patch and created_ are settled by now; after this call the file would exist in any
  // case. If it throws, the edit isn't in the list yet.
  const Version version = file_->place().Replace(next->text, file_->new_file());
  const axo_thread::SafeSection section(file_->lock_);
  // A reading time of 0 makes the next Read compare the text, whatever the version says.
  file_->Keep(std::move(next), version, 0);
  file_->edits_.push_back(this);
}

Edit::~Edit() {
  const axo_thread::SafeSection section(file_->lock_);
  file_->edits_.erase(std::ranges::find(file_->edits_, this));  // a commit ends the first one first
}

void Edit::Commit() noexcept {
  // Finish marks all open edits of the thread, so of three edits in a request the first does the
  // work and the other two return here.
  if (save_ || undone_) return;
  try {
    file_->Finish(SaveReason::Ordinary);
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "'%s' was changed, but what should follow failed: %s", file_->place().path().c_str(),
            e.what());
  }
}

void Edit::Rollback() noexcept {
  if (undone_) return;
  try {
    Undo();
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "Can't take back a change of '%s': %s", file_->place().path().c_str(), e.what());
  }
}

void Edit::Undo() {
  // Set first, so that an attempt that fails isn't repeated.
  undone_ = true;
  const Place& place = file_->place();
  // Held from reading to writing, so that no other holder of the lock changes the text in between.
  const WriteLock lock(place);
  Version version;
  const auto text = place.Read(version);
  const auto reverted = text ? patch_.Revert(*text) : std::nullopt;
  if (!reverted) {
    AXO_LOG(logger, ERROR, "'%s' has changed too much to take a change back", place.path().c_str());
  } else if (created_ && reverted->empty()) {
    place.Remove();
  } else {
    place.PutBack(*reverted, file_->new_file());
  }
}

}  // namespace conf
