// Whose zones are, and what becomes of them when something else happens to the server.
#include <gmock/gmock.h>

#include "dnskit.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Drives a live BIND through the panel's own requests and then looks at what came of them in three
// places: the panel's reply, the files under /etc/bind, and what DNS answers. The set-up runs
// once, so the tests share one server, its users such as ann and bob, and its settings. What a
// test changes for the whole server, such as the host name, a replaced program or a DNS default,
// is mostly put back at its end because later tests count on it. Some state is carried over on
// purpose: the administrator low is made in one test and edited in a later one.
class Zones : public dnskit::DnsTest {
 protected:
  static void SetUpTestSuite() { NameServer("bind", {.offered = dnskit::Debs}); }

  // The assertion leaves this helper and not the test, so after a failed command the test is
  // marked as failed and still goes on. The code that counts is the shell's last one: in "a; b" a
  // failure of a goes unseen, in "a && b" it doesn't.
  static void Shell(const std::string& line) {
    const auto result = InPanel(line);
    ASSERT_EQ(result.code, 0) << result.text;
  }

  /// Kills the core when the request runs that program, and starts it again. Returns the statements as they
  /// stood in between.
  static std::string KillAt(const std::string& program, const std::string& request) {
    // The program is moved aside and a script takes its place. When the core starts it, the script
    // first puts the real program back, so that the restarted core finds it, then copies the
    // statements and kills its parent. $PPID has to be the core itself, so the core must start the
    // program directly. /run/between is emptied beforehand; if the program is never run, the
    // result is empty and not that of an earlier call.
    Shell("p=$(command -v " + program + ") && mv $p $p.real && " +
          R"(printf '#!/bin/sh\nmv %s.real %s\ncp /etc/bind/named.conf.local /run/between\nkill -9 $PPID\n' $p $p >$p)"
          " && chmod +x $p && : >/run/between");
    // The reply is not looked at, since the core dies while it works on the request.
    Call(request);
    Restart();
    return InPanel("cat /run/between").text;
  }
};

TEST_F(Zones, NothingChangesWhileTheNextNameServerTakesThemOver) {
  AddZone("stays.test", "ann");
  // Together these imitate the middle of a replacement: the mark of unfinished work is there and
  // the configuration of the present server is not. The file is moved and not deleted because it
  // has to come back below.
  Shell("touch var/feature.unfinished; mv etc/panvera.conf.d/panvera-pkg-bind.conf tmp");
  for (const std::string& request : {std::string("domain.edit sok=ok ip=192.0.2.1 su=ann name=lost.test"),
                                     std::string("domain.delete su=ann elid=stays.test"),
                                     Record("stays.test", "su=ann rtype=a name=x ip=192.0.2.9")})
    EXPECT_TRUE(Refused(request, "is being replaced"));
  // With the state put back, the same deletion goes through. That shows that the refusal came from
  // the state and that the zone was still there.
  Shell("rm var/feature.unfinished; mv tmp/panvera-pkg-bind.conf etc/panvera.conf.d");
  Must("domain.delete su=ann elid=stays.test");
}

TEST_F(Zones, WhatIsLookedUpForCustomersLeavesTheMemoryToOthers) {
  // This reads the configuration as BIND understands it, wherever the option is written. Comparing
  // the whole output also catches an option that is missing or printed twice.
  EXPECT_EQ(InPanel("named-checkconf -p | grep -w max-cache-size").text, "\tmax-cache-size 10%;\n");
}

TEST_F(Zones, ThoseFromBeforeThePanelGoOnToReachOtherNameServers) {
  AddZone("ours.test", "ann");
  // Makes the server look as it did before the panel came: no include of the transfer settings, no
  // such file, and a zone that somebody wrote by hand. The three files are kept in /run for the
  // end of the test.
  Shell(R"(cd /etc/bind; cp -p named.conf.local named.conf.options panvera-transfers.conf /run
    sed -i /panvera-transfers/d named.conf.options; rm panvera-transfers.conf
    printf 'zone "own.test" {\n\ttype master;\n\tfile "/etc/bind/db.empty";\n};\n' >>named.conf.local)");
  // Turns the feature on again over that state, which is when it has to tell zones that were there
  // before from the panel's own.
  Shell("etc/features/panvera-pkg-bind.sh on");
  const std::string fetch = "dig +short @127.0.0.1 axfr ";
  // The zone reads Debian's db.empty, whose SOA begins with these names, so finding them means
  // that the transfer went through.
  EXPECT_THAT(InPanel(fetch + "own.test").text, HasSubstr("localhost. root.localhost."));
  EXPECT_THAT(InPanel(fetch + "ours.test").text, HasSubstr("Transfer failed"));
  // The old files have to be back before the deletion, so that the panel works on its usual
  // configuration. own.test goes away with them.
  Shell("cd /run && cp -p named.conf.local named.conf.options panvera-transfers.conf /etc/bind && rndc reconfig");
  Must("domain.delete su=ann elid=ours.test");
}

// BIND drops the order to read a zone, and reports success, while it is still reading the text before.
TEST_F(Zones, AChangeRightAfterAnotherIsServedToo) {
  AddZone("quick.test", "ann");
  Must(Record("quick.test", "su=ann rtype=a name=one ip=192.0.2.8"));
  Shell(
      "p=$(command -v rndc) && mv $p $p.real && : >/run/busy && printf '#!/bin/sh\\n"
      "[ \"$1\" = reload ] && rm /run/busy 2>/dev/null || exec %s.real \"$@\"\\n' $p >$p && chmod +x $p");
  Must(Record("quick.test", "su=ann rtype=a name=two ip=192.0.2.9"));
  // That /run/busy is gone proves that a reload was swallowed. Without this check the test would
  // also pass if the panel had never sent one.
  Shell("p=$(command -v rndc) && mv $p.real $p && [ ! -e /run/busy ]");
  // The second record can be served only if the panel noticed that its reload had no effect and
  // saw to it that the zone was read after all.
  EXPECT_TRUE(Answers("two.quick.test A", "192.0.2.9"));
  Must("domain.delete su=ann elid=quick.test");
}

