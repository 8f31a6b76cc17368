#include <chrono>
#include <random>

#include "transfers.h"

namespace {

using testing::AnyOf;
using testing::HasSubstr;

class Engine : public datapass::tests::Transfers<testkit::PanelTest> {
 protected:
  static void SetUpTestSuite() {
    if (!Host({})) return;
    AddModule("movers");
    Restart();
    for (const char* user : {"ann", "bob", "eve"}) AddUser(user);
    Sh("mkdir -m 700 /secret && echo top-secret >/secret/file");
  }

  void SetUp() override {
    Transfers::SetUp();
    if (!IsSkipped()) Sh("rm -rf var/steps var/hold /var/www/*/data/www /var/www/*/.datapass /var/www/httpd-cert/*");
  }

  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    EXPECT_EQ(done.code, 0) << line << ": " << done.text;
    return done.text;
  }
  static std::string Home(const std::string& user) { return "/var/www/" + user + "/data"; }
  /// A line of shell that runs as the user, in his home.
  static std::string As(const std::string& user, const std::string& line) {
    return "runuser -u " + user + " -- sh -c " + testkit::Quote("umask 022; cd " + Home(user) + " && " + line);
  }

  static void Pass(const std::string& objects, int trys = 1, const std::string& from = "ann",
                   const std::string& to = "bob") {
    Must("movers.pass from=" + from + " to=" + to + " trys=" + std::to_string(trys) + " objects='" + objects + "'");
  }
  static std::string Steps() { return Line("cat var/steps; rm -f var/steps"); }

  /// A site of that many files, and one of each odd kind.
  static void Plant(const std::string& user, int files) {
    Sh(As(user,
          "mkdir -p www/site && cd www/site && perl -e 'for (1.." + std::to_string(files) +
              R"() { $d = "d" . $_ % 200; mkdir $d; open F, ">$d/f$_"; print F "$_ " x 200 }' &&)"
              " ln -s d1/f1 link && ln -s d1 rel && mkfifo pipe && cp /bin/true tool && chmod 6755 tool &&"
              " truncate -s 3M holes && echo end >>holes && truncate -s 5M holes && touch \"$(printf 'a\\nb')\" &&"
              " touch -d 2001-02-03 old && mkdir -m 500 shut"));
    Sh("cd " + Home(user) + "/www/site && install -m 4750 /bin/true foreign && install -g " + user +
       " -m 2750 /bin/true shared && install -d -o eve -g " + user + " -m 2775 eves && mknod device c 1 3");
  }

  /// All that a copy must keep of the user's site; empty when he has none.
  static std::string Digest(const std::string& user) {
    return Line("cd " + Home(user) +
                "/www/site 2>/dev/null && { find . ! -name device ! -name eves -printf '%p %y %M %u %g %T@ %l\\n' |"
                " sed '/foreign/!s/ -rwsr-sr-x\\| -rwxr-s---/ set-id/; s/ -rwxr-xr-x\\| -rwxr-x---/ set-id/; s/\\b" +
                user + "\\b/owner/g' | sort; find . -type f -print0 | sort -z | xargs -0 cat; } | md5sum");
  }

  /// Copies and what was set aside.
  static std::string Leftovers() { return Line("find /var/www -name 'pass-*' -o -name '*todelete*'"); }
  static std::string CrateOwner() {
    return Line("sqlite3 etc/panvera.db \"SELECT value FROM props WHERE name='crate'\"");
  }
  static void ExpectBothFree() {
    for (const std::string user : {"ann", "bob"}) EXPECT_EQ(Refusal("user.edit sok=ok fullname=X elid=" + user), "");
  }
};

TEST_F(Engine, PreparesInOrderAndCommitsByPriority) {
  EXPECT_EQ(Refusal("movers.pass from=ann to=bob trys=1 objects=label:lost:0 fail=on"), "conflict movers");
  const std::string complaints = Complaints();
  Pass("label:a:100 label:b:10 label:c:50");
  EXPECT_EQ(End(), "done");
  EXPECT_EQ(Steps(), "new:a new:b new:c commit:b commit:c commit:a ");
  EXPECT_EQ(Complaints(), complaints);
  Must("datapass.delete elid=" + Newest("id"));
  EXPECT_EQ(Line("sqlite3 etc/panvera_datapass.db 'SELECT * FROM datapass_actions; SELECT * FROM datapass_trys'"), "");
}

