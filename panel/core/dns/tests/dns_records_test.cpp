// What is entered in the panel, as the two real name servers answer it.
#include <gmock/gmock.h>

#include "dnskit.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// Enters zones and records through the panel's requests and checks how a real name server answers,
// with each test run once for each server in dnskit::Both. Must sends requests that have to
// succeed, Refused those that have to fail with a given reason, and Answers compares what the
// server says, with several answers joined by a bar. Where the files themselves matter,
// TypeParam::folder leads to those of the server under test. Members are called through this
// because the base class depends on the template's parameter.
template <class Server>
class Records : public dnskit::On<Server> {};
TYPED_TEST_SUITE(Records, dnskit::Both);

TYPED_TEST(Records, ANewZoneAnswersWithItsDefaultsAndGoesWithoutATrace) {
  // One name server lies in the new zone and needs an address there, which is checked below as
  // ns1. The other ends in a dot and lies outside.
  this->AddZone("new.test", "ann", "ns='ns1.new.test ns.other.test.'");
  EXPECT_TRUE(this->Answers("new.test NS", "ns.other.test.|ns1.new.test."));
  EXPECT_TRUE(this->Answers("new.test MX", "10 mail.new.test.|20 mail.new.test."));
  EXPECT_TRUE(this->Answers("new.test TXT", "\"v=spf1 ip4:192.0.2.1 a mx ~all\""));
  for (const std::string host : {"", "www.", "mail.", "ns1."})
    EXPECT_TRUE(this->Answers(host + "new.test A", "192.0.2.1")) << host;
  // Of the serial only the first two digits are compared, as the rest differs from run to run.
  EXPECT_TRUE(this->Soon(this->Dig("+short new.test SOA"), "server.example. root.server.example. 20"));
  // Another customer must not be able to read the zone's file.
  EXPECT_NE(this->InPanel("runuser -u bob -- cat " + TypeParam::folder + "/zones/new.test").code, 0);

  this->Must("domain.delete.request sok=ok elid=new.test su=ann");
  EXPECT_TRUE(this->Unknown("new.test"));
  // grep lists each file that still mentions the zone, so an empty text means that neither the
  // zone file nor the configuration has kept it.
  EXPECT_EQ(this->InPanel("grep -rl new.test " + TypeParam::folder).text, "");
  EXPECT_THAT(this->Complaints(), Not(HasSubstr("dns")));
}

