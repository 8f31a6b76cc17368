// What becomes of a cPanel account's backup. The panel is a stand-in; import_test.cpp has a real one.
#include <backup_common/kit/tests/saved.h>
#include <libaxo/axoxml.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// The tests share their steps on disk: Make packs an account as "in/acct.tar.gz", the converter
// puts its own archive in place of that, and the checks read what was unpacked to "out". Convert
// has to follow a Make, which removes the "in" and "out" of the round before; without it there is
// no archive to convert and mkdir finds "out" in its way.
class CpanelTest : public savedkit::SavedTest {
 protected:
  void SetUp() override {
    SavedTest::SetUp();
    // The converter is started through a link of this name, while "bin/core" is a script that
    // prints its second argument. The single quotes keep $2 from the shell that runs this line, so
    // that it gets into the script.
    Run("ln -s ../bin/launcher sbin/backup2_from_cpanel; printf '#!/bin/sh\\necho $2\\n' >bin/core; chmod +x bin/core");
  }

  /// Makes the backup of an account, changed by a line of shell in its folder.
  static void Make(const std::string& change = "") {
    // The change goes as one quoted argument, however many commands it has. The umask fixes the
    // modes of new files, on which the checks with stat rely. Nothing may be printed, so a command
    // in a change that complains fails here and not in some later comparison.
    EXPECT_EQ(Run("umask 022; rm -rf in out; mkdir in; sh " + testkit::SourceDir() +
                  "/panel/backup_common/cpanel/tests/account.sh in/acct.tar.gz " + testkit::Quote(change)),
              "");
  }
  /// Converts it for bob, and unpacks the result as "out".
  static void Convert() {
    // Answers with the folder under which homes stand; the expected paths with "/var/www/bob/data"
    // come from it. As a variable it lives until the converter has ended.
    testkit::FakePanel panel("tmp/panvera.adm.sock",
                             {"<doc><elem><DefaultHomeDir>/var/www</DefaultHomeDir></elem></doc>"});
    // One comparison covers several things: neither the converter nor tar prints anything, the
    // customer's archive is gone from "in", and the new one stands there alone, named by the day
    // and the user. The p makes tar keep the modes, so that tests can check them in "out".
    EXPECT_EQ(
        Run("sbin/backup2_from_cpanel --archive in/acct.tar.gz --user bob; ls -A in; mkdir out; tar xzpf in/C* -C out"),
        Run("echo C$(date +%F).bob.tgz"));
  }

  /// The values, or keys, that match in the document.
  static std::string Values(const std::string& xpath) {
    std::string values;
    // A node ends with a newline even when it is empty, so values can't run together and an empty
    // one still counts. The nine records of the first test give one filled "email" and eight bare
    // newlines.
    for (const auto& node : axo_xml::XmlFile("out/.system/metadata.xml").GetNodes(xpath)) values += node.Str() + "\n";
    return values;
  }
  // Gives a line for each element that has the parameter, in the order of the document. An element
  // without it leaves no line, unlike one where it is empty.
  static std::string Param(const std::string& elem, const std::string& name) {
    return Values("//elem[@name='" + elem + "']/param[@name='" + name + "']");
  }
};

