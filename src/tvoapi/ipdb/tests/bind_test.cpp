// What counts is the next start of the network: it must bring what was added, and all that was there.
#include "kit/panel.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class Bind : public testkit::PanelTest {
 protected:
  // Prepares one system for all tests of the suite: two pairs of linked interfaces, of which eth0
  // is the one the tests work on. Its hardware address is fixed because a networkd file below
  // matches it.
  static void SetUpTestSuite() {
    if (!Boot({.installed = "ifupdown net-tools"})) return;
    // The first interface isn't the way out.
    Sh("ip link add spare type veth peer name spare-end; ip link add eth0 address 02:00:00:00:00:01 type veth peer "
       "name "
       "cable; ip link set cable up; ip link set eth0 up; rm -rf var tmp etc/panvera* etc/*.cache");
  }

  // A failed command is reported but doesn't stop the test. The shell returns the code of the last
  // command only, so in "a; b" a failure of the first goes unnoticed, and "&&" is used where it
  // matters.
  static std::string Sh(const std::string& line) {
    const auto run = InPanel(line);
    EXPECT_EQ(run.code, 0) << line << ": " << run.text;
    return run.text;
  }
  // The text is quoted and printed with %s, so it lands in the file byte for byte, with no newline
  // added. The path isn't quoted and must be a plain one.
  static void Write(const std::string& path, const std::string& text) {
    Sh("mkdir -p $(dirname " + path + "); printf %s " + testkit::Quote(text) + " >" + path);
  }

  // Clears eth0 before a start, so that whatever State finds afterwards was brought by that start
  // and isn't left over.
  static inline const std::string Flush = "ip addr flush dev eth0 scope global; ip route flush dev eth0; ";
  static inline const std::string State =
      "echo $(ip -o addr show dev eth0 scope global | awk '{ print $4 }' | LC_ALL=C sort) "
      "$(ip route show default | cut -d' ' -f2,3)";
  // What the system had of its own keeps its prefixes of 24 and 64. Addresses added by the panel
  // show up as single ones, with 32 and 128.
  static inline const std::string Own = "10.1.2.3/24 2001:db8::3/64 via 10.1.2.1\n";
  static inline const std::string All =
      "10.1.2.3/24 10.1.2.4/32 10.1.2.5/32 2001:db8::3/64 2001:db8::4/128 2001:db8::5/128 via 10.1.2.1\n";
  static inline const std::string Half = "10.1.2.3/24 10.1.2.5/32 2001:db8::3/64 2001:db8::5/128 via 10.1.2.1\n";

  /// Adds four addresses and deletes them in two steps, and has the result checked after each step.
  template <class Check>
  static void ComeAndGo(Check check) {
    for (const std::string ip : {"10.1.2.4", "10.1.2.5", "2001:db8::4", "2001:db8::5"})
      Must("ipaddrlist.edit sok=ok name=" + ip);
    check(All);
    // The system's own addresses must be refused, even while others are there that could take
    // their place.
    for (const std::string ip : {"10.1.2.3", "2001:db8::3"})
      EXPECT_THAT(Call("ipaddrlist.delete elid=" + ip).text, HasSubstr("own settings"));
    // One call with both families. The other two must outlast it, so deleting can't just drop
    // everything that was added.
    Must("ipaddrlist.delete 'elid=10.1.2.4, 2001:db8::4'");
    check(Half);
    Must("ipaddrlist.delete 'elid=10.1.2.5, 2001:db8::5'");
    check(Own);
  }

  // Binds the system's own addresses directly, for tests in which no network service has brought
  // them up. With "nodad" the IPv6 address can be used at once, without a search for duplicates.
  static void ByHand() {
    Sh(Flush +
       "ip link set eth0 up; ip addr add 10.1.2.3/24 dev eth0; ip addr add 2001:db8::3/64 dev eth0 nodad;"
       "ip route add default via 10.1.2.1");
  }
  void SetUp() override {
    PanelTest::SetUp();
    // Turns off the search for duplicates on eth0, during which a new IPv6 address isn't ready for
    // use. The closing "true" lets the line pass where this can't be set.
    if (!IsSkipped()) Sh("echo 0 >/proc/sys/net/ipv6/conf/eth0/accept_dad; true");
  }
};

