#pragma once
#include <libaxo/reshandle.h>

#include <iostream>
#include <memory>
#include <streambuf>
#include <string>

/// Standard streams over files, pipes and sockets. A thread that is told to stop while it waits in one gets a bad
/// stream and stops at its next step.
namespace axo_stream {

/// A buffer over a descriptor, which must not block while it is bound. One storage serves both directions: flush what
/// was written before reading; flushing drops what was read ahead.
class StreamBuf : public std::streambuf {
 public:
  explicit StreamBuf(long size);
  ~StreamBuf() override;
  StreamBuf(const StreamBuf&) = delete;
  StreamBuf& operator=(const StreamBuf&) = delete;

  /// Whether it worked is_open() tells. Throws std::ios_base::failure for a descriptor that can't be set up.
  virtual StreamBuf* open(const ResHandle& handle, std::ios_base::openmode mode);
  /// Flushes, and gives the descriptor back as it was.
  virtual StreamBuf* close();
  virtual bool is_open() const;

 protected:
  /// Before opening only. setbuf(nullptr, 0) turns buffering off.
  std::streambuf* setbuf(char* storage, std::streamsize size) override;
  int sync() override;
  std::streamsize xsgetn(char* to, std::streamsize size) override;
  int_type underflow() override;
  int_type overflow(int_type c) override;

  /// Waits for input and returns how much there was: 0 at its end, -1 when it can't be read.
  virtual long read(char* to, long size) = 0;
  /// Writes all; less only after an error.
  virtual long write(const char* from, long size) = 0;

  /// The storage holds so much unread input; what was written is gone.
  void set_pointers(long size);
  /// For destructors, which must flush while read and write are still there.
  void Finish() noexcept;

  ResHandle handle_;

 private:
  std::ios_base::openmode mode_{};
  char* storage_ = nullptr;
  std::unique_ptr<char[]> owned_;
  long size_;
  int flags_ = -1;  // the descriptor's own, before it was bound
};

class Stream : public std::iostream {
 public:
  /// What the handle holds decides how it is read and written.
  struct Desc {
    ResHandle handle;
  };
  struct Socket {
    ResHandle handle;
  };

  Stream();
  Stream(const Desc& desc, std::ios_base::openmode mode);
  Stream(const Socket& socket, std::ios_base::openmode mode);
  ~Stream() override;

  Stream& Open(const Desc& desc, std::ios_base::openmode mode);
  Stream& Open(const Socket& socket, std::ios_base::openmode mode);
  virtual bool IsOpen() const;
  /// A socket is shut down for all who hold it.
  virtual void Close();

 private:
  template <class Buffer>
  Stream& Bind(const ResHandle& handle, std::ios_base::openmode mode);

  std::shared_ptr<StreamBuf> buffer_;
};

/// Files by path. One that can't be opened leaves the stream closed: ask IsOpen().
class InStream : public Stream {
 public:
  InStream() = default;
  explicit InStream(const std::string& path, std::ios_base::openmode mode = std::ios_base::in);
  using Stream::Open;
  void Open(const std::string& path, std::ios_base::openmode mode = std::ios_base::in);
};

/// Makes the file if needed. Only with ios::trunc it is emptied first.
class OutStream : public Stream {
 public:
  OutStream() = default;
  explicit OutStream(const std::string& path, std::ios_base::openmode mode);
  using Stream::Open;
  void Open(const std::string& path, std::ios_base::openmode mode);
};

/// Reads a line. False at the end; a last line without its delimiter is not delivered, since its writer may not be
/// done. Throws std::ios_base::failure when the input can't be read to its end.
bool GetLine(std::istream& in, std::string& line, char delim = '\n', bool skip_empty = false);

}  // namespace axo_stream
