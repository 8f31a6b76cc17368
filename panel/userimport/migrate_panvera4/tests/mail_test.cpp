// Mail of the old panel with the real tools: its passwords, its letters, and what Dovecot makes of its filter rules.
#include <chrono>
#include <map>
#include <random>
#include <set>

#include "migration.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::FakePanel;
using testkit::ReadFile;
using testkit::WriteFile;

const std::string Box = "/var/www/anna/data/email/a.test/info";

// Each test begins with the old mail put back and a store just collected from it; what a test
// imports, it imports itself.
class MailMigrationTest : public MigrateTest {
 protected:
  // The server is booted once for the suite, so what a test leaves on it is there for the next one
  // until SetUp clears it.
  static void SetUpTestSuite() { Boot({.installed = "db-util sasl2-bin mb2md dovecot-sieve"}); }

  void SetUp() override {
    MigrateTest::SetUp();
    // A skip in the base SetUp only returns from that one; without this line the rest would run
    // with no server.
    if (IsSkipped()) return;
    // Run and not Must: on the first test there are no such users to delete.
    system().Run("userdel -f anna; userdel -f eva; userdel -f virtuser_1; rm -rf /var/www/anna /etc/virtusertable*");
    Must("bash " + testkit::SourceDir() + "/panel/userimport/migrate_panvera4/tests/oldmail.sh");
    // It lives only as long as SetUp, which frees the socket for the panel that a test puts there.
    FakePanel panel(Socket, {"<doc><ok/></doc>"});
    const auto run = Run("collect");
    ASSERT_EQ(run.code, 0) << run.text;
  }

  std::string Migrate(int kills);

  // Filled by Migrate as it times each phase, and read by a later call on the same object to
  // choose the moments of its kills.
  std::map<std::string, double> lengths_;  // of the phases, in seconds
};

TEST_F(MailMigrationTest, CollectsDomainsBoxesAndSenders) {
  const std::string store = Flat(ReadFile(Store));
  for (const char* part :
       {"<elem><name>a.test</name><owner>anna</owner><defaction>redir_email</defaction><redirval>all@a.test</redirval>"
        "<ipsrc>10.0.0.1</ipsrc></elem></data>",
        "<elem><name>info</name><domainname>a.test</domainname><maxsize>50</maxsize><dontsave>off</dontsave>"
        "<forward>x@y.test</forward><emailhome>/var/www/anna/data/email/a.test/info</emailhome>"
        "<passwd>Pa\\ss \"wörd</passwd><disablepasswordcheck>yes</disablepasswordcheck></elem>",
        "<passwd>plain</passwd><disablepasswordcheck>yes</disablepasswordcheck><disabled/></elem>",
        "<aliases>office</aliases>",
        "<name>all</name><domainname>a.test</domainname><forward>info@a.test eva@b.test</forward><dontsave>on<",
        "<elem><elid>info@a.test</elid><arsubj>Away</arsubj><arbody>Back soon</arbody></elem>",
        "<elem><name>friend.test</name></elem><elem><name>2001:db8::1</name></elem><elem/></data>",
        "name=\"spamassassin\"><required_score>5</required_score></data>"})
    EXPECT_THAT(store, HasSubstr(part));
  // These are reported and passed over: SetUp has already seen collect end with code 0.
  EXPECT_THAT(Errors(), AllOf(HasSubstr("No password imported for email box 'sue@a.test'"),
                              HasSubstr("Email 'info@a.test' filter rule 'Program' is not converted.")));
}

