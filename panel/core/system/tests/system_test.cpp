/*
 * Drives a whole panel from outside, as a user or administrator would, and checks its replies and
 * what it leaves on the server: cron tables, files, processes and services. Call and Must send a
 * command, Ask turns the reply into a document, Text picks a value from it, and InPanel runs shell
 * commands beside the panel to prepare or inspect. One server and its user alice serve the whole
 * suite, so what a test leaves behind the next one finds. Programs such as df and systemd units
 * are replaced where a real full disk or database would be needed.
 */
#include "kit/panel.h"

#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include <set>

#include "kit/service.h"

namespace {

using testing::HasSubstr;
using testing::Not;

/// The panel with neighbours, and a user alice who may have ten databases and 100 MiB of memory.
class SystemPages : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    AddModule("neighbours");
    InPanel("rm lib/database.so");  // the neighbours stand in for it
    // The news and the German messages are for the test of the start page. Cron is stopped so that
    // no job of the panel runs between the steps of a test.
    InPanel(
        "echo '<axodata><metadata name=\"dashboard\"><block name=\"new_features\" func=\"dashboard.software\"><url>"
        "https://news.example/de/5</url></block></metadata></axodata>' > etc/xml/news.xml;"
        "echo '<axodata><lang name=\"de\"/></axodata>' > etc/xml/panvera_msg_de.xml; systemctl stop cron");
    Restart();
    ASSERT_EQ(Call("user.edit sok=ok name=alice passwd=secretalice limit_db=10 limit_memory=100").code, 0);
  }

  /// The reply as a document. A failed call gives its error.
  static axo_xml::Xml Ask(const std::string& request) {
    // A failed call becomes a document with another root, so lookups under /doc find nothing and
    // the comparison fails instead of the parser.
    const auto answer = Call("-o xml " + request);
    if (answer.code != 0) {
      axo_xml::Xml error;
      error.SetRoot("failed").SetContent(answer.text);
      return error;
    }
    return axo_xml::XmlString(answer.text);
  }

  // The placeholder tells a missing node from an empty one, which gives "".
  static std::string Text(const axo_xml::Xml& reply, const std::string& path) {
    const auto node = reply.GetNode(path);
    return node ? node.Str() : "(none)";
  }
};

TEST_F(SystemPages, TheMainModuleTellsItsVersionAndSchedulesItsJobs) {
  const auto who = Ask("whoami");
  EXPECT_EQ(Text(who, "/doc/version/panvera"), "5.275.0-2020.11.02_15:43");
  EXPECT_EQ(who.GetNode("/doc/version/panvera").GetProp("type"), "release");
  EXPECT_EQ(Text(Ask("defaultadmin"), "/doc/defaultadmin"), "root");
  // These are root's jobs. The first is the one that the metric_collector module schedules.
  const auto jobs = InPanel("crontab -l").text;
  EXPECT_THAT(jobs, HasSubstr("*/5 * * * *\t" + testkit::PanelDir() + "/sbin/cron-panvera sbin/metric"));
  EXPECT_THAT(jobs,
              HasSubstr("\n* * * * *\t" + testkit::PanelDir() + "/sbin/cron-panvera sbin/axoctl -m panvera periodic"));
}

TEST_F(SystemPages, AdministratorsAreToldOfADiskThatFillsUp) {
  InPanel("mkdir -p /var/lib/docker; mount -t tmpfs -o size=1m none /var/lib/docker");
  const std::string notice = "The disk at /var/lib/docker runs out of space: 8 % are left";
  // The disk has 1024 KiB. With 940 taken 84 are left, which is 8 %; with 700 taken it is 31 %.
  // The third case shows that the notice goes away again.
  const std::pair<std::string, bool> cases[] = {{"700K", false}, {"940K", true}, {"700K", false}};
  for (const auto& [taken, told] : cases) {
    // The file is emptied first because fallocate doesn't shrink one: after 940K it would stay
    // that large.
    InPanel("truncate -s 0 /var/lib/docker/x; fallocate -l " + taken + " /var/lib/docker/x");
    EXPECT_EQ(Call("disk.room").code, 0);
    EXPECT_EQ(Call("-o xml problems").text.find(notice) != std::string::npos, told) << taken << Call("problems").text;
  }
  // Databases that have moved to a disk of their own, as many guides say.
  InPanel("mkdir /data; mount --move /var/lib/docker /data; mkdir /data/15; fallocate -l 940K /data/x; "
          "sed -i.was \"s|^data_directory.*|data_directory = '/data/15'|\" /etc/postgresql/15/main/postgresql.conf");
  // The same disk now hangs at /data, and only the data_directory of PostgreSQL leads there.
  EXPECT_EQ(Call("disk.room").code, 0);
  EXPECT_THAT(Call("-o xml problems").text, HasSubstr("The disk at /data runs out of space"));
  InPanel("umount /data; cd /etc/postgresql/15/main; mv postgresql.conf.was postgresql.conf");
  // The check runs once more with the disk gone, so that no notice is left for later tests.
  EXPECT_EQ(Call("disk.room").code, 0);
}

