// A customer with all that hosting has, saved by the older backups, deleted, and brought back on a server that knows
// nothing but the storage.
#include <libaxo/axoxml.h>
#include <storage/own_files.h>

#include <algorithm>

#include "hosting.h"

namespace {

using testing::HasSubstr;

struct OldBackup : trials::HostingTest {
  static void SetUpTestSuite() {
    HostingTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    Sh("echo 'Option EnableOldBackup' >>etc/panvera.conf");
    Restart();
    for (const char* name : {"amy", "keep"}) AddUser(name, Unlimited + std::string(" limit_php_mode_fcgi_nginxfpm=on"));
    Must("ftp.user.edit sok=ok su=keep name=keep_ftp passwd=keep-secret home=/");
  }

  /// An account of another customer's, which is as good as one elsewhere.
  static void AddStorage() {
    Must(
        "backup.storages.edit sok=ok type=ftp url=ftp://192.0.2.1/kept username=keep_ftp password=keep-secret "
        "name=kept "
        "search_backups=on");
  }
  static std::string Sql(const std::string& name) {
    return str::Replace("mariadb --no-defaults -u @_all -p@-secret @_all -N -e ", "@", name);
  }
  static std::string Storage() {
    return axo_xml::XmlString(Must("-o xml backup.storages")).GetNode("/doc/elem/id").Str();
  }
};

TEST_F(OldBackup, BringsACustomerBackToAnEmptyServer) {
  for (const char* call :
       {"domain.edit name=alone.example ip=192.0.2.7",
        "db.edit server=MySQL name=amy_my username=amy_my password=amy-secret",
        "webdomain.edit name=amy.example ipsrc=manual ipaddrs=192.0.2.1 secure=on php=on "
        "php_mode=php_mode_fcgi_nginxfpm email=master@amy.example",
        "webdomain.error.edit plid=amy.example code=404 uri=/missing.html", "emaildomain.edit name=amy.example dkim=on",
        "email.edit name=box domainname=amy.example passwd=amy-secret",
        "ftp.user.edit name=amy_ftp passwd=amy-secret home=/www",
        "ftp.user.edit name=amy_shut passwd=amy-secret home=/www", "ftp.user.suspend elid=amy_shut",
        "phpconf.settings plid=native elid=native memory_limit=96",
        "scheduler.edit schedule_type=type_basic run_every=every_day time_hour=5 time_min=6 command='date, true'",
        "scheduler.prop mailto=master@amy.example path=/usr/bin:/srv/bin"})
    Must(call + std::string(" sok=ok su=amy"));
  Must("letsencrypt.backup.set sok=ok su=amy cert_name=amy.example domain_name=amy.example verified=on can_renew=on");
  Must("domain.edit sok=ok su=keep name=agency.example ip=192.0.2.1");
  Must("webdomain.edit sok=ok owner=amy name=agency.example");
  // Whom the form's defaults allow no zones.
  AddUser("ned", "limit_webdomains=1 limit_emaildomains=1");
  for (const char* kind : {"webdomain", "emaildomain"})
    Must(kind + std::string(".edit sok=ok su=ned name=ned.example"));
  Must("userrights.group.edit sok=ok name=few level=level_16");
  Must("userrights.group.users.resume plid=few elid=amy");
  Must("dnsparam sok=ok usednssec=on");
  Must("domain.edit sok=ok su=amy elid=alone.example dnssec=on");
  const std::string root = "/var/www/amy/data/www/amy.example/";
  Sh("echo '<?php echo 6*7, ini_get(\"memory_limit\");' >" + root + "index.php; echo lost >" + root +
     "missing.html; chown amy: " + root + "*");
  const std::string sql = "mariadb --no-defaults -u amy_my -pamy-secret amy_my -N -e ";
  Sh(sql + "'CREATE TABLE t (a TEXT); INSERT INTO t VALUES (\"kept\")'");

  Sh("swaks --server 192.0.2.1 --from friend@far.example --to box@amy.example --h-Subject kept >&2");
  const std::string box = "curl -sSk -m 30 -u box@amy.example:amy-secret imaps://192.0.2.1/INBOX";

  const std::pair<std::string, const char*> doors[] = {
      {box + " -X 'SEARCH SUBJECT kept'", "SEARCH 1"},
      {"curl -sSk -m 30 --connect-to ::192.0.2.1: https://amy.example/index.php", "4296M"},
      {"curl -sSk -m 30 --connect-to ::192.0.2.1: https://amy.example/nothing.php", "lost"},
      {"curl -sS -m 30 ftp://amy_ftp:amy-secret@192.0.2.1/", "amy.example"},
      {sql + "'SELECT a FROM t'", "kept"},
      {"dig +short @192.0.2.1 alone.example", "192.0.2.7"},
      {"sbin/axoctl -m panvera userrights.group.users elid=few | grep amy", "on"},
      {"sbin/axoctl -m panvera -o xml sslcert su=amy", "<letsencrypt>"},
      {"sbin/axoctl -m panvera webdomain", "ned.example"},
      {"sbin/axoctl -m panvera emaildomain", "ned.example"},
      {"sbin/axoctl -m panvera domain.record su=amy elid=amy.example | grep -Fc \"$(sbin/axoctl -m panvera "
       "emaildomain.edit su=amy elid=amy.example | grep -o 'p=M[^ ]*')\"",
       "1"},  // the key with which her mail is signed
      {"crontab -u amy -l", "date, true"},
      {"crontab -u amy -l", "/srv/bin"},
      {"sbin/axoctl -m panvera whoami authinfo=amy:amy-secret", "amy"},
  };
  for (const auto& [door, behind] : doors) EXPECT_TRUE(Soon(door, behind));
  const std::string signing = "dig +short @192.0.2.1 alone.example DNSKEY | sort | grep 257";
  Until(signing);
  const std::string keys = Sh(signing);  // her registrar vouches for these

  AddStorage();
  Must(
      "backup.plan.edit sok=ok id=night name=Nightly module_user=on backup_type=full archiver=tgz storage=1 dlimit=9 "
      "wlimit=8 mlimit=7 rewrite_today=on");
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan night backup"), HasSubstr("<ok/>"));
  const std::string id = str::Trim(Sh("ls /var/www/keep/data/kept | sed -n s/backup_//p"));
  for (const char* name : {"amy", "ned"}) Must("user.delete elid=" + std::string(name));
  Must("backup.dropsettings sok=ok");
  AddStorage();
  // The lost server had Apache for PHP, and an older version of that.
  Sh("sed -i 's/>php_mode_fcgi_nginxfpm/>php_mode_mod/w /dev/stdout' etc/.panvera-backup/backups/*/webdomain-amy* | "
     "grep -q mod; sed -i 's/<limit_php_fpm_version[^_].*/<limit_php_fpm_version>tvo-php74<\\/limit_php_fpm_version>/"
     "w /dev/stdout' etc/.panvera-backup/backups/*/user-amy* | grep -q 74");
  // First to where nothing is, then over what has changed since.
  for (const std::string behavior : {"skip_existant", "edit_existant"}) {
    EXPECT_THAT(Sh("sbin/backuprun -m panvera --backup " + id + " --behavior " + behavior +
                   " --data 'user-amy--, user-ned--' restore"),
                HasSubstr("<ok/>"));
    ASSERT_EQ(Sh("grep WARN var/backuprun.log || true"), "") << Must("problems");
    for (const auto& [door, behind] : doors) EXPECT_TRUE(Soon(door, behind)) << behavior;
    EXPECT_TRUE(Soon(signing, keys)) << behavior;
    EXPECT_THAT(Sh("sbin/axoctl -m panvera ftp.user | grep amy_shut"), HasSubstr(" off"));
    // Mail programs may know letters that have come since, by the next numbers.
    EXPECT_GT(std::stol(Sh(box + " -X 'STATUS INBOX (UIDNEXT)' | grep -Eo '[0-9]+'")), 100'000'000) << behavior;
    EXPECT_EQ(Sh(box + " -X 'SEARCH ALL'"), "* SEARCH 1\r\n") << behavior;
    Sh(box + " -X 'STORE 1 +FLAGS (\\Seen)' >&2");  // its file gets another name
    Sh("echo changed >" + root + "index.php; rm " + root + "missing.html; crontab -r -u amy");
    Sh(sql + "'DELETE FROM t'");
    Must("webdomain.edit sok=ok su=amy elid=amy.example php=off");
    for (const char* state : {"off", "on"})
      Must("emaildomain.edit sok=ok su=amy elid=amy.example dkim=" + std::string(state));
    // He pays for more by now.
    Must("user.edit sok=ok elid=ned limit_webdomains=3 limit_emaildomains=1");
    Must("webdomain.edit sok=ok su=ned name=" + str::Replace(behavior, "_", "."));
  }
  for (const char* call : {"email.delete elid=box@amy.example", "webdomain.delete elid=amy.example"}) Must(call);
  Sh("sbin/backuprun -m panvera --backup " + id +
     " --behavior skip_existant --data 'email-box@amy.example-amy-, webdomain-amy.example-amy-' restore");
  EXPECT_EQ(Sh("cat " + root + "index.php"), "changed\n") << "a deleted site has left its folder";
  EXPECT_TRUE(Soon(doors[0].first, doors[0].second)) << "a mailbox comes back with its letters";

  // A job that mirrors her site elsewhere would delete there what is missing here. A PHP that this server lacks has no
  // files, and a site does without its certificate.
  const std::string lists = " etc/.panvera-backup/backups/*/", jobs = "crontab -l -u amy | grep date";
  const std::pair<std::string, std::string> lost[] = {
      {"sed -i s/plid=native/plid=old/" + lists + "phpconf-amy*; sed -i 's/<crt>.*/<crt>x<\\/crt>/'" + lists +
           "sslcert-amy*",
       jobs + " && sbin/axoctl -m panvera webdomain | grep amy.example"},
      {"rm /var/www/keep/data/kept/backup_" + id + "/amy/webdomain-*.tgz", "! " + jobs}};
  Must("domain.delete elid=agency.example");  // its owner is to come later
  for (const auto& [lose, then] : lost) {
    Must("user.delete elid=amy");
    Sh(lose);
    Sh("sbin/backuprun -m panvera --backup " + id + " --behavior skip_existant --data user-amy-- restore");
    Sh(then);
    EXPECT_THAT(Must("domain"), testing::Not(HasSubstr("agency.example")));
  }
  Sh("grep -qa 'a job that mirrors it' etc/panvera_problems.db*");
}

TEST_F(OldBackup, TakesNoDomainFromWhoHasItByNow) {
  Must("backup.dropsettings sok=ok");
  for (const char* call :
       {"webdomain.edit name=sold.example", "webdomain.edit name=blog.sold.example",
        "emaildomain.edit name=sold.example", "webdomain.edit name=lost.example aliases=other.example"})
    Must(call + std::string(" sok=ok su=amy"));
  AddStorage();
  Must("backup.plan.edit sok=ok id=names name=Names module_user=on backup_type=full archiver=tgz dlimit=9 storage=" +
       Storage());
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan names backup"), HasSubstr("<ok/>"));
  const std::string id = str::Trim(Sh("ls /var/www/keep/data/kept | sed -n s/backup_//p | tail -n 1"));
  for (const char* call : {"emaildomain.delete elid=sold.example", "webdomain.delete elid=blog.sold.example",
                           "webdomain.delete elid=sold.example", "webdomain.delete elid=lost.example"})
    Must(call + std::string(" su=amy"));
  const std::string all =
      "for list in domain webdomain emaildomain; do sbin/axoctl -m panvera $list su=amy; done | "
      "grep -Eo '[a-z.]*(sold|lost).example' | sort -u";
  ASSERT_EQ(Sh(all + "; true"), "");
  // His name servers are elsewhere, and so he has no zone here.
  for (const char* name : {"sold.example", "other.example"})
    Must("webdomain.edit sok=ok su=keep name=" + std::string(name));
  Must("domain.delete su=keep elid=sold.example");
  Sh("sbin/backuprun -m panvera --backup " + id + " --behavior skip_existant --data user-amy-- restore");
  EXPECT_EQ(Sh(all), "lost.example\n");
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("A restore is not complete"));
  EXPECT_THAT(Must("webdomain su=amy"), HasSubstr("lost.example")) << "without the name that it shared";

