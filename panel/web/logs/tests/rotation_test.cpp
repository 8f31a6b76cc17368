/*
 * Runs log rotation on a host with nginx that all tests here share. A test adds sites, visits
 * them, lets a night pass and compares the live logs, the links and archives in the owner's
 * folder, and the site's rules for logrotate. Bob owns the sites unless eve is named. Night()
 * gives back what the night had to report, so an empty text means that there were no complaints.
 * Sites and files of one test can still be there in the next, hence the different names and the
 * cleaning up.
 */
#include <kit/browser.h>

#include <thread>

#include "logs.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Rotation : public web::tests::LogTest {
 protected:
  static void SetUpTestSuite() { Serve(web::tests::Nginx); }
};

TEST_F(Rotation, TheNightArchivesALogIntoTheHomeAndTheServerWritesOn) {
  AddSite("night.new");  // an ending that logrotate takes for a left-over
  const std::string log = "night.new.access.log";
  ASSERT_TRUE(Visit("night.new", "/before"));
  EXPECT_THAT(As("bob", "cat " + Home(log)), HasSubstr("/before"));
  for (const auto& path : {Home(log), Live(log)}) EXPECT_NE(InPanel("runuser -u eve cat " + path).code, 0) << path;

  EXPECT_EQ(Night(), "");
  EXPECT_THAT(As("bob", "zcat " + Home(log + ".1.gz")), HasSubstr("/before"));
  // The log is copied and then cut in place, so the server's open file and the link in the home
  // stay one file: the new line shows up there, and the old one is gone.
  ASSERT_TRUE(Visit("night.new", "/after"));
  EXPECT_THAT(As("bob", "cat " + Home(log)), AllOf(HasSubstr("/after"), Not(HasSubstr("/before"))));
  EXPECT_THAT(Must("userlogs su=bob"), testing::ContainsRegex(log + " +[0-9]+ +[-0-9]+ [:0-9]+ +1 +[0-9]+ +on\n"));

  // Acts as a restore does: the name in the home now leads to a file of its own, no longer to the
  // live log.
  As("bob", "cd " + Home("") + " && rm " + log + " && echo restored >" + log);
  ASSERT_EQ(InPanel("chown root:root " + Live(log) + " && chmod 644 " + Live(log)).code, 0);  // as a server makes it
  Must("weblogs.show");
  EXPECT_THAT(As("bob", "cat " + Home(log)), AllOf(HasSubstr("/after"), Not(HasSubstr("restored"))));
  EXPECT_NE(InPanel("runuser -u eve cat " + Live(log)).code, 0);
  EXPECT_NE(InPanel("test -O " + Live(log)).code, 0) << "bob can link it to where root writes";
}

TEST_F(Rotation, AServerThatWasOffAtMidnightMakesUpForIt) {
  AddSite("off.example");
  ASSERT_TRUE(Visit("off.example", "/seen"));
  MissNights();
  // Cron runs its @reboot jobs only while this mark is missing, so removing it makes a restart
  // count as a boot. The pause of five minutes is cut out for the test.
  Sh("sed -i 's/ sleep 5m;//' /etc/cron.d/panvera-logs; rm /run/crond.reboot; systemctl restart cron");
  EXPECT_TRUE(Soon("zcat " + Home("off.example.access.log.1.gz"), "/seen"));
  // Another start on that day leaves the logs alone.
  EXPECT_EQ(Sh("sbin/weblogs.sh /etc/logrotate.d/web; ls " + Home("") + " | grep -c off.example.access.log"), "2\n");
}

