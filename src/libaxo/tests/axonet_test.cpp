/*
 * Pins down how single addresses, address ranges and "address:port" texts are read, compared and
 * written. Most tests walk a table of texts, build an Ip or IpRange from each and compare the
 * result as text or number. Both families go through the same methods, but they never compare as
 * equal, and an empty Ip is a value of its own with special rules.
 */
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axonet.h>

#include <sys/socket.h>

#include <set>

namespace {

using axo_net::Ip;
using axo_net::IpRange;

TEST(Ip, ReadsBothFamilies) {
  EXPECT_EQ(Ip(" 10.0.0.1\n").Family(), AF_INET);
  EXPECT_EQ(Ip("::ffff:10.0.0.1").Family(), AF_INET6);
  EXPECT_NE(Ip("::ffff:10.0.0.1"), Ip("10.0.0.1"));
  EXPECT_EQ(Ip("2001:DB8:0::1").Str(), "2001:db8::1");
  for (const std::string text : {" ", "[::1]", "10.0.0.1/24", "10.0.0.1:80", "fe80::1%eth0"}) {
    EXPECT_THROW(Ip{text}, axo_err::Value) << text;
  }
  // A failed assignment must leave the old address in place.
  Ip kept("10.0.0.1");
  EXPECT_THROW(kept = "x", axo_err::Value);
  EXPECT_EQ(kept.Str(), "10.0.0.1");
}

// An empty address is unequal even to another empty one, yet neither is less than the other, so a
// std::set would still hold just one. It sorts before every real address tested here.
TEST(Ip, EmptyAddressEqualsNothing) {
  const Ip none;
  EXPECT_FALSE(none == Ip(""));
  EXPECT_FALSE(none < Ip(""));
  EXPECT_TRUE(none < Ip("0.0.0.0"));
  EXPECT_TRUE(none.IsSpecial() && none.HavePossibleProblem() && !none.IsLocal() && !none.Compare(none, 0));
  EXPECT_EQ(none.Str() + none.PtrName(), "");
  EXPECT_EQ(none.Bin().Str(), "0");
}

TEST(Ip, SortsByFamilyThenNumber) {
  std::set<Ip> sorted;
  for (const char* text : {"::", "255.255.255.255", "::1", "9.0.0.0", "10.0.0.0", "9.0.0.0"}) sorted.insert(Ip(text));
  std::string all;
  for (const Ip& ip : sorted) all += ip.Str() + " ";
  EXPECT_EQ(all, "9.0.0.0 10.0.0.0 255.255.255.255 :: ::1 ");
}

TEST(Ip, Networks) {
  const struct {
    const char* ip;
    size_t prefix;
    const char *first, *last;
  } cases[] = {{"10.0.0.7", 24, "10.0.0.0", "10.0.0.255"},
               {"10.0.0.7", 0, "0.0.0.0", "255.255.255.255"},
               {"10.0.0.7", 30, "10.0.0.4", "10.0.0.7"},
               {"10.0.0.7", 32, "10.0.0.7", "10.0.0.7"},
               {"2001:db8::f", 125, "2001:db8::8", "2001:db8::f"},
               {"2001:db8::f", 33, "2001:db8::", "2001:db8:7fff:ffff:ffff:ffff:ffff:ffff"}};
  for (const auto& c : cases) {
    EXPECT_EQ(Ip(c.ip).FirstByMask(c.prefix), Ip(c.first)) << c.ip << "/" << c.prefix;
    EXPECT_EQ(Ip(c.ip).LastByMask(c.prefix), Ip(c.last)) << c.ip << "/" << c.prefix;
  }
  EXPECT_TRUE(Ip("10.1.2.3").Compare(Ip("10.1.9.9"), 16));
  EXPECT_FALSE(Ip("10.1.2.3").Compare(Ip("10.1.9.9"), 24));
  // Different families don't match even where no bit has to be equal.
  EXPECT_FALSE(Ip("10.1.2.3").Compare(Ip("::"), 0));

  const std::pair<const char*, int> masks[] = {
      {"255.255.255.0", 24}, {"255.0.255.0", 24}, {"0.0.0.0", 0}, {"ffff:ffff::", 32}, {"::", 0}};
  for (const auto& [mask, prefix] : masks) EXPECT_EQ(Ip(mask).ToPrefix(), prefix) << mask;
}

TEST(Ip, StepsOverTheEnd) {
  Ip ip("255.255.255.255");
  EXPECT_EQ((ip++).Str(), "255.255.255.255");
  EXPECT_EQ(ip.Str(), "0.0.0.0");
  EXPECT_EQ((--ip).Str(), "255.255.255.255");
  Ip six("::ffff");
  // 0xffff + 1 is 0x10000, whose low four bytes are written in dotted form as 0.1.0.0.
  EXPECT_EQ((++six).Str(), "::0.1.0.0");
  EXPECT_EQ((--(six = "::")).Str(), "ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff");
}

TEST(Ip, KnowsSpecialAddresses) {
  // In this table only IPv4 addresses that end in 0 or 255 count as a possible problem; 2001:db8::
  // ends in zero too and does not.
  const struct {
    const char* ip;
    bool local, special, problem;
  } cases[] = {
      {"127.0.0.5", true, true, false},   {"0.1.2.3", false, true, false}, {"255.255.255.255", false, true, true},
      {"192.0.2.0", false, false, true},  {"fe80::1", true, true, false},  {"::", true, true, false},
      {"::1", true, true, false},         {"::2", false, false, false},    {"ff02::1", false, true, false},
      {"2001:db8::", false, false, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(Ip(c.ip).IsLocal(), c.local) << c.ip;
    EXPECT_EQ(Ip(c.ip).IsSpecial(), c.special) << c.ip;
    EXPECT_EQ(Ip(c.ip).HavePossibleProblem(), c.problem) << c.ip;
  }
}

// IPv4 is turned round by bytes, IPv6 by single hex digits with all 32 written out. Both names end
// in a dot.
TEST(Ip, ReverseNames) {
  EXPECT_EQ(Ip("192.0.2.1").PtrName(), "1.2.0.192.in-addr.arpa.");
  EXPECT_EQ(Ip("2001:db8::1a").PtrName(), "a.1.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa.");
}

// The size is last - first + 1, so a range given backwards has a negative one: 1 - 9 + 1 = -7. A
// /32 of IPv6 holds 2^96 addresses, more than 64 bits can count, which is why sizes are compared
// as text.
TEST(IpRange, CountsItsAddresses) {
  const struct {
    const char *range, *inside, *outside, *size;
  } cases[] = {{"10.0.0.0/30", "10.0.0.3", "10.0.0.4", "4"},
               {"10.0.0.5", "10.0.0.5", "10.0.0.6", "1"},
               {"10.0.0.1-10.0.1.0", "10.0.0.255", "10.0.0.0", "256"},
               {"2001:db8::/32", "2001:db8:ffff::", "10.0.0.1", "79228162514264337593543950336"}};
  for (const auto& c : cases) {
    const IpRange range{c.range};
    EXPECT_TRUE(range.Has(Ip(c.inside))) << c.range;
    EXPECT_FALSE(range.Has(Ip(c.outside))) << c.range;
    EXPECT_EQ(range.Size().Str(), c.size) << c.range;
  }
  EXPECT_EQ(IpRange("10.0.0.9-10.0.0.1").Size().Str(), "-7");
  EXPECT_THROW(IpRange("10.0.0.9-x"), axo_err::Value);
}

TEST(Bind, CutsAddressAndPort) {
  // Without brackets the first colon ends the address, so "::1" yields an empty address and the
  // port ":1". An IPv6 address has to be quoted to survive.
  const struct {
    const char *bind, *address, *port;
  } cases[] = {{"[::1]:8080", "::1", "8080"},
               {"[::1]", "::1", ""},
               {"10.0.0.1:80", "10.0.0.1", "80"},
               {"::1", "", ":1"},
               {"*", "*", ""},
               {"[]", "", ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(axo_net::SplitBindClear(c.bind), std::pair(std::string(c.address), std::string(c.port))) << c.bind;
  }
  EXPECT_EQ(axo_net::SplitBind("[::1]:80").first, "[::1]");
  // The first element names the pair type, which the braced ones after it can't do for themselves.
  for (const auto& [ip, quoted] : {std::pair("::1", "[::1]"), {"[::1]", "[::1]"}, {"10.0.0.1", "10.0.0.1"}}) {
    EXPECT_EQ(axo_net::QuoteIp(ip), quoted);
  }
}

}  // namespace
