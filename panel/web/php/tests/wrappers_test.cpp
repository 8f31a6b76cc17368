#include "php.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class Wrappers : public web::tests::PhpTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = std::string(web::tests::PhpFpmPackages) + " nginx apache2 apache2-suexec-pristine "
                                                                      "libapache2-mod-fcgid libapache2-mod-svn "
                                                                      "libapache2-mod-wsgi-py3 logrotate subversion"}))
      return;
    Sh("a2enmod -q proxy_fcgi");  // as the package of PHP-FPM advises
    Software("+httpd +nginx +php +phpfpm");
    AddSetter();
    for (const char* user : {"bob", "eve"})
      AddUser(user, "limit_webdomains= limit_cgi=on limit_php_mode_cgi=on limit_php_mode_fcgi_apache=on");
    AddSites("cgi", "php_mode_cgi");
    AddSites("fcgi", "php_mode_fcgi_apache");
  }

  static bool IsOneFile(const std::string& user) {
    return InPanel("[ /var/www/php-bin/" + user + "/php.ini -ef /var/www/" + user + "/data/php-bin/php.ini ]").code ==
           0;
  }
};

TEST_F(Wrappers, AValueOfTheServerReachesThoseWhoHaveNoneOfTheirOwn) {
  EXPECT_THAT(Must("directive user=bob name=memory_limit value=77M"), HasSubstr("cgi: 77M no"));
  Must("directive name=memory_limit value=200M");
  for (const std::string mode : {"cgi", "fcgi"}) {
    EXPECT_TRUE(Has("bob." + mode, "memory_limit", "77M"));
    EXPECT_TRUE(Has("eve." + mode, "memory_limit", "200M"));
  }
  // After an update the next save of a site gives its owner a folder for temporary files.
  Sh("cd /var/www; rm -r php-bin-tmp/bob; text=$(grep -v ^sys_temp php-bin/bob/php.ini); echo \"$text\" "
     ">php-bin/bob/php.ini");
  Edit("bob.cgi", "php=on");
  EXPECT_TRUE(Has("bob.cgi", "sys_temp_dir", "/var/www/php-bin-tmp/bob"));
  EXPECT_TRUE(IsOneFile("bob") && IsOneFile("eve"));
  EXPECT_THAT(Get("http://bob.cgi/php-bin/php.ini"), Not(HasSubstr("memory_limit")));

  Must("directive user=bob name=upload_tmp_dir value=/tmp");
  EXPECT_THAT(Must("directive user=bob name=upload_tmp_dir drop=on"), HasSubstr("/var/www/bob/data/bin-tmp/"));
}

TEST_F(Wrappers, ScriptsOfAnAutomaticSubdomainFindTheFilesInItsFolder) {
  for (const std::string site : {"bob.cgi", "bob.fcgi"}) {
    Edit(site, "'aliases=*." + site + "' autosubdomain=autosubdomain_subdir");
    for (const std::string folder : {"", "/shop"})
      Put(site, folder + "/root.php", "<?php echo '[', $_SERVER['DOCUMENT_ROOT'], ']';");
    EXPECT_TRUE(Answers("http://shop." + site + "/root.php", "[" + Root(site) + "/shop]"));
    EXPECT_TRUE(Answers("http://" + site + "/root.php", "[" + Root(site) + "]"));
    Edit(site, "aliases= autosubdomain=off");
  }
}

// PHP believes a link for two minutes.
TEST_F(Wrappers, ANewVersionRunsOnceTheSitesLinkLeadsThere) {
  const std::string site = Root("bob.fcgi"), page = "http://bob.fcgi/version.php",
                    ini = "/etc/php/8.2/cgi/conf.d/99-size.ini";
  Sh("echo 'realpath_cache_size = 0' >" + ini + "; systemctl restart apache2");
  Put("bob.fcgi", "version.php", "<?php echo 'This is ', basename(__DIR__);");
  KeepTwoVersions("bob.fcgi", "version.php");
  ASSERT_TRUE(Answers(page, "This is old"));
  As("bob", "ln -sfn new " + site);
  EXPECT_THAT(Sh(Curl(page)), HasSubstr("This is new"));
  As("bob", "cd " + site + "/.. && rm bob.fcgi && mv old bob.fcgi");
  Sh("rm " + ini + "; systemctl restart apache2");
}

