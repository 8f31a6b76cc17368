/*
 * Tests as whom Apache runs the programs of a site and what these can reach. CGI scripts, includes
 * and PHP have to run as the site's owner, without a view of neighbours' files, memory or keys,
 * and a script that may not run has to be refused instead of sent as text. The later tests concern
 * the service itself: its default site, its locks, and its start and restart under trouble. The
 * helper Answers usually comes first, to see the site work before a test looks at what must not.
 */
#include <algorithm>

#include "apache.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class ApacheItk : public web::tests::ApacheTest {
 protected:
  static void SetUpTestSuite() {
    if (Serve(web::tests::Apache, "libapache2-mod-php8.2 php8.2-apcu")) Allow("limit_cgi=on limit_php_mode_mod=on");
  }
};

TEST_F(ApacheItk, CgiRunsAsTheOwner) {
  AddSite("cgi.example", "cgi=on 'cgi_ext=.cgi .pl .py' secure=on");
  for (const char* file : {"cgi-bin/who", "who.cgi", "who.pl", "who.py"}) PutScript("cgi.example", file);
  Put("cgi.example", "page.shtml", "<!--#include virtual=\"/who.cgi\" -->");
  ASSERT_TRUE(Answers("https://cgi.example/cgi-bin/who", "Run by bob for 192.0.2.2, HTTPS on"));
  // The second page includes the script, which has to run as bob there, too.
  for (const char* url : {"http://cgi.example/who.cgi", "http://cgi.example/page.shtml"})
    EXPECT_THAT(Get(url), HasSubstr("Run by bob for 192.0.2.2, HTTPS off")) << url;
  EXPECT_THAT(Get("http://cgi.example/"), HasSubstr("<h1>cgi.example"));
  EXPECT_THAT(Sh("cat /var/www/httpd-logs/cgi.example.error.log"), Not(HasSubstr(":error]")));
  // Its text may hold passwords.
  Edit("cgi.example", "cgi=off 'aliases=*.cgi.example' autosubdomain=autosubdomain_subdir");
  // With CGI off each way to a script has to end in 403: by its ending, by the folder as a
  // subdomain, and by the link within the site.
  for (const std::string url : {"cgi.example/who.cgi", "cgi.example/who.pl", "cgi.example/who.py",
                                "cgi-bin.cgi.example/who", "cgi.example/cgi/cgi-bin/who"})  // the link is the panel's
    EXPECT_THAT(Get("http://" + url), HasSubstr(" 403 ")) << url;
  // The endings aren't sent again, so who.py runs only if the panel kept them while CGI was off.
  Edit("cgi.example", "cgi=on");
  EXPECT_TRUE(Answers("http://cgi.example/who.py", "Run by bob"));
}

TEST_F(ApacheItk, AScriptMayAskForPasswordsAndItsHtaccessAllowWhatTheSiteHas) {
  AddSite("login.example", "cgi=on");
  PutScript("login.example", "app/login.cgi");
  As("bob", "echo 'echo \"Came with $HTTP_AUTHORIZATION\"' >>" + Root("login.example") + "/app/login.cgi");
  Put("login.example", "app/.htaccess", "Options All -Indexes\n");
  // "YW5uOmE=" is "ann:a" in Base64. Apache by default withholds this header from CGI scripts, so
  // it arrives only if the site's settings pass it on.
  EXPECT_TRUE(Answers("http://login.example/app/login.cgi", "Came with Basic YW5uOmE=", "-u ann:a"));
}

