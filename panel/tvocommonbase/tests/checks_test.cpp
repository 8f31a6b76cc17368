/*
 * Tests small checks on versions, names and patterns with tables of input and expected result.
 */
#include <kit/testkit.h>
#include <tvocommonbase/checks.h>
#include <tvocommonbase/network.h>

namespace {

TEST(VersionsCompare, TakesThreeNumbersAndNothingElse) {
  const struct {
    const char *a, *b;
    int sign;
  } cases[] = {{"1.10.0", "1.9.9", 1},         {"1.2", "1.2.0", 0},    {"5.7.29", "8", -1}, {"1.2.3.4", "1.2.3.5", 0},
               {"10.3.22-MariaDB", "10.3", 0}, {"99999999999", "1", 1}};
  for (const auto& c : cases) EXPECT_EQ(test::VersionsCompare(c.a, c.b), c.sign) << c.a << " and " << c.b;
}

TEST(Checks, KnowEncodedNamesAndPatterns) {
  EXPECT_TRUE(test::IsPuny("xn--mnchen-3ya.example"));
  EXPECT_FALSE(test::IsPuny("shop.example"));
  EXPECT_TRUE(test::IsRegEx("^a(b|c)+$"));
  EXPECT_FALSE(test::IsRegEx("[a"));
}

TEST(IsPublicSuffix, IsWhatPeopleBuyNamesBelow) {
  for (const char* name : {"com", "co.uk", "*.co.uk", "xn--p1ai", "uk.com", "any.ck", "in-addr.arpa",
                           "0.192.in-addr.arpa", "8.b.d.0.1.0.0.2.ip6.arpa"})
    EXPECT_TRUE(tvo_api::IsPublicSuffix(name)) << name;
  for (const char* name : {"shop.co.uk", "*.shop.co.uk", "www.ck", "shop.example", "intranet", "2.0.192.in-addr.arpa",
                           "0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa"})
    EXPECT_FALSE(tvo_api::IsPublicSuffix(name)) << name;
}

}  // namespace
