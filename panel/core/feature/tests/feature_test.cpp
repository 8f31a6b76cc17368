/*
 * Drives the panel's software pages, its actions and its command line against the small packages
 * of a test shop, and compares what then runs, what dpkg has and what the modules were asked. Most
 * changes go through Send, which submits a form and waits until no row is busy; Daemons, Debs and
 * Calls then read the result. Calls also empties its record, so a bare call of it marks the point
 * from which calls are counted. The order of the tests matters, since they share one server.
 */
#include <kit/browser.h>
#include <libaxo/axoxml.h>

#include "shop.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// Each test goes on with the software that the one before has left.
using FeatureTest = ShopTest;

// Needs a server without any of the shop's software, so it has to stay the first test.
TEST_F(FeatureTest, LeadsFromTheStartPageToAWorkingServer) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  EXPECT_THAT(browser.Text(".notice"), HasSubstr("No software is installed"));
  browser.Press(".notice a");
  const auto choose = [&] {
    browser.Press("tbody a[href*='elid=ftp']");
    browser.Type("[name=packagegroup_ftp]", "ftpa");
    browser.Press("form.sheet button.main");
  };

  InPanel("touch /run/break-ftpa");
  choose();
  // The task runs apart from the page, so the row may be seen before or after its turn has come.
  EXPECT_THAT(browser.Text("tbody"), testing::AnyOf(HasSubstr("Working"), HasSubstr("Waits for its turn")));
  EXPECT_TRUE(browser.Has(".list[data-autoupdate]"));
  Settled();
  browser.Open(PanelUrl + "?func=feature");
  EXPECT_THAT(browser.Text(".notice.bad"), HasSubstr("ftpa is out of order"));
  // The package that failed to start must be taken off again, not left half set up.
  EXPECT_EQ(Debs(), "");

  InPanel("rm /run/break-ftpa");
  choose();
  Settled();
  browser.Open(PanelUrl + "?func=feature");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("First FTP 1.5"));
  EXPECT_FALSE(browser.Has(".notice.bad, .list[data-autoupdate]"));
  EXPECT_THAT(browser.Text("nav"), HasSubstr("A page of FTP"));
  EXPECT_EQ(InPanel("cat /run/ftpa.ports").text, "7021\n") << "it must never run with its stock settings";
  browser.Open(PanelUrl + "?func=desktop");
  EXPECT_FALSE(browser.Has(".notice a[href='?func=feature']"));
}

TEST_F(FeatureTest, AFailedChangeOfServerBringsTheOldOneBack) {
  const struct {
    // The cure runs before the state is compared, so that the shop and the port are free again for
    // the next case even when an expectation fails.
    const char *cause, *reason, *cure;
  } cases[] = {
      {"mv /srv/shop/ftpb_* /srv", "could not be downloaded", "mv /srv/ftpb_* /srv/shop"},
      {"perl /srv/shop/listen.pl other 7022 >/dev/null 2>&1", "Address already in use", "kill $(cat /run/other.pid)"},
  };
  // The first case fails before anything is installed, the second only when ftpb tries to listen
  // on 7022. Both must end with ftpa answering on 7021 and still chosen in the form.
  for (const auto& c : cases) {
    ASSERT_EQ(InPanel(c.cause).code, 0);
    Send("ftp", "packagegroup_ftp=ftpb");
    EXPECT_THAT(Call("-o xml feature").text, HasSubstr(c.reason));
    ASSERT_EQ(InPanel(c.cure).code, 0);
    EXPECT_EQ(Daemons(), "7021=ftpa") << c.cause;
    EXPECT_EQ(Debs(), "ftpa") << c.cause;
    EXPECT_THAT(Must("feature.edit elid=ftp"), HasSubstr("packagegroup_ftp: ftpa"));
  }
  Calls();
  EXPECT_THAT(Send("ftp", "packagegroup_ftp=ftpb"), Not(HasSubstr("failed")));
  EXPECT_EQ(Daemons(), "7022=ftpb");
  EXPECT_EQ(InPanel("systemctl is-active chores.timer").text, "active\n");
  // The package that went is checked as well as the one that came. ftp.reconfigure is registered
  // only in a core that was started with TrialFtp, so its line also shows that the core runs with
  // that option.
  EXPECT_EQ(Calls(), "feature.check pkg-ftpa\nfeature.check pkg-ftpb\nftp.reconfigure []\n");
}

