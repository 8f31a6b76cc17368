/*
 * Runs the shared table cases against Sendmail and adds those for its own limits and commands: the
 * length of an aliases entry, letters sent while the daemon is down, and the command that rebuilds
 * the aliases.
 */
#include <email/sendmaillike/tests/table_cases.h>

const mailkit::Server mailkit::server = mailkit::Sendmail;

namespace mailkit {

TEST_F(MailTest, MoreForwardsThanAnEntryHoldsAreRefusedInWords) {
  AddDomain("many.example");
  std::string forwards;
  // These 500 addresses make more than 10000 bytes, above the 8000 that SetTargets allows.
  for (int i = 0; i < 500; ++i) forwards += "friend" + std::to_string(i) + "@far.example ";
  EXPECT_TRUE(Fails("email.edit sok=ok name=ann plid=many.example passwd=secret 'forward=" + forwards + "'",
                    "too many addresses"));
  forwards.clear();
  // A hundred addresses, a little over 2000 bytes, must pass and still work when a letter is sent.
  for (int i = 0; i < 100; ++i) forwards += " friend" + std::to_string(i) + "@many.example";
  AddBox("ann@many.example");
  AddBox("list@many.example", "'forward=" + forwards + "'");
  ASSERT_TRUE(Settled());
  EXPECT_TRUE(Sent("list@many.example", "many", "--from ann@many.example"));
}

TEST_F(MailTest, WhatScriptsSendWhileSendmailIsDownArrivesAlsoAfterAnUpgrade) {
  AddDomain("later.example");
  AddBox("ann@later.example");
  ASSERT_TRUE(Settled());
  Sh("DEBIAN_FRONTEND=noninteractive dpkg-reconfigure sendmail-bin; service sendmail stop; "
     "printf 'Subject: later\n\nText\n' | sendmail ann@later.example; service sendmail start");
  EXPECT_TRUE(Soon(Inbox("ann@later.example"), "Subject: later"));
}

TEST_F(MailTest, AnAdministratorMayHaveHisOwnCommandForAliasesOrNone) {
  AddDomain("own.example");
  const std::string settings = "etc/panvera.conf.d/panvera-pkg-sendmail.conf";
  Sh("cp " + settings + " /tmp/settings");
  for (const std::string command : {"", "path sendmail-newaliases echo told >/tmp/told"}) {
    Sh("sed -i '/sendmail-newaliases/d' " + settings + "; echo '" + command + "' >>" + settings);
    Restart();
    AddBox((command.empty() ? "none" : "one") + std::string("@own.example"));
  }
  // Only the second round has a command, and it leaves one line. The same call puts the old
  // settings back, which the restart then loads.
  EXPECT_EQ(Sh("cat /tmp/told; cp /tmp/settings " + settings), "told\n");
  Restart();
}

}  // namespace mailkit