// The own addresses as ifupdown has them, one stanza for each family. The name need not be that of
// an interface: "uplink" below is a logical one.
std::string Stanzas(const std::string& name) {
  return "iface " + name + " inet static\n  address 10.1.2.3/24\n  gateway 10.1.2.1\niface " + name +
         " inet6 static\n  address 2001:db8::3/64\n  dad-attempts 0\n";
}

TEST_F(Bind, AddressesLastWithIfupdown) {
  const std::string down = "iface eth0:0 inet static\n  address 10.7.7.7/32\n";  // a label that isn't in use now
  // The stanzas are in the main file, in a file it includes by pattern, or in an included folder
  // under a logical name that "auto eth0=uplink" maps to the interface. In the first case the
  // included file is empty.
  const std::pair<std::string, std::string> cases[] = {
      {"auto lo eth0\niface lo inet loopback\n" + Stanzas("eth0") + down, ""},
      {"source interfaces.d/*\n", "auto eth0\n" + Stanzas("eth0") + down},
      {"source-directory /etc/network/interfaces.d\n", "auto eth0=uplink\n" + Stanzas("uplink")}};
  // Plays a start of the network: down, cleared, up again. Errors of ifdown don't count, as
  // nothing may be up yet, but ifup has to succeed before the state is read. The loopback is left
  // alone.
  const auto next_start = [](const std::string& wanted) {
    EXPECT_EQ(Sh("ifdown -a --exclude=lo >/dev/null 2>&1; " + Flush + "ifup -a --exclude=lo >/dev/null && " + State),
              wanted)
        << Sh("cat /etc/network/interfaces");
  };
  Restart();
  for (const auto& [file, included] : cases) {
    Write("/etc/network/interfaces", file);
    Write("/etc/network/interfaces.d/50-cloud", included);
    next_start(Own);
    ComeAndGo(next_start);
    EXPECT_THAT(Call("ipaddrlist.edit sok=ok name=10.1.2.1").text, HasSubstr("is the gateway"));
    EXPECT_THAT(Call("ipaddrlist.edit sok=ok name=127.0.0.1").text, HasSubstr("not valid"));
    // Once all is deleted, the file must read as before. Only blank lines are overlooked, since
    // "grep ." drops them.
    EXPECT_EQ(Sh("grep . /etc/network/interfaces"), file);
    Sh("ifdown -a --exclude=lo");
  }
}

// Here 2001:db8::4 is the one address of its stanza, but the stanza also has a command that binds
// 2001:db8::5. After the deletion that command must still run at the next start.
TEST_F(Bind, ASingleAddressInAStanzaOfItsOwnCanGo) {
  Write("/etc/network/interfaces",
        "auto eth0\niface eth0 inet manual\niface eth0 inet6 static\n\taddress 2001:db8::4\n"
        "\tnetmask 128\n\tup ip addr add 2001:db8::5/128 dev eth0\n");
  Sh(Flush + "ifup -a");
  Must("ipaddrlist.delete elid=2001:db8::4");
  EXPECT_EQ(Sh("ifdown -a; " + Flush + "ifup -a && " + State + "; ifdown -a"), "2001:db8::5/128\n");
}

