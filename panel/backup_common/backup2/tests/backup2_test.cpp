/*
 * Runs the real backup program against a panel with two customers, ann and bob, and checks what is
 * left in the storage, the panel's local lists, the state files, the queue and the log. Tests
 * prepare a situation by shell commands, make one backup or a whole night, and compare the output
 * with what it must be. They share one host that is set up once, so backups, files and bob's own
 * storage outlive the test that made them. Order therefore matters: some later dates build on
 * archives of earlier tests, and a test that damages something has to put it back.
 */
#include <kit/panel.h>

using testing::HasSubstr;

namespace {

// Relative to the panel's folder, where InPanel's commands run. Below it are folders by user and
// date; the lists of copies in customers' own storages lie beside it, in the same path with
// ".private" added.
const std::string Local = "var/backup/panvera";

/// Whole nights, with the real archiver and copy utility, into a folder.
class Backup2Test : public testkit::PanelTest {
 protected:
  // Runs once for all tests. The script that replaces sbin/backup2_sysdata loops over its
  // arguments doing nothing, so that $to is left with the last one, and writes a dummy dump to
  // that path.
  static void SetUpTestSuite() {
    if (!Host({.installed = "curl pigz quota"})) return;
    for (const std::string name : {"ann", "bob"}) AddUser(name, "backup=on");
    // What the panel dumps itself isn't looked at here.
    InPanel(
        "rm -f sbin/backup2_sysdata; printf '#!/bin/sh\\nfor to; do :; done; echo dump >\"$to\"\\n' "
        ">sbin/backup2_sysdata;"
        "chmod +x sbin/backup2_sysdata; echo 'BackupToken \"type=local;path=/srv/backups\"' >>etc/panvera.conf;"
        "mkdir /srv/backups");
    // The configuration was changed in its file and not through the panel, so the panel has to
    // start anew.
    Restart();
  }