TEST_F(Rotation, ASaveChangesOnlyItsOwnLines) {
  AddSite("own.example", "rotation_period=every_week rotation_count=");
  // An empty count takes the value of LogrotateInfiniteValue, which must be -1 here.
  EXPECT_THAT(Rules("own.example"), AllOf(HasSubstr("\trotate -1\n"), HasSubstr("\tweekly\n")));
  Sh("sed -i '1a \\\\t# mine\\n\\tnotifempty\\n\\tpostrotate\\n\\t\\ttrue\\n\\tendscript' "
     "/etc/logrotate.d/web/own.example");
  const std::string by_hand = Rules("own.example");
  Edit("own.example", "ssi=off");
  EXPECT_EQ(Rules("own.example"), by_hand);

  Edit("own.example", "rotation_period=by_size rotation_size=7 rotation_count=3");
  EXPECT_THAT(Rules("own.example"),
              AllOf(HasSubstr("\t# mine\n\tnotifempty\n\tpostrotate\n\t\ttrue\n\tendscript\n\trotate 3\n"),
                    HasSubstr("\tsize 7M\n"), Not(HasSubstr("weekly"))));
  Edit("own.example", "rotation_period=every_day");
  EXPECT_THAT(Rules("own.example"), AllOf(HasSubstr("\tdaily\n"), Not(HasSubstr("size"))));

  const std::string before = Rules("own.example");
  // 65531 is one above the limit, and the count with a line break would otherwise write a
  // directive of its own into the rules.
  for (const std::string fields :
       {"rotation_count=65531", "rotation_count=-1", "rotation_period=by_size rotation_size=0",
        "rotation_count=$'1\\nprerotate'", "rotation_period=hourly"})
    EXPECT_NE(Call("webdomain.edit sok=ok elid=own.example " + fields).code, 0) << fields;
  EXPECT_EQ(Rules("own.example"), before);
}

TEST_F(Rotation, LogsGoWithTheirBoxAndWithTheirSite) {
  AddSite("gone.example");
  // Only the first has the form of an archive, a number between two dots, so the second must
  // outlive both the log and the site.
  As("bob", "cd " + Home("") + " && touch gone.example.error.log.1.gz gone.example.error.log.1");
  const auto files = [] {
    // ls sorts the folders it is given, so the rules come first, then the home and then the live
    // logs.
    return InPanel("ls -A " + Home("") + " " + Live("") + " /etc/logrotate.d/web | grep gone").text;
  };
  Edit("gone.example", "log_error=off");
  EXPECT_EQ(files(), "gone.example\ngone.example.access.log\ngone.example.error.log.1\ngone.example.access.log\n");
  Edit("gone.example", "log_error=on");
  EXPECT_THAT(Rules("gone.example"), HasSubstr(Live("gone.example.error.log {\n")));
  Must("webdomain.delete elid=gone.example");
  EXPECT_EQ(files(), "gone.example.error.log.1\n");
}

TEST_F(Rotation, ACustomerWhoHaltsHisHoldsUpNobodyElse) {
  AddSite("a-halted.example");
  AddSite("b-other.example", "", "eve");
  for (const char* site : {"a-halted.example", "b-other.example"}) ASSERT_TRUE(Visit(site, "/seen"));
  As("bob", "truncate -s 2G " + Home("a-halted.example.access.log"));
  std::thread night([] { Night(); });
  EXPECT_EQ(InPanel("timeout 60 sh -c 'until runuser -u bob -- pkill -STOP -x gzip; do sleep 0.1; done'").code, 0);
  // He can make it do what he likes.
  EXPECT_THAT(Sh("ps -o supgrp= -p $(pgrep -u bob -x gzip)"), AllOf(HasSubstr("axosecure"), Not(HasSubstr("root"))));
  EXPECT_TRUE(Soon("zcat " + Home("b-other.example.access.log.1.gz", "eve"), "/seen"));
  // Still one process, so eve's archive came while bob's gzip stood still. A stopped process can
  // be killed too, and the thread can be joined only once the night gets on.
  EXPECT_EQ(Sh("pgrep -u bob -x gzip | wc -l; pkill -KILL -u bob -x gzip"), "1\n");
  night.join();
  Must("webdomain.delete elid=b-other.example");
}