TEST_F(MailMigrationTest, FiltersSortAsBefore) {
  // Sorting is tried on a copy, so that the box itself stays as it was collected.
  Must("rm -rf /srv/box; mkdir -p /srv/box/.maildir; cd /srv/box; cp -r " + Box + "/.sieve " + Box +
       "/.dovecot.sieve .");
  // The same body is stored when it comes from the bank and discarded from another sender, so the
  // order of the rules counts. The last case has quotes in its subject and several actions for one
  // letter.
  const struct {
    const char *from, *subject, *body;
    std::vector<const char*> actions;
  } cases[] = {
      {"a@bank.example", "x", "casino", {"store message in folder: Банк"}},
      {"a@b.test", "x", "casino", {"discard"}},
      {"a@b.test",
       "I say \"hi\"",
       "x",
       {"redirect message to: <eva@b.test>", "redirect message to: <max@b.test>", "store message in folder: INBOX"}},
  };
  for (const auto& c : cases) {
    WriteFile("letter", std::string("From: ") + c.from + "\nSubject: " + c.subject + "\n\n" + c.body + "\n");
    // sieve-test lists each action on a line that begins with " * "; sed keeps those alone and
    // strips the mark, so " * discard" becomes "discard". With /dev/null as configuration the
    // server's own settings play no part.
    std::string sorted = Must(
        "cp letter /srv/box; cd /srv/box; chown -R anna .; HOME=/srv/box setpriv --reuid anna --regid anna "
        "--clear-groups"
        " sieve-test -c /dev/null -o mail_location=maildir:~/.maildir"
        " -o 'plugin/sieve=file:~/.sieve;active=~/.dovecot.sieve' .dovecot.sieve letter 2>&1 | sed -n 's/^ \\* //p'");
    std::string expected;
    for (const char* action : c.actions) expected += std::string(action) + "\n";
    EXPECT_EQ(sorted, expected) << c.subject;
  }
}

TEST_F(MailMigrationTest, BoxesAreTheirOwnersAndWhole) {
  // Sue's home becomes a link to /etc. Changing the owner through it would give /etc to anna; the
  // import has to report an error instead, and stat below still finds root.
  Must("ln " + Box + "/Sent " + Box + "/again; ln -s /etc /var/www/anna/data/email/a.test/sue");
  // The rule breaks off after its "if", so it can't be converted; Casino beside it still has to
  // be.
  WriteFile("bad.sieve", "#Panvera generated rule: Big\nif {");
  Must("cp --no-preserve=all bad.sieve " + Box + "/.sieve/Big.sieve");
  const auto answer = [](const std::string&) -> std::string { return "<doc><ok/></doc>"; };
  // Joe's box is the one whose creation fails in this run, which leaves something for the next run
  // to do.
  const std::string first = Asked("name=joe", answer);
  EXPECT_THAT(first,
              AllOf(HasSubstr("email.edit&disablepasswordcheck=yes&domainname=a.test&dontsave=off&forward=x@y.test&"
                              "maxsize=50&name=info&"
                              "nolocalcreate=on&passwd=Pa\\ss \"wörd&sok=ok\n"),
                    HasSubstr("email.suspend&elid=sue@a.test&sok=ok\n"),
                    HasSubstr("email.responder&arbody=Back soon&arenable=on&arsubj=Away&elid=info@a.test&sok=ok\n")));
  EXPECT_THAT(first, AllOf(HasSubstr("elid=emailfilter&name=Casino&"), Not(HasSubstr("name=Big&"))));
  EXPECT_THAT(Errors(), AllOf(HasSubstr("Email 'info@a.test' filter rule 'Big' is not converted."),
                              HasSubstr("Error creating email box 'joe@a.test'"),
                              HasSubstr("Error giving the mail of 'sue@a.test' to 'anna'")));
  // In order: six include lines in the box's script, root as owner of /etc, one message that
  // virtuser_1 doesn't exist, and eva's user id.
  EXPECT_EQ(Must("grep -c include " + Box +
                 "/.dovecot.sieve; stat -c %U /etc; id virtuser_1 2>&1 | grep -c 'no such'; id -u eva"),
            "6\nroot\n1\n3002\n");
  // find prints whatever isn't anna's, so a bare "3" says two things: the whole box is hers, and
  // three converted letters lie in the two folders.
  const std::string letters = "find " + Box + " ! -user anna; cd " + Box + "/.maildir; ls cur .Sent/cur | grep -c mbox";
  EXPECT_EQ(Must(letters), "3\n");

  // Joe's call has to start right behind the first line, at offset 32: what succeeded in the first
  // run isn't asked for again.
  EXPECT_EQ(Asked("", answer)
                .find("email.edit&disablepasswordcheck=yes&domainname=a.test&dontsave=off&forward=x@y.test&maxsize=50&"
                      "name=joe"),
            std::string("optionlist&elid=EnableOldBackup\n").size());
  // Killed when the letters were in their place, and nobody had noted it.
  Must("sed -i '/^+placed info/,$d' var/panvera4data/done");
  // With the note cut off before "+placed info" the import takes up that step again, over letters
  // that are already in place. The count must stay 3, not grow to 6.
  Asked("", answer);
  EXPECT_EQ(Must(letters), "3\n");
}

