/*
 * Runs whole zones through a live panel with Bind and compares what the panel lists with what the
 * name server answers. Panel commands go through Must when they have to succeed and through
 * Refusal when the error itself is checked. Dumps land in fixed files that the tests edit or read
 * before restoring, so dump, change and restore have to keep their order. Several tests put the
 * name server, the database or the key files out of step with the panel on purpose and then check
 * how it recovers.
 */
#include <gmock/gmock.h>
#include <tvocommonbase/datapass/tests/transfers.h>

#include "signingkit.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// What is done to zones as a whole: backups, new settings and the daily signing.
class WholeZones : public datapass::tests::Transfers<dnskit::Signed<dnskit::Bind>> {
 protected:
  // Leaves out the SOA, whose serial number moves with every change, and squeezes the column
  // padding, so that two listings can be compared as plain strings.
  static std::string Records(const std::string& zone) {
    return Line("sbin/axoctl -m panvera domain.record elid=" + zone + " | grep -v ^SOA | tr -s ' '");
  }

  static void Dump(const std::string& zone) { Must("domain.dump backuptmpdir=/tmp name=" + zone); }
  // Only builds the command, so that the caller can pass it to Must or to Refusal. It reads the
  // same /tmp that Dump writes to, which lets a test alter domain_data.xml in between.
  static std::string Restore(const std::string& zone, const std::string& user) {
    return "restore.domain backup_files=/tmp name=" + zone + " 'user=" + user + "'";
  }
};

