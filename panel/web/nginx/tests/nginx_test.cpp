#include <web/tests/sites.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Nginx : public web::tests::SitesOn<web::tests::Nginx> {
 protected:
  static std::string File(const std::string& site) { return "/etc/nginx/vhosts/bob/" + site + ".conf"; }
  static std::string Text(const std::string& site) { return Sh("cat " + File(site)); }
};

TEST_F(Nginx, EverySettingGoesAsItCame) {
  AddSite("merge.example");
  const auto lines = [] { return Sh("sort " + File("merge.example")); };
  const std::string fresh = Text("merge.example"), sorted = lines();
  Edit("merge.example", "");
  EXPECT_EQ(Text("merge.example"), fresh);

  const struct {
    const char *on, *shows, *off;
  } settings[] = {
      {"aliases=b.example", "server_name merge.example b.example;", "aliases="},
      {"secure=on aliases=server.example", "listen 127.0.1.1:443 ssl http2;", "secure=off aliases="},
      {"'ipaddrs=192.0.2.1 2001:db8::1'", "listen [2001:db8::1]:80;", "ipaddrs=192.0.2.1"},
      {"foreground=on", "listen 192.0.2.1:80 default_server;", "foreground=off"},
      {"secure=on redirect_http=on", "return 301 https://$host$request_uri;", "secure=off"},
      {"srv_gzip=on gzip_level=7", "gzip_comp_level 7;", "srv_gzip=off"},
      {"srv_cache=on expire_period=7 expire_times=expire_times_d", "expires 7d;", "srv_cache=off"},
      {"srv_cache=on expire_times=expire_times_max", "expires max;", "srv_cache=off"},
      {"log_access=off log_error=off", "error_log /dev/null crit;", "log_access=on log_error=on"},
      {"ssi=off charset=UTF-8", "charset UTF-8;", "ssi=on charset=off"},
      {"autosubdomain=autosubdomain_dir", "if (-d $subdomain_root)", "autosubdomain=off"},
      {"analyzer=awstats", "location \"/webstat/\"", "analyzer=off"},
  };
  for (const auto& setting : settings) {
    Edit("merge.example", setting.on);
    EXPECT_THAT(Text("merge.example"), HasSubstr(setting.shows));
    Edit("merge.example", setting.off);
    EXPECT_EQ(lines(), sorted) << setting.on;
  }
}

TEST_F(Nginx, ShowsNoScriptsThatApacheRanThereBefore) {
  EXPECT_THAT(Sh("mkdir -p /var/www/html; echo Secret >/var/www/html/wp-config.php; "
                 "curl -s http://127.0.0.1/wp-config.php"),
              Not(HasSubstr("Secret")));
}

// It lacks a file that sites with PHP include, and the folder of settings that stand before all others.
TEST_F(Nginx, ThePackageOfItsMakersHasWhatSitesNeed) {
  const auto lists = [] { return Sh("tr -s ' \\t' ' ' </etc/nginx/fastcgi.conf | grep ^fastcgi | sort"); };
  const std::string debians = lists();
  Sh("rm /etc/nginx/fastcgi.conf && sed -i /modules-enabled/d /etc/nginx/nginx.conf && "
     "sed -i /HTTP_HOST/d /etc/nginx/fastcgi_params && "  // which is Debian's own
     "sh etc/features/panvera-pkg-nginx.sh on");
  EXPECT_EQ(lists(), debians);
  EXPECT_THAT(Sh("nginx -T"), HasSubstr("\nworker_shutdown_timeout"));
}

// Browsers and payment providers send it again only with this status.
TEST_F(Nginx, WhatIsSentIsNotLostOnTheWayToHttps) {
  AddSite("safe.example", "secure=on redirect_http=on");
  const std::string fresh = Text("safe.example");
  // An earlier version's.
  Sh("sed -i -e '/^\treturn 301/d' -e 's|^\tif ($request_method.*|\treturn 301 https://$host$request_uri;\\n&|' " +
     File("safe.example"));
  Sh("sh etc/features/panvera-pkg-nginx.sh on");
  EXPECT_EQ(Text("safe.example"), fresh);
  for (const std::string port : {"8443", "443", "443"}) {
    Edit("safe.example", "ssl_port=" + port);
    EXPECT_THAT(Get("http://safe.example/?a=b%20c", "-d sent=1"), HasSubstr(" 307 "));
    EXPECT_THAT(Get("http://safe.example/?a=b%20c"), HasSubstr(" 301 "));
  }
  Edit("safe.example", "redirect_http=off");
  EXPECT_THAT(Get("http://safe.example/", "-d sent=1"), HasSubstr(" 200 "));
}

