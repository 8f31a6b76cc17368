/*
 * Tries out small parts of the DNS library: comparison of names, parsing of record lines, the
 * algorithm lists and the status files of slaves. The last test writes real files under var and
 * reads one back.
 */
#include <dns/dns.h>
#include <dns/record.h>
#include <kit/testkit.h>
#include <libaxo/axofile.h>

namespace {

using namespace tvo_dns;

TEST(Names, WholeLabelsCount) {
  const struct {
    const char* name;
    bool inside;
  } cases[] = {{"example.com", true}, {"WWW.Example.com.", true}, {"myexample.com", false}, {"com.", false}};
  // Each name meets the zone with and without its final dot. "myexample.com" would pass a mere
  // comparison of endings.
  for (const auto& c : cases)
    for (const char* zone : {"example.com", "example.com."}) EXPECT_EQ(IsSubDomainOf(c.name, zone), c.inside) << c.name;
}

TEST(Records, ALineThatNeedsItsFileIsLeftToTheCompiler) {
  for (const char* line : {"www IN A 192.0.2.1", "\ta. IN A 192.0.2.1", "a. IN CNAME www", "a. 1h IN A 192.0.2.1",
                           "a. IN A 192.0.2.1 ; mine", "a. IN TXT bare", "a. IN TXT \"open",
                           "a. IN SOA ns.a. root.a. (", "$INCLUDE other"})
    EXPECT_FALSE(ParseRecord(line)) << line;
}

TEST(Algorithms, EachServerHasItsNames) {
  EXPECT_EQ(GetAlgorithmName("named", "13"), "ECDSAP256SHA256");
  EXPECT_EQ(GetAlgorithmName("pdns", "13"), "ecdsa256");
  EXPECT_THROW(GetAlgorithmName("named", "5"), Fail);
  EXPECT_TRUE(HaveAlgorithmSize("10"));
  EXPECT_FALSE(HaveAlgorithmSize("15"));
}

TEST(SlaveStatus, IsADigitInTheZonesOwnFolder) {
  SetStatus("0/25.2.0.192.in-addr.arpa", SlaveStatus::InProgress, "3");
  // The slash of the zone's name turns into %2F, so it opens no further folder, and InProgress is
  // stored as 1.
  EXPECT_EQ(axo_file::Read("var/slavestatus/0%2F25.2.0.192.in-addr.arpa/3"), "1");
  EXPECT_THROW(SetStatus("..", SlaveStatus::Failed, "3"), Fail);
  // Here the zone is fine and the id is refused, hence the other type of error.
  EXPECT_THROW(SetStatus("a.test", SlaveStatus::Failed, "../3"), axo_err::Value);
}

}  // namespace
