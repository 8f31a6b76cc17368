// The button that opens phpMyAdmin, with each web server.
#include <kit/browser.h>

#include "dbkit.h"

namespace {

// The host is set up once for the suite and the tests build on each other in the order they stand:
// Apache gives way to nginx, then phpMyAdmin goes, and the last test no longer needs it. "shop"
// and its owner ann stay throughout.
class MyAdmin : public dbkit::On<dbkit::MariaDb> {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "mariadb-server mariadb-client"
                            " apache2 apache2-suexec-pristine logrotate phpmyadmin dbconfig-no-thanks php8.2-mysql"
                            " php8.2-cli curl libapache2-mod-php8.2 nginx php8.2-fpm",
               .offered = "dbconfig-mysql roundcube-core roundcube-mysql"}))
      return;
    InPanel("sbin/webgated 192.0.2.1 1500");
    // Written before phpMyAdmin is switched on, so the panel meets a file that is already there.
    // LoadFiles later asks for it.
    InPanel("cd /etc/phpmyadmin && echo '// typed' >config-db.php && chgrp www-data config-db.php");  // from before it
    Software("+mysql +httpd +myadmin");
    AddUser("ann", "limit_db=2 limit_db_users=2");
    AddUser("bob");
    AddDatabase("shop", "ann");
  }

  // Logs ann in by a one-time link, presses the button and follows it into phpMyAdmin. A failed
  // ASSERT leaves only this function, so the calling test goes on.
  static void PressTheButton() {
    const std::string panel = "https://192.0.2.1:1500/panvera";
    ASSERT_TRUE(Soon("curl -ks https://192.0.2.1/phpmyadmin/index.php", "pma_username"));
    Must("session.newkey username=ann key=0123456789abcdef");
    testkit::Browser browser(system());
    browser.Open(panel + "?func=auth&key=0123456789abcdef");
    EXPECT_TRUE(browser.Has("nav a[href='?func=phpmyadmin']"));
    browser.Open(panel + "?func=db");
    browser.Tick("tbody input[name=elid]");
    browser.Press(".toolbar .do-admin");
    browser.Await("#pma_navigation_tree li.database");
    EXPECT_THAT(browser.Text("#pma_navigation_tree"), testing::HasSubstr("shop"));
    EXPECT_THAT(InPanel("ls /var/lib/phpmyadmin/*/").text, testing::HasSubstr("sess_"));
    LoadFiles(browser);
    OpenATable(browser);
    // Its own secret, which she can load as well, opens nobody's cookies.
    InPanel("echo '<?php' >/var/lib/phpmyadmin/blowfish_secret.inc.php");
    // Loading the same address again must still show the tree, so the login survives the emptied
    // secret file.
    browser.Open(browser.Eval("location.href"));
    browser.Await("#pma_navigation_tree li.database");
  }

  /// "Local" files are the server's. She gets what she uploads, also if it is large.
  static void LoadFiles(testkit::Browser& browser) {
    // The table is replaced because this runs once per web server, and a row left from the first
    // run would spoil the exact comparison below.
    InPanel("mariadb shop -e 'CREATE OR REPLACE TABLE got (line TEXT)'; echo topsecret >/var/www/bob/data/config.php");
    // Needs an open phpMyAdmin page for its token. The given fields come last and so override the
    // defaults, and the request is synchronous, so Eval returns after the import has ended.
    const std::string load = R"js((fields) => {
      const form = new FormData(), ask = new XMLHttpRequest();
      const all = {token: CommonParams.get('token'), server: 1, db: 'shop', format: 'ldi', ...fields};
      for (const name in all) form.append(name, all[name]);
      ask.open('POST', 'index.php?route=/import', false);
      ask.send(form);
      return ask.responseText; })js";
    // The answers are not looked at: a load that worked would leave rows in "got", which the
    // SELECT below would print.
    for (const std::string file : {"/var/www/bob/data/config.php", "data:,fetched", "/etc/phpmyadmin/config-db.php"})
      browser.Eval("(" + load + ")({sql_query: \"LOAD DATA LOCAL INFILE '" + file + "' INTO TABLE got\"})");
    // About 3 MB, above PHP's default upload limit of 2 MB. With ';' as separator the first field
    // is "uploaded", and the x's are a surplus second one for a table of one column.
    const std::string said =
        browser.Eval("(" + load +
                     ")({import_type: 'table', table: 'got', charset_of_file: 'utf-8', ldi_local_option: 'on', "
                     "ldi_terminated: ';', ldi_new_line: 'auto', "
                     "import_file: new File(['uploaded;', 'x'.repeat(3e6), '\\n'], 'a.csv')})");
    EXPECT_EQ(InPanel("mariadb shop -Ne 'SELECT * FROM got'").text, "uploaded\n") << said.substr(0, 2000);
    // Nor does Bob see what she uploads, or write what it runs, by a program that has kept the servers' group.
    EXPECT_EQ(InPanel("runuser -u bob -g www-data -- find /var/lib/phpmyadmin/*/ -maxdepth 0 -executable").text, "");
  }

  /// Whoever has a database of that name can let all accounts read it.
  static void OpenATable(testkit::Browser& browser) {
    // phpMyAdmin runs a bookmark labelled like a table when that table is browsed. Here that would
    // be the DELETE, so the row from LoadFiles must still be there afterwards.
    InPanel(R"(mariadb -e "CREATE OR REPLACE DATABASE phpmyadmin; USE phpmyadmin;
      CREATE TABLE pma__bookmark (id INT, dbase TEXT, user TEXT, label TEXT, query TEXT);
      INSERT INTO pma__bookmark VALUES (1, 'shop', 'shop', 'got', 'DELETE FROM shop.got');
      GRANT SELECT ON phpmyadmin.* TO shop@localhost")");
    browser.Eval(R"js((() => {
      const ask = new XMLHttpRequest();
      ask.open('GET', 'index.php?route=/sql&server=1&db=shop&table=got', false);
      ask.send();
      return ask.status; })())js");
    EXPECT_EQ(InPanel("mariadb shop -Ne 'SELECT * FROM got'").text, "uploaded\n");
  }
};

