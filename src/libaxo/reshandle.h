#pragma once
#include <memory>

/// The shared owner of one file descriptor. Copies share it; the last one that lets go closes it.
/// Copies may live and end in different threads.
class ResHandle {
 public:
  static constexpr int BadHandle = -1;

  ResHandle() = default;
  /// Takes ownership; BadHandle gives an empty handle.
  ResHandle(int fd);
  ResHandle(const ResHandle&) = default;
  ResHandle(ResHandle&&) noexcept = default;
  ~ResHandle() = default;

  /// Does nothing when both hold the same descriptor number already.
  ResHandle& operator=(const ResHandle& other);
  ResHandle& operator=(int fd);

  /// Lets go: this handle is empty then, other copies keep the descriptor open.
  void Close() { record_.reset(); }

  /// The descriptor; an empty handle throws std::invalid_argument.
  operator int() const;
  /// The descriptor, or BadHandle.
  int fd() const;
  // Not explicit: `bool held = handle` would take the descriptor's number otherwise.
  operator bool() const { return record_ != nullptr; }

  bool operator==(const ResHandle& other) const { return fd() == other.fd(); }
  bool operator==(int other) const { return fd() == other; }

 private:
  struct Record;
  std::shared_ptr<Record> record_;
};
