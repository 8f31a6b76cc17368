/*
 * Drives the panel's lists of error pages, redirects and protected folders of a site, and checks
 * the panel's answers as well as what the web servers then send. A test makes sites of its own,
 * sends requests through Must or Call, and reads the result back from the configuration, the
 * password files, an HTTP answer or the panel's pages. Steps within a test build on the state that
 * earlier ones left, so their order counts. Several tests write .htaccess files and have the panel
 * take them over by webdomain.diraccess.repair or webdomain.upkeep, often twice, since a second
 * round must change nothing more.
 */
#include <kit/browser.h>
#include <libaxo/axostr_codec.h>
#include <web/tests/lists.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class SiteLists : public web::tests::ListsOn<web::tests::NginxBeforeApache> {
 protected:
  // Joins the files below bob's etc whose path contains "access." and the site's name. Without
  // such a file cat doesn't run and the result is empty. With several the order is that of find,
  // so a test with more than one folder looks for single lines instead of comparing the whole
  // text. The star after the name also lets in a site whose name merely begins with this one.
  static std::string Passwords(const std::string& site) {
    return Sh("find /var/www/bob/data/etc -type f -path '*access." + site + "*' -exec cat {} +");
  }
};

// Sends requests that the panel must refuse and compares the configuration and the password files
// before and after. A refusal with the right error that still wrote something fails at the last
// line.
TEST_F(SiteLists, BadValuesAndStrangersChangeNothing) {
  Add("bad.example");
  AddAll("bad.example");
  Must("webdomain.redirect.edit sok=ok plid=bad.example path=/b url=http://b.example/");
  // Both links lie inside the site, but out leads to /etc and quoted to a folder with a quotation
  // mark in its name. A check of the path as typed would accept them; it has to be made on the
  // folder that the link reaches.
  As("bob", "cd " + Root("bad.example") + " && ln -s /etc out && mkdir 'a\"b' && ln -s 'a\"b' quoted");
  // Has to come after the preparations, as they change the configuration themselves.
  const std::string before = Configuration() + Passwords("bad.example");
  // The folder tree passes an absolute path as hex in tpath, so these two ask for /etc directly
  // and through the link.
  const std::string etc = str::hex::Encode("/etc"), linked = str::hex::Encode(Root("bad.example") + "/out");
  const struct {
    std::string request;
    const char *type, *object;
  } cases[] = {
      {"error.edit code=404 uri=/b", "exists", "code"},
      {"error.edit code=200 uri=/b", "value", "code"},
      {"error.edit elid=404 code=403", "value", "code"},
      {"error.edit code=403 uri=/../../../eve/x", "value", "uri"},
      {"error.edit code=403 'uri=/a;b'", "value", "uri"},
      {"error.edit code=403 'uri=http://a.example/\"x'", "value", "uri"},
      {"error.edit code=403 'uri=/%{file:x}'", "value", "uri"},
      {"error.edit code=403 uri=/b su=eve", "access", "webdomain"},
      {"error.delete elid=404 su=eve", "access", "webdomain"},
      {"redirect.edit path=old/ url=http://a.example/", "exists", "path"},
      {"redirect.edit elid=/b path=/old/", "exists", "path"},
      {"redirect.edit 'path=/a\nb' url=nothing", "value", "path"},
      {"redirect.edit path=/a 'url=http://a.example/$host'", "value", "url"},
      {"redirect.edit path=/a url=http://a.example/ status=307", "value", "status"},
      {"redirect.edit path=/ url=https://bad.example", "value", "url"},
      {"redirect.edit path=/ url=https://bad.example/ö/", "value", "url"},
      {"redirect.edit path=/de url=https://bad.example/de/ö", "value", "url"},
      {"redirect.edit path=/ 'url=https://bad.example/?lang=en'", "value", "url"},
      {"redirect.edit path=/index.html url=https://bad.example/", "value", "url"},
      {"redirect.edit path=http://bad.example/%6Fld/ url=http://a.example/", "exists", "path"},
      {"redirect.edit path=http://b.example/old/ url=http://a.example/", "value", "path"},
      {"redirect.edit path=/ö url=https://bad.example/ö", "value", "url"},
      {"diraccess.edit path=/closed/", "exists", "path"},
      {"diraccess.edit path=https://bad.example/%63losed", "exists", "path"},
      {"diraccess.edit path=/www/bad.example/closed/", "exists", "path"},
      {"diraccess.edit path=/closed/../..", "access", "path"},
      {"diraccess.edit path=/out", "access", "path"},
      {"diraccess.edit path=/quoted", "value", "path"},
      {"diraccess.edit 'path=/*'", "value", "path"},
      {"diraccess.edit mode=bytree tpath=" + etc, "access", "path"},
      {"diraccess.edit elid=/closed path=/other", "value", "path"},
      {"diraccess.add path=/other name=a:b passwd=secret", "value", "name"},
      {"diraccess.user.edit name=ben passwd=secret", "missed", "webdomain_access_dir"},
      {"diraccess.user.edit name=ben plid=bad.example/closed", "value", "passwd"},
      {"diraccess.user.edit name=ben 'pwhash=x\ny:z' plid=bad.example/closed", "value", "passwd"},
      {"diraccess.user.suspend elid=ann su=eve plid=bad.example/closed", "access", "webdomain"},
  };
  for (const auto& [request, type, object] : cases) {
    // Most lists have the site as their parent, but the users of a folder have the folder:
    // plid=bad.example/closed. The row that adds ben without a plid therefore gets the bare site
    // and must meet "missed".
    const std::string plid = request.find("plid=") == std::string::npos ? " plid=bad.example" : "";
    // Type and object are compared in one piece, so an error of the right type about another field
    // doesn't pass.
    EXPECT_THAT(Call("-o xml webdomain." + request + " sok=ok" + plid).text,
                HasSubstr(std::string("type=\"") + type + "\" object=\"" + object + '"'))
        << request;
  }
  // With sv_field the form is only refreshed after a change of that field. This must be refused as
  // well, or the tree would list folders outside the site without anything being saved.
  for (const auto& folder : {etc, linked})
    EXPECT_NE(Call("webdomain.diraccess.edit plid=bad.example sv_field=tpath tpath=" + folder).code, 0);
  // The request also carries the values of the page for 404. Only elid may decide what goes: if
  // code or uri did, the page for 404 would be missing from the comparison below.
  Must("webdomain.error.delete plid=bad.example elid=500 owner=bob name=bad.example code=404 uri=/missing.html");
  // In spite of sok=ok a request with sv_field must store nothing, or a page for 403 would turn up
  // in the configuration.
  Call("webdomain.error.edit sok=ok plid=bad.example sv_field=uri owner=bob name=bad.example code=403 uri=/x");
  EXPECT_EQ(Configuration() + Passwords("bad.example"), before);
}