TEST_F(Bind, ANameWithoutRoomForALabelGetsAnotherStanza) {
  // The name has 15 characters, the most Linux allows for an interface, so a label such as ":0"
  // can't be appended.
  const std::string name = "enx020000000001", file = "auto " + name + "\n" + Stanzas(name);
  const std::string state =
      "ifdown -a 2>/dev/null; ifup -a && echo $(ip -4 -o addr show dev " + name + " | awk '{ print $4 }')";
  Write("/etc/network/interfaces", file);
  Sh(Flush + "ip link add " + name + " type veth peer name far; ip link set far up; ifup -a");
  for (const std::string ip : {"10.1.2.4", "10.1.2.5"}) Must("ipaddrlist.edit sok=ok name=" + ip);
  // The first of two goes while the second stays, so the right stanza has to be found among them.
  Must("ipaddrlist.delete elid=10.1.2.4");
  EXPECT_EQ(Sh(state), "10.1.2.3/24 10.1.2.5/32\n");
  Must("ipaddrlist.delete elid=10.1.2.5");
  EXPECT_EQ(Sh("grep . /etc/network/interfaces"), file);
  Sh("ifdown -a; ip link del " + name);
}

TEST_F(Bind, RedHatFilesSayWhatIsBound) {
  const std::string folder = "/etc/sysconfig/network-scripts/";
  // Neither the longer address nor the gateway is one of ours.
  const std::string other = "DEVICE=eth9\nIPADDR=110.1.2.4\nGATEWAY=10.1.2.5\n";
  Write(folder + "ifcfg-eth9", other);
  Sh("mv /etc/network/interfaces /srv/; cp -L /etc/os-release /srv/; cp /etc/debian_version /srv/");
  // Compares what is bound now with what the files say. Each file is read by a shell of its own,
  // so no variable carries over to the next; a missing PREFIX counts as 32. xargs puts the
  // addresses on separate lines to be sorted as in State.
  const auto read_by_shell = [&](const std::string& wanted) {
    EXPECT_EQ(Sh(State), wanted);
    EXPECT_EQ(Sh("echo $(for file in " + folder +
                 "ifcfg-eth0*; do (. $file; echo $IPADDR/${PREFIX:-32} ${IPADDR1:+$IPADDR1/$PREFIX1}"
                 " ${IPADDR2:+$IPADDR2/$PREFIX2} $IPV6ADDR $IPV6ADDR_SECONDARIES); done | xargs -n1 | LC_ALL=C sort) "
                 "via 10.1.2.1"),
              wanted);
  };
  // Each round makes the system pass for a CentOS of that version. The files that say otherwise
  // were put aside in /srv and come back at the end.
  for (const std::string version : {"6.9", "7.9"}) {
    Write("/usr/bin/rpm", "#!/bin/sh\necho " + version);  // it is asked for the system's version
    Sh("chmod +x /usr/bin/rpm; echo CentOS >/etc/redhat-release; rm -f /etc/debian_version /etc/os-release");
    Write(folder + "ifcfg-eth0", "# mine\nDEVICE=eth0\nIPADDR=\"10.1.2.3\"\nPREFIX=24\nIPV6ADDR=2001:db8::3/64\n");
    ByHand();
    Restart();
    ComeAndGo([&](const std::string& wanted) {
      read_by_shell(wanted);
      // The files are counted only while all addresses are there. Version 7.9 keeps them in the
      // one file; 6.9 has a file for each IPv4 address, which makes three with the system's own.
      if (wanted != All) return;
      EXPECT_EQ(Sh("ls " + folder + " | grep -c eth0"), version == "7.9" ? "1\n" : "3\n");
    });
  }
  EXPECT_EQ(Sh("cat " + folder + "ifcfg-eth9"), other);
  Sh("rm -r /etc/redhat-release /etc/sysconfig; cp /srv/os-release /srv/debian_version /etc/; mv /srv/interfaces "
     "/etc/network/");
}

