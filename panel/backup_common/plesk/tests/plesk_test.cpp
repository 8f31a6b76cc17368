// What becomes of Plesk's backups, in both forms. The panel is a stand-in; the trial beside it has a real one.
#include <backup_common/kit/tests/saved.h>
#include <libaxo/axoxml.h>

namespace {

using testing::HasSubstr;

// Runs the converter on a made-up dump and looks at what it wrote. A test calls Make, then
// Convert, then reads "out" with Values or a shell command. Make has to come before every Convert:
// it clears "in" and "out", while Convert creates "out" anew and expects nothing in "in" but the
// dump and its own result.
class PleskTest : public savedkit::SavedTest {
 protected:
  void SetUp() override {
    SavedTest::SetUp();
    // This core only repeats its second argument, so a value passed there comes back unchanged.
    // The base class is set up first, as the paths here are relative to the folder it works in.
    Run("ln -s ../bin/launcher sbin/backup2_from_plesk; printf '#!/bin/sh\\necho $2\\n' >bin/core; chmod +x bin/core");
  }

  static void Make(const std::string& form, const std::string& change = "") {
    // The script must print nothing, so a message from a broken change fails here and not later as
    // a puzzling difference in the result. The umask fixes the modes of the files that go into the
    // dump.
    EXPECT_EQ(Run("umask 022; rm -rf in out; mkdir in; FORM=" + form + " sh " + testkit::SourceDir() +
                  "/panel/backup_common/plesk/tests/dump.sh in/dump.tar " + testkit::Quote(change)),
              "");
  }
  /// Converts it, and unpacks the result as "out".
  static void Convert(const std::string& options = "--user jdoe") {
    // It has to live until the converter has ended, hence a local variable before the run. Its
    // single answer sets the home folder, which is where the "/var/www/jdoe/data" in the expected
    // commands and links comes from.
    testkit::FakePanel panel("tmp/panvera.adm.sock",
                             {"<doc><elem><DefaultHomeDir>/var/www</DefaultHomeDir></elem></doc>"});
    EXPECT_EQ(Run("sbin/backup2_from_plesk --archive in/dump.tar " + options +
                  "; ls -A in; mkdir out; tar xzpf in/C* -C out"),
              Run("echo C$(date +%F).jdoe.tgz; echo dump.tar"));
  }
  // Every node found adds a line, an empty one too: "\n" means that the parameter is there without
  // a value, as for limit_emails, and "" that nothing matched.
  static std::string Values(const std::string& xpath) {
    std::string values;
    for (const auto& node : axo_xml::XmlFile("out/.system/metadata.xml").GetNodes(xpath)) values += node.Str() + "\n";
    return values;
  }
};

TEST_F(PleskTest, BothFormsOfADump) {
  for (const std::string form : {"new", "old"}) {
    Make(form);
    EXPECT_EQ(Run("sbin/backup2_from_plesk --archive in/dump.tar --get-username; ls -A in"), "jdoe\ndump.tar\n");
    // The older form is converted with two more options, and both are held against the same table:
    // neither the form nor these options may change any value in it.
    Convert(form == "old" ? "--user jdoe --single --admin" : "--user jdoe");
    const struct {
      const char *elem, *param, *values;
    } cases[] = {
        {"user.edit", "passwd", "Jdoe-secret-17\n"},
        {"user.edit", "limit_db", "1\n"},
        {"user.edit", "limit_emails", "\n"},
        {"user.edit", "limit_webdomains", "2\n"},
        {"user.edit", "limit_quota", "1024\n"},
        {"domain.edit", "name", "main.test\nother.test\n"},
        {"webdomain.edit", "aliases", "www.main.test other.test www.other.test\nwww.shop.main.test\n"},
        {"webdomain.edit", "ssl_cert", "main.test Lets Encrypt\nshop.main.test Lets Encrypt\n"},
        {"sslcert.setcrt", "crtname", "main.test Lets Encrypt\nshop.main.test Lets Encrypt\n"},
        {"letsencrypt.backup.set", "aliases",
         "main.test www.main.test other.test www.other.test\nshop.main.test www.shop.main.test\n"},
        {"emaildomain.edit", "dkim", "on\noff\n"},
        {"emaildomain.edit", "redirval", "info@main.test\nmain.test\n"},
        {"email.edit", "aliases", "hello office\n"},
        {"email.edit", "maxsize", "100\n"},
        {"email.edit", "passwd", "Mail-secret-17\n"},
        {"email.responder", "arbody", "Back soon\n"},
        {"db.edit", "name", "shop_1\n"},
        {"db.users.edit", "password", "Shop-secret-17\n"},
        {"db.users.edit", "insert", "on\n"},
        {"ftp.user.edit", "name", "main_sys\ndesigner\n"},
        {"ftp.user.edit", "home", "/\n/www/main.test\n"},
        {"scheduler.edit", "command",
         "php /var/www/jdoe/data/www/main.test/cron.php\ncurl https://shop.main.test/cron\n"},
        {"scheduler.edit", "input_dweek", "1\n0\n"},
        {"scheduler.edit", "input_month", "*\n1\n"},
        {"scheduler.prop", "mailto", "jdoe@far.test\n"},
    };
    for (const auto& c : cases)
      EXPECT_EQ(Values("//elem[@name='" + std::string(c.elem) + "']/param[@name='" + c.param + "']"), c.values)
          << form << " " << c.elem << " " << c.param;
    EXPECT_EQ(
        Values("//elem[@elid='main.test']/list[@name='domain.record']/elem/@elid"),
        "SOA\nmain.test. A  203.0.113.10\nwww.main.test. A  203.0.113.10\nblog.main.test. CNAME  pages.far.test.\n"
        "main.test. MX 10 mail.main.test.\nmain.test. TXT  v=spf1 +a ~all\n"
        "_sip._tcp.main.test. SRV 0 5 5060  sip.far.test.\n");
    EXPECT_EQ(Values("/doc/unread/@elid"), "stats\n");
    // The site in "httpdocs" goes to "www/main.test". "private" is no site's folder and nothing of
    // that name lies in "data" yet, so PlanRest leaves it at the top and not in a folder called
    // main.test.
    EXPECT_EQ(Run("cd out; find .system data -type f | sort"),
              ".system/db.mysql.shop_1\n.system/metadata.xml\n"
              "data/email/main.test/info/.maildir/.INBOX.Sent/cur/1700000001.M1P1.old.test:2,S\n"
              "data/email/main.test/info/.maildir/cur/1700000000.M1P1.old.test:2,S\n"
              "data/email/main.test/info/.maildir/subscriptions\n"
              "data/private/notes\ndata/www/main.test/index.php\ndata/www/main.test/secret/plan.txt\ndata/www/"
              "shop.main.test/index.html\n");
  }
}

TEST_F(PleskTest, WhatADumpLacks) {
  const std::string info = "backup_info_2608071937.xml", domain = "clients/jdoe/domains/main.test/";
  // "change" is run in the dump's folder before packing, "look" after the conversion, and "found"
  // is its whole output. In the case with an ended certificate, that one stands first and is taken
  // at first; HasEnded then lets the next one replace it, so the good one is named. Its line
  // breaks travel as "%" because sed can't insert them as they are. In the case with far.test,
  // Covers fails for the second site's alias, so only that site gets redirect_http "off".
  const struct {
    std::string change, look, found;
  } cases[] = {
      {"rm " + domain + "backup_user-data* " + domain + "mailnames/info/*",
       "grep -o '<unread[^>]*\"' out/.system/*.xml",
       "<unread name=\"db\" elid=\"stats\"\n<unread name=\"email\" elid=\"info@main.test\"\n"
       "<unread name=\"webdomain\" elid=\"main.test\"\n"},
      {"sed -i 's/type=\"plain\"/type=\"crypt\"/' " + info, "grep -o 'generated' out/.system/*.xml | wc -l", "5\n"},
      {"sed -i 's/type=\"plain\"/type=\"sym\"/' " + info + "; cd " + domain +
           "; mkdir f; tar xzf backup_user* -C f; printf 'DB_USERNAME=shop_user\\nDB_PASSWORD=secret\\n' "
           ">f/httpdocs/.env; tar czf backup_user* -C f .; rm -r f",
       "xmllint --xpath '//elem[@elid=\"shop_user\"]/param[@name=\"password\"]' out/.system/*.xml",
       "<param name=\"password\">secret</param>\n"},
      // Hashes are taken over, but for databases.
      {"sed -i 's/type=\"plain\">/type=\"crypt\">$6$salt$/' " + info,
       "grep -o 'generated' out/.system/*.xml; grep -o '[^>]*[$]salt[$][A-Z][a-z]*-' out/.system/*.xml",
       "generated\n$6$salt$Jdoe-\n$6$salt$Ftp-\n$6$salt$Ann-\n{CRYPT}$6$salt$Mail-\n"},
      {"sed -i 's/host@main.test/owner@far.test/' " + info, "grep -o 'email\">owner@far.test' out/.system/*.xml",
       "email\">owner@far.test\n"},  // the zone's alone
      {"sed -i '/<dns-zone/,/.dns-zone>/d' " + info, "grep -c domain.record out/.system/*.xml", "0\n"},
      {"sed -i 's|<properties>|&<status><disabled-by name=\"admin\"/></status>|' " + info,
       "grep -o '<elem [^>]*active=\"off\"' out/.system/*.xml | cut -d' ' -f2,3",
       "name=\"webdomain.edit\" elid=\"main.test\"\nname=\"webdomain.edit\" elid=\"shop.main.test\"\n"
       "name=\"emaildomain.edit\" elid=\"main.test\"\n"},
      {"sed -i '/<mailsystem>/,$s|<properties>|&<status><disabled-by name=\"client\"/></status>|' " + info,
       "grep -oE '<unread name=.email[^/]*|emaildomain.edit' out/.system/*.xml; ls out/data/email/main.test",
       "<unread name=\"emaildomain\" elid=\"main.test\"\ninfo\n"},
      {"sed -i 's|<domain name=.main|<domain name=\"müller|' " + info,
       "ls out/data/email; grep -oE 'ssl_cert\">m[^<]*|(web|email)domain.edit\" elid=\"x' out/.system/*.xml",
       "xn--mller-kva.test\nwebdomain.edit\" elid=\"x\nssl_cert\">müller.test Lets Encrypt\n"
       "emaildomain.edit\" elid=\"x\n"},
      // The first site has no certificate, and those of the next ones have to be there before them.
      {"sed -i 's|<domains>|&<domain name=\"first.test\"/>|' " + info,
       "grep -oE '<list name=\"(sslcert|webdomain|emaildomain)\"' out/.system/*.xml",
       "<list name=\"sslcert\"\n<list name=\"webdomain\"\n<list name=\"emaildomain\"\n"},
      // Only where the certificate is valid for the aliases: the second site has one that it isn't for.
      {"sed -i 's|<phosting www-root|<phosting ssl-redirect=\"true\" www-root|;s|\"other.test|\"also.main.test|;"
       "s|<site name=[^>]*>|&<preferences><domain-alias name=\"far.test\"/></preferences>|' " +
           info,
       "grep -o 'redirect_http\">[^<]*' out/.system/*.xml", "redirect_http\">on\nredirect_http\">off\n"},
      {"sed -i 's|<phosting www-root=.shop.*/>|<shosting>http://far.test/</shosting>|' " + info,
       "grep -o 'name=\"url\">[^<]*' out/.system/*.xml", "name=\"url\">http://far.test/\n"},
      {"openssl req -new -newkey rsa:2048 -nodes -subj /CN=old -keyout k -out r 2>/dev/null; "
       "old=$(openssl x509 -req -in r -signkey k -days 0 2>/dev/null | tr '\\n' '%'); "
       "sed -i \"s|<certificates>|&<certificate "
       "name='2020'><certificate-data>$old</certificate-data></certificate>|\" " +
           info + "; tr % '\\n' <" + info + " >i; mv i " + info,
       "grep -o 'ssl_cert\">[^<]*' out/.system/*.xml",
       "ssl_cert\">main.test Lets Encrypt\nssl_cert\">shop.main.test Lets Encrypt\n"},
      // His sites have what he may not change.
      {"sed -i 's|\\(<permission[^>]*value=.\\)true|\\1false|g;s|<phosting "
       "www-root=.httpdocs.>|&<limits-and-permissions>"
       "<scripting php=\"true\"/></limits-and-permissions>|' " +
           info,
       "grep -oE 'name=\"(limit_ssl|limit_php_mode_mod|php)\">[^<]*' out/.system/*.xml",
       "name=\"limit_ssl\">on\nname=\"limit_php_mode_mod\">on\nname=\"limit_ssl\">on\nname=\"php\">on\n"
       "name=\"limit_ssl\">on\nname=\"php\">off\n"},
      // What rests with its customer wakes with him.
      {"sed -i 's|<properties>|&<status><disabled-by name=\"parent\"/></status>|;"
       "s|<client[^>]*>|&<properties><status><disabled-by name=\"admin\"/></status></properties>|' " +
           info,
       "grep -o '<elem [^>]*active=\"off\"' out/.system/*.xml | cut -d' ' -f2,3", "name=\"user.edit\" elid=\"jdoe\"\n"},
      // A second subscription of his: the limits are those of both, and so are the files.
      {"sed -i 's|httpdocs/cron.php|private/cron.php|;"
       "/<domain name/,/.domain>/{H;/.domain>/{p;x;s/main.test/next.test/g}}' " +
           info + "; cd clients/jdoe/domains; cp -r main.test next.test",
       "grep -o 'limit_db\">[0-9]*' out/.system/*.xml; grep -o 'data/[^ ]*cron.php' out/.system/*.xml;"
       "cd out/data; ls www; ls -d */private; ls email",
       "limit_db\">2\ndata/private/cron.php\ndata/next.test/private/cron.php\n"
       "main.test\nnext.test\nshop.main.test\nnext.test/private\nmain.test\nnext.test\n"},
      // A program's parts stay beside each other, and only its public folder is seen.
      {"sed -i 's|www-root=.httpdocs|&/public|' " + info + "; cd " + domain +
           "; mkdir f; tar xzf backup_user* -C f; cd f/httpdocs; mkdir public; echo '<?php dirname(__DIR__);' "
           ">public/index.php; ln -s /var/www/vhosts/main.test/httpdocs/up public/up; cd ..; mkdir .ssh; "
           "tar czf ../backup_user* "
           ".; "
           "rm -r ../f",
       "grep -o 'home\\\">[^<]*\\|data/[^ ]*cron.php' out/.system/*.xml; cd out/data; ls -A . main.test; "
       "stat -c %a main.test/httpdocs; readlink main.test/httpdocs/public/up",
       "data/main.test/httpdocs/cron.php\nhome\">/main.test\nhome\">/main.test/httpdocs\n"
       "home\">main.test/httpdocs/public\nhome\">www/shop.main.test\n.:\n.ssh\nemail\nmain.test\nwww\n\n"
       "main.test:\nhttpdocs\nprivate\n755\n/var/www/jdoe/data/main.test/httpdocs/up\n"},
      // When only another site stays so, his own log-in sees the main one.
      {"sed -i 's|www-root=.shop.main.test|&/public|' " + info + "; cd " + domain +
           "; mkdir f; tar xzf backup_user* -C f; cd f/shop.main.test; mkdir public; echo '<?php dirname(__DIR__);' "
           ">public/index.php; cd ..; tar czf ../backup_user* .; rm -r ../f",
       "grep -o 'home\">/[^<]*' out/.system/*.xml | head -n 1", "home\">/www/main.test\n"},
      {"sed -i 's|<sites>|<applications><sapp-installed><database type=\"mysql\" name=\"one\"/></sapp-installed>"
       "<sapp-installed><database type=\"mysql\" name=\"two\"/></sapp-installed></applications>&|;"
       "s|<site name=[^>]*>|&<databases><database type=\"mysql\" name=\"three\"/></databases>|' " +
           info,
       "grep -oE 'name=\"name\">(one|two|three)' out/.system/*.xml",
       "name=\"name\">one\nname=\"name\">two\nname=\"name\">three\n"},
      // What Plesk does itself: it runs a script, and fetches a page.
      {"sed -i 's|command=.curl [^\"]*|command=\"https://main.test/?a=%20\\&amp;b|;"
       "s|command=./opt[^\"]*|command=\"httpdocs/cron.php all|' " +
           info,
       "xmllint --xpath '//param[@name=\"command\"]/text()' out/.system/*.xml",
       "php www/main.test/cron.php all\ncurl -fsSL 'https://main.test/?a=%20&amp;b' &gt;/dev/null\n"},
  };
  // Take the case of "httpdocs/public", whose script reaches for the folder above. The root
  // "/httpdocs/public" stays, so one_stays_ is set and docroots_ lacks it. PlanRest then moves all
  // of "httpdocs" to "main.test/httpdocs", the site's home becomes "main.test/httpdocs/public",
  // and the own log-in gets "/main.test". Only ".ssh" remains at the top. In the next case just
  // the shop stays: docroots_ has "/httpdocs", so that log-in gets "/www/main.test".
  for (const auto& c : cases) {
    Make("new", c.change);
    Convert();
    EXPECT_EQ(Run(c.look), c.found) << c.change;
  }

  // His name has only small letters here, and is no mail address.
  Make("new", "sed -i 's/\"jdoe\"/\"JDoe@main.test\"/' " + info);
  Convert("--user JDoe@main.test --single --admin");
  // The path takes only elements right below the root, so this also proves that one user comes out
  // and not two.
  EXPECT_EQ(Values("/doc/elem/@elid"), "jdoe\n");
}

/// Nothing outside is read or written.
TEST_F(PleskTest, AStrangersDumpReachesNothingElse) {
  Run("mkdir outside; echo SECRET >outside/file; chmod 600 outside/file");
  const std::string outside = testkit::WorkDir() + "/outside", info = "backup_info_2608071937.xml",
                    domain = "clients/jdoe/domains/main.test/";
  // The first change packs links to the folder outside, a device and a program with special mode
  // bits; making the device needs root's rights. The second puts a link in place of an archive.
  // The third leaves the files alone and changes the XML: names that climb out with "../", and a
  // path that tar would read as an option.
  const std::string changes[] = {
      "cd " + domain + "; mkdir f; cd f; ln -s " + outside + " httpdocs; ln -s " + outside +
          "/file dump; mknod disk b 8 0; cp /bin/true tool; chmod 6755 tool; tar czf "
          "../backup_user-data_2608071937.tgz .;"
          "tar caf ../databases/shop_1/backup_sqldump_2608071937.tzst dump; tar czf "
          "../mailnames/info/backup_mailbox_2608071937.tgz httpdocs; rm -r ../f",
      "rm " + domain + "*.tgz; ln -s " + outside + "/file " + domain + "backup_user-data_2608071937.tgz",
      "sed -i 's|www-root=\"[^\"]*\"|www-root=\"../../../outside\"|; s|path=\"[^\"]*\"|path=\"--to-command=touch " +
          outside + "/x\"|; s|\"shop_1\"|\"../../../outside/y\"|; s|\"info\"|\"../../../../outside\"|' " + info,
  };
  for (const std::string& change : changes) {
    Make("new", change);
    Convert();
    // The first two commands must print nothing: no file in "out" holds the marker, and none has a
    // setuid or setgid bit or is a device. What remains is the listing of "outside", where an
    // added "x" or "y" would show, and the file's unchanged text. Convert has already required
    // that an archive is made in spite of the odd entries.
    EXPECT_EQ(Run("grep -rl SECRET out; find out -perm /6000 -o -type b -o -type c; ls outside; cat outside/file"),
              "file\nSECRET\n")
        << change;
  }
}

TEST_F(PleskTest, NoBackupOfPlesk) {
  const struct {
    std::string make, told;
  } cases[] = {
      {"echo >x; tar cf in/dump.tar x", "Cant extract plesk archive"},
      {"mkdir -p cpmove-acct/cp; tar czf in/dump.tar cpmove-acct", "Cant extract plesk archive"},
      {"echo '<migration-dump content-included=\"false\"/>' >backup_info_1.xml; tar cf in/dump.tar backup_info_1.xml",
       "cant_extract_username"},
  };
  Run("mkdir in");
  // "done" is printed only when the converter ends with success, so its absence proves a failing
  // exit code besides the message.
  for (const auto& c : cases)
    EXPECT_THAT(Run(c.make + "; sbin/backup2_from_plesk --archive in/dump.tar --get-username && echo done; ls in"),
                testing::AllOf(HasSubstr(c.told), testing::EndsWith("\ndump.tar\n"), testing::Not(HasSubstr("done"))));
  // This uses the dump that the last case left in "in", so that case must stay last. It names no
  // customer, which stopped --get-username; with the name given by --user, the run gets as far as
  // the missing content.
  EXPECT_THAT(Run("sbin/backup2_from_plesk --archive in/dump.tar --user bob"), HasSubstr("plesk_content_not_included"));
}

}  // namespace
