/*
 * Drives a panel through its own commands and checks what its name server then answers for the
 * names of sites, mail domains and addresses. The fixture prepares the software, two addresses and
 * the users ann and bob; the tests build on these and use domain names that don't overlap. A
 * typical case changes something through Must or Call, then compares DNS answers, the record list
 * or the rows left in domain_auto. Server::package and Server::folder are read directly, so that
 * type must be declared before this point. As the tests are defined in a header, one source file
 * of a program may include it.
 */
#pragma once
#include <gmock/gmock.h>
#include <tvocommonbase/datapass/tests/transfers.h>

#include "dnskit.h"

// The zones and records of sites and mail domains. A test program includes this and names its server as `Server`.
namespace dnskit {

using testing::HasSubstr;
using testing::Not;

// Site and Mail only build the text of a command. The caller chooses whether it has to succeed
// (Must), may fail (Call) or must be turned down (Refused), and can put "-o xml " before it to see
// warnings.
class Automatic : public datapass::tests::Transfers<DnsTest> {
 protected:
  // Runs once for the whole suite, so settings that a test changes for the entire server last into
  // the following ones unless it puts them back.
  static void SetUpTestSuite() {
    if (!Host({.installed = AllDebs})) return;
    // A second address beside 192.0.2.1. Many cases move a site or a mail domain from one to the
    // other and look whether the records follow.
    InPanel("ip addr add 192.0.2.7/24 dev eth0");
    // BIND would look for other domains on the Internet.
    if (Server::package == "bind") InPanel("echo 'nameserver 192.0.2.2' >/etc/resolv.conf");
    Software("+nginx +dovecot +exim +opendkim +" + Server::package);
    for (const char* user : {"ann", "bob"}) AddUser(user, Limits);
  }

  static constexpr char Limits[] = "limit_domains=100 limit_webdomains= limit_emaildomains=";

  static std::string Site(const std::string& fields) { return "webdomain.edit sok=ok " + fields; }
  static std::string Mail(const std::string& fields) { return "emaildomain.edit sok=ok " + fields; }

