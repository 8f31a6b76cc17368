/*
 * Builds the cases of auto_cases.h with PowerDns as Server, so the alias has to stand before that
 * include, and adds one where a zone with unreachable name servers must not delay another.
 */
#include "dnskit.h"

using Server = dnskit::PowerDns;
#include "auto_cases.h"

namespace dnskit {

TEST_F(Automatic, AZoneWhoseNameServersCantBeFoundHoldsUpNoOther) {
  for (const std::string zone : {"dead.example", "alive.example"}) AddZone(zone, "ann");
  // Dropped packets make each lookup wait for its timeout, where a refused one would fail at once.
  InPanel(R"(nft 'add table inet mute; add chain inet mute in { type filter hook input priority -300; };
    add rule inet mute in ip daddr 127.0.0.53 drop' && echo 'nameserver 127.0.0.53' >/etc/resolv.conf)");
  for (const std::string zone : {"dead.example", "alive.example"}) Must(Record(zone, "name=new rtype=a ip=192.0.2.9"));
  EXPECT_TRUE(Answers("new.alive.example A", "192.0.2.9"));
  InPanel("nft delete table inet mute; echo 'nameserver 127.0.0.1' >/etc/resolv.conf");
}

}  // namespace dnskit