TEST_F(Rotation, ALinkInPlaceOfTheFolderLeadsRootNowhereAndStopsNobodyElse) {
  AddSite("a-link.example", "", "eve");
  AddSite("other.example");
  for (const char* site : {"a-link.example", "other.example"}) ASSERT_TRUE(Visit(site, "/seen"));
  Sh("mkdir /srv/roots");
  // Whatever root writes by way of this link during the night, the save or the deletion would turn
  // up in the folder checked at the end.
  As("eve", "cd /var/www/eve/data && mv logs aside && ln -s /srv/roots logs");
  Night();
  Edit("a-link.example", "ssi=off");
  EXPECT_THAT(Must("userlogs su=eve"), Not(HasSubstr(".log")));
  Must("webdomain.delete elid=a-link.example");
  EXPECT_EQ(Sh("ls -A /srv/roots"), "");
  EXPECT_THAT(Sh("zcat " + Home("other.example.access.log.1.gz")), HasSubstr("/seen"));
}

TEST_F(Rotation, ADeletedFolderComesBackBeforeTheLogsFillTheDisk) {
  AddSite("deleted.example");
  ASSERT_TRUE(Visit("deleted.example", "/seen"));
  As("bob", "rm -r " + Home(""));
  EXPECT_EQ(Night(), "");
  EXPECT_THAT(As("bob", "zcat " + Home("deleted.example.access.log.1.gz")), HasSubstr("/seen"));
}

TEST_F(Rotation, ALogWithoutRoomInTheHomeIsEmptiedAndNoOtherFile) {
  AddSite("full.example");
  const std::string log = Live("full.example.access.log");
  // Random bytes don't shrink, so the megabyte can't fit into the 64k mounted below even when
  // packed.
  Sh("echo secret >/srv/roots.file; head -c 1M /dev/urandom >>" + log);
  // What runs as the customer can write into logrotate's output.
  Sh("sed -i '1a \\\\tprerotate\\n\\t\\techo \"error: error copying /srv/roots.file to x: No space left on device\"\\n"
     "\\tendscript' /etc/logrotate.d/web/full.example");
  Sh("mount -t tmpfs -o size=64k,mode=770,uid=$(id -u bob),gid=$(id -g bob) tmpfs " + Home(""));
  EXPECT_THAT(Night(), HasSubstr(log + " was emptied"));
  Sh("umount " + Home(""));
  EXPECT_EQ(Sh("stat -c %s " + log + "; cat /srv/roots.file"), "0\nsecret\n");
  Must("webdomain.delete elid=full.example");
}

TEST_F(Rotation, AnArchiveWithAHugeNumberDoesntHoldUpTheNight) {
  AddSite("huge.example");
  ASSERT_TRUE(Visit("huge.example", "/seen"));
  const std::string log = Home("huge.example.access.log");
  As("bob", "echo mine >" + log + ".2000000000.gz");
  EXPECT_EQ(Night(), "");
  EXPECT_THAT(Sh("zcat " + log + ".1.gz"), HasSubstr("/seen"));
  EXPECT_EQ(Sh("cat " + log + ".2000000000-kept.gz"), "mine\n");
}

