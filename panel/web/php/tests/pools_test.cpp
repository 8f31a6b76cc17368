#include "php.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class Pools : public web::tests::PhpTest {
 protected:
  static void SetUpTestSuite() {
    if (!ServeFpm()) return;
    AddSetter();
    Must("directive user=bob name=memory_limit value=77M");  // while his pool is parked
    AddSites("example", "php_mode_fcgi_nginxfpm");
  }

  static std::string EvesPool() { return Sh("cat /etc/php/8.2/fpm/pool.d/eve.conf"); }
};

TEST_F(Pools, RunEachSiteAsItsOwnerAndKeepNeighboursOut) {
  AddSites("apart", "php_mode_fcgi_nginxfpm");
  ExpectSitesApart("apart", "fpm-fcgi");
  // Through his socket he could set any value, also the one that guards the cache.
  EXPECT_NE(InPanel("runuser -u eve -- test -w /var/www/php-fpm/eve.sock").code, 0);
  // Guides give his programs the web servers' group, by "chgrp -R www-data" and "chmod -R g+s".
  for (int round = 0; round < 2; ++round) Must("periodic");
  Sh("chgrp www-data /run/php/php8.2-fpm.sock");  // as that of PHP 8.3 begins
  Must("periodic");
  for (const std::string socket : {"/var/www/php-fpm/bob.sock", "/run/php/php8.2-fpm.sock"})
    EXPECT_EQ(Sh("setpriv --reuid eve --regid www-data --clear-groups test -w " + socket + "; echo $?"), "1\n") << socket;
  // An update doesn't give the next customer's to that group again.
  EXPECT_EQ(Sh("etc/features/panvera-pkg-phpfpm.sh on >/dev/null 2>&1; stat -c %G /var/www/php-fpm"), "axohomes\n");
  // But a monitor of the administrator's own still asks where he lets it.
  EXPECT_EQ(Sh("sed -i 's/^listen.group = .*/listen.group = staff/' /etc/php/8.2/fpm/pool.d/www.conf; "
               "systemctl restart php8.2-fpm; stat -c %G /run/php/php8.2-fpm.sock"),
            "staff\n");
  for (const std::string site : {"eve.apart", "eve.example"})  // one process runs both
    EXPECT_TRUE(MailsAsItself(site));
  // Nor does a neighbour lay in /tmp what the programs that a script starts look for.
  Put("eve.example", "child.php", "<?php system('mktemp -u');", "eve");
  EXPECT_TRUE(Answers("http://eve.example/child.php", "/var/www/php-bin-tmp/eve/tmp."));
}

// Plug-ins save all sites of an agency in the same minutes of the night.
TEST_F(Pools, MoreThanTenScriptsRunAtATimeWhereThereIsMemory) {
  ASSERT_TRUE(Answers("http://bob.example/who.php", "Run by bob"));
  Put("bob.example", "backup/index.php",
      "<?php touch($_GET['site']); for ($i = 0; $i < 150; ++$i, usleep(100000)) if (count(scandir('.')) > 13) exit;"
      "unlink($_GET['site']);");
  // Of those that come at once, PHP-FPM leaves some waiting until the next one comes.
  Sh("for i in $(seq 20); do " + Curl("http://bob.example/backup/index.php", "-G -d site=$i") +
     " >/dev/null 2>&1 & sleep .2; done");
  EXPECT_TRUE(Soon("[ $(ls " + Root("bob.example") + "/backup | wc -l) -gt 11 ]"));
}

TEST_F(Pools, NobodyFindsTheLockByWhichANeighboursScriptsWait) {
  ASSERT_TRUE(Answers("http://bob.example/who.php", "Run by bob"));
  const std::string lock = Sh("readlink /proc/$(pgrep -o -u bob php-fpm)/fd/* | grep ZendSem");
  EXPECT_THAT(lock, testing::StartsWith("/var/lib/php/sessions/"));
  EXPECT_NE(InPanel("runuser -u eve -- ls /var/lib/php/sessions").code, 0);
}

