#pragma once
#include <web/tests/sites.h>

namespace web::tests {

class PhpTest : public SiteTest {
 protected:
  /// Gives the panel the function "directive".
  static void AddSetter() {
    AddModule("php_setter");
    Restart();
  }

  /// For a SetUpTestSuite: a server with that software, and bob and eve with those rights. All get the same packages,
  /// for a set with PHP takes minutes to install.
  static bool ServePhp(const std::string& software, const std::string& rights) {
    if (!Host({.installed = "nginx apache2 libapache2-mpm-itk libapache2-mod-php8.2 logrotate " +
                            std::string(PhpFpmPackages),
               .offered = "php8.2-bcmath php8.2-mysql"}))
      return false;
    Software(software);
    for (const char* user : {"bob", "eve"}) AddUser(user, "limit_webdomains= limit_ssl=on " + rights);
    return true;
  }
  static bool ServeFpm() { return ServePhp("+nginx +php +phpfpm", "limit_php_mode_fcgi_nginxfpm=on"); }
  static bool ServeThreeModes() {
    return ServePhp("+httpd-itk +nginx +php +phpfpm",
                    "limit_php_mode_mod=on limit_php_mode_cgi=on limit_php_mode_fcgi_nginxfpm=on");
  }

  /// The row of a list that has the cell, in XML without blanks; empty when there is none.
  static std::string Row(const std::string& list, const std::string& cell) {
    std::string all = Must("-o xml " + list);
    std::erase_if(all, [](char letter) { return letter == ' ' || letter == '\n'; });
    const size_t at = all.find("<elem>" + cell);
    return at == std::string::npos ? "" : all.substr(at, all.find("</elem>", at) - at);
  }

  /// A site of each, bob.NAME and eve.NAME, with the scripts that the tests ask.
  static void AddSites(const std::string& name, const std::string& mode,
                       const std::vector<std::string>& users = {"bob", "eve"}) {
    for (const auto& user : users) {
      const std::string site = user + "." + name;
      AddSite(site, "php=on basedir=off php_mode=" + mode, user);
      Put(site, "who.php",
          "<?php session_start(); file_put_contents(__DIR__ . '/written', 'x');"
          "echo 'Run by ', posix_getpwuid(posix_geteuid())['name'], ' in ', PHP_SAPI;",
          user);
      Put(site, "info.php", "<?php phpinfo();", user);
      Put(site, "ini.php", "<?php echo '[', ini_get($_GET['name']), ']';", user);
    }
  }

  static testing::AssertionResult Has(const std::string& site, const std::string& name, const std::string& value) {
    return Answers("http://" + site + "/ini.php?name=" + name, "[" + value + "]");
  }

  /// A script that names no sender sends as the webmaster, if his mail is here, and one that names its own as that.
  static testing::AssertionResult MailsAsItself(const std::string& site) {
    Sh("printf '#!/bin/sh\necho \"[$*]\" >&3\n' >/usr/sbin/sendmail; chmod 755 /usr/sbin/sendmail");
    Put(site, "mail.php",
        "<?php foreach (['', '-fown@x.example'] as $sender) passthru(ini_get('sendmail_path') . \" $sender 3>&1\");",
        "eve");
    const std::string page = "http://" + site + "/mail.php", own = "\n[-t -i -fown@x.example]\n";
    if (auto elsewhere = Answers(page, "[-t -i]" + own); !elsewhere) return elsewhere;
    As("eve", "mkdir -p ~eve/email/" + site);
    return Answers(page, "[-f webmaster@" + site + " -t -i]" + own);
  }

  /// Has bob's site as programs do that put up a new version beside the old one: a link to its folder "old", beside
  /// which there is "new".
  static void KeepTwoVersions(const std::string& site, const std::string& script) {
    As("bob", "touch -d yesterday " + Root(site) + "/" + script);  // a fresh file isn't cached
    As("bob", "cd " + Root(site) + "/.. && cp -a " + site + " new && mv " + site + " old && ln -s old " + site);
  }

