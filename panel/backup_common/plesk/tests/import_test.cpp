// The whole way of a customer from the old server: uploaded in a browser, converted, stored and restored into a panel
// with all hosting.
#include <trials/hosting.h>

namespace {

using testing::HasSubstr;

struct PleskImportTest : trials::HostingTest {};

TEST_F(PleskImportTest, ACustomerGoesOnHere) {
  const std::string curl = "curl -ksSL -b /tmp/root -c /tmp/root 'https://127.0.0.1:1500/";
  Sh("sh " + testkit::SourceDir() +
     "/panel/backup_common/plesk/tests/dump.sh /srv/dump.tar "
     "'sed -n /BEGIN.CERT/,/END.CERT/p backup_info*.xml | sed s/.*.-----BEGIN/-----BEGIN/ | sed s/-----.*data.$/-----/ "
     ">/root/old.pem'");
  InPanel("sbin/webgated 127.0.0.1 1500");
  Must("session.newkey username=root key=0123456789abcdef");
  Sh(curl + "panvera?func=auth&key=0123456789abcdef' >/dev/null");
  const std::string answer = Sh(curl + "mancgi/backup2_admin_load' -F type=type_file -F file=@/srv/dump.tar");
  EXPECT_THAT(answer, HasSubstr("<h1"));
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.root.xml", "finalized"));

  const std::string here = " -sS -m 20 --cacert /root/old.pem --connect-to ::192.0.2.1: ";
  const std::pair<std::string, std::string> services[] = {
      {"curl" + here + "https://main.test/", "Hello from main"},
      {"curl" + here + "http://www.main.test/", "Hello from main"},
      {"curl" + here + "http://other.test/", "Hello from main"},
      {"curl" + here + "http://shop.main.test/", "The shop"},
      {"mariadb --no-defaults -N -u shop_user -pShop-secret-17 shop_1 -e 'SELECT * FROM goods'", "green tea"},
      {"curl -sSl -m 20 -u designer:Ftp-secret-17 ftp://192.0.2.1/", "index.php"},
      {"curl -sSk -m 20 --ssl-reqd -u info@main.test:Mail-secret-17 'imap://192.0.2.1/INBOX;UID=1'", "Old mail"},
      {"curl -sSk -m 20 --ssl-reqd -u info@main.test:Mail-secret-17 'imap://192.0.2.1/Sent;UID=1'", "Sent long ago"},
      {"crontab -l -u jdoe", "/var/www/jdoe/data/www/main.test/cron.php"},
      {"cat /var/www/jdoe/data/private/notes", "mine"},
      {"dig +short www.main.test @192.0.2.1", "192.0.2.1"},
      {"dig +short +norecurse blog.main.test CNAME @192.0.2.1", "pages.far.test."},
  };
  for (const auto& [line, found] : services) EXPECT_TRUE(Soon(line + " | grep -F '" + found + "'")) << line;
  if (HasFailure())
    std::cerr << answer << InPanel("cat var/backup2_restore_report.root.xml; tail -n 30 var/backup2_*.log").text;
}

}  // namespace
