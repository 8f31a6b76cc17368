/*
 * Checks that socket addresses refuse bad input and can tell a port in use, and that the host
 * functions report and change addresses and names. The host tests run their bodies through Apart,
 * so the links, mounts and host names they set up stay away from the rest of the process. Two of
 * them also bind a file of the working directory over one in /etc, to decide what the system says.
 */
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axonet_host.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>

namespace {

using axo_net::SockAddr;

TEST(SockAddr, RefusesWhatIsNoAddress) {
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[] { SockAddr("10.0.0.1", 65536); }, "port:65536"},
      {[] { SockAddr("10.0.0.1", -1); }, "port:-1"},
      {[] { SockAddr("[::1]", 80); }, "ip:[::1]"},
      {[] { SockAddr(std::string(108, 'a')); }, "path:"},
      {[] { SockAddr(static_cast<sockaddr*>(nullptr)); }, "sockaddr:"}};
  for (const auto& [make, wanted] : cases) {
    try {
      make();
      ADD_FAILURE() << wanted;
    } catch (const axo_err::Value& error) {
      EXPECT_THAT(error.object() + ":" + error.value(), testing::StartsWith(wanted));
    }
  }
  // On Linux a socket path has 108 bytes including its closing zero, so 107 letters are the
  // longest that fit: 2 bytes of family + 107 + 1 = 110.
  EXPECT_EQ(SockAddr(std::string(107, 'a')).addrsize(), 110u);
}

TEST(SockAddr, TellsABusyPort) {
  for (const char* ip : {"127.0.0.1", "::1"}) {
    const int holder = socket(SockAddr(ip, 0).family(), SOCK_STREAM, 0);
    // Port 0 lets the kernel pick a free port, which getsockname then tells. The holder never
    // listens, so being bound must be enough for IsBusy.
    const SockAddr any(ip, 0);
    ASSERT_EQ(bind(holder, any.addr(), any.addrsize()), 0);
    sockaddr_storage bound;
    socklen_t size = sizeof(bound);
    getsockname(holder, reinterpret_cast<sockaddr*>(&bound), &size);
    const SockAddr taken(reinterpret_cast<sockaddr*>(&bound));
    EXPECT_EQ(taken.ip(), ip);
    EXPECT_TRUE(taken.IsBusy(SockAddr::Tcp)) << taken.port();
    close(holder);
    EXPECT_FALSE(taken.IsBusy(SockAddr::Tcp)) << taken.port();
  }
}

/// Runs a step in a thread with a network, a host name and mounts of its own.
template <class Step>
void Apart(Step step) {
  // unshare acts on the calling thread alone, hence a thread for each step. Joining at once keeps
  // the reference to step valid.
  std::thread([&step] {
    ASSERT_EQ(unshare(CLONE_NEWNET | CLONE_NEWUTS | CLONE_NEWNS), 0);
    // Without this, mounts made by the step could spread back to the namespace the thread came
    // from.
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    step();
  }).join();
}

TEST(Host, ListsItsOwnAddresses) {
  Apart([] {
    const auto made = testkit::Shell(
        "set -e; ip link add eth1 type veth peer name eth2; ip link set lo up; ip link set eth1 up;"
        "ip addr add 192.0.2.1/24 dev eth1; ip addr add 192.0.2.7/24 dev eth1 label eth1:1;"
        "ip addr add 2001:db8::1/64 dev eth1; ip addr add 2001:db8::1/64 dev eth2");
    ASSERT_EQ(made.code, 0) << made.text;
    testkit::WriteFile("etc/iplist.conf", "127.0.0.2\nno address\n\n192.0.2.7\n 2001:DB8::9");
    std::list<std::string> ips{"first"};
    axo_net::GetIpList(ips);
    EXPECT_THAT(ips,
                testing::ElementsAre("first", "192.0.2.1", "192.0.2.7", "2001:db8::1", "127.0.0.2", "2001:db8::9"));
    std::map<std::string, std::string> interfaces;
    axo_net::GetIpIfaceMap(interfaces);
    EXPECT_EQ(interfaces["192.0.2.7"], "eth1:1");
    EXPECT_EQ(interfaces["192.0.2.1"], "eth1");
    EXPECT_EQ(interfaces.size(), 3u);
  });
}

TEST(Host, FindsItsFullName) {
  Apart([] {
    testkit::WriteFile("hosts", "");
    // A bind mount follows the file, not its name, so WriteFile has to write into this same file
    // for the later cases to show up in /etc/hosts.
    ASSERT_EQ(mount("hosts", "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
    sethostname("web1", 4);
    const std::pair<const char*, const char*> cases[] = {
        {"127.0.0.1 localhost\n192.0.2.1 web1.alpha.zz web1\n", "web1.alpha.zz"},
        {"192.0.2.1\tweb1\tweb1.alpha.zz\n", "web1.alpha.zz"},
        {"192.0.2.1 web2.alpha.zz web2\n127.0.1.1 web1\n", "web1"},
        {"", "web1"}};
    for (const auto& [hosts, name] : cases) {
      testkit::WriteFile("hosts", hosts);
      EXPECT_EQ(axo_net::GetHostName(), name) << hosts;
    }
    // The IPv6 address is expected first although the file names it last.
    testkit::WriteFile("hosts", "192.0.2.1 db.alpha.zz\n2001:db8::1 db.alpha.zz\n");
    EXPECT_THAT(axo_net::GetHostIp("db.alpha.zz"), testing::ElementsAre("2001:db8::1", "192.0.2.1"));
    EXPECT_THAT(axo_net::GetHostIp("no.alpha.zz"), testing::IsEmpty());
  });
}

TEST(Host, TakesANewName) {
  Apart([] {
    // Longer than the name that replaces it, so a file that was not cut would keep a tail of the
    // old text.
    testkit::WriteFile("hostname", "a much longer name\n");
    ASSERT_EQ(mount("hostname", "/etc/hostname", nullptr, MS_BIND, nullptr), 0);
    axo_net::SetHostName("web1.alpha.zz");
    EXPECT_EQ(axo_net::GetHostName(), "web1.alpha.zz");
    EXPECT_EQ(testkit::ReadFile("hostname"), "web1.alpha.zz");
    EXPECT_THROW(axo_net::SetHostName("a$(id)"), axo_err::Value);
    // Linux takes at most 64 bytes as a host name.
    EXPECT_THROW(axo_net::SetHostName(std::string(65, 'a')), axo_err::System);
  });
}

}  // namespace