// Follows the users of one folder through renaming, suspending, deleting and the loss of their
// files, and compares the password file with what must be left in it after each step.
TEST_F(SiteLists, ThePasswordFileFollowsTheUsers) {
  const std::string of = " su=bob plid=users.example/closed", url = "http://users.example/closed/";
  Add("users.example");
  Protect("users.example", "closed");
  // Cuts the three letters of "ann" off her line, so that ":hash" and the line end can be compared
  // below under the name anna.
  const std::string hash = Passwords("users.example").substr(3);
  // With hash=on the text in passwd is stored as it is, so the file gets "ben:first" and not a
  // hash of "first".
  Must("webdomain.diraccess.user.edit sok=ok name=ben hash=on passwd=first" + of);
  EXPECT_NE(Call("webdomain.diraccess.user.edit sok=ok name=slow hash=on 'passwd=$2y$12$x'" + of).code, 0);
  // Empty passwd and pwhash leave the old hash in place, and active=off doesn't shut her out here:
  // the next check finds anna in the file with ann's hash. Suspending has functions of its own.
  Must("webdomain.diraccess.user.edit sok=ok elid=ann name=anna passwd= pwhash= active=off" + of);
  EXPECT_EQ(Passwords("users.example"), "anna" + hash + "ben:first\n");
  // Without the colon this is the hash itself, which the form must not show.
  EXPECT_THAT(Must("webdomain.diraccess.user.edit elid=anna" + of), Not(HasSubstr(hash.substr(1))));
  EXPECT_THAT(Call("webdomain.diraccess.user.edit sok=ok elid=ben name=anna" + of).text, HasSubstr("login \"anna\""));
  EXPECT_TRUE(Answers(url, "For members", "-u anna:ann-secret"));

  // A suspended user has no line in the file, yet the panel keeps his hash. The new one, "second",
  // is stored while he is shut out and must appear only when he is resumed.
  Must("webdomain.diraccess.user.suspend elid=ben" + of);
  Must("webdomain.diraccess.user.edit sok=ok elid=ben pwhash=second" + of);
  // A name that isn't in the list doesn't stop the deletion of the others, and neither does the
  // space after the comma: anna has to be gone.
  Must("webdomain.diraccess.user.delete 'elid=nobody, anna'" + of);
  EXPECT_EQ(Passwords("users.example"), "");
  Must("webdomain.diraccess.user.resume elid=ben" + of);
  EXPECT_EQ(Passwords("users.example"), "ben:second\n");

  // From the file manager: a new folder, and then one more user of it.
  for (const std::string name : {"cat", "dan"})
    Must(
        "file.diraccess sok=ok su=bob plid=/www/users.example elid=more webdomain=users.example path=/more "
        "passwd=secret1 name=" +
        name);
  // The "$" shows that a hash was made of secret1. Both lines must be there, as the second request
  // adds to the folder that the first has made.
  EXPECT_THAT(Passwords("users.example"), AllOf(HasSubstr("cat:$"), HasSubstr("dan:$")));

  // What he makes of his own copy costs the panel neither memory nor time, in which nobody could save a site.
  As("bob", "for file in ~/etc/access.users.example.*; do yes ben:x | head -c 1M >$file; done");
  // Both steps write bob's copies anew while these hold a megabyte of "ben:x" lines. The time
  // limit turns a panel that gets stuck on them into a failure.
  for (const std::string step : {"suspend", "resume"})
    Sh("timeout 60 sbin/axoctl -m panvera webdomain.diraccess.user." + step + " elid=ben" + of);
  // The file has to come from the panel's own data. Had the new line been appended to what bob
  // wrote, "x" and a line end would stand right before ben:second.
  EXPECT_THAT(Passwords("users.example"), AllOf(HasSubstr("ben:second\n"), Not(HasSubstr("x\nben:second"))));

  // Lost files come back with the site's next save, but not who was shut out.
  Must("webdomain.diraccess.user.suspend elid=dan su=bob plid=users.example/more");
  const std::string served = "/var/lib/panvera-passwords/access.users.example.*";
  // Both sets are removed, the one that is served and bob's copy, so neither can be restored from
  // the other.
  Sh("rm -r " + served + " /var/www/bob/data/etc/access.users.example.*");
  // An edit that changes no setting must be enough to write the files again.
  Edit("users.example", "");
  for (const std::string& lines : {Passwords("users.example"), Sh("cat " + served)})
    EXPECT_THAT(lines, AllOf(HasSubstr("ben:second\n"), HasSubstr("cat:$"), Not(HasSubstr("dan"))));
}