TEST_F(Wrappers, EachSiteMailsAsItselfThoughTheyShareOnePhp) {
  EXPECT_TRUE(MailsAsItself("eve.cgi"));
  const std::string job = "runuser -u eve -- php -r 'echo exec(ini_get(\"sendmail_path\") . \" 3>&1\");'";
  EXPECT_EQ(Sh(job), "[-f webmaster@eve.cgi -t -i]");
  EXPECT_TRUE(MailsAsItself("eve.fcgi"));
  EXPECT_EQ(Sh(job), "[-t -i]") << "a user with several domains";
  EXPECT_EQ(Sh("cd " + Root("eve.fcgi", "eve") + " && " + job), "[-f webmaster@eve.fcgi -t -i]")
      << "from the site's folder";
  const std::string file = "/etc/apache2/vhosts/eve/eve.fcgi";
  Sh("sed -i '/<IfModule fcgid/,+2d' " + file);  // an earlier version's
  Sh("PACKAGES_ON='httpd nginx logrotate php phpfpm' etc/features/panvera-pkg-httpd.sh on");
  EXPECT_TRUE(Answers("http://eve.fcgi/mail.php", "[-f webmaster@eve.fcgi -t -i]"));
  Edit("eve.fcgi", "php=on");
  EXPECT_EQ(Sh("grep -c FcgidInitialEnv " + file), Sh("grep -c SuexecUserGroup " + file));
}

// As a Mac's Finder and many a webhook send them. nginx would tell Apache the length.
TEST_F(Wrappers, ScriptsGetWhatIsSentWithoutItsLength) {
  for (const std::string site : {"bob.cgi", "bob.fcgi"}) {
    Put(site, "take.php", "<?php echo '[', file_get_contents('php://input'), ']';");
    for (const std::string method : {"PUT", "POST"})
      EXPECT_TRUE(Soon("echo -n whole | curl -s -T - -X " + method + " -H 'Host: " + site + "' 127.0.0.1:8080/take.php",
                       "[whole]"));
  }
}

TEST_F(Wrappers, NewUsersGetAModeThatKeepsPhpRunning) {
  EXPECT_THAT(Must("user.edit"), HasSubstr("limit_php_mode: php_mode_fcgi_apache"));
}

TEST_F(Wrappers, AFailedRequestLeavesEveryFileAsItWas) {
  const std::string files =
      "cd /var/www; md5sum /etc/php/8.2/cgi/php.ini bob/data/php-bin/.php.ini php-bin/*/*; ls -A php-bin/*; "
      "stat -c '%U %a' bob/data/php-bin/.php.ini";
  const std::string before = Sh(files);
  for (const std::string who : {"", "user=bob "})
    for (const std::string change : {"name=memory_limit value=9M fail=on", "name=error_reporting value=%28E_ALL",
                                     "name=memory_limit value=9M die=on"})
      EXPECT_NE(Call("directive " + who + change).code, 0) << who << change;
  Restart();
  EXPECT_EQ(Sh(files), before);
  EXPECT_THAT(before, HasSubstr("bob 400"));
  EXPECT_TRUE(IsOneFile("bob"));
}

TEST_F(Wrappers, RootFollowsNoLinkThatAUserPlants) {
  Sh("echo 'user_agent = secret' >/root/secret.ini");
  const std::string bin = "/var/www/eve/data/php-bin";
  As("eve", "chmod u+w /var/www/php-bin/eve");
  for (const std::string& place : {bin + "/.php.ini", bin, std::string("/var/www/php-bin/eve/php.ini")}) {
    const std::string target = place == bin ? "/var/www/bob/data/php-bin" : "/root/secret.ini";
    As("eve", "mv " + place + " " + place + ".away && ln -s " + target + " " + place);
    EXPECT_NE(Call("directive user=eve name=memory_limit value=9M").code, 0) << place;
    Must("directive name=max_input_vars value=2000");
    As("eve", "rm -f " + place + " && mv " + place + ".away " + place);
  }
  EXPECT_EQ(Sh("cat /root/secret.ini; grep -rlE '^user_agent|= 9M' /var/www || true"), "user_agent = secret\n");
}

