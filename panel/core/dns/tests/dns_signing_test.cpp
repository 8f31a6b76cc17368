// Signed zones, as a resolver that validates sees them.
#include "signingkit.h"

namespace {

using testing::HasSubstr;
using testing::Not;

template <class Server>
class Signing : public dnskit::Signed<Server> {
 protected:
  static void SetUpTestSuite() {
    dnskit::Signed<Server>::SetUpTestSuite();
    if (testkit::System::Obstacle().empty()) Signing::AddChain("top.test", "sub.top.test");
  }
};
TYPED_TEST_SUITE(Signing, dnskit::Both);

TYPED_TEST(Signing, AZoneValidatesFromItsParentAlsoAfterChanges) {
  EXPECT_TRUE(this->Validates("top.test", "www.sub.top.test"));
  const std::string info = this->Call("-o xml domain.dnssecinfo elid=sub.top.test").text;
  EXPECT_THAT(info, HasSubstr("<status>protected")) << this->InPanel("tail -n 40 var/panvera.log").text;
  EXPECT_THAT(info, testing::ContainsRegex("<digest>[0-9A-Fa-f]{64}</digest>"));  // registrars take it as it is copied

  this->Must(this->Record("sub.top.test", "rtype=a name=new ip=192.0.2.9 su=ann"));
  EXPECT_TRUE(this->Answers("new.sub.top.test A", "192.0.2.9"));
  EXPECT_TRUE(this->Validates("top.test", "new.sub.top.test"));
  EXPECT_TRUE(this->Idle());
}

TYPED_TEST(Signing, AnUnsignedZoneBelowASignedOneIsBelieved) {
  const auto believed = [this](const std::string& host, const std::string& how) {
    return this->Soon(this->Delv("top.test", host), how);
  };
  this->Must(this->Record("top.test", "name=late rtype=cname domain=elsewhere.example."));
  this->AddZone("late.top.test", "ann");
  EXPECT_TRUE(believed("www.late.top.test", "; unsigned answer"));
  this->Must(
      "domain.record.delete plid=top.test 'elid=late.top.test. NS  ns1.top.test., late.top.test. NS  ns2.top.test.'");
  this->Must("checkdsrecords");
  EXPECT_TRUE(this->Answers("late.top.test NS", "ns1.server.example.|ns2.server.example."));
  EXPECT_THAT(this->Must("domain.record elid=top.test"), HasSubstr("late.top.test. NS"));
  this->Must("dnsparam.fixall domains=top.test ns=ns1.server.example.");
  EXPECT_THAT(this->Must("domain.record elid=top.test"), HasSubstr("late.top.test. NS  ns1.server.example."));
  this->Must("domain.delete elid=late.top.test");
  this->Must(this->Record("top.test", "name=late rtype=a ip=192.0.2.9"));
  EXPECT_TRUE(believed("late.top.test", "; fully validated"));

  // It can also be there before the one above is signed.
  this->AddZone("early.mid.top.test", "ann");
  this->AddZone("mid.top.test", "ann", "dnssec=on");
  ASSERT_TRUE(this->Becomes("mid.top.test", "signed"));
  this->Transfer("mid.top.test");
  EXPECT_TRUE(believed("www.early.mid.top.test", "; unsigned answer"));
}

TYPED_TEST(Signing, RestoredKeysValidateUnderTheOldDsAndStayTheirOwners) {
  for (const char* request : {"dnssec.backup.get elid=", "domain.dnssecinfo elid=", "dnssec.backup.resign domain=",
                              "dnssec.backup.set elid=params plid="})
    EXPECT_TRUE(this->Refused(request + std::string("sub.top.test su=bob"), "another account"));
  EXPECT_NE(this->Call("dnssec.key.delete.all core_dnssec_domain=1 su=ann").code, 0);

  const axo_xml::XmlString saved(this->Must("-o xml dnssec.backup.get elid=sub.top.test su=ann"));
  this->AddZone("low.sub.top.test", "ann");
  this->Must("domain.delete elid=sub.top.test");
  this->AddZone("sub.top.test", "ann", "'ns=ns1 ns2'");
  EXPECT_TRUE(this->Validates("top.test", "www.sub.top.test")) << "the parent still vouches for the old keys";
  EXPECT_TRUE(this->Soon(this->Delv("top.test", "www.low.sub.top.test"), "; unsigned answer"));
  this->Must("domain.delete elid=low.sub.top.test");
  EXPECT_TRUE(this->Idle());
  for (const auto& elem : saved.GetNodes("/doc/dnssec//elem")) {
    std::string request = "dnssec.backup.set su=ann plid=sub.top.test elid=" + elem.GetProp("elid");
    for (auto param = elem.FirstChild(); param; param = param.Next())
      if (param.IsNode() && param.Name() == "param") request += " '" + param.GetProp("name") + "=" + param.Str() + "'";
    if (elem.GetProp("elid") == "key") {
      EXPECT_NE(this->Call(str::Replace(request, "'public_key=", "'public_key=$INCLUDE /etc/shadow\n")).code, 0);
    }
    this->Must(request);
  }
  this->Must("dnssec.backup.resign domain=sub.top.test su=ann");
  EXPECT_TRUE(this->Becomes("sub.top.test", "protected"));
  EXPECT_TRUE(this->Validates("top.test", "www.sub.top.test"));
  EXPECT_EQ(this->InPanel("grep -l PrivateKey var/*.log").text, "");
}

TYPED_TEST(Signing, KeysComeBackWhereTheParentStillHasTheirDsRecords) {
  this->Must("domain.dump name=sub.top.test backuptmpdir=/srv");
  this->Must("domain.edit sok=ok elid=sub.top.test dnssec_turn_off=on su=ann");
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera -o xml domain su=ann", "id=\"dnssec_banner_has_ds_records\""));
  this->Must("restore.domain name=sub.top.test user=ann backup_files=/srv");
  EXPECT_TRUE(this->Validates("top.test", "www.sub.top.test"));
}