  // Read from the database, since a home needn't follow the user's name. The newline is cut off
  // because the path is pasted into the middle of commands and expected texts.
  static std::string Home(const std::string& user) {
    return InPanel("sqlite3 etc/panvera.db \"SELECT home FROM users WHERE name='" + user + "'\" | tr -d '\\n'").text;
  }
  // May be called by each test that needs it: a second call finds the folder and sets the same
  // value again.
  static void GiveBobAStorage() {
    InPanel(
        "mkdir -p /srv/own; sqlite3 etc/panvera.db \"UPDATE users SET backup_token="
        "'type=local;path=/srv/own;arch_password=b3du' WHERE name='bob'\"");
    Restart();
  }
  // Code 1 doesn't mean that there is no backup: BackupOne also throws after a finished one that
  // lacks something. The time limit turns a hang into a failure.
  static testkit::Output Backup(const std::string& user, const std::string& date) {
    return InPanel("timeout 100 sbin/backup2 --user " + user + " --date " + date);
  }
};

TEST_F(Backup2Test, SavesAWeek) {
  const std::string home = Home("ann");
  InPanel("cd " + home +
          " && echo one >kept && echo old >changed && head -c 3000000 /dev/urandom >large && chown ann: *");
  const auto full = Backup("ann", "2026-01-04");
  ASSERT_EQ(full.code, 0) << full.text << InPanel("tail -n 40 var/backup2*.log").text;
  // $_ is the last argument of the mkdir before it, so a copy of his full archive now lies in his
  // own home. The check of the incremental one below expects it not to be packed.
  InPanel("cd " + home +
          " && echo new >changed && mkdir -p mine/ann/2026-01-04 && cp /srv/backups/ann/2026-01-04/F* $_ && "
          "chown -R ann: mine");  // as by an FTP account
  const auto incremental = Backup("ann", "2026-01-05");
  ASSERT_EQ(incremental.code, 0) << incremental.text;

  // Store makes this name by putting "F" before the file name of the local base:
  // 2026-01-04.ann.tgz becomes F2026-01-04.ann.tgz, in the folder of its user and date.
  EXPECT_THAT(InPanel("cat " + Local + "/ann/2026-01-05/2026-01-05.ann.info").text,
              HasSubstr("base=ann/2026-01-04/F2026-01-04.ann.tgz\n"));
  // An archive can be in several pieces, and ls -v sorts numbers by value, so that 10 comes after
  // 9. cmp is silent when files are equal, which leaves only the two texts in the output.
  EXPECT_EQ(InPanel("mkdir /tmp/x; cd /tmp/x; cat $(ls -v /srv/backups/ann/2026-01-04/F*) | tar xz; cmp data/large " +
                    home + "/large && cat data/kept data/changed")
                .text,
            "one\nold\n");
  // Unpacked by itself, the incremental one has the changed file and neither "kept" nor "large".
  EXPECT_EQ(InPanel("mkdir /tmp/y; cd /tmp/y; cat $(ls -v /srv/backups/ann/2026-01-05/I*) | tar xz; find data -type f; "
                    "cat data/changed")
                .text,
            "data/changed\nnew\n");
  // The folder "ann" with his finished backups stays and doesn't match, as no colon follows it. -A
  // also lists hidden names.
  EXPECT_EQ(InPanel("ls -A " + Local + " " + Local + "/.run; ls var/run/backup2").text.find("ann:"), std::string::npos);
}

TEST_F(Backup2Test, AKilledNightHarmsNoBackup) {
  // Has a line for each file, sorted because find promises no order: a lost, added or changed file
  // makes a difference.
  const std::string sums = "cd /srv/backups/ann && find . -type f | sort | xargs sha256sum";
  const std::string before = InPanel(sums).text;
  // Kills at 0.1, 0.3 and so on up to 1.1 seconds, to hit different steps. KILL leaves no chance
  // to clean up, so the next run has to cope with what lies there.
  for (int tenths = 1; tenths < 12; tenths += 2) {
    InPanel("timeout -s KILL " + std::to_string(tenths / 10.0) + " sbin/backup2 --user bob --date 2026-01-06");
  }
  const auto done = Backup("bob", "2026-01-06");
  EXPECT_EQ(done.code, 0) << done.text;
  // tar has to read the joined pieces to their end for "good" to appear, so a piece left by a
  // killed run would show.
  EXPECT_EQ(InPanel("cat $(ls -v /srv/backups/bob/2026-01-06/F*) | tar tz >/dev/null && echo good").text, "good\n");
  EXPECT_EQ(InPanel(sums).text, before);
}

TEST_F(Backup2Test, AFullStorageIsToldInWords) {
  // The small disk hides the real storage until umount. The home still has 3,000,000 random bytes
  // from the first test, which can't be compressed to fit a full archive into 100 KiB.
  InPanel("mount -t tmpfs -o size=100k tmpfs /srv/backups");
  const auto failed = Backup("ann", "2026-01-11");
  EXPECT_EQ(failed.code, 1);
  EXPECT_THAT(InPanel("cat var/run/backup2/backup2.ann").text,
              HasSubstr("status=ERR\n[result]\nFailed to create backup"));
  // Make moves the .info file into the dated folder last, after everything is stored, so a failed
  // backup must not have one there.
  EXPECT_NE(InPanel("ls " + Local + "/ann/2026-01-11/*.info").code, 0);
  InPanel("umount /srv/backups");
}

TEST_F(Backup2Test, WhatItsOwnerMayNotReadIsToldToBeMissing) {
  InPanel("cd " + Home("ann") + " && touch closed && mkdir -m 0 shut && chown root: closed && chmod 600 closed");
  EXPECT_EQ(Backup("ann", "2026-01-12").code, 1);
  // Missing drops the program's name and the words ": Warning: Cannot open". A line "tar:
  // data/closed: Warning: Cannot open: Permission denied" becomes "data/closed: Permission
  // denied".
  EXPECT_THAT(InPanel("cat var/run/backup2/backup2.ann").text,
              HasSubstr("lacks:\ndata/closed: Permission denied\ndata/shut: Permission denied"));
  // The archive was stored in spite of code 1. The two names have to go, or each later backup of
  // ann would end with 1 too.
  EXPECT_EQ(InPanel("cd " + Home("ann") + " && rm -r closed shut; ls /srv/backups/ann/2026-01-12 | wc -l").text, "3\n");
}

TEST_F(Backup2Test, AFolderThatIsLinkedToAnotherDiskIsToldToBeMissing) {
  // Three links, of which LinkedAway may name one: "shop" leads out of the home to a folder that
  // is ann's, "here" stays inside the home, and "shared" leads to a folder of another owner.
  InPanel("cd " + Home("ann") +
          " && mkdir -p www /srv/big && chown ann /srv/big && ln -s /srv/big www/shop && "
          "ln -s . www/here && ln -s /usr/share www/shared");
  EXPECT_EQ(Backup("ann", "2026-01-14").code, 1);
  // The text must end here, which shows that neither "here" nor "shared" is reported after it.
  EXPECT_THAT(InPanel("cat var/run/backup2/backup2.ann").text,
              testing::EndsWith("lacks:\n" + Home("ann") + "/www/shop: all that lies in /srv/big"));
  // The pattern is for the path inside the archive, below "data", and not for the place on the
  // disk.
  InPanel("echo /data/www/shop >etc/panvera_backup2.exclude");  // somebody saves it otherwise
  EXPECT_EQ(Backup("ann", "2026-01-15").code, 0);
  // With the exclusion gone the links are in "was", and LinkedAway looks only at the home itself
  // and at "www". That is a plain file now, and trouble with reading it as a folder must not fail
  // the backup.
  InPanel("rm etc/panvera_backup2.exclude; cd " + Home("ann") + " && mv www was && touch www");
  EXPECT_EQ(Backup("ann", "2026-01-16").code, 0);
  InPanel("cd " + Home("ann") + " && rm www && mv was www && rm -r www/shop www/here www/shared /srv/big");
}

TEST_F(Backup2Test, WhatTheDiskCantReadIsToldToBeMissing) {
  // Missing takes the line for its ending, ": Input/output error". It has no "Cannot open" to cut
  // out, so "Warning" stays in what the user is told.
  const std::string says = "tar: data/worn: Warning: Read error at byte 0, while reading 9 bytes: Input/output error";
  InPanel("printf '#!/bin/sh\necho \"" + says + "\" >&2\nexec /usr/bin/tar \"$@\"' >/usr/local/bin/tar");
  InPanel("chmod 755 /usr/local/bin/tar");
  EXPECT_EQ(Backup("ann", "2026-01-13").code, 1);
  // The wrapper goes first, since later backups would report the same false error.
  EXPECT_THAT(InPanel("rm /usr/local/bin/tar; cat var/run/backup2/backup2.ann").text,
              HasSubstr("lacks:\ndata/worn: Warning: Read error at byte 0"));
}

TEST_F(Backup2Test, AUserWithAStorageOfHisOwnGetsACopyWithHisPassword) {
  GiveBobAStorage();
  InPanel("echo mine >" + Home("bob") + "/file");
  // With a plain file in the place of the folder the copy must fail, and the state file has to
  // give the reason. Afterwards an empty folder stands there for the next dates.
  InPanel(
      "rmdir /srv/own; touch /srv/own; BACKUP2_COPY_TEST_PAUSE=0 timeout 100 sbin/backup2 --user bob --date 2026-01-17;"
      "rm /srv/own; mkdir /srv/own");
  EXPECT_THAT(InPanel("cat var/run/backup2/backup2.bob").text, HasSubstr("user storage\nbackup2_copy: "))
      << "he is told why";
  for (const std::string date : {"2026-01-18", "2026-01-19"}) {
    const auto done = Backup("bob", date);
    EXPECT_EQ(done.code, 0) << done.text << InPanel("tail -n 20 var/backup2_copy.log").text;
  }
  EXPECT_EQ(InPanel("cat /srv/own/bob/2026-01-18/F* | openssl enc -d -aes-256-cbc -pass pass:own 2>/dev/null |"
                    " tar xzO data/file")
                .text,
            "mine\n");
  // Copies build on each other and not on the archives of the main storage: the 19th names the
  // encrypted full copy of the 18th.
  EXPECT_THAT(InPanel("cat var/backup/panvera.private/bob/2026-01-19/*.info").text,
              HasSubstr("base=bob/2026-01-18/F2026-01-18.bob.tgz.aes\n"));
  InPanel("rm -r /srv/own/bob/2026-01-18");  // to make room
  // The copy of the 20th needs the full one that was just deleted, so CopyLostBase has to bring it
  // back; the list below has the 18th again.
  EXPECT_EQ(Backup("bob", "2026-01-20").code, 0);
  EXPECT_EQ(InPanel("ls /srv/own/bob/*/[FI]* | grep -o '[FI].*'").text,
            "F2026-01-18.bob.tgz.aes\nI2026-01-19.bob.tgz.aes\nI2026-01-20.bob.tgz.aes\n");
}

/// He has moved, and both servers know his old storage.
TEST_F(Backup2Test, TwoServersWithOneCustomersFolderKeepEachOthersNights) {
  GiveBobAStorage();
  // Covers just the two days that both servers want. The 25th, which is added later, doesn't
  // change the sum.
  const std::string sums = "cd /srv/own/bob && cat 2026-01-2[12]/* | sha256sum";
  // The shell expands the star, so this is both bob's list of the main storage and that of his own
  // one.
  const std::string lists = "var/backup/panvera*/bob";
  EXPECT_EQ(Backup("bob", "2026-01-21").code, 0);  // builds on the full one of the 18th
  EXPECT_EQ(Backup("bob", "2026-01-22").code, 0);
  const std::string before = InPanel(sums).text;
  // Without lists and without bob's archives, this panel knows nothing of the earlier nights.
  // --parents keeps the whole paths, so that one cp can put them back at the end.
  InPanel("mkdir /tmp/first; cp -a --parents " + lists + " /tmp/first; rm -r " + lists + "; mv /srv/backups/bob /tmp");
  // From here on this is the other server. It has made a full one in the other's week, and copies what builds on it.
  for (const std::string date : {"2026-01-21", "2026-01-22"}) {
    EXPECT_EQ(Backup("bob", date).code, 1);
    EXPECT_THAT(InPanel("cat var/run/backup2/backup2.bob").text,
                HasSubstr("another backup of 2026-01-21 in the place of this one. Does another server"));
  }
  // Also when it has read what lies there.
  InPanel(
      "mkdir -p var/backup/panvera.private; cp -a /tmp/first/var/backup/panvera.private/bob $_; "
      "rm -r var/backup/panvera.private/bob/2026-01-22");
  EXPECT_EQ(Backup("bob", "2026-01-22").code, 1);
  // And where it has no other storage.
  InPanel("rm -r " + lists + "; sed -i.was /^BackupToken/d etc/panvera.conf");
  Restart();
  EXPECT_EQ(Backup("bob", "2026-01-22").code, 1);
  EXPECT_EQ(InPanel(sums).text, before);
  // A day that the first server hasn't used is free, so the refusals don't stop the later backups.
  const auto next = Backup("bob", "2026-01-25");
  EXPECT_EQ(next.code, 0) << next.text;

  InPanel("mv etc/panvera.conf.was etc/panvera.conf; rm -rf /srv/backups/bob " + lists +
          "; mv /tmp/bob /srv/backups; cp -a /tmp/first/var .; rm -r /tmp/first");
  Restart();
}

TEST_F(Backup2Test, MakesAllThatThePanelNames) {
  GiveBobAStorage();
  Must(
      "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_local path_local=/srv/backups");
  InPanel("printf 'id=far\nname=far.example\n' >/srv/backups/SERVER.txt");  // another server has taken it over
  // Runs the line as cron would, with an empty environment. cut drops the part before the first
  // tab, which isn't part of the command.
  const auto night = InPanel("env -i timeout 200 sh -c \"$(crontab -l | grep sbin/backup2 | cut -f2-)\"");
  EXPECT_EQ(night.code, 0) << night.text;
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db 'SELECT name, status, in_queue FROM backup_queue ORDER BY name'").text,
            "ann|1|off\nbob|1|off\nroot|1|off\n")
      << InPanel("tail -n 5 var/run/backup2/*").text;
  // With `later`, BackupOne only announces the work for a storage of his own, and another call
  // does it. So the last line "done" has to be bob's.
  EXPECT_EQ(
      InPanel("grep -o 'Backup of .*: [a-z]*' var/backup2.log | tail -n 1; ls /srv/own/bob/$(date +%F) | wc -l").text,
      "Backup of 'bob': done\n3\n")
      << "a customer's own storage can be slow: it comes last";
  // SERVER.txt names another server, so the night has to go into a folder of its own. Ann has one
  // .info there, for this night alone.
  EXPECT_EQ(InPanel("cd /srv/backups; ls SERVER-*; ls SERVER-*/ann/*/*.info | wc -l").text,
            "SERVER.txt\nann\nbob\nroot\n1\n");
}