TYPED_TEST(Records, EveryKindIsAnsweredAsItWasMeant) {
  // The key's text has 11 + 392 = 403 characters. A string in a TXT record holds at most 255, so
  // the answer below comes in two pieces of 255 and 148. The digest has the 40 hexadecimal digits
  // of SHA-1, which is digest type 1.
  const std::string key = "v=DKIM1; p=" + std::string(392, 'K'), digest(40, 'A');
  // The order counts at the end: a DS record needs an NS record of the same name, so the one for
  // "sub" goes first, with an empty answer because it isn't checked by itself. The server writes
  // bytes beyond ASCII in decimal, so é, in UTF-8 the bytes C3 A9, is answered as \195\169.
  const struct {
    std::string fields, question, answer;
  } cases[] = {
      {"rtype=aaaa name=six ip=2001:DB8:0::7", "six.all.test AAAA", "2001:db8::7"},
      {"rtype=A name='*.any' ip=192.0.2.8", "x.any.all.test A", "192.0.2.8"},
      {"rtype=a name=почта ip=192.0.2.9", "xn--80a1acny.all.test A", "192.0.2.9"},
      {"rtype=cname name=Alias domain=www", "alias.all.test CNAME", "www.all.test."},
      {"rtype=dname name=old domain=all.test.", "old.all.test DNAME", "all.test."},
      {"rtype=mx name=none domain=. priority=0", "none.all.test MX", "0 ."},
      {"rtype=srv name=_sip._udp srvdomain=sip.other.test. priority=0 weight=5 port=5060", "_sip._udp.all.test SRV",
       "0 5 5060 sip.other.test."},
      {"rtype=caa name= caa_flags=0 caa_tag=issue caa_value_domain='ca.test; x=1' caa_value_email=unused",
       "all.test CAA", "0 issue \"ca.test; x=1\""},
      {"rtype=caa name=c caa_flags=128 caa_tag=iodef caa_value_email=mailto:a@b.test", "c.all.test CAA",
       "128 iodef \"mailto:a@b.test\""},
      {R"(rtype=caa name=line caa_tag=issue caa_value_domain='128 issuewild "ca.test"')", "line.all.test CAA",
       "128 issuewild \"ca.test\""},
      {R"(rtype=txt name=odd value='a; "b" (c), é $x \')", "odd.all.test TXT", R"("a; \"b\" (c), \195\169 $x \\")"},
      {R"(rtype=txt name=pasted value='"one " "two"')", "pasted.all.test TXT", "\"one two\""},
      {"rtype=txt name=line 'value=line 300\tIN\tTXT\t( \"v=DKIM1; \"\t\"p=x\" )  ; ----- DKIM key'",
       "line.all.test TXT", "\"v=DKIM1; p=x\""},
      {R"(rtype=txt name=bare value='v=DKIM1\; p=x')", "bare.all.test TXT", "\"v=DKIM1; p=x\""},
      {"rtype=txt name=k._domainkey value='" + key + "'", "k._domainkey.all.test TXT",
       '"' + key.substr(0, 255) + "\" \"" + key.substr(255) + '"'},
      {"rtype=ns name=sub domain=ns.other.test.", "sub.all.test DS", ""},
      {"rtype=ds name=sub ds_key_tag=7 ds_algorithm=13 ds_digest_type=1 ds_digest=" + digest, "sub.all.test DS",
       "7 13 1 " + digest}};
  this->AddZone("all.test", "ann");
  for (const auto& c : cases) this->Must(this->Record("all.test", c.fields + " su=ann"));
  // Each was read from the file and written again by those that came after it.
  for (const auto& c : cases)
    if (!c.answer.empty()) {
      EXPECT_TRUE(this->Answers(c.question, c.answer)) << c.fields;
    }

  // The list shows records in a form for people: the long key in one piece, quotes without
  // backslashes and international names in their own letters.
  const std::string list = this->Must("domain.record elid=all.test su=ann");
  for (const std::string& text :
       {key, std::string(R"(a; "b" (c), é $x \)"), std::string("_sip._udp.all.test. SRV 0 5 5060  sip.other.test."),
        std::string("all.test. MX 10 mail.all.test."), std::string("почта.all.test. A  192.0.2.9"),
        std::string("priority = 0; weight = 5; port = 5060"), "7 13 1 " + digest})
    EXPECT_THAT(list, HasSubstr(text));
}

TYPED_TEST(Records, InternationalAndReverseZones) {
  // The capital letter is meant: zone names are compared without regard to case, in Cyrillic too.
  this->AddZone("Пример.рф", "ann");
  EXPECT_TRUE(this->Answers("www.xn--e1afmkfd.xn--p1ai A", "192.0.2.1"));
  // The ASCII form leads to the same zone, which has a www record by default, so this one would be
  // a duplicate.
  EXPECT_TRUE(
      this->Refused(this->Record("xn--e1afmkfd.xn--p1ai", "rtype=a name=www ip=192.0.2.1"), "www.пример.рф. A"));

  EXPECT_THAT(this->Must("domain.record elid=Пример.рф su=ann"), HasSubstr("www.пример.рф."));
  this->Must(this->Record("пример.рф", "rtype=txt name=co 'value=one, two'"));
  // ", " stands between several rows, and is doubled inside one.
  const std::string gone = "-o xml domain.record.delete plid=пример.рф 'elid=co.xn--e1afmkfd.xn--p1ai. TXT  one";
  // With a single comma the request names two records, "one" and "two", and neither exists.
  // Nothing is deleted, and no success is reported.
  EXPECT_THAT(this->Must(gone + ", two'"), Not(HasSubstr("groupsuccess")));
  // The doubled separator stands for one inside the value, so this is the key of the record "one,
  // two".
  EXPECT_THAT(this->Must(gone + ", , two'"), HasSubstr("groupsuccess_delete"));
  EXPECT_TRUE(this->Answers("co.xn--e1afmkfd.xn--p1ai TXT", ""));
  // A capital letter and a final dot still name the same zone.
  this->Must("domain.delete su=ann 'elid=Пример.рф.'");
  EXPECT_TRUE(this->Unknown("xn--e1afmkfd.xn--p1ai"));

  // These are the three shapes of a reverse zone: a whole /24, a part of one, and an IPv6 prefix.
  // The /26 that starts at 64 covers 64 to 127, so 70 fits and 5 doesn't. The IPv6 zone has 12
  // digits of an address and the name adds 20, which makes the full 32; without its first digit it
  // is one short.
  const std::string whole = "2.0.192.in-addr.arpa", part = "64/26.100.51.198.in-addr.arpa",
                    six = "0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa", nibbles = "7.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0";
  for (const auto& zone : {whole, part, six}) this->Must("domain.edit sok=ok su=ann name=" + zone);
  const struct {
    std::string zone, name, refusal;
  } cases[] = {{whole, "7", ""},
               {whole, "x", "no address"},
               {whole, "7.3.0.192.in-addr.arpa.", "has to lie below"},
               {part, "70", ""},
               {part, "5", "no address"},
               {part, "1.70", "no address"},
               {six, nibbles, ""},
               {six, nibbles.substr(2), "32 hexadecimal"}};
  for (const auto& c : cases) {
    const std::string request = this->Record(c.zone, "rtype=ptr domain=host.test. name=" + c.name);
    if (c.refusal.empty()) {
      this->Must(request);
      EXPECT_TRUE(this->Answers(c.name + "." + c.zone + " PTR", "host.test."));
    } else {
      EXPECT_TRUE(this->Refused(request, c.refusal));
    }
  }
  // A reverse zone gets no mail records by default, unlike an ordinary one.
  EXPECT_TRUE(this->Answers(whole + " MX", ""));
  const std::string list = this->Must("domain su=ann");
  // The list gives the network that each reverse name stands for, with its numbers turned back
  // into reading order.
  for (const char* subnet : {"zone 192.0.2/24", "zone 198.51.100.64/26", "zone 2001:db8::/48"})
    EXPECT_THAT(list, HasSubstr(subnet));
}

