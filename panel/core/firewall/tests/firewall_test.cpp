#include <kit/panel.h>

namespace {

class FirewallTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nftables nginx-light ufw"})) return;
    // Here the panel can lie in /root, which nftables' unit doesn't see.
    InPanel(
        "cd /etc/systemd/system && mkdir -p nftables.service.d && printf '[Service]\\nProtectHome=no\\n' "
        ">nftables.service.d/home.conf && systemctl daemon-reload && systemctl enable --now nginx");
  }

  void TearDown() override {
    if (IsSkipped()) return;
    // From the last to the first, so that no deletion can shift the number of a rule still to go.
    InPanel(
        "for id in $(sbin/axoctl -m panvera firewall | grep -o '^[0-9]*' | tac); do "
        "sbin/axoctl -m panvera firewall.delete elid=$id; done");
  }

  /// A refusal is silence, so only that needs the short limit.
  static std::string Fetch(const std::string& host) { return "ip netns exec outside curl -sgI -m 1 http://" + host; }
  // 28 is curl's code for a timeout. A port where nothing listens would answer at once and give
  // another code, so this tells dropped packets from a closed port.
  static bool Blocked(const std::string& host) { return InPanel(Fetch(host)).code == 28; }
  /// Makes a rule while somebody is connected to that port, and tells whether he still gets an answer.
  static bool AnswersAfter(const std::string& rule, const std::string& port) {
    // The connection is opened as descriptor 3 before the rule is made, and the request is sent
    // after it. All steps are joined by &&, so true needs the connection, the rule and the answer.
    return InPanel("ip netns exec outside bash -c 'exec 3<>/dev/tcp/192.0.2.1/" + port +
                   " && sbin/axoctl -m panvera firewall.edit sok=ok " + rule +
                   " >&2 && printf \"HEAD / HTTP/1.0\\n\\n\" >&3 && read -t 1 -u 3'")
               .code == 0;
  }
};

TEST_F(FirewallTest, TheFirstRuleThatFitsDecidesAlsoAfterABoot) {
  Must("firewall.edit sok=ok action=allow proto=tcp port=80 src_ip=2001:db8::7/64");
  EXPECT_TRUE(AnswersAfter("action=deny proto=any port=81", "80"));
  // The connection is over IPv4, so the allow for the IPv6 network doesn't fit, and 70-90 covers
  // port 80. A deny has to cut off connections that are already open.
  EXPECT_FALSE(AnswersAfter("action=deny proto=any port=70-90 src_ip=any src_net= deny_ips= allow_ips=", "80"));
  Must("firewall.edit sok=ok action=deny proto=icmp");
  // IPv4 falls through to the deny of 70-90, while the IPv6 client below fits the first rule.
  EXPECT_TRUE(Blocked("192.0.2.1"));
  EXPECT_TRUE(Soon(Fetch("[2001:db8::1]"), "200"));
  // Asked from the server itself, which the rules must not hinder.
  EXPECT_TRUE(Soon("curl -sI http://192.0.2.1", "200"));

  // The unit of nftables flushes the whole ruleset when it stops, and that would take the panel's
  // table along.
  for (const char* order : {"start", "reload", "restart", "stop"}) {
    InPanel(std::string("systemctl ") + order + " nftables");
    EXPECT_TRUE(Soon("nft list table inet panvera", "drop")) << order;
  }
  // Emptied first, so that the table found afterwards is one that the boot has loaded.
  InPanel("nft flush ruleset");
  system().Reboot();
  EXPECT_TRUE(Soon("nft list table inet panvera", "drop"));
  EXPECT_TRUE(Soon(Fetch("[2001:db8::1]"), "200"));
  EXPECT_TRUE(Blocked("192.0.2.1"));

  // Only the port is given and the rest of the third rule stays. It now denies 81 instead of
  // 70-90, which opens port 80 again.
  Must("firewall.edit sok=ok elid=3 port=81");
  EXPECT_TRUE(Soon(Fetch("192.0.2.1"), "200"));

  // A file with other content must be replaced by the full script when the panel starts.
  InPanel("echo '# by an earlier version' >etc/panvera_firewall.nft");
  Restart();
  EXPECT_TRUE(Soon("grep drop etc/panvera_firewall.nft"));
}