// Earlier versions followed includes in all pages, also in strangers' comments.
TEST_F(Nginx, AnUpdateEndsIncludesInOtherPagesThanShtml) {
  AddSite("old.example", "secure=on");
  const std::string fresh = Text("old.example");
  Sh(R"(sed -i -e 's/^\tssi off;/\tssi on;/' -e '/^\t\tif (-f $shtml_file) /,/}/d' )" + File("old.example"));
  Sh("sh etc/features/panvera-pkg-nginx.sh on");
  EXPECT_EQ(Text("old.example"), fresh);
}

TEST_F(Nginx, GivesBackTheMemoryOfItsEarlierSettings) {
  Sh(R"(for i in $(seq 300); do
    echo "server { listen 127.0.0.9:80; server_name $i.example; include /etc/nginx/vhosts-includes/*.conf; }"
  done >/etc/nginx/conf.d/many.conf && systemctl restart nginx && sleep 1)");
  const auto kilobytes = [] { return std::stoi(Sh("sed -n 's/^Rss: *//p' /proc/$(cat /run/nginx.pid)/smaps_rollup")); };
  const int fresh = kilobytes();
  for (int reload = 0; reload < 4; ++reload) {
    Sh("nginx -s reload && sleep 1");
    EXPECT_LT(kilobytes(), fresh * 5 / 4);
  }
  Sh("rm /etc/nginx/conf.d/many.conf && systemctl restart nginx");
}

TEST_F(Nginx, IsSetUpAlsoWhereAnEarlierPanelWasDeleted) {
  const std::string host = "/etc/nginx/conf.d/panel-host.conf";
  Sh("cp " + host + " /run; mv etc/panel-host.pem /run");
  EXPECT_THAT(Sh("sh etc/features/panvera-pkg-nginx.sh on"), HasSubstr("WebUser"));
  Sh("mv /run/panel-host.pem etc; mv /run/panel-host.conf " + host + "; systemctl reload nginx");
}

// Debian's /etc/hosts leads the server's name to 127.0.1.1, and WordPress calls its own site for its jobs.
TEST_F(Nginx, ASiteThatIsCalledLikeTheServerReachesItself) {
  AddSite("server.example", "secure=on 'ipaddrs=192.0.2.1 2001:db8::1'");
  Put("server.example", "cron.txt", "Done");
  EXPECT_TRUE(Soon("curl -sSk https://server.example/cron.txt http://server.example/cron.txt", "DoneDone"));
  // An earlier version's hadn't these lines.
  const auto lines = [] { return Sh("sort " + File("server.example")); };
  const std::string fresh = lines();
  Sh("sed -i /127.0.1.1/d " + File("server.example") + " && sh etc/features/panvera-pkg-nginx.sh on");
  EXPECT_EQ(lines(), fresh);
}

