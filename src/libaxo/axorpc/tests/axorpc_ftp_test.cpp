/*
 * Drives the Ftp client against a real vsftpd and compares what the client reports with what then
 * stands in the server's folder ftp, read straight from the disk. The suite's set-up prepares the
 * certificate, the server on port 21 and a tiny disk once, so the tests share them. Errors are
 * checked through Caught, which yields a short text, or "nothing" for a call that threw nothing.
 * Tests that pass through a failure also look for leftovers on both sides.
 */
#include <kit/caught.h>
#include <kit/ftpd.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axorpc_ftp.h>
#include <libaxo/reshandle.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <sstream>
#include <thread>
#include <vector>

using axo_rpc::Ftp;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const testkit::Needs packages("vsftpd");

class FtpClient : public testkit::Secluded {
 protected:
  static void SetUpTestSuite() {
    // Without the secluded place nothing below runs, so no disk is mounted and no authority is
    // trusted outside it.
    if (!Enter()) return;
    testkit::Certificate("localhost");
    testkit::TrustOwnAuthority();
    testkit::PrepareFtpd();
    // A disk of 64 kB, so that the million bytes fetched to it in LeavesNothingByHalf surely don't
    // fit.
    testkit::Must("mkdir small && mount -t tmpfs -o size=64k none small");
    server_ = testkit::StartFtpd(21, "-ossl_enable=YES -orsa_cert_file=$PWD/localhost.pem");
  }
};

// What stands on the server.
std::string Tree() {
  // Each newline becomes a space, so an expected text ends in a space too, as in "./base ./base/x
  // ". Whatever is left in ftp by others shows up here as well.
  return testkit::Shell("cd ftp && find . -mindepth 1 | sort | tr '\\n' ' '").text;
}

std::string Get(Ftp& ftp, const std::string& path) {
  std::ostringstream out;
  ftp.Get(path, out);
  return out.str();
}

// Six rounds, three addresses in two modes, all work in the same folder base/x. Each deletes "a"
// at its end, because the next one expects to find only ./base and ./base/x.
TEST_F(FtpClient, KeepsFilesOnAServer) {
  const std::string text(1'000'000, 'x');
  WriteFile("large", text);
  for (const char* url : {"ftp://localhost/base//x/", "localhost:21/base/x", "ftps://localhost/base/x"}) {
    for (const auto mode : {Ftp::Passive, Ftp::Active}) {
      SCOPED_TRACE(std::string(url) + (mode == Ftp::Active ? " active" : " passive"));
      Ftp ftp(url, "bob", "secret", 10);
      ftp.SetMode(mode);
      EXPECT_TRUE(ftp.Put("large", "a/b/c #1.txt"));
      std::istringstream in("small");
      EXPECT_TRUE(ftp.Put(in, "a/2"));
      StringList names;
      ftp.List("a", names);
      EXPECT_THAT(names, UnorderedElementsAre("b", "2"));
      ftp.List(names);
      // The list still held "b" and "2" from the call before, so this also shows that List
      // replaces the names and doesn't add to them.
      EXPECT_THAT(names, ElementsAre("a"));
      EXPECT_EQ(Get(ftp, "a/2"), "small");
      // The old copy is twice as long as the file to come. If Get wrote over it without cutting
      // it, a million old bytes would remain at the end.
      WriteFile("copy", text + text);
      ftp.Get("a/b/c #1.txt", "copy");
      // Compared outside the matcher, so that a failure doesn't print a million letters.
      EXPECT_TRUE(ReadFile("copy") == text);
      ftp.Delete("a/2");
      EXPECT_EQ(Tree(), "./base ./base/x ./base/x/a ./base/x/a/b ./base/x/a/b/c #1.txt ");
      ftp.Delete("a");
      EXPECT_EQ(Tree(), "./base ./base/x ");
    }
  }
  // From the folder of the login, one at a time, and without a word when that fails.
  Ftp ftp("ftp://localhost/base", "bob", "secret", 10);
  ftp.MkPath("new");
  ftp.MkPath("/new/inner");
  ftp.MkPath("missing/inner");
  EXPECT_EQ(Tree(), "./base ./base/x ./new ./new/inner ");
}