TEST_F(ApacheItk, IncludesRunProgramsOnlyWithCgi) {
  AddSite("ssi.example", "cgi=on");
  Put("ssi.example", "part.txt", "Included");
  Put("ssi.example", "page.shtml", R"(<!--#include virtual="/part.txt" --> [<!--#exec cmd="id -un" -->])");
  ASSERT_TRUE(Answers("http://ssi.example/page.shtml", "Included [bob"));
  // Applications take such files from strangers, as pictures.
  Put("ssi.example", "photo.shtml.jpg", "<!--#exec cmd=\"id -un\" -->");
  PutScript("ssi.example", "photo.cgi.jpg");
  Put("ssi.example", "photo.var.jpg", "URI: x\nContent-Type: text/html\nBody:--\n<script>\n--\n");
  // Apache's AddHandler looks at each ending of a name, so photo.cgi.jpg could count as a script.
  // All three have to arrive as plain text, neither run nor interpreted.
  for (const auto& [photo, text] : {std::pair{"shtml", "<!--#exec"}, {"cgi", "$(id -un)"}, {"var", "Body:--"}})
    EXPECT_THAT(Get("http://ssi.example/photo." + std::string(photo) + ".jpg"), HasSubstr(text));
  Edit("ssi.example", "cgi=off");
  // The file is still included, but the command isn't run. One bracket is the page's, the other
  // begins Apache's error message.
  EXPECT_TRUE(Answers("http://ssi.example/page.shtml", "Included [[an error occurred"));
  EXPECT_THAT(Must("webdomain.edit elid=ssi.example"), HasSubstr("\nssi: on"));
}

// Mail programs become root for a moment.
TEST_F(ApacheItk, AScriptStartsProgramsThatRunAsSomebodyElse) {
  AddSite("mail.example", "cgi=on");
  // Mode 4755 lets the copy of id run with its owner's rights, so it prints root. If Apache's
  // processes had given up gaining rights that way, it would print bob, and mail programs would
  // fail likewise.
  Sh("install -m 4755 /usr/bin/id /usr/local/bin/who-am-i");
  PutScript("mail.example", "send.cgi");
  As("bob", "echo 'who-am-i -un' >>" + Root("mail.example") + "/send.cgi");
  EXPECT_TRUE(Answers("http://mail.example/send.cgi", "\nroot"));
}