TYPED_TEST(Signing, AZoneThatIsUnsignedOrDeletedLeavesNoKeys) {
  // The parent's DS records are left behind, and the owner hears of it.
  this->Must("domain.edit sok=ok elid=sub.top.test dnssec_turn_off=on su=ann");
  EXPECT_TRUE(this->Answers("sub.top.test DNSKEY", ""));
  EXPECT_TRUE(this->Answers("www.sub.top.test A", "192.0.2.1"));
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera -o xml domain su=ann", "id=\"dnssec_banner_has_ds_records\""));
  EXPECT_THAT(this->Must("-o xml domain su=bob"), Not(HasSubstr("top.test")));
  this->Must("dismiss id=dnssec_banner_has_ds_records su=ann");
  EXPECT_THAT(this->Must("-o xml domain su=ann"), Not(HasSubstr("id=\"dnssec_banner_has_ds_records\"")));

  // They don't hide a site that has the name next.
  this->Must("domain.delete elid=sub.top.test");
  this->Must("domain.autorecords su=ann elid=top.test type=create web=on web_record=sub.top.test web_ips=192.0.2.9");
  EXPECT_TRUE(this->Validates("top.test", "sub.top.test"));

  // Who makes a zone of that name later gets no keys with it.
  this->Sql("UPDATE core_dnssec_key SET published='on'");
  this->Must("domain.delete elid=top.test");
  this->Must("domain.edit sok=ok name=top.test owner=bob ip_existing=192.0.2.1");
  EXPECT_TRUE(this->Answers("top.test A", "192.0.2.1"));
  EXPECT_TRUE(this->Answers("top.test DNSKEY", ""));
}

