// The daily run replaces keys, and the chain from the parent holds at each step.
#include "signingkit.h"

namespace {

using testing::HasSubstr;

template <class Server>
class Rollover : public dnskit::Signed<Server> {
 protected:
  using Kit = dnskit::Signed<Server>;
  static inline const std::string Zone = "sub.roll.test";

  /// Lets days pass for the zone's keys of a type, and returns their states after the next run.
  static std::string After(int days, const std::string& type) {
    std::string times;
    for (const std::string name : {"publish_time", "activate_time", "inactive_time", "delete_time"})
      str::inpl::Append(times, name + "=" + name + "-" + str::Str(days * 86400L), ", ");
    const std::string keys = " WHERE type='" + type + "' AND " + Kit::Of(Zone);
    Kit::Ask("UPDATE core_dnssec_key SET " + times + keys);  // the core reads keys anew each time
    EXPECT_EQ(Kit::Upkeep(), 0) << Kit::InPanel("tail -n 20 var/dnssec.log").text;
    EXPECT_TRUE(Kit::Soon(Kit::Dig("+short " + Zone + " DNSKEY") + " | wc -l",
                          Kit::Ask("SELECT COUNT(*) FROM core_dnssec_key WHERE " + Kit::Of(Zone))));
    EXPECT_TRUE(Kit::Validates("roll.test", "www." + Zone)) << type << " after " << days;
    return Kit::Ask(
        "SELECT group_concat(CASE WHEN active='on' THEN 'current' WHEN next_key='on' THEN 'old' ELSE "
        "'pending' END) FROM (SELECT * FROM core_dnssec_key" +
        keys + " ORDER BY id)");
  }
};
TYPED_TEST_SUITE(Rollover, dnskit::Both);

TYPED_TEST(Rollover, KeysAreReplacedInTimeAndMonthsLate) {
  this->AddChain("roll.test", this->Zone);
  // Each run would wait for the world's word on the top zone.
  this->Sql("UPDATE core_dnssec_domain SET published='on'; UPDATE core_dnssec_key SET published='on' WHERE type='ksk'");
  EXPECT_EQ(this->After(80, "zsk"), "current,pending");
  EXPECT_EQ(this->After(14, "zsk"), "old,current");
  EXPECT_EQ(this->After(300, "zsk"), "current,pending");
  EXPECT_EQ(this->After(300, "zsk"), "old,current");

  EXPECT_EQ(this->After(355, "ksk"), "old,current");
  EXPECT_EQ(this->After(15, "ksk"), "current,pending");
  EXPECT_THAT(this->Must("-o xml domain.dnssecinfo elid=" + this->Zone),
              HasSubstr("id=\"dnssec_banner_new_ds_records"));
  // The parent doesn't have the new key's DS record yet.
  EXPECT_EQ(this->After(500, "ksk"), "current,pending");
  this->Transfer(this->Zone);
  EXPECT_EQ(this->After(1, "ksk"), "old,current");
}

}  // namespace
