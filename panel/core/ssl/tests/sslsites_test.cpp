/*
 * Drives the panel's certificate actions against a running web server and judges them by what a
 * visitor receives, through openssl s_client or an HTTP request. The suite makes its authority
 * once, and the tests share its files under /root/ca. A typical test issues a certificate there,
 * imports it for bob, attaches it to a site and then renews or replaces it. Since the server may
 * take a change up late, handshakes are checked through Soon, which waits for the expected text.
 * The tests keep apart by using site names of their own.
 */
#include <gmock/gmock.h>

#include "authority.h"

namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

// Certificates as the visitors of sites get them.
class CertsOnSites : public CertTest {
 protected:
  // GoogleTest runs this once, before the first test of the suite. The authority is made only if
  // the server could be set up.
  static void SetUpTestSuite() {
    if (Serve(web::tests::Nginx)) MakeAuthority();
  }

  /// Waits until the site shows the authority's FILE.crt, to a client that trusts only the root.
  static testing::AssertionResult Shows(const std::string& site, const std::string& file) {
    // The sites share one address, so -servername picks the one that answers. With
    // -verify_return_error the handshake fails unless the server also sends the intermediate
    // certificate, because the client knows the root alone. The empty input ends the session at
    // once.
    return Soon("openssl s_client -connect 192.0.2.1:443 -CAfile /root/ca/root.crt -verify_return_error -servername " +
                    site + " </dev/null",
                Sh("cat /root/ca/" + file + ".crt"));
  }

  // The certificate is made with the key "a" and imported together with its chain, under the same
  // name that its file has. Names are written as OpenSSL wants them, such as
  // "DNS:old.example,DNS:*.old.example".
  static void Add(const std::string& owner, const std::string& name, const std::string& names) {
    Issue(name, "a", name, names);
    Must(Import(owner, name, name, "a") + Pem("cacrt", "chain.crt"));
  }
};

// The site begins without ssl_cert and shows the file named after it. This first check can't use
// Shows, as that file doesn't come from the authority.
TEST_F(CertsOnSites, ASiteShowsItsOwnOrAnImportedOne) {
  AddSite("a.example", "secure=on");
  EXPECT_TRUE(Soon("openssl s_client -connect 192.0.2.1:443 -servername a.example </dev/null",
                   Sh("cat /var/www/httpd-cert/bob/a.example.crt")));

  Add("bob", "real", "DNS:a.example");
  Edit("a.example", "ssl_cert=real");
  EXPECT_TRUE(Shows("a.example", "real"));

  // The renewal has the same key "a", for sslcert.prolong gets no key here. The entry is still
  // called "real" and the site isn't edited, yet visitors must get the new certificate.
  Issue("next", "a", "a.example", "DNS:a.example");
  Must("sslcert.prolong sok=ok su=bob elid=real" + Pem("crt", "next.crt"));
  EXPECT_TRUE(Shows("a.example", "next"));

  // Authorities send the chain in the same file, too.
  Sh("cd /root/ca && cat real.crt chain.crt >whole.crt");
  // No cacrt is sent, so Shows can only succeed if the chain is taken out of whole.crt. The
  // certificate expected is real.crt, the first in that file.
  Must(Import("bob", "whole", "whole", "a"));
  Edit("a.example", "ssl_cert=whole");
  EXPECT_TRUE(Shows("a.example", "real"));
  for (const auto& [sent, shown] : {std::pair{"next", "next"}, {"whole", "real"}}) {
    // Neither round sends a cacrt. "next" comes alone, so the chain stored before must outlast the
    // renewal; "whole" brings its chain along again.
    Must("sslcert.prolong sok=ok su=bob elid=whole" + Pem("crt", std::string(sent) + ".crt"));
    EXPECT_TRUE(Shows("a.example", shown));
  }
}

TEST_F(CertsOnSites, WhoForgetsTheChainIsTold) {
  // The quotes inside the names close one argument and open another, which adds a second
  // extension: the place where the issuer's certificate can be fetched.
  Issue("bare", "a", "bare.example", "DNS:bare.example' -addext 'authorityInfoAccess=caIssuers;URI:http://ca.example/");
  Must(Import("bob", "bare", "bare", "a"));
  AddSite("bare.example");
  EXPECT_THAT(Must("webdomain.edit sok=ok elid=bare.example secure=on ssl_cert=bare"),
              HasSubstr("webdomain_unchained"));
  // The certificate stays the same and only the chain is added. That Shows succeeds without
  // another edit proves that the edit above took effect and its message was just a notice.
  Must("sslcert.prolong sok=ok su=bob elid=bare" + Pem("crt", "bare.crt") + Pem("cacrt", "chain.crt"));
  EXPECT_TRUE(Shows("bare.example", "bare"));
  Edit("bare.example", "secure=off");
  EXPECT_THAT(Must("webdomain.edit sok=ok elid=bare.example secure=on ssl_cert=bare"),
              Not(AnyOf(HasSubstr("unchained"), HasSubstr("webdomain_ended"))));

  // With -days -1 the certificate ended a day ago, the moment it is made.
  Sh("cd /root/ca && openssl req -new -key a.key -subj /CN=bare.example | openssl x509 -req -days -1 -CA chain.crt "
     "-CAkey chain.key -set_serial 7 -out past.crt");
  Must(Import("bob", "past", "past", "a"));
  EXPECT_THAT(Must("webdomain.edit sok=ok elid=bare.example ssl_cert=past"), HasSubstr("webdomain_ended"));
  Must("webdomain.delete elid=bare.example");
}

