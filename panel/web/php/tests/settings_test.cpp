/*
 * Changes PHP settings through the panel's functions, its forms in a browser and hand-made edits
 * of files, then compares what PHP reports on real sites with what the configuration files hold.
 * The sites are made once for the suite, in three PHP modes, and the tests share them and the
 * server-wide values; several tests therefore end a user's own value with phpconf.default before
 * they go on. A call with su= acts for that user, while one without it mostly concerns the whole
 * server.
 */
#include <kit/browser.h>

#include "php.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Settings : public web::tests::PhpTest {
 protected:
  // Runs once, before the first test; without the three modes no sites are added. The first
  // argument becomes the end of the site's name, so that "fpm" gives bob.fpm and eve.fpm.
  static void SetUpTestSuite() {
    if (!ServeThreeModes()) return;
    AddSites("fpm", "php_mode_fcgi_nginxfpm");
    AddSites("cgi", "php_mode_cgi");
    AddSites("mod", "php_mode_mod");
  }

  // Looks for the table cell in the output of phpinfo, where the first value after the name is the
  // one in force for the site. The brackets on both sides keep 77M from matching 177M.
  static testing::AssertionResult Shows(const std::string& site, const std::string& name, const std::string& value) {
    return Answers("http://" + site + "/info.php", ">" + name + "</td><td class=\"v\">" + value + "<");
  }
  // Picks one row out of the phpconf list. It is empty if the directive isn't listed, which tests
  // use to show that a name is hidden from a user.
  static std::string Directive(const std::string& name, const std::string& more = "") {
    return Row("phpconf " + more, "<name>" + name + "<");
  }
  // Joins the two files that hold a user's values, .php.ini and the PHP-FPM pool. Comparing this
  // text before and after a call shows whether the call has written anything.
  static std::string OwnValues(const std::string& user) {
    return Sh("cat /var/www/" + user + "/data/php-bin/.php.ini /etc/php/8.2/fpm/pool.d/" + user + ".conf");
  }
};

TEST_F(Settings, EachValueReachesJustThoseWhomItConcerns) {
  // Sizes are sent here as bare numbers and reach PHP in megabytes: 77 becomes 77M.
  Must("phpconf.settings sok=ok su=bob memory_limit=77 max_execution_time=31s post_max_size=99 upload_max_filesize=99");
  EXPECT_THAT(OwnValues("bob"), Not(HasSubstr("log_errors"))) << "boxes that weren't sent stay";
  // The value differs in each mode, so that what a site shows also tells where it came from.
  Must("phpconf.edit sok=ok elid=memory_limit apache_value=201M cgi_value=202M fpm_value=203M");
  Must("phpconf.set_param elid=memory_limit cgi_value=204M");                            // the other modes keep theirs
  Must("phpconf.settings sok=ok made_for=root memory_limit=201 max_execution_time=32");  // a page about something else
  // Bob's own 77M wins in CGI and PHP-FPM, but his site on the Apache module shows the server's
  // 201M. Eve has no value of her own: she gets 203M from the edit and 204M from the later
  // set_param. The 201 sent with made_for=root must not appear on her sites.
  for (const auto& [site, value] :
       {std::pair{"bob.fpm", "77M"}, {"bob.cgi", "77M"}, {"bob.mod", "201M"}, {"eve.fpm", "203M"}, {"eve.cgi", "204M"}})
    EXPECT_TRUE(Shows(site, "memory_limit", value)) << site;
  EXPECT_THAT(Directive("memory_limit", "su=bob"), HasSubstr("<cgi_value>77M</cgi_value><cgi_default>no<"));

  // With bob's own value gone, the server's 204M has to show on bob.cgi again, as is checked
  // below.
  Must("phpconf.default su=bob elid=memory_limit");
  Must("srvparam sok=ok region=Europe location=Berlin");
  EXPECT_TRUE(Shows("bob.fpm", "date.timezone", "Europe/Berlin"));
  EXPECT_EQ(Sh("php -r 'echo date_default_timezone_get();'"), "Europe/Berlin") << "his jobs reckon otherwise";
  EXPECT_TRUE(Shows("bob.cgi", "memory_limit", "204M"));
  EXPECT_THAT(Must("phpconf.settings"), HasSubstr("time_zone: Europe/Berlin"));
}

