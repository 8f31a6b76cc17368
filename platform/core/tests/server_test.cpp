#include "corekit.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <random>
#include <thread>

namespace {

using namespace corekit;

class ServerTest : public CoreTest {
 protected:
  static long MemoryMib() {
    return str::Int(testkit::Shell("awk '/^VmRSS/ { print int($2 / 1024) }' /proc/$(pgrep -f '^bin/core trial')/status").text);
  }
};

// Whatever comes in at the doors: the process lives, its memory stays small, and others are served meanwhile.
TEST_F(ServerTest, BearsWhatIsNoRequest) {
  std::mt19937 random(7);
  const auto noise = [&random](size_t size) {
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
  };
  std::string records;
  for (int i = 0; i < 1000000; ++i) records += std::string("\4\0\0\0\0\0\0\0a=bc", 12);
  const std::string whole = Bytes("func=note&out=xml", {}, 8);
  const std::string endless = whole.substr(0, whole.size() - 8) + std::string("\x15\0\0\0\0\0\0\0", 8) +
                              "REQUEST_METHOD=POST!!" + std::string(8, '\0') + std::string(50 << 20, 'x');
  const std::vector<std::string> all = {"",
                                        noise(1),
                                        noise(10000),
                                        noise(1 << 20),
                                        std::string(8, '\xff'),
                                        std::string("\xff\xff\xff\x7f", 4),
                                        std::string(64, '\0'),
                                        "GET / HTTP/1.1\r\n\r\n",
                                        whole.substr(0, whole.size() / 2),
                                        records,
                                        endless};
  const long before = MemoryMib();
  for (const char* door : {"tmp/trial.sock", "tmp/trial.adm.sock"}) {
    for (const auto& bytes : all) {
      const Socket left_open(door);
      left_open.Send(bytes);
      const auto start = std::chrono::steady_clock::now();
      EXPECT_EQ(Error(Ask("func=auth")), "") << bytes.size();
      EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2)) << bytes.size();
    }
  }
  EXPECT_LT(MemoryMib() - before, 100);
}

// Nor can they take what others need: its places, its memory, or the next process's start.
TEST_F(ServerTest, LetsNobodyHoldItUp) {
  const Socket half("tmp/trial.sock");
  half.Send(Bytes("func=auth&out=xml").substr(0, 20));
  std::vector<std::unique_ptr<Socket>> silent;
  for (int i = 0; i < 1100; ++i) silent.push_back(std::make_unique<Socket>("tmp/trial.sock"));
  EXPECT_TRUE(Ask("func=auth").GetNode("/doc"));
  EXPECT_EQ(Error(Browser("bob", "bob's:word").Ask("func=note")), "");
  const Socket stuck("tmp/trial.sock");
  stuck.Send(Bytes("func=auth&out=xml&username=stone&password=x"));
  usleep(300000);
  const auto start = std::chrono::steady_clock::now();
  Restart();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  EXPECT_THAT(half.Receive(), testing::HasSubstr("unavailable"));
  EXPECT_THAT(stuck.Receive(), testing::HasSubstr("<error"));
}

// A module that restarts the core takes nobody's answer away.
TEST_F(ServerTest, AnswersEverybodyWhileItRestarts) {
  constexpr int kClients = 64, kRequests = 150;
  std::atomic<int> answered{0}, wrong{0};
  std::vector<std::thread> clients;
  for (int client = 0; client < kClients; ++client) {
    clients.emplace_back([&] {
      for (int i = 0; i < kRequests; ++i) {
        std::string answer;
        for (int attempt = 0; attempt < 2000; ++attempt) {
          const Socket core("tmp/trial.sock");
          if (core.Connected()) {
            core.Send(Bytes("func=auth&out=xml"));
            answer = core.Receive();
            break;
          }
          usleep(10000);
        }
        ++(answer.find("<doc") != std::string::npos ? answered : wrong);
      }
    });
  }
  Restart();
  Restart();
  for (auto& client : clients) client.join();
  EXPECT_EQ(answered, kClients * kRequests);
  EXPECT_EQ(wrong, 0);
}

}  // namespace
