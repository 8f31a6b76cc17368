#pragma once
#include <gmock/gmock.h>

#include <string>

#include "web/tests/sites.h"

/// A panel that orders from pebble, whose root is /root/root.crt. Names lead to the server by /etc/hosts.
class PebbleTest : public web::tests::SiteTest {
 protected:
  static void ServeWithAuthority(const web::tests::Servers& servers) {
    if (Serve(servers, "uacme pebble")) StartAuthority();
  }

  static void StartAuthority() {
    Sh(R"(cd /root && rm -f /etc/resolv.conf && echo 'nameserver 127.0.0.1' >/etc/resolv.conf &&
      openssl req -x509 -newkey rsa:2048 -nodes -keyout api.key -out api.crt -subj /CN=localhost \
        -addext subjectAltName=DNS:localhost && cat api.crt >>/etc/ssl/certs/ca-certificates.crt &&
      echo '{"pebble": {"listenAddress": "127.0.0.1:14000", "managementListenAddress": "127.0.0.1:15000",
        "certificate": "/root/api.crt", "privateKey": "/root/api.key", "httpPort": 80, "tlsPort": 443}}' >pebble.json &&
      systemd-run -E PEBBLE_VA_NOSLEEP=1 -E PEBBLE_WFE_NONCEREJECT=0 -E PEBBLE_AUTHZREUSE=100 \
        pebble -config /root/pebble.json)");
    Sh("echo LetsencryptDirectory https://localhost:14000/dir >>etc/panvera.conf");
    EXPECT_TRUE(Soon("curl -sSf -o /root/root.crt https://localhost:15000/roots/0"));
  }

  // pebble keeps what it has read of that file for five seconds.
  static void Point(const std::string& names) {
    Sh(std::string("echo ") + Ip4 + " " + names + " >>/etc/hosts && sleep 5");
  }

  static std::string Order(const std::string& domain, const std::string& user = "bob") {
    return "letsencrypt.generate sok=ok su=" + user + " domain=" + domain + " ";
  }

  /// Waits until a certificate has that mark in the list.
  static testing::AssertionResult Marked(const std::string& cert, const std::string& mark) {
    // On a loaded machine an order takes longer than Soon waits.
    InPanel("timeout 180 sh -c 'while pgrep -f sbin/acmeorde[r]; do sleep 0.5; done'");
    return Soon("sbin/axoctl -m panvera -o xml sslcert | xmllint --xpath \"/doc/elem[name='" + cert + "']\" -; "
                "sqlite3 etc/panvera.db 'SELECT reason, detail FROM letsencrypt_ssl'",  // why not, if it fails
                "<" + mark + ">on<");
  }

  /// Waits until a client that knows only the authority's root trusts the site.
  static testing::AssertionResult Trusted(const std::string& site) {
    return Soon("curl -sS -o /dev/null --cacert /root/root.crt --capath /nowhere https://" + site + "/");
  }

  /// certbot renews what a mail server has had from before the panel, once the server has its first site, too.
  static void TryCertbot(const std::string& software) {
    const std::string file = "/etc/letsencrypt/renewal/mail.example.conf";
    Sh("mkdir -p /etc/letsencrypt/renewal && printf '[renewalparams]\nauthenticator = nginx\ninstaller = nginx\n' >" +
       file);
    const std::string acme = "/root/.acme.sh/mail.example_ecc/mail.example.conf";
    Sh("mkdir -p /root/.acme.sh/mail.example_ecc; echo \"Le_Webroot='no'\" >" + acme);
    const std::string choose = "sbin/feature +panvera-pkg-" + software + " && grep -x 'authenticator = ";
    Sh(choose + "nginx' " + file);  // it can be that of a site which was made by hand since
    Sh("rm etc/panvera.conf.d/panvera-pkg-" + software + ".conf && " + choose + "webroot' " + file);
    Sh("rm /etc/*/*/letsencrypt.conf && " + choose + "webroot' " + file);  // as where the other web server was alone
    AddSite("early.example");
    const std::string answer = "/.well-known/acme-challenge/from-certbot";
    Sh("echo proof >$(sed -n 's/^webroot_path = \\(.*\\),$/\\1/p' " + file + ")" + answer);
    EXPECT_TRUE(Answers("http://mail.example" + answer, "\r\n\r\nproof"));
    Sh("rm www/letsencrypt/from-certbot");
    EXPECT_EQ(Sh("sed 's/Le_Webroot=.\\(.*\\)./webroot_path = \\1,/' " + acme), Sh("grep ^webroot_path " + file));
  }

  /// What every set-up of web servers has to do.
  static void TrySites() {
    AddSite("plain.example", "aliases=www.plain.example");
    AddSite("moved.example", "secure=on redirect_http=on");
    AddSite("locked.example");
    Must("webdomain.diraccess.add sok=ok su=bob name=ann passwd=ann-secret plid=locked.example path=/");
    Point("plain.example www.plain.example moved.example locked.example");
    for (const char* site : {"plain.example", "moved.example", "locked.example"}) Must(Order(site));
    for (const std::string site : {"plain.example", "moved.example", "locked.example"}) {
      ASSERT_TRUE(Marked(site + "_le", "letsencrypt"));
      EXPECT_TRUE(Trusted(site));
    }
    EXPECT_TRUE(Trusted("www.plain.example"));
    EXPECT_TRUE(Answers("https://locked.example/", " 401"));
    EXPECT_EQ(Sh("ls www/letsencrypt"), "");
  }
};