TEST_F(Wrappers, AUsersPhpThatNeverAnswersHoldsNobodyUp) {
  const std::string own = "/var/www/eve/data/php-bin/.php.ini", change = "sbin/axoctl -m panvera directive user=eve ";
  As("eve", "mkfifo /tmp/library; chmod u+w " + own + "; echo extension=/tmp/library >>" + own);
  Sh("(" + change + "name=memory_limit value=9M; touch /tmp/given-up) >/dev/null 2>&1 & true");
  ASSERT_TRUE(Soon("pgrep -u eve php-cgi"));
  EXPECT_EQ(InPanel("timeout 10 sbin/axoctl -m panvera directive user=bob name=memory_limit value=77M").code, 0);
  EXPECT_TRUE(Soon("test -e /tmp/given-up"));
  As("eve", "sed -i /library/d " + own);
}

TEST_F(Wrappers, AReloadOfApacheHoldsNobodyUpAndEndsNoScript) {
  Put("bob.fcgi", "long.php", "<?php $end = time() + 11; while (time() < $end) sleep(1); echo 'All ', 'done';");
  Put("bob.fcgi", "page.html", "Here");
  Put("eve.fcgi", "late.php", "<?php echo 'Got ', file_get_contents('php://input');", "eve");
  // Who is still sending needs a script only when the reload is over.
  Sh("(" + Curl("http://bob.fcgi/long.php") +
     " >/root/long & (sleep 4; echo it) | "
     "curl -sm 20 -T - -H 'Host: eve.fcgi' http://127.0.0.1:8080/late.php >/root/late) >/dev/null 2>&1 & sleep 1; "
     "systemctl reload apache2");
  EXPECT_THAT(Get("http://bob.fcgi/page.html", "-m 2"), HasSubstr("Here"));
  EXPECT_TRUE(Soon("cat /root/late", "Got it"));
  EXPECT_TRUE(Soon("cat /root/long", "All done"));
  // It may just be writing an order.
  Put("bob.fcgi", "order.php",
      "<?php for ($i = 0; $i < 20; ++$i) usleep(100000); file_put_contents('order', 'Whole');");
  Sh("(" + Curl("http://bob.fcgi/order.php") + " >/dev/null 2>&1 &); sleep 1; sbin/apachectl.sh restart");
  EXPECT_EQ(Sh("cat " + Root("bob.fcgi") + "/order"), "Whole");
}

TEST_F(Wrappers, WhoFindsAllScriptsBusyWaitsForNoSecond) {
  Put("bob.fcgi", "busy.php", "<?php usleep(200000); echo 'Done';");
  Sh("echo FcgidMaxProcessesPerClass 1 >/etc/apache2/conf-enabled/php-one.conf; systemctl restart apache2");
  EXPECT_TRUE(Answers("http://bob.fcgi/busy.php", "Done"));
  const std::string ask = Curl("http://bob.fcgi/busy.php") + " >/dev/null & ";
  const std::string shortest = Sh("for round in 1 2 3 4; do began=$(date +%s%N); " + ask + ask +
                                  "wait; echo $((($(date +%s%N) - began) / 1000000)); done | sort -n | head -1");
  EXPECT_LT(std::stoi(shortest), 1000);
  Sh("rm /etc/apache2/conf-enabled/php-one.conf; systemctl restart apache2");
  EXPECT_TRUE(Answers("http://bob.fcgi/busy.php", "Done"));
}