TYPED_TEST(Records, ANameThatLacksItsLastDotIsTakenWithAWarning) {
  this->AddZone("dot.test", "ann");
  const std::string request = "-o xml " + this->Record("dot.test", "rtype=cname name=");
  const std::string warning = "record_leads_nowhere";
  // Without the final dot this target is taken relative to the zone, so it would lead to
  // shops.host.test.dot.test. The record is still accepted.
  EXPECT_THAT(this->Must(request + "shop domain=shops.host.test"), HasSubstr(warning));
  // No warning is due for a full name with its dot, for a single label within the zone, or for a
  // full name in the zone.
  for (const char* good : {"a domain=shops.host.test.", "b domain=www", "c domain=www.dot.test."})
    EXPECT_THAT(this->Must(request + good), Not(HasSubstr(warning))) << good;

  // The domain's own names are complete.
  EXPECT_THAT(this->Must(request + "k1._domainkey.Dot.test domain=new.dot.test"), Not(HasSubstr(warning)));
  EXPECT_TRUE(this->Answers("k1._domainkey.dot.test CNAME", "new.dot.test."));
  // The domain as a name means the zone itself. The spaces and quotes around the value are not
  // part of the text, as the answer shows.
  this->Must(this->Record("dot.test", "rtype=txt name=dot.test value=' \"its-owner\" '"));
  EXPECT_TRUE(this->Answers("dot.test TXT", "\"its-owner\"|\"v=spf1 ip4:192.0.2.1 a mx ~all\""));
}

TYPED_TEST(Records, ASecondSpfRecordIsTakenWithAWarning) {
  this->AddZone("spf.test", "ann");
  const std::string request = "-o xml " + this->Record("spf.test", "rtype=txt name="), warning = "record_is_second";
  // The @ stands for the zone's own name, which has an SPF text by default, so the very first one
  // entered is already the second.
  EXPECT_THAT(this->Must(request + "@ value='v=spf1 include:mail.test ~all'"), HasSubstr(warning));
  EXPECT_THAT(this->Must(request + "_dmarc value='v=DMARC1; p=none'"), Not(HasSubstr(warning)));
  // The requests build on each other: this is the second DMARC record because the one before was
  // accepted. The missing space after the semicolon makes no difference.
  EXPECT_THAT(this->Must(request + "_dmarc value='v=DMARC1;p=reject'"), HasSubstr(warning));
  // What counts is the same name. The first SPF text for "shop" is beside no other.
  EXPECT_THAT(this->Must(request + "shop value='v=spf1 -all'"), Not(HasSubstr(warning)));
}

