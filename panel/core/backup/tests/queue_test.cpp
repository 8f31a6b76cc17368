/*
 * Plays the part of the program that makes the backups: it starts a night with a date, takes users
 * one at a time until the answer is empty, and reports each with finish=1 for success or finish=3
 * for failure. The customers are prepared once for the whole suite, so a test that depends on a
 * token, a column or an empty queue sets it first. What the panel then tells is read from its list
 * of problems and its databases.
 */
#include <kit/panel.h>
#include <libaxo/axoxml.h>

#include <set>

using testing::HasSubstr;

namespace {

const std::string Panels = "type=local;path=/srv/all", Own = "type=local;path=/srv/own";

/// What sbin/backup2 hears from the panel.
class BackupQueueTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    for (const std::string name : {"ann", "bob", "cid"}) AddUser(name);
    InPanel(
        "printf '/tmp/x\\n\\n*.log\\n' >etc/panvera_backup2.exclude; printf ' old \\n' "
        ">etc/panvera_backup2.exclude_db");
    // Three kinds of customers: ann has the panel's backups and a storage of her own, bob only his
    // own, cid neither.
    Sql("UPDATE users SET backup = 'on' WHERE name = 'ann'; UPDATE users SET backup = 'off' WHERE name <> 'ann';"
        "UPDATE users SET backup_token = '" +
        Own + "' WHERE name IN ('ann', 'bob')");
  }

  /// Changes what no page changes yet.
  static void Sql(const std::string& sql) {
    // A failed ASSERT leaves only this function; the test goes on with the failure recorded.
    const auto done = InPanel("sqlite3 etc/panvera.db " + testkit::Quote(sql));
    ASSERT_EQ(done.code, 0) << done.text;
  }
  // Takes the old line out first, so that tokens don't pile up in the file; an empty token leaves
  // none. The restart makes the panel read the file again.
  static void Configure(const std::string& token) {
    InPanel("sed -i '/^BackupToken/d' etc/panvera.conf; [ -z " + testkit::Quote(token) + " ] || echo BackupToken " +
            testkit::Quote("\"" + token + "\"") + " >>etc/panvera.conf");
    Restart();
  }
  static axo_xml::Xml Info(const std::string& params) {
    return axo_xml::XmlString(Must("-o xml backup2.item.info " + params));
  }
  // Takes a user out of the queue with each call, so it can't be used to look ahead.
  static std::string Next() { return axo_xml::XmlString(Must("-o xml backup2.item")).GetRoot().Text("item"); }
};

TEST_F(BackupQueueTest, TellsWhereABackupGoes) {
  const std::string none = "type=local;path=/var/backup";
  // With userdata=on the customer's own storage is asked for, with off the panel's, and without it
  // both: ann then goes to Panels, with Own beside it as user_storage, while bob, who has no share
  // in the panel's, goes to Own.
  const struct {
    std::string user, userdata, without, with, also;  // the storage without and with one of the panel's
  } cases[] = {
      {"ann", "", Own, Panels, Own},     {"ann", "on", Own, Own, ""},      {"ann", "off", none, Panels, ""},
      {"bob", "", Own, Own, ""},         {"cid", "", none, none, ""},      {"cid", "on", none, none, ""},
      {"root", "off", none, Panels, ""}, {"nobody", "", none, Panels, ""}, {"nobody", "on", none, none, ""},
  };
  for (const bool configured : {false, true}) {
    Configure(configured ? Panels : "");
    for (const auto& c : cases) {
      const auto job = Info("elid=" + c.user + (c.userdata.empty() ? "" : " userdata=" + c.userdata));
      const std::string expected = configured ? c.with : c.without;
      EXPECT_EQ(job.GetRoot().Text("storage"), expected) << c.user << " " << c.userdata << configured;
      // The default path stands for no storage at all, so disabled has to come with it and with
      // nothing else.
      EXPECT_EQ(bool(job.GetNode("/doc/disabled")), expected == none);
      EXPECT_EQ(job.GetRoot().Text("user_storage"), configured ? c.also : "") << c.user << c.userdata;
      EXPECT_EQ(job.GetRoot().Text("local_dir"),
                expected == Own ? "var/backup/panvera.private/" + c.user : "var/backup/panvera");
    }
  }
  const auto ann = Info("elid=ann");
  EXPECT_EQ(ann.GetNode("/doc/files/folder").Str(), "data");
  // The leading slash is gone, and so are the blanks around "old" below, but the empty line stays
  // as an empty exclude.
  EXPECT_THAT(ann.Str(), HasSubstr("<exclude_file><exclude>tmp/x</exclude><exclude/><exclude>*.log</exclude>"));
  EXPECT_THAT(ann.Str(), HasSubstr("<exclude_db><exclude>old</exclude></exclude_db>"));
  const auto root = Info("elid=root");
  EXPECT_TRUE(root.GetNode("/doc/system/spec[@type='sqlite' and @name='panvera.db']")) << root.Str();
  EXPECT_EQ(root.GetNode("/doc/files").GetProp("root"), "/");

  // A backup of a customer who had that name, or an archive that names him, would be unpacked as root into root's home.
  Must("admin.edit sok=ok name=sue passwd=sue-secret super=on");
  EXPECT_FALSE(Info("elid=sue userdata=off").GetNode("/doc/files"));
}