TEST_F(Engine, TakesBackOnlyWhatHasBegunAndTellsWhy) {
  const struct {
    const char *objects, *steps, *why;
  } cases[] = {
      {"label:a label:b label:no-new label:c", "new:a new:b new:no-new new:no-new rollback:b rollback:a ",
       "The old owner has no certificate new."},
      {"label:no-commit:2 label:a:1",
       "new:no-commit new:a commit:a commit:no-commit commit:a commit:no-commit rollback:a rollback:no-commit ",
       "The old owner has no certificate commit."},
      {"label:a label:no-rollback alien:x", "new:a new:no-rollback rollback:no-rollback rollback:a ",
       "The old owner has no certificate rollback."},
      {"alien:x", "cat: var/steps: No such file or directory",
       "The part of the panel that manages \"alien\" isn't running."},
      {"crate:www/none label:a", "cat: var/steps: No such file or directory",
       "The old owner's home has no www/none, or a link on the way to it."},
      {"crate:../../bob/data", "cat: var/steps: No such file or directory",
       "The step's parameter \"relpath\" is missing or wrong."},
  };
  for (const auto& c : cases) {
    Pass(c.objects, 2);
    EXPECT_EQ(End(), "failed") << c.objects;
    EXPECT_EQ(Steps(), c.steps);
    EXPECT_EQ(Newest("error"), c.why);
  }
  EXPECT_EQ(Leftovers(), "");
  ExpectBothFree();
}

TEST_F(Engine, GuardsObjectsAndUsersAcrossARestartUntilItIsCancelled) {
  Sh("touch var/hold");
  Pass("label:a label:slow");
  ASSERT_TRUE(Soon("cat var/steps", "new:slow"));
  Restart();
  for (const std::string func : {"label.edit sok=ok", "label.delete"}) {
    EXPECT_EQ(Refusal(func + " elid=slow"), "datapass object_in_pass");
    EXPECT_EQ(Refusal(func + " elid=other"), "");
  }
  for (const char* request : {"user.edit sok=ok elid=ann", "user.delete elid=bob"})
    EXPECT_EQ(Refusal(request), "datapass user_in_pass");
  for (const char* request : {"label.edit elid=slow", "user.edit elid=ann", "user.edit sok=ok elid=eve"})
    EXPECT_EQ(Refusal(request), "");
  EXPECT_EQ(Value("label", "concat(count(//elem/datapass), //elem[datapass]/name, ' ', //datapass_to)"), "1slow bob");
  EXPECT_EQ(Value("user", "concat(count(//elem/datapass), //elem[not(datapass)]/name)"), "2eve");
  const std::string queue = " elid=" + Newest("id");
  EXPECT_EQ(Refusal("datapass.delete" + queue), "datapass queue_active");
  EXPECT_THAT(Call("datapass.cancel su=bob" + queue).code, 1);

  for (int i = 0; i < 3; ++i) Must("datapass.periodic");
  Must("datapass.cancel" + queue);
  EXPECT_EQ(End(), "cancelled");
  EXPECT_EQ(Steps(), "new:a new:slow cancel:slow rollback:slow rollback:a ");
  ExpectBothFree();
}

