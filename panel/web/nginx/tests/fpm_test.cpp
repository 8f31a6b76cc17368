/*
 * Drives sites on a running nginx with PHP-FPM and checks what a visitor from another address
 * receives. Each test adds sites for the user bob, puts files into them, changes settings through
 * the panel's functions or directly in the shell, and compares the answers. The server and bob are
 * shared by the whole suite, so the tests undo their changes to common files and delete their
 * sites at the end. The last test deletes bob himself, so a test placed after it would have to do
 * without him.
 */
#include <web/php/tests/php.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;

class PhpFpm : public web::tests::PhpTest {
 protected:
  // googletest calls this once before the first test of the suite, so the tests share one prepared
  // server.
  static void SetUpTestSuite() { ServeFpm(); }

  // Looks only for bob's file among the pools of PHP 8.2. A parked pool doesn't count, since its
  // file isn't there.
  static bool HasPool() { return InPanel("test -e /etc/php/8.2/fpm/pool.d/bob.conf").code == 0; }
};

// They wait on the disk.
TEST_F(PhpFpm, AStrangerHasOnlySoManyUnfinishedRequestsAtATime) {
  // The site must answer an ordinary request first; otherwise the count below could come from a
  // server that doesn't work at all.
  AddSite("sent.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  Put("sent.example", "index.php", "<?php echo 'Taken';");
  ASSERT_TRUE(Answers("http://sent.example/", "Taken"));
  // Each of the 320 senders announces 100000 bytes and sends a single one, so its request stays
  // unfinished. After three seconds select, with a timeout of 0, counts the connections that have
  // something to read, which means an answer or a hang-up. 20 of them do, so 300 are held open at
  // a time and the rest are turned away.
  EXPECT_EQ(Sh(R"(ip netns exec outside python3 -c "
import select, socket, time
senders = [socket.create_connection(('192.0.2.1', 80)) for _ in range(320)]
for sender in senders: sender.send(b'POST /index.php HTTP/1.1\r\nHost: sent.example\r\nContent-Length: 100000\r\n\r\nx')
time.sleep(3)
print(len(select.select(senders, [], [], 0)[0]))
")"),
            "20\n");
  Must("webdomain.delete elid=sent.example");
}

// Earlier versions looked at all folders from "/" on, and did so ten times for a picture.
TEST_F(PhpFpm, AnUpdateSparesExistingSitesMostLooksForFiles) {
  // The protected folder "/" adds password lines to the site's file, so the update has to deal
  // with those as well.
  AddSite("slow.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  Must("webdomain.diraccess.edit sok=ok mode=manual plid=slow.example path=/");
  const std::string file = "/etc/nginx/vhosts/bob/slow.example.conf";
  // An administrator's own lines, which begin like the panel's former ones, stay. The order of the others doesn't
  // count.
  Sh(R"(sed -i -e 's/^\tlocation "\/" {/\tif (-f $document_root$uri) {\n\t\tset $found yes;\n\t\tbreak;\n\t}\n&/' )"
     R"(-e '/^\t\t\ttry_files .* @php;/{N;s/\(.*\)\n\(.*known_visitor.*\)/\2\n\1/}' )" +
     file);
  // This text, with the administrator's block and the two swapped lines in it, is what each later
  // update must bring back to the letter. A difference in order alone would fail the comparison.
  const std::string fresh = Sh("cat " + file);
  EXPECT_THAT(fresh, HasSubstr("set $found yes;"));
  EXPECT_THAT(fresh, HasSubstr("if_not_owner \"from=/var/www/bob\";"));
  const std::string own = "/etc/nginx/vhosts-resources/slow.example/own.conf";
  // The administrator's own file uses the former way to name the front page. The update has to
  // change that too, though the panel doesn't write this file.
  Sh("echo 'location /part { try_files $uri $uri/ $front_page?$page_args$args; }' >" + own);
  // Runs once for a working site and once for a suspended one, whose configuration is set aside
  // while the update runs and must be right after it is resumed.
  for (const bool suspended : {false, true}) {
    // Turns the site's file back into its older shape. For example "@front_page" becomes
    // "$front_page?$page_args$args", and "$shown_script @missing_script" becomes "$uri =404";
    // lines that are new altogether are deleted, and the former block that looks for files is put
    // in.
    Sh(R"(sed -i -e 's/ "from=.*"//' -e '/front-page;/d' -e /visitor/d -e '/^\t\trecursive_error/,/^\t\t}/d' )"
       R"(-e 's/@front_page/$front_page?$page_args$args/' -e 's/$shown_file/$uri/' )"
       R"(-e 's/$shown_script @missing_script/$uri =404/' -e 's/-f $shtml_file/$own_file ~ "\\.shtml$"/' )"
       R"(-e 's/^\tif (-f $forbidden_file) {/\tset $front_page \/index.php;\n\tif (-f $front_root\/index.php) {\n)"
       R"(\t\tset $front_page \/index.php;\n\t}\n\tset $own_file "";\n\tif (-f $document_root$uri) {\n)"
       R"(\t\tset $own_file $uri;\n\t}\n\tif ($own_file ~* "\\.(cgi|pl)$") {/' )" +
       file);
    // Proves that the sed expressions still match something. If the template changed and they no
    // longer did, the comparison at the end of the loop would hold without any update.
    EXPECT_NE(Sh("cat " + file), fresh);
    // While a copy of the template lies in etc/templates it counts as the administrator's own, and
    // the update must leave the older lines alone. The copy is removed at once, so that the next
    // update does change them.
    Sh("cp etc/templates/default/nginx-vhosts.template etc/templates/ && sh etc/features/panvera-pkg-nginx.sh on; "
       "rm etc/templates/nginx-vhosts.template");
    EXPECT_THAT(Sh("cat " + file), HasSubstr("$uri/ $front_page")) << "an own template doesn't know the new lines";
    // Suspended only now, so that the text set aside is the older one.
    if (suspended) Must("webdomain.suspend elid=slow.example");
    Sh("sh etc/features/panvera-pkg-nginx.sh on");
    if (suspended) Must("webdomain.resume elid=slow.example");
    // Everything the sed expressions took out or altered has to be back, and the administrator's
    // block must still be there.
    EXPECT_EQ(Sh("cat " + file), fresh);
  }
  EXPECT_EQ(Sh("cat " + own), "location /part { try_files $uri $uri/ @front_page; }\n")
      << "copied from the site's file";
  // An own template, copied from such a version's, is gone.
  Sh(R"(sed -i -e '/front-page;/d' -e 's/@front_page/\/index.php/' -e 's/$shown_script @missing_script/$uri =404/' )" +
     file);
  Must("webdomain.diraccess.delete plid=slow.example elid=/");
  // An edit makes the panel write the site's file again, starting from the older lines.
  Edit("slow.example", "charset=utf-8");
  // A script that doesn't exist gets a plain 404 and isn't handed to the front page.
  EXPECT_THAT(Get("http://slow.example/none.php"), HasSubstr(" 404 "));
  Must("webdomain.delete elid=slow.example");
}

TEST_F(PhpFpm, ASiteThatComesByFtpRunsWithTheSettingsOfItsFormerServer) {
  // The paths under /home/acct in the files below are those of the former server and don't exist
  // here.
  AddSite("moved.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  // wall.php only sets a variable and index.php prints it. "Guarded" therefore appears only if PHP
  // really ran wall.php first, by the setting auto_prepend_file.
  Put("moved.example", "wall.php", "<?php $wall = 'Guarded';");
  Put("moved.example", "index.php", "<?php echo $wall, session_start() ? ' session ' : '', ini_get('memory_limit');");
  Put("moved.example", ".user.ini",
      "auto_prepend_file = '/home/acct/public_html/wall.php'\nopen_basedir=/home/acct:/tmp\n"
      "session.save_path = \"/srv/others/sessions\"\nmemory_limit = 99M\n");
  // A folder can have a .user.ini of its own, whose path must be translated in the same way:
  // /home/acct/public_html/blog/wall.php is the site's blog/wall.php.
  Put("moved.example", "blog/wall.php", "<?php $wall = 'Guarded';");
  Put("moved.example", "blog/index.php", "<?php echo $wall, ' blog';");
  Put("moved.example", "blog/.user.ini", "auto_prepend_file = '/home/acct/public_html/blog/wall.php'\n");
  // The former session folder does exist on this server, but below a parent with mode 700. The
  // upkeep must not treat it differently in a way that bob could notice.
  Sh("install -d -m 700 /srv/others && mkdir /srv/others/sessions");  // which he is not to learn
  Must("webdomain.upkeep");
  // Shows three things at once: the guard ran from its new place, a session could start although
  // the old folder is out of reach, and the harmless memory limit of 99M was kept.
  EXPECT_TRUE(Answers("http://moved.example/", "Guarded session 99M"));
  EXPECT_TRUE(Answers("http://moved.example/blog/", "Guarded blog"));
  // This bound already takes in bob's own folder, beside one that is gone, so the site works with
  // it.
  const std::string bound = "open_basedir = /opt/gone:/var/www/bob/data\n";
  Put("moved.example", ".user.ini", bound);
  Must("webdomain.upkeep");
  // A setting that does no harm stays as the owner wrote it, byte for byte.
  EXPECT_EQ(Sh("cat /var/www/bob/data/www/moved.example/.user.ini"), bound);
  // All other sites wait for this one.
  As("bob", "seq -f 'auto_prepend_file = /gone%g' 9000 >/var/www/bob/data/www/moved.example/blog/.user.ini");
  // The file above has 9000 lines, each naming another missing file. timeout ends the command
  // after five seconds, with a status other than 0, so one owner's odd file can't hold up the
  // upkeep for long.
  Sh("timeout 5 sbin/axoctl -m panvera webdomain.upkeep");
  Must("webdomain.delete elid=moved.example");
}

// As Apache would. These are the rules of well-known applications, and of sites made by hand.
TEST_F(PhpFpm, AnswersAddressesThatAreNoFilesAsTheSitesRulesSay) {
  AddSite("rules.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  // Each script prints its own name, the path behind it and the fields it got. So
  // "/about.php/7?a=1" gives: /about.php/7 hears {"a":"1"}. Without fields PHP prints [], and
  // json_encode writes a slash as "\/", which is why the expected texts contain that.
  for (const std::string script : {"index.php", "about.php", "public/index.php", "api/http.php", "webservice/run.php"})
    Put("rules.example", script,
        "<?php echo $_SERVER['SCRIPT_NAME'], $_SERVER['PATH_INFO'], ' hears ', json_encode($_GET + $_POST);");
  // An index.php that does nothing but send visitors away must not count as the front page of its
  // folder. The case for /tools/34-hammer.html expects the site's own index.php instead.
  Put("rules.example", "tools/index.php",
      "<?php\n/** Of a shop */\nheader('Pragma: ' . 'none');\nheader('Location: ../');\nexit;\n");
  Put("rules.example", "img/2/4/24.jpg", "Picture of a mug");
  Put("rules.example", "all.html", "One page for all");
  // A rule below leads to this page in a cache folder. The expected answer is the front page, not
  // this text.
  Put("rules.example", "filecache/old/index", "A page without an ending");
  Put("rules.example", "backup/all.zip", "Of all");
  Put("rules.example", "docs/team.yml", "For the team");
  Put("rules.example", "team.txt", "For the team");
  // Stands beside sitemap.xml to show that a rule for "*.xml" closes the one, while without such a
  // rule the other stays readable.
  Put("rules.example", "app/local.xml", "A shop's password");
  Put("rules.example", "sitemap.xml", "For search engines");
  Put("rules.example", "data/database.js", "Passwords");
  // The usual beginning of an application's rules: what follows applies only if the address is no
  // existing file.
  const std::string on = "RewriteEngine On\n", missing = on + "RewriteCond %{REQUEST_FILENAME} !-f\n";
  // Apache lets later sections override earlier ones, so the second one opens scripts and styles
  // again after the first has closed everything.
  const std::string some_run =
      "<FilesMatch \".*\">\nRequire all denied\n</FilesMatch>\n"
      "<FilesMatch \"\\.(php|css)$\">\nRequire all granted\n</FilesMatch>\n";
  // The answer is looked for in the whole response, headers included. So " 404 " stands for a
  // status, an address for the Location header, and a "\r" behind it proves that the address ends
  // there. For "/blue%20mug%26b/7?a=1" the rule matches the decoded "blue mug&b/7"; the "&" has to
  // be encoded again before it goes into url=, or PHP would see two fields, and QSA then adds a=1.
  const struct {
    std::string rules, address, answer;
  } cases[] = {
      {"", "/news/7?a=1", R"(/index.php hears {"a":"1"})"},
      {missing + "RewriteRule ^ index.php [L]\n", "/news/7?a=1", R"(/index.php hears {"a":"1"})"},
      // A shop's rules are for its former name.
      {on + "RewriteCond %{HTTP_HOST} ^old\\.example$\nRewriteRule ^api/ run.php [L]\n"
            "RewriteCond %{HTTP_HOST} ^old\\.example$\nRewriteRule ^ index.php [L]\n",
       "/news/7", "/index.php hears []"},
      {missing + "RewriteRule ^(.*)$ index.php?url=$1 [L,QSA]\n", "/blue%20mug%26b/7?a=1",
       R"(/index.php hears {"url":"blue mug&b\/7","a":"1"})"},
      {"\xEF\xBB\xBF" + missing + "RewriteRule ^(.*)$ index.php/$1 [L]\n", "/news/7", "/index.php/news/7 hears []"},
      {on + "RewriteRule ^news-(\\d+) about\\.php\\?id=$1 [L]\n", "/news-7", R"(/about.php hears {"id":"7"})"},
      {on + "RewriteCond %{REQUEST_FILENAME}.php -f\nRewriteRule ^([^.]+)$ $1.php [NC,L]\n", "/about",
       "/about.php hears"},
      {on + "RewriteCond %{REQUEST_FILENAME}.php -f\nRewriteRule ^([^.]+)$ $1.php [NC,L]\n", "/none", " 404 "},
      {"Options -Indexes +MultiViews\n", "/about/7?a=1", R"(/about.php/7 hears {"a":"1"})"},
      {missing + "RewriteCond %{REQUEST_URI} !\\.jpg$\nRewriteRule . index.php [L]\n", "/none.jpg", " 404 "},
      {"ErrorDocument 404 /\n" + on + "RewriteRule ^ocm/?$ index.php [L]\n", "/theme/dark.css", "/index.php hears []"},
      {missing + "RewriteRule . /all.html [L]\n", "/orders/7", "One page for all"},
      {"FallbackResource /all.html\n", "/orders/7", "One page for all"},
      {on + "RewriteRule . - [E=BASE:/]\nRewriteRule ^(\\d)(\\d)/.+\\.jpg$ %{ENV:BASE}img/$1/$2/$1$2.jpg [L]\n",
       "/24/mug.jpg", "Picture of a mug"},
      {on + "RewriteRule ^api(?:/(.*))?$ %{DOCUMENT_ROOT}/webservice/run.php?url=$1 [QSA,L]\n", "/api/orders/7",
       R"(/webservice/run.php hears {"url":"orders\/7"})"},
      {missing + "RewriteRule ^(api/).+ %{REQUEST_URI}/../../api/http.php/x [L]\n", "/api/x", "/api/http.php/x hears"},
      // Apache reads them again for what they name, and this one would lead back for ever.
      {on + "RewriteCond %{REQUEST_URI}::$0 ^(/.+)/(.*)::\\2$\nRewriteRule .* - [E=BASE:%1]\n"
            "RewriteCond %{ENV:REDIRECT_STATUS} =\"\"\nRewriteRule ^index\\.php(?:/(.*)|$) %{ENV:BASE}/$1 [R=301,L]\n"
            "RewriteCond %{REQUEST_FILENAME} !-f\nRewriteRule ^ %{ENV:BASE}/index.php [L]\n",
       "/news/7", "/index.php hears []"},
      {on + "RewriteCond %{QUERY_STRING} evil [NC,OR]\nRewriteCond %{HTTP_USER_AGENT} ^$\nRewriteRule ^ - [F]\n",
       "/x?EVIL=1", " 403 "},
      {on + "RewriteRule ^\\.well-known/caldav /remote.php/dav/ [R=301,L]\n", "/.well-known/caldav",
       "http://rules.example/remote.php/dav/"},
      {on + "RewriteCond %{REMOTE_ADDR} !=10.9.9.9\nRewriteRule ^ - [R=503,L]\n", "/news/7", " 503 "},
      {"<IfModule !mod_rewrite.c>\nRedirect 302 /old.php /wrong\n</IfModule>\nRedirect 301 /old.php "
       "https://new.example/a\n",
       "/old.php", "https://new.example/a"},
      // What the site's former program was asked for.
      {"Redirect 301 /index.php/team https://new.example/a\n", "/index.php/team", "https://new.example/a"},
      {"Redirect 301 /index.php/team https://new.example/a\n", "/index.php/news?a=1",
       R"(/index.php/news hears {"a":"1"})"},
      {on + "RewriteCond %{QUERY_STRING} ^id=7$\nRewriteRule ^index\\.php$ /team? [R=301,L]\n", "/index.php?id=7",
       "http://rules.example/team\r"},
      {on + "RewriteRule ^shop/(.*) /$1 [L]\n", "/shop/about.php/news", "/about.php/news hears"},
      // Its first page may be that of a folder or a language, and shown to its owner alone.
      {"RedirectMatch ^/$ /public/\n", "/", "http://rules.example/public/\r"},
      {"RedirectMatch ^/$ /public/\n", "/index.php", "/index.php hears []"},
      {"RedirectMatch 403 (;|\\\\|\\s)\n", "/blue%20mug", "/index.php hears []"},  // of a list against attacks
      {"Require ip 10.9.9.9\n", "/?a=1", " 403 "},
      {"DirectoryIndex all.html index.php\n", "/", "One page for all"},
      {on + "RewriteCond %{REQUEST_URI} !^/public/\nRewriteRule ^(.*)$ public/$1 [L]\n", "/?a=1",
       R"(/public/index.php hears {"a":"1"})"},
      {on + "RewriteRule ^$ index.php?url= [L]\n", "/", "/index.php hears []"},
      {on + "RewriteRule ^x$ ../../../../../etc/passwd [L]\n", "/x", " 404 "},
      // Many have come along from elsewhere, and these would lead for ever to and fro, or to pages that aren't there.
      {on + "RewriteCond %{HTTPS} off\nRewriteRule (.*) https://%{HTTP_HOST}/$1 [R=301]\n" + missing +
           "RewriteRule ^ index.php [L]\n",
       "/news/7?a=1", R"(/index.php hears {"a":"1"})"},
      {"Redirect 301 / https://rules.example/\n", "/backup/all.zip", "Of all"},
      {missing + "RewriteRule ^(.*)$ /where/it/was/made/index.php/$1 [L]\n", "/news/7", "/index.php/news/7 hears []"},
      {missing + "RewriteRule ^ /index.php [L]\n", "/public/news", "/public/index.php hears"},
      {missing + "RewriteRule ^ /index.php [L]\n", "/tools/34-hammer.html", "/index.php hears []"},
      {on + "RewriteRule ^old$ /cache/old.html.gz [L]\n", "/old", "/index.php hears []"},
      {on + "RewriteRule ^old$ /filecache/old/index [L]\n", "/old", "/index.php hears []"},
      // Folders that are there: a cloud's application, and one for pictures.
      {missing + "RewriteRule . index.php [L]\n", "/docs/", "/index.php hears []"},
      {missing + "RewriteCond %{REQUEST_FILENAME} !-d\nRewriteRule . index.php [L]\n", "/docs/", " 403 "},
      {"DirectoryIndex start.php team.yml\n", "/docs/", "For the team"},
      {"DirectoryIndex start.php /all.html\n", "/docs/", "One page for all"},
      // And which files it closes.
      {on + "RewriteRule ^(backup|logs)/ - [F]\n", "/backup/all.zip", " 403 "},
      {on + "RewriteRule ^(backup|logs)/ - [F]\n", "/docs/team.yml", "For the team"},
      {on + "RewriteRule !\\.css$ index.php\n", "/sitemap.xml", "For search engines"},
      {on + "RewriteRule database.js - [F]\n", "/data/database.js", " 403 "},
      {"<FilesMatch \"\\.(yml|twig)$\">\nRequire all denied\n</FilesMatch>\n", "/docs/team.yml", " 403 "},
      {"<FilesMatch \"\\.(yml|twig)$\">\nRequire all denied\n</FilesMatch>\n", "/backup/all.zip", "Of all"},
      {"<Files *.xml>\nRequire all denied\n</Files>\n", "/app/local.xml", " 403 "},
      {"Deny from all\n", "/team.txt", " 403 "},  // of an automatic subdomain, whose folder it closes
      {"Deny from all\n<Files *.zip>\nAllow from all\n</Files>\n", "/backup/all.zip", "Of all"},
      {"RedirectMatch 403 ^/docs/\n" + missing + "RewriteRule ^ index.php [L]\n", "/docs/team.yml", " 403 "},
      // And scripts, by their names alone.
      {"<Files about.php>\nRequire all denied\n</Files>\n", "/about.php/x", " 403 "},
      {"<Files about.php>\nDeny from all\n</Files>\n" + on + "RewriteRule ^us$ about.php [L]\n", "/us", " 403 "},
      // Guides for a safer site have only the owner's address let in.
      {"<Files about.php>\nAllow from 10.9.9.9\nDeny from all\n</Files>\n", "/about.php", " 403 "},
      {"<Files about.php>\nAllow from 127.0.0.1 192.0.2\nDeny from all\n</Files>\n", "/about.php",
       "/about.php hears []"},
      {"<Files about.php>\nOrder Allow,Deny\nAllow from 10.9.9.9\n</Files>\n", "/about.php", " 403 "},
      {"Order allow,deny\nAllow from 10.9.9.9\nAllow from 192.0.2.2\n", "/about.php", "/about.php hears []"},
      // And nothing but pictures shown from where uploads lie.
      {"<Files ~ \".*\\..*\">\nDeny from all\n</Files>\n<Files ~ \"\\.(jpe?g|png)$\">\nAllow from all\n</Files>\n",
       "/api/http.php", " 403 "},
      {"Deny from all\n<Files ~ \"\\.(jpe?g|png|yml)$\">\nAllow from all\n</Files>\n", "/docs/team.yml",
       "For the team"},
      // But for some folders scripts are named beside them, such as a shop's for its owner.
      {some_run, "/api/http.php", "/api/http.php hears []"},
      {some_run + "Order deny,allow\nDeny from all\nAllow from 10.9.9.9\n", "/api/http.php", " 403 "},
      {"Order allow,deny\nAllow from all\n<Files about.php>\nAllow from 10.9.9.9\n</Files>\n", "/about.php",
       "/about.php hears []"},
      {"Require ip 10.9.9.9 2001:db8::/32\n", "/api/http.php", " 403 "},
      {"Require ip 10.9.9.0/255.255.255.0 2001:db8::/32\n", "/backup/all.zip", " 403 "},
      {"Require ip 10.9.9.9\nRequire ip 192.0.0.0/255.255.252.0\nRequire all denied\n", "/api/http.php",
       "/api/http.php hears []"},
      {"Deny from 192.0.3.9 192.0.2.2\nOrder allow,deny\nAllow from all\n", "/api/http.php", " 403 "},
      {"Deny from 192.0.2.22 192.0.3\nDeny from 192.0.0.0/23\n", "/api/http.php", "/api/http.php hears []"},
      {"<Files http.php>\nDeny from 192.0.2.2\n</Files>\n", "/about.php", "/about.php hears []"},
      {"<FilesMatch \"\\.(php|py)$\">\nDeny from all\n</FilesMatch>\n", "/about.php/a%3Fb?a=1",
       R"(/about.php/a?b hears {"a":"1"})"},
      {on + "RewriteRule ^(api|vendor)/ - [F]\n", "/api/http.php", " 403 "},
      {"Redirect 301 /api/old.php /new\nRedirect 403 /api/\n", "/api/http.php", " 403 "},
      {on + "RewriteCond %{HTTP_HOST} !=old.example\nRewriteRule ^about - [F]\n", "/about.php", "/about.php hears []"},
      {on + "RewriteCond %{REQUEST_URI} /about\\.php$ [OR]\nRewriteCond %{REQUEST_URI} ^/staff/\n"
            "RewriteCond %{REMOTE_ADDR} !^10\\.9\\.9\\.9$\nRewriteRule ^(.*)$ - [R=403,L]\n",
       "/about.php", " 403 "},
      {on + "RewriteCond %{REQUEST_URI} /about\\.php$\nRewriteCond %{REMOTE_ADDR} !^192\\.\nRewriteRule ^ - [F]\n",
       "/about.php", "/about.php hears []"},
      {on + "RewriteCond %{REMOTE_ADDR} =192.0.2.2\nRewriteRule ^about - [L]\nRewriteRule ^about - [F]\n", "/about.php",
       "/about.php hears []"},
  };
  for (const auto& [rules, address, answer] : cases) {
    // Overwrites the rules of the case before. The loop reloads nothing, so changed rules have to
    // count from the next request on.
    Put("rules.example", ".htaccess", rules);
    EXPECT_THAT(Get("http://rules.example" + address), HasSubstr(answer)) << rules;
  }
  // The folder now has an index.php, but its own .htaccess names http.php as the first page, and
  // that must win there.
  Put("rules.example", "api/index.php", "A program in a folder");
  Put("rules.example", "api/.htaccess", "DirectoryIndex http.php\n");
  EXPECT_THAT(Get("http://rules.example/api/?a=1"), HasSubstr(R"(/api/http.php hears {"a":"1"})"));
  // A form sent to an address that is no file must reach the program with its fields, not just
  // with its address.
  Put("rules.example", ".htaccess", missing + "RewriteRule ^ index.php [L]\n");
  EXPECT_THAT(Get("http://rules.example/cart", "-d paid=yes"), HasSubstr(R"(/index.php hears {"paid":"yes"})"));
  // Guides close wp-admin so, whose admin-ajax.php visitors' forms need.
  Put("rules.example", "api/.htaccess",
      "<LIMIT GET>\norder deny,allow\ndeny from all\nallow from 10.9.9.9\n</LIMIT>\n");
  // The section restricts GET alone, so the same script is closed to a plain visit and open to a
  // form.
  EXPECT_THAT(Get("http://rules.example/api/http.php"), HasSubstr(" 403 "));
  EXPECT_THAT(Get("http://rules.example/api/http.php", "-d paid=yes"), HasSubstr(R"({"paid":"yes"})"));
  // Browsers ask so whether a page from elsewhere may use it, and programs change what is there.
  for (const char* method : {"OPTIONS", "PUT"})
    EXPECT_THAT(Get("http://rules.example/public/?a=1", std::string("-X ") + method),
                HasSubstr(R"(/public/index.php hears {"a":"1"})"));
  // The script supplies the page, but the status must stay 404, or search engines would take
  // missing pages for real ones.
  Put("rules.example", ".htaccess", "ErrorDocument 404 /about.php\n");
  EXPECT_THAT(Get("http://rules.example/none"), AllOf(HasSubstr(" 404 "), HasSubstr("/about.php hears")));
  // For one page many guides have a password asked, and the list came along from the former server.
  Put("rules.example", ".htaccess",
      "<Files about.php>\nAuthType Basic\nAuthUserFile /home/acct/lists/.staff\nRequire user ann\n</Files>\n");
  // The site's folder is /var/www/bob/data/www/rules.example, so this lands in
  // /var/www/bob/data/lists, which corresponds to /home/acct/lists on the former server. Both
  // users get the same password, hashed in Apache's own format apr1.
  Put("rules.example", "../../lists/.staff",
      Sh("for name in eve ann; do echo $name:$(openssl passwd -apr1 secret); done"));
  // No login, a right password of somebody whom the rule doesn't name, and a wrong password of the
  // one it names: each must fail. The path behind the script must not lead round the rule either.
  for (const char* login : {"", "-u eve:secret", "-u ann:wrong"})
    EXPECT_THAT(Get("http://rules.example/about.php/x", login), HasSubstr(" 401 ")) << login;
  // With the right login the script runs and still gets the form's fields.
  EXPECT_THAT(Get("http://rules.example/about.php", "-u ann:secret -d paid=yes"),
              HasSubstr(R"(/about.php hears {"paid":"yes"})"));
  Put("rules.example", "jobs.php", "<?php touch('started');");
  // bash sends the request and exits at once, which closes the connection before an answer can
  // come. The script has to run all the same, and the file it touches in its folder is the only
  // trace of that.
  Sh(R"(bash -c 'printf "GET /jobs.php HTTP/1.0\r\nHost: rules.example\r\n\r\n" >/dev/tcp/192.0.2.1/80')");
  EXPECT_TRUE(Soon("find /var/www -path '*/rules.example/*'", "started")) << "whoever asked had hung up";
  // For /paid/ the first rule captures "paid" and redirects to /paid. The second would answer
  // OPTIONS with an empty 200, but comes into play only for addresses without a slash at the end.
  Put("rules.example", ".htaccess",
      on + "RewriteRule ^(.+)/$ /$1 [R=301,L]\nRewriteCond %{REQUEST_METHOD} OPTIONS\nRewriteRule ^ - [R=200,L]\n");
  EXPECT_THAT(Get("http://rules.example/paid/"), HasSubstr("http://rules.example/paid\r"));
  // So phones find a calendar, and Windows a cloud's files.
  for (const char* method : {"PROPFIND", "OPTIONS"})
    EXPECT_THAT(Get("http://rules.example/paid/", std::string("-X ") + method),
                HasSubstr("http://rules.example/paid\r"));
  // With this header OPTIONS is a browser's question before a request from another site. Browsers
  // accept no redirect as the answer to it, so the program has to get it.
  EXPECT_THAT(Get("http://rules.example/paid/", "-X OPTIONS -H 'Access-Control-Request-Method: PUT'"),
              HasSubstr("/index.php hears []"));
  // After a 301 most clients repeat a POST as a GET and lose the fields, so a form isn't
  // redirected but handed to the program.
  EXPECT_THAT(Get("http://rules.example/paid/", "-d paid=yes"), HasSubstr(R"(/index.php hears {"paid":"yes"})"));
  // Counted from 0, bytes 3 to 5 of "Of all" are "all". The blank line before it shows that the
  // body holds nothing else in front.
  EXPECT_THAT(Get("http://rules.example/backup/all.zip", "-r 3-5"),
              AllOf(HasSubstr(" 206 "), HasSubstr("\r\n\r\nall")));
  // By the setting DefaultHomeDir homes lie elsewhere.
  const std::string file = "/etc/nginx/vhosts/bob/rules.example.conf";
  // Copies the home, changes one file in the copy so that the two can be told apart, and points
  // the site's configuration there. The configuration is saved in /root to be put back afterwards.
  Sh("cp -a /var/www/bob /srv; echo Elsewhere >/srv/bob/data/www/rules.example/team.txt; cp " + file +
     " /root; sed -i s,/var/www/bob,/srv/bob, " + file + "; systemctl reload nginx");
  EXPECT_TRUE(Answers("http://rules.example/team.txt", "Elsewhere"));
  // Here only the root is changed, to a folder outside of any home. A script there must still run,
  // and see itself as /tool.php.
  Sh("mkdir /srv/tools; cp /srv/bob/data/www/rules.example/about.php /srv/tools/tool.php; "
     "sed -i 's,^\troot .*,\troot /srv/tools;,' " +
     file + "; systemctl reload nginx");
  EXPECT_TRUE(Answers("http://rules.example/tool.php", "/tool.php hears"));
  Sh("mv /root/rules.example.conf " + file + "; rm -r /srv/bob; systemctl reload nginx");
  // The old text shows that nginx has taken the restored configuration before the next checks rely
  // on it.
  EXPECT_TRUE(Answers("http://rules.example/team.txt", "For the team"));
  As("bob", "chmod 700 " + Root("rules.example") + "/backup");
  // Mode 700 shuts out nginx, which doesn't run as bob. The answer must be 403 rather than the
  // front page, although scripts, which run as bob, could read the folder.
  EXPECT_THAT(Get("http://rules.example/backup/all.zip"), HasSubstr(" 403 "));
  // A whole Laravel lies here.
  Sh("rm " + Root("rules.example") + "/index.*");
  Put("rules.example", ".htaccess", on + "RewriteRule !^public/ public%{REQUEST_URI} [L]\n");
  EXPECT_THAT(Get("http://rules.example/"), HasSubstr("/public/index.php hears"));
  // An administrator may bound all scripts to some folders, in his own line of php.ini and on the panel's page.
  Put("rules.example", ".htaccess", "Redirect 301 /first /second\n");
  Sh("printf 'open_basedir = %s\n' /srv /var/www >>/etc/php/8.2/fpm/php.ini && systemctl reload php8.2-fpm");
  EXPECT_TRUE(Answers("http://rules.example/first", "http://rules.example/second"));
  // PHP-FPM notices the removal at its next reload, which the step below brings along.
  Sh("sed -i '/^open_basedir/d' /etc/php/8.2/fpm/php.ini");
  // He may bound his scripts to some folders, and have each begin with one that guards his forms.
  Put("rules.example", "guard.php",
      "<?php if ($_SERVER['REQUEST_METHOD'] === 'POST' && !$_POST) exit(http_response_code(403));");
  // The format takes two arguments at a time, so this writes one line for open_basedir and one for
  // auto_prepend_file into bob's pool.
  Sh("printf 'php_value[%s] = %s\n' open_basedir /var/www/bob auto_prepend_file " + Root("rules.example") +
     "/guard.php >>/etc/php/8.2/fpm/pool.d/bob.conf && systemctl reload php8.2-fpm");
  Put("rules.example", ".htaccess", "Redirect 301 /old /new\n");
  // A plain visit to a redirected address must not be disturbed by the bound or by the guard.
  EXPECT_TRUE(Answers("http://rules.example/old", "http://rules.example/new"));
  // The guard refuses a POST whose fields are missing. The answer comes only if the fields were
  // there before the guard ran, and not just for the script itself.
  EXPECT_THAT(Get("http://rules.example/about.php", "-d paid=yes"), HasSubstr("/about.php hears"));
  // An administrator shows lists of files.
  Sh("echo 'autoindex on;' >/etc/nginx/vhosts-resources/rules.example/own.conf && systemctl reload nginx");
  // There is no index file left in the root, so nginx can show a list. The front page must not
  // take its place.
  EXPECT_TRUE(Answers("http://rules.example/", "Index of /"));
  Must("webdomain.delete elid=rules.example");
}

TEST_F(PhpFpm, RunsASiteAsItsOwnerAndKeepsHisPoolWhileHeNeedsIt) {
  // Both sites belong to bob and so share one pool. That lets the end of the test tell whether the
  // pool stays as long as one of them needs it.
  const std::string fpm = "php=on php_mode=php_mode_fcgi_nginxfpm";
  AddSite("a.example", fpm + " secure=on foreground=on aliases=www.a.example");
  AddSite("b.example", fpm);
  // Prints the user PHP runs as, the visitor's address, the memory limit and whether HTTPS is on,
  // so one answer checks several settings. It also starts a session, whose file is looked for
  // later.
  Put("a.example", "index.php",
      "<?php session_start(); echo 'Run by ', posix_getpwuid(posix_geteuid())['name'], ' for ', "
      "$_SERVER['REMOTE_ADDR'], ' with ', ini_get('memory_limit'), ' ', $_SERVER['HTTPS'] ?? 'off';");
  // The rest of the test recognises the front page by "Run by bob", so there is no point in going
  // on without it.
  ASSERT_TRUE(Answers("https://a.example/", "Run by bob for 192.0.2.2 with 128M on"));
  // A missing script gets 404, unlike other missing addresses, which the front page answers
  // further down.
  EXPECT_THAT(Get("http://a.example/missing.php"), HasSubstr(" 404 "));
  // They come with each site that moves here from Apache.
  Put("a.example", "closed/.htpasswd", "ann:hash");
  EXPECT_THAT(Get("http://a.example/closed/.htpasswd"), HasSubstr(" 403 "));
  // Hidden files, spare copies, logs, dumps and settings are refused if they exist, also in
  // capitals. Names of the same kind that don't exist, such as /edit/my.sql, go to the front page
  // instead, as a check below shows.
  for (const char* secret : {".env", ".git/config", "wp-config.php.bak", "CONFIG.PHP", "app/db.php~", "logs/pay.log",
                             "dump.sql", "config/database.ini", "gs/data/users/admin.xml"}) {
    Put("a.example", secret, "DB_PASSWORD=secret");
    EXPECT_THAT(Get(std::string("http://a.example/") + secret), HasSubstr(" 403 ")) << secret;
  }
  EXPECT_THAT(Get("http://a.example/dump.sql"), HasSubstr("pack or rename it"));  // it may be a lesson
  // A dot at the beginning of a folder's name is not enough to close it: styles and scripts in it
  // belong to the page.
  Put("a.example", "themes/.default/style.css", "p { color: red; }");
  EXPECT_THAT(Get("http://a.example/themes/.default/style.css"), HasSubstr("color: red"));
  Put("a.example", "typo3temp/assets/all.css", "p { color: blue; }");
  // gzip replaces all.css by all.css.gzip. nginx must send that with the type of the original and
  // marked as compressed, or a browser would offer it as a download.
  As("bob", "gzip -S .gzip " + Root("a.example") + "/typo3temp/assets/all.css");
  EXPECT_THAT(Get("http://a.example/typo3temp/assets/all.css.gzip", "--compressed"),
              testing::AllOf(HasSubstr("Content-Type: text/css"), HasSubstr("color: blue")));
  // The text is written in two pieces, so "In the basket" appears only if the script has run,
  // never if its source is sent.
  Put("a.example", "themes/.default/ajax.php", "<?php echo 'In the ', 'basket';");
  EXPECT_THAT(Get("http://a.example/themes/.default/ajax.php"), HasSubstr("In the basket"));
  Put("a.example", ".well-known/security.txt", "Write to bob");
  EXPECT_THAT(Get("http://a.example/.well-known/security.txt"), HasSubstr("Write to bob"));
  // Strangers write comments, and nginx asks for no password when a page includes a file.
  Put("a.example", "closed/part.txt", "Secret");
  // The marker has to come out as the script printed it. If nginx carried it out, the visitor
  // would read the closed file.
  Put("a.example", "blog.php", "<?php echo '<!--#include virtual=\"/closed/part.txt\" -->';");
  EXPECT_THAT(Get("http://a.example/blog.php"), HasSubstr("<!--#include"));
  // The addresses of most applications are no files.
  Put("a.example", "app/index.php", "<?php echo 'App at ', $_SERVER['PATH_INFO'] ?? '';");
  EXPECT_THAT(Get("http://a.example/hello/world?p=1"), HasSubstr("Run by bob"));
  // PHP must get the path decoded: %20 as a blank, and %0A as a line break, which must not cut the
  // path short.
  EXPECT_THAT(Get("http://a.example/app/index.php/Main%20Page%0A2"), HasSubstr("App at /Main Page\n2"));
  // The script is the first part that exists, app/index.php, even though the address ends in
  // another ".php".
  EXPECT_THAT(Get("http://a.example/app/index.php/files/old.php"), HasSubstr("App at /files/old.php"));  // in a cloud
  // A missing address below a folder with its own index.php goes to that one, not to the front
  // page of the site.
  for (const char* page : {"/app/2026/a-post", "/app/feed/", "/app/a.product.html"})
    EXPECT_THAT(Get(std::string("http://a.example") + page), HasSubstr("App at")) << page;
  // Names that look like files go to the site's front page if nothing is there, even below /app.
  for (const char* file : {"/app/none.png", "/none.shtml", "/edit/old.php.bak", "/edit/my.sql"})
    EXPECT_THAT(Get(std::string("http://a.example") + file), HasSubstr("Run by bob")) << file;
  // Its first part names a script that doesn't exist, so the whole address counts as a missing
  // script, whatever follows.
  EXPECT_THAT(Get("http://a.example/none.php/index.html"), HasSubstr(" 404 "));
  EXPECT_THAT(Get("http://a.example/app/wp-sitemap.xsl"), HasSubstr("App at"));
  // A network of WordPress has its sites in folders, and WordPress writes its rules only for Apache.
  Put("a.example", "net/wp-load.php", "<?php");
  Put("a.example", "net/.htaccess",  // from before it was one
      "RewriteEngine On\nRewriteCond %{REQUEST_FILENAME} !-d\nRewriteRule . /net/index.php [L]\n");
  // The constant is false, so the network's sites are folders and not subdomains.
  // /net/shop/wp-admin/ must then run /net/wp-admin/index.php, although the .htaccess above would
  // send it to /net/index.php.
  Put("a.example", "net/wp-config.php", "<?php\ndefine( 'SUBDOMAIN_INSTALL', false );");
  Put("a.example", "net/wp-admin/index.php", "<?php echo 'Office of ', $_SERVER['REQUEST_URI'];");
  // The script must still see the address with "shop" in it, since that tells which of the sites
  // is meant.
  EXPECT_THAT(Get("http://a.example/net/shop/wp-admin/"), HasSubstr("Office of /net/shop/"));
  // What a Grav and a Roundcube keep to themselves, where the upload has left out their .htaccess.
  for (const char* file : {"system/defines.php", "user/accounts/ann.yaml", "user/pages/a.txt.png", "backup/all.zip"})
    Put("b.example", std::string("cms/") + file, "Of a Grav");
  // Accounts and backups are closed without any .htaccess, while the pages, which lie in the same
  // folder as the accounts, stay open.
  for (const char* file : {"user/accounts/ann.yaml", "backup/all.zip"})
    EXPECT_THAT(Get(std::string("http://b.example/cms/") + file), HasSubstr(" 403 ")) << file;
  EXPECT_THAT(Get("http://b.example/cms/user/pages/a.txt.png"), HasSubstr("Of a Grav"));
  for (const char* file : {"program/include/iniset.php", "logs/sendmail.log"})
    Put("b.example", std::string("mail/") + file, "Of a Roundcube");
  EXPECT_THAT(Get("http://b.example/mail/logs/sendmail.log"), HasSubstr(" 403 "));
  // GLPI shows its folder "public", and runs the scripts beside it.
  Put("a.example", "../front/central.php", "<?php");
  // The script lies beside the site's folder, not in it. For a site that isn't that program the
  // address counts as missing and gets the front page.
  EXPECT_THAT(Get("http://a.example/front/central.php"), HasSubstr("Run by bob"));
  // A whole Laravel, as many upload it.
  for (const char* file : {"artisan", "storage/app/backups/all.zip", "storage/app/public/a.pdf", "storage/app/a.jpg"})
    Put("b.example", std::string("shop/") + file, "Of a Laravel");
  // Of the folder storage/app only the backups are refused; the document and the picture are still
  // shown below.
  EXPECT_THAT(Get("http://b.example/shop/storage/app/backups/all.zip"), HasSubstr(" 403 "));
  const std::string runs_all = "shop/vendor/phpunit/phpunit/src/Util/PHP/eval-stdin.php";
  // Runs whatever is posted to it, so it would answer 42. Adding a path behind its name must not
  // open it.
  Put("b.example", runs_all, "<?php eval('?>' . file_get_contents('php://input'));");
  for (const char* end : {"", "/x"})
    EXPECT_THAT(Get("http://b.example/" + runs_all + end, "-d '<?php echo 6 * 7;'"), HasSubstr(" 403 "));
  for (const char* file : {"public/a.pdf", "a.jpg"})
    EXPECT_THAT(Get(std::string("http://b.example/shop/storage/app/") + file), HasSubstr("Of a Laravel"));
  // Shops can have nginx send what somebody has bought. These were there before the panel closed such folders itself.
  const std::string uploads = "wp-content/uploads/",
                    pictures = "<FilesMatch '\\.(png)$'>\nAllow from all\n</FilesMatch>\n";
  // Dates the library one hour ahead, so that no upkeep in the meantime takes the folders below
  // for newer than it.
  InPanel("touch -d '1 hour' lib/web.so");  // nor by itself a moment later
  Put("a.example", uploads + "woocommerce_uploads/.htaccess", "deny from all");
  Put("a.example", uploads + "edd/.htaccess", "deny from all\n" + pictures);
  // After the pause the library is newer than the two .htaccess files, as it is when it was
  // installed after them.
  InPanel("sleep 1; touch lib/web.so");
  Must("webdomain.upkeep");
  // Asked for directly the book is refused, but the header X-Accel-Redirect makes nginx fetch the
  // same address internally, and then it must be sent.
  for (const std::string shop : {"woocommerce_uploads/", "edd/"}) {
    for (const char* file : {"book.pdf", "book.webp"}) Put("a.example", uploads + shop + file, "Sold");
    Put("a.example", "buy.php", "<?php header('X-Accel-Redirect: /" + uploads + shop + "book.pdf');");
    EXPECT_THAT(Get("http://a.example/" + uploads + shop + "book.pdf"), HasSubstr(" 403 "));
    EXPECT_THAT(Get("http://a.example/buy.php"), HasSubstr("Sold"));
  }
  // The folder's own rules open pictures again, so this one needs no detour by a script.
  EXPECT_THAT(Get("http://a.example/" + uploads + "edd/book.webp"), HasSubstr("Sold"));
  // Or it leads them there.
  Put("a.example", uploads + "woocommerce_uploads/.htaccess", "Options -Indexes");
  // The folder's .htaccess no longer refuses anybody, so after the next upkeep the direct address
  // works.
  Must("webdomain.upkeep");
  EXPECT_THAT(Get("http://a.example/" + uploads + "woocommerce_uploads/book.pdf"), HasSubstr("Sold"));
  // PrestaShop's pictures lie elsewhere than their addresses say.
  Put("a.example", "img/p/2/4/24-home_default.jpg", "Picture of a mug");
  Put("a.example", "img/c/3-category.jpg", "Picture of all mugs");
  // The digits of the number are folders: 24 lies in img/p/2/4. The name behind it, "mug", is only
  // for the reader and is dropped.
  EXPECT_THAT(Get("http://a.example/24-home_default/mug.jpg"), HasSubstr("Picture of a mug"));
  EXPECT_THAT(Get("http://a.example/c/3-category/mugs.jpg"), HasSubstr("Picture of all mugs"));
  // PHP-FPM clears the environment of its processes by default, so PATH is there only if the pool
  // provides it. Programs started by a script need it.
  Put("a.example", "remote.php", "<?php echo getenv('PATH');");
  EXPECT_THAT(Get("http://a.example/remote.php/dav/"), HasSubstr("/usr/local/bin:"));
  // Payment services send customers back by a form.
  Put("a.example", "thanks.html", "Thank you");
  // nginx by itself refuses a POST to a plain file with 405. Here it must send the page, while
  // other methods such as DELETE are still refused.
  EXPECT_THAT(Get("http://a.example/thanks.html", "-d paid=yes"), AllOf(HasSubstr(" 200 "), HasSubstr("Thank you")));
  EXPECT_THAT(Get("http://a.example/thanks.html", "-X DELETE"), HasSubstr(" 405 "));
  // A site may lead from one of its names to another, and strangers may ask it for any.
  Put("a.example", "name.php", "<?php echo '[', $_SERVER['SERVER_NAME'], ']';");
  // A name that belongs to the site is passed on as it was asked for; an unknown one is replaced
  // by the site's main name, so a script never builds links with a stranger's.
  EXPECT_THAT(Get("https://www.a.example/name.php"), HasSubstr("[www.a.example]"));
  EXPECT_THAT(Get("http://stranger.example/name.php"), HasSubstr("[a.example]"));
  EXPECT_THAT(Get("http://a.example/name.php", "-H 'Host: a.example:@stranger.example'"), HasSubstr(" 400 "));
  // The mark W/ for a weak comparison has to be dropped, as a program that compares the text with
  // its own "7" would find them different.
  Put("a.example", "mark.php", "<?php echo $_SERVER['HTTP_IF_MATCH'];");
  EXPECT_THAT(Get("http://a.example/mark.php", "-H 'If-Match: W/\"7\"'"), HasSubstr("\n\"7\""));
  // Cloudflare's "Flexible" asks by HTTP for who has come to it by HTTPS. Only a proxy that is named is believed.
  Put("a.example", "way.php", "<?php echo '[', @$_SERVER['HTTPS'], $_SERVER['SERVER_PORT'], ']';");
  const std::string proxied = "-H 'X-Forwarded-Proto: https' -H 'X-Real-IP: 10.9.9.9' -H 'CF-Connecting-IP: 10.9.9.9'";
  // No proxy is named yet, so the headers don't count: HTTPS is empty and the port is 80.
  EXPECT_THAT(Get("http://a.example/way.php", proxied), HasSubstr("[80]"));
  // Names every address as a proxy. Now the same headers are believed, and PHP sees HTTPS "on" and
  // port 443.
  Sh("echo 'set_real_ip_from 0.0.0.0/0;' >/etc/nginx/conf.d/proxy.conf && nginx -s reload");
  EXPECT_TRUE(Answers("http://a.example/way.php", "[on443]", proxied));
  // Many let in only Cloudflare, not its visitors.
  Put("a.example", "members/.htaccess", "Order deny,allow\nDeny from all\nAllow from 192.0.2.0/24\n");
  Put("a.example", "members/way.php", "<?php echo '[', $_SERVER['REMOTE_ADDR'], ']';");
  EXPECT_THAT(Get("http://a.example/members/way.php", proxied), HasSubstr("[10.9.9.9]"));
  // The file holds for the whole server, so it has to go before the checks that follow.
  Sh("rm /etc/nginx/conf.d/proxy.conf && nginx -s reload");
  // Some programs let in whomever the server names.
  Must("webdomain.diraccess.add sok=ok su=bob name=ann passwd=ann-secret plid=a.example path=/known");
  // The same login is sent to both folders. Only /known has a password set, so only there may PHP
  // name ann; elsewhere nobody has checked who she is.
  for (const std::string folder : {"", "/known"}) {
    Put("a.example", folder + "/who.php", "<?php echo '[', $_SERVER['REMOTE_USER'], ']';");
    EXPECT_TRUE(
        Answers("https://a.example" + folder + "/who.php/x", folder.empty() ? "[]" : "[ann]", "-u ann:ann-secret"));
  }
  Put("a.example", "old.phtml", "<?php echo 'A page of ', 'old';");
  EXPECT_THAT(Get("http://a.example/old.phtml"), HasSubstr("A page of old"));
  // The session of the front page lies in bob's own folder, not in one shared with other users.
  EXPECT_THAT(Sh("ls /var/www/bob/data/bin-tmp"), HasSubstr("sess_"));
  // The cookie makes a header of more than 9000 bytes. nginx's default buffer for it holds 4 or 8
  // KB, and a larger header would end in a 502.
  Put("a.example", "cookies.php", "<?php setcookie('a', str_repeat('x', 9000)); echo 'Logged in';");
  EXPECT_THAT(Get("http://a.example/cookies.php"), HasSubstr("Logged in"));
  // To connect to a socket one needs the right to write to it, so another user can't have scripts
  // run as bob.
  EXPECT_NE(InPanel("runuser -u eve -- test -w /var/www/php-fpm/bob.sock").code, 0);

  // PHP reads no larger request than it was told, and would hold one of the few processes for a minute.
  Must("phpconf.settings sok=ok su=bob plid=native post_max_size=1 upload_max_filesize=1");
  // The program file is larger than 1 MB, so nginx has to refuse it itself. The settings count in
  // megabytes.
  EXPECT_TRUE(Answers("http://a.example/", " 413 ", "--data-binary @/usr/bin/perl"));
  // An administrator's own line takes the place of that.
  Must(
      "webdomain.plain sok=ok elid=b.example "
      "nginx_data=\"$(sed '1a client_max_body_size 200m;' /etc/nginx/vhosts/bob/b.example.conf)\"");
  // Even an absurdly large number must leave a configuration that nginx can read, which the test
  // after it tries out.
  Must("phpconf.settings sok=ok su=bob plid=native post_max_size=9999999999 upload_max_filesize=1");
  Sh("nginx -t 2>&1");
  // Takes bob's value away again, so that the server's decides in the steps below.
  Must("phpconf.default su=bob plid=native elid=post_max_size");
  // Who has no value of his own has the server's.
  Must("phpconf.settings sok=ok plid=native post_max_size=150 upload_max_filesize=150");
  // truncate makes the file without writing its data, so its size costs nearly no disk. Its 140 MB
  // fit under the limit of 150 and exceed the one of 20.
  Sh("truncate -s 140M /tmp/large");
  EXPECT_TRUE(Answers("http://a.example/", "Run by bob", "-T /tmp/large"));
  Must("phpconf.settings sok=ok plid=native post_max_size=20 upload_max_filesize=20");
  EXPECT_TRUE(Answers("http://a.example/", " 413 ", "-T /tmp/large"));
  // A lowered limit still lets smaller requests through: this file is above 1 MB but below 20.
  EXPECT_TRUE(Answers("http://a.example/", "Run by bob", "--data-binary @/usr/bin/perl"));

  // Nobody has added lines to this site, so nothing of the panel's own text, such as its server
  // block, may show up here.
  EXPECT_THAT(Must("webdomain.plain own_lines=on elid=a.example"), testing::Not(HasSubstr("server")));
  // A line that an administrator adds by hand; it serves to show below that the pool which comes
  // back is the old one.
  Sh("echo 'php_value[memory_limit] = 77M' >>/etc/php/8.2/fpm/pool.d/bob.conf");
  Must("webdomain.suspend elid=a.example");
  // b.example still runs with this pool, so suspending one site must not take it away.
  EXPECT_TRUE(HasPool());
  Must("webdomain.delete elid=b.example");
  // Now bob has only a suspended site left, and the pool is parked.
  EXPECT_FALSE(HasPool());
  Must("webdomain.resume elid=a.example");
  // 77M proves that the parked file was brought back rather than a new one written. "off" appears
  // because this visit comes by HTTP.
  EXPECT_TRUE(Answers("http://a.example/", "with 77M off"));

  // Deletes him while a.example still exists, so neither the running pool nor the site may be left
  // to hold the other back.
  Must("user.delete elid=bob");
  EXPECT_FALSE(HasPool());
}

}  // namespace
