/*
 * Passes sites from one user to another and checks that files, certificates, log files and the
 * settings of both web servers follow, and that a refused or failed transfer leaves the site with
 * its owner. Filled builds the request, Must starts the transfer, which goes on in the background,
 * and End waits for its outcome; Pass does all of this in one call. Tests that have to act in the
 * middle send the request themselves and call End later. Newest reads the latest transfer's
 * message, which may be a notice even when the transfer is done.
 */
#include <kit/browser.h>
#include <tvocommonbase/datapass/tests/transfers.h>
#include <web/tests/lists.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

// Sites that an administrator passes from bob to eve; on nginx in front of Apache, which runs scripts as their owner.
class Transfer : public datapass::tests::Transfers<web::tests::ListsOn<web::tests::NginxBeforeApache>> {
 protected:
  // Both users need certificates and CGI: the site uses them with bob before the transfer and with
  // eve after it.
  static void SetUpTestSuite() {
    if (!Serve(web::tests::NginxBeforeApache)) return;
    for (const std::string user : {"bob", "eve"})
      Must("user.edit sok=ok limit_webdomains= limit_ssl=on limit_cgi=on elid=" + user);
  }

  /// As a program asks for it: a page also sends what the form has found.
  static std::string Filled(const std::string& site) {
    // Asks for the form first, without sok, and sends back the new owner that it proposes. A
    // request without new_owner would not be what a page sends.
    const std::string form = "passdomain owner=bob name=" + site;
    return form + " sok=ok new_owner=" + Value(form, "string(/doc/new_owner)");
  }

  /// Returns how the transfer ends.
  static std::string Pass(const std::string& site) {
    // Must returns once the request is accepted, so the outcome has to be awaited separately.
    Must(Filled(site));
    return End();
  }

  /// Adds a line to the first block of the site's file for each web server, as an administrator would.
  static void Write(const std::string& site, const std::string& nginx, const std::string& apache) {
    // Returns the whole file with the line put in after its first, ready for the shell. The
    // function takes the full text of both files and not just an addition, so both have to be
    // sent.
    const auto with = [](const std::string& line, const std::string& file) {
      return Quote(Sh("awk -v line=" + Quote(line) + " '{ print } NR == 1 { print line }' " + file));
    };
    Must("webdomain.plain sok=ok elid=" + site +
         " nginx_data=" + with(nginx, "/etc/nginx/vhosts/bob/" + site + ".conf") +
         " apache_data=" + with(apache, "/etc/apache2/vhosts/bob/" + site));
  }

  static void AddScript(const std::string& site) {
    // The script answers with the name of the user it runs as, which shows whose rights the web
    // server gives it.
    Put(site, "cgi-bin/who.cgi", "#!/bin/sh\nprintf 'Content-Type: text/plain\\n\\nI am %s' $(id -un)\n");
    As("bob", "chmod 755 " + Root(site) + "/cgi-bin/who.cgi");
  }
};