  // Looks for the zone in both columns, so a row counts whether the zone is its name or its base.
  // Tests expect "" once the last site or mail domain that used the zone is gone.
  static std::string Remembered(const std::string& zone) {
    return Ask("SELECT name FROM domain_auto WHERE '" + zone + "' IN (name, base)");
  }
};

TEST_F(Automatic, ASiteBringsItsZoneMovesItAndTakesItAlong) {
  Must(Site("su=ann name=www.shop.example 'aliases=shop.example *.магазин.example' ipaddrs=192.0.2.1"));
  EXPECT_TRUE(Answers("www.shop.example A", "192.0.2.1"));
  // The alias was typed in Cyrillic with a wildcard. DNS knows it in its ASCII form, and "any"
  // stands for whatever label the wildcard has to cover.
  EXPECT_TRUE(Answers("any.xn--80aairftm.example A", "192.0.2.1"));
  EXPECT_THAT(Must("domain su=ann"), Not(HasSubstr("www.shop.example")));

  Must(Site("elid=www.shop.example 'ipaddrs=192.0.2.7 2001:db8::1'"));
  for (const std::string name : {"shop.example", "www.shop.example", "any.xn--80aairftm.example"}) {
    EXPECT_TRUE(Answers(name + " A", "192.0.2.7"));
    EXPECT_TRUE(Answers(name + " AAAA", "2001:db8::1"));
  }
  // The alias list is replaced as a whole: the wildcard that is left out here must lose its
  // records too.
  Must(Site("elid=www.shop.example aliases=shop.example"));
  EXPECT_TRUE(Answers("any.xn--80aairftm.example A", ""));

  // The owner's record leads elsewhere before a site of the same name comes. Creating the site
  // still succeeds, but its reply has to warn that it takes that name over.
  Must(Record("shop.example", "name=next rtype=a ip=198.51.100.9"));
  EXPECT_THAT(Must("-o xml " + Site("su=ann name=next.shop.example")), HasSubstr("site_takes_name"));
  Must("webdomain.delete elid=next.shop.example");

  Must("user.suspend elid=ann");
  // Two hurdles at once: the owner is suspended, and the name comes with a capital letter and a
  // final dot. The zone has to go all the same.
  Must("webdomain.delete elid=www.Shop.example.");
  Must("user.resume elid=ann");
  EXPECT_TRUE(Unknown("shop.example"));
  EXPECT_EQ(Remembered("shop.example"), "");
}

// Nobody would reach the site, and letters would go back to their senders.
TEST_F(Automatic, ARestoredZoneKeepsTheNamesOfSitesAndMailThatCameSince) {
  AddZone("old.example", "ann");
  // Both dumps are taken before the site and the mail domain exist, so after a restore their
  // records can only come from what the panel knows now. Each dump belongs to one of the two ways
  // of restoring below.
  Must("domain.dump backuptmpdir=/tmp name=old.example");
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must(Site("su=ann name=new.old.example ipaddrs=192.0.2.1"));
  Must(Mail("su=ann name=post.old.example dkim=on"));
  for (const char* restore : {"restore.domain backup_files=/tmp name=old.example user=ann",
                              "backup2.metadata command=restore report_owner=root user=ann filename=tmp/ann.xml"}) {
    // This record is newer than the dump. That it is gone afterwards proves that the zone was
    // really replaced; otherwise a restore that did nothing would pass.
    Must(Record("old.example", "name=more rtype=a ip=192.0.2.9"));
    Must(restore);
    EXPECT_TRUE(Answers("more.old.example A", "")) << restore;
    // Used twice in each round: after a restore over the existing zone, and after one that has to
    // bring back a deleted zone.
    const auto has_all = [&] {
      EXPECT_TRUE(Answers("www.new.old.example A", "")) << restore;
      EXPECT_TRUE(Answers("new.old.example A", "192.0.2.1")) << restore;
      EXPECT_TRUE(Answers("post.old.example MX", "10 mail.post.old.example.")) << restore;
      EXPECT_TRUE(Answers("mail.post.old.example A", "192.0.2.1")) << restore;
      EXPECT_TRUE(Soon(Dig("+short dkim._domainkey.post.old.example TXT"), "DKIM1")) << restore;
    };
    has_all();
    // Deleted by mistake. It goes on following them, too.
    Must("domain.delete elid=old.example");
    Must(restore);
    has_all();
    for (const std::string address : {"192.0.2.7", "192.0.2.1"}) {
      Must(Site("elid=new.old.example ipaddrs=" + address));
      EXPECT_TRUE(Answers("new.old.example A", address)) << restore;
    }
  }
  // Back from a later backup, the mail domain also outlives a restore from the older one.
  Must("backup2.metadata command=dump user=ann filename=tmp/later.xml");
  Must("emaildomain.delete elid=post.old.example");
  for (const std::string backup : {"later", "ann"})
    Must("backup2.metadata command=restore report_owner=root user=ann filename=tmp/" + backup + ".xml");
  EXPECT_TRUE(Answers("mail.post.old.example A", "192.0.2.1"));
}

TEST_F(Automatic, AMailDomainGetsItsRecordsAndLeavesTheOwners) {
  AddZone("corp.example", "ann");
  // The quotes are part of the expected text, as dig prints TXT values in them. The comma and the
  // blank check that such a value stays in one piece.
  const std::string verify = "\"verify=1, 2\"";
  Must(Record("corp.example", "name=eu rtype=txt 'value=v=spf1 include:relay.example -all'"));
  Must(Record("corp.example", "name=eu rtype=txt 'value=verify=1, 2'"));
  // A CNAME can't share its name with other records. The mail domain has to be created although
  // this one already stands below it.
  Must(Record("corp.example", "name=pop.eu rtype=cname domain=elsewhere.example."));
  Must(Mail("su=ann name=eu.corp.example ipsrc=192.0.2.1 dkim=on dkim_selector=old"));
  EXPECT_TRUE(Answers("smtp.eu.corp.example A", "192.0.2.1"));
  EXPECT_TRUE(Answers("eu.corp.example MX", "10 mail.eu.corp.example."));
  // The address is put into the owner's SPF record, and its include and its "-all" stay. A second
  // SPF record beside it would make receivers treat the domain's SPF as an error. "|" separates
  // the two TXT records.
  EXPECT_TRUE(Answers("eu.corp.example TXT", "\"v=spf1 ip4:192.0.2.1 include:relay.example -all\"|" + verify));
  EXPECT_TRUE(Soon(Dig("+short old._domainkey.eu.corp.example TXT"), "v=DKIM1;"));

  Must(Mail("elid=eu.corp.example dkim_selector=s"));
  // The public half is worked out from the private key file, without the PEM frame and line
  // breaks, so that the published record is compared with the key that is really in use.
  const std::string key =
      Line("openssl rsa -pubout -in $(find /etc -name eu.corp.example.private) 2>&- | grep -v ^- | tr -d '\\n'");
  // One string of a TXT record holds at most 255 bytes, so a key of this length must be published
  // in several. The next check removes the quotes and blanks between them, and its final line
  // break shows that nothing is cut off or added.
  ASSERT_GT(key.size(), 255u);
  EXPECT_TRUE(Soon(Dig("+short s._domainkey.eu.corp.example TXT") + " | tr -d '\" '", "p=" + key + "\n"));
  EXPECT_TRUE(Answers("old._domainkey.eu.corp.example TXT", ""));

  Must(Mail("elid=eu.corp.example ipsrc=192.0.2.7"));
  EXPECT_TRUE(Answers("mail.eu.corp.example A", "192.0.2.7"));
  Must(Mail("elid=eu.corp.example ipsrc=2001:db8::1"));
  EXPECT_TRUE(Answers("mail.eu.corp.example AAAA", "2001:db8::1"));
  EXPECT_TRUE(Answers("mail.eu.corp.example A", ""));

  // With its zone elsewhere, its names still lead here, and are for no stranger's site.
  Must(Mail("su=ann name=far.example ipsrc=192.0.2.1"));
  Must("domain.delete su=ann elid=far.example");
  EXPECT_THAT(Call(Site("su=bob name=mail.far.example ipaddrs=192.0.2.1")).text, HasSubstr("another account"));

  Must("emaildomain.delete su=ann elid=eu.corp.example");
  // Only the address that the panel had put in is taken out again: the SPF record is back to the
  // owner's text, and his other TXT record was never touched.
  EXPECT_TRUE(Answers("eu.corp.example TXT", "\"v=spf1 include:relay.example -all\"|" + verify));
  for (const char* gone : {"mail.eu.corp.example AAAA", "s._domainkey.eu.corp.example TXT", "eu.corp.example MX"})
    EXPECT_TRUE(Answers(gone, ""));
  // This name belongs to the zone above, not to the mail domain that was deleted.
  EXPECT_TRUE(Answers("mail.corp.example A", "192.0.2.1"));

  // The mail has moved, and a site stays that sends.
  const std::string senders = "\"v=spf1 ip4:192.0.2.1 include:relay.example -all\"";
  Must(Record("corp.example", "name=shop rtype=txt 'value=v=spf1 include:relay.example -all'"));
  Must(Site("su=ann name=shop.corp.example ipaddrs=192.0.2.7"));
  Must(Mail("su=ann name=shop.corp.example ipsrc=192.0.2.1"));
  EXPECT_TRUE(Answers("shop.corp.example TXT", senders));
  Must("emaildomain.delete su=ann elid=shop.corp.example");
  EXPECT_TRUE(Answers("shop.corp.example TXT", senders));
  Must("webdomain.delete su=ann elid=shop.corp.example");
  EXPECT_EQ(Remembered("corp.example"), "");

  // The administrators can have all mail go through servers of theirs.
  Must("dnsparam sok=ok 'mx=mx1 gate.example.'");
  Must(Mail("su=ann name=uk.corp.example ipsrc=192.0.2.1"));
  // A name without a final dot is placed below the mail domain and gets an address there: mx1
  // becomes mx1.uk.corp.example. With the dot it is taken as it stands. The priorities follow the
  // order in the setting, 10 and then 20.
  EXPECT_TRUE(Answers("uk.corp.example MX", "10 mx1.uk.corp.example.|20 gate.example."));
  EXPECT_TRUE(Answers("mx1.uk.corp.example A", "192.0.2.1"));
  // Theirs can lie below a customer's domain, whose mail domain may go.
  Must(Record("corp.example", "name=gate.uk rtype=a ip=192.0.2.1"));
  // The setting changes while the mail domain still has records made from the former one. Its
  // deletion must remove mx1, which is no longer in the setting, and spare gate.uk, which now is.
  Must("dnsparam sok=ok 'mx=mx2 gate.uk.corp.example.'");
  Must("emaildomain.delete su=ann elid=uk.corp.example");
  EXPECT_TRUE(Answers("gate.uk.corp.example A", "192.0.2.1"));
  for (const char* gone : {"uk.corp.example MX", "mx1.uk.corp.example A"}) EXPECT_TRUE(Answers(gone, ""));
  EXPECT_EQ(Remembered("corp.example"), "");
  // Later tests expect new mail domains to use the name "mail" again.
  Must("dnsparam sok=ok mx=");

  // DMARC is replaced, and an SPF record that is nothing but ours goes as a whole.
  const std::string records = "domain.autorecords su=ann elid=corp.example email=on email_record=us.corp.example ";
  // The second round meets the records of the first: the policy must be replaced, not added, and
  // the address must not appear twice in the SPF record.
  for (const std::string policy : {"none", "reject"})
    Must(records + "type=create email_ips=192.0.2.7 'add_dmarc=v=DMARC1; p=" + policy + "'");
  EXPECT_TRUE(Answers("_dmarc.us.corp.example TXT", "\"v=DMARC1; p=reject\""));
  EXPECT_TRUE(Answers("us.corp.example TXT", "\"v=spf1 ip4:192.0.2.7 a mx ~all\""));
  Must(records + "type=delete email_ips=192.0.2.7 drop_dmarc=on");
  for (const char* gone : {"us.corp.example TXT", "_dmarc.us.corp.example TXT"}) EXPECT_TRUE(Answers(gone, ""));
}

// As in many clouds: the server itself has only the private address.
TEST_F(Automatic, NamesHaveThePublicAddressThatLeadsToAPrivateOne) {
  const auto lead = [](const std::string& address) { Must("ipaddrlist.edit sok=ok elid=192.0.2.1 public=" + address); };
  const auto spf = [](const std::string& ip) { return "\"v=spf1 ip4:" + ip + " a mx ~all\""; };
  AddZone("inner.example", "ann", "'ns=ns1.inner.example ns2.inner.example'");
  // Entered by hand, while there was no other way.
  Must(Record("inner.example", "name=www rtype=a ip=198.51.100.1"));
  Must(Record("inner.example", "name=@ rtype=txt 'value=v=spf1 ip4:198.51.100.1 a mx ~all'"));
  // An address that has nothing to do with this server. It has to survive each change and each
  // restore, which leads_to checks every time.
  Must(Record("inner.example", "name=cdn rtype=a ip=198.51.100.9"));
  const auto dump = [] {
    Must("domain.dump backuptmpdir=/tmp name=inner.example");
    Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  };
  dump();
  const auto leads_to = [&](const std::string& address) {
    for (const char* host : {"", "www.", "ns1.", "mail."})
      EXPECT_TRUE(Answers(host + std::string("inner.example A"), address)) << host;
    EXPECT_TRUE(Answers("inner.example TXT", spf(address)));
    EXPECT_TRUE(Answers("cdn.inner.example A", "198.51.100.9"));
  };
  const auto restore = [&](const std::string& address) {
    for (const char* way : {"restore.domain backup_files=/tmp name=inner.example user=ann",
                            "backup2.metadata command=restore report_owner=root user=ann filename=tmp/ann.xml"}) {
      Must(way);
      leads_to(address);
    }
  };
  lead("198.51.100.1");
  leads_to("198.51.100.1");
  EXPECT_THAT(Must("-o xml ipaddrlist"), HasSubstr("<public>198.51.100.1</public>"));

  restore("198.51.100.1");

  Must(Site("su=ann name=shop.inner.example aliases=public.example ipaddrs=192.0.2.1"));
  Must(Mail("su=ann name=post.inner.example ipsrc=192.0.2.1"));
  Must("domain.edit sok=ok su=ann name=typed.example ip=192.0.2.1");
  for (const std::string name : {"shop.inner.example", "public.example", "mail.post.inner.example", "typed.example"})
    EXPECT_TRUE(Answers(name + " A", "198.51.100.1"));
  EXPECT_TRUE(Answers("post.inner.example TXT", spf("198.51.100.1")));

  lead("198.51.100.2");
  leads_to("198.51.100.2");
  Must(Site("elid=shop.inner.example ipaddrs=192.0.2.7"));
  EXPECT_TRUE(Answers("shop.inner.example A", "192.0.2.7"));
  Must(Site("elid=shop.inner.example ipaddrs=192.0.2.1"));
  EXPECT_TRUE(Answers("shop.inner.example A", "198.51.100.2"));
  Must("emaildomain.delete su=ann elid=post.inner.example");
  Must("webdomain.delete su=ann elid=shop.inner.example");
  for (const char* gone : {"mail.post.inner.example A", "post.inner.example TXT", "shop.inner.example A"})
    EXPECT_TRUE(Answers(gone, ""));
  EXPECT_TRUE(Unknown("public.example"));

  for (const char* bad : {"here", "2001:db8::7"})
    EXPECT_EQ(Call(std::string("ipaddrlist.edit sok=ok elid=192.0.2.1 public=") + bad).code, 1);
  // Shared by two, it would lead the names of both away with one of them.
  EXPECT_TRUE(Refused("ipaddrlist.edit sok=ok elid=192.0.2.7 public=198.51.100.2", "Another address"));
  // Whatever kept a name from following, saving the page again brings it along.
  Must(Record("inner.example", "name=late rtype=a ip=192.0.2.1"));
  lead("198.51.100.2");
  EXPECT_TRUE(Answers("late.inner.example A", "198.51.100.2"));
  // This dump is made while the public address is in force. Restored after that has been taken
  // away, it must give the private address and not bring the public one back.
  dump();
  lead("");
  leads_to("192.0.2.1");
  restore("192.0.2.1");  // as on another server
}

TEST_F(Automatic, AFormerNameServerKeepsItsAddress) {
  const std::string servers = "'ns=box.led.test ns2.led.test'";
  Must("dnsparam sok=ok " + servers);
  AddZone("led.test", "ann", servers);
  Must(Site("owner=ann name=box.led.test ipaddrs=192.0.2.7"));
  Must("dnsparam sok=ok fixall=on 'ns=ns1.led.test ns2.led.test'");
  EXPECT_TRUE(Answers("led.test NS", "ns1.led.test.|ns2.led.test."));
  EXPECT_TRUE(Answers("box.led.test A", "192.0.2.7"));
  // ns1 takes the place of box in the list and gets the address that box has, 192.0.2.7.
  EXPECT_TRUE(Answers("ns1.led.test A", "192.0.2.7"));
  Must("dnsparam sok=ok fixall=on 'ns=ns1.server.example ns2.server.example'");
  EXPECT_TRUE(Answers("led.test NS", "ns1.server.example.|ns2.server.example."));
  // The zone no longer uses ns1 as its name server, but its address stays, for others may still
  // ask there.
  EXPECT_TRUE(Answers("ns1.led.test A", "192.0.2.7"));
}

TEST_F(Automatic, AnAddressMoreForADomainLeavesItsMailWhereItIs) {
  AddZone("office.test", "ann");
  // In an elid the priority stands between type and value, as in "MX 10 mail.came.test."; an A
  // record has none, hence the two blanks. The mail host now lies on another server.
  Must(Record("office.test", "'elid=mail.office.test. A  192.0.2.1' ip=198.51.100.9"));
  Must("domain.edit sok=ok elid=office.test 'ip=192.0.2.1 2001:db8::1'");
  EXPECT_TRUE(Answers("www.office.test AAAA", "2001:db8::1"));
  // With an IPv6 address of this server beside the other server's IPv4 address, part of the
  // letters would arrive here.
  EXPECT_TRUE(Answers("mail.office.test AAAA", ""));
}

TEST_F(Automatic, WhoLeadsADomainToAnotherServerKeepsItsMailHere) {
  AddZone("shop.test", "ann");
  Must(Mail("su=ann name=shop.test ipsrc=192.0.2.1"));
  const std::string lead = "-o xml domain.edit sok=ok su=ann elid=shop.test ip=";
  Must(Site("su=ann name=shop.test aliases=buy.shop.test ipaddrs=192.0.2.1"));
  Must(Site("su=ann name=cloud.shop.test ipaddrs=192.0.2.1"));
  Must(Record("shop.test", "name=imap rtype=a ip=192.0.2.1"));
  EXPECT_THAT(Must(lead + "'192.0.2.1 198.51.100.9'"), HasSubstr("hosts_stay"));
  EXPECT_TRUE(Answers("mail.shop.test A", "192.0.2.1"));
  EXPECT_THAT(Must(lead + "198.51.100.9"), HasSubstr(">cloud.shop.test, imap.shop.test, mail.shop.test, "));
  // The domain itself, www and the alias of its site move along. The site cloud has a name of its
  // own, and imap serves the mail: they stay, and the reply above names them.
  for (const char* host : {"", "www.", "buy."}) EXPECT_TRUE(Answers(host + std::string("shop.test A"), "198.51.100.9"));
  for (const char* host : {"cloud.", "imap."}) EXPECT_TRUE(Answers(host + std::string("shop.test A"), "192.0.2.1"));
  EXPECT_TRUE(Answers("mail.shop.test A", "192.0.2.1"));
  // The same address once more changes nothing, so there is nothing left to warn of.
  EXPECT_THAT(Must(lead + "198.51.100.9"), Not(HasSubstr("hosts_stay")));
  // Then all has moved, and other servers would find none for its letters.
  Must("emaildomain.delete su=ann elid=shop.test");
  EXPECT_TRUE(Answers("mail.shop.test A", "198.51.100.9"));

  // As it comes from other panels.
  AddZone("came.test", "ann");
  Must("domain.record.delete plid=came.test 'elid=mail.came.test. A  192.0.2.1'");
  Must(Record("came.test", "name=mail rtype=cname domain=came.test."));
  Must(Record("came.test", "'elid=came.test. MX 10 mail.came.test.' domain=came.test."));
  Must(Mail("su=ann name=came.test ipsrc=192.0.2.1"));
  EXPECT_TRUE(Answers("came.test MX", "10 came.test.|20 mail.came.test."));
  EXPECT_TRUE(Answers("mail.came.test A", "192.0.2.1|came.test."));
  // Without the right to edit records, leading the domain away must still adjust those that its
  // mail needs.
  Must("userrights.suspend plid=ann elid=domain.record");
  Must("domain.edit sok=ok su=ann elid=came.test ip=198.51.100.9");
  Must("userrights.resume plid=ann elid=domain.record");
  // The first MX named the domain itself, which now leads away, so it is turned to the mail host.
  // That one was also an alias of the domain and would have gone with it; it keeps only its
  // address here.
  EXPECT_TRUE(Answers("came.test MX", "10 mail.came.test.|20 mail.came.test."));
  EXPECT_TRUE(Answers("mail.came.test A", "192.0.2.1"));
  EXPECT_TRUE(Answers("came.test A", "198.51.100.9"));

  // The form of a domain without owner sends the first user's name.
  Must("domain.edit sok=ok owner_admins=on name=firm.test ip=192.0.2.1 'ns=ns1.firm.test ns2.firm.test'");
  Must("domain.edit sok=ok owner_admins=on owner=ann elid=firm.test ip=198.51.100.9");
  EXPECT_TRUE(Answers("www.firm.test A", "198.51.100.9"));
  // The name servers' own names have to stay here, or the zone could no longer be found.
  EXPECT_TRUE(Answers("ns1.firm.test A", "192.0.2.1"));
}

TEST_F(Automatic, WhoMovesHisMailIsToldOfTheMailboxesHere) {
  AddZone("leaves.test", "ann");
  Must(Mail("su=ann name=leaves.test ipsrc=192.0.2.1"));
  // The closing quote is missing on purpose: each use adds priority, host and quote.
  const std::string drop = "-o xml domain.record.delete plid=leaves.test 'elid=leaves.test. MX ";
  const auto warning = HasSubstr("mailboxes_left");
  EXPECT_THAT(Must("-o xml " + Record("leaves.test", "name= rtype=mx domain=mx.far.example. priority=1")),
              Not(warning));
  EXPECT_THAT(Must(drop + "10 mail.leaves.test.'"), Not(warning));
  // Only the loss of the last MX that leads here cuts off the mailboxes. The foreign one added
  // before and the removal of the first left a way to them.
  EXPECT_THAT(Must(drop + "20 mail.leaves.test.'"), warning);
  Must("emaildomain.delete su=ann elid=leaves.test");
  EXPECT_THAT(Must("-o xml " + Record("leaves.test", "name= rtype=mx domain=mx2.far.example. priority=2")),
              Not(warning));
  EXPECT_THAT(Must("-o xml " + Mail("su=ann name=leaves.test ipsrc=192.0.2.1")), warning) << "when it comes back";
  EXPECT_THAT(Must("-o xml " + Mail("su=ann elid=leaves.test defaction=ignore")), Not(warning));
  EXPECT_THAT(Must("-o xml " + Mail("su=ann name=news.leaves.test ipsrc=192.0.2.1")), Not(warning));
}

TEST_F(Automatic, AllRecordsLeaveAnAddressThatTheServerHasLost) {
  // "nodad" skips the search for duplicates, so that the IPv6 address can be used at once.
  InPanel("ip addr add 192.0.2.9/24 dev eth0; ip addr add 2001:db8::9/64 dev eth0 nodad");
  Must(Site("su=ann name=half.example 'ipaddrs=192.0.2.1 2001:db8::9'"));
  Must(Mail("su=ann name=half.example ipsrc=192.0.2.1"));
  Must(Record("half.example", "name=ns1 rtype=aaaa ip=2001:db8::9"));
  Must(Site("su=ann name=moves.example ipaddrs=192.0.2.9"));
  Must(Mail("su=ann name=moves.example ipsrc=192.0.2.9"));
  EXPECT_TRUE(Answers("ftp.moves.example A", "192.0.2.9"));
  Must("domain.edit sok=ok su=ann name=servers.example ip=192.0.2.9");  // without site and mail
  Must(Record("servers.example", "name=ns1 rtype=aaaa ip=2001:db8::9"));
  AddUser("moe", Limits);
  Must(Site("su=moe name=saved.example ipaddrs=192.0.2.1"));
  Must(Site("su=moe name=six.saved.example 'ipaddrs=192.0.2.1 2001:db8::9'"));
  Must("backup2.metadata command=dump user=moe filename=tmp/moe.xml");
  InPanel("ip addr del 192.0.2.9/24 dev eth0; ip addr del 2001:db8::9/64 dev eth0");
  InPanel("ip addr add 10.0.0.9/32 dev lo");  // of a private network, and now the first
  Restart();
  for (const std::string problem : {"emaildomain.lostaddresses sites", "webdomain.lostaddresses sites"}) {
    EXPECT_THAT(Must("problems"), HasSubstr(problem));
    Call("problems.solve autosolve=on 'elid=" + problem + "'");  // it may only be late
    // Solving automatically must leave the records alone. In the second round the address is still
    // there as well, because the first one moved only what belongs to the mail domain.
    EXPECT_THAT(Must("domain.record elid=moves.example"), HasSubstr("192.0.2.9"));
    Must("problems.solve 'elid=" + problem + "'");
  }
  for (const std::string zone : {"moves.example", "servers.example"})
    EXPECT_THAT(Must("domain.record elid=" + zone), Not(HasSubstr("10.0.0.9")));
  InPanel("ip addr del 10.0.0.9/32 dev lo");
  EXPECT_THAT(Must("domain.record elid=moves.example"), Not(HasSubstr("192.0.2.9")));
  EXPECT_THAT(Must("domain.record elid=half.example"), Not(HasSubstr("2001:db8::9")));
  EXPECT_TRUE(Answers("mail.half.example A", "192.0.2.1"));
  // No site or mail domain stands behind this zone, and yet both lost addresses are replaced, the
  // IPv6 one by the one that remains.
  EXPECT_THAT(Must("domain.record elid=servers.example"),
              testing::AllOf(Not(HasSubstr("192.0.2.9")), Not(HasSubstr("2001:db8::9")), HasSubstr("2001:db8::1")));
  // The backup still names the lost address. The restored sites must get one that the server has
  // now.
  Must("backup2.metadata command=restore report_owner=root ours=on user=moe filename=tmp/moe.xml");
  EXPECT_THAT(Must("domain.record elid=saved.example"), Not(HasSubstr("2001:db8::9")));
  EXPECT_THAT(Must("webdomain su=moe"), HasSubstr("192.0.2.1, 2001:db8::1"));
  // Either of the remaining addresses will do.
  EXPECT_TRUE(Soon(Dig("+short mail.moves.example A"), "192.0.2."));
}

TEST_F(Automatic, NobodySendsInADomainsNameFromAnAddressThatTheServerHasGivenUp) {
  Must("ipaddrlist.edit sok=ok name=192.0.2.8");
  Must(Mail("su=ann name=given.example ipsrc=192.0.2.8"));
  Must(Mail("elid=given.example ipsrc=192.0.2.1"));
  Must("ipaddrlist.delete elid=192.0.2.8");
  EXPECT_TRUE(Answers("given.example TXT", "\"v=spf1 ip4:192.0.2.1 a mx ~all\""));
}

TEST_F(Automatic, AZoneThatIsMadeAgainGetsItsMailDomainsKeyAndItsNamesBack) {
  // This is the command that asks for the key, not the key itself. It runs before the zone is
  // deleted and again after it is made anew.
  const std::string key = Dig("+short dkim._domainkey.again.example TXT");
  AddZone("again.example", "ann");
  Must(Mail("su=ann name=again.example ipsrc=192.0.2.1 dkim=on"));
  ASSERT_TRUE(Soon(key, "v=DKIM1;"));
  Must(Site("su=ann name=blog.again.example ipaddrs=192.0.2.7"));
  Must(Mail("su=ann name=news.again.example ipsrc=192.0.2.1 dkim=on dmarc=on"));
  Must("domain.delete elid=again.example");
  // A zone below it keeps its records, also where they are at odds with a site's name.
  AddZone("low.again.example", "ann");
  Must(Record("low.again.example", "name=led rtype=cname domain=elsewhere.example."));
  Must(Site("su=ann name=led.low.again.example ipaddrs=192.0.2.7"));
  AddZone("again.example", "ann");
  EXPECT_TRUE(Soon(key, "v=DKIM1;"));
  EXPECT_TRUE(Answers("blog.again.example A", "192.0.2.7"));
  EXPECT_TRUE(Answers("news.again.example MX", "10 mail.news.again.example."));
  EXPECT_TRUE(Soon(Dig("+short dkim._domainkey.news.again.example TXT"), "v=DKIM1;"));
  EXPECT_TRUE(Soon(Dig("+short _dmarc.news.again.example TXT"), "v=DMARC1;"));
  Must(Mail("su=ann elid=again.example ipsrc=192.0.2.7"));
  EXPECT_TRUE(Answers("mail.again.example A", "192.0.2.7"));
}

TEST_F(Automatic, AGivenNameHasItsRecordsInTheAdministratorsZone) {
  const std::string zone = "domain.edit sok=ok owner_admins=on name=host.example ip_existing=192.0.2.1";
  Must(zone);
  Must(Site("owner=ann name=anna.host.example ipaddrs=192.0.2.1"));
  Must(Mail("owner=ann name=anna.host.example ipsrc=192.0.2.1"));
  Must(Site("su=ann name=shop.anna.host.example ipaddrs=192.0.2.1"));
  Must(Site("su=ann elid=anna.host.example ipaddrs=192.0.2.7"));
  const auto leads_here = [] {
    EXPECT_TRUE(Answers("anna.host.example A", "192.0.2.7"));
    EXPECT_TRUE(Answers("shop.anna.host.example A", "192.0.2.1"));
    EXPECT_TRUE(Answers("anna.host.example MX", "10 mail.anna.host.example."));
  };
  leads_here();
  Must("domain.delete elid=host.example");
  Must(zone);
  leads_here();
  // The lower site goes first, then the one above it. The mail domain still holds the name until
  // the next command.
  for (const std::string site : {"shop.anna", "anna"}) Must("webdomain.delete su=ann elid=" + site + ".host.example");
  Must("emaildomain.delete su=ann elid=anna.host.example");
  EXPECT_THAT(Must("domain.record elid=host.example"), Not(HasSubstr("anna")));
  EXPECT_TRUE(Answers("www.host.example A", "192.0.2.1"));
}

TEST_F(Automatic, NobodyGetsIntoAStrangersZoneAndARefusalLeavesNothing) {
  AddZone("bobs.example", "bob");
  AddZone("anns.example", "ann");
  // Compared again further down: nothing that ann does, or an administrator does for her, may
  // change a record in bob's zone.
  const std::string before = Must("domain.record elid=bobs.example");
  // The site's own name would be free, but one alias lies in bob's zone. The whole command must
  // fail and leave no trace in the panel, in the name server's files or in their names.
  EXPECT_TRUE(Refused(Site("su=ann name=first.example aliases=x.bobs.example ipaddrs=192.0.2.1"), "another account"));
  EXPECT_TRUE(Unknown("first.example"));
  EXPECT_EQ(Line("grep -rl first.example " + Server::folder + "; find " + Server::folder + " -name '*first*'"), "");
  EXPECT_EQ(Remembered("first.example"), "");

  const std::string records = "domain.autorecords su=ann type=create email=on email_record=bobs.example ";
  // The request names bob as the owner, but it runs as ann, and that decides.
  EXPECT_EQ(Refusal(records + "elid=bobs.example email_ips=192.0.2.66 owner=bob"), "missed elid");
  // The text after "&" has to remain part of the value and must not turn into a parameter that
  // chooses another zone.
  EXPECT_NE(Refusal(records + "elid=anns.example 'email_ips=192.0.2.66&plid=bobs.example'"), "");
  EXPECT_TRUE(Refused(Site("su=ann name=bobs.example ipaddrs=192.0.2.7"), "another account"));
  Must(Site("owner=ann name=bobs.example ipaddrs=192.0.2.7"));  // an administrator may give it to her
  Must("webdomain.delete su=ann elid=bobs.example");
  for (const std::string name : {"owner=ann name=given.bobs.example", "su=ann name=www.given.bobs.example"})
    Must(Site("ipaddrs=192.0.2.7 " + name));
  Must(Mail("owner=ann ipsrc=192.0.2.1 name=mail.bobs.example"));
  Must("domain.edit sok=ok owner_admins=on name=office.example ip_existing=192.0.2.1");
  Must(Mail("owner=ann ipsrc=192.0.2.1 name=office.example"));
  EXPECT_EQ(Must("domain.record elid=bobs.example"), before);

  // Nor into one that only the name server knows.
  AddZone("roots.example", "bob");
  // Now the panel's table can't tell whose zone it is; only the name server still has it.
  Sql("DELETE FROM domain WHERE name='roots.example'");
  EXPECT_TRUE(Refused(Site("su=ann name=roots.example ipaddrs=192.0.2.7"), "another account"));
  Must(Site("owner=ann name=roots.example ipaddrs=192.0.2.7"));
  EXPECT_THAT(Must("domain"), Not(HasSubstr("roots.example")));

  // Who may not change records keeps those that he has, and gets his site all the same.
  Must("userrights.suspend plid=ann elid=domain.record.edit");
  const std::string anns = Must("domain.record elid=anns.example");
  Must(Site("su=ann name=www.anns.example ipaddrs=192.0.2.1"));
  Must(Mail("su=ann name=mail.anns.example ipsrc=192.0.2.1"));
  EXPECT_EQ(Must("domain.record elid=anns.example"), anns);
  Must("userrights.resume plid=ann elid=domain.record.edit");

  // Nor do rights that she hasn't got keep what she, or an administrator, deletes.
  Must(Site("su=ann name=a.anns.example ipaddrs=192.0.2.1"));
  Must(Site("su=ann name=b.anns.example ipaddrs=192.0.2.1"));
  for (const std::string name : {"c", "d"}) Must(Mail("su=ann ipsrc=192.0.2.1 name=" + name + ".anns.example"));
  Must(Site("su=ann name=led.example ipaddrs=192.0.2.1"));
  // A record that leads elsewhere, and below a name handed to another name server: because of
  // these the two zones must outlive their sites.
  Must("domain.record.edit sok=ok su=ann plid=led.example name=far rtype=a ip=198.51.100.9");
  Must(Site("su=ann name=served.example ipaddrs=192.0.2.1"));
  Must("domain.record.edit sok=ok su=ann plid=served.example name=far rtype=ns domain=ns.far.example.");
  Must("userrights.edit sok=ok plid=ann elid=domain access=deny inherit=on");
  Must("webdomain.delete su=ann elid=a.anns.example");
  Must("emaildomain.delete su=ann elid=d.anns.example");
  Must("userrights.policy sok=ok plid=ann policy=denyall");
  for (const std::string site : {"b.anns.example", "led.example", "served.example"})
    Must("webdomain.delete elid=" + site);
  for (const char* zone : {"led.example", "served.example"}) EXPECT_THAT(Must("domain"), HasSubstr(zone));
  Must("emaildomain.delete elid=c.anns.example");
  EXPECT_THAT(Must("domain.record elid=anns.example"), Not(testing::ContainsRegex("[abc]\\.anns")));
  Must("userrights.policy sok=ok plid=ann policy=allowall");

  // Who may have no domain names still has his sites.
  AddUser("sam", "limit_domains=0 limit_webdomains=");
  // A limit of no domain names prevents the zone, not the site.
  Must(Site("su=sam name=sam.example ipaddrs=192.0.2.1"));
  EXPECT_THAT(Must("domain"), Not(HasSubstr("sam.example")));
}

}  // namespace dnskit
