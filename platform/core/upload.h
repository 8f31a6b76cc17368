#pragma once
#include <libaxo/reshandle.h>
#include <tvoapi/body.h>

#include <cstddef>
#include <string>

namespace core {

/// A request's body on its way into a file. The file has no name: whatever becomes of the request or of this process,
/// nothing stays on the disk.
class Upload {
 public:
  enum State { More, Complete, Cut, NoSpace };

  /// Of `size` bytes, `begin` is here already.
  Upload(size_t size, std::string begin) : size_(size), begin_(std::move(begin)) {}
  ~Upload();
  Upload(const Upload&) = delete;

  /// Stores what the socket has, and waits for nothing but the disk.
  State Take(int socket);

  /// What has come. Throws when there was no space for it.
  tvo_api::Body Result() const;
  size_t stored() const { return stored_; }

 private:
  void Open();
  State Receive(int socket);
  bool HasSpace() const;
  bool Store(const char* data, size_t size);

  const size_t size_;
  std::string begin_;
  ResHandle file_;
  size_t stored_ = 0;
  State state_ = More;
};

}  // namespace core
