/*
 * Runs the shared table cases on Postfix, and adds those that depend on its queue, its maps and
 * its settings. They make domains and boxes through the panel, change files or programs behind its
 * back where needed, and then look at inboxes, the queue or the files themselves. Mail travels in
 * the background, so most checks wait for a result. Several cases empty the whole queue at their
 * end, so that no letter of theirs reaches the next one.
 */
#include <email/sendmaillike/tests/table_cases.h>

const mailkit::Server mailkit::server = mailkit::Postfix;

namespace mailkit {

TEST_F(MailTest, MailForABoxThatDovecotDoesNotKnowYetIsKept) {
  AddDomain("fresh.example");
  AddBox("ann@fresh.example");
  ASSERT_TRUE(Soon(LogsIn("ann@fresh.example")));
  // The copy in /tmp is what brings the box back later. Only Dovecot loses the box here; the
  // panel's rows and Postfix's maps still have it.
  Sh("cd /etc/dovecot; cp -p dovecot.passwd /tmp; sed -i /^ann@fresh/d dovecot.passwd");
  ASSERT_TRUE(Soon(LockedOut("ann@fresh.example")));
  ASSERT_TRUE(Sent("ann@fresh.example", "welcome"));
  // The letter has to be deferred, not returned, for the same letter must arrive once the line is
  // back.
  EXPECT_TRUE(Soon("mailq", "User doesn't exist"));
  // Writing into the file, rather than moving the copy over it, keeps the file's owner and mode.
  Sh("cat /tmp/dovecot.passwd >/etc/dovecot/dovecot.passwd");
  EXPECT_TRUE(Holds("ann@fresh.example", "Subject: welcome"));
}

TEST_F(MailTest, DeliveriesThatAnOwnerHoldsUpLeaveTheOthersPlaces) {
  AddDomain("free.example");
  AddBox("ann@free.example");
  HoldUpMail("bob", "held.example", 6);
  const auto sent = std::time(nullptr);
  EXPECT_TRUE(Arrives("ann@free.example", "ann@free.example", "free"));
  // Bob's six deliveries are still being held up, so a letter that had to wait for their places
  // would take longer than this.
  EXPECT_LT(std::time(nullptr) - sent, 25);
  // Bob may not flush the queue himself, which would start all the waiting deliveries again.
  EXPECT_NE(InPanel("runuser -u bob -- postqueue -f").code, 0);
  Sh("postsuper -d ALL");
}

TEST_F(MailTest, DeliveriesThatCrashHoldUpNoBoxOfTheSameName) {
  AddDomain("calm.example");
  AddDomain("crash.example", "", "bob");
  // Both boxes are called "info", and only their domains differ: a delay kept by the part before
  // the @ would hit the calm one too.
  for (const char* box : {"info@calm.example", "info@crash.example"}) AddBox(box);
  ASSERT_TRUE(Settled());
  WriteCrashingRule("bob", "~bob/email/crash.example/info/.dovecot.sieve");
  Sh("for letter in 1 2 3 4 5 6; do echo | sendmail info@crash.example; done");
  // The clock starts only after all six deliveries have failed, or the calm letter might slip
  // through before the crashes have any effect.
  ASSERT_TRUE(Soon("mailq | grep -c 'lost connection'", "6"));
  const auto sent = std::time(nullptr);
  EXPECT_TRUE(Arrives("info@calm.example", "info@calm.example", "calm"));
  EXPECT_LT(std::time(nullptr) - sent, 5);
  Sh("postsuper -d ALL");
}

// The box's owner can take it over, for it runs as he does.
TEST_F(MailTest, AProgramThatARuleStartsIsKeptOutOfOthersHomesAndMail) {
  AddDomain("starts.example");
  AddBox("box@starts.example");
  Must(
      "addsorter name=on what_1=subject text_1=on deed_1=redirect address_1=postmaster@starts.example "
      "plid=box@starts.example");
  Sh(R"(mkdir -m 1777 /srv/groups && cd /usr/sbin && mv sendmail own-sendmail && chmod 755 own-sendmail
printf '#!/bin/sh\n(id -Gn; ls -l /proc/$$/fd) >/srv/groups/$$\nexec /usr/sbin/own-sendmail "$@"\n' >sendmail
chmod 755 sendmail)");
  EXPECT_TRUE(Sent("box@starts.example", "on"));
  // Waiting for a group that must be there proves that the program has run and written its list.
  // Without that, the check for what must be absent would also pass on an empty folder.
  EXPECT_TRUE(Soon("cat /srv/groups/*", "axosecure"));
  // All mail arrives by one of Dovecot's sockets, and by the group he would have it read others' boxes.
  EXPECT_THAT(Sh("cat /srv/groups/*"), Not(AnyOf(HasSubstr("socket:"), HasSubstr("panvera-boxes"))));
  Sh("mv /usr/sbin/own-sendmail /usr/sbin/sendmail");
}

TEST_F(MailTest, LongWaysEndWhereTheFormsSay) {
  const std::pair<std::string, std::string> domains[] = {{"first", "redir_domain redirval=second.example"},
                                                         {"second", "redir_domain redirval=last.example"},
                                                         {"last", "error"},
                                                         {"shut", "redir_email redirval=shut@last.example"},
                                                         {"left", "redir_email redirval=all@left.example"}};
  for (const auto& [domain, action] : domains) AddDomain(domain + ".example", "defaction=" + action);
  std::string aliases, forwards;
  for (int i = 0; i < 120; ++i) {  // more than are followed at once
    // Each m0 to m119 is an alias of ann, and list forwards to all of them. Each name gets a space
    // before it, so substr(1) drops the first one.
    aliases += " m" + std::to_string(i);
    forwards += " m" + std::to_string(i) + "@last.example";
  }
  AddBox("ann@last.example", "'aliases=" + aliases.substr(1) + "'");
  AddBox("list@last.example", "'forward=" + forwards.substr(1) + "'");
  for (const char* box : {"shut@last.example", "all@left.example"}) AddBox(box);
  EXPECT_TRUE(Arrives("x@left.example", "all@left.example", "unknown"));
  Must("email.suspend elid=shut@last.example");
  Must("email.delete elid=all@left.example");
  for (const char* unknown : {"x@first.example", "x@second.example", "x@shut.example", "x@left.example"})
    EXPECT_TRUE(Soon(Unknown(unknown))) << unknown;
  ASSERT_TRUE(Settled());
  // Both go through two redirected domains. m7 then ends at ann as an alias, while list reaches
  // her only through its 120 forwards.
  for (const char* way : {"m7@first.example", "list@first.example"}) {
    ASSERT_TRUE(Sent(way, way));
    EXPECT_TRUE(Holds("ann@last.example", std::string("Subject: ") + way));
  }
  // It was made without "dontsave", so it keeps a copy beside the forwards.
  EXPECT_TRUE(Holds("list@last.example", "Subject: list@first"));

  // Whoever has left is often still among those who get what comes to a company's address.
  AddBox("info@last.example", "'forward=ann@last.example shut@last.example gone@last.example' dontsave=on");
  ASSERT_TRUE(Settled());
  // With list as the sender, a letter returned for the suspended or the missing recipient would
  // land in its inbox.
  ASSERT_TRUE(Sent("info@last.example", "asked", "--from list@last.example"));
  EXPECT_TRUE(Holds("ann@last.example", "Subject: asked"));
  // The "!" negates the whole pipeline, so this waits until nothing for the domain is queued. Only
  // then does the lack of a returned letter mean anything.
  EXPECT_TRUE(Soon("! mailq | grep @last.example"));
  EXPECT_THAT(Sh(Inbox("list@last.example")), Not(HasSubstr("Undelivered")));

  // A team in which each forwards to all others.
  std::string team;
  for (int i = 0; i < 12; ++i) team += " t" + std::to_string(i) + "@last.example";
  for (int i = 0; i < 12; ++i) {
    const std::string one = " t" + std::to_string(i) + "@last.example";
    std::string others = team;
    AddBox(one.substr(1), "'forward=" + others.erase(others.find(one), one.size()) + "'");
  }
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent("t0@last.example", "team"));
  EXPECT_TRUE(Holds("t11@last.example", "Subject: team"));
  EXPECT_TRUE(Soon("! mailq | grep @last.example"));
  // Eleven others forward to this box, and it still gets one copy.
  EXPECT_EQ(Sh(Inbox("t11@last.example") + " | grep -c team"), "1\n");

