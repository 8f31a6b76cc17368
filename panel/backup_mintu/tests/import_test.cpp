// Backups come in as a browser sends them, and are restored. The panel is a real one.
#include <kit/panel.h>
#include <libaxo/axostr.h>

using testing::HasSubstr;
using testing::Not;

namespace {

class BackupImportTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "curl pigz quota"})) return;
    InPanel(
        "mknod /dev/loop-control c 10 237; for n in $(seq 0 63); do mknod /dev/loop$n b 7 $n; done;"
        "truncate -s 100M /tmp/homes; mkfs.ext4 -q /tmp/homes; mkdir -p /var/www;"
        "mount -o loop,usrquota,grpquota /tmp/homes /var/www; quotacheck -cugm /var/www;"
        "echo 'Option EnableQuota' >>etc/panvera.conf");
    Restart();
    for (const std::string name : {"ann", "bob"}) AddUser(name);
    InPanel("sbin/webgated 127.0.0.1 1500");
    InPanel(
        "echo hers >/var/www/ann/data/a.txt; cd /var/www/ann/data; mkdir www; ln -s $PWD/a.txt www; "
        "echo \"auto_prepend_file = $PWD/www/wall.php\" >www/.user.ini; chown -hR ann: www");
    Must("scheduler.edit sok=ok su=ann schedule_type=type_basic run_every=every_day command=/var/www/ann/data/www/job");
    Must("backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/all full_count=2 daily_count=2");
    Must("user.edit sok=ok elid=ann backup=on");
    InPanel("sbin/backup2");
    InPanel(Curl("ann", "backup2_fetch") + ">/srv/ann.tgz");
  }

  /// The beginning of a line: that user's browser calls one of the panel's programs.
  static std::string Curl(const std::string& user, const std::string& program) {
    const std::string curl = "curl -ksSL -b /tmp/" + user + " -c /tmp/" + user + " 'https://127.0.0.1:1500/";
    if (InPanel("test -e /tmp/" + user).code != 0) {
      Must("session.newkey username=" + user + " key=0123456789abcdef");
      InPanel(curl + "panvera?func=auth&key=0123456789abcdef'");
    }
    return curl + "mancgi/" + program + "' ";
  }
  static std::string Load(const std::string& user, const std::string& fields) {
    return InPanel(Curl(user, user == "root" ? "backup2_admin_load" : "backup2_load") + fields).text;
  }
  /// What imports have left behind.
  static std::string Left() {
    return InPanel("ls -d /var/www/.allfiles_* var/backup/panvera/.allfiles_* 2>/dev/null").text;
  }
  /// Whether a file of ann's comes to bob, in whose home it isn't yet.
  static void ExpectCame(const std::string& what) {
    EXPECT_TRUE(Soon("cat /var/www/bob/data/a.txt", "hers")) << what;
    EXPECT_TRUE(Soon("stat -c %U /var/www/bob/data/a.txt; rm /var/www/bob/data/a.txt", "bob")) << what;
    EXPECT_EQ(Left(), "") << what;
  }
};

