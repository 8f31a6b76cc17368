/*
 * Puts standard streams on descriptors that are switched to non-blocking, so that a waiting thread
 * wakes about every half second and can be stopped. Bind gives the stream a buffer, which moves
 * data between the descriptor and one storage through its virtual read and write. Input comes in
 * by underflow or xsgetn, output leaves by overflow, also when sync calls it, and set_pointers
 * marks what the storage holds in between. The derived destructors flush first; the base then
 * restores the descriptor's flags.
 */
#include <fcntl.h>
#include <libaxo/axostream.h>
#include <libaxo/axothread_state.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>

namespace axo_stream {

namespace {

constexpr long BufferSize = 4096;

// Repeats a transfer on a descriptor that doesn't block until it moves bytes, ends or fails. Between the attempts a
// thread can be stopped.
template <class Transfer>
long Try(int fd, short event, const char* word, Transfer transfer) {
  for (;;) {
    axo_thread::SetStateC(word);
    const long count = transfer();
    if (count >= 0) return count;
    if (errno == EAGAIN) {
      pollfd wait{fd, event, 0};
      // The result doesn't matter, since the next attempt finds out. The limit brings the loop
      // back to SetStateC even when the descriptor stays silent.
      poll(&wait, 1, 500);
    } else if (errno != EINTR) {
      return -1;
    }
  }
}

// Offers `send` the rest until all is taken. A count of 0 ends it too, so that it can't spin; the
// caller knows a failure by a result below `size`.
template <class Send>
long WriteAll(int fd, const char* from, long size, Send send) {
  long done = 0;
  while (done < size) {
    const long count = Try(fd, POLLOUT, "write", [&] { return send(from + done, size - done); });
    if (count <= 0) break;
    done += count;
  }
  return done;
}

class FileStreamBuf final : public StreamBuf {
 public:
  FileStreamBuf() : StreamBuf(BufferSize) {}
  ~FileStreamBuf() override { Finish(); }

 protected:
  long read(char* to, long size) override {
    const long count = Try(handle_, POLLIN, "read", [&] { return ::read(handle_, to, size); });
    // A directory can be opened for reading but not read; it counts as an empty file.
    return count == -1 && errno == EISDIR ? 0 : count;
  }

  long write(const char* from, long size) override {
    return WriteAll(handle_, from, size, [&](const char* next, long rest) { return ::write(handle_, next, rest); });
  }

  pos_type seekoff(off_type offset, std::ios_base::seekdir dir, std::ios_base::openmode which) override {
    if (!is_open()) return pos_type(off_type(-1));
    int whence = dir == std::ios_base::beg ? SEEK_SET : SEEK_END;
    if (dir == std::ios_base::cur) {
      // The system is ahead of the reader by what he has not read yet.
      whence = SEEK_CUR;
      offset -= egptr() - gptr();
      // Within what was read ahead only the pointer moves. After reading 4096 bytes and consuming
      // 100, a tell comes here with offset 0 - 3996: the pointer stays at 100, and the result is
      // 4096 - 3996 = 100.
      if (!(which & std::ios_base::out) && offset <= 0 && offset >= eback() - egptr()) {
        setg(eback(), egptr() + offset, egptr());
        return lseek(handle_, 0, SEEK_CUR) + offset;
      }
    }
    // Pending output belongs to the old position, so it must go out before the move. This may drop
    // what was read ahead, which `offset` already accounts for.
    if (sync() != 0) return pos_type(off_type(-1));
    const off_t position = lseek(handle_, offset, whence);
    // The storage no longer matches the new position. After a failed move it still does, and
    // stays.
    if (position != -1) set_pointers(0);
    return position;
  }

  pos_type seekpos(pos_type position, std::ios_base::openmode which) override {
    return seekoff(position, std::ios_base::beg, which);
  }
};

class SocketStreamBuf final : public StreamBuf {
 public:
  SocketStreamBuf() : StreamBuf(BufferSize) {}
  ~SocketStreamBuf() override { Finish(); }

  StreamBuf* close() override {
    if (is_open()) {
      // Nothing can be sent after the shutdown, so the flush comes first. The destructor only
      // flushes and doesn't shut the connection down.
      sync();
      shutdown(handle_, SHUT_RDWR);
    }
    return StreamBuf::close();
  }

 protected:
  long read(char* to, long size) override {
    const long count = Try(handle_, POLLIN, "read", [&] { return recv(handle_, to, size, 0); });
    // A peer that breaks off the connection ends the input like one that closes it.
    return count == -1 && errno == ECONNRESET ? 0 : count;
  }