TEST_F(MyAdmin, OpensLoggedInOnApache) {
  PressTheButton();
  // %3E is '>', so this asks for "shop->MySQL" without a session. The -i puts the status line into
  // the text.
  EXPECT_THAT(InPanel("curl -ksi 'https://192.0.2.1:1500/mancgi/dbadmin?elid=shop-%3EMySQL'").text,
              testing::HasSubstr(" 403 "));
}

// Mostly the sites come first, and Apache runs without PHP's module, or that without the extension.
TEST_F(MyAdmin, RunsAtOnceOnAnApacheThatWasThereBefore) {
  // Prints the extension's version, or nothing if PHP runs without mysqli, so "8.2" proves both
  // are loaded.
  InPanel("echo '<?php echo phpversion(\"mysqli\");' >/usr/share/phpmyadmin/has.php");
  InPanel("a2dismod -q php8.2; systemctl restart apache2");
  EXPECT_THAT(InPanel("curl -ksL 192.0.2.1/phpmyadmin/has.php").text, testing::HasSubstr("no site")) << "not its text";
  const struct {
    std::string off, on, package;
  } cases[] = {{"a2dismod -q php8.2", "a2enmod -q php8.2", "myadmin"},
               {"phpdismod -s apache2 mysqli", "phpenmod -s apache2 mysqli", "mysql"}};
  for (const auto& c : cases) {
    // Apache restarts while the part is off, and switching it on changes only the configuration.
    // The feature script must therefore get the running Apache to load it.
    InPanel(c.off + "; systemctl restart apache2; " + c.on +
            "; PACKAGES_ON='httpd myadmin mysql' etc/features/panvera-pkg-" + c.package + ".sh on; sleep 1");
    EXPECT_THAT(InPanel("curl -ks https://192.0.2.1/phpmyadmin/has.php").text, testing::StartsWith("8.2")) << c.package;
  }
}

TEST_F(MyAdmin, OpensLoggedInOnAnNginxThatCameLater) {
  Software("+nginx -httpd");
  PressTheButton();
  // When no site runs there any more, phpMyAdmin still does.
  InPanel("PACKAGES_ON='nginx myadmin mysql' etc/features/panvera-pkg-phpfpm.sh off");
  EXPECT_TRUE(Soon("curl -ks https://192.0.2.1/phpmyadmin/index.php", "pma_username"));
}

TEST_F(MyAdmin, IsRemovedAndLeavesThePanelItsTools) {
  Software("-myadmin");
  // curl was installed beside phpMyAdmin and must outlast it.
  EXPECT_TRUE(Soon("curl --version && ! test -e /usr/share/phpmyadmin/index.php"));
  EXPECT_TRUE(GetsIn("shop", "shop"));
}

TEST_F(MyAdmin, NoCustomerHasTheDatabaseOfTheServersWebmail) {
  // Takes the name first, so that the webmail package has to end up with another database.
  AddDatabase("roundcube", "ann");
  const auto installed = InPanel(
      "apt-get -qq update; DEBIAN_FRONTEND=noninteractive apt-get -qy install dbconfig-mysql roundcube-core 2>&1");
  EXPECT_EQ(AsRoot("SHOW TABLES IN panvera_roundcube LIKE 'session'"), "session\n") << installed.text;
  EXPECT_EQ(As("roundcube", "roundcube", "SHOW DATABASES").text, "information_schema\nroundcube\n");
  // Ann already has two databases, her limit, so the word "reserved" shows that the name was the
  // reason.
  EXPECT_TRUE(Refused("db.edit sok=ok su=ann server=MySQL name=mine username=panvera_roundcube password=secret-secret",
                      "reserved"));
}

}  // namespace