/// Of his own archiver a customer can do what he likes, and a small server makes one backup at a time.
TEST_F(Backup2Test, OneThatTakesLongHoldsUpNobody) {
  // The line put in after the first one makes the dump of ann sleep for 15 seconds. Today's lists
  // are deleted, else the night would find its backups already made.
  InPanel(
      "cp sbin/backup2_sysdata /tmp; sed -i '2i case \"$*\" in *ann*) sleep 15;; esac' sbin/backup2_sysdata;"
      "rm -rf " +
      Local + "/*/$(date +%F)");
  // On a single processor backups are made one at a time, so a slow one could keep the others
  // waiting.
  const auto night = InPanel("BACKUP2_TEST_HOUR=1 timeout 200 taskset -c 0 sbin/backup2");
  EXPECT_EQ(night.code, 0) << night.text;
  EXPECT_EQ(InPanel("grep -o \"Backup of '[ar][a-z]*': done\" var/backup2.log | tail -n 2").text,
            "Backup of 'root': done\nBackup of 'ann': done\n");
  InPanel("mv /tmp/backup2_sysdata sbin");
}

TEST_F(Backup2Test, WhoIsJustBeingRestoredOrMovedInIsTheLast) {
  // Ann is busy for about 15 seconds, 9 with the lock of a restore and 6 with the state of an
  // import, and root for 9. The last check fails when the program ends before the import does.
  const auto night = InPanel(
      "rm -rf " + Local +
      "/*/$(date +%F); mkdir -p var/restoring var/run/userimport; import=$(pwd)/var/run/userimport/userimport.ann;"
      "{ flock -s var/restoring/ann sh -c \"sleep 9; echo status=PRE >$import\"; sleep 6; rm $import; } &"
      "flock -s var/restoring/root sleep 9 & sleep 0.5;"
      "timeout 200 taskset -c 0 sbin/backup2 && [ ! -e $import ]");
  EXPECT_EQ(night.code, 0) << night.text;
  EXPECT_EQ(InPanel("grep -o \"Backup of '[ar][a-z]*': done\" var/backup2.log | tail -n 2").text,
            "Backup of 'root': done\nBackup of 'ann': done\n");
}

