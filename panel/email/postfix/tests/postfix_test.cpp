#include <email/tests/mail_cases.h>

namespace mailkit {

const Server server = Postfix;

// Else it would be taken, and returned to whomever a stranger names as its sender.
TEST_F(MailTest, AQuotedAddressLeadsWhereItIsTakenFor) {
  AddDomain("quoted.example");
  AddBox("ann@quoted.example");
  EXPECT_TRUE(Arrives("'\"ann+a b\"@quoted.example'", "ann@quoted.example", "quoted"));
}

// One for what sites write, as Rspamd's guide has it, would refuse to return what it dislikes.
TEST_F(MailTest, AFilterKeepsNoReturnedLetterFromItsSender) {
  AddDomain("filtered.example");
  AddBox("ann@filtered.example");
  ASSERT_TRUE(Soon(LogsIn("ann@filtered.example")));
  Sh("postconf -e 'non_smtpd_milters={inet:127.0.0.1:9,default_action=reject}' && postfix reload");
  EXPECT_TRUE(Sent("nobody@filtered.example", "lost", LoggedIn("ann@filtered.example")));
  EXPECT_TRUE(Holds("ann@filtered.example", "Subject: Undelivered"));
  Sh("postconf -X non_smtpd_milters && postfix reload");
}

// Some hundred such letters would take all places for mail that leaves.
TEST_F(MailTest, AnAnswerThatNeverEndsIsGivenUp) {
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("postconf -e smtp_data_done_timeout=3s; postfix reload; systemd-run -q --unit=far-dns " + far +
     "dns; systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":25"));
  Sh("printf 'Subject: endless\n\n' | sendmail you@far.example");
  EXPECT_TRUE(Soon("mailq", "timed out"));
  Sh("postconf -X smtp_data_done_timeout; postfix reload; postsuper -d ALL; systemctl stop far far-dns");
}

// Exim may have sent all by another server before. Its settings stay.
TEST_F(MailTest, ProblemsTellWhenNoMailGetsOut) {
  Sh("mkdir -p /etc/exim4; echo relay: >/etc/exim4/routers.conf; systemd-run -q --unit=far-dns /usr/bin/python3 " +
     testkit::SourceDir() + "/panel/email/tests/far_host.py dns; printf 'Subject: stays\n\n' | sendmail you@gmx.de");
  ASSERT_TRUE(Soon("dig +short gmx.de MX", "gmx.de"));
  ASSERT_TRUE(Soon("mailq", "you@gmx.de"));
  Must("emaildomain.way_out");
  EXPECT_THAT(Must("problems"), HasSubstr("can't leave"));
  EXPECT_THAT(InPanel("etc/features/exim/relay.sh relay.example </dev/null 2>&1").text, HasSubstr("relayhost"));
  Sh("postsuper -d ALL; systemctl stop far-dns; rm -r /etc/exim4");
}

}  // namespace mailkit
