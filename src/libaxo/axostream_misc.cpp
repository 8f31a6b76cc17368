#include <libaxo/axostream_misc.h>

#include <algorithm>

namespace axo_stream {

namespace {

std::int64_t SeekEnd(std::istream& in) {
  in.clear();
  in.seekg(0, std::ios_base::end);
  return std::max<std::int64_t>(in.tellg(), 0);
}

// As much as there is. A stream that ended short of it can still be used.
std::string ReadAt(std::istream& in, std::int64_t offset, std::int64_t size) {
  std::string text(size, '\0');
  in.seekg(offset);
  in.read(text.data(), size);
  text.resize(in.gcount());
  in.clear();
  return text;
}

// The bytes of a stream by their place. Past the end there are only delimiters.
class Bytes {
 public:
  Bytes(std::istream& in, char delim) : in_(in), delim_(delim) {}

  char operator[](std::int64_t place) {
    if (place < begin_ || place >= begin_ + static_cast<std::int64_t>(block_.size())) {
      begin_ = place / BlockSize * BlockSize;
      block_ = ReadAt(in_, begin_, BlockSize);
      if (place >= begin_ + static_cast<std::int64_t>(block_.size())) return delim_;
    }
    return block_[place - begin_];
  }

 private:
  static constexpr std::int64_t BlockSize = 4096;
  std::istream& in_;
  const char delim_;
  std::string block_;
  std::int64_t begin_ = 0;
};

}  // namespace

std::optional<std::string> ReadAtMost(std::istream& in, size_t most) {
  std::string text, piece(1 << 16, '\0');
  while (in.read(piece.data(), static_cast<std::streamsize>(piece.size())), in.gcount() > 0)
    if (text.append(piece, 0, static_cast<size_t>(in.gcount())).size() > most) return std::nullopt;
  return text;
}

BackReader::BackReader(std::istream& in) : in_(in) {
  Reset();
}

void BackReader::Reset() {
  begin_ = SeekEnd(in_);
  buffer_.clear();
  lowest_ = 0;
  state_ = 0;
  delivered_ = false;
}

void BackReader::SetFileSizeLimit(long bytes) {
  // One byte more tells whether the first line within the limit is a whole one.
  lowest_ = std::max<std::int64_t>(begin_ - bytes - 1, 0);
}

// Puts the part before the buffer in front of it. False when there is none within the limit.
bool BackReader::ReadMore(long max_length) {
  const std::int64_t size = std::clamp<std::int64_t>(buffer_.size(), 4096, 1 << 20);
  const std::int64_t from = std::max(begin_ - size, lowest_);
  if (from == begin_) return false;
  if (buffer_.size() > static_cast<size_t>(max_length)) {
    buffer_.resize(max_length);
    state_ |= Cut;
  }
  buffer_.insert(0, ReadAt(in_, from, begin_ - from));
  begin_ = from;
  return true;
}

bool BackReader::GetLine(std::string& line, char delim, long max_length, bool skip_empty) {
  line.clear();
  if (state_ & (First | Limited)) return false;
  state_ = 0;
  size_t start = 0;  // of the line in the buffer
  for (size_t searched = 0;;) {
    const size_t before = buffer_.size();
    const size_t found = before > searched ? buffer_.rfind(delim, before - searched - 1) : std::string::npos;
    if (found != std::string::npos && found + 1 == before) {
      buffer_.pop_back();
      if (!skip_empty) return true;
    } else if (found != std::string::npos) {
      start = found + 1;
      break;
    } else if (ReadMore(max_length)) {
      searched = std::min<size_t>(before, max_length);
    } else {
      if (begin_ == 0 && !delivered_ && buffer_.empty()) return false;
      state_ |= begin_ == 0 ? First : Limited;
      if (begin_ != 0 && buffer_.empty()) return false;
      start = begin_ == 0 ? 0 : 1;
      break;
    }
  }
  line = buffer_.substr(start, max_length);
  if (buffer_.size() - start > static_cast<size_t>(max_length)) state_ |= Cut;
  buffer_.resize(start > 0 ? start - 1 : 0);
  delivered_ = true;
  return !line.empty() || !skip_empty;
}

std::pair<std::string, int> _FindFirst(std::istream& in, const BaseFindCondition& condition, char delim) {
  std::pair<std::string, int> result("", -1);
  std::int64_t low = 0, high = SeekEnd(in), found = 0;
  Bytes bytes(in, delim);
  const auto skip = [&] {
    while (low < high && bytes[low] == delim) ++low;
  };
  for (skip(); low < high && result.second != 0;) {
    // The line around the middle, or the last one before it. There is one, since one begins at `low`.
    std::int64_t start = (low + high) / 2;
    while (start > low && bytes[start] == delim) --start;
    std::int64_t end = start;
    while (end < high && bytes[end] != delim) ++end;
    while (start > low && bytes[start - 1] != delim) --start;
    const std::string line = ReadAt(in, start, end - start);
    const int place = condition.Compare(line);
    if (place >= 0) {
      result = {line, place};
      high = found = start;
    } else {
      low = end;
      skip();
    }
  }
  in.seekg(found);
  return result;
}

}  // namespace axo_stream