TEST_F(FeatureTest, TurningTheLastPackageOffSuspendsTheFeature) {
  Send("ftp", "packagegroup_ftp=turn_off");
  // The feature is suspended once as a whole, and then the package that was on is checked.
  EXPECT_EQ(Calls(), "feature.suspend.one ftp\nfeature.check pkg-ftpb\n");
  EXPECT_EQ(Daemons() + Debs(), "");
  EXPECT_EQ(InPanel("cat /etc/ftpb.port").text, "7022\n") << "nothing is purged";
  EXPECT_EQ(InPanel("systemctl is-active chores.timer").text, "inactive\n") << "it would count as failed";
}

TEST_F(FeatureTest, AServerInstalledByHandMakesRoomForItsRival) {
  ASSERT_EQ(InPanel("sbin/pkginstall.sh ftpa-extra").code, 0);
  // The panel's switch is still off although the package is there: installing by hand does not
  // turn the row on.
  EXPECT_THAT(Must("feature.edit elid=ftp"), HasSubstr("packagegroup_ftp: turn_off"));
  const auto installed = InPanel("sbin/pkginstall.sh pkg-ftpb");
  EXPECT_EQ(installed.code, 0) << installed.text;
  EXPECT_EQ(Daemons() + " " + Debs(), "7022=ftpb ftpb");

  // "shown" carries what the page displayed. It equals the value sent, so the administrator
  // changed nothing and ftpb, which came later, has to stay.
  Send("ftp", "packagegroup_ftp=turn_off shown=packagegroup_ftp=turn_off");
  EXPECT_EQ(Debs(), "ftpb") << "a page from before it came takes it away";
}

TEST_F(FeatureTest, SitesAreTakenDownAndBroughtBackAroundAChangeOfWebServers) {
  Calls();
  Send("web", "package_lang=on");  // brings the first web server along, and what the two need together
  EXPECT_EQ(Debs(), "back ftpb lang lang-back lang-lib");
  // No webreconfigure.initialize is recorded here, because no web server was on before this
  // change.
  EXPECT_EQ(Calls(), "feature.check pkg-back\nfeature.check pkg-lang\nwebreconfigure.restore [trial_back]\n");

  // Somebody who takes hours to fetch a large answer keeps no site down.
  InPanel(
      "printf '%0100000d\\n' $(seq 100) >var/webdomain; setsid perl -MIO::Socket::UNIX -e '"
      "$core = IO::Socket::UNIX->new(\"tmp/panvera.adm.sock\"); $core->autoflush;"
      "print $core map({ pack(\"V\", length $_) . $_ } \"REQUEST_METHOD=GET\", "
      "\"QUERY_STRING=func=webdomain&out=xml\", \"\");"
      "while (sysread $core, $_, 20000) { syswrite STDOUT, $_; sleep 1 }' >var/slow 2>&1 & :");
  // Waits until the slow answer has begun. It holds 100 names of 100,000 digits, about 10 MB, and
  // is read at 20,000 bytes a second at most, so it takes over eight minutes and outlasts the
  // change.
  EXPECT_TRUE(Soon("[ -s var/slow ]"));
  // The process number has to be taken before the change, which starts a new core beside the one
  // that still serves the slow reader.
  const std::string core = InPanel("cat var/panvera.pid; echo a.example >var/webdomain").text;
  Send("web", "package_front=on");
  // kill succeeds only if the old core is still alive, which proves that the change went on
  // without waiting for it.
  EXPECT_EQ(InPanel("kill " + core).code, 0) << "it was waited for";
  EXPECT_EQ(Daemons(), "7022=ftpb 7080=front 7081=back");
  // The old core, started with trial_back alone, takes the sites down; the new one brings them
  // back and knows both modules.
  EXPECT_EQ(Calls(),
            "webreconfigure.initialize [trial_back] on\nfeature.check pkg-front\n"
            "webreconfigure.restore [trial_back trial_front]\n");

  // Somebody's upgrade of "front" is half way while another row is applied.
  InPanel("dpkg --unpack /srv/shop/front.deb");
  EXPECT_THAT(Must("feature.edit elid=web"), HasSubstr("package_front: on"));
  Send("web", "packagegroup_back=turn_off");
  // Debs strips only the state "ii", so a bare "front" also shows that its half-done upgrade was
  // completed along the way.
  EXPECT_EQ(Debs(), "front ftpb lang lang-lib");

  InPanel("touch /run/break-back");
  EXPECT_THAT(Send("web", "packagegroup_back=turn_on"), HasSubstr("failed"));
  EXPECT_EQ(Daemons(), "7022=ftpb 7080=front");
  // The sites come back even though the change failed, and with the web server that is left.
  EXPECT_THAT(Calls(), testing::EndsWith("feature.check pkg-back\nwebreconfigure.restore [trial_front]\n"));
  InPanel("rm /run/break-back");
}