TEST_F(Engine, HandsOverATreeButNoRightToRunAsTheNewOwner) {
  Plant("ann", 300);
  const std::string digest = Digest("ann"), sizes = "sbin/panvera_getsize -d ann " + Home("ann") + "/www/";
  const std::string sum = "cd " + Home("ann") + "/www; s() { find site -type f $1 -printf '%s+' | sed 's/$/0/'; }; ";
  EXPECT_EQ(Line(sizes + "site"), Line(sum + "echo $(($(s))); echo $(($(s '-user ann')))"));
  for (const char* path : {"none/x", "site/rel", "site/rel/f1"}) EXPECT_EQ(Line(sizes + path), "0\n0") << path;

  const std::string problems = "count(//elem[contains(description, 'from ann to bob')][not(solved)])";
  Pass("crate:www/site:1 label:no-commit:2");
  EXPECT_EQ(End(), "failed");
  EXPECT_EQ(Value("problems", problems), "1");
  EXPECT_EQ(Digest("ann"), digest);
  EXPECT_EQ(CrateOwner() + Leftovers() + Line("ls " + Home("bob") + " | grep www"), "");

  Pass("crate:www/site");
  EXPECT_EQ(End(), "done");
  EXPECT_EQ(Value("problems", problems), "0");
  EXPECT_EQ(Digest("bob"), digest);
  EXPECT_EQ(Digest("ann") + Leftovers(), "");
  EXPECT_EQ(Line("cd " + Home("bob") + "/www/site; stat -c '%a %U:%G' .. tool shared foreign eves; ls | grep device"),
            "755 bob:bob\n755 bob:bob\n750 root:bob\n4750 root:root\n775 bob:bob");
  EXPECT_LT(std::stoi(Line("du -k " + Home("bob") + "/www/site/holes")), 1000);
}

// One program writes files by their path, and notes those that it could write. Another one has a long upload open,
// and gives it the time of its original at the end.
TEST_F(Engine, LosesNothingThatIsWrittenMeanwhile) {
  Plant("ann", 2000);
  const std::string write = R"(perl -e '$end = time + 30; until (-e "/tmp/stop" or time > $end) { $n++;
      open F, ">www/site/d1/late$n" and print F $n and close F and open L, ">>done" and print L "late$n\n" and close L;
      rename "www/site/d2/f2", "www/site/d2/moved"; unlink "www/site/d3/f3"; select undef, undef, undef, .02 }')";
  const std::string upload =
      "(for i in $(seq 60); do echo $i; sleep 0.1; done; touch -d 2001-02-03 -) >www/site/d1/upload";
  Sh("rm -f /tmp/stop; (" + As("ann", write) + " & " + As("ann", upload) + " &) >/dev/null 2>&1");
  ASSERT_TRUE(Soon("grep late9 ~ann/done"));
  Pass("crate:www/site");
  EXPECT_EQ(End(), "done") << Newest("error");
  Sh("touch /tmp/stop");
  EXPECT_EQ(Digest("ann") + Leftovers(), "");
  const std::string lost = "ls late* | sort | diff - <(sort ~ann/done); ",
                    torn = "for f in late*; do read n <$f; [ late$n = $f ] || echo $f; done; ",
                    rest =
                        "tail -n 1 upload; stat -c '%a %U' .. upload; ls ../d2/f2 ../d3/f3 2>/dev/null; ls ../d2/moved";
  EXPECT_EQ(Line("cd " + Home("bob") + "/www/site/d1; " + lost + torn + rest), "60\n755 bob\n644 bob\n../d2/moved");
}

// A program that never closes its log holds up no restart. What the new owner can't be given stays with the old one.
TEST_F(Engine, WaitsForAWriterAcrossARestartAndTellsWhyFilesStay) {
  Sh("rm -f /tmp/stop");
  Sh(As("ann", "mkdir -p www/site && { until [ -e /tmp/stop ]; do echo line; sleep .1; done >www/site/log 2>&1 & }"));
  Sh("chmod 2751 " + Home("ann") + "/www/site; touch var/kill-committed");
  Pass("crate:www/site");
  ASSERT_TRUE(Soon("! test -e var/kill-committed"));
  Restart();
  EXPECT_EQ(Newest("status"), "processing");
  Sh("chown eve " + Home("bob") + "; touch /tmp/stop");
  EXPECT_EQ(End(), "done");
  Sh("chown bob " + Home("bob"));
  EXPECT_THAT(Value("datapass.actions elid=" + Newest("id"), "string(/doc/elem/error)"), HasSubstr("www/site"));
  EXPECT_EQ(Line("tail -n 1 " + Home("ann") + "/www/site/log; stat -c %a " + Home("ann") + "/www/site"), "line\n2751");
}