  // Programs of this server are not asked for each recipient.
  Sh("echo | sendmail -f ann@last.example no@first.example nobody@last.example");
  for (const char* unknown : {"<no@first.example>: ", "<nobody@last.example>: "})
    EXPECT_TRUE(Holds("ann@last.example", unknown));
}

TEST_F(MailTest, ForwardsAndAnAdministratorsSettingsOutliveAnUpdate) {
  AddDomain("update.example");
  for (const char* box : {"ann@update.example", "bob@update.example"}) AddBox(box);
  Must("email.edit sok=ok elid=ann@update.example forward=bob@update.example");
  ASSERT_TRUE(Settled());
  // It had the forwards to boxes of this server in entries of their own.
  Sh(R"(postconf -e 'virtual_alias_maps = $panvera_users, $panvera_colleagues' enable_original_recipient=no \
      'panvera_colleagues = pipemap:{regexp:{{/^([^@]+)@$panvera_host$$/ $$1+}},hash:/etc/mail/aliases}'
    printf '%s\n' 'ann+update.example: "/dev/null"' 'ann+update.example+: ann+update.example, bob@update.example' |
      postalias -ir /etc/mail/aliases
    postconf -e myhostname=mx.update.example message_size_limit=99999999
    printf '%s\n' '# own' smtp_mx_session_limit= '  7' >/etc/postfix/local.cf
    touch /etc/postfix/login && postmap /etc/postfix/login
    postconf -e smtp_sasl_password_maps=hash:/etc/postfix/login
    postfix reload)");
  // "earlier" is sent with the old settings, "present" after the first update. The second update
  // then runs on a server that is already up to date.
  for (const char* subject : {"earlier", "present"}) {
    ASSERT_TRUE(Sent("ann@update.example", subject));
    for (const char* box : {"ann@update.example", "bob@update.example"})
      EXPECT_TRUE(Holds(box, std::string("Subject: ") + subject)) << box;
    Software("+postfix");
  }
  EXPECT_EQ(Sh("postconf -n | grep -e ^panvera_colleagues || true"), "");
  // The two lines are for login and the login.db that postmap made from it.
  EXPECT_EQ(Sh("postconf -X smtp_sasl_password_maps; stat -c %a /etc/postfix/login*"), "600\n600\n") << "passwords";
  // The 7 stood on an indented line of local.cf, which continues the one before. The values are
  // printed first, and then the settings are put back.
  EXPECT_EQ(Sh("postconf -h myhostname message_size_limit smtp_mx_session_limit; rm /etc/postfix/local.cf; "
               "postconf -e 'myhostname = $panvera_host' smtp_mx_session_limit=1"),
            "mx.update.example\n99999999\n7\n");
}

