/*
 * Moves bulk data through descriptors with few system calls. WideInput refills a buffer of a
 * megabyte when the stream runs dry, and with patience set it first waits for data. WideOutput
 * gathers text up to 64 KiB, so its user must call Flush at the end.
 */
#include "pipe.h"

#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <stdexcept>

namespace tvotar {

constexpr int Width = 1 << 20;

axo_proc::Pipe WidePipe() {
  axo_proc::Pipe pipe;
  fcntl(pipe.read_side(), F_SETPIPE_SZ, Width);  // a narrow one does it too
  return pipe;
}

WideInput::WideInput(ResHandle handle, int patience)
    : std::istream(this),
      handle_(std::move(handle)),
      patience_(patience),
      buffer_(std::make_unique_for_overwrite<char[]>(Width)) {
  // An istream catches what underflow throws and only sets badbit; with this mask it throws the
  // exception on.
  if (patience_) exceptions(std::ios_base::badbit);
}

void WideInput::Wait() const {
  pollfd end{handle_.fd(), POLLIN, 0};
  int ready;
  do ready = poll(&end, 1, patience_ * 1000);
  while (ready < 0 && errno == EINTR);
  // A closed far end counts as ready too, so 0 means silence.
  if (!ready) throw std::runtime_error("The process that reads the files is stuck");
}

std::streambuf::int_type WideInput::underflow() {
  if (patience_) Wait();
  ssize_t size;
  do size = ::read(handle_, buffer_.get(), Width);
  while (size < 0 && errno == EINTR);
  if (size <= 0) return std::streambuf::traits_type::eof();
  setg(buffer_.get(), buffer_.get(), buffer_.get() + size);
  return std::streambuf::traits_type::to_int_type(*gptr());
}

void WideOutput::Write(std::string_view text) {
  text_ += text;
  if (text_.size() >= 64 * 1024) Flush();
}

void WideOutput::Flush() {
  if (!axo_file::raw::WriteAll(fd_, text_)) throw axo_file::raw::Failed("write", "output");
  text_.clear();
}

}  // namespace tvotar