TEST_F(Engine, MovesPathsThatLieInEachOther) {
  for (const char* objects : {"crate:www/site:1 crate:www/site/d1:2", "crate:www/site:2 crate:www/site/d1:1"}) {
    Sh("rm -rf /var/www/*/data/www");
    Sh(As("ann", "mkdir -p www/site/d1 && touch www/site/a www/site/d1/b"));
    Sh(As("bob", "mkdir -p www/site"));
    Pass(objects);
    EXPECT_EQ(End(), "done") << Newest("error");
    EXPECT_EQ(Line("cd /var/www; find */data/www -type f | sort"), "bob/data/www/site/a\nbob/data/www/site/d1/b");
    EXPECT_EQ(Leftovers(), "");
  }
}

// What leaves first changes the folder around it.
TEST_F(Engine, LosesNoLateFileWhenPathsLieInEachOther) {
  const std::string upload = "exec >>www/site/upload; while [ -x www/site ]; do sleep .1; done; sleep .5; echo whole";
  for (const char* objects : {"crate:www/site:1 crate:www/site/d1:2", "crate:www/site/d1:1 crate:www/site:2"}) {
    Sh("rm -rf /var/www/*/data/www");
    Sh(As("ann", "mkdir -p www/site/d1 && touch www/site/upload"));
    Sh("(" + As("ann", upload) + " &) >/dev/null 2>&1");
    Pass(objects);
    EXPECT_EQ(End(), "done") << Newest("error");
    EXPECT_EQ(Line("cat " + Home("bob") + "/www/site/upload"), "whole") << objects;
    EXPECT_EQ(Line("find /var/www/ann/data/www -type f") + Leftovers(), "");
  }
}

TEST_F(Engine, LeavesTheNewOwnerWhatHeHasAtThatPath) {
  Sh(As("ann", "mkdir -p www/site && touch www/site/a") + " && touch var/hold");
  Pass("crate:www/site label:slow");
  ASSERT_TRUE(Soon("cat var/steps", "new:slow"));
  Sh(As("bob", "mkdir -p www/site && touch www/site/mine") + " && rm var/hold");
  EXPECT_EQ(End(), "failed");
  EXPECT_THAT(Newest("error"), HasSubstr("something of his own at www/site"));
  Steps();
  Pass("crate:www/site label:a");  // now before anything is copied
  EXPECT_EQ(End(), "failed");
  EXPECT_EQ(Line("cd /var/www; find */data/www -type f | sort"), "ann/data/www/site/a\nbob/data/www/site/mine");
  EXPECT_EQ(InPanel("test -e var/steps").code, 1);
}

// The new owner's web and mail servers follow what belongs to him.
TEST_F(Engine, LeavesLinksBehindThatLeadElsewhereAndNamesThem) {
  const std::string site = Home("ann") + "/www/site";
  const struct {
    std::string name, target, after;  // nothing when it stays behind
  } links[] = {{"current", "releases/2", "releases/2"},
               {"releases/2/uploads", "../../shared", "../../shared"},
               {"releases/2/config", site + "/shared/config", "../../shared/config"},
               {"blog", site, "."},
               {"through", "current/uploads/config", "current/uploads/config"},
               {"later", "cache/later", "cache/later"},
               {"file", Home("bob") + "/www/mine/config", ""},
               {"beside", "../mine/config", ""},
               {"releases/2/up", "../../../mine", ""},
               {"hop", "releases/2/uploads/../../mine", ""},
               {"missing", "none/../../mine/config", ""}};
  std::string make = "mkdir -p www/site/releases/2 www/site/shared && cd www/site && echo text >shared/config";
  for (const auto& link : links) make += " && ln -s " + link.target + " " + link.name;
  Sh(As("ann", make) + " && " + As("bob", "mkdir -p www/mine && echo top-secret >www/mine/config"));
  Pass("crate:www/site");
  ASSERT_EQ(End(), "done") << Newest("error");
  for (const auto& link : links) {
    EXPECT_EQ(Line("readlink " + Home("bob") + "/www/site/" + link.name), link.after) << link.name;
    const bool named = Newest("error").find("www/site/" + link.name) != std::string::npos;
    EXPECT_EQ(named, link.after.empty()) << link.name;
  }
  EXPECT_EQ(Line("cd " + Home("bob") + "/www/site && cat through current/config"), "text\ntext");

  Sh(As("ann", "rm -rf www && mkdir -p www && ln -s . www/site"));
  Sh("rm -r " + Home("bob") + "/www");
  Pass("crate:www/site");
  EXPECT_EQ(End(), "failed");
}

