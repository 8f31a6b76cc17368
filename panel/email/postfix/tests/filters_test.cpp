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
  EXPECT_EQ(Sh("ls -A /etc/opendkim/keys"), "killed.example.private\nkilled.example.txt\n");
  ASSERT_TRUE(Sent("you@far.example", "killed", LoggedIn("ann@killed.example")));
  EXPECT_TRUE(Delivered(Far("verify killed dkim._domainkey.killed.example " + record)));
}

// His programs can write whatever Postfix itself writes there, and so can a stranger.
TEST_F(FilterTest, OnlyTheirOwnersSitesSignForItsDomains) {
  AddDomain("shop.example");
  const std::string record = Sign("shop.example", "");
  ASSERT_TRUE(Settled());
  const std::string id = "$(id -u ann)", forged = "Received: by server.example (Postfix, from userid " + id + ")";
  const struct {
    std::string sender, domain, subject, header, signatures;
  } letters[] = {
      {"runuser -u ann -- sendmail", "shop.example", "order", "X-Mailer: shop", "1"},
      {"runuser -u ann -- sendmail", "tea.shop.example", "below", "X-Mailer: shop", "1"},
      {"runuser -u ann -- sendmail", "shop.example", "passed", "X-Sieve-Redirected-From: info@shop.example", "0"},
      {"runuser -u bob -- sendmail", "shop.example", "forged", forged, "0"},
      {"curl -sT - smtp://127.0.0.1 --mail-from a@shop.example --mail-rcpt", "shop.example", "port", forged, "0"},
  };
  for (const auto& [sender, domain, subject, header, signatures] : letters) {
    Sh("printf \"From: a@" + domain + "\nSubject: " + subject + "\n" + header + "\n\n\" | " + sender +
       " you@far.example");
    EXPECT_TRUE(Delivered("grep -c 'd=shop.example' /tmp/far." + subject + " || test $? = 1", signatures)) << subject;
  }
  EXPECT_TRUE(Delivered(Far("verify order dkim._domainkey.shop.example " + record)));
  Sh("{ printf 'Cc:%99s\n' | sed 's/ / you@far.example,/g'; printf 'From: a@shop.example\nSubject: page\n\n'; "
     "printf %04000d 0 | sed 's/0000/ <a>/g'; printf '\n%04000d' 0; } | "
     "runuser -u ann -- sbin/sitemail '' . you@far.example");
  EXPECT_TRUE(Delivered(Far("verify page dkim._domainkey.shop.example " + record)))
      << "many recipients, a whole page and an attachment, each in one line";

  // What a suspended one has sent stays here, signed or not.
  Sh("printf 'From: a@shop.example\nSubject: again\n\n' | runuser -u ann -- sendmail "
     "you@far.example");
  ASSERT_TRUE(Soon("postqueue -p", "you@far.example"));
  Must("user.suspend elid=ann");
  EXPECT_TRUE(Soon("postqueue -p", "! "));
  Must("user.resume elid=ann");

  for (int round = 0; round < 7; ++round) {
    Sh("postsuper -r ALL && postfix reload");
    ASSERT_TRUE(Soon("postqueue -p", "you@far.example")) << "put into the queue again";
  }
  Sh("postsuper -d ALL");
}

}  // namespace mailkit