TEST_F(FtpClient, DeletesALinkAndNotWhatItLeadsTo) {
  WriteFile("ftp/kept/file", "text");
  // The link leads to a folder beside the tree. A Delete that went through it would remove
  // kept/file before the tree itself.
  const auto made = testkit::Shell("mkdir ftp/tree && ln -s ../kept ftp/tree/link && chown -R daemon ftp");
  ASSERT_EQ(made.code, 0) << made.text;
  Ftp("localhost", "bob", "secret", 10).Delete("tree");
  EXPECT_FALSE(fs::exists("ftp/tree"));
  EXPECT_TRUE(fs::exists("ftp/kept/file"));
}

// Read as parts of an address, these once led to the files of others.
TEST_F(FtpClient, TakesNamesAsTheyAre) {
  Ftp ftp("localhost/my%20files", "bob", "secret", 10);
  WriteFile("small.txt", "text");
  // Each odd name turns into a neighbour's when read as part of an address: "a?b" and "a;type=a"
  // would be cut to "a", and "a%41" would become "aA". That is why both "a" and "aA" are here to
  // be hit by mistake.
  const StringVector folders = {"a", "a?b", "a;type=a", "aA", "a%41", "a+b&c"};
  for (const auto& folder : folders) EXPECT_TRUE(ftp.Put("small.txt", folder + "/50%.txt"));
  StringList names;
  ftp.List(names);
  EXPECT_THAT(names, testing::UnorderedElementsAreArray(folders));
  for (const char* folder : {"a?b", "a;type=a", "a%41", "a+b&c"}) ftp.Delete(folder);
  EXPECT_EQ(Get(ftp, "a/50%.txt") + Get(ftp, "aA/50%.txt"), "texttext");
  ftp.List(names);
  EXPECT_THAT(names, UnorderedElementsAre("a", "aA"));
  // In the address %20 does stand for a space, so the folder made above is "my files", while a
  // name given to a call is taken letter by letter.
  Ftp("localhost", "bob", "secret", 10).Delete("my files");
}

TEST_F(FtpClient, LeavesNothingByHalf) {
  Ftp ftp("ftp://localhost/half", "bob", "secret", 10);
  const std::string query = "rpc query";
  // The failure must come without an empty local file, which could pass for a fetched one.
  EXPECT_EQ(Caught([&] { ftp.Get("missing", "copy"); }), query);
  EXPECT_FALSE(fs::exists("copy"));
  WriteFile("large", std::string(1'000'000, 'x'));
  ASSERT_TRUE(ftp.Put("large", "large"));
  EXPECT_EQ(Caught([&] { ftp.Get("large", "small/copy"); }), query) << "the disk is full";
  EXPECT_FALSE(fs::exists("small/copy"));
  EXPECT_EQ(Caught([&] { ftp.Get("large", "missing/copy"); }), query);

  EXPECT_EQ(Caught([&] { ftp.Put("missing", "new"); }), query);
  // Hands out 100 blocks of 4096 bytes, 409,600 in all, and then throws. By then the upload has
  // data to send, so a part of "new" could be left on the server.
  struct : std::streambuf {
    int_type underflow() override {
      if (count-- == 0) throw std::runtime_error("bad sector");
      setg(text, text, text + sizeof text);
      return *text;
    }
    int count = 100;
    char text[4096] = {};
  } damaged;
  std::istream unreadable(&damaged);
  EXPECT_EQ(Caught([&] { ftp.Put(unreadable, "new"); }), query);
  StringList names;
  // Neither of the two failed uploads may have left "new" behind.
  ftp.List(names);
  EXPECT_THAT(names, ElementsAre("large"));
}