TEST_F(Engine, FollowsNoLinkOfEitherOwner) {
  const std::string site = "mkdir -p www/site && touch www/site/a", above = "chmod u+w .. && ";
  const struct {
    std::string ann, bob, later, end;
  } cases[] = {
      {"ln -s /outside www", "true", "true", "failed"},
      {site, "ln -s /outside www", "true", "failed"},
      {site, above + "ln -s /outside ../.datapass", "true", "done"},
      {site, above + "mkdir -m 700 ../.datapass", "true", "done"},
      {site, "true", "ln -s /outside www", "failed"},
      {site, "true", above + "mv ../.datapass ../moved && ln -s moved ../.datapass", "failed"},
  };
  Sh("mkdir -m 700 /outside && mkdir /outside/site && echo top-secret >/outside/site/file");
  for (const auto& c : cases) {
    Sh("rm -rf /var/www/*/data/www /var/www/bob/.datapass /var/www/bob/moved var/steps; touch var/hold");
    Sh(As("ann", c.ann) + " && " + As("bob", c.bob));
    Pass("crate:www/site label:slow");
    ASSERT_TRUE(Soon("grep -s new:slow var/steps || " + std::string(State) + " | grep failed"));
    Sh(As("bob", c.later) + " && rm var/hold");
    EXPECT_EQ(End(), c.end) << c.ann << "; " << c.bob << "; " << c.later;
    EXPECT_EQ(Line("find /outside -user root; grep -rl top-secret /var/www"),
              "/outside\n/outside/site\n/outside/site/file");
    if (c.end != "done") continue;
    EXPECT_EQ(Line("stat -c '%F %a %U' /var/www/bob/.datapass"), "directory 700 root");
  }
  Sh("rm -rf /var/www/bob/moved");
}

// Both owners swap folders and files for links as fast as they can, all through the transfer.
TEST_F(Engine, StaysInTheHomesWhileTheOwnersSwapFoldersForLinks) {
  const std::string swap =
      R"(perl -e '$end = time + 40; until (-e "/tmp/stop" or time > $end) { for (@ARGV) {
         rename $_, "$_.away" or next; symlink -d "$_.away" ? "/secret" : "/secret/file", $_;
         unlink $_; rename "$_.away", $_ } }' )";
  for (int round = 0; round < 5; ++round) {
    Sh("rm -rf /tmp/stop /var/www/*/data/www* /var/www/bob/.datapass*");
    Sh(As("ann", "mkdir -p www/site && cd www/site && mkdir $(seq 100) && touch $(seq -f %g/file 100) $(seq 101 200)"));
    Sh(As("bob", "chmod u+w .. && mkdir www"));
    Sh("(" + As("ann", "cd www/site && " + swap + "$(seq 200)") + " & " +
       As("bob", swap + (round % 2 ? "www ../.datapass" : "www")) + " &) >/dev/null 2>&1");
    Pass("crate:www/site", 2);
    EXPECT_THAT(End(), AnyOf("done", "failed"));
    Sh("touch /tmp/stop");
    ASSERT_TRUE(Soon("! pgrep -u ann,bob perl"));
    EXPECT_EQ(Line("find /secret -printf '%p %u '; grep -rlD skip top-secret /var/www"),
              "/secret root /secret/file root ");
  }
  // One that was swapped while it was being removed stays under its hidden name.
  Sh("rm -rf /var/www/*/data/www* /var/www/*/data/.www.* /var/www/bob/.datapass*");
}

