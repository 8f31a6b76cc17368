#pragma once
#include <string>

namespace str {

/// Edits a text of lines in place, entry by entry. A subclass says what an entry is (Next) and how it is written (Str).
/// The text belongs to the caller and outlives the editor.
class SimpleParser {
 public:
  explicit SimpleParser(std::string& text) : text_(text) {}

  /// Steps to the next entry; false when there is none.
  virtual bool Next() = 0;
  /// The current entry as it is to be written, with its line ends.
  virtual std::string Str() const = 0;
  /// Starts again from the first line.
  virtual bool First();

  /// Whether GetLine has gone past the last line; tells an empty line from the end.
  bool Eof() const;
  /// Makes the next line the current one and returns it without its line end; empty at the end of the text.
  std::string GetLine();

  /// An entry of several lines begins at the current line, and reaches to the one that is current later.
  void SetBegin();
  void DropBegin();

  /// Bytes from a position to the end of the current line, its line end included.
  size_t length(size_t from) const;

  /// Removes the entry. GetLine then goes on with the line after it.
  void Delete();
  /// Replaces the entry by Str(). GetLine then goes on with the line after it.
  void Save();
  /// Inserts Str() before the current line, or at the end of the text. This ends the pass: GetLine finds no more lines.
  void Insert();

 protected:
  ~SimpleParser() = default;

 private:
  static constexpr size_t kNone = std::string::npos;
  void ReplaceEntry(const std::string& with);

  std::string& text_;
  size_t position_ = 0;   // start of the current line
  size_t next_ = 0;       // start of the line after it
  size_t begin_ = kNone;  // start of the marked entry
  bool started_ = false;  // a first line has been read
  bool eof_ = false;
};

}  // namespace str
