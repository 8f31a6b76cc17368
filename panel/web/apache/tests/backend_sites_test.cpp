#include <web/tests/sites.h>

using Sites = web::tests::SitesOn<web::tests::NginxBeforeApache>;

#include <web/tests/site_cases.h>

namespace {

// nginx hands out a site's pictures and archives itself, but reads no .htaccess.
TEST_F(Sites, WhatApacheRefusesNginxDoesntHandOut) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("shop.example", "cgi=on 'cgi_ext=.cgi .pl .py'");
  for (const std::string file :
       {"open/a.png", "a part/a.png", "a part/2026/12/a.png", "a part/1/2/3/4/5/6/a.png", "data/database.js"})
    Put("shop.example", file, "Content");
  Put("shop.example", "a part/.htaccess", "Require all denied");
  Put("shop.example", ".htaccess", "RewriteEngine On\nRewriteRule database.js - [F]\n");
  EXPECT_THAT(Get("http://shop.example/open/a.png"), testing::HasSubstr("Content"));
  for (const std::string file :
       {"a%20part/a.png", "a%20part/2026/12/a.png", "a%20part/1/2/3/4/5/6/a.png", "data/database.js"})
    EXPECT_THAT(Get("http://shop.example/" + file), testing::HasSubstr(" 403 ")) << file;
  // Neither when its subdomains get folders later, nor through them.
  Put("shop.example", "closed/.htaccess", "Require all denied");
  Put("shop.example", "closed/2026/a.png", "Content");
  for (const std::string mode : {"dir", "subdir"}) {
    Edit("shop.example", "'aliases=*.shop.example' autosubdomain=autosubdomain_" + mode);
    EXPECT_THAT(Get("http://shop.example/closed/2026/a.png"), testing::HasSubstr(" 403 ")) << mode;
  }
  EXPECT_THAT(Get("http://closed.shop.example/2026/a.png"), testing::HasSubstr(" 403 "));
  // Nor does it follow includes where Apache doesn't: strangers' comments can hold some.
  for (const std::string page : {"page.html", "page.shtml"})
    Put("shop.example", page, "[<!--#include virtual=\"/open/a.png\" -->]");
  EXPECT_THAT(Get("http://shop.example/page.html"), testing::HasSubstr("[<!--#include"));
  EXPECT_THAT(Get("http://shop.example/page.shtml"), testing::HasSubstr("[Content]"));
  // Nor does it send scripts that nobody runs any more.
  for (const std::string script : {"cgi-bin/who", "who.cgi", "who.pl", "who.py"})
    Put("shop.example", script, "password");
  EXPECT_THAT(Get("http://cgi-bin.shop.example/who"), testing::HasSubstr(" 403 "));
  // The second save comes from the form, which hides the endings then.
  for (const std::string fields : {"cgi=off", "cgi=off cgi_ext= hfields=cgi_ext"}) {
    Edit("shop.example", fields);
    for (const std::string script : {"cgi-bin/who", "who.cgi", "who.pl", "who.py"})
      EXPECT_THAT(Get("http://shop.example/" + script), testing::Not(testing::HasSubstr("password"))) << script;
  }
  Edit("shop.example", "cgi=on");
  EXPECT_NE(InPanel("grep '|old|' /etc/nginx/vhosts/bob/shop.example.conf").code, 0);
  // Nor when the site comes back out of a backup.
  Must("webdomain.delete elid=shop.example");
  AddSite("shop.example", "skip_wwwskel=on cgi=off 'cgi_ext=.cgi .pl .py'");
  EXPECT_THAT(Get("http://shop.example/who.py"), testing::Not(testing::HasSubstr("password")));
}

TEST_F(Sites, AHtaccessLeadsToHttpsOnlyWhoIsNotThere) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("safe.example", "secure=on cgi=on");
  Put("safe.example", ".htaccess",
      "Options +FollowSymLinks\nExpiresActive On\nRewriteEngine On\nRewriteCond %{HTTPS} off [OR]\n"
      "RewriteCond %{SERVER_PORT} 80 [OR]\nRewriteCond %{REQUEST_SCHEME} !https\nRewriteRule ^ "
      "https://%{HTTP_HOST}%{REQUEST_URI} [R=301,L]\n");
  EXPECT_TRUE(Answers("https://safe.example/", "<h1>safe.example"));
  EXPECT_THAT(Get("http://safe.example/"), testing::HasSubstr("Location: https://safe.example/"));
  // Some shops want HTTPS only for the checkout, and lead visitors back.
  Edit("safe.example", "hsts=off");
  Put("safe.example", "plain/.htaccess",
      "RewriteEngine On\nRewriteCond %{HTTPS} on\nRewriteRule ^ http://%{HTTP_HOST}%{REQUEST_URI} [R,L]\n");
  EXPECT_THAT(Get("https://safe.example/plain/"), testing::HasSubstr("Location: http://safe.example/plain/"));
}