TEST_F(ApacheItk, PhpRunsAsTheOwnerAndReadsNoNeighboursScript) {
  Sh("echo 'GlobalLog /run/all-access.log common' >/etc/apache2/conf-enabled/all.conf");
  AddSite("php.example", "php=on php_mode=php_mode_mod secure=on");
  // With basedir=off PHP itself doesn't confine eve's script, so only the rights of files and
  // processes keep it from bob's.
  AddSite("spy.example", "php=on php_mode=php_mode_mod basedir=off secure=on", "eve");
  const std::string config = Root("php.example") + "/config.php";
  Put("php.example", "config.php", "<?php $password = 'bob-database';");
  As("bob", "touch -d yesterday " + config);  // a fresh file isn't cached
  Put("php.example", "index.php",
      "<?php require 'config.php'; session_start(); echo 'Run by ', trim(shell_exec('id -un 2>&1')), "
      "@file_get_contents('/etc/passwd') ? ' anywhere' : ' at home', ini_get('opcache.enable') ? ', cache on' : '', "
      "is_writable(sys_get_temp_dir()) ? ', temporary files' : '', apcu_store('key', 1) ? ', a store' : '';");
  Put("spy.example", "index.php",
      "<?php @include '" + config + "'; echo 'Found [', $password ?? '', apcu_fetch('key'), ']';", "eve");
  // "At home" means that /etc/passwd can't be read. "Cache on" and "a store" matter for what
  // follows: without them, finding nothing in eve's site would prove nothing.
  ASSERT_TRUE(Answers("http://php.example/", "Run by bob at home, cache on, temporary files, a store"));
  // Empty brackets mean that neither the password from bob's file nor the key from his store was
  // found.
  EXPECT_TRUE(Answers("http://spy.example/", "Found []"));
  EXPECT_EQ(ShareInMemory("bob-database"), "");
  Put("php.example", "nap.php", "<?php sleep(5);");
  // The script sleeps for five seconds, which leaves time to list the open files and the shared
  // writable memory of bob's process after two. The last command turns grep's failure when it
  // finds nothing into success.
  const std::string files = Sh(Curl("http://php.example/nap.php") +
                               " >/dev/null & sleep 2; ls -l /proc/$(pgrep -u bob apache2)/fd; "
                               "grep rw-s /proc/$(pgrep -u bob apache2 | head -n 1)/maps || :");
  EXPECT_THAT(files, testing::AllOf(HasSubstr("php.example.access.log"), Not(HasSubstr("spy.example"))));
  // By these a library that he loads could end all of Apache's processes, or lead those that are root.
  EXPECT_THAT(files,
              Not(testing::AnyOf(HasSubstr("pipe:"), HasSubstr("eventpoll"), HasSubstr("rw-s"), HasSubstr("/log/"))));
  // In /proc the mode of such a link tells how the file was opened: here for neither reading nor
  // writing.
  EXPECT_THAT(files, testing::ContainsRegex("l--------- .*/apache2/visitors"));  // he could lock everybody out
  EXPECT_THAT(Sh("ls /var/www/bob/data/tmp/"), HasSubstr("sess_"));

  // Nor does he find the keys of a neighbour's certificate and the server's own, as numbers or as Apache has read them,
  // nor that of a visitor who comes again.
  const std::string keys =
      Sh("visit() { openssl s_client -tls1_2 -connect 192.0.2.1:443 -servername spy.example $* </dev/null 2>&1; }; "
         "{ visit -sess_out /run/visit >/dev/null; visit -sess_in /run/visit | grep -q ^Reused && "
         "openssl sess_id -in /run/visit -noout -text | sed -n 's/.*Master-Key: //p' | sed 's/../\\\\x&/g'; "
         "for key in /var/www/httpd-cert/eve/spy.example.key etc/panel-host.pem; do for order in tac cat; do "
         "openssl rsa -in $key -noout -text | sed -n '/^prime1/,/^prime2/p' | grep '^ ' | tr -d ' :\\n' | tail -c 32 | "
         "sed 's/../\\\\x&\\n/g' | $order | tr -d '\\n'; echo; done; done; } | paste -sd '|'");
  // One master key, and two private keys in two byte orders each, make five texts and so four
  // separators. Fewer would mean that a command gave nothing, and the search below would pass for
  // want of keys.
  EXPECT_EQ(std::ranges::count(keys, '|'), 4) << keys;
  // A process of bob's has to be there during the search, so one sleeps behind HTTPS and pgrep
  // confirms it.
  Sh("(" + Curl("https://php.example/nap.php") + " >/dev/null 2>&1 &); sleep 1; pgrep -u bob apache2");
  // Searches private writable memory this time. That root's processes hold a key shows that the
  // search can find one; bob's must hold none.
  EXPECT_THAT(ShareInMemory(keys.substr(0, keys.find('\n')), "rw-p"),
              testing::AllOf(HasSubstr("root"), Not(HasSubstr("bob"))));

  ExpectHaltedScriptsEnd("php.example", "bob");

  // No quota would bound what his programs write into the server's log.
  Put("php.example", "spill.php",
      "<?php echo 'Spilt', shell_exec('echo spilt-by-bob >&2'), shell_exec('bash -c \"cat <(echo , by a pipe)\"');");
  // The second part comes through bash's process substitution, which has to work though error
  // output is kept out of the server's log.
  EXPECT_THAT(Get("http://php.example/spill.php"), HasSubstr("Spilt, by a pipe"));
  EXPECT_THAT(Sh("cat /var/log/apache2/error.log"), Not(HasSubstr("spilt-by-bob")));
  EXPECT_THAT(Sh("cat /run/all-access.log"), HasSubstr("/spill.php")) << "an administrator's log for all sites";

  // So applications close their folder of uploads. An earlier version's file kept them from it.
  Sh("sed -i 's/php_flag engine on/php_admin_flag engine on/' /etc/apache2/vhosts/bob/php.example");
  // A .htaccess can't overrule php_admin_flag. This save changes no setting, but has to get rid of
  // that line, or the "engine off" below would have no effect.
  Edit("php.example", "");
  Put("php.example", "files/.htaccess", "Options -Indexes -ExecCGI -Includes -MultiViews\nphp_flag engine off\n");
  Put("php.example", "files/a.gif", "Picture");
  Put("php.example", "files/strangers.php", "<?php echo 6 * 7;");
  EXPECT_THAT(Get("http://php.example/files/a.gif"), HasSubstr("Picture"));
  // Neither 42 nor the script's text may come, only a refusal.
  EXPECT_THAT(Get("http://php.example/files/strangers.php"), HasSubstr(" 403 "));

  // A site from elsewhere names its former hoster's PHP.
  Put("php.example", "moved/a.php", "<?php echo 'Run ', ini_get('user_agent');");
  // "Run engine" proves two things: the foreign handler's name led to this server's PHP, and the
  // php_value beside it took effect. The other handler has nothing to run it here and is refused.
  for (const auto& [handler, answer] :
       {std::pair{"application/x-httpd-ea-php81", "Run engine"}, {"fcgid-script", " 403 "}}) {
    Put("php.example", "moved/.htaccess",
        "php_value user_agent engine\n<Files *.php>\nSetHandler " + std::string(handler) + "\n</Files>\n");
    EXPECT_THAT(Get("http://php.example/moved/a.php"), HasSubstr(answer));
  }

  // Applications take such files from strangers, as pictures.
  Put("php.example", "photos/.htaccess",
      "AddHandler application/x-httpd-php .php .inc\nAddHandler server-parsed .html\n");
  for (const std::string photo : {"a.php.jpg", "a.inc.png", "a.html.docx"}) {
    Put("php.example", "photos/" + photo, "<?php echo 6 * 7; ?><!--#echo var=\"DATE_GMT\" -->");
    // The answer has to hold the source as it was uploaded: no 42, and no date in place of the
    // include.
    EXPECT_THAT(Get("http://php.example/photos/" + photo), HasSubstr("6 * 7; ?><!--#echo"));
  }

  // Guides switch to PHP-FPM so, and the text of scripts holds the databases' passwords.
  Sh("a2dismod -q php8.2 && systemctl restart apache2");
  // With the module gone nothing can run the script, and the answer has to be an error, not its
  // text.
  EXPECT_TRUE(Answers("http://php.example/index.php", " 503 "));
  Sh("a2enmod -q php8.2 && systemctl restart apache2");

  Put("php.example", ".htaccess",
      "php_flag engine on\n<Files index.php>\nSetHandler application/x-httpd-php\n</Files>\n");
  Edit("php.example", "php=off");
  // The .htaccess asks for PHP by itself, but the site's setting wins, again without showing the
  // source.
  EXPECT_TRUE(Answers("http://php.example/index.php", " 403 "));
}