TEST_F(FeatureTest, RefusesBeforeAnyTask) {
  AddUser("bob");
  const std::string debs = Debs();
  // Each request must be refused in the answer itself, without a task. An empty reason fits any
  // text, so for the ordinary user bob only the exit code counts.
  const struct {
    const char *request, *reason;
  } cases[] = {
      {"feature.edit sok=ok elid=web package_front=off", "Lang doesn't work without Back / Front"},
      {"feature.edit sok=ok elid=web package_front=off package_lang=off",
       "Front can't be removed while it is in use: a.example"},
      {"feature.suspend 'elid=ftp, web'", "in use: a.example"},
      {"feature.edit sok=ok elid=ftp packagegroup_ftp=dpkg-", "dpkg-"},
      {"feature.edit sok=ok elid=../x", "knows no software"},
      {"feature.suspend elid=ftp su=bob", ""},
  };
  for (const auto& c : cases) {
    const auto refused = Call(c.request);
    EXPECT_EQ(refused.code, 1) << c.request;
    EXPECT_THAT(refused.text, HasSubstr(c.reason));
  }
  // A task started by mistake would need time to do harm, so the packages are compared only when
  // nothing is busy.
  Settled();
  EXPECT_EQ(Debs(), debs);
}

TEST_F(FeatureTest, RemovesNothingThatWasNotNamed) {
  // The fields are the package's system name, whether it is the primary one, and its state, as the
  // action "small" prints them.
  EXPECT_EQ(Must("small"), "tool: pkg-tool 1 0\nabsent: pkg-absent 0 0\n");
  EXPECT_THAT(InPanel("sbin/feature +pkg-absent").text, HasSubstr("don't offer")) << "its name is no pattern";
  ASSERT_EQ(InPanel("sbin/pkginstall.sh tool-user && sbin/feature +pkg-tool").code, 0);
  // tool-user depends on tool, so apt would take both. Neither the switch nor the plain removal
  // may go on with a package that was not named.
  for (const char* line : {"sbin/feature -pkg-tool", "sbin/pkgremove.sh tool"})
    EXPECT_THAT(InPanel(line).text, HasSubstr("would have been removed too: tool-user"));
  // To apt a trailing minus means "remove", so such a name must not get through as something to
  // install.
  EXPECT_NE(InPanel("sbin/pkginstall.sh tool-").code, 0);
  EXPECT_THAT(Must("small"), HasSubstr("tool: pkg-tool 1 33"));
  EXPECT_EQ(InPanel("sbin/pkgremove.sh tool-user").code, 0);
  EXPECT_EQ(InPanel("apt-mark showmanual tool").text, "tool\n") << "\"apt autoremove\" would take it away";

  // Another program that an administrator installs by hand can take its place.
  for (const std::string line : {"dpkg -r tool", "sbin/feature +pkg-tool"}) {
    EXPECT_EQ(InPanel(line).code, 0);
    Must("feature.removed");
    const std::string problems = Must("-o xml problems");
    // The problem has to appear after the removal by hand and vanish once the package is back, so
    // both directions are compared in one line.
    EXPECT_EQ(problems.find("tool is gone from this server") != std::string::npos, line == "dpkg -r tool");
    // A left-over __name__ would be a placeholder that the message was not filled with.
    EXPECT_THAT(problems, Not(HasSubstr("__name__")));
  }
  // Or nothing shall: then its form is saved as it is.
  EXPECT_EQ(InPanel("dpkg -r tool").code, 0);
  Send("tools", "package_tool=off");
  // ls must fail: saving the form takes the settings away even though the package itself had
  // already gone.
  EXPECT_NE(InPanel("ls etc/panvera.conf.d/pkg-tool.conf").code, 0);
  // With the rules file there but the nft program moved away, the list has to name the package to
  // install.
  InPanel("touch /etc/panvera-cloud.nft; mv /usr/sbin/nft /root");
  Must("feature.removed");
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("apt install nftables"));
}

