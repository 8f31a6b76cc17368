// The whole way of an account from the old server: converted, stored and restored into a panel with all hosting.
#include <trials/hosting.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// Each test drives a real server through one chain: a script builds the archive,
// backup2_from_cpanel turns it into a backup, restore2 puts that into the panel, and the test asks
// the running services for the result. The server keeps its state between tests, and three of them
// use the name acct, so those that need a fresh account delete it first.
struct ImportTest : trials::HostingTest {
  /// Makes the backup of an account, with that change, and a user out of it. Returns the report.
  static std::string Import(const std::string& user, const std::string& change,
                            const std::string& present = "replaced") {
    // The change is shell text that account.sh gets as one argument. Quoting it whole keeps the
    // outer shell from expanding its $(...) and backticks, so paths in it such as homedir or
    // cp/acct are met only where the script runs it.
    Sh("mkdir -p tmp/in; sh " + testkit::SourceDir() + "/panel/backup_common/cpanel/tests/account.sh tmp/in/acct.tgz " +
       testkit::Quote(change));
    const auto converted = InPanel("sbin/backup2_from_cpanel --archive tmp/in/acct.tgz --put --user " + user);
    // An EXPECT, since an ASSERT can't stand in a function that returns a value. After a failure
    // the restore still runs, and the tail of the log is fetched only then.
    EXPECT_EQ(converted.code, 0) << converted.text << InPanel("tail -n 30 var/backup2_*.log").text;
    // The converter has to take the archive away and leave nothing of its own beside it; -A shows
    // hidden leftovers too.
    EXPECT_EQ(Sh("ls -A tmp/in"), "");
    // The semicolon after the restore lets the report be read even when restore2 fails. The report
    // is then removed, so the next import starts without the elements of this one. With "replaced"
    // the archive wins over what is here, with "completed" what is here stays and only gaps are
    // filled.
    return Sh("sbin/restore2 --user " + user + " --date custom --report-owner root --report-type import --present " +
              present +
              ";"
              "cat var/backup2_restore_report.root.xml; rm var/backup2_restore_report.root.xml");
  }
};