TEST_F(CpanelTest, AnAccountInTheWordsOfThisPanel) {
  Make();
  // Has to come before Convert, which takes the archive away. The name is the one in the backup,
  // not "bob", and the archive stays where it was.
  EXPECT_EQ(Run("sbin/backup2_from_cpanel --archive in/acct.tar.gz --get-username; ls -A in"), "acct\nacct.tar.gz\n");
  Convert();
  // Where a form occurs more than once, its values follow the order of the document, so the rows
  // check that order too. "acct_wp" comes before "acct" because SortByNeed puts the account's own
  // log-in last. For the added domain "shop.test", the subdomain behind it is the first alias. The
  // FTP user "bob_designer" has the new user's name in front, and his home is the new folder of
  // the shop.
  const struct {
    const char *elem, *param, *values;
  } cases[] = {
      {"user.edit", "limit_quota", "1024\n"},
      {"user.edit", "limit_shell", "off\n"},
      {"user.edit", "limit_webdomains", "2\n"},  // he has more than he may have
      {"domain.record.edit", "email", "host@old.test.\n\n\n\n\n\n\n\n\n"},
      {"webdomain.edit", "aliases", "mail.main.test www.main.test\nshop.main.test www.shop.test www.shop.main.test\n"},
      {"webdomain.edit", "home", "www/main.test\nwww/shop.test\n"},
      {"webdomain.edit", "ssl_cert", "main.test\nselfsigned\n"},
      {"webdomain.edit", "php", "on\non\n"},
      {"ftp.user.edit", "name", "acct\nbob_designer\n"},
      {"ftp.user.edit", "home", "/\n/www/shop.test\n"},
      {"webdomain.edit", "hsts", "off\noff\n"},
      {"scheduler.edit", "command",
       "php /var/www/bob/data/www/shop.test/cron.php >/dev/null 2>&1\ncd ~/www/main.test && ./tidy +%F\n"},
      {"scheduler.edit", "input_hour", "*\n0\n"},
      {"scheduler.edit", "hideout", "on\non\n"},  // nobody gets mail by MAILTO=""
      {"db.users.edit", "username", "acct_wp\nacct\n"},
      {"db.users.edit", "delete", "off\non\n"},
      {"db.users.edit", "lock", "on\non\n"},
      {"emaildomain.edit", "dkim", "on\n"},
      {"emaildomain.edit", "spamassassin", "on\n"},
      {"letsencrypt.backup.set", "aliases", "main.test mail.main.test www.main.test\n"},
      {"email.edit", "maxsize", "250\n"},
      {"email.edit", "spamassassin", "on\n"},
  };
  // The form and the parameter are printed with a failure, since the rows share this one line.
  for (const auto& c : cases) EXPECT_EQ(Param(c.elem, c.param), c.values) << c.elem << " " << c.param;
  // The keys hold name, type, priority and target, so this checks the records and their order at
  // once. Targets on other servers, such as "pages.far.test.", have to stay as they are.
  EXPECT_EQ(Values("//list[@name='domain.record']/elem/@elid"),
            "SOA\n"
            "main.test. A  203.0.113.10\n"
            "main.test. MX 0 main.test.\n"
            "mail.main.test. A  203.0.113.10\n"
            "www.main.test. A  203.0.113.10\n"
            "ftp.main.test. A  203.0.113.10\n"
            "blog.main.test. CNAME  pages.far.test.\n"
            "main.test. TXT  v=spf1 +a +mx ~all\n"
            "_sip._tcp.main.test. SRV 0 5 5060  sip.far.test.\n");
  // The whole list is compared, so a file too many fails just like a lost one. It shows the site
  // from "public_html" in "www/main.test", the shop beside it and no longer inside it, and the
  // letters in a ".maildir" under "email". Links don't appear because of -type f.
  EXPECT_EQ(Run("cd out; find .system data -type f | sort"),
            ".system/db.mysql.acct_shop\n"
            ".system/metadata.xml\n"
            "data/.cpanel/email_accounts.json\n"
            "data/.htpasswds/public_html/secret/passwd\n"
            "data/email/main.test/info/.maildir/.INBOX.Sent/cur/1700000001.M1P1.old.test:2,S\n"
            "data/email/main.test/info/.maildir/cur/1700000000.M1P1.old.test:2,S\n"
            "data/email/main.test/info/.maildir/dovecot-uidlist\n"
            "data/email/main.test/info/.maildir/subscriptions\n"
            "data/etc/main.test/shadow\n"
            "data/www/main.test/index.php\n"
            "data/www/main.test/secret/.htaccess\n"
            "data/www/main.test/secret/plan.txt\n"
            "data/www/shop.test/index.html\n");
}

// Debian's sh is dash, which lacks bash's short forms for sending both outputs to one place: "b
// &>>file" would put b in the background there. They are written out, with "2>&1" after the file.
// "2>&1 >&2" is plain sh already and stays.
TEST_F(CpanelTest, JobsWrittenForBashRunInDebiansShell) {
  // The file is overwritten, so this is the account's one job. "@daily" is its time and no part of
  // the command expected below.
  Make("echo '@daily a >& /dev/null; b &>>~/b.log && c 2>&1 >&2' >cron/acct");
  Convert();
  EXPECT_EQ(Param("scheduler.edit", "command"), "a >/dev/null 2>&1; b >>~/b.log 2>&1 && c 2>&1 >&2\n");
}