  // What an administrator has given him comes back, but so would what he had added where the backup lies.
  Must("webdomain.edit sok=ok owner=amy name=given.sold.example");
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan names backup"), HasSubstr("<ok/>"));
  Must("webdomain.delete su=amy elid=given.sold.example");
  Sh("sed -i 's/>given.sold/>Given.SOLD/' etc/.panvera-backup/backups/backup_*/webdomain-given*");
  Sh("sbin/backuprun -m panvera --backup $(ls /var/www/keep/data/kept | sed -n s/backup_//p | tail -n 1) "
     "--behavior skip_existant --data user-amy-- restore");
  EXPECT_EQ(Sh(all), "given.sold.example\nlost.example\n");
  EXPECT_EQ(Sh("grep -ohaE 'in somebody else.s domain.*' etc/panvera_problems.db* | sort -u | wc -l"), "1\n");

  // At the server's own name browsers send a super administrator's log-in. Only he gives it away, and by hand.
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  const std::string last = str::Trim(Sh("ls etc/.panvera-backup/backups | sed -n s/backup_//p | tail -n 1"));
  Must("webdomain.delete su=amy elid=given.sold.example");
  Sh("sed -i 's/given.sold.example/server.example/gI; s/aliases>.*</aliases></' etc/.panvera-backup/backups/backup_" +
     last + "/webdomain-*");
  for (const std::string who : {"low", "root"}) {
    Must("backupdata.restore sok=ok behavior=edit_existant elid=user-amy-- version=" + last + " su=" + who);
    Until("! pgrep -f [b]ackuprun");
    EXPECT_THAT(Must("webdomain su=amy"), testing::Not(HasSubstr("server.example"))) << who;
  }