// BIND takes no option twice, and the panel has set these.
TEST_F(Zones, AnAdministratorSaysInBindsOwnSettingsWhoFetchesThem) {
  const std::string options = "/etc/bind/named.conf.options", restart = " && systemctl restart named";
  // Tells whether the panel lists a problem whose remedy is "sbin/feature --update", after having
  // it look at the server anew.
  const auto lost = [] {
    Must("feature.removed");
    return Must("-o xml problems").find("sbin/feature --update") != std::string::npos;
  };
  // The & in sed puts the matched "options {" back, and the two settings follow it. The copy in
  // /root is taken first, so it lacks them.
  Shell("cp -a " + options + " /root && sed -i 's/^options {/&max-cache-size 64M; allow-transfer { 192.0.2.53; };/' " +
        options + restart);
  // 64M is 64 * 1024 * 1024 = 67108864, which is how BIND prints it. Two lines mean that both of
  // the administrator's values are in force, and that the file can be read at all shows that the
  // panel's own values are not there beside them.
  Shell("named-checkconf -p | grep -F -e 192.0.2.53 -e 'max-cache-size 67108864' | wc -l | grep 2");
  EXPECT_FALSE(lost());
  // Who purges BIND and installs it anew, or takes Debian's file at an upgrade, has no zone left.
  Shell("cp var/replaced" + options + " " + options);
  EXPECT_TRUE(lost());
  // Brings back the options from before the test, which also takes the administrator's two
  // settings out again.
  Shell("cp -a /root/named.conf.options " + options + restart);
  EXPECT_FALSE(lost());
}

TEST_F(Zones, ThousandsOfAddressesOrNameServersAreRefusedAtOnce) {
  // The first list is 30 * 250 = 7500 addresses, the second 9000 name servers. A command that
  // timeout ends after five seconds prints no refusal, so the limit has to be checked before any
  // work that grows with the list.
  for (const std::string list : {"\"ip=$(for a in $(seq 30); do seq -s ' ' -f 1.2.$a.%g 250; done | tr '\\n' ' ')\"",
                                 "ip=192.0.2.1 \"ns=$(seq -s ' ' -f ns.x%g.test 9000)\""})
    EXPECT_THAT(InPanel("timeout 5 sbin/axoctl -m panvera domain.edit sok=ok su=ann name=many.test " + list).text,
                HasSubstr("at most 100 records"));
}

TEST_F(Zones, NobodyReachesAZoneThatIsNotHis) {
  AddZone("ann.test", "ann");
  Must("domain.edit sok=ok name=admins.test owner_admins=on ip=192.0.2.1");
  AddUser("res", "limit_domains=5");
  AddUser("kid", "limit_domains=5");
  AddZone("kid.test", "kid");
  // Puts kid under res, and gives res the level that goes with having users of his own. He may
  // then reach kid's zones but not those of ann or of the administrators.
  Sql("UPDATE users SET level=24 WHERE name='res';"
      "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='kid'");

  // Two strangers, two zones and nine requests make 36 refusals. They go from opening a form to
  // making a domain below the zone, and the text is the same for each, so a request that finds a
  // record or doesn't tells a stranger nothing more.
  for (const std::string stranger : {"bob", "res"}) {
    for (const std::string zone : {"ann.test", "admins.test"})
      for (const std::string& request :
           {"domain.edit elid=" + zone, "domain.edit sok=ok ip=192.0.2.9 elid=" + zone, "domain.delete elid=" + zone,
            "domain.delete.request elid=" + zone, "domain.record elid=" + zone,
            "domain.record.edit elid=SOA plid=" + zone, Record(zone, "rtype=a name=x ip=192.0.2.9"),
            "domain.record.delete elid=x plid=" + zone, "domain.edit sok=ok ip=192.0.2.9 name=deep.below." + zone})
        EXPECT_TRUE(Refused(request + " su=" + stranger, zone + " belongs to another account"));
    // A dot ends a word, so \bann\b finds the user ann as well as ann.test. Neither may turn up in
    // the list or in the choices of its filter.
    EXPECT_THAT(Must("domain su=" + stranger) + Must("-o xml domain.filter su=" + stranger),
                Not(ContainsRegex("\\bann\\b|admins\\.test")));
    EXPECT_NE(Call("dnsparam sok=ok mx=evil su=" + stranger).code, 0);
  }
  AddZone("res.test", "res");
  // The counterpart to the refusals: res changes the zone of his own user and sees it beside his.
  Must(Record("kid.test", "rtype=a name=x ip=192.0.2.9 su=res"));
  EXPECT_THAT(Must("domain su=res"), testing::AllOf(HasSubstr("kid.test"), HasSubstr("res.test")));

  // What a request says about the row counts for nothing.
  AddZone("bob.test", "bob", "owner=ann owner_admins=on users=1");
  // The request succeeds, but its owner, type and user number are left aside: the list must still
  // show bob as the owner and master as the type. AddZone above tried the same while the zone was
  // being made.
  Must("domain.edit sok=ok elid=bob.test name=ann2.test users=1 dtype=slave owner=ann su=bob");
  EXPECT_THAT(Must("domain su=bob"), ContainsRegex("bob.test +bob +master"));
  // The dot in the pattern stands for the asterisk of owner*admins, the name under which the
  // administrators' zones are listed.
  EXPECT_THAT(Must("domain"), ContainsRegex("admins.test +owner.admins"));
}

// The start page asks for a full name when the panel has run for a while.
TEST_F(Zones, NewDomainsGetNameServersOfTheServersNewName) {
  // The name changes while the panel runs, so the defaults for name servers have to be worked out
  // when a domain is made and not once at the start.
  Shell("hostname panel.late.test");
  AddZone("late.example", "ann");
  EXPECT_TRUE(Answers("late.example NS", "ns1.panel.late.test.|ns2.panel.late.test."));
  Must("domain.delete elid=late.example");
  // Later tests expect name servers below server.example.
  Shell("hostname server.example");
}

