/*
 * Moves bytes between the caller's streams and the child's pipes without blocking on a single one.
 * Both stream directions wait in Pipes::Wait(), which polls all the ends and stores what the child
 * wrote, even while the caller is writing. Readers grow their text as needed; the writer has a
 * fixed storage that Push() empties piece by piece. While a stream waits it asks is_over, and
 * gives up when the child's time has run out.
 */
#include "pipes.h"

#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoproc/broken_pipe.h>
#include <libaxo/axothread_state.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

namespace axo_proc {

namespace {

constexpr int kWakeUp = 500;  // milliseconds after which a waiting thread looks whether it was told to stop
constexpr long kInput = 16 * 1024;
constexpr size_t kMostKept = 512 << 20;  // a customer can have his program write without end

/// No program started by another thread meanwhile gets the ends: it would keep this child from seeing them closed.
void MakePipe(ResHandle& read_end, ResHandle& write_end) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC)) throw axo_err::System("pipe", errno);
  read_end = ends[0];
  write_end = ends[1];
}

// The two ends of a pipe have separate status flags, so the child's end still blocks as programs
// expect.
void DontBlock(const ResHandle& handle) {
  fcntl(handle, F_SETFL, fcntl(handle, F_GETFL) | O_NONBLOCK);
}

/// write(), but a reader that has gone is an error of the call and no signal to this process.
ssize_t WriteQuietly(int fd, const char* from, size_t size) {
  const NoBrokenPipe quiet;
  return write(fd, from, size);
}

}  // namespace

ResHandle Pipes::Reader::Open() {
  ResHandle mine, child;
  MakePipe(mine, child);
  Adopt(mine);
  return child;
}

void Pipes::Reader::Adopt(const ResHandle& handle) {
  handle_ = handle;
  DontBlock(handle_);
  made = true;
}

// Copies before it clears, because the get area points into text_.
std::string Pipes::Reader::TakeRest() {
  std::string rest(gptr(), egptr());
  setg(nullptr, nullptr, nullptr);
  text_ = {};
  return rest;
}

void Pipes::Reader::Drop() {
  TakeRest();
  handle_.Close();
}

// What came may belong to the other reader, so the loop looks at its own area again. When the time
// is over it closes only after a round that brought nothing.
std::streambuf::int_type Pipes::Reader::underflow() {
  while (gptr() == egptr()) {
    if (!handle_) return traits_type::eof();
    axo_thread::SetStateC("read");
    const bool came = pipes_.Wait(-1, kWakeUp);
    if (pipes_.is_over() && !came) handle_.Close();
  }
  return traits_type::to_int_type(*gptr());
}

/// Takes what is there; false when that is nothing.
bool Pipes::Reader::Fill() {
  char piece[64 * 1024];
  const ssize_t count = read(handle_, piece, sizeof piece);
  if (count < 0 && (errno == EAGAIN || errno == EINTR)) return false;
  if (count <= 0) {
    handle_.Close();
    return false;
  }
  // Appending may move the text, so the position is kept as a number. With 3 of 10 bytes read and
  // 5 more come, reading goes on at 3 and ends at 15.
  const auto read_before = gptr() - eback();
  if (egptr() - gptr() > std::ptrdiff_t{kMostKept}) throw axo_err::System("read", ENOBUFS);
  if (gptr() == egptr()) {
    text_.assign(piece, static_cast<size_t>(count));
    setg(text_.data(), text_.data(), text_.data() + text_.size());
  } else {
    text_.append(piece, static_cast<size_t>(count));
    setg(text_.data(), text_.data() + read_before, text_.data() + text_.size());
  }
  return true;
}

ResHandle Pipes::Writer::Open() {
  ResHandle child;
  MakePipe(child, handle_);
  DontBlock(handle_);
  made = true;
  storage_ = std::make_unique<char[]>(kInput);
  setp(storage_.get(), storage_.get() + kInput);
  return child;
}

void Pipes::Writer::Close() {
  if (!handle_) return;
  Flush();
  Drop();
}

void Pipes::Writer::Drop() {
  setp(nullptr, nullptr);
  handle_.Close();
}

// Flush() has emptied the storage, so sputc finds room and doesn't come back here.
std::streambuf::int_type Pipes::Writer::overflow(int_type c) {
  if (!handle_ || !Flush()) return traits_type::eof();
  return traits_type::eq_int_type(c, traits_type::eof()) ? 0 : sputc(traits_type::to_char_type(c));
}

int Pipes::Writer::sync() {
  return Flush() ? 0 : -1;
}

bool Pipes::Writer::Flush() {
  for (broken_ = false; !Push();) {
    axo_thread::SetStateC("write");
    pipes_.Wait(-1, kWakeUp, true);
    if (pipes_.is_over()) return false;
  }
  return !broken_;
}

// sent_ outlives the call: if the pipe takes 4096 of 10000 bytes, the next call goes on at 4096.
// After an error the rest is thrown away and the answer is true, so that waiting loops end;
// Flush() reports it by broken_.
bool Pipes::Writer::Push() {
  while (pbase() + sent_ != pptr()) {
    const ssize_t count = WriteQuietly(handle_, pbase() + sent_, static_cast<size_t>(pptr() - pbase() - sent_));
    if (count >= 0) {
      sent_ += count;
    } else if (errno == EAGAIN) {
      return false;
    } else if (errno != EINTR) {
      broken_ = true;
      break;
    }
  }
  sent_ = 0;
  setp(pbase(), epptr());
  return true;
}

// Poll skips negative descriptors. The end of an output also shows in revents, and Fill() closes
// the handle then. So false can mean a timeout, an ended child, room for input or a closed pipe,
// and callers must look for themselves.
bool Pipes::Wait(int pidfd, int milliseconds, bool for_input) {
  pollfd ends[] = {{out.handle_.fd(), POLLIN, 0}, {err.handle_.fd(), POLLIN, 0}, {pidfd, POLLIN, 0}, {-1, POLLOUT, 0}};
  if (for_input) ends[3].fd = in.handle_.fd();
  if (poll(ends, 4, milliseconds) <= 0) return false;
  const bool some_out = ends[0].revents && out.Fill();
  const bool some_err = ends[1].revents && err.Fill();
  return some_out || some_err;
}

}  // namespace axo_proc
