#pragma once
#include "mailkit.h"

/// A mail server with its filters, and a far host that takes mail. A test program names its server:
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

  /// Sends spam, and waits for it. The filter has to be up: else mail passes without one.
  static testing::AssertionResult SpamArrives(const std::string& to, const std::string& box,
                                              const std::string& subject) {
    if (auto sent = Sent(to, "offer", Spam); !sent) return sent;
    return Holds(box, "Subject: " + subject);
  }

  /// Succeeds when a sender who is new to the server has to try again.
  static std::string Greylisted(const std::string& to) {
    return Swaks(to, "first", "--quit-after RCPT --from new$(date +%s%N)@outside.example") +
           " 2>&1 | grep -E '^<\\*\\* +45.*Greylisted'";
  }
};

}  // namespace mailkit
