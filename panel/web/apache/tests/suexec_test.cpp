/*
 * Runs Apache with CGI scripts behind nginx on one server and checks as whom code runs, which
 * client address a script sees and which server holds which port. The software is set up once, and
 * the tests build on each other in the order they stand in: the third deletes the sites of the
 * first, takes nginx away and makes a site that the fourth then needs. Settings change through
 * panel calls, and results are read by real requests, polled where the effect may come later.
 */
#include "apache.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class SuexecBehindNginx : public web::tests::ApacheTest {
 protected:
  static void SetUpTestSuite() {
    if (!Serve({"nginx apache2 apache2-suexec-pristine", "+httpd"}, "libapache2-mod-php8.2", "", "nginx")) return;
    Software("+nginx");
    Allow("limit_cgi=on");
  }
};

TEST_F(SuexecBehindNginx, AScriptRunsAsTheOwnerAndSeesTheRealClient) {
  AddSite("cgi.example", "cgi=on secure=on");
  // Both places for a script are tried: the cgi-bin directory and a .cgi file in an ordinary
  // folder.
  for (const char* file : {"cgi-bin/who", "folder/who.cgi"}) PutScript("cgi.example", file);
  // Serves twice below: as source that must not be given out while PHP is off, and as the target
  // of another user's link.
  Put("cgi.example", "source.php", "<?php echo 'Run';");
  // With so little memory suexec would leave him out of groups.
  Put("cgi.example", "folder/.htaccess", "RLimitMEM 1000000 max\n");
  ASSERT_TRUE(Answers("https://cgi.example/cgi-bin/who", "Run by bob for 192.0.2.2, HTTPS on"));
  // On its former server nginx needed that to keep visitors out for a while.
  Sh("chmod 1700 " + Root("cgi.example"));
  // With mode 1700 nobody but the owner may enter the folder, hence the 403. The upkeep after it
  // names no site and must put the mode right by itself.
  EXPECT_THAT(Get("http://cgi.example/folder/who.cgi"), HasSubstr(" 403 "));
  Must("webdomain.upkeep");
  EXPECT_THAT(Get("http://cgi.example/folder/who.cgi", "-H 'X-Forwarded-For: 10.9.9.9' -H 'X-Forwarded-Proto: https'"),
              HasSubstr("Run by bob for 192.0.2.2, HTTPS off"));
  // Apache adds the missing slash by a redirect. It is reached by plain HTTP on an inner port, so
  // the address shows whether it still names the scheme and port that the visitor used.
  EXPECT_THAT(Get("https://cgi.example/folder"), HasSubstr("Location: https://cgi.example/folder/"));
  EXPECT_THAT(Get("http://cgi.example/server-status"), HasSubstr(" 404 "));
  EXPECT_TRUE(Soon("grep '^192.0.2.2 .*/cgi-bin/who' /var/www/httpd-logs/cgi.example.access.log"));

  // The module would run the site as the user who may enter every home.
  EXPECT_NE(Call("webdomain.edit sok=ok elid=cgi.example php=on php_mode=php_mode_mod").code, 0);
  // Without PHP the file must be denied, as it would otherwise be sent as text with its source.
  EXPECT_THAT(Get("http://cgi.example/source.php"), HasSubstr(" 403 "));
  // Its former hoster ran PHP in all pages.
  Put("cgi.example", "moved/.htaccess", "AddHandler application/x-httpd-php .html\n");
  Put("cgi.example", "moved/page.html", "Mere text");
  EXPECT_THAT(Get("http://cgi.example/moved/page.html"), HasSubstr("Mere text"));
  // Nor does PHP 7's module, which has another name, run anything as that user.
  Put("cgi.example", "moved/page.html", "Mere text<?php echo 6 * 7;");
  // The server's own programs run as that user, but not with what a customer's site tells them.
  Put("cgi.example", "lead/.htaccess",
      "RewriteEngine on\nRewriteRule ^ - [H=application/x-httpd-php]\nDirectoryIndex /own/page.html\n");
  // The copy lies outside the site and loses its .htaccess, so a run of PHP there could only come
  // from what lead/.htaccess passes on with the request.
  Sh("cp -r " + Root("cgi.example") +
     "/moved /srv/own && rm /srv/own/.htaccess && printf 'Alias /own /srv/own\\n"
     "<Directory /srv/own>\\nRequire all granted\\n</Directory>\\n' >/etc/apache2/conf-enabled/own.conf");
  // PHP 8's module is called php_module and PHP 7's php7_module. After the change, conditions in
  // the panel's configuration that named the loaded module no longer match it.
  Sh("sed -i s/php_module/php7_module/ /etc/apache2/conf-available/panvera.conf && a2enmod -q php8.2 && "
     "systemctl restart apache2");
  // Had PHP run, the tag would be gone and 42 would stand in its place.
  EXPECT_THAT(Get("http://cgi.example/moved/page.html"), HasSubstr("Mere text<?php"));
  EXPECT_THAT(Get("http://cgi.example/lead/"), HasSubstr("Mere text<?php"));
  Sh("a2dismod -q php8.2 && systemctl restart apache2");

  AddSite("thief.example", "cgi=on", "eve");
  As("eve", "ln -s " + Root("cgi.example") + "/source.php " + Root("thief.example", "eve") + "/link.txt");
  // Apache's signature below the 403 proves that Apache refused the link, and not nginx in front
  // of it.
  EXPECT_TRUE(Soon(Curl("http://thief.example/link.txt") + " | grep -A99 ' 403 '", "<address>Apache"));

  Must("webdomain.suspend elid=cgi.example");
  // Asks Apache directly, past nginx, since its own file of the site has to be suspended too.
  EXPECT_TRUE(Soon("curl -s -H 'Host: cgi.example' 127.0.0.1:8080/cgi-bin/who", "has been suspended"));
  Must("webdomain.resume elid=cgi.example");
  EXPECT_TRUE(Answers("https://cgi.example/cgi-bin/who", "Run by bob"));

  // The home of an earlier version is closed, and stays open to both servers.
  Put("cgi.example", "own.txt", "Own");
  // The restart matters because a running server keeps the groups it started with.
  Sh("gpasswd -d www-data axohomes && chown bob:axosecure /var/www/bob && chmod 501 /var/www/bob && "
     "systemctl restart apache2 nginx");
  // From 501 to 510 the right to enter moves from all others to the group axohomes.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera periodic >/dev/null; stat -c '%a %G' /var/www/bob", "510 axohomes"));
  for (const std::string server : {"192.0.2.1", "127.0.0.1:8080"})
    EXPECT_EQ(Sh("curl -sH 'Host: cgi.example' " + server + "/own.txt"), "Own") << server;

  Edit("cgi.example", "cgi=off");
  // The site has no more scripts, so neither a file nor a link of it may stay with Apache.
  EXPECT_EQ(Sh("find /etc/apache2 -name 'cgi.example*'"), "");
  EXPECT_EQ(Sh("grep ^Listen /etc/apache2/ports.conf"), "Listen 127.0.0.1:8080\n");
}