TEST_F(WholeZones, ComeBackFromTheirDumpAsTheyWere) {
  const std::string zone = "xn--80aairftm.example";
  AddZone(zone, "ann");
  // Values that are easily lost on the way: quotes, commas, angle brackets, an ampersand and a
  // semicolon need escaping, and a priority or flag of 0 must not pass for a missing one. The DS
  // digest has 64 hex digits because digest type 2 is SHA-256.
  for (const std::string& fields : std::vector<std::string>{
           "name=t rtype=txt ttl=60 'value=a \"b\", <c> & d; e'",
           "name=_s._tcp rtype=srv priority=0 weight=5 port=1 srvdomain=www",
           "name=@ rtype=caa caa_flags=0 caa_tag=iodef caa_value_email=mailto:a@b.example",
           "name=sub rtype=ns domain=ns.elsewhere.example.",
           "name=sub rtype=ds ds_key_tag=1 ds_algorithm=13 ds_digest_type=2 ds_digest=" + std::string(64, 'A')})
    Must(Record(zone, fields));
  // An address the new zone was given by default is removed before the snapshot, so a restore that
  // merely creates the zone afresh would show a difference.
  Must("domain.record.delete plid=" + zone + " 'elid=" + zone + ". A  192.0.2.1'");
  const std::string before = Records(zone);
  // Makes sure the listing shows the TTL at all; otherwise the comparisons below couldn't notice
  // its loss.
  ASSERT_THAT(before, HasSubstr(" 60 txt "));
  // The Unicode spelling of the same zone, which the dump has to accept as well as the xn-- form.
  Dump("магазин.example");

  Must(Record(zone, "name=later rtype=a ip=192.0.2.9"));
  // The zone still exists and is ann's, so bob can't restore over it, while ann can, and loses the
  // later record by it.
  EXPECT_EQ(Refusal(Restore(zone, "bob")), "exists name");
  Must(Restore(zone, "ann"));
  EXPECT_EQ(Records(zone), before);

  Must("domain.delete elid=" + zone);
  // The range from 0 with an empty pattern replaces just the first <record>, which puts a TLSA
  // record with a far too short digest ahead of the good ones. It has to be reported and skipped
  // without stopping the rest.
  InPanel(
      "sed -i '0,/<record>/s//<record><rkey>x. TLSA  3 1 1 ab<\\/rkey><custom\\/><\\/record><record>/' "
      "/tmp/domain_data.xml");
  EXPECT_THAT(Must(Restore("магазин.example", "bob")), HasSubstr("refused: x. TLSA  3 1 1 ab\n"));
  EXPECT_EQ(Records(zone), before);
  EXPECT_THAT(Must("domain su=bob"), HasSubstr(zone));
  EXPECT_TRUE(Answers("t." + zone + " TXT", R"("a \"b\", <c> & d; e")"));

  // Another server's addresses become those of this one, and nobody else's.
  Must(Record(zone, "name=@ rtype=txt 'value=v=spf1 ip4:192.0.2.1 ip6:2001:db8::1 ip4:198.51.100.9 -all'"));
  Must(Record(zone, "name=www rtype=a ip=198.51.100.9"));
  const std::string here = Records(zone);
  Dump(zone);
  InPanel("sed -i 's/192.0.2.1\\b/198.51.100.1/g; s/db8::1\\b/db8::9/g' /tmp/domain_data.xml");
  Must(Restore(zone, "bob"));
  EXPECT_EQ(Records(zone), here);

  // A dump that the name server would refuse changes nothing.
  Must("domain.dump backuptmpdir=/tmp keyvalues= name=" + zone);
  EXPECT_NE(Refusal(Restore(zone, "bob")), "");
  EXPECT_EQ(Records(zone), here);
}

TEST_F(WholeZones, OfAdministratorsAreListedApartAndStayTheirs) {
  AddModule("neighbours");  // it has the function "backup.list"
  Restart();
  const std::string zone = "2.0.192.in-addr.arpa";
  Must("domain.edit sok=ok owner_admins=on name=" + zone);
  Must(Record(zone, "name=7 rtype=ptr domain=seven.example."));
  AddZone("listed.example", "ann");
  // Joins type, number of entries and owner of the other zone: "admindomain", "1" and "ann".
  // Filtered to bob, both names are empty and only the count "0" remains.
  const std::string kinds = "concat(//backup[name='" + zone + "']/type, count(//backup[name='" + zone +
                            "']), //backup[name='listed.example'][type='domain']/depend/@name)";
  EXPECT_EQ(Value("backup.list", kinds), "admindomain1ann");
  EXPECT_EQ(Value("backup.list filter=on username=bob", kinds), "0");

  Dump(zone);
  Must("domain.delete elid=" + zone);
  Must("restore.admindomain backup_files=/tmp 'user=owner*admins' name=" + zone);
  EXPECT_TRUE(Answers("-x 192.0.2.7", "seven.example."));
  EXPECT_EQ(Value("backup.list", kinds), "admindomain1ann");
  EXPECT_NE(Call("restore.admindomain backup_files=/tmp user=ann name=" + zone).code, 0) << "out of her own backup";
}

TEST_F(WholeZones, OfAdministratorsComeBackWithTheServersOwnBackup) {
  // Each zone meets another fate after the dump: host is deleted, served is lost from the database
  // only, sold is deleted and taken by bob, below.sold is deleted and now lies under bob's zone,
  // and kept stays and gains a record.
  for (const std::string name :
       {"host.example", "served.example", "sold.example", "below.sold.example", "kept.example"})
    Must("domain.edit sok=ok owner_admins=on ip_existing=192.0.2.1 name=" + name);
  Must("domain.edit sok=ok elid=host.example dnssec=on");
  ASSERT_TRUE(Becomes("host.example", "signed"));
  for (const std::string zone : {"host.example", "served.example", "kept.example"})
    Must(Record(zone, "name=far rtype=a ip=198.51.100.9"));
  AddZone("anns.example", "ann");
  EXPECT_EQ(Value("backup2.item.info elid=root", "string(//spec[@name='zones']/@type)"), "xml");
  // Sorted, because the order of records in an answer isn't fixed. The same keys must return, or a
  // DS record at the parent would no longer match.
  const std::string keys = Line(Dig("+short host.example DNSKEY") + " | sort");
  Must("backup2.zones command=dump user=root filename=tmp/zones.xml");
  EXPECT_EQ(InPanel("grep -c anns.example tmp/zones.xml").text, "0\n");

  for (const std::string name : {"host.example", "sold.example", "below.sold.example"})
    Must("domain.delete elid=" + name);
  Sql("DELETE FROM domain WHERE name='served.example'");
  AddZone("sold.example", "bob");
  Must(Record("kept.example", "name=new rtype=a ip=198.51.100.9"));
  Must("backup2.zones command=restore user=root report_owner=root filename=tmp/zones.xml");
  const std::string report = Line("cat var/backup2_restore_report.root.xml; rm var/backup2_restore_report.root.xml");
  EXPECT_THAT(report, AllOf(HasSubstr("below.sold.example"), Not(HasSubstr("host.example"))));
  for (const std::string zone : {"host.example", "served.example", "kept.example"}) {
    EXPECT_TRUE(Answers("far." + zone + " A", "198.51.100.9"));
    EXPECT_EQ(Value("domain", "string(/doc/elem[name='" + zone + "']/user)"), "owner*admins");
  }
  // Unlike restore.domain above, this restore leaves an existing zone as it is, so the record
  // added after the dump survives.
  EXPECT_TRUE(Answers("new.kept.example A", "198.51.100.9"));
  EXPECT_EQ(Value("domain", "concat(/doc/elem[name='sold.example']/user, count(/doc/elem[name='below.sold.example']))"),
            "bob0");
  ASSERT_TRUE(Becomes("host.example", "signed"));
  EXPECT_EQ(Line(Dig("+short host.example DNSKEY") + " | sort"), keys);
  Must("domain.delete elid=host.example");  // others count the signed zones
}

TEST_F(WholeZones, FollowNewSettingsButKeepTheirDelegations) {
  AddZone("fix.example", "ann", "'ns=ns1.fix.example ns2.fix.example fix.example'");
  // Gives the first name server an address other than the default, to see whether it follows when
  // the server is renamed.
  Must("domain.record.edit sok=ok plid=fix.example 'elid=ns1.fix.example. A  192.0.2.1' ip=192.0.2.51");
  Must(Record("fix.example", "name=sub rtype=ns domain=ns.elsewhere.example."));
  Must(Record("fix.example", "name=_dmarc rtype=txt 'value=v=DMARC1; p=none'"));
  // The key contains "spf1" in its middle, so a loose search for SPF records would overwrite it.
  Must(Record("fix.example", "name=k._domainkey rtype=txt value=p=AAspf1AA"));
  Must(
      "dnsparam sok=ok fixall=on 'ns=ns0.fix.example NS2.fix.example ns3.fix.example' email=dns@host.example "
      "'default_dmarc=v=DMARC1; p=reject' 'default_spf=v=spf1 _ip_ -all'");
  // ns0 takes the place of ns1 and inherits its 192.0.2.51. In the SPF default, _ip_ becomes
  // ip4:192.0.2.1.
  const std::pair<const char*, const char*> answers[] = {
      {"fix.example NS", "ns0.fix.example.|ns2.fix.example.|ns3.fix.example."},
      {"ns0.fix.example A", "192.0.2.51"},
      {"ns1.fix.example A", "192.0.2.51"},  // which registrars still name
      {"ns2.fix.example A", "192.0.2.1"},
      {"ns3.fix.example A", "192.0.2.1"},
      {"fix.example A", "192.0.2.1"},
      {"fix.example TXT", "\"v=spf1 ip4:192.0.2.1 -all\""},
      {"_dmarc.fix.example TXT", "\"v=DMARC1; p=reject\""},
      {"k._domainkey.fix.example TXT", "\"p=AAspf1AA\""}};
  for (const auto& [question, answer] : answers) EXPECT_TRUE(Answers(question, answer)) << question;
  // A delegation is answered in the authority section, which +short would leave out.
  EXPECT_TRUE(Soon(Dig("sub.fix.example NS"), "ns.elsewhere.example."));
  EXPECT_TRUE(Soon(Dig("+short fix.example SOA"), " dns.host.example. "));

  const std::string settled = Must("domain.record elid=fix.example");
  Must("dnsparam sok=ok fixall=on");
  EXPECT_EQ(Must("domain.record elid=fix.example"), settled) << "with the same serial number";

  // Another name server takes away no sender that an owner has allowed.
  const std::string senders = "v=spf1 include:_spf.mail.example ~all";
  Must("domain.record.edit sok=ok plid=fix.example 'elid=fix.example. TXT  v=spf1 ip4:192.0.2.1 -all' 'value=" +
       senders + "'");
  Must("dnsparam sok=ok fixall=on 'ns=ns0.fix.example ns4.fix.example'");
  EXPECT_TRUE(Answers("fix.example NS", "ns0.fix.example.|ns4.fix.example."));
  EXPECT_TRUE(Answers("fix.example TXT", '"' + senders + '"'));

  AddZone("brand.example", "ann", "'ns=ns0.fix.example ns4.fix.example'");
  Must("dnsparam sok=ok fixall=on 'ns=ns1.brand.example ns2.brand.example'");
  // The address follows the first name server even into another zone: ns0.fix.example had
  // 192.0.2.51.
  EXPECT_TRUE(Answers("ns1.brand.example A", "192.0.2.51"));
  // Somebody may have added the domain in which they had their names.
  AddZone("far.example", "bob");
  Must(Record("far.example", "name=ns1 rtype=a ip=192.0.2.66"));
  Must("dnsparam sok=ok fixall=on 'ns=ns1.far.example ns2.far.example'");
  Must("dnsparam sok=ok fixall=on 'ns=ns3.brand.example ns4.brand.example'");
  EXPECT_TRUE(Answers("ns3.brand.example A", "192.0.2.1"));
}

TEST_F(WholeZones, ThatCannotBeSignedGoOnAnsweringAndHoldUpNoOther) {
  for (const char* zone : {"bad.test", "good.test"}) AddZone(zone, "ann", "dnssec=on");
  for (const char* zone : {"bad.test", "good.test"}) ASSERT_TRUE(Becomes(zone, "signed"));
  Sql("UPDATE core_dnssec_domain SET published='on'; UPDATE core_dnssec_key SET published='on' WHERE type='ksk'");
  // Without its key files bad.test can't be signed, while good.test still can. They are moved back
  // further down.
  InPanel("mv /etc/bind/zones/keys/bad.test /run/keys");

  Must(Record("bad.test", "rtype=a name=new ip=192.0.2.9"));
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml domain", "id=\"dnssec_banner_resign_error"));
  EXPECT_TRUE(Idle());
  Must(Record("bad.test", "rtype=a name=undone ip=192.0.2.9"));
  // Runs the signer by hand with -r and the key of the record just added; that record must then be
  // gone from the panel's listing too.
  InPanel(
      "sbin/tvodns_zonesigner -d named -m panvera -z bad.test -v _default -r -c new -t A -k 'undone.bad.test. A  "
      "192.0.2.9'");
  EXPECT_THAT(Must("domain.record elid=bad.test"), Not(HasSubstr("undone")));
  EXPECT_TRUE(Idle());

  // As a crash leaves it. The panel that starts then doesn't wait for the night.
  Sql("UPDATE core_dnssec_domain SET status='queue', update_time=0 WHERE domain='good.test'");
  EXPECT_TRUE(Soon("cat var/longtask.log", "'dns_upkeep' finished with status ERR"));
  EXPECT_EQ(Upkeep(), 1);
  // Gives each zone's status followed by 1 or 0 for whether update_time is set. Both read
  // "protected", so good.test has left the queue although the upkeep failed over bad.test.
  EXPECT_EQ(Ask("SELECT group_concat(status || (update_time > 0)) FROM core_dnssec_domain"), "protected0,protected1");
  EXPECT_TRUE(Validates("bad.test", "www.bad.test"));

  InPanel("mv /run/keys /etc/bind/zones/keys/bad.test");
  EXPECT_EQ(Upkeep(), 0);
  // The record added while the keys were away is published now, without being entered again.
  EXPECT_TRUE(Answers("new.bad.test A", "192.0.2.9"));
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM core_dnssec_banner WHERE banner LIKE '%error'"), "0");
}