// Puts lines into Apache's file past the panel and has recache.webdomain read them in. What the
// lists show after that must stay the same after a second reading.
TEST_F(SiteLists, WhatWasWrittenByHandIsReadBackOnce) {
  const std::string site = "hand.example", root = Root(site), file = "/etc/apache2/vhosts/bob/" + site;
  Add(site, "aliases=www.hand.example");
  AddAll(site);
  // Both are named as password files below. The first is bob's own and its user must be found; the
  // other leads to /etc/shadow, and nothing of it may appear.
  As("bob", "cd " + root + " && echo old:hash >passwords && ln -s /etc/shadow link");
  // The "&" puts the matched </VirtualHost> back behind the new lines, so they end up inside the
  // block. They include what the panel's forms don't offer or would refuse: a text instead of a
  // page for 403, and a redirect from /index.html to the site's own front page.
  Sh("sed -i 's|^</VirtualHost>|ServerAlias more.example\\nErrorDocument 500 \"/500.html\"\\nErrorDocument 403 \"No "
     "way\"\\nRedirect 302 \"/h\" \"http://h.example/\"\\nRedirect 301 \"/index.html\" "
     "\"http://hand.example/\"\\n&|' " +
     file);
  // These blocks are appended, so they stand at the end of the file and not inside the virtual
  // host, and have to be found there too.
  for (const std::string name : {"passwords", "link"})
    Sh("printf '<Directory \"%s\">\\nAuthUserFile \"%s\"\\n</Directory>\\n' " + root + "/by-" + name + " " + root +
       "/" + name + " >>" + file);
  // Joins the three lists, the users of both folders and the site's names and addresses into one
  // string, so that a row read twice or lost shows in a single comparison.
  const auto rows = [&site] {
    std::string all;
    for (const std::string list : {"error", "redirect", "diraccess"})
      all += Must("webdomain." + list + " elid=" + site);
    for (const std::string dir : {"passwords", "link"})
      all += Must("webdomain.diraccess.user elid=/by-" + dir + " plid=" + site);
    return all + Must("webdomain.edit elid=" + site + " | grep -E '^(aliases|ipaddrs)'");
  };
  Must("recache.webdomain");
  const std::string first = rows();
  for (const char* text : {"/500.html", "http://h.example/", "old", "more.example"})
    EXPECT_THAT(first, HasSubstr(text));
  for (const char* text : {"403", "root", "127.0.0.1"}) EXPECT_THAT(first, Not(HasSubstr(text)));
  Must("recache.webdomain");
  EXPECT_EQ(rows(), first);
  Edit(site, "secure=on");  // also with a redirect that leads round in circles, as it was stored before
}

