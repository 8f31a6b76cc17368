/*
 * Steps through a tar stream one member at a time and never seeks. Next() skips what is left of
 * the last member and gathers the headers in front of the new one, then SetEntry() turns them and
 * the main header into an Entry. The content still waits in the stream, counted by left_, and can
 * be taken once: as archive bytes with Copy() or CopyAs(), or as pieces of a file with Read().
 * Headers of type 'g' live longer, as they speak for later members too.
 */
#include "tar.h"

#include <algorithm>
#include <climits>
#include <stdexcept>
#include <utility>

namespace tvotar {
namespace {

constexpr std::size_t Block = 512;
constexpr std::int64_t Largest = std::int64_t{1} << 58;  // so that ten times as much is still a number
// A small archive can hold a thousand times its size in headers, and all of a member's are kept.
constexpr std::size_t LongestHeaders = 1 << 20;  // a path has 4096 bytes at most
constexpr std::size_t LongestMap = 16 << 20;     // of a file with holes, as a header
// Each has a place and a size of 8 bytes, so the numbers of a map take about 16 MiB at most.
constexpr std::int64_t MostPieces = 1 << 20;     // of such a file

[[noreturn]] void Bad() {
  throw std::runtime_error("This is no tar archive, or a damaged one");
}

/// A field of text ends at its first zero.
std::string Text(std::string_view block, std::size_t at, std::size_t size) {
  const std::string_view field = block.substr(at, size);
  // A full field has no zero, such as a name of exactly 100 bytes. Then find() gives npos and the
  // whole field is taken.
  return std::string(field.substr(0, field.find('\0')));
}

/// Octal digits, or a large number in binary.
std::int64_t Number(std::string_view block, std::size_t at, std::size_t size) {
  const std::string_view field = block.substr(at, size);
  std::int64_t number = 0;
  if (field[0] & 0x80) {
    number = field[0] & 0x40 ? -1 : 0;
    for (const char c : field.substr(size - 8))
      number = static_cast<std::int64_t>(static_cast<std::uint64_t>(number) << 8 | static_cast<unsigned char>(c));
    return number;
  }
  // Blanks may stand in front. In a field of nothing else the search gives npos, which min() turns
  // into an empty rest and so into 0; substr(npos) would throw.
  for (const char c : field.substr(std::min(field.find_first_not_of(' '), size))) {
    if (c < '0' || c > '7') break;
    number = number * 8 + (c - '0');
  }
  return number;
}

// Rounds up to full blocks: 0 stays 0, 1 and 512 give 512, 513 gives 1024. A negative size would
// turn into a huge unsigned one, so callers check the range first.
std::int64_t Whole(std::int64_t size) {
  return (size + Block - 1) / Block * Block;
}

/// Lines "LENGTH KEY=VALUE", where the length counts the whole line and a value may hold anything.
void ReadRecords(std::string_view text, StringMap& values) {
  while (!text.empty() && text[0] != '\0') {
    std::size_t size = 0, at = 0;
    // Stops as soon as the length exceeds the text, so that a long row of digits can't overflow
    // it.
    for (; at < text.size() && text[at] >= '0' && text[at] <= '9' && size < text.size(); ++at)
      size = size * 10 + (text[at] - '0');
    const std::size_t equals = text.find('=', at);
    // The test of equals also covers npos and a length of 0, and must come before text[size - 1].
    // In "12 path=abc\n" the blank is at 2 and the sign at 7, which leaves 4 bytes of key and 3 of
    // value.
    if (at == text.size() || text[at] != ' ' || size > text.size() || equals >= size || text[size - 1] != '\n') Bad();
    values[std::string(text.substr(at + 1, equals - at - 1))] = text.substr(equals + 1, size - equals - 2);
    text.remove_prefix(size);
  }
}

std::string Record(const std::string& key, const std::string& value) {
  const std::string rest = ' ' + key + '=' + value + '\n';
  // The length counts its own digits, so it is raised until it fits. A rest of 98 bytes goes from
  // 98 to 100 and then to 101, where 98 + 3 agrees.
  std::size_t size = rest.size();
  while (size != rest.size() + std::to_string(size).size()) size = rest.size() + std::to_string(size).size();
  return std::to_string(size) + rest;
}

/// Of a header, where the place for the sum itself counts as blanks.
std::int64_t Sum(std::string_view block) {
  std::int64_t sum = 8 * ' ';
  for (std::size_t at = 0; at < Block; ++at)
    if (at < 148 || at >= 156) sum += static_cast<unsigned char>(block[at]);
  return sum;
}

// Gives one spelling to what archives write in several: "./data/", "/data" and "data" all become
// "data". The root itself becomes empty.
std::string Clean(std::string path) {
  for (;;) {
    if (path.starts_with('/'))
      path.erase(0, 1);
    else if (path.starts_with("./"))
      path.erase(0, 2);
    else
      break;
  }
  while (path.ends_with('/')) path.pop_back();
  return path;
}

}  // namespace

bool TarReader::IsHeader(std::string_view block) {
  return block.size() == Block && Sum(block) == Number(block, 148, 8);
}

/// False where the archive ends.
bool TarReader::ReadBlock() {
  block_.resize(Block);
  in_.read(block_.data(), Block);
  if (in_.gcount() == 0) return false;
  if (in_.gcount() != Block) Bad();
  // Must come before the check of the sum: a block of zeros adds up to 256 for the blanks but
  // states 0, and would pass for damage.
  if (std::all_of(block_.begin(), block_.end(), [](char c) { return c == '\0'; })) return false;
  if (!IsHeader(block_)) Bad();
  return true;
}

// The result includes the zeros that fill the last block, so that it can be handed on unchanged.
// Callers cut it to size themselves.
std::string TarReader::ReadText(std::int64_t size) {
  if (size < 0 || size > static_cast<std::int64_t>(LongestHeaders)) Bad();
  std::string text(Whole(size), '\0');
  in_.read(text.data(), static_cast<std::streamsize>(text.size()));
  if (in_.gcount() != static_cast<std::streamsize>(text.size())) Bad();
  return text;
}

bool TarReader::Next() {
  // The stream has to stand at a header, however much of the last member was read.
  Pass(nullptr);
  head_.clear();
  records_.clear();
  own_.clear();
  while (ReadBlock()) {
    const char type = block_[156];
    const std::int64_t size = Number(block_, 124, 12);
    if (type != 'x' && type != 'g' && type != 'L' && type != 'K') {
      main_ = head_.size();
      head_ += block_;
      SetEntry();
      return true;
    }
    const std::string text = ReadText(size);
    (type == 'g' ? general_ : head_) += block_ + text;
    // Never goes back to 0, since all_ keeps growing even after general_ was handed on.
    if (type == 'g') general_size_ += text.size();
    if (general_size_ > LongestHeaders || head_.size() > LongestHeaders) Bad();
    if (type == 'L') own_["path"] = text.c_str();
    if (type == 'K') own_["linkpath"] = text.c_str();
    // Without the filling, because CopyAs() appends further records right behind these.
    if (type == 'x') records_ = text.substr(0, static_cast<std::size_t>(size));
    if (type == 'g' || type == 'x')
      ReadRecords({text.data(), static_cast<std::size_t>(size)}, type == 'g' ? all_ : own_);
  }
  // Headers that announce a member must be followed by one. Those of type 'g' may stand alone, as
  // they aren't in head_.
  if (!head_.empty()) Bad();
  return false;
}

/// Null when no header before the last one names it.
const std::string* TarReader::Known(const char* key) const {
  // The member's own headers come first, as they overrule the general ones.
  for (const StringMap* headers : {&own_, &all_})
    if (const auto found = headers->find(key); found != headers->end()) return &found->second;
  return nullptr;
}

void TarReader::SetEntry() {
  const auto text = [&](const char* key, std::size_t at, std::size_t size) {
    const std::string* value = Known(key);
    return value ? *value : Text(block_, at, size);
  };
  const auto number = [&](const char* key, std::size_t at, std::size_t size) {
    const std::string* value = Known(key);
    return value ? std::strtoll(value->c_str(), nullptr, 10) : Number(block_, at, size);
  };

  std::string path = text("path", 0, 100);
  // GNU tar writes blanks after "ustar" and uses the bytes from 345 on for other things, so only
  // the zero shows that a first part of the path is there.
  const bool posix = block_.compare(257, 6, "ustar\0", 6) == 0;
  if (posix && !Known("path") && block_[345]) path = Text(block_, 345, 155) + "/" + path;
  // Here "path" holds just a substitute, for programs that don't know such files.
  if (const std::string* name = Known("GNU.sparse.name")) path = *name;

  const char type = block_[156];
  entry_.type = type == '1'                                                 ? Entry::Hard
                : type == '2'                                               ? Entry::Link
                : type == '5' || type == 'D'                                ? Entry::Folder
                : type == '6'                                               ? Entry::Pipe
                : type == '0' || type == '\0' || type == '7' || type == 'S' ? Entry::File
                                                                            : Entry::Other;
  if (type == '\0' && path.ends_with('/')) entry_.type = Entry::Folder;  // from before there was a type for them
  entry_.path = Clean(path);
  entry_.target = text("linkpath", 157, 100);
  // The target of a hard link is the name of another member and must be spelled like its path.
  // That of a symbolic link is plain text and stays as it is.
  if (entry_.type == Entry::Hard) entry_.target = Clean(entry_.target);
  entry_.owner = text("uname", 265, 32);
  entry_.group = text("gname", 297, 32);
  if (entry_.owner.empty()) entry_.owner = std::to_string(number("uid", 108, 8));
  if (entry_.group.empty()) entry_.group = std::to_string(number("gid", 116, 8));
  // No file has a longer one. Of a stranger's names many stay in memory together.
  for (const auto* name : {&entry_.path, &entry_.target, &entry_.owner, &entry_.group})
    if (name->size() > PATH_MAX) Bad();
  entry_.mode = Number(block_, 100, 8) & 07777;
  entry_.time = number("mtime", 136, 12);
  entry_.changed = {entry_.time, 0};

  // Nothing is taken to follow a hard link, even where its header states the size of the file.
  content_ = type == '1' ? 0 : number("size", 124, 12);
  if (content_ < 0 || content_ > Largest) Bad();
  // The bytes in the archive. For a file with holes the size it has on disk replaces this below,
  // while content_ stays.
  entry_.size = content_;
  for (const char* key : {"GNU.sparse.size", "GNU.sparse.realsize"})
    if (const std::string* value = Known(key)) entry_.size = std::strtoll(value->c_str(), nullptr, 10);
  if (type == 'S') {
    entry_.size = Number(block_, 483, 12);
    for (bool more = block_[482]; more;) {  // the map of its pieces goes on
      const std::string map = ReadText(Block);
      head_ += map;
      if (head_.size() > LongestMap) Bad();
      more = map[504];
    }
  }
  left_ = Whole(content_);
}

void TarReader::Pass(const Sink* sink) {
  char piece[64 * 1024];
  while (left_) {
    in_.read(piece, std::min<std::int64_t>(left_, sizeof piece));
    if (!in_.gcount()) Bad();
    left_ -= in_.gcount();
    if (sink) (*sink)({piece, static_cast<std::size_t>(in_.gcount())});
  }
}

void TarReader::Copy(const Sink& sink) {
  // Headers met while members were skipped are still here, so the first member handed on brings
  // them along.
  if (!general_.empty()) sink(general_);
  general_.clear();
  sink(head_);
  Pass(&sink);
}

void TarReader::CopyAs(const std::string& path, const std::string& target, const Sink& sink) {
  // The last record of a kind counts.
  std::string text = records_ + Record(Known("GNU.sparse.name") ? "GNU.sparse.name" : "path", path);
  if (!target.empty()) text += Record("linkpath", target);
  std::string header = head_.substr(main_, Block);
  header[156] = 'x';
  // Octal with zeros in front and one behind: 30 in 11 digits becomes "00000000036".
  const auto put = [&header](std::size_t at, int digits, std::int64_t number) {
    for (int digit = digits; digit--; number /= 8) header[at + digit] = static_cast<char>('0' + number % 8);
    header[at + digits] = '\0';
  };
  put(124, 11, std::ssize(text));
  // Comes after the type and size, which it covers. 512 bytes of 255 make 130560, which fits six
  // octal digits.
  put(148, 6, Sum(header));
  // Only now, as the size in the header must not count the filling.
  text.resize(static_cast<std::size_t>(Whole(std::ssize(text))));
  // Replaces whatever stood before the main header, long names included, and keeps a map behind
  // it. main_ isn't moved along, so this works once for a member.
  head_.replace(0, main_, header + text);
  Copy(sink);
}

/// So much of the content.
void TarReader::Take(char* to, std::size_t size) {
  // Keeps a map with too large sizes from reading into the next member.
  if (static_cast<std::int64_t>(size) > left_) Bad();
  in_.read(to, static_cast<std::streamsize>(size));
  if (in_.gcount() != static_cast<std::streamsize>(size)) Bad();
  left_ -= in_.gcount();
}

/// What stands before the content of a file with holes: how many pieces it has, then the place and size of each, a
/// number in a line.
std::vector<std::int64_t> TarReader::ReadMap() {
  std::vector<std::int64_t> numbers;
  std::int64_t number = 0;
  const auto is_whole = [&] { return !numbers.empty() && std::ssize(numbers) == 1 + 2 * numbers[0]; };
  while (!is_whole()) {
    char block[Block];
    Take(block, Block);
    for (const char* next = block; next < block + Block && !is_whole(); ++next) {
      if (*next == '\n')
        numbers.push_back(std::exchange(number, 0));
      else if (*next < '0' || *next > '9' || (number = number * 10 + (*next - '0')) > Largest)
        Bad();
      if (!numbers.empty() && numbers[0] > MostPieces) Bad();
    }
  }
  numbers.erase(numbers.begin());
  return numbers;
}

void TarReader::Read(const Placing& sink) {
  const bool has_holes = Known("GNU.sparse.major");
  // Other forms keep their map in headers that are not evaluated here, and their pieces would land
  // in wrong places.
  if (!has_holes && (block_[156] == 'S' || Known("GNU.sparse.size"))) Bad();
  const std::vector<std::int64_t> map = has_holes ? ReadMap() : std::vector<std::int64_t>{0, content_};
  char piece[64 * 1024];
  for (std::size_t at = 0; at < map.size(); at += 2) {
    std::int64_t place = map[at];
    // A piece of size 0 reaches nobody, so a hole at the end shows only in entry().size.
    for (std::int64_t left = map[at + 1]; left;) {
      const std::int64_t size = std::min<std::int64_t>(left, sizeof piece);
      Take(piece, static_cast<std::size_t>(size));
      sink(place, {piece, static_cast<std::size_t>(size)});
      place += size;
      left -= size;
    }
  }
}

void TarReader::Drain() {
  char piece[64 * 1024];
  while (in_.read(piece, sizeof piece)) {
  }
}

}  // namespace tvotar
