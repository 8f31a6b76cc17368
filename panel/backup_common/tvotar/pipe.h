#pragma once
#include <libaxo/axoproc.h>

#include <istream>
#include <memory>
#include <streambuf>
#include <string>
#include <string_view>

namespace tvotar {

/// A pipe that holds a megabyte. Where all processors are busy, each change between two processes takes its time.
axo_proc::Pipe WidePipe();

/// Reads a descriptor in large pieces.
class WideInput : private std::streambuf, public std::istream {
 public:
  explicit WideInput(ResHandle handle);

 private:
  std::streambuf::int_type underflow() override;

  ResHandle handle_;
  std::unique_ptr<char[]> buffer_;
};

/// Writes to a descriptor that stays the caller's, in large pieces. Throws when nobody takes them any more.
class WideOutput {
 public:
  explicit WideOutput(int fd) : fd_(fd) {}
  void Write(std::string_view text);
  void Flush();

 private:
  int fd_;
  std::string text_;
};

}  // namespace tvotar
