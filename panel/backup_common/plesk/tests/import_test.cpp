// The whole way of a customer from the old server: uploaded in a browser, converted, stored and restored into a panel
// with all hosting.
#include <trials/hosting.h>

namespace {

using testing::HasSubstr;

struct PleskImportTest : trials::HostingTest {
  /// That user uploads the backup of a customer of the old server, with that change. Returns the report of the restore.
  static std::string Upload(const std::string& user, const std::string& form, const std::string& change) {
    // The text ends inside an open single quote: each use below adds the rest of the address and
    // closes it. Both -b and -c name one file per user, so the session won by the log-in goes
    // along with the upload that follows.
    const std::string cookies = "curl -ksSL -b /tmp/" + user + " -c /tmp/" + user + " 'https://127.0.0.1:1500/",
                      report = "var/backup2_restore_report." + user + ".xml";
    Sh("FORM=" + form + " sh " + testkit::SourceDir() + "/panel/backup_common/plesk/tests/dump.sh /srv/dump.tar " +
       testkit::Quote(change));
    Must("session.newkey username=" + user + " key=0123456789abcdef");
    Sh(cookies + "panvera?func=auth&key=0123456789abcdef' >/dev/null");
    const std::string answer = Sh(cookies + "mancgi/backup2_" + (user == "root" ? "admin_" : "") +
                                  "load' -F type=type_file -F overwrite_mode=append -F file=@/srv/dump.tar");
    EXPECT_THAT(answer, testing::Not(HasSubstr("notice bad")));
    // The report's name depends on the user alone. One left from an earlier upload of the same
    // user would match at once, so it has to be removed before a second call, as the test does for
    // root.
    EXPECT_TRUE(Soon("cat " + report, "finalized"));
    return Sh("cat " + report);
  }
};

TEST_F(PleskImportTest, ACustomerGoesOnHere) {
  InPanel("sbin/webgated 127.0.0.1 1500");
  std::string report = Upload(
      "root", "new",
      "cp ../certificate /root/old.pem; sed -i 's/\"jdoe\"/\"jdoe@main.test\"/;"
      "s/main_sys/jdoe/;"                             // FTP knows him by the same name
      "s/address>203.0.113.10/address>10.0.0.10/;"    // behind a router
      "s/command=\"curl /command=\"/;"                // Plesk itself fetched that page
      "s|<domains>|&<domain name=\"first.test\"/>|;"  // which has no certificate
      "s/<phosting /&ssl-redirect=\"true\" /;"        // its certificate isn't valid for other.test
      "s|<databases>|&<database name=\"lost\" type=\"mysql\"/>|;"
      "s|</migration-dump>|<client name=\"jdoe@zoo.test\"><domain name=\"zoo.test\"/></client>&|;"
      "s/<dnsrec type=\"A\" src=\"/&ipv4.main.test.\" dst=\"203.0.113.10\"\\/>&/;"
      "s/<dnsrec type=\"NS\" src=\"/&main.test.\" dst=\"ns1.main.test.\"\\/>&/;"  // as Plesk's own template has it
      "s/<dnsrec type=\"MX\"/<dnsrec type=\"A\" src=\"ns1.main.test.\" dst=\"203.0.113.10\"\\/>&/;"
      "s/<dnsrec type=\"TXT\" src=\"/&shop.main.test.\" dst=\"it is mine\"\\/>&/;"
      "s/plain\">Shop-secret-17/sym\">AES/' backup_info_*; cd clients/jdoe/domains/main.test; mkdir f;"
      "tar xzf backup_user* -C f; "
      R"(printf '%s\n' '<?php' "define( 'DB_USER', 'shop_user' );" "define( 'DB_PASSWORD', 'tea\'s' );" )"
      ">f/httpdocs/wp-config.php; echo '<?php require \"wp-config.php\"; $db = new mysqli(\"localhost\", DB_USER, "
      "DB_PASSWORD, \"shop_1\"); echo $db->query(\"SELECT * FROM goods\")->fetch_row()[0];' >f/httpdocs/goods.php;"
      "tar czf backup_user* -C f .; rm -r f");
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.root.xml", "name=\"lost\"")) << "nothing of that database is there";
  const std::string here = " -sS -m 20 --cacert /root/old.pem --connect-to ::192.0.2.1: ";
  // Pairs of a command and a text that its output must contain. "green tea" proves more than a
  // restored table: the dump's password for shop_user was made unreadable, so the import has to
  // take it from wp-config.php, with the escaped quote in "tea\'s" resolved, or goods.php could
  // not log in.
  const std::pair<std::string, std::string> services[] = {
      {"curl" + here + "https://main.test/", "Hello from main"},
      {"curl" + here + "http://www.main.test/", "Hello from main"},
      {"curl" + here + "http://www.other.test/", "Hello from main"},
      {"swaks --server 192.0.2.1 --from a@far.test --to info@other.test --quit-after RCPT", "250 Accepted"},
      {"curl" + here + "https://shop.main.test/", "The shop"},
      {"curl" + here + "-o /dev/null -w '%{http_code}' http://main.test/secret/plan.txt", "401"},
      {"curl" + here + "-u ann:Ann-secret-17 http://main.test/secret/plan.txt", "The plan"},
      {"curl" + here + "http://main.test/goods.php", "green tea"},
      {"curl -sSl -m 20 -u jdoe:Sys-secret-17 ftp://192.0.2.1/", "index.php"},
      {"curl -sSl -m 20 -u designer:Ftp-secret-17 ftp://192.0.2.1/", "index.php"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 'imaps://main.test/INBOX;UID=1'", "Old mail"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 'imaps://main.test/INBOX.Sent;UID=1'", "Sent long ago"},
      {"curl" + here + "-u info@main.test:Mail-secret-17 imaps://main.test -X 'LSUB \"\" *'",
       R"(* LSUB (\Sent) "." INBOX.Sent)"},
      {"crontab -l -u jdoe", "/var/www/jdoe/data/www/main.test/cron.php"},
      {"crontab -l -u jdoe", "curl -fsSL"},
      {"cat /var/www/jdoe/data/private/notes", "mine"},
      {"sbin/axoctl -m panvera -o xml sslcert", "<letsencrypt>on"},
      {"dig +short main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short www.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short main.test NS @192.0.2.1", "ns1.main.test."},
      {"dig +short shop.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short shop.main.test TXT @192.0.2.1", "it is mine"},
      {"dig +short +norecurse blog.main.test CNAME @192.0.2.1", "pages.far.test."},
  };
  // The -F is needed because texts such as the LSUB answer hold characters that a pattern would
  // interpret. The text stands in single quotes, so it must not contain one itself.
  for (const auto& [line, found] : services) EXPECT_TRUE(Soon(line + " | grep -F '" + found + "'")) << line;

  EXPECT_THAT(Must("user"), HasSubstr("\njdoe-zoo.test ")) << "several can log in there as \"info@...\"";
  Sh("rm var/backup2_restore_report.root.xml");
  EXPECT_THAT(Upload("root", "new", "sed -i 's/\"jdoe\"/\"jdoe@zoo.test\"/' backup_info_*"),
              HasSubstr("users=\"jdoe-zoo.test\""))
      << "what he brings later is not for the other";

  // Into an account that is there already and may not have PHP, from an older version.
  AddUser("amy", Unlimited);
  // The names are changed because root's import has taken the first ones: "&2" turns shop_1 into
  // shop_12 and designer into designer2. The last edit closes the phosting element early to put a
  // closed folder inside, and leaves the rest of the old tag to a dummy element x.
  report += Upload(
      "amy", "old",
      "cd clients/jdoe/domains; mv main.test next.test; cd next.test; mv main.test.xml next.test.xml;"
      "sed -i "
      "'s/main.test/next.test/g;s/other.test/more.test/;s/name=.shop_1/&2/;s/name=.designer/&2/;s/main_sys/&2/;"
      "0,/<properties>/s||&<status><disabled-by name=\"admin\"/></status>|;"
      // No web server's settings can hold that name.
      "s|<phosting www-root=.shop.next.test.|&><preferences><pdir name=\"a\\&quot;b\"/></preferences></phosting><x|'"
      " next.test.xml ../../../../dump-header");
  EXPECT_THAT(report, HasSubstr("backup2_open_folder"));
  EXPECT_THAT(report, HasSubstr("backup2_no_php"));
  // An open folder would give 200 and a closed one 401; 503 shows that the whole site is off. The
  // status was put on the domain alone, but ConvertWebDomain asks IsSuspended for the domain as
  // well as for the site, so shop.next.test is off too.
  EXPECT_TRUE(Soon("curl" + here + "-o /dev/null -w '%{http_code}' http://next.test/secret/plan.txt", "503"));
  EXPECT_TRUE(
      Soon("curl -sSk -m 20 --ssl-reqd -u info@next.test:Mail-secret-17 'imap://192.0.2.1/INBOX;UID=1'", "Old"));
  EXPECT_EQ(Sh("curl" + here + "-o /dev/null -w '%{http_code}' http://shop.next.test/"), "503");
  EXPECT_EQ(Sh("mariadb -N shop_12 -e 'SELECT * FROM goods'"), "green tea\n") << "its login's name is taken here";
  // By now the report holds root's first upload and amy's. Root's second one was only compared and
  // isn't in it.
  if (HasFailure()) std::cerr << report << InPanel("tail -n 30 var/backup2_*.log").text;
}

}  // namespace