TEST_F(Settings, GoAlongToAnotherKindOfPhp) {
  const std::string rights = "limit_webdomains= limit_php_mode_cgi=on ", fpm_ini = "/etc/php/8.2/fpm/php.ini";
  AddUser("ann", rights);
  AddSites("own", "php_mode_cgi", {"ann"});
  // Ann has only CGI so far. What is saved now has to follow her when she moves to PHP-FPM.
  Must("phpconf.settings sok=ok su=ann memory_limit=78");
  Must("phpconf.edit sok=ok su=ann elid=max_input_time fpm_value=88");         // as it comes from another server
  Must("phpconf.edit sok=ok su=ann elid=session.gc_probability fpm_value=1");  // the panel's own, for everybody
  // PHP ends this word earlier than the panel does. An administrator may leave any name to customers.
  const std::string odd = testkit::Quote("'x\\'] = 1\ruser = bin\r;'");
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  Must("phpconf.resume elid=" + odd + " authinfo=low:low-secret1");
  Sh("printf '%s = 1\\n' " + odd + " >>/var/www/ann/data/php-bin/.php.ini");
  // Lines as a user may write them by hand: an escaped quote, a remark after a value, a section.
  // After the move 2000 must arrive without its remark, open_basedir must be empty, and 78M must
  // hold in spite of the 8M under [x].
  Sh("printf 'session.name = \"a\\\\\"\\nopen_basedir = /srv\\nmax_input_vars = 2000 ; more\\n[x]\\nmemory_limit = "
     "8M\\n' "
     ">>/var/www/ann/data/php-bin/.php.ini");
  // Set for CGI alone, yet the checks at the end expect 11 under PHP-FPM too, although its php.ini
  // is replaced by the stock one in the next step.
  Must("phpconf.edit sok=ok elid=precision cgi_value=11");
  Sh("cat /usr/lib/php/8.2/php.ini-production >" + fpm_ini);  // as after a purge
  Software("+phpfpm");

  // The rights are sent again along with the new mode, so ann may use both CGI and PHP-FPM from
  // here on.
  Must("user.edit sok=ok elid=ann limit_php_mode_fcgi_nginxfpm=on " + rights);
  EXPECT_THAT(Directive("memory_limit", "su=ann"), HasSubstr("<fpm_value>78M</fpm_value><fpm_default>no<"));
  const std::string shut = "/var/www/ann/data/www/ann.own/shut";
  // Apache obeys this .htaccess but nginx doesn't read such files, so the directory has to be
  // closed in another way once the site leaves Apache.
  Sh("mkdir " + shut + "; echo 'Deny from all' >" + shut + "/.htaccess; chown -R ann: " + shut);
  Put("ann.own", "../../.htpasswd", "ann:x", "ann");
  Put("ann.own", ".htaccess",
      "<Files info.php>\nAuthType Basic\nAuthUserFile \"/var/www/ann/data/.htpasswd\"\nRequire valid-user\n</Files>\n",
      "ann");
  // The pause puts a full second between the .htaccess files just written and the time that
  // replaces the date in the nginx include.
  Sh("sleep 1; sed -i \"s/2027-01-01/@$(date +%s)/\" /etc/nginx/vhosts-includes/htaccess.php");  // these are older
  // Nine thousand directories make going through the site last long enough for the crash below to
  // fall into the middle of it.
  As("ann", "mkdir " + shut + "/../all && cd " + shut + "/../all && seq 9000 | xargs mkdir");
  Edit("ann.own", "php_mode=php_mode_fcgi_nginxfpm");
  // Waits up to a minute for the log to say that work on ann's restrictions has begun, and only
  // then crashes the panel.
  Sh("timeout 60 sh -c \"until grep -q \\\"restrictions for user 'ann'\\\" var/panvera.log; do :; done\"; " +
     CrashPanel);  // before it's done
  // The interrupted work has to be completed after the crash. Mode 1700 leaves the directory to
  // its owner alone, with the sticky bit set.
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera whoami >/dev/null; stat -c %a " + shut, "1700")) << "no .htaccess counts";
  EXPECT_TRUE(Answers("http://ann.own/info.php", " 401 "));
  // The odd name above carries a carriage return followed by "user = bin", which must not become a
  // line of the pool. grep -c ends with an error when it counts 0, hence the "|| true".
  EXPECT_EQ(Sh("php-fpm8.2 -tt 2>&1 | grep -c 'user = bin' || true"), "0\n");
  EXPECT_TRUE(Answers("http://ann.own/who.php", "Run by ann in fpm-fcgi"));
  for (const auto& [name, value] : {std::pair{"memory_limit", "78M"},
                                    {"max_input_time", "88"},
                                    {"max_input_vars", "2000"},
                                    {"open_basedir", ""},
                                    {"precision", "11"}})
    EXPECT_TRUE(Has("ann.own", name, value)) << name;

  // The same move in the other direction: a value saved under PHP-FPM has to be there as the
  // user's own under CGI.
  AddUser("fay", "limit_webdomains= limit_php_mode_fcgi_nginxfpm=on");
  Must("phpconf.settings sok=ok su=fay memory_limit=76");
  Must("user.edit sok=ok elid=fay " + rights);
  EXPECT_THAT(Directive("memory_limit", "su=fay"), HasSubstr("<cgi_value>76M</cgi_value><cgi_default>no<"));
}