TEST_F(CertsOnSites, WhoSendsVisitorsOfANameWithoutACertificateToHttpsIsTold) {
  Add("bob", "some", "DNS:old.example,DNS:*.old.example");
  AddSite("old.example", "secure=on ssl_cert=some aliases=www.old.example");
  const std::string save = "-o xml webdomain.edit sok=ok elid=old.example redirect_http=on ";
  EXPECT_THAT(Must(save), Not(HasSubstr("webdomain_missing_names")));
  const std::string aliases = "'aliases=www.old.example second.example'";
  EXPECT_THAT(Must(save + aliases), AllOf(HasSubstr("webdomain_missing_names"), HasSubstr("second.example")));
  EXPECT_THAT(Must(save + aliases), Not(HasSubstr("webdomain_missing_names"))) << "he knows";
}

TEST_F(CertsOnSites, AKeyOnAnEllipticCurveServesToo) {
  // Both keys lie on the same curve, so other.key can be told from the right one only by comparing
  // the keys themselves. locked.key is the right key behind a passphrase.
  Sh("cd /root/ca && for key in ec other; do openssl ecparam -name prime256v1 -genkey -out $key.key; done && "
     "openssl pkey -in ec.key -aes128 -passout pass:secret -out locked.key");
  for (const char* file : {"curve", "renewed"}) Issue(file, "ec", "ec.example", "DNS:ec.example");
  Must(Import("bob", "curve", "curve", "ec") + Pem("cacrt", "chain.crt"));
  AddSite("ec.example", "secure=on ssl_cert=curve");
  Must("sslcert.prolong sok=ok su=bob elid=curve" + Pem("crt", "renewed.crt"));
  // All three refusals carry the same message. The check after the loop makes sure that none of
  // them has put curve.crt back in place of the renewed one.
  for (const char* key : {"other.key", "a.key", "locked.key"})
    EXPECT_THAT(Call("sslcert.hardreplace elid=bob%#%curve" + Pem("crt", "curve.crt") + Pem("key", key)).text,
                HasSubstr("don't belong together"))
        << key;
  EXPECT_TRUE(Shows("ec.example", "renewed"));
}

TEST_F(CertsOnSites, ASiteShowsOneThatWasApproved) {
  Must("sslcert.csr.edit sok=ok su=bob name=asked domain='b.example b.example'" + std::string(Subject));
  // The request is read out of the panel's XML reply and signed by the intermediate authority.
  // Without -copy_extensions the alternative names in the request would be dropped.
  Sh("sbin/axoctl -m panvera -o xml sslcert.csr.edit su=bob elid=asked | xmllint --xpath 'string(//csr_req)' - | "
     "(cd /root/ca; openssl x509 -req -copy_extensions copy -CA chain.crt -CAkey chain.key -out asked.crt)");
  // The name begins with a blank and holds another, so it has to survive both the panel's storage
  // and the server's configuration.
  Must("sslcert.csr.approve sok=ok su=bob elid=asked 'crtname= my own'" + Pem("crt", "asked.crt") +
       Pem("cacrt", "chain.crt"));
  AddSite("b.example", "secure=on 'ssl_cert= my own'");
  EXPECT_TRUE(Shows("b.example", "asked"));
}

