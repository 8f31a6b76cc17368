/*
 * Runs the shared Certbot and site checks against Apache, and makes sure that a suspended
 * customer's site still answers the authority's proof request while its front page gives 503.
 */
#include "pebble.h"

namespace {

struct Orders : PebbleTest {
  static void SetUpTestSuite() { ServeWithAuthority(web::tests::Apache); }
};

TEST_F(Orders, ThoseOfCertbotGoOn) {
  TryCertbot("httpd-itk");
}

TEST_F(Orders, SitesGetTrustedCertificates) {
  TrySites();
}

TEST_F(Orders, AreAnsweredForASuspendedCustomerToo) {
  AddSite("resting.example");
  Must(Order("resting.example"));
  ASSERT_TRUE(Marked("resting.example_le", "letsencrypt_failed"));
  Must("user.suspend elid=bob");
  Must("letsencrypt_challenge action=create file_name=token content=answer");
  EXPECT_TRUE(Answers("http://resting.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  EXPECT_THAT(Get("http://resting.example/"), testing::HasSubstr(" 503 "));
  Must("user.resume elid=bob");
  // The failed order had put next_try into the future; EventResume sets it to 0, so that the next
  // round takes the row.
  EXPECT_EQ(Sh("sqlite3 etc/panvera.db \"SELECT next_try FROM letsencrypt_ssl WHERE domain_name='resting.example'\""),
            "0\n");
}

}  // namespace
