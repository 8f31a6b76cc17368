#include "php.h"

namespace {

class InsideApache : public web::tests::PhpTest {
 protected:
  static void SetUpTestSuite() {
    if (Serve(web::tests::NginxBeforeApache, "php8.2-cgi php8.2-cli libapache2-mod-php8.2", "+php"))
      Prepare("limit_php_mode_mod=on limit_php_mode_cgi=on");
  }
};

TEST_F(InsideApache, TheModuleAndCgiRunEachSiteAsItsOwnerAndKeepNeighboursOut) {
  AddSites("mod", "php_mode_mod");
  AddSites("cgi", "php_mode_cgi");
  EXPECT_THAT(Must("directive name=memory_limit value=200M"), testing::HasSubstr("apache: 200M no"));
  EXPECT_TRUE(Has("eve.mod", "memory_limit", "200M"));
  ExpectSitesApart("mod", "apache2handler");
  ExpectSitesApart("cgi", "cgi-fcgi");
}

}  // namespace
