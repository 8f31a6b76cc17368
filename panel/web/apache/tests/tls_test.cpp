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
  EXPECT_EQ(Sh("grep -r ChainFile /etc/apache2/vhosts var/usrtmp || true"), "");
}

TEST_F(ApacheTls, EverySiteAnswersAChallenge) {
  AddSite("plain.example", "autosubdomain=autosubdomain_subdir");
  AddSite("safe.example", "secure=on redirect_http=on");
  Must("letsencrypt_challenge action=create file_name=token content=answer");
  EXPECT_TRUE(Answers("http://plain.example/.well-known/acme-challenge/token", "\r\n\r\nanswer"));
  EXPECT_THAT(Get("http://safe.example/.well-known/acme-challenge/token", "-L"), HasSubstr("\r\n\r\nanswer"));
}

}  // namespace
