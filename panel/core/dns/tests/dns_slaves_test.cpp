// A second panel with a name server of its own, on the other host, as a slave.
#include <kit/server.h>
#include <kit/service.h>

#include "signingkit.h"

namespace {

using testing::AllOf, testing::HasSubstr, testing::Not;

const std::string Outside = "ip netns exec outside ", Url = "https://192.0.2.2:1500/panvera";

template <class Server>
class Slaves : public dnskit::Signed<Server> {
 protected:
  using Kit = dnskit::Signed<Server>;

  static void SetUpTestSuite() {
    Kit::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    // What lies in /etc/netns/outside takes the place of /etc over there. Only the tests look after the slaves.
    const auto made = Kit::InPanel(
        "set -e; systemctl stop cron; b=/etc/netns/outside/bind; mkdir -p $b/zones /srv/slave; cp -a "
        "/etc/bind/rndc.key $b; "
        "chmod 755 /etc/netns /etc/netns/outside $b; chgrp bind $b/zones; : >$b/named.conf.local; "
        "echo 'options { directory \"/var/cache/bind\"; pid-file none; session-keyfile none; recursion no; "
        "dnssec-validation no; }; include \"/etc/bind/named.conf.local\";' >$b/named.conf; chmod 644 $b/named*; "
        "cp -a bin sbin lib etc skins xmlschema /srv/slave; cd /srv/slave; rm -rf etc/panvera*; "
        "echo 'DNS named' >etc/panvera.conf; ip -n outside link set lo up; " +
        Outside + "named -u bind; " + Outside + "sbin/axoctl -m panvera domain; " + Outside +
        "sbin/webgated 0.0.0.0 1500");
    ASSERT_EQ(made.code, 0) << made.text;
    ASSERT_TRUE(Kit::Soon("curl -ks " + Url));
  }

