#pragma once
#include <libaxo/axoproc.h>

#include <chrono>
#include <istream>
#include <memory>
#include <streambuf>
#include <string>
#include <string_view>

namespace tvotar {

/// A pipe that holds a megabyte. Where all processors are busy, each change between two processes takes its time.
axo_proc::Pipe WidePipe();

/// How long a process may be silent that reads a customer's files as he. He can halt it, and must not hold up the
/// nights of the others.
std::chrono::seconds Patience();

/// Reads a descriptor in large pieces.
class WideInput : private std::streambuf, public std::istream {
 public:
  /// With a patience, a longer silence throws std::runtime_error out of every call that reads.
  explicit WideInput(ResHandle handle, std::chrono::seconds patience = {});

 private:
  std::streambuf::int_type underflow() override;

  void Wait() const;

  ResHandle handle_;
  const std::chrono::milliseconds patience_;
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