// A folder with a password in its .htaccess must become one that the panel manages, with the old
// rules kept beside it. Files that ask for less, name a foreign password file or are too large
// stay as they are.
TEST_F(SiteLists, AnImportedHtaccessBecomesAProtectedFolder) {
  const std::string site = "import.example", root = Root(site);
  const auto rules = [](const std::string& file) {
    return "AuthType Basic\nAuthName Club\nAuthUserFile " + file + "\nrequire valid-user\nOptions -Indexes\n";
  };
  // This is the path on the old server. With remotehomedir=/home it stands for bob's folder here,
  // /var/www/bob/data/www/import.example.
  const std::string good = rules("\"/home/bob/data/www/import.example/.htpasswd\"");
  Add(site);
  // Sh leaves the line end on the hash, so ":lost-hash" becomes a second line, one without a
  // user's name. It may be dropped, but must not be quoted in the complaints.
  Put(site, ".htpasswd", "ann:" + Sh("openssl passwd -apr1 ann-secret") + ":lost-hash\n");
  Put(site, "closed/.htaccess", good);
  // The name for a kept copy is already in use, so the panel has to find another and leave this
  // one alone.
  Put(site, "closed/.htaccess.orig", "earlier");
  Put(site, "thief/.htaccess", rules("/etc/shadow"));
  // Here the password is asked for one page only. Protecting the whole folder would shut visitors
  // out of the rest.
  Put(site, "part/.htaccess", "<Files login.php>\n" + good + "</Files>\n");
  Put(site, "large/.htaccess", good);
  // Fills the file up to 2 MB; the rules at its beginning remain.
  Sh("truncate -s 2M " + root + "/large/.htaccess");
  Put(site, "shut/.htaccess", "Deny from all\n");
  Put(site, "sent/.htaccess", "<IfModule mod_php7.c>\nphp_flag engine off\n</IfModule>\n");
  for (int times = 0; times < 2; ++times) Must("webdomain.diraccess.repair user=bob remotehomedir=/home");

  EXPECT_THAT(Must("webdomain.diraccess elid=" + site),
              AllOf(HasSubstr("/closed"), Not(testing::ContainsRegex("thief|large|part"))));
  // cat takes the files in the order of their names: .htaccess without its three Auth lines, then
  // "earlier", which has no line end, then the copy of the old rules. The repair has run twice, so
  // a second copy would show up here. A single "bob" after uniq means that all of them belong to
  // him.
  EXPECT_EQ(Sh("cd " + root + "/closed && cat .htaccess* && stat -c %U .htaccess* | uniq"),
            "require valid-user\nOptions -Indexes\nearlier" + good + "bob\n");
  EXPECT_EQ(Sh("stat -c %a " + root + "/shut"), "755\n") << "Apache reads the file";
  // The old block stays, and one for php_module comes after it, the name under which PHP 8 loads
  // in Apache. Otherwise the rule would lapse there without a word.
  EXPECT_EQ(Sh("grep '<IfModule' " + root + "/sent/.htaccess"), "<IfModule mod_php7.c>\n<IfModule php_module>\n");
  EXPECT_THAT(Complaints(), Not(HasSubstr("lost-hash")));
  EXPECT_TRUE(Answers("http://import.example/closed/a.png", " 401 "));
  EXPECT_TRUE(Answers("http://import.example/closed/", "For members", Ann));

  // This comes after the repair, so the edit that leaves the site to nginx has to take the folder
  // over itself; nginx doesn't read .htaccess.
  Put(site, "late/.htaccess", good);
  Edit(site, "cgi=off");  // from now on nginx serves it alone
  EXPECT_TRUE(Answers("http://import.example/late/", " 401 "));
}

