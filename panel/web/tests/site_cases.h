#pragma once
#include <web/tests/sites.h>

// What a site does on every set-up. A test program includes this after it has named its fixture `Sites`.

namespace web::tests {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST_F(Sites, ANameAndAnOwnerMakeASiteThatAnswers) {
  Must("webdomain.edit sok=ok name=plain.example owner=bob");
  AddSite("пример.example", "secure=on aliases=other.example 'ipaddrs=192.0.2.1 2001:db8::1'");

  const std::string name = "xn--e1afmkfd.example", page = "<h1>пример.example</h1>";
  ASSERT_TRUE(Answers("https://" + name + "/", page));
  EXPECT_THAT(Get("http://plain.example/"), HasSubstr("<h1>plain.example</h1>"));
  Put("plain.example", "viewer.mjs", "export {};");
  EXPECT_THAT(Get("http://plain.example/viewer.mjs"), HasSubstr("/javascript"));
  Put("plain.example", "concert.ics", "BEGIN:VCALENDAR");
  EXPECT_THAT(Get("http://plain.example/concert.ics"), HasSubstr("text/calendar"));
  Put("plain.example", "concert.wav", "RIFF");
  EXPECT_THAT(Get("http://plain.example/concert.wav"), HasSubstr("audio/x-wav"));
  for (const char* address : {Ip4, Ip6})
    for (const std::string& url : {"http://" + name, "https://" + name, std::string("http://other.example")})
      EXPECT_THAT(Get(url, "", address), HasSubstr(page)) << url << " at " << address;
  EXPECT_THAT(Get("https://" + name), HasSubstr("max-age=31536000"));
}

// Browsers send the panel's cookies to all ports of its name and addresses.
TEST_F(Sites, NoneAnswersForTheServersNameOrForOneThatNobodyHas) {
  AddSite("a.example", "secure=on ssl_port=8445");
  AddSite("b.example", "'ipaddrs=192.0.2.1 2001:db8::1'");
  const std::string refusal = "There is no site here.";
  const auto server = {"http://server.example/", "https://server.example/", "https://server.example:8445/"};
  const auto nobodys = {"http://192.0.2.1/", "https://192.0.2.1/", "http://nobody.example/", "https://b.example/"};
  for (const auto& urls : {server, nobodys})
    for (const std::string url : urls) EXPECT_THAT(Get(url), AllOf(HasSubstr(" 404 "), HasSubstr(refusal))) << url;
  EXPECT_THAT(Get("http://server.example/", "", Ip6), HasSubstr(refusal));

  Edit("a.example", "foreground=on ssl_port=443");
  EXPECT_TRUE(Answers("http://nobody.example/", "<h1>a.example</h1>"));
  for (const char* url : server) EXPECT_THAT(Get(url), Not(HasSubstr("<h1>"))) << url;
  Edit("a.example", "foreground=off aliases=server.example");
  EXPECT_TRUE(Answers("https://server.example/", "<h1>a.example</h1>"));
  EXPECT_THAT(Get("http://nobody.example/"), HasSubstr(refusal));
  Must("webdomain.delete 'elid=a.example, b.example'");
}

// Apache starts some more processes each second, so the other one may have to wait a little.
TEST_F(Sites, OneVisitorsIdleConnectionsLeaveTheSitesToOthers) {
  AddSite("open.example", "secure=on");
  ASSERT_TRUE(Answers("https://open.example/", "<h1>open.example"));
  EXPECT_THAT(Sh("for i in $(seq 300); do ip netns exec outside bash -c 'exec 3<>/dev/tcp/192.0.2.1/443 && echo >&3 && "
                 "exec sleep 90' >/dev/null 2>&1 & done; sleep 4; "
                 "curl -sS -m 60 -H 'Host: open.example' http://192.0.2.1/ 2>&1; kill $(jobs -p) 2>/dev/null || true"),
              HasSubstr("<h1>open.example"));
}

// Such as those of a school. Their browsers keep connections open for the next request.
TEST_F(Sites, ManyVisitorsOfOneAddressAreAllServed) {
  AddSite("school.example");
  ASSERT_TRUE(Answers("http://school.example/", "<h1>school.example"));
  EXPECT_EQ(Sh("ip netns exec outside bash -c 'for i in {1..200}; do exec {s}<>/dev/tcp/192.0.2.1/80; all+=\" $s\"; "
               "printf \"GET / HTTP/1.1\\r\\nHost: school.example\\r\\n\\r\\n\" >&$s; sleep 0.02; done; "
               "for s in $all; do read -t 9 -u $s line; echo \"$line\"; done' | grep -c ' 200 '"),
            "200\n");
}

TEST_F(Sites, SavesSideBySideAllReachTheServer) {
  Sh("for n in 1 2 3 4 5 6; do sbin/axoctl -m panvera webdomain.edit sok=ok name=side$n.example owner=bob "
     "ipaddrs=192.0.2.1 & done; wait");
  for (char n = '1'; n <= '6'; ++n) {
    const std::string site = std::string("side") + n + ".example";
    EXPECT_TRUE(Answers("http://" + site + "/", "<h1>" + site));
  }
  EXPECT_THAT(Complaints(), Not(HasSubstr(" web ")));
}

TEST_F(Sites, HttpsComesMovesAndGoes) {
  AddSite("tls.example");
  Edit("tls.example", "secure=on redirect_http=on ssl_port=8443");
  ASSERT_TRUE(Answers("https://tls.example:8443/", "<h1>tls.example</h1>"));
  EXPECT_THAT(Get("http://tls.example/a?b=c"), HasSubstr("Location: https://tls.example:8443/a?b=c"));

  Edit("tls.example", "secure=off");
  EXPECT_TRUE(Answers("http://tls.example/", "<h1>tls.example</h1>"));
  EXPECT_TRUE(Soon("! " + Curl("https://tls.example:8443/")));
}

TEST_F(Sites, ASuspendedSiteShowsANoticeAndComesBackWithItsEdits) {
  AddSite("rest.example", "secure=on");
  AddSite("rest2.example");
  Put("rest.example", "second.html", "The second page");
  Must("webdomain.suspend 'elid=rest.example, rest2.example'");
  Edit("rest.example", "dirindex=second.html aliases=later.example");
  ASSERT_TRUE(Answers("http://later.example/", "has been suspended"));
  for (const char* url : {"http://rest.example/second.html", "https://rest.example/a/b.php", "http://rest2.example/"})
    EXPECT_THAT(Get(url), testing::AllOf(HasSubstr(" 503 "), HasSubstr("has been suspended"))) << url;

  Must("webdomain.resume 'elid=rest.example, rest2.example'");
  EXPECT_TRUE(Answers("https://later.example/", "The second page"));
  EXPECT_THAT(Get("http://rest2.example/"), HasSubstr("<h1>rest2.example</h1>"));
}

TEST_F(Sites, NobodyReadsANeighboursFilesOrAScriptsSource) {
  AddSite("victim.example", "", "eve");  // its logs outlast it
  Must("webdomain.delete elid=victim.example");
  AddSite("victim.example");
  AddSite("thief.example", "", "eve");
  AddSite("linked.example", "", "eve");
  Put("victim.example", "data.txt", "bob's secret");
  Put("thief.example", "index.php", "<?php # the source", "eve");
  const std::string victim = Root("victim.example"), root = Root("linked.example", "eve");
  As("eve", "ln -s " + victim + "/data.txt " + Root("thief.example", "eve") + "/link.txt");
  As("eve", "rm -r " + root + " && ln -s " + victim + " " + root);

  ASSERT_TRUE(Answers("http://victim.example/data.txt", "bob's secret"));
  ASSERT_TRUE(Soon(Curl("http://linked.example/") + " | grep -E '^HTTP/[0-9.]+ 40[34] '"));
  for (const char* url : {"http://thief.example/link.txt", "http://linked.example/data.txt"})
    EXPECT_THAT(Get(url), Not(HasSubstr("secret"))) << url;
  for (const char* url : {"http://thief.example/index.php", "http://thief.example/"})
    EXPECT_THAT(Get(url), Not(HasSubstr("the source"))) << url;

  // The log of his site is root's. He can have it in the site's folder, and swap it with a link to what is root's too.
  const std::string swap =
      "perl -e '($a, $b) = qw(a.jpg b.jpg); syscall(316, -100, $a, -100, $b, 2) while time < $^T + 4'";
  Sh("echo secret >/root.txt && chgrp www-data /root.txt && chmod 640 /root.txt");
  const std::string there = "cd " + Root("thief.example", "eve") + " && ";
  As("eve", there + "ln ~/logs/thief.example.access.log a.jpg && ln -s /root.txt b.jpg");
  Sh(there + "runuser -u eve -- " + swap + " & timeout 4 " + Curl("http://thief.example/a.jpg?[1-2000]") +
     " >/tmp/got; wait");
  EXPECT_EQ(InPanel("grep -a secret /tmp/got").code, 1);

  const std::string log = "/var/www/httpd-logs/victim.example.access.log";
  EXPECT_TRUE(Soon("runuser -u bob -- cat " + log, "/data.txt"));
  EXPECT_NE(InPanel("runuser -u eve -- cat " + log).code, 0);

  // After "chmod -R 777 /var/www" a customer can put a link in the place of a log, which root opens, or what it can't open.
  for (const std::string plant : {"ln -s /root/planted ", "mkfifo ", "mkdir "}) {
    Sh("rm " + log + "; " + plant + log + " && chown -h eve " + log);
    Edit("thief.example", "aliases=www.thief.example");
    EXPECT_TRUE(
        Soon(Curl("http://victim.example/data.txt") + " >/dev/null; [ -f " + log + " ] && cat " + log, "/data.txt"))
        << plant;
  }
  EXPECT_NE(InPanel("ls /root/planted").code, 0) << "he writes there what he asks";
  // Or one in the place of their folder. An administrator's own, as to another disk, stays.
  Sh("mkdir /root/folder; cd /var/www; mv httpd-logs disk; ln -s /root/folder httpd-logs; chown -h eve httpd-logs");
  Edit("thief.example", "aliases=www.thief.example");
  EXPECT_TRUE(Soon(Curl("http://victim.example/data.txt") + " >/dev/null; cat " + log, "/data.txt"));
  EXPECT_EQ(Sh("ls /root/folder"), "");
  Sh("cd /var/www; rm -r httpd-logs; ln -s disk httpd-logs; chown -h www-data httpd-logs");
  Edit("thief.example", "aliases=www.thief.example");
  EXPECT_EQ(Sh("cd /var/www; readlink httpd-logs; rm httpd-logs; mv disk httpd-logs"), "disk\n");
}

TEST_F(Sites, AutomaticSubdomainsFindTheirFolders) {
  AddSite("auto.example", "autosubdomain=autosubdomain_subdir 'aliases=*.auto.example also.example'");
  AddSite("own.auto.example", "'aliases=www.own.auto.example *.own.auto.example'");  // a site of its own
  AddSite("de.own.auto.example");
  Put("auto.example", "shop/index.html", "Inside");
  Sh("rm -f /var/www/bob/data/www/auto.example/auto");  // as when its files come from another server
  Put("auto.example", "auto/index.html", "Also inside");
  Put("shop.auto.example", "index.html", "Beside");
  for (const auto& [mode, text] : {std::pair{"subdir", "Inside"}, {"dir", "Beside"}}) {
    Edit("auto.example", std::string("autosubdomain=autosubdomain_") + mode);
    ASSERT_TRUE(Answers("http://shop.auto.example/", text));
    for (const char* url : {"http://auto.example/", "http://also.example/"})
      EXPECT_THAT(Get(url), HasSubstr("<h1>auto.example</h1>")) << url;
    for (const std::string site : {"own.auto.example", "de.own.auto.example"})
      EXPECT_THAT(Get("http://" + site), HasSubstr("<h1>" + site + "</h1>"));
  }
  Edit("auto.example", "aliases=*.auto.example");
  AddSite("next.example", "autosubdomain=autosubdomain_dir aliases=also.example");
  EXPECT_TRUE(Answers("http://also.example/", "<h1>next.example</h1>"));
}

/// Another panel's backup brings them for a site that is here.
TEST_F(Sites, ASiteFollowsItsFilesAndWhatIsClosedStaysClosed) {
  AddSite("moved.example");
  Must("webdomain.diraccess.edit sok=ok su=bob mode=manual plid=moved.example path=/closed");
  Sh("cd /var/www/bob/data; mkdir -p new/closed; echo new >new/index.html; touch new/closed/a.txt; chown -R bob: new");
  Must("webdomain.edit sok=ok su=bob skip_wwwskel=on follows_files=on home=new elid=moved.example");
  EXPECT_THAT(Get("http://moved.example/"), testing::HasSubstr("new"));
  EXPECT_THAT(Get("http://moved.example/closed/a.txt"), testing::HasSubstr(" 401 "));
}

// Whoever changes his domain makes a new site, and then deletes the old one.
TEST_F(Sites, ANewSiteOnAnothersFolderKeepsClosedWhatIsClosedThere) {
  AddSite("before.example");
  Put("before.example", "members/a.txt", "for members");
  Must("webdomain.diraccess.add sok=ok su=bob name=ann passwd=ann-secret plid=before.example path=/members");
  Must("webdomain.diraccess.edit sok=ok su=bob mode=manual plid=before.example path=/");
  AddSite("after.example", "home=/www/before.example secure=on");
  Must("webdomain.delete elid=before.example");
  for (const std::string scheme : {"http://", "https://"}) {
    EXPECT_THAT(Get(scheme + "after.example/members/a.txt"), HasSubstr(" 401 "));
    EXPECT_THAT(Get(scheme + "after.example/members/a.txt", "-u ann:ann-secret"), HasSubstr("for members"));
    EXPECT_THAT(Get(scheme + "after.example/"), HasSubstr(" 200 "));
  }
}

// Public pages call it, and their visitors would be asked for a password.
TEST_F(Sites, OfWordPressAClosedFolderOfItsEditorsLeavesOneScriptOpen) {
  const std::string protect = "webdomain.diraccess.edit sok=ok mode=manual plid=";
  for (const std::string site : {"press.example", "staging.example"}) {
    AddSite(site, "secure=on");
    if (site == "staging.example") Must(protect + site + " path=/");
    Must(protect + site + " path=/wp-admin");
  }
  Put("press.example", "wp-admin/admin-ajax.php", "<?php");
  for (const std::string scheme : {"http://", "https://"}) {
    const std::string script = "/wp-admin/admin-ajax.php?action=cart";
    EXPECT_THAT(Get(scheme + "press.example" + script), Not(AnyOf(HasSubstr(" 401 "), HasSubstr("<?php"))));
    EXPECT_THAT(Get(scheme + "press.example/wp-admin/a.php"), HasSubstr(" 401 "));
    EXPECT_THAT(Get(scheme + "staging.example" + script), HasSubstr(" 401 "));
  }
  // One that is closed as a whole afterwards, or a folder around it.
  for (const std::string around : {"/", "/shop"}) {
    const std::string folder = around == "/" ? "" : around;
    AddSite("editors.example", "secure=on");
    Put("editors.example", folder + "/wp-admin/a.txt", "a");
    Must(protect + "editors.example path=" + folder + "/wp-admin");
    Must(protect + "editors.example path=" + around);
    const std::string url = "editors.example" + folder + "/wp-admin/admin-ajax.php";
    EXPECT_THAT(Get("http://" + url), HasSubstr(" 401 "));
    EXPECT_THAT(Get("https://" + url), HasSubstr(" 401 "));
    Must("webdomain.diraccess.delete plid=editors.example elid=" + around);
    EXPECT_THAT(Get("http://" + url), Not(HasSubstr(" 401 ")));
    Must("webdomain.delete elid=editors.example");
  }
  Must("webdomain.diraccess.delete plid=press.example elid=/wp-admin");
  EXPECT_THAT(Get("https://press.example/wp-admin/a.php"), Not(HasSubstr(" 401 ")));
  EXPECT_NE(InPanel("grep -rs admin-ajax /etc/*/vhosts/bob/press.example.conf").code, 0);
}

// Who doesn't think of the panel removes a customer so.
TEST_F(Sites, OthersStayUpAndChangeWhenAnOwnersAccountWasRemovedByHand) {
  AddUser("gil", "limit_webdomains=");
  AddSite("left.example", "", "gil");
  AddSite("stays.example");
  EXPECT_TRUE(Answers("http://left.example/", "<h1>left.example"));
  Sh("userdel -rf gil; for server in nginx apache2; do ! systemctl -q is-active $server || systemctl restart $server; "
     "done");
  Edit("stays.example", "aliases=new.example");
  EXPECT_TRUE(Answers("http://new.example/", "<h1>stays.example"));
  Must("user.delete elid=gil");
}

TEST_F(Sites, ADeletedSiteLeavesTheConfigurationAsItWas) {
  const std::string before = Configuration();
  AddSite("gone.example", "secure=on ssl_port=9443");
  AddSite("gone2.example");
  Must("webdomain.suspend elid=gone2.example");
  Must("webdomain.delete 'elid=gone.example, gone2.example'");
  EXPECT_EQ(Configuration(), before);
  EXPECT_EQ(Sh("find var/usrtmp tmp -name '*gone*'"), "");
}

TEST_F(Sites, TheLastWebServerStaysWhileThereAreSites) {
  AddSite("keeper.example");
  const auto refused = Call("feature.suspend elid=web");
  EXPECT_NE(refused.code, 0) << refused.text;
}

}  // namespace web::tests
