/*
 * Cuts a stream of bytes into files of limited size and starts a line of shell for each finished
 * one. Write fills a draft beside the target; when the draft is full and more bytes come, HandOver
 * gives it its name and starts its hook, and Begin opens the next. One hook runs at a time, since
 * each hand-over first waits for the one before. Whoever writes must end with Finish, or the
 * destructor takes all named pieces away again.
 */
#include "pieces.h"

#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <storage/patience.h>

#include <cctype>
#include <chrono>
#include <cstdio>
#include <limits>
#include <stdexcept>

#include "listing.h"

namespace tvotar {

std::int64_t SizeOf(const std::string& text) {
  std::size_t end = 0;
  std::int64_t size = 0;
  // Ten digits at most: an eleventh is left over as the unit and refused below.
  for (; end < text.size() && std::isdigit(text[end]) && end < 10; ++end) size = size * 10 + (text[end] - '0');
  const std::string unit = text.substr(end);
  const std::size_t power = std::string("KMGT").find(unit.empty() ? 'K' : static_cast<char>(std::toupper(unit[0])));
  if (unit.size() > 1 || power == std::string::npos || (end == 0 && !text.empty()))
    throw std::runtime_error("No size: " + text);
  // "M" stands at 1 in the list, so "100M" is 100 << 20 = 104857600. A bare number counts bytes,
  // and an empty text gives 0.
  return unit.empty() ? size : size << 10 * (power + 1);
}

std::string FillHook(std::string line, const std::string& path, const std::map<char, std::string>& marks) {
  std::map<char, std::string> all = marks;
  all['p'] = axo_proc::Escape(FolderOf(path));
  all['f'] = axo_proc::Escape(axo_file::Name(path));
  for (std::size_t at = 0; (at = line.find('%', at)) != std::string::npos && at + 1 < line.size();) {
    const auto mark = all.find(line[at + 1]);
    if (mark == all.end()) {
      ++at;
      // Only the "%" is skipped, so in "%%p" the second one still begins a mark.
      continue;
    }
    line.replace(at, 2, mark->second);
    // Goes on behind the inserted text: a "%" in a path must not be replaced in its turn.
    at += mark->second.size();
  }
  return line;
}

axo_proc::Execute StartHook(const std::string& line) {
  axo_proc::Execute hook(line, 0);
  hook.RedirectOutTo(Errors()).RedirectErrTo(Errors()).Run();
  return hook;
}

void CheckHook(axo_proc::Execute& hook, const std::string& path) {
  const int status = hook.Result();
  if (status == 0) return;
  throw std::runtime_error("The hook failed for " + path +
                           (status < 0 ? ": it was killed" : ", with status " + std::to_string(status)));
}

Pieces::Pieces(std::string path, std::int64_t size, std::string hook)
    : path_(std::move(path)), hook_(std::move(hook)), size_(size ? size : std::numeric_limits<std::int64_t>::max()) {
  Begin();
}

Pieces::~Pieces() {
  if (finished_) return;
  if (running_) running_->Terminate();
  // A part of an archive must not be taken for one.
  for (int number = 1; number <= named_; ++number) std::remove(Name(number).c_str());
}

std::string Pieces::Name(int number) const {
  return alone_ ? path_ : path_ + ".part" + std::to_string(number);
}

/// Pieces on their way to the storage give their room back.
void Pieces::WaitForRoom() const {
  const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(backup2::Patience());
  while (axo_file::IsFull(FolderOf(path_))) {
    // Looks for the newest piece that is still here. When the hooks have taken all of them away,
    // or there is no hook, waiting would free nothing.
    int left = hook_.empty() ? 0 : named_;
    while (left && !axo_file::Exists(Name(left))) --left;
    if (!left || std::chrono::steady_clock::now() > until)
      throw std::runtime_error("There is no room left for backups on this server");
    axo_proc::Sleep(500);
  }
}

void Pieces::Begin() {
  if (number_) WaitForRoom();
  draft_ = std::make_unique<axo_file::Tmp>(FolderOf(path_) + "/." + axo_file::Name(path_));
  file_ = open(draft_->path.c_str(), O_WRONLY | O_CLOEXEC);
  if (!file_) throw axo_file::raw::Failed("open", draft_->path);
  room_ = size_;
  ++number_;
}

void Pieces::Write(std::string_view data) {
  while (!data.empty()) {
    // Cuts only when more bytes are there. With a size of 100, 250 bytes become 100, 100 and 50,
    // but exactly 100 stay one file under the plain name.
    if (!room_) {
      alone_ = false;
      HandOver(false);
      Begin();
    }
    const auto piece = data.substr(0, static_cast<std::size_t>(std::min<std::int64_t>(room_, data.size())));
    if (!axo_file::raw::WriteAll(file_, piece)) throw axo_file::raw::Failed("write", path_);
    room_ -= piece.size();
    data.remove_prefix(piece.size());
  }
}

void Pieces::HandOver(bool last) {
  file_.Close();
  if (running_) CheckHook(*running_, handed_);
  const std::string name = Name(number_);
  if (std::rename(draft_->path.c_str(), name.c_str())) throw axo_file::raw::Failed("rename", name);
  draft_->keep = true;
  // From here on the destructor removes this piece too, even if its hook fails.
  named_ = number_;
  if (hook_.empty()) return;
  const std::map<char, std::string> marks = {{'c', last ? "last_slice" : "operation"},
                                             {'e', alone_ ? "" : ".part"},
                                             {'n', alone_ ? "" : std::to_string(number_)}};
  running_ = std::make_unique<axo_proc::Execute>(StartHook(FillHook(hook_, name, marks)));
  handed_ = name;
}

void Pieces::Finish() {
  HandOver(true);
  // HandOver has waited only for the hook before. If the last one fails, finished_ stays false and
  // the pieces go.
  if (running_) CheckHook(*running_, handed_);
  finished_ = true;
}

}  // namespace tvotar