/// As the previous panel made it.
TEST_F(Backup2Test, AHomeOfAnotherNameComesBack) {
  InPanel(
      "mkdir /srv/homes; mv " + Home("bob") +
      " /srv/homes/bob; usermod -d /srv/homes/bob bob; echo old >/srv/homes/bob/page; chown bob: /srv/homes/bob/page;"
      "sqlite3 etc/panvera.db \"UPDATE users SET home = '/srv/homes/bob' WHERE name = 'bob'\"");
  Restart();
  const auto done = Backup("bob", "2026-02-02");
  EXPECT_EQ(done.code, 0) << done.text;
  // The page is changed after the backup, so only a restore into the moved home can bring "old"
  // back.
  InPanel("echo new >/srv/homes/bob/page; sbin/restore2 --user bob --date 2026-02-02 --report-owner root");
  EXPECT_EQ(InPanel("cat /srv/homes/bob/page").text, "old\n")
      << InPanel("cat var/backup2_restore_report.root.xml").text;
}

/// He could read it there, and with it the backups of all others.
TEST_F(Backup2Test, NothingThatRunsAsACustomerHasTheStorageInItsEnvironment) {
  // Each wrapper adds its own path and its environment to a file named after the user it runs as,
  // so /tmp/env.ann has only what ran as ann.
  InPanel(R"sh(
for name in find clamscan; do
  printf '#!/bin/sh\n{ echo "$0"; env; } >>/tmp/env.$(id -un)\nexec /usr/bin/find "$@"\n' >/usr/local/sbin/$name
  chmod +x /usr/local/sbin/$name
done
mkdir -p ~ann/box; touch ~ann/box/dovecot-uidlist; chown -R ann: ~ann/box)sh");
  ASSERT_EQ(Backup("ann", "2026-02-03").code, 0);
  InPanel("sbin/restore2 --user ann --date 2026-02-03 --report-owner root");
  // Whoever misses the panel starts it: at night that is a backup.
  InPanel(
      "pid=$(cat var/panvera.pid); kill $pid; tail --pid=$pid -f /dev/null;"
      "BACKUP_TOKEN=type=local sbin/axoctl -m panvera whoami");
  Must("file.avcheck su=ann sok=ok");
  // Both programs must have left their trace first; without it the empty result of the next check
  // would prove nothing.
  EXPECT_TRUE(Soon("grep -q sbin/find /tmp/env.ann && cat /tmp/env.ann", "sbin/clamscan"));
  EXPECT_EQ(InPanel("grep BACKUP_TOKEN /tmp/env.ann; rm /usr/local/sbin/find /usr/local/sbin/clamscan").text, "");
}