  static std::string OnSlave(const std::string& request) {
    return Outside + "/srv/slave/sbin/axoctl -m panvera " + request;
  }
  static testing::AssertionResult SlaveAnswers(const std::string& question, const std::string& text) {
    return Kit::Soon("dig @192.0.2.2 +norecurse +time=1 +tries=1 " + question, text);
  }
};
TYPED_TEST_SUITE(Slaves, dnskit::Both);

TYPED_TEST(Slaves, FetchFromAnotherAddressThanThatOfTheirName) {
  const std::string url = "https://192.0.2.22:1500/panvera";
  this->InPanel("ip -n outside addr add 192.0.2.22/24 dev eth0");
  ASSERT_TRUE(this->Soon("curl -ks " + url));
  this->Must("slaveserver.edit sok=ok nocheck=on username=root url=" + url + " password=" + this->RootPassword);
  EXPECT_TRUE(this->Idle());
  this->AddZone("first.test", "ann");
  EXPECT_TRUE(this->SlaveAnswers("www.first.test A", "SERVFAIL"));
  EXPECT_TRUE(this->Idle());
  this->Must("slaveserver.follow");
  EXPECT_THAT(this->Must("problems"), HasSubstr(url + " knows of the domains here"));
  EXPECT_TRUE(this->SlaveAnswers("+short www.first.test A", "192.0.2.1"));
  this->Must("slaveserver.follow");
  EXPECT_THAT(this->Must("problems"), Not(HasSubstr("knows of the domains here")));

  const auto advice = HasSubstr("all lead to this server");
  const std::string servers = "'ns=ns1.own.test ns2.own.test'";
  this->Must("dnsparam sok=ok " + servers);
  this->AddZone("own.test", "ann", servers);
  this->Must("slaveserver.follow");
  EXPECT_THAT(this->Must("problems"), advice);
  this->Must("domain.record.edit sok=ok plid=own.test 'elid=ns2.own.test. A  192.0.2.1' ip=192.0.2.22");
  this->Must("slaveserver.follow");
  EXPECT_THAT(this->Must("problems"), AllOf(Not(advice), Not(HasSubstr("nobody answers"))));
  this->Must("domain.record.edit sok=ok plid=own.test 'elid=ns1.own.test. A  192.0.2.1' ip=192.0.2.99");
  this->Must("domain.record.edit sok=ok plid=own.test rtype=aaaa name=ns1 ip=2001:db8::99");  // nor anybody by IPv6
  this->Must("slaveserver.follow");
  EXPECT_THAT(this->Must("problems"), HasSubstr("nobody answers there: ns1.own.test (192.0.2.99). "));
  this->Must("domain.delete elid=own.test");
  this->Must("domain.delete elid=first.test");
  EXPECT_TRUE(this->SlaveAnswers("first.test SOA", "REFUSED"));
  this->Must("slaveserver.delete elid=root@" + url);
}

TYPED_TEST(Slaves, GetEachZoneAndEachChangeAndNobodyElseDoes) {
  this->AddZone("before.test", "ann");
  const std::string transfer = this->Dig("before.test AXFR");
  EXPECT_TRUE(this->Soon(transfer, "Transfer failed"));

  const std::string add = "slaveserver.edit sok=ok sync=on username=root url=" + Url + " password=";
  EXPECT_TRUE(this->Refused(add + "wrong", "could not be asked"));
  this->Must(add + this->RootPassword);
  EXPECT_TRUE(this->SlaveAnswers("+short www.before.test A", "192.0.2.1"));
  EXPECT_TRUE(this->Soon("dig @192.0.2.1 before.test AXFR", "Transfer failed"));

  this->AddZone("later.test", "ann", "dnssec=on");
  ASSERT_TRUE(this->Becomes("later.test", "signed"));
  this->Must(this->Record("later.test", "rtype=a name=new ip=192.0.2.9"));
  EXPECT_TRUE(this->SlaveAnswers("+short new.later.test A", "192.0.2.9"));
  EXPECT_TRUE(this->Soon(this->Delv("later.test", "new.later.test", "192.0.2.2"), "; fully validated"));
  EXPECT_THAT(this->Must("-o xml domain"), HasSubstr("<state_0>" + Url));
  this->Must("domain.edit sok=ok elid=later.test dnssec_turn_off=on");
  EXPECT_TRUE(this->SlaveAnswers("later.test DNSKEY", "ANSWER: 0"));

  this->Must("domain.delete elid=later.test");
  EXPECT_TRUE(this->SlaveAnswers("later.test SOA", "REFUSED"));

  // A customer here can't touch the slave's own zone.
  ASSERT_EQ(this->InPanel(this->OnSlave("domain.edit sok=ok name=theirs.test owner_admins=on ip=192.0.2.2")).code, 0);
  this->AddZone("theirs.test", "bob");
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera -o xml domain", "<state_2>" + Url));
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera -o xml problems", "theirs.test could not be added"));
  this->Must(this->Record("theirs.test", "rtype=a name=again ip=192.0.2.9"));
  EXPECT_TRUE(this->Idle());
  EXPECT_THAT(this->Must("-o xml domain"), HasSubstr("<state_2>" + Url));
  this->Must("domain.delete elid=theirs.test");
  EXPECT_TRUE(this->Idle());
  EXPECT_TRUE(this->SlaveAnswers("+short theirs.test A", "192.0.2.2"));

  // Nor take a name out of it, unless it is given away there.
  this->AddZone("www.theirs.test", "bob");
  EXPECT_TRUE(this->Idle());
  EXPECT_TRUE(this->SlaveAnswers("+short www.theirs.test A", "192.0.2.2"));
  ASSERT_EQ(
      this->InPanel(this->OnSlave("domain.record.edit sok=ok plid=theirs.test rtype=ns name=shop domain=ns.x.")).code,
      0);
  this->AddZone("shop.theirs.test", "bob");
  EXPECT_TRUE(this->SlaveAnswers("+short shop.theirs.test A", "192.0.2.1"));

  // Nor another master's copy, though that calls from the same address, as from behind a router.
  const std::string other = "&func=domain.edit&sok=ok&dtype=slave&name=near.test&tvodns_slave=on&masterip=192.0.2.9";
  ASSERT_EQ(this->InPanel("curl -ks '" + Url + "?authinfo=root:" + this->RootPassword + other + "'").code, 0);
  this->AddZone("near.test", "bob");
  EXPECT_TRUE(this->Idle());
  this->Must("domain.delete elid=near.test");
  EXPECT_TRUE(this->Idle());
  EXPECT_THAT(this->InPanel("grep near.test /etc/netns/outside/bind/named.conf.local").text,
              HasSubstr("{ 192.0.2.9; }"));

  // Once that master is lost, an administrator brings its customers to this server. While one answers, it has the zone.
  const std::string take = "domain.edit sok=ok owner_admins=on ip=192.0.2.2 name=";
  EXPECT_EQ(this->InPanel(this->OnSlave(take + "near.test")).code, 0);
  EXPECT_TRUE(this->SlaveAnswers("+short near.test A", "192.0.2.2"));
  EXPECT_THAT(this->InPanel(this->OnSlave(take + "before.test")).text, HasSubstr("before.test"));
  EXPECT_TRUE(this->SlaveAnswers("+short www.before.test A", "192.0.2.1"));

  // Nor by what he imports, and he can't take away another one's copy.
  this->AddZone("anns.test", "ann");
  EXPECT_TRUE(this->SlaveAnswers("+short www.anns.test A", "192.0.2.1"));
  for (const std::string names : {"theirs.test", "none.test, anns.test"}) {
    const auto packed = this->InPanel("cd ~bob && echo '<doc><zones><item><name>" + names +
                                      "</name><ip>192.0.2.7</ip></item></zones></doc>' >PBKP_CONTENT && "
                                      "tar -czf old.tgz PBKP_CONTENT && chown bob: old.tgz");
    ASSERT_EQ(packed.code, 0) << packed.text;
    this->Must("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc ipaddrs=192.0.2.1 path=old.tgz");
    EXPECT_TRUE(this->Idle());
  }
  EXPECT_TRUE(this->SlaveAnswers("+short theirs.test A", "192.0.2.2"));
  EXPECT_TRUE(this->SlaveAnswers("+short www.anns.test A", "192.0.2.1"));

  // Nor does a master's customer who moves in from a port of his own there, as if that were its panel.
  ASSERT_EQ(this->InPanel(this->OnSlave("domain.edit sok=ok name=far.test dtype=slave masterip=127.0.0.1")).code, 0);
  const testkit::Service old(
      [](const testkit::Service::Request& request) {
        const std::string asked = request.target + "&" + request.body + "&";
        const auto is = [&asked](const std::string& func) { return asked.find("func=" + func + "&") != asked.npos; };
        return testkit::Service::Answer{
            is("domain")        ? "<doc><elem><name>far.test</name><dtype>master</dtype><user>zed</user></elem></doc>"
            : is("domain.edit") ? "<doc><name>far.test</name><ip>192.0.2.7</ip><dtype>master</dtype></doc>"
            : is("user.edit")   ? "<doc><name>zed</name><fullname>Zed</fullname><limit_domains>3</limit_domains></doc>"
                                : "<doc><auth id='s' level='30'>s</auth><product>Panvera Mintu 5</product><ok/></doc>"};
      },
      {.port = 1501, .certificate = testkit::Certificate("localhost"), .system = this->system().Pid()});
  this->Must(
      "userimport.users sok=ok snext=ok itype=panvera5_remote url=https://localhost:1501/panvera servername=localhost "
      "remote_user=root auth_type=bypassword passwd=x userlist=zed shell_auto=on overwrite_mode=append "
      "ipaddrs=192.0.2.1");
  EXPECT_THAT(this->InPanel(this->OnSlave("domain.edit elid=far.test")).text, HasSubstr("dtype: slave"));

  EXPECT_TRUE(this->Idle());
  this->Must("domain.delete elid=far.test");

  // Whoever listens at another port doesn't get the stored password.
  this->Must("admin.edit sok=ok name=rad passwd=rad-secret");
  EXPECT_TRUE(this->Refused("slaveserver.edit su=rad sok=ok url=https://192.0.2.2:8443/panvera elid=root@" + Url,
                            "enter the password"));

  // The second line would be another option of root's program.
  EXPECT_TRUE(this->Refused("slaveserver.edit su=rad sok=ok nocheck=on password=x 'username=x\n--manager' url=" + Url,
                            "The name can't be empty"));
  EXPECT_TRUE(this->Refused(
      "slaveserver.edit su=rad sok=ok nocheck=on password=x username=x 'url=" + Url + ".\u00a0Run\u00a0this'",
      "is no address of a panel"));

  // As if it had been set up anew.
  ASSERT_EQ(this->InPanel("sed -i 's|sha256//...|sha256//new|' etc/known_panels").code, 0);
  const std::string again = "slaveserver.edit sok=ok username=root url=" + Url + " password=" + this->RootPassword;
  EXPECT_TRUE(this->Refused(again + " elid=root@" + Url, "delete it from this list and add it again"));
  this->Must("slaveserver.delete elid=root@" + Url);
  EXPECT_TRUE(this->Soon(transfer, "Transfer failed"));
  this->Must(this->Record("before.test", "rtype=a name=missed ip=192.0.2.9"));
  this->Must(again);
  EXPECT_TRUE(this->SlaveAnswers("+short missed.before.test A", "192.0.2.9"));
}

TYPED_TEST(Slaves, FollowAMasterWhoseServerGetsAnotherAddress) {
  const std::string slave = "slaveserver.edit sok=ok username=root url=" + Url + " password=" + this->RootPassword;
  this->Call(slave);  // it may be there
  for (const char* zone : {"moved.test", "other.test", "gone.test"}) this->AddZone(zone, "ann");
  ASSERT_TRUE(this->SlaveAnswers("+short www.moved.test A", "192.0.2.1"));
  ASSERT_TRUE(this->SlaveAnswers("+short www.other.test A", "192.0.2.1"));
  ASSERT_TRUE(this->SlaveAnswers("+short www.gone.test A", "192.0.2.1"));

  // While the master answers, nobody else takes its zone.
  const std::string take = this->OnSlave(
      "domain.edit sok=ok elid=moved.test dtype=slave tvodns_slave=on master_moved=on masterip=192.0.2.9");
  EXPECT_NE(this->InPanel(take).code, 0);

  const auto move = [](const std::string& from, const std::string& to) {
    const auto moved = Slaves<TypeParam>::InPanel("ip addr del " + from + "/24 dev eth0; ip addr add " + to +
                                                  "/24 dev eth0; ip route replace default via "
                                                  "192.0.2.2; ip -n outside route del unreachable " +
                                                  to + "; ip -n outside route add unreachable " + from);
    ASSERT_EQ(moved.code, 0) << moved.text;
  };
  ASSERT_TRUE(this->Idle());
  move("192.0.2.1", "192.0.2.8");
  this->Must("domain.delete elid=gone.test");
  EXPECT_TRUE(this->SlaveAnswers("gone.test SOA", "REFUSED"));
  EXPECT_TRUE(this->Idle());
  this->Must("slaveserver.follow");  // it may have been another one's for a moment
  EXPECT_EQ(this->InPanel("pgrep tvodns_slave").text, "");
  this->Must("slaveserver.follow");
  EXPECT_TRUE(this->Soon("pkill -9 tvodns_slave"));  // as by a reboot
  EXPECT_TRUE(this->Idle());
  // Or its firewall knows only the old address, or its panel does.
  const std::pair<const char*, const char*> walls[] = {
      {"ip route add unreachable 192.0.2.2", "ip route del unreachable 192.0.2.2"},
      {"cd /srv/slave/var; mkdir -p userconf; cp -a userconf /tmp; echo 'Access 192.0.2.1' >>userconf/panvera.root",
       "cd /srv/slave/var; rm -r userconf; cp -a /tmp/userconf ."}};
  for (const auto& [raise, lower] : walls) {
    this->InPanel(raise);
    this->Must("slaveserver.follow");
    EXPECT_TRUE(this->Idle());
    this->InPanel(lower);
  }
  this->Must("slaveserver.follow");
  EXPECT_TRUE(this->Idle());
  this->Must(this->Record("moved.test", "rtype=a name=new ip=192.0.2.9"));
  EXPECT_TRUE(this->SlaveAnswers("+short new.moved.test A", "192.0.2.9"));

  // A reboot while the slave was down: it has never heard of this zone. Or it had one of its own.
  for (const std::string status : {"1", "2"}) {
    ASSERT_EQ(this->InPanel(this->OnSlave("domain.delete elid=other.test")).code, 0);
    const std::string note =
        "cd var/slavestatus/other.test && echo -n " + status + " >$(ls) && touch -d '3 hours ago' *";
    ASSERT_EQ(this->InPanel(note).code, 0);
    this->Must("slaveserver.follow");
    EXPECT_TRUE(this->SlaveAnswers("+short www.other.test A", "192.0.2.1")) << status;
    EXPECT_TRUE(this->Idle());
  }

  // Or it was set up anew, and has lost them all; or only its name server was.
  for (const std::string& loss :
       {"for zone in $(ls var/slavestatus); do " + this->OnSlave("domain.delete elid=$zone; done"),
        ": >/etc/netns/outside/bind/named.conf.local; " + Outside + "rndc reconfig"}) {
    ASSERT_EQ(this->InPanel(loss).code, 0);
    ASSERT_TRUE(this->SlaveAnswers("www.other.test A", "REFUSED"));
    this->Must("slaveserver.follow");
    EXPECT_TRUE(this->SlaveAnswers("+short www.other.test A", "192.0.2.1"));
    EXPECT_TRUE(this->SlaveAnswers("+short www.moved.test A", "192.0.2.1"));
    EXPECT_TRUE(this->Idle());
  }

  // Nor can it always be told at once that a zone is gone.
  this->InPanel("ip route add unreachable 192.0.2.2");
  this->Must("domain.delete elid=other.test");
  EXPECT_TRUE(this->Soon("grep -x 1 var/slavestatus/other.test/*"));
  EXPECT_TRUE(this->Idle());
  this->InPanel("ip route del unreachable 192.0.2.2; touch -d '3 hours ago' var/slavestatus/other.test/*");
  this->Must("slaveserver.follow");
  EXPECT_TRUE(this->SlaveAnswers("other.test SOA", "REFUSED"));
  EXPECT_TRUE(this->Soon("test ! -e var/slavestatus/other.test"));
  move("192.0.2.8", "192.0.2.1");
}

}  // namespace
