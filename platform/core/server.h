#pragma once
#include <string>

namespace core {

/// Opens the manager's sockets. Requests that come now wait until Run.
class Server {
 public:
  explicit Server(const std::string& manager);
  ~Server();
  Server(const Server&) = delete;

  /// Serves until Stop, and then until nothing runs any more. New requests find no socket after that.
  void Run();
  /// Sends slow clients the rest of their answers. Another process may serve meanwhile. Stop ends it.
  void SendRest();

  /// May be called from a signal's handler and from any thread.
  static void Stop();

 private:
  struct Impl;
  Impl* impl_;
};

}  // namespace core
