/*
 * Checks certificates for the mail domains of two customers, bob and eve, and what becomes of a
 * certificate's row when its domain changes hands. An order names a mail domain with "@" before
 * it; its result is read first from the mark on the certificate, then by TLS handshakes with the
 * mail servers. The tests share one server that is set up once, so what one changes there the next
 * one finds.
 */
#include <tvocommonbase/datapass/tests/transfers.h>

#include "pebble.h"

namespace {

using testing::HasSubstr;

struct Neighbours : datapass::tests::Transfers<PebbleTest> {
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Nginx,
               "uacme pebble exim4-daemon-heavy dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve "
               "ssl-cert",
               "+dovecot +exim"))
      return;
    for (const std::string user : {"bob", "eve"})
      Must("user.edit sok=ok limit_webdomains= limit_emaildomains= limit_ssl=on elid=" + user);
    StartAuthority();
  }
};

TEST_F(Neighbours, MailServersShowIt) {
  AddSite("bobs.example", "aliases=alias.example");
  Must("emaildomain.edit sok=ok name=post.example owner=bob");
  Point("post.example mail.post.example");
  // The server is called "mail", and its administrator has opened the panel by its full name.
  Sh("echo 'OpenedNames mail.post.example' >>etc/panvera.conf");
  Restart();
  Must(Order("@post.example"));
  ASSERT_TRUE(Marked("post.example_mail_le", "letsencrypt"));
  // Some mail programs are set to the domain itself.
  for (const std::string host : {"mail.post.example", "post.example"})
    for (const std::string port : {"993", "465"})
      EXPECT_TRUE(Soon("openssl s_client -CAfile /root/root.crt -verify_return_error -verify_hostname " + host +
                       " -connect " + host + ":" + port + " </dev/null"))
          << host << port;

  // Here the server itself has that name, and the domain's records are at its registrar.
  Must("emaildomain.edit sok=ok name=ours.example owner=bob");
  // Only the bare domain is pointed here, so that is the name which the mail settings have to give
  // and for which the handshake is checked.
  Point("ours.example");
  // The machine keeps this name until it is set back below, before another test runs on it.
  Sh("hostname mail.ours.example");
  Must(Order("@ours.example"));
  ASSERT_TRUE(Marked("ours.example_mail_le", "letsencrypt"));
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml email.edit plid=ours.example", "<server>ours.example<"));
  EXPECT_TRUE(
      Soon("openssl s_client -CAfile /root/root.crt -verify_return_error -verify_hostname ours.example -connect "
           "ours.example:993 </dev/null"));
  Sh("hostname server.example");

  // A mail domain gives no right to the name of a stranger's site.
  const auto added = Call("emaildomain.edit sok=ok name=alias.example owner=eve");
  // Either step may refuse: when adding the mail domain fails its text is checked, else that of
  // the order.
  EXPECT_THAT(added.code ? added.text : Call(Order("@alias.example", "eve")).text, HasSubstr("another account"));
}

TEST_F(Neighbours, ItsRowFollowsACertificateToItsNewOwner) {
  AddSite("pass.example", "secure=on");
  Must("letsencrypt.backup.set sok=ok su=bob verified=on cert_name=pass.example domain_name=pass.example");
  const std::string form = "passdomain owner=bob name=pass.example";
  std::string request = form + " sok=ok";
  // The form's own values for these fields are read first and sent back with the request.
  for (const std::string field : {"new_owner", "maxtrys", "webdomains", "sslcerts"})
    request += " " + field + "=" + testkit::Quote(Value(form, "string(/doc/" + field + ")"));
  Must(request);
  ASSERT_EQ(End(), "done") << Newest("error");
  Must("letsencrypt.backup.get su=eve cert_name=pass.example");
  // Bob's call has to fail: the row has moved to eve and was not copied.
  EXPECT_NE(Call("letsencrypt.backup.get su=bob cert_name=pass.example").code, 0);
}

}  // namespace
