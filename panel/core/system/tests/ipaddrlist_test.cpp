/*
 * Adds and deletes server addresses through the panel's own commands and then looks at the real
 * system: the addresses on eth0, the network files and /etc/hosts. The suite prepares one server
 * with a known address and saves copies of both files, against which Changed compares later. The
 * tests share that server, so an address that one leaves behind is there for the next. Both ways
 * of keeping addresses are covered, /etc/network/interfaces first and systemd-networkd last.
 */
#include "kit/panel.h"

using testing::HasSubstr;
using testing::Not;

namespace {

/// A server with the address 10.1.2.3/24, which Debian's own file knows.
class IpAddrList : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    AddModule("neighbours");
    // Where the kernel has no dummy devices, a bridge stands in as eth0. The copies in /srv are
    // taken last, so Changed is empty until the panel writes something.
    const auto made = InPanel(
        "ip link add eth0 type dummy 2>/dev/null || ip link add eth0 type bridge; ip link set eth0 up;"
        "ip addr add 10.1.2.3/24 dev eth0 && mkdir -p /etc/network &&"
        "printf '# mine\\nauto eth0\\niface eth0 inet static\\n\\taddress 10.1.2.3/24\\n\\tdns-nameservers 10.1.2.1\\n'"
        " > /etc/network/interfaces && cp /etc/network/interfaces /srv/before && cp /etc/hosts /srv/hosts");
    ASSERT_EQ(made.code, 0) << made.text;
    // The panel was started before eth0 had its address.
    Restart();
  }

  // One line for each address, with its prefix. The global scope leaves out link-local IPv6
  // addresses, which the kernel adds by itself.
  static std::string Live() { return InPanel("ip -o addr show dev eth0 scope global | awk '{ print $4 }'").text; }
  // Lines that the panel added begin with "> ". An empty result means that both files are as they
  // were.
  static std::string Changed() {
    return InPanel("diff /srv/before /etc/network/interfaces; diff /srv/hosts /etc/hosts").text;
  }
};

TEST_F(IpAddrList, AnAddressWorksAtOnceAndAfterTheNextStart) {
  EXPECT_THAT(Call("ipaddrlist.edit sok=ok name=10.1.2.4").text, HasSubstr("id: 10.1.2.4"));
  EXPECT_EQ(Live(), "10.1.2.3/24\n10.1.2.4/32\n");
  EXPECT_THAT(Changed(), HasSubstr("> auto eth0:0"));
  EXPECT_THAT(Changed(), HasSubstr("> iface eth0:0 inet static\n> \taddress 10.1.2.4\n> \tnetmask 255.255.255.255"));
  EXPECT_THAT(Changed(), HasSubstr("> 10.1.2.4\t"));
  EXPECT_THAT(Call("-o xml ipaddrlist").text, HasSubstr("<elem><name>10.1.2.3</name><default>yes</default></elem>"));

  EXPECT_THAT(Call("ipaddrlist.edit sok=ok name=10.1.2.4").text, HasSubstr("already"));
  // With the resolver's address an administrator would lead all that the server sends to hosts of his own.
  Must("admin.edit sok=ok name=low passwd=secret1");
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=9.9.9.9 su=low").code, 1);
  EXPECT_EQ(Call("ipaddrlist.delete elid=10.1.2.4").code, 0);
  EXPECT_EQ(Live(), "10.1.2.3/24\n");
  // Deleting must take back each line that adding wrote, in both files.
  EXPECT_EQ(Changed(), "");
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=10.1.2.4").code, 0) << "it is free again";
  // The address vanishes from the interface and from the file, but the panel isn't told. Adding it
  // again must work though it was never deleted there.
  InPanel("ip addr del 10.1.2.4/32 dev eth0; cp /srv/before /etc/network/interfaces");
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=10.1.2.4").code, 0) << "it was lost past the panel";
  Call("ipaddrlist.delete elid=10.1.2.4");
}

TEST_F(IpAddrList, WhatIsUsedOrTheServersOwnStays) {
  ASSERT_EQ(Call("ipaddrlist.edit sok=ok name=192.0.2.7").code, 0);
  EXPECT_THAT(Call("ipaddrlist.delete elid=192.0.2.7").text,
              HasSubstr("192.0.2.7 is still used: web site 'shop.example'"));
  EXPECT_THAT(Call("ipaddrlist.delete elid=10.1.2.3").text, HasSubstr("own settings"));
  // This address isn't deleted afterwards, so later tests can't expect a fixed list of addresses.
  EXPECT_EQ(Live(), "10.1.2.3/24\n192.0.2.7/32\n");
}