TEST_F(FeatureTest, ProblemsNameWhatAnAdministratorHasLeftOpen) {
  // feature.removed does the looking and "problems" only shows what was found, so the check has to
  // run before each reading.
  const auto tells = [](const std::string& text) {
    Must("feature.removed");
    return Must("-o xml problems").find(text) != std::string::npos;
  };
  // What a guide for a forgotten password has left, and what an administrator may want.
  InPanel("mkdir -p /etc/postgresql/15/main");
  // "trust" lets in without a password. It is reported for postgres and for everybody on this
  // machine, also with a comment behind it, but not for one named user of one database or for a
  // single other address.
  const std::pair<std::string, bool> lines[] = {{"local all postgres trust", true},
                                                {"local app app trust", false},
                                                {"host all all ::1/128 trust # for a moment", true},
                                                {"host all all 10.0.0.9/32 trust", false}};
  for (const auto& [line, is_open] : lines) {
    InPanel("echo '" + line + "' >/etc/postgresql/15/main/pg_hba.conf");
    EXPECT_EQ(tells("main/pg_hba.conf has"), is_open) << line;
  }
  // Or one for queues, or for a program of a user's, and the same as it should be.
  const std::string home = "/var/www/ann/data/app/", services = "/etc/supervisor/app.conf", jobs = "/etc/cron.d/app",
                    unit = "/etc/systemd/system/app.service", logs = "/etc/logrotate.d/app",
                    renewal = "/etc/letsencrypt/renewal/app.conf";
  // A line is reported when root would run, read or write something in a user's directory. Naming
  // the user ends that: "user=ann", "User=ann", "su ann ann", or ann in the user column of a cron
  // job. The tar job only packs the directory into /root and is left alone.
  const std::tuple<std::string, std::string, bool> paths[] = {
      {services, "stdout_logfile=" + home + "worker.log", true},
      {services, "[program:app]\\ncommand=php " + home + "artisan queue:work", true},
      {services, "[program:app]\\ncommand=php " + home + "artisan queue:work\\nuser=ann", false},
      {services, "StandardOutput=append:" + home + "app.log", true},
      {services, "EnvironmentFile=-/etc/app.env", false},
      {services, "include " + home + "nginx.conf;", true},
      {unit, "[Service]\\nExecStart=/usr/bin/node " + home + "server.js", true},
      {unit, "[Service]\\nUser=ann\\nExecStart=/usr/bin/node " + home + "server.js", false},
      {"/etc/php/app.ini", "auto_prepend_file = '\\''" + home + "wordfence-waf.php'\\''", true},
      {renewal, "webroot_path = " + home + "public,", true},
      {logs, home + "storage/logs/*.log {\\n weekly\\n}", true},
      {logs, home + "storage/logs/*.log {\\n weekly\\n su ann ann\\n}", false},
      {jobs, "* * * * * root cd " + home + " && php artisan schedule:run", true},
      {jobs, "* * * * * ann cd " + home + " && php artisan schedule:run", false},
      {jobs, "*/5 * * * * /usr/bin/php -q " + home + "cron.php", true},
      {jobs, "@daily runuser -u ann -- php " + home + "cron.php", false},
      {jobs, "*/5 * * * * root wp cron event run --due-now --path=" + home + " --allow-root", true},
      {jobs, "*/5 * * * * root cd /var/www/html; wp cron event run --due-now --allow-root", false},
      {"/usr/local/bin/renew.sh", "for site in /var/www/*/data/www/*\\ndo wp core update --path=$site --allow-root", true},
      {jobs, "@hourly root cd " + home + " && git pull", true},
      {jobs, "5 4 * * * mysqldump ann_shop | gzip > " + home + "shop.sql.gz", true},
      {jobs, "5 4 * * * tar czf /root/app.tgz " + home, false}};
  InPanel("mkdir -p /etc/supervisor /etc/php /etc/letsencrypt/renewal /etc/logrotate.d");
  for (const auto& [file, line, is_open] : paths) {
    // printf turns the \n in a case into line breaks, and the file is removed afterwards so that
    // it cannot answer for the next case.
    InPanel("printf '" + line + "\\n' >" + file);
    EXPECT_EQ(tells(file + " names"), is_open) << line;
    InPanel("rm " + file);
  }
  // The files' own paths are harmless here; it is the targets of the links that lie in the user's
  // directory. Both are named in one message.
  InPanel("ln -s " + home + "bin/node /usr/local/bin/node; ln -s " + home + "deploy/app.conf /etc/supervisor");
  EXPECT_TRUE(tells("/etc/supervisor/app.conf, /usr/local/bin/node names"));

  // A dump without a user, or with "-u root", logs in to the database as root. One with its own
  // user "backup" is not reported, nor is a line that is commented out.
  const std::pair<std::string, bool> dumps[] = {{"mysqldump --all-databases | gzip >/root/all.gz", true},
                                                {"mariadb-dump -u root -p$PASSWORD shop >/root/shop.sql", true},
                                                {"mysqldump --user=backup --force -A >/root/all.sql", false},
                                                {"# mysqldump -A", false}};
  for (const auto& [line, is_roots] : dumps) {
    // tee puts the same line into /root/notes.txt, which must not be listed. The search text runs
    // from the end of the XML tag to "saves", so it fits only when nightly.sh is the one file
    // named.
    InPanel("echo '" + line + "' | tee /root/notes.txt >/usr/local/bin/nightly.sh");
    EXPECT_EQ(tells(">/usr/local/bin/nightly.sh saves"), is_roots) << line;
  }

  // An administrator's own copy of all databases.
  InPanel("mkdir -p /backup/mysql; echo >/backup/mysql/all.sql.gz");
  EXPECT_TRUE(tells("can read /backup/mysql/all.sql.gz"));
  // The file keeps its mode, but nobody except the owner can now pass through its directory.
  InPanel("chmod 700 /backup");
  EXPECT_FALSE(tells("all.sql.gz"));
}