TEST_F(Nginx, AnAdministratorsLinesSurvive) {
  AddSite("hand.example");
  Sh("sed -i '2a location /hand { # mine\\nreturn 200 \"By hand\";\\n}' " + File("hand.example"));
  Edit("hand.example", "secure=on aliases=hand2.example");
  EXPECT_TRUE(Answers("https://hand2.example/hand", "By hand"));
  // certbot also leads all visitors to https://, where browsers would refuse the panel's own certificate.
  Sh("d=/etc/letsencrypt/live/hand.example; mkdir -p $d && openssl req -x509 -nodes -newkey rsa:2048 -subj "
     "/CN=hand.example -keyout $d/privkey.pem -out $d/fullchain.pem && sed -Ei \"s|^(\\s*ssl_certificate) .*|\\1 "
     "$d/fullchain.pem; # managed by Certbot|; s|^(\\s*ssl_certificate_key) .*|\\1 $d/privkey.pem;|\" " +
     File("hand.example"));
  Must("webdomain.suspend elid=hand.example");
  Edit("hand.example", "aliases=hand3.example");
  Must("webdomain.resume elid=hand.example");
  EXPECT_TRUE(Answers("http://hand3.example/hand", "By hand"));
  const std::string replace =
      "sslcert.hardreplace 'elid=bob%#%hand.example' crt=\"$(cat /root/new.crt)\" key=\"$(cat /root/new.key)\"";
  Sh("cd /root && openssl req -x509 -nodes -newkey rsa:2048 -subj /CN=hand.example -keyout new.key -out new.crt");
  Must(replace);
  EXPECT_THAT(Text("hand.example"), AllOf(HasSubstr("/live/hand.example/full"), HasSubstr("/live/hand.example/priv")));
  Sh("rm -r /etc/letsencrypt/live/hand.example");
  Must(replace);  // or nginx would take no site's changes any more
  EXPECT_THAT(Text("hand.example"), Not(HasSubstr("/live/")));

  // What a site has twice, he mends himself.
  Sh("f=/etc/nginx/vhosts-resources/hand.example/own.conf; mkdir -p ${f%/*}; echo 'client_max_body_size 1m;' >$f; "
     "cat $f $f >$f.new; mv $f.new $f; ! sbin/nginxtest.sh && rm $f");
  EXPECT_THAT(Sh("cat /etc/nginx/conf.d/uploads.conf"), HasSubstr("\nclient_max_body_size"));

  // Guides have him write into nginx.conf what the panel has set for all sites, and nginx takes nothing twice.
  Must("cloudflare.periodic");
  Sh("grep -q real_ip_header /etc/nginx/conf.d/cloudflare.conf");
  Sh("sed -i 's/^http {/&\\nclient_max_body_size 256m;\\nhttp2_max_concurrent_streams 90;\\nexpires 30d;\\n"
     "real_ip_header X-Forwarded-For;/' /etc/nginx/nginx.conf && systemctl restart nginx");
  EXPECT_TRUE(Answers("http://hand3.example/hand", "By hand"));
  Must("cloudflare.periodic");
  EXPECT_THAT(Sh("cat /etc/nginx/conf.d/cloudflare.conf"), HasSubstr("# Off"));
  Sh("sed -i /X-Forwarded-For/d /etc/nginx/nginx.conf && systemctl restart nginx");
  Must("cloudflare.periodic");
  Sh("grep -q ^real_ip_header /etc/nginx/conf.d/cloudflare.conf");

  // An application of his own has its logs behind a link, as Capistrano makes it.
  Sh("cd /srv; mkdir shared; ln -s shared log; chown -h 1234 log; "
     "echo 'access_log /srv/log/own.log;' >/etc/nginx/conf.d/own-log.conf; systemctl restart nginx");
  EXPECT_EQ(Sh("readlink /srv/log; rm /etc/nginx/conf.d/own-log.conf"), "shared\n");
  // When the disk is full he deletes all logs.
  Sh("rm -rf /var/log/* && sbin/keeprules.sh && systemctl restart nginx");

  // As they say when a site can't change its files.
  Put("hand.example", "in/page.html", "Own");
  Sh("chown -R 1234:1234 " + Root("hand.example"));  // as "rsync -a" brings it from elsewhere
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("stat -c %U:%G " + Root("hand.example") + "/in/page.html"), "bob:bob\n");
  // A large site still comes. There Apache read what its .htaccess closes.
  Put("hand.example", "orders/list.txt", "Secret");
  Put("hand.example", "orders/.htaccess", "AuthType Basic\nAuthUserFile /srv/shop/.htpasswd\nRequire valid-user\n");
  Put("hand.example", ".htpasswd", "ann:$apr1$aaaaaaaa$Bjm7lC2.s7NHJ0Yd1pSJ90\n");
  Sh("chown 1234:1234 " + Root("hand.example") + "/orders/*");
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("stat -c %U:%G " + Root("hand.example") + "/orders/list.txt"), "bob:bob\n");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera webdomain.diraccess.user plid=hand.example elid=/orders su=bob", "ann"));
  EXPECT_TRUE(Answers("http://hand.example/orders/list.txt", " 401 "));
  // Guides go on so.
  Sh("cd " + Root("hand.example") + " && chown -R www-data:www-data . && chmod -R o= . && ln -s /etc/hostname in");
  Must("webdomain.upkeep");
  EXPECT_TRUE(Answers("http://hand.example/in/page.html", "Own"));
  EXPECT_EQ(Sh("stat -c %U:%G " + Root("hand.example") + "/in/page.html"), "bob:bob\n");
  // What he hides from visitors stays so when an administrator gives that server all homes.
  Sh("chmod -R o= " + Root("hand.example") + "/in; chown -R www-data:www-data /var/www/bob/data");
  Must("periodic");
  EXPECT_EQ(Sh("stat -c %U:%G:%a " + Root("hand.example") + "/in/page.html"), "bob:bob:640\n");
  Sh("chown -R www-data:www-data /var/www && chmod -R 750 /var/www");  // as some guides go on
  Must("periodic");
  EXPECT_EQ(Sh("stat -c %U:%G:%a " + Root("hand.example") + "/in/page.html"), "bob:bob:755\n");
  EXPECT_EQ(Sh("stat -c %a /var/www/httpd-logs/hand.example.error.log | cut -c 3"), "0\n") << "any customer reads it";
  As("bob", "chmod -R o= " + Root("hand.example"));  // as he has it from there by rsync
  Must("webdomain.upkeep");
  EXPECT_TRUE(Answers("http://hand.example/in/page.html", "Own"));
  // From other panels only the site's own folder comes so, and what else is closed there is a secret.
  Put("hand.example", "dump.sql", "Secret");
  for (const std::string mode : {"750", "710"}) {
    Sh("cd " + Root("hand.example") + " && chmod 640 dump.sql && chgrp 99 . && chmod " + mode + " .");
    Must("webdomain.upkeep");
    EXPECT_TRUE(Answers("http://hand.example/in/page.html", "Own")) << mode;
    EXPECT_EQ(Sh("stat -c %a " + Root("hand.example") + "/dump.sql"), "640\n");
  }
  // What he closed before an update stays so. First what those changes have begun has to end.
  EXPECT_TRUE(Soon("pgrep -fc '[d]iraccess.repair' || :", "0"));
  InPanel("touch -d '1 hour' lib/web.so");  // and nothing begins by itself a moment later
  As("bob", "chmod 750 " + Root("hand.example"));
  InPanel("sleep 1; touch lib/web.so");
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("stat -c %a " + Root("hand.example")), "750\n");
  As("bob", "chmod 755 " + Root("hand.example"));
  // A container's database can't do without its files.
  Sh("install -d -o 999 " + Root("hand.example") + "/db");
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("stat -c %u " + Root("hand.example") + "/db"), "999\n");
  // Nor can one that has the whole site, and is www-data in there: it writes some files, and reads all.
  Put("hand.example", "inc/.htaccess", "Deny from all\n");
  Sh("cd " + Root("hand.example") +
     " && install -o www-data /dev/null config.php; unshare -m sh -c \"mount --bind $PWD /srv; exec sleep 99\" "
     ">/dev/null 2>&1 & echo $! >/tmp/container; sleep 1");
  Must("webdomain.upkeep");
  Sh("kill $(cat /tmp/container)");  // for an update
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("cd " + Root("hand.example") + "; stat -c '%U %a' config.php inc"), "www-data 755\nbob 755\n");

  // And to purge nginx and install it anew when it is to have its first settings back.
  for (const auto& [line, told] : {std::pair{"mv vhosts.conf /root", true}, {"mv /root/vhosts.conf .", false}}) {
    Sh(std::string("cd /etc/nginx/conf.d && ") + line);
    Must("feature.removed");
    EXPECT_EQ(Must("-o xml problems").find("sbin/feature --update") != std::string::npos, told) << line;
  }
}