TEST_F(Bind, AddressesLastWithNetworkd) {
  const std::string network =
      "[Network]\nAddress=10.1.2.3/24\nAddress=2001:db8::3/64\nGateway=10.1.2.1\nIPv6AcceptRA=no\n";
  // One file belongs to the administrator and finds eth0 by its hardware address. The other is in
  // the form netplan writes, matches by a pattern and has a section for each address.
  const std::pair<std::string, std::string> cases[] = {
      {"/etc/systemd/network/main.network", "[Match]\nMACAddress=02:00:00:00:00:01\n" + network},
      {"/run/systemd/network/10-netplan-eth0.network",
       "[Match]\nName=e*\n[Network]\nGateway=10.1.2.1\n[Address]\nAddress=10.1.2.3/24\n[Address]\nAddress=2001:db8::3/"
       "64\n"}};
  // Without udev networkd waits for it, unless /sys can't be written.
  Sh("mount -o remount,bind,ro /sys; systemctl unmask systemd-networkd systemd-networkd.socket");
  // The socket is stopped too, as it could start the service again. "reset-failed" clears the
  // count of starts, or systemd would refuse after several in a row.
  const auto next_start = [](const std::string& wanted) {
    Sh("systemctl stop systemd-networkd.socket systemd-networkd; systemctl reset-failed; " + Flush +
       "systemctl start systemd-networkd");
    // networkd works on after its start has returned, so the state is asked for repeatedly.
    // NETWORK_FILE shows that it has taken up an interface by one of its files.
    EXPECT_TRUE(Soon("grep -q ^NETWORK_FILE= /run/systemd/netif/links/* && " + State, wanted));
  };
  for (const auto& [path, text] : cases) {
    Write(path, text);
    next_start(Own);
    Restart();
    ComeAndGo(next_start);
    // The file itself must stay untouched, whatever the panel adds beside it.
    EXPECT_EQ(Sh("cat " + path), text);
    // What netplan writes at the next start has to count.
    EXPECT_EQ(Sh("ls /etc/systemd/network | grep -c '\\.network$' || true"), path.starts_with("/run") ? "0\n" : "1\n");
    Sh("rm -rf /etc/systemd/network/*.network* " + path);
  }

  // As some clouds have it, its own addresses are single ones.
  Write("/run/systemd/network/10-netplan-eth0.network",
        "[Match]\nName=eth0\n[Network]\nAddress=10.1.2.3/32\nAddress=2001:db8::3/128\n");
  next_start("10.1.2.3/32 2001:db8::3/128");
  // With prefixes of 32 and 128 the own addresses look just like added ones, so the prefix can't
  // be what tells them apart.
  EXPECT_THAT(Call("ipaddrlist.delete elid=2001:db8::3").text, HasSubstr("own settings"));
  Sh("rm /run/systemd/network/10-netplan-eth0.network");

  // An interface that networkd leaves alone isn't handed to it.
  Sh("systemctl stop systemd-networkd.socket systemd-networkd; rm -f /run/systemd/netif/links/*; systemctl start "
     "systemd-networkd");
  Write("/etc/network/interfaces", "auto eth0\n" + Stanzas("eth0"));
  ByHand();
  Must("ipaddrlist.edit sok=ok name=10.1.2.4");
  // A .network file here would make networkd take over an interface that ifupdown looks after.
  EXPECT_THAT(Sh("ls /etc/systemd/network"), Not(HasSubstr(".network")));
  Must("ipaddrlist.delete elid=10.1.2.4");
  Sh("systemctl stop systemd-networkd.socket systemd-networkd");
}

TEST_F(Bind, IfconfigStandsInForIp) {
  Write("/etc/network/interfaces", "auto eth0\n" + Stanzas("eth0"));
  ByHand();
  Restart();
  // Takes "ip" away from the panel but keeps a copy for the test, whose own check finds it through
  // PATH. It has to be put back for the tests that follow.
  Sh("mkdir /srv/hidden; cp -L /bin/ip /srv/hidden/; rm -f /bin/ip /sbin/ip /usr/bin/ip /usr/sbin/ip");
  ComeAndGo([](const std::string& wanted) { EXPECT_EQ(Sh("PATH=/srv/hidden:$PATH; " + State), wanted); });
  Sh("cp /srv/hidden/ip /bin/");
}

}  // namespace