/// The panel may be restarted, or its storage be away, while backups are made.
TEST_F(Backup2Test, ANightGoesOnWithoutThePanelForAWhile) {
  InPanel("rm -rf " + Local + "/*/$(date +%F)");
  // The panel is killed three times, a second apart. The code is kept in a variable because `wait`
  // would replace it.
  const auto night = InPanel(
      "(for i in 1 2 3; do sleep 1; kill -9 $(cat var/panvera.pid); done) & timeout 300 sbin/backup2; code=$?; wait; "
      "exit $code");
  EXPECT_EQ(night.code, 0) << night.text;
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db 'SELECT name, status FROM backup_queue ORDER BY name'").text,
            "ann|1\nbob|1\nroot|1\n")
      << InPanel("tail -n 50 var/backup2.log").text;
  EXPECT_EQ(InPanel("ls " + Local + "/*/$(date +%F)/*.info | wc -l").text, "3\n");
}

/// A network disk, of which the empty folder is left. Who also has a storage of his own is saved as all others are.
TEST_F(Backup2Test, AStorageThatIsAwayForAWhileCostsNobodyHisBackup) {
  GiveBobAStorage();
  Must("backup2.storage");
  // Four folders when all is made: one each for ann, bob and root, and one for bob's private copy.
  const std::string lists = Local + "/*/$(date +%F) " + Local + ".private/*/$(date +%F)";
  // The log is followed from its present end, so an earlier failure of bob doesn't count. Only
  // after a new one, and 9 seconds more, does the storage return; rmdir needs the empty folder to
  // have stayed empty.
  const auto night = InPanel("rm -rf /srv/own/bob/$(date +%F) " + lists + R"sh(
place=$(sed -n 's/^BackupToken.*path=\([^;"]*\).*/\1/p' etc/panvera.conf); mv $place /srv/away; mkdir $place
(until grep -q "'bob': failed" var/backup2.log.now; do sleep 0.2; done; sleep 9; rmdir $place; mv /srv/away $place) &
tail -n 0 -F var/backup2.log >var/backup2.log.now & follow=$!
BACKUP2_TEST_HOUR=24 timeout 200 sbin/backup2; code=$?; kill $follow; exit $code)sh");
  EXPECT_EQ(night.code, 0) << night.text;
  EXPECT_EQ(InPanel("ls -d " + lists + " | wc -l").text, "4\n") << InPanel("tail -n 50 var/backup2.log").text;
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db 'SELECT DISTINCT status FROM backup_queue'").text, "1\n");
}

}  // namespace