/// A server with one old and one foreign task, brought over in all four phases. Each is killed at random moments first.
/// Returns what is there in the end.
std::string MailMigrationTest::Migrate(int kills) {
  // Written anew for each call, as the test calls this twice on one server; the backup of rc.local
  // from the first time has to go too.
  Must(R"sh(printf '1 1 * * * /usr/local/panvera/sbin/rotate\n2 2 * * * mine\n' | crontab -
       printf '/usr/local/panvera/sbin/webgated\nmine\n' >/etc/rc.local; rm -f /etc/rc.local.tvo5backup)sh");
  std::set<std::string> made;
  std::string twice;
  // A panel with a memory: an email object that it has already made gets the error "exists", as
  // happens when a kill fell between the panel's answer and the note of it.
  FakePanel panel(Socket, [&](const std::string& request) -> std::string {
    const std::string call = Call(request);
    if (call.starts_with("optionlist")) return "<doc><elem><EnableOldBackup>on</EnableOldBackup></elem></doc>";
    if (call == "user") return "<doc><elem><name>anna</name></elem></doc>";
    // Cut at the tag or the password, whichever comes first, so that calls which differ only from
    // there on count as one object. With neither, both finds give npos and the call stays whole.
    const std::string object = call.substr(0, std::min(call.find("&tag="), call.find("&passwd=")));
    // The insert stands first so that calls of other kinds are recorded as well, though a repeat
    // of those is answered with ok.
    if (made.insert(object).second || !call.starts_with("email")) return "<doc><ok/></doc>";
    return "<doc><error type='exists' object='email'/></doc>";
  });
  // Shown when a check fails; the same seed gives the same series of random moments.
  const auto seed = std::random_device()();
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
  for (const char* phase : {"collect", "prepare", "import", "finish"}) {
    // Zero until the phase has been timed. A call with kills therefore needs an earlier one
    // without any on the same object, or the distribution below gets an upper bound under 0.01.
    const double length = lengths_[phase];
    for (int kill = 0; kill < kills; ++kill) {
      const double after = std::uniform_real_distribution(0.01, length)(random);
      system().Run("timeout -s KILL " + std::to_string(after) + " sbin/migrate_panvera4 " + phase);
    }
    const auto began = std::chrono::steady_clock::now();
    // The last thing of all is that the old panel can't be run any more: a kill may have come after that.
    if (system().Run("test -x /usr/local/panvera/bin/panvera").code != 0) break;
    // After the kills, one undisturbed run must finish the phase from whatever they left.
    const auto run = Run(phase);
    EXPECT_EQ(run.code, 0) << phase << "\n" << run.text;
    lengths_[phase] = std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
  }
  std::string state;
  for (const auto& object : made) state += object + "\n";
  // Sets and sort -u take out order and repeats, which kills may change; cut drops the first
  // column of the log. What remains has to be equal with and without kills.
  return state +
         Must("crontab -l; cat /etc/rc.local; sort -u installed; cut -f2- var/migrate_errors.log | sort -u; cd " + Box +
              "; find . ! -user anna; find .maildir -name '*.mbox*' | wc -l; cat .maildir/cur/*; cat .dovecot.sieve");
}

TEST_F(MailMigrationTest, EndsTheSameWhenItIsKilledInEachPhase) {
  const std::string expected = Migrate(0);
  // Called by hand to put back the old mail and collect anew. The object stays the same, so the
  // lengths measured by the first call are there for the second.
  SetUp();
  EXPECT_EQ(Migrate(5), expected);
}

}  // namespace