TEST_F(ImportTest, AnAccountGoesOnHere) {
  // As Laravel lies there: visitors see one folder of the program.
  const std::string program =
      "(cd homedir; mkdir app; mv public_html/index.php app/start.php; ln -s /home/acct/app/pictures public_html; "
      "mkdir app/pictures; echo 'A picture' >app/pictures/a.txt; "
      "echo '<?php const APP = \"/home/acct/app\";' >app/config.php; "
      "echo '<?php require __DIR__ . \"/../app/config.php\"; require APP . \"/start.php\";' >public_html/index.php);";
  // The order matters. The program's part runs in parentheses, so its cd ends with it, while the
  // later "cd homedir/public_html" holds to the end: whatever touches cp, userdata, dnszones or
  // mysql.sql has to stand before it. The certificate and the DKIM key are copied to /root because
  // the checks below compare the services with them.
  const std::string report = Import(
      "acct",
      program +
          "cp apache_tls/main.test /root/old.pem; cp domainkeys/private/main.test /root/dkim; mkdir va vad;"
          "echo 'sales@main.test: info@main.test' >va/main.test; echo 'old.test: main.test' >vad/old.test;"
          "sed -i 's/203.0.113.10/10.0.0.10/' cp/acct userdata/*;"  // behind a router
          "echo 'cpanel IN A 203.0.113.10' >>dnszones/main.test.db;"
          "echo 'GRANT ALL PRIVILEGES ON `acct\\_lost`.* TO `acct_wp`@`localhost`;' >>mysql.sql;"
          "echo MXCHECK-shop.test=remote >>cp/acct; cp -r homedir/etc/main.test homedir/etc/shop.test;"
          "printf '@ IN %s\\n' 'A 203.0.113.10' 'MX 5 mx' >dnszones/shop.test.db;"
          "echo 'mx IN A 198.51.100.7' >>dnszones/shop.test.db;"
          "echo '_dmarc IN TXT \"v=DMARC1; p=reject\"' >>dnszones/main.test.db;"
          "cd homedir/public_html; mkdir shut shop.test/public; "
          "echo 'AddHandler application/x-httpd-php .html' >.htaccess; echo 'Deny from all' >shut/.htaccess; "
          "printf '%s\\n' 'RewriteEngine On' 'RewriteCond %{REQUEST_URI} !^/public/' "
          "'RewriteRule ^(.*)$ public/$1 [L]' >shop.test/.htaccess; "
          "echo secret >shop.test/.env; "
          "cp shop.test/index.html shop.test/public; "
          "mkdir old; echo 'An old page' >old/default.htm; echo '<? echo \"Short\", \" tags\";' >short.php; "
          "echo '<?php readfile(\"/home/acct/public_html/shop.test/public/index.html\");' >named.php; "
          "mkdir sent; echo '<?php echo \"I am in\";' >sent/a.php; "
          "printf '%s\\n' '<Files *.php>' 'Deny from all' '</Files>' >sent/.htaccess; "
          "echo 'The books' >shut/books.txt; echo '<?php readfile(\"shut/books.txt\");' >show.php");
  EXPECT_THAT(report, Not(HasSubstr("backup2_load_change_field")));
  EXPECT_THAT(report, HasSubstr("backup2_webdomain_pages")) << "nginx serves the sites by itself";
  // The GRANT writes the name as acct\_lost, with the underscore escaped as MySQL does in
  // patterns. The report has to give the plain name, so this also checks that the backslash is
  // taken off.
  EXPECT_THAT(report, HasSubstr("name=\"acct_lost\"")) << "the archive has nothing of that database";
  // The backup made by --put goes once all of it is restored. The end of this test checks the
  // opposite case, where a database fails and the backup stays.
  EXPECT_EQ(Sh("find /var/backup -name '*acct*'"), "") << "with a whole server's the disk would be full";
  // An empty host and port in --connect-to send every request to this server, while the name asked
  // for still goes into the Host header and TLS. With old.pem as the only authority, https on
  // main.test passes only with the certificate from the archive.
  const std::string here = " -sS -m 20 --cacert /root/old.pem --connect-to ::192.0.2.1: ";
  // Each pair is a command and a text its output has to contain. The text is put between single
  // quotes for grep, so it can't hold one itself. Entries 1, 5 and 6 are used again by number
  // below, so new ones belong after them. Some pairs work together: show.php reads shut/books.txt
  // from the disk, while a visitor who asks for that file gets 403.
  const std::pair<std::string, std::string> services[] = {
      {"curl" + here + "https://main.test/", "Hello from main"},
      {"curl" + here + "http://www.main.test/", "Hello from main"},
      {"curl" + here + "http://www.main.test/pictures/a.txt", "A picture"},
      {"curl" + here + "http://shop.test/", "The shop"},
      {"curl" + here + "-o /dev/null -w '%{http_code}' http://shop.test/.env", "403"},
      {"curl" + here + "-o /dev/null -w '%{http_code}' http://main.test/secret/plan.txt", "401"},
      {"curl" + here + "-u ann:Ann-secret-17 http://main.test/secret/plan.txt", "The plan"},
      {"curl" + here + "http://main.test/old/", "An old page"},
      {"curl" + here + "http://main.test/short.php", "Short tags"},
      {"curl" + here + "http://main.test/named.php", "The shop"},
      {"curl" + here + "-I https://main.test/ | grep -ci strict-transport", "0"},
      {"curl" + here + "http://main.test/show.php", "The books"},
      {"curl" + here + "-o /dev/null -w '%{http_code}' http://main.test/sent/a.php", "404"},
      {"curl" + here + "-o /dev/null -w '%{http_code}' http://main.test/shut/books.txt", "403"},
      {"mariadb --no-defaults -N -u acct_wp -psecret-wp acct_shop -e 'SELECT * FROM goods'", "green tea"},
      {"curl -sSl -m 20 -u acct_designer:design ftp://192.0.2.1/", "index.html"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 'imaps://mail.main.test/INBOX;UID=8'", "Old mail"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 'imaps://mail.main.test/INBOX.Sent;UID=1'", "Sent long ago"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 imaps://mail.main.test -X 'LSUB \"\" *' | sort | tr -d '\\r\\n'",
       R"(* LSUB () "." INBOX* LSUB (\Sent) "." INBOX.Sent)"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 pop3s://mail.main.test -X UIDL", "1 UID8-1700000000"},
      {"swaks --server 192.0.2.1 --from a@far.test --to sales@main.test --quit-after RCPT", "250 Accepted"},
      {"swaks --server 192.0.2.1 --from a@far.test --to info@old.test --quit-after RCPT", "250 Accepted"},
      {"crontab -l -u acct", "/var/www/acct/data/www/shop.test/cron.php"},
      {"exim4 -bt info@shop.test", "host mx.shop.test [198.51.100.7]"},  // what the site sends to its owner
      {"sbin/axoctl -m panvera webdomain.edit su=acct", "php: on"},      // as for anybody who is made here
      {"dig +short www.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short default._domainkey.main.test TXT @192.0.2.1 | tr -d '\" ' | grep -F "
       "$(openssl rsa -in /root/dkim -pubout 2>/dev/null | sed -n 2p)",
       "v=DKIM1"},
      {"dig +short _dmarc.main.test TXT @192.0.2.1", "p=reject"},
      {"dig +short ftp.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short mail.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short main.test NS @192.0.2.1 | sort | tr '\\n' ' '", "ns1.server.example. ns2.server.example."},
      {"dig +short +norecurse blog.main.test CNAME @192.0.2.1", "pages.far.test."},
  };
  // The exit code of the pipe is that of grep. A service that fails doesn't stop the others, so
  // one run shows all that are broken.
  for (const auto& [line, answer] : services) EXPECT_TRUE(Soon(line + " | grep -F '" + answer + "'")) << line;
  if (HasFailure()) std::cerr << report;

  // The same again: he has worked here meanwhile.
  const std::string look =
      "cd /var/www/acct/data; cat www/shop.test/index.html; find . -path '*/cur/*' | wc -l; "
      "crontab -l -u acct | grep -c '^[*0-9]'; mariadb -N acct_shop -e 'SELECT * FROM goods'";
  // One change of each kind: a message and a settings file are lost, a page is edited and a table
  // is emptied.
  Sh("cd /var/www/acct/data; rm $(find . -path '*/cur/*' | head -n 1) www/shop.test/.htaccess; "
     "echo newer >www/shop.test/index.html; mariadb acct_shop -e 'DELETE FROM goods'");
  Import("acct", program, "completed");
  // The edited page and the empty table are his work and stay, so nothing is printed after the
  // counts. The first 2 counts messages: the one removed above is back. The second counts cron
  // tasks, which a repeated import must not double.
  EXPECT_EQ(Sh(look), "newer\n2\n2\n");
  Import("acct", program);
  // Now the archive wins: the old page and the row are back, while messages and tasks are still
  // two each.
  EXPECT_EQ(Sh(look), "The shop\n2\n2\ngreen tea\n");
  EXPECT_TRUE(Soon(services[6].first, services[6].second));
  // Its program no longer needs what lies beside the site, so that has another place.
  Import("acct", "echo '<?php echo \"All is new\";' >homedir/public_html/index.php");
  EXPECT_TRUE(Soon(services[1].first, "All is new"));
  // The page was replaced by one without the program, and the password on /secret has to outlive
  // that.
  EXPECT_TRUE(Soon(services[5].first, services[5].second)) << "the folder stays closed";

  // Others' failures leave no room in the report to tell of his.
  Sh("(echo '<doc>'; yes '<elem owner=\"bob\"/>' | head -n 5000; echo '</doc>') >var/backup2_restore_report.root.xml");
  // The dump ends in a statement that MariaDB refuses, so this database fails to load. The report
  // already holds 5000 elements of another user, and the failure has to be noticed all the same.
  Import("acct", "echo 'No SQL;' >>mysql/acct_shop.sql");
  EXPECT_NE(Sh("find /var/backup -name '*acct*'"), "") << "a database is missing";
}

/// Whatever it has come to, the next one completes it.
TEST_F(ImportTest, AKilledImportIsCompleted) {
  Call("user.delete elid=acct");
  // These are the steps of Import written out, because the restore has to be cut short. KILL can't
  // be caught, so restore2 gets no chance to tidy up. The "|| true" covers only the killed
  // restore; a failed conversion still fails the command.
  Sh("mkdir -p tmp/in; sh " + testkit::SourceDir() +
     "/panel/backup_common/cpanel/tests/account.sh tmp/in/acct.tgz && sbin/backup2_from_cpanel --archive "
     "tmp/in/acct.tgz --put --user acct && (timeout -s KILL 0.5 sbin/restore2 --user acct --date custom "
     "--report-owner root --report-type import || true)");
  (void)Soon("sbin/axoctl -m panvera webdomain", "shop.test");  // the panel goes on with what it was asked
  Import("acct", "", "completed");
  const std::string get = "curl -sSk -m 20 --connect-to ::192.0.2.1: https://main.test/";
  EXPECT_TRUE(Soon(get, "Hello from main"));
  EXPECT_TRUE(Soon("curl -sS -m 20 --connect-to ::192.0.2.1: http://shop.test/", "The shop"));
  // The comparison is exact: a table left empty by the killed run, or a row loaded twice, would
  // fail it.
  EXPECT_EQ(Sh("mariadb --no-defaults -N -u acct_wp -psecret-wp acct_shop -e 'SELECT * FROM goods'"), "green tea\n");
}

/// An administrator has made the account and its site before.
TEST_F(ImportTest, WhatIsMissingTakesThePlaceOfAFirstPage) {
  Call("user.delete elid=acct");
  AddUser("acct", Unlimited);
  for (const std::string site : {"shop.test", "main.test"})
    Must("webdomain.edit sok=ok su=acct ipaddrs=192.0.2.1 secure=on name=" + site);
  // The database has the name of the one in the archive but another user and no tables, so the
  // import has to add acct_wp and load the data into what exists.
  Must("db.edit sok=ok su=acct server=MySQL name=acct_shop user='*' username=acct_new password=New-secret-17");
  Must("domain.record.edit sok=ok su=acct plid=main.test name=mine rtype=a ip=198.51.100.7");
  // The name mine already has an A record here, so the A, AAAA and NS records that come for it
  // must all stay out. The TXT record at the top of the zone clashes with nothing and is added.
  // The \n are turned into line ends by printf inside the change.
  const std::string own = R"(mine IN A 198.51.100.8\nmine IN AAAA 2001:db8::8\nmine IN NS ns.far.test.\n)"
                          R"(@ IN TXT proof=1\n@ IN MX 5 mx.far.test.\n)";
  // Makes an authority and a certificate for main.test signed by it, in place of the one in the
  // archive. Its issuer, CN=authority, then shows below which certificate the server gives out.
  const std::string issued =
      "(openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=authority -keyout k -out ca; openssl req -x509 -CA ca "
      "-CAkey k -newkey rsa:2048 -nodes -subj /CN=main.test -keyout key -out crt) 2>/dev/null; "
      "cat key crt >apache_tls/main.test;";
  // The MX record isn't taken over, as it would lead mail away from this server. The report has to
  // name it, so that the administrator can decide.
  EXPECT_THAT(Import("acct", issued + "printf '" + own + "' >>dnszones/main.test.db", "completed"),
              HasSubstr("main.test. MX 5 mx.far.test."))
      << "mail comes here now";
  EXPECT_TRUE(Soon("openssl s_client -connect 192.0.2.1:443 -servername main.test </dev/null", "CN = authority"));
  EXPECT_TRUE(Soon("curl -sS -m 20 --connect-to ::192.0.2.1: http://main.test/secret/plan.txt", "401"));
  EXPECT_TRUE(Soon("curl -sS -m 20 --connect-to ::192.0.2.1: http://shop.test/", "The shop"));
  EXPECT_EQ(Sh("mariadb --no-defaults -N -u acct_wp -psecret-wp acct_shop -e 'SELECT * FROM goods'"), "green tea\n");
  EXPECT_TRUE(Soon("dig +short +norecurse blog.main.test CNAME @192.0.2.1", "pages.far.test."));
  EXPECT_EQ(Sh("dig +short @192.0.2.1 mine.main.test A mine.main.test AAAA"), "198.51.100.7\n");
  // Seven characters are enough to tell the records apart: "proof=1" is cut after the equals sign,
  // and the SPF record after spf1. The exact match also shows that there is one SPF record, not
  // the panel's and the archive's together.
  EXPECT_EQ(Sh("dig +short main.test TXT @192.0.2.1 | sort | cut -c1-7"), "\"proof=\n\"v=spf1\n");
}

/// Where he may have less than there, it is his main site that goes on.
TEST_F(ImportTest, ASmallPlanHasTheMainSite) {
  Call("user.delete elid=acct");
  AddUser("acct",
          "limit_webdomains= limit_domains=2 limit_db=1 limit_db_users=1 limit_ssl=on limit_php_mode_fcgi_nginxfpm=on");
  // The command is left open inside a single quote: each use adds its names and closes it with a
  // slash and a quote. The & keeps mail.main.test, and the new names follow it.
  const std::string aliases = "sed -i '/^servera/s/mail.main.test/& ";
  // Each parked domain has three names there.
  const std::string parked =
      "'\"$(for n in 1 2 3 4 5 6 7 8; do echo -n mail.p$n.test p$n.test www.p$n.test ''; done)\"'";
  // The plan allows one database and the archive has two. By name acct_copy comes before
  // acct_shop, but wp-config.php names acct_shop, so that is the one which has to come.
  const std::string copy =  // of a database, which no site needs
      "echo 'CREATE TABLE t (x int);' >mysql/acct_copy.sql;"
      "echo '<?php define(\"DB_NAME\", \"acct_shop\");' >homedir/public_html/wp-config.php;";
  // Eight parked domains with three names each put 24 names before a.test, far more than a plan of
  // two domains takes. Yet a.test, for which the change makes a zone, has to answer below, so
  // names can't simply be taken in order until the limit is reached.
  EXPECT_THAT(Import("acct", copy + "sed 's/main.test/a.test/g' dnszones/main.test.db >dnszones/a.test.db;" + aliases +
                                 parked + "a.test/' userdata/main.test*"),
              HasSubstr("backup2_webdomain_alias"));
  const std::string get = "curl -sS -m 20 --connect-to ::192.0.2.1: http://main.test/";
  EXPECT_TRUE(Soon(get, "Hello from main"));
  EXPECT_TRUE(Soon("curl -sS -m 20 --connect-to ::192.0.2.1: http://a.test/", "Hello from main"));
  EXPECT_EQ(Sh("mariadb --no-defaults -N -u acct_wp -psecret-wp acct_shop -e 'SELECT * FROM goods'"), "green tea\n");

  // A site that is here can refuse what comes for it. Its files have come all the same.
  Must("webdomain.diraccess.delete sok=ok su=acct plid=main.test elid=/secret");
  // Waits until the folder is really open. Without this, the 401 at the end could be left from
  // before and would prove nothing about the import.
  EXPECT_TRUE(Soon(get + "secret/plan.txt", "The plan"));
  // Here seq gives 1.main.test to 1001.main.test, too many names for one site, so the change of
  // the site is refused. The password on the folder still has to come back.
  EXPECT_THAT(Import("acct", aliases + "'\"$(seq -s ' ' -f %g.main.test 1001)\"'/' userdata/main.test*"),
              HasSubstr("many_names"));
  EXPECT_TRUE(Soon(get + "secret/plan.txt", "401"));
}

/// What the panel or the web server doesn't take of it is told, and costs nothing else. Who was suspended there is so
/// here.
TEST_F(ImportTest, ABadCertificateLeavesTheSite) {
  // Another user owns near.test, so the alias mail.near.test in the archives below reaches into a
  // domain that isn't theirs.
  AddUser("near", Unlimited);
  Must("webdomain.edit sok=ok su=near ipaddrs=192.0.2.1 name=near.test");
  // Two ways for a certificate to be bad: the first has a new key that doesn't belong to it, the
  // second fits its key, but that has only 1024 bits. Both leave their result in a file named key,
  // which the change then moves into place.
  const std::pair<std::string, const char*> keys[] = {
      {"other", "openssl genrsa 2048 >key; sed -n /BEGIN.CERT/,/END.CERT/p apache_tls/other.test >>key"},
      {"weak", "openssl req -x509 -newkey rsa:1024 -nodes -subj /CN=www.weak.test -keyout k -out crt; cat k crt >key"}};
  for (const auto& [user, key] : keys) {
    // Renames the account's main site in the contents of its files first, then in their names;
    // ${old#main.test} keeps the ending, so main.test.db becomes other.test.db. The key is made
    // after that, as the first command reads apache_tls/other.test. The suspension is written both
    // in cp/acct and as "!!" before the hash in shadow.
    const std::string change =
        "sed -i 's/main.test/other.test/g;s/^serveralias:/& co.uk mail.near.test/' cp/acct userdata/* dnszones/*;"
        " for f in userdata apache_tls dnszones; do cd $f;"
        " for old in main.test*; do mv $old other.test${old#main.test}; done; cd ..; done; rm -r homedir/etc "
        "homedir/.cpanel; (" +
        std::string(key) + ") 2>/dev/null; mv key apache_tls/other.test; echo SUSPENDED=1 >>cp/acct; " +
        "sed -i 's/^/!!/' shadow";
    // Puts the user's name wherever the change says "other", so the second round works on
    // weak.test.
    const std::string report = Import(user, str::Replace(change, "other", user));
    EXPECT_THAT(report, HasSubstr("backup2_webdomain_ssl"));
    EXPECT_THAT(report, HasSubstr("backup2_webdomain_alias")) << "nobody has all of \"co.uk\"";
    const std::string get = "curl -sSk -m 20 --connect-to ::192.0.2.1: https://" + user + ".test/";
    // A 503 shows that the site was made but its owner is suspended. Certificates aren't checked
    // here, because the one from the archive was refused.
    EXPECT_TRUE(Soon(get + " -o /dev/null -w '%{http_code}'", "503"));
    Must("user.resume elid=" + user);
    // The page comes after nothing but a resume, so the import had finished the site in spite of
    // the suspension and both refusals.
    EXPECT_TRUE(Soon(get, "Hello from main"));
  }
}

}  // namespace
