// The way back of backups that the archiver has made, from a folder as storage. The panel is a stand-in.
#include <backup_common/kit/tests/saved.h>
#include <fcntl.h>
#include <sys/resource.h>

#include <csignal>

namespace {

using testing::HasSubstr;
using testkit::ReadFile;

// Each test builds a home or server tree with a shell script, saves it, changes or deletes some of
// it, runs the restore and then compares the files, the report or the requests that the panel got.
// The answers stand in the order of the requests, so an added or dropped request in the program
// shifts the indexes that the tests use.
class RestoreTest : public savedkit::SavedTest {
 protected:
  /// Runs the program beside a panel that gives these answers after its description of the storage.
  static std::vector<std::string> Restore(const std::string& arguments, std::vector<std::string> answers) {
    // The storage is the answer to request 0, so the caller's answers begin at request 1: his
    // third one, for instance, goes to requests[3].
    answers.insert(answers.begin(), Storage);
    testkit::FakePanel panel("tmp/panvera.adm.sock", std::move(answers));
    // A failing exit code would print "failed", so the empty string asks for two things at once:
    // success, and silence on the output. Problems with the backup itself belong in the report and
    // don't change the exit code.
    EXPECT_EQ(Run("sbin/restore2 --report-owner boss " + arguments + " || echo failed"), "");
    // Run after each restore: whatever has backup2 in its name, hidden entries too because of -A,
    // must be gone from the local folder by the time the program ends.
    EXPECT_EQ(Run("ls -A $local | grep backup2"), "");
    return panel.Requests();
  }
  // The name has the owner given by --report-owner in it, so it has to agree with "boss" above.
  static std::string Report() { return ReadFile("var/backup2_restore_report.boss.xml"); }