// Some rules meet in several rows. A limit isn't set below what the account has: with MAXSQL and
// MAXPOP at 0, one database and one mailbox still give limits of 1. A site whose files depend on
// folders around it isn't moved, so the home stays "laravel/public", while the shop goes to
// "www/shop.test". A site that shares the main site's folder ends in "www/main.test" with it.
TEST_F(CpanelTest, OtherVersionsWriteItOtherwise) {
  // A row is an account of its own. The change is shell code for the account's folder before it is
  // packed, where "userdata", "cp" and "homedir" stand beside each other. Then look runs in the
  // test's folder after the conversion, and found is the whole of what it prints, so a new row
  // needs a command with a short and stable output. In the first one "ssl_redirect: 1" is added
  // for main.test alone, hence "on" for that site and "off" for the next.
  const struct {
    const char *change, *look, *found;
  } cases[] = {
      {"echo 'ssl_redirect: 1' >>userdata/main.test", R"(grep -o 'redirect_http">[^<]*' out/.system/metadata.xml)",
       "redirect_http\">on\nredirect_http\">off\n"},
      // The other site's visitors come by a proxy that has HTTPS itself.
      {"cd homedir/public_html; printf '%s\\n' 'RewriteCond %{HTTPS} !=on' 'RewriteCond %{REQUEST_URI} !^/cache/' "
       "'RewriteRule ^(.*)$ https://%{HTTP_HOST}/$1 [R=301,L]' >.htaccess; printf '%s\\n' 'RewriteCond %{HTTPS} off' "
       "'RewriteCond %{HTTP:X-Forwarded-Proto} !https' 'RewriteRule .* https://%{HTTP_HOST}%{REQUEST_URI} [L]' "
       "'RewriteCond %{HTTPS} off' 'RewriteRule ^login$ https://%{HTTP_HOST}%{REQUEST_URI} [L]' >shop.test/.htaccess",
       R"(grep -o 'redirect_http">[^<]*' out/.system/metadata.xml)", "redirect_http\">on\nredirect_http\">off\n"},
      {"printf '0 1 * * * echo M\\374ller\\n' >>cron/acct; cd homedir; rm .cpanel/*; tar cf ../homedir.tar .; cd ..; "
       "rm -r homedir; sed -i s/localhost/%/ mysql.sql;"
       "mv apache_tls/main.test sslcerts/Shop.main.test.crt; rmdir apache_tls",
       "cd out; xmllint --noout .system/*.xml; ls .system data/email/main.test data/www; grep -o 'ssl_cert\">[^<]*' "
       ".system/metadata.xml",
       ".system:\ndb.mysql.acct_shop\nmetadata.xml\n\ndata/email/main.test:\ninfo\n\ndata/"
       "www:\nmain.test\nshop.test\n"
       "ssl_cert\">selfsigned\nssl_cert\">shop.main.test\n"},
      {"rm -r homedir mysql* cron dnszones sslcerts shadow",
       "cd out; find . -type f; grep -c 'name=\"passwd\" generated' .system/metadata.xml",
       "./.system/metadata.xml\n1\n"},
      {"sed -i 's|/public_html/shop.test|/public_html|' userdata/shop.main.test",
       "ls out/data/www; readlink out/data/public_html", "main.test\nwww/main.test\n"},
      // To check that password would take the server an hour each time.
      {"echo '$6$rounds=999999999$salt$x' >shadow",
       "grep -o '<param[^>]* generated[^>]*' out/.system/metadata.xml; grep -c safepasswd out/.system/metadata.xml",
       "<param name=\"passwd\" generated=\"yes\"\n0\n"},
      {"sed -i /^homedir/d userdata/shop.main.test; rm -r homedir/mail/main.test; mkdir -p homedir/mail/new; "
       "touch homedir/mail/new/1 mysql/other.sql; mkdir -p dnssec_keys/main.test/KSK;"
       "mkdir va vad vf psql; printf '%s\\n' '*: acct' 'sales@main.test: far@far.test,info@main.test' "
       "'info@main.test: info@main.test, far@far.test' 'away@main.test: far@far.test,\"|/bin/answer away@main.test\"' "
       ">va/main.test;"
       "echo '*: far@far.test' >va/shop.test; echo 'old.test: main.test' >vad/old.test; touch vf/main.test psql/pg.tar;"
       "mkdir homedir/etc/main.test/info; echo 'deliver far@far.test' >homedir/etc/main.test/info/filter",
       "grep -oE '<unread[^/]*|\"(dontsave|forward|redirval)\">[^<]+' out/.system/metadata.xml",
       "<unread name=\"webdomain\" elid=\"shop.test\"\n<unread name=\"addsorter\" elid=\"away@main.test\"\n"
       "<unread name=\"dnssec\" elid=\"main.test\"\n<unread name=\"db\" elid=\"pg\"\n<unread name=\"db\" "
       "elid=\"other\"\n\"dontsave\">off\n\"forward\">far@far.test\n\"dontsave\">on\n"
       "\"forward\">far@far.test\n\"dontsave\">on\n\"forward\">far@far.test info@main.test\n"
       "\"redirval\">main.test\n\"redirval\">far@far.test\n<unread name=\"email\" elid=\"acct@main.test\"\n"
       "<unread name=\"addsorter\" elid=\"info@main.test\"\n<unread name=\"file\" elid=\"email\n"},
      {"sed -i 's|/public_html$|&/shop.test/main|' userdata/main.test; mkdir homedir/public_html/shop.test/main",
       "ls out/data/www/*", "out/data/www/main.test:\n\nout/data/www/shop.test:\nindex.html\n"},
      {"echo '@daily php ~/www/a.php; php /home/acct/www/shop.test/b.php; cd www && ls www.txt' >cron/acct; "
       "echo 'const TOP = \"/home/acct/www/in\";' >homedir/public_html/config.php",
       "grep -o 'command\">[^<]*' out/.system/metadata.xml; cat out/data/www/main.test/config.php",
       "command\">php ~/www/main.test/a.php; php /var/www/bob/data/www/shop.test/b.php; "
       "cd www/main.test &amp;&amp; ls www.txt\n"
       "const TOP = \"/var/www/bob/data/www/main.test/in\";\n"},
      {R"(printf "%s\n" "auto_prepend_file = '/home/acct/public_html/wall.php'" 'session.save_path = "/var/cpanel/s"' )"
       ">homedir/public_html/.user.ini",
       "cat out/data/www/main.test/.user.ini", "auto_prepend_file = '/var/www/bob/data/www/main.test/wall.php'\n"},
      {R"(printf "%s\n" 'suPHP_ConfigPath /home/acct' 'SetHandler none' '<IfModule php8_module>' )"
       "'php_value memory_limit 1G' '</IfModule>' 'php_flag engine off' SSLRequireSSL 'Require ssl' "
       ">homedir/public_html/.htaccess",
       "cat out/data/www/main.test/.htaccess",
       "SetHandler none\n<IfModule php_module>\nphp_value memory_limit 1G\n</IfModule>\nphp_flag engine off\n"
       "<If \"%{HTTPS} != 'on'\">\nRequire all denied\n</If>\nRequire expr \"%{HTTPS} == 'on'\"\n"},
      // Neither PHP-FPM nor CGI reads a .htaccess.
      {R"(cd homedir/public_html; printf '%s\n' 'php_value memory_limit 1G' 'php_value auto_prepend_file none' )"
       "\"php_value date.timezone 'Europe/Berlin'\" '<Files a.php>' 'php_flag log_errors on' '</Files>' >.htaccess; "
       "echo 'memory_limit = 2G' >.user.ini; "
       "echo '<p><? include \"a.php\" ?>' >shop.test/index.php; printf '<?php 1; ?>\\n<?xml ?>' >x.php; echo '<? $a = "
       "1;' >a.php",
       "cd out/data/www; cat main.test/.user.ini shop.test/.user.ini shop.test/.htaccess",
       "memory_limit = \"1G\"\nauto_prepend_file = none\ndate.timezone = \"Europe/Berlin\"\nmemory_limit = "
       "2G\nshort_open_tag = on\n\nphp_flag short_open_tag on\n"},
      {"sed 's/^serveralias.*/serveralias: \"*.main.test\"/;s/main.test$/_wildcard_.&/' userdata/main.test "
       ">userdata/_wildcard_.main.test; echo 'ftp:*:1:1:acct:/home/acct/public_ftp:/bin/ftpsh' >proftpdpasswd",
       "grep -oE '>(wildcard|webmaster|[*]\\.)[^<]*|>ftp<' out/.system/metadata.xml",
       ">webmaster@main.test\n>*.main.test\n>wildcard.main.test\n>webmaster@wildcard.main.test\n>wildcard.main.test\n"
       ">webmaster@shop.test\n"},
      {"sed 's/public_html/blog/' userdata/main.test >userdata/blog.main.test",
       "grep -oE 'webdomain.edit. elid=[^ >]*' out/.system/metadata.xml | head -n 1",
       "webdomain.edit\" elid=\"main.test\"\n"},
      {"for f in userdata apache_tls; do mv $f/main.test $f/xn--mller-kva.test; done",
       "grep -oE '(ssl_cert|crtname|cert_name)\">m[^<]*' out/.system/metadata.xml",
       "crtname\">müller.test\ncert_name\">müller.test\nssl_cert\">müller.test\n"},
      {"mkdir homedir/mail/main.test/info/.INBOX.Sent",
       "cd out/data/email/main.test/info/.maildir; ls -d .I*; ls .INBOX.Sent", ".INBOX.INBOX.Sent\n.INBOX.Sent\ncur\n"},
      {"cd homedir/mail/main.test/info; mkdir .Entwürfe '.Tee & Co' '.Men&APw-' .été; "
       "printf 'V\\t2\\n\\nEntwürfe\\t2024\\nTee & Co\\n' >subscriptions",
       "cd out/data/email/main.test/info/.maildir; ls -d .I*; cat subscriptions",
       ".INBOX.&AOk-t&AOk-\n.INBOX.Entw&APw-rfe\n.INBOX.Men&APw-\n.INBOX.Sent\n.INBOX.Tee &- Co\n"
       "V\t2\n\nINBOX\tEntw&APw-rfe\t2024\nINBOX\tTee &- Co\n"},
      // The plan has become smaller since.
      {"sed -i 's/^MAX\\(SQL\\|POP\\)=.*/MAX\\1=0/' cp/acct; echo 1 >quota; head -c 3M /dev/urandom >homedir/film",
       "grep -o 'limit_\\(db\\|emails\\|quota\\)\">[^<]*' out/.system/metadata.xml",
       "limit_db\">1\nlimit_emails\">1\nlimit_quota\">104\n"},
      {"mkdir homedir/mail/main.test/info/mailboxes", "grep -o 'elid=.email/.*maildir' out/.system/metadata.xml",
       "elid=\"email/main.test/info/.maildir\n"},
      // A program's parts stay beside each other, and only its public folder is seen.
      {"cd homedir; mkdir -p laravel/storage wp; mv public_html laravel/public; cd laravel; chmod 750 . public;"
       "ln -s /home/acct/laravel/public ../public_html; ln -s /home/acct/laravel/storage public/storage;"
       "echo '<?php require __DIR__ . \"/../vendor/autoload.php\";' >public/index.php",
       "cd out; grep -o 'home\">[^<]*' .system/metadata.xml; cd data; ls . www laravel; stat -c %a laravel "
       "laravel/public; readlink public_html laravel/public/storage",
       "home\">/\nhome\">/www/shop.test\nhome\">laravel/public\nhome\">www/shop.test\n"
       ".:\nemail\netc\nlaravel\nmail\npublic_html\nwp\nwww\n\nlaravel:\npublic\nstorage\n\nwww:\nshop.test\n755\n755\n"
       "/var/www/bob/data/laravel/public\n/var/www/bob/data/laravel/storage\n"},
      {"cd homedir/public_html; mkdir shop.test/public; sed -i 's/shop.test$/&\\/public/' "
       "../../userdata/shop.main.test;"
       "echo '<?php dirname( __DIR__ );' >shop.test/public/index.php; touch ../wp-config.php",
       "cd out; grep -o 'home\">[a-z][^<]*' .system/metadata.xml",
       "home\">public_html\nhome\">public_html/shop.test/public\n"},
      {"cd homedir/public_html/shop.test; ln -s ../pictures .",
       "cd out; grep -o 'home\">[a-z][^<]*' .system/metadata.xml",
       "home\">www/main.test\nhome\">www/main.test/shop.test\n"},
      // What closes a folder closes the site in it too.
      {"mv homedir/public_html/secret/.htaccess homedir/public_html; printf '%s\\n' '<Files admin.php>' 'AuthType "
       "Basic' "
       "'Require valid-user' '</Files>' 'Options All' >homedir/public_html/shop.test/.htaccess",
       "grep -o 'diraccess[.a-z]*\" elid=\"[^\"]*' out/.system/metadata.xml; wc -l "
       "<out/data/www/shop.test/.htaccess; cat out/data/www/main.test/.htaccess",
       "diraccess.edit\" elid=\"/\ndiraccess.user.edit\" elid=\"ann\n"
       "diraccess.edit\" elid=\"/\ndiraccess.user.edit\" elid=\"ann\ndiraccess\" elid=\"shop.test\n5\nOptions "
       "-Indexes\n"},
      // What was closed to everybody stays so where nobody reads these files.
      {"cd homedir/public_html; mkdir -p shut some/img; printf '%s\\n' '<Files \"*\">' 'Require all denied' '</Files>' "
       ">shut/.htaccess; echo 'deny from all' | tee some/.htaccess >shop.test/.htaccess; echo 'Allow from all' "
       ">some/img/.htaccess; mkdir -p wp-content/plugins; cp -r some wp-content/plugins; "
       // An old copy of a site, with a plug-in that shows some files.
       "plugin=sold/wp-content/plugins/mail; mkdir -p $plugin; cp shut/.htaccess sold; "
       "printf '%s\\n' 'Deny from all' '<FilesMatch js$>' 'Allow from all' '</FilesMatch>' >$plugin/.htaccess",
       "stat -c %a out/data/www/main.test/s[ho]*; grep -oE '<unread[^>]*\"|elid=[^ ]* active=.off' "
       "out/.system/metadata.xml",
       "1700\n1700\n755\nelid=\"shop.test\" active=\"off\n<unread name=\"webdomain.diraccess\" "
       "elid=\"main.test/some\"\n"
       "<unread name=\"webdomain.diraccess\" elid=\"shop.test/\"\n"},
      {"mkdir -p homedir/public_html/$(printf 'cloud/%.0s' $(seq 120)) homedir/public_ftp; "
       "truncate -s 65M homedir/public_ftp/.user.ini",
       "grep -c 'active=\"off' out/.system/metadata.xml", "0\n"},
      // Nor does what visitors have sent run there.
      {"cd homedir/public_html; echo 'php_flag engine 0' >.htaccess; "
       "for rule in 'php_flag engine off' '<Files *.php>' '<FilesMatch \"[.](?i:DS_Store|phps|php)$\">' "
       "'<Files wp-config.php>' '<FilesMatch \"[.](sql|php5|php~)$\">' '<FilesMatch \"[.](php|phtml)[.]\">' "
       "'<Files *.php>\nAllow from 192.0.2.1' 'RewriteRule [.]php$ - [F,L]\n<Files *.sql>' "
       "'RewriteRule ![.]php$ - [F]\n<Files *.sql>' 'RewriteRule [.]php$ - [H=proxy:fcgi://a]\n<Files *.sql>' "
       "'<FilesMatch \"\\.([Pp][Hh][Pp]|[Cc][Gg][Ii])\\.?.*\">'; do "
       "i=$((i + 1)); mkdir sent$i; printf '%s\\n' \"$rule\" 'Deny from all' '</Files>' '</FilesMatch>' "
       ">sent$i/.htaccess; done",
       "cd out/data/www/main.test; find . -name .user.ini | sort; cat sent2/.user.ini; grep -A 2 php_module "
       "sent*/.htaccess",
       "./sent1/.user.ini\n./sent11/.user.ini\n./sent2/.user.ini\n./sent3/.user.ini\n./sent8/.user.ini\n"
       "; Only Apache reads in the .htaccess here that no scripts run in this folder.\nopen_basedir = /nonexistent\n"
       "sent1/.htaccess:<IfModule php_module>\nsent1/.htaccess-php_flag engine off\nsent1/.htaccess-</IfModule>\n"},
      {R"(echo "CREATE USER 'acct_new'@'localhost' IDENTIFIED WITH 'caching_sha2_password' AS )"
       R"('\$A\$005\$0123456789012345678901234567890123456789';" >>mysql.sql; )"
       "echo '@daily /opt/alt/php81/usr/bin/php public_html/a.php; ea-php81 b.php; wget "
       "https://far.test/public_html/shop.test' "
       ">>cron/acct",
       "grep -o '[^>]*https://far.test[^<]*' out/.system/metadata.xml",
       "php www/main.test/a.php; php b.php; wget https://far.test/public_html/shop.test\n"},
      {"echo \"<?php define('DIR_IMAGE', '/home/acct/public_html/image/');\" >homedir/public_html/config.php; "
       "echo 'phpversion: ea-php74' >>userdata/main.test",
       "cat out/data/www/main.test/config.php; grep -o 'elid=\"[^\"]*php74' out/.system/metadata.xml",
       "<?php define('DIR_IMAGE', '/var/www/bob/data/www/main.test/image/');\nelid=\"main.test: ea-php74\n"},
      // PHP in other pages, which only Apache runs, is marked.
      {"cd homedir/public_html; printf '%s\\n' 'AddHandler application/x-httpd-php .php' 'RewriteRule . /all.html [L]' "
       ">.htaccess; echo 'AddHandler application/x-httpd-php .php .html' >shop.test/.htaccess",
       "grep -o 'elid=[^ ]* runs_pages' out/.system/metadata.xml", "elid=\"shop.test\" runs_pages\n"},
      // All accounts there may have CGI: who has no such program misses nothing where there is none.
      {"mkdir homedir/public_html/cgi-bin; touch homedir/public_html/shop.test/form.cgi",
       "grep -o 'elid=[^ ]* has_cgi=[^ >]*' out/.system/metadata.xml", "elid=\"main.test\" has_cgi=\"no\"\n"},
      // A program that names no character set stored these. The second one has the letter in a name.
      {"echo \"INSERT INTO goods VALUES ('GrÃ¼ner Tee'), ('ÐŸÑ€Ð¸Ð²ÐµÑ‚'), ('Łódź')\" >>mysql/acct_shop.sql; "
       "echo \"INSERT INTO a VALUES ('Grüner Tee von CAFÉ–Ä, über Nacht')\" >mysql/acct_two.sql",
       "grep -o 'elid=[^ ]* letters=[^ >]*' out/.system/metadata.xml",
       "elid=\"acct_shop-&gt;MySQL\" letters=\"doubled\"\n"},
      {R"(printf %s '<?php exit; ?>a:1:{i:0;s:10:"/home/acct";}' >homedir/public_html/config.php)",
       "cat out/data/www/main.test/config.php", "<?php exit; ?>a:1:{i:0;s:10:\"/home/acct\";}"},
      {"echo '@ IN MX 10 aspmx.l.google.com.' >>dnszones/main.test.db",  // which gets nothing
       "grep -o 'emaildomain.edit' out/.system/metadata.xml", "emaildomain.edit\n"},
      // Their mail is with other companies.
      {"sed -i 's/MX.*/MX 1 smtp.google.com./' dnszones/main.test.db; echo MXCHECK-shop.test=remote >>cp/acct; "
       "cp -r homedir/etc/main.test homedir/etc/shop.test; echo '_dmarc IN TXT \"v=DMARC1; p=none\"' "
       ">>dnszones/main.test.db",
       "grep -oE '<unread name=.email[^/]*|emaildomain.edit|_dmarc[^ ]* TXT' out/.system/metadata.xml; ls "
       "out/data/email",
       "_dmarc.main.test. TXT\n<unread name=\"emaildomain\" elid=\"main.test\"\n<unread name=\"emaildomain\" "
       "elid=\"shop.test\"\nmain.test\n"},
  };
  for (const auto& c : cases) {
    // Clears the results of the row before, so rows can be added or moved without touching others.
    Make(c.change);
    Convert();
    // The change is printed with a failure, as nothing else names the row.
    EXPECT_EQ(Run(c.look), c.found) << c.change;
  }
}

