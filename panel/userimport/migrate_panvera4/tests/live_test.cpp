// A server with its customers, from the old panel's last day to the new one's first.
#include <gmock/gmock.h>
#include <web/tests/sites.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Migration : public web::tests::SiteTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = std::string(web::tests::PhpFpmPackages) +
                            " apache2 libapache2-mpm-itk libapache2-mod-php8.2 "
                            "logrotate bind9 bind9-utils bind9-dnsutils"}))
      return;
    Sh("bash " + testkit::SourceDir() + "/panel/userimport/migrate_panvera4/tests/oldpanel.sh");
    Sh("bash " + testkit::SourceDir() + "/panel/userimport/migrate_panvera4/tests/oldserver.sh");
  }
  static void Migrate(const std::string& command) { printed_ = Sh("sbin/migrate_panvera4 " + command + " 2>&1"); }
  static inline std::string printed_;
};

TEST_F(Migration, EveryCustomersSitesAnswerAsBefore) {
  for (const char* command : {"collect", "prepare", "import"}) Migrate(command);
  EXPECT_THAT(printed_, Not(HasSubstr("finished with errors"))) << printed_;

  EXPECT_TRUE(Answers("https://a.example/who.php", "PHP of anna")) << printed_;
  EXPECT_TRUE(Answers("http://www.a.example/who.php", "PHP of anna"));
  EXPECT_THAT(Sh("ip netns exec outside openssl s_client -connect 192.0.2.1:443 -servername a.example </dev/null "
                 "2>/dev/null | openssl x509 -noout -subject"),
              HasSubstr("Anna and co"));
  EXPECT_THAT(Must("webdomain.edit su=anna"), HasSubstr("php: on"));
  EXPECT_THAT(Get("http://a.example/private/"), HasSubstr(" 401 "));
  EXPECT_THAT(Get("http://a.example/private/", "-u joe:joes-secret"), HasSubstr("For members"));
  EXPECT_THAT(Get("http://a.example/none"), HasSubstr("Nothing here"));
  EXPECT_THAT(Get("http://a.example/old"), HasSubstr("Location: https://b.example/"));
  // By hand: a line that Apache still takes, and a home outside /var/www.
  EXPECT_THAT(Get("http://plain.example/by-hand"), HasSubstr("Location: http://elsewhere.example/"));
  EXPECT_THAT(Get("http://plain.example/"), HasSubstr("Plain text"));
  EXPECT_TRUE(Answers("http://plain.example/who.php", "PHP of boris"));
  EXPECT_THAT(Get("http://carl.example/"), AllOf(HasSubstr(" 503 "), Not(HasSubstr("not paid"))));

  EXPECT_EQ(Sh("dig +short a.example @127.0.0.1"), "192.0.2.1\n");
  EXPECT_THAT(Must("domain"), HasSubstr("a.example"));
  EXPECT_NE(InPanel("runuser -u boris -- ls /var/www/anna/data").code, 0);
  EXPECT_NE(InPanel("runuser -u anna -- ls /home/boris").code, 0);

  // The panel is in use, and the same command is given again.
  Must("webdomain.delete elid=plain.example");
  Must("cloudflare.periodic");  // its file for the web server comes with the first round, whenever that is
  Settle();
  const std::string before = Configuration();
  Migrate("import");
  Settle();
  EXPECT_EQ(Configuration(), before);
  Migrate("finish");
  EXPECT_TRUE(Answers("https://a.example/who.php", "PHP of anna"));
}

}  // namespace
