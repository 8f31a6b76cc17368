#pragma once
#include <libaxo/reshandle.h>

#include <cstddef>
#include <memory>
#include <string>

namespace tvo_api {

/// Bytes that came with a request: its whole body, or a piece of it such as an uploaded file. Many of them lie in a
/// file and not in memory. Copies and pieces share them.
class Body {
 public:
  /// What a request may send, and how much of that may be something else than files.
  static constexpr size_t Max = 0x7fffffff;
  static constexpr size_t MaxText = 8 << 20;

  Body() = default;
  explicit Body(std::string text);
  /// The first bytes of a file.
  Body(const ResHandle& file, size_t size);

  size_t size() const { return size_; }
  Body Piece(size_t at, size_t size) const;
  /// Where `text` begins, at `from` or behind it; npos when it doesn't.
  size_t Find(const std::string& text, size_t from = 0) const;
  /// Takes all of it into memory.
  std::string Text() const;

 private:
  void Read(size_t at, char* buffer, size_t size) const;

  std::shared_ptr<const std::string> text_;
  ResHandle file_;
  size_t at_ = 0;
  size_t size_ = 0;
};

}  // namespace tvo_api
