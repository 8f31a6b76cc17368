/*
 * Installs the panel with ./run on a booted system and checks from outside that it outlives
 * reboots, kills, updates, a full disk and odd networks. InPanel changes the files that Update
 * installs from, while Home works on the installed copy in /usr/local/axo5. Many steps are shell
 * lines whose printed text is compared whole. Steps within a test build on each other: the first
 * one needs its user bob and its cookies to the end.
 */
#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

namespace {

/// The real ./run, with the build that is there: the system's ninja does nothing.
class Service : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    // What only a server needs is not on the machine, and the system has no network to fetch it.
    if (!Boot({.installed = "nftables uacme needrestart sudo"})) return;
    system().Run("ln -sf /bin/true /usr/local/bin/ninja; rm -rf /usr/local/axo5");
  }

  /// Returns what it printed.
  static std::string Update() {
    const auto done = InPanel(Quote(testkit::SourceDir() + "/run"));
    EXPECT_EQ(done.code, 0) << done.text;
    return done.text;
  }
  static std::string Home(const std::string& line) { return system().Run("cd /usr/local/axo5 && " + line).text; }

  // Sends the cookies in /tmp/jar, so a login must have filled it first. Kept as text so that Soon
  // can take it and another address can be appended.
  const std::string users_ = "curl -ks -b /tmp/jar 'https://127.0.0.1:1500/panvera?func=user&out=xml'";
};

TEST_F(Service, ComesBackAfterABootOrACrashAndKeepsAllThroughAnUpdate) {
  // Three files start as "old" to tell the cases of the later update apart: edited changes on both
  // sides and stays "mine", plain changes only here and becomes "new", gone is deleted here and
  // vanishes.
  InPanel("echo old | tee etc/dist/edited etc/dist/plain etc/dist/gone");
  system().Run("groupadd google-sudoers; echo '%google-sudoers ALL=(ALL:ALL) NOPASSWD:ALL' >/etc/sudoers.d/google_sudoers");
  const std::string printed = Update();
  // The link is the last thing printed, and the length leaves out the newline after it: with 50
  // characters and the link at 20, 29 are taken.
  InPanel("curl -ks -c /tmp/jar " +
          Quote(printed.substr(printed.find("https://"), printed.size() - printed.find("https://") - 1)));
  EXPECT_EQ(Home("grep -hE '(WARNING|ERROR) ' var/*.log"), "");
  Home("sbin/axoctl -m panvera user.edit sok=ok name=bob passwd=secret1");
  EXPECT_THAT(InPanel(users_).text, HasSubstr("<name>bob<"));
  EXPECT_EQ(Home("runuser -u nobody -- sbin/axoctl -m panvera user 2>&1"),
            "Only root can do this: put \"sudo\" before the command.\n");
  // The mount namespace keeps the read-only disk from the running panel. The second cd is needed
  // because the shell still stands in the folder beneath the new mount.
  EXPECT_EQ(Home("unshare -m sh -c 'mount --bind . . && mount -o remount,bind,ro $PWD && cd $PWD && "
                 "sbin/axoctl -m panvera user' 2>&1"),
            "The disk is read-only. \"dmesg\" tells why.\n");
  // As a panel that is killed while it works.
  EXPECT_EQ(Home("(perl -MIO::Socket -e '$all = IO::Socket::UNIX->new(Local => \"tmp/mute.adm.sock\", Listen => 1);"
                 " $one = $all->accept; 1 while <$one>' &); until [ -S tmp/mute.adm.sock ]; do sleep 0.1; done;"
                 " sbin/axoctl -m mute -o json user 2>&1; echo $?; rm tmp/mute.adm.sock"),
            "The panel \"mute\" ended before it had answered.\n1\n");

  system().Reboot();
  EXPECT_TRUE(Soon(users_, "<name>bob<"));
  // Mode 606 lets others write but not the group: the group's bits count first for its members, so
  // those of axosecure are shut out.
  EXPECT_EQ(Home("stat -c %a:%G /run/systemd/notify"), "606:axosecure\n") << "a customer could keep systemd busy";
  EXPECT_EQ(Home("systemctl show -P FileDescriptorStoreMax systemd-journald"), "128\n") << "so could he by the journal";
  EXPECT_EQ(Home("stat -c %a tmp"), "751\n") << "names there are secrets";
  // Cron begins no job without a place for its output.
  EXPECT_EQ(Home("echo '@reboot root env >/root/ran' >/etc/cron.d/trial; rm /run/crond.reboot;"
                 " mount -t tmpfs -o nr_inodes=1 tmpfs /tmp; systemctl restart cron;"
                 " timeout 20 sh -c 'until grep -s ^HOME= /root/ran; do sleep 0.1; done';"
                 " umount /tmp; rm /etc/cron.d/trial; grep LD_PRELOAD /root/ran; ls -A /var/spool/cron"),
            "HOME=/root\ncrontabs\n")
      << "a customer has taken all names in /tmp";
  // Cron runs @reboot jobs again once its mark /run/crond.reboot is gone. Bob's folder must be the
  // same by cron, by su and in a bash with a bare environment. Adam gets ~/.tmp, and no TMPDIR at
  // all once that folder belongs to root.
  EXPECT_EQ(Home("sbin/axoctl -m panvera periodic; echo '@reboot env >ran' | crontab -u bob -;"
                 " rm /run/crond.reboot; systemctl restart cron;"
                 " timeout 20 sh -c 'until grep -s ^TMPDIR= ~bob/ran; do sleep 0.1; done';"
                 " su -s /bin/sh - bob -c 'echo $TMPDIR';"
                 " runuser -u bob -- env -i LOGNAME=bob SSH_CLIENT=x bash -c 'echo $TMPDIR';"
                 " useradd -m -s /bin/bash adam; su - adam -c 'stat -c \"%a %n\" $TMPDIR';"
                 " chown root ~adam/.tmp; su - adam -c 'echo ${TMPDIR-none}'"),
            "TMPDIR=/var/www/php-bin-tmp/bob\n/var/www/php-bin-tmp/bob\n/var/www/php-bin-tmp/bob\n"
            "700 /home/adam/.tmp\nnone\n")
      << "a neighbour could lay what his programs run";
  // The cloud's agent has just taken bob for somebody who works on the project.
  EXPECT_EQ(Home("usermod -aG google-sudoers bob; usermod -aG google-sudoers adam;"
                 " for user in bob adam; do runuser -u $user -- sudo -n id -u 2>&1; done;"
                 " systemd-run -q --pipe --wait --unit google-guest-agent ls /var/www 2>&1"),
            "sudo: a password is required\n0\n")
      << "a customer has root's rights, or his link leads the agent to root's files";
  Home("kill -9 $(cat var/panvera.pid var/webgated.pid)");
  EXPECT_TRUE(Soon(users_, "<name>bob<"));
  // After a power cut an old number can be another one's of the panel.
  Home("kill -9 $(cat var/webgated.pid); cp var/serve.pid var/webgated.pid");
  // webgated.pid now names the living serve process, so finding that number alive is not enough to
  // conclude that webgated runs.
  EXPECT_TRUE(Soon(users_, "<name>bob<"));

  // The sleep closes its output so that Home need not wait for it, and joins the service's cgroup,
  // where a stop of the whole group would end it.
  Home(
      "echo mine >etc/dist/edited; sleep 1000 >&- 2>&- & echo $! "
      ">/sys/fs/cgroup/system.slice/panvera.service/cgroup.procs");
  InPanel(
      "echo new | tee etc/dist/edited etc/dist/plain; rm etc/dist/gone; sed -i 's/>Users</>People</' etc/xml/user.xml");
  const std::string core = Home("cat var/panvera.pid");
  EXPECT_THAT(Update(), HasSubstr("You have edited /usr/local/axo5/etc/dist/edited"));
  EXPECT_EQ(Home("cat etc/dist/{edited,plain,gone} 2>&-"), "mine\nnew\n");
  EXPECT_NE(Home("cat var/panvera.pid"), core);
  EXPECT_THAT(InPanel(users_ + " 'https://127.0.0.1:1500/panvera?func=user'").text, HasSubstr(">People<"));
  // The ^ keeps out the shell whose own command line holds these words.
  EXPECT_EQ(Home("pgrep -cf '^sleep 1000'"), "1\n") << "what the panel has started goes on";
}