// Visitors see only a folder of it. What was written meanwhile comes with a second copy.
TEST_F(Nginx, AnApplicationThatRootCopiesGoesBackAsAWhole) {
  const std::string site = "program.example";
  for (const std::string& name : {std::string("runs.example"), site}) {
    AddSite(name);
    Put(name, ".htaccess", "RewriteEngine On\nRewriteRule ^(.*)$ public/$1 [L]\n");
    Put(name, "public/index.html", "The program");
  }
  Sh("chown -R www-data:www-data " + Root("runs.example"));  // by a guide
  Put(site, "storage/log", "");
  Put(site, "public/data/.htaccess", "Deny from all\n");
  for (int copies = 0; copies < 2; ++copies) {
    Sh("chown -R 1234:1234 " + Root(site));
    Must("webdomain.upkeep");
    EXPECT_EQ(Sh("stat -c %U:%G " + Root(site) + "/storage/log"), "bob:bob\n");
    EXPECT_TRUE(Answers("http://program.example/", "The program"));
  }
  EXPECT_TRUE(Soon("stat -c %a " + Root(site) + "/public/data", "700"));
  EXPECT_TRUE(Answers("http://runs.example/public/", "The program")) << "where its visitors know it";
  // As a Laravel whose PHP is switched off.
  for (const char* file : {"artisan", "database/database.sqlite"}) Put("runs.example", file, "All orders");
  EXPECT_THAT(Get("http://runs.example/database/database.sqlite"), HasSubstr(" 403 "));
  // And a Symfony.
  for (const char* file : {"public/index.php", "config/services.yaml", "var/data.db", "var/log/prod.log"})
    Put("runs.example", file, "All orders");
  for (const char* file : {"config/services.yaml", "var/data.db", "var/log/prod.log"})
    EXPECT_THAT(Get(std::string("http://runs.example/") + file), HasSubstr(" 403 ")) << file;
}