TEST_F(Settings, AnApplicationFromApacheKeepsItsAddressesOnPhpFpm) {
  const std::string on = "RewriteEngine On\n", all = "RewriteRule ^(.*)$ ";
  AddSite("yii.example", "php=on php_mode=php_mode_mod");
  AddSite("laravel.example", "php=on php_mode=php_mode_mod secure=on");
  // "/admin/" goes to backend/web/ and "/" to frontend/web/. The condition on /web/ keeps the
  // second rule from catching an address that has already been rewritten, since Apache goes
  // through these rules again after a rewrite.
  Put("yii.example", ".htaccess",
      on + "RewriteRule ^admin/?(.*)$ backend/web/$1 [L]\nRewriteCond %{REQUEST_URI} !/web/\n" + all +
          "frontend/web/$1\n");
  Put("laravel.example", ".htaccess", on + all + "public/$1 [L]\n");
  for (const std::string page : {"yii.example/frontend/web", "yii.example/backend/web", "laravel.example/public"}) {
    // The page names its own directory and the request method, so an answer shows both which front
    // page ran and whether a POST arrived as one.
    Put(page, "index.php", "<?php echo $_SERVER['REQUEST_METHOD'], ' from " + page + "';");
    Put(page, ".htaccess", on + "RewriteCond %{REQUEST_FILENAME} !-f\nRewriteRule ^ index.php [L]\n");
  }
  // A leftover page in the site's root must not be served for "/"; the rules have to come first,
  // as they do on Apache.
  Put("yii.example", "index.html", "Coming soon");  // for years
  Put("laravel.example", "public/a.css", "Style");
  // Lies outside public/, so its address must lead to the application and the script must not run,
  // in either mode.
  Put("laravel.example", "vendor/files/upload.php", "<?php echo 'Send me a script';");
  // The sites start on the Apache module, go to PHP-FPM and then come back, so the second round
  // also shows that the move left nothing behind that disturbs Apache.
  for (const char* mode : {"php_mode_fcgi_nginxfpm", "php_mode_mod"}) {
    for (const std::string site : {"yii.example", "laravel.example"}) Edit(site, std::string("php_mode=") + mode);
    EXPECT_TRUE(Answers("http://yii.example/", "GET from yii.example/frontend/web")) << mode;
    EXPECT_TRUE(Answers("http://yii.example/admin/", "GET from yii.example/backend/web")) << mode;
    EXPECT_TRUE(Answers("http://laravel.example/", "GET from laravel.example/public")) << mode;
    EXPECT_TRUE(Answers("https://laravel.example/public/a.css", "Style")) << mode;
    EXPECT_TRUE(Answers("https://laravel.example/public/pay", "POST from laravel.example/public", "-d sum=1")) << mode;
    EXPECT_THAT(Get("http://laravel.example/vendor/files/upload.php"), Not(HasSubstr("Send me"))) << mode;
  }
}

