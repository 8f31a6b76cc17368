/*
 * Installs and removes Perl and Python packages through the panel's lists, on a host that the
 * suite sets up once. A package is worked on after the call has returned, so the test polls a list
 * until a row reads as wanted, and then loads the modules themselves.
 */
#include <web/tests/sites.h>

namespace {

using testing::HasSubstr;

class Extensions : public web::tests::SiteTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nginx logrotate", .offered = "libjson-xs-perl libxml-simple-perl python3-pymysql"}))
      return;
    Software("+nginx");
  }

  /// A row tells whether its package is installed, is being worked on, and has failed.
  static testing::AssertionResult Becomes(const std::string& page, const std::string& row) {
    return Soon("sbin/axoctl -m panvera " + page + " | tr -s ' '", row);
  }
};

TEST_F(Extensions, PackagesComeAndGoUnlessOthersNeedThem) {
  // The host doesn't offer libnone-perl, so its installation has to fail.
  Sh("sed -i 's|<mirror>libjson-xs-perl</mirror>|&<mirror>libcommon-sense-perl</mirror><mirror>libnone-perl</mirror>|' "
     "etc/templates/extensions.xml");
  // One foreign name spoils the whole request: the first package is on offer, and still stays at
  // "no no no".
  for (const std::string func : {"install", "uninstall"})
    EXPECT_THAT(Call("perlext." + func + " 'elid=libxml-simple-perl, nginx'").text, HasSubstr("doesn't offer"));
  EXPECT_THAT(Must("perlext | tr -s ' '"), HasSubstr("libxml-simple-perl no no no"));

  Must("perlext.install 'elid=libnone-perl, libjson-xs-perl'");
  Must("pythonext.install elid=python3-pymysql");
  ASSERT_TRUE(Becomes("perlext", "libnone-perl no no yes"));
  ASSERT_TRUE(Becomes("perlext", "libjson-xs-perl yes no no"));
  ASSERT_TRUE(Becomes("pythonext", "python3-pymysql yes no"));
  Sh("perl -MJSON::XS -e1 && /usr/bin/python3 -c 'import pymysql'");
  EXPECT_EQ(Must("perlext filter=on install=yes extname=json-xs | cut -d' ' -f1"), "name\nlibjson-xs-perl\n");

  // libjson-xs-perl depends on this one, so the refusal has to name it.
  EXPECT_THAT(Call("perlext.uninstall elid=libcommon-sense-perl").text, HasSubstr("need it: libjson-xs-perl"));
  Must("pythonext.uninstall elid=python3-pymysql");
  EXPECT_TRUE(Becomes("pythonext", "python3-pymysql no no no"));
}

}  // namespace
