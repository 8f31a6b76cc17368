/*
 * Sets up a panel with web, mail and DNS servers and a certificate authority, and keeps it running
 * until somebody creates /tmp/hold.end or the time is up.
 */
#include "pebble.h"
#include <unistd.h>
namespace {
struct Hold : PebbleTest {
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Nginx,
               std::string("uacme pebble exim4-daemon-heavy dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve "
               "ssl-cert bind9 bind9-utils bind9-dnsutils spamassassin spamd spamc opendkim opendkim-tools awstats unzip zip ") + web::tests::PhpFpmPackages,
               "+dovecot +exim +opendkim +bind +php +phpfpm +spamassassin +awstats"))
      return;
    for (const std::string user : {"bob", "eve"})
      Must("user.edit sok=ok limit_webdomains= limit_emaildomains= limit_domains= limit_ssl=on limit_db= elid=" + user);
    StartAuthority();
  }
};
TEST_F(Hold, It) {
  Sh("pwd");
  testkit::WriteFile("/tmp/hold.pid", std::to_string(system().Pid()) + "\n" + InPanel("pwd").text);
  // access gives 0 once the file exists, which ends the loop. Otherwise 4500 sleeps of a second
  // make 75 minutes.
  for (int i = 0; i < 4500 && access("/tmp/hold.end", F_OK); ++i) sleep(1);
}
}  // namespace