  // Nor does he give her more than he may.
  Must("userrights.fields.suspend plid=low/user.edit elid=limit_shell");
  Sh("sed -i 's/<limit_shell>[^<]*/<limit_shell>on/w /dev/stdout' etc/.panvera-backup/backups/backup_" + last +
     "/user-amy* | grep -q on");
  Must("user.delete elid=amy");
  Must("backupdata.restore sok=ok behavior=skip_existant elid=user-amy-- version=" + last + " su=low");
  Until("! pgrep -f [b]ackuprun");
  EXPECT_THAT(Sh("getent passwd amy"), HasSubstr("/bin/date"));

  // That nobody could change a backup doesn't tell whether the panel has got the name since.
  Must("backup.dropsettings sok=ok");
  Must("backup.storages.edit sok=ok type=local path=/srv/names name=disk");
  Must("backup.plan.edit sok=ok id=disk name=Disk module_user=on backup_type=full archiver=tgz dlimit=9 storage=" +
       Storage());
  Must("webdomain.edit sok=ok owner=amy name=panel.example");
  const std::string file = "/etc/nginx/vhosts/amy/panel.example.conf";  // an administrator adds a line
  Sh("sbin/axoctl -m panvera webdomain.plain sok=ok elid=panel.example nginx_data=\"$(sed '0,/charset/s//add_header "
     "X-Hand on;\\n\\tcharset/' " +
     file + ")\"");
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan disk backup"), HasSubstr("<ok/>"));
  Must("webdomain.delete su=amy elid=panel.example");
  Sh("echo ServerNameParam panel.example >>etc/panvera.conf");
  for (const std::string who : {"low", "root"}) {
    Must("backupdata.restore sok=ok behavior=skip_existant elid=user-amy-- version=" +
         str::Trim(Sh("ls /srv/names | sed -n s/^backup_//p")) + " su=" + who);
    Until("! pgrep -f [b]ackuprun");
    EXPECT_EQ(Must("webdomain su=amy").find("panel.example") != std::string::npos, who == "root") << who;
  }
  // Whoever brings a backup could have written them.
  EXPECT_EQ(Sh("grep -c X-Hand " + file + " || true"), "0\n");
  Sh("grep -a 'by hand were left out' etc/panvera_problems.db*");
}

