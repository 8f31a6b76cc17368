#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axostream.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "kit/testkit.h"

namespace testkit {

/// A panel's socket that takes one request after the other, and says what came.
class FakePanel {
 public:
  FakePanel(const std::string& path, std::vector<std::string> answers) : answers_(std::move(answers)) {
    Listen(path);
    thread_ = std::thread([this] {
      for (const auto& answer : answers_) Serve([&answer](const std::string&) { return answer; });
    });
  }
  /// One that answers as long as the object lives. Callers may be killed under it: half a request isn't answered.
  using Answer = std::function<std::string(const std::string& request)>;
  FakePanel(const std::string& path, const Answer& answer) {
    Listen(path);
    thread_ = std::thread([this, answer] {
      for (bool lives = true; lives;) {
        try {
          lives = Serve(answer);
        } catch (const axo_err::Error&) {
        }
      }
    });
  }
  ~FakePanel() {
    if (answers_.empty()) shutdown(socket_, SHUT_RDWR);
    Requests();
  }

  const std::vector<std::string>& Requests() {
    if (thread_.joinable()) thread_.join();
    return requests_;
  }

 private:
  void Listen(const std::string& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, path.c_str());
    unlink(path.c_str());
    socket_ = socket(AF_UNIX, SOCK_STREAM, 0);
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0) << path;
    EXPECT_EQ(listen(socket_, 5), 0);
  }

  bool Serve(const Answer& make) {
    const ResHandle client(accept(socket_, nullptr, nullptr));
    if (!client) return false;
    axo_client::Protocol protocol;
    protocol.set_in(std::make_unique<axo_stream::Stream>(axo_stream::Stream::Socket{client}, std::ios::in));
    std::string request;
    for (auto entry = protocol.GetEnv(); !entry.empty(); entry = protocol.GetEnv()) request += entry + "\n";
    requests_.push_back(request + protocol.GetAnswer());
    const std::string answer = make(requests_.back());
    const auto sent = send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
    EXPECT_TRUE(answers_.empty() || sent == static_cast<ssize_t>(answer.size()));
    return true;
  }

  std::vector<std::string> answers_, requests_;
  ResHandle socket_;
  std::thread thread_;
};

}  // namespace testkit
