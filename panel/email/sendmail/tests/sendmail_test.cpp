#include <email/tests/mail_cases.h>

const mailkit::Server mailkit::server = mailkit::Sendmail;

namespace mailkit {

TEST_F(MailTest, ALetterWhoseDeliveryCrashesWaits) {
  AddDomain("crash.example");
  const std::string box = "box@crash.example", rule = "~ann/email/crash.example/box/.dovecot.sieve";
  AddBox(box);
  ASSERT_TRUE(Arrives(box, box, "before"));
  // To read so many brackets takes more than the whole stack.
  Sh("(echo 'require \"regex\"; if header :regex \"subject\" \"'; head -c 100000 /dev/zero | tr '\\0' '('; "
     "echo '\" { stop; }') >" +
     rule + "; chown ann: " + rule);
  ASSERT_TRUE(Sent(box, "kept"));
  EXPECT_TRUE(Soon("mailq | grep crash.example"));
  Sh("rm " + rule);
  EXPECT_TRUE(Holds(box, "Subject: kept"));
}

}  // namespace mailkit
