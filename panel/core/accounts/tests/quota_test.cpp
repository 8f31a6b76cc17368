#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;
using testkit::PanelTest;

namespace {

/// The homes lie on a file system of their own, which keeps account of users and groups.
class QuotaTest : public PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped() || !InPanel("mountpoint -q /var/www").code) return;
    EXPECT_THAT(InPanel("sbin/feature +panvera-pkg-quota").text, HasSubstr("overlay, which has no quotas"));
    ASSERT_EQ(InPanel("mknod /dev/loop-control c 10 237; for n in $(seq 0 63); do mknod /dev/loop$n b 7 $n; done; "
                      "truncate -s 100M /tmp/homes && mkfs.ext4 -q /tmp/homes && mkdir -p /var/www && "
                      "mount -o loop /tmp/homes /var/www && touch /var/www/{jobs,letters,given} && "
                      "chgrp crontab /var/www/jobs && chgrp mail /var/www/letters && groupadd -f axosecure && "
                      "chgrp axosecure /var/www/given")
                  .code,
              0);
    // The kernel that runs the tests counts nobody's files: `quotacheck` does.
    InPanel(
        "printf '#!/bin/sh\\n[ $1 != -pug ] || echo group quota is off\\n' >/usr/local/sbin/quotaon && "
        "chmod 755 /usr/local/sbin/quotaon");
    const auto refused = InPanel("sbin/feature +panvera-pkg-quota");
    EXPECT_THAT(refused.text, HasSubstr("Add usrquota,grpquota to the options of /var/www in /etc/fstab"));
    Must("user.edit sok=ok name=first passwd=secret1");
    EXPECT_THAT(Must("-o xml user"), Not(HasSubstr("quota_total")));
    ASSERT_EQ(InPanel("echo '/tmp/homes /var/www ext4 loop,usrquota,grpquota 0 2' >>/etc/fstab").code, 0);
    Software("+quota");
  }

  /// The server's limits of a group: blocks and inodes.
  static std::string Limits(const std::string& group) {
    return InPanel("quotacheck -gm /var/www; repquota -g -n /var/www | awk -v g=\"#$(getent group " + group +
                   " | cut -d: -f3)\" '$1 == g { print $4, $5, $7, $8 }'")
        .text;
  }
};

TEST_F(QuotaTest, LimitsAndMeasuresWhatUsersStore) {
  const auto made = Call("-o xml user.edit sok=ok name=bob passwd=secret1 limit_quota=30");
  ASSERT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, HasSubstr("little_space"));
  EXPECT_THAT(Must("-o xml user.add step=user.add.finish sok=ok name=wim passwd=secret1 limit_quota=10"),
              HasSubstr("little_space"));
  Must("user.delete elid=wim");
  ASSERT_EQ(
      InPanel(
          "su -s /bin/sh bob -c 'head -c 5242880 /dev/zero >/var/www/bob/data/file'; sync; quotacheck -ugm /var/www")
          .code,
      0);
  // KiB, and at least 50,000 files.
  EXPECT_EQ(Limits("bob"), "30720 30720 50000 50000\n");
  ASSERT_EQ(Call("sysquotarenew").code, 0);
  EXPECT_THAT(Call("-o xml user").text, HasSubstr("<quota_total>30</quota_total><quota_used>5</quota_used>"));

  // All could give their files to the first group, and write into files of the others.
  for (const char* shared : {"axosecure", "crontab"})
    EXPECT_EQ(Limits(shared), "1048576 1048576 100000 100000\n") << shared;
  EXPECT_EQ(Limits("mail"), "1048576 1048576 0 0\n");
  // His backups count for nothing.
  const std::string owner = "repquota -u -n /var/www | awk -v u=\"#$(id -u bob)\" '$1 == u { print $5, $8 }'";
  EXPECT_EQ(InPanel(owner).text, "0 0\n");

  // While a restore runs he may have a little more.
  Must("sysquota.lend elid=bob");
  EXPECT_THAT(Limits("bob"), testing::StartsWith("133120 133120 "));
  Must("sysquota.lend elid=bob end=on");
  EXPECT_EQ(Limits("bob"), "30720 30720 50000 50000\n");

  // He has more already.
  const auto less = Call("user.edit sok=ok elid=bob limit_quota=4");
  EXPECT_THAT(less.text, HasSubstr("4 MiB, but the files take 5 MiB"));
  EXPECT_EQ(Limits("bob"), "30720 30720 50000 50000\n");

  // A failure behind the change takes it back.
  ASSERT_EQ(InPanel("mv /usr/sbin/usermod /tmp/tool && ln -s /bin/false /usr/sbin/usermod").code, 0);
  EXPECT_EQ(Call("user.edit sok=ok elid=bob limit_quota=50 limit_shell=on").code, 1);
  ASSERT_EQ(InPanel("mv /tmp/tool /usr/sbin/usermod").code, 0);
  EXPECT_EQ(Limits("bob"), "30720 30720 50000 50000\n");

  ASSERT_EQ(Call("user.edit sok=ok elid=bob limit_quota=").code, 0);
  EXPECT_EQ(Limits("bob"), "0 0 0 0\n");
}