// Moves a site with a certificate, an alias and a script, and looks for anything that still
// belongs to bob or names his folders. A second site of his must be left as it was.
TEST_F(Transfer, ASiteIsServedAsItsNewOwners) {
  const std::string site = "xn--e1afmkfd.example", url = "https://" + site;
  Add(site, "secure=on aliases=other.example");
  AddAll(site);
  AddSite("stays.example");
  AddScript(site);
  ASSERT_TRUE(Answers(url + "/cgi-bin/who.cgi", "I am bob"));
  // A link of bob's own to the site, under the name of another. It must not turn up among eve's
  // sites.
  As("bob", "ln -s " + site + " " + Root("a-site-of-eves.example"));
  // The page holds the full path of its folder, which has to be rewritten to the one below eve's.
  Put(site, "config.php", "<?php const HERE = '" + Root(site) + "/';");

  ASSERT_EQ(Pass(site), "done") << Newest("error");
  EXPECT_TRUE(Answers(url + "/cgi-bin/who.cgi", "I am eve"));
  ExpectAll(url);
  Put(site, "new.html", "By eve", "eve");
  EXPECT_TRUE(Answers("https://other.example/new.html", "By eve"));
  EXPECT_THAT(Get("http://stays.example/"), HasSubstr("<h1>stays.example"));
  // Nobody has written into these.
  for (const std::string& any : {site, std::string("stays.example")})
    EXPECT_EQ(Value("webdomain.plain own_lines=on elid=" + any, "concat(/doc/nginx_data, /doc/apache_data)"), "");

  EXPECT_THAT(Must("webdomain su=eve"), HasSubstr(site));
  EXPECT_THAT(Must("sslcert su=eve"), HasSubstr("пример.example"));
  EXPECT_THAT(Must("webdomain su=bob"), AllOf(Not(HasSubstr(site)), HasSubstr("stays.example")));
  // The moved folder, the link with the readable name and bob's own link must all be gone, so a
  // single name remains.
  EXPECT_EQ(Line("ls -A " + Root("")), "stays.example");
  EXPECT_EQ(Line("readlink " + Root("пример.example", "eve")), site);
  Sh("! test -L " + Root("a-site-of-eves.example", "eve"));
  // Finds anything but links that isn't eve's; the result has to be empty.
  EXPECT_EQ(Line("find " + Root("", "eve") + " ! -user eve ! -type l"), "");
  EXPECT_THAT(Sh("cat " + Root(site, "eve") + "/config.php"), HasSubstr("'" + Root(site, "eve") + "/'"));
  EXPECT_EQ(Line("grep -rl /bob/ /etc/nginx /etc/apache2 | grep -v stays.example"), "");
  EXPECT_EQ(Line("stat -c %G /var/www/httpd-logs/" + site + ".*.log | sort -u"), "eve");
}

TEST_F(Transfer, LinesThatWereAddedByHandGoAlong) {
  AddSite("lines.example", "cgi=on");
  AddScript("lines.example");
  Sh("touch /srv/own.conf");
  // The rule for /admin/ admits one address, so a 403 shows that the added nginx lines are in
  // force. The header carries the path of the site's root, so it shows whether paths in added
  // Apache lines are changed to eve's.
  Write("lines.example", "include /srv/own.conf;\nlocation ^~ /admin/ {\nallow 203.0.113.9; deny all; }",
        "<Location /cgi-bin/>\nHeader set X-Home " + Root("lines.example") + "\n</Location>");
  AddSite("odd.example", "cgi=on");
  AddSite("app.example", "cgi=on");
  // This program remains bob's after the transfer, while the site's line still passes visitors on
  // to it. The new owner has to be told so.
  Sh("systemd-run -q --uid=bob python3 -m http.server 3000 --bind 127.0.0.1");
  Write("app.example", "location /app/ { proxy_pass http://127.0.0.1:3000/; }", "# none");
  Sh("touch /var/www/bob/data/own.conf");
  // The included file lies in bob's data but outside the site, so it doesn't come along, and the
  // line can't be taken over as it is.
  Write("odd.example", "include /var/www/bob/data/own.conf;", "# none");
  const std::string app = "/etc/nginx/vhosts-resources/lines.example/app.conf";
  Sh("echo 'location /app/ { proxy_pass http://unix:/var/www/bob/data/app.sock; }' >" + app);
  Put("lines.example", "admin/page.html", "For the office");
  EXPECT_TRUE(Answers("http://lines.example/admin/page.html", " 403 "));

  ASSERT_EQ(Pass("lines.example"), "done") << Newest("error");
  EXPECT_EQ(Newest("error"), "");
  EXPECT_TRUE(Answers("http://lines.example/admin/page.html", " 403 "));
  EXPECT_TRUE(Answers("http://lines.example/cgi-bin/who.cgi", "X-Home: " + Root("lines.example", "eve")));
  EXPECT_THAT(Line("cat " + app), HasSubstr("unix:/var/www/eve/data/app.sock;"));  // or bob would answer there

  // Only the panel's own document brings them back, from where nobody could change it.
  Must("backup2.metadata command=dump user=eve filename=tmp/eve.xml");
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  // Each case runs the command before, restores the site with the words in origin, and compares
  // the answer for /admin/ and the notes in the report. A 403 means that the added lines came
  // back; "For the office" means that the site was restored without them. The last case removes
  // the file that the lines include, so even a sealed document can't bring them back.
  const struct {
    const char *before, *origin, *page, *told, *by = "root";
  } cases[] = {{"true", "ours=on sealed=on", " 403 ", ""},
               {"true", "ours=on", "For the office", "webdomain_unsealed\n"},
               {"true", "sealed=on", "For the office", ""},
               // With them he would be root.
               {"true", "ours=on sealed=on typed=on", "For the office", "webdomain_unsealed\n", "low"},
               {"true", "ours=on sealed=on typed=on", " 403 ", ""},
               {"rm /srv/own.conf", "ours=on sealed=on", "For the office", "webdomain_lines\n"}};
  for (const auto& c : cases) {
    // The site and the old reports go first, so that what is found afterwards comes from this
    // restore.
    Must("webdomain.delete elid=lines.example");
    InPanel(std::string("rm -f var/backup2_restore_report.*; ") + c.before);
    Must(std::string("backup2.metadata command=restore user=eve filename=tmp/eve.xml report_owner=") + c.by + " " +
         c.origin);
    EXPECT_TRUE(Answers("http://lines.example/admin/page.html", c.page)) << c.origin;
    // Without file names and with repeats folded, the output is the one note or nothing, which can
    // be compared with told directly.
    EXPECT_EQ(InPanel("grep -ohE 'webdomain_(lines|unsealed)' var/backup2_restore_report.*.xml | sort -u").text,
              c.told);
  }

  ASSERT_EQ(Pass("app.example"), "done") << Newest("error");
  EXPECT_THAT(Newest("error"), HasSubstr("former owner, at 127.0.0.1:3000."));

  // The transfer succeeds without the added line. The message names a file where the administrator
  // can look it up, and the site answers as before.
  ASSERT_EQ(Pass("odd.example"), "done") << Newest("error");
  EXPECT_THAT(Newest("error"), HasSubstr("var/webreconfigure/nginx/odd.example.conf"));
  EXPECT_TRUE(Answers("http://odd.example/", "<h1>odd.example"));
}