TEST_F(FeatureTest, DockersOwnPackageIsDockerToo) {
  // docker-ce takes the place of docker.io between the two calls, and the second must accept it
  // instead of bringing docker.io back.
  const auto done = InPanel("sbin/feature +pkg-docker && apt-get -y install docker-ce && sbin/feature +pkg-docker");
  EXPECT_EQ(done.code, 0) << done.text;
  EXPECT_THAT(Debs(), AllOf(HasSubstr("docker-ce"), Not(HasSubstr("docker.io"))));
  Must("feature.removed");
  EXPECT_THAT(Must("-o xml problems"), Not(HasSubstr("docker")));
}

TEST_F(FeatureTest, LeavesThePanelTheProgramsThatItCalls) {
  // The row is off afterwards, yet dig must still be found, because the panel itself calls it.
  const auto done = InPanel("sbin/feature +pkg-lookup && sbin/feature -pkg-lookup && command -v dig");
  EXPECT_EQ(done.code, 0) << done.text;
  EXPECT_THAT(Must("feature.edit elid=lookup"), HasSubstr("package_lookup: off"));
}

TEST_F(FeatureTest, ADatabaseServerGetsOneRowWithASecretPassword) {
  Calls();
  EXPECT_EQ(InPanel("apt-get -y install dbconfig-mysql").code, 0) << "as with a phpMyAdmin from before the panel";
  Send("db", "package_store=on");
  const std::string password = InPanel("cat /run/store.passwords").text;
  EXPECT_GE(password.size(), 32u);
  // Calls deletes var/calls, which holds the password in plain text, so this has to come before
  // the search through var and etc.
  EXPECT_THAT(Calls(), HasSubstr("db.server.edit trial boss@localhost " + password));
  EXPECT_EQ(InPanel("grep -rlFf /run/store.passwords var etc").text, "");
  // Switching on again what is already on must not give the server another password.
  EXPECT_EQ(InPanel("sbin/feature +pkg-store && cat /run/store.passwords").text, password);

  EXPECT_THAT(Call("feature.suspend elid=tools").text, HasSubstr("store doesn't work without tool"));
  Must("feature.suspend 'elid=tools, db'");
  Settled();
  const char on[] = "/doc/elem[(name='tools' or name='db') and (active='on' or failed='on')]";
  EXPECT_FALSE(axo_xml::XmlString(Must("-o xml feature")).GetNode(on));
  // "to" is part of both "tool" and "store", so one look covers the two.
  EXPECT_THAT(Debs(), Not(HasSubstr("to")));
}