TEST_F(Settings, AnAdministratorWhoSeesOnlySomeCustomersChangesNothingForAll) {
  Must("admin.edit sok=ok name=cid passwd=cid-secret");
  // Stores a filter for cid that leaves only bob among the users.
  Must("userrights.filter plid=cid sok=ok fullname= active=any name=bob elid=user");
  // None of these calls names a customer, so each would change the whole server, eve included.
  // They have to be refused before anything else about them is judged, hence the one message for
  // all.
  for (const std::string attempt :
       {"phpconf.settings sok=ok memory_limit=66", "phpconf.edit sok=ok elid=memory_limit cgi_value=66M",
        "phpconf.set_param elid=memory_limit cgi_value=66M", "phpconf.delete elid=memory_limit",
        "phpconf.default elid=memory_limit", "phpconf.resume elid=open_basedir", "phpconf.suspend elid=memory_limit",
        "phpconf.setavail params=memory_limit", "phpextensions.suspend elid=ctype", "phpextensions.resume elid=ctype",
        "phpextensions.install elid=bcmath", "phpextensions.uninstall elid=ctype", "setapache elid=native"})
    EXPECT_THAT(Call(attempt + " su=cid").text, HasSubstr("may not use this page")) << attempt;
  // Looking stays allowed: the same pages open as long as nothing is sent.
  for (const std::string page : {"phpconf", "phpconf.settings", "phpextensions"}) Must(page + " su=cid");
  Must("phpconf.settings sok=ok memory_limit=88 authinfo=cid:cid-secret su=bob");  // for one whom he sees
  EXPECT_TRUE(Shows("bob.fpm", "memory_limit", "88M"));
  Must("phpconf.default su=bob elid=memory_limit");
}

TEST_F(Settings, AUserChangesOnlyWhatIsOpenToHim) {
  const std::string before = OwnValues("eve");
  // A directive that is closed to users is missing from eve's list and appears only with show=all,
  // marked as not available.
  EXPECT_EQ(Directive("open_basedir", "su=eve"), "");
  EXPECT_THAT(Directive("open_basedir", "su=eve show=all"), HasSubstr("<available>no<"));
  EXPECT_NE(Call("phpconf.edit elid=max_execution_time fpm_value=5m sok=ok su=eve").code, 0);
  // Closes a directive that was open, so the 999 below has to be refused for its name and not for
  // its value.
  Must("phpconf.suspend elid=max_execution_time");
  // Some of these touch names that are closed to eve or unknown; the rest send bad values to open
  // ones, such as a size of 0, the unit MB, a region without a city or a semicolon that would
  // start a remark in an ini file.
  for (const std::string attempt :
       {"edit elid=open_basedir fpm_value=/", "edit elid=max_input_vars 'fpm_value=1;2'",
        "edit elid=nothing cgi_value=1", "settings max_execution_time=999", "settings time_zone=../../etc/passwd",
        "settings time_zone=Europe", "settings memory_limit=1x", "settings memory_limit=0",
        "edit elid=memory_limit fpm_value=256MB", "edit elid=max_input_vars fpm_value=",
        "edit elid=max_input_vars fpm_value=10.000", "settings error_include_flags=E_MINE", "resume elid=open_basedir",
        "setavail params=open_basedir", "set_param elid=open_basedir fpm_value=/"})
    EXPECT_NE(Call("phpconf." + attempt + " sok=ok su=eve").code, 0) << attempt;
  // Refusing isn't enough: nothing may have been written on the way to the error either.
  EXPECT_EQ(OwnValues("eve"), before);
  EXPECT_THAT(Must("phpconf.settings su=eve"), HasSubstr("max_execution_time_locked: on"));

  // Takes several names at once, split by a comma and a space, which is why the argument is quoted
  // for the shell.
  Must("phpconf.resume 'elid=open_basedir, max_execution_time'");
  Must("phpconf.edit sok=ok su=eve elid=open_basedir cgi_value=/var/www/eve");
  EXPECT_THAT(Directive("open_basedir", "su=eve"), HasSubstr("<cgi_value>/var/www/eve<"));

  // Sam is made without any PHP rights, so the pages themselves have to be refused.
  AddUser("sam");
  for (const std::string page : {"phpversions", "phpconf", "phpconf.settings", "phpextensions"})
    EXPECT_NE(Call(page + " su=sam").code, 0) << page;
}