TEST_F(Transfer, OneLineByHandIsFoundAmongThePanelsOwn) {
  const std::string nginx = "/etc/nginx/vhosts/bob/one.example.conf", apache = "/etc/apache2/vhosts/bob/one.example";
  const std::string ask = "webdomain.plain own_lines=on elid=one.example";
  Sh("touch /srv/own.conf");
  AddSite("one.example", "cgi=on ssi=on");
  // Each pair has a file and lines for it, among them blocks much like those that a panel writes
  // itself. The doubled backslashes reach sed, which turns \n into line breaks.
  const std::pair<std::string, std::string> cases[] = {
      {nginx, "include /srv/own.conf;"},
      {nginx, "location = /x {\\nreturn 403;\\n}"},
      {nginx, "if ($uri ~ \"/x$\") {\\nreturn 403;\\n}"},
      {apache, "Include /srv/own.conf"},
      {apache, "<Directory \"/srv\">\\nRequire all denied\\n</Directory>"},
      {apache, "<Directory \"/srv\">\\nOptions -Indexes\\n</Directory>"}};
  for (const auto& [file, lines] : cases) {
    const std::string own = std::string("string(/doc/") + (file == nginx ? "nginx" : "apache") + "_data)";
    // Checked before each change: with CGI and SSI switched on, nothing that the panel wrote may
    // count as added by hand.
    EXPECT_EQ(Value(ask, own), "");
    Sh("cp " + file + " /srv/before; sed -i " + Quote("1a " + lines) + " " + file);
    EXPECT_NE(Value(ask, own), "") << lines;
    // Puts the file back, so that the next case again differs by its own lines alone.
    Sh("mv /srv/before " + file);
  }
}

