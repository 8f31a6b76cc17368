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
  /// A silence of more than `patience` seconds throws std::runtime_error out of every call that reads. 0: no limit.
  explicit WideInput(ResHandle handle, int patience = 0);

 private:
  std::streambuf::int_type underflow() override;

  void Wait() const;

  ResHandle handle_;
  const int patience_;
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
