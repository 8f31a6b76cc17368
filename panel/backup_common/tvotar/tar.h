#pragma once
#include <cstdint>
#include <functional>
#include <istream>
#include <string>
#include <string_view>
#include <vector>

#include "listing.h"

namespace tvotar {

/// Takes bytes one after another.
using Sink = std::function<void(std::string_view)>;
/// Takes bytes that belong at a place of a file. Between them it has holes.
using Placing = std::function<void(std::int64_t place, std::string_view)>;

/// Reads the members of a tar stream, in every form in which tar programs write them. Throws std::runtime_error for
/// what is no tar or ends within a member.
class TarReader {
 public:
  explicit TarReader(std::istream& in) : in_(in) {}

  /// Steps to the next member; false at the end mark, or where the stream ends without one.
  bool Next();
  const Entry& entry() const { return entry_; }
  /// Bytes that follow the header.
  std::int64_t content() const { return content_; }
  /// Hands on the member as it stands: header, content and what fills its last block.
  void Copy(const Sink& sink);
  /// The same with another name, and for a file's further name another first one.
  void CopyAs(const std::string& path, const std::string& target, const Sink& sink);
  /// Hands on what is in the file. Throws for one with holes that isn't packed as this archiver does it.
  void Read(const Placing& sink);
  /// Reads what follows the end mark.
  void Drain();

  /// Whether a tar stream can begin with these bytes.
  static bool IsHeader(std::string_view block);

 private:
  bool ReadBlock();
  std::string ReadText(std::int64_t size);
  const std::string* Known(const char* key) const;
  void SetEntry();
  void Take(char* to, std::size_t size);
  std::vector<std::int64_t> ReadMap();
  void Pass(const Sink* sink);

  std::istream& in_;
  Entry entry_;
  std::string block_;             // the header that was read last
  std::string head_;              // all headers of the member
  std::size_t main_ = 0;          // where its own begins there
  std::string records_;           // what stands in the last one before it
  std::string general_;           // headers for all members from here on, until a member was handed on
  std::size_t general_size_ = 0;  // of all that there were
  StringMap all_, own_;           // what they say
  std::int64_t content_ = 0;
  std::int64_t left_ = 0;  // of the content, with what fills its last block
};

}  // namespace tvotar