TYPED_TEST(Records, ARecordBesideOneThatLeadsHereIsTakenWithAWarning) {
  this->AddZone("moves.test", "ann");
  const std::string request = "-o xml " + this->Record("moves.test", ""), warning = "record_shares";
  // The zone has its own www address and mail record by default, and both lead to this server.
  for (const char* shared : {"rtype=a name=www ip=192.0.2.9", "rtype=mx name= priority=10 domain=mx.far.test."})
    EXPECT_THAT(this->Must(request + shared), HasSubstr(warning)) << shared;
  // The two mail records of "shop" share a name, but both lead elsewhere, so no visitor is sent
  // here by one and away by the other.
  for (const char* alone : {"rtype=a name=shop ip=192.0.2.9", "rtype=mx name=shop priority=10 domain=mx.far.test.",
                            "rtype=mx name=shop priority=20 domain=mx2.far.test."})
    EXPECT_THAT(this->Must(request + alone), Not(HasSubstr(warning))) << alone;
  const std::string change = "-o xml domain.record.edit sok=ok plid=moves.test ";
  this->Must("domain.edit sok=ok elid=moves.test 'ip=192.0.2.1 2001:db8::1'");
  // The IPv6 address still leads here when the IPv4 address moves away, hence the warning. The
  // next change completes the move and leaves nothing behind that leads here, which holds only
  // because this one was accepted.
  EXPECT_THAT(this->Must(change + "'elid=moves.test. A  192.0.2.1' ip=198.51.100.9"), HasSubstr(warning));
  EXPECT_THAT(this->Must(change + "'elid=moves.test. AAAA  2001:db8::1' ip=2001:db8:9::9"), Not(HasSubstr(warning)));
}

TYPED_TEST(Records, WhatAServerWouldRefuseIsRefusedAndTheZoneStaysAsItWas) {
  this->AddZone("safe.test", "ann", "ns=ns.safe.test");
  // The file is read once before the refusals and compared after them, so a single changed byte
  // shows, the serial included.
  const std::string file = "cat " + TypeParam::folder + "/zones/safe.test", before = this->InPanel(file).text;
  // Each case is stopped by one rule, and the reason is a part of the message. Some values try to
  // bring a further line or record into the zone file. Of the DS cases, one fails for the length
  // of its digest, while the next has the right length and so gets as far as the missing NS
  // record.
  const struct {
    std::string fields, reason;
  } cases[] = {{"rtype=a name=www ip=192.0.2.1", "such a record already"},
               {"rtype=cname name=www domain=other.test.", "CNAME record can have no other"},
               {"rtype=cname name= domain=other.test.", "CNAME record can have no other"},
               {"rtype=a name=x ip=2001:db8::1", "no IPv4 address"},
               {"rtype=a name=x.other.test. ip=192.0.2.1", "outside this domain"},
               {"rtype=a name=under_score ip=192.0.2.1", "bad owner name"},
               {"rtype=ns name= domain=nowhere", "has no address records"},
               {"rtype=txt name=x value='a\n$INCLUDE /etc/shadow'", "more than one line"},
               {"rtype=TXT name='x A 1.1.1.1 ;' value=a", "can't be the name"},
               {"rtype=cname name=x domain='a.test.\nb'", "no name of a host"},
               {"rtype=mx name=x domain=mail", "no whole number"},
               {"rtype=mx name=x domain=192.0.2.4 priority=1", "no name of a host"},
               {"rtype=ds name=x ds_key_tag=1 ds_algorithm=8 ds_digest_type=2 ds_digest=AB", "hexadecimal"},
               {"rtype=ds name=x ds_key_tag=1 ds_algorithm=8 ds_digest_type=1 ds_digest=" + std::string(40, 'A'),
                "no NS record"},
               {"rtype=soa email=a@b.test", "only one SOA"},
               {"rtype=dnskey name=x", "DNSKEY"},
               {"rtype=hinfo name=x", "can't be written"}};
  for (const auto& c : cases) EXPECT_TRUE(this->Refused(this->Record("safe.test", c.fields), c.reason));
  // The first deletion alone would be good.
  EXPECT_TRUE(this->Refused(
      "domain.record.delete plid=safe.test elid='www.safe.test. A  192.0.2.1, ns.safe.test. A  192.0.2.1'",
      "no address"));
  // A zone can't do without its SOA record, so this key is refused although it exists.
  EXPECT_TRUE(this->Refused("domain.record.delete plid=safe.test elid=SOA", "SOA"));
  EXPECT_EQ(this->InPanel(file).text, before);
  EXPECT_TRUE(this->Answers("www.safe.test A", "192.0.2.1"));

  // The row and the statement were there when the zone was refused.
  EXPECT_TRUE(this->Refused("domain.edit sok=ok name=3.0.192.in-addr.arpa ns=inside su=ann", "no address"));
  EXPECT_THAT(this->Must("domain"), Not(HasSubstr("3.0.192")));
  // Neither the configuration nor the folder of waiting files may keep a trace of the refused
  // zone.
  EXPECT_EQ(
      this->InPanel("grep -rl 3.0.192 " + TypeParam::folder + "; ls " + TypeParam::folder + "/zones/.waiting").text,
      "");
}