TEST_F(WholeZones, ThatThePanelHasForgottenAreTakenInAgain) {
  AddZone("old.example", "ann");
  Must("dnsconfigure.dropall");
  // Without confirm=on nothing is dropped.
  EXPECT_THAT(Must("domain"), HasSubstr("old.example"));
  Must("dnsconfigure.dropall confirm=on");
  EXPECT_EQ(Value("domain", "count(/doc/elem)"), "0");
  // Only the panel forgets the zone; the name server goes on serving it, which is what makes
  // loading it again possible.
  EXPECT_TRUE(Answers("old.example A", "192.0.2.1"));

  EXPECT_EQ(Refusal("load_dns_zone name=old.example type=slave"), "dns zone_type_mismatch");
  EXPECT_EQ(Refusal("load_dns_zone name=none.example type=master"), "missed name");
  Must("load_dns_zone name=Old.Example type=master owner=bob");
  EXPECT_THAT(Must("domain su=bob"), HasSubstr("old.example"));
  // With no owner, or with root, the zone goes to the administrators; the first round also takes
  // it away from bob.
  for (const std::string admin : {"", " owner=root"}) {
    Must("load_dns_zone name=old.example type=master" + admin);
    EXPECT_THAT(Must("domain"), HasSubstr("owner*admins")) << admin;
  }
}
