/*
 * Runs the two download programs from a shell the way a web server would, with fake panels
 * answering on their sockets. SetUp saves one full backup and a second one that builds on it.
 * Request sends one query, leaves the body in a file and returns the rest as text, so a test looks
 * at that text first and then unpacks or checks the file. The answers for the panel are listed in
 * the order in which the programs ask.
 */
#include <backup_common/kit/tests/saved.h>

namespace {

using testing::HasSubstr;

class DownloadTest : public savedkit::SavedTest {
 protected:
  // The second backup lacks `gone` and has `new`, so a download that mixed up the two days would
  // show. `a` and `a-b` begin alike, to tell a chosen folder from its neighbour.
  void SetUp() override {
    SavedTest::SetUp();
    // A skip in the base class ends only its own SetUp, so this one has to stop by itself.
    if (IsSkipped()) return;
    EXPECT_EQ(Run(R"sh(
touch own/.system/{db.mysql.shop,metadata.xml}; mkdir -p home/data/{a,a-b}; echo old >home/data/gone
echo 1 >home/data/a/page; echo 2 >home/data/a-b/page; head -c 60000 /dev/urandom >home/data/large; chown -R nobody:nogroup home
save nobody F 2026-01-04 home $PWD/own/.system data
rm home/data/gone; echo new >home/data/new; chown nobody:nogroup home/data/new
extra=base=nobody/2026-01-04/F2026-01-04.nobody.tgz
save nobody I 2026-01-05 home --base $local/nobody/2026-01-04/2026-01-04.nobody.tgz $PWD/own/.system data)sh"),
              "");
  }

