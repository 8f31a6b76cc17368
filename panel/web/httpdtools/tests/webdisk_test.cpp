/*
 * Checks the users' WebDAV disks from outside: panel requests change the settings, shell commands
 * prepare the homes, and HTTP requests with digest login show what Apache then serves. The suite
 * is set up once, so the tests share the site, the users and their passwords. A test that changes
 * something others rely on, such as bob's password or the public address, puts it back at its end.
 */
#include <gmock/gmock.h>
#include <web/tests/sites.h>

namespace {

using testing::HasSubstr;
using testing::Not;

class WebDisk : public web::tests::SiteTest {
 protected:
  // Eve's real folder ~/webdav must exist before the disk is switched on, because a later test
  // checks that the panel has not put its link in the folder's place. The limit of 104857600 bytes
  // is 100 * 2^20, which the dashboard shows as "100 Mb".
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Apache)) return;
    AddSite("a.example", "secure=on", "eve");
    As("eve", "mkdir ~/webdav && echo mine >~/webdav/kept");
    Must("webdisk sok=ok enable=on maxbodysize=104857600");
    SetPassword("bob");
  }

  static void SetPassword(const std::string& user, const std::string& password = "dav-secret") {
    Must("user.edit sok=ok limit_webdomains= limit_ssl=on elid=" + user + " passwd=" + password);
  }
  static std::string Login(const std::string& user, const std::string& password = "dav-secret") {
    return "--digest -u " + user + ":" + password + " ";
  }
  static std::string Disk(const std::string& user) { return "http://a.example/webdav/" + user + "/"; }
  // A PROPFIND of depth 0 asks for the disk's folder alone; 207 proves that the login and the
  // WebDAV handler both work.
  static testing::AssertionResult Opens(const std::string& user, const std::string& password = "dav-secret") {
    return Answers(Disk(user), "207 Multi-Status", Login(user, password) + "-X PROPFIND -H 'Depth: 0'");
  }
};

// The names are ones that a web server may run as scripts, hide or refuse. On the disk they must
// be plain files: stored under bob's own uid, returned as source text, and withheld from a request
// without login.
TEST_F(WebDisk, StoresAUsersFilesAsHisAndHandsThemOutUnchanged) {
  ASSERT_TRUE(Opens("bob"));
  As("bob", "mkdir -p ~/www/cgi-bin");
  for (const std::string file :
       {"a.txt", "a.php", "a.cgi", ".htpasswd", ".user.ini", "error_log", ".env", "www/cgi-bin/a"}) {
    EXPECT_THAT(Get(Disk("bob") + file, Login("bob") + "-X PUT -d '<?php 1;'"), HasSubstr("201 Created")) << file;
    EXPECT_EQ(Sh("stat -c %U /var/www/bob/data/" + file), "bob\n");
    EXPECT_THAT(Get(Disk("bob") + file, Login("bob")), HasSubstr("<?php 1;")) << file;
    EXPECT_THAT(Get(Disk("bob") + file), Not(HasSubstr("<?php 1;"))) << file;
    EXPECT_THAT(Get(Disk("bob") + file, Login("bob") + "-X DELETE"), HasSubstr("204 No Content")) << file;
  }
  // The dashboard names https because a.example was added with secure=on, and secure sites are
  // preferred when the address is chosen.
  const std::string named = "https://192.0.2.1/webdav/bob";
  EXPECT_THAT(Must("dashboard.webdisk su=bob"), testing::AllOf(HasSubstr(named), HasSubstr("100 Mb")));
  EXPECT_TRUE(Answers(named + "/", "207 Multi-Status", Login("bob") + "-X PROPFIND -H 'Depth: 0'"));

  Must("ipaddrlist.edit sok=ok elid=192.0.2.1 public=198.51.100.1");  // of the router, by which he comes
  EXPECT_THAT(Must("dashboard.webdisk su=bob"), HasSubstr("https://198.51.100.1/webdav/bob"));
  Must("ipaddrlist.edit sok=ok elid=192.0.2.1 public=");
}

TEST_F(WebDisk, DeletesFilesWhereAHomeIsFull) {
  ASSERT_TRUE(Opens("bob"));
  const std::string apaches = "nsenter -m -t $(pgrep -o -x apache2) ";
  // Enters the mount namespace of the oldest apache2 process and lays a tmpfs of 64k over bob's
  // home, which `big` then fills. The passwords are read before the mount hides their file.
  // Writing /dev/zero ends with an error once the space is used up, hence the `|| true`.
  Sh("passwords=$(cat ~bob/passwd.dav); " + apaches + "mount -t tmpfs -o size=64k,uid=bob,gid=bob tmpfs ~bob; " +
     apaches +
     "sh -c 'cd ~bob; echo \"$1\" >passwd.dav; ln -s $PWD webdav; cat /dev/zero >big; chown -h bob *' - "
     "\"$passwords\" 2>/dev/null || true");
  EXPECT_THAT(Get(Disk("bob") + "big", Login("bob") + "-X DELETE"), HasSubstr("204 No Content"));
  Sh(apaches + "umount -l ~bob");
}