TEST_F(Transfer, WhoMayOpenAFolderComesBackWithANewPasswordWhenHisOwnTakesLongToCheck) {
  AddSite("slow.example");
  Protect("slow.example", "closed");
  Must("backup2.metadata command=dump user=bob filename=tmp/bob.xml");
  Must("webdomain.delete elid=slow.example");
  // Replaces the hash in the dump with a bcrypt one of cost 10; \1 keeps the tag in front of it.
  // The restore must keep ann in the list and report a changed field.
  InPanel(R"(sed -i 's/\(name="pwhash"[^>]*>\)[^<]*/\1$2y$10$abcdefghijklmnopqrstuuu/' tmp/bob.xml)");
  InPanel("rm -f var/backup2_restore_report.*");
  Must("backup2.metadata command=restore user=bob filename=tmp/bob.xml report_owner=root ours=on");
  EXPECT_THAT(Must("webdomain.diraccess.user plid=slow.example elid=/closed"), HasSubstr("ann"));
  EXPECT_THAT(InPanel("cat var/backup2_restore_report.*").text, HasSubstr("backup2_load_change_field"));
}

TEST_F(Transfer, ASiteRestsWithItsNewOwnerAndHerCertificateKeepsItsName) {
  // Deleting eve's site leaves its certificate with her. The one that comes with bob's site of the
  // same name must not replace it, so it arrives as same.example-2.
  AddSite("same.example", "secure=on", "eve");
  Must("webdomain.delete remove_directory=on elid=same.example");
  AddSite("same.example", "secure=on");
  // She is suspended before the transfer, so the site has to rest on arrival and wake with her.
  Must("user.suspend elid=eve");
  ASSERT_EQ(Pass("same.example"), "done") << Newest("error");
  EXPECT_THAT(Must("sslcert su=eve"), AllOf(HasSubstr("same.example "), HasSubstr("same.example-2 ")));
  EXPECT_TRUE(Answers("https://same.example/", "has been suspended"));
  Must("user.resume elid=eve");
  EXPECT_TRUE(Answers("https://same.example/", "<h1>same.example"));
}

TEST_F(Transfer, AProgramAroundItsPagesGoesAlong) {
  // The pages lie in www/shop/public, so the folder around them, www/shop, is the program that has
  // to move with them.
  AddSite("shop.example", "cgi=on home=www/shop/public");
  // Here the folder around the pages is www, which holds bob's other sites too and so can't go
  // along as a whole.
  AddSite("plain.example", "home=www/public");
  AddScript("shop/public");
  As("bob", "mv " + Root("shop/public") + "/cgi-bin/who.cgi " + Root("shop") + "/app");
  // From cgi-bin the path ../../app leads to shop/app, outside the pages. The script answers after
  // the transfer only if that file has moved too.
  Put("shop/public", "cgi-bin/page.cgi", "#!/bin/sh\n. ../../app\n");
  As("bob", "chmod 755 " + Root("shop/public") + "/cgi-bin/page.cgi");
  ASSERT_TRUE(Answers("http://shop.example/cgi-bin/page.cgi", "I am bob"));
  ASSERT_EQ(Pass("shop.example"), "done") << Newest("error");
  EXPECT_TRUE(Answers("http://shop.example/cgi-bin/page.cgi", "I am eve"));
  Sh("test ! -e " + Root("shop"));
  ASSERT_EQ(Pass("plain.example"), "done") << Newest("error");
  EXPECT_TRUE(Answers("http://plain.example/", "<h1>plain.example"));
  AddSite("released.example", "home=www/app/current/public");
  // Turns current into a link to releases/1, as deployment tools do, so the path to the pages now
  // leads through a link.
  As("bob", "cd " + Root("app") + " && mkdir releases && mv current releases/1 && ln -s releases/1 current");
  ASSERT_EQ(Pass("released.example"), "done") << Newest("error");
  EXPECT_TRUE(Answers("http://released.example/", "<h1>released.example"));

  AddSite("inner.shop.example", "home=www/two/public");
  // Both sites lie below www/two. Moving the folder around the one would take the other along, so
  // the transfer is refused.
  AddSite("beside.example", "home=www/two/beside");
  EXPECT_EQ(Refusal(Filled("inner.shop.example")), "datapass shared_docroot");

  AddSite("first.example");
  AddSite("second.example");
  // Two names for one folder: after a transfer of the first, the second would have no files.
  As("bob", "rm -r " + Root("second.example") + " && ln -s first.example " + Root("second.example"));
  EXPECT_EQ(Refusal(Filled("first.example")), "datapass shared_docroot");

  AddSite("blog.example");
  // WordPress also looks for wp-config.php in the folder above its own. That file would stay
  // behind with bob, so the site would lose its settings.
  As("bob", "touch " + Root("blog.example") + "/wp-settings.php " + Root("wp-config.php"));
  EXPECT_EQ(Refusal(Filled("blog.example")), "datapass settings_beside");
}