TEST_F(SuexecBehindNginx, ASiteWithoutScriptsNeverTroublesApache) {
  const Broken broken(web::tests::Apache);
  AddSite("static.example", "secure=on ssl_port=8443");
  for (const std::string step : {"suspend", "resume", "delete"}) Must("webdomain." + step + " elid=static.example");
}

TEST_F(SuexecBehindNginx, ApacheTakesThePortsWhenNginxGoes) {
  Must("webdomain.delete 'elid=cgi.example, thief.example'");
  Settle();
  Software("-nginx");
  AddSite("alone.example", "cgi=on secure=on");
  PutScript("alone.example", "who.cgi");
  EXPECT_TRUE(Answers("https://alone.example/who.cgi", "Run by bob for 192.0.2.2, HTTPS on"));
  const std::string proxied = "-H 'X-Forwarded-Proto: https' -H 'X-Forwarded-For: 198.51.100.7'";
  // Nothing stands in front of Apache now, so the same headers come from the client and must not
  // count.
  EXPECT_THAT(Get("http://alone.example/who.cgi", proxied), HasSubstr("for 192.0.2.2, HTTPS off"));
  const std::string proxy = "/etc/apache2/conf-enabled/proxy.conf";
  Sh("printf 'RemoteIPHeader X-Forwarded-For\nRemoteIPTrustedProxy 192.0.2.2\n' >" + proxy + " && apachectl graceful");
  EXPECT_TRUE(Answers("http://alone.example/who.cgi", "for 198.51.100.7, HTTPS on", proxied));
  // Who only keeps a connection for his next request leaves his place to whoever waits.
  Sh("printf 'MaxRequestWorkers 3\nKeepAliveTimeout 60\n' >" + proxy + " && systemctl restart apache2");
  // Eight connections stay open after their answers. If each kept its worker for the 60 seconds,
  // three would take all of them and the fourth would get nothing within its 20. The 12 bytes read
  // are "HTTP/1.1 200".
  Sh("for i in 1 2 3 4 5 6 7 8; do exec {fd}<>/dev/tcp/192.0.2.1/80; "
     "printf 'GET / HTTP/1.1\\r\\nHost: alone.example\\r\\n\\r\\n' >&$fd; timeout 20 head -c 12 <&$fd; done");
  Sh("rm " + proxy + " && systemctl restart apache2");
}

TEST_F(SuexecBehindNginx, ApacheLeavesAPortToAContainerThatHasIt) {
  // Takes 8080 before nginx comes back, so Apache has to move on to 8081 when it makes way.
  Sh("systemd-run python3 -m http.server 8080");
  ASSERT_TRUE(Soon("ss -Htln sport = 8080", "8080"));
  Software("+nginx");
  EXPECT_TRUE(Answers("https://alone.example/who.cgi", "Run by bob for 192.0.2.2, HTTPS on"));
  EXPECT_EQ(Sh("grep ^Listen /etc/apache2/ports.conf"), "Listen 127.0.0.1:8081\n");
}

}  // namespace