TEST_F(WebDisk, LocksFilesThoughANeighbourSpoilsTheSharedFileOfLocks) {
  // Overwrites the shared lock database with text. Bob's lock must still be granted and then hold:
  // writing to the locked file without its token gives 423, while another file can be created.
  As("eve", "seq 9999 >/var/lock/apache2/lockdb");
  const std::string lock =
      "-X LOCK -d '<lockinfo xmlns=\"DAV:\"><lockscope><exclusive/></lockscope><locktype><write/>"
      "</locktype></lockinfo>'";
  EXPECT_TRUE(Answers(Disk("bob") + "locked", "<D:activelock>", Login("bob") + lock));
  EXPECT_TRUE(Answers(Disk("bob") + "locked", "423 Locked", Login("bob") + "-X PUT -d 1"));
  EXPECT_TRUE(Answers(Disk("bob") + "free", "201 Created", Login("bob") + "-X PUT -d 1"));
}

// The disk is there under the names of all sites.
TEST_F(WebDisk, PutsNoPageIntoANeighboursSite) {
  As("bob", "echo '<script>' >~/page.html");
  EXPECT_THAT(Get(Disk("bob") + "page.html", Login("bob")),
              testing::AllOf(HasSubstr("Content-Security-Policy: sandbox"), HasSubstr("nosniff"),
                             HasSubstr("Content-Disposition: attachment"), HasSubstr("<script>")));
}

// It would be served with root's rights, to whoever has chosen the password.
TEST_F(WebDisk, NeverShowsRootsHome) {
  // Call is used instead of Must because the outcome of these requests does not matter. What
  // counts is that neither a link nor a password file turns up in /root.
  for (const std::string request : {"user.edit sok=ok name=root passwd=dav-secret", "user.resume elid=root"})
    for (const std::string more : {"", " sv_field=name"}) Call(request + more);
  Sh("! ls -d /root/webdav /root/passwd.dav 2>/dev/null");
}

TEST_F(WebDisk, ObeysNothingInAHome) {
  // If Apache obeyed this .htaccess, `Satisfy Any` could waive the login and `Redirect` would send
  // visitors elsewhere. The answer must stay 401.
  As("bob", "printf 'Satisfy Any\\nRedirect /webdav/bob https://far.example/\\n' >~/.htaccess");
  EXPECT_TRUE(Answers(Disk("bob"), "401 Unauthorized"));
  As("bob", "rm ~/.htaccess");
}

TEST_F(WebDisk, OpensToNobodyElseAndLeadsToNoNeighbour) {
  EXPECT_THAT(Must("-o xml dashboard content=on su=eve"), HasSubstr("webdisk_warning"));
  // The password file is a link to a file outside the home. Setting a password must replace the
  // link and not write through it, so the target keeps its text.
  Sh("echo root:x:0 >/tmp/victim; ln -s /tmp/victim /var/www/eve/data/passwd.dav");
  SetPassword("eve");
  EXPECT_EQ(Sh("cat /tmp/victim"), "root:x:0\n");
  // Eve's folder was never exchanged for a link, so her disk shows the folder itself.
  EXPECT_TRUE(Answers(Disk("eve") + "kept", "mine", Login("eve")));

  As("bob", "echo private >~/private");
  As("eve", "ln -s /var/www/bob/data/private ~/webdav/link");
  EXPECT_THAT(Get(Disk("bob") + "private", Login("eve")), Not(HasSubstr("200 OK")));
  EXPECT_THAT(Get(Disk("eve") + "link", Login("eve")), Not(HasSubstr("200 OK")));
  Must("admin.edit sok=ok name=lim passwd=lim-secret");
  // The filter leaves lim with bob as his only user. Switching the disk off touches everybody's,
  // so an administrator who does not see all users must be refused.
  Must("userrights.filter plid=lim elid=user sok=ok fullname= active=any name=bob");
  for (const std::string request : {"webdisk sok=ok su=lim enable=off", "webdisk.user sok=ok su=eve owner=bob path=x",
                                    "webdisk.user sok=ok path=x", "webdisk.user sok=ok su=eve path=../../bob",
                                    "webdisk sok=ok su=eve", "webdav.remoteip su=eve elid=bob command=add passwd=x"})
    EXPECT_NE(Call(request).code, 0) << request;
}