TEST_F(Nginx, WhatItsTestRefusesLeavesNothing) {
  AddSite("awake.example");
  AddSite("asleep.example");
  Must("webdomain.suspend elid=asleep.example");
  const Broken broken(web::tests::Nginx);
  const auto state = [] {
    return Configuration() + Must("webdomain") +
           Sh("find /var/www -name '*.example*' | sort; find tmp/nginx var/usrtmp -type f -exec md5sum {} + | sort");
  };
  const std::string before = state();
  for (const char* request : {"webdomain.edit sok=ok name=new.example owner=eve secure=on ddosshield=on",
                              "webdomain.edit sok=ok elid=awake.example aliases=x.example",
                              "webdomain.edit sok=ok elid=asleep.example aliases=x.example",
                              "webdomain.suspend elid=awake.example", "webdomain.resume elid=asleep.example"}) {
    EXPECT_THAT(Call(request).text, HasSubstr("unknown directive \"Nonsense\"")) << request;
    EXPECT_EQ(state(), before) << request;
  }
}

TEST_F(Nginx, IsNotRestartedIntoABrokenConfiguration) {
  AddSite("stay.example");
  ASSERT_TRUE(Answers("http://stay.example/", "<h1>stay.example</h1>"));
  {
    const Broken broken(web::tests::Nginx);
    Must("nginx.restart hard=on");
    ASSERT_TRUE(Soon("grep \"'nginx.restart' is left as it is\" var/panvera.log"));
    EXPECT_THAT(Get("http://stay.example/"), HasSubstr("<h1>stay.example</h1>"));
  }
  Sh("systemctl stop nginx");
  Edit("stay.example", "");
  EXPECT_TRUE(Answers("http://stay.example/", "<h1>stay.example</h1>"));
  Sh("kill -KILL $(cat /run/nginx.pid)");  // as the kernel does when scripts have taken all memory
  EXPECT_TRUE(Answers("http://stay.example/", "<h1>stay.example</h1>"));
}

TEST_F(Nginx, ThousandsOfHalfSentRequestsKeepNobodyOut) {
  Sh("sed -i 's/worker_connections 1024;/worker_connections 768;/' /etc/nginx/nginx.conf && "  // Debian's
     "sh etc/features/panvera-pkg-nginx.sh on && grep 'worker_connections 16384;' /etc/nginx/nginx.conf");
  AddSite("crowd.example");
  ASSERT_TRUE(Answers("http://crowd.example/", "<h1>crowd.example</h1>"));
  EXPECT_THAT(Sh(R"(ip netns exec outside python3 -c "
import resource, socket, subprocess
resource.setrlimit(resource.RLIMIT_NOFILE, (9000, 9000))
crowd = [socket.create_connection(('192.0.2.1', 80)) for _ in range(7500)]
for guest in crowd: guest.send(b'GET / HTTP/1.1\r\n')
for _ in range(20): subprocess.run(['curl', '-sSo/dev/null', '-w%{http_code} ', 'http://192.0.2.1/'], check=True)
")"),
              Not(HasSubstr("000")));
}

