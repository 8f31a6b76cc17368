#pragma once
#include <memory>
#include <string>

#include "kit/server.h"

namespace testkit {

/// A database server that belongs to the test: its data and its socket are in the test's folder, it has no port, and it
/// ends with the test. Its user "root" or "postgres" needs no password.
///
/// A file of tests shares one of each, since starting it takes a second or two: DbServer::Get("mysql").
class DbServer {
 public:
  /// "mysql" or "postgresql".
  static DbServer& Get(const std::string& type);
  /// Ends those that were started. The test program does it behind its last test.
  static void EndAll();

  const std::string& User() const { return user_; }
  const std::string& Socket() const { return socket_; }
  /// Its process, for tests that let it die.
  pid_t Pid() const { return server_->Pid(); }

 private:
  explicit DbServer(const std::string& type);

  std::string user_;
  std::string socket_;
  std::unique_ptr<Server> server_;
};

}  // namespace testkit