TEST_F(Wrappers, ASiteWhoseScriptsHangOrCrashLeavesApacheToOthers) {
  Put("bob.fcgi", "hang.php", "<?php sleep(60);");
  Put("bob.fcgi", "crash.php", "<?php posix_kill(getmypid(), 11);");
  Put("eve.fcgi", "calm.php", "<?php echo 'Ca', 'lm';", "eve");
  ASSERT_TRUE(Answers("http://eve.fcgi/calm.php", "Calm"));
  const std::string code = Curl("http://bob.fcgi/crash.php", "-m 5 -o /dev/null -w '%{http_code} '");
  EXPECT_EQ(Sh("for i in 1 2 3 4 5 6; do " + code + "; done"), "500 500 500 500 500 500 ");

  const std::string places = "cd /etc/apache2 && sed -i 's/PANVERA_PLACES=[0-9]*/PANVERA_PLACES=";
  Sh(places + "2/' envvars && systemctl restart apache2");
  Put("bob.fcgi", "busy.php", "<?php usleep(300000); echo 'Done ';");
  const std::string busy = Curl("http://bob.fcgi/busy.php", "-m 9") + " & ";
  EXPECT_EQ(Sh("{ " + busy + busy + busy + busy + "wait; } | grep -c Done"), "4\n") << "a busy site";
  // Those who wait for a place take one of Apache's processes too.
  Sh("for i in 1 2 3 4; do " + Curl("http://bob.fcgi/hang.php") + " >/dev/null 2>&1 & done; sleep 1");
  EXPECT_THAT(Get("http://bob.fcgi/hang.php", "-m 5"), HasSubstr("Service Unavailable"));
  EXPECT_THAT(Get("http://eve.fcgi/calm.php", "-m 5"), HasSubstr("Calm"));
  Sh(places + "100/' envvars && systemctl restart apache2");
}

TEST_F(Wrappers, AfterARestoreAnIntrudersScriptsAreForgotten) {
  const auto put = [](const std::string& text) {
    Put("bob.fcgi", "old.php", "<?php echo '" + text + "';");
    As("bob", "touch -d 2026-01-01 " + Root("bob.fcgi") + "/old.php");
  };
  put("Intruder");
  ASSERT_TRUE(Answers("http://bob.fcgi/old.php", "Intruder"));
  put("Restored");
  Sh("sbin/phpcaches.sh bob");
  EXPECT_TRUE(Answers("http://bob.fcgi/old.php", "Restored"));
}

TEST_F(Wrappers, NoHtaccessHandsAScriptToAPool) {
  Put("eve.cgi", "pool/who.php", "<?php echo 'Run by ', posix_getpwuid(posix_geteuid())['name'];", "eve");
  Put("eve.cgi", "pool/.htaccess",
      "RewriteEngine On\nRewriteRule ^ \"unix:/run/php/php8.2-fpm.sock|fcgi://x%{REQUEST_FILENAME}\" [P]\n", "eve");
  ASSERT_TRUE(Answers("http://eve.cgi/who.php", "Run by eve"));
  EXPECT_THAT(Get("http://eve.cgi/pool/who.php"), Not(HasSubstr("Run by www-data")));
  Sh("a2enmod -q proxy_fcgi && sbin/apachectl.sh restart");  // the package advises it at each upgrade again
  EXPECT_TRUE(Answers("http://eve.cgi/pool/who.php", " 503 "));
  // Without the module the text of an administrator's own scripts would show.
  Sh("cp -r " + Root("eve.cgi", "eve") +
     "/pool /srv && printf 'Listen 127.0.0.1:82\n<VirtualHost 127.0.0.1:82>\nDocumentRoot /srv/pool\n<Directory /srv>\n"
     "Require all granted\n</Directory>\n<FilesMatch php$>\nSetHandler "
     "\"proxy:unix:/run/php/php8.2-fpm.sock|fcgi://own\"\n"
     "</FilesMatch>\n</VirtualHost>\n' >/etc/apache2/sites-enabled/pool.conf");
  Software("+php");
  EXPECT_THAT(Sh("curl -s http://127.0.0.1:82/who.php; rm /etc/apache2/sites-enabled/pool.conf"),
              Not(HasSubstr("<?php")));
  // Nor that of those which its module runs.
  Sh("cd /etc/apache2 && echo 'Alias /pool /srv/pool' >conf-enabled/pool.conf && echo '# PHP' "
     ">mods-available/php8.2.load && a2enmod -q php8.2");
  Software("+php");
  EXPECT_EQ(Sh("cd /etc/apache2 && printf 'DocumentRoot /var/www/html\n<IfModule php_module>\nphp_admin_flag engine on\n"
               "</IfModule>\n' >conf-enabled/pool.conf && ls mods-enabled | grep php"),
            "php8.2.load\n");
  Software("+php");
  EXPECT_EQ(Sh("cd /etc/apache2 && echo 'Alias /javascript /usr/share/javascript/' >conf-enabled/pool.conf && "
               "ls mods-enabled | grep php"),
            "php8.2.load\n");
  Software("+php");
  EXPECT_EQ(Sh("cd /etc/apache2 && ls mods-enabled | grep php; rm mods-available/php8.2.load conf-enabled/pool.conf"),
            "");
}

