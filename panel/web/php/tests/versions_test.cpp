#include "php.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The system's PHP, and beside it that of stand_in.sh.
class Versions : public web::tests::PhpTest {
 protected:
  static void SetUpTestSuite() {
    if (!ServeThreeModes()) return;
    Sh("sh " + testkit::Quote(testkit::SourceDir() + "/panel/web/php/tests/stand_in.sh"));
    Sh("sbin/feature +tvo-php82 +tvo-php82-fpm +tvo-php82-mod-apache");
    AddSites("fpm", "php_mode_fcgi_nginxfpm");
  }

  static testing::AssertionResult Runs(const std::string& site, bool alternative) {
    return Has(site, "user_agent", alternative ? "alternative" : "");
  }
  static std::string Refusal(const std::string& fields) {
    return Call("feature.edit sok=ok elid=altphp82 " + fields).text;
  }
};

TEST_F(Versions, AUserTakesHisPoolToAnotherVersionAndBack) {
  Must("phpconf.settings sok=ok su=bob memory_limit=77 post_max_size=150 upload_max_filesize=150");
  ASSERT_TRUE(Runs("bob.fpm", false));
  Must("setuserfpm su=bob elid=tvo-php82 user=eve");
  Must("phpconf.settings sok=ok su=eve memory_limit=78");  // her reload must not put off the one that frees his socket
  EXPECT_TRUE(Runs("bob.fpm", true));
  EXPECT_TRUE(Runs("eve.fpm", false));
  EXPECT_TRUE(Answers("http://bob.fpm/who.php", "Run by bob in fpm-fcgi"));
  EXPECT_TRUE(Has("bob.fpm", "memory_limit", "77M"));
  Sh("truncate -s 140M /tmp/large");
  EXPECT_TRUE(Answers("http://bob.fpm/who.php", "Run by bob", "-T /tmp/large"));
  EXPECT_THAT(Row("phpversions su=bob", "<key>tvo-php82<"), AllOf(HasSubstr("(alt)"), HasSubstr("<default_fpm>")));
  EXPECT_EQ(Sh("systemctl is-enabled php-fpm82"), "enabled\n");
  Sh("echo 'user_agent = renewed' >/opt/php82/etc/php.d/30-by-apt.ini && sbin/phpmasters.sh --tidy");
  EXPECT_TRUE(Has("bob.fpm", "user_agent", "renewed"));
  Sh("rm /opt/php82/etc/php.d/30-by-apt.ini && sbin/phpmasters.sh --tidy");
  EXPECT_THAT(Refusal("package_tvophp82_fpm=off"), HasSubstr("bob"));
  EXPECT_THAT(Must("-o xml feature.edit elid=altphp82"), HasSubstr("<fpm_users>bob<"));

  // Somebody removes the package, and "Problems" says how it comes back.
  Sh("systemctl stop php-fpm82 && apt-get -qq remove tvo-php82-fpm && systemctl reload php8.2-fpm");
  EXPECT_THAT(Get("http://bob.fpm/who.php"), HasSubstr(" 502 "));
  Sh("sbin/feature +tvo-php82-fpm");
  EXPECT_TRUE(Runs("bob.fpm", true));

  // His last site takes the pool with it, and his first brings it to the version that he has then.
  Edit("bob.fpm", "php=on php_mode=php_mode_cgi");
  EXPECT_TRUE(Soon("! systemctl is-active php-fpm82 && ! test -e /var/www/php-fpm/bob.sock"));
  Edit("bob.fpm", "php=on php_mode=php_mode_fcgi_nginxfpm");
  EXPECT_TRUE(Runs("bob.fpm", true));

  Must(
      "user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_mod=on limit_php_mode_cgi=on "
      "limit_php_mode_fcgi_nginxfpm=on limit_php_fpm_version=native");
  EXPECT_TRUE(Has("bob.fpm", "memory_limit", "77M"));
  EXPECT_TRUE(Answers("http://bob.fpm/who.php", "Run by bob", "-T /tmp/large"));

  EXPECT_THAT(Must("preset.edit"), HasSubstr("limit_php_mode_mod: on"));  // as in the form of a new user
  // A preset's version is for those who are made from it.
  const std::string limits =
      "limit_php_mode_fcgi_nginxfpm=on limit_php_mode_cgi=on limit_webdomains= limit_php_fpm_version=tvo-php82";
  Must("preset.edit sok=ok name=modern " + limits);
  EXPECT_THAT(Must("user.edit elid=bob sv_field=preset preset=modern"), HasSubstr("limit_php_fpm_version: native"));
  Must("user.edit sok=ok elid=bob preset=modern");
  Must("preset.edit sok=ok elid=modern name=modern apply=on " + limits);
  Must("user.edit sok=ok elid=bob passwd=another-secret");
  EXPECT_TRUE(Runs("bob.fpm", false));
  EXPECT_NE(Call("setuserfpm su=bob elid=tvo-php99").code, 0);
  EXPECT_THAT(Call("preset.edit sok=ok elid=modern name=modern apply=on limit_webdomains=0").text,
              testing::AllOf(HasSubstr("\"bob\" can't get"), HasSubstr("with a limit of 0")));
}