TYPED_TEST(Signing, TheServerSwitchesToRsaAndThenAllOff) {
  EXPECT_TRUE(this->Refused("dnsparam sok=ok ksk_algorithm=8 zsk_key_size=512", "1024"));
  this->Must("dnsparam sok=ok ksk_algorithm=8 zsk_algorithm=8 ksk_key_size=2048 zsk_key_size=1024");
  // PowerDNS notes this of a signed zone of another server's that was a slave here.
  this->InPanel(
      "db=/var/lib/powerdns/dnssec/keys.sqlite3; ! test -e $db || sqlite3 $db \"INSERT INTO domainmetadata "
      "(domain, kind, content) VALUES ('rsa.test', 'PRESIGNED', '1')\"");
  this->AddZone("rsa.test", "ann", "dnssec=on");
  ASSERT_TRUE(this->Becomes("rsa.test", "signed"));
  EXPECT_TRUE(this->Validates("rsa.test", "www.rsa.test"));
  EXPECT_THAT(this->InPanel("crontab -l").text, HasSubstr("tvodns_dnssec --driver"));

  this->Must("domain.dump name=rsa.test backuptmpdir=/srv");
  this->Must("dnsparam sok=ok usednssec=off");
  EXPECT_TRUE(this->Answers("rsa.test DNSKEY", ""));
  EXPECT_THAT(this->Must("restore.domain name=rsa.test user=ann backup_files=/srv"), HasSubstr("unsigned: on"))
      << "its registrar may vouch for keys that are gone";
  EXPECT_THAT(this->InPanel("crontab -l").text, Not(HasSubstr("tvodns_dnssec")));
}

struct Successor : dnskit::Signed<dnskit::Bind> {
  static void SetUpTestSuite() {
    SignWith({.installed = dnskit::Debs, .offered = "bind9 pdns-server pdns-backend-bind"});
  }
};

TEST_F(Successor, SignsWithTheSameKeys) {
  AddChain("top.test", "sub.top.test");
  ASSERT_TRUE(Validates("top.test", "www.sub.top.test"));
  const std::string keys = Dig("+short sub.top.test DNSKEY") + " | sort", before = InPanel(keys).text;
  for (const std::string server : {"pdns", "bind"}) {
    Must("feature.edit sok=ok elid=dns packagegroup_dns=" + server);
    EXPECT_TRUE(Soon("test -e etc/panvera.conf.d/panvera-pkg-" + server + ".conf && ! pgrep -f 'sbin/[f]eature'"));
    EXPECT_TRUE(Validates("top.test", "www.sub.top.test")) << server << InPanel("tail var/dnssec.log").text;
    EXPECT_EQ(InPanel(keys).text, before);
    EXPECT_TRUE(Idle() && Soon("! pgrep -f sbin/[t]vodns_dnssec"));
  }
  EXPECT_EQ(Upkeep(), 0);
  EXPECT_EQ(InPanel("sqlite3 /var/lib/powerdns/dnssec/keys.sqlite3 'SELECT domain FROM cryptokeys'").text, "");

  // A purge of the server's package leaves only the zones' files. Customers go on, and add further ones.
  InPanel("echo '// As it comes' >/etc/bind/named.conf.local");
  AddZone("later.test", "ann");
  InPanel("sed -i 's/zone .later.test./zone Later.test./' /etc/bind/named.conf.local");  // as people write it, too
  Software("+bind");
  EXPECT_TRUE(Validates("top.test", "www.sub.top.test"));

  // What the end of the machine has kept from being signed is signed at once when it is back.
  InPanel("mv sbin/tvodns_zonesigner sbin/away");
  Must(Record("sub.top.test", "rtype=a name=late ip=192.0.2.9"));
  EXPECT_TRUE(Idle());
  InPanel("mv sbin/away sbin/tvodns_zonesigner");
  Restart();
  EXPECT_TRUE(Answers("late.sub.top.test A", "192.0.2.9"));
}

TEST_F(Successor, WhoDoesNotStartLeavesTheZonesSigned) {
  AddChain("kept.test", "sub.kept.test");
  InPanel("apt-get -q update; echo nonsense=1 >/etc/powerdns/pdns.d/wrong.conf");
  EXPECT_NE(InPanel("sbin/feature +panvera-pkg-pdns").code, 0);
  EXPECT_TRUE(Validates("kept.test", "www.sub.kept.test"));
  InPanel("rm /etc/powerdns/pdns.d/wrong.conf");
}

}  // namespace
