/*
 * These cases send commands to a running panel and then ask the name server what it answers, so a
 * rule is tried from the form down to the record. Must sends a command that has to succeed and
 * hands back its text, Refused expects a refusal with the given words, and Answers compares the
 * records of one name and type. With su= a command runs as that customer, with owner= it is made
 * for him. Server is named before auto_cases.h is included, so that it is known there. The cases
 * use the same customers and server settings, so several of them put back what they have changed.
 */
#include "dnskit.h"

using Server = dnskit::Bind;
#include "auto_cases.h"

// What the panel decides, whichever server answers.
namespace dnskit {

// The record in the zone and the box in the mail domain's form are two things that can drift
// apart. The case first lets the box write the record, then changes the zone behind its back and
// has recache.email.dmarc set the box by what the zone holds.
TEST_F(Automatic, DmarcComesAndGoesWithItsBoxAndIsReadBack) {
  const std::string record = "_dmarc.dmarc.example TXT", usual = "\"v=DMARC1; p=none; aspf=r; sp=none\"";
  // Without sok=ok the command only shows the form, so reading the box here saves nothing.
  const auto box = [] { return Must("emaildomain.edit elid=dmarc.example"); };
  AddZone("dmarc.example", "ann");
  Must(Mail("su=ann name=dmarc.example dmarc=on"));
  // An edit that says nothing of dmarc must leave the record as it is. Only dmarc=off in the next
  // edit takes it away.
  Must(Mail("su=ann elid=dmarc.example defaction=ignore"));
  EXPECT_TRUE(Answers(record, usual));
  Must(Mail("su=ann elid=dmarc.example dmarc=off"));
  EXPECT_TRUE(Answers(record, ""));
  Must("recache.email.dmarc");
  EXPECT_THAT(box(), HasSubstr("dmarc: off"));

  // The owner writes a stricter policy himself. The box has to show on for it although the text
  // isn't the panel's usual one.
  Must(Record("dmarc.example", "name=_dmarc rtype=txt 'value=v=DMARC1; p=reject'"));
  Must("recache.email.dmarc");
  EXPECT_THAT(box(), HasSubstr("dmarc: on"));
  // This forgets the mail domain in the panel's database but leaves the zone alone, so the new
  // mail domain meets a record that is there already. With dmarc=on it has to accept p=reject and
  // not put p=none over it.
  Must("emaildomain.delete elid=dmarc.example just_clear_db=on");
  Must(Mail("su=ann name=dmarc.example dmarc=on"));
  EXPECT_TRUE(Answers(record, "\"v=DMARC1; p=reject\""));
  // Her mail may have moved to a provider for whom she has written it.
  Must("emaildomain.delete su=ann elid=dmarc.example");
  EXPECT_TRUE(Answers(record, "\"v=DMARC1; p=reject\""));
}

// Many companies that collect a domain's reports have its owner put an alias there.
TEST_F(Automatic, MailComesBackAlsoWhereAnotherServiceHasItsPolicy) {
  AddZone("watched.example", "ann");
  // This brings the usual TXT record at _dmarc. It has to be deleted before the alias is made,
  // because DNS allows no other data beside a CNAME at the same name.
  Must(Mail("su=ann name=watched.example dmarc=on"));
  Must(
      "domain.record.delete plid=watched.example "
      "'elid=_dmarc.watched.example. TXT  v=DMARC1; p=none; aspf=r; sp=none'");
  Must(Record("watched.example", "name=_dmarc rtype=cname domain=watched.service.example."));
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  // Only the mail domain goes; the zone keeps its alias. So the restore finds _dmarc taken by a
  // CNAME, where no TXT can be added, and must still bring the mail domain back and leave the
  // alias.
  Must("emaildomain.delete elid=watched.example");
  Must("backup2.metadata command=restore report_owner=root ours=on user=ann filename=tmp/ann.xml");
  EXPECT_THAT(Must("emaildomain su=ann"), HasSubstr("watched.example"));
  EXPECT_TRUE(Answers("_dmarc.watched.example CNAME", "watched.service.example."));
}

// Half of all visitors come by IPv6, and would be told that there is no site.
TEST_F(Automatic, WhoLeadsASiteToAnAddressAtWhichItDoesntAnswerIsTold) {
  AddZone("four.example", "ann");
  Must(Site("su=ann name=four.example ipaddrs=192.0.2.1"));
  // The string ends in "ip=", so that each request below only appends its address.
  const std::string add = "-o xml " + Record("four.example", "name=four.example. rtype=aaaa ip=");
  EXPECT_THAT(Must(add + "2001:db8::99"), Not(HasSubstr("record_unanswered"))) << "another server";
  EXPECT_THAT(Must(add + "2001:db8::1"), HasSubstr("record_unanswered"));
  EXPECT_THAT(Must("-o xml " + Site("elid=four.example 'ipaddrs=192.0.2.1 2001:db8::1'")),
              Not(HasSubstr("record_unanswered")));
}

// A site in a zone that was made by hand adds its addresses among the owner's records, and when it
// is deleted it may take only those with it.
TEST_F(Automatic, AZoneMadeByHandKeepsWhatIsItsOwn) {
  AddZone("hand.example", "ann", "ns=hand.example");
  Must(Record("hand.example", "name=blog rtype=txt value=mine"));
  Must(Record("hand.example", "name=far rtype=cname domain=elsewhere.example."));
  Must(Site("owner=ann name=hand.example 'aliases=blog.hand.example far.hand.example' ipaddrs=192.0.2.7"));
  // The alias far is left out, because its CNAME leads elsewhere and can have no address beside
  // it. The site must be made all the same.
  for (const std::string name : {"hand.example", "blog.hand.example"}) EXPECT_TRUE(Answers(name + " A", "192.0.2.7"));

  // The name blog loses the site's address but keeps its TXT, and far was never touched. The
  // zone's own name keeps an address, the last one it had from the site, since this zone wasn't
  // made for the site and has hand.example as its name server.
  Must("webdomain.delete su=ann elid=hand.example");
  EXPECT_TRUE(Answers("blog.hand.example A", ""));
  EXPECT_TRUE(Answers("blog.hand.example TXT", "\"mine\""));
  EXPECT_TRUE(Answers("far.hand.example CNAME", "elsewhere.example."));
  EXPECT_TRUE(Answers("hand.example A", "192.0.2.7"));
}

// The panel moves a record with its site or mail only while the record still has the address that
// the panel gave it. The case leads www and mail elsewhere, leaves shop and smtp alone, and
// follows all four through edits, a restore and deletion.
TEST_F(Automatic, WhatAnOwnerHasLedElsewhereStaysThere) {
  const auto lead = [](const std::string& host, const std::string& address) {
    // A record is chosen by its name, type, priority and value. An A record has no priority, hence
    // the two spaces, where an MX would read "MX 10 mail...". As the old value is part of the key,
    // this works only while the host is still at 192.0.2.1.
    Must(Record("cdn.example", "'elid=" + host + ".cdn.example. A  192.0.2.1' ip=" + address));
  };
  AddZone("cdn.example", "ann");
  Must(Site("su=ann name=cdn.example 'aliases=www.cdn.example shop.cdn.example' ipaddrs=192.0.2.1"));
  Must(Mail("su=ann name=cdn.example ipsrc=192.0.2.1"));
  lead("www", "198.51.100.1");
  lead("mail", "198.51.100.2");
  Must(Mail("su=ann elid=cdn.example dmarc=on"));
  Must(Record("cdn.example",
              "'elid=_dmarc.cdn.example. TXT  v=DMARC1; p=none; aspf=r; sp=none' 'value=v=DMARC1; p=reject'"));

  Must(Site("su=ann elid=cdn.example email=other@cdn.example"));
  Must(Mail("su=ann elid=cdn.example defaction=ignore"));
  Must(Site("su=ann elid=cdn.example ipaddrs=192.0.2.7"));
  Must(Mail("su=ann elid=cdn.example ipsrc=192.0.2.7"));
  EXPECT_TRUE(Answers("shop.cdn.example A", "192.0.2.7"));
  EXPECT_TRUE(Answers("smtp.cdn.example A", "192.0.2.7"));
  EXPECT_TRUE(Answers("www.cdn.example A", "198.51.100.1"));
  EXPECT_TRUE(Answers("mail.cdn.example A", "198.51.100.2"));

  // A restore brings back what he had.
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  // The zone goes too, so that the records led elsewhere can only come from the backup. Site and
  // mail alone would bring www and mail back with the server's address, and DMARC with its usual
  // policy.
  for (const char* list : {"webdomain", "emaildomain", "domain"}) Call(std::string(list) + ".delete elid=cdn.example");
  Must("backup2.metadata command=restore report_owner=root user=ann filename=tmp/ann.xml");
  EXPECT_TRUE(Answers("www.cdn.example A", "198.51.100.1"));
  EXPECT_TRUE(Answers("mail.cdn.example A", "198.51.100.2"));
  EXPECT_TRUE(Answers("_dmarc.cdn.example TXT", "\"v=DMARC1; p=reject\""));

  // Deletion goes by the same rule as the edits: shop and smtp still follow the panel and go,
  // while www and mail stay at the addresses their owner chose.
  Must("webdomain.delete su=ann elid=cdn.example");
  Must("emaildomain.delete su=ann elid=cdn.example");
  EXPECT_TRUE(Answers("shop.cdn.example A", ""));
  EXPECT_TRUE(Answers("smtp.cdn.example A", ""));
  EXPECT_TRUE(Answers("www.cdn.example A", "198.51.100.1"));
  EXPECT_TRUE(Answers("mail.cdn.example A", "198.51.100.2"));
}

TEST_F(Automatic, MailThatWasElsewhereComesBackWhole) {
  AddZone("six.example", "ann", "'ip=192.0.2.1 2001:db8::1'");
  Must(Record("six.example", "'elid=mail.six.example. A  192.0.2.1' ip=198.51.100.8"));
  Must(Mail("su=ann name=six.example ipsrc=192.0.2.1"));
  EXPECT_TRUE(Answers("mail.six.example A", "192.0.2.1"));
  EXPECT_TRUE(Answers("mail.six.example AAAA", "2001:db8::1"));
  AddZone("afar.example", "ann", "'ip=198.51.100.8 2001:db8:9::8'");
  Must(Mail("su=ann name=afar.example ipsrc=192.0.2.1"));
  EXPECT_TRUE(Answers("mail.afar.example A", "192.0.2.1"));
  EXPECT_TRUE(Answers("mail.afar.example AAAA", ""));
}

// No zone is made by hand here; they come with the site and its alias. Each lasts as long as a
// site, an alias or a mail domain uses its name, and goes with the last of them, whichever that
// is.
TEST_F(Automatic, AnAutomaticZoneStaysWhileItsNameIsUsed) {
  Must(Site("su=ann name=both.example aliases=alias.example ipaddrs=192.0.2.1"));
  for (const std::string name : {"both.example", "alias.example"}) Must(Mail("su=ann ipsrc=192.0.2.1 name=" + name));
  Must("emaildomain.delete su=ann elid=alias.example");
  EXPECT_TRUE(Answers("mail.alias.example A", ""));
  EXPECT_TRUE(Answers("alias.example A", "192.0.2.1"));

  // The alias has lost its mail already, so its zone goes with the site. The zone of both.example
  // still has mail and outlives the site by one step.
  Must("webdomain.delete su=ann elid=both.example");
  EXPECT_TRUE(Unknown("alias.example"));
  EXPECT_TRUE(Answers("mail.both.example A", "192.0.2.1"));
  Must("emaildomain.delete su=ann elid=both.example");
  EXPECT_TRUE(Unknown("both.example"));
}

TEST_F(Automatic, AnAutomaticZoneStaysForMailThatIsElsewhere) {
  Must(Site("su=ann name=gone.example ipaddrs=192.0.2.1"));
  // The customer adds this MX himself. It shows that the domain's mail goes elsewhere, which the
  // panel has no mail domain for, so deleting the zone with the site would cut that mail off.
  Must(Record("gone.example", "name=gone.example. rtype=mx priority=10 domain=mx.elsewhere.example."));
  Must("webdomain.delete su=ann elid=gone.example");
  // Several records are joined by "|". The two for mail.gone.example are the panel's own, with
  // priorities 10 and 20, and his stands between them.
  EXPECT_TRUE(Answers("gone.example MX", "10 mail.gone.example.|10 mx.elsewhere.example.|20 mail.gone.example."));
}

// A site named mail.both.example and the mail server of both.example want the same name. While
// there is a site the name has the site's address, and whichever of the two goes first leaves the
// name to the other.
TEST_F(Automatic, ASiteAndAMailServerLeaveEachOtherTheirName) {
  Must(Site("su=ann name=mail.both.example ipaddrs=192.0.2.1"));
  Must(Mail("su=ann name=both.example ipsrc=192.0.2.1"));
  Must("webdomain.delete su=ann elid=mail.both.example");
  EXPECT_THAT(Must("domain su=ann"), Not(HasSubstr("mail.both.example")));
  for (const auto& [goes, address] : {std::pair("webdomain.delete su=ann elid=mail.both.example", "192.0.2.1"),
                                      std::pair("emaildomain.delete elid=both.example", "192.0.2.7")}) {
    Must(Site("su=ann name=mail.both.example ipaddrs=192.0.2.7"));
    EXPECT_TRUE(Answers("mail.both.example A", "192.0.2.7"));
    Must(goes);
    EXPECT_TRUE(Answers("mail.both.example A", address));
  }
  for (const std::string mail : {"name=both.example ipsrc=192.0.2.1", "elid=both.example ipsrc=192.0.2.7",
                                 "elid=both.example ipsrc=192.0.2.1"}) {
    Must(Mail("su=ann " + mail));
    EXPECT_TRUE(Answers("mail.both.example A", "192.0.2.7"));
  }
  Must("emaildomain.delete su=ann elid=both.example");
  Must("webdomain.delete su=ann elid=mail.both.example");
  EXPECT_TRUE(Answers("mail.both.example A", ""));
}

// Here the names in hosting.example serve as mail servers for the domains of all customers. What
// is done to the hoster's own mail domain must therefore not move or remove them as it would in a
// customer's zone.
TEST_F(Automatic, TheHostersOwnDomainKeepsWhatAllOthersNeed) {
  // These become the mail servers of new zones. The dot at the end makes them full names, whereas
  // "mail" without one, as at the end of the case, is a name within each zone.
  Must("dnsparam sok=ok 'mx=mail.hosting.example. gate.hosting.example.'");
  Must(Site("su=ann name=hosting.example ipaddrs=192.0.2.1"));
  Must(Record("hosting.example", "name=gate rtype=a ip=198.51.100.5"));
  Must(Mail("su=ann name=hosting.example ipsrc=192.0.2.1"));
  Must(Mail("su=ann elid=hosting.example ipsrc=192.0.2.7"));
  EXPECT_TRUE(Answers("pop.hosting.example A", "192.0.2.7"));

  // All others' mail follows when the server loses the address, also where it comes by IPv6 too.
  InPanel("ip addr add 192.0.2.8/24 dev eth0");
  Must(Mail("su=ann elid=hosting.example ipsrc=192.0.2.8"));
  Must(Record("hosting.example", "'elid=mail.hosting.example. A  192.0.2.1' ip=192.0.2.8"));
  Must(Record("hosting.example", "name=mail rtype=aaaa ip=2001:db8::1"));
  InPanel("ip addr del 192.0.2.8/24 dev eth0");
  Must(Mail("su=ann elid=hosting.example ipsrc=192.0.2.1"));
  EXPECT_TRUE(Answers("mail.hosting.example A", "192.0.2.1"));
  EXPECT_TRUE(Answers("mail.hosting.example AAAA", "2001:db8::1"));

  Must("emaildomain.delete su=ann elid=hosting.example");
  EXPECT_TRUE(Answers("pop.hosting.example A", ""));
  Must("webdomain.delete su=ann elid=hosting.example");
  // With both site and mail gone, pop has gone too, but the two names that other zones have as
  // their MX still answer.
  EXPECT_TRUE(Answers("mail.hosting.example A", "192.0.2.1"));
  EXPECT_TRUE(Answers("gate.hosting.example A", "198.51.100.5"));
  // The setting holds for the whole server, so it is put back for the cases that follow.
  Must("dnsparam sok=ok 'mx=mail mail'");
}

TEST_F(Automatic, AnAutomaticZoneStaysForTheNamesBelowIt) {
  Must(Site("su=ann name=www.roof.example aliases=roof.example ipaddrs=192.0.2.1"));
  Must(Site("su=ann elid=www.roof.example aliases= ipaddrs=192.0.2.7"));
  EXPECT_TRUE(Answers("www.roof.example A", "192.0.2.7"));

  // An administrator has given bob one, is told that it has no record, and ann makes that.
  Must(Site("su=ann name=porch.example ipaddrs=192.0.2.1"));
  // Bob's site lies in ann's zone, and the panel doesn't write into a customer's zone for another.
  // The administrator is told so on each of the three ways to such a name: a new site, a new
  // alias, and a new user who gets a site at once.
  EXPECT_THAT(Must(Site("owner=bob name=bobs.porch.example ipaddrs=192.0.2.1")), HasSubstr("dns_given_name"));
  EXPECT_THAT(Must(Site("owner=bob elid=bobs.porch.example aliases=shop.porch.example")), HasSubstr("dns_given_name"));
  EXPECT_THAT(Must("user.add sok=ok name=fay passwd=fay-secret limit_webdomains= limit_domains= webdomain=on "
                   "webdomain_name=fays.porch.example webdomain_ip=192.0.2.1"),
              HasSubstr("dns_given_name"));
  // The zone came with ann's site, but this record leads to bob's. Deleting her site must not take
  // the zone away from under it.
  Must(Record("porch.example", "su=ann name=bobs rtype=a ip=192.0.2.1"));
  Must("webdomain.delete su=ann elid=porch.example");
  EXPECT_TRUE(Answers("bobs.porch.example A", "192.0.2.1"));
}

TEST_F(Automatic, ADomainBringsItsMailDomainAndTakesItAlong) {
  AddZone("post.example", "ann", "maildomain=on");
  EXPECT_THAT(Must("emaildomain su=ann"), HasSubstr("post.example"));
  AddZone("plain.example", "ann");
  // Both zones are in one request, but only post.example has a mail domain. That plain.example has
  // none must not make the request fail.
  Must("domain.delete.request sok=ok su=ann maildomain=on 'elid=plain.example, post.example'");
  EXPECT_THAT(Must("emaildomain"), Not(HasSubstr("post.example")));
}

// First the zone goes to cid without its site, then a second zone goes together with its site. In
// the first, ann's site no longer has a say in the zone; in the second, the zone goes on following
// it.
TEST_F(Automatic, AZoneIsHandedOverAndThenFollowsItsNewOwnerOnly) {
  AddUser("cid", Limits);
  Must(Site("su=ann name=gift.example ipaddrs=192.0.2.1"));
  // The zone list only leads to the form for handing over, with name and owner filled in. The form
  // in turn has the domain chosen already.
  EXPECT_THAT(Value("domain.passredirect elid=gift.example", "string(/doc/ok)"),
              HasSubstr("func=passdomain&name=gift%2Eexample&owner=ann"));
  EXPECT_THAT(Must("passdomain name=gift.example owner=ann"), HasSubstr("domains: gift.example"));
  // The form takes the new owner by his id, not by his name.
  const std::string cid = Ask("SELECT id FROM users WHERE name='cid'");
  Must("passdomain sok=ok name=gift.example owner=ann domains=gift.example new_owner=" + cid);
  // The handover has to be done before anything else is asked, and all that follows rests on it,
  // hence an ASSERT.
  ASSERT_EQ(End(), "done");
  EXPECT_THAT(Must("domain su=cid"), HasSubstr("gift.example"));

  // This site is still ann's while the zone is cid's. Neither its new address nor its deletion may
  // reach the zone, which stays at 192.0.2.1.
  Must(Site("elid=gift.example ipaddrs=192.0.2.7"));
  Must("webdomain.delete elid=gift.example");
  EXPECT_TRUE(Answers("gift.example A", "192.0.2.1"));

  // With its site it goes on following that.
  Must(Site("su=ann name=pair.example ipaddrs=192.0.2.1"));
  Must(
      "passdomain sok=ok name=pair.example owner=ann domains=pair.example webdomains=pair.example maxtrys=1 "
      "new_owner=" +
      cid);
  ASSERT_EQ(End(), "done");
  Must(Site("su=cid elid=pair.example ipaddrs=192.0.2.7"));
  EXPECT_TRUE(Answers("pair.example A", "192.0.2.7"));

  Must("user.delete elid=cid");
  EXPECT_TRUE(Unknown("gift.example"));
  EXPECT_EQ(Remembered("gift.example"), "");
}

TEST_F(Automatic, AnAdministratorTakesNoNamesFromCustomersWhomHeIsNotShown) {
  Must("admin.edit sok=ok name=kim passwd=secret1");
  // From now on kim is shown only ann among the customers. Bob's names must be refused to her
  // without her being able to put something of her own or of ann's below them.
  Must("userrights.filter plid=kim elid=user sok=ok fullname= active=any name=ann");
  for (const std::string user : {"ann", "bob"}) AddZone("of-" + user + ".example", user);
  const std::string zone = "domain.edit sok=ok ip_existing=192.0.2.1 ";
  // Each request ends in the first part of a name, and the domain is appended: "name=mail."
  // becomes mail.of-bob.example. Together they try a zone for a customer, a zone for the
  // administrators, a site and a mail domain.
  for (const std::string& request :
       {zone + "owner=ann name=mail.", zone + "owner_admins=on name=www.",
        Site("owner=ann ipaddrs=192.0.2.1 name=login."), Mail("owner=ann ipsrc=192.0.2.1 name=shop.")}) {
    EXPECT_TRUE(Refused(request + "of-bob.example su=kim", "another account"));
    // For ann the same requests must succeed, which shows that it is bob's domain that was refused
    // and not the kind of request. The one with owner_admins=on isn't for her and is left out.
    if (request.find("owner=ann") != std::string::npos) Must(request + "of-ann.example su=kim");
  }
  EXPECT_TRUE(Refused("load_dns_zone su=kim owner=ann type=master name=of-bob.example", "another account"));
  Must(zone + "su=kim owner_admins=on name=kims.example");
  Sql("DELETE FROM domain WHERE name='kims.example'");  // as one that root has made by hand
  EXPECT_TRUE(Refused("load_dns_zone su=kim owner=ann type=master name=kims.example", "another account"));
}

TEST_F(Automatic, WhoMayMakeSitesAndNoZonesIsToldThatASiteHasNone) {
  Must("admin.edit sok=ok name=lis passwd=secret1");
  // The policy takes all rights from lis, and the next line gives back the one to sites. The order
  // matters, since the policy would take that one too.
  Must("userrights.policy sok=ok plid=lis policy=denyall");
  Must("userrights.edit sok=ok plid=lis elid=webdomain access=allow inherit=on");
  AddZone("liss.example", "ann");
  const std::string site = Site("owner=ann ipaddrs=192.0.2.1 su=lis name=");
  EXPECT_THAT(Must(site + "made-by-lis.example"), HasSubstr("dns_zone_denied"));
  // The zone liss.example exists and belongs to ann, for whom the site is made. Only a record is
  // needed and no new zone, so there is nothing to warn of.
  EXPECT_THAT(Must(site + "in.liss.example"), testing::Not(HasSubstr("dns_zone_denied")));
  EXPECT_TRUE(Answers("in.liss.example A", "192.0.2.1"));
  // A customer's own right to zones can be taken, too.
  AddUser("nia", Limits);
  AddZone("nias.example", "nia");
  Must("userrights.edit sok=ok plid=nia elid=domain access=deny inherit=on");
  // Nia has lost her right to zones, so she is told so for a new domain and also for a name in her
  // own zone nias.example. That differs from lis above, who makes a site for a customer whose
  // right is intact.
  for (const std::string name : {"made-by-nia.example", "in.nias.example"})
    EXPECT_THAT(Must(Site("ipaddrs=192.0.2.1 su=nia name=" + name)), HasSubstr("dns_zone_denied")) << name;
}

TEST_F(Automatic, AResellerMakesZonesForNamesOfHisOwnCustomersOnly) {
  for (const std::string user : {"res", "kid"}) AddUser(user, Limits);
  // This makes res a reseller and kid his customer, while ann stays outside.
  Sql("UPDATE users SET level=24 WHERE name='res';"
      "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='kid'");
  for (const std::string user : {"ann", "kid"}) {
    Must(Site("ipaddrs=192.0.2.1 name=far-" + user + ".example su=" + user));
    // With the zone deleted, only the site still shows whose name it is. That has to be enough to
    // refuse far-ann.example to the reseller, and to let him have far-kid.example, which is his
    // own customer's.
    Must("domain.delete elid=far-" + user + ".example su=" + user);
  }
  EXPECT_TRUE(Refused("domain.edit sok=ok ip=198.51.100.6 name=far-ann.example su=res", "another account"));
  AddZone("far-kid.example", "res");
  Must(Site("ipaddrs=192.0.2.1 name=shop.kids.example su=kid"));
  AddZone("kids.example", "res");
}

// Whoever has the nearest name above a new one may take it, be it by a zone, a site or a mail
// domain. The first half builds such holdings, and the table then tries names on, below and above
// them for three customers.
TEST_F(Automatic, ANameIsTakenByWhoHasItNearest) {
  const std::string theirs = "another account", zone = "domain.edit sok=ok ip_existing=192.0.2.1 ";
  const std::string site = Site("ipaddrs=192.0.2.1 "), mail = Mail("ipsrc=192.0.2.1 ");
  // Who may have no zones himself gets them from an administrator.
  for (const char* user : {"sue", "tim"}) AddUser(user, "limit_domains=0 limit_webdomains= limit_emaildomains=");
  for (const char* fields : {"owner=ann name=anns-own.example", "owner=bob name=both-have.example",
                             "owner=sue name=sueco.example", "owner_admins=on name=hoster.example"})
    Must(zone + fields);
  // These are made with and without an administrator's help: he may put bob's site into ann's zone
  // and ann's into bob's, which they couldn't do themselves.
  for (const char* fields :
       {"owner=bob name=given.anns-own.example", "owner=ann name=both-have.example", "su=bob name=www.firm.example",
        "su=bob name=www.com", "su=ann name=main.example aliases=*.wild.example", "su=ann name=mail.later.example"})
    Must(site + fields);
  // The DNS of these is elsewhere.
  Must("domain.delete su=ann elid=wild.example");
  Must(site + "su=bob name=far-site.example");
  Must(mail + "owner=bob name=far-mail.example");
  for (const char* name : {"far-site", "far-mail"}) Must("domain.delete su=bob elid=" + std::string(name) + ".example");

  const struct {
    std::string name, users;  // who may take it
  } cases[] = {{"free.example", "ann bob sue"},
               {"free.com", "ann bob sue"},
               {"x.anns-own.example", "ann"},
               {"x.given.anns-own.example", "bob"},
               {"x.both-have.example", "ann bob"},
               {"x.far-site.example", "bob"},
               {"x.far-mail.example", "bob"},
               {"wild.example", "ann"},
               {"firm.example", "bob"},
               {"x.firm.example", "bob"},
               {"later.example", "ann"},  // or she would get its mail
               {"x.sueco.example", "sue"},
               {"x.hoster.example", ""},
               {"ns1.server.example", ""}};
  for (const auto& [name, users] : cases) {
    std::vector<std::string> allowed;
    for (const std::string user : {"ann", "bob", "sue"}) {
      const std::string as_user = " su=" + user + " name=" + name;
      // Whoever isn't listed must be refused on all three roads, or he could get by mail what he
      // can't get by a site. Sue may have no zones at all, so on that road she hears of her limit
      // instead.
      if (users.find(user) != std::string::npos)
        allowed.push_back(as_user);
      else
        for (const std::string& road : {site, mail, zone})
          EXPECT_TRUE(Refused(road + as_user, user == "sue" && road == zone ? "may not use" : theirs));
    }
    // Those who may take the name come after all refusals, and each site is deleted again.
    // Otherwise a site made in this round could be the reason for the next answer.
    for (const std::string& as_user : allowed) {
      EXPECT_THAT(Call(site + as_user).text, HasSubstr("id: " + name)) << as_user;
      Must("webdomain.delete elid=" + name);
    }
  }

  Must("domain.delete su=ann elid=later.example");
  // An administrator may give bob this zone although ann has a site at mail.later.example, a name
  // the zone would use for its mail server. The panel then lists the name under "problems" until
  // the zone is gone.
  Must(zone + "owner=bob name=later.example");
  EXPECT_THAT(Must("problems"), HasSubstr("keep them: mail.later.example"));
  Must("domain.delete elid=later.example");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("mail.later.example")));

  Must(site + "su=sue name=shop.sueco.example");
  EXPECT_TRUE(Answers("shop.sueco.example A", "192.0.2.1"));
  for (const std::string others : {"owner=bob name=bobs.many", "owner_admins=on name=panel.few"}) {
    Must(zone + others + ".example");
    // From "name=bobs.many" this cuts "many", so the alias is *.many.example. It would also cover
    // bobs.many.example, which is bob's, and is refused although nobody has many.example itself.
    const std::string above = others.substr(others.rfind('.') + 1);
    EXPECT_TRUE(Refused(site + "su=ann name=wide.example aliases=*." + above + ".example", theirs));
  }

  // At its own name a zone's owner comes first.
  EXPECT_TRUE(Refused(mail + "su=ann name=both-have.example", theirs));
  // Ann has a site at this very name, but the zone is bob's, so he gets the mail domain that she
  // was refused.
  Must(mail + "for_admin=on su=bob name=both-have.example");
}