/// The archive has them in no form that helps, and the sites name them.
TEST_F(CpanelTest, DatabasesKeepTheirPasswords) {
  // The number in a row's user has to be its place in this table, as the loop below grants rights
  // to "acct_0", "acct_1" and so on by index. A row put in the middle would shift those after it.
  // The text is a site's settings in the form of some program, with other passwords, comments or
  // escapes in it as distractions, and password is what has to be found.
  const struct {
    const char *file, *text, *password;
  } cases[] = {
      {"wp-config.php", R"(<?php // Don't
define( 'DB_NAME', 'acct_0' );
/** The 'user' */
define( 'DB_USER', 'acct_0' );

/** Database password */
# define( 'DB_PASSWORD', 'older' );
define( 'DB_PASSWORD', 'it\'s "#$1 //' ); // isn't it?
)",
       R"(it's "#$1 //)"},
      {"configuration.php",
       "<?php class JConfig { public $host = 'localhost'; public $user = 'acct_1'; public $password = 'joomla';"
       "public $db = 'acct_1'; public $smtpuser = ''; public $smtppass = 'no'; }",
       "joomla"},
      {"settings.php",
       "<?php $databases['default']['default'] = array ('database' => 'acct_2', 'username' => 'acct_2', "
       "'password' => \"dru\\$pal\", 'port' => 3306);",
       "dru$pal"},
      {"parameters.php",
       "<?php return array ('parameters' => array ('database_port' => '', 'database_user' => 'acct_3', "
       "'database_password' => 'presta', 'mailer_password' => NULL));",
       "presta"},
      {"config.php", "<?php define('DB_USERNAME', 'acct_4');\ndefine('DB_PASSWORD', 'cart');", "cart"},
      {"env.php",
       "<?php return ['db' => ['connection' => ['default' => ['host' => 'localhost', 'dbname' => 'acct_5', "
       "'username' => 'acct_5', 'password' => 'magento', 'active' => '1']]], 'x' => ['password' => 'no']];",
       "magento"},
      {".env",
       "# DB_PASSWORD=no\nAPP_NAME=It's\nDB_USERNAME=acct_6 # mine\nDB_PASSWORD=\"a b#'c\" # new\nX=", "a b#'c"},
      {".env", "DB_USERNAME=\"acct_7\"\r\nDB_PASSWORD=p'q=//#r # new\r\nMAIL_PASSWORD=no\r\n", "p'q=//#r"},
      {"LocalConfiguration.php",
       "<?php return ['DB' => ['Connections' => ['Default' => ['charset' => 'utf8', 'password' => 'typo', 'port' => "
       "3306, 'tableoptions' => ['charset' => 'utf8', 'collate' => 'utf8'], 'user' => 'acct_8']]]];",
       "typo"},
      {"config.php", "<?php\n$dbuser = 'acct_9';\n$dbpasswd = 'board';\n", "board"},
      {"db.php", "<?php $db = new mysqli($host = 'localhost', $user = \"acct_10\", $password = \"own\");", "own"},
      {"db.php", "<?php\n$db = mysqli_connect('localhost', 'acct_11', 'call', 'acct_11');", "call"},
  };
  std::string change = "cd homedir; ", expected;
  for (size_t i = 0; i < std::size(cases); ++i) {
    const std::string folder = "site" + std::to_string(i), file = folder + "/" + cases[i].file;
    // Quote and "printf %s" bring the text to the file unchanged, with its backslashes, percent
    // signs and missing last newline. The grants name one database, "acct_shop", whatever the
    // texts say, so a password has to be found by the user's name. "mysql.sql" is a folder up
    // because the commands run in "homedir".
    change += "mkdir " + folder + "; printf %s " + testkit::Quote(cases[i].text) + " >" + file + "; echo \"GRANT ALL " +
              "PRIVILEGES ON \\`acct\\_shop\\`.* TO 'acct_" + std::to_string(i) + "'@'localhost'\" >>../mysql.sql; ";
    expected += std::string(cases[i].password) + "\n";
  }
  // Old copies know the password of before. What strangers have sent counts for nothing, also where no site's settings
  // tell.
  change +=
      "mkdir -p public_html/uploads; touch public_html/uploads/index.php; "
      "printf 'DB_USERNAME=acct_10\\nDB_PASSWORD=stranger\\n' >public_html/uploads/.env; "
      "for i in public_ftp/incoming public_html/cloud/data/eve/files; do mkdir -p $i; for n in 0 5 6 12; do "
      "echo DB_USERNAME=acct_$n; echo DB_PASSWORD=stranger; done >$i/.env; done; echo \"GRANT ALL PRIVILEGES ON "
      "\\`acct\\_shop\\`.* TO 'acct_12'@'localhost'\" >>../mysql.sql; "
      "mkdir -p public_html/magento/app; touch public_html/cloud/index.php public_html/magento/index.php; "
      "mv site5 public_html/magento/app/etc; mv site10/db.php public_html; mv site11 public_html/magento/includes; ";
  // Both copies carry the password with "it" turned into "was". Having just been written, they
  // would be newer than the real file, so touch makes them a day older, and the newest settings
  // have to win.
  Make(change +
       "sed 's/it/was/' site0/wp-config.php >site0/wp-config.bak.php; mkdir site0/old; "
       "cp site0/wp-config.bak.php site0/old/wp-config.php; touch -d yesterday site0/*.bak.php site0/old/*");
  Convert();
  // Prints a line for each user in the order of the table, to match expected. The range ends at
  // the last row's index, 11 for twelve rows, and has to grow with the table.
  EXPECT_EQ(Run("for i in $(seq 0 11); do xmllint --xpath \"string(//elem[@elid='acct_$i']"
                "/param[@name='password'])\" out/.system/metadata.xml; done"),
            expected);
  // The users 0, 5, 6 and 10 have a real password elsewhere, and "stranger" mustn't take its
  // place. "acct_12" is named in uploaded files alone, so for that user no password may be taken
  // at all.
  EXPECT_EQ(Run("grep -c stranger out/.system/metadata.xml"), "0\n");
}

