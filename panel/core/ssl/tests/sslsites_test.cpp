#include <gmock/gmock.h>

#include "authority.h"

namespace {

using testing::HasSubstr;

// Certificates as the visitors of sites get them.
class CertsOnSites : public CertTest {
 protected:
  static void SetUpTestSuite() {
    if (Serve(web::tests::Nginx)) MakeAuthority();
  }

  /// Waits until the site shows the authority's FILE.crt, to a client that trusts only the root.
  static testing::AssertionResult Shows(const std::string& site, const std::string& file) {
    return Soon("openssl s_client -connect 192.0.2.1:443 -CAfile /root/ca/root.crt -verify_return_error -servername " +
                    site + " </dev/null",
                Sh("cat /root/ca/" + file + ".crt"));
  }

  static void Add(const std::string& owner, const std::string& name, const std::string& names) {
    Issue(name, "a", name, names);
    Must(Import(owner, name, name, "a") + Pem("cacrt", "chain.crt"));
  }
};

TEST_F(CertsOnSites, ASiteShowsItsOwnOrAnImportedOne) {
  AddSite("a.example", "secure=on");
  EXPECT_TRUE(Soon("openssl s_client -connect 192.0.2.1:443 -servername a.example </dev/null",
                   Sh("cat /var/www/httpd-cert/bob/a.example.crt")));

  Add("bob", "real", "DNS:a.example");
  Edit("a.example", "ssl_cert=real");
  EXPECT_TRUE(Shows("a.example", "real"));
}

TEST_F(CertsOnSites, EverySiteAnswersAChallenge) {
  AddSite("plain.example");
  AddSite("safe.example", "secure=on redirect_http=on");
  Must("letsencrypt_challenge action=create file_name=token content=answer");
  EXPECT_TRUE(Answers("http://plain.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  EXPECT_THAT(Get("http://safe.example/.well-known/acme-challenge/token", "-L"), HasSubstr("\r\n\r\nanswer"));
}

}  // namespace