TEST_F(SystemPages, WhatFillsTheDiskEndsBeforeItIsFull) {
  const std::string huge = "/var/log/huge.log", log = "/var/log/small.log";
  // A false df, found first in PATH, tells diskfull.sh the share used and the room left. The huge
  // log is sparse, so its 2 GiB take no real space. Printed are the script's messages and then
  // both sizes.
  const auto sizes_at = [&](const std::string& used) {
    return InPanel("truncate -s 2G " + huge + "; truncate -s 9 " + log + "; echo 'echo " + used +
                   "' >/srv/df; chmod +x /srv/df; PATH=/srv:$PATH sbin/diskfull.sh; stat -c %s " + huge + " " + log +
                   "; rm " + huge + " " + log + " /srv/df")
        .text;
  };
  // Two files are deleted while a process still holds them open, so their 200M stay taken until it
  // ends: one by a process named as an nginx worker, one as the output of alice's job. The shell
  // closes its own descriptor 9, or it would hold the second file too.
  InPanel(
      "install -d -o www-data /var/lib/nginx/body; cd /var/lib/nginx/body;"
      " runuser -u www-data -- bash -c 'exec 9>sent; fallocate -l 200M sent; rm sent;"
      " exec -a \"nginx: worker process\" sleep 99' >/dev/null 2>&1 &"
      "exec 9>'/tmp/#1'; fallocate -l 200M '/tmp/#1'; rm '/tmp/#1';"
      "runuser -u alice -- sleep 99 >&9 2>&1 9>&- & exec 9>&-; sleep 1");
  // One sign alone isn't enough: 96 % with 19G left and 97 % with 120G left both change nothing.
  for (const char* enough : {"96% 19G", "97% 120G"}) EXPECT_EQ(sizes_at(enough), "2147483648\n9\n") << enough;
  // With both signs present the large log is emptied and the holders are ended. The small log
  // keeps its 9 bytes.
  EXPECT_EQ(sizes_at("97% 3G"), huge +
                                    " was emptied: the disk is nearly full.\n"
                                    "Unfinished requests were dropped: they had filled the disk.\n"
                                    "A job of alice was ended: what it printed had filled the disk.\n0\n9\n");
  // The processes ended the first time, so a second run finds just the log to empty.
  EXPECT_EQ(sizes_at("97% 3G"), huge + " was emptied: the disk is nearly full.\n0\n9\n");
}

TEST_F(SystemPages, OnAFullDiskTheDatabasesGoOnWithWhatWasLaidAside) {
  // This mariadb can start only while the spare file isn't above 900M, which plays a database that
  // needs room.
  InPanel(
      "printf '[Service]\nType=oneshot\nRemainAfterExit=yes\nExecStart=sh -c \"! find /var/lib/panvera-spare"
      " -size +900M | grep .\"\n' >/etc/systemd/system/mariadb.service; systemctl daemon-reload;"
      "echo 'truncate -s $2 $3' >/srv/fallocate");  // the test's disk is memory
  // Gives the size of the spare file and the state of mariadb after one run of the script with
  // that many megabytes left.
  const auto with = [](const std::string& left) {
    return InPanel("echo 'echo 99% " + left +
                   "M' >/srv/df; chmod +x /srv/df /srv/fallocate; PATH=/srv:$PATH "
                   "sbin/diskfull.sh; stat -c %s /var/lib/panvera-spare; systemctl is-active mariadb || true")
        .text;
  };
  // The spare file is made with 1 GiB. A database that nobody had started stays stopped.
  EXPECT_EQ(with("20000"), "1073741824\ninactive\n");
  // Started beside the full spare file, mariadb fails. The old time is a mark that would be lost
  // if the file were written again.
  InPanel("touch -d @9 /var/lib/panvera-spare; systemctl start mariadb");
  EXPECT_EQ(with("20000"), "1073741824\nfailed\n");
  EXPECT_EQ(InPanel("stat -c %Y /var/lib/panvera-spare").text, "9\n")
      << "each backup of the server would find a new file";
  // With 300M left the spare file isn't touched yet, and the failed database isn't started.
  EXPECT_EQ(with("300"), "1073741824\nfailed\n");
  // With no room left a quarter is given up, 1024 to 768 MiB. That is below the 900M of the unit,
  // and the database runs.
  EXPECT_THAT(with("0"), HasSubstr("\n805306368\nactive\n"));
  // Once there is room again the spare file grows back, and the running database isn't disturbed.
  EXPECT_EQ(with("20000"), "1073741824\nactive\n");
  InPanel(
      "rm /srv/df /srv/fallocate /var/lib/panvera-spare /etc/systemd/system/mariadb.service;"
      " systemctl daemon-reload");
}