TEST_F(FirewallTest, TheServerKeepsItsIPv6AddressWhenAllIsDenied) {
  EXPECT_THAT(Must("-o xml firewall.edit sok=ok action=deny proto=any"), testing::HasSubstr("80 (nginx)"));
  // The first match decides, so an allow behind a deny of everything can never take effect, and
  // the reply has to say so.
  EXPECT_THAT(Must("-o xml firewall.edit sok=ok action=allow proto=tcp port=8080"), testing::HasSubstr("useless"));
  // Where nothing listens, a client hears so as soon as it is let in.
  const auto refused = [](const std::string& port) {
    // UDP has no handshake. The first datagram to a closed port brings back an ICMP error, which
    // makes the second write fail; if the packets are dropped, both writes succeed.
    return InPanel(
               "ip netns exec outside bash -c 'exec 3>/dev/udp/'$(ip -6 addr show dev eth0 scope link | "
               "grep -o 'fe80[^/]*')%eth0/" +
               port + "'; echo >&3; sleep 0.3; echo >&3'")
               .code != 0;
  };
  // 546 is the port of DHCPv6 clients, and must stay open under a deny of everything. 547, that of
  // the servers, shows that the deny holds otherwise.
  EXPECT_TRUE(refused("546")) << "answers of DHCP";
  EXPECT_FALSE(refused("547"));
}

TEST_F(FirewallTest, NoProgramFillsTheTableOfConnectionsByThoseToItself) {
  Must("firewall.edit sok=ok action=deny proto=tcp port=70");
  // The table must be in force before the first count, or the comparison would say nothing about
  // it.
  ASSERT_TRUE(Soon("nft list table inet panvera", "drop"));
  const auto noted = [] { return std::stoi(InPanel("cat /proc/sys/net/netfilter/nf_conntrack_count").text); };
  const int before = noted();
  EXPECT_EQ(InPanel("for i in $(seq 100); do curl -sI http://192.0.2.1 || exit; done >/dev/null").code, 0);
  // If connections to itself were tracked, the 100 closed ones would linger in the table and raise
  // the count by about 100.
  EXPECT_LT(noted(), before + 50);
}

TEST_F(FirewallTest, GuardsThePortsOfContainers) {
  // As Docker Compose does it: some ports of the server lead to a port behind a bridge of its own.
  const auto made = InPanel(R"(set -e
    ip netns add box; ip link add br-0123456789ab type veth peer name eth0 netns box
    ip addr add 172.17.0.1/16 dev br-0123456789ab; ip link set br-0123456789ab up
    ip -n box addr add 172.17.0.2/16 dev eth0; ip -n box link set eth0 up; ip -n box route add default via 172.17.0.1
    echo 1 >/proc/sys/net/ipv4/ip_forward
    nft 'table ip engine { chain in { type nat hook prerouting priority dstnat;
                                      tcp dport { 8080-8081, 50000 } dnat to 172.17.0.2:80; }; }'
    echo 'pid /run/box.pid; events {} http { server { return 200; } }' >/root/box.conf
    ip netns exec box nginx -c /root/box.conf >/dev/null 2>&1)");
  ASSERT_EQ(made.code, 0) << made.text;
  Must("firewall.edit sok=ok action=deny proto=any port=8080");
  // Covers port 80, where the container listens. A client asks for 8081 and must still get
  // through, since a rule means the port asked for.
  Must("firewall.edit sok=ok action=deny proto=tcp port=70-90");
  Must("firewall.edit sok=ok action=allow proto=any port=21");  // with files' ports of this server's own FTP only
  // 50000 lies within 49152-65534, which the allow of port 21 opens for the server itself. That
  // must not reach the container, so this later deny has to hold.
  Must("firewall.edit sok=ok action=deny proto=any port=50000");
  EXPECT_TRUE(Soon(Fetch("192.0.2.1:8081"), "200"));
  for (const char* port : {"8080", "50000"}) EXPECT_TRUE(Blocked("192.0.2.1:" + std::string(port))) << port;
  EXPECT_FALSE(AnswersAfter("action=deny proto=any port=8081", "8081"));
}