TEST_F(Zones, OnlySuperAdministratorsLeadTheServersOwnNameElsewhere) {
  Shell("hostname panel.own.test");
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  // By default the name servers would be ns1.panel.own.test and ns2.panel.own.test. With names
  // below it, panel.own.test exists in DNS even without records, and *.own.test would no longer
  // answer for it. The wildcard steps below need name servers from elsewhere.
  AddZone("own.test", "ann", "ns='ns1.server.example. ns2.server.example.'");  // no wildcard counts above a name in it
  AddZone("far.test", "ann");
  const std::string words = "People log in to this server at panel.own.test", low = " authinfo=low:low-secret1";
  // A new zone that contains the server's name gets these two records for it. In an elid a record
  // is written as name, type, priority and value; these types have no priority, and its empty
  // place leaves two spaces.
  const std::string unnamed =
      "domain.record.delete plid=own.test elid='panel.own.test. A  192.0.2.1, "
      "panel.own.test. TXT  v=spf1 ip4:192.0.2.1 a mx ~all'";
  EXPECT_TRUE(Answers("panel.own.test A", "192.0.2.1"));
  EXPECT_TRUE(Answers("panel.own.test TXT", "\"v=spf1 ip4:192.0.2.1 a mx ~all\""));
  Must(unnamed);
  // While nobody gets here by that name, its zone's owner is free. Behind a router he gives it the router's address.
  Must(Record("own.test", "rtype=ns name=panel domain=ns.far.example. su=ann"));
  // The delegation just made leads to the server's name, so from here on ann can't add a second
  // name server to it. The super administrator removes it in the next step.
  EXPECT_TRUE(Refused(Record("own.test", "rtype=ns name=panel domain=ns.evil. su=ann"), words));
  Must("domain.record.delete plid=own.test elid='panel.own.test. NS  ns.far.example.'");
  Must(Record("own.test", "rtype=a name=* ip=192.0.2.9 su=ann"));
  // A wildcard counts while there is no record of that name.
  EXPECT_TRUE(Refused(Record("own.test", "elid='*.own.test. A  192.0.2.9' ip=192.0.2.66 su=ann"), words));
  // From now on panel.own.test has an address of its own, which DNS prefers to the wildcard. That
  // is why ann's change to the wildcard, refused a moment ago, goes through next.
  Must(Record("own.test", "rtype=a name=panel ip=192.0.2.9"));
  Must(Record("own.test", "elid='*.own.test. A  192.0.2.9' ip=192.0.2.66 su=ann"));
  // The rule is about the names that lead to the server and not about the whole zone: low may
  // still add others.
  Must(Record("own.test", "rtype=a name=shop ip=192.0.2.66" + low));

  const std::string panel = "'panel.own.test. A  192.0.2.9'";
  // Six ways to lead the name elsewhere: change its address, remove it, add a second address,
  // delegate the name, delegate the whole zone, delete the zone. Being an administrator is not
  // enough, so low is refused like ann.
  for (const std::string& request :
       {Record("own.test", "ip=192.0.2.66 elid=" + panel), "domain.record.delete plid=own.test elid=" + panel,
        Record("own.test", "rtype=a name=panel ip=192.0.2.66"),
        Record("own.test", "rtype=ns name=panel domain=ns.evil."),
        Record("own.test", "rtype=ns name=own.test. domain=ns.evil."), std::string("domain.delete elid=own.test")})
    for (const std::string& who : {std::string(" su=ann"), low}) EXPECT_TRUE(Refused(request + who, words));
  // A DNAME redirects whatever lies below its owner: panel.own.test would be looked up as
  // panel.x.own.test.
  EXPECT_TRUE(Refused(Record("own.test", "rtype=dname name=own.test. domain=x.own.test. su=ann"), words));
  // This request sets name servers in domains that exist already, so it has to obey the same rule
  // as a change of their records.
  EXPECT_TRUE(Refused("dnsparam.fixall domains=own.test ns=ns.evil." + low, words));
  // Nor do domains that are made later begin so.
  for (const std::string setting : {"ns=ns.evil.", "mx=mx.evil.", "default_spf=any", "email=me@evil.example"})
    EXPECT_TRUE(Refused("dnsparam sok=ok " + setting + low, "New domains get")) << setting;
  // An ordinary change of the same defaults is still open to low.
  Must("dnsparam sok=ok 'mx=mail mail' subdom='www ftp mail smtp pop'" + low);
  EXPECT_TRUE(Answers("panel.own.test A", "192.0.2.9"));

  // By such records he would get a certificate for it.
  for (const std::string record :
       {"rtype=txt name=_acme-challenge.panel value=any", "rtype=txt name=@ value=any",
        "rtype=txt name=_validation-contactemail value=v=x@evil.test",
        "rtype=cname name=_acme-challenge domain=x.far.example.", "rtype=ns name=_x.panel domain=ns.evil.",
        "rtype=cname name=*.more domain=x.far.example.",
        "rtype=caa name=@ caa_flags=0 caa_tag=contactemail value=a@b.test"})
    for (const std::string& who : {std::string(" su=ann"), low})
      EXPECT_TRUE(Refused(Record("own.test", record + who), "can get a certificate")) << record;
  // A zone of its own for the server's name would take that name out of own.test and give ann
  // every record in it.
  EXPECT_TRUE(Refused("domain.edit sok=ok name=panel.own.test owner=ann ip=192.0.2.9" + low, "can get a certificate"));
  // Everyday records of the same types must pass. At @ a TXT with the value "any" was refused
  // above, while a site verification is let through.
  for (const std::string record :
       {"rtype=txt name=_dmarc value='v=DMARC1; p=none'", "rtype=cname name=shop2 domain=x.far.example.",
        "rtype=mx name=@ priority=5 domain=mx.far.example.", "rtype=txt name=@ value=google-site-verification=1"})
    Must(Record("own.test", record + " su=ann"));
  Must(Record("own.test", "rtype=txt name=@ value=any"));
  // for_admin=super is merely a claim in the request. Under low's login it doesn't help; under the
  // super administrator's it lets the record through, although the same kind of TXT is refused
  // with su=ann alone.
  const std::string moved = Record("own.test", "rtype=txt name=@ value=moved su=ann for_admin=super");  // an import
  EXPECT_TRUE(Refused(moved + low, "can get a certificate"));
  Must(moved);
  Must(Record("own.test", "rtype=a name=more ip=192.0.2.9 su=ann"));

  // A backup may have been changed where it was kept.
  Shell(
      "mkdir -p /run/zone && printf '<doc><record><name>panel</name><type>A</type><ip>192.0.2.66</ip></record><record>"
      "<name>@</name><type>NS</type><domain>ns1.server.example.</domain></record></doc>' >/run/zone/domain_data.xml");
  // The file gives panel the address ending in .66, while the zone has .9. It is restored for ann,
  // so her limits hold even though the super administrator sends the request.
  EXPECT_TRUE(Refused("restore.domain given_names=others name=own.test user=ann backup_files=/run/zone", words));

  // The names on its way count too.
  Must("domain.record.delete plid=own.test elid=" + panel);
  Must(Record("own.test", "rtype=cname name=panel domain=www.far.test."));
  EXPECT_TRUE(Refused(Record("far.test", "elid='www.far.test. A  192.0.2.1' ip=192.0.2.66 su=ann"), words));
  Must(Record("far.test", "elid='ftp.far.test. A  192.0.2.1' ip=192.0.2.66 su=ann"));
  EXPECT_TRUE(Refused(Record("far.test", "rtype=txt name=www value=any su=ann"), "can get a certificate"));
  Must("domain.delete elid='own.test, far.test'");

  // An authority also writes to admin@ the domain. Where no customer has it, nobody else leads its mail elsewhere.
  Must("domain.edit sok=ok name=own.test owner_admins=on ip=192.0.2.1");
  // Takes the server's own name out of the zone. The refusals that follow then have to come from
  // the rule about certificates and not from the one about logging in.
  Must(unnamed);
  Must(Record("own.test", "rtype=a name=shop ip=192.0.2.66" + low));
  Must("domain.record.delete plid=own.test elid='own.test. MX 20 mail.own.test.'" + low);  // the same server again
  // Each would lead the domain's mail or its contact elsewhere. An MX of priority 5 is tried
  // before the one of 10, and without any MX, mail goes to the domain's own address. A new zone
  // mail.own.test would take over the mail server's name, and the last request would hand the zone
  // to ann.
  for (const std::string& request :
       {Record("own.test", "rtype=mx name=@ priority=5 domain=mx.evil."), std::string("domain.delete elid=own.test"),
        Record("own.test", "elid=SOA email=low@evil.test"),
        std::string("domain.record.delete plid=own.test elid='own.test. MX 10 mail.own.test.'"),
        std::string("domain.edit sok=ok elid=own.test ip=192.0.2.66"),
        std::string("domain.edit sok=ok name=mail.own.test owner=ann ip=192.0.2.66"),  // its mail server
        std::string("load_dns_zone name=own.test type=master owner=ann")})
    EXPECT_TRUE(Refused(request + low, "can get a certificate"));
  Must("dnsparam sok=ok usednssec=on");
  // The two keys complete the request's name and its parameter: "get elid" becomes
  // dnssec.backup.get elid=own.test. Reading the signing keys is refused just like setting them,
  // since whoever has them can sign answers for the domain. DNSSEC is switched on just for this.
  for (const std::string keys : {"get elid", "set plid"})
    EXPECT_TRUE(Refused("dnssec.backup." + keys + "=own.test" + low, "can get a certificate"));
  Must("dnsparam sok=ok usednssec=off");
  // By a backup that he has changed neither. Without a mail server the letters go to the domain's own address.
  Shell(
      "printf '<doc><record><name>panel</name><type>A</type><ip>192.0.2.1</ip></record><record><name>@</name><type>A"
      "</type><ip>192.0.2.66</ip></record><record><name>@</name><type>NS</type><domain>ns1.server.example.</domain>"
      "</record></doc>' >/run/zone/domain_data.xml");
  // In this backup panel has the server's address, but the domain itself has the one ending in .66
  // and no MX, so its mail would go there. With for_admin=on the restore is refused; without it
  // the super administrator's own rights count and it is done.
  const std::string restore =
      "restore.admindomain given_names=others name=own.test 'user=owner*admins' backup_files=/run/zone";
  EXPECT_TRUE(Refused(restore + " for_admin=on", "can get a certificate"));
  Must(restore);
  Must("domain.delete elid=own.test");
  Shell("hostname server.example");
}