TEST_F(SystemPages, OnADiskThatTakesNoMoreFilesTheDatabasesStart) {
  // Here files count instead of bytes: the unit fails as long as the spare folder has a 900th
  // entry.
  InPanel(
      "printf '[Service]\nType=oneshot\nRemainAfterExit=yes\nExecStart=sh -c \"! ls /var/lib/panvera-files |"
      " sed -n 900p | grep .\"\n' >/etc/systemd/system/mariadb.service; systemctl daemon-reload;"
      " systemctl stop mariadb");
  const auto with = [](const std::string& left) {
    return InPanel("echo 'echo " + left +
                   "' >/srv/df; chmod +x /srv/df; PATH=/srv:$PATH sbin/diskfull.sh; systemctl start mariadb;"
                   " ls /var/lib/panvera-files | wc -l; systemctl is-active mariadb || true")
        .text;
  };
  EXPECT_THAT(with("30000"), HasSubstr("1000\nfailed\n"));
  // A quarter of the 1000 spare files is removed, and with 750 left the database starts.
  EXPECT_THAT(with("9"), HasSubstr("\n750\nactive\n"));
  InPanel("rm /srv/df /etc/systemd/system/mariadb.service; systemctl daemon-reload");
}

TEST_F(SystemPages, AnotherServersShareIsNotAskedForItsRoom) {
  // It is a tmpfs in truth, but its source is written like that of a network share, by which it
  // has to be recognised.
  ASSERT_EQ(InPanel("mount -t tmpfs //box.example/backup /mnt").code, 0);
  EXPECT_THAT(Call("sysinfo.disk").text, testing::AllOf(HasSubstr("/"), Not(HasSubstr("box.example"))));
  InPanel("umount /mnt");
}

TEST_F(SystemPages, AdministratorsAreToldThatRootsPasswordEndsHisJobs) {
  const std::string cure = "chage -E -1 -M -1 -d $(date +%F) root";
  // The first ends in 10 days, within the two weeks that IsEnding looks ahead. The second sets the
  // day of the last change to 0, and the third lets the account expire on day 1 of 1970.
  for (const std::string cause :
       {"chage -M 90 -d $(date -d '-80 days' +%F) root", "chage -d 0 root", "chage -E 1 root"}) {
    InPanel(cause);
    // The module looks at its start, and the event on desktop looks when an administrator opens
    // it, so neither way needs cron.
    cause == "chage -E 1 root" ? void(Must("desktop")) : Restart();  // by then cron may have stopped
    EXPECT_THAT(Call("problems").text, HasSubstr(cure)) << cause;
    InPanel(cure);
    // The notice doesn't vanish with the cure itself: root.password withdraws it when it next
    // runs.
    EXPECT_EQ(Call("root.password").code, 0);
    EXPECT_THAT(Call("problems").text, Not(HasSubstr(cure)));
  }
}

TEST_F(SystemPages, OtherProgramsFindTheDatabaseFromAnyFolder) {
  EXPECT_EQ(Text(Ask("db.params"), "/doc/db"), testkit::PanelDir() + "/etc/panvera.db");
}

TEST_F(SystemPages, NamesOfLettersDigitsAndSpacesAreChecked) {
  // Empty and blank values pass, so a field that must be filled needs a check of its own.
  for (const std::string good : {"", "  ", " web-1 ", "my shop.v_2"})
    EXPECT_EQ(Call("check.alphanumspace value=" + testkit::Quote(good)).code, 0) << good;
  // A name may not begin with a digit or hyphen, and the last one shows that letters beyond ASCII
  // are refused.
  for (const std::string bad : {"1web", "-web", "a!b", "a/b", "a:b", "caf\xc3\xa9"})
    EXPECT_NE(Call("check.alphanumspace value=" + testkit::Quote(bad)).code, 0) << bad;
}

TEST_F(SystemPages, TheStartPageShowsHowCloseAUserIsToHisLimits) {
  const struct {
    const char *used, *color;
  } cases[] = {{"7", "green"}, {"8", "yellow"}, {"9", "yellow"}, {"11", "red"}};
  for (const auto& c : cases) {
    InPanel(std::string("printf ") + c.used + " > var/db");
    const auto reply = Ask("dashboard.limit su=alice");
    EXPECT_EQ(Text(reply, "/doc/elem/limit_db"), std::string(c.used) + " / 10 (pcs.)");
    EXPECT_EQ(reply.GetNode("/doc/elem/limit_db").GetProp("color"), c.color) << c.used;
    EXPECT_EQ(reply.GetNode("/doc/elem/limit_db").GetProp("func"), "db");
    // Nothing reports how much memory is used, so the limit stands alone.
    EXPECT_EQ(Text(reply, "/doc/elem/limit_memory"), "100 (MiB)");
  }
  const auto page = Ask("dashboard su=alice content=on");
  EXPECT_TRUE(page.GetNode("/doc/block[@name='limit']/doc/elem")) << page.Str();
  EXPECT_TRUE(page.GetNode("/doc/block[@name='disk']"));
  EXPECT_FALSE(page.GetNode("/doc/block[@name='server']")) << "that is for administrators";
}

