#include "mailkit.h"

const mailkit::Server mailkit::server = mailkit::Postfix;

namespace mailkit {

// The two write the same files, each in its own way.
TEST_F(MailTest, DomainsAndBoxesMoveFromPostfixToSendmailAndBack) {
  AddDomain("moved.example");
  AddBox("ann@moved.example");
  AddBox("away@moved.example", "aliases=info forward=ann@moved.example dontsave=on");
  AddBox("one@moved.example");
  AddBox("a+b@moved.example");
  AddBox("both@moved.example", "forward=one@moved.example");
  Must("user.edit sok=ok name=administrator passwd=Secret-word1");
  std::string far;  // more than Sendmail has room for
  for (int i = 0; i < 300; ++i) far += "somebody-" + std::to_string(i) + "@elsewhere.example,";
  AddBox("many@moved.example", "dontsave=on forward=" + far + "last@elsewhere.example");
  Sh("systemd-run -q ip netns exec outside /usr/bin/python3 " + testkit::SourceDir() +
     "/panel/email/tests/far_host.py smtp");
  for (const std::string next : {"sendmail", "postfix"}) {
    // A host that wants it to come again later, as with greylisting.
    Sh("rm -f /tmp/far.again; printf 'Subject: again\n\nText\n' | "
       "runuser -u ann -- sendmail -f ann@moved.example tried-" + next +
       "@[198.51.100.2]");
    ASSERT_TRUE(Soon("test -e /tmp/far.again"));
    const std::string waiting = next + "@elsewhere.example";
    Sh("printf 'Subject: waits\n\nText\n' | sendmail -f ann@moved.example " + waiting);
    ASSERT_TRUE(Soon("mailq", waiting));
    const std::string spammer = "spams-by-" + next + "@moved.example";
    AddBox(spammer);
    ASSERT_TRUE(Sent("'spam@[198.51.100.2]'", "again", LoggedIn(spammer)));
    Must("email.suspend elid=" + spammer);
    const std::string site = "site" + next.substr(0, 1);
    AddUser(site, "");
    Sh("echo | runuser -u " + site + " -- sendmail -f spams-by-site@moved.example spam@elsewhere.example");
    ASSERT_TRUE(Soon("mailq", "spams-by-site"));
    Must((next == "postfix" ? "user.delete elid=" : "user.suspend elid=") + site);
    ASSERT_TRUE(Sent("friend-of-" + next + "@elsewhere.example", "free", LoggedIn("A+b@moved.example")));
    const std::string box = "cd ~ann/email/moved.example/ann; ", before = next == "postfix" ? "sendmail" : "postfix";
    Sh(box + "mv .maildir kept; touch .maildir; printf 'Subject: held-" + next +
       "\n\nText\n' | sendmail -f bob@outside.example ann@moved.example");
    EXPECT_TRUE(Soon(". etc/features/mail.sh; " + before + "_queue", "<bob@outside.example>\tann@moved.example"));
    const std::string once = "Subject: once-" + next;
    Sh("systemctl stop dovecot; printf '" + once + "\n\nText\n' | sendmail -f bob@outside.example both@moved.example");
    EXPECT_TRUE(Soon(". etc/features/mail.sh; " + before + "_queue", "one@moved.example"));
    // As on a server that has begun with Sendmail, which makes its own; and somebody has restarted Postfix by hand.
    if (next == "sendmail")
      Sh("rm -f /etc/aliases /etc/aliases.db; postfix stop && postfix start");
    else
      Sh("sed -Ei '/^(admin.*|root):/d' /etc/aliases; useradd admin; "
         "printf 'root: admin@localhost\nstaff: administrator@elsewhere.example\n' >>/etc/aliases");
    Sh("chgrp games /etc/dovecot/dovecot.passwd");  // Dovecot was purged, and its group has another number now
    Software("+" + next + (next == "postfix" ? " -sendmail" : " -postfix"));
    if (next == "postfix") Sh("apt-get -y purge sendmail-base");  // somebody tidies up
    Must("email.movein");
    Sh(box + "rm .maildir; mv kept .maildir");
    EXPECT_TRUE(Holds("ann@moved.example", "Subject: held-" + next));
    for (const char* box : {"both@moved.example", "one@moved.example"}) {
      EXPECT_TRUE(Holds(box, once));
      EXPECT_EQ(Sh(Inbox(box) + " | grep -c '^" + once + "'"), "1\n") << box;
    }
    EXPECT_TRUE(Arrives("info@moved.example", "ann@moved.example", next));
    EXPECT_TRUE(Soon(Unknown("nobody@moved.example"))) << next;
    for (const std::string& to : {waiting, "friend-of-" + waiting, "tried-" + next})
      EXPECT_TRUE(Soon("mailq", to)) << "what waited in the other's queue";
    EXPECT_EQ(Sh("mailq | grep spams-by | grep -v '^[0-9A-Z]*!'; true"), "") << "what Postfix held it holds again";
    // It proves to a certificate authority whose the server's name is.
    const std::string proof = "proof-" + next;
    Sh("printf 'Subject: " + proof + "\n\nText\n' | sendmail administrator@server.example");
    EXPECT_TRUE(Soon("grep -rl " + proof + " /var/mail", next == "postfix" ? "/var/mail/admin\n" : "/var/mail/"))
        << "root's";
    EXPECT_EQ(Sh("grep -s " + proof + " /var/mail/administrator; true"), "");

    if (next == "sendmail")
      EXPECT_TRUE(Arrives("many@moved.example", "many@moved.example", "kept"));
    else
      EXPECT_NE(LinesWith("last@elsewhere.example"), "");

    // Who has got it doesn't get it again because another one doesn't take it. The mark is that of a Postfix that has
    // failed, and was taken back.
    Sh("touch /etc/postfix/moving; mkdir -p var/mailqueue; cd var/mailqueue; printf 'Subject: both-" + next +
       "\n\nText\n' >a; printf '%s\n' '<away@moved.example>' nobody@moved.example info@moved.example >a.envelope");
    ASSERT_TRUE(Soon("sbin/mailqueue.sh && test ! -e var/mailqueue"));
    EXPECT_TRUE(Holds("ann@moved.example", "Subject: both-" + next));
  }
}

// They come with the files of a lost server.
TEST_F(MailTest, DovecotStartsBesideAnotherMailServersSockets) {
  Sh("cp etc/features/exim/dovecot.conf /etc/dovecot/conf.d/99-panvera-exim.conf");
  Sh("PACKAGES_ON='dovecot postfix' etc/features/panvera-pkg-dovecot.sh on");
}

}  // namespace mailkit