// By FTP the panel tells its password to whoever answers.
TEST_F(Zones, OnlySuperAdministratorsLeadTheStorageOfTheBackupsElsewhere) {
  const std::string words = "The panel logs in to a host of such a name", low = " authinfo=low:low-secret1";
  // Names the host in the storage's settings, just as an administrator would enter it; the cases
  // below pass it with and without scheme, port and path.
  const auto store_at = [](const std::string& host) {
    Must("paramlist.edit sok=ok elid=BackupToken 'value=type=ftp;url=" + host + "'");
  };
  // elid= edits the administrator low, whom the test before made with name=, so this test counts
  // on that one having run.
  Must("admin.edit sok=ok elid=low passwd=low-secret1");
  AddZone("own.test", "ann");
  Must(Record("own.test", "rtype=a name=box ip=192.0.2.9"));
  store_at("box.own.test");
  const std::string change = Record("own.test", "ip=192.0.2.66 elid='box.own.test. A  192.0.2.9'");
  for (const std::string& who : {std::string(" su=ann"), low}) EXPECT_TRUE(Refused(change + who, words));
  // The host has to be taken out of the address: scheme, port and path must not hide that this is
  // box.own.test.
  store_at("ftp://box.own.test:2121/daily");
  EXPECT_TRUE(Refused(change + low, words));
  // For FTP it matters where the name leads. A TXT record doesn't change that, so low may add one.
  Must(Record("own.test", "rtype=txt name=box value=any" + low));
  // No zone has this name yet. Making far.test would be the first to answer for it, so the
  // creation is refused as a change would be.
  store_at("box.far.test");
  EXPECT_TRUE(Refused("domain.edit sok=ok name=far.test owner=ann ip=192.0.2.66" + low, words));
  // The storage has moved to another name, so the change refused twice before goes through. From
  // here box has the address ending in .66, which the elids below rely on.
  Must(change + low);

  // Whoever leads the host of an S3 storage elsewhere gets a certificate there. The bucket stands before it, or in the
  // path.
  const std::string again = Record("own.test", "ip=192.0.2.67 elid='box.own.test. A  192.0.2.66'");
  // Both settings mean the host box.own.test. With subdomain the bucket box is put before
  // own.test; with urlpath the bucket b belongs in the path and the host stays as written.
  for (const std::string place : {"box:subdomain:http://own.test", "b:urlpath:https://box.own.test:9000"}) {
    Must("paramlist.edit sok=ok elid=BackupToken 'value=type=s3;token=key:secret:" + place + "'");
    EXPECT_TRUE(Refused(again + low, words)) << place;
  }
  // Nor by a database server of his own, whose name has both addresses.
  AddZone("his.test", "ann", "ip=192.0.2.67");
  Must(Record("his.test", "rtype=a name=his.test. ip=192.0.2.66"));
  Must("injection elid=db_server type=mysql username=root name=his host=his.test");
  EXPECT_TRUE(Refused(again + low, words));
  Shell("sqlite3 etc/panvera.db 'DELETE FROM db_server'");
  Must("domain.delete elid=his.test");
  // Each place that names the host is emptied before the next one is set, so a refusal can be put
  // down to a single source.
  Must("paramlist.edit sok=ok elid=BackupToken value=");
  Must("paramlist.edit sok=ok elid=NumarelURL value=http://box.own.test/numarel");
  EXPECT_TRUE(Refused(again + low, words));
  Must("paramlist.edit sok=ok elid=NumarelURL value=");
  Must("injection elid=core_slaveserver username=root password=x url=https://box.own.test:1500/panvera");
  EXPECT_TRUE(Refused(again + low, words));
  Shell("sqlite3 etc/panvera.db 'DELETE FROM core_slaveserver'");

  // The same holds for where people log in to the panel, for database servers, and for the older backups' storages.
  const std::string back = Record("own.test", "ip=192.0.2.9 elid='box.own.test. A  192.0.2.66'");
  Must("paramlist.edit sok=ok elid=ServerNameParam value=box.own.test");
  EXPECT_TRUE(Refused(back + low, words));
  Must("paramlist.edit sok=ok elid=ServerNameParam value=");
  // The host is given with a port here, which has to be cut off before it is compared with the
  // record's name.
  for (const std::string host : {"localhost", "box.own.test:5433"})
    Must("injection elid=db_server type=postgresql username=postgres name=" + host + " host=" + host);
  EXPECT_TRUE(Refused(back + low, words));
  Shell("sqlite3 etc/panvera.db 'DELETE FROM db_server'");
  Shell(
      "mkdir -p etc/.panvera-backup/storages && printf '<doc><id>1</id><type>ftp</type><name>box</name><settings>"
      "<url>box.own.test</url></settings></doc>' >etc/.panvera-backup/storages/st_1");
  Must("optionlist.edit sok=ok elid=EnableOldBackup value=on");
  Restart();
  EXPECT_TRUE(Refused(back + low, words));
  Shell("rm -r etc/.panvera-backup/storages/st_1");
  // Now that the storage's file is gone too, the same change succeeds. So it was that file that
  // held it back.
  Must(back + low);
  Must("domain.delete elid=own.test");
}

