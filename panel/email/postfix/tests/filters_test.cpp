/*
 * Runs the shared filter cases on Postfix with Postgrey, and adds two of its own. One kills the
 * panel while it makes a new DKIM key; the other requeues a site's signed letter after its owner
 * was suspended.
 */
#include <email/tests/filter_cases.h>

const mailkit::Server mailkit::server = WithFilters("postfix +postgrey");

namespace mailkit {

TEST_F(FilterTest, AKillWhileAKeyIsReplacedLeavesTheOldOneAtWork) {
  AddDomain("killed.example");
  AddBox("ann@killed.example");
  const std::string record = Sign("killed.example", "");
  Sh(R"(g=$(command -v opendkim-genkey); mv $g /tmp/genkey; printf '#!/bin/sh\ntouch begun; sleep 20\n' >$g; chmod +x $g
    sbin/axoctl -m panvera emaildomain.edit sok=ok elid=killed.example dkim_selector=next >/dev/null 2>&1 &
    timeout 60 sh -c 'until [ -e /etc/opendkim/keys/.new.*/begun ]; do sleep 0.1; done'
    kill -9 $!; mv /tmp/genkey $g; )" +
     CrashPanel);
  EXPECT_THAT(Must("emaildomain.edit elid=killed.example"), HasSubstr("dkim_selector: dkim\n"));
  // Hidden names are listed too, so a leftover .new folder would fail this.
  EXPECT_EQ(Sh("ls -A /etc/opendkim/keys"), "killed.example.private\nkilled.example.txt\n");
  ASSERT_TRUE(Sent("you@far.example", "killed", LoggedIn("ann@killed.example")));
  EXPECT_TRUE(Delivered(Far("verify killed dkim._domainkey.killed.example " + record)));
}

TEST_F(FilterTest, ASitesSignedLetterStaysWhileItsOwnerIsSuspended) {
  AddDomain("again.example");
  Sign("again.example", "");
  ASSERT_TRUE(Settled());
  Sh("printf 'From: a@again.example\nSubject: again\n\n' | runuser -u ann -- sendmail "
     "you@far.example");
  ASSERT_TRUE(Soon("postqueue -p", "you@far.example"));
  Must("user.suspend elid=ann");
  // The mark "!" stands for a letter on hold.
  EXPECT_TRUE(Soon("postqueue -p", "! "));
  Must("user.resume elid=ann");

  // Requeued letters go through pickup and cleanup again.
  for (int round = 0; round < 7; ++round) {
    Sh("postsuper -r ALL && postfix reload");
    ASSERT_TRUE(Soon("postqueue -p", "you@far.example")) << "put into the queue again";
  }
  Sh("postsuper -d ALL");
}

}  // namespace mailkit