// Where the server's disk is another one, that may tell only at the end that it is full.
TEST_F(FtpClient, SeesThatTheServerHasKeptOnlyAPart) {
  struct : std::streambuf {
    int_type underflow() override {
      if (count-- == 0) {
        // All 256 blocks, 1,048,576 bytes, are handed out by now. The end of the stream is held
        // back for up to ten seconds until the server's file has them all, and then the file is
        // cut to 1000 bytes. The sending itself thus goes well, and only the size on the server
        // tells of the loss.
        testkit::Must("for i in $(seq 100); do [ $(stat -c %s ftp/part/new) = 1048576 ] && break; sleep 0.1; done; "
                      "truncate -s 1000 ftp/part/new");
        return traits_type::eof();
      }
      setg(text, text, text + sizeof text);
      return *text;
    }
    int count = 256;
    char text[4096] = {};
  } source;
  std::istream in(&source);
  Ftp ftp("ftp://localhost/part", "bob", "secret", 10);
  EXPECT_FALSE(ftp.Put(in, "new"));
  EXPECT_FALSE(fs::exists("ftp/part/new"));
}

// Cron starts the backups of all servers at the same second.
TEST_F(FtpClient, MakesFoldersThatOthersMakeToo) {
  WriteFile("small.txt", "text");
  std::atomic<int> stored = 0;
  for (int round = 0; round < 20; ++round) {
    const std::string folder = "at once/" + std::to_string(round) + "/same/";
    // Declared after folder, so that it is destroyed first: the jthreads join there, at the end of
    // each round, while the folder name they refer to still lives. The name is captured by value
    // because the loop moves on.
    std::vector<std::jthread> servers;
    for (const char* name : {"a", "b", "c", "d"})
      servers.emplace_back([&, name] {
        EXPECT_EQ(Caught([&] { stored += Ftp("localhost", "bob", "secret", 10).Put("small.txt", folder + name); }),
                  "nothing");
      });
  }
  EXPECT_EQ(stored, 80);
  Ftp("localhost", "bob", "secret", 10).Delete("at once");
}

TEST_F(FtpClient, DeletesNothingForAFileThatCannotTakeItsName) {
  // RNFR is the command with which a rename begins, so this second server refuses every rename. A
  // client that cleared the way by deleting "old" first would then have lost it.
  const auto server = testkit::StartFtpd(22, "-ocmds_denied=RNFR");
  Ftp ftp("ftp://localhost:22/names", "bob", "secret", 10);
  WriteFile("small.txt", "text");
  for (const char* name : {"old", "new"}) ASSERT_TRUE(ftp.Put("small.txt", name));
  EXPECT_EQ(Caught([&] { ftp.Rename("new", "old"); }), "rpc query");
  StringList names;
  ftp.List(names);
  EXPECT_THAT(names, UnorderedElementsAre("old", "new"));
}

TEST_F(FtpClient, RefusesWhatCannotBeAName) {
  Ftp ftp("localhost", "bob", "secret", 10);
  WriteFile("ftp/victim", "text");
  // A line end closes an FTP command. Sent on as it is, this name would make the rest a command of
  // its own and delete the victim.
  const std::string command = "x\r\nDELE victim";
  // An encoded zero byte is refused, though "a%41" is a fine name in TakesNamesAsTheyAre. So are
  // the empty name and one of 5000 letters.
  const std::function<void()> cases[] = {[&] { ftp.Delete(command); }, [&] { ftp.MkPath(command); },
                                         [&] { Get(ftp, command); },   [&] { ftp.Delete("a%00b"); },
                                         [&] { ftp.Delete(""); },      [&] { ftp.MkPath(std::string(5000, 'a')); }};
  for (const auto& call : cases) EXPECT_EQ(Caught(call), "invalid_url ");
  EXPECT_TRUE(fs::exists("ftp/victim"));
}

