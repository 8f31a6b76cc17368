#include <web/php/tests/php.h>

#include <regex>

namespace {

using testing::HasSubstr;

/// A site behind Cloudflare, on each set-up of web servers in turn.
struct Visitors : web::tests::PhpTest {
  static void SetUpTestSuite() { ServeThreeModes(); }

  /// Whom the site's PHP and its log take for the visitor when that host asks for a visitor's sake.
  static std::string Seen(const std::string& host, const std::string& visitor = "203.0.113.7") {
    static int count = 0;
    const std::string mark = "visit" + std::to_string(++count);
    const std::string answer =
        Get("http://shop.example/who.php?" + mark, "--interface " + host + " -H 'CF-Connecting-IP: " + visitor + "'");
    const auto at = answer.find("For ");
    EXPECT_TRUE(Soon("grep -h " + mark + " /var/www/httpd-logs/shop.example.access.log"));
    return (at == std::string::npos ? answer : answer.substr(at + 4)) + " " +
           Sh("grep -h " + mark + " /var/www/httpd-logs/shop.example.access.log | cut -d' ' -f1 | tr '\\n' ' '");
  }
};

TEST_F(Visitors, AreKnownByTheirOwnAddressesAndOnlyCloudflareIsBelieved) {
  Sh("ip -n outside address add 173.245.48.9/32 dev $(ip -n outside -o route get 192.0.2.1 | grep -oP 'dev \\K\\S+')");
  const struct {
    const char *software, *php;
  } servers[] = {{"", "php_mode_fcgi_nginxfpm"}, {"", "php_mode_mod"}, {"-phpfpm -nginx", "php_mode_mod"}};
  AddSite("shop.example", "php=on php_mode=php_mode_mod");
  Put("shop.example", "who.php", "<?php echo 'For ', $_SERVER['REMOTE_ADDR'];");
  Put("shop.example", "how.php", "<?php echo 'By ', $_SERVER['HTTP_X_FORWARDED_PROTO'];");
  for (const auto& [software, php] : servers) {
    SCOPED_TRACE(std::string(software) + " " + php);
    if (*software) Software(software);
    Must("cloudflare.periodic");
    Edit("shop.example", std::string("php_mode=") + php);
    EXPECT_EQ(Seen("173.245.48.9"), "203.0.113.7 203.0.113.7 ");
    EXPECT_EQ(Seen("192.0.2.2"), "192.0.2.2 192.0.2.2 ");
    // Cloudflare's "Flexible" asks by HTTP for those who come by HTTPS. A site that sends them there again never opens.
    EXPECT_THAT(Get("http://shop.example/how.php",
                    "--interface 173.245.48.9 -H 'CF-Connecting-IP: 203.0.113.7' -H 'X-Forwarded-Proto: https'"),
                HasSubstr("By https"));
  }
  // The panel's own round and ours may meet.
  const std::regex both("[^\n]*'thread' Value: 'cloudflare[^\n]*\n");
  EXPECT_THAT(std::regex_replace(Complaints(), both, ""), Not(HasSubstr("ERROR")));
}

}  // namespace