TEST_F(OldBackup, ListsNoNeighboursFilesBehindALink) {
  Must("backup.dropsettings sok=ok");
  AddUser("eve", Unlimited);
  Must("webdomain.edit sok=ok su=eve name=eve.example home=www/keep");
  Sh("cd /var/www/eve/data && mv www old && ln -s /var/www www && chown -h eve: www");
  Sh("cd /var/www/eve/data && groupadd team && usermod -aG team eve && mkdir team && touch team/plan && "
     "chown -R keep:team team && chmod 2770 team");
  Must("backup.storages.edit sok=ok type=local path=/srv/listed name=disk");
  Must("backup.plan.edit sok=ok id=list name=List module_user=on backup_type=full archiver=tgz dlimit=9 storage=" +
       Storage());
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan list backup"), HasSubstr("<ok/>"));
  EXPECT_EQ(Sh("grep -h www/keep/data /srv/listed/backup_*/eve/webdomain-eve.example* || true"), "");
  EXPECT_NE(Sh("grep -h team/plan /srv/listed/backup_*/eve/*.lst || true"), "") << "what others share with her stays";
  Must("user.delete elid=eve");
}

// With the server's own files come tables of its services, and what its databases' files were while they were written.
TEST_F(OldBackup, BringsAllBackAtOnceAndCostsNobodyHisData) {
  Must("backup.dropsettings sok=ok");
  const auto add = [](const std::string& name) {
    AddUser(name, Unlimited);
    for (const std::string call :
         {"webdomain.edit name=@.example ddosshield=on nginx_limitrequest=70 nginx_burstrequest=90",
          "emaildomain.edit name=@.example", "email.edit name=box domainname=@.example passwd=@-secret",
          "ftp.user.edit name=@_ftp passwd=@-secret home=/",
          "db.edit server=MySQL name=@_all username=@_all password=@-secret"})
      Must(str::Replace(call, "@", name) + " sok=ok su=" + name);
    Sh(Sql(name) + "'CREATE TABLE t (a TEXT); INSERT INTO t VALUES (\"kept\")'");
  };
  Sh("touch /srv/before");
  add("lea");
  // What comes and goes with customers is a table of a service's.
  const std::string made =
      Sh("find /etc /var -newer /srv/before -type f | grep -vE '/www/(amy|lea)/|^/var/tmp/' | cut -c2-");
  for (const auto& path : str::Split<StringList>(str::Trim(made), "\n")) {
    const auto covers = [&](const std::string& file) { return path.starts_with(file.substr(0, file.find('*'))); };
    EXPECT_TRUE(std::ranges::any_of(backup2::AccountFiles, covers) ||
                std::ranges::any_of(backup2::ServiceTables, covers))
        << path << " has to join storage/own_files.h";
  }
  Must("webdomain.edit sok=ok su=keep name=keep.example ddosshield=on nginx_limitrequest=70 nginx_burstrequest=90");
  Must("backup.storages.edit sok=ok type=local path=/srv/kept name=disk");
  Must("backup.plan.edit sok=ok id=all name=All module_user=on backup_type=full archiver=tgz dlimit=9 storage=" +
       Storage());
  for (const std::string path : {"/etc", "/var/lib/mysql", "/var/www", "/var/spool/cron", "$PWD/etc"})
    Must("backup.plan.datafilter.edit sok=ok plid=all include=on type=files filename=" + path);
  for (const std::string name : {"old", "new"})
    Must(
        "sslcert.add sok=ok su=lea crttype=selfsigned code=XX state=XX city=XX department=XX org=XX email=a@b.example "
        "domain=mail.lea.example name=" +
        name);
  Must("emaildomain.edit sok=ok su=lea elid=lea.example secure=on ssl_name=old");
  // The backup is older than the FTP server's set-up.
  Sh("cp -p /etc/vsftpd.conf /srv/ours; printf 'listen_ipv6=YES\\nanonymous_enable=NO\\n' >/etc/vsftpd.conf");
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan all backup"), HasSubstr("<ok/>"));
  const std::string id = str::Trim(Sh("ls /srv/kept | sed -n s/^backup_//p"));
  EXPECT_EQ(Sh("tar tzf /srv/kept/backup_*/files*.tgz | grep www/lea/.; true"), "") << "it goes with her";
  Sh("cp -p /srv/ours /etc/vsftpd.conf");
  // Since then an administrator has moved all databases to another disk.
  Sh("systemctl stop mariadb && mv /var/lib/mysql /srv/data && printf '[mysqld]\\ndatadir=/srv/data\\n' "
     ">>/etc/mysql/mariadb.conf.d/50-server.cnf && systemctl start mariadb");

  // The files alone bring back nothing that she has given up since.
  for (const std::string call : {"webdomain.edit sok=ok elid=lea.example ddosshield=off",
                                 "emaildomain.edit sok=ok elid=lea.example ssl_name=new", "sslcert.delete elid=old",
                                 "ftp.user.edit sok=ok elid=lea_ftp home=/www"})
    Must(call + " su=lea");
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --backup " + id + " --behavior edit_existant --data files--- restore"),
              HasSubstr("<ok/>"));
  Sh("systemctl restart nginx dovecot vsftpd");
  EXPECT_TRUE(Soon("curl -sSk -m 30 -u box@lea.example:lea-secret imaps://192.0.2.1", "INBOX"));
  EXPECT_TRUE(Soon("curl -sS -m 30 ftp://lea_ftp:lea-secret@192.0.2.1/", "lea.example"));

  Must("user.delete elid=lea");
  add("max");  // gets another number than she had
  // The server's own files before she is back, and once more with all.
  Sh("sbin/backuprun -m panvera --backup " + id + " --behavior edit_existant --data files--- restore");
  Sh(": >var/backuprun.log");
  Must("backups.restore sok=ok behavior=edit_existant elid='" + id + " 1'");
  // All three restores name what stays.
  Until("sbin/axoctl -m panvera problems | grep -c 'The data of the backup of " + id + "'", "3");
  Until("! pgrep -f [b]ackuprun");
  EXPECT_EQ(Sh("grep WARN var/backuprun.log || true"), "");
  Sh("systemctl restart mariadb nginx");
  for (const std::string name : {"lea", "max"}) EXPECT_TRUE(Soon(Sql(name) + "'SELECT a FROM t'", "kept")) << name;
  Restart();
  EXPECT_THAT(Must("user"), HasSubstr("max"));
  EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan all backup; ls /srv/kept"), HasSubstr("\nbackup_" + id));
  for (const std::string name : {"lea", "max"})
    for (const auto& [door, behind] : {std::pair("dig +short @192.0.2.1 #.example", "192.0.2.1"),
                                       {"curl -sSk -m 30 -u box@#.example:#-secret imaps://192.0.2.1", "INBOX"},
                                       {"curl -sS -m 30 --connect-to ::192.0.2.1: http://#.example/", ""},
                                       {"curl -sS -m 30 ftp://#_ftp:#-secret@192.0.2.1/", "www"}})
      EXPECT_TRUE(Soon(str::Replace(door, "#", name), behind));
}