// There "i" isn't between "a" and "z".
TEST_F(ApacheItk, PhpRunsOnAServerThatSpeaksTurkish) {
  // Builds a locale that sorts the letters a to h (97 to 104), then j to z (106 to 122), and i
  // (105) last. grep confirms that [a-z] misses the i before the configuration is removed and
  // written anew under this locale.
  Sh("{ echo LC_COLLATE; echo order_start forward; printf '<U%04X>\\n' $(seq 97 104) $(seq 106 122) 105; "
     "echo order_end; echo END LC_COLLATE; } >/run/letters; localedef -c -i /run/letters /run/odd; export "
     "LOCPATH=/run; "
     "unset LC_ALL; export LC_COLLATE=odd; ! echo i | grep '[a-z]' && rm /etc/apache2/conf-available/panvera.conf && "
     "PACKAGES_ON='httpd-itk logrotate' etc/features/panvera-pkg-httpd-itk.sh on");
  AddSite("turkish.example", "php=on php_mode=php_mode_mod");
  Put("turkish.example", "index.php", "<?php echo 'Run: ', 6 * 7;");
  EXPECT_TRUE(Answers("http://turkish.example/", "Run: 42"));
}

// As plug-ins for WordPress's safety have it.
TEST_F(ApacheItk, AFileThatRunsBeforeAllOthersIsFoundThoughItsHtaccessNamesAFormerServersPath) {
  AddSite("wall.example", "php=on php_mode=php_mode_mod");
  Put("wall.example", "wall.php", "<?php $wall = 'Guarded';");
  Put("wall.example", "index.php", "<?php echo $wall, ' here';");
  Put("wall.example", ".htaccess", "php_value auto_prepend_file '/home/acct/public_html/wall.php'\n");
  // The named path doesn't exist on this server. $wall is set only if PHP ran the site's own
  // wall.php first; otherwise just " here" would come.
  EXPECT_TRUE(Answers("http://wall.example/", "Guarded here"));
}

