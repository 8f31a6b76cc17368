#pragma once
#include "mailkit.h"

/// What the filters do with every mail server. A test program names its server:
///
///   const mailkit::Server mailkit::server = WithFilters("exim +postgrey");
namespace mailkit {

using testing::HasSubstr;
using testing::Not;

/// The same Debian packages for all servers.
inline Server WithFilters(const std::string& software) {
  return {software + " +opendkim +spamassassin +clamav",
          "opendkim opendkim-tools spamd spamc spamass-milter postgrey clamav-daemon clamav-freshclam clamav-milter "
          "python3-dkim",
          "exim4-daemon-heavy postfix sendmail-bin sensible-mda sasl2-bin"};
}

class FilterTest : public MailTest {
 protected:
  static constexpr char Spam[] = "--body 'XJS*C4JDBQADN1.NSBN3*2IDNEN*GTUBE-STANDARD-ANTI-UBE-TEST-EMAIL*C.34X'";
  static constexpr char Virus[] = "--body a-virus-for-trials";

  static std::string Far(const std::string& arguments) {
    return "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py " + arguments;
  }

  static void SetUpTestSuite() {
    MailTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    Sh("systemd-run -q " + Far("dns") + " && systemd-run -q ip netns exec outside " + Far("smtp"));
    // One signature of our own stands in for those that ClamAV fetches, and its coming starts the daemon.
    Sh(R"sh(for unit in service socket; do
          mkdir -p /etc/systemd/system/clamav-daemon.$unit.d
          printf '[Unit]\nConditionPathExistsGlob=\n' >/etc/systemd/system/clamav-daemon.$unit.d/trial.conf
        done
        systemctl daemon-reload
        echo "Trial:0:*:$(printf a-virus-for-trials | od -An -tx1 | tr -d ' \n')" >/var/lib/clamav/trial.ndb)sh");
  }

  /// Switches signing on, and returns the record for DNS.
  static std::string Sign(const std::string& domain, const std::string& fields) {
    const std::string reply = Must("-o xml emaildomain.edit sok=ok dkim=on elid=" + domain + " " + fields);
    const std::string tag = "<dkim.autotxt>";
    const size_t begin = reply.find(tag) + tag.size();
    return reply.substr(begin, reply.find('<', begin) - begin);
  }

  /// Sends spam until the newest message of the box begins its subject so: the filter restarts after a change.
  static testing::AssertionResult SpamArrives(const std::string& to, const std::string& box,
                                              const std::string& subject) {
    return Soon(Swaks(to, "offer", Spam) + " >/dev/null && sleep 2 && { " + Inbox(box) +
                    "; } | grep -iE '^(X-Spam-Status|Subject):' | grep -iB1 -A1 X-Spam-Status | tail -n 3",
                "Subject: " + subject);
  }

  /// Succeeds when a sender who is new to the server has to try again.
  static std::string Greylisted(const std::string& to) {
    return Swaks(to, "first", "--quit-after RCPT --from new$(date +%s%N)@outside.example") +
           " 2>&1 | grep -E '^<\\*\\* +45.*Greylisted'";
  }
};

TEST_F(FilterTest, MailIsSignedForItsOwnDomainAndNoOther) {
  AddDomain("signed.example");
  AddDomain("neighbour.example", "", "bob");
  AddBox("ann@signed.example");
  AddBox("bob@neighbour.example");
  Sign("signed.example", "");
  const std::string record = Sign("signed.example", "dkim_selector=sel2");
  Must("emaildomain.edit sok=ok elid=signed.example defaction=ignore");  // keeps the key

  ASSERT_TRUE(Sent("you@far.example", "own", LoggedIn("ann@signed.example")));
  EXPECT_TRUE(Soon(Far("verify own sel2._domainkey.signed.example " + record) + " || ! cat /tmp/far.own"));
  ASSERT_TRUE(Sent("you@far.example", "forged", LoggedIn("bob@neighbour.example") + " --from ann@signed.example"));
  ASSERT_TRUE(Soon("cat /tmp/far.forged", "From: ann@signed.example"));
  EXPECT_THAT(Sh("cat /tmp/far.forged"), Not(HasSubstr("DKIM-Signature")));

  Must("emaildomain.delete elid=signed.example");
  EXPECT_EQ(InPanel("ls -A /etc/opendkim/keys; grep -rs signed.example /etc/opendkim").text, "");
}

TEST_F(FilterTest, SpamIsMarkedForThoseWhoWantIt) {
  AddDomain("spam.example", "spamassassin=on");
  AddDomain("plain.example");
  AddBox("on@spam.example", "spamassassin=on");
  AddBox("off@spam.example", "aliases=alias");
  AddBox("ann@plain.example", "spamassassin=on");
  Must("spamassassin sok=ok rewrite_subject=[junk] report_safe=0");
  EXPECT_TRUE(SpamArrives("on@spam.example", "on@spam.example", "[junk] offer"));
  EXPECT_TRUE(SpamArrives("alias@spam.example", "off@spam.example", "offer"));
  EXPECT_TRUE(SpamArrives("ann@plain.example", "ann@plain.example", "offer"));
}

TEST_F(FilterTest, AVirusIsRefusedForThoseWhoWantIt) {
  AddDomain("virus.example", "avcheck=on");
  AddDomain("virus.ex", "", "bob");  // begins as the other one does
  AddBox("ann@virus.example");
  AddBox("bob@virus.ex");
  const std::string refused = Swaks("ann@virus.example", "sick", Virus) + " 2>&1 | grep -E '^<\\*\\* +55.*virus'";
  ASSERT_TRUE(Soon(refused));
  EXPECT_TRUE(Soon(refused + " && " + Swaks("bob@virus.ex", "sick", Virus) + " && " + refused));
  EXPECT_TRUE(Arrives("ann@virus.example", "ann@virus.example", "sound"));
}

TEST_F(FilterTest, AFirstAttemptIsGreylistedForThoseWhoWantIt) {
  if (server.software.find("postgrey") == std::string::npos) return;
  AddDomain("grey.example", "greylist=on");
  AddDomain("white.example");
  AddBox("on@grey.example", "greylist=on");
  AddBox("off@grey.example", "aliases=alias");
  AddBox("ann@white.example");
  EXPECT_TRUE(Soon(Greylisted("on@grey.example")));
  for (const char* to : {"off@grey.example", "alias@grey.example", "ann@white.example"})
    EXPECT_TRUE(Sent(to, "first", "--quit-after RCPT")) << to;

  Must("greylist.edit sok=ok name=" + std::string(Client));
  EXPECT_TRUE(Sent("on@grey.example", "first", "--quit-after RCPT"));
  EXPECT_THAT(Must("greylist"), HasSubstr(Client));
  Must("greylist.delete elid=" + std::string(Client));
  EXPECT_TRUE(Soon(Greylisted("on@grey.example")));
}

}  // namespace mailkit