TEST_F(IpAddrList, AFailureLeavesTheNetworkAsItWas) {
  const std::string before = Live() + Changed();
  // The file can't be changed, which is the last step.
  InPanel("mount --bind /etc/network /etc/network && mount -o remount,bind,ro /etc/network");
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=10.1.2.9").code, 1);
  InPanel("umount /etc/network");
  EXPECT_EQ(Live() + Changed(), before);
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=10.1.2.9").code, 0) << "the pool has it back, too";
  // The quotes in the last one are for the shell, so the panel gets an empty name.
  for (const std::string bad : {"nonsense", "10.1.2.9x", "''"})
    EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=" + bad).code, 1);
}

// The first address of a family needs a network, which only people know.
TEST_F(IpAddrList, TheFirstAddressAsksForItsNetwork) {
  // The name is sent in capitals and with a needless zero group. From here on the panel is
  // expected to call it 2001:db8::7.
  const auto refused = Call("-o xml ipaddrlist.edit sok=ok name=2001:DB8:0::7").text;
  EXPECT_THAT(refused, HasSubstr("ipdb_set_gateway"));
  EXPECT_THAT(Call("ipdb_set_gateway elid=2001:db8::7").text, HasSubstr("gateway: 2001:db8::1\n"));
  // With 64 bits of network 2001:db9::1 lies outside, as its second group differs from that of
  // 2001:db8::7.
  EXPECT_EQ(Call("ipdb_set_gateway elid=2001:db8::7 sok=ok netmask=64 gateway=2001:db9::1").code, 1)
      << "another network";
  EXPECT_EQ(Call("ipdb_set_gateway elid=2001:db8::7 sok=ok netmask=64 gateway=2001:db8::1").code, 0);
  EXPECT_THAT(Call("ipaddrlist.edit sok=ok name=2001:DB8:0::7").text, HasSubstr("id: 2001:db8::7"));
  EXPECT_THAT(Live(), HasSubstr("2001:db8::7/64"));
  EXPECT_THAT(InPanel("ip -6 route show default").text, HasSubstr("via 2001:db8::1"));
  // The network is known by now, so the second address is taken without questions and gets /128
  // instead of /64.
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=2001:db8::8").code, 0);
  EXPECT_THAT(Changed(), HasSubstr("> \tup ip addr add 2001:db8::8/128 dev eth0"));
  EXPECT_EQ(Call("ipaddrlist.delete elid=2001:db8::8").code, 0);
  EXPECT_THAT(Live() + Changed(), Not(HasSubstr("2001:db8::8")));
}

// The other common way to configure a network. What was made at the start stays as it is, and ours stands beside it.
TEST_F(IpAddrList, AddressesAreKeptForNetworkdToo) {
  // This systemctl says yes to everything, so the panel takes networkd for the running service.
  // The file in /run plays what was made at the start.
  InPanel(
      "printf '#!/bin/sh\\nexit 0\\n' > /srv/yes; install /srv/yes /usr/bin/systemctl; mkdir -p /run/systemd/network;"
      "printf '[Match]\\nName=eth0\\n\\n[Network]\\nAddress=10.1.2.3/24\\nDNS=10.1.2.1\\n' > "
      "/run/systemd/network/10-eth0.network");
  Restart();
  const std::string own = "cat /etc/systemd/network/10-eth0.network.d/panvera.conf";
  EXPECT_EQ(Call("ipaddrlist.edit sok=ok name=10.1.2.6").code, 0);
  EXPECT_THAT(Live(), HasSubstr("10.1.2.6/32"));
  EXPECT_EQ(InPanel(own + " | tr -d ' '").text, "[Network]\nAddress=10.1.2.6/32\n");
  EXPECT_EQ(Call("ipaddrlist.delete elid=10.1.2.6").code, 0);
  // The panel's own file stays, with its heading and no address.
  EXPECT_EQ(InPanel(own).text, "[Network]\n");
  EXPECT_THAT(Call("ipaddrlist.delete elid=10.1.2.3").text, HasSubstr("own settings"));
  EXPECT_THAT(Live(), HasSubstr("10.1.2.3/24"));
}

}  // namespace