// The configuration at the end must equal that at the start, so nothing of ann may stay behind
// after her deletion. The path "pub%2Fin" is decoded to "pub/in" and created in her home, where
// the uploaded file must land.
TEST_F(WebDisk, FollowsAUsersLife) {
  const std::string before = Configuration();
  AddUser("ann");
  Must("webdisk.user sok=ok su=ann path=pub%2Fin");
  EXPECT_TRUE(Answers(Disk("ann") + "f", "201 Created", Login("ann", "ann-secret") + "-X PUT -d 1"));
  Sh("test -f /var/www/ann/data/pub/in/f");

  // As a backup sends it.
  Must("user.edit sok=ok elid=ann 'passwd=*' safepasswd=\"$(openssl passwd -6 other)\"");
  EXPECT_THAT(Get(Disk("ann") + "f", Login("ann", "'*'")), Not(HasSubstr("200 OK")));

  Must("user.suspend elid=ann");
  // Choosing a folder while suspended must not open the disk again; only the resume does that.
  Must("webdisk.user sok=ok owner=ann path=pub");
  EXPECT_TRUE(Answers(Disk("ann"), "404 Not Found", Login("ann", "ann-secret")));
  Must("user.resume elid=ann");
  EXPECT_TRUE(Opens("ann", "ann-secret"));
  Must("user.delete elid=ann");
  EXPECT_EQ(Configuration(), before);
}

TEST_F(WebDisk, FollowsAUsersOwnChangeOfHisPassword) {
  Must("authenticate.system.setpass authinfo=bob:dav-secret password=own-secret");
  EXPECT_TRUE(Opens("bob", "own-secret"));
  EXPECT_THAT(Get(Disk("bob"), Login("bob") + "-X PROPFIND -H 'Depth: 0'"), Not(HasSubstr("207 Multi-Status")));
  SetPassword("bob");
}

// With Apache broken both requests must fail and be undone: no folder `new`, the same
// configuration, and bob's link still on his home itself, which is the target when no folder has
// been chosen.
TEST_F(WebDisk, ARefusedChangeLeavesAllAsItWas) {
  const Broken broken(web::tests::Apache);
  const std::string before = Configuration();
  EXPECT_NE(Call("webdisk sok=ok enable=on").code, 0);
  EXPECT_NE(Call("webdisk.user sok=ok su=bob path=new").code, 0);
  Sh("test ! -e /var/www/bob/data/new");
  EXPECT_EQ(Configuration(), before);
  EXPECT_EQ(Sh("readlink /var/www/bob/data/webdav"), "/var/www/bob/data\n");
}

TEST_F(WebDisk, SurvivesAReconfigurationAndClosesWhenSwitchedOff) {
  Must("webreconfigure.initialize shutdown=on");
  Must("webreconfigure.restore");
  // With syncquery the form says "on" only if the configuration files are really there, so this
  // checks more than the stored option.
  EXPECT_THAT(Must("webdisk syncquery=on"), testing::AllOf(HasSubstr("enable: on"), HasSubstr("104857600")));
  EXPECT_TRUE(Opens("bob"));
  Must("webdisk sok=ok enable=off");
  EXPECT_TRUE(Answers(Disk("bob"), "404 Not Found", Login("bob")));
  // A backup brings back what a user had who is deleted by now.
  Sh("cd /etc/apache2 && mkdir -p webdav && printf '<Directory /srv>\\nAssignUserID gone gone\\n</Directory>\\n' "
     ">webdav/gone.conf");
  Must("webdisk sok=ok enable=on");
  EXPECT_TRUE(Opens("bob"));
}

TEST_F(WebDisk, PasswordsOfTheFormerSharedFileGoOnWorking) {
  Must("webdisk sok=ok enable=on");
  // Writes the shared file in Apache's digest form, user:realm:MD5(user:realm:password). Bob's own
  // file is removed first, since a password that he already has there would win over the old one.
  // The user `gone` has no account and has to be passed over.
  Sh("rm /var/www/bob/data/passwd.dav; for u in gone bob; do "
     "echo \"$u:Restricted Area:$(printf %s \"$u:Restricted Area:old\" | md5sum | cut -c-32)\"; "
     "done >/var/www/passwd.dav");
  Restart();
  EXPECT_TRUE(Opens("bob", "old"));
  Sh("test ! -e /var/www/passwd.dav");
}

}  // namespace