TEST_F(SystemPages, NewsAreInALanguageThatTheyHaveAndCanBeHiddenFromUsers) {
  const std::string url = "/doc/block[@name='new_features']/url";
  EXPECT_EQ(Text(Ask("dashboard su=alice"), url), "https://news.example/de/5");
  EXPECT_EQ(Text(Ask("dashboard su=alice lang=de"), url), "https://news.example/en/5");
  // The option works without a restart. It isn't taken out again, so users see no news in the
  // tests that follow.
  InPanel("echo 'Option HideBanner' >> etc/panvera.conf");
  EXPECT_EQ(Text(Ask("dashboard su=alice"), url), "(none)");
  EXPECT_EQ(Text(Ask("dashboard"), url), "https://news.example/de/5") << "administrators see them";
}

TEST_F(SystemPages, TheDiskChartIsMeasuredOnceInAQuarterOfAnHour) {
  const std::string home = str::Trim(InPanel("getent passwd alice | cut -d: -f6").text);
  const auto size = [this](const std::string& key) {
    return Text(Ask("user_disk_report sok=ok su=alice"), "/doc/reportdata/disk_stat/elem[@key='" + key + "']/value");
  };
  // The web folder is a link to 3000000 bytes, which are 2.86 MiB and shown as 2. The link to /usr
  // inside it would add far more if it were followed.
  InPanel("mkdir -p " + home + "/logs /srv/sites && head -c 3000000 /dev/zero > /srv/sites/a && ln -s /srv/sites " +
          home + "/www && ln -s /usr /srv/sites/usr && rm -f var/disk_stat/*");
  EXPECT_EQ(size("web"), "2") << "the folder may be a link, links in it lead nowhere";
  EXPECT_EQ(size("log"), "0");
  EXPECT_EQ(size("db"), "4");
  // The snapshot tells what a user keeps, so others may not read it.
  EXPECT_EQ(InPanel("stat -c %a var/disk_stat/alice").text, "600\n");

  // The first line of a snapshot begins with the second in which it was taken. Setting it back
  // spares the test the waiting.
  const auto age = [](int seconds) {
    InPanel("sed -i \"1s/.*/$(($(date +%s) - " + std::to_string(seconds) + "))#/\" var/disk_stat/alice");
  };
  // Both changes come after the snapshot: 5000000 bytes of logs, which are 4 whole MiB, and a link
  // to a folder that alice may not enter.
  InPanel("install -d -m 700 /srv/closed && head -c 9000000 /dev/zero >/srv/closed/a && ln -s /srv/closed " + home +
          "/tmp && head -c 5000000 /dev/zero > " + home + "/logs/a");
  // At 890 seconds the old snapshot still answers, and at 900 the disk is measured again.
  age(890);
  EXPECT_EQ(size("log"), "0");
  age(900);
  EXPECT_EQ(size("log"), "4");
  EXPECT_EQ(size("tmp"), "0") << "he must not learn what others have";

  Call("user.edit elid=alice");
  EXPECT_EQ(InPanel("ls var/disk_stat").text, "alice\n") << "the form was only opened";
  // Saving the user drops his snapshot, whereas opening the form above kept it.
  EXPECT_EQ(Call("user.edit elid=alice name=alice sok=ok limit_db=10 limit_memory=100").code, 0);
  EXPECT_EQ(InPanel("ls var/disk_stat").text, "");
}

// The name comes from a request, and the panel removes files as root.
TEST_F(SystemPages, NoRequestRemovesAnotherFileThanASnapshot) {
  InPanel("rm -f var/db; mkdir -p var/disk_stat; touch var/precious");
  // Seen from var/disk_stat, the first of these names leads to var/precious.
  for (const std::string elid : {"../precious", "..", "/etc/passwd", ""}) Call("user.delete.one sok=ok elid=" + elid);
  Call("user.edit sok=ok elid=../precious");
  EXPECT_EQ(InPanel("ls var/precious").code, 0);
  EXPECT_EQ(Call("user.edit sok=ok name=newcomer passwd=secret123").code, 0) << "without an elid there is no snapshot";
  EXPECT_EQ(Call("user.delete elid=newcomer").code, 0);
}