// What they don't read would wait on the disk.
TEST_F(Nginx, AStrangerHasOnlySoManyLargeFilesAtATime) {
  AddSite("large.example");
  Sh("fallocate -l 20M /var/www/bob/data/www/large.example/a.zip");
  ASSERT_TRUE(Answers("http://large.example/", "<h1>large.example</h1>"));
  EXPECT_EQ(Sh(R"(ip netns exec outside python3 -c "
import socket
readers = [socket.create_connection(('192.0.2.1', 80)) for _ in range(70)]
for reader in readers: reader.send(b'GET /a.zip HTTP/1.1\r\nHost: large.example\r\n\r\n')
print(sum(reader.recv(12).endswith(b' 200') for reader in readers))
reader = socket.create_connection(('192.0.2.1', 80))
reader.send(b'GET /index.html HTTP/1.1\r\nHost: large.example\r\n\r\n')
print(reader.recv(12).decode())
")"),
            "60\nHTTP/1.1 200\n");
}

// An upgrade of its package goes this way.
TEST_F(Nginx, TheProgramThatReplacesItGuardsLinksToo) {
  const std::string old = Sh("cat /run/nginx.pid");
  Sh("/etc/init.d/nginx upgrade");
  EXPECT_TRUE(Soon("[ $(cat /run/nginx.pid) != " + old.substr(0, old.find('\n')) +
                   " ] && grep linkguard /proc/$(cat /run/nginx.pid)/maps"));

  // Root's own links lead on, but not by one that the user has put in their way.
  AddSite("links.example");
  Sh("cd /var/www/bob/data/www/links.example && mkdir made && echo ours >made/a.txt && ln -s made roots && "
     "ln -s /etc fixed && ln -s www led && runuser -u bob -- ln -s /etc www");
  EXPECT_TRUE(Answers("http://links.example/roots/a.txt", "ours"));
  EXPECT_TRUE(Answers("http://links.example/fixed/issue.net", "Debian"));
  EXPECT_THAT(Get("http://links.example/led/issue.net"), Not(HasSubstr("Debian")));
  // A user's leads to what is his, but not in somebody else's home.
  Sh("install -d -o daemon -g axohomes /srv/eve && install -d -o bob /srv/bob /srv/eve/bob && "
     "echo ours | tee /srv/bob/a.txt >/srv/eve/bob/a.txt && cd /var/www/bob/data/www/links.example && "
     "runuser -u bob -- ln -s /srv/bob own && runuser -u bob -- ln -s /srv/eve/bob eves");
  EXPECT_TRUE(Answers("http://links.example/own/a.txt", "ours"));
  EXPECT_THAT(Get("http://links.example/eves/a.txt"), Not(HasSubstr("ours")));
  // Nor where the path is too long for the kernel to tell.
  std::string deep;
  for (int i = 0; i < 17; ++i) deep += std::string(250, 'd') + "/";
  Sh("cd /var/www/bob/data/www/links.example && python3 -c 'import os\nfor name in \"" + deep +
     "\".split(\"/\")[:-1]: os.mkdir(name); os.chdir(name)\n"
     "os.symlink(\"www\", \"led\"); os.symlink(\"/etc\", \"www\"); os.lchown(\"www\", 1, 1)'");
  EXPECT_THAT(Get("http://links.example/" + deep + "led/issue.net"), Not(HasSubstr("Debian")));

  // An update of the panel brings another library.
  Sh("cp lib/linkguard.so lib/.new && mv lib/.new lib/linkguard.so && sh etc/features/panvera-pkg-nginx.sh on");
  EXPECT_THAT(Sh("grep linkguard /proc/$(cat /run/nginx.pid)/maps"), Not(HasSubstr("(deleted)")));
}