TEST_F(Transfer, NobodyIsDeletedOnAPageWhoHasKeptTheDatabases) {
  AddSite("left.example");
  ASSERT_EQ(Pass("left.example"), "done") << Newest("error");
  const auto sql = [](const std::string& text) {
    Sh("sqlite3 -cmd '.timeout 30000' etc/panvera.db " + Quote("PRAGMA foreign_keys = ON; " + text));
  };
  sql("INSERT INTO db_server (id, name, type, host, username, password) VALUES (9, 'none', 'mysql', '', '', '');"
      "INSERT INTO db_assign (name, users, db_server) SELECT 'orders', id, 9 FROM users WHERE name = 'bob'");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user");
  // Sends the deletion as a form would and shows the answer in the page; the class tells Await
  // when it is there. The trailing && '' makes Eval return a string at once instead of a promise.
  browser.Eval(
      "fetch('', { method: 'POST', body: new URLSearchParams({ func: 'user.delete', elid: 'bob' }) })"
      ".then(answer => answer.text()).then(page => { document.body.innerHTML = page;"
      " document.body.classList.add('answered') }) && ''");
  browser.Await("body.answered");
  EXPECT_THAT(browser.Text("body"), AllOf(HasSubstr("left.example"), HasSubstr("orders")));
  // Succeeds only if bob still exists, so the page must have asked and not deleted.
  Must("user.edit elid=bob");
  sql("DELETE FROM db_server WHERE id = 9");
}

TEST_F(Transfer, ANewSiteInTheOldFolderKeepsItsFiles) {
  AddSite("gone.example");
  Put("gone.example", ".user.ini", "auto_prepend_file = " + Root("gone.example") + "/first.php\n");
  // The old folder stays for as long as somebody writes there.
  Sh("setsid sleep 120 >>" + Root("gone.example") + "/log 2>&1 </dev/null & echo $! >/tmp/writer");
  Must(Filled("gone.example"));
  // The site is already eve's while the transfer still waits for the writer. In this state bob can
  // put a new site into his old folder.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera webdomain su=eve", "gone.example"));
  // PHP would go on for minutes with the old path.
  EXPECT_THAT(Sh("cat " + Root("gone.example", "eve") + "/.user.ini"), HasSubstr(Root("gone.example", "eve")));
  AddSite("next.example", "home=www/gone.example/next");
  // Ending the writer lets the transfer clean up the old folder. By then next.example has a file
  // in it, which must survive.
  Sh("echo mine >" + Root("gone.example") + "/next/mine; kill $(cat /tmp/writer)");
  EXPECT_EQ(End(), "done");
  EXPECT_THAT(Value("datapass.actions elid=" + Newest("id"), "string(/doc/elem/error)"), HasSubstr("next.example"));
  EXPECT_TRUE(Answers("http://next.example/mine", "mine"));
  Sh("test ! -e " + Root("gone.example", "eve") + "/next");

  AddSite("inner.example", "home=www/gone.example/next/inner");
  EXPECT_EQ(Refusal(Filled("next.example")), "datapass shared_docroot");
}

TEST_F(Transfer, ItsOldOwnerGetsNoMoreNamesBelowTheDomainWhileItsFilesAreCopied) {
  AddSite("whole.example", "aliases=also.example");
  // Replaces the program that copies by a script that waits for /tmp/copy and then starts the real
  // one under the same name. This holds the transfer at the copying for as long as the test needs.
  Sh(R"(rm -f /tmp/copy sbin/datapass_mv
printf '#!/bin/bash\nuntil [ -e /tmp/copy ]; do sleep 0.1; done\nexec -a "$0" bin/launcher "$@"\n' >sbin/datapass_mv
chmod 755 sbin/datapass_mv)");
  Must(Filled("whole.example"));
  const std::string add = std::string("webdomain.edit sok=ok su=bob ipaddrs=") + Ip4 + " name=part.";
  for (const std::string domain : {"whole.example", "also.example"})
    EXPECT_EQ(Refusal(add + domain), "access domain") << domain;
  // A name outside both domains is still granted, so the refusals above are about the names and
  // not about bob.
  Must(add + "bobs-own.example");
  Sh("touch /tmp/copy");
  EXPECT_EQ(End(), "done") << Newest("error");
  // Puts the usual link back, or later transfers would run through the waiting script.
  Sh("ln -sf ../bin/launcher sbin/datapass_mv");
  AddSite("part.whole.example", "", "eve");
}

