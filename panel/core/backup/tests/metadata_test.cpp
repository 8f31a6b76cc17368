/*
 * Runs backup2.metadata in a live panel: a dump writes what a user has to an XML document, and a
 * restore replays it. The tests dump a user or write the document by hand, change what he has,
 * restore, and compare the system's files, the databases and the report. The parameters ours,
 * sealed, fresh and keep decide how far a document is believed and what gives way to it. Restore
 * covers the plain case without them; tests that need them give the command themselves.
 */
#include <kit/panel.h>

using testing::HasSubstr;

namespace {

class MetadataTest : public testkit::PanelTest {
 protected:
  /// Returns the report.
  static std::string Restore(const std::string& user, const std::string& file) {
    Must("backup2.metadata command=restore report_owner=root user=" + user + " filename=" + file);
    // Removed once read, so that the next call can't take an old report for its own.
    return InPanel("cat var/backup2_restore_report.root.xml; rm var/backup2_restore_report.root.xml").text;
  }
};

/// Customers bring documents of their own, and administrators restore them.
TEST_F(MetadataTest, NoDocumentHasMoreRightsThanItsUser) {
  AddUser("eve");
  // The name %73u is su with its first letter percent-encoded: neither spelling may make the
  // restored call run as root.
  const std::string fields =
      "<param name='su'>root</param><param name='%73u'>root</param><param name='name'>evil</param>"
      "<param name='passwd'>evil-secret</param><param name='confirm'>evil-secret</param>";
  const auto evil = [&](const std::string& name) { return "<elem name='" + name + "'>" + fields + "</elem>"; };
  // A user's own record that asks for too much: level 30, a storage token, a password hash with
  // 999999999 rounds, and admin.edit nested both directly and in a list.
  const auto record = [&](const std::string& name) {
    return "<elem name='user.edit' elid='" + name + "'><param name='name'>" + name +
           "</param><param name='backup_token'>evil</param><param name='level'>30</param><param name='safepasswd'>x"
           "</param><param name='safepasswd'>$6$rounds=999999999$x$y</param>" +
           fields + evil("admin.edit") + "<list name='admin'>" + evil("admin.edit") + "</list></elem>";
  };
  // Refused unless a case says otherwise; only "new", who doesn't exist yet and brings just his
  // own record, gets through without an error.
  const struct {
    std::string user, document;
    bool refused = true;
  } cases[] = {
      {"eve", evil("admin.edit")},
      {"eve", evil("admin.edit&amp;su=root")},
      {"eve", "<list name='admin'>" + evil("admin.edit") + "</list>"},
      {"eve",
       "<elem name='virusdie.usersettings' norestore='yes'><param name='elid'>eve</param></elem>" + evil("admin.edit")},
      {"root", evil("admin.edit")},  // these aren't hosting users
      {"root", record("root") + evil("admin.edit")},
      {"boss", evil("admin.edit")},
      {"boss", record("boss") + evil("admin.edit")},
      {"new", record("new"), false},
  };
  Must("admin.edit name=boss passwd=boss-secret confirm=boss-secret sok=ok");
  for (const auto& c : cases) {
    // The document is an argument and not the format, so printf leaves the %73u in it as it is.
    InPanel("printf %s " + testkit::Quote("<doc>" + c.document + "</doc>") + " >tmp/evil.xml");
    EXPECT_EQ(Restore(c.user, "tmp/evil.xml").find("<error") != std::string::npos, c.refused)
        << c.user << " " << c.document;
  }
  EXPECT_THAT(Must("admin") + Must("user"), testing::Not(HasSubstr("evil")));
  // The account was made, yet with level 16 instead of 30 and an empty token instead of "evil".
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"select level, backup_token from users where name='new'\"").text, "16|\n");
  EXPECT_THAT(InPanel("getent shadow new").text, testing::Not(HasSubstr("rounds")));  // which takes days to check
  EXPECT_NE(Call("backup2.metadata command=restore user= filename=tmp/evil.xml").code, 0);

  // Nor does it change the password for somebody who doesn't know the present one.
  const std::string password = InPanel("getent shadow eve").text;
  InPanel(
      "echo '<doc><elem name=\"authenticate.system.setpass\"><param name=\"password\">evil-secret</param></elem>"
      "</doc>' >tmp/evil.xml");
  Restore("eve", "tmp/evil.xml");
  EXPECT_EQ(InPanel("getent shadow eve").text, password);

  // Nor does it open sessions of root's, as whom the panel restores it: with 200 of them his own would end.
  InPanel(
      "echo '<doc><elem name=\"chlevel\"/><elem name=\"su\"><param name=\"elid\">eve</param></elem></doc>'"
      " >tmp/evil.xml");
  Restore("eve", "tmp/evil.xml");
  EXPECT_THAT(Must("session"), testing::Not(HasSubstr("root")));
}