/// nginx alone serves the site: it reads none of these files.
TEST_F(SiteLists, WhatAnImportedHtaccessKeepsFromVisitorsStaysSo) {
  const std::string site = "led.example", url = "http://led.example";
  AddSite(site);
  // Lies beside public. Once public is the site's root, a request for it must end in 404.
  Put(site, ".env", "DB_PASSWORD=secret");
  // Line ends, tabs and spaces are mixed on purpose. The first rule depends on the host's name and
  // must not count; the second sends everything to ./public/, and from it the panel has to learn
  // the new root.
  Put(site, ".htaccess",
      "RewriteEngine on\r\nRewriteCond %{HTTP_HOST} one\nRewriteRule ^(.*)$ one/$1\n"
      "\tRewriteCond %{REQUEST_URI} !^/public\r\n\tRewriteRule  ^(.*)$  ./public/$1\r\n");
  Put(site, "public/index.html", "The program");
  Put(site, "public/members/a.txt", "For members");
  // The denial is wrapped in two blocks and written with a tab and two spaces, but still holds for
  // the whole folder.
  Put(site, "public/shut/.htaccess",
      "<Files \"*\">\n<IfModule authz_core_module>\nRequire\tall  denied\n</IfModule>\n</Files>\n");
  // The folder below allows everybody, so closing this one by its mode would close img too. It has
  // to stay at 755.
  Put(site, "public/some/.htaccess", "Deny from all\n");
  Put(site, "public/some/img/.htaccess", "Allow from all\n");
  Put(site, "public/sent/.htaccess", "php_value engine off\n");
  Put(site, "public/sold/.htaccess", "Deny from all\n");
  // Only names that end in js are allowed here, under a denial of its own. Unlike img above, this
  // doesn't keep the folder around it open.
  Put(site, "public/sold/site/.htaccess", "Deny from all\n<FilesMatch js$>\nAllow from all\n</FilesMatch>\n");
  // He had another name there, and one of the password files is lost.
  As("bob", "echo ann:$(openssl passwd -apr1 ann-secret) >/var/www/bob/data/.htpasswd");
  // "Satisfy any" makes the password enough in spite of the denial, so both folders must answer
  // 401 and not 403. For moved the file is found in bob's data; the one for lost is nowhere, and
  // the folder still must not open.
  for (const std::string folder : {"moved", "lost"}) {
    Put(site, "public/" + folder + "/a.txt", "For friends");
    Put(site, "public/" + folder + "/.htaccess",
        "AuthType Basic\nAuthUserFile /home/robert/data/" + std::string(folder == "lost" ? "gone" : ".htpasswd") +
            "\nRequire valid-user\nDeny from all\nSatisfy any\n");
  }
  // At a shared hoster it lay beside the sites, and his name there is that of a folder.
  Put(site, "public/moved/deep/.htaccess", "AuthType Basic\nAuthUserFile /home/moved/.htpasswd\nRequire valid-user\n");
  // There are two of that name, and the other's log-ins are not to open it.
  for (const std::string top : {"", "public/"}) Put(site, top + ".htdoubt", "bob:{SHA}5en6G6MezRroT3XKqkdPOmY/BfQ=\n");
  // This third .htdoubt has ann's line, the two within the site have bob's. If the panel picked
  // this one, ann could open /doubt, for which a 401 is expected below.
  As("bob", "cp /var/www/bob/data/.htpasswd /var/www/bob/data/.htdoubt");
  Put(site, "public/doubt/a.txt", "For friends");
  Put(site, "public/doubt/.htaccess",
      "AuthType Basic\nAuthUserFile /home/acct/public_html/.htdoubt\nRequire valid-user\n");
  // Its own is lost, and another of the name is here.
  Put(site, "public/doubt/deep/a.txt", "For friends");
  Put(site, "public/doubt/deep/.htaccess",
      "AuthType Basic\nAuthUserFile /home/acct/public_html/doubt/.htpasswd\nRequire valid-user\n");
  // No server's settings can name this one.
  Put(site, "public/sh\"y/.htaccess", "AuthType Basic\nAuthUserFile /home/robert/data/.htpasswd\nRequire valid-user\n");
  // As many protect WordPress's log-in. That costs the others nothing.
  Put(site, "public/blog/a.txt", "For all");
  // The password file named here doesn't exist. As it concerns a single page, a.txt must still be
  // served.
  Put(site, "public/blog/.htaccess",
      "AuthType Basic\nAuthUserFile " + Root(site) +
          "/public/.htpasswd\n<Files wp-login.php>\nRequire valid-user\n</Files>\n");
  // Each of its users waits for the disk, and everybody for them.
  Put(site, "public/many/.htaccess", "AuthType Basic\nAuthUserFile " + Root(site) + "/list\nRequire valid-user\n");
  // Makes a list of 90000 users. The folder isn't protected with it but closed by mode 700, as the
  // end of the test checks.
  As("bob", "seq 90000 | sed 's/$/:x/' >" + Root(site) + "/list");
  Protect(site, "public/members");
  As("bob", "cd " + Root(site) + " && chmod -R o= . && chmod o+rx .");  // as from an Apache that ran as he
  Must("user.suspend elid=bob");                                        // as he is while his files come
  // Here remotehomedir is empty, so the panel must work out for itself that /home/robert/data was
  // what is now /var/www/bob/data.
  for (int times = 0; times < 2; ++times) Must("webdomain.diraccess.repair user=bob remotehomedir= unread=on");
  Must("user.resume elid=bob");

  EXPECT_TRUE(Answers(url, "The program"));
  EXPECT_THAT(Get(url + "/.env"), HasSubstr(" 404 "));
  // It was protected as public/members. Now that public is the root, the protection has to hold
  // under /members.
  EXPECT_THAT(Get(url + "/members/a.txt"), HasSubstr(" 401 "));
  EXPECT_THAT(Get(url + "/members/a.txt", Ann), HasSubstr("For members"));
  for (const char* folder : {"/moved", "/lost"}) EXPECT_THAT(Get(url + folder + "/a.txt"), HasSubstr(" 401 "));
  for (const char* file : {"/doubt/a.txt", "/doubt/deep/a.txt"}) EXPECT_THAT(Get(url + file, Ann), HasSubstr(" 401 "));
  EXPECT_THAT(Get(url + "/moved/a.txt", Ann), HasSubstr("For friends"));
  // There is no a.txt in this folder, so 404 proves that ann's password was accepted; a refusal
  // would have been 401.
  EXPECT_THAT(Get(url + "/moved/deep/a.txt", Ann), HasSubstr(" 404 "));
  EXPECT_THAT(Get(url + "/blog/a.txt"), HasSubstr("For all"));
  // The leading 1 is the sticky bit, which marks the folders that the panel has closed because of
  // their .htaccess. sh"y has no mark, as it is closed for its name, and some remains open. The
  // php_value line in sent has become a .user.ini.
  EXPECT_EQ(Sh("cd " + Root(site) + "/public; stat -c '%a %n' s[ho]* */.user.ini"),
            "700 sh\"y\n1700 shut\n1700 sold\n755 some\n644 sent/.user.ini\n");
  EXPECT_EQ(Sh("stat -c %a " + Root(site) + "/public/many"), "700\n");
}