  // The panel's answer about where a user's files belong. The path is absolute, and the folder has
  // to be the one that was given as root when the backup was saved, or the files would land
  // elsewhere.
  static std::string Place(const std::string& folder) {
    return "<doc><files root='" + testkit::WorkDir() + "/" + folder + "'/></doc>";
  }
};

TEST_F(RestoreTest, MondaysBackupBringsBackMonday) {
  // Sunday's full backup and Monday's increment differ by a deleted, a renamed and an edited file.
  // The names are awkward on purpose: one has a line break, one looks like an option. php.ini is
  // changed after both backups but before the listing "monday" is taken, and the folder isn't
  // deleted, so the listing matches only if the restore leaves that file as it stands. The 5
  // counts the files that hold the full backup, as 100000 random bytes don't compress.
  EXPECT_EQ(Run(R"sh(
touch own/.system/{db.mysql.shop,metadata.xml}; cd home/data
mkdir -p www closed php-bin; echo old >php-bin/php.ini; for f in gone moved edited kept $'line\nend' -rf; do echo $f >www/"$f"; done
head -c 100000 /dev/urandom >www/large; echo x >closed/file; ln -s /etc/shadow link; chmod 4750 www/kept; chmod 555 closed
chown -hR nobody:nogroup .; cd ../..; document='<doc><list name="db"><elem elid="shop->MySQL"/></list><list name="webdomain"><elem/></list></doc>'
save nobody F 2026-01-04 home $PWD/own/.system data
rm home/data/www/gone; mv home/data/www/{moved,new}; echo EDITED >home/data/www/edited
extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz $PWD/own/.system data
ls store/nobody/2026-01-04 | wc -l; mkdir home/.dumpfiles; touch -d 2020-01-01 home/.dumpfiles/restoreOLD
echo new >home/data/php-bin/php.ini; look home >monday; rm -r home/data/[^p]*
printf '#!/bin/sh\necho $1 >>renewed' >sbin/phpcaches.sh; chmod +x sbin/phpcaches.sh
printf '\ndeleted=2026-01-06 10:00:00\n' >>$local/nobody/2026-01-05/2026-01-05.nobody.info)sh"),
            "5\n");
  // A view can lead into a database that comes after its own, so the dump is tried again. No empty one waits for that.
  const std::string ok = "<doc><ok/></doc>", missed = "<doc><error type='missed' object='database'/></doc>";
  // Twelve answers for requests 1 to 12. Request 4 gets "missed", request 6 an error and request 8
  // "missed" again, which takes the restore through its second try.
  const auto requests = Restore("--user nobody --date 2026-01-05",
                                {"<doc/>", ok, Place("home"), missed, ok,
                                 "<doc><error type='dbms' object='restore_error'/></doc>", ok, missed, ok, ok, ok, ok});
  // Three checks in one output: no difference to Monday, an empty .dumpfiles from which the old
  // restoreOLD has gone, and one line from the script phpcaches.sh, which was called once with the
  // user's name.
  EXPECT_EQ(Run("look home | diff monday -; ls -A home/.dumpfiles; cat renewed"), "nobody\n");
  // The line "deleted=" that was added to the backup's info file has to reach the panel. In
  // "late", %0A is an encoded line break: the scheduler and the database shop are two entries.
  EXPECT_THAT(requests[2],
              testing::AllOf(HasSubstr("backup2.metadata"), HasSubstr("deleted=2026"), HasSubstr("sealed=on"),
                             HasSubstr("late=scheduler%0Ashop"), HasSubstr("rest=on")));
  EXPECT_THAT(requests.at(4), HasSubstr("elid=mysql%2Eshop"));
  // What the failed dump left is unmade before the next try, which starts at request 10 with the
  // very words of request 4.
  EXPECT_THAT(requests.at(7), HasSubstr("backup2.db.unmake"));
  EXPECT_EQ(requests.at(10), requests[4]);
  // The sites wake once the database is back, and the scheduled jobs come last, so that neither
  // runs on half of the data.
  EXPECT_THAT(requests.at(11), HasSubstr("webdomain.wake"));
  EXPECT_THAT(requests.at(12), HasSubstr("type=scheduler"));
  // An "elem" would be something that couldn't be brought back. Its absence is how these tests
  // tell a full success.
  EXPECT_THAT(Report(), testing::AllOf(HasSubstr("finalized=\"yes\""), testing::Not(HasSubstr("elem"))));

  Run("chmod 777 store; sed -i /^deleted=/d $local/nobody/*/*.info");  // as some network disks are
  // The panel is restarted under its first answer.
  EXPECT_THAT(Restore("--user nobody --date 2026-01-05", {"", ok, Place("home"), ok, ok, ok})[2],
              HasSubstr("sealed=off"));
}

TEST_F(RestoreTest, OnlyWhatWasChosenIsReplaced) {
  // The folder a-b begins with the name of the chosen folder a, so a comparison by bare prefix
  // would bring back both. The same goes for choosing one of two dumps. For root, machine-id is
  // chosen too, though it is special to one server.
  EXPECT_EQ(Run(R"sh(
touch own/.system/{db.mysql.shop,db.mysql.old,metadata.xml}; mkdir -p home/data/{a,a-b} srv/etc/x
for f in home/data/{a,a-b}/page srv/etc/{x/conf,hosts,machine-id}; do echo old >$f; done; chown -R nobody home
save nobody F 2026-01-04 home $PWD/own/.system data; save root F 2026-01-04 srv etc
for f in home/data/{a,a-b}/page srv/etc/{x/conf,hosts,machine-id}; do echo newer >$f; done
printf '2026-01-04 data/a\n2026-01-04 .system/db.mysql.old\n' >list; printf "2026-01-04 root/etc/%s\n" x machine-id >roots)sh"),
            "");
  // Who has used up his disk space needs a little more meanwhile.
  const std::string limits = "etc/panvera.conf.d/panvera-pkg-quota.conf";
  // With this option set, the restore asks for two more things, which the next requests show.
  Run("mkdir -p etc/panvera.conf.d; echo Option EnableQuota >" + limits);
  const std::string done = "<doc><ok/></doc>";
  const auto requests = Restore("--user nobody --files list", {Place("home"), done, done, done});
  // The room is lent before the files are unpacked and taken back right after them, already before
  // the database is asked for.
  EXPECT_THAT(requests[2], testing::AllOf(HasSubstr("sysquota.lend"), HasSubstr("end=off")));
  EXPECT_THAT(requests[3], testing::AllOf(HasSubstr("sysquota.lend"), HasSubstr("end=on")));
  EXPECT_THAT(requests[4], HasSubstr("elid=mysql%2Eold"));
  Run("rm " + limits);
  // The list now names paths of two backups, which is why the next restores get two places. The
  // link leads nowhere, so a check that follows links would take it for missing.
  Run("ln -s gone srv/etc/x/link; save root I 2026-01-05 srv etc; echo 2026-01-05 root/etc/x/link >>roots");
  // In the second run the files already have their old content. What was kept the first time
  // mustn't be overwritten with that, or the newer content would be lost.
  for (int twice = 0; twice < 2; ++twice) Restore("--user root --files roots --save-old", {Place("srv"), Place("srv")});
  // Only a/page and x/conf are old again. The undo folder has a single file: machine-id isn't in
  // it, as it wasn't replaced although it was chosen, and x/conf still has "newer" after two runs.
  EXPECT_EQ(Run("cat home/data/{a,a-b}/page srv/etc/{x/conf,hosts}; cd $local/undo; grep -r ."),
            "old\nnewer\nold\nnewer\nroot/etc/x/conf:newer\n");
  EXPECT_THAT(Report(), testing::Not(HasSubstr("elem")));
  Run("chmod 777 store");
  Restore("--user root --files roots --save-old", {Place("srv"), Place("srv")});
  // Root's files from a storage that others can write to are mentioned in the report.
  EXPECT_THAT(Report(), HasSubstr("files_unsealed"));
  Run("chmod 755 store");

  // All of the server's files, or a folder of them, but for its accounts: no customer could be restored after that. Nor
  // do newer ones lose their mail, or the panel the key to its databases or its own version's files. What is missing
  // comes back.
  Run("mkdir -p srv/{panel/etc/templates/default,etc/{exim4,nginx/vhosts/ann}}; cd srv/etc; "
      "echo old | tee passwd exim4/{passwd,owners} nginx/vhosts/ann/site "
      "../panel/etc/{panvera.pem,templates/default/site} >hosts; cd ../..; save root F 2026-01-06 srv etc panel; "
      "echo 2026-01-06 root/etc >folder; "
      "printf '2026-01-06 root/etc/%s\n' exim4/passwd nginx/vhosts/ann >file");
  // The words stand in the order of the cat below: the panel's key, its template, passwd,
  // exim4/passwd, the site of ann, hosts, exim4/owners. With all of etc, hosts is replaced and the
  // missing owners comes back, while the accounts stay. Named one by one, exim4/passwd and the
  // site are replaced after all. That case has six words, since owners wasn't chosen and stays
  // missing.
  for (const auto& [chosen, now] : {std::pair("--date 2026-01-06", "newer\nnewer\nnewer\nnewer\nnewer\nold\nold\n"),
                                    {"--files folder", "newer\nnewer\nnewer\nnewer\nnewer\nold\nold\n"},
                                    {"--files file", "newer\nnewer\nnewer\nold\nold\nnewer\n"}}) {
    // Puts back the starting state for each case, as the one before has replaced some of these
    // files. The reports go too, so that the check below doesn't find an earlier one's text.
    Run("cd srv/etc; echo newer | tee ../panel/etc/{panvera.pem,templates/default/site} passwd exim4/passwd "
        "nginx/vhosts/ann/site >hosts; rm exim4/owners ../../var/backup2_restore_report*");
    std::vector<std::string> answers{Place("srv")};
    if (chosen != std::string("--files file")) answers.push_back("<doc><ok/></doc>");  // to "feature.again"
    Restore("--save-old --user root " + std::string(chosen), answers);
    EXPECT_EQ(Run("cat srv/panel/etc/{panvera.pem,templates/default/site} "
                  "srv/etc/{passwd,exim4/passwd,nginx/vhosts/ann/site,hosts,exim4/owners} 2>/dev/null"),
              now)
        << chosen;
    // Both sides are true or both false: the note about accounts is there when a whole folder or
    // backup was asked for, and absent when the files were named themselves.
    EXPECT_EQ(Report().find("accounts stay as they are") == std::string::npos, chosen == std::string("--files file"));
  }
}

/// Only one of many names has its file's content in the archive, and may be gone by then, or another file's.
TEST_F(RestoreTest, EachNameOfAFileComesBack) {
  // Twenty names share one file of a megabyte. The archive has its content under day1/page and 19
  // entries that point there. Before the increment, day1 becomes "old" and another file takes its
  // name, so those 19 entries now point to a name that belongs to something else.
  EXPECT_EQ(Run(R"sh(
mkdir -p home/data/day{1..20}; (echo monday; head -c 1M /dev/zero) >home/data/day1/page
for day in {2..20}; do ln home/data/day{1,$day}/page; done; chown -R nobody home; sleep 0.1
save nobody F 2026-01-04 home data; cat $(ls -v store/nobody/2026-01-04/*) | tar tzv 2>/dev/null | grep -c ' link to data/day1/page$'
mv home/data/{day1,old}; mv home/data/{day4,new}; mkdir home/data/day1; echo other >home/data/day1/page; chown -R nobody home; sleep 0.1
extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz data
look home >then; rm -r home/data/*; printf '2026-01-05 data/%s\n' day3 day5 new >list)sh"),
            "19\n");
  // None of the three chosen names holds the content in the archive, so it has to be fetched from
  // an entry that nobody asked for, and day1 and old mustn't appear.
  Restore("--user nobody --files list", {Place("home")});
  // The listing is compared for the chosen names alone. The -ef tells that day3 and day5 are one
  // file again and not two copies. The folder is then emptied for the restore of everything.
  EXPECT_EQ(Run("grep -E '(day3|day5|new)' then >some; look home | diff some -; cd home/data; test day3/page -ef "
                "day5/page && "
                "echo one; rm -r *"),
            "one\n");
  Restore("--user nobody --date 2026-01-05", {Place("home")});
  EXPECT_EQ(Run("look home | diff then -"), "");
  EXPECT_THAT(Report(), testing::Not(HasSubstr("elem")));
}

/// After the loss of a server its customers come back next.
TEST_F(RestoreTest, TheStorageStaysWhenThePanelsSettingsComeBack) {
  EXPECT_EQ(Run(R"sh(
mkdir -p etc; printf 'Option old\nBackupToken lost\n' >etc/panvera.conf; save root F 2026-01-04 . etc/panvera.conf
printf 'BackupToken new\nOption new\n' >etc/panvera.conf)sh"),
            "");
  Restore("--save-old --user root --date 2026-01-04", {Place(""), "<doc><ok/></doc>"});
  // The options are those of the backup, but the token is the one in use now. With the lost one,
  // the restores that follow would look for their archives in the wrong storage.
  EXPECT_EQ(ReadFile("etc/panvera.conf"), "Option old\nBackupToken new\n");
}

/// No customer's backup has them.
TEST_F(RestoreTest, TheAdministratorsZonesComeBackWithTheNameServersFiles) {
  EXPECT_EQ(Run(R"sh(
touch own/.system/{zones.xml,sqlite.panvera.db}; mkdir -p srv/etc/bind; echo x | tee srv/etc/bind/named.conf.local >srv/etc/hosts
save root F 2026-01-04 srv $PWD/own/.system etc
echo 2026-01-04 root/etc/bind >bind; echo 2026-01-04 root/etc/hosts >hosts; echo 2026-01-04 root/zones.xml >zones)sh"),
            "");
  const std::string ok = "<doc><ok/></doc>";
  // The zones follow the files, so they are request 2, after the question where the files belong.
  // The features come after both.
  const auto all = Restore("--save-old --user root --date 2026-01-04", {Place("srv"), ok, ok});
  EXPECT_THAT(all.at(2), HasSubstr("backup2.zones"));
  EXPECT_THAT(all.at(3), HasSubstr("feature.again"));  // what is on gets this day's settings
  EXPECT_THAT(Restore("--save-old --user root --files bind", {Place("srv"), ok}).at(2), HasSubstr("backup2.zones"));
  // Two requests, the storage and the place: hosts has nothing to do with zones.
  EXPECT_EQ(Restore("--save-old --user root --files hosts", {Place("srv")}).size(), 2u);
  // No file is chosen here, so nothing asks for a place, and the zones move up to request 1.
  EXPECT_THAT(Restore("--save-old --user root --files zones", {ok}).at(1), HasSubstr("backup2.zones"));
}

/// A site that moves to its next version often becomes a link.
TEST_F(RestoreTest, WhatIsBehindALinkIsntLost) {
  // The user's site and root's folder have both been moved away, with a link in their place. The
  // files behind the links are newer than the backup, and site/other has a different content in
  // each of the two archives.
  EXPECT_EQ(Run(R"sh(
mkdir -p home/data/site srv/etc/x; for f in home/data/site/{page,other} srv/etc/x/conf; do echo old >$f; done; chown -R nobody home
save nobody F 2026-01-04 home data; save root F 2026-01-04 srv etc; echo monday >home/data/site/other
extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz data
mv home/data/site home/data/next; ln -s next home/data/site; mv srv/etc/x moved; ln -s $PWD/moved srv/etc/x
echo newer | tee home/data/next/{page,other} moved/conf >/dev/null; chown -hR nobody home
echo 2026-01-05 data/site >list; echo 2026-01-04 root/etc/x >roots)sh"),
            "");
  Restore("--user nobody --files list", {Place("home")});
  // A link in the undo folder leads to the very folder that is about to be changed. Followed, it
  // would have the kept copy written over its own source.
  Run("mkdir -p $local/undo/root/etc; ln -s $PWD/moved $local/undo/root/etc/x");  // kept when it took a link's place
  Restore("--user root --files roots --save-old", {Place("srv")});
  // The user's site is a real folder again with Monday's state, and "next" keeps its newer files.
  // Root's link stays, and the old file is written behind it. The kept copy says "newer" while
  // moved/conf says "old", so it no longer goes through the link.
  EXPECT_EQ(Run("cat home/data/{site,next}/{page,other} moved/conf $local/undo/root/etc/x/conf"),
            "old\nmonday\nnewer\nnewer\nold\nnewer\n");
  EXPECT_THAT(Report(), testing::Not(HasSubstr("elem")));
}

/// Each question takes minutes, and others wait to be restored.
TEST_F(RestoreTest, AStorageThatIsAwayIsAskedForOneFile) {
  // The increment rests on the full backup, so two archives are needed and neither can be fetched
  // once the store is renamed.
  EXPECT_EQ(Run(R"sh(
touch own/.system/metadata.xml; echo first >home/data/a; chown -R nobody home; save nobody F 2026-01-04 home $PWD/own/.system data
echo next >home/data/b; extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz $PWD/own/.system data; mv store away)sh"),
            "");
  Restore("--user nobody --date 2026-01-05", {Place("home")});
  // The log has one line for a third attempt, so the tries were used up on one file and not
  // repeated for the second archive. Nothing is removed from the home for a backup that never
  // came.
  EXPECT_EQ(Run("grep -c 'Attempt: 3 of 3' var/backup2_copy.log; cat home/data/*"), "1\nfirst\nnext\n");
}

/// "cp photo.jpg uploads" makes a file of that name where the folder has gone.
TEST_F(RestoreTest, AFolderComesBackWhereAFileStands) {
  // Each of the two archives has one of the files in uploads, so the folder has to replace the
  // photo once and then take in the second archive without losing the first.
  EXPECT_EQ(Run(R"sh(
mkdir -p home/data/uploads; echo first >home/data/uploads/a; chown -R nobody home; save nobody F 2026-01-04 home data
echo next >home/data/uploads/b; extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz data
rm -r home/data/uploads; echo photo >home/data/uploads; chown -R nobody home)sh"),
            "");
  Restore("--user nobody --date 2026-01-05", {Place("home")});
  EXPECT_EQ(Run("cat home/data/uploads/*"), "first\nnext\n");
}

/// The panel has made a folder for the site meanwhile, and who has files in one keeps them.
TEST_F(RestoreTest, ASiteThatIsALinkComesBackAsOne) {
  // In the place of the four things saved there now stand a folder with nothing but an empty one
  // in it (shop), one with a file (full), a mailbox without letters (email) and a link to the data
  // folder itself (own), where a folder was.
  EXPECT_EQ(Run(R"sh(
mkdir -p home/data/{own,releases/5}; echo page | tee home/data/{own,releases/5}/page >/dev/null; cd home/data
for site in shop full; do ln -s releases/5 $site; done; ln -s /disk2/mail email; cd ../..; chown -hR nobody home
save nobody F 2026-01-04 home data
rm -r home/data/*; mkdir -p home/data/{shop/cgi-bin,full,email/box/.maildir/{cur,new,tmp}}; ln -s . home/data/own
echo new >home/data/full/page; chown -R nobody home)sh"),
            "");
  Restore("--user nobody --date 2026-01-04 --present completed", {Place("home"), Place("home")});
  EXPECT_EQ(Run("cat home/data/{shop,full}/page"), "page\nnew\n");
  // Had "own" been unpacked through the link to its parent, a file "page" would be listed here as
  // well.
  EXPECT_EQ(Run("ls home/data"), "email\nfull\nown\nreleases\nshop\n")
      << "a folder isn't unpacked into its site's root";
  Restore("--user nobody --date 2026-01-04", {Place("home")});
  // An empty cgi-bin doesn't keep the link from coming back, but a file does. So shop leads to
  // releases/5 again, while full stays a folder and is named in the report.
  EXPECT_EQ(Run("cat home/data/{shop,full}/page; readlink home/data/shop"), "page\nnew\nreleases/5\n");
  EXPECT_EQ(Run("ls home/data/email"), "box\n") << "nothing may be where the link leads, and no letter would arrive";
  EXPECT_THAT(Report(), HasSubstr("name=\"full\""));
}

/// Mail programs take a letter for the one that had its number before.
TEST_F(RestoreTest, NewLettersGetNoNumberThatWasInUse) {
  // In the first line of Dovecot's list, V marks the validity of the numbers and N is the next
  // number to be given. Here that is 4, though letters that came after the backup may have had 4
  // and more. The folder's name has a space.
  EXPECT_EQ(Run(R"sh(
cd home/data; mkdir -p "a b/new"
printf '3 V1798492501 N4 Gff\n2 :1.A\n3 :2.B\n' >"a b/dovecot-uidlist"; chown -R nobody .; cd ../..
save nobody F 2026-01-04 home data; rm -r home/data/*)sh"),
            "");
  Restore("--user nobody --date 2026-01-04", {Place("home")});
  // The pattern wants N with nine digits, the first from 2 to 9, so at least 200000000: far above
  // numbers in use. V and the letters' own lines stay, or mail programs would fetch everything
  // again. The list must belong to the user, and no temporary file may be left.
  EXPECT_EQ(Run("cd home/data/a*; sed -E 's/N[2-9].{8} /later /' dovecot-uidlist; stat -c '%U %a' *list; ls"),
            "3 V1798492501 later Gff\n2 :1.A\n3 :2.B\nnobody 600\ndovecot-uidlist\nnew\n");

  // Somebody reads his mail: Dovecot goes on with its own lists, and looks for new letters where the time is another.
  Run("cd home/data/a*; echo 3 V1798492501 N9 Gff >dovecot-uidlist; touch -d 2026-01-05 new");
  Restore("--user nobody --date 2026-01-04", {Place("home")});
  // The list that is there wins, with N9. The folder's time also stays that of 5 January, instead
  // of the one in the archive.
  EXPECT_EQ(Run("cd home/data/a*; cat dovecot-uidlist; date -r new +%F"), "3 V1798492501 N9 Gff\n2026-01-05\n");
  // The same in a box that was made anew.
  Run("rm home/data/a*/dovecot-uidlist");
  Restore("--user nobody --date 2026-01-04", {Place("home")});
  EXPECT_EQ(Run("date -r home/data/a*/new +%F"), "2026-01-05\n");
}

/// Mail programs show only the folders that stand in the list.
TEST_F(RestoreTest, MailFoldersAreShown) {
  // The list has the newer format, with a version line and a tab between the levels, so the folder
  // .Gone.In is "Gone", tab, "In". The folder .Hidden is saved too but isn't in the list.
  EXPECT_EQ(Run(R"sh(
mkdir -p home/data/box/{,.Gone.In/,.Hidden/}{cur,new,tmp}; cd home/data/box
echo 3 V1798492501 N4 Gff | tee {,.Gone.In/,.Hidden/}dovecot-uidlist >/dev/null; printf 'V\t2\n\nGone\tIn\n' >subscriptions
chown -R nobody .; cd ../../..; save nobody F 2026-01-04 home data)sh"),
            "");
  const std::string all = "--user nobody --date 2026-01-04", lose = "cd home/data/box; rm -r .Gone.In; ",
                    older = R"(printf 'V\t2\n\nNew\n' >subscriptions)", look = "cat home/data/box/subscriptions";
  Run(lose + older);
  Restore(all, {Place("home")});
  // The returned folder is added in the format of the list that is there, and "New" stays. Hidden
  // isn't added, as it never went away.
  EXPECT_EQ(Run(look), "V\t2\n\nNew\nGone\tIn\n");
  Run(lose + older);
  Restore(all + " --present completed", {Place("home"), Place("home")});
  EXPECT_EQ(Run(look), "V\t2\n\nNew\nGone\tIn\n");
  // The box was deleted by mistake, and made anew so that letters arrive.
  Run("cd home/data/box; rm -r .[GH]* subscriptions");
  Restore(all, {Place("home")});
  // Without a list, both returned folders are written in the older format, with dots and no
  // version line. They are sorted first because their order doesn't matter.
  EXPECT_EQ(Run("sort home/data/box/subscriptions"), "Gone.In\nHidden\n");
}

/// He gets back what a wrong rule has thrown away, and has deleted that in the panel.
TEST_F(RestoreTest, ARuleThatWasDeletedSinceSortsNoLetters) {
  // The box has a folder .sieve with a rule of the panel and one of the user's own; the other
  // folder has just a script. Both scripts have been changed since, and both rules deleted.
  EXPECT_EQ(Run(R"sh(
cd home/data; mkdir -p box/.sieve own
echo discard | tee {box,own}/.dovecot.sieve box/.sieve/{panvera-rule-7,his}.sieve >/dev/null
chown -R nobody .; cd ../..; save nobody F 2026-01-04 home data; cd home/data
echo keep | tee {box,own}/.dovecot.sieve >/dev/null; rm box/.sieve/*)sh"),
            "");
  Restore("--user nobody --date 2026-01-04", {Place("home")});
  // The box keeps its present script, and the panel's rule stays away, while his own script file
  // returns. The other folder has no such rules, so its script is replaced like any file.
  EXPECT_EQ(Run("cd home/data; cat {box,own}/.dovecot.sieve; ls box/.sieve"), "keep\ndiscard\nhis.sieve\n");
}

/// Somebody else can have the name of the one in an archive, or he has worked here since he came.
TEST_F(RestoreTest, WhoIsHereKeepsWhatHeHas) {
  // The braces save the letter 3.c twice, unread and read, as happens when it is opened during the
  // backup. Later 1.a is read too, which renames it and moves it from new to cur. In site, the
  // folders have a mailbox's names but hold ordinary files.
  EXPECT_EQ(Run(R"sh(
touch own/.system/{db.mysql.shop,metadata.xml}; mkdir -p home/data/{mail,site}/{cur,new,tmp}; cd home/data
echo old | tee page site/{cur,new}/gone site/tmp/settings mail/new/1.a mail/new/2.b mail/cur/3.c:2,{,S} >/dev/null
chmod 444 site/tmp/settings; chmod 555 site/tmp; ln -s ../page site/above; chown -hR nobody .; cd ../..
save nobody F 2026-01-04 home $PWD/own/.system data
cd home/data; echo newer | tee page >site/tmp/settings; rm site/cur/gone mail/new/2.b mail/cur/3*; mv mail/new/1.a mail/cur/1.a:2,S)sh"),
            "");
  const std::string all = "--user nobody --date 2026-01-04 --present ",
                    look = "cd home/data; cat page; ls site/cur/gone mail/*";
  // Taken with the error messages, so that the files missing now are compared as well.
  const std::string before = Run(look + " 2>&1");
  Restore(all + "left", {Place("home")});
  EXPECT_EQ(Run(look + " 2>&1"), before);
  EXPECT_THAT(Report(), HasSubstr("an account nobody here already"));

  const auto requests = Restore(
      all + "completed", {Place("home"), "<doc><ok/></doc>", Place("home"), "<doc><ok/></doc>", "<doc><ok/></doc>"});
  // Only what is missing comes: page stays "newer", while 2.b and site/cur/gone return. The letter
  // 1.a isn't put into new again, since it is here under its read name, and of the two names of
  // 3.c one comes.
  EXPECT_EQ(Run(look), "newer\nsite/cur/gone\n\nmail/cur:\n1.a:2,S\n3.c:2,\n\nmail/new:\n2.b\n\nmail/tmp:\n");
  EXPECT_THAT(requests[2], HasSubstr("keep=on"));
  // The dump has keep=on as well, so a database gets the same treatment as the files.
  EXPECT_THAT(requests[4], testing::AllOf(HasSubstr("elid=mysql%2Eshop"), HasSubstr("keep=on")));

  // All of it, as it was then: a letter that he has read since isn't there twice, nor one read while it was saved.
  Restore("--user nobody --date 2026-01-04", {"<doc/>", Place("home"), "<doc><ok/></doc>", "<doc><ok/></doc>"});
  // Here page is replaced, but the letters are the same as before: replacing doesn't bring a
  // second copy of one either.
  EXPECT_EQ(Run(look), "old\nsite/cur/gone\n\nmail/cur:\n1.a:2,S\n3.c:2,\n\nmail/new:\n2.b\n\nmail/tmp:\n");
  const std::string closed = "cd home/data/site; cat tmp/settings; stat -c %a tmp";  // as by Drupal
  // The folder can't be written to, so it has to be opened for its file and closed again
  // afterwards.
  EXPECT_EQ(Run(closed), "old\n555\n");
  // GNU tar can put off links with ".." in them until the end. The find prints the link if it was
  // changed later than the file beside it, so the output has just the target.
  EXPECT_EQ(Run("cd home/data/site; readlink above; find above -newercc tmp/settings"), "../page\n")
      << "a running site can't wait for its links";
  Run("echo newer >home/data/site/tmp/settings; echo 2026-01-04 data/site >list");
  Restore("--user nobody --files list", {Place("home")});
  EXPECT_EQ(Run(closed), "old\n555\n");
}

TEST_F(RestoreTest, WhatIsMissingStandsInTheReport) {
  // The folder "closed" goes to root after the backup, so the user's "page" can't be put into it.
  EXPECT_EQ(Run(R"sh(
mkdir home/data/{closed,full}; echo x >home/data/closed/page; echo x >home/data/good; head -c 90000 /dev/urandom >home/data/large
chown -R nobody home; save nobody F 2026-01-04 home data
echo changed >home/data/good; chown root home/data/closed; : >list)sh"),
            "");
  const std::string all = "--user nobody --date 2026-01-04";
  // The changes add up from case to case, so their order matters: the third part stays deleted,
  // and the later cases end before they would need it. The added key_hash comes last for the same
  // reason.
  const struct {
    const char* before;
    std::string arguments;
    std::vector<std::string> answers;
    const char* told;
  } cases[] = {
      {"echo 2026-01-04 data/gone >list",
       "--user nobody --files list",
       {Place("home")},
       "Nothing that was chosen is in"},
      {"", all, {Place("home")}, "name=\"page\""},
      {"rm store/nobody/2026-01-04/*part3", all, {Place("home")}, "part3"},
      {"", all, {"<doc/>"}, "no user 'nobody'"},
      {"", "--user nobody --date 2026-01-05", {}, "2026-01-05"},
      {": >list", "--user nobody --files list", {}, "Nothing was chosen"},
      {"echo key_hash=x >>$local/nobody/2026-01-04/2026-01-04.nobody.info", all, {}, "backup2_invalid_password"},
  };
  // The old report is removed first, so each text has to come from its own case. Each report must
  // also be finished, even when nothing could be restored.
  for (const auto& c : cases) {
    Run(std::string("rm var/*report*; ") + c.before);
    Restore(c.arguments, c.answers);
    EXPECT_THAT(Report(), testing::AllOf(HasSubstr(c.told), HasSubstr("finalized=\"yes\""))) << c.told;
  }
  // One file that fails and a missing piece didn't keep the others from coming back.
  EXPECT_EQ(ReadFile("home/data/good"), "x\n");

  // Nor is that database made, which couldn't be saved: whoever came first would set up its empty site for himself.
  Run(R"sh(touch own/.system/{unsaved.mysql.shop,metadata.xml}; document='<doc><list name="db"><elem elid="shop->MySQL"/></list></doc>'
save nobody F 2026-01-06 home $PWD/own/.system data)sh");
  // The database is named as late although there is no dump for it, so the panel doesn't make it
  // along with the other things.
  EXPECT_THAT(Restore("--user nobody --date 2026-01-06", {"<doc><ok/></doc>", Place("home"), "<doc><ok/></doc>"}).at(1),
              HasSubstr("late=scheduler%0Ashop"));
  EXPECT_THAT(Report(), HasSubstr("mysql.shop: The backup doesn't have it"));

  // The same goes for a site without its settings.
  Run(R"sh(echo x >home/data/closed/settings.php; document='<doc><list name="webdomain"><elem/></list></doc>'
save nobody F 2026-01-07 home $PWD/own/.system data; rm home/data/closed/settings.php)sh");
  // settings.php fails because its folder is still root's. One missing file is enough to hold back
  // both the sites and the jobs.
  Restore("--user nobody --date 2026-01-07", {"<doc><ok/></doc>", Place("home")});
  // And for jobs: one that mirrors the home elsewhere would delete there what is missing.
  EXPECT_THAT(Report(),
              testing::AllOf(HasSubstr("Sites: New ones stay suspended"), HasSubstr("Scheduled jobs: New ones wait")));

  // A full disk has such files in part. So has this limit, which the archive's pieces don't reach.
  Run(R"sh(chown nobody home/data/closed; head -c 90000 /dev/urandom >home/data/closed/settings.php
save nobody F 2026-01-08 home $PWD/own/.system data; rm home/data/closed/settings.php var/*report*)sh");
  // Only the soft limit is lowered. The hard one stays open, so the old state can be set again
  // below.
  const rlimit none{RLIM_INFINITY, RLIM_INFINITY}, most{60'000, RLIM_INFINITY};
  // Without this, a write past the limit would kill the program by a signal. Ignored, which a
  // started program inherits, the write fails with an error as on a full disk.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &most);
  Restore("--user nobody --date 2026-01-08", {"<doc><ok/></doc>", Place("home")});
  setrlimit(RLIMIT_FSIZE, &none);
  // The file has 60000 of its 90000 bytes and so looks as if it were there. That is why the report
  // has to tell that the jobs wait.
  EXPECT_EQ(ReadFile("home/data/closed/settings.php").size(), 60'000);
  EXPECT_THAT(Report(), HasSubstr("Scheduled jobs: New ones wait"));
}

TEST_F(RestoreTest, ADamagedArchiveSpoilsNothingThatStands) {
  // Nine random files fill the pieces in order, and 64 bytes in the fifth piece are overwritten,
  // so the damage is in the middle of the full backup. The file "later" is only in the increment,
  // which is sound at first.
  EXPECT_EQ(Run(R"sh(
cd home/data; for i in $(seq 9); do head -c 30000 /dev/urandom >f$i; done; cd ../..; chown -R nobody home; sleep 0.1
save nobody F 2026-01-04 home data; head -c 60000 /dev/urandom >home/data/later; chown nobody home/data/later; touch own/.system/db.mysql.shop
extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz $PWD/own/.system data; look home >before
head -c 64 /dev/zero | dd of=$(ls store/nobody/2026-01-04/*part5) bs=1 seek=5000 conv=notrunc status=none; rm home/data/later)sh"),
            "");
  const std::string all = "--user nobody --date 2026-01-05";
  Restore(all, {Place("home"), "<doc><ok/></doc>"});
  // The files that already stood are unharmed, and "later" has come from the second archive
  // although the first is damaged.
  EXPECT_EQ(Run("look home | diff before -"), "");
  EXPECT_THAT(Report(), HasSubstr("The archive of 2026-01-04 is damaged. What came out of"));

  Run("rm $(ls -v store/nobody/2026-01-04/*part* | tail -1) home/data/{f2,f9,later}");
  Restore(all, {Place("home"), "<doc><ok/></doc>"});
  // f2 lies before the damage and returns, as does "later". f9 was in the piece that is now
  // deleted, so it is the one line that differs.
  EXPECT_EQ(Run("look home | diff before - | grep -o '^[<>] [a-z]*[0-9]* f'"), "< f9 f\n");
  EXPECT_THAT(Report(), HasSubstr("name=\"f9\""));

  // Now it is the dump that may be wrong.
  Run("printf damaged | dd of=$(ls store/nobody/2026-01-05/I*part2) bs=1 seek=9000 conv=notrunc");
  // The panel says that shop exists and is his. A database that stands isn't replaced by a dump
  // from a damaged archive.
  Restore(all, {"<doc><elem><name>shop</name><owner>nobody</owner></elem></doc>", Place("home")});
  EXPECT_THAT(Report(), HasSubstr("shop: It stays as it is"));
}

/// The next one that leaves what is there would take a part for the whole.
TEST_F(RestoreTest, WhatAKilledRestoreWasWritingComesAgain) {
  // Hard to note down and to find again: a byte that isn't UTF-8, then a character of two bytes,
  // then a colon, a number and a line break at the end.
  const std::string name = "$'home/data/gr\\366\\303\\237e: 1\\n'";
  EXPECT_EQ(Run("file=" + name + R"sh(
echo x >home/data/a; head -c 1000000 /dev/urandom >"$file"; chown -R nobody home; touch -d '-1 day' "$file"
save nobody F 2026-01-04 home data; look home >before)sh"),
            "");
  const std::string all = "--user nobody --date 2026-01-04 --present completed";
  // First the program alone is killed, then tar with it. In the third case the user writes his own
  // file after that, and the notes are dated a minute back so that his file is clearly later; his
  // must stay.
  const struct {
    const char *with, *then, *differ;
  } cases[] = {
      {"", "", ""},
      {"$(pgrep -P $pid -x tar)", "", ""},
      {"$(pgrep -P $pid -x tar)", "echo mine >\"$file\"; touch -d '-1 min' var/restore2_words/nobody#*", "mine\n"}};
  for (const auto& c : cases) {
    {
      testkit::FakePanel panel("tmp/panvera.adm.sock", {Storage, Place("home"), Place("home")});
      // Waits up to 20 seconds (2000 times 0.01) for the first bytes of the file, then kills. The
      // flock returns once nobody holds the notes any more, so a surviving tar has ended. If the
      // file already has its full 1000000 bytes, the test has proved nothing and says so.
      EXPECT_EQ(Run("file=" + name + "; with='" + c.with + "'; all='" + all + R"sh('
rm "$file"; sbin/restore2 --report-owner boss $all & pid=$!
for i in {1..2000}; do [ ! -s "$file" ] || break; sleep 0.01; done
eval "kill -9 $with $pid"; wait $pid 2>/dev/null; flock var/restore2_words/* true
[ $(stat -c %s "$file") -lt 1000000 ] || echo "It was too late"; until rm -r $local/.backup2* 2>/dev/null; do sleep 0.1; done
sleep 0.5; rm -rf $local/.backup2*  # what the restore had asked for may have come since
)sh" + c.then),
                "");
    }
    // Held open over the whole next restore: whoever got hold of the old notes can still write to
    // them then.
    const ResHandle kept = open("var/restore2_words/nobody#0", O_WRONLY);  // as tar's user could
    Restore(all, {Place("home"), Place("home")});
    // Read through the held descriptor, so it is the old file that is looked at, even if its name
    // is gone. It must be empty, with nothing of the new run in it.
    EXPECT_EQ(Run("stat -Lc '%G %s' /proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(kept.fd())),
              "nogroup 0\n");
    // The half file has been replaced by the whole one, except where the user's own stands, and no
    // notes are left behind.
    EXPECT_EQ(Run("file=" + name +
                  "; look home | diff -q before - >/dev/null || cat \"$file\" | head -c 99; ls var/restore2_words"),
              c.differ);
  }
}

/// A customer's small archive can have one file with a long name any number of times.
TEST_F(RestoreTest, WhatTarSaysFillsNoDisk) {
  // The archive is put together by hand: two empty blocks end a tar file, and head cuts off these
  // 1024 bytes so that copies can be joined. The name has about 3520 bytes and comes 200 * 150 =
  // 30000 times. Named once each time, that is 105.6 million bytes, more than the 100 MB of the
  // small disk, while the zipped archive stays small.
  EXPECT_EQ(Run(R"sh(
long=$(printf '\001%.0s' {1..250}); path=data; for i in {1..14}; do path=$path/$long; done
mkdir -p home/$path var/restore2_words; : >home/$path/x; chown -R nobody home; save nobody C custom home data
pack() { tar -b1 --format=gnu -cC home $1 | head -c -1024; }
pack $path/x >one; for i in {1..200}; do cat one; done >many
(pack data; for i in {1..150}; do cat many; done) | gzip -1 >$(echo store/nobody/custom/C*)
mount -t tmpfs -o size=100m none var/restore2_words)sh"),
            "");
  // The work that follows the files is still done, as the last request shows, though the notes had
  // no room.
  EXPECT_THAT(Restore("--user nobody --date custom", {Place("home"), "<doc><ok/></doc>"}).back(),
              HasSubstr("webdomain.diraccess.repair"));
  EXPECT_THAT(Report(), HasSubstr("no room left on this server for"));
  EXPECT_EQ(Run("ls var/restore2_words; umount var/restore2_words"), "");
}

/// It has each further file empty, and the next restore would take them for his.
TEST_F(RestoreTest, WhatCameToAFullDiskComesAgain) {
  // A disk of 40 KB has room for the content of about ten of the 11000 files.
  EXPECT_EQ(Run(R"sh(
mkdir home/data/many; for i in {1..11000}; do echo $i >home/data/many/$i; done; chown -R nobody home
save nobody F 2026-01-04 home data; rm -r home/data/many/*
mount -t tmpfs -o size=40k,mode=777 none home/data/many)sh"),
            "");
  // The first round meets the full disk, the second has 100 MB. It leaves what is there, so it
  // must know which empty files were its own failure.
  for (int time = 0; time < 2; ++time) {
    Restore("--user nobody --date 2026-01-04 --present completed --report-type import", {Place("home"), Place("home")});
    Run("mount -o remount,size=100m home/data/many");
  }
  // Each file has one line, so the sum is 11000 only if no empty one is left.
  EXPECT_EQ(Run("cat home/data/many/* | wc -l; umount home/data/many"), "11000\n");
}

/// Who can write there and has an account here could be root after the next restore.
TEST_F(RestoreTest, NoArchivePassesForAnotherInAnEncryptedStorage) {
  const std::string token = "type=sftp;url=own;path=" + testkit::WorkDir() + "/store;arch_password=c2VjcmV0";
  // The ssh in tools runs its last argument in a local shell, so the other server is this machine.
  // The copying program says that it is ready by turning its output to /dev/null, and ends when
  // the pipe at 7 is closed. Slices of 20K split the user's archives in two, while root's fits in
  // one file without a part number. The copies "stored" and "lists" are the starting state for
  // each case.
  EXPECT_EQ(
      Run("export PATH=$PWD/tools:$PATH BACKUP_TOKEN='" + token + R"sh('
mkdir tools new; printf '#!/bin/sh\nfor last; do :; done; exec sh -c "$last"' >tools/ssh; chmod +x tools/ssh
touch own/.system/metadata.xml; head -c 30000 /dev/urandom >home/data/large; mkdir -p srv/etc
echo old | tee home/data/page >srv/etc/conf; chown -R nobody home
mkfifo in; sbin/backup2_copy --server --date 2026-01-04 <in >ready & exec 7>in
until [ "$(readlink /proc/$!/fd/1)" = /dev/null ]; do sleep 0.1; done
store() { # LETTER DATE USER FOLDER ENTRY...
  local name=$2.$3 put="sbin/backup2_copy --put --info-file new/$2.$3.info"
  printf 'type=full\ncreated=2026-01-04 01:00:00' >new/$name.info; mkdir -p $local/$3/$2
  sbin/tvotar --create new/$1""2026-01-04.$3.tgz --slice 20K --root $4 --save-listing new/$name.tgz --execute "$put --%c %p/%f" \
    --backup-hook .system/ --backup-hook-execute 'echo "<dump>"%f"</dump>" >%p/%f' "${@:5}" && $put --isolated --no-delete new/$name.tgz
  mv new/$name.* $local/$3/$2
}
store F 2026-01-04 nobody home $PWD/own/.system data; store C custom nobody home $PWD/own/.system data
store F 2026-01-04 root srv etc; exec 7>&-; wait; cp -r store stored; cp -r $local lists; ls store/*/*/[FC]*; echo 2026-01-04 root/etc/conf >roots)sh"),
      "store/nobody/2026-01-04/F2026-01-04.nobody.tgz.aes.part1\n"
      "store/nobody/2026-01-04/F2026-01-04.nobody.tgz.aes.part2\n"
      "store/nobody/custom/C2026-01-04.nobody.tgz.aes.part1\nstore/nobody/custom/C2026-01-04.nobody.tgz.aes.part2\n"
      "store/root/2026-01-04/F2026-01-04.root.tgz.aes\n");

  const std::string storage = "<doc><storage local_dir='var/backup/panvera'>" + token +
                              "</storage><local_dir>var/backup/panvera</local_dir></doc>";
  const std::string his = "--user nobody --date 2026-01-04", roots = "--user root --files roots";
  const char older[] = "sed -i /^seals=/d $local/*/*/*.info", other[] = "has something else in the place of";
  // First a piece of another archive, encrypted with the same password, takes the place of the
  // right one, and is refused. Without seals, a user's backup still comes back and the panel hears
  // sealed=off, but root's files don't. A backup marked as unproven isn't restored either. An
  // empty text in "sealed" or "told" matches anything, so nothing is checked there.
  const struct {
    std::string what, change;
    const char *sealed, *told, *now;
  } cases[] = {{his, "cp store/nobody/custom/C*part1 store/nobody/2*/F*part1", "", other, "newer\n"},
               {his, older, "sealed=off", "", "old\n"},
               {his, "", "sealed=on", "", "old\n"},
               {his + " --report-type import", "echo $'\\nunproven=yes' >>$(ls $local/nobody/2*/*.info)", "",
                "no finished backup", "newer\n"},
               {his, "sed -i 's/[.]aes.*//; /^seals=/d; $a unproven=yes' $local/nobody/2*/*.info", "",
                "only the storage tells of it", "newer\n"},
               {roots, "cp store/nobody/custom/C*part1 store/root/2*/F*", "", other, "newer\n"},
               {roots, older, "", "Nothing tells that this backup", "newer\n"},
               {roots, "", "", "", "old\n"}};
  for (const auto& c : cases) {
    Run("rm -r store $local var/*report*; cp -r stored store; cp -r lists $local; echo newer | tee srv/etc/conf "
        ">home/data/page; " +
        c.change);
    std::string asked;
    {
      // The number of requests differs between the cases, so a function answers here instead of a
      // list. The first request has to be recognised before its text is added.
      const testkit::FakePanel panel("tmp/panvera.adm.sock", [&](const std::string& request) {
        const bool first = asked.empty();
        asked += request;
        return first ? storage : Place(c.what.starts_with(his) ? "home" : "srv");
      });
      EXPECT_EQ(Run("PATH=$PWD/tools:$PATH sbin/restore2 --report-owner boss " + c.what), "");
    }
    EXPECT_THAT(asked, HasSubstr(c.sealed)) << c.what << c.change;
    EXPECT_THAT(Report(), HasSubstr(c.told)) << c.what << c.change;
    EXPECT_EQ(Run(c.what.starts_with(his) ? "cat home/data/page" : "cat srv/etc/conf"), c.now) << c.what << c.change;
  }
}

/// The panel reads this file as root. Who keeps his backups on a server of his own can change them there.
TEST_F(RestoreTest, OnlyAPlainDocumentReachesThePanel) {
  // The first change puts a link in the document's place, and the restore ends without another
  // question. The second makes it 100 GB of nothing, which -S packs into a few bytes; there the
  // document is refused, but the restore goes on to the files.
  const struct {
    const char *change, *told;
    std::vector<std::string> answers;
  } cases[] = {{"ln -sf /etc/passwd", "Not in this archive: .system/metadata.xml", {}},
               {"truncate -s 100G", "metadata.xml is too large", {Place("home"), "<doc><ok/></doc>"}}};
  for (const auto& c : cases) {
    // The change stays unquoted in the script so that it splits into a command and its options.
    // The archive is then packed again with the altered document first, under the name that it
    // had.
    EXPECT_EQ(Run("change='" + std::string(c.change) + R"sh('
touch own/.system/metadata.xml; rm -rf store/* var/*report* x; save nobody C custom home $PWD/own/.system data; mkdir x; cd x
tar xzf ../store/nobody/custom/C*; $change .system/metadata.xml; tar --format=posix -cSzf ../store/nobody/custom/C* .system/metadata.xml data)sh"),
              "");
    Restore("--user nobody --date custom", c.answers);
    EXPECT_THAT(Report(), HasSubstr(c.told));
  }
}

}  // namespace
