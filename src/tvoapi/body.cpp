/*
 * Gives one view of bytes that lie in a shared string or in a file. at_ and size_ mark the part
 * that belongs to a Body; Read adds at_, and Find and Text work through it on files of any size.
 */
#include <libaxo/axoerr.h>
#include <tvoapi/body.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

namespace tvo_api {

// The size comes from text_, which is declared and so initialized first; the argument has been
// moved from by then.
Body::Body(std::string text) : text_(std::make_shared<std::string>(std::move(text))), size_(text_->size()) {}

Body::Body(const ResHandle& file, size_t size) : file_(file), size_(size) {}

// Clipping the start first keeps size_ - at from wrapping. Of 10 bytes, Piece(8, 5) has 2 and
// Piece(12, 5) none.
Body Body::Piece(size_t at, size_t size) const {
  Body piece = *this;
  at = std::min(at, size_);
  piece.at_ += at;
  piece.size_ = std::min(size, size_ - at);
  return piece;
}

void Body::Read(size_t at, char* buffer, size_t size) const {
  if (text_) {
    text_->copy(buffer, size, at_ + at);
    return;
  }
  while (size) {
    // pread leaves the file's own position alone, which copies and pieces share.
    const ssize_t got = pread(file_, buffer, size, static_cast<off_t>(at_ + at));
    if (got < 0 && errno == EINTR) continue;
    // An end of file before all bytes are there is an error as well, as the size was promised.
    if (got <= 0) throw axo_err::System("read", got ? errno : EIO);
    buffer += got;
    at += static_cast<size_t>(got);
    size -= static_cast<size_t>(got);
  }
}

size_t Body::Find(const std::string& text, size_t from) const {
  if (text_) return std::string_view(*text_).substr(at_, size_).find(text, from);
  std::string window(std::max<size_t>(65536, 2 * text.size()), '\0');
  while (from < size_ && size_ - from >= text.size()) {
    const size_t size = std::min(window.size(), size_ - from);
    Read(from, window.data(), size);
    const size_t found = std::string_view(window).substr(0, size).find(text);
    if (found != std::string::npos) return from + found;
    // With a window of 65536 bytes and a text of 10 it moves on by 65527, so the last 9 bytes are
    // read again.
    from += size - text.size() + 1;  // its beginning may stand at the window's end
  }
  return std::string::npos;
}

std::string Body::Text() const {
  std::string text(size_, '\0');
  Read(0, text.data(), size_);
  return text;
}

}  // namespace tvo_api