TEST_F(Service, BootsThoughACustomerHasFilledTheFolderForTemporaryFiles) {
  Update();
  const std::string emptied = "/run/systemd/system/systemd-tmpfiles-setup.service.d";
  // Plays this step of a boot: /run/sshd must be made anew and /tmp/old cleared. It prints the
  // exit code, then whichever of the two exist.
  const auto boot = [&] {
    return Home(
        "rm -rf /run/sshd; touch /tmp/old; timeout 20 systemctl restart systemd-tmpfiles-setup; echo $?;"
        " ls -d /run/sshd /tmp/old 2>&-");
  };
  Home("mkdir -p " + emptied + "; printf '[Unit]\\nRefuseManualStop=no\\n' >" + emptied +
       "/test.conf;"
       " echo 'd /run/sshd' >/etc/tmpfiles.d/test.conf; systemctl daemon-reload");
  EXPECT_EQ(boot(), "0\n/run/sshd\n");

  // This systemd-tmpfiles hangs when told to remove and passes other calls on. With the limit cut
  // to one second, cleaning is given up and /tmp/old stays, but /run/sshd must still be made.
  Home(
      "sed -i 's/timeout 60/timeout 1/' /usr/local/lib/systemd/system/systemd-tmpfiles-setup.service.d/*;"
      " printf '#!/bin/sh\\ncase $* in *--remove*) exec sleep 60;; esac; exec /usr/bin/systemd-tmpfiles \"$@\"\\n'"
      " >/usr/local/bin/systemd-tmpfiles; chmod +x /usr/local/bin/systemd-tmpfiles; systemctl daemon-reload");
  EXPECT_EQ(boot(), "0\n/run/sshd\n/tmp/old\n");
  Home("rm -r /usr/local/bin/systemd-tmpfiles /etc/tmpfiles.d/test.conf " + emptied + "; systemctl daemon-reload");
}

