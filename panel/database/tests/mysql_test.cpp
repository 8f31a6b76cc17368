// The life of a database on a real MySQL, which differs from MariaDB in many statements. It is another host here.
#include "dbkit.h"

namespace {

class MySql : public dbkit::On<dbkit::MariaDb> {
 protected:
  static std::string As(const std::string& user, const std::string& sql) {
    return InPanel(dbkit::MariaDb::Client(user, user + "-secret", "", "192.0.2.2") + testkit::Quote(sql)).text;
  }
};

TEST_F(MySql, KeepsADatabaseWholeUntilItIsDeleted) {
  const auto fetched =
      testkit::Shell("bash " + testkit::Quote(testkit::SourceDir() + "/panel/database/tests/mysql.sh"));
  if (fetched.code != 0) GTEST_SKIP() << "There is no MySQL to be had: " << fetched.text;
  const auto started = InPanel(R"sh(cd /var/cache/panvera-tests/mysql && chown 999:999 data run/mysqld
    for n in null urandom; do touch dev/$n; mount --bind /dev/$n dev/$n; done
    printf '%s\n' "CREATE USER root@'%' IDENTIFIED BY 'root-secret';" \
      "GRANT ALL ON *.* TO root@'%' WITH GRANT OPTION;" >first.sql
    run="chroot $PWD /usr/sbin/mysqld --no-defaults --user=mysql --datadir=/data --mysqlx=0 --secure-file-priv="
    $run --initialize-insecure --init-file=/first.sql && systemd-run -q ip netns exec outside $run \
      --socket=/run/mysqld/socket --log-bin-trust-function-creators=1)sh");
  ASSERT_EQ(started.code, 0) << started.text;
  ASSERT_TRUE(Soon(dbkit::MariaDb::Client("root", "root-secret", "", "192.0.2.2") + "'SELECT 7'", "7"));
  Must("db.server.edit sok=ok version=exist type=mysql name=Far host=192.0.2.2 username=root password=root-secret");
  Must("db.edit sok=ok su=ann server=Far name=blog username=blog password=blog-secret");
  EXPECT_EQ(As("blog",
               "USE blog; CREATE TABLE t (a INT); CREATE FUNCTION f() RETURNS INT DETERMINISTIC RETURN 3;"
               "CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW SET NEW.a = 2 * NEW.a; INSERT INTO t VALUES (4);"
               "CREATE VIEW v AS SELECT a FROM t; CREATE VIEW w AS SELECT f() + a FROM v;"
               "CREATE TABLE computed (a INT, b INT AS (a + 1), c INT AS (a + 2) STORED, d INT);"
               "INSERT INTO computed (a, d) VALUES (1, 9); CREATE VIEW x AS SELECT b, c, d FROM computed"),
            "");
  const auto is_whole = [](const std::string& user, const std::string& db) {
    return As(user, "USE " + db +
                        "; SELECT a FROM v; SELECT * FROM w; INSERT INTO t VALUES (1); SELECT MIN(a) FROM t;"
                        "DELETE FROM t WHERE a = 2") == "8\n11\n2\n";
  };
  EXPECT_TRUE(is_whole("blog", "blog"));
  Must("db.users.edit sok=ok su=ann 'plid=blog->Far' username=reader password=reader-secret select=on");
  Must("db.dump server=Far name=blog backuptmpdir=/var/www/ann/data");
  EXPECT_EQ(As("blog", "DROP TABLE blog.t, blog.computed"), "");
  Must("db.restore su=ann type=db server=Far name=blog path=/var/www/ann/data/blog.sql");
  EXPECT_TRUE(is_whole("blog", "blog"));
  EXPECT_EQ(As("blog", "SELECT * FROM blog.x"), "2\t3\t9\n");
  Must("db.edit sok=ok su=ann name=news 'elid=blog->Far'");
  Must("db.users.edit sok=ok su=ann 'plid=news->Far' elid=blog username=writer password=writer-secret");
  EXPECT_EQ(As("reader", "SELECT * FROM news.w"), "11\n");
  Must("user.suspend elid=ann");
  EXPECT_FALSE(is_whole("writer", "news"));
  Must("user.resume elid=ann");
  Must("passdb sok=ok new_owner=bob 'elid=news->Far'");
  EXPECT_TRUE(is_whole("writer", "news"));
  EXPECT_THAT(As("writer", "GRANT SELECT ON news.* TO root@'%'"), testing::HasSubstr("denied"));
  const std::string saved = "db.users.edit backup2=on elid=writer 'plid=news->Far'";
  EXPECT_THAT(Must(saved), testing::HasSubstr("password: writer-secret"));
  As("writer", "ALTER USER USER() IDENTIFIED BY 'changed'");
  EXPECT_THAT(Must(saved), testing::HasSubstr("hash: on"));
  Must("db.delete 'elid=news->Far'");
  EXPECT_EQ(As("root", "SHOW DATABASES LIKE 'news'; SELECT User FROM mysql.user WHERE User IN ('blog', 'writer')"), "");

  // A backup has only the hash of an account that was there before the panel.
  As("root", "CREATE DATABASE old; CREATE USER old@'%' IDENTIFIED BY 'old-secret'; GRANT ALL ON old.* TO old@'%'");
  Must("passdb sok=ok new_owner=ann 'elid=old->Far'");
  const std::string hash = Must("db.users.edit backup2=on elid=old 'plid=old->Far' | sed -n 's/^password: //p'");
  Must("db.delete 'elid=old->Far'");
  Must("db.edit sok=ok su=ann server=Far name=old username=old hash=on password=" + hash);
  EXPECT_EQ(As("old", "SELECT 7"), "7\n");
}

}  // namespace