TEST_F(Zones, AnswerBehindAFirewallThatGoesByStateAndFillNoTableOfConnections) {
  AddZone("known.test", "ann");
  // An administrator's firewall that lets DNS pass by connection state. If the panel kept DNS out
  // of connection tracking, its packets would be neither new nor established, and this table would
  // drop them.
  Shell(
      "nft 'table inet strict {"
      " chain in { type filter hook input priority 0; udp dport 53 ct state != { new, established } drop; };"
      " chain out { type filter hook output priority 0; udp sport 53 ct state != established drop; }; }'");
  EXPECT_TRUE(Soon("ip netns exec outside dig +time=1 +short @192.0.2.1 known.test A", "192.0.2.1"));
  Shell("nft delete table inet strict");
  const auto noted = [] { return std::stoi(InPanel("cat /proc/sys/net/netfilter/nf_conntrack_count").text); };
  const int before = noted();
  // Each turn opens a new socket and so usually has another source port: 5000 packets could leave
  // 5000 entries. Fewer than 3000 may be added, so the rules have to limit what is noted.
  Shell("ip netns exec outside bash -c 'for i in {1..5000}; do echo >/dev/udp/192.0.2.1/53; done'");
  EXPECT_LT(noted(), before + 3000);
  // The value is in seconds, 2 hours and 4 minutes. Linux by itself keeps idle connections for
  // five days.
  EXPECT_EQ(InPanel("cat /proc/sys/net/netfilter/nf_conntrack_tcp_timeout_established").text, "7440\n");
  // One host outside has only a part of it.
  Shell("sed 's/over [0-9]*/over 20/' /etc/panvera-noted.nft | nft -f -");
  const std::string connect =
      "ip netns exec outside python3 -c 'import socket\n"
      "all = [socket.create_connection((\"192.0.2.1\", 53)) for i in range(";
  EXPECT_EQ(InPanel(connect + "15)]'").code, 0);
  EXPECT_THAT(InPanel(connect + "30)]'").text, HasSubstr("refused"));
  Shell("nft -f /etc/panvera-noted.nft");
  // There a cloud tells what the server was set up with: root, and no customer. And sites take 127.0.0.1 for their
  // owner.
  Shell("ip address add 169.254.169.254/32 dev lo");
  // root must open the servers, since port 80 is closed to others; then the script changes its
  // effective user, by which the firewall tells customers from root. It returns to root for the
  // last server. A rejected connection shows up as refused, a forbidden datagram as a
  // PermissionError.
  const std::string ask =
      "python3 -c 'import os, socket\n"
      "cloud, site = (\"169.254.169.254\", 80), (\"192.0.2.1\", 53)\n"
      "server = socket.create_server(cloud)\n"
      "for who, to, source in (0, cloud, \"\"), (1200, cloud, \"\"), (1200, site, \"\"), (1200, site, \"127.0.0.1\"):\n"
      "  os.seteuid(who)\n"
      "  try: socket.create_connection(to, source_address=(source, 0))\n"
      "  except ConnectionRefusedError: print(\"refused\")\n"
      "  else: print(\"in\")\n"
      "try: socket.socket(type=socket.SOCK_DGRAM).sendto(b\"\", (\"192.0.2.1\", 68))\n"
      "except PermissionError: print(\"no DHCP\")\n"
      "os.seteuid(0)\n"
      "own = socket.create_server((\"127.0.1.1\", 80))\n"  // the place of a site that is called like the server
      "visitor = socket.create_connection(own.getsockname())\n"
      "print(own.accept()[1][0])'";
  EXPECT_EQ(InPanel(ask).text, "in\nrefused\nin\nrefused\nno DHCP\n127.0.1.1\n");
  Shell("ip address delete 169.254.169.254/32 dev lo");
}