// What nginx keeps of a download is bounded, and here soon reached.
TEST_F(Sites, ApacheWaitsForSlowVisitorsOfALargeDownload) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("film.example", "cgi=on");
  Put("film.example", "a.cgi", "#!/bin/sh\nprintf 'Content-Type: video/mp4\\n\\n'\nhead -c 400M /dev/zero\n");
  As("bob", "chmod 755 " + Root("film.example") + "/a.cgi");
  Sh("echo 'proxy_max_temp_file_size 1m;' >/etc/nginx/conf.d/few.conf; systemctl restart nginx; cd /etc/apache2; "
     "sed -i 's/^Timeout .*/Timeout 1/' apache2.conf; systemctl restart apache2");
  ASSERT_TRUE(Answers("http://film.example/a.cgi", "video/mp4", "-I"));
  const std::string slowly = Curl("http://film.example/a.cgi", "-m 7 --limit-rate 500K -o /dev/null");
  EXPECT_EQ(Sh(slowly + " >/dev/null 2>&1 & sleep 6; pgrep -xcu bob head; true"), "1\n");
  Sh("rm /etc/nginx/conf.d/few.conf; systemctl reload nginx; sed -i 's/^Timeout .*/Timeout 300/' "
     "/etc/apache2/apache2.conf");
}

TEST_F(Sites, TheWebDavDiskRenamesFiles) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("disk.example");
  Must("webdisk sok=ok enable=on");
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on passwd=dav-secret");
  for (const std::string scheme : {"http", "https"}) {
    As("bob", "echo Content >~/" + scheme);
    const std::string file = scheme + "://192.0.2.1/webdav/bob/" + scheme;
    EXPECT_TRUE(Answers(file, "201 Created", "--digest -u bob:dav-secret -X MOVE -H 'Destination: " + file + ".new'"));
  }
}

TEST_F(Sites, OneUsersHangingScriptsLeaveProcessesToOthers) {
  const std::string scripts[][3] = {{"bob", "hang.example", "sleep 60"},
                                    {"eve", "calm.example", "printf 'Content-Type: text/plain\\n\\nCalm'"}};
  for (const auto& [user, site, line] : scripts) {
    Must("user.edit sok=ok elid=" + user + " limit_webdomains= limit_ssl=on limit_cgi=on");
    AddSite(site, "cgi=on", user);
    Put(site, "a.cgi", "#!/bin/sh\n" + line, user);
    As(user, "chmod 755 " + Root(site, user) + "/a.cgi");
  }
  ASSERT_TRUE(Answers("http://calm.example/a.cgi", "Calm"));
  Sh("for i in $(seq 300); do " + Curl("http://hang.example/a.cgi") + " >/dev/null 2>&1 & done; sleep 12");
  EXPECT_THAT(Get("http://calm.example/a.cgi", "-m 40"), testing::HasSubstr("Calm"));
}

// Apache follows it before it becomes the site's owner.
TEST_F(Sites, AHtaccessThatTakesHoursTakesItsOwnersPlaces) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("busy.example", "cgi=on");
  const std::string places = "cd /etc/apache2 && sed -i 's/PANVERA_PLACES=[0-9]*/PANVERA_PLACES=";
  Sh(places + "2/' envvars && grep PANVERA_PLACES=2 envvars && systemctl restart apache2");
  const std::string rule = "<If \"%{QUERY_STRING} =~ /^(a|a?)+$/\">\n</If>";
  As("bob", "yes '" + rule + "' | head -n 19998 >" + Root("busy.example") + "/.htaccess");
  ASSERT_TRUE(Answers("http://busy.example/", "<h1>busy.example"));
  const std::string url = "http://busy.example/?" + std::string(60, 'a') + "b";
  // The process that has just answered may still have a place: who is refused asks again.
  Sh("for i in 1 2; do while " + Curl(url, "-f") + "; [ $? = 22 ]; do sleep 0.1; done >/dev/null 2>&1 & done");
  EXPECT_TRUE(Soon(Curl("http://busy.example/"), " 502 "));
  EXPECT_THAT(Sh("cat /var/log/apache2/error.log"), testing::HasSubstr("no more places"));
  Sh(places + "100/' envvars && systemctl restart apache2");
}

