// With the cases in which the mail server plays no part.
#include <email/tests/filter_cases.h>

// The qualified name makes this the definition of a variable that a header has already declared in
// mailkit.
const mailkit::Server mailkit::server = WithFilters("exim +postgrey");

namespace mailkit {

// A shell command, not a list of paths. Its output serves as a snapshot that the tests compare as
// a whole, so a changed order or a stray blank line counts as a difference too. Of the keys it
// shows the names and not the contents.
const std::string Files =
    "cat /etc/spamassassin/local.cf /etc/postgrey/whitelist_* /etc/clamav/unchecked-*; "
    "ls -A /etc/opendkim/keys";

// One snapshot from the start is compared twice: after requests that must be refused, and after a
// customer with domains, a box and a key has come and gone.
TEST_F(FilterTest, WhatFailsOrGoesLeavesNoLineAndNoKey) {
  const std::string before = Sh(Files);
  // A selector with shell separators, one with an empty label between its dots, one that climbs
  // out of the directory and one that looks like an option.
  for (const std::string selector : {"'x;touch /tmp/ran;y'", "a..example", "../up", "-x"})
    EXPECT_TRUE(Fails("emaildomain.edit sok=ok owner=ann name=bad.example dkim=on dkim_selector=" + selector, "mail2"));
  EXPECT_NE(Call("emaildomain.edit sok=ok owner=ann name=bad.example dkim=on 'dkim_keylen=1;id'").code, 0);
  EXPECT_NE(Call("spamassassin sok=ok required_score=0").code, 0);
  EXPECT_EQ(Sh(Files), before);

  AddUser("eve", "limit_emaildomains= limit_emails=");
  AddDomain("whole.example", "dkim=on", "eve");
  AddDomain("single.example", "spamassassin=on greylist=on", "eve");
  // The domain filters and the box asks for no filter, so the box gets lines of its own, one for
  // its address and one for its alias.
  AddBox("eve@single.example", "aliases=dropped");
  // The request names no filter, so the box must stay exempt while its lines follow the change of
  // alias.
  Must("email.edit sok=ok elid=eve@single.example aliases=added");
  EXPECT_THAT(Sh(Files), Not(HasSubstr("dropped@")));
  EXPECT_THAT(Sh(Files), HasSubstr("whitelist_to\teve@single.example\nwhitelist_to\tadded@single.example\n"));
  // The user alone is named here, so the lines and the key of both domains have to be found
  // through their owner.
  Must("user.delete elid=eve");
  EXPECT_EQ(Sh(Files), before);
}

// Most people choose the programs first, and then make their customers.
TEST_F(FilterTest, ANewCustomersMailIsFilteredAndSigned) {
  // User and domain come from one request that names no filter, yet the loop below expects the
  // four to be on.
  Must("user.add sok=ok name=new passwd=new-secret confirm=new-secret limit_emaildomains= limit_emails= emaildomain=on "
       "emaildomain_name=new.example");
  // The empty form is that for a new domain, the other one shows the domain just saved.
  for (const std::string form : {"", " elid=new.example"})
    for (const char* option : {"spamassassin", "greylist", "avcheck", "dkim"})
      EXPECT_THAT(Must("emaildomain.edit" + form), HasSubstr("\n" + std::string(option) + ": on"));
  // Whoever unticks them, and then chooses the owner, finds them so.
  EXPECT_THAT(Must("emaildomain.edit sv_field=owner owner=new"), Not(HasSubstr(": on")));
  Must("user.delete elid=new");
}

TEST_F(FilterTest, TheFilesAreTheMaster) {
  AddDomain("hand.example", "spamassassin=on greylist=on avcheck=on");
  AddBox("ann@hand.example", "spamassassin=on greylist=on");
  EXPECT_THAT(Must("email.edit plid=hand.example"), HasSubstr("\nspamassassin: on"));
  // SpamAssassin and ClamAV now exempt the whole domain, Postgrey just the one box. The
  // SpamAssassin line also holds a foreign address and a remark, which have to outlive later
  // changes.
  Sh("echo 'whitelist_to mine@other.example *@hand.example # why' >>/etc/spamassassin/local.cf; "
     "echo ann@hand.example >>/etc/postgrey/whitelist_recipients; echo hand.example >>/etc/clamav/unchecked-domains");
  // Taken after the edit by hand, while the stored options still say "on". If the two requests
  // below trusted those, they would undo the edit.
  const std::string by_hand = Sh(Files);
  Must("emaildomain.edit sok=ok elid=hand.example defaction=ignore");
  Must("email.edit sok=ok elid=ann@hand.example note=x");
  EXPECT_EQ(Sh(Files), by_hand) << "a request that names no filter changes none";
  EXPECT_THAT(Must("emaildomain.edit elid=hand.example"),
              testing::AllOf(HasSubstr("greylist: on"), Not(testing::ContainsRegex("(avcheck|spamassassin): on"))));
  EXPECT_THAT(Must("email.edit elid=ann@hand.example"), Not(HasSubstr("greylist: on")));

  // Takes the domain's pattern out of the shared line and leaves the rest of that line in place.
  Must("emaildomain.edit sok=ok elid=hand.example spamassassin=on");
  EXPECT_EQ(Sh("tail -n 1 /etc/spamassassin/local.cf"), "whitelist_to mine@other.example # why\n");
  // The list of boxes is asked for, not a form, so it is the start of the panel that has to notice
  // the removed line.
  Sh("sed -i /hand.example/d /etc/postgrey/whitelist_recipients");
  Restart();
  EXPECT_THAT(Must("-o xml email elid=hand.example"), HasSubstr("<greylist>on<"));
}

TEST_F(FilterTest, NoSpamPassesByNamingSomebodyWhoseFilterIsOffNorGetsAnAnswer) {
  AddDomain("shut.example", "spamassassin=on");
  AddBox("ann@shut.example", "spamassassin=on");
  Must("email.responder sok=ok elid=ann@shut.example arenable=on");
  AddDomain("open.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon("spamc -d 127.0.0.1 -K"));
  // The Cc header names an address in a domain that doesn't filter. SpamAssassin's whitelist_to
  // looks at such headers, so a match there would let the spam through to ann.
  EXPECT_TRUE(Sent("ann@shut.example", "offer", Spam + std::string(" --h-Cc x@open.example --from me@far.example")));
  EXPECT_TRUE(Holds("ann@shut.example", "X-Spam-Flag: YES"));
  EXPECT_TRUE(Sent("ann@shut.example", "question"));
  // The record of an answer is a file named after the SHA-256 of the sender, hashed without a
  // newline. If there is none, the pattern matches nothing and ls fails.
  const auto answered = [](const std::string& sender) {
    return "ls /var/lib/panvera-responder/answered/*/$(printf %s " + sender + " | sha256sum | cut -d' ' -f1)";
  };
  // Waiting for the answer to the later, harmless message shows that the responder has been at
  // work. Without that, the missing answer to the spam would prove nothing.
  EXPECT_TRUE(Delivered(answered(Stranger)));
  EXPECT_NE(InPanel(answered("me@far.example")).code, 0);

  // With a database's password in it, the file is for SpamAssassin alone.
  Sh("chmod o-r /etc/spamassassin/local.cf");
  EXPECT_TRUE(Sent("ann@shut.example", "late"));
  EXPECT_TRUE(Holds("ann@shut.example", "Subject: late"));
  Sh("chmod o+r /etc/spamassassin/local.cf");
}

TEST_F(FilterTest, AKeyFromElsewhereIsTakenAsItIs) {
  AddDomain("found.example");
  // opendkim-genkey names its files after the selector. Once they are renamed after the domain,
  // the selector can be learnt just from the text of the .txt file.
  Sh("cd /etc/opendkim/keys && opendkim-genkey -b 1536 -s 2026.Old_1 -d found.example && "
     "mv 2026.Old_1.private found.example.private && mv 2026.Old_1.txt found.example.txt");
  Must("recache.email.dkim");
  // Kept to show that saving the form without any DKIM field makes no new key.
  const std::string key = Sh("cat /etc/opendkim/keys/found.example.private");
  Must("emaildomain.edit sok=ok elid=found.example");
  for (const char* value : {"dkim: on\n", "dkim_selector: 2026.Old_1\n", "dkim_keylen: 1536\n"})
    EXPECT_THAT(Must("emaildomain.edit elid=found.example"), HasSubstr(value));
  EXPECT_EQ(Sh("cat /etc/opendkim/keys/found.example.private"), key);
}

TEST_F(FilterTest, ADomainWhoseAddressTheServerHasLostSendsFromAnother) {
  // Sends the message at once and returns the command that looks up which address it came from.
  const auto peer = [](const std::string& subject) {
    // One long line, as sites write it.
    Sh("printf 'Subject: " + subject + "\\n\\n%2000s\\n' x | sendmail -f ann@gone.example you@far.example");
    return "grep X-Peer /tmp/far." + subject;
  };
  Sh("ip addr add 198.51.100.7/24 dev eth0");
  AddDomain("gone.example", "ipsrc=198.51.100.7");
  EXPECT_TRUE(Delivered(peer("bound"), "198.51.100.7"));
  Sh("ip addr del 198.51.100.7/24 dev eth0");
  EXPECT_TRUE(Delivered(peer("free"), "198.51.100.1"));
  // Saved while the address is missing: the domain must keep its choice, and the form must still
  // offer it.
  Must("emaildomain.edit sok=ok elid=gone.example");
  EXPECT_THAT(Must("-o xml emaildomain.edit elid=gone.example"),
              testing::AllOf(HasSubstr("<ipsrc>198.51.100.7<"), HasSubstr("<val>198.51.100.7<")))
      << "it may only be late";
  Restart();
  EXPECT_THAT(Must("problems"), HasSubstr("reach them: gone.example"));
  Must("problems.solve 'elid=emaildomain.lostaddresses sites'");
  EXPECT_THAT(Must("emaildomain.edit elid=gone.example"), Not(HasSubstr("ipsrc: 198.51.100.7")));
  EXPECT_EQ(InPanel("grep gone.example /etc/exim4/domainips").text, "");
}

// There is no daemon to try it with.
TEST_F(FilterTest, MilterGreylistGetsItsRulesBeforeThoseThatGreylist) {
  // The first matching racl decides in milter-greylist, so new whitelist rules have to stand
  // between these two parts. Both parts must come through unchanged, with the list that spans
  // lines and the remark.
  const std::string head =
      "list \"near\" addr { \\\n 10.0.0.0/8 \\\n}\nracl whitelist from boss@milter.example # mine\n";
  const std::string tail = "racl greylist list \"slow\" delay 1h\nracl greylist default\n";
  // The package's own description is put aside in /tmp and comes back at the end, for the tests
  // that follow.
  Sh("printf %s '" + head + tail +
     "' >/etc/greylist.conf; cp etc/panvera.conf.d/panvera-pkg-postgrey.conf /tmp; "
     "printf 'Greylisting milter-greylist\\npath greylist-conf /etc/greylist.conf\\n' "
     ">etc/panvera.conf.d/panvera-pkg-postgrey.conf");
  Restart();
  AddDomain("milter.example");
  Must("greylist.edit sok=ok name=192.0.2.7");
  EXPECT_EQ(Sh("cat /etc/greylist.conf"),
            head + "racl whitelist rcpt /.*@milter.example/ \nracl whitelist addr 192.0.2.7 \n" + tail);
  EXPECT_THAT(Must("greylist"), testing::AllOf(HasSubstr("boss@milter.example"), Not(HasSubstr(".*@"))));
  Must("greylist.delete elid=192.0.2.7");
  Must("emaildomain.delete elid=milter.example");
  EXPECT_EQ(Sh("cat /etc/greylist.conf"), head + tail);
  Sh("cp /tmp/panvera-pkg-postgrey.conf etc/panvera.conf.d");
  Restart();
}

}  // namespace mailkit