/// As a wiki or a cloud brings them, which its owner uploads to a site that runs, or a club with pages for its members.
TEST_F(SiteLists, FoldersThatAnApplicationClosesToEverybodyAreClosedWithoutApacheToo) {
  const std::string site = "wiki.example";
  AddSite(site);
  // On a site that already runs, a denial at its root must not close the whole: media/a.txt is
  // still served below.
  Put(site, ".htaccess", "Deny from all\n");
  for (const std::string folder :
       {"data", "media", "friends", "lost", "late", "mixed", "blog", "dumps", "board", "shots"})
    Put(site, folder + "/a.txt", "Salaries");
  Put(site, "data/.htaccess", "<IfModule mod_authz_core.c>\nRequire all denied\n</IfModule>\n");
  // Scripts alone are denied here, so the folder stays open and gets a .user.ini; the same goes
  // for shared.
  Put(site, "media/.htaccess",
      "<FilesMatch \"\\.(asp|php)$\">\nDeny from all\n</FilesMatch>\n<Files *.png>\nAllow from all\n</Files>\n");
  Put(site, "shared/.htaccess", "<Files ~ \"\\.ph(?:p[345]?|t|tml)$\">\ndeny from all\n</Files>\n");
  // The pattern fits any name with a dot in it, a.txt too, so it amounts to a denial of the
  // folder.
  Put(site, "dumps/.htaccess", "<Files ~ \".*\\..*\">\norder allow,deny\ndeny from all\n</Files>\n");
  Put(site, "board/.htaccess", "<Files *>\nDeny from all\nAllow from localhost\n</Files>\n");
  // Files without "~" takes a wildcard and no regular expression: ".*" fits names that begin with
  // a dot. Read as an expression it would fit everything and close the folder wrongly.
  Put(site, "shots/.htaccess",
      "<Files .*>\nDeny from all\n</Files>\n<FilesMatch \"\\.(zip|gz)$\">\nDeny from all\n</FilesMatch>\n");
  const std::string asks = "AuthType Basic\nRequire valid-user\nAuthUserFile /home/club/html/";
  for (const std::string folder : {"friends", "lost", "late"})
    Put(site, folder + "/.htaccess", asks + folder + "/.htpasswd\n");
  const std::string ann = "echo ann:$(openssl passwd -apr1 ann-secret) >" + Root(site);
  As("bob", ann + "/friends/.htpasswd");
  // A second site on the same folder. The password must be asked there as well, and not just under
  // wiki.example.
  AddSite("friends.example", "home=/www/wiki.example/friends");
  // A log-in page with a password, nobody's settings, and no robots.
  Put(site, "blog/.htaccess",
      "AuthType Basic\nAuthUserFile " + Root(site) +
          "/friends/.htpasswd\n<Files wp-login.php>\nRequire valid-user\n</Files>\n"
          "<FilesMatch \"^.*(wp-config\\.php|php.ini)$\">\nDeny from all\n</FilesMatch>\n<RequireAll>\nRequire all "
          "granted\nRequire not env robot\n</RequireAll>\n");
  AddSite("media.example", "home=/www/wiki.example/media");
  Put(site, "mixed/.htaccess", "Deny from all\n");
  Put(site, "mixed/img/.htaccess", "Allow from all\n");
  // Guides give the web server's group to a site's files.
  Put(site, "cloud/files/a.txt", "Salaries");
  // A byte order mark stands before the first word, which must be recognised all the same. The
  // string is in two parts because "De" would otherwise be read as further hex digits of the
  // escape.
  Put(site, "cloud/.htaccess",
      "\xEF\xBB\xBF"
      "Deny from all\n");  // as an editor of Windows saves it
  // The web server gets in through its group here, so taking the rights from others alone wouldn't
  // close the folder.
  Sh("cd " + Root(site) + " && chgrp -R www-data cloud && chmod 770 cloud");
  // This one root has unpacked, and the application reads it. In the other lies a site of its own.
  for (const std::string folder : {"inc", "app"}) Put(site, folder + "/.htaccess", "Deny from all\n");
  Put(site, "inc/a.txt", "Settings");
  // Mode 700 would shut out bob, as whom his scripts run, since root owns the folder. It has to be
  // closed to visitors and remain readable to him.
  Sh("chown -R root: " + Root(site) + "/inc");
  // Closing app by its mode would also cut off the site inside it.
  Put(site, "app/public/a.txt", "Inner site");
  AddSite("inner.example", "home=/www/wiki.example/app/public");
  for (int times = 0; times < 2; ++times) Must("webdomain.upkeep");
  for (const std::string folder : {"data", "cloud/files", "dumps", "board"})
    EXPECT_THAT(Get("http://wiki.example/" + folder + "/a.txt"), Not(HasSubstr("Salaries")));
  for (const std::string folder : {"friends", "lost", "late"})
    EXPECT_TRUE(Answers("http://wiki.example/" + folder + "/a.txt", " 401 "));
  EXPECT_THAT(Get("http://wiki.example/friends/a.txt", Ann), HasSubstr("Salaries"));
  EXPECT_TRUE(Answers("http://friends.example/a.txt", " 401 "));
  // The file of all members, of whom one may enter.
  Put(site, "late/.htaccess", "AuthType Basic\nAuthUserFile /home/club/html/late/.htpasswd\nRequire user ann\n");
  // Both users have the same hash, so when ben gets a 401 it is for his name and not for his
  // password.
  As("bob", ann + "/late/.htpasswd; cd " + Root(site) + "/late; sed s/ann:/ben:/ .htpasswd >>.htpasswd");
  Must("webdomain.upkeep");
  EXPECT_TRUE(Answers("http://wiki.example/late/a.txt", "Salaries", Ann));
  EXPECT_TRUE(Answers("http://wiki.example/late/a.txt", " 401 ", "-u ben:ann-secret"));
  // He can open one again: the next round finds nothing.
  EXPECT_TRUE(Soon("! grep Auth " + Root(site) + "/lost/.htaccess"));
  for (const std::string folder : {"media", "mixed", "blog", "shots"})
    EXPECT_THAT(Get("http://wiki.example/" + folder + "/a.txt"), HasSubstr("Salaries"));
  // Lists the folders with the panel's mark and those with a .user.ini. Folders with a password
  // are missing, being protected by the servers' settings, and so are inc and app, whose modes had
  // to stay.
  EXPECT_EQ(Sh("cd " + Root(site) + "; find . -perm /1000 -o -name .user.ini | sort"),
            "./board\n./cloud\n./data\n./dumps\n./media/.user.ini\n./shared/.user.ini\n");
  // A shop changes its mind so about what it sells.
  Put(site, "data/.htaccess", "Options -Indexes\n");
  // As a plug-in does that no longer keeps scripts from running.
  As("bob", "cd " + Root(site) + " && rm media/.htaccess shared/.htaccess");
  // Upkeep also takes back what it did: without the rules the .user.ini files must go, and data
  // must be open again.
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("find " + Root(site) + " -name .user.ini"), "");
  EXPECT_THAT(Get("http://wiki.example/data/a.txt"), HasSubstr("Salaries"));

  EXPECT_THAT(Get("http://wiki.example/inc/a.txt"), Not(HasSubstr("Settings")));
  EXPECT_EQ(As("bob", "cat " + Root(site) + "/inc/a.txt"), "Settings");
  EXPECT_THAT(Get("http://inner.example/a.txt"), HasSubstr("Inner site"));

  // Who bought there before an update may get it from nginx, and what all have read till then stays open.
  for (const std::string name : {"old.example", "new.example"}) {
    AddSite(name);
    // Dates the module an hour ahead while the folders of old.example are made, and to the present
    // once they are. They are therefore older than the module, those of new.example newer, and
    // only the newer ones may be closed by upkeep.
    if (name == "old.example") InPanel("touch -d '1 hour' lib/web.so");  // these are no new ones
    Put(name, "a/woocommerce_uploads/.htaccess", "deny from all");
    Put(name, "stage/a.txt", "For all");
    Put(name, "stage/.htaccess", asks + "gone\n");
    Put(name, ".htaccess", asks + "gone\n");
    if (name == "old.example") InPanel("sleep 1; touch lib/web.so");
    // Makes the .htaccess of old.example newer than the module. The site must answer 200 even so,
    // hence the date of that file alone can't decide.
    As("bob", "echo '# BEGIN WordPress' >>" + Root(name) + "/.htaccess");
  }
  // For another folder the panel has him put a link there.
  As("bob", "cd /var/www/bob/data && mv www/new.example shop && ln -s ../shop www/new.example");
  Must("webdomain.upkeep");
  EXPECT_EQ(Sh("stat -c %a " + Root("old.example") + "/a/* " + Root("new.example") + "/a/*"), "755\n1700\n");
  EXPECT_THAT(Get("http://old.example/a/woocommerce_uploads/photo.jpg"), HasSubstr(" 403 ")) << "only by the shop";
  for (const std::string path : {"", "stage/a.txt"}) EXPECT_TRUE(Answers("http://new.example/" + path, " 401 "));
  EXPECT_THAT(Get("http://old.example/"), HasSubstr(" 200 "));
  EXPECT_THAT(Get("http://old.example/stage/a.txt"), HasSubstr("For all"));
}

