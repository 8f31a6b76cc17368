/*
 * Checks the server's processes more than its answers: restarts, extra workers, scarce
 * descriptors, changed settings and its life as a system service. Front::Pid gives the current
 * master and Front::Processes all that run in the test's folder, so tests look at them before and
 * after an event. Lists of silent Clients or a half-read Download keep connections open meanwhile,
 * while plain requests show whether others are still served. A limit on descriptors is set before
 * Front is built where the server is to inherit it.
 */
#include <sys/resource.h>

#include <atomic>

#include "front.h"
#include "kit/system.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

std::string Answer(const Core::Request&) {
  return "Content-Type: text/plain\n\nhere";
}

/// A file that a client reads slowly, so that the connection outlives everything else.
class Download {
 public:
  explicit Download(const std::string& path) : client_(Front::Ip()) {
    client_.Send("GET " + path + " HTTP/1.0\r\n\r\n");
    // Stops behind the headers. The buffers in between fill up and the server can't finish sending
    // until Finish reads the rest.
    client_.Read("\r\n\r\n");
  }
  std::string Finish() const { return client_.Read(); }

 private:
  const Client client_;
};

void Restart() {
  ASSERT_TRUE(Soon([] { return Front::Pid() != 0; })) << "a signal to 0 would reach the tests";
  const int old = Front::Pid();
  kill(old, SIGHUP);
  // A pid of 0 in between doesn't count as the new one. The old process may still be busy with its
  // connections when this returns.
  EXPECT_TRUE(Soon([old] { return Front::Pid() && Front::Pid() != old; })) << Front::Log();
}

}  // namespace