/// Else the mail that comes with the next restore would be refused: he could have none.
TEST_F(MetadataTest, WhatAUserMayHaveOfProgramsThatComeLaterIsKept) {
  InPanel(
      "echo '<doc><elem name=\"user.edit\" elid=\"pat\"><param name=\"name\">pat</param><param name=\"passwd\">"
      "pat-secret</param><param name=\"limit_emails\">7</param><param "
      "name=\"limit_php_mode\">php_mode_mod</param><param name=\"limit_a b\">1</param></elem></doc>' >tmp/pat.xml");
  EXPECT_EQ(Call("email").code, 1);
  EXPECT_THAT(Restore("pat", "tmp/pat.xml"), testing::Not(HasSubstr("<elem")));
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"SELECT value FROM userprops WHERE name IN ('limit_emails', "
                    "'limit_php_mode') AND value<>'' ORDER BY name\"")
                .text,
            "7\nphp_mode_mod\n");
  EXPECT_THAT(Must("user"), HasSubstr("pat")) << "no name in the document makes the list unreadable";
}

/// A page that an administrator has taken away from him is his all the same.
TEST_F(MetadataTest, HoldsWhatTheUserHasNotWhatHeMayOpen) {
  AddUser("kim");
  // As cron takes them, written by hand.
  InPanel(
      R"(printf '%s mine\n' '0 9 * * mon-fri' '0 9 * jan,jul *' @midnight '*/90 * * * *' ' 1 1 1 1 1' | crontab -u kim -)");
  // Closed before the dump is taken, so the dump must get the jobs without going by kim's right to
  // the page.
  Must("userrights.edit sok=ok plid=kim elid=scheduler access=deny inherit=on");
  Must("backup2.metadata command=dump user=kim filename=tmp/kim.xml");
  // All or nothing is expected: printf has repeated its format for five arguments, so five lines
  // hold "mine", and they return only for ours=on with root as the owner of the report.
  const struct {
    const char* order;
    int back;
  } cases[] = {
      {"report_owner=root ours=on", 5},
      {"report_owner=root", 0},         // kim's own archive
      {"report_owner=kim ours=on", 0},  // his own restore
  };
  for (const auto& c : cases) {
    InPanel("crontab -r -u kim; rm -f var/backup2_restore_report.*.xml");
    Must("backup2.metadata command=restore user=kim filename=tmp/kim.xml " + std::string(c.order));
    EXPECT_EQ(InPanel("crontab -l -u kim 2>/dev/null | grep -c mine").text, std::to_string(c.back) + "\n") << c.order;
    // The report holds an elem for what wasn't restored, so it has one just when no job came back.
    EXPECT_EQ(InPanel("cat var/backup2_restore_report.*.xml").text.find("<elem") == std::string::npos, c.back > 0);
  }
}

TEST_F(MetadataTest, AJobThatRunsAtAnotherTimeNowIsNoSecondOne) {
  AddUser("max");
  // One command is the beginning of the other, so taking a part of a line for the whole would mix
  // up the two jobs.
  for (const std::string command : {"true", "true >f"})
    Must("scheduler.edit su=max sok=ok hideout=on run_every=every_day time_hour=3 'command=" + command + "'");
  Must("backup2.metadata command=dump user=max filename=tmp/max.xml");
  const auto table = [] { return InPanel("crontab -l -u max").text; };
  const std::string saved = table();
  // Moves both jobs from 3 to 5 o'clock. The pattern must fit time_hour above: if it missed, moved
  // would equal saved and the checks below would prove nothing.
  InPanel("crontab -l -u max | sed 's/^0 3/0 5/' | crontab -u max -");
  const std::string moved = table();
  // With keep=on the present jobs win and are known again despite the other hour; without it the
  // saved table comes back exactly. Whole tables are compared, so a doubled job would show in
  // either case.
  Must("backup2.metadata command=restore user=max filename=tmp/max.xml keep=on");
  EXPECT_EQ(table(), moved);
  Must("backup2.metadata command=restore user=max filename=tmp/max.xml");
  EXPECT_EQ(table(), saved);
}