  /// What every mode promises. Leaves bob's site without PHP.
  static void ExpectSitesApart(const std::string& name, const std::string& sapi) {
    using testing::HasSubstr;
    const std::string bobs = "bob." + name, eves = "eve." + name, secret = Root(bobs) + "/secret.php";
    ASSERT_TRUE(Answers("http://" + eves + "/who.php", "Run by eve in " + sapi));
    ASSERT_TRUE(Answers("http://" + bobs + "/who.php", "Run by bob in " + sapi));
    EXPECT_EQ(Sh("stat -c %U " + Root(bobs) + "/written"), "bob\n");
    EXPECT_TRUE(Has(bobs, "mail.mixed_lf_and_crlf", "1")) << "Exim would lose lines of their letters";

    // PHP doesn't cache a file that was written a moment ago.
    Put(bobs, "secret.php", "<?php echo 'The password';");
    Put(bobs, "reader.php", "<?php include '" + secret + "';");
    As("bob", "chmod 600 " + secret + " && touch -d yesterday " + secret);
    EXPECT_TRUE(Answers("http://" + bobs + "/reader.php", "The password"));
    Put(eves, "thief.php",
        "<?php ob_start(); @include '" + secret + "'; @readfile('" + secret +
            "'); "
            "$cached = array_keys(@opcache_get_status()['scripts'] ?? []);"
            "echo 'Got [', ob_get_clean(), join(preg_grep('/bob/', $cached)), ']';",
        "eve");
    EXPECT_TRUE(Answers("http://" + eves + "/thief.php", "Got []"));
    // Only with PHP-FPM are his compiled scripts kept there, for himself.
    EXPECT_EQ(ShareInMemory("The password"), sapi == "fpm-fcgi" ? "bob\n" : "");

    // SOAP's descriptions of services lie in no folder that others write to. The module's sites name theirs.
    Put(eves, "soap.php", "<?php echo 'In ', get_cfg_var('soap.wsdl_cache_dir');", "eve");
    EXPECT_TRUE(
        Answers("http://" + eves + "/soap.php", sapi == "apache2handler" ? "In /../bin-tmp" : "In /var/www/eve/"));

    // What programs keep for a moment lies where no neighbour can put it first, and uploads come when that is gone.
    Put(eves, "temporary.php", "<?php echo 'In ', dirname($_FILES['file']['tmp_name']), sys_get_temp_dir();", "eve");
    const std::string own = sapi == "apache2handler" ? "/var/www/eve/data/mod-tmp" : "/var/www/php-bin-tmp/eve";
    As("eve", "cd /var/www/eve/data; [ ! -e bin-tmp ] || mv bin-tmp was-tmp");
    EXPECT_TRUE(Answers("http://" + eves + "/temporary.php", "In " + own + own, "-F file=@/etc/hostname"));
    As("eve", "cd /var/www/eve/data; [ ! -e was-tmp ] || mv was-tmp bin-tmp");

    // PHP's own program runs any file, so no such rule of an application may lead a visitor there.
    Put(eves, "blog/.htaccess", "RewriteEngine On\nRewriteRule (.*[.]php)$ /$1 [L]\n", "eve");
    Put(eves, "photo.jpg", "<?php echo 'Run by ', get_current_user();", "eve");
    EXPECT_TRUE(Answers("http://" + eves + "/blog/who.php", "Run by eve"));
    for (const std::string folder : {"cgi-bin", "php-bin"})
      EXPECT_THAT(Get("http://" + eves + "/blog/" + folder + "/php/photo.jpg/x.php"), Not(HasSubstr("Run by")));

    Edit(bobs, "php=off");
    EXPECT_TRUE(Soon(Curl("http://" + bobs + "/who.php") + " | grep -E '^HTTP.* 40[34] '"));
    EXPECT_THAT(Get("http://" + bobs + "/who.php"), Not(HasSubstr("<?php")));
  }
};

}  // namespace web::tests