TEST(Process, RestartsWithoutLosingAConnection) {
  const Core core("panvera", Answer);
  const Front front;
  std::string large;
  // Running numbers make a missing, doubled or swapped piece visible, and 50 MB are far more than
  // socket buffers hold.
  for (int i = 0; large.size() < 50'000'000; ++i) large += std::to_string(i) + ' ';
  testkit::WriteFile("skins/large.js", large);
  const Download download("/manimg/large.js");

  std::atomic<bool> stop = false;
  std::atomic<int> good = 0, bad = 0;
  std::thread clients([&] {
    while (!stop) {
      // A new connection each time, so that some are likely to fall right into a restart. A
      // refused or broken one gives an empty or short text and counts as bad.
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
  EXPECT_GT(good, 5);
  EXPECT_EQ(Front::Processes().size(), 2u);  // the first one still serves the download
  // Compared inside EXPECT_TRUE, so that a failure doesn't print 50 MB.
  EXPECT_TRUE(download.Finish() == large);
  // With the download done, the first process has nothing left to do and must end by itself.
  EXPECT_TRUE(Soon([] { return Front::Processes().size() == 1; }));
}

TEST(Process, LeavesMoreConnectionsToWorkers) {
  // Without a configuration file, the command line holds for all of its processes.
  const Front front("--redirect --timeout 4 " + Front::Ip(), "");
  const std::string redirect = "HTTP/1.1 301 ";
  std::list<Client> idle;
  for (int i = 0; i < 600; ++i) {
    // Each connection has an address of its own, so no limit for a single address applies: the one
    // with i = 250 comes from 127.0.2.1.
    idle.emplace_back(Front::Ip(), str::Format("127.0.%d.%d", 1 + i / 250, 1 + i % 250));
    if (i % 100) continue;
    EXPECT_THAT(Front::Get("/"), StartsWith(redirect)) << i;
  }
  EXPECT_GE(Front::Processes().size(), 3u);
  // The new process must redirect as well, though the options stood only on the command line of
  // the first.
  Restart();
  EXPECT_THAT(Front::Get("/"), StartsWith(redirect));
  // Who says nothing has to go, and then the processes that served him do.
  EXPECT_EQ(idle.front().Read(), "");
  EXPECT_EQ(idle.back().Read(), "");
  EXPECT_TRUE(Soon([] { return Front::Processes().size() == 1; })) << Front::Log();
}

TEST(Process, AnswersAmongThousandsWhoOnlyHoldAPlace) {
  const rlimit files{16384, 16384};
  // The test needs a descriptor for each client, and the server inherits the limit because it is
  // started afterwards.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &files), 0);
  const Core core("panvera", Answer);  // a form that is begun costs a second descriptor
  const Front front;
  // The size can be set from outside for a heavier run. The addresses below allow for this: number
  // 1500 of 3000 comes from 127.0.8.1.
  const int crowd = getenv("CROWD") ? std::stoi(getenv("CROWD")) : 3000;
  std::list<Client> slow;
  auto longest = std::chrono::steady_clock::duration::zero();
  for (int i = 0; i < crowd; ++i) {
    // One half comes from a single address, and every other one says nothing at all.
    slow.emplace_back(Front::Ip(), i < crowd / 2 ? "127.0.1.1" : str::Format("127.0.%d.%d", 2 + i / 250, 1 + i % 250));
    // One byte of 9999 keeps the request unfinished, so that the server has to hold on to it.
    if (i % 2) slow.back().Send("POST /panvera HTTP/1.1\r\nContent-Length: 9999\r\n\r\nx");
    if (i % 100) continue;
    const auto asked = std::chrono::steady_clock::now();
    ASSERT_THAT(Front::Get("/panvera"), testing::EndsWith("here")) << i;
    longest = std::max(longest, std::chrono::steady_clock::now() - asked);
  }
  long kib = 0;
  for (const int pid : Front::Processes()) {
    const std::string status = axo_file::ReadE(str::Format("/proc/%d/status", pid));
    // Skips the six characters of the label and takes the number behind it, which Linux gives in
    // KiB.
    kib += str::Int(str::Trim(status.substr(status.find("VmRSS:") + 6, 12)));
  }
  std::cout << "longest answer " << longest / std::chrono::milliseconds(1) << " ms, " << kib / 1024 << " MiB\n";
  EXPECT_LT(longest, std::chrono::seconds(10));
  // 200 << 10 KiB are 200 MiB for all processes together.
  EXPECT_LT(kib, 200 << 10);
}

TEST(Process, AnswersWhileFiveHostsUploadHundredsOfFiles) {
  const rlimit files{16384, 16384};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &files), 0);
  const Core core("panvera", Answer);
  const Front front;
  std::list<Client> uploads;
  for (int i = 0; i < 1500; ++i) {
    uploads.emplace_back(Front::Ip(), str::Format("127.0.1.%d", 1 + i % 5));
    // Each upload lacks 10000 of its 70000 bytes and so stays open; together they have sent up to
    // 90 million bytes.
    uploads.back().Send("POST /panvera HTTP/1.1\r\nContent-Length: 70000\r\n\r\n" + std::string(60000, 'x'));
  }
  for (int i = 0; i < 5; ++i) EXPECT_THAT(Front::Get("/panvera"), testing::EndsWith("here")) << i;
}

TEST(Process, GoesOnWithoutRoomForAnother) {
  const Front front;
  const int master = Front::Pid();
  const rlimit files{257, 257};
  // Lowers the limit of the running master alone. The test keeps its own and can open 300
  // connections, more than the master has descriptors for.
  ASSERT_EQ(prlimit(master, RLIMIT_NOFILE, &files, nullptr), 0);
  {
    std::list<Client> many;
    for (int i = 0; i < 300; ++i) many.emplace_back(Front::Ip());
    EXPECT_TRUE(Soon([] { return Front::Log().find("Can't start a worker") != std::string::npos; }));
  }
  // The crowd has hung up at the end of the block, so the same master must have room again.
  EXPECT_THAT(Front::Get("/none"), StartsWith("HTTP/1.1 404 "));
  EXPECT_EQ(Front::Pid(), master);
}

TEST(Process, FollowsItsConfiguration) {
  const auto block = [](int port) { return str::Format("listen {\n ip %s\n port %d\n}\n", Front::Ip().c_str(), port); };
  const auto listens = [](int port) { return bool(Client(Front::Ip(), "127.0.0.1", port)); };
  const Front front("", block(1500) + block(1501));
  EXPECT_TRUE(Soon([&] { return listens(1501); }));
  // 1500 is in both versions, 1501 goes and 1502 comes, so one restart shows all three cases.
  testkit::WriteFile("etc/webgated.conf", block(1500) + block(1502));
  const int old = Front::Pid();
  EXPECT_EQ(testkit::Shell("sbin/webgated --restart").code, 0);
  // Checked without waiting: the command may return only when the new process has taken over.
  EXPECT_NE(Front::Pid(), old);
  EXPECT_TRUE(Soon([&] { return listens(1502); }));
  EXPECT_TRUE(listens(1500) && !listens(1501));
  // A file that makes no sense leaves everything as it is.
  testkit::WriteFile("etc/webgated.conf", "listen { ip nowhere }");
  Restart();
  // The broken file names neither port, so the server must have kept its earlier settings, even
  // though a new process runs.
  EXPECT_TRUE(listens(1500) && listens(1502));
  EXPECT_THAT(Front::Log(), HasSubstr("Bad ip 'nowhere'"));
  testkit::WriteFile("etc/webgated.conf", "listen {\n cert none\n certkey none\n ip " + Front::Ip() + "\n}\n");
  Restart();
  // 1502 is not in this file. That it still listens shows that a certificate that can't be read
  // makes the server refuse the whole file.
  EXPECT_TRUE(Soon([&] { return listens(1500) && listens(1502); }));
  // A program that can't be started leaves the running one where it is.
  const int last = Front::Pid();
  EXPECT_EQ(testkit::Shell("mv sbin/webgated webgated").code, 0);
  // A bare signal instead of Restart, which would wait for a new pid that must not come here.
  kill(last, SIGHUP);
  EXPECT_TRUE(Soon([] { return Front::Log().find("This one goes on") != std::string::npos; }));
  EXPECT_TRUE(Front::Pid() == last && listens(1500));
  EXPECT_EQ(testkit::Shell("mv webgated sbin/webgated").code, 0);
  Restart();
  // The hard way: whoever is connected has to come again.
  const Client connected(Front::Ip());
  // The empty line is missing, so the request stays open and the restart that follows leaves its
  // old process alive.
  connected.Send("GET / HTTP/1.0\r\n");
  Restart();
  // Holds the new process and the old one with the open connection; both have to be gone after the
  // forced start.
  const auto before = Front::Processes();
  EXPECT_EQ(testkit::Shell("sbin/webgated --forse").code, 0);
  EXPECT_EQ(connected.Read(), "");
  EXPECT_TRUE(Soon([&] { return listens(1500); }));
  for (const int pid : before) EXPECT_FALSE(axo_proc::Exists(pid));
  EXPECT_EQ(testkit::Shell("sbin/webgated --kill").code, 0);
  EXPECT_FALSE(listens(1500));
}

TEST(Process, IsAServiceOfTheSystem) {
  if (const auto obstacle = testkit::System::Obstacle(); !obstacle.empty()) GTEST_SKIP() << obstacle;
  const testkit::System system;
  // The download of 50 MB at 25 MB a second takes about two seconds, so the restart after half a
  // second falls into it. The shell waits for the count before it stops the service; 50000000 in
  // the output means that no byte was lost.
  const auto out = system.Run("cd " + testkit::PanelDir() + R"sh( || exit
    ln -s $PWD/etc/init.d/webgated /etc/init.d/; systemctl daemon-reload
    printf 'listen {\n ip 127.0.0.1\n}\n' >etc/webgated.conf; head -c 50000000 /dev/zero >skins/large.js
    service webgated start && curl -so /dev/null --retry 60 --retry-delay 1 --retry-connrefused http://127.0.0.1:1500/
    old=$(cat var/webgated.pid)
    curl -s --limit-rate 25M http://127.0.0.1:1500/manimg/large.js | wc -c >/tmp/got & sleep 0.5
    service webgated restart && [ $old != "$(cat var/webgated.pid)" ] && echo restarted
    wait; cat /tmp/got; service webgated stop; [ -e var/webgated.pid ] || echo stopped)sh");
  EXPECT_EQ(out.text, "restarted\n50000000\nstopped\n");
}