TEST_F(BackupImportTest, ACustomerGetsABackupIntoHisOwnAccount) {
  InPanel("cp /srv/ann.tgz /var/www/bob/data/my.tgz; zcat /srv/ann.tgz >/srv/ann.tar");
  InPanel("cd /srv; (setsid python3 -m http.server 8000 >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("curl -s http://127.0.0.1:8000/", "ann.tgz"));
  const std::string panel = " -F type=type_manager -F manager=" + PanelUrl + " -F user=ann -F password=";
  for (const std::string& fields :
       StringVector{"-F type=type_file -F file=@/srv/ann.tgz", "-F type=type_file -F file=@/srv/ann.tar",
                    "-F type=type_local -F local=/var/www/bob/data/my.tgz",
                    "-F type=type_url -F url=http://127.0.0.1:8000/ann.tgz", panel + "ann-secret"}) {
    EXPECT_THAT(Load("bob", fields), HasSubstr("<h1")) << fields;
    ExpectCame(fields);
  }
  // What names her home there names his here.
  EXPECT_TRUE(
      Soon("cd /var/www/bob/data/www; cat .user.ini; readlink a.txt; stat -c %U a.txt; crontab -l -u bob | grep -c job",
           "auto_prepend_file = /var/www/bob/data/www/wall.php\n/var/www/bob/data/a.txt\nbob\n1\n"));
  EXPECT_THAT(InPanel("crontab -l -u bob").text, HasSubstr("/var/www/bob/data/www/job"));
  const struct {
    std::string fields, told;
  } refused[] = {
      {"-F type=type_file -F file=@/etc/passwd", "no backup that the panel can read"},
      {"-F type=type_url -F url=http://127.0.0.1:8000/none", "could not be fetched"},
      {"-F type=type_local -F local=none.tgz", "There is no file"},
      {"-F type=type_local -F local=../../ann/data/a.txt", "plain file in your home"},
      {"-F type=type_local -F local=link", "plain file in your home"},
      {"-F type=type_local -F local=twice", "plain file in your home"},
      {panel + "wrong", "was not imported"},
      {"-F type=type_manager -F manager=" + PanelUrl + " -F user=root -F password=" + RootPassword,
       "login of the hosting account"},
      {"-F type=other", "other"},
  };
  InPanel("cd /var/www/bob/data; ln -s /srv/ann.tgz link; ln my.tgz twice");
  for (const auto& c : refused) EXPECT_THAT(Load("bob", c.fields), HasSubstr(c.told)) << c.fields;
  // The folder around his home is his too.
  InPanel("cp /srv/ann.tgz /var/www/ann/data; cd /var/www/bob && mv data aside && ln -s ../ann/data data");
  EXPECT_THAT(Load("bob", "-F type=type_local -F local=ann.tgz"), HasSubstr("could not be used"));
  InPanel("cd /var/www/bob && rm data ../ann/data/ann.tgz && mv aside data");
  InPanel("head -c -20 /srv/ann.tgz >/srv/cut.tgz");
  Load("bob", "-F type=type_file -F file=@/srv/cut.tgz");
  EXPECT_EQ(Left(), "");
  EXPECT_EQ(InPanel("ls var/backup/panvera/bob/custom").text, "custom.bob.info\ncustom.bob.tgz\n");  // the last good
  EXPECT_THAT(InPanel("cat var/backup/panvera/bob/custom/*.info").text, HasSubstr("finished"));
}

/// The panel's archiver finds two files in this archive. To tar the first one is shorter, and a link stands behind it
/// where root's next program writes the name of the second one: a line for cron.
TEST_F(BackupImportTest, AnArchiveWithTwoMeaningsWritesNothingAsRoot) {
  InPanel(R"sh(mkdir -p /etc/cron.d; python3 - <<'END'
import gzip, tarfile
def member(name, kind, content, link=""):
  header = tarfile.TarInfo(name)
  header.type, header.size, header.linkname = kind, len(content), link
  return header.tobuf(tarfile.USTAR_FORMAT) + content + bytes(-len(content) % 512)
with gzip.open("/srv/twice.tgz", "wb") as archive:
  archive.write(member("first", b"g", b"13 size=1024\n") + member("second", b"g", b"13 comment=x\n") +
                member(".system/metadata.xml", b"0", b'<doc><elem name="x"/></doc>') +
                member("own", b"2", b"", "/etc/cron.d/mine") +
                member("own size", b"x", b"10 size=1\n") + member("* * * * * root id >/run/won", b"0", b"x") + bytes(1024))
END
rm -f var/backup2_restore_report.bob.xml)sh");
  EXPECT_THAT(Load("bob", "-F type=type_file -F file=@/srv/twice.tgz"), HasSubstr("<h1"));
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.bob.xml", "finalized"));
  EXPECT_EQ(InPanel("find /etc/cron.d -name mine -exec cat {} +").text, "");
}

/// The panel's storage deletes others' older backups to make room for it.
TEST_F(BackupImportTest, ABackupIsNoLargerThanTwiceItsOwnersDiskSpace) {
  Must("user.edit sok=ok elid=bob limit_quota=1");
  InPanel("cd /srv; cp ann.tgz ann.big; truncate -s 3M ann.big");
  EXPECT_THAT(Load("bob", "-F type=type_file -F file=@/srv/ann.big"), HasSubstr("larger than your disk space"));
  // Nor while it comes: its server may never end.
  InPanel(R"sh((setsid python3 -c 'import socket; server = socket.create_server(("127.0.0.1", 8004)); kept = []
while True:
    kept.append(server.accept()[0]); kept[-1].recv(9999)
    try: kept[-1].sendall(b"HTTP/1.0 200 OK\r\n\r\n" + bytes(4 << 20))
    except OSError: pass' >/dev/null 2>&1 &))sh");
  ASSERT_TRUE(Soon("ss -ltn", "127.0.0.1:8004"));
  const std::string endless = "-m 30 -F type=type_url -F url=http://127.0.0.1:8004/";
  EXPECT_THAT(Load("bob", endless), HasSubstr("larger than your disk space"));
  // A file in his home stays his: once its size is known he lets it grow, by a hole that takes no room of his.
  InPanel(R"sh(cp /srv/ann.tgz /var/www/bob/data/grown.tgz; mv sbin/tvotar sbin/archiver; cat >sbin/tvotar <<'END'
#!/bin/bash
truncate -s 30M /var/www/bob/data/grown.tgz
exec -a tvotar sbin/archiver "$@"
END
chmod +x sbin/tvotar)sh");
  EXPECT_THAT(Load("bob", "-F type=type_local -F local=grown.tgz"), HasSubstr("<h1"));
  ExpectCame("what has grown");
  InPanel("mv sbin/archiver sbin/tvotar; rm /var/www/bob/data/grown.tgz");
  EXPECT_EQ(InPanel("find /srv/all/bob -size +2M").text, "");
  Must("user.edit sok=ok elid=bob limit_quota=");
}

/// Whose browser follows a link of somebody else's page doesn't lose what he has.
TEST_F(BackupImportTest, OnlyTheFormOfThePanelBeginsAnImport) {
  const std::string form = "-F type=type_file -F file=@/srv/ann.tgz ";
  EXPECT_THAT(Load("bob", form + "-H 'Sec-Fetch-Site: cross-site'"), HasSubstr("<error>"));
  EXPECT_THAT(Load("bob", form + "-H 'Origin: https://bob.example'"), HasSubstr("<error>"));
  EXPECT_THAT(Load("bob", ""), HasSubstr("<error>"));
  EXPECT_THAT(InPanel("curl -ksS https://127.0.0.1:1500/mancgi/backup2_load -F auth=123 " + form).text,
              HasSubstr("<error>"));
  EXPECT_THAT(InPanel(Curl("bob", "backup2_admin_load") + form).text, HasSubstr("may not use this page"));
  EXPECT_NE(InPanel("test -e /var/www/bob/data/a.txt").code, 0);
}

TEST_F(BackupImportTest, ItGoesOnWithoutTheBrowser) {
  InPanel("mkdir /var/www/.allfiles_killed; cp /srv/ann.tgz /var/www/.allfiles_killed");
  // The other panel puts the backup together meanwhile.
  Load("bob", "-m 0.5 -F type=type_manager -F user=ann -F password=ann-secret -F manager=" + PanelUrl);
  ExpectCame("without a browser");
  InPanel("rm /var/www/ann/data/a.txt");
  Load("root", "-m 0.5 -F overwrite_mode=append -F type=type_manager -F user=root -F users=ann -F password=" +
                   std::string(RootPassword) + " -F manager=" + PanelUrl);
  EXPECT_TRUE(Soon("cat /var/www/ann/data/a.txt", "hers"));

  // A slow server has nothing for him. Nobody reads the answer, so the report tells.
  InPanel(
      "(setsid python3 -c 'import socket, time; server = socket.create_server((\"127.0.0.1\", 8001))\n"
      "while True:\n client = server.accept()[0]; client.recv(9999); time.sleep(1)\n"
      " client.sendall(b\"HTTP/1.0 200 OK\\r\\n\\r\\nnothing\"); client.close()' >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("ss -ltn", "127.0.0.1:8001"));
  Load("bob", "-m 0.5 -F type=type_url -F url=http://127.0.0.1:8001/");
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.bob.xml", "local_extract_username_failed"));
  EXPECT_THAT(Must("backup2.report su=bob"), HasSubstr("no backup that the panel can read"));
}

/// Through a server of his own he decides when an import comes to its end.
TEST_F(BackupImportTest, NothingComesFromAnAdministratorWhoIsSuspendedMeanwhile) {
  Must("admin.edit sok=ok name=finn passwd=finn-secret");
  InPanel(R"sh(cat >/tmp/slow.py <<'END'
import http.server, os, time
class Slow(http.server.BaseHTTPRequestHandler):
    def do_HEAD(self): self.send_error(405)
    def do_GET(self):
        open('/tmp/asked', 'w').close()
        while not os.path.exists('/tmp/go'): time.sleep(0.1)
        self.send_response(200); self.end_headers()
        self.wfile.write(open('/srv/ann.tgz', 'rb').read())
http.server.HTTPServer(('127.0.0.1', 8002), Slow).serve_forever()
END
(setsid python3 /tmp/slow.py >/dev/null 2>&1 &))sh");
  ASSERT_TRUE(Soon("ss -ltn", "127.0.0.1:8002"));
  const auto begin = [](const std::string& program) {
    InPanel("rm -f /tmp/asked /tmp/go; echo new >/var/www/ann/data/a.txt");
    InPanel(Curl("finn", program) + "-m 0.5 -F type=type_url -F url=http://127.0.0.1:8002/a -F overwrite_mode=replace");
    ASSERT_TRUE(Soon("ls /tmp/asked"));
  };
  begin("backup2_admin_load");
  InPanel("touch /tmp/go");
  EXPECT_TRUE(Soon("cat /var/www/ann/data/a.txt", "hers"));
  EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2_admin_load|[s]bin/restore2'"));

  // He may also have begun it as the customer, or have let himself in as one.
  const std::string key = "key=fedcba9876543210";
  for (const StringVector& steps :
       {StringVector{}, {"su&elid=ann"}, {"session.newkey&username=ann&" + key, "auth&" + key}}) {
    for (const std::string& step : steps)
      InPanel("curl -ks -b /tmp/finn -c /tmp/finn 'https://127.0.0.1:1500/panvera?out=xml&func=" + step + "'");
    const std::string program = steps.empty() ? "backup2_admin_load" : "backup2_load";
    begin(program);
    Must("admin.suspend elid=finn");
    InPanel("touch /tmp/go");
    EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2_(admin_)?load|[s]bin/restore2'"));
    EXPECT_EQ(InPanel("cat /var/www/ann/data/a.txt").text, "new\n") << steps.size();
    Must("admin.resume elid=finn");
    InPanel("rm /tmp/finn");
    Curl("finn", program);
  }

  // A customer's own may name any function of his, such as those that open his sites again.
  AddUser("zoe");
  const auto load = [] {
    InPanel("rm -f /tmp/asked /tmp/go");
    Load("zoe", "-m 0.5 -F type=type_url -F url=http://127.0.0.1:8002/a");
    ASSERT_TRUE(Soon("ls /tmp/asked"));
  };
  load();
  Must("user.suspend elid=zoe");
  InPanel("touch /tmp/go");
  EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2_load|[s]bin/restore2'"));
  EXPECT_THAT(Must("scheduler su=zoe"), Not(HasSubstr("www/job")));
  Must("user.resume elid=zoe");
  InPanel("rm /tmp/zoe");

  // Whoever gets a deleted customer's name gets nothing of what still comes.
  load();
  Must("user.delete elid=zoe");
  ASSERT_TRUE(Soon("! id zoe && ! test -e /var/www/zoe"));
  AddUser("zoe");
  InPanel("touch /tmp/go");
  EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2_load|[s]bin/restore2'"));
  EXPECT_EQ(InPanel("ls /var/www/zoe/data/a.txt var/backup/panvera/zoe 2>/dev/null").text, "");
}

/// Each has the whole room when it begins, and all together would fill the disk for everybody.
TEST_F(BackupImportTest, SomeAtOnceLeaveRoomForOthers) {
  InPanel(R"sh(cat >/tmp/endless.py <<'END'
import http.server, time
class Endless(http.server.BaseHTTPRequestHandler):
    def do_HEAD(self): self.send_error(405)
    def do_GET(self):
        self.send_response(200); self.end_headers(); time.sleep(3)
        for _ in range(28): self.wfile.write(bytes(1 << 20))
        time.sleep(20)
http.server.ThreadingHTTPServer(('127.0.0.1', 8003), Endless).serve_forever()
END
systemd-run -q --unit=endless python3 /tmp/endless.py)sh");
  ASSERT_TRUE(Soon("ss -ltn", "127.0.0.1:8003"));
  for (int i = 0; i < 3; ++i) Load("bob", "-m 0.5 -F type=type_url -F url=http://127.0.0.1:8003/");
  InPanel("sleep 5");
  EXPECT_EQ(InPanel("runuser -u ann -- head -c 1M /dev/zero >/var/www/ann/data/new").code, 0);
  InPanel("systemctl stop endless; rm /var/www/ann/data/new");
  EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2_load'"));
}

/// An archive can hold a thousand times its size.
TEST_F(BackupImportTest, AFullDiskIsNoBrokenBackup) {
  InPanel("sh " + testkit::SourceDir() +
          "/panel/backup_common/cpanel/tests/account.sh /srv/large.tgz 'head -c 200M /dev/zero >homedir/zeros';"
          "mount -t tmpfs -o size=100m tmpfs /var/www; mkdir -p /var/www/bob/data");
  EXPECT_THAT(Load("bob", "-F type=type_file -F file=@/srv/large.tgz"), HasSubstr("no room to unpack"));
  EXPECT_EQ(Left(), "");
  InPanel("umount /var/www");
}

TEST_F(BackupImportTest, AnAdministratorImportsAnybody) {
  InPanel(
      "mkdir -p /srv/in/.system; cd /srv/in; for u in root eve carl; do sed \"s/X/$u/\" >.system/metadata.xml <<<"
      "'<doc><elem name=\"user.edit\" elid=\"X\"><param name=\"name\">X</param></elem></doc>';"
      "tar czf $u.tgz .system; done; rm -r .system");
  Must("admin.edit sok=ok name=eve passwd=eve-secret");
  for (const std::string user : {"root", "eve"})
    EXPECT_THAT(Load("root", "-F type=type_file -F file=@/srv/in/" + user + ".tgz"), HasSubstr("exists")) << user;

  // Somebody else may have his name.
  InPanel("echo changed >/var/www/ann/data/a.txt");
  const std::string from_folder = "-F type=type_local -F local=/srv/in", known = " -F overwrite_mode=";
  EXPECT_THAT(Load("root", from_folder + "/../ann.tgz"), HasSubstr("an account ann already"));
  InPanel("rm var/backup2_restore_report.root.xml");
  EXPECT_THAT(Load("root", from_folder + "/../../var"), HasSubstr("no backup that the panel can read"));
  EXPECT_THAT(Must("backup2.superlist"), Not(HasSubstr("backup2_load_success")));
  // She gets what is missing. A folder may stand behind its files, as in the download of a weekday.
  InPanel(
      "cd /srv; mkdir -p data/late; touch data/late/a; chmod 750 data/late; gzip -dc ann.tgz >late.tar;"
      "tar --no-recursion -rf late.tar data/late/a data/late; gzip late.tar");
  EXPECT_THAT(Load("root", from_folder + "/../late.tar.gz" + known + "append"), HasSubstr("<h1"));
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.root.xml", "finalized"));
  EXPECT_EQ(InPanel("cat /var/www/ann/data/a.txt; stat -c %a /var/www/ann/data/late").text, "changed\n750\n");

  // A folder: what is no backup of somebody who may have one stands in the report, and the others come.
  InPanel(
      "rm /var/www/ann/data/a.txt; cd /srv/in; cp /srv/ann.tgz .; mkdir .system; cat >.system/metadata.xml <<<"
      "'<doc><elem name=\"user.edit\" elid=\"bob\"><param name=\"name\">bob</param></elem><list name=\"webdomain\">"
      "<elem name=\"webdomain.edit\" elid=\"far.example\"/></list></doc>'; tar czf bob.tgz .system; rm -r .system");
  // Strangers with their names keep what they have imported before.
  AddUser("acct");
  InPanel("sh " + testkit::SourceDir() + "/panel/backup_common/cpanel/tests/account.sh /srv/in/cpanel.tgz");
  Load("acct", "-F type=type_file -F file=@/srv/ann.tgz");
  Load("bob", "-F type=type_file -F file=@/srv/ann.tgz");
  ASSERT_TRUE(Soon("cat var/backup2_restore_report.bob.xml", "finalized"));
  const std::string stored = "cat var/backup/panvera/{acct,bob}/custom/*.info; ls -l --full-time /srv/all/{acct,bob}/*",
                    before = InPanel(stored).text;
  EXPECT_THAT(before, HasSubstr("finished"));
  EXPECT_THAT(Load("root", from_folder + known + "replace"), HasSubstr("<h1"));
  EXPECT_TRUE(Soon("cat /var/www/ann/data/a.txt", "hers"));
  EXPECT_TRUE(Soon("cat var/backup2_restore_report.root.xml", "finalized"));
  EXPECT_THAT(Must("backup2.report"), AllOf(HasSubstr("eve"), HasSubstr("root"), HasSubstr("an account acct already"),
                                            HasSubstr("an account bob already")));
  EXPECT_EQ(InPanel("ls /srv/in").text, "ann.tgz\nbob.tgz\ncarl.tgz\ncpanel.tgz\neve.tgz\nroot.tgz\n");

  // The same when none of the others can be taken.
  InPanel("rm /srv/in/ann.tgz /srv/in/carl.tgz var/backup2_restore_report.root.xml");
  const std::string page = Load("root", from_folder + known + "replace");
  EXPECT_THAT(page + Must("backup2.report"), HasSubstr("an account bob already"));
  EXPECT_EQ(InPanel(stored).text, before);
  EXPECT_EQ(Left(), "");
}

/// By their addresses the programs could be called without the panel's pages.
TEST_F(BackupImportTest, AnAdministratorHasOnlyHisRights) {
  Must("admin.edit sok=ok name=dora passwd=dora-secret");
  const std::string day = str::Trim(InPanel("cd /srv/all/ann; ls -d 20*").text),
                    fetch = Curl("dora", "backup2_fetch?elid=ann&plid=" + day) + "| head -c 2 | od -An -tx1",
                    load = Curl("dora", "backup2_admin_load") + "-F type=type_file -F file=@/srv/ann.tgz";
  EXPECT_EQ(InPanel(fetch).text, " 1f 8b\n");

  // Whom he brings has no more from him than one whom he makes.
  Must("userrights.fields.suspend plid=dora/user.edit elid=limit_shell");
  InPanel(
      "mkdir -p /srv/new/.system; cd /srv/new; cat >.system/metadata.xml <<<'<doc><elem name=\"user.edit\" "
      "elid=\"gil\"><param name=\"fullname\">Gil</param><param name=\"limit_shell\">on</param></elem></doc>'; "
      "tar czf gil.tgz .system");
  InPanel(Curl("dora", "backup2_admin_load") + "-F type=type_file -F file=@/srv/new/gil.tgz");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera user", "Gil"));
  EXPECT_THAT(Must("-o xml user.edit elid=gil"), Not(HasSubstr("<limit_shell>on")));

  for (const char* page : {"download", "import"})
    Must(std::string("userrights.suspend plid=dora elid=backup2.superlist.") + page);
  EXPECT_NE(InPanel(fetch).text, " 1f 8b\n");
  const std::string stored = "ls -l --full-time var/backup/panvera/ann/custom 2>&1", before = InPanel(stored).text;
  EXPECT_THAT(InPanel(load).text, HasSubstr("may not"));
  EXPECT_EQ(InPanel(stored).text, before);

  // Nor do they give him more when he enters a customer.
  InPanel("cp /tmp/dora /tmp/dora_as_ann");
  InPanel(Curl("dora_as_ann", "../panvera?func=su&elid=ann&auth='$(tail -n 1 /tmp/dora | cut -f 7)'"));
  const std::string hers = Curl("dora_as_ann", "backup2_fetch") + "| head -c 2 | od -An -tx1";
  EXPECT_EQ(InPanel(hers).text, " 1f 8b\n");
  Must("userrights.suspend plid=dora elid=backup2.list.download");
  EXPECT_NE(InPanel(hers).text, " 1f 8b\n");
}

TEST_F(BackupImportTest, BackupsOfThisPanelAreTakenOverAsTheyAre) {
  const std::string day = str::Trim(InPanel("cd /srv/all/ann; ls -d 20*").text),
                    index = "var/backup/panvera/ann/" + day;
  InPanel("cp -r /srv/all/ann/" + day + " /srv/old; mv " + index + " /srv/index; rm -r /srv/all/ann/" + day);

  // Not where a customer can have written them. Of an archive that lies there comes nothing but itself.
  const std::string his = "/var/www/bob/data/old", load_his = "-F type=type_local -F local=" + his;
  InPanel("cp -r /srv/old " + his + "; chown bob " + his);
  EXPECT_THAT(Load("root", load_his), HasSubstr("Others than root"));
  EXPECT_THAT(Load("root", load_his + "/F" + day + ".ann.tgz"), HasSubstr("an account ann already"));
  EXPECT_NE(InPanel("rm -r " + his + "; ls " + index).code, 0);

  // Somebody else of that name would see them in his list.
  const std::string load = "-F type=type_local -F local=/srv/old";
  Load("root", load);
  EXPECT_THAT(Must("backup2.report"), HasSubstr("an account ann already"));
  EXPECT_NE(InPanel("ls " + index).code, 0);

  // One answer can't say of two who they are. A file stands for its user's backups alone.
  const std::string known = " -F overwrite_mode=append";
  const std::string bobs = "var/backup/panvera/bob/" + day;
  InPanel("rm -rf " + bobs + "; cd /srv/old; for f in *.ann.tgz; do cp $f ${f%ann.tgz}bob.tgz; done;" +
          "sed s/ann/bob/g " + day + ".ann.info >" + day + ".bob.info");
  Load("root", load + known);
  EXPECT_THAT(Must("backup2.report"), AllOf(HasSubstr("an account ann already"), HasSubstr("an account bob already")));
  EXPECT_NE(InPanel("ls " + index).code, 0);
  EXPECT_THAT(Load("root", load + "/F" + day + ".ann.tgz" + known), HasSubstr("<h1"));
  EXPECT_EQ(InPanel("ls " + index).code, 0);
  EXPECT_NE(InPanel("ls " + bobs).code, 0);

  InPanel("rm -r /srv/old/*.bob.* /srv/all/ann/" + day + " " + index);
  EXPECT_THAT(Load("root", load + known), HasSubstr("<h1"));
  EXPECT_THAT(Must("backup2.superlist"), HasSubstr("backup2_load_listed")) << "nothing is restored yet";
  EXPECT_EQ(InPanel("stat -c %U /srv/old/* | sort -u").text, "root\n");  // they are still the administrator's
  EXPECT_EQ(InPanel("diff -r /srv/old /srv/all/ann/" + day + "; diff -r -x .backup.inuse /srv/index " + index).text,
            "");
  InPanel("rm -f /var/www/ann/data/a.txt; sbin/restore2 --user ann --report-owner root --date " + day);
  EXPECT_EQ(InPanel("cat /var/www/ann/data/a.txt").text, "hers\n");

  Load("root", load);
  EXPECT_THAT(Must("backup2.report"), HasSubstr("has a backup of ann from " + day + " already"));
  InPanel("printf '\\nkey_hash=other' >>/srv/old/*.info");
  EXPECT_THAT(Load("root", load), HasSubstr("another archive password"));
}

}  // namespace