TEST_F(SystemPages, UsageIsSummedOverUsers) {
  // The neighbours take the number of databases from this file, the same for whoever is asked.
  InPanel("printf 3 > var/db");
  ASSERT_EQ(Call("user.edit sok=ok name=bob passwd=secretbob1 limit_db=5").code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=carl passwd=secretcarl1 limit_db=").code, 0);
  const auto all = Ask("adminstat");
  // Alice, bob and carl use 3 each, which makes 9. The total of 15 is 10 of alice and 5 of bob, as
  // carl's empty limit adds nothing.
  EXPECT_EQ(Text(all, "/doc/elem[key='limit_db']/usages_used"), "9") << "also of who has no limit";
  EXPECT_EQ(Text(all, "/doc/elem[key='limit_db']/usages_total"), "15");
  EXPECT_EQ(Text(all, "/doc/elem[key='limit_memory']/units"), "mib");
  const auto details = Ask("adminstat.details elid=limit_memory");
  EXPECT_EQ(Text(details, "/doc/elem[uname='alice']/usages_total"), "100");
  EXPECT_EQ(Text(details, "/doc/elem[uname='bob']/usages_total"), "0") << "he has none, and still his row";
  EXPECT_THAT(Call("-o xml adminstat.details elid=limit_memory out=devel").text,
              HasSubstr(">Usage by user: \"Memory\"<"));

  EXPECT_EQ(Text(Ask("userstat elid=bob"), "/doc/elem[name='limit_db']/usages_total"), "5");
  EXPECT_EQ(Text(Ask("userstat elid=bob su=alice"), "/doc/elem[name='limit_db']/usages_total"), "10")
      << "his own, whatever he asks";
  // A missing or unknown name must give an error and not somebody else's numbers.
  for (const std::string request : {"userstat", "userstat elid=nobody", "adminstat.details"})
    EXPECT_THAT(Call("-o xml " + request).text, HasSubstr("type=\"missed\"")) << request;
  InPanel("rm var/db");
}

TEST_F(SystemPages, TheFileManagerLearnsWhoAsks) {
  EXPECT_EQ(Text(Ask("file.authinfo auth_user=zoe"), "/doc/username"), "zoe");
  EXPECT_FALSE(Ask("file.authinfo").GetNode("/doc/username"));
}

/// It compares whole seconds, and looks once a minute.
TEST_F(SystemPages, CronSeesEachOfManyChangesInOneSecond) {
  std::set<std::string> seen;
  for (const std::string hour : {"1", "2", "3", "4"}) {
    Must("scheduler.edit su=alice sok=ok command=true run_every=every_day time_min=4 time_hour=" + hour);
    seen.insert(InPanel("stat -c %Y /var/spool/cron/crontabs/alice").text);
    // The folder's time counts as well as the table's. The prefix keeps the two apart in the set,
    // or equal times of both would look like a missed change.
    seen.insert(InPanel("stat -c 'in %Y' /var/spool/cron/crontabs").text);
  }
  // Four changes with two times each give eight values only if no second was used twice.
  EXPECT_EQ(seen.size(), 8u);
  InPanel("crontab -r -u alice");
}

TEST_F(SystemPages, CronPassesOverATableThatWouldTakeAllMemory) {
  // Installs a table for alice with that many variables of 900 bytes and a job for each of 31
  // days, then gives the table's rights. Cron copies the variables for each job, so 500 of them
  // make about 450 KB for one and 14 MB for the table. Mode 600 is what cron accepts, and 700
  // makes it pass the table over.
  const auto rights = [](const std::string& variables, const std::string& minute = "0") {
    return InPanel("rm -f /etc/cron.deny; { seq -f 'V%g=" + std::string(900, 'x') + "' " + variables +
                   "; seq -f \"" + minute + " 0 %g * * true\" 31; } | crontab -u alice - && sbin/crontables.sh && "
                   "stat -c %a /var/spool/cron/crontabs/alice")
        .text;
  };
  EXPECT_EQ(rights("3"), "600\n");
  EXPECT_EQ(rights("500"), "700\n");
  EXPECT_EQ(rights("500", "0;='0'"), "700\n") << "for cron that sets no variable";
  // The script has also forbidden her the crontab command; rights lifts that again when it removes
  // /etc/cron.deny.
  EXPECT_NE(InPanel("echo '0 0 * * * true' | runuser -u alice crontab -").code, 0) << "she could bring it back";
  EXPECT_EQ(rights("3"), "600\n") << "she may try again";
  // Of a variable that is set again before each job cron keeps the last value alone.
  EXPECT_EQ(InPanel("for job in $(seq 200); do echo V=" + std::string(900, 'x') +
                    "; echo \"0 0 * * * true $job\"; done | crontab -u alice - && sbin/crontables.sh && "
                    "stat -c %a /var/spool/cron/crontabs/alice")
                .text,
            "600\n");
  // Such a job sets none anew.
  EXPECT_EQ(InPanel("for n in $(seq 170); do printf '%0*d=%0800d\\n%0*d=\"x\" 0 * * * true\\n' $n 0 0 $n 0; done | "
                    "crontab -u alice - && sbin/crontables.sh && stat -c %a /var/spool/cron/crontabs/alice")
                .text,
            "700\n");
  InPanel("rm /etc/cron.deny; crontab -r -u alice");
}

TEST_F(SystemPages, AJobWhoseOutputIsDroppedStillWritesItsFiles) {
  const std::string form = "scheduler.edit su=alice run_every=every_day ";
  // An ending put behind this command would be lost in the comment, and without the comment it
  // would cover just the last echo.
  Must(form + "sok=ok hideout=on 'command=echo all >/tmp/dump; echo loud # nightly'");
  Must(form + "sok=ok hideout=on 'command=echo loud && true'");
  const auto table = [] { return InPanel("crontab -l -u alice").text; };
  const std::string first = table();
  // The jobs run here without their times. Nothing but the content of the dump may appear, so both
  // echoes of "loud" are silent and the first file is still written.
  EXPECT_EQ(InPanel("crontab -l -u alice | cut -f 2- | sh 2>&1; cat /tmp/dump").text, "all\n");
  const std::string elid = "elid=" + testkit::Quote(Text(Ask("scheduler su=alice"), "/doc/elem/key"));
  // The form shows the command as it was typed, without what the panel put around it for cron.
  EXPECT_THAT(Must(form + elid), testing::AllOf(HasSubstr("command: echo all >/tmp/dump;"), HasSubstr("hideout: on")));
  Must(form + "sok=ok description= " + elid);
  Must(form + "sok=ok hideout=on 'command=echo all >/tmp/dump; echo loud # nightly'");
  // Neither saving a job unchanged nor adding it again may alter the table.
  EXPECT_EQ(table(), first) << "the same job a second time is no other one";
  InPanel("crontab -r -u alice");
}

TEST_F(SystemPages, AWholeLineOfACronTableBringsItsTime) {
  const std::string form = "scheduler.edit su=alice sok=ok hideout=off run_every=every_day time_hour=3 ";
  // The first three bring a time of their own, which wins over the form's three o'clock. "5 c" is
  // no whole time, so it stays a command and runs at 0 3. The redirection is cut off because
  // hideout=off decides about output.
  for (const std::string command : {"*/5 * *  * * wget -q x >/dev/null 2>&1", "@weekly php a.php", "@reboot b", "5 c"})
    Must(form + "'command=" + command + "'");
  EXPECT_EQ(InPanel("crontab -l -u alice").text,
            "*/5 * * * *\twget -q x\n0 0 * * 0\tphp a.php\n@reboot\tb\n0 3 * * *\t5 c\n");
  EXPECT_THAT(Must("-o xml " + form + "command=https://shop.example/cron.php"), HasSubstr("job_is_address"));
  // The shell takes a bare & as the end of the command, so the address would lose "run=1". The
  // escaped one below is left in peace.
  const std::string fetch = Must("-o xml " + form + "'command=curl https://shop.example/?task=news&run=1'");
  EXPECT_THAT(fetch, HasSubstr("job_cuts_address"));
  EXPECT_THAT(Must("-o xml " + form + "'command=curl https://shop.example/?task=news\\&run=1'"),
              testing::Not(HasSubstr("job_cuts_address")));
  // The first runs 60 times from 3:00 to 3:59, and the second skips the months that have no day
  // 31.
  for (const auto& [time, told] : {std::pair{"* 3 * * *", "job_each_minute"}, {"0 3 31 * *", "job_skips_months"}})
    EXPECT_THAT(Must("-o xml " + form + "'command=" + time + " true'"), HasSubstr(told));
  // Here each field is a star, so running each minute is plainly meant.
  EXPECT_THAT(Must("-o xml " + form + "'command=* * * * * true'"), testing::Not(HasSubstr("job_")));
  InPanel("crontab -r -u alice");

  const std::string metric = testkit::Quote(Text(Ask("scheduler"), "/doc/elem[contains(command, 'sbin/metric')]/key"));
  EXPECT_THAT(Must("-o xml scheduler.suspend elid=" + metric), HasSubstr("job_of_panel"));
  // The job is switched on again, as the panel needs it after this test.
  Must("scheduler.resume elid=" + metric);
}

TEST_F(SystemPages, JobsOfTheUserComeBackFromABackup) {
  ASSERT_EQ(
      Call("scheduler.edit su=alice sok=ok 'command=echo \"a & b\"' run_every=every_day time_hour=3 time_min=4").code,
      0);
  // Quotes, braces and a second equals sign show that a value is cut at the first one and
  // otherwise kept as it is.
  const std::string variables = "NODE_ENV=production\nDB='{\"a\": \"b=c\"}'\n";
  Must("scheduler.prop su=alice sok=ok 'path=~/bin:$PATH' 'mailto=ann@müller.example, bob@shop.example' variables=" +
       testkit::Quote(variables));
  EXPECT_THAT(InPanel("crontab -l -u alice").text, HasSubstr("MAILTO=\"ann@xn--mller-kva.example,bob@shop.example\""));
  // Alice can't open her jobs any more, and the backup must still read them. Owner sees to that
  // with ext_internal.
  ASSERT_EQ(Call("userrights.suspend plid=alice elid=scheduler").code, 0);  // what he has goes on
  const std::string job = "/doc/elem[backup/type='scheduler' and contains(data/command, 'a & b')]";
  const auto list = Ask("backup.list alldata=on filter=on username=alice");
  ASSERT_TRUE(list.GetNode(job)) << list.Str();
  EXPECT_EQ(Text(list, job + "/backup/owner"), "alice");
  EXPECT_FALSE(Ask("backup.list filter=on username=root").GetNode(job));

  // Whoever manages only the users doesn't read root's commands.
  const std::string of_root = "backup.list filter=on username=root", any = "/doc/elem[backup/type='scheduler']";
  // Eve is an administrator below root. The backup passes over users whose level is above that of
  // the one who asks, so root's jobs are missing for her but alice's are not.
  ASSERT_EQ(Call("admin.edit sok=ok name=eve passwd=secret4").code, 0);
  EXPECT_TRUE(Ask(of_root).GetNode(any));
  EXPECT_FALSE(Ask(of_root + " authinfo=eve:secret4").GetNode(any));
  EXPECT_TRUE(Ask("backup.list filter=on username=alice authinfo=eve:secret4").GetNode(any));
  // The reply to the list is turned into the parameters of the restore, so both sides are tested
  // with the same field names.
  std::string fields = "elid=" + testkit::Quote(Text(list, job + "/backup/name")) + " owner=alice";
  for (const auto& field : list.GetNodes(job + "/data/*"))
    fields += " " + field.Name() + "=" + testkit::Quote(field.Str());

  const auto count = [] { return str::Trim(InPanel("crontab -l -u alice | grep -c '3 \\* \\* \\*.*a & b'").text); };
  // The job exists, so it is saved under its old key and the count stays 1.
  EXPECT_EQ(Call("restore.scheduler " + fields).code, 0);
  EXPECT_EQ(count(), "1") << "it was still there";
  // With the whole table gone, the job returns as a new one, and so do the path and the variables,
  // which are filled in only where they are empty now.
  InPanel("crontab -r -u alice");
  EXPECT_EQ(Call("restore.scheduler " + fields).code, 0);
  EXPECT_EQ(count(), "1");
  EXPECT_THAT(InPanel("crontab -l -u alice").text,
              testing::AllOf(HasSubstr(variables), HasSubstr("PATH=\"/var/www/alice/data/bin:/usr/bin:/bin\"")));
  // The second, empty owner replaces the first in the same request.
  EXPECT_NE(Call("restore.scheduler " + fields + " owner=").code, 0) << "it would be root's";
}

TEST_F(SystemPages, ThePublicAddressIsWhatAnotherServerSees) {
  EXPECT_EQ(Text(Ask("publicip"), "/doc/publicip"), "") << "nobody is asked unless the administrator wants it";
  const testkit::Service echo(
      [](const auto& request) {
        return testkit::Service::Answer{request.target == "/ip" ? "203.0.113.9\n" : "<html>\n"};
      },
      {.port = 8098, .system = system().Pid()});
  // Nobody listens at the first address and the second answers with a page, so both are passed
  // over until the third gives an address.
  Call(
      "paramlist.edit sok=ok elid=PublicIpServices 'value=http://127.0.0.1:9/ http://127.0.0.1:8098/page "
      "http://127.0.0.1:8098/ip'");
  EXPECT_EQ(Text(Ask("publicip"), "/doc/publicip"), "203.0.113.9");
}

TEST_F(SystemPages, PeriodicFunctionsRunWhenTheirTimeHasCome) {
  const auto ticks = [](const std::string& minutes) {
    InPanel("rm -f var/ticks");
    Call("paramlist.edit sok=ok elid=TickMinutes value=" + minutes);
    // The two calls are half a second apart, and with a period of one minute both are expected to
    // run the function.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(InPanel("sbin/axoctl -m panvera periodic && sleep 0.5").code, 0);
    return InPanel("cat var/ticks 2>/dev/null").text;
  };
  EXPECT_EQ(ticks("1"), "xx");
  // With a period of five the function runs in one of the two calls, and in the next two it isn't
  // due yet.
  EXPECT_EQ(ticks("5"), "x");
  EXPECT_EQ(ticks("5"), "");
  EXPECT_EQ(Call("periodic su=alice").code, 1);

  // One that takes longer than its period: it waits for somebody who reads.
  Call("paramlist.edit sok=ok elid=TickMinutes value=1");
  // Writing to a pipe blocks until somebody reads, so the first run hangs while the next calls
  // come in.
  InPanel("rm -f var/ticks && mkfifo var/ticks");
  for (int i = 0; i < 3; ++i) Call("periodic");
  EXPECT_EQ(InPanel("sleep 0.5; timeout 5 cat var/ticks").text, "x") << "there is never a second one beside it";

  // The panel ends behind it.
  Call("periodic");
  // The reader comes two seconds later and in a session of its own. The restart must wait for the
  // function that still writes, or the file would be empty.
  InPanel("(setsid sh -c 'sleep 2; timeout 60 cat var/ticks' >/tmp/last 2>&1 &)");
  Restart();
  EXPECT_EQ(InPanel("cat /tmp/last").text, "x");
}

// The checker runs as root, so only the one that the administrator has named may run.
TEST_F(SystemPages, OnlyTheExpectedKernelCheckerRuns) {
  const std::string checker = "print(\"tried: yes\")\n";
  const testkit::Service maker([&](const auto&) { return testkit::Service::Answer{checker}; },
                               {.port = 8099, .system = system().Pid()});
  const auto check = [](const std::string& digest) {
    Call("paramlist.edit sok=ok elid=KernelCheckerUrl value=http://127.0.0.1:8099/checker.py");
    Call("paramlist.edit sok=ok elid=KernelCheckerSha256 value=" + digest);
    EXPECT_EQ(Call("kernelcheck").code, 0);
    // The action only starts a long task, which goes on after the call has returned. The loop
    // waits for its end, for at most 30 seconds.
    InPanel("timeout 30 sh -c 'while sbin/axoctl -m panvera longtask | grep -q kernelcheck; do sleep 0.2; done'");
    return InPanel("ls etc/scripts 2>/dev/null").text;
  };
  // The wrong digest has to be tried first, because a checker that was once accepted stays in
  // etc/scripts. Runner makes that folder only after the digest has matched.
  EXPECT_EQ(check("0000000000000000000000000000000000000000000000000000000000000000"), "");
  EXPECT_EQ(check("$(printf %s " + testkit::Quote(checker) + " | sha256sum | cut -d' ' -f1)"), "kernelchecker.py\n");
}

// People see notices on lists, so they are asked for over the network.
TEST_F(SystemPages, KernelNoticesFollowTheLastReport) {
  // The banner event skips internal calls and those of the command line, so Call would never show
  // a notice. The loop waits until the web server answers.
  InPanel(
      "(sbin/webgated --nodaemon 127.0.0.1 1500 >/dev/null 2>&1 &); timeout 20 sh -c 'until curl -sko /dev/null "
      "https://127.0.0.1:1500/; do sleep 0.1; done'");
  const auto page = [](const std::string& func) {
    return InPanel("curl -sk --max-time 20 'https://127.0.0.1:1500/panvera?out=xml&func=" + func +
                   "&authinfo=root:" + RootPassword + "'")
        .text;
  };
  const auto report = [](const std::string& text) {
    InPanel("mkdir -p tmp && printf " + testkit::Quote(text) + " > tmp/report");
    EXPECT_EQ(Call("kernelcheckparse filename=tmp/report").code, 0);
    // The parser removes a report that it has read. A file that is still there would mean it was
    // refused.
    EXPECT_NE(InPanel("ls tmp/report").code, 0) << "it was taken over";
  };
  const struct {
    const char *facts, *notice;
  } cases[] = {
      {"needs_update : True\ninstalled: False\nsupported: True\nlatest_installed: True\nno colon\nempty: \n",
       "kernelchecker_needsupdate"},
      {"latest_installed: False\n", "kernelchecker_update\""},
      {"installed: True\n", ""},
      {"needs_update: x:maybe\nsupported: False\nlatest_installed: True\n", "kernelchecker_reboot"},
      {"latest_installed: False\n", "kernelchecker_updatekernel"},
      {"up2date: True\n", ""},
      {"up2date: False\n", "kernelchecker_updatekernel"},
  };
  for (const auto& c : cases) {
    report(c.facts);
    const std::string list = page("admin");
    // A real list must have come, or the absence of a notice would prove nothing.
    EXPECT_THAT(list, HasSubstr("<elem>"));
    if (*c.notice)
      EXPECT_THAT(list, HasSubstr(c.notice)) << c.facts;
    else
      EXPECT_THAT(list, Not(HasSubstr("kernelchecker"))) << c.facts;
  }
  // This is a form, and notices are shown on lists.
  EXPECT_THAT(page("admin.edit"), Not(HasSubstr("kernelchecker")));

  // The time of closing is stored once for the four notices, so closing this one also silences
  // kernelchecker_updatekernel, which was showing.
  EXPECT_EQ(Call("dismiss id=kernelchecker_reboot").code, 0);
  EXPECT_THAT(page("admin"), Not(HasSubstr("kernelchecker"))) << "for a week, and nothing is checked meanwhile";

  Call("kernelcheckparse filename=/etc/hostname");
  // This path begins in tmp and leaves it again, so comparing the beginning alone would let it
  // through.
  Call("kernelcheckparse filename=tmp/../etc/axolist.conf");
  EXPECT_EQ(InPanel("ls /etc/hostname etc/axolist.conf").code, 0) << "only reports are taken over";
}

TEST_F(SystemPages, TheMenuLeadsToOutsidePagesThatSomebodyHasNamed) {
  const std::string link = "//node[@name='community']";
  // The host is empty at first, and then the menu has no entry that would lead nowhere.
  EXPECT_FALSE(Ask("menu").GetNode(link));
  ASSERT_EQ(Call("paramlist.edit elid=ForumHost sok=ok value=forum.example").code, 0);
  EXPECT_TRUE(Ask("menu").GetNode(link));
  EXPECT_EQ(Text(Ask("community"), "/doc/ok"), "http://forum.example/en/index.php");
}

}  // namespace