TEST_F(Automatic, WhoseDnsIsCopiedHereKeepsHisMailElsewhere) {
  // The name server answers for the whole world, and among the domain's own is this one.
  InPanel("echo 'PublicResolvers 127.0.0.1' >>etc/panvera.conf");
  Must("domain.edit sok=ok ip=198.51.100.6 owner_admins=on ns=ns1 name=copied.example");
  Must(Record("copied.example", "name=ns1 rtype=a ip=192.0.2.1"));
  Sql("UPDATE domain SET dtype='slave' WHERE name='copied.example'");
  AddUser("max", "limit_domains=0 limit_emaildomains=");
  EXPECT_TRUE(Refused(Mail("su=max name=copied.example ipsrc=192.0.2.1"), "goes to other servers"));
  // One resolver's trouble says nothing.
  InPanel(R"(perl -MSocket -e 'socket S, AF_INET, SOCK_DGRAM, 0; alarm 60;
      bind S, pack_sockaddr_in 53, inet_aton "127.0.0.9" or die; open F, ">/tmp/fails";
      while ($from = recv S, $m, 512, 0) { substr($m, 2, 2) = "\x81\x82"; send S, $m, 0, $from }' >/dev/null 2>&1 &
    until [ -e /tmp/fails ]; do sleep 0.1; done
    echo 'PublicResolvers 127.0.0.9 127.0.0.1' >>etc/panvera.conf)");
  EXPECT_TRUE(Refused(Mail("su=max name=copied.example ipsrc=192.0.2.1"), "goes to other servers"));

  // Where nobody outside can be asked, the server's own resolver is. Its silence says nothing of a domain.
  InPanel("for net in ipv4 ipv6; do echo 50 >/proc/sys/net/$net/neigh/eth0/retrans_time_ms; done");  // not a second
  InPanel("echo 'PublicResolvers 192.0.2.9' >>etc/panvera.conf; echo 'nameserver 127.0.0.1' >/etc/resolv.conf");
  EXPECT_TRUE(Refused(Mail("su=max name=copied.example ipsrc=192.0.2.1"), "goes to other servers"));
  EXPECT_TRUE(Refused(Mail("su=max name=large-provider.example ipsrc=192.0.2.1"), "No name server answers"));
  // A customer's program can take all ports for questions.
  InPanel(R"(cd /proc/sys/net/ipv4; cat ip_local_port_range >/tmp/ports; echo 50000 50009 >ip_local_port_range
    perl -MSocket -e 'for (0..9) { socket $s[$_], AF_INET, SOCK_DGRAM, 0; bind $s[$_], pack_sockaddr_in 50000 + $_, INADDR_ANY }
      open F, ">/tmp/taken"; sleep 60' >/dev/null 2>&1 & echo $! >/tmp/taker; until [ -e /tmp/taken ]; do sleep 0.1; done)");
  // Only ten ports are left for outgoing questions, and the helper holds all ten. That no question
  // can be sent must end in a refusal too, and not pass for a domain without mail elsewhere.
  EXPECT_TRUE(Refused(Mail("su=max name=large-provider.example ipsrc=192.0.2.1"), "No name server answers"));
  // The range holds for the whole machine, so it is put back before anything else needs a port.
  InPanel("kill $(cat /tmp/taker); cat /tmp/ports >/proc/sys/net/ipv4/ip_local_port_range");

  // Nor does an administrator who isn't shown all customers read what their sites write there.
  Must("admin.edit sok=ok name=cid passwd=Cid-Secret1");
  Must("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=max");
  EXPECT_TRUE(Refused(Mail("su=cid owner=max name=large-provider.example ipsrc=192.0.2.1"), "No name server answers"));
  // Or gets all that comes below a name where anybody can have his.
  for (const char* func : {"domain.edit", "webdomain.edit", "emaildomain.edit"})
    EXPECT_TRUE(
        Refused(func + std::string(" sok=ok ip=192.0.2.1 su=cid owner=max name=co.uk"), "Anybody can get a name"));

  // An administrator's import brings it all the same. "Problems" names it after a week, until its mail has moved, and
  // not only its DNS, or it is gone.
  Must(Mail("su=max for_admin=on name=copied.example ipsrc=192.0.2.1"));
  // From here the zone is an ordinary one again. The domain was imported just now, so the first
  // run must not name it yet.
  Sql("UPDATE domain SET dtype='master' WHERE name='copied.example'");
  Must("emaildomain.imported");
  EXPECT_THAT(Must("problems"), testing::Not(HasSubstr("copied.example")));
  // Of the other cases' domains each would wait for the silent resolvers.
  Sql("UPDATE emaildomain_props SET value='2020-01-01' WHERE name='imported' AND "
      "domain=(SELECT id FROM emaildomain WHERE name='copied.example')");
  // Now the import is old enough, but the resolver is silent. As silence says nothing of where the
  // mail goes, the domain must not be named.
  InPanel("echo 'nameserver 192.0.2.9' >/etc/resolv.conf");
  Must("emaildomain.imported");
  EXPECT_THAT(Must("problems"), testing::Not(HasSubstr("copied.example")));
  InPanel("echo 'nameserver 127.0.0.1' >/etc/resolv.conf");
  // It runs twice because the notice has to stay for as long as the mail is elsewhere, and not
  // vanish with the next run.
  for (int i = 0; i < 2; ++i) {
    Must("emaildomain.imported");
    EXPECT_THAT(Must("problems"), HasSubstr("to this server: copied.example"));
  }
  Must("emaildomain.delete elid=copied.example");
  Must("emaildomain.imported");
  EXPECT_THAT(Must("problems"), testing::Not(HasSubstr("copied.example")));

  // A customer may move his mail to another provider at any time. Who knows better hears of it only once.
  InPanel("echo 'PublicResolvers 127.0.0.1' >>etc/panvera.conf");
  Must("domain.edit sok=ok ip_existing=192.0.2.1 maildomain=on owner=ann name=leaves.example");
  // Moves the date of the import back and runs the check. A value of "told" is left alone: it
  // notes that the notice was dismissed, and a date in its place would bring the notice back.
  const auto a_week_later = [] {
    Sql("UPDATE emaildomain_props SET value='2020-01-01' WHERE name='imported' AND value<>'told' AND "
        "domain=(SELECT id FROM emaildomain WHERE name='leaves.example')");
    Must("emaildomain.imported");
    return Must("problems");
  };
  // The zone and its MX records are the panel's own at first, so there is nothing to report. Only
  // after they are replaced by mx.elsewhere.example has the mail left.
  EXPECT_THAT(a_week_later(), Not(HasSubstr("to this server: leaves.example")));
  Must(
      "domain.record.delete plid=leaves.example 'elid=leaves.example. MX 10 mail.leaves.example., "
      "leaves.example. MX 20 mail.leaves.example.'");
  Must(Record("leaves.example", "name=leaves.example. rtype=mx priority=10 domain=mx.elsewhere.example."));
  EXPECT_THAT(a_week_later(), HasSubstr("to this server: leaves.example"));
  // Dismissing the notice must last: the next check finds the mail still elsewhere and has to keep
  // quiet.
  Must("problems.delete 'elid=emaildomain.elsewhere imported'");
  EXPECT_THAT(a_week_later(), Not(HasSubstr("to this server: leaves.example")));
  InPanel("echo 'PublicResolvers 192.0.2.2' >>etc/panvera.conf; echo 'nameserver 192.0.2.2' >/etc/resolv.conf");
}

TEST_F(Automatic, ZonesAreFoundByTheNamesAboveAndBelowThem) {
  // The panel is restarted after the module is added, before its first call.
  AddModule("sitepeer");
  Restart();
  for (const char* zone : {"busy.example", "a.mid.busy.example", "amid.busy.example"}) AddZone(zone, "ann");
  const auto ask = [](const std::string& name, const std::string& precision, const std::string& xpath) {
    return Value("sitepeer.call call=objbusy 'query=type=domainname&name=" + name + "&precision=" + precision + "'",
                 xpath);
  };
  // There is no zone mid.busy.example, but one below it and one above it. The zone
  // amid.busy.example ends in the same letters and must not be found, since no dot stands before
  // "mid".
  EXPECT_EQ(ask("mid.busy.example", "object", "//occupy/text()"), "a.mid.busy.example\nbusy.example");
  // In SQL's LIKE an underscore stands for any one character, so a pattern that isn't escaped
  // would find busy.example here.
  EXPECT_EQ(ask("b_sy.example", "object_type", "count(//otype)"), "0");
}

TEST_F(Automatic, ARestoreTakesNothingBackThatWasHandedOver) {
  for (const std::string name : {"sold.example", "part.example", "post.example"})
    Must("domain.edit sok=ok ip_existing=192.0.2.1 webdomain=on maildomain=on owner=ann name=" + name);
  Must(Site("su=ann name=blog.sold.example ipaddrs=192.0.2.1"));
  AddZone("bobs-own.example", "bob");
  Must(Site("owner=ann name=given.bobs-own.example ipaddrs=192.0.2.1"));
  // The backup is made before the handover, so it still holds all that ann is about to give away.
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must(
      "passdomain sok=ok maxtrys=1 name=sold.example owner=ann domains=sold.example 'emaildomains=sold.example "
      "post.example' 'webdomains=sold.example blog.sold.example part.example' new_owner=" +
      Ask("SELECT id FROM users WHERE name='bob'"));
  // Bob now has all of sold.example, the site of part.example and the mail of post.example. Ann
  // keeps the zone and mail of part.example and the zone and site of post.example.
  ASSERT_EQ(End(), "done");
  Must("backup2.metadata command=dump user=bob filename=tmp/bob.xml");
  const auto restore = [](const std::string& user) {
    Must("backup2.metadata command=restore report_owner=root ours=on user=" + user + " filename=tmp/" + user + ".xml");
  };

  // Its DNS is elsewhere now.
  Must("domain.delete su=bob elid=sold.example");
  Must("webdomain.delete su=bob elid=blog.sold.example");
  Must("emaildomain.delete su=ann elid=part.example");
  Must("webdomain.delete su=ann elid=given.bobs-own.example");
  restore("ann");
  // All three lists are searched together, so that no part of sold.example, nor blog.sold.example,
  // can come back to ann, although bob has deleted some of it and the names look free. What she
  // only deleted herself does come back.
  const std::string anns = Must("domain su=ann") + Must("webdomain su=ann") + Must("emaildomain su=ann");
  EXPECT_THAT(anns, Not(HasSubstr("sold.example")));
  EXPECT_THAT(anns, HasSubstr("given.bobs-own.example"));
  // Where the backup lay she could have added it.
  EXPECT_EQ(InPanel("sed -nE 's/.*name=.([^ ]*). .*name_unsealed.*/\\1/p' var/backup2_restore_report.root.xml").text,
            "given.bobs-own.example\n");
  EXPECT_THAT(Must("emaildomain su=ann"), HasSubstr("part.example"));

  // What was handed to bob is his in his own backup, so he gets it back like anything else.
  Must("emaildomain.delete su=bob elid=post.example");
  restore("bob");
  EXPECT_THAT(Must("emaildomain su=bob"), HasSubstr("post.example"));

  // One who has only a site in another's domain doesn't get that domain when he comes back first.
  Must(Record("part.example", "name=far rtype=a ip=198.51.100.9"));
  for (const std::string user : {"ann", "bob"})
    Must("backup2.metadata command=dump user=" + user + " filename=tmp/" + user + ".xml");
  Must("webdomain.delete su=bob elid=part.example");
  Must("domain.delete su=ann elid=part.example");
  // The order is the point: bob's site comes back while the zone is still missing. If he got the
  // zone with it, ann's zone with its record for far could no longer be restored as hers.
  for (const std::string user : {"bob", "ann"}) restore(user);
  EXPECT_THAT(Must("webdomain su=bob"), HasSubstr("part.example"));
  EXPECT_TRUE(Answers("far.part.example A", "198.51.100.9"));

  // Nor does it forget what administrators look after for a customer.
  AddUser("lou", "limit_domains=0");
  Must("domain.edit sok=ok ip_existing=192.0.2.1 owner=lou name=louco.example");
  Must(Record("louco.example", "name=far rtype=a ip=198.51.100.9"));
  // Others' sites and mail outlive the owner of their zone, as do the server's own names. It is his again when he comes
  // back, also from elsewhere.
  Must(Mail("owner=ann name=mails.example ipsrc=192.0.2.1"));
  // The zone that came with ann's mail goes first, so that lou can be given one of the same name.
  Must("domain.delete elid=mails.example");
  for (const std::string name : {"sites.example", "mails.example", "ns1.server.example"})
    Must("domain.edit sok=ok ip_existing=192.0.2.1 owner=lou name=" + name);
  Must(Site("owner=ann name=shop.sites.example ipaddrs=192.0.2.1"));
  // This address isn't the one the site would get, so it shows at the end whether the zone was
  // kept or made anew.
  Must(Record("sites.example", "name=shop rtype=a ip=198.51.100.8"));
  Must("backup2.metadata command=dump user=lou filename=tmp/lou.xml");
  Must("user.delete elid=lou");
  for (const std::string name : {"shop.sites.example", "mails.example", "ns1.server.example"})
    EXPECT_THAT(Must("problems"), HasSubstr("names in it: " + name));
  EXPECT_TRUE(Answers("www.mails.example A", "192.0.2.1"));
  // The zone has no owner now, but that doesn't make the names below it free for others.
  EXPECT_TRUE(Refused(Site("su=bob name=more.sites.example ipaddrs=192.0.2.1"), "another account"));
  restore("lou");
  EXPECT_THAT(Must("domain"), testing::ContainsRegex("mails.example .*lou"));
  EXPECT_THAT(Must("problems"), Not(HasSubstr("names in it")));
  EXPECT_TRUE(Answers("far.louco.example A", "198.51.100.9"));
  Must("user.edit sok=ok elid=lou fullname=Lou limit_domains=0");
  Must("user.delete elid=lou");
  AddUser("lou", "limit_domains=1");
  const std::string import = "domain.edit sok=ok su=lou ip_existing=192.0.2.1 backup2=on name=sites.example ";
  EXPECT_TRUE(Refused(import, "on this server already"));
  // Without for_admin=on lou's import is refused, because the zone is still on the server. An
  // administrator can let it through, and then the zone becomes lou's with its records as they
  // were.
  Must(import + "for_admin=on");
  EXPECT_THAT(Must("domain su=lou"), HasSubstr("sites.example"));
  EXPECT_TRUE(Answers("shop.sites.example A", "198.51.100.8"));
  Must("domain.delete elid=ns1.server.example");
}

TEST_F(Automatic, OnlySuperAdministratorsBringTheZoneOfThePanelsName) {
  InPanel("hostname panel.roof.test");
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  // The alias *.panel.roof.test would bring a zone for the host name that the panel has just been
  // given.
  const std::string site = Site("owner=ann name=below.example 'aliases=*.panel.roof.test' ipaddrs=192.0.2.1");
  // The site is made for this administrator too, and only the zone of the panel's name is left
  // out.
  Must(site + " authinfo=low:low-secret1");
  EXPECT_TRUE(Answers("below.example A", "192.0.2.1"));
  EXPECT_THAT(Must("domain"), Not(HasSubstr("panel.roof.test")));
  // The site is deleted so that the very same request can be sent again, now without low's login,
  // and differ only in who asks.
  Must("webdomain.delete elid=below.example");
  Must(site);
  EXPECT_THAT(Must("domain"), HasSubstr("panel.roof.test"));
  Must("webdomain.delete elid=below.example");
  Must("domain.delete elid=panel.roof.test");
  InPanel("hostname server.example");
}

// Some records there can bring a certificate for that name. Those of mail bring none.
TEST_F(Automatic, MailIsSignedWhereTheDomainHoldsThePanelsName) {
  InPanel("hostname panel.house.example");
  AddZone("house.example", "ann");
  // An administrator makes the first mail domain, while the settings and the one below it are
  // ann's own doing. Her requests must not be refused because the panel's name lies in the same
  // zone.
  Must(Mail("owner=ann name=house.example ipsrc=192.0.2.1"));
  Must(Mail("su=ann elid=house.example dkim=on dmarc=on"));
  Must(Mail("su=ann name=shop.house.example ipsrc=192.0.2.1 dkim=on"));
  // The key may reach the zone a little after the command has returned, so the question is
  // repeated for a while.
  EXPECT_TRUE(Soon(Dig("+short dkim._domainkey.shop.house.example TXT"), "v=DKIM1;"));
  // Other cases count on this host name, so it is put back.
  InPanel("hostname server.example");
}

}  // namespace dnskit
