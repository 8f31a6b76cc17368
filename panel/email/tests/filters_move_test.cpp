/*
 * Moves a domain with its DKIM key and its exemptions from Exim to Postfix, then takes the filters
 * away and checks that mail still passes. The record read before the switch verifies the letter
 * signed after it, so a new key would fail.
 */
#include "filterkit.h"

const mailkit::Server mailkit::server = WithFilters("exim +postgrey");

namespace mailkit {

TEST_F(FilterTest, KeysAndExemptionsMoveToAnotherServerAndMailPassesWhenTheFiltersGo) {
  AddDomain("moved.example");
  AddBox("ann@moved.example");
  const std::string record = Sign("moved.example", "dkim_selector=kept");
  // A server with 2 GB: there ClamAV has no room for two sets of signatures at once.
  Sh("sed 's/^MemTotal:.*/MemTotal: 2000000 kB/' /proc/meminfo >/root/meminfo && mount --bind /root/meminfo /proc/meminfo");
  Software("+postfix -exim");
  Must("email.movein");
  ASSERT_TRUE(Sent("you@far.example", "moved", LoggedIn("ann@moved.example")));
  EXPECT_TRUE(Delivered(Far("verify moved kept._domainkey.moved.example " + record)));
  EXPECT_THAT(Sh("cat /etc/clamav/unchecked-*"), HasSubstr("To:.*@moved\\.example>$\n"));
  // The bind mount goes in the same command, once clamconf has run, so the later steps see the
  // real memory again.
  EXPECT_THAT(Sh("clamconf -n | grep Concurrent; umount /proc/meminfo"), HasSubstr("disabled"));
  Software("-opendkim -spamassassin -postgrey -clamav");
  EXPECT_EQ(Sh("postconf -h panvera_milters panvera_policies"), "\n\n");
  EXPECT_TRUE(Arrives("ann@moved.example", "ann@moved.example", "unfiltered"));
}

}  // namespace mailkit