TEST_F(Zones, ComeWithRulesForCustomersInAContainerToo) {
  InPanel("cp /etc/panvera-cloud.nft /root");
  // A kernel lets LXC's containers write less than root.
  const std::string bound = ". etc/features/common.sh; bound_programs; nft list table inet panvera_cloud";
  // unshare gives the shell its own network and a root with rights in there alone, much like a
  // container's. The table is listed by the same shell, since it is gone once that shell ends. The
  // file is saved before and put back after.
  EXPECT_THAT(InPanel("unshare -Urn sh -c '" + bound + "'").text, HasSubstr("dport { 2049, 3260 }"));
  InPanel("mv /root/panvera-cloud.nft /etc");
}

TEST_F(Zones, AreAProblemWhenTheyAnswerTheServersOwnPrograms) {
  AddZone("far-bank.test", "ann");
  // The server's own programs now ask the name server that holds the customers' zones, so ann's
  // far-bank.test would be believed here.
  InPanel("echo nameserver 127.0.0.1 >/etc/resolv.conf");
  ASSERT_TRUE(Soon("dig +short www.far-bank.test", "192.0.2.1"));
  Must("dnsparam.resolver");
  EXPECT_THAT(Must("problems"), HasSubstr("its own name server"));

  // The resolver finds the domain here, but not one of the name servers that it names.
  AddZone("servers.test", "ann");
  Must("domain.record.edit sok=ok plid=far-bank.test rtype=ns name=far-bank.test. domain=ns9.servers.test.");
  // The check runs under another host name, and the real one is back before the problems are read.
  // They therefore come from what dnsparam.resolver found, which is why it is called again after
  // each change.
  InPanel("hostname > /root/name; hostname later.example");
  Must("dnsparam.resolver");
  InPanel("hostname -F /root/name");
  EXPECT_THAT(Must("problems"), HasSubstr("no such names: ns9.servers.test"));
  Must("domain.record.edit sok=ok plid=servers.test rtype=a name=ns9 ip=192.0.2.1");
  ASSERT_TRUE(Soon("dig +short ns9.servers.test", "192.0.2.1"));
  Must("dnsparam.resolver");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("no such names")));
}

TEST_F(Zones, AUsersZoneHasALimitOfRecords) {
  AddZone("full.test", "ann");
  Must("domain.edit sok=ok name=wide.test owner_admins=on ip=192.0.2.1");
  // Sets the limit to exactly what the zone has now, by counting the lines that are neither
  // comments nor directives. One record more is too many. The core is restarted so that it reads
  // the new setting.
  InPanel("echo ZoneRecords $(grep -vc '^[;$]' /etc/bind/zones/full.test) >>etc/panvera.conf");
  Restart();
  EXPECT_TRUE(Refused(Record("full.test", "rtype=a name=x ip=192.0.2.9 su=ann"), "can't have more"));
  // Replacing a record leaves the number as it is and is allowed at the limit. After the deletion
  // there is room for one, and the record refused above fits.
  Must(Record("full.test", "elid='www.full.test. A  192.0.2.1' ip=192.0.2.5 su=ann"));
  Must("domain.record.delete plid=full.test elid='www.full.test. A  192.0.2.5' su=ann");
  Must(Record("full.test", "rtype=a name=x ip=192.0.2.9 su=ann"));
  // The administrators' zone has no such limit.
  Must(Record("wide.test", "rtype=a name=x ip=192.0.2.9"));
  InPanel("sed -i /^ZoneRecords/d etc/panvera.conf");
  Restart();
}

TEST_F(Zones, NamesAndLimitsAreKeptAndZonesGoWithTheirOwner) {
  AddUser("one", "limit_domains=1");
  AddUser("none", "limit_domains=0");
  AddZone("one.test", "one");
  const std::string add = "domain.edit sok=ok ip=192.0.2.1 ";
  EXPECT_TRUE(Refused(add + "name=two.test su=one", "limit of 1"));
  // Capitals and the last dot make no other name: this is one.test again, which belongs to
  // somebody else.
  EXPECT_TRUE(Refused(add + "name=ONE.test. su=ann", "already"));
  EXPECT_TRUE(Refused(add + "name=127.in-addr.arpa owner=ann", "already"));  // one of BIND's own
  // The quote and the brace would end the zone's statement in BIND's configuration and begin
  // another.
  EXPECT_TRUE(Refused(add + "name='a\" {}; x.test' su=ann", "no domain name"));
  EXPECT_TRUE(Refused(add + "name=bob.test.jnl su=ann", "no domain name")) << "BIND's own file of another's zone";
  EXPECT_TRUE(Refused(add + "name=two.test owner=nobody", "no user"));
  EXPECT_TRUE(Refused("domain.edit sok=ok name=two.test su=ann", "IP address"));
  // Names are registered directly below co.uk, so its holder would stand above other people's
  // domains.
  EXPECT_TRUE(Refused(add + "name=co.uk su=ann", "only an administrator"));
  EXPECT_NE(Call("domain su=none").code, 0);
  Shell("named-checkconf");

  EXPECT_TRUE(Answers("one.test A", "192.0.2.1"));
  // root is an administrator, so the zone goes to owner*admins. Deleting "one, root" takes
  // one.test along with its user, but chief.test stays.
  Must("domain.edit sok=ok name=chief.test owner=root ip=192.0.2.1");
  Must("user.delete elid='one, root'");  // administrators have a list of their own
  EXPECT_THAT(Must("domain"), ContainsRegex("chief.test +owner.admins"));
  EXPECT_TRUE(Unknown("one.test"));
}