// A few names that are a file in one moment and a link in the next meet the copier between its look and its opening.
TEST_F(Engine, CopiesNothingThroughALinkThatComesBetweenTwoCalls) {
  const std::string flip = R"(perl -e '$end = time + 40; $x = shift; until (-e "/tmp/stop" or time > $end) {
      link "file", "t$x"; rename "t$x", "site/$x"; link "link", "t$x"; rename "t$x", "site/$x" }' )";
  Sh("rm -f /tmp/stop; " + As("ann", "mkdir -p www/site && cd www && touch file && ln -s /secret/file link"));
  Sh("for x in a b c; do " + As("ann", "cd www && " + flip + "$0") + " $x >/dev/null 2>&1 & done");
  EXPECT_EQ(Line("end=$(($(date +%s) + 20)); for n in $(seq 150); do [ $(date +%s) -lt $end ] || break;"
                 " sbin/datapass_mv panvera datapass-0-$n-1 ann bob " +
                 Home("ann") + " " + Home("bob") + " www/site >/dev/null; done; touch /tmp/stop; grep -rl top-secret /var/www"),
            "");
  EXPECT_TRUE(Soon("! pgrep -u ann perl"));
}

TEST_F(Engine, HasFilesAndRowWithOneOwnerWhereverThePanelIsKilled) {
  const struct {
    const char* moment;
    int trys;
    const char* end;
  } cases[] = {{"new", 2, "done"},       {"check", 1, "done"},   {"shut", 1, "failed"},
               {"shut", 2, "done"},      {"moved", 1, "failed"}, {"moved", 2, "done"},
               {"committed", 1, "done"}, {"jobs", 1, "done"},    {"leave", 1, "done"}};
  Plant("ann", 20);
  const std::string digest = Digest("ann");
  std::string owner = "ann", other = "bob";
  for (const auto& c : cases) {
    Sh(std::string("touch var/kill-") + c.moment);
    Pass("crate:www/site", c.trys, owner, other);
    ASSERT_EQ(End(), c.end) << c.moment << ": " << Newest("error");
    if (c.end == std::string("done")) std::swap(owner, other);
    EXPECT_EQ(Digest(owner), digest) << c.moment;
    EXPECT_EQ(CrateOwner(), owner);
    EXPECT_EQ(Digest(other) + Leftovers() + Line("ls var | grep kill-"), "") << c.moment;
  }
  ExpectBothFree();
}

TEST_F(Engine, LeavesACertificateWithOneOwnerWhereverThePanelIsKilled) {
  Must(
      "sslcert.add sok=ok crttype=selfsigned username=ann name=shop domain=shop.example code=de state=a city=b org=c "
      "department=d");
  for (const auto& [moment, keeper] : {std::pair{"new", "ann"}, {"committed", "bob"}}) {
    Sh(std::string("touch var/kill-") + moment);
    Pass("sslcert:ann%#%shop");
    End();
    EXPECT_EQ(Line("cd /var/www/httpd-cert; ls */*.key"), keeper + std::string("/shop.key")) << moment;
  }
}

// Takes minutes: build/tests/libtvocommonbase.datapass_test --gtest_also_run_disabled_tests --gtest_filter='*Twenty*'
TEST_F(Engine, DISABLED_LosesNoneOfFiftyThousandFilesInTwentyKills) {
  using namespace std::chrono;
  Plant("ann", 50000);
  const std::string digest = Digest("ann");
  const auto began = steady_clock::now();
  Pass("crate:www/site");
  ASSERT_EQ(End(), "done");
  const auto whole = duration_cast<milliseconds>(steady_clock::now() - began).count();
  std::string owner = "bob", other = "ann";
  std::mt19937 random(std::random_device{}());
  for (int kills = 0, round = 0; kills < 20 && round < 60; ++round) {
    const std::string moment = std::to_string(random() % whole / 1000.0);
    const std::string core = "$(cat var/panvera.pid)",
                      copier = " $(sed -n 's/^pid=//p' var/run/datapass/* 2>/dev/null)";
    Pass("crate:www/site", 1 + round % 2, owner, other);
    const std::string state = Line("sleep " + moment + "; " + State + "; kill -9 " + core + (round % 3 ? copier : ""));
    kills += state.starts_with("processing");
    const std::string end = End();
    std::cout << "at " << moment << " s of " << whole << " ms, " << state << ": " << end << std::endl;
    ASSERT_THAT(end, AnyOf("done", "failed"));
    if (end == "done") std::swap(owner, other);
    ASSERT_EQ(Digest(owner), digest);
    ASSERT_EQ(Digest(other) + Leftovers(), "");
    ASSERT_EQ(CrateOwner(), owner);
    ExpectBothFree();
  }
}

}  // namespace