TEST_F(QuotaTest, LeavesThoseUnlimitedWhoWereThereBefore) {
  ASSERT_EQ(InPanel("cd /var/www/first/data && head -c 3145728 /dev/zero >file && chown first:first file && sync").code,
            0);
  EXPECT_EQ(Limits("first"), "0 0 0 0\n");
  Must("sysquotarenew");
  EXPECT_THAT(Must("-o xml user"), HasSubstr("<quota_total>0</quota_total><quota_used>3</quota_used>"));
  // His form is sent as it stands.
  Must(
      "user.edit sok=ok elid=first fullname=First limit_shell=on "
      "limit_quota=$(sbin/axoctl -m panvera -o xml user.edit elid=first | xmllint --xpath 'string(//limit_quota)' -)");
  EXPECT_EQ(Limits("first"), "0 0 0 0\n");
}

TEST_F(QuotaTest, ResellersUsersShareWhatHeHas) {
  Must("admin.edit sok=ok name=res passwd=secret1");
  for (const std::string fields : {"name=one limit_quota=4", "name=two limit_quota=2"})
    Must("user.edit sok=ok passwd=secret1 " + fields);
  InPanel(
      "sqlite3 etc/panvera.db \"UPDATE users SET level=24 WHERE name='res';"
      "INSERT INTO userprops (users, name, value) SELECT id, 'limit_quota', '10' FROM users WHERE name='res';"
      "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name IN ('one', 'two')\"");
  Restart();
  for (const std::string more : {"7", "0"})
    EXPECT_THAT(Call("user.edit sok=ok elid=two limit_quota=" + more).text, HasSubstr("10 MiB")) << more;
  EXPECT_EQ(Limits("two"), "2048 2048 50000 50000\n");
  EXPECT_EQ(Call("user.edit sok=ok elid=two limit_quota=6").code, 0);
  Must("user.delete elid='one, two'");
}

TEST_F(QuotaTest, AgreesWithThePanelAfterAKill) {
  Must("user.edit sok=ok name=kit passwd=secret1 limit_quota=2");
  const std::string all = "repquota -g -n /var/www | awk '/^#/ && $4 { print $1, $4 }'", before = InPanel(all).text;
  testkit::WriteFile("setquota", "#!/bin/sh\nkill -9 $PPID; mv /tmp/tool /usr/sbin/setquota; exec setquota \"$@\"\n");
  for (const std::string user : {"elid=kit", "name=new passwd=secret1"}) {
    ASSERT_EQ(InPanel("mv /usr/sbin/setquota /tmp/tool && install " + testkit::WorkDir() + "/setquota /usr/sbin").code,
              0);
    EXPECT_NE(Call("user.edit sok=ok limit_quota=3 " + user).code, 0);
    Must("whoami");
    EXPECT_EQ(InPanel(all).text, before) << user;
  }
  Must("user.delete elid=kit");
}

