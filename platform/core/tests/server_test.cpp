/*
 * Burdens a running server with raw bytes, long lists, uploads and restarts, and checks that
 * others are still answered, that its memory stays small and that no answer gets lost. The tests
 * reach it through tmp/trial.sock and tmp/trial.adm.sock and find its process by var/trial.pid,
 * which names another one after a restart. Memory is judged by the difference of two readings, so
 * the first is taken right before the load in question.
 */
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
  // Resident memory of the process that var/trial.pid names at this moment. awk turns the kB of
  // VmRSS into whole MiB.
  static long MemoryMib() {
    return str::Int(system().Run("awk '/^VmRSS/ { print int($2 / 1024) }' /proc/$(cat var/trial.pid)/status").text);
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
  // Twelve bytes a record: the length 4 in eight bytes, lowest first, then a=bc. The size is given
  // because the zeros would end the string early. A million of them make 12 MB.
  for (int i = 0; i < 1000000; ++i) records += std::string("\4\0\0\0\0\0\0\0a=bc", 12);
  const std::string whole = Bytes("func=note&out=xml", {}, 8);
  // In place of the last eight bytes comes one more record, whose length 0x15 is the 21 characters
  // of REQUEST_METHOD=POST!!, then eight zeros and 50 MiB of content.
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
  // About 62 MiB are sent to each of the two doors, so a process that kept all of it would be over
  // the limit.
  EXPECT_LT(MemoryMib() - before, 100);
}

TEST_F(ServerTest, KeepsNoMemoryOfLongLists) {
  const auto change = [](const std::string& sql) {
    // The server works with this database too: sqlite3 waits up to 20 seconds for a lock instead
    // of failing at once.
    EXPECT_EQ(system().Run("sqlite3 -cmd '.timeout 20000' etc/trial_core.db \"" + sql + "\"").code, 0);
  };
  change(
      "WITH RECURSIVE n(i) AS (SELECT 1000 UNION ALL SELECT i + 1 FROM n WHERE i < 100000) "
      "INSERT INTO note (id, owner, text, kind, active) SELECT i, 'bob', 'long ' || i, 'idea', 'on' FROM n");
  const Browser bob("bob", "bob's:word");
  const long before = MemoryMib();
  std::vector<std::thread> clients;
  // Ids 1000 to 100000 make 99001 rows. Four clients ask for all of them at the same time, and the
  // last row has to be there.
  for (int i = 0; i < 4; ++i)
    clients.emplace_back([&bob] { EXPECT_TRUE(bob.Ask("func=note").GetNode("/doc/elem[text='long 100000']")); });
  for (auto& client : clients) client.join();
  EXPECT_LT(MemoryMib() - before, 100);
  change("DELETE FROM note WHERE id >= 1000");
}

// One part of a form with the boundary X. The closing --X-- is left to the caller, and an empty
// file name makes it a plain field.
std::string Field(const std::string& name, const std::string& value, const std::string& file = {}) {
  return "--X\r\nContent-Disposition: form-data; name=\"" + name + "\"" +
         (file.empty() ? "" : "; filename=\"" + file + "\"") + "\r\n\r\n" + value + "\r\n";
}

// The files of a request never come into memory by themselves, and leave nothing on the disk.
TEST_F(ServerTest, TakesUploadsOfAnySize) {
  const Browser bob("bob", "bob's:word");
  const Environment env = {{"HTTP_COOKIE", "trialses5=" + bob.Id()}};
  const std::string type = "multipart/form-data; boundary=X", form = Field("out", "xml");
  // A zero byte, then 500000 line ends with two dashes: each looks like the start of the boundary
  // until the next byte turns out to be no X.
  std::string content("\0", 1);
  for (int i = 0; i < 500000; ++i) content += str::Str(i) + "\r\n--";
  std::string back = Post(type, form + Field("f", content, "a b") + Field("func", "parcel") + "--X--", env);
  EXPECT_THAT(str::GetWord(back, std::string("\n\n")), testing::HasSubstr("filename*=UTF-8''a%20b"));
  // EXPECT_EQ would print megabytes when it fails.
  EXPECT_TRUE(back == content);

  const std::string piece(1 << 20, 'x');
  // The socket is returned open, with begin and mib pieces sent; length is only what the header
  // promises. Whoever drops the result breaks the connection off.
  const auto send = [&](const std::string& begin, int mib, size_t length) {
    auto socket = std::make_unique<Socket>("tmp/trial.sock");
    socket->Send(
        Bytes(
            "",
            {env[0], {"REQUEST_METHOD", "POST"}, {"CONTENT_TYPE", type}, {"CONTENT_LENGTH", std::to_string(length)}}) +
        begin);
    for (int i = 0; i < mib; ++i) socket->Send(piece);
    return socket;
  };
  const long before = MemoryMib();
  const std::string begin = form + Field("func", "note") + Field("f", "", "a"), end = "\r\n--X--";
  const auto large = send(begin, 300, begin.size() + (300 << 20) + end.size());
  // All but the end has been sent, so this reads the memory while the request is unfinished.
  EXPECT_LT(MemoryMib() - before, 100);
  large->Send(end);
  EXPECT_THAT(large->Receive(), testing::HasSubstr("<doc"));
  EXPECT_LT(MemoryMib() - before, 100);

  // Half a form changes nothing.
  send(form + Field("func", "note.edit") + Field("sok", "ok") + Field("kind", "idea") + Field("text", "half") +
           Field("f", "", "a"),
       10, 20 << 20);
  EXPECT_THAT(send("", 0, 3000000000)->Receive(), testing::HasSubstr("too_large"));
  // The socket of that form was dropped after 10 of the 20 MiB it promised, so note.edit must not
  // have run.
  EXPECT_THAT(bob.Ask("func=note").Str(), testing::Not(testing::HasSubstr("half")));
  EXPECT_EQ(system().Run("ls tmp | grep -E 'upload|parcel'; ls -l /proc/$(cat var/trial.pid)/fd | grep upload").text,
            "");
}