TEST_F(Wrappers, NoHtaccessRunsAProgramInsideApache) {
  Put("eve.cgi", "app/who.wsgi",
      "import os\ndef application(environ, start):\n  start('200 OK', [])\n  return [b'Run by %d' % os.getuid()]\n",
      "eve");
  Put("eve.cgi", "app/.htaccess", "Options +ExecCGI\nAddHandler wsgi-script .wsgi\n", "eve");
  EXPECT_THAT(Get("http://eve.cgi/app/who.wsgi"), HasSubstr(" 500 "));
  // Nor to tell a password, where an administrator has log-ins by LDAP.
  Sh("a2enmod -q authnz_ldap && systemctl restart apache2");
  Put("eve.cgi", "ldap/page.php", "<?php echo 'A page';", "eve");
  Put("eve.cgi", "ldap/.htaccess", "AuthLDAPBindPassword \"exec:/usr/bin/touch /var/lock/apache2/ran\"\n", "eve");
  EXPECT_THAT(Get("http://eve.cgi/ldap/page.php"), Not(HasSubstr("A page")));
  EXPECT_EQ(InPanel("ls /var/lock/apache2").text.find("ran"), std::string::npos);
  // Those of an administrator's own Subversion run.
  Sh("cd /srv && svnadmin create svn && echo '#!/bin/sh' >svn/hooks/pre-commit && chmod +x svn/hooks/pre-commit &&"
     " chown -R www-data svn && printf 'Listen 127.0.0.1:81\n<VirtualHost 127.0.0.1:81>\n<Location />\nDAV svn\n"
     "SVNPath /srv/svn\n</Location>\n</VirtualHost>\n' >/etc/apache2/sites-enabled/svn.conf &&"
     " systemctl restart apache2");
  EXPECT_TRUE(Soon("svn mkdir -m New http://127.0.0.1:81/new", "Committed revision 1"));
  // An administrator's own application runs beside it.
  Sh("cp " + Root("eve.cgi", "eve") +
     "/app/who.wsgi /srv && printf '<VirtualHost 127.0.0.1:8080>\nServerName own.example\n"
     "WSGIDaemonProcess own\nWSGIProcessGroup own\nWSGIScriptAlias / /srv/who.wsgi\n<Directory /srv>\n"
     "Require all granted\n</Directory>\n</VirtualHost>\n' >/etc/apache2/sites-enabled/own.conf &&"
     " systemctl restart apache2");
  EXPECT_TRUE(Soon("curl -s -H 'Host: own.example' http://127.0.0.1:8080/", "Run by 33"));
  // One from before the panel goes on where no line says so, also if he meant it to.
  Sh("rm /etc/apache2/conf-enabled/panvera-wsgi.conf && sed -i /WSGIProcessGroup/d "
     "/etc/apache2/sites-enabled/own.conf");
  Software("+httpd");
  EXPECT_TRUE(Soon("curl -s -H 'Host: own.example' http://127.0.0.1:8080/", "Run by 33"));
}