TEST_F(Rotation, ThePagesGiveAUserOnlyWhatIsHis) {
  AddSite("pages.example");
  // The last line of a.log holds a byte that is no UTF-8 and one that XML forbids.
  As("bob", "cd " + Home("") +
                " && (seq 40; printf 'bad \\377\\1 bytes\\n') >a.log && seq 400000 >big.log && chmod 660 big.log && "
                "echo 1 >a.log.1.gz && echo 22 >a.log.2.gz && echo 3 >a.log.3.gz && ln a.log.3.gz twice.gz && "
                "ln -s /etc/shadow link.log && mkfifo pipe.log && (umask 077; echo >private.log)");
  Sh("echo secret >" + Home("roots.log"));
  const std::string list = Must("userlogs su=bob");
  // 124 is 111 bytes of numbers and 13 of the last line. The two archives have 2 and 3 bytes,
  // together 5; a.log.3.gz doesn't count because it has a second name.
  EXPECT_THAT(list, testing::ContainsRegex("\na.log +124 [^\n]* 2 +5\n"));
  EXPECT_THAT(Must("userlogs.users"), HasSubstr("bob"));
  EXPECT_THAT(Must("userlogs elid=bob"), HasSubstr("big.log"));
  EXPECT_THAT(Must("userlogs.archive plid=bob elid=a.log"),
              AllOf(HasSubstr("a.log.2.gz"), Not(HasSubstr("a.log.3.gz"))));
  for (const std::string name : {"link.log", "pipe.log", "private.log", "roots.log", "a.log.3.gz", "../logs/a.log"}) {
    EXPECT_THAT(list, Not(HasSubstr(name)));
    for (const std::string func : {"edit", "download"})
      EXPECT_NE(Call("userlogs." + func + " su=bob elid=" + name).code, 0) << func << " " << name;
    // Deleting such a name reports success and does nothing, as the check after the loop shows for
    // two of them.
    Must("userlogs.delete su=bob elid=" + name);
  }
  EXPECT_EQ(Sh("cat " + Home("roots.log") + " " + Home("a.log.3.gz")), "secret\n3\n");
  EXPECT_NE(Call("userlogs.edit su=eve plid=bob elid=a.log").code, 0);

  // a.log has 41 lines and the page starts with the last 30, so 12 is the first.
  EXPECT_THAT(Must("-o xml userlogs.edit su=bob elid=a.log"),
              testing::ContainsRegex("<cont>12\n13\n.*40\nbad .* bytes<"));
  const std::string end = Must("userlogs.edit su=bob elid=big.log sv_field=strcount strcount=-1");
  // big.log has 2688895 bytes, but even a request for all lines is cut at about 1048576. The 2000
  // leave room for the rest of the page.
  EXPECT_NEAR(end.size(), 1 << 20, 2000);

  Must("userlogs.delete su=bob 'elid=a.log, big.log, a.log.1.gz'");
  // big.log, which its group may write, is emptied, and a.log is left alone.
  EXPECT_EQ(Sh("cd " + Home("") + "; stat -c '%n %s' a.log a.log.[12].gz big.log"),
            "a.log 124\na.log.2.gz 3\nbig.log 0\n");
}

TEST_F(Rotation, AHugeFolderIsCutOff) {
  AddSite("crowd.example");
  As("bob", "cd " + Home("") + " && seq -f %g.log 12000 | xargs touch");
  EXPECT_EQ(Sh("sbin/axoctl -m panvera -o xml userlogs su=bob | xmllint --xpath "
               "'concat(count(//elem), //banner/@id)' -"),
            "10000recordlimit\n");
  As("bob", "cd " + Home("") + " && seq -f %g.log 12000 | xargs rm");
}

TEST_F(Rotation, AUserReadsAndDownloadsHisLogInABrowser) {
  AddSite("read.example");
  ASSERT_TRUE(Visit("read.example", "/first"));
  Sh("seq 50 >>" + Live("read.example.access.log") + " && sbin/webgated 127.0.0.1 1500");
  ASSERT_TRUE(
      Soon("curl -ks '" + PanelUrl + "?authinfo=bob:bob-secret&func=userlogs.download&elid=read.example.access.log'",
           "/first"));
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("#menu a[href*=userlogs]");
  browser.Tick("tbody input[value='read.example.access.log']");
  browser.Press(".toolbar button.do-show");
  const std::string text = "document.querySelector('[name=cont]').value";
  // One visit and 50 numbers make 51 lines, so the last 30 run from 21 to 50.
  EXPECT_THAT(browser.Eval(text), AllOf(testing::StartsWith("21\n"), testing::EndsWith("\n50")));
  browser.Type("[name=strcount]", "100");
  // A selector can't see what a text field holds, so a timer turns the answer into a class that
  // Await can wait for. The last expression keeps the timer's number from being the result.
  browser.Eval("setInterval(() => document.body.classList.toggle('seen', " + text + ".includes('/first')), 50); ''");
  browser.Await("body.seen");
  EXPECT_EQ(browser.Errors(), "");
}

}  // namespace