TEST_F(BackupQueueTest, HandsOutEachUserOnce) {
  Configure(Panels);
  Must("backup2.item start=on date=2026-01-04");
  // A multiset would show a user who is handed out twice. cid is missing, having neither kind of
  // backup.
  EXPECT_EQ((std::multiset<std::string>{Next(), Next(), Next()}), (std::multiset<std::string>{"ann", "bob", "root"}));
  EXPECT_EQ(Next(), "");
  Must("backup2.item user=ann finish=3");
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"SELECT status, in_queue FROM backup_queue WHERE name = 'ann'\"").text,
            "3|off\n");
  for (const std::string who : {"ann", "root"}) EXPECT_THAT(Must("problems su=" + who), HasSubstr("backup")) << who;
  Must("backup2.item user=bob finish=3");
  EXPECT_THAT(Must("problems"), HasSubstr("ann, bob"));
  Must("backup2.item user=bob finish=1");
  EXPECT_THAT(Must("problems"), testing::AllOf(HasSubstr("of ann was"), testing::Not(HasSubstr("bob"))));
  Must("backup2.item user=ann finish=1");
  for (const std::string who : {"ann", "root"})
    EXPECT_THAT(Must("problems su=" + who), testing::Not(HasSubstr("backup"))) << who;

  // Those who weren't saved before come first; a run begins when the last one has been handed out.
  Sql("UPDATE users SET backup = 'on' WHERE name = 'cid'");
  Must("backup2.item start=on date=2026-01-05");
  EXPECT_EQ((std::multiset<std::string>{Next(), Next()}), (std::multiset<std::string>{"bob", "cid"}));
  // Here ann and root still wait, so this start changes nothing and the next job bears the date of
  // the fifth.
  Must("backup2.item start=on date=2026-01-06");
  EXPECT_THAT(Must("-o xml backup2.item"), HasSubstr("<date>2026-01-05</date>"));

  // While this file is there nobody is handed out, but reports of jobs under way still count.
  InPanel("touch var/backup2.lock");
  EXPECT_EQ(Next(), "");
  Must("backup2.item user=ann finish=3");  // one that was still at work
  EXPECT_THAT(Must("problems su=ann"), HasSubstr("backup"));
  InPanel("rm var/backup2.lock");
  EXPECT_NE(Next(), "");

  // An administrator has seen that ann isn't saved. He has to hear of bob, too.
  while (!Next().empty()) continue;
  Must("backup2.item start=on date=2026-01-08");
  Must("problems");
  const auto notices = [] {
    return InPanel(
               "sqlite3 etc/panvera_problems.db \"SELECT COUNT(*) FROM events_admin e JOIN problems p ON"
               " p.id = e.id_problem WHERE p.name = 'backup2_failed'\"")
        .text;
  };
  // ann had failed already when the problems were looked at, so her next failure adds no event;
  // bob's name is new and adds one.
  Must("backup2.item user=ann finish=3");
  EXPECT_EQ(notices(), "0\n");
  Must("backup2.item user=bob finish=3");
  EXPECT_EQ(notices(), "1\n");
}

