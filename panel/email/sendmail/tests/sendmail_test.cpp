/*
 * Runs the shared mail cases against Sendmail and adds some of its own. They cover letters that
 * must wait in the queue, copies for boxes that are closed, old TLS and relaying.
 */
#include <email/tests/mail_cases.h>

const mailkit::Server mailkit::server = mailkit::Sendmail;

namespace mailkit {

TEST_F(MailTest, ALetterWhoseDeliveryCrashesWaits) {
  AddDomain("crash.example");
  const std::string box = "box@crash.example", rule = "~ann/email/crash.example/box/.dovecot.sieve";
  AddBox(box);
  // Shows that delivery works before the rule is broken, so that the waiting below can only come
  // from the crash.
  ASSERT_TRUE(Arrives(box, box, "before"));
  WriteCrashingRule("ann", rule);
  ASSERT_TRUE(Sent(box, "kept"));
  EXPECT_TRUE(Soon("mailq | grep crash.example"));
  Sh("rm " + rule);
  EXPECT_TRUE(Holds(box, "Subject: kept"));
}

TEST_F(MailTest, WhoWritesToSeveralHearsOfNoneWhoHasLeft) {
  AddDomain("team.example");
  for (const char* box : {"ann", "shut", "sender"}) AddBox(std::string(box) + "@team.example");
  AddBox("info@team.example", "'forward=ann@team.example shut@team.example gone@team.example' dontsave=on");
  Must("email.suspend elid=shut@team.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent("info@team.example", "asked", "--from sender@team.example"));
  EXPECT_TRUE(Holds("ann@team.example", "Subject: asked"));
  // The sender's inbox must stay empty: a suspended and a missing target among the forwards may
  // not cause a bounce. The pause gives one time to arrive.
  EXPECT_EQ(Sh("sleep 1; " + Inbox("sender@team.example")), "");
}

TEST_F(MailTest, ServersWithOldOrBrokenTlsSendAndGetMail) {
  EXPECT_TRUE(Soon("ip netns exec outside timeout 20 openssl s_client -connect 198.51.100.1:25 -starttls smtp -tls1 "
                   "-cipher ALL:@SECLEVEL=0 </dev/null"));
  Sh("systemd-run -q ip netns exec outside /usr/bin/python3 " + testkit::SourceDir() +
     "/panel/email/tests/far_host.py smtp old && echo 'Subject: plain' | sendmail 'x@[198.51.100.2]'");
  EXPECT_TRUE(Delivered("cat /tmp/far.plain"));
}

// Sendmail's test mode is told that the client's address resolves to a name equal to a local mail
// domain. That alone must not let it send to strangers.
TEST_F(MailTest, NoHostRelaysBecauseItsAddressIsNamedAfterAMailDomain) {
  AddDomain("moved.example");
  EXPECT_TRUE(
      Soon("printf '%s\\n' '.D{client_addr}198.51.100.2' '.D{client_name}moved.example' '.D{client_resolve}OK' "
           "'check_rcpt far@elsewhere.example' | sendmail -bt",
           "Relaying denied"));
}

}  // namespace mailkit