TEST_F(CertsOnSites, NoRenewalStopsTheServer) {
  Add("bob", "used", "DNS:c.example");
  AddSite("c.example", "secure=on ssl_cert=used");
  // Three files that the server would stumble over: a certificate signed with SHA-1, one with a
  // 1024-bit key, and a chain followed by a block that holds no certificate. printf repeats its
  // format for each argument, so BEGIN and END give the two border lines, each followed by AAAA.
  Sh("cd /root/ca && openssl req -x509 -sha1 -key a.key -out sha1.crt -subj /CN=c.example -CA chain.crt -CAkey "
     "chain.key && "
     "openssl req -x509 -newkey rsa:1024 -nodes -keyout short.key -out short.crt -subj /CN=Short && "
     "(cat chain.crt; printf -- '-----%s X509 CERTIFICATE-----\\nAAAA\\n' BEGIN END) >damaged.crt");
  for (const std::string& texts : {Pem("crt", "sha1.crt"), Pem("crt", "used.crt") + Pem("cacrt", "short.crt"),
                                   Pem("crt", "used.crt") + Pem("cacrt", "damaged.crt")}) {
    // The fault lies in the certificate itself the first time and in the chain the other two
    // times. After each refusal nginx must still accept its configuration.
    EXPECT_EQ(Refusal("sslcert.prolong sok=ok su=bob elid=used" + texts), "cert_weak") << texts;
    Sh("nginx -t");
  }
  // nginx takes the first for the site's own, also one of a kind that others pass over.
  Sh("cd /root/ca && (openssl x509 -trustout -in short.crt; cat used.crt) >trusted.crt");
  // a.key fits used.crt, but that is the second in the file. The key is compared with the first,
  // short.crt, and therefore refused.
  EXPECT_EQ(Refusal("sslcert.hardreplace elid=bob%#%used" + Pem("crt", "trusted.crt") + Pem("key", "a.key")),
            "value key");
  Sh("nginx -t");
  // The panel is no stricter than the server.
  for (const char* chain : {"short", "damaged"})
    EXPECT_NE(InPanel(std::string("cat /root/ca/used.crt /root/ca/") + chain +
                      ".crt >/var/www/httpd-cert/bob/used.crtca; nginx -t")
                  .code,
              0);
  // The loop above has left a broken used.crtca on the disk, and a proper renewal must still go
  // through from there.
  Must("sslcert.prolong sok=ok su=bob elid=used" + Pem("crt", "used.crt"));
}

TEST_F(CertsOnSites, EverySiteAnswersAChallenge) {
  AddSite("plain.example");
  AddSite("safe.example", "secure=on redirect_http=on");
  Must("letsencrypt_challenge action=create file_name=token content=answer");
  EXPECT_TRUE(Answers("http://plain.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  // This site redirects to https, so -L follows wherever the answer leads. The blank line before
  // "answer" shows that the body begins with it.
  EXPECT_THAT(Get("http://safe.example/.well-known/acme-challenge/token", "-L"), HasSubstr("\r\n\r\nanswer"));
}

TEST_F(CertsOnSites, TheOwnerOfOneThatEndsIsToldOnce) {
  Sh("(sleep 2; exec setsid python3 -uW ignore -m smtpd -n -c DebuggingServer 127.0.0.1:2525) >/tmp/mails 2>&1 & "
     "printf 'SMTPServer 127.0.0.1\\nSMTPPort 2525\\n' >>etc/panvera.conf");
  // The mail server may just be starting anew.
  Must("usrparam sok=ok su=bob lang=en email=bob@example.com");
  // Emptying the file leaves only later mails to be counted. The table was changed behind the
  // running panel's back, hence the restart.
  Sh("sqlite3 -cmd '.timeout 9000' etc/panvera.db \"UPDATE core_usrparam SET confirm=''\"; : >/tmp/mails");
  Restart();
  Must("sslcert.add sok=ok su=bob crttype=selfsigned name=ending domain=end.example" + std::string(Subject) +
       " start_date=$(date -I -d '-80 days') end_date=$(date -I -d '5 days')");
  AddSite("end.example", "secure=on ssl_cert=ending");
  // What the panel makes itself holds, and a new one takes its place in time.
  Must("sslcert.add sok=ok su=bob crttype=selfsigned name=soon.example domain=soon.example" + std::string(Subject) +
       " end_date=$(date -I -d '5 days')");
  AddSite("soon.example", "secure=on");
  // The certificate added above would fail this, as it ends in five days. The one the panel made
  // for the site must last at least nine years, 283824000 seconds.
  Sh("openssl x509 -checkend $((9 * 365 * 86400)) -in /var/www/httpd-cert/bob/soon.example_1.crt");
  // Two runs stand for two days. The single mail counted below proves both that "ending" isn't
  // reported again and that soon.example isn't reported at all.
  for (int day = 0; day < 2; ++day) Must("sslcert.endings");
  EXPECT_EQ(Sh("grep -c 'MESSAGE FOLLOWS' /tmp/mails"), "1\n") << Sh("cat /tmp/mails");
  // A certificate can be called anything, also what looks like the panel's own advice.
  EXPECT_THAT(Must("problems"), AllOf(HasSubstr(": end.example ("), Not(HasSubstr("ending ("))));

  // Another program has renewed that of the panel.
  Sh("sbin/webgated 127.0.0.1 1500");
  // An assertion, since the renewal can only be observed on a server that was already up with the
  // old certificate.
  ASSERT_TRUE(Soon("test -s var/webgated.pid && echo | openssl s_client -connect 127.0.0.1:1500"));
  // GNU touch reads "1 hour" as an hour from now, so the file is newer than the running server
  // beyond doubt.
  Sh("cd etc; openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=renewed "
     "-keyout manager.key -out manager.crt 2>&1; touch -d '1 hour' manager.crt");
  Must("sslcert.endings");
  EXPECT_TRUE(Soon("echo | openssl s_client -connect 127.0.0.1:1500 2>/dev/null | grep -q renewed"));
}

}  // namespace