TEST_F(Service, KeepsNeedrestartFromCustomersScripts) {
  Update();
  Home("echo 'import time; time.sleep(30)' >/tmp/own.py; setsid -f runuser -u nobody -- python3 /tmp/own.py >&- 2>&-");
  const std::string told = Home("timeout 20 needrestart -b -v 2>&1");
  // Shows that needrestart ran at all: empty output would pass the next check too.
  EXPECT_THAT(told, HasSubstr("NEEDRESTART-VER"));
  EXPECT_THAT(told, Not(HasSubstr("/tmp/own.py"))) << "a pipe in its place would halt apt";
}

TEST_F(Service, FinishesAKilledUpdateAndStaysDownWhenStopped) {
  Update();
  // Lays out an update as a kill leaves it: new files under .update/files, names to delete in
  // .update/gone. One folder becomes a file and one file a folder. The next start must finish this
  // and keep "mine" in folder.old.
  Home(
      "systemctl stop panvera; mkdir -p .update/files/etc/dist; echo later >.update/files/etc/dist/plain;"
      "echo etc/dist/edited >.update/gone;"
      "mkdir -p etc/dist/folder .update/files/etc/dist/file; touch etc/dist/folder/mine etc/dist/file;"
      "echo now a file >.update/files/etc/dist/folder; echo now in a folder >.update/files/etc/dist/file/one");
  Home("$(crontab -l | grep -m1 sbin/metric | cut -f2)");
  EXPECT_EQ(Home("cat var/panvera.pid 2>&-"), "") << "cron has started the core";
  Home("systemctl start panvera");
  EXPECT_EQ(Home("cat etc/dist/plain; ls -d etc/dist/edited .update 2>&-"), "later\n");
  EXPECT_EQ(Home("cat etc/dist/{folder,file/one}; ls etc/dist/folder.old"), "now a file\nnow in a folder\nmine\n");

  // Cuts the command out of the cron line, runs it with sh, and prints the core's pid. The same
  // pid twice means that nothing was restarted.
  const std::string look = "sh -c \"$(sed -n 's/^[0-9*][^r]* root //p' /etc/cron.d/panvera)\"; cat var/panvera.pid",
                    core = Home(look);
  EXPECT_EQ(Home(look), core) << "nothing is missing";
  // The test's disk is memory.
  Home("cd /usr/local/bin; echo 'echo 9% 20000M' >df; echo 'truncate -s $2 $3' >fallocate; chmod +x df fallocate");
  EXPECT_EQ(Home(look + " >/dev/null; ls /var/lib/panvera-spare; rm /usr/local/bin/{df,fallocate}"),
            "/var/lib/panvera-spare\n")
      << "databases would find no room on a full disk";
  Home("crontab -r; " + look);
  EXPECT_TRUE(Soon("crontab -l", "periodic"));

  // Administrators need it just when the disk is full, for root too.
  Home(
      "systemctl stop panvera; mount -t tmpfs -o size=64m full /mnt; cp -a etc var /mnt; "
      "for folder in etc var; do mount --bind /mnt/$folder $folder; done; systemctl start panvera; "
      "(while [ -e /mnt/var ]; do cat /dev/zero >>/mnt/filler; done) 2>&- & sleep 1; systemctl stop panvera; kill $!; "
      "cat /dev/zero >>/mnt/filler; systemctl start panvera");
  // etc and var lie on a full 64 MB disk now: the filler also took what the stopping panel freed.
  EXPECT_THAT(Home("sbin/axoctl -m panvera whoami"), HasSubstr("root"));
  Home("systemctl stop panvera; umount -l etc var /mnt");
}

TEST_F(Service, OpensOnAServerWithoutIPv4) {
  Home(
      "rm etc/webgated.conf; ip link add eth6 type veth peer name far6; ip addr flush scope global; "
      "ip link set eth6 up; ip link set far6 up; ip addr add 2001:db8::1/64 dev eth6 nodad");
  const std::string printed = Update(), address = "https://[2001:db8::1]:1500/";
  EXPECT_THAT(printed, HasSubstr(address));
  // -g keeps curl from reading the brackets as a range, and the retries give the panel time to
  // listen.
  const std::string open =
      "curl -gks --retry 9 --retry-delay 1 --retry-connrefused -o /dev/null -w '%{http_code}' " + Quote(address);
  EXPECT_EQ(Home(open), "200");

  Home("systemctl stop panvera; rm etc/webgated.conf; ip addr add 172.17.0.1/16 dev eth6");
  Update();
  EXPECT_EQ(Home(open), "200") << "Docker's own network leads nowhere";
}

TEST_F(Service, MakesNoNewKeyForAnOldDatabase) {
  Update();
  // The core is started by hand to read its message, and has to end by itself, since Home waits
  // for it.
  EXPECT_THAT(Home("systemctl stop cron panvera; rm etc/panvera.pem; bin/core panvera"),
              HasSubstr("The key etc/panvera.pem is missing"));
  EXPECT_THAT(Home("ls etc"), Not(HasSubstr("panvera.pem")));
}

}  // namespace
