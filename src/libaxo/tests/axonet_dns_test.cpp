/*
 * Checks the DNS client against two servers on loopback addresses. For most tests the fixture
 * listens on port 53 itself and a thread plays the server: it takes the query, sends prepared
 * messages under the query's ID and closes, while the client fills the shared record list. The
 * helpers build those messages byte by byte, so the tests can also send damaged ones. The last
 * test transfers a zone from a real nsd.
 */
#include <arpa/inet.h>
#include <libaxo/axonet_dns.h>
#include <libaxo/axostr_codec.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <random>
#include <thread>

#include "kit/testkit.h"

using axo_net::DomainRecordType;
using testing::ElementsAre;

namespace {

const testkit::Needs packages("nsd");

// Addresses of this machine that nobody else uses, so that their port 53 is free.
constexpr const char* Fake = "127.53.1.1";
// The fixture still holds port 53 on the other address while nsd runs, so nsd needs one of its
// own.
constexpr const char* Real = "127.53.1.2";

std::string Hex(std::string digits) {
  std::erase(digits, ' ');
  return str::hex::Decode(digits);
}

// Two bytes, high one first, as DNS wants them: 257 becomes 01 01.
std::string Number(int value) {
  return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

/// An answer without its ID: the question "mail.zone", and records that may point to it at offset 12.
std::string Answer(int count, const std::string& records, int code = 0) {
  // With the ID's two bytes the header takes 12, so C00C points to "mail.zone" and C011, five
  // bytes on, to "zone" alone.
  return std::string{'\x84', static_cast<char>(code)} + Number(1) + Number(count) + Number(0) + Number(0) +
         "\4mail\4zone" + Hex("00 0001 0001") + records;
}

std::string Record(int type, const std::string& data, const std::string& owner = Hex("C00C")) {
  return owner + Number(type) + Number(1) + Hex("0000003C") + Number(static_cast<int>(data.size())) + data;
}

// The last number has all bits set, so it shows as 4294967295 only if it is read as unsigned.
const std::string Soa = Record(6, Hex("C00C C011 00000001 00000002 00000003 00000004 FFFFFFFF"));

class Dns : public testing::Test {
 protected:
  void SetUp() override {
    server_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{AF_INET, htons(53), {}, {}};
    inet_pton(AF_INET, Fake, &address.sin_addr);
    const int yes = 1;
    // Lets the next test bind the port again while connections of the last one still linger.
    setsockopt(server_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (bind(server_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || listen(server_, 5) != 0)
      GTEST_SKIP() << "port 53 is for root";
  }

  /// Asks a server that sends these answers and closes the connection.
  bool Ask(DomainRecordType type, const std::vector<std::string>& answers, const std::string& name = "mail.zone") {
    records_.clear();
    std::thread server([&] {
      const ResHandle client = accept(server_, nullptr, nullptr);
      unsigned char size[2];
      // Over TCP a two-byte length precedes each DNS message, high byte first.
      if (!axo_net::Receive(client, size, 2)) return;
      query_.resize(size[0] << 8 | size[1]);
      axo_net::Receive(client, query_.data(), query_.size());
      for (const auto& answer : answers) {
        // The prepared answer lacks its ID, so the length is two more than its size and the ID is
        // copied from the query.
        const std::string message = Number(static_cast<int>(answer.size()) + 2) + query_.substr(0, 2) + answer;
        // The client may hang up before all answers are sent; without the flag, SIGPIPE would end
        // the test program.
        send(client, message.data(), message.size(), MSG_NOSIGNAL);
      }
      // Closes only the sending side, so the client can read all answers and then meets the end.
      // The loop waits until the client has closed as well.
      shutdown(client, SHUT_WR);
      char rest;
      while (recv(client, &rest, 1, 0) > 0) {
      }
    });
    // Joins even when the call below throws, as destroying a running std::thread ends the program.
    // The join also makes query_ complete before a test reads it.
    const std::unique_ptr<std::thread, void (*)(std::thread*)> joined(&server, [](std::thread* t) { t->join(); });
    return axo_net::GetDomainRecords(Fake, name, type, records_);
  }

  std::vector<std::string> Lines() const {
    std::vector<std::string> lines;
    for (const auto& r : records_)
      lines.push_back(r.name + " " + r.stype() + " " + std::to_string(r.priority) + " " + r.value);
    return lines;
  }

  ResHandle server_;
  std::string query_;
  std::list<axo_net::DomainRecord> records_;
};

TEST_F(Dns, WritesEveryTypeAsText) {
  // Priority is a field of its own, so SRV 0007 0005 13C4 gives 7, then weight 5 and port 5060 in
  // the value. Signature times are unsigned seconds since 1970: FFFFFFFF falls in 2106. Type 0063
  // has no name here and leaves a blank.
  const struct {
    int type;
    std::string data, line;
  } cases[] = {
      {1, Hex("C0000201"), "A 0 192.0.2.1"},
      {28, Hex("20010DB8000000000000000000000001"), "AAAA 0 2001:db8::1"},
      {2, "\2ns" + Hex("C011"), "NS 0 ns.zone."},
      {15, Hex("000A C00C"), "MX 10 mail.zone."},
      {15, Hex("000A 00"), "MX 10 ."},
      {16, "\3one\4 two", "TXT 0 one two"},
      {33, Hex("0000 0005 13C4 C00C"), "SRV 0 5 5060 mail.zone."},
      {33, Hex("0007 0005 13C4 00"), "SRV 7 5 5060 ."},
      {43, Hex("04D2 08 02 ABCD"), "DS 0 1234 8 2 abcd"},
      {48, Hex("0101 03 08 FFFF"), "DNSKEY 0 257 3 8 //8="},
      {46, Hex("0001 08 02 0000003C FFFFFFFF 00000000 04D2 C011 FFFF"),
       "RRSIG 0 A 8 2 60 21060207062815 19700101000000 1234 zone. //8="},
      {46, Hex("0063 08 02 0000003C 00000000 00000000 04D2 00 FFFF"),
       "RRSIG 0  8 2 60 19700101000000 19700101000000 1234 . //8="},
      {51, Hex("01 00 000A 02 AB01"), "NSEC3PARAM 0 1 0 10 ab01"},
      {51, Hex("01 00 000A 00"), "NSEC3PARAM 0 1 0 10 "},
      {257, Hex("00 05") + "issueca.zone; x=1", "CAA 0 0 issue \"ca.zone\\; x=1\""},
      {257, Hex("80 05") + "iodef\"x\\;\"", "CAA 0 128 iodef \"x\\;\""},
      {257, Hex("00 05") + "issue;", "CAA 0 0 issue \"\\;\""},
      {65401, Hex("C00C"), "ALIAS 0 mail.zone."},
  };
  for (const auto& c : cases) {
    // Records of types 99 and 47 come first and must be skipped without losing the place of the
    // next one. The result is false, yet the record that was read is kept.
    EXPECT_FALSE(Ask(DomainRecordType::A, {Answer(3, Record(99, "?") + Record(47, "?") + Record(c.type, c.data))}));
    EXPECT_THAT(Lines(), ElementsAre("mail.zone. " + c.line));
  }
  // Names that point to themselves end.
  const int here = 2 + 10 + 11 + 4 + 12;
  Ask(DomainRecordType::A, {Answer(2, Record(2, Hex("C0") + static_cast<char>(here)) +
                                          Record(2, "\1a" + Hex("C0") + static_cast<char>(here + 14)))});
  EXPECT_THAT(Lines(), ElementsAre("mail.zone. NS 0 ", "mail.zone. NS 0 a.a."));
}

TEST_F(Dns, KnowsWhenTheAnswerIsComplete) {
  const std::string soa = "mail.zone. SOA 0 mail.zone. zone. 1 2 3 4 4294967295", a = "mail.zone. A 0 192.0.2.1";
  const std::string address = Record(1, Hex("C0000201"));
  // A SOA query is complete at the first SOA: the alias before it is kept, the address after it
  // isn't.
  EXPECT_TRUE(Ask(DomainRecordType::Soa, {Answer(3, Record(5, Hex("C00C")) + Soa + address)}, "mail.zone."));
  EXPECT_THAT(Lines(), ElementsAre("mail.zone. CNAME 0 mail.zone.", soa));
  EXPECT_EQ(query_.substr(2), Hex("0000 0001 0000 0000 0000") + "\4mail\4zone" + Hex("00 0006 0001"));

  // A zone transfer runs from one SOA to the next, across messages. The second SOA only marks the
  // end, so it and all that follows stay out of the list.
  EXPECT_TRUE(
      Ask(DomainRecordType::Axfr, {Answer(2, Soa + address), Answer(3, address + Soa + address), Answer(1, address)}));
  EXPECT_THAT(Lines(), ElementsAre(soa, a, a));
  EXPECT_FALSE(Ask(DomainRecordType::Axfr, {Answer(2, Soa + address)})) << "cut off";

  // The error code of the first message decides, even though a good SOA follows.
  EXPECT_FALSE(Ask(DomainRecordType::Soa, {Answer(0, "", 3), Answer(1, Soa)})) << "no such domain";
  EXPECT_FALSE(Ask(DomainRecordType::Soa, {"short"}));
  EXPECT_THAT(Lines(), ElementsAre());
  EXPECT_FALSE(axo_net::GetDomainRecords("127.53.1.9", "zone", DomainRecordType::Soa, records_)) << "nobody there";
  // A label can have 63 characters at most, so this name can't be asked for.
  EXPECT_FALSE(axo_net::GetDomainRecords(Fake, std::string(64, 'a'), DomainRecordType::Soa, records_));
  EXPECT_THROW(axo_net::GetDomainRecords("nowhere", "zone", DomainRecordType::Soa, records_), axo_err::Value);
}

TEST_F(Dns, RefusesDamagedAnswers) {
  const std::string whole = Answer(2, Record(15, Hex("000A") + "\2mx" + Hex("C011")) + Soa);
  // In turn: a pointer beyond the message, an address of three bytes, a label that claims 63
  // characters but has two, and a record cut short.
  for (const auto& bad : {Record(2, Hex("FFFF")), Record(1, "abc"), Record(2, "\77ab"), whole.substr(0, 5)}) {
    try {
      Ask(DomainRecordType::A, {Answer(1, bad)});
      FAIL();
    } catch (const axo_err::Error& e) {
      EXPECT_EQ(e.type() + " " + e.object(), "dns packet");
    }
  }
  // A chain of names, each the one before and one label more: it would double with every step.
  std::string chain = "\77" + std::string(63, 'x') + Hex("C00C");
  std::string records = Record(2, chain);
  // The first name lies at 39, and each record takes 78 bytes: head 12, label 64, pointer 2. The
  // fourth name would already need 4 * 64 + 11 = 267 bytes, past the 255 DNS allows.
  for (int i = 0, at = 39; i < 20; ++i, at += 78)
    records += Record(2, chain.substr(0, 64) + Hex("C0") + static_cast<char>(at));
  EXPECT_THROW(Ask(DomainRecordType::A, {Answer(21, records)}), axo_err::Error);

  // The fixed seed makes each run damage the same bytes. Whether a message is refused or accepted
  // doesn't matter, only that the call returns and the list stays short.
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    std::string damaged = whole;
    for (int n = 0; n < 3; ++n) damaged[2 + random() % (damaged.size() - 2)] = static_cast<char>(random());
    damaged.resize(damaged.size() - random() % 10);
    try {
      Ask(DomainRecordType::Axfr, {damaged});
    } catch (const axo_err::Error&) {
    }
    ASSERT_LT(records_.size(), 20u);
  }
}

TEST_F(Dns, TakesAZoneFromARealServer) {
  std::string zone = "$TTL 60\n@ SOA ns.test. root.test. 7 1 1 1 1\n@ NS ns\nns A 127.0.0.1\n";
  // Over 300,000 bytes of text can't fit into one message of at most 65,535, so the transfer has
  // to span several.
  for (int i = 0; i < 3000; ++i) zone += "host" + std::to_string(i) + " TXT \"" + std::string(100, 'x') + "\"\n";
  testkit::WriteFile("test.zone", zone);
  const std::string dir = testkit::WorkDir();
  testkit::WriteFile("nsd.conf", "server:\n ip-address: " + std::string(Real) + "\n username: \"\"\n zonesdir: \"" +
                                     dir + "\"\n database: \"\"\n pidfile: \"" + dir + "/pid\"\n xfrdfile: \"" + dir +
                                     "/xfrd\"\n zonelistfile: \"" + dir + "/list\"\n xfrdir: \"" + dir +
                                     "\"\n server-count: 1\nremote-control:\n control-enable: no\n"
                                     "zone:\n name: test\n zonefile: test.zone\n provide-xfr: 0.0.0.0/0 NOKEY\n");
  const pid_t server = fork();
  if (server == 0) {
    // If the test dies early, the kernel ends the server too.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // With -d nsd stays in the foreground, so the child's ID remains the one to stop below.
    execlp("nsd", "nsd", "-d", "-c", "nsd.conf", nullptr);
    _exit(127);
  }
  bool there = false;
  // Tries for about five seconds, 100 times 50 ms, as the server needs time to load the zone.
  for (int i = 0; i < 100 && !there; ++i) {
    usleep(50'000);
    records_.clear();
    there = axo_net::GetDomainRecords(Real, "test", DomainRecordType::Soa, records_, Fake);
  }
  EXPECT_TRUE(there);
  EXPECT_THAT(Lines(), ElementsAre("test. SOA 0 ns.test. root.test. 7 1 1 1 1"));
  records_.clear();
  EXPECT_TRUE(axo_net::GetDomainRecords(Real, "test", DomainRecordType::Axfr, records_));
  // 3000 texts, the SOA, the NS and the address; the closing SOA isn't counted.
  EXPECT_EQ(records_.size(), 3003u);
  kill(server, SIGTERM);
  waitpid(server, nullptr, 0);
}

}  // namespace
