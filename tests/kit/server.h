#pragma once
#include <sys/types.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "kit/testkit.h"

namespace testkit {

/// Runs a line of shell and waits for it. Throws what it printed when it fails.
void Must(const std::string& line);

/// From here on the test program has loopback for itself, so that servers may use their usual ports, and mounts that
/// nobody else sees. Returns why not, or nothing. Call it before other threads run.
std::string Seclude();

/// Puts a file or folder over one of the machine's, for a secluded program only.
void Cover(const std::string& machines, const std::string& with);
void Uncover(const std::string& machines);

/// A certificate for a host and its key, in one PEM file. Its authority's own is "ca.pem".
std::string Certificate(const std::string& host);
/// Makes it the only authority that a secluded program trusts.
void TrustOwnAuthority();

/// A server program in the foreground. It ends with the object, and with the test program in any case.
class Server {
 public:
  /// Waits until it answers on the port, or until a line of shell succeeds. `end` is the signal at which it ends.
  Server(const std::string& line, int port);
  Server(const std::string& line, const std::string& ready, int end);
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  pid_t Pid() const { return pid_; }

 private:
  void Start(const std::string& line, const std::function<bool()>& ready);

  pid_t pid_ = -1;
  int end_;
};

/// Tests with servers of their own. SetUpTestSuite begins with "if (!Enter()) return;": where there is no seclusion,
/// they are skipped.
class Secluded : public testing::Test {
 protected:
  static bool Enter() {
    obstacle_ = Seclude();
    return obstacle_.empty();
  }
  static void TearDownTestSuite() { server_.reset(); }
  void SetUp() override {
    if (!obstacle_.empty()) GTEST_SKIP() << obstacle_;
  }

  inline static std::string obstacle_;
  inline static std::unique_ptr<Server> server_;
};

/// A server that is not what it should be: to each connection it sends a text, and hangs up when the other side has
/// been silent for a moment.
class Impostor {
 public:
  Impostor(int port, std::string text);
  ~Impostor();
  int Connections() const { return connections_; }

 private:
  int socket_;
  std::string text_;
  std::atomic<int> connections_ = 0;
  std::thread thread_;
};

}  // namespace testkit