TEST_F(FirewallTest, NoChangeShutsTheCallerOut) {
  const std::string caller = " _coretest=on _local_ip=192.0.2.2";
  const std::string deny = "firewall.edit sok=ok action=deny proto=tcp port=1000-2000" + caller;
  EXPECT_NE(Call(deny).text.find("shut your own"), std::string::npos);
  // The same again with a real request over HTTPS, where the address and port of the caller come
  // from the connection.
  InPanel("sbin/webgated 192.0.2.1 1600");
  const std::string ask = "ip netns exec outside curl -ksS https://192.0.2.1:1600/panvera";
  ASSERT_TRUE(Soon(ask));
  const std::string own_port = "&out=xml&func=firewall.edit&sok=ok&action=deny&proto=tcp&port=1600'";
  const std::string reply = InPanel(ask + " -d 'authinfo=root:" + RootPassword + own_port).text;
  EXPECT_NE(reply.find("shut your own"), std::string::npos) << reply;
  // The refused calls must have left no rule behind.
  EXPECT_EQ(Must("firewall"), "");

  // Lets the caller's network in before the deny, which is accepted from now on.
  Must("firewall.edit sok=ok action=allow proto=any src_ip=192.0.2.0/24" + caller);
  const std::string first = "$(sbin/axoctl -m panvera firewall | grep -om1 '^[0-9][0-9]*')";
  Must(deny);
  // The first rule is all that keeps the caller in. Deleting it, or narrowing it to udp, would
  // leave him to the deny of 1000-2000.
  EXPECT_NE(Call("firewall.delete elid=" + first + caller).text.find("shut your own"), std::string::npos);
  EXPECT_NE(Call("firewall.edit sok=ok proto=udp elid=" + first + caller).text.find("shut your own"),
            std::string::npos);
  EXPECT_TRUE(Soon("nft list table inet panvera", "192.0.2.0/24 accept"));
  // Who begins anew selects all of them.
  Must("firewall.delete elid=\"$(sbin/axoctl -m panvera firewall | grep -o '^[0-9]*' | paste -sd, | sed 's/,/, /g')\"" +
       caller);
  EXPECT_EQ(Must("firewall"), "");
}

TEST_F(FirewallTest, RefusesWhatIsNoRule) {
  // Besides bad values, fields that a rule doesn't have are refused when they carry one. An empty
  // src_ip is refused too, though the rule stores everybody that way: it is left out or given as
  // "any".
  for (const char* fields :
       {"action=log proto=tcp", "action=deny proto=sctp", "action=deny proto=icmp port=1",
        "action=deny proto=tcp port=0", "action=deny proto=tcp port=9-8", "action=deny proto=tcp port=65536",
        "action=deny proto=tcp 'port=1 accept'", "action=deny proto=tcp src_ip=10.0.0.0/x",
        "action=deny proto=tcp 'src_ip=10.0.0.1; flush'", "action=deny proto=tcp deny_ips=10.0.0.1",
        "action=deny proto=any src_ip=", "action=deny proto=any ip=10.0.0.1"})
    EXPECT_EQ(Call(std::string("firewall.edit sok=ok ") + fields).code, 1) << fields;
  EXPECT_EQ(Call("firewall su=").code, 2) << "meant a customer, and would act as root";
  EXPECT_EQ(Must("firewall"), "");
}

// As guides on new servers have it, which know nothing of names and mail.
TEST_F(FirewallTest, WhatUfwClosesIsToldOnce) {
  // Runs the check at once instead of waiting for its period, then looks for nginx's port among
  // the problems.
  const auto told = [] {
    Must("firewall.ufw");
    return Must("-o xml problems").find("80 (nginx)") != std::string::npos;
  };
  EXPECT_FALSE(told());
  EXPECT_EQ(InPanel("ufw allow 22 && ufw --force enable").code, 0);
  EXPECT_TRUE(told());
  Must("problems.delete elid='firewall.ufw firewall.ufw'");
  EXPECT_FALSE(told()) << "whoever deletes it wants it so";
  // Port 80 is open now, so the check stores an empty list. That makes the same "80 (nginx)" news
  // again once the rule is deleted below.
  EXPECT_EQ(InPanel("ufw allow 81 && ufw allow 80/tcp").code, 0);
  EXPECT_FALSE(told());
  InPanel("ufw delete allow 80/tcp");
  EXPECT_TRUE(told());
  InPanel("ufw disable");
  EXPECT_FALSE(told());
}

}  // namespace