/// Such as one that is still being made.
TEST_F(SiteLists, AnImportedSiteThatIsClosedAsAWholeStaysSo) {
  // An import whose pages move to public and ask for a password as a whole, and another that is
  // closed by a plain denial.
  const std::string site = "staged.example", url = "http://staged.example";
  AddSite(site);
  Put(site, ".htaccess", "RewriteEngine On\nRewriteRule ^(.*)$ public/$1 [L]\n");
  Put(site, "public/index.html", "The program");
  // Once public is the root, its password covers the whole site, while members and public/members
  // both come to be called /members. The clash must not open either.
  for (const char* folder : {"public", "members", "public/members"}) Protect(site, folder);
  AddSite("paused.example");
  Put("paused.example", ".htaccess", "Deny from all\n");
  Must("webdomain.diraccess.repair user=bob remotehomedir= unread=on");
  EXPECT_THAT(Get(url), HasSubstr(" 401 "));
  EXPECT_TRUE(Answers(url, "The program", Ann));
  EXPECT_THAT(Get(url + "/members/"), HasSubstr(" 401 "));

  // Many close one only while it moves.
  EXPECT_EQ(Sh("stat -c %a " + Root("paused.example")), "1700\n");
  // With the denial gone, the next upkeep has to give the root its old mode back.
  As("bob", "rm " + Root("paused.example") + "/.htaccess");
  Must("webdomain.upkeep");
  EXPECT_THAT(Get("http://paused.example/"), HasSubstr(" 200 "));
}