TEST_F(QuotaTest, LimitsHoldAlsoOnADiskToWhichTheHomesHaveMoved) {
  Must("user.edit sok=ok name=kit passwd=secret1 limit_quota=2");
  // As there. Where nobody was limited, some have a number that no disk can hold.
  InPanel(
      "setquota -g kit 0 0 0 0 /var/www; sqlite3 etc/panvera.db \"INSERT INTO userprops (users, name, value) "
      "SELECT id, 'limit_quota', '99999999999999' FROM users WHERE name='first'\"");
  Restart();
  EXPECT_EQ(Limits("kit"), "2048 2048 50000 50000\n");
  Must("user.edit sok=ok elid=first limit_quota=0");
  Must("user.delete elid=kit");
}

TEST_F(QuotaTest, LetsOthersWorkWhileAUserIsDeleted) {
  for (const std::string name : {"big", "ned"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret1 limit_quota=1 name=" + name).code, 0);
  // His files may take minutes. Here it is his account.
  const std::string slow =
      "#!/bin/sh\nfor n in $(seq 200); do [ -e /tmp/go ] || sleep 0.1; done; exec /tmp/tool \"$@\"\n";
  testkit::WriteFile("userdel", slow);
  ASSERT_EQ(InPanel("mv /usr/sbin/userdel /tmp/tool && install " + testkit::WorkDir() +
                    "/userdel /usr/sbin/userdel; "
                    "sbin/axoctl -m panvera user.delete elid=big >/dev/null 2>&1 & "
                    "for n in $(seq 100); do pgrep -x userdel && break; sleep 0.1; done")
                .code,
            0);
  EXPECT_EQ(Call("user.edit sok=ok elid=ned fullname=Ned limit_quota=1").code, 0);
  EXPECT_EQ(InPanel("getent passwd big >/dev/null").code, 0) << "he had to wait";
  EXPECT_EQ(InPanel("touch /tmp/go; for n in $(seq 100); do getent passwd big || break; sleep 0.1; done; "
                    "install /tmp/tool /usr/sbin/userdel; ! getent passwd big")
                .code,
            0);
}

TEST_F(QuotaTest, WarnsOfFullDisksUntilTheWarningIsClosed) {
  ASSERT_EQ(Call("user.edit sok=ok name=ann passwd=secret1 limit_quota=1").code, 0);
  ASSERT_EQ(
      InPanel("head -c 1048576 /dev/zero >/var/www/ann/data/file && chown -R ann:ann /var/www/ann/data && sync && "
              "quotacheck -ugm /var/www")
          .code,
      0);
  ASSERT_EQ(Call("sysquotarenew").code, 0);
  ASSERT_EQ(Call("collect_disk_data").code, 0);
  const std::string banner = "id=diskspace_notify";
  EXPECT_THAT(Call("scheduler su=ann").text, HasSubstr(banner));
  EXPECT_THAT(Call("user").text, Not(HasSubstr(banner)));
  ASSERT_EQ(Call("paramlist.edit sok=ok elid=DiskSpaceNotify value=100").code, 0);
  EXPECT_THAT(Call("user").text, HasSubstr(banner));

  // The list of those for whom something was left out.
  ASSERT_EQ(InPanel("printf 'cid\\nann\\ncid' >var/panvera_exceeded_quota_users").code, 0);
  EXPECT_THAT(Call("user").text, HasSubstr("id=user_quota_exceeded"));
  EXPECT_THAT(Call("user_quota_exceeded").text, HasSubstr("ann\ncid\n"));
  ASSERT_EQ(Call("dismiss id=user_quota_exceeded").code, 0);
  EXPECT_THAT(Call("user").text, Not(HasSubstr("id=user_quota_exceeded")));

  // Each closes it for himself, super administrators for each other.
  ASSERT_EQ(Call("dismiss id=diskspace_notify").code, 0);
  EXPECT_THAT(Call("user").text, Not(HasSubstr(banner)));
  EXPECT_THAT(Call("scheduler su=ann").text, HasSubstr(banner));
  ASSERT_EQ(Call("dismiss id=diskspace_notify su=ann").code, 0);
  EXPECT_THAT(Call("scheduler su=ann").text, Not(HasSubstr(banner)));
}

TEST_F(QuotaTest, MailsThoseWhoWantToKnowThatSpaceIsUsedUp) {
  // A mail server that writes down who gets what.
  const std::string server = R"(
use IO::Socket::INET; use MIME::Base64; $| = 1; alarm 60;
my $server = IO::Socket::INET->new(LocalAddr => '127.0.0.1', LocalPort => 2525, Listen => 5, ReuseAddr => 1) or die;
while (my $client = $server->accept) {
  my ($data, $body);
  print $client "220 ready\r\n";
  while (<$client>) {
    s/\r\n//;
    if ($data) {
      $body .= $_ if $data == 2 && $_ ne '.';
      $data = 2 if $_ eq '';
      next if $_ ne '.';
      print decode_base64($body), "\n";
      $data = 0;
    }
    print "$_\n" if /^RCPT/;
    sleep 9 if /^RCPT.*slow/;
    if (/^RCPT.*fay/ && -e '/tmp/refuse') { print $client "550 unknown\r\n"; next }
    $data = 1 if $_ eq 'DATA';
    print $client $data ? "354 go on\r\n" : "250 good\r\n";
    last if $_ eq 'QUIT';
  }
})";
  testkit::WriteFile("mailserver.pl", server);
  const std::string folder = testkit::WorkDir();
  ASSERT_EQ(InPanel("perl " + folder +
                    "/mailserver.pl >/tmp/mails 2>&1 & "
                    "printf 'SMTPServer 127.0.0.1\\nSMTPPort 2525\\n' >>etc/panvera.conf")
                .code,
            0);
  // Fay hears of it before letters to her are refused.
  for (const std::string user : {"name=fay limit_quota=20", "name=gil limit_quota=1"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret1 " + user).code, 0);
  ASSERT_EQ(InPanel("head -c 18M /dev/zero >/var/www/fay/data/file; head -c 2M /dev/zero >/var/www/gil/data/file; "
                    "chown fay:fay /var/www/fay/data/file; chown gil:gil /var/www/gil/data/file; sync; "
                    "quotacheck -ugm /var/www")
                .code,
            0);
  ASSERT_EQ(Call("sysquotarenew").code, 0);
  ASSERT_EQ(Call("usrparam authinfo=fay:secret1 sok=ok lang=en email=fay@example.com free_space=on").code, 0);
  ASSERT_EQ(Call("usrparam authinfo=gil:secret1 sok=ok lang=en email=gil@example.com free_space=off").code, 0);
  ASSERT_EQ(Call("usrparam sok=ok lang=en email=root@müller.example free_space=on").code, 0);
  const std::string confirm = "usrparam.confirm key=$(grep -o 'key=[0-9a-f]*' /tmp/mails | cut -d= -f2 | sed -n ";
  ASSERT_EQ(Call(confirm + "1p) authinfo=fay:secret1").code, 0);
  ASSERT_EQ(Call(confirm + "2p) authinfo=gil:secret1").code, 0);
  ASSERT_EQ(Call(confirm + "3p)").code, 0);
  // An administrator who is shown one of them hears of that one.
  ASSERT_EQ(Call("admin.edit sok=ok name=eve passwd=secret1").code, 0);
  ASSERT_EQ(Call("userrights.filter sok=ok plid=eve elid=user name=gil").code, 0);
  ASSERT_EQ(Call("usrparam authinfo=eve:secret1 sok=ok lang=en email=eve@example.com free_space=on").code, 0);
  ASSERT_EQ(Call(confirm + "4p) authinfo=eve:secret1").code, 0);
  ASSERT_EQ(InPanel(": >/tmp/mails").code, 0);

  ASSERT_EQ(Call("free_space_notify").code, 0);
  EXPECT_THAT(InPanel("tr -d '\\0' </tmp/mails").text,
              testing::AllOf(HasSubstr("RCPT TO:<fay@example.com>\n<!DOCTYPE html>"), Not(HasSubstr("gil@example.com")),
                             HasSubstr("RCPT TO:<root@xn--mller-kva.example>\n<!DOCTYPE html>"),
                             HasSubstr("<h3>fay</h3><p>Disk space: 18 MiB in use, 20 MiB granted.</p>"
                                       "<h3>gil</h3><p>Disk space: 2 MiB in use, 1 MiB granted.</p>"),
                             HasSubstr("RCPT TO:<eve@example.com>\n"), HasSubstr("space left:</p><h3>gil</h3>")));

  // An address that is refused costs nobody else his mail.
  ASSERT_EQ(InPanel(": >/tmp/mails; touch /tmp/refuse").code, 0);
  ASSERT_EQ(Call("free_space_notify").code, 0);
  EXPECT_THAT(InPanel("tr -d '\\0' </tmp/mails").text,
              HasSubstr("RCPT TO:<fay@example.com>\nRCPT TO:<root@xn--mller-kva.example>\n<!DOCTYPE html>"));

  // Nor does anybody else wait when the mail server takes its time.
  const std::string call = "sbin/axoctl -m panvera usrparam sok=ok lang=en authinfo=";
  EXPECT_EQ(InPanel(call + "fay:secret1 email=slow@example.com >/dev/null 2>&1 & sleep 1; timeout 5 " + call +
                    "gil:secret1 email=")
                .code,
            0);
}

TEST_F(QuotaTest, GivesNobodyTheNumberOfFilesThatAreLeftOver) {
  ASSERT_EQ(
      InPanel("head -c 9999 /dev/zero >/var/www/old && chown 700:701 /var/www/old && sync && quotacheck -ugm /var/www")
          .code,
      0);
  ASSERT_EQ(Call("sysquotarenew").code, 0);
  for (const char* param : {"MinUID", "MinGID"})
    ASSERT_EQ(Call(std::string("paramlist.edit sok=ok value=700 elid=") + param).code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=cid passwd=secret1").code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=dan passwd=secret1").code, 0);
  EXPECT_EQ(InPanel("id -u cid; id -g cid; id -u dan; id -g dan").text, "701\n700\n702\n702\n");

  // His quota goes with him.
  ASSERT_EQ(Call("user.edit sok=ok elid=dan limit_quota=10").code, 0);
  EXPECT_EQ(Limits("dan"), "10240 10240 50000 50000\n");
  ASSERT_EQ(Call("user.delete elid=dan").code, 0);
  EXPECT_THAT(InPanel("repquota -g -n /var/www").text, Not(HasSubstr("10240")));
}

// The kernel that runs the tests knows no XFS quotas: the tool's stand-in says what it was asked for.
TEST_F(QuotaTest, AsksTheToolOfTheFileSystem) {
  ASSERT_EQ(InPanel("printf '#!/bin/sh\\necho \"$*\" >>/tmp/asked\\necho \"#600 2048 0 4096 00 [------]\"' "
                    ">/usr/local/sbin/xfs_quota && chmod 755 /usr/local/sbin/xfs_quota && "
                    "printf 'Option XfsQuota\\n' >>etc/panvera.conf")
                .code,
            0);
  Restart();
  for (const char* param : {"MinUID", "MinGID"})
    ASSERT_EQ(Call(std::string("paramlist.edit sok=ok value=600 elid=") + param).code, 0);
  ASSERT_EQ(Call("sysquotarenew").code, 0);
  const auto made = Call("user.edit sok=ok name=eva passwd=secret1 limit_quota=10");
  ASSERT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(
      InPanel("cat /tmp/asked").text,
      testing::AllOf(HasSubstr("-x -c report -u -nN /var/www\n"), HasSubstr("-x -c report -g -nN /var/www\n"),
                     HasSubstr("-x -c limit -g bsoft=10240k bhard=10240k isoft=50000 ihard=50000 601 /var/www\n")));
}

}  // namespace
