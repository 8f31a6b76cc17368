#pragma once
#include <cstdint>
#include <istream>
#include <optional>
#include <string>
#include <utility>

/// Streams that may be too large to be read whole.
namespace axo_stream {

/// What is left of a stream, such as a program's output; nothing when that is more than so many bytes.
std::optional<std::string> ReadAtMost(std::istream& in, size_t most);

/// Delivers the lines from the last to the first: the tail of a log.
///
///   axo_stream::BackReader reader(log);
///   reader.SetFileSizeLimit(1 << 20);
///   for (std::string line; reader.GetLine(line, '\n', 4096, true);) Show(line);
///
/// Nobody else may read from the stream meanwhile.
class BackReader {
 public:
  /// What is known of the line that GetLine delivered last.
  enum State : int {
    First = 1,    // the stream begins with it
    Cut = 2,      // it is longer than that
    Limited = 4,  // the first within the limit; it may be the end of a longer one
  };

  explicit BackReader(std::istream& in);
  /// Starts again at the end, without a limit.
  void Reset();
  /// Reads only the last bytes. To be called before the first line.
  void SetFileSizeLimit(long bytes);

  /// False when there is no more.
  bool GetLine(std::string& line, char delim, long max_length, bool skip_empty);
  int GetState() const { return state_; }

 private:
  bool ReadMore(long max_length);

  std::istream& in_;
  std::string buffer_;  // read and not yet delivered
  std::int64_t begin_;  // where that stands in the stream
  std::int64_t lowest_;
  int state_;
  bool delivered_;
};

/// Where a line stands: before (negative), at (0) or behind (positive) what is looked for.
class BaseFindCondition {
 public:
  virtual int Compare(const std::string& line) const = 0;
  virtual ~BaseFindCondition() = default;
};

/// Finds the first line that isn't before what is looked for, in a stream sorted by it, and leaves the stream there.
/// Returns the line and its place, or an empty line and -1.
std::pair<std::string, int> _FindFirst(std::istream& in, const BaseFindCondition& condition, char delim);

}  // namespace axo_stream