TEST_F(Settings, OnlyASuperAdministratorHasPhpStartSomethingAsRoot) {
  Must("admin.edit sok=ok name=rad passwd=rad-secret");
  // Ordinary directives go through for this administrator, which shows that the refusals below
  // depend on the directive and not on who asks.
  for (const std::string open :
       {"max_input_time fpm_value=61", "session.name fpm_value=RADSESSION", "precision fpm_value=-1"})
    Must("phpconf.edit sok=ok su=rad elid=" + open);
  // Covers php.ini and conf.d of all modes of 8.2, so a value that slips into any of them changes
  // the sums.
  const std::string inis = "md5sum /etc/php/8.2/*/php.ini /etc/php/8.2/*/conf.d/*", before = Sh(inis);
  // PHP-FPM's main process and Apache's parent start as root and read this configuration, so a
  // file or function named here could be used with root's rights. Both ways of setting a value are
  // tried, as a check in one wouldn't cover the other.
  for (const std::string name :
       {"opcache.preload", "opcache.preload_user", "error_log", "output_handler", "browscap",
        "opcache.blacklist_filename", "unserialize_callback_func", "cli.pager", "auto_prepend_file", "include_path"})
    for (const std::string function : {"edit sok=ok", "set_param"})
      EXPECT_THAT(Call("-o xml phpconf." + function + " su=rad fpm_value=root apache_value=root elid=" + name).text,
                  HasSubstr("desc_phpstartsasroot"))
          << function << ' ' << name;
  EXPECT_EQ(Sh(inis), before);
}

TEST_F(Settings, TheListIsFiltered) {
  const struct {
    const char *filter, *kept, *dropped;
  } cases[] = {{"name=memory", "memory_limit", "precision"},
               {"module=session", "session.name", "precision"},
               {"value=PHPSESS", "session.name", "precision"},
               {"hide_default=yes", "precision", "error_log"},
               {"state=yes", "precision", "memory_limit"}};
  // Each filter is tried with a name that must stay and one that must go, so neither an empty list
  // nor an unfiltered one passes.
  for (const auto& c : cases) {
    const std::string list = Must(std::string("-o xml phpconf filter=on ") + c.filter);
    // The dropped name is searched for with a bracket on both sides; serialize_precision therefore
    // doesn't count as precision.
    EXPECT_THAT(list,
                AllOf(HasSubstr(c.kept + std::string("</name>")), Not(HasSubstr(std::string(">") + c.dropped + "<"))))
        << c.filter;
  }
}

