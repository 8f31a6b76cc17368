#include "php.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Extensions : public web::tests::PhpTest {
 protected:
  static void SetUpTestSuite() {
    if (!ServeThreeModes()) return;
    AddSites("fpm", "php_mode_fcgi_nginxfpm", {"bob"});
    AddSites("cgi", "php_mode_cgi");
    AddSites("mod", "php_mode_mod", {"bob"});
  }

  static std::string Extension(const std::string& name, const std::string& more = "") {
    return Row("phpextensions " + more, "<name>" + name + "<");
  }

  /// Has a package installed or removed, and waits for the task.
  static void Package(const std::string& work, const std::string& name) {
    Must("phpextensions." + work + " elid=" + name);
    for (int waited = 0; Must("phpextensions").find("unknown") != std::string::npos; waited += 3) {
      ASSERT_LT(waited, 300);
      Sh("sleep 3");
    }
  }

  static testing::AssertionResult Loads(const std::string& site, const std::string& name, bool loaded = true) {
    return Soon("page=$(" + Curl("http://" + site + "/info.php") + ") && echo \"$page\" | grep -q module_core && " +
                "echo \"$page\" | grep -c 'name=\"module_" + name + "\"' | grep -x " + (loaded ? "1" : "0"));
  }

  /// What PHP says at its start with the files of each mode.
  static std::string Warnings() {
    return Sh("for mode in cgi fpm apache2; do PHP_INI_SCAN_DIR=/etc/php/8.2/$mode/conf.d php -r ''; done 2>&1");
  }
};

TEST_F(Extensions, ComeAndGoWithAllThatBelongsToThem) {
  EXPECT_THAT(Extension("mysql"), HasSubstr("<package_uninstalled>on<"));
  Package("install", "mysql");
  for (const char* site : {"bob.fpm", "bob.cgi", "bob.mod"}) EXPECT_TRUE(Loads(site, "mysqli")) << site;

  Must("phpextensions.suspend elid=mysqlnd");
  for (const char* site : {"bob.fpm", "bob.cgi", "bob.mod"}) {
    EXPECT_TRUE(Loads(site, "mysqli", false)) << site;
    Put(site, "has.php", "<?php echo extension_loaded('mysqli') ? 'It is there' : 'It is missing';");
    Sh("touch -d '1 hour ago' /var/www/bob/data/www/" + std::string(site) + "/has.php");  // PHP keeps no newer ones
    EXPECT_TRUE(Answers("http://" + std::string(site) + "/has.php", "It is missing"));
  }
  EXPECT_THAT(Extension("pdo_mysql"), HasSubstr("<enabled>off<"));
  EXPECT_NE(Call("phpextensions.resume su=bob elid=mysqli").code, 0);  // it needs another

  Must("phpextensions.resume 'elid=mysqli, pdo_mysql'");
  for (const char* site : {"bob.fpm", "bob.cgi"}) EXPECT_TRUE(Loads(site, "pdo_mysql")) << site;
  for (const std::string site : {"bob.fpm", "bob.cgi", "bob.mod"})
    EXPECT_TRUE(Answers("http://" + site + "/has.php", "It is there"));
  EXPECT_THAT(Sh("php -m"), HasSubstr("mysqli"));  // for jobs
  EXPECT_EQ(Warnings(), "");

  Package("uninstall", "mysqli");
  EXPECT_THAT(Extension("mysql"), AllOf(HasSubstr("<package_uninstalled>on<"), Not(HasSubstr("failed"))));
  EXPECT_EQ(Warnings(), "");
  Package("install", "mysql");
  EXPECT_TRUE(Loads("bob.fpm", "mysqli"));
}

TEST_F(Extensions, AUserSwitchesOnForHimselfWhatTheServerDoesNotLoad) {
  Sh("rm /etc/php/8.2/*/conf.d/20-calendar.ini");  // leaves a library that nothing loads
  Must("phpextensions.resume elid=calendar");
  EXPECT_NE(Call("phpextensions.suspend su=bob elid=calendar").code, 0);
  Must("phpextensions.suspend elid=calendar");
  Must("phpextensions.resume su=bob elid=calendar");
  EXPECT_THAT(Extension("calendar", "su=bob"), AllOf(HasSubstr("<user_included>on<"), HasSubstr("<state>enable<")));
  EXPECT_TRUE(Loads("bob.cgi", "calendar"));
  EXPECT_TRUE(Loads("eve.cgi", "calendar", false));
  Must("phpextensions.suspend su=bob elid=calendar");
  EXPECT_TRUE(Loads("bob.cgi", "calendar", false));
}

TEST_F(Extensions, AZendExtensionComesBackAsOne) {
  Must("phpextensions.suspend elid=opcache");
  EXPECT_THAT(Extension("opcache", "su=bob"), HasSubstr("<enabled>off</enabled><button_enabled>none<"));
  Must("phpextensions.resume elid=opcache");
  EXPECT_EQ(Warnings(), "");
  EXPECT_TRUE(Loads("bob.cgi", "zend+opcache"));
}

TEST_F(Extensions, WhatCannotBeDoneIsSaid) {
  EXPECT_THAT(Call("phpextensions.uninstall elid=opcache").text, HasSubstr("php8.2-cgi"));
  EXPECT_THAT(Extension("opcache"), HasSubstr("<enabled>on<"));
  for (const std::string attempt :
       {"suspend elid=json", "resume elid=soap", "resume elid=../x", "install elid=soap su=bob"})
    EXPECT_NE(Call("phpextensions." + attempt).code, 0) << attempt;
  Package("install", "soap");  // no source has it
  EXPECT_THAT(Extension("soap"), HasSubstr("<failed>on<"));
}

}  // namespace
