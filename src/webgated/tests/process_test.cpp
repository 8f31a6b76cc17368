#include <atomic>

#include "front.h"

using testing::HasSubstr;

namespace {

std::string Answer(const Core::Request&) {
  return "Content-Type: text/plain\n\nhere";
}

/// A file that a client reads slowly, so that the connection outlives everything else.
class Download {
 public:
  explicit Download(const std::string& path) : client_(Front::Ip()) {
    client_.Send("GET " + path + " HTTP/1.0\r\n\r\n");
    client_.Read("\r\n\r\n");
  }
  std::string Finish() const { return client_.Read(); }

 private:
  const Client client_;
};

void Restart() {
  const int old = Front::Pid();
  kill(old, SIGHUP);
  EXPECT_TRUE(Soon([old] { return Front::Pid() && Front::Pid() != old; })) << Front::Log();
}

}  // namespace

TEST(Process, RestartsWithoutLosingAConnection) {
  const Core core("panvera", Answer);
  const Front front;
  std::string large;
  for (int i = 0; large.size() < 50'000'000; ++i) large += std::to_string(i) + ' ';
  testkit::WriteFile("skins/large.js", large);
  const Download download("/manimg/large.js");

  std::atomic<bool> stop = false;
  std::atomic<int> good = 0, bad = 0;
  std::thread clients([&] {
    while (!stop) {
      ++(Front::Get("/panvera").ends_with("\r\n\r\nhere") ? good : bad);
      axo_proc::Sleep(10);
    }
  });
  for (int i = 0; i < 3; ++i) {
    axo_proc::Sleep(200);
    Restart();
  }
  axo_proc::Sleep(200);
  stop = true;
  clients.join();
  EXPECT_EQ(bad, 0);
  EXPECT_GT(good, 30);
  EXPECT_EQ(Front::Processes().size(), 2u);  // the first one still serves the download
  EXPECT_TRUE(download.Finish() == large);
  EXPECT_TRUE(Soon([] { return Front::Processes().size() == 1; }));
}
