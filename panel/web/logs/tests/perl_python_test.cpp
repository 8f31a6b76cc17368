#include <web/tests/sites.h>

namespace {

using testing::HasSubstr;

class Extensions : public web::tests::SiteTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nginx logrotate", .offered = "libjson-xs-perl libxml-simple-perl python3-pymysql"})) return;
    Software("+nginx");
  }

  static testing::AssertionResult Becomes(const std::string& page, const std::string& row) {
    return Soon("sbin/axoctl -m panvera " + page, "name=" + row);
  }
};

TEST_F(Extensions, PackagesComeAndGoUnlessOthersNeedThem) {
  Sh("sed -i 's|<mirror>libjson-xs-perl</mirror>|&<mirror>libcommon-sense-perl</mirror><mirror>libnone-perl</mirror>|' "
     "etc/templates/extensions.xml");
  for (const std::string func : {"install", "uninstall"})
    EXPECT_THAT(Call("perlext." + func + " 'elid=libxml-simple-perl, nginx'").text, HasSubstr("doesn't offer"));
  EXPECT_THAT(Must("perlext"), HasSubstr("name=libxml-simple-perl install=no instnow=no warning=no"));

  Must("perlext.install 'elid=libnone-perl, libjson-xs-perl'");
  Must("pythonext.install elid=python3-pymysql");
  ASSERT_TRUE(Becomes("perlext", "libnone-perl install=no instnow=no warning=yes"));
  ASSERT_TRUE(Becomes("perlext", "libjson-xs-perl install=yes instnow=no warning=no"));
  ASSERT_TRUE(Becomes("pythonext", "python3-pymysql install=yes instnow=no"));
  Sh("perl -MJSON::XS -e1 && /usr/bin/python3 -c 'import pymysql'");
  EXPECT_EQ(Must("perlext filter=on install=yes extname=json-xs"),
            "name=libjson-xs-perl install=yes instnow=no warning=no\n");

  EXPECT_THAT(Call("perlext.uninstall elid=libcommon-sense-perl").text, HasSubstr("need it: libjson-xs-perl"));
  Must("pythonext.uninstall elid=python3-pymysql");
  EXPECT_TRUE(Becomes("pythonext", "python3-pymysql install=no instnow=no warning=no"));
}

}  // namespace