/// Else it would end within three months, and the site with it.
TEST_F(MetadataTest, AFreeCertificateThatComesBackIsRenewed) {
  AddUser("ida");
  InPanel(
      "sqlite3 etc/panvera.db \"INSERT INTO userprops (users, name, value) SELECT id, 'limit_webdomains', '5' FROM "
      "users WHERE name='ida'\"");
  Restart();
  Must(
      "sslcert.add sok=ok su=ida crttype=selfsigned code=XX state=X city=X org=X department=X name=ida.example "
      "domain=ida.example start_date=$(date -I) end_date=$(date -I -d '80 days')");
  // The certificate above is self-signed; what makes it a renewable one for this test is this
  // record, which the dump has to carry along.
  Must("letsencrypt.backup.set sok=ok su=ida verified=on can_renew=on cert_name=ida.example domain_name=ida.example");
  Must("backup2.metadata command=dump user=ida filename=tmp/ida.xml");
  for (const std::string keep : {"off", "on"}) {
    Must("sslcert.delete su=ida elid=ida.example");
    // Deleting the certificate takes the record along, so finding it later proves that the restore
    // brought it.
    EXPECT_NE(Call("letsencrypt.backup.get su=ida cert_name=ida.example").code, 0);
    Must("backup2.metadata command=restore report_owner=root ours=on user=ida filename=tmp/ida.xml keep=" + keep);
    EXPECT_THAT(Must("sslcert su=ida"), HasSubstr("ida.example"));
    EXPECT_EQ(Call("letsencrypt.backup.get su=ida cert_name=ida.example").code, 0) << keep;
  }
}

/// Who was deleted may open no more than before.
TEST_F(MetadataTest, WhatWasClosedToAUserStaysClosed) {
  AddUser("joe");
  // There are two ways of closing a page here: scheduler for joe himself, file for the group Few
  // that he is in. The dump has to carry both.
  Must("userrights.suspend plid=joe elid=scheduler");
  Must("userrights.group.edit sok=ok name=Few level=level_16");
  Must("userrights.group.users.resume plid=Few elid=joe");
  Must("userrights.suspend plid='#Few' elid=file");
  Must("backup2.metadata command=dump user=joe filename=tmp/joe.xml");
  for (const bool ours : {true, false}) {
    // Deletion wipes the rights of the round before; that is why ours=off can expect both pages
    // open.
    Must("user.delete elid=joe");
    InPanel("rm -f var/backup2_restore_report.root.xml");
    Must("backup2.metadata command=restore report_owner=root user=joe filename=tmp/joe.xml ours=" +
         std::string(ours ? "on" : "off"));
    // Where it lay he could have given himself more.
    EXPECT_EQ(InPanel("cat var/backup2_restore_report.root.xml").text.find("rights_unsealed") != std::string::npos,
              ours);
    // With ours=on both pages are closed again and the report notes rights_unsealed; with ours=off
    // neither happens.
    for (const std::string page : {"scheduler", "file"}) EXPECT_EQ(Call(page + " su=joe").code != 0, ours) << page;
  }

  // Nor when the restore that has made him was cut off, with the panel or alone.
  Must("userrights.suspend plid=joe elid=scheduler");
  Must("user.suspend elid=joe");
  Must("backup2.metadata command=dump user=joe filename=tmp/joe.xml");
  for (const std::string again : {"fresh=on", "ours=on"}) {
    // The dump was taken while joe was suspended. Making him active first means that "off" can
    // come only from the restore.
    Must("user.resume elid=joe");
    if (again == "ours=on") InPanel("rm var/userconf/panvera.joe");
    Must("backup2.metadata command=restore user=joe filename=tmp/joe.xml " + again);
    EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"SELECT active FROM users WHERE name = 'joe'\"").text, "off\n") << again;
  }
}