TEST_F(FeatureTest, WorksWithoutSystemdAndKeepsTheServersOwnPolicy) {
  const std::string policy = "/usr/sbin/policy-rc.d";
  ASSERT_EQ(InPanel("sbin/feature -pkg-ftpb && ln -s /bin/true " + policy).code, 0);
  // The empty tmpfs hides /run/systemd in a mount namespace of its own, so the programs inside
  // take the server for one without systemd while the rest goes on as usual.
  const auto done = InPanel(
      "unshare -m sh -c 'mount -t tmpfs none /run/systemd && sbin/feature +pkg-ftpa && sbin/feature +pkg-ftpb'");
  EXPECT_EQ(done.code, 0) << done.text;
  EXPECT_EQ(Daemons(), "7022=ftpb 7080=front");
  // The server's own policy must be the same link as before, with no set-aside copy beside it, and
  // only ftpb may have a start link.
  EXPECT_EQ(InPanel("ls /etc/rc2.d/S*ftp? " + policy + "*; readlink " + policy).text,
            "/etc/rc2.d/S01ftpb\n" + policy + "\n/bin/true\n");
}

TEST_F(FeatureTest, EndsNothingThatWasServedBeforeThePanel) {
  InPanel(
      "mkdir -p /etc/nginx/sites-enabled /var/www/html && cd /etc/nginx/sites-enabled && echo mine >own && "
      "touch default /var/www/html/wp-login.php; mkdir ../conf.d && cd ../conf.d && "
      "echo 'server { listen 80; server_name shop.example; }' >shop.conf && "
      "echo 'server { server_name 127.0.0.1; access_log /var/log/status.log; }' >status.conf; "
      "systemd-run -u dovecot sleep 99");
  for (const std::string way :
       {"systemctl disable --now dovecot",
        "cd /etc/nginx/sites-enabled && mkdir -p ../sites-ended && mv default own ../sites-ended",
        "cd /etc/nginx/conf.d && mkdir -p ../sites-ended && mv shop.conf ../sites-ended"}) {
    const std::string refused = InPanel("sbin/feature +pkg-nginx +pkg-dovecot").text;
    EXPECT_THAT(refused, AllOf(HasSubstr("Nothing was changed"), HasSubstr(way)));
    EXPECT_THAT(Debs(), Not(HasSubstr("gate")));
    // The further stop ends the dovecot unit whatever "disable" makes of a unit that systemd-run
    // has created.
    InPanel(way + "; systemctl stop dovecot");
  }
  EXPECT_EQ(InPanel("sbin/feature +pkg-nginx +pkg-dovecot").code, 0);
  EXPECT_EQ(InPanel("cat /etc/nginx/sites-ended/own").text, "mine\n");
  InPanel(
      "systemd-run -u vsftpd sleep 99; systemd-run -u postfix sleep 99; cd /usr/local/bin && "
      "printf '#!/bin/sh\necho virtual_alias_maps = hash:/etc/postfix/virtual\n' >postconf && chmod +x postconf");
  EXPECT_THAT(InPanel("etc/features/handmade.sh dovecot").text, HasSubstr("systemctl disable --now postfix"));
  EXPECT_THAT(InPanel("etc/features/handmade.sh proftpd").text, HasSubstr("systemctl disable --now vsftpd"));
  InPanel(
      "mkdir -p /etc/apache2/conf-enabled /etc/phpmyadmin && cd /etc/apache2/conf-enabled && "
      "echo 'Alias /doc /srv/doc' >doc.conf && echo 'Alias /phpmyadmin /srv/phpmyadmin' | tee tool.conf "
      ">/etc/phpmyadmin/apache.conf && ln -s /etc/phpmyadmin/apache.conf phpmyadmin.conf");
  // The exact text leaves no room for doc.conf, which serves another path, or for phpmyadmin.conf,
  // a link to the file in /etc/phpmyadmin.
  EXPECT_THAT(InPanel("etc/features/handmade.sh httpd").text, HasSubstr("&& mv tool.conf ../sites-ended"));
  InPanel(
      "mkdir -p /etc/apache2/conf-available /etc/apache2/sites-enabled && touch "
      "/etc/apache2/conf-available/panvera.conf && "
      "cd /etc/apache2/sites-enabled && echo '<VirtualHost *:80>' | tee 000-default.conf >shop.conf && "
      "echo '<VirtualHost *:8088>' >status.conf; systemd-run -u apache2 sleep 99");
  // Only shop.conf is named: 000-default.conf has the same content but is passed over, and
  // status.conf listens on 8088.
  EXPECT_THAT(InPanel("etc/features/handmade.sh nginx").text, HasSubstr("&& mv shop.conf ../sites-ended"));
}

}  // namespace