TEST_F(FtpClient, TakesNoListingThatWouldFillTheMemory) {
  testkit::Must("mkdir ftp/many && cd ftp/many && seq 150000 | xargs touch");
  StringList names;
  EXPECT_EQ(Caught([&] { Ftp("localhost", "bob", "secret", 10).List("many", names); }), "rpc query");
  // Some names may have arrived before the error, but fewer than 120,000 of the 150,000, so the
  // reading stopped before the end.
  EXPECT_LT(names.size(), 120'000U);
  testkit::Must("rm -r ftp/many");
}

// The panel chooses active mode by itself where the server's own ports are closed. A distant one leaves any program
// here the time to see at which port it is awaited.
TEST_F(FtpClient, GivesNoFileToWhoComesBeforeTheServer) {
  testkit::Must(
      "mkdir -p /run/netns && ip netns add far && ip link add near type veth peer name far netns far && "
      "ip addr add 192.0.2.1/24 dev near && ip link set near up && ip -n far addr add 192.0.2.2/24 dev far && "
      "ip -n far link set far up && ip netns exec far tc qdisc add dev far root tbf rate 64kbit burst 200 latency 5s");
  const testkit::Server server("ip netns exec far vsftpd vsftpd.conf", "ip netns exec far ss -Hltn | grep -q :21",
                               SIGTERM);
  WriteFile("letters", "text");
  std::string stolen;
  std::jthread thief([&](const std::stop_token& end) {
    const std::string own = ": 010200C0:", waits = " 00000000:0000 0A ";
    while (!end.stop_requested()) {
      std::istringstream sockets(ReadFile("/proc/net/tcp"));
      for (std::string line; std::getline(sockets, line);) {
        const size_t at = line.find(own);
        if (at == line.npos || line.find(waits) == line.npos) continue;
        const axo_net::SockAddr port("192.0.2.1", std::stoi(line.substr(at + own.size(), 4), nullptr, 16));
        const ResHandle socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        char piece[100];
        if (connect(socket, port.addr(), port.addrsize()) != 0) continue;
        if (const ssize_t got = read(socket, piece, sizeof piece); got > 0) stolen.append(piece, got);
      }
    }
  });
  // The thief is already looking for ports when the transfer begins. If the client took the first
  // connection that came, the letters would go to it and not to the server.
  Ftp ftp("192.0.2.2", "bob", "secret", 10);
  ftp.SetMode(Ftp::Active);
  std::string failure = Caught([&] { ftp.Put("letters", "letters"); });
  thief.request_stop();
  // The thread appends to stolen without a lock, so it must have ended before the text is read.
  thief.join();
  // One comparison for two rules: any error changes the first word, and any stolen byte is added
  // after it.
  EXPECT_EQ(failure + stolen, "nothing");
  EXPECT_EQ(ReadFile("ftp/letters"), "text");
}

// A customer's own server names the port to which his file goes, such as Apache's behind nginx, which believes root.
TEST_F(FtpClient, IsNobodyForTheFirewall) {
  Ftp ftp("127.0.0.1", "bob", "secret", 10);
  StringList names;
  ftp.List(names);
  // Looks for a connection whose remote port is 21, hexadecimal 0015, in state 01, established,
  // and owned by user 65534. The client must still be in scope here, with its connection open.
  EXPECT_THAT(ReadFile("/proc/net/tcp"), testing::ContainsRegex(":0015 01 [0-9A-F: ]* 65534 "));
}

TEST_F(FtpClient, TrustsOnlyWhoIsWhoHeSaysHeIs) {
  const auto login = [](const char* url, const char* user) {
    StringList names;
    return Caught([&] { Ftp(url, user, "secret", 10).List(names); });
  };
  EXPECT_EQ(login("ftps://localhost", "bob"), "nothing");
  EXPECT_EQ(login("ftps://localhost", "eve"), "rpc query");
  EXPECT_EQ(login("ftps://127.0.0.1", "bob"), "rpc query") << "another name";
  testkit::Uncover("/etc/ssl/certs");
  EXPECT_EQ(login("ftps://localhost", "bob"), "rpc query") << "an unknown authority";
  // The set-up runs only once, so the authority is put back for the tests that may follow.
  testkit::TrustOwnAuthority();
}

}  // namespace