  long write(const char* from, long size) override {
    // Without MSG_NOSIGNAL a peer that has gone would raise SIGPIPE, which by default ends the
    // process; so it is an ordinary error.
    return WriteAll(handle_, from, size,
                    [&](const char* next, long rest) { return send(handle_, next, rest, MSG_NOSIGNAL); });
  }
};

}  // namespace

StreamBuf::StreamBuf(long size) : size_(size) {}

StreamBuf::~StreamBuf() {
  // The flags belong to the open file, not to the descriptor: others that share it would find it
  // non-blocking. Flushing is no longer possible here, as the derived write is gone.
  if (is_open()) fcntl(handle_, F_SETFL, flags_);
}

void StreamBuf::Finish() noexcept {
  if (!is_open() || pptr() == pbase()) return;
  // A file takes what is left also from a thread that was asked to stop. A peer may never take it.
  std::optional<axo_thread::NoFail> undisturbed;
  struct stat status;
  if (fstat(handle_, &status) == 0 && S_ISREG(status.st_mode)) undisturbed.emplace();
  try {
    sync();
  } catch (const std::exception&) {
    // The thread stops at its next step.
  }
}

StreamBuf* StreamBuf::open(const ResHandle& handle, std::ios_base::openmode mode) {
  close();
  if (!handle) return this;
  const int flags = fcntl(handle, F_GETFL);
  if (flags == -1) throw std::ios_base::failure("StreamBuf::open failed to get handle flags");
  if (fcntl(handle, F_SETFL, flags | O_NONBLOCK) == -1)
    throw std::ios_base::failure("StreamBuf::open failed to set handle nonblocking");
  // Set only after both calls to fcntl worked, so that a throw leaves the buffer closed.
  handle_ = handle;
  flags_ = flags;
  mode_ = mode;
  if (!storage_) {
    owned_ = std::make_unique_for_overwrite<char[]>(size_);
    storage_ = owned_.get();
  }
  set_pointers(0);
  return this;
}

StreamBuf* StreamBuf::close() {
  if (!is_open()) return this;
  sync();
  fcntl(handle_, F_SETFL, flags_);
  handle_.Close();
  mode_ = {};
  // Storage given by setbuf stays for the next open; our own is freed and made anew.
  if (owned_) storage_ = nullptr;
  owned_.reset();
  setg(nullptr, nullptr, nullptr);
  setp(nullptr, nullptr);
  return this;
}

bool StreamBuf::is_open() const {
  return handle_;
}

std::streambuf* StreamBuf::setbuf(char* storage, std::streamsize size) {
  if (is_open()) return this;
  // With one byte the put area is empty, so each single character goes to overflow and is written
  // at once.
  if (!storage && size == 0) size_ = 1;
  if (storage && size >= 1) {
    storage_ = storage;
    size_ = size;
  }
  return this;
}

// Both areas start at the same place, so this resets reading and writing together. Without `out`
// the put area stays null, and overflow refuses the character.
void StreamBuf::set_pointers(long size) {
  setg(storage_, storage_, storage_ + (mode_ & std::ios_base::in ? size : 0));
  // One byte less than there is: overflow needs room for the character that it is given.
  if (mode_ & std::ios_base::out) setp(storage_, storage_ + size_ - 1);
}

int StreamBuf::sync() {
  // overflow answers eof for nothing to write as it does for a failure, so the empty case is
  // sorted out here.
  if (!is_open() || pptr() == pbase()) return 0;
  // On success not_eof turns the eof given here into another value, so eof means failure alone.
  return traits_type::eq_int_type(overflow(traits_type::eof()), traits_type::eof()) ? -1 : 0;
}

StreamBuf::int_type StreamBuf::underflow() {
  if (!(mode_ & std::ios_base::in)) return traits_type::eof();
  if (gptr() == egptr()) {
    const long count = read(storage_, size_);
    if (count < 0) throw std::ios_base::failure("StreamBuf::underflow error reading file");
    // At the end of input this leaves the area empty, so a later call reads again and finds what a
    // file has gained.
    set_pointers(count);
    if (count == 0) return traits_type::eof();
  }
  return traits_type::to_int_type(*gptr());
}

std::streamsize StreamBuf::xsgetn(char* to, std::streamsize size) {
  std::streamsize done = 0;
  while (done < size) {
    // With 4096 bytes of storage, 100 of them unread, a request for 10000 first copies the 100 and
    // then reads up to 9900 directly. A remainder below 4096 goes through the storage again.
    if (gptr() == egptr() && size - done >= size_ && mode_ & std::ios_base::in) {
      // Large pieces go straight to the caller.
      const long count = read(to + done, size - done);
      if (count < 0) throw std::ios_base::failure("StreamBuf::underflow error reading file");
      // seekoff takes egptr for the system's position. The old bytes lie before this piece, so
      // they must go, or a short step back would land in them.
      set_pointers(0);
      if (count == 0) break;
      done += count;
      continue;
    }
    if (traits_type::eq_int_type(underflow(), traits_type::eof())) break;
    const std::streamsize piece = std::min<std::streamsize>(egptr() - gptr(), size - done);
    std::copy_n(gptr(), piece, to + done);
    gbump(static_cast<int>(piece));
    done += piece;
  }
  return done;
}

StreamBuf::int_type StreamBuf::overflow(int_type c) {
  if (!(mode_ & std::ios_base::out)) return traits_type::eof();
  long size = pptr() - pbase();
  // Goes into the byte that set_pointers held back: 4095 waiting characters and this one make one
  // write of 4096.
  if (!traits_type::eq_int_type(c, traits_type::eof())) storage_[size++] = traits_type::to_char_type(c);
  // Before writing: what a failed write leaves must not be written again.
  set_pointers(0);
  if (size == 0 || write(storage_, size) != size) return traits_type::eof();
  return traits_type::not_eof(c);
}

// Without a buffer the stream is bad until Open binds one.
Stream::Stream() : std::iostream(nullptr) {}
Stream::Stream(const Desc& desc, std::ios_base::openmode mode) : Stream() {
  Open(desc, mode);
}
Stream::Stream(const Socket& socket, std::ios_base::openmode mode) : Stream() {
  Open(socket, mode);
}
// Members go before base classes: if nobody else holds the buffer, it flushes now, and the bases
// don't touch it any more.
Stream::~Stream() = default;

template <class Buffer>
Stream& Stream::Bind(const ResHandle& handle, std::ios_base::openmode mode) {
  if (!buffer_) {
    buffer_ = std::make_shared<Buffer>();
    rdbuf(buffer_.get());
  }
  buffer_->open(handle, mode);
  // An empty handle doesn't throw but leaves the buffer closed, which shows as badbit. Otherwise
  // the marks of an earlier file, such as its end, are wiped.
  if (buffer_->is_open())
    clear();
  else
    setstate(badbit);
  return *this;
}

Stream& Stream::Open(const Desc& desc, std::ios_base::openmode mode) {
  return Bind<FileStreamBuf>(desc.handle, mode);
}

Stream& Stream::Open(const Socket& socket, std::ios_base::openmode mode) {
  return Bind<SocketStreamBuf>(socket.handle, mode);
}

bool Stream::IsOpen() const {
  return buffer_ && buffer_->is_open();
}

void Stream::Close() {
  if (!IsOpen()) return;
  flush();  // so that the stream tells when this fails
  buffer_->close();
}

InStream::InStream(const std::string& path, std::ios_base::openmode mode) {
  Open(path, mode);
}

void InStream::Open(const std::string& path, std::ios_base::openmode mode) {
  // A failed open isn't reported here; Bind turns it into a bad stream.
  Open(Desc{open(path.c_str(), O_RDONLY)}, mode | std::ios_base::in);
}

OutStream::OutStream(const std::string& path, std::ios_base::openmode mode) {
  Open(path, mode);
}

void OutStream::Open(const std::string& path, std::ios_base::openmode mode) {
  // Unlike std::ofstream, plain `out` doesn't empty the file: old content stays and is overwritten
  // from the start, or extended with `app`.
  int flags = O_WRONLY | O_CREAT;
  if (mode & std::ios_base::trunc) flags |= O_TRUNC;
  if (mode & std::ios_base::app) flags |= O_APPEND;
  Open(Desc{open(path.c_str(), flags, 0666)}, mode | std::ios_base::out);
}

bool GetLine(std::istream& in, std::string& line, char delim, bool skip_empty) {
  do {
    // An input that was bad before gives false; only one that goes bad during this call throws. So
    // a loop that catches the error ends at the next call.
    const bool readable = !in.bad();
    // std::getline catches what underflow throws and only sets badbit, so the error has to be
    // raised again below.
    std::getline(in, line, delim);
    if (in.eof() || in.bad()) {
      // "a\nb" delivers "a", then false with an empty line. The "b" is consumed, and the end mark
      // stays set.
      line.clear();
      if (!readable || !in.bad()) return false;
      axo_thread::SetStateC("read");  // a thread that was stopped in there goes on stopping
      throw std::ios_base::failure("StreamBuf::underflow error reading file");
    }
    in.clear();
  } while (skip_empty && line.empty());
  return true;
}

}  // namespace axo_stream