TEST_F(MailTest, ADomainSendsFromItsOwnAddress) {
  // This has 129 characters, and 134 with "smtp_". TransportName therefore keeps the first 58 and
  // adds 32 of the hash, which makes 90.
  const std::string longest = std::string(60, 'a') + "." + std::string(60, 'b') + ".example";
  Sh(R"(ip addr add 198.51.100.7/24 dev eth0
    printf 'smtp_slow\tunix - - n - - smtp\n  -o smtp_connect_timeout=9\n' >>/etc/postfix/master.cf
    postconf -e 'relayhost = [198.51.100.2]:2525')");
  // The snapshot includes the service written by hand above, so the comparisons also show that it
  // is left as it was.
  const std::string files = "cd /etc/postfix; cat master.cf domainips", before = Sh(files);
  AddDomain("main.example");
  EXPECT_EQ(Sh(files), before) << "the main address needs no transport";
  AddDomain(longest, "ipsrc=2001:db8::1");
  AddDomain("own.example", "ipsrc=198.51.100.7");
  // A new service placed between this one and its indented line would have taken the option away
  // from it.
  EXPECT_THAT(Sh("postconf -M smtp_slow/unix"), HasSubstr("smtp_connect_timeout"));

  // The relay host is played by a listener that prints the address from which it is reached.
  Sh("postsuper -d ALL; ip netns exec outside timeout 200 python3 -c \"import socket; "
     "print(socket.create_server(('', 2525)).accept()[1][0])\" >/tmp/peer 2>&1 & true");
  ASSERT_TRUE(Soon("ip netns exec outside ss -ltn | grep 2525"));
  Sh("echo | sendmail -f ann@own.example far@elsewhere.example");
  EXPECT_TRUE(Delivered("cat /tmp/peer", "198.51.100.7"));

  Sh("postconf -X relayhost; sed -i s/=2001:db8::1/=2001:db8::9/ /etc/postfix/master.cf; touch "
     "/etc/mail/virtusertable");
  // The address was changed by hand, so the row must take it from the transport: BoundAddress
  // reads what follows the last "=".
  Must("recache.email");
  EXPECT_THAT(Must("emaildomain.edit elid=" + longest), HasSubstr("ipsrc: 2001:db8::9\n"));
  // This is the main address, so the domain loses both its transport and its sender line, as a
  // deleted one does.
  Must("emaildomain.edit sok=ok elid=own.example ipsrc=192.0.2.1");
  Must("emaildomain.delete elid=" + longest);
  EXPECT_EQ(Sh(files), before);
}

TEST_F(MailTest, ANameThatTheHostHasGivenUpCanBeAMailDomain) {
  EXPECT_TRUE(Fails("emaildomain.edit sok=ok name=server.example owner=ann", "server.example"));
  Sh("hostname renamed.example; echo renamed.example >>/etc/mail/local-host-names");  // as Debian's Sendmail leaves it
  AddDomain("server.example");
  AddBox("ann@server.example");
  EXPECT_TRUE(Arrives("ann@server.example", "ann@server.example", "renamed"));
  // Stopping after RCPT asks only whether the address is accepted; no letter is sent.
  EXPECT_TRUE(Sent("root@renamed.example", "own", "--quit-after RCPT"));
  // Administrators also call the server like a domain that is here.
  Sh("hostname server.example");
  AddDomain("further.example");
  EXPECT_TRUE(Arrives("ann@server.example", "ann@server.example", "alike"));
  // Or like a site whose mail is at a provider.
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far +
     "smtp; hostname far.example");
  AddDomain("third.example");
  Sh("printf 'Subject: site\n\n' | sendmail info@far.example");
  EXPECT_TRUE(Delivered("cat /tmp/far.site"));
  EXPECT_TRUE(Soon(Unknown("info@far.example")));
  Sh("systemctl stop far far-dns; hostname server.example");
  for (const char* domain : {"server", "further", "third"})
    Must(std::string("emaildomain.delete elid=") + domain + ".example");
}

}  // namespace mailkit