/// Nothing outside is read or written, and nothing comes that a customer couldn't have made.
TEST_F(CpanelTest, AStrangersArchiveReachesNothingElse) {
  // The word marks the one file that must neither be copied nor changed. Its folder is beside "in"
  // and "out", where a path with enough ".." can get to it.
  Run("mkdir outside; echo SECRET >outside/file; chmod 600 outside/file");
  // A full path, as the links to it are made in the account's folder, which is elsewhere.
  const std::string outside = testkit::WorkDir() + "/outside";
  // The first account has links in place of files that the converter reads, and in its home a
  // block device, a program with setuid and setgid bits and a name with a line break. In the
  // second the home itself is a link. The third tries names instead: a mailbox and a documentroot
  // with "..", a site called "..main.test" and a linked mail folder. The conversion has to succeed
  // each time, as Convert checks, and leave out what it can't take.
  const std::string changes[] = {
      "for f in quota shadow version mysql/acct_shop.sql homedir/etc/main.test/shadow apache_tls/main.test cron/acct "
      "homedir/mail/main.test/info/subscriptions homedir/mail/main.test/info/dovecot-uidlist; do "
      "ln -sf " +
          outside +
          "/file $f; done;"
          "mknod homedir/disk b 8 0; cp /bin/true homedir/tool; chmod 6755 homedir/tool; touch \"$(printf "
          "'homedir/a\\nb')\"",
      "rm -r homedir; ln -s " + outside + " homedir",
      "echo ../../../../../outside/box:x >>homedir/etc/main.test/shadow; rm -r homedir/mail; ln -s " + outside +
          " homedir/mail; mv userdata/main.test userdata/..main.test;"
          "sed -i 's|^documentroot.*|documentroot: /home/acct/../../../../outside|' userdata/*main.test",
  };
  for (const std::string& change : changes) {
    Make(change);
    Convert();
    // The first two commands have to print nothing: no copy of the marked file, no setuid or
    // setgid bit and no device in the result. The other two show that "outside" has got no new
    // file, such as "box", and that its own still has the old text.
    EXPECT_EQ(Run("grep -rl SECRET out; find out -perm /6000 -o -type b -o -type c; ls outside; cat outside/file"),
              "file\nSECRET\n")
        << change;
  }
}