TEST_F(Nginx, AnAdministratorsSmallerBuffersStay) {
  Sh("rm /etc/nginx/conf.d/*-answers.conf; echo 'server { listen 81; proxy_buffers 16 4k; fastcgi_buffers 8 8k; }' "
     ">/etc/nginx/conf.d/own.conf; sh etc/features/panvera-pkg-nginx.sh on && rm /etc/nginx/conf.d/own.conf");
  EXPECT_THAT(Sh("cat /etc/nginx/conf.d/*-answers.conf"),
              AllOf(HasSubstr("proxy_read_timeout"), Not(HasSubstr("buffers "))));
}

TEST_F(Nginx, ALongNameEnlargesItsTableOfNames) {
  const std::string label(60, 'a'), name = label + "." + label + ".example";
  AddSite(name);
  EXPECT_TRUE(Answers("http://" + name + "/", "<h1>" + name));

  // A size that the administrator has set is changed where it stands.
  Sh("rm /etc/nginx/conf.d/tvohashsize.conf; sed -i 's/# server_names_hash_bucket_size/server_names_hash_bucket_size/' "
     "/etc/nginx/nginx.conf");
  Edit(name, "");
  EXPECT_THAT(Sh("cat /etc/nginx/nginx.conf"), HasSubstr("\tserver_names_hash_bucket_size 256;"));
}

TEST_F(Nginx, AShieldAnswersAFloodWith429) {
  const std::string before = Configuration();
  AddSite("shield.example", "ddosshield=on nginx_limitrequest=1 nginx_burstrequest=0");
  EXPECT_TRUE(Answers("http://shield.example/index.html?[1-5]", " 429 "));

  // Neither a stranger, nor a path in place of a name, nor a user of the same name takes a site's folder away.
  const std::string shielded = Configuration();
  Call("webdomain.delete elid=shield.example su=eve");
  Call("webdomain.delete elid=../vhosts su=eve");
  AddUser("shield.example");
  Must("user.delete elid=shield.example");
  EXPECT_EQ(Configuration(), shielded);

  Must("webdomain.delete elid=shield.example");
  EXPECT_EQ(Configuration(), before);
}

TEST_F(Nginx, NoParameterOfARequestReachesTheTemplate) {
  AddSite("inject.example");
  const std::string before = Text("inject.example");
  Edit("inject.example",
       "su=bob redirect_to_phpfpm=on phpfpm_user_socket_path=unix:/run/eve.sock DIRINDEX=evil ssl=on listen_on=81");
  EXPECT_EQ(Text("inject.example"), before);
}

TEST_F(Nginx, AKillDuringItsTestLeavesNoFileOfANewSite) {
  const std::string before = Configuration();
  Sh("echo 'path nginx-configtest touch /tmp/testing; kill -9 $(cat var/panvera.pid)' >>etc/panvera.conf");
  Restart();
  EXPECT_NE(Call("webdomain.edit sok=ok name=killed.example owner=bob").code, 0);
  Sh("test -e /tmp/testing && sed -i /nginx-configtest/d etc/panvera.conf && rm -f var/panvera.pid");
  Restart();
  EXPECT_EQ(Configuration(), before);
  EXPECT_THAT(Must("webdomain"), Not(HasSubstr("killed.example")));
}

TEST_F(Nginx, StartsBesideAProgramThatHasItsPortOnOneAddress) {
  AddSite("beside.example", "secure=on");
  Settle();
  Sh("ip addr add 192.0.2.50/32 dev eth0 && systemctl stop nginx && systemd-run -u beside -p Type=exec "
     "perl -MIO::Socket::INET -e "
     "'@s = IO::Socket::INET->new(LocalAddr => \"192.0.2.50:443\", Listen => 1) or die; sleep 600'");
  EXPECT_TRUE(Soon("ss -Hltn", "192.0.2.50:443"));
  Restart();
  EXPECT_TRUE(Soon("systemctl restart nginx"));
  EXPECT_TRUE(Answers("https://beside.example/", "<h1>beside.example"));
  EXPECT_THAT(Get("https://nobody.example/"), HasSubstr("There is no site here."));

  // At a boot it may come later than the panel.
  Sh("systemctl stop beside");
  Must("webreconfigure.webserver listen_default=on");
  EXPECT_THAT(Sh("cat /etc/nginx/conf.d/panel-host.conf"), Not(HasSubstr("*:443")));
}

}  // namespace
