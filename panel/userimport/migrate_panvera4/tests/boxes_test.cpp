// Old boxes on a server with the real panel: their customers notice nothing.
#include <email/tests/mailkit.h>

const mailkit::Server mailkit::server = {"postfix", "postfix db-util sasl2-bin mb2md", ""};

namespace {

struct MigratedMail : mailkit::MailTest {};

TEST_F(MigratedMail, IsReadAndSortedAsBefore) {
  const std::string scripts = testkit::SourceDir() + "/panel/userimport/migrate_panvera4/tests/";
  Sh("bash " + scripts + "oldpanel.sh && bash " + scripts + "oldmail.sh");
  Sh("sbin/migrate_panvera4 collect && sbin/migrate_panvera4 import");

  // Backslash, blank, quote and umlaut have to get through collecting, import and login unchanged.
  const std::string password = testkit::Quote("Pa\\ss \"wörd");
  EXPECT_TRUE(Soon(Curl("info@a.test", "'imap://198.51.100.1/INBOX;UID=1'", password), "Subject: one"));
  // In mail_test.cpp a letter from this sender is stored in a folder of its own, so this delivery
  // puts the converted rules to work on the real server.
  EXPECT_TRUE(Soon(Swaks("info@a.test", "new", "--h-From a@bank.example")));
  EXPECT_TRUE(Soon("cat /var/www/anna/data/email/a.test/info/.maildir/.*/new/*", "Subject: new"));
  EXPECT_THAT(Sh("ls -A /var/www/anna/data/email/a.test/info/.maildir"), testing::Not(testing::HasSubstr("Drafts")))
      << "new folders would stand beside its own";
  EXPECT_TRUE(Soon(LockedOut("joe@a.test", "plain")));
  EXPECT_TRUE(Soon(LogsIn("kim@a.test", "kims-secret"))) << "the old panel has its hash";

  // The panel is in use, and the same command is given again.
  Must("email.delete elid=joe@a.test");
  // Together with joe's removal this makes the panel differ from the store, which is still the one
  // collected above. The second import has to leave both changes alone: joe must not come back,
  // nor info's old password.
  Must("email.edit sok=ok elid=info@a.test passwd=new-secret");
  Sh("sbin/migrate_panvera4 import");
  EXPECT_THAT(Must("email"), testing::Not(testing::HasSubstr("joe@a.test")));
  EXPECT_TRUE(Soon(LogsIn("info@a.test", "new-secret")));
  // The letter that was brought over first is still there after the second import.
  EXPECT_TRUE(Holds("info@a.test", "Subject: one"));
}

}  // namespace