// Apache looks for these files as root, and writes into their owner's log what it doesn't understand.
TEST_F(ApacheItk, NoHtaccessLeadsToWhatItsOwnerMayNotRead) {
  AddSite("link.example");
  ASSERT_TRUE(Answers("http://link.example/", "<h1>link.example"));
  Put("spied.example", "secret.txt", "The password", "eve");
  Put("link.example", "follow/.htaccess", "Options +FollowSymLinks\n");
  // Two links side by side, one to bob's own file and one to eve's: the first has to be followed
  // and the second refused, so it is the owner that decides, not the link.
  As("bob", "cd " + Root("link.example") + "/follow && echo Own >a && ln -s a own.txt && ln -s " +
                Root("spied.example", "eve") + "/secret.txt .");
  EXPECT_THAT(Get("http://link.example/follow/own.txt"), HasSubstr("Own"));
  EXPECT_THAT(Get("http://link.example/follow/secret.txt"), HasSubstr(" 403 "));
  As("bob", "ln -s /etc/shadow " + Root("link.example") + "/.htaccess");
  EXPECT_THAT(Get("http://link.example/"), HasSubstr(" 403 "));
  // Apache quotes an unknown directive in its error message, so a line of /etc/shadow, such as
  // root's, would end up in the log that bob can read.
  EXPECT_THAT(Sh("cat /var/www/httpd-logs/link.example.error.log"), Not(HasSubstr("root:")));
}

TEST_F(ApacheItk, TheDefaultSiteAnswersForUnknownNames) {
  for (const char* site : {"one.example", "two.example"}) AddSite(site, "foreground=on");
  // Both sites asked to be the default, and the later one has it. Once it is deleted, the panel's
  // own page answers, not the earlier site.
  EXPECT_TRUE(Answers("http://unknown.example/", "<h1>two.example"));
  Must("webdomain.delete elid=two.example");
  EXPECT_TRUE(Answers("http://unknown.example/", "There is no site here."));
}

TEST_F(ApacheItk, HasItsLocksBeforeAnybodyElseAfterABoot) {
  const std::string owner = "stat -c %U /run/lock/apache2";
  // Removes the folder and repeats what systemd does at boot. It has to come back with the right
  // owner from that alone, without waiting for Apache's start.
  EXPECT_EQ(Sh("rm -r /run/lock/apache2; systemd-tmpfiles --create --boot; " + owner), "www-data\n");
}

TEST_F(ApacheItk, StartsThoughAnAddressIsGone) {
  Sh("ip addr add 192.0.2.9/24 dev eth0");
  AddSite("gone.example", "secure=on ssl_port=8443 ipaddrs=192.0.2.9");
  ASSERT_TRUE(Answers("https://gone.example:8443/", "<h1>gone.example", "", "192.0.2.9"));
  // A server normally can't listen on an address that the machine lacks, so this restart would
  // fail if the site's address were bound as it stands.
  Sh("ip addr del 192.0.2.9/24 dev eth0; systemctl restart apache2");
  Must("webdomain.delete elid=gone.example");
}

TEST_F(ApacheItk, StaysTheSystemsServiceAndIsNotRestartedIntoABrokenConfiguration) {
  AddSite("stay.example");
  ASSERT_TRUE(Answers("http://stay.example/", "<h1>stay.example"));
  EXPECT_THAT(Complaints(), testing::AllOf(Not(HasSubstr(" web ")), Not(HasSubstr("apache"))));
  {
    const Broken broken(web::tests::Apache);
    Must("apache.restart hard=on");
    // The panel declines the hard restart and says so in its log. The process that runs goes on
    // with the settings it had read.
    ASSERT_TRUE(Soon("grep \"'apache.restart' is left as it is\" var/panvera.log"));
    EXPECT_THAT(Get("http://stay.example/"), HasSubstr("<h1>stay.example"));
    Restart();
    EXPECT_THAT(Must("webdomain"), HasSubstr("stay.example"));
  }
  // The mistake is gone with its block, and the panel starts afresh with a configuration that
  // Apache accepts.
  Restart();
  Sh("systemctl stop apache2");
  // Saving a site has to start the stopped Apache, and as the system's own service: systemctl
  // would not call it active if the panel had merely launched a process.
  Edit("stay.example", "");
  EXPECT_TRUE(Answers("http://stay.example/", "<h1>stay.example"));
  EXPECT_TRUE(Soon("systemctl is-active apache2"));
}

}  // namespace