TYPED_TEST(Records, AnEditChangesWhatIsSentAndRaisesTheSerial) {
  this->AddZone("edit.test", "ann");
  // The lambda captures nothing and therefore names the class to reach InPanel. If the file has no
  // serial, stoll throws and the test fails.
  const auto serial = [] {
    return std::stoll(
        Records<TypeParam>::InPanel("awk '/SOA/ {print $6}' " + TypeParam::folder + "/zones/edit.test").text);
  };
  const auto first = serial();
  // With a key in elid the request changes that record; without one, as in the next request, it
  // adds a new one.
  this->Must(this->Record("edit.test", "elid='www.edit.test. A  192.0.2.1' ip=192.0.2.5 ttl=60"));
  this->Must(this->Record("edit.test", "rtype=a name=www ip=192.0.2.6"));
  this->Must(this->Record("edit.test", "elid=SOA email=Ann+dns@edit.test"));
  this->Must(this->Record("edit.test", "elid='www.edit.test. A  192.0.2.6' rtype=a"));  // nothing new
  // The last key belongs to no record and is passed over. Both deletions are one change of the
  // zone.
  this->Must(
      "domain.record.delete plid=edit.test elid='ftp.edit.test. A  192.0.2.1, pop.edit.test. A  192.0.2.1, gone'");
  // Five requests raise the serial by four: the changed record, the new one, the new address in
  // the SOA record and the joint deletion count one each, and the edit that changed nothing counts
  // none.
  EXPECT_EQ(serial(), first + 4);
  EXPECT_TRUE(this->Answers("ftp.edit.test A", ""));
  EXPECT_TRUE(this->Answers("www.edit.test A", "192.0.2.5|192.0.2.6"));
  // The second address was entered without a TTL, but records of one name and type share theirs,
  // so both lines have 60.
  EXPECT_TRUE(this->Soon(this->Dig("www.edit.test A") + " | grep -c '\\s60\\sIN'", "2"));
  EXPECT_THAT(this->Must("domain.record.edit plid=edit.test elid=SOA"), HasSubstr("ann+dns@edit.test"));

  // Slaves that still have it take the next one over.
  const auto last = serial();
  this->Must("domain.delete elid=edit.test");
  // The new zone has to start above the serial of the deleted one, although it is otherwise made
  // from nothing.
  this->AddZone("edit.test", "ann");
  EXPECT_GT(serial(), last);
}

TYPED_TEST(Records, RecordsFollowTheZonesAddresses) {
  this->AddZone("move.test", "ann", "ip='2001:db8::1 192.0.2.1'");
  this->Must(this->Record("move.test", "rtype=a name=shop ip=192.0.2.1"));
  this->Must(this->Record("move.test", "rtype=a name=far ip=203.0.113.1"));
  // This puts the future address beside the default one. After the move www must have it once, not
  // twice.
  this->Must(this->Record("move.test", "rtype=a name=www ip=192.0.2.2"));
  this->Must("domain.edit sok=ok elid=move.test ip=192.0.2.2 su=ann");
  for (const std::string host : {"", "www."}) EXPECT_TRUE(this->Answers(host + "move.test A", "192.0.2.2"));
  EXPECT_TRUE(this->Answers("shop.move.test A", "192.0.2.1"));  // it isn't the site's
  EXPECT_TRUE(this->Answers("far.move.test A", "203.0.113.1"));
  // The new list of addresses has no IPv6 address, so the old one goes from the names that follow
  // the zone.
  EXPECT_TRUE(this->Answers("www.move.test AAAA", ""));

  // A request without the field leaves the addresses alone, while an empty field would take them
  // all away and is refused.
  this->Must("domain.edit sok=ok elid=move.test su=ann");
  EXPECT_TRUE(this->Refused("domain.edit sok=ok elid=move.test ip= su=ann", "IP address"));
  this->Must("domain.edit sok=ok elid=move.test ip='192.0.2.2 2001:db8::2' su=ann");
  EXPECT_TRUE(this->Answers("www.move.test AAAA", "2001:db8::2"));
  // "shop" stayed behind at the earlier move, so it gets no address of the new kind either.
  EXPECT_TRUE(this->Answers("shop.move.test AAAA", ""));
  EXPECT_THAT(this->Must("domain.edit elid=move.test"), HasSubstr("ip: 192.0.2.2 2001:db8::2"));
}