TEST_F(Settings, AFormThatIsSentAsItWasShownChangesNothing) {
  // 1G, -1 and 1 are spellings that a form could easily turn into others, such as 1024M. Saving
  // the untouched form must leave the files the same to the letter.
  Must("phpconf.edit sok=ok su=bob elid=post_max_size cgi_value=1G fpm_value=1G");
  Sh("truncate -s 140M /tmp/large");
  EXPECT_TRUE(Answers("http://bob.cgi/who.php", "Run by bob", "-T /tmp/large"));  // nginx and Apache let it through
  Must("phpconf.edit sok=ok su=bob elid=memory_limit cgi_value=-1 fpm_value=-1");
  Must("phpconf.edit sok=ok su=bob elid=display_errors cgi_value=1 fpm_value=1");
  const std::string before = OwnValues("bob");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=phpversions']");
  browser.Press("tbody a");
  browser.Press(".do-settings");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(OwnValues("bob"), before);

  // Only the upload size is typed, but post_max_size has to become 64M as well: a request can't
  // carry a file larger than the whole body may be.
  browser.Press(".do-settings");
  browser.Type("[name=upload_max_filesize]", "64");
  browser.Await("#field-same_sizes:not([hidden])");
  browser.Tick("#in-all_php_errors");
  browser.Eval("String(document.querySelector('#in-error_include_flags').value = 'E_ERROR')");
  browser.Press("form.sheet button.main");
  // The form with brackets is how the pool file writes a value, the one without them is how
  // .php.ini does, so both files are covered.
  EXPECT_THAT(OwnValues("bob"), AllOf(HasSubstr("[post_max_size] = 64M"), HasSubstr("error_reporting = E_ERROR\n")));
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(Settings, AnApplicationFromPhpFpmKeepsItsReadableAddressesOnApache) {
  const std::string site = "xn--e1afmkfd.example", page = "http://" + site + "/2026/a-post/";
  AddSite(site, "php=on php_mode=php_mode_fcgi_nginxfpm");
  Put(site, "index.php", "<?php echo 'Page by ', PHP_SAPI;");
  Put(site, "shop/index.php", "<?php echo 'Shop by ', PHP_SAPI;");
  // Turns the site's directory into a symbolic link, so the rules have to be written through the
  // link and not beside it.
  As("bob", "cd " + Root(site) + "/.. && mv " + site + " newest && ln -s newest " + site);
  EXPECT_TRUE(Answers(page, "Page by fpm-fcgi"));
  for (const auto& [mode, sapi] : {std::pair{"mod", "apache2handler"}, {"cgi", "cgi-fcgi"}}) {
    Edit(site, std::string("php_mode=php_mode_") + mode);
    EXPECT_TRUE(Answers(page, std::string("Page by ") + sapi));
    // An address below shop/ has to reach the front page there and not the one in the root.
    EXPECT_THAT(Get("http://" + site + "/shop/tea/green.html"), HasSubstr(std::string("Shop by ") + sapi));
  }
  // The files of who moves in from PHP-FPM have no such rules either, and a front page can be without PHP.
  As("bob", "cd " + Root(site) + " && rm .htaccess index.php");
  // The last mode of the loop was CGI, so that is what answers. With the root's index.php gone,
  // only the shop may still take readable addresses, and the root gives 404.
  Must("webdomain.diraccess.repair user=bob remotehomedir= unread=on fpm_sites=" + site);
  EXPECT_TRUE(Answers("http://" + site + "/shop/tea/green.html", "Shop by cgi-fcgi"));
  EXPECT_THAT(Get(page), HasSubstr(" 404 "));
  // The owner of a WordPress has written there what it doesn't need, and an editor a mark.
  const std::string own = "\xEF\xBB\xBFRedirect 301 /old /new\nErrorDocument 404 /404.html\n";
  Put(site, ".htaccess", own);
  Put(site, "index.php", "<?php echo 'Page by ', PHP_SAPI;");
  const std::string repair = "webdomain.diraccess.repair user=bob remotehomedir= unread=on fpm_sites=" + site;
  Must(repair);
  EXPECT_THAT(Get(page), HasSubstr(" 404 "));  // a site made by hand
  // This file marks the site as a WordPress; after it the same repair adds the rules that it
  // withheld a moment ago.
  Put(site, "wp-load.php", "");
  // The second run must find the rules of the first: below, Engine may stand in the file only
  // once, and the owner's redirect must still work.
  for (int time = 0; time < 2; ++time) Must(repair);
  EXPECT_TRUE(Answers(page, "Page by cgi-fcgi"));
  EXPECT_THAT(Get("http://" + site + "/old"), HasSubstr("/new"));
  EXPECT_EQ(Sh("grep -c Engine " + Root(site) + "/.htaccess"), "1\n");
}

TEST_F(Settings, UnderItkTheModuleAndCgiRunEachSiteAsItsOwnerAndKeepNeighboursOut) {
  // Eve was given an open_basedir in an earlier test; this returns her to the server's value.
  Must("phpconf.default su=eve elid=open_basedir");
  ExpectSitesApart("mod", "apache2handler");
  EXPECT_TRUE(MailsAsItself("eve.mod"));
  ExpectSitesApart("cgi", "cgi-fcgi");
  // An administrator has written a site of his own by hand, as guides of large applications have it.
  Sh("cd /etc/apache2 && a2enmod -q proxy_fcgi && echo '<?php echo PHP_SAPI;' >/var/www/html/own.php &&"
     " printf '<VirtualHost 127.0.0.1:8080>\nServerName own.example\nDocumentRoot /var/www/html\n<FilesMatch php$>\n"
     "SetHandler \"proxy:unix:/run/php/php8.2-fpm.sock|fcgi://own\"\n</FilesMatch>\n</VirtualHost>\n'"
     " >sites-enabled/own.conf && systemctl restart apache2 php8.2-fpm");
  // The handler in the hand-written site has to stay in force, so PHP-FPM answers there and not
  // the module or CGI that serve the panel's sites.
  EXPECT_TRUE(Soon("curl -s -H 'Host: own.example' http://127.0.0.1:8080/own.php", "fpm-fcgi"));
}

TEST_F(Settings, AFileWithThousandsOfLinesKeepsNobodyFromSavingASite) {
  // A line has 16 bytes with its end, so 1M makes 65536 lines that all set the same directive.
  Sh("yes memory_limit=1M | head -c 1M >/var/www/eve/data/php-bin/.php.ini");
  // The limit of 60 seconds ends a call that takes too long over the file; 79M then doesn't appear
  // on the site and the test fails.
  Sh("timeout 60 sbin/axoctl -m panvera phpconf.settings sok=ok su=eve memory_limit=79");
  EXPECT_TRUE(Shows("eve.cgi", "memory_limit", "79M"));
}

TEST_F(Settings, AnotherVersionComesFromAPackageSource) {
  // The line is added between two runs of the script, and both sites that change to the added
  // version have to show it, PHP-FPM as well as CGI.
  Sh("sbin/phpadd.sh 8.2 && echo 'user_agent = beside' >>/etc/php/8.2/cgi/php.ini && sbin/phpadd.sh 8.2");
  Sh("sbin/feature +tvo-php82 +tvo-php82-fpm");
  Must("setuserfpm su=bob elid=tvo-php82");
  Edit("bob.cgi", "php=on php_cgi_version=tvo-php82");
  for (const std::string site : {"bob.fpm", "bob.cgi"}) EXPECT_TRUE(Has(site, "user_agent", "beside")) << site;
  EXPECT_TRUE(Has("eve.fpm", "user_agent", ""));
  // Others build on it.
  for (const std::string work : {"suspend", "resume"}) Must("phpextensions." + work + " plid=tvo-php82 elid=dom");
  EXPECT_THAT(Sh("/opt/php82/bin/php-cgi -m 2>&1"), HasSubstr("\nxsl\n"));
}

}  // namespace
