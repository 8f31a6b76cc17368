#pragma once
#include <gmock/gmock.h>
#include <libaxo/axoxml.h>
#include <web/tests/sites.h>

namespace web::tests {

/// A server with PHP and MariaDB, whose catalogue is that of feed.sh. bob may have three databases.
class ApsTest : public SiteTest {
 protected:
  static inline const std::string Php = "php=on php_mode=php_mode_fcgi_nginxfpm";

  static bool Prepare(const std::string& software) {
    const std::string packages = std::string(PhpFpmPackages) + " php8.2-mysql mariadb-server mariadb-client zip";
    if (!Serve(Nginx, packages, "+php +phpfpm " + software)) return false;
    Must("user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_fcgi_nginxfpm=on" +
         std::string(software.empty() ? "" : " limit_db=3 limit_db_users=3"));
    Feed("serve");
    Sh("echo 'ApsRepository https://127.0.0.1:8443/all.atom' >>etc/panvera.conf");
    EXPECT_TRUE(Soon("curl -sI https://127.0.0.1:8443/blog.zip", "200"));
    return true;
  }

  static void Feed(const std::string& lines) {
    Sh("bash -ec " + testkit::Quote(". " + testkit::SourceDir() + "/panel/web/aps/tests/feed.sh; " + lines));
  }

  static std::string Sql(const std::string& query) { return Sh("sqlite3 etc/panvera.db " + testkit::Quote(query)); }
  /// What a request that has to fail says: "ERROR type(object) words".
  static std::string Refusal(const std::string& request) {
    const auto error = axo_xml::XmlString(Call("-o xml " + request).text).GetNode("/doc/error");
    if (!error) return "accepted";
    return "ERROR " + error.GetProp("type") + "(" + error.GetProp("object") + ") " + error.Text("msg");
  }
};

/// MariaDB runs, and the feed has Blog, and Picky, which needs what the server lacks.
class ApsWithDatabase : public ApsTest {
 protected:
  static void SetUpTestSuite() {
    if (!Prepare("+mysql")) return;
    Feed("pack picky 'sed -i s/mysqli/nosuch/ APP-META.xml'; { entry Blog 1.0; entry Picky 1.0 picky; } | page 1 1");
    AddSite("a.example", Php);
    Put("a.example", "images/mine.txt", "Mine");
    AddSite("eve.example", "", "eve");
  }

  static void Enable() {
    Must("aps.cache");
    Must("aps.catalog.apps.resume 'elid=feed/Blog/1.0, feed/Picky/1.0'");
  }

  /// bob's files, and the databases and their users.
  static std::string State() {
    return Sh("find /var/www/bob/data/www /var/www/bob/data/aps_tmp/* -type d -print -o -exec md5sum {} + 2>/dev/null "
              "| sort;"
              "mariadb -Ne 'SHOW DATABASES; SELECT user, host FROM mysql.user'") +
           Sql("SELECT name FROM db_assign; SELECT name FROM webdomain; SELECT path FROM aps_assign");
  }
};

}  // namespace web::tests