// Sites move in by FTP alone, too.
TEST_F(Wrappers, AnHtaccessThatNamesAFormerHostersPhpHasThisServersRun) {
  const std::string script = "<?php echo 'Run', ' here';";
  for (const std::string site : {"eve.cgi", "eve.fcgi"}) {
    for (const std::string file : {"moved/a.php", "moved/page.html", "moved/b.inc", "kept/a.php"})
      Put(site, file, script, "eve");
    for (const std::string name : {"application/x-httpd-php", "application/x-httpd-alt-php74___lsphp", "x-mapp-php8",
                                   "php81-cgi", "\"proxy:unix:/run/php/php8.1-fpm.sock|fcgi://localhost\""}) {
      Put(site, "moved/.htaccess",
          "php_value memory_limit 1G\nAddHandler " + name + " .php .html .inc\n<FilesMatch \"[.]php$\">\n SetHandler " +
              name + "\n</FilesMatch>\n",
          "eve");
      for (const std::string file : {"a.php", "page.html", "b.inc"})
        EXPECT_THAT(Get("http://" + site + "/moved/" + file), HasSubstr("Run here")) << name;
    }
    for (const std::string name : {"text/plain", "php-disabled"}) {
      Put(site, "kept/.htaccess", "<Files *.php>\nSetHandler " + name + "\n</Files>\n", "eve");
      EXPECT_THAT(Get("http://" + site + "/kept/a.php"), HasSubstr(script));
    }
    Put(site, "kept/.htaccess", "php_flag\tengine \"Off\"\n", "eve");
    Put(site, "kept/a.txt", "Picture", "eve");
    EXPECT_THAT(Get("http://" + site + "/kept/a.php"), HasSubstr(" 403 "));
    EXPECT_THAT(Get("http://" + site + "/kept/a.txt"), HasSubstr("Picture"));
    // Apache reads a long line in parts.
    Put(site, "moved/.htaccess", "AddHandler application/x-httpd-php81 .html" + std::string(300, ' ') + ".inc\n",
        "eve");
    EXPECT_THAT(Get("http://" + site + "/moved/a.php"), HasSubstr("Run here"));
  }
}

TEST_F(Wrappers, AUserCalledAsASettingOfPhpLogsIn) {
  Put("eve.cgi", "asks/a.txt", "Let in", "eve");
  Put("eve.cgi", "asks/users", "php_dev:{SHA}5en6G6MezRroT3XKqkdPOmY/BfQ=\n", "eve");
  Put("eve.cgi", "asks/.htaccess",
      "AuthType Basic\nAuthName a\nAuthUserFile /var/www/eve/data/www/eve.cgi/asks/users\nRequire valid-user\n", "eve");
  EXPECT_THAT(Get("http://php_dev:secret@eve.cgi/asks/a.txt"), HasSubstr("Let in"));
}

TEST_F(Wrappers, AFolderKnowsThePasswordsThatCameFromAFormerHoster) {
  const std::string users = "ann:{SHA}5en6G6MezRroT3XKqkdPOmY/BfQ=\n";
  Put("eve.cgi", "members/a.txt", "Let in", "eve");
  const auto ask_for = [](const std::string& list) {
    Put("eve.cgi", "members/.htaccess",
        "AuthType Basic\nAuthName a\nAuthUserFile \"" + list + "\"\nRequire valid-user\n", "eve");
  };
  Put("eve.cgi", "members/.htpasswd", users, "eve");
  ask_for("/home/acct/public_html/members/.htpasswd");
  EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr("Let in"));
  EXPECT_THAT(Get("http://ann:wrong@eve.cgi/members/a.txt"), HasSubstr(" 401 "));
  // It lay beside the site there.
  Put("eve.cgi", "../../.htpasswds/public_html/a/b/members/passwd", users, "eve");
  ask_for("/home/acct/.htpasswds/public_html/a/b/members/passwd");
  EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr("Let in"));
  Put("eve.cgi", "../../.htfriends", users, "eve");
  for (const char* home : {"/var/www/vhosts/eve.cgi", "/home/members"}) {
    ask_for(home + std::string("/.htfriends"));
    EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr("Let in")) << home;
  }
  // Its own is lost, and others' log-ins are not to open the folder. Nor where there are two that can be it.
  Put("eve.cgi", ".others", users, "eve");
  ask_for("/home/acct/public_html/members/.others");
  EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr(" 500 "));
  Put("eve.cgi", ".htpasswd", "bob:{SHA}5en6G6MezRroT3XKqkdPOmY/BfQ=\n", "eve");
  ask_for("/home/acct/public_html/.htpasswd");
  EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr(" 500 "));
  ask_for("/home/acct/.htpasswds/etc/passwd");  // which the server has, and she hasn't
  EXPECT_THAT(Get("http://ann:secret@eve.cgi/members/a.txt"), HasSubstr(" 500 "));
}