TYPED_TEST(Records, OnlyNamedServersFetchZones) {
  this->AddZone("copy.test", "ann");
  // The zone has to be served before the transfers are tried, or they would fail for want of a
  // zone and prove nothing.
  EXPECT_TRUE(this->Answers("copy.test A", "192.0.2.1"));
  EXPECT_TRUE(this->Soon(this->Dig("copy.test AXFR"), "Transfer failed"));
  // The server itself gets no exception: without an entry in the settings even a request from the
  // local address is turned down.
  EXPECT_TRUE(this->Soon("dig @127.0.0.1 copy.test AXFR", "Transfer failed"));
  // The setting takes single addresses and whole networks side by side.
  this->Must("dnsparam sok=ok nsips='192.0.2.2 198.51.100.7/24'");
  EXPECT_TRUE(this->Soon(this->Dig("copy.test AXFR"), "www.copy.test."));
  this->Must("dnsparam sok=ok nsips=");
  EXPECT_TRUE(this->Soon(this->Dig("copy.test AXFR"), "Transfer failed"));
}

TYPED_TEST(Records, ASlaveZoneIsFetchedShownAndNotChanged) {
  // A second name server in the "outside" network plays the master with a small zone of its own.
  // If it doesn't start, "! cat log" prints its log and still leaves a failing status, so the
  // assertion below can show the reason.
  const std::string master = R"(mkdir -p /run/master && cd /run/master &&
    printf '@ 60 SOA ns root 1 60 60 600 60\n@ 60 NS ns\nns 60 A 192.0.2.2\n' >far.zone &&
    echo 'options { directory "/run/master"; pid-file none; session-keyfile none; recursion no; dnssec-validation no; };
      controls {}; zone "far.test" { type master; file "far.zone"; };' >conf &&
    ip netns exec outside named -n 1 -c /run/master/conf -L log || ! cat log)";
  const auto started = this->InPanel(master);
  ASSERT_EQ(started.code, 0) << started.text;
  // The master has to answer before the panel's server is pointed at it.
  ASSERT_TRUE(this->Soon("dig @192.0.2.2 +short ns.far.test", "192.0.2.2"));
  EXPECT_TRUE(this->Refused("domain.edit sok=ok name=far.test dtype=slave master=192.0.2.2 su=ann", "administrators"));
  EXPECT_TRUE(this->Refused("domain.edit sok=ok name=far.test dtype=slave master='1.1.1.1; };'", "no IP address"));
  // Nothing serves the zone at this first address, so it can be seen how a slave without data is
  // shown.
  EXPECT_THAT(this->Must("domain.edit sok=ok name=far.test dtype=slave masterip=127.0.0.9"),
              HasSubstr("transfer_source: 192.0.2.1"));
  EXPECT_THAT(this->Must("-o xml domain.record elid=far.test"), HasSubstr("no_slave_data"));

  this->Must("domain.edit sok=ok elid=far.test master=192.0.2.2");
  // The refresh is part of the repeated command, so it is asked for again until the copy has
  // arrived.
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera domain.refresh elid=far.test; " + this->Dig("+short ns.far.test A"),
                         "192.0.2.2"));
  EXPECT_TRUE(this->Soon("sbin/axoctl -m panvera domain.record elid=far.test", "ns.far.test. A  192.0.2.2"));
  EXPECT_TRUE(this->Refused(this->Record("far.test", "rtype=a name=x ip=192.0.2.1"), "only be changed there"));
  // The ordinary list of domains leaves slave zones out, even when their data is there.
  EXPECT_THAT(this->Must("domain"), Not(HasSubstr("far.test")));
  this->Must("domain.delete elid=far.test");
  EXPECT_TRUE(this->Unknown("far.test"));
}

}  // namespace