// Here the site itself was suspended, so the state goes along and eve has to end it. When just its
// owner is suspended, as in the next test, the site wakes with the new one.
TEST_F(Transfer, ASuspendedSiteStaysSoUntilItsNewOwnerResumesIt) {
  AddSite("rest.example", "cgi=on");
  AddScript("rest.example");
  Must("webdomain.suspend elid=rest.example");
  ASSERT_EQ(Pass("rest.example"), "done") << Newest("error");
  EXPECT_TRUE(Answers("http://rest.example/", "has been suspended"));
  Must("webdomain.resume elid=rest.example su=eve");
  EXPECT_TRUE(Answers("http://rest.example/cgi-bin/who.cgi", "I am eve"));
}

TEST_F(Transfer, ASiteThatRestedWithItsOwnerWakesWithItsNewOne) {
  AddSite("woken.example");
  Must("user.suspend elid=bob");
  ASSERT_EQ(Pass("woken.example"), "done") << Newest("error");
  EXPECT_TRUE(Answers("http://woken.example/", "<h1>woken.example"));
  Must("user.resume elid=bob");
}

TEST_F(Transfer, ASiteStaysAsItWasWhenTheWebServerRefuses) {
  AddSite("back.example", "secure=on");
  {
    // Breaks nginx's settings for as long as the object lives. The block must close before the
    // edit below, which needs a working server.
    const Broken broken(web::tests::Nginx);
    // Taken after the break, so the comparison shows what the failed transfer itself has left
    // behind.
    const std::string before = Configuration();
    EXPECT_EQ(Pass("back.example"), "failed");
    EXPECT_THAT(Newest("error"), HasSubstr("Nonsense"));
    EXPECT_EQ(Configuration(), before);
  }
  Sh("test ! -e " + Root("back.example", "eve"));
  Edit("back.example", "su=bob aliases=again.example");
  EXPECT_TRUE(Answers("https://again.example/", "<h1>back.example"));
}

TEST_F(Transfer, ASiteGoesAlongWithThoseBelowItsWildcard) {
  AddSite("wide.example", "aliases=*.wide.example");
  AddSite("shop.wide.example");
  ASSERT_EQ(Pass("wide.example"), "done") << Newest("error");
  // The line break in front matters: "wide.example" alone would also be found inside
  // shop.wide.example.
  EXPECT_THAT(Must("webdomain su=eve"), AllOf(HasSubstr("\nwide.example"), HasSubstr("shop.wide.example")));
  Edit("shop.wide.example", "su=eve charset=UTF-8");
}

TEST_F(Transfer, ManySitesOfOneOwnerGoAtOnce) {
  constexpr int many = 8;
  const auto site = [](int number) { return "many" + std::to_string(number) + ".example"; };
  for (int i = 0; i < many; ++i) AddSite(site(i));
  // With a single try, a transfer that gets in the way of another counts as failed and isn't
  // quietly repeated.
  for (int i = 0; i < many; ++i) Must(Filled(site(i)) + " maxtrys=1");
  const std::string states = "sqlite3 -cmd '.timeout 5000' etc/panvera_datapass.db \"SELECT DISTINCT status FROM "
                             "datapass_queue WHERE hint LIKE 'many%'\"";
  // Asks up to 600 times, with pauses of 0.1 seconds, until no transfer is running or being
  // undone. DISTINCT then folds the eight states into one line if they agree, so "done" stands for
  // all of them.
  EXPECT_EQ(Line("for i in $(seq 600); do " + states + " | grep -q 'processing\\|rollback' || break; sleep 0.1; done; " +
                 states),
            "done");
}