// Cron starts all servers at the same second.
TEST_F(OldBackup, SharesAnAccountWithAnotherServer) {
  Must("backup.dropsettings sok=ok");
  AddStorage();
  Must("backup.plan.edit sok=ok id=night name=Nightly module_user=on backup_type=full archiver=tgz dlimit=9 storage=" +
       Storage());
  Sh("cp -a etc/.panvera-backup /srv/other; cd /srv/other; rm -rf backups/*; sed 's/>night</>day</' plans/plan_night "
     ">plans/plan_day; rm plans/plan_night");
  Sh("sbin/backuprun -m panvera --plan night backup >/srv/a & "
     "unshare -m sh -c 'mount --bind /srv/other etc/.panvera-backup && sbin/backuprun -m panvera --plan day backup' "
     ">/srv/b; wait");
  EXPECT_EQ(Sh("cat /srv/a /srv/b | grep -c '<ok/>'"), "2\n") << Sh("cat /srv/a /srv/b");
  const std::string there = "/var/www/keep/data/kept/";
  StringSet ids;
  for (const std::string server : {"etc/.panvera-backup", "/srv/other"}) {
    const std::string id = str::Trim(Sh("ls " + server + "/backups | tail -n 1"));
    EXPECT_TRUE(ids.insert(id).second) << "one name for two backups";
    EXPECT_EQ(Sh("find " + there + id + " -name '*.lst' -printf '%f\\n' | sort"),
              Sh("ls " + server + "/backups/" + id + " | grep lst$ | sort"));
  }
}

}  // namespace