/// The list of reserved names grows.
TEST_F(MetadataTest, WhoseNameIsReservedByNowComesBackByThePanelsOwnBackupOnly) {
  AddUser("amy");
  Must("backup2.metadata command=dump user=amy filename=tmp/amy.xml");
  // The round with "off" must come first, since the account that "on" creates would still be
  // there.
  for (const char* sealed : {"off", "on"}) {
    Must("backup2.metadata command=restore report_owner=root ours=on user=runner filename=tmp/amy.xml sealed=" +
         std::string(sealed));
    EXPECT_EQ(InPanel("id -un runner 2>/dev/null").text, sealed == std::string("on") ? "runner\n" : "");
  }
}

/// It can go on for hours.
TEST_F(MetadataTest, BringsNothingToWhoHasTheUsersNameByNow) {
  AddUser("tim");
  // The restore runs in the background while the shell waits for tim's first job. 300 jobs keep it
  // busy long enough for him to be deleted and made anew in the middle; /tmp/restored appears when
  // it has ended.
  const auto begun = InPanel(R"({ echo "<doc><list name='scheduler'>"
    for n in $(seq 300); do
      echo "<elem name='scheduler.edit'><param name='command'>old $n</param>"
      echo "<param name='run_every'>every_day</param></elem>"
    done
    echo "</list></doc>"; } >tmp/tim.xml
    { sbin/axoctl -m panvera backup2.metadata command=restore report_owner=tim user=tim filename=tmp/tim.xml
      touch /tmp/restored; } >/dev/null 2>&1 &
    timeout 20 sh -c 'until crontab -l -u tim; do sleep 0.01; done')");
  ASSERT_EQ(begun.code, 0) << begun.text;
  Must("user.delete elid=tim");
  AddUser("tim");
  ASSERT_EQ(InPanel("timeout 60 sh -c 'until [ -e /tmp/restored ]; do sleep 0.01; done'").code, 0);
  EXPECT_NE(InPanel("crontab -l -u tim").code, 0);
}

/// It stands in his file as a part of a query, which whoever has the storage could have changed.
TEST_F(MetadataTest, AFilterThatIsImposedOnAUserComesBackAsThePanelWritesIt) {
  AddUser("sue");
  Must("userrights.filter sok=ok plid=sue elid=problems status=on");
  // Altered before the dump, so that the foreign condition is in what the dump reads. After the
  // restore the panel's own p.solved='on' must stand there instead.
  InPanel(R"(sed -i 's/Data .*/Data "1=1 OR 1"/' var/userconf/panvera.sue)");
  Must("backup2.metadata command=dump user=sue filename=tmp/sue.xml");
  Must("user.delete elid=sue");
  Must("backup2.metadata command=restore report_owner=root ours=on user=sue filename=tmp/sue.xml");
  EXPECT_THAT(InPanel("cat var/userconf/panvera.sue").text,
              testing::AllOf(HasSubstr("p.solved='on'"), testing::Not(HasSubstr("1=1"))));
}

/// Where the panel keeps it.
TEST_F(MetadataTest, KeepsHowTheUserHasSetUpHisLists) {
  AddModule("listkeeper");
  Restart();
  AddUser("lee");
  const auto as_lee = [](const std::string& request) { return Must(request + " su=lee"); };
  // The first case applies a text that no saved filter holds, with none marked as current; the
  // second applies Old by name, which gives the text "old". Both must come back alike.
  for (const std::string applied : {"sok=ok text=now", "faction=set fname=Old"}) {
    as_lee("tsetting elid=scheduler rows=25 sok=ok");
    for (const std::string filter : {"Old text=old", "New text=new"})
      as_lee("kept.filter sok=ok faction=save fname=" + filter);
    const std::string before = as_lee("kept.filter " + applied);
    Must("backup2.metadata command=dump user=lee filename=tmp/lee.xml");
    // The module lists saved filters by name only, so their texts can be had only by applying
    // them; the dump has to put the former one back.
    EXPECT_EQ(as_lee("kept.filter"), before) << "the present filter is still applied";
    Restart();  // which forgets all
    Restore("lee", "tmp/lee.xml");
    EXPECT_EQ(as_lee("kept.filter"), before);
    EXPECT_THAT(as_lee("kept.filter faction=set fname=New"), HasSubstr("text: new"));
    EXPECT_THAT(as_lee("tsetting elid=scheduler"), HasSubstr("rows: 25"));
  }
}

}  // namespace