TEST_F(CpanelTest, ItIsStoredInPieces) {
  // left is what "in" has afterwards, and indexed what stands in the panel's folder for backups.
  // In the second row the index and the archive wait in "in", so the panel's folder has nothing.
  // The checks below also use left as a sign: when it isn't empty, a copy and more than one piece
  // are expected.
  const struct {
    const char *options, *left, *indexed;
  } cases[] = {
      {"", "", "custom.bob.info\ncustom.bob.tgz\n"},
      // Somebody else puts them in place.
      {"--isolated in/custom.bob.tgz --info copy --slice 1K", "custom.bob.info\ncustom.bob.tgz\n", ""},
  };
  for (const auto& c : cases) {
    Make();
    // Make clears just "in" and "out", so what the row before has stored is removed here. "copy"
    // has to exist for the second row's option.
    Run("rm -rf var/backup store/* copy; mkdir copy");
    testkit::FakePanel panel("tmp/panvera.adm.sock", {"<doc/>", Storage});
    EXPECT_EQ(Run("sbin/backup2_from_cpanel --archive in/acct.tar.gz --put --user bob " + std::string(c.options)), "");
    // In neither row is the customer's archive among the names, so it has to be gone once the new
    // one is stored.
    EXPECT_EQ(Run("ls -A in"), c.left);
    // The second row makes no such folder, and the message of ls about that would count as output.
    EXPECT_EQ(Run("ls var/backup/panvera/bob/custom 2>/dev/null"), c.indexed);
    EXPECT_EQ(Run("ls copy"), *c.left ? "custom.bob.tgz\n" : "");
    // The pieces joined in their order have to be one archive again, which reading a page out of
    // it proves. "ls -v" sorts by number, so that a part 10 would come after part 2. The info has
    // to tell once that it was finished, and the names, cut after "bob", show whether there are
    // parts: ".tgz" alone or ".tgz.part1" and the next.
    EXPECT_EQ(Run("cd store/bob/custom; cat $(ls -v C*) | tar xzO data/www/shop.test/index.html;"
                  "grep -c finished= *.info; ls C* | sed 's/.*bob//' | head -2"),
              *c.left ? "The shop\n1\n.tgz.part1\n.tgz.part2\n" : "The shop\n1\n.tgz\n");
  }

  // Other programs can pack a thousand times better: what comes out has a limit, too.
  Make("head -c 1M /dev/urandom >homedir/random");
  testkit::FakePanel panel("tmp/panvera.adm.sock", {"<doc/>", Storage});
  // Random bytes don't get smaller by packing, so 1M of them can't stay under 500000. The message
  // has to tell that, and the customer's archive has to remain. It must also be the last name in
  // "in": a "custom.bob.tgz" left there would sort after it and fail the check.
  EXPECT_THAT(Run("sbin/backup2_from_cpanel --archive in/acct.tar.gz --put --user bob --size 500000; ls in"),
              testing::AllOf(HasSubstr("Cant create and upload"), testing::EndsWith("acct.tar.gz\n")));
}

TEST_F(CpanelTest, AFailureKeepsTheCustomersArchive) {
  // told is a part of the message that the converter has to give. The first account fails while it
  // is read, in ReadAccount, and the second for want of space.
  const struct {
    const char *change, *told;
  } cases[] = {
      {"rm -r cp", "Main user cp dir is empty"},
      {"head -c 60M /dev/zero >homedir/zeros", "room"},  // a thousand times their packed size
  };
  for (const auto& c : cases) {
    Make(c.change);
    // unshare gives the shell mounts of its own, so the tmpfs over "store" ends with it and no
    // cleaning up is needed. Its 30M have room for the packed archive but not for 60M of zeros.
    // "done" is printed just when the converter reports success, so it must be absent, and the
    // list at the end has to close with the customer's archive.
    EXPECT_THAT(Run("unshare -m sh -c 'mount -t tmpfs -o size=30m tmpfs store; cp in/* store;"
                    "sbin/backup2_from_cpanel --archive store/acct.tar.gz && echo done; ls -A store'"),
                testing::AllOf(HasSubstr(c.told), testing::EndsWith("\nacct.tar.gz\n"), Not(HasSubstr("done\n"))));
  }
}

}  // namespace
