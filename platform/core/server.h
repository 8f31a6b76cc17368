#pragma once
#include <string>

namespace core {

/// Opens the manager's sockets. Requests that come now wait until Run.
class Server {
 public:
  explicit Server(const std::string& manager);
  ~Server();
  Server(const Server&) = delete;

  /// Serves until Stop, and then what has begun.
  void Run();

  /// May be called from a signal's handler and from any thread.
  static void Stop();

 private:
  struct Impl;
  Impl* impl_;
};

}  // namespace core