TEST_F(Wrappers, VisitorsLogInAgainAfterHerFtpProgramHasDeletedTheFolderForSessions) {
  Put("eve.cgi", "login.php", "<?php echo session_start() ? 'Known' : 'Forgotten';", "eve");
  As("eve", "rm -r /var/www/eve/data/bin-tmp");
  EXPECT_THAT(Get("http://eve.cgi/login.php"), HasSubstr("Forgotten"));
  Must("webdomain.upkeep");
  EXPECT_THAT(Get("http://eve.cgi/login.php"), HasSubstr("Known"));
}

TEST_F(Wrappers, APipeInPlaceOfAnHtaccessKeepsNoWorkerOfApaches) {
  Put("eve.cgi", "pipe/who.php", "<?php echo 'Run by her';", "eve");
  ASSERT_TRUE(Answers("http://eve.cgi/pipe/who.php", "Run by her"));
  As("eve", "mkfifo " + Root("eve.cgi", "eve") + "/pipe/.htaccess");
  EXPECT_THAT(Get("http://eve.cgi/pipe/who.php"), HasSubstr(" 403 "));
}

TEST_F(Wrappers, NeitherCgiNorHtaccessNorALinkReadsANeighboursFile) {
  const std::string secret = Root("bob.cgi") + "/secret.png";
  Edit("eve.cgi", "cgi=on");
  Put("bob.cgi", "secret.png", "The password");
  Put("eve.cgi", "cgi-bin/cat.cgi", "#!/bin/sh\necho; id -un; cat " + secret, "eve");
  Put("eve.cgi", "error/.htaccess", "ErrorDocument 404 \"%{file:" + secret + "}\"\n", "eve");
  Put("eve.cgi", "follow/.htaccess", "Options +FollowSymLinks\n", "eve");
  // The link "tmp" is of the panel's making, and leads to whatever is called bin-tmp beside it.
  As("eve", "cd " + Root("eve.cgi", "eve") + " && chmod +x cgi-bin/cat.cgi && ln -s " + secret +
                " follow/link.txt && mv ../../tmp out && ln -s / bin-tmp");
  ASSERT_TRUE(Answers("http://eve.cgi/cgi-bin/cat.cgi", "\neve\n"));
  for (const std::string& path :
       std::vector<std::string>{"/cgi-bin/cat.cgi", "/error/x", "/follow/link.txt", "/out" + secret})
    EXPECT_THAT(Get("http://eve.cgi" + path), Not(HasSubstr("The password"))) << path;
}

// By one such pipe FastCGI's module is told what to start as the web server's own account.
TEST_F(Wrappers, NoScriptGetsApachesOwnPipes) {
  for (const std::string site : {"eve.cgi", "eve.fcgi"}) {
    Put(site, "pipes.php",
        "<?php foreach (scandir('/proc/self/fd') as $fd)"
        " if ($fd > 2 && str_starts_with(@readlink(\"/proc/self/fd/$fd\"), 'pipe:')) echo \"Has $fd. \"; echo "
        "'Looked';",
        "eve");
    ASSERT_TRUE(Answers("http://" + site + "/pipes.php", "Looked"));
    EXPECT_THAT(Get("http://" + site + "/pipes.php"), Not(HasSubstr("Has "))) << site;
  }
}

TEST_F(Wrappers, NoUserEndsApacheByRemovingHisWrapper) {
  Settle();
  As("eve",
     "cd /var/www/php-bin/eve && chmod u+w . && touch going && "
     "(while [ -e going ]; do mv php away; mv away php; done >/dev/null 2>&1 &)");
  Sh("for i in $(seq 20); do apachectl -t || exit 1; done");
  As("eve", "rm /var/www/php-bin/eve/going");
  Edit("eve.fcgi", "php=off cgi=on");
  EXPECT_THAT(Sh("cat /etc/apache2/vhosts/eve/eve.fcgi"), Not(HasSubstr("php-bin")));
  Edit("eve.fcgi", "php=on php_mode=php_mode_fcgi_apache");
}