TEST_F(BackupQueueTest, TellsThatNoNightIsFinished) {
  // Each call counts as an hour, so days pass without waiting.
  const auto pass = [](int hours) {
    for (; hours; --hours) Must("backup2.nights");
    return Must("problems");
  };
  const auto told = HasSubstr("0 3 * * *"), none = HasSubstr("makes no backups");
  Configure("");
  EXPECT_THAT(pass(80), testing::AllOf(none, testing::Not(told)));
  Configure(Panels);
  // The 80 calls without a storage don't count: 70 more stay silent, and the message comes
  // somewhere in the following 10.
  EXPECT_THAT(pass(70), testing::Not(testing::AnyOf(told, none)));
  EXPECT_THAT(pass(10), told);

  Must("backup2.item start=on date=2026-01-20");
  while (!Next().empty()) continue;
  Must("backup2.item user=ann finish=1");
  EXPECT_THAT(pass(1), told) << "the night was broken off";
  // It is root's success that takes the message away; bob's job is still unreported.
  Must("backup2.item user=root finish=1");
  EXPECT_THAT(pass(1), testing::Not(told));

  EXPECT_THAT(pass(80), told);
  // Once the message has been deleted, 80 more hours don't bring it back.
  Must("problems.delete elid='backup2_missed '");
  EXPECT_THAT(pass(80), testing::Not(told));
}

TEST_F(BackupQueueTest, ASuspendedCustomerIsSavedOnceMore) {
  Configure(Panels);
  Sql("UPDATE users SET backup = 'on' WHERE name = 'cid'; DELETE FROM backup_queue");
  Must("user.suspend elid=cid");
  InPanel("sleep 1");
  const auto night = [](const std::string& date) {
    Must("backup2.item start=on date=" + date);
    std::string users;
    // Empties the queue, without which the next start would have no effect.
    for (std::string user; !(user = Next()).empty();) users += user + " ";
    return users;
  };
  EXPECT_THAT(night("2026-02-02"), HasSubstr("cid"));
  Must("backup2.item user=cid finish=3");
  EXPECT_THAT(night("2026-02-03"), HasSubstr("cid")) << "the last one failed";
  Must("backup2.item user=cid finish=1");
  const std::string folder = "var/backup/panvera/cid/2026-02-03";
  // Writes the description of a finished backup. The time is meant for date, where "2 days" lies
  // two days ahead, hence well after the suspension.
  const auto store = [&](const std::string& type, const std::string& time) {
    InPanel("mkdir -p " + folder + "; printf 'type=" + type + "\nfinished=x\ncreated=%s' \"$(date -d '" + time +
            "' '+%F %T')\" >" + folder + "/2026-02-03.cid.info");
  };
  // Neither is enough to leave cid out: the first is late enough but incremental, the second full
  // but made too soon after he was suspended.
  for (const auto& [type, time] : {std::pair("incremental", "2 days"), {"full", "now"}}) {
    store(type, time);
    EXPECT_THAT(night("2026-02-04"), HasSubstr("cid")) << type;
    Must("backup2.item user=cid finish=1");
  }
  store("full", "2 days");
  EXPECT_THAT(night("2026-02-04"), testing::Not(HasSubstr("cid")));
  AddModule("movers");
  Restart();
  Must("movers.pass from=ann to=cid trys=1 objects=label:a");
  EXPECT_TRUE(Soon("sqlite3 etc/panvera_datapass.db 'SELECT status FROM datapass_queue'", "done"));
  EXPECT_THAT(night("2026-02-05"), HasSubstr("cid")) << "he got something from ann";
  Must("backup2.item user=cid finish=1");
  EXPECT_THAT(night("2026-02-06"), testing::Not(HasSubstr("cid")));
  InPanel("rm -r " + folder);
  EXPECT_THAT(night("2026-02-07"), HasSubstr("cid")) << "his last backup was deleted";
}

TEST_F(BackupQueueTest, TheServerIsSavedEachNightAlsoWhereRootHasNoPassword) {
  Configure(Panels);
  Sql("UPDATE users SET active = 'off' WHERE name = 'root'; DELETE FROM backup_queue");
  const std::string folder = "var/backup/panvera/root/2026-03-01";
  // The same kind of full backup, dated two days ahead, let the suspended cid be left out; root,
  // though inactive, must come on both nights.
  InPanel("mkdir -p " + folder + "; echo \"type=full\nfinished=x\ncreated=$(date -d '2 days' '+%F %T')\" >" + folder +
          "/2026-03-01.root.info");
  for (const std::string date : {"2026-03-01", "2026-03-02"}) {
    Must("backup2.item start=on date=" + date);
    std::multiset<std::string> users;
    for (std::string user; !(user = Next()).empty();) users.insert(user);
    EXPECT_TRUE(users.contains("root")) << date;
    Must("backup2.item user=root finish=1");
  }
}

}  // namespace
