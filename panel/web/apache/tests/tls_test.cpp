/*
 * Checks which certificate and chain Apache hands out and when it leads a visitor to HTTPS. A
 * certificate authority is set up once in /root/ca, and certificates made there are imported
 * through the panel or put in place as certbot would do it. Some tests first edit a site's file by
 * hand, to get the state that an earlier version or an administrator left, and then check what the
 * next save makes of it. Each test has sites of its own.
 */
#include <core/ssl/tests/authority.h>

namespace {

using testing::HasSubstr;

class ApacheTls : public CertTest {
 protected:
  static void SetUpTestSuite() {
    if (Serve(web::tests::Apache)) MakeAuthority();
  }
};

TEST_F(ApacheTls, AClientThatTrustsOnlyTheRootGetsTheChainAlsoFromASuspendedSite) {
  const std::string ask = "curl -sS --cacert /root/ca/root.crt --connect-to ::192.0.2.1: https://a.example/";
  AddSite("a.example", "secure=on");
  Issue("real", "a", "real", "DNS:a.example");
  Must(Import("bob", "real", "real", "a") + Pem("cacrt", "chain.crt"));
  Edit("a.example", "ssl_cert=real");
  EXPECT_TRUE(Soon(ask, "<h1>a.example"));
  Must("webdomain.suspend elid=a.example");
  EXPECT_TRUE(Soon(ask, "has been suspended"));

  Edit("a.example", "ssl_cert=selfsigned");
  // A chain left behind would belong to the former certificate. Finding nothing is the wanted
  // result, but grep reports it as a failure, hence the "true".
  EXPECT_EQ(Sh("grep -r ChainFile /etc/apache2/vhosts var/usrtmp || true"), "");
}

// Its own test passes them, and the next reload ended it, with everybody's sites.
TEST_F(ApacheTls, NoCertificateThatItRefusesEndsIt) {
  AddSite("c.example", "secure=on");
  // The key of 1024 bits is the only thing meant to be wrong: both sites are among the names, so
  // no refusal can be due to the name.
  Sh("cd /root/ca && openssl req -x509 -newkey rsa:1024 -nodes -days 999 -keyout short.key -out short.crt "
     "-subj /CN=d.example -addext subjectAltName=DNS:c.example,DNS:d.example");
  Must(Import("bob", "d.example", "short", "short"));
  EXPECT_EQ(Refusal("webdomain.edit sok=ok elid=c.example ssl_cert=d.example"), "cert_weak");
  // The weak certificate already bears this site's name when the site is made, and still must not
  // stop Apache from loading.
  AddSite("d.example", "secure=on");
  for (const std::string site : {"c.example", "d.example"})
    EXPECT_TRUE(Answers("https://" + site + "/", "<h1>" + site));
}

TEST_F(ApacheTls, OneByCertbotStaysWithItsChain) {
  const std::string file = "/etc/apache2/vhosts/bob/by.example";
  AddSite("by.example", "secure=on");
  Issue("by", "b", "by", "DNS:by.example");
  Sh("d=/etc/letsencrypt/live/by.example; mkdir -p $d && cd /root/ca && cat by.crt chain.crt >$d/fullchain.pem && "
     "cp b.key $d/privkey.pem && sed -Ei \"s|^(\\s*SSLCertificateFile) .*|\\1 $d/fullchain.pem|; "
     "s|^(\\s*SSLCertificateKeyFile) .*|\\1 $d/privkey.pem|\" " +
     file);
  // This one is signed by the root itself, so its chain file is root.crt and not the one that
  // certbot's certificate needs.
  Sh("cd /root/ca && openssl req -x509 -key a.key -out own.crt -subj /CN=by.example -CA root.crt -CAkey root.key");
  const std::string replace = "sslcert.hardreplace 'elid=bob%#%by.example'";
  // If root.crt got in as a chain file beside fullchain.pem, Apache would send it instead of the
  // certificate in between, and curl would refuse the site.
  for (const std::string& change : {replace + Pem("crt", "own.crt") + Pem("key", "a.key") + Pem("cacrt", "root.crt"),
                                    std::string("webdomain.edit sok=ok elid=by.example redirect_http=on")}) {
    Must(change);
    // The pause leaves time for the reload. At the second change the state before it would pass as
    // well.
    EXPECT_TRUE(Soon("sleep 3; curl -sS --cacert /root/ca/root.crt --connect-to ::192.0.2.1: https://by.example/",
                     "<h1>by.example"))
        << change;
  }

  // What certbot makes for a site without HTTPS.
  Sh("grep SSLCert " + file + " >" + file + "-le-ssl.conf");
  // This save takes out the host with certbot's paths, so only the file beside it still names
  // them. Switching HTTPS on has to find them there, even though it asks for a self-signed
  // certificate.
  Edit("by.example", "secure=off");
  Edit("by.example", "secure=on ssl_cert=selfsigned");
  EXPECT_THAT(Sh("cat " + file), HasSubstr("/live/by.example/"));
  Must("webdomain.delete elid=by.example");
  Sh("! test -e " + file + "-le-ssl.conf");
}

TEST_F(ApacheTls, AHtaccessLeadsToHttpsOnlyOnce) {
  AddSite("once.example", "secure=on");
  ASSERT_TRUE(Answers("https://once.example/", "<h1>once.example"));
  // Both conditions are common in sites that were behind a proxy. If one stayed true over HTTPS,
  // the page would lead to itself without end.
  for (const std::string condition : {"%{ENV:HTTPS} !on", "%{HTTP:X-Forwarded-Proto} !https"}) {
    Put("once.example", ".htaccess",
        "RewriteEngine On\nRewriteCond " + condition +
            "\nRewriteRule ^ https://%{HTTP_HOST}%{REQUEST_URI} [L,R=301]\n");
    EXPECT_THAT(Get("http://once.example/", "-L"),
                testing::AllOf(HasSubstr("Location: https://once.example/"), HasSubstr("<h1>once.example")))
        << condition;
  }
}

TEST_F(ApacheTls, WhatIsSentIsNotLostOnTheWayToHttps) {
  const std::string file = "/etc/apache2/vhosts/bob/sent.example";
  AddSite("sent.example", "secure=on redirect_http=on aliases=www.sent.example");
  // The target lies below the path on the same site. A rule for all that begins with /en would
  // match again and lead from /en/home to /en/home/home, so it has to match /en alone.
  Must("webdomain.redirect.edit sok=ok path=/en url=https://www.sent.example/en/home plid=sent.example");
  Must("webdomain.redirect.edit sok=ok path=/shop url=https://other.example/shop/new plid=sent.example");
  const std::string fresh = Sh("cat " + file);
  // An earlier version's.
  Sh("sed -i -e '/REQUEST_METHOD/,+1d' -e 's|Match 301 \"^.Q/en.E.\"| 301 \"/en\"|' " + file);
  Edit("sent.example", "email=a@b.example");
  // Back to the first address, so that the file can equal the fresh one, with the old rules
  // brought up to date.
  Edit("sent.example", "email=webmaster@sent.example");
  Sh("PACKAGES_ON='httpd-itk logrotate' etc/features/panvera-pkg-httpd.sh on");
  EXPECT_EQ(Sh("cat " + file), fresh);
  // The second 443 tries a save that leaves the port as it is.
  for (const std::string port : {"8443", "443", "443"}) {
    Edit("sent.example", "ssl_port=" + port);
    // After a 307 the client sends the same method and data again, while a 301 lets it go on with
    // a GET and lose them.
    EXPECT_THAT(Get("http://sent.example/?a=b%20c", "-d sent=1"), HasSubstr(" 307 "));
    EXPECT_THAT(Get("http://sent.example/?a=b%20c"), HasSubstr(" 301 "));
  }
  Edit("sent.example", "redirect_http=off");
  EXPECT_THAT(Get("http://sent.example/", "-d sent=1"), HasSubstr(" 200 "));

  // An administrator keeps a device that can't do HTTPS out of this.
  AddSite("device.example", "secure=on redirect_http=on");
  // Takes out the rule for sent data and puts a condition before the remaining one, with a remark
  // between them that must not hide it.
  Sh("cd /etc/apache2/vhosts/bob && sed -i -e '/REQUEST_METHOD/,+1d' "
     "-e 's|^\tRewriteRule \"^\"|\tRewriteCond \"%{REQUEST_URI}\" !^/device\\n\t# Old ones\\n&|' device.example");
  Sh("PACKAGES_ON='httpd-itk logrotate' etc/features/panvera-pkg-httpd.sh on && apachectl graceful");
  for (const std::string port : {"443", "8443", "443"}) {
    EXPECT_TRUE(Answers("http://device.example/device", " 404 "));
    // If the rule for sent data had come back, this would be led to HTTPS, as the condition
    // doesn't cover that rule.
    EXPECT_THAT(Get("http://device.example/device", "-d sent=1"), HasSubstr(" 404 "));
    EXPECT_THAT(Get("http://device.example/"), HasSubstr(" 301 "));
    // Stands last, so the first round checks what the script made of the file and the later ones
    // what a save made.
    Edit("device.example", "ssl_port=" + port);
  }
}

TEST_F(ApacheTls, EverySiteAnswersAChallenge) {
  AddSite("plain.example", "autosubdomain=autosubdomain_subdir");
  AddSite("safe.example", "secure=on redirect_http=on");
  AddSite("former.example");
  // This leads the whole site away, and the challenge has to be an exception.
  Must("webdomain.redirect.edit sok=ok plid=former.example path=/ url=https://far.example/");
  Must("letsencrypt_challenge action=create file_name=token content=answer");
  EXPECT_TRUE(Answers("http://plain.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  EXPECT_THAT(Get("http://safe.example/.well-known/acme-challenge/token", "-L"), HasSubstr("\r\n\r\nanswer"));
  EXPECT_TRUE(Answers("http://former.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  EXPECT_TRUE(Answers("http://former.example/page", "Location: https://far.example/page"));
}

}  // namespace