// Nor can they take what others need: its places, its memory, or the next process's start.
TEST_F(ServerTest, LetsNobodyHoldItUp) {
  const Socket half("tmp/trial.sock");
  half.Send(Bytes("func=auth&out=xml").substr(0, 20));
  // This makes half the client that has been silent longest, so it is the one to lose its place
  // below. With the 1999 others it makes 2000.
  usleep(1100000);
  // All places are taken by those who have just sent another byte of their forms.
  std::vector<std::unique_ptr<Socket>> silent;
  for (int i = 0; i < 1999; ++i) {
    silent.push_back(std::make_unique<Socket>("tmp/trial.sock"));
    silent.back()->Send(Bytes("", {{"REQUEST_METHOD", "POST"}, {"CONTENT_LENGTH", "9999"}}));
  }
  for (const auto& client : silent) client->Send("x");
  EXPECT_TRUE(Ask("func=auth").GetNode("/doc[@binary]"));
  EXPECT_THAT(half.Receive(), testing::HasSubstr("unavailable"));
  silent.resize(1000);

  const Socket slow("tmp/trial.sock"), stuck("tmp/trial.sock");
  slow.Send(Bytes("func=auth&out=xml").substr(0, 20));
  // The login of stone sleeps 600 times 100 ms, a whole minute, so only being stopped can end it
  // within the 25 seconds checked below.
  stuck.Send(Bytes("func=auth&out=xml&username=stone&password=x"));
  usleep(300000);
  const auto start = std::chrono::steady_clock::now();
  std::atomic<bool> restarted{false};
  std::thread restart([&restarted] {
    Restart();
    restarted = true;
  });
  // The others are served while the end waits for a long request. When that has had its time, it alone is stopped.
  std::vector<std::thread> others;
  for (int i = 0; i < 20; ++i) {
    others.emplace_back([&restarted, i] {
      while (!restarted) {
        const auto asked = std::chrono::steady_clock::now();
        const Socket core("tmp/trial.sock");
        core.Send(Bytes("func=auth&out=xml&username=sloth&password=x",
                        {{"REMOTE_ADDR", "192.0.2." + std::to_string(10 + i)}}));
        // A connection may fail between two processes; the empty string then matches whatever
        // came.
        EXPECT_THAT(core.Receive(), testing::HasSubstr(core.Connected() ? "badpassword" : ""));
        EXPECT_LT(std::chrono::steady_clock::now() - asked, std::chrono::seconds(6));
        usleep(100000);
      }
    });
  }
  for (auto& client : others) client.join();
  restart.join();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(25));
  EXPECT_THAT(slow.Receive(), testing::HasSubstr("unavailable"));
  EXPECT_THAT(stuck.Receive(), testing::HasSubstr("request_failed"));
}

// Who reads slowly gets all of his answer, though the next process serves already.
TEST_F(ServerTest, FinishesAnswersBesideItsSuccessor) {
  const std::string text(20 << 20, 'x'), body = Field("func", "parcel") + Field("f", text, "a") + "--X--";
  const Socket slow("tmp/trial.sock"), admin("tmp/trial.adm.sock");
  slow.Send(Bytes("", {{"REQUEST_METHOD", "POST"},
                       {"CONTENT_LENGTH", std::to_string(body.size())},
                       {"CONTENT_TYPE", "multipart/form-data; boundary=X"},
                       {"HTTP_COOKIE", "trialses5=" + Browser("bob", "bob's:word").Id()}}) +
            body);
  usleep(1000000);
  admin.Send(Bytes("func=exit&out=xml"));
  const std::string pid = Text(axo_xml::XmlString(admin.Receive()), "/doc/pid");
  // Waits up to ten seconds until the pid file no longer names the old process, and only then
  // starts the next one.
  system().Run("for i in $(seq 100); do [ \"$(cat var/trial.pid)\" != " + pid + " ] && break; sleep 0.1; done");
  Start();
  EXPECT_TRUE(Ask("func=auth").GetNode("/doc"));
  // The old process is still there, since slow hasn't read its 20 MiB yet.
  EXPECT_EQ(system().Run("[ -d /proc/" + pid + " ]").code, 0);
  EXPECT_TRUE(slow.Receive().ends_with("\n\n" + text));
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
        // Only a failed connection is tried again, for about 20 seconds at most. Once connected, a
        // missing answer counts as wrong.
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