TEST_F(Zones, SettingsChangeOnlyWhatIsSentAndShapeNewZones) {
  // mx=lost goes along with each bad value. The list below still has to show "mail mail", so a
  // request with one bad value changes none of the others, and one without mx leaves mx alone.
  for (const char* bad :
       {"subdom='www a.b.'", "subdom='www @'", "ns='a..b'", "email=nobody", "nsips='1.1.1.1; any'",
        "ns='a.test. b_c.test.'", "'mx=mail b_c.test.'", "dnshostname=b_c.test", "email=dns@b_c.test"})
    EXPECT_NE(Call(std::string("dnsparam sok=ok mx=lost ") + bad).code, 0) << bad;
  // The name servers are given once without the last dot and once with it, and both come out as
  // full names. The * among the subdomains answers for names that nobody entered.
  Must("dnsparam sok=ok subdom='web  *' ns='a.ns.test b.ns.test.' email=dns@ns.test dnshostname=a.ns.test");
  EXPECT_THAT(Must("dnsparam"), HasSubstr("mx: mail mail"));
  AddZone("ns.test", "ann");
  EXPECT_TRUE(Answers("ns.test NS", "a.ns.test.|b.ns.test."));
  EXPECT_TRUE(Answers("whatever.ns.test A", "192.0.2.1"));
  // The SOA begins with dnshostname, followed by the contact's address with a dot in place of the
  // @.
  EXPECT_TRUE(Soon(Dig("+short ns.test SOA"), "a.ns.test. dns.ns.test."));
  // Empty means two things: for the name servers and the contact the panel's own defaults come
  // back, while without subdomains, SPF and DMARC a new zone simply lacks those records.
  Must("dnsparam sok=ok subdom= default_spf= default_dmarc= ns= email= dnshostname=");
  AddZone("bare.test", "ann");
  EXPECT_TRUE(Answers("bare.test NS", "ns1.server.example.|ns2.server.example."));
  for (const char* none : {"www.bare.test A", "bare.test TXT"}) EXPECT_TRUE(Answers(none, ""));
  Must("dnsparam sok=ok subdom='www ftp mail smtp pop' 'default_spf=v=spf1 _ip_ a mx ~all'");
}

TEST_F(Zones, ChangesAtTheSameTimeAreAllKept) {
  AddZone("busy.test", "ann");
  // Eight processes each add another address to the same name. wait returns 0 even if one of them
  // failed, so the count of addresses below is the real check: if two had read the same old zone,
  // one address would be lost.
  Shell("for n in 1 2 3 4 5 6 7 8; do sbin/axoctl -m panvera " + Record("busy.test", "rtype=a name=x ip=192.0.2.$n") +
        " & done; wait");
  EXPECT_TRUE(Soon(Dig("+short x.busy.test A") + " | wc -l", "8"));
}

TEST_F(Zones, AZoneThatWaitsToBeSignedIsLeftAlone) {
  AddZone("signed.test", "ann");
  // The row is written directly, so the zone stays in the queue for the whole test.
  Sql("INSERT INTO core_dnssec_domain (id, domain, view, status) VALUES (1, 'signed.test', '_default', 'queue')");
  EXPECT_TRUE(Refused(Record("signed.test", "rtype=a name=x ip=192.0.2.9"), "being signed"));
  EXPECT_TRUE(Refused("domain.edit sok=ok elid=signed.test ip=192.0.2.9", "being signed"));
  EXPECT_THAT(Must("-o xml domain.record elid=signed.test"), HasSubstr("while_status_queue_banner"));
  EXPECT_TRUE(Refused("feature.edit sok=ok elid=dns packagegroup_dns=pdns", "signed.test"));
  // Deleting is allowed even while the zone waits, and it has to take the row of the signing
  // along. Otherwise a later domain of that name would be held for being signed.
  Must("domain.delete elid=signed.test");
  EXPECT_EQ(Ask("SELECT * FROM core_dnssec_domain"), "");
}

TEST_F(Zones, WhatWasWrittenByHandIsReadAndSurvivesAChange) {
  // Syntax that the panel doesn't write itself: an SOA across lines, records without a name that
  // take the one before, capitals and a last dot in the zone's name, "primary" for master, a zone
  // inside a comment, and two zones that share a file. The quoted END keeps $TTL from the shell.
  Shell(R"(cat >/etc/bind/db.parked <<'END'
$TTL 1h
@ IN SOA ns root ( 7 1h 15m
    2w 1h ) ; by hand
  NS ns
ns A 192.0.2.1
  HINFO "old" "iron"
two TXT "a" "b"
END
cat >>/etc/bind/named.conf.local <<'END'
/* zone "gone.test" { type master; }; */
zone "Hand.test." IN {
	type primary;  // mine
	allow-query { any; };
	file "/etc/bind/db.parked";
};
zone "twin.test" { type master; file "/etc/bind/db.parked"; };
END
rndc reconfig)");
  // Of the two, hand.test gets a row in the panel's table and twin.test doesn't.
  Sql("INSERT INTO domain (id, name, dtype) VALUES (900, 'hand.test', 'master')");
  EXPECT_THAT(Must("-o xml domain.record elid=hand.test"), HasSubstr("<custom>on"));
  Must(Record("hand.test", "rtype=a name=new ip=192.0.2.9"));
  EXPECT_TRUE(Answers("new.hand.test A", "192.0.2.9"));
  EXPECT_TRUE(Answers("ns.hand.test HINFO", "\"old\" \"iron\""));
  EXPECT_TRUE(Answers("two.hand.test TXT", "\"a\" \"b\""));
  // The statement has to keep its comment and its option just as they were written.
  EXPECT_THAT(InPanel("cat /etc/bind/named.conf.local").text, HasSubstr("// mine\n\tallow-query { any; };"));

  EXPECT_TRUE(Refused("domain.edit sok=ok name=mail.twin.test ip=192.0.2.1 su=ann", "twin.test"));
  // ann's request ends without an error but leaves the zone served, as it isn't hers. The
  // administrator's deletion below does take it out.
  Must("domain.delete elid=twin.test su=ann");
  EXPECT_TRUE(Answers("ns.twin.test A", "192.0.2.1"));
  Must("domain.delete elid='twin.test, hand.test'");
  EXPECT_TRUE(Unknown("twin.test"));
  // Both zones are gone, yet the file they shared stays, with its comment.
  Shell("grep -q 'by hand' /etc/bind/db.parked && named-checkconf");
}