TEST_F(Versions, ARestoredUserRunsPhpAsBefore) {
  AddUser("ann", "limit_php_mode_fcgi_nginxfpm=on limit_php_mode=php_mode_fcgi_nginxfpm");
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must("user.delete elid=ann");
  Must("backup2.metadata command=restore report_owner=root ours=on user=ann filename=tmp/ann.xml");
  EXPECT_THAT(Must("user.edit elid=ann"), HasSubstr("limit_php_mode: php_mode_fcgi_nginxfpm"));
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"), Not(HasSubstr("<elem")));
}

TEST_F(Versions, NoCustomerIsInAnothersWay) {
  AddSites("apart", "php_mode_fcgi_nginxfpm");
  for (const std::string user : {"bob", "eve"}) Must("setuserfpm su=" + user + " elid=native");
  Put("bob.apart", "slow.php", "<?php touch('begun'); sleep(5); echo 'Finished by ', ini_get('user_agent');");
  ASSERT_TRUE(Runs("bob.apart", false));
  // Each goes to the other version and back while the other one's requests go on.
  const std::string ask = "-o /dev/null -w '%{http_code}\\n'";
  Sh("(while [ ! -e /tmp/enough ]; do " + Curl("http://bob.apart/who.php", ask) + "; " +
     Curl("http://eve.apart/who.php", ask) + "; done) >/tmp/codes 2>&1 & true");
  // Who comes back at once must not lose his PHP as the version that he had left ends. Changes wait for each other.
  Must("setuserfpm su=bob elid=tvo-php82");
  EXPECT_TRUE(Runs("bob.apart", true));
  Must("phpconf.settings sok=ok su=eve memory_limit=79");
  for (const std::string version : {"native", "tvo-php82"}) Must("setuserfpm su=bob elid=" + version);
  for (const std::string version : {"native", "tvo-php82"}) {
    Settle();
    Sh("rm -f " + Root("bob.apart") + "/begun; " + Curl("http://bob.apart/slow.php") + " >/tmp/slow 2>&1 & true");
    ASSERT_TRUE(Soon("test -e " + Root("bob.apart") + "/begun"));
    for (const std::string user : {"eve", "bob"}) Must("setuserfpm su=" + user + " elid=" + version);
    EXPECT_TRUE(Soon("cat /tmp/slow", "Finished by"));
    for (const std::string site : {"bob.apart", "eve.apart"}) EXPECT_TRUE(Runs(site, version != "native"));
  }
  Sh("touch /tmp/enough");
  EXPECT_EQ(Sh("sort -u /tmp/codes"), "200\n") << Sh("tail -n 5 /var/www/httpd-logs/*error.log");
  ExpectSitesApart("apart", "fpm-fcgi");
  for (const std::string user : {"bob", "eve"}) Must("setuserfpm su=" + user + " elid=native");
}

TEST_F(Versions, ASiteHasAVersionWithItsOwnSettingsAndExtensions) {
  AddSites("cgi", "php_mode_cgi");
  Edit("bob.cgi", "php_cgi_version=tvo-php82");
  Must("phpconf.edit sok=ok plid=tvo-php82 elid=precision value=9");
  EXPECT_TRUE(Runs("bob.cgi", true));
  EXPECT_TRUE(Has("bob.cgi", "opcache.lockfile_path", "/var/lib/php/sessions"));  // there nobody else finds it
  EXPECT_TRUE(Has("bob.cgi", "precision", "9"));
  EXPECT_TRUE(Has("bob.cgi", "memory_limit", "77M")) << "his settings stay with the former version";
  EXPECT_TRUE(Has("eve.cgi", "precision", "14"));

  Must("phpextensions.resume plid=tvo-php82 elid=ctype");
  Must("phpextensions.suspend plid=tvo-php82 elid=posix");
  EXPECT_THAT(Get("http://bob.cgi/info.php"), AllOf(HasSubstr("module_ctype"), Not(HasSubstr("module_posix"))));
  EXPECT_THAT(Row("phpextensions elid=tvo-php82", "<name>ctype<"), HasSubstr("<enabled>on<"));
  EXPECT_THAT(Call("feature.suspend elid=altphp82").text, HasSubstr("Sites still run"));
}

TEST_F(Versions, ApacheRunsOneVersionForAll) {
  AddSites("mod", "php_mode_mod", {"eve"});
  Must("setapache elid=tvo-php82");
  EXPECT_TRUE(Runs("eve.mod", true));
  EXPECT_TRUE(Has("eve.mod", "opcache.file_cache_only", "1"));
  EXPECT_THAT(Refusal("package_tvophp82_mod_apache=off"), HasSubstr("Apache runs this version"));
  const std::string change = "feature.edit sok=ok elid=web packagegroup_apache=httpd";
  EXPECT_THAT(Call(change).text, HasSubstr("in use: eve.mod"));
  Must("webdomain.edit sok=ok elid=eve.mod php=off");
  EXPECT_THAT(Call(change).text, HasSubstr("alternative version"));
  Must("webdomain.edit sok=ok elid=eve.mod php=on");
  Must("setapache elid=native");
  EXPECT_TRUE(Runs("eve.mod", false));

  Sh("echo 'LoadModule php_module /nowhere.so' >/etc/apache2/mods-available/php82.load");
  EXPECT_NE(Call("setapache elid=tvo-php82").code, 0);
  EXPECT_EQ(Sh("cd /etc/apache2/mods-enabled && echo php*"), "php8.2.conf php8.2.load\n");
}

}  // namespace