// Goes through the forms as a customer does, from the list of sites to a new folder and its user,
// and back again by the panel's own buttons.
TEST_F(SiteLists, ACustomerPicksAFolderAndFindsHisWayBack) {
  const std::string site = "pick.example";
  Add(site);
  Put(site, "a/b/c/d/e.txt", "Deep");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=webdomain']");
  browser.Tick("[name=elid][value='pick.example']");
  browser.Press("button.do-diraccess");
  browser.Press(".toolbar button.new");
  browser.Type("[name=mode]", "bytree");
  const std::string deep = str::hex::Encode(Root(site) + "/a/b/c/d");
  // The tree offers the folders below c only after c is chosen, so the test waits for the entry of
  // d before choosing it.
  browser.Type("[name=tpath]", str::hex::Encode(Root(site) + "/a/b/c"));
  browser.Await("option[value='" + deep + "']");
  browser.Type("[name=tpath]", deep);
  browser.Press("form.sheet button.main");
  browser.Type("[name=name]", "ann");
  browser.Type("[name=passwd]", "ann-secret");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("tbody a"), "/a/b/c/d");

  // The first press opens the users of the folder, the second the form of ann. Saving it must lead
  // back to her list and not to the folders.
  browser.Press("tbody a");
  browser.Press("tbody a");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("tbody a"), "ann");
  browser.Press(".toolbar a.back");
  EXPECT_EQ(browser.Text("tbody a"), "/a/b/c/d");
  EXPECT_TRUE(Answers("http://pick.example/a/b/c/d/e.txt", " 401 "));
  EXPECT_THAT(Get("http://pick.example/a/b/c/d/e.txt", Ann), HasSubstr("Deep"));

  browser.Press(".toolbar button.new");
  // Names of folders differ by case: a/b exists, A/b doesn't, and the message has to repeat the
  // path as it was typed.
  browser.Type("[name=path]", "/A/b");
  browser.Press("form.sheet button.main");
  browser.Type("[name=name]", "ann");
  browser.Type("[name=passwd]", "ann-secret");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("main"), HasSubstr("This site has no folder /A/b"));

  browser.Open(PanelUrl + "?func=webdomain.error&elid=" + site);
  browser.Press(".toolbar button.new");
  // The address has no slash in front and no code is chosen, so the form must supply 404 itself.
  // As that code then has its page, the next form mustn't offer it again.
  browser.Type("[name=uri]", "missing.html");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("tbody a"), "404");
  browser.Press(".toolbar button.new");
  EXPECT_FALSE(browser.Has("option[value='404']"));
  EXPECT_EQ(browser.Errors(), "");
}