TEST_F(Pools, NoCustomerHasTheCleanerOfSessionsTouchOthersFiles) {
  if (Sh("cat /proc/sys/kernel/unprivileged_userns_clone 2>/dev/null || true") == "0\n")
    GTEST_SKIP() << "Nobody makes name spaces on this machine";
  Sh("touch -d yesterday /etc/issue");
  const std::string session = "/var/lib/php/sessions/sess_x";
  As("bob", "touch " + session + "; (unshare -Urm sh -c 'mount --bind /etc/issue " + session + "; exec 3<" + session +
                "; exec bash -c \"exec -a php8.2 sleep 60\"' >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("readlink /proc/$(pidof php8.2)/fd/3", session));
  Sh("systemctl start phpsessionclean");
  EXPECT_EQ(Sh("find /etc/issue -mmin -60"), "");
}

TEST_F(Pools, AScriptThatNamesPhpAsOtherPanelsDoRunsInJobs) {
  As("bob", "cd /var/www/bob/data && printf '#!/usr/local/bin/php -q\\n<?php echo 6 * 7;' >job && chmod 755 job");
  EXPECT_EQ(As("bob", "/var/www/bob/data/job"), "42");
}

TEST_F(Pools, AProgramReadsAtOnceWhatItHasSavedAsPhp) {
  const std::string site = "http://bob.example/";
  Put("bob.example", "config.php", "<?php return 'old';");
  As("bob", "touch -d yesterday " + Root("bob.example") + "/config.php");  // a fresh file isn't cached
  Put("bob.example", "show.php", "<?php echo 'It is ', include 'config.php';");
  Put("bob.example", "save.php",
      "<?php file_put_contents('config.php', '<?php return \"new\";'); opcache_invalidate(__DIR__ . '/config.php');");
  ASSERT_TRUE(Answers(site + "show.php", "It is old"));
  EXPECT_THAT(Sh(Curl(site + "show.php") + "; " + Curl(site + "save.php") + "; " + Curl(site + "show.php")),
              HasSubstr("It is new"));
}

TEST_F(Pools, ANewVersionRunsAsSoonAsTheSitesLinkLeadsThere) {
  AddSite("linked.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  const std::string site = Root("linked.example"), page = "http://linked.example/index.php";
  Put("linked.example", "index.php", "<?php echo basename(__DIR__), ' in ', basename($_SERVER['DOCUMENT_ROOT']);");
  KeepTwoVersions("linked.example", "index.php");
  ASSERT_TRUE(Answers(page, "old in old"));
  As("bob", "ln -sfn new " + site);
  EXPECT_THAT(Sh(Curl(page)), HasSubstr("new in new"));
}

TEST_F(Pools, CompiledScriptsOfFormerSitesLeaveTheHome) {
  Put("bob.example", "old.php", "<?php echo 'Compiled';");
  As("bob", "touch -d 2026-01-01 " + Root("bob.example") + "/old.php");  // a fresh file isn't cached
  ASSERT_TRUE(Answers("http://bob.example/old.php", "Compiled"));
  const std::string clean = "crontab -l | grep phpcaches | cut -f2 | env -i PATH=/usr/bin:/bin sh; ",
                    compiled = "/var/www/bob/data/bin-tmp/*/";
  EXPECT_THAT(Sh(clean + "find " + compiled), HasSubstr("old.php.bin"));
  // An intruder's had the date of what comes back.
  Put("bob.example", "old.php", "<?php echo 'Restored';");
  As("bob", "touch -d 2026-01-01 " + Root("bob.example") + "/old.php");
  Sh("sbin/phpcaches.sh bob");
  ASSERT_TRUE(Answers("http://bob.example/old.php", "Restored"));
  Sh("find " + compiled + " -name '*.bin' -exec touch -d '9 days ago' {} +");
  EXPECT_EQ(Sh(clean + "find /var/www/bob/data/bin-tmp/ -name '*.bin'"), "");
}

// As it is where a site comes from a hoster who has that on.
TEST_F(Pools, ScriptsThatShowedTheirTextRunOnceShortTagsAreOn) {
  Put("bob.example", "short.php", "<? echo 'Run ', 'now';");
  As("bob", "touch -d yesterday " + Root("bob.example") + "/short.php");  // a fresh file isn't cached
  ASSERT_TRUE(Answers("http://bob.example/short.php", "<? echo"));
  Must("directive user=bob name=short_open_tag value=On");
  EXPECT_TRUE(Answers("http://bob.example/short.php", "Run now"));
  Must("directive user=bob name=short_open_tag drop=on");
  EXPECT_TRUE(Answers("http://bob.example/short.php", "<? echo"));
}

TEST_F(Pools, AValueOfTheServerReachesThoseWhoHaveNoneOfTheirOwn) {
  EXPECT_THAT(Must("directive name=memory_limit value=200M"), HasSubstr("fpm: 200M no"));
  EXPECT_TRUE(Has("eve.example", "memory_limit", "200M"));
  EXPECT_TRUE(Has("bob.example", "memory_limit", "77M"));
  EXPECT_THAT(Must("directive user=bob name=memory_limit drop=on"), HasSubstr("fpm: 200M yes"));
  EXPECT_TRUE(Has("bob.example", "memory_limit", "200M"));

  EXPECT_THAT(Must("directive name=arg_separator.output"), HasSubstr("cgi: & yes"));
  // This one stands in a linked file without sections, which is read after php.ini.
  Must("directive name=opcache.jit value=disable");
  EXPECT_TRUE(Has("eve.example", "opcache.jit", "disable"));
}

TEST_F(Pools, NoValueOfAUserStopsPhpOrChangesHisPool) {
  const std::string before = EvesPool();
  for (const std::string attempt :
       {"name=memory_limit value=30%0Duser%20=%20bob", "name=memory_limit value=30%0Auser%20=%20bob",
        "name=user_agent value=%24%7Bx", "name=user_agent value=a%22b", "name=user_agent value=a%5C",
        "name=error_reporting value=E_ALL%20%26", "name=error_reporting value=%28E_ALL", "'name=a]=1' value=1",
        "name=extension value=/tmp/own.so", "name=memory_limit value=1M fail=on"}) {
    EXPECT_NE(Call("directive user=eve " + attempt).code, 0) << attempt;
    EXPECT_EQ(EvesPool(), before) << attempt;
  }
  Must("directive user=eve name=opcache.validate_permission value=0");
  Must("directive user=eve name=error_reporting 'value=E_ALL %26 ~E_NOTICE'");
  Must("directive user=eve name=user_agent 'value=on off; a^ %23'");
  EXPECT_TRUE(Has("eve.example", "user_agent", "on off; a^ #"));
  EXPECT_TRUE(Has("eve.example", "error_reporting", "32759"));
  EXPECT_TRUE(Has("eve.example", "opcache.validate_permission", "1"));
  EXPECT_TRUE(Answers("http://bob.example/who.php", "Run by bob"));
}

TEST_F(Pools, ARunningRequestSurvivesAReloadAndAnUpgrade) {
  Put("bob.example", "slow.php", "<?php touch('begun'); sleep(5); echo 'Finished';");
  for (const std::string change :
       {"sbin/axoctl -m panvera directive user=bob name=memory_limit value=55M", "systemctl restart php8.2-fpm"}) {
    Settle();
    Sh("rm -f " + Root("bob.example") + "/begun; " + Curl("http://bob.example/slow.php") + " >/tmp/slow 2>&1 & true");
    ASSERT_TRUE(Soon("test -e " + Root("bob.example") + "/begun"));
    Sh(change);
    EXPECT_TRUE(Soon("cat /tmp/slow", "Finished")) << change;
    EXPECT_TRUE(Has("bob.example", "memory_limit", "55M"));
  }
}

TEST_F(Pools, ServersWithOneServiceForAllGetAMasterForEachWithoutAPause) {
  const std::string master = "ps -o args= $(pgrep -u root php-fpm)";
  Sh("units=/etc/systemd/system; systemctl stop 'panvera-php@*.socket'; rm $units/panvera-php@* "
     "$units/php8.2-fpm.service.d/panvera.conf; systemctl daemon-reload; systemctl restart php8.2-fpm");
  ASSERT_THAT(Sh(master), HasSubstr("/etc/php"));
  ASSERT_TRUE(Answers("http://bob.example/who.php", "Run by bob"));
  Sh("echo 'opcache.restrict_api = /nonexistent/' >/etc/php/8.2/fpm/conf.d/99-panvera-shared-cache.ini");
  Put("bob.example", "reset.php", "<?php var_dump(opcache_reset());");
  Sh("while [ ! -e /tmp/enough ]; do " + Curl("http://bob.example/who.php", "-o /dev/null -w '%{http_code}\\n'") +
     "; done >/tmp/codes 2>&1 & true");
  Software("+phpfpm");
  EXPECT_THAT(Sh(master), Not(HasSubstr("/etc/php")));
  Sh("touch /tmp/enough");
  EXPECT_EQ(Sh("sort -u /tmp/codes"), "200\n") << Sh("tail -n 5 /var/www/httpd-logs/*error.log");
  EXPECT_TRUE(Answers("http://bob.example/reset.php", "bool(true)")) << "his scripts may empty his own cache";
}

TEST_F(Pools, AMasterEndsWhenNobodyMayOrWantsToAskAndBeginsAnew) {
  const std::string page = "http://eve.example/who.php";
  ASSERT_TRUE(Answers(page, "Run by eve"));
  Must("user.suspend elid=eve");
  EXPECT_TRUE(Soon("! pgrep -u eve"));
  Must("user.resume elid=eve");
  ASSERT_TRUE(Answers(page, "Run by eve"));
  const std::string tidy = "$(crontab -l | grep phpmasters | cut -f2)";
  Sh("chmod -R 777 /var/www/php-fpm");
  EXPECT_TRUE(Soon(tidy + "; ! pgrep -u eve"));
  EXPECT_EQ(Sh("find /var/www/php-fpm -perm -2"), "") << "customers may write there";
  const std::string sessions = "/var/www/eve/data/bin-tmp";
  As("eve", "rm -r " + sessions);
  ASSERT_TRUE(Answers(page, "Run by eve"));
  EXPECT_EQ(Sh("stat -c '%a %U' " + sessions), "700 eve\n");
  Sh("cd /var/www && cp -a php-fpm copy && mv php-fpm old && mv copy php-fpm");  // so they come to a larger disk
  EXPECT_TRUE(Soon(tidy + "; " + Curl(page), "Run by eve"));
  Sh("rm -r /var/www/php-fpm && systemctl restart panvera-php@eve.socket");  // the old disk has died
  EXPECT_TRUE(Soon(tidy + "; " + Curl(page), "Run by eve"));
  Sh("mkdir -m 700 /srv/roots; rm -r /var/www/php-fpm; ln -s /srv/roots /var/www/php-fpm");  // after a 777
  EXPECT_TRUE(Soon(tidy + "; " + Curl(page), "Run by eve"));
  EXPECT_EQ(Sh("stat -c '%a %G' /srv/roots"), "700 root\n");
  // While an administrator has opened all to all, a neighbour's socket takes her visitors.
  Sh("chmod -R 777 /var/www; cd /var/www/php-fpm; mv bob.sock eve.sock");
  EXPECT_TRUE(Soon(tidy + "; " + Curl(page), "Run by eve"));
  Sh("systemctl stop cron; chmod 777 /var/www/php-fpm; systemctl restart php8.2-fpm");  // which needs no next look
  EXPECT_TRUE(Soon(Curl(page), "Run by eve"));
  Sh("systemctl start cron");
  // An administrator's own pool stays.
  Sh("cd /var/www/php-fpm; python3 -c 'import socket; socket.socket(1).bind(\"own.sock\")'; chmod 660 own.sock; "
     "chown www-data own.sock");
  EXPECT_EQ(Sh(tidy + "; cd /var/www/php-fpm; find own.sock -delete -print"), "own.sock\n");
  Sh("rm /var/www/php-fpm/eve.sock");  // no backup has it
  EXPECT_TRUE(Soon(tidy + "; " + Curl(page), "Run by eve"));

  // Whoever ends his own again and again only has to wait for a moment each time.
  for (int i = 0; i < 6; ++i) {
    Sh("pkill -KILL -u eve");
    EXPECT_THAT(Sh(Curl(page)), HasSubstr("Run by eve"));
  }
  // His pool goes and comes, as when Apache joins nginx, while a script runs.
  Put("eve.example", "slow.php", "<?php for ($i = 0; $i < 4; ++$i) sleep(1);", "eve");
  Sh(Curl("http://eve.example/slow.php") +
     " >/dev/null & sleep 1; cd /etc/php/8.2/fpm/pool.d; mv eve.conf /root; systemctl reload php8.2-fpm; "
     "mv /root/eve.conf .; systemctl reload php8.2-fpm; kill -0 $! && wait && sleep 1");  // nobody waits for it
  EXPECT_THAT(Sh(Curl(page)), HasSubstr("Run by eve"));
  Sh("systemctl stop php8.2-fpm");
  EXPECT_TRUE(Soon(Curl(page), " 502 "));
  // An administrator's log that only root could write doesn't keep it down.
  Sh("printf 'slowlog = /var/log/eve\\nrequest_slowlog_timeout = 5\\n' >>/etc/php/8.2/fpm/pool.d/eve.conf; "
     "systemctl start php8.2-fpm");
  EXPECT_THAT(Sh(Curl(page)), HasSubstr("Run by eve"));
}

TEST_F(Pools, TheFormsOfUsersOfferWhatIsAllowed) {
  EXPECT_THAT(Must("user.edit"),
              AllOf(HasSubstr("limit_php_mode: php_mode_fcgi_nginxfpm"), HasSubstr("php_enable: on")));
  EXPECT_THAT(Must("-o xml user.edit elid=bob"),
              AllOf(HasSubstr("<msg>php_mode_fcgi_nginxfpm<"), Not(HasSubstr("<msg>php_mode_cgi<"))));
  EXPECT_THAT(Must("user.edit sv_field=limit_php_mode_fcgi_nginxfpm"), HasSubstr("limit_php_mode: php_mode_none"));
  EXPECT_THAT(Must("user"), HasSubstr("limit_php"));

  // A script sends none of the form's hidden fields.
  AddUser("ann", "limit_php_mode_fcgi_nginxfpm=on limit_php_mode=php_mode_fcgi_nginxfpm");
  EXPECT_THAT(Must("user.edit elid=ann"), HasSubstr("limit_php_mode: php_mode_fcgi_nginxfpm"));
  // And a server with Apache has other modes for whoever moves in from there.
  AddUser("ian", "limit_php_mode_mod=on limit_php_mode=php_mode_mod");
  EXPECT_THAT(Must("user.edit elid=ian"), AllOf(HasSubstr("limit_php_mode: php_mode_fcgi_nginxfpm"),
                                                HasSubstr("limit_php_mode_fcgi_nginxfpm: on")));
}

TEST_F(Pools, PhpStaysWhileASiteRunsItAndAPoolGoesWithItsUser) {
  EXPECT_THAT(Call("feature.edit sok=ok elid=web package_phpfpm=off").text, HasSubstr("bob.example"));
  Must("user.delete elid=eve");
  EXPECT_EQ(Sh("ls /etc/php/8.2/fpm/pool.d /var/www/php-bin /var/www/php-bin-tmp | grep -c eve || true"), "0\n");
  Must("directive user=bob name=memory_limit value=66M");
  EXPECT_TRUE(Has("bob.example", "memory_limit", "66M"));
}

TEST_F(Pools, TheServersHearOfWhatAKilledPanelHadStored) {
  const std::string site = "http://ivy.killed/";
  AddUser("ivy", "limit_webdomains= limit_php_mode_fcgi_nginxfpm=on");
  AddSite("ivy.killed", "", "ivy");
  Put("ivy.killed", "who.php", "<?php echo 'Run by ', get_current_user();", "ivy");
  for (const std::string change : {"edit elid=ivy.killed php=on php_mode=php_mode_fcgi_nginxfpm",
                                   "redirect.edit plid=ivy.killed path=/a url=http://b.example/"}) {
    Settle();
    Sh("cp var/panvera.pid /tmp/panel; touch /tmp/die");
    EXPECT_NE(Call("webdomain." + change + " sok=ok").code, 0);
    Sh("timeout 10 tail -s 0.1 --pid=$(cat /tmp/panel) -f /dev/null");
    Must("whoami");
  }
  EXPECT_TRUE(Answers(site + "a", "http://b.example/"));
  EXPECT_TRUE(Answers(site + "who.php", "Run by ivy"));
}

TEST_F(Pools, AnAdministratorsOwnGoesToNoCustomerOfItsName) {
  const std::string pools = "/etc/php/8.2/fpm/pool.d/";
  Sh("sed 's/www/wiki/; s/php8.2-fpm.sock/wiki.sock/' " + pools + "www.conf >" + pools + "wiki.conf");
  EXPECT_THAT(Call("user.edit sok=ok name=wiki passwd=secret1").text, HasSubstr("reserved"));
  Sh("rm " + pools + "wiki.conf");
}

TEST_F(Pools, NobodyElseGoesWithoutPhpWhenAnAccountWasRemovedByHand) {
  const std::string mode = "php_mode_fcgi_nginxfpm";
  for (const std::string user : {"gil", "hal"}) {
    AddUser(user, "limit_webdomains= limit_" + mode + "=on");
    AddSites("late", mode, {user});
    EXPECT_TRUE(Answers("http://" + user + ".late/who.php", "Run by " + user));
    if (user == "gil") Sh("systemctl stop panvera-php@gil; userdel -f gil");
  }
  Software("+phpfpm");
  // Nor does an administrator's own pool that is broken.
  Sh("printf '[own]\nnonsense\n' >/etc/php/8.2/fpm/pool.d/own.conf");
  Must("directive user=hal name=memory_limit value=65M");
  EXPECT_TRUE(Has("hal.late", "memory_limit", "65M"));
  EXPECT_EQ(Sh("systemctl is-active php8.2-fpm"), "active\n");
}

TEST_F(Pools, TheMainSettingsAreThoseOfTheSites) {
  Sh("sed -i 's/^memory_limit.*/memory_limit = 512M/' /etc/php/8.2/fpm/php.ini");
  EXPECT_THAT(Must("phpconf.settings"), HasSubstr("memory_limit: 512"));
  Must("phpconf.edit sok=ok elid=max_input_time cgi_value=88");  // as it comes from a server with Apache
  EXPECT_THAT(Must("-o xml phpconf"), HasSubstr("<fpm_value>88<"));
}

}  // namespace