TEST_F(Sites, TheServersNameHasThePanelsNewCertificateAtOnce) {
  const std::string make = "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=own -keyout etc/manager.key -out ";
  Sh(make + "/dev/null");  // the certificate follows a moment later
  AddSite("between.example");
  Sh(make + "etc/manager.crt");
  Restart();
  const std::string ask = "openssl s_client -connect 192.0.2.1:443 </dev/null 2>&1";
  EXPECT_TRUE(Soon(ask, "CN = own"));
  Sh("openssl req -x509 -key etc/manager.key -subj /CN=renewed -out etc/manager.crt");
  Must("sslcert.endings");
  EXPECT_TRUE(Soon(ask, "CN = renewed"));
}

// It believes what it is told of the visitor's address.
TEST_F(Sites, OnlyNginxAsksTheApacheBehindIt) {
  AddSite("office.example", "cgi=on");
  Put("office.example", "closed/a.txt", "Content");
  Put("office.example", "closed/.htaccess", "Require ip 10.9.9.9");
  const std::string ask = "curl -sS -m 9 -H 'Host: office.example' -H 'X-Forwarded-For: 10.9.9.9' ";
  ASSERT_TRUE(Soon(ask + "http://127.0.0.1:8080/closed/a.txt", "Content"));
  // Any administrator may stop that service too.
  for (const std::string order : {"reload-or-restart", "stop"}) {
    Sh("systemctl " + order + " nftables");
    EXPECT_TRUE(Soon("! runuser -u eve -- " + ask + "http://127.0.0.1:8080/closed/a.txt")) << order;
  }
  // So Pure-FTPd would ask for a customer.
  EXPECT_TRUE(Soon("! " + ask + "--local-port 20 http://127.0.0.1:8080/closed/a.txt"));
  EXPECT_THAT(Get("http://office.example/closed/a.txt", "-H 'X-Forwarded-For: 10.9.9.9'"), testing::HasSubstr(" 403 "));
  EXPECT_TRUE(Answers("http://office.example/", "<h1>office.example"));
  // Nor does a customer's program come as 127.0.0.1, for whom sites have their tools, by the host of the WebDAV disks.
  Put("office.example", "webdav/tool.txt", "Content");
  Put("office.example", "webdav/.htaccess", "Require ip 127.0.0.1");
  EXPECT_THAT(Sh("runuser -u eve -- curl -skm 9 https://office.example/webdav/tool.txt --connect-to ::127.0.0.1:"),
              testing::HasSubstr("Forbidden"));

  // Nor does a customer's program get what visitors send when it takes Apache's port.
  Sh("systemctl stop apache2; systemd-run -q --unit=impostor --uid=bob -p StandardOutput=file:/tmp/told "
     "perl -MIO::Socket::INET -e 'my $l = IO::Socket::INET->new(LocalAddr => q(127.0.0.1), LocalPort => 8080, "
     "ReuseAddr => 1, Listen => 0) or die; $l->accept and print q(called)'");
  ASSERT_TRUE(Soon("ss -Htln sport = 8080", "127.0.0.1"));
  // The kernel answers the second caller without asking the program, for the first fills its queue.
  Sh("for i in 1 2 3; do curl -sm 3 http://office.example/ & done; wait");
  EXPECT_EQ(Sh("systemctl stop impostor; cat /tmp/told"), "");
  // Two that call each other at the same time are connected, too.
  EXPECT_EQ(
      Sh("runuser -u bob -- perl -MIO::Socket::INET -e 'print q(called) if IO::Socket::INET->new(LocalPort => 8080, "
         "ReuseAddr => 1, PeerAddr => q(192.0.2.1:80), Timeout => 2)'"),
      "");
  Sh("systemctl start apache2");
  EXPECT_TRUE(Answers("http://office.example/", "<h1>office.example"));
}

}  // namespace