TEST_F(Wrappers, NoUserEndsApacheByFillingTheSharedMemory) {
  Sh("systemctl stop apache2; mount -o remount,size=1m /dev/shm");
  As("eve", "head -c 2M /dev/zero >/dev/shm/full || true");
  Sh("systemctl start apache2");
  EXPECT_TRUE(Answers("http://bob.fcgi/who.php", "Run by bob"));
  Sh("rm /dev/shm/full; mount -o remount,size=50% /dev/shm; systemctl restart apache2");
}

// As after Apache was removed with its modules, and the other kind of it is installed.
TEST_F(Wrappers, ApacheIsSetUpWithoutAModuleWhosePackageHasGone) {
  Sh("echo 'LoadModule gone_module /usr/lib/apache2/modules/mod_gone.so' >/etc/apache2/mods-available/gone.load");
  Sh("a2enmod -q gone && PACKAGES_ON='httpd logrotate nginx php phpfpm' etc/features/panvera-pkg-httpd.sh on");
  EXPECT_TRUE(Answers("http://eve.cgi/who.php", "Run by eve"));
}

TEST_F(Wrappers, ApacheFollowsNoLinkThatIsSwappedIn) {
  Put("bob.cgi", "config.php", "<?php // The password");
  Put("eve.cgi", "swap/file.txt", "Her own", "eve");
  Put("eve.cgi", "swap/swap.py", R"(import ctypes, os, time
os.symlink(')" + Root("bob.cgi") + R"(/config.php', 'link')
exchange, end = ctypes.CDLL(None).renameat2, time.time() + 300
while not os.path.exists('enough') and time.time() < end: exchange(-100, b'file.txt', -100, b'link', 2)
)",
      "eve");
  As("eve", "cd " + Root("eve.cgi", "eve") + "/swap && (/usr/bin/python3 swap.py >/dev/null 2>&1 &)");
  ASSERT_TRUE(Answers("http://eve.cgi/swap/file.txt", "Her own"));
  EXPECT_THAT(Sh("curl -s --connect-to ::192.0.2.1: 'http://eve.cgi/swap/file.txt?[1-2000]'"),
              testing::AllOf(HasSubstr("Her own"), Not(HasSubstr("The password"))));
  As("eve", "touch " + Root("eve.cgi", "eve") + "/swap/enough");
}

TEST_F(Wrappers, ARestoredHomeGetsItsSecureFolderBack) {
  Sh("rm -r /var/www/php-bin/bob");
  Must("phpconf.restorelinks username=bob");
  EXPECT_TRUE(IsOneFile("bob"));
  EXPECT_TRUE(Has("bob.cgi", "memory_limit", "77M"));

  Sh("printf 'bob.cgi\\ngone.example' >var/php_fixlist");
  Must("phpsechomefix");
  EXPECT_TRUE(Soon("test ! -e var/php_fixlist"));
}

TEST_F(Wrappers, CgiAndFastCgiRunEachSiteAsItsOwnerAndKeepNeighboursOut) {
  ExpectSitesApart("cgi", "cgi-fcgi");
  ExpectSitesApart("fcgi", "cgi-fcgi");

  Put("eve.fcgi", "role.php", "<?php echo 'As ', $_SERVER['FCGI_ROLE'] ?? 'CGI', ' ', strlen($_POST['a'] ?? '');",
      "eve");
  Sh("{ printf a=; head -c 500000 /dev/zero | tr '\\0' x; } >/tmp/upload");
  EXPECT_TRUE(Answers("http://eve.fcgi/role.php", "As RESPONDER 500000", "-d @/tmp/upload"));
  Edit("eve.fcgi", "php=on php_mode=php_mode_cgi");
  EXPECT_TRUE(Answers("http://eve.fcgi/role.php", "As CGI"));
}

}  // namespace