  /// Sends the request, leaves the answer's body in "body", and returns its head and the program's status. The panel
  /// knows the caller by his level, and may answer more of its questions; `opens` is whether he gets as far as the
  /// storage.
  static std::string Request(const std::string& program, const std::string& query, int level, bool opens,
                             std::vector<std::string> more = {"<doc/>"}) {
    // Who the caller is comes before the other answers.
    more.insert(more.begin(), "<doc><user name='nobody' level='" + std::to_string(level) + "'/></doc>");
    testkit::FakePanel panel("tmp/panvera.sock", std::move(more));
    testkit::FakePanel described("tmp/panvera.adm.sock",
                                 opens ? std::vector<std::string>{Storage} : std::vector<std::string>{});
    // The first empty line parts head and body. After the head come the program's status, whatever
    // named backup2 is left in the local folder, and the last question put to the panel.
    const std::string head =
        Run("REQUEST_METHOD=GET HTTP_COOKIE=panverases5=key QUERY_STRING=" + testkit::Quote(query) + " sbin/" +
            program + R"sh( >answer; code=$?
sed '/^\r$/,$d' answer | tr -d '\r'; sed '1,/^\r$/d' answer >body; echo $code; ls -A $local | grep backup2)sh");
    return head + testing::PrintToString(panel.Requests().back());
  }
};

TEST_F(DownloadTest, SendsABackupOrPartsOfItAsOneArchive) {
  // Without a date the newest backup is sent, here the same one as by its date.
  for (const char* query : {"", "elid=2026-01-05"}) {
    EXPECT_THAT(Request("backup2_fetch", query, 16, true), HasSubstr("filename=\"nobody-2026-01-05.tar.gz\"\n0\n"));
    // The diff prints nothing when both trees are alike, and the first name in the archive shows
    // that the panel's data leads.
    EXPECT_EQ(Run("rm -rf x; mkdir x; tar xzpf body -C x; diff <(look home) <(look x); cat x/.system/*; tar tzf body | "
                  "head -1"),
              "<dump>db.mysql.shop</dump>\n<dump>metadata.xml</dump>\n.system/db.mysql.shop\n");
  }
  // The date is cut off "2026-01-05/data", and "data" is put before both entries: data/a comes
  // with its page, data/a-b stays out.
  Request("backup2_gate", "elid=a, new&plid=2026-01-05/data", 16, true);
  EXPECT_EQ(Run("tar tzf body | sort"), "data/a/\ndata/a/page\ndata/new\n");
}

TEST_F(DownloadTest, AFailureIsNeverTakenForABackup) {
  // Another one's backup is for administrators.
  const std::string refused = "<doc><error type='access'/></doc>";
  // The first answer refuses the right, the second is the page sent instead, with its own header;
  // the status is still 0.
  const std::string page =
      Request("backup2_fetch", "elid=ann&plid=2026-01-05", 16, false, {refused, "X: y\r\n\r\nsorry"});
  EXPECT_THAT(page,
              testing::AllOf(HasSubstr("X: y\n0\n"), HasSubstr("func=backup2%2Edownload"), HasSubstr("auth=key")));
  EXPECT_EQ(testkit::ReadFile("body"), "sorry");
  Request("backup2_fetch", "elid=../nobody&plid=2026-01-05", 29, false, {"<doc/>", "sorry"});
  Request("backup2_fetch", "elid=nobody&plid=2026-01-05", 29, true, {"<doc/>"});
  EXPECT_EQ(Run("gzip -t body"), "");

  // His own isn't for whoever may not open the panel's form for it.
  for (const char* program : {"backup2_fetch", "backup2_gate"}) {
    Request(program, "elid=2026-01-05", 16, false, {refused, "X: y\r\n\r\nsorry"});
    EXPECT_EQ(testkit::ReadFile("body"), "sorry") << program;
  }

  Request("backup2_fetch", "nodownload=on", 16, true);
  EXPECT_THAT(testkit::ReadFile("body"), HasSubstr("<status>ok</status>"));
  // There is no backup of that day, and with "nodownload" this is told in the status and not by a
  // page.
  Request("backup2_fetch", "nodownload=on&elid=2026-01-06", 16, true);
  EXPECT_THAT(testkit::ReadFile("body"), HasSubstr("<status>ERR "));

  // The backups of a deleted user aren't for the next one of that name, nor is what builds on somebody else's.
  for (const std::string mark : {"05 deleted=x", "04 unproven=yes"}) {
    // The mark's first two characters are the day, and from the fourth on it is the line to add:
    // "04 unproven=yes" marks the backup on which the one of the 5th builds.
    const std::string day = "2026-01-" + mark.substr(0, 2), info = "$local/nobody/" + day + "/" + day + ".nobody.info";
    Run("cp " + info + " kept; echo " + mark.substr(3) + " >>" + info);
    Request("backup2_fetch", "elid=2026-01-05", 16, true, {"<doc/>", "X: y\r\n\r\nsorry"});
    EXPECT_EQ(testkit::ReadFile("body"), "sorry") << mark;
    Run("mv kept " + info);
  }

  Run("rm store/nobody/2026-01-04/*part2");
  // The head is already out when the missing part is noticed, so only status 1 and a broken gzip
  // tell of it.
  EXPECT_THAT(Request("backup2_fetch", "", 16, true), HasSubstr("tar.gz\"\n1\n"));
  EXPECT_NE(Run("gzip -t body"), "");
}

TEST_F(DownloadTest, WhatIsBrokenOffLeavesNothingOnTheDisk) {
  testkit::FakePanel panel("tmp/panvera.sock", {"<doc><user name='nobody' level='16'/></doc>", "<doc/>"});
  testkit::FakePanel described("tmp/panvera.adm.sock", {Storage});
  // Waits up to 2000 times 5 ms, about ten seconds, for the fetched data to appear, so that the
  // kill comes in the middle of the work. The listing is made only after the program has ended.
  EXPECT_EQ(Run(R"sh(REQUEST_METHOD=GET HTTP_COOKIE=panverases5=key sbin/backup2_fetch >answer &
for i in $(seq 2000); do ls $local/.backup2_*/fetched >/dev/null 2>&1 && break; sleep 0.005; done
kill $!; wait $!; ls -A $local | grep backup2_)sh"),
            "");
}

}  // namespace