TEST_F(Zones, AKilledPanelLeavesEachChangeWholeOrNotAtAll) {
  // At this point the new statement is already in the file, as the copy shows, but the zone hasn't
  // been checked. The restart has to take it back, down to the last mention under /etc/bind.
  EXPECT_THAT(KillAt("named-checkzone", "domain.edit sok=ok name=half.test ip=192.0.2.1 su=ann"),
              HasSubstr("half.test"));
  EXPECT_EQ(InPanel("grep -rl half.test /etc/bind").text, "");

  // By the time rndc is called the change counts as made, so after the restart the zone is served.
  KillAt("rndc", "domain.edit sok=ok name=half.test ip=192.0.2.1 su=ann");
  EXPECT_TRUE(Answers("www.half.test A", "192.0.2.1"));

  // The zone's statement is gone and its row isn't, when the owner's account is to be deleted.
  EXPECT_THAT(KillAt("usermod", "user.delete elid=ann"),
              testing::AllOf(HasSubstr("zone"), Not(HasSubstr("half.test"))));
  // Makes BIND read the statements again. Otherwise it might still answer from memory for a zone
  // that is no longer in the file.
  Shell("rndc reload");
  EXPECT_TRUE(Answers("www.half.test A", "192.0.2.1"));

  // Killed at the same point as the creation before, a deletion is likewise carried through to its
  // end.
  KillAt("rndc", "domain.delete elid=half.test");
  EXPECT_TRUE(Unknown("half.test"));
}

TEST_F(Zones, TheyMoveToTheOtherServerAndBackAndKeepItInstalled) {
  AddZone("kept.test", "bob");
  Must("domain.edit sok=ok name=0/25.2.0.192.in-addr.arpa su=bob");
  Must("domain.edit sok=ok name=fetched.test dtype=slave master=192.0.2.2");
  Must("dnsparam sok=ok nsips=192.0.2.2");
  EXPECT_TRUE(Refused("feature.suspend elid=dns", ".arpa"));
  // A zone from before the panel, with its file outside the directory of the panel's zones.
  // load_dns_zone then hands it to bob, so it has to make the moves as well.
  Shell(R"(printf '$TTL 1h\n@ IN SOA ns root 7 1h 15m 2w 1h\n  NS ns\nns A 192.0.2.1\n' >/etc/bind/db.old
echo 'zone "old.test" { type master; file "/etc/bind/db.old"; };' >>/etc/bind/named.conf.local && rndc reconfig)");
  Must("load_dns_zone name=old.test type=master owner=bob");
  // First to PowerDNS, then back, so that BIND is in use again for the tests that follow.
  for (const std::string server : {"pdns", "bind"}) {
    Must("feature.edit sok=ok elid=dns packagegroup_dns=" + server);
    // The change goes on in the background after the reply. It is over when the new server's
    // configuration is there and no feature script runs. The brackets in [f]eature keep pgrep from
    // finding the shell that contains the pattern.
    EXPECT_TRUE(Soon("test -e etc/panvera.conf.d/panvera-pkg-" + server + ".conf && ! pgrep -f 'sbin/[f]eature'"));
    EXPECT_TRUE(Answers("ns.old.test A", "192.0.2.1"));
    Must(Record("kept.test", "rtype=txt name=on value=" + server));
    // The record added under PowerDNS has to come back to BIND, so the second round finds two.
    EXPECT_TRUE(Answers("on.kept.test TXT", server == "pdns" ? "\"pdns\"" : "\"bind\"|\"pdns\""));
    EXPECT_TRUE(Soon(Dig("0/25.2.0.192.in-addr.arpa SOA"), "ANSWER: 1"));
    EXPECT_TRUE(Soon(Dig("kept.test AXFR"), "www.kept.test."));
    Must("domain.edit sok=ok elid=fetched.test master=192.0.2.3");
  }
}

TEST_F(Zones, TheyLieInTheViewThatIsNamed) {
  // BIND wants every zone inside a view once there is one, so the include of the default zones has
  // to go. named.conf.local is overwritten here, and with it the statements of earlier tests'
  // zones.
  Shell(R"(sed -i '/default-zones/d' /etc/bind/named.conf &&
    echo 'view "in" { match-clients { localhost; }; };
view "out" {
	match-clients { any; };
};' >/etc/bind/named.conf.local && echo 'ViewName out' >>etc/panvera.conf)");
  AddZone("view.test", "bob");
  Must(Record("view.test", "rtype=a name=x ip=192.0.2.9"));
  EXPECT_TRUE(Answers("x.view.test A", "192.0.2.9"));
  // A query from this machine falls into the view "in", the first that matches, where the zone
  // must not be. +norecurse keeps BIND from looking for an answer elsewhere.
  EXPECT_EQ(InPanel("dig @127.0.0.1 +norecurse +short x.view.test").text, "");
  EXPECT_TRUE(Refused("feature.edit sok=ok elid=dns packagegroup_dns=pdns", "the view out"));
  Must("domain.delete elid=view.test");
  EXPECT_TRUE(Unknown("view.test"));
}

}  // namespace
