/*
 * Builds backups with the engine in the test's own process, copies them into a running panel and
 * asks the panel's pages what they show, refuse or delete. MakeBackup writes a backup, Adopt
 * brings it in together with its folders on both storages, and Texts reads the answers; what the
 * panel starts is read from var/runs. The tests share one panel that is set up once, so the plans,
 * storages and backups that one test leaves are there for the next, and some rely on that. Work
 * begun in the background is waited for with Soon.
 */
#include <backup/engine/backup.h>
#include <backup/engine/host.h>
#include <kit/panel.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <filesystem>

// The older backups' pages, in a panel that has them switched on. A script stands in for the program that saves and
// restores, and writes down what it is told.
namespace {

using namespace backup_engine;
using backup_system::Backup;
using backup_system::Data;
using testing::HasSubstr;
using testing::Not;

// An id is the time of the backup, written so that sorting as text is sorting by age.
const std::string Full = "2026-01-04_03-05-00", Inc = "2026-01-05_03-05-00", Later = "2026-01-11_03-05-00";

// The comma in the job's name gets into the item's id, and so into the lists of ids, which are
// separated by commas too.
const StringList Bobs = {
    "<type>user</type><name>bob</name><path>/var/www/bob/data/</path><available level='user' name='bob'/>",
    "<type>scheduler</type><name>1, 2 * * * date</name><owner>bob</owner>"};

/// A backup as the program leaves it: bob's account with these files below his home, and a cron job of his.
void MakeBackup(const std::string& id, const std::string& type, const std::string& parent, const StringList& names,
                const std::string& state = "done", const StringList& items = Bobs) {
  std::filesystem::create_directories("tmp/.panvera-backup");
  Backup backup(id, "night", type, type, parent);  // the plan has had other kinds
  const std::string types = "<types/>";
  for (const auto& elem : items) {
    // The items take turns with one file name: each listing is saved, added to the backup and
    // removed, so that the next begins without the last one's content.
    DataListing<Data> listing("item.lst");
    const axo_xml::XmlString xml("<elem><backup>" + elem + "<available level='admin'/></backup></elem>");
    listing.data = Data(xml.GetRoot(), axo_xml::XmlString(types).GetRoot(), 1);
    // Each item gets 1572864 bytes, which is 1.5 MiB, so a backup of Bobs is shown with a size of
    // 3.00. The storages 1 and 2 make it two rows on the page, "id 1" and "id 2".
    for (const auto& [name, value] : StringMap{{"state", state},
                                               {"error", "the disk is full"},
                                               {"size", "1572864"},
                                               {"storages", "1,2"},
                                               {"backupdate", id},
                                               {"archiver", "tgz"},
                                               {"archive", "backup_" + id + "/" + listing.data.type() + ".tgz"},
                                               {"destination", "backup_" + id + "/" + listing.data.type()}})
      listing.data.set(name, value);
    WriteListing lines;
    for (const auto& name : names) {
      ListRecord record;
      // A slash at the end marks a folder and is cut off again, as the comparison counts as 1:
      // "site/" has five characters, and four are kept for /var/www/bob/data/site.
      record.set_type(name.ends_with('/') ? "dir" : "file");
      record.set_name("/var/www/bob/data/" + name.substr(0, name.size() - name.ends_with('/')));
      lines.Add(record);
    }
    // Only the account has files; a cron job's listing stays without any.
    if (listing.data.type() == "user") listing.set_listing(lines);
    listing.Save();
    backup.AddList("item.lst");
    std::filesystem::remove("item.lst");
  }
  // A test that changes the backup further, as with RemoveStorage or MarkForeign, has to commit
  // again before Adopt copies the files.
  axo_job::Commit();
}

// The storages here and there have the numbers 1 and 2, in the order they are made, and the tests
// name them by these. The plan night is changed from test to test, so a test that depends on its
// limits or storages sets them itself.
struct OldBackups : testkit::PanelTest {
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    // The script adds its arguments to var/runs as one line and then stays as long as var/wait
    // exists. With that file a test can keep a run going while it tries something else.
    InPanel(
        "echo 'Option EnableOldBackup' >>etc/panvera.conf; rm -f sbin/backuprun;"
        "for name in DropboxAppKey DropboxAppSecret OAuthCodeUrl OAuthRedirect; do echo \"Backup$name x\"; done "
        ">>etc/panvera.conf;"
        "printf '#!/bin/sh\\necho \"$@\" >>var/runs\\nwhile [ -e var/wait ]; do sleep 0.1; done\\n' >sbin/backuprun;"
        "chmod 755 sbin/backuprun");
    Restart();
    // MakeBackup uses the engine in this process, outside the panel, so the host is set here too.
    backup_engine::Host host;
    host.name = "panvera";
    SetHost(host);
    for (const char* name : {"here", "there"})
      Must("backup.storages.edit sok=ok type=local path=/srv/" + std::string(name) + " name=" + name);
    Must(Plan + "id=night name=Nightly module_user=on time_hour=3 time_min=5 autostart=on run_every=every_day");
  }

  /// Lays the backups that a test has made into the panel.
  static void Adopt() {
    // sed prints each folder's name twice, and printf takes one for each storage: backup_x becomes
    // /srv/here/backup_x and /srv/there/backup_x. A test that wants a copy to be gone from a disk
    // removes its folder afterwards.
    InPanel("cp -a " + testkit::WorkDir() +
            "/etc/.panvera-backup/backups/. etc/.panvera-backup/backups/; cd etc/.panvera-backup/backups; mkdir -p "
            "$(printf '/srv/here/%s /srv/there/%s ' $(ls -d backup_* | sed p))");
    // Otherwise the next Adopt would bring back backups that the panel has deleted meanwhile.
    std::filesystem::remove_all("etc/.panvera-backup");
  }

  static axo_xml::Xml Ask(const std::string& request) { return axo_xml::XmlString(Must("-o xml " + request)); }
  // Joins the texts of the matching nodes with "|", and gives an empty text if none match. They
  // come in the order of the document and not of the xpath: "/doc/type | /doc/filename" gives
  // "/srv|files" where the file name stands first.
  static std::string Texts(const std::string& request, const std::string& xpath) {
    std::string texts;
    const auto reply = Ask(request);
    for (const auto& node : reply.GetNodes(xpath)) str::inpl::Append(texts, node.Str(), "|");
    return texts;
  }
  static std::string Cron() { return InPanel("crontab -l | grep backup.plan.run").text; }

  // Callers add at least an id or a name. The three limits differ, so that one in another's place
  // would show when they are read back as 9|8|7.
  static inline const std::string Plan =
      "backup.plan.edit sok=ok backup_type=inc full_period=weekly full_weekday=desc_wday0 archiver=tgz storage='1, 2' "
      "dlimit=9 wlimit=8 mlimit=7 rewrite_today=on ";
};

TEST_F(OldBackups, PlansRunByCronAndKeepTheirLimits) {
  // time_min=5 and time_hour=3 become "5 3". The blank after the id matters, as the id of another
  // plan may begin with night.
  EXPECT_THAT(Cron(), testing::ContainsRegex("^5 3 \\* \\* \\*.*sbin/axoctl -m panvera backup.plan.run elid=night "));
  EXPECT_EQ(Texts("backup.plan", "/doc/elem/*"), "night|Nightly|inc|03:05|idle");

  // One whose name begins another's, and has what a shell would read.
  Must(Plan + "id='night $(x)' name=Other autostart=on run_every=every_hour time_min=7");
  Must("backup.plan.edit sok=ok elid=night name=Renamed");
  EXPECT_THAT(Cron(), HasSubstr("5 3 * * *")) << "what isn't sent stays";
  Must("backup.plan.edit sok=ok elid=night autostart=off");
  // The line of the other plan has to outlast night's, so the line to remove must be found by the
  // whole id and not by its beginning.
  EXPECT_THAT(Cron(), HasSubstr("7 * * * *"));
  EXPECT_THAT(Cron(), Not(HasSubstr("5 3 ")));
  const std::string values = "/doc/*[name()='backup_type' or contains(name(), 'limit') or name()='autostart']";
  EXPECT_EQ(Texts("backup.plan.edit elid=night", values), "off|inc|9|8|7") << "though nothing runs it";
  Must("backup.plan.delete sok=ok elid='night $(x)'");
  EXPECT_EQ(Cron(), "");

  // In a crontab an unescaped % ends the command. The id -admin-eve belongs to an administrator's
  // own plan further below, banners is a folder beside the backups' working files, and a comma
  // separates ids in a list. The last one is empty once the shell has read its quotes.
  for (const char* id : {"../x", "-admin-root", "a%b", "banners", "restore1", "a, b", "''"})
    EXPECT_EQ(Call(Plan + "name=x id='" + id + "'").code, 1) << id;
  EXPECT_EQ(Call(Plan + "id=x name=x full_weekday=").code, 1) << "it would fail every night";
  // The plan night has been called Renamed since the edit above, and a name can be given only
  // once.
  EXPECT_EQ(Call(Plan + "id=x name=Renamed").code, 1);
}

TEST_F(OldBackups, RulesAreShownByTheIdThatTheirFormGives) {
  // Saves a rule of the plan night and gives the id from the form's answer. A changed rule gets a
  // new id, so each later call must use the one given last.
  const auto rule = [](const std::string& params) {
    return Texts("backup.plan.datafilter.edit sok=ok plid=night " + params, "/doc/id");
  };
  const std::string shown = "/doc/elem[id='",
                    all = rule("include=off type=user allnames=pattern pattern='b*' owner='*'");
  EXPECT_EQ(Texts("backup.plan.datafilter elid=night", shown + all + "']/name"), "b*");
  const std::string path = rule("include=off type=files filename=/srv elid=" + all);
  EXPECT_EQ(Texts("backup.plan.datafilter elid=night", shown + path + "']/filename"), "/srv");
  // The "on" is a rule that the plan has from the start. The end of the test finds that it is the
  // one for users.
  EXPECT_EQ(Texts("backup.plan.datafilter elid=night", "/doc/elem/include"), "on|off") << "the old one is gone";
  EXPECT_EQ(Texts("backup.plan.datafilter.edit plid=night elid=" + path, "/doc/type | /doc/filename"), "/srv|files");
  // A change of the kind asks for its own names.
  Must("scheduler.edit sok=ok command=date run_every=every_day");
  // Without sok=ok this only draws the form anew after the type was changed. What was sent for
  // owner and name must not come back, only the "*" of the new type.
  const std::string changed = "backup.plan.datafilter.edit plid=night sv_field=type type=scheduler owner=bob name=root";
  EXPECT_EQ(Texts(changed, "/doc/owner | /doc/name"), "*");
  Must("backup.plan.datafilter.delete plid=night elid=" + path);
  EXPECT_EQ(Texts("backup.plan.datafilter elid=night", "/doc/elem/type"), "user");
}

TEST_F(OldBackups, StoragesInUseStayAndKeepTheirPassword) {
  EXPECT_EQ(Texts("backup.storages", "/doc/elem[name='here']/destination"), "/srv/here");
  // Dropbox is among them since the suite's set-up writes its settings to the config.
  EXPECT_EQ(Texts("backup.storages.edit_type", "/doc/slist[@name='type']/msg"), "dropbox|ftp|local")
      << "the panel isn't registered with the others";
  // Only the name is sent; the path must stay as it was.
  Must("backup.storages.edit sok=ok elid=1 name=here");
  EXPECT_EQ(Texts("backup.storages.edit elid=1", "/doc/path"), "/srv/here");
  EXPECT_THAT(Call("backup.storages.delete elid=1").text, HasSubstr("These plans keep their backups there"));
  // The name is taken by the first storage, though the path is another.
  EXPECT_EQ(Call("backup.storages.edit sok=ok type=local name=here path=/srv/x").code, 1);
  // The shell in the panel's folder fills in $PWD, so this path lies within the panel's own
  // working files, where a storage is refused.
  EXPECT_EQ(Call("backup.storages.edit sok=ok type=local name=x path=$PWD/tmp/.panvera-backup/x").code, 1);
  EXPECT_EQ(Call("backup.storages.check sok=ok elid=1 filesize=1").code, 0);
  EXPECT_EQ(Call("backup.settings sok=ok backuptmpdir=/srv/here").code, 1) << "archives lie there";
  EXPECT_EQ(Call("backup.settings sok=ok backuptmpdir=/etc").code, 1) << "it is cleaned up some day";
}

TEST_F(OldBackups, AnAdministratorHasTheCustomersDataAndNotTheServers) {
  Must("admin.edit sok=ok name=eve passwd=secret4");
  // Put at the end of a call, with its leading blank, this has the call made as eve. Without it
  // the calls are root's.
  const std::string as = " su=eve";
  EXPECT_EQ(Texts("backup.storages" + as, "/doc/elem[id=1]/name"), "here");
  EXPECT_EQ(Call("backup.storages.edit sok=ok type=local name=x path=/srv/x" + as).code, 1);
  EXPECT_EQ(Call("backup.settings sok=ok backuptmpdir=/srv/tmp" + as).code, 1);
  EXPECT_EQ(Call("backup.plan.datafilter.edit sok=ok plid=night include=on type=files filename=/etc" + as).code, 1);
  // A rule for all types would take in the server's files as well, so it is refused like the one
  // for files above.
  EXPECT_EQ(Call("backup.plan.datafilter.edit sok=ok plid=night include=on type='*' allnames=all" + as).code, 1);
  EXPECT_EQ(Call("backups.upload sok=ok storage=1" + as).code, 1);
  EXPECT_EQ(Call("backup.storages.edit sok=ok elid=1 name=here path=/srv/here search_backups=on" + as).code, 1);
  Must("backups.new sok=ok storage=1" + as);
  // Each type is followed by its include: everything is on, and then files and admin are taken
  // out. The call above has made this plan for eve's own backups.
  EXPECT_EQ(Texts("backup.plan.datafilter elid=-admin-eve", "/doc/elem/*[name()='type' or name()='include']"),
            "*|on|files|off|admin|off");
  // Nor may he lead them to a server of his own.
  const std::string storage = Texts("backup.storages.edit sok=ok type=local path=/srv/all name=all", "/doc/id");
  // module_files=on puts the server's files into this plan, which closes it to eve. She may still
  // change night, which has none.
  Must(Plan + "id=all name=All module_files=on storage=" + storage);
  // Nor delete them.
  for (const char* call : {"plan.edit sok=ok elid=all storage=1", "plan.edit sok=ok elid=all dlimit=0",
                           "plan.delete sok=ok elid=all", "dropsettings"})
    EXPECT_EQ(Call("backup." + std::string(call) + as).code, 1) << call;
  // From here on night keeps its backups on storage 2 alone, the storage that the next steps are
  // about.
  EXPECT_EQ(Call("backup.plan.edit sok=ok elid=night name=Nightly storage=2 dlimit=9 rewrite_today=on" + as).code, 0);

  // Nor where they lie from before: root would put back what he has laid there.
  MakeBackup(Full, "full", "", {}, "done", {"<type>files</type><path>/</path>"});
  Adopt();
  // Turns storage 2 into an ftp one by hand, with its file kept in /srv. The backup just adopted
  // holds the server's files and lies on this storage too, so eve may neither lead it elsewhere
  // nor lower the limit of a plan that uses it.
  InPanel("cd etc/.panvera-backup/storages; cp st_2 /srv; sed -i 's/>local</>ftp</; s/path>/url>/g' st_2");
  EXPECT_THAT(Call("backup.storages.edit sok=ok elid=2 url=ftp://127.0.0.1/ username=x password=x" + as).text,
              HasSubstr("may not do this"));
  EXPECT_THAT(Call("backup.plan.edit sok=ok elid=night dlimit=0" + as).text, HasSubstr("may not do this"))
      << "the next run would delete them";
  // Puts the local storage back and clears the backups away, as later tests make one with the same
  // id.
  InPanel("cd etc/.panvera-backup; mv /srv/st_2 storages; rm -r backups/*");

  // Nor does he get them where he has led a storage before, until a super administrator has looked at it.
  InPanel("sed -i 's|<level>|<led_by>eve</led_by>&|' etc/.panvera-backup/storages/st_2");
  // The calls in the loop are root's. They would each bring the server's files to storage 2, and
  // the mark led_by stops even him.
  const std::string rule = "backup.plan.datafilter.edit sok=ok plid=night include=on type=files filename=/etc";
  for (const std::string& call :
       {rule, Plan + "id=late name=Late module_files=on", std::string("backups.new sok=ok storage=2")})
    EXPECT_THAT(Call(call).text, HasSubstr("look where it leads")) << call;
  // Her own backup leaves the server's files out, so the mark doesn't stand in its way.
  EXPECT_EQ(Call("backups.new sok=ok storage=2" + as).code, 0);
  // And when he goes, somebody looks whether the customers' data still go to him.
  Must("admin.suspend elid=eve");
  EXPECT_THAT(Must("problems"), HasSubstr("eve has set up"));
  Must("admin.resume elid=eve");
  // Root saving the form counts as his look at the storage, even with nothing changed. After it
  // the same rule is accepted.
  Must("backup.storages.edit sok=ok elid=2 name=there");
  Must(rule);
  // Takes the rule out again, so that night is without the server's files for the tests to come.
  Must("backup.plan.datafilter.delete plid=night elid=" +
       Texts("backup.plan.datafilter elid=night", "/doc/elem[type='files']/id"));

  // One who is shown some customers would reach all.
  InPanel("sed -i 's|<level>|<led_by>eve</led_by>&|; s|>there<|>hers<|' etc/.panvera-backup/storages/st_2");
  // From now on eve is shown bob only. A backup holds the data of all customers, so the pages that
  // reach into backups are closed to her, those that merely list them included.
  Must("userrights.filter plid=eve elid=user sok=ok fullname= active=any name=bob");
  EXPECT_THAT(Must("problems"), HasSubstr("data there: hers"));
  Must("backup.storages.edit sok=ok elid=2 name=there");
  for (const char* call : {"backup.list alldata=on", "backups", "backupdata", "backups.new sok=ok storage=1"})
    EXPECT_THAT(Call(call + as).text, HasSubstr("may not use this page")) << call;
}

TEST_F(OldBackups, LeadToTheFilesInThem) {
  // There is no entry for site/deep itself, so the page has to find that folder from the path of
  // the file in it. And site.bak begins like site but must not turn up among the files of site.
  MakeBackup(Full, "full", "", {"site/", "site/deep/x.html", "site/index.html", "site.bak/"});
  Adopt();
  // An item's id has its type, name and owner in it, joined by hyphens. The account has no owner,
  // hence the two at the end; bob's cron job is "scheduler-1, 2 * * * date-bob-".
  const std::string item = "user-bob--";
  EXPECT_EQ(Texts("backups", "/doc/elem/*[name()='id' or name()='size']"), Full + " 1|3.00|" + Full + " 2|3.00");
  EXPECT_THAT(Texts("backupdata elid='" + Full + " 1'", "/doc/elem/type"),
              testing::AnyOf("user|scheduler", "scheduler|user"));
  EXPECT_EQ(Texts("backupdata.names elid=user plid='" + Full + " 1'", "/doc/elem/id"), item);
  // The path through the pages, which grows by one part with each: backup and storage, type, item,
  // base folder. The quote opened here is closed where the text is used.
  const std::string way = "plid='" + Full + " 1/user";
  const auto base = Ask("backupdata.files elid=" + item + " " + way + "'");
  EXPECT_EQ(base.GetNode("/doc/elem/dname").Str(), "/var/www/bob/data");
  // The base folder is named in hex, since the slashes of its path would otherwise read as further
  // parts of plid.
  const std::string hex = base.GetNode("/doc/elem/name").Str();
  EXPECT_EQ(Texts("backupdata.files elid=" + hex + " " + way + "/" + item + "'", "/doc/elem/*"),
            "site|site|dir|site.bak|site.bak|dir");
  const std::string site = "elid=site " + way + "/" + item + "/" + hex + "'";
  EXPECT_EQ(Texts("backupdata.files " + site, "/doc/elem/*"), "deep|deep|dir|index.html|index.html|file");

  const std::string runs = "cat var/runs";
  // The runner must get the full path, put together from the decoded base folder and the name
  // below it.
  Must("backupdata.files.restore sok=ok version=" + Full + " " + site);
  EXPECT_TRUE(Soon(runs, "--backup " + Full + " --data " + item + " --file /var/www/bob/data/site restorefiles"));
  // A blank version stands for no backup at all, and there is nothing to restore from.
  EXPECT_EQ(Call("backupdata.files.restore sok=ok version= " + site).code, 1);
  // The line breaks show only when the hex is decoded, so a check of the id as it was sent would
  // not find them.
  EXPECT_EQ(Call("backupdata.files.restore sok=ok version=" + Full + " elid=" + str::hex::Encode("/x\n--settings\n/y") +
                 " " + way + "/" + item + "'")
                .code,
            1)
      << "options for root's runner";
  // The second item's id has a comma.
  Must("backupdata.restore sok=ok behavior=skip_existant version=" + Full + " elid='" + item +
       ", scheduler-1, 2 * * * date-bob-'");
  EXPECT_TRUE(Soon(runs, "--behavior skip_existant --data " + item + ", scheduler-1, 2 * * * date-bob- restore"));
  // The backup has nothing of ann's, and an id that isn't in it is refused.
  EXPECT_EQ(Call("backupdata.restore sok=ok behavior=skip_existant version=" + Full + " elid=user-ann--").code, 1);

  // Of all backups, the form begins with the newest that has the folder.
  MakeBackup(Inc, "inc", Full, {"site.bak/"});
  Adopt();
  // Inc has site.bak alone, so for site the form must go back to Full. The blank before the slash
  // in plid is where a backup's id would be, and asks about all of them.
  for (const auto& [folder, newest] : {std::pair("site", Full), std::pair("site.bak", Inc)})
    EXPECT_EQ(Texts("backupdata.files.restore plid=' /user/" + item + "/" + hex + "' elid=" + folder, "/doc/version"),
              newest);
}

TEST_F(OldBackups, ANodeDoesAClustersShare) {
  InPanel("mkdir -p files && echo x >files/one; : >var/runs");
  // The shell packs the folder files and puts it into the call as base64. The settings are sent
  // empty.
  const std::string pack = " pack=$(tar cz -C files . | base64 -w0) settings=";
  Must("admin.edit sok=ok name=kay passwd=secret1");
  EXPECT_THAT(Call("backup.restorenode su=kay backup=" + Full + pack).text, HasSubstr("may not use this page"));
  // The backup's id becomes part of a folder's name on the node, as run below shows, so neither it
  // nor the plan may lead out of that place.
  EXPECT_EQ(Call("backup.restorenode backup=/../../../../srv/here" + pack).code, 1);
  EXPECT_EQ(Call("backup.backupnode plan=.. backup=" + Full + pack).code, 1);
  EXPECT_EQ(Call("backup.backupnode plan=\"$(printf 'x\\n--settings')\" backup=" + Full + pack).code, 1);
  // A run that the node knows nothing of is answered as finished, so whoever polls for it comes to
  // an end.
  EXPECT_EQ(Texts("backup.getbackuped plan=night backup=" + Full, "/doc/*"), "on") << "nothing was begun";
  Must("backup.backupnode plan=night backup=" + Full + pack);
  const std::string run = "etc/.panvera-backup/night-" + Full;
  EXPECT_TRUE(Soon("cat var/runs", "--plan night --backup " + Full + " --listings " + run + "-listings --settings " +
                                       run + "-settings backupnode"));
  EXPECT_EQ(InPanel("cat " + run + "-listings/one").text, "x\n");
  EXPECT_EQ(Texts("backup.getbackuped plan=night backup=" + Full, "/doc/finished"), "");
  // The runner is only a script here, so the test leaves the mark of a finished run in its place.
  InPanel("touch " + run + "-settings/finished");
  EXPECT_EQ(Texts("backup.getbackuped plan=night backup=" + Full, "/doc/finished"), "on");
  // The answer that said "finished" has also removed the folder, and ls ends with 2 for a name
  // that doesn't exist. The checks of the unpacked listing therefore come before it.
  EXPECT_EQ(InPanel("ls " + run + "-settings").code, 2);
}

TEST_F(OldBackups, AreDeletedWithWhatNeedsThemAndTellHowTheyEnded) {
  // Its parent Full is still in the panel from LeadToTheFilesInThem, so this test has to run after
  // that one.
  MakeBackup(Inc, "inc", Full, {});
  MakeBackup(Later, "full", "", {}, "fail");
  Adopt();
  InPanel(": >var/runs");
  Must("backup.finish backup=" + Later);
  // Without sok=ok this only opens the form, and deletes nothing.
  EXPECT_EQ(Call("backups.delete elid='" + Later + " 1'").code, 0);
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("could not save everything"));
  EXPECT_THAT(Must("backup.errortext type=rpc object=query value=late url=ftp://far/kept"),
              HasSubstr("late (ftp://far/kept)"));
  Must("backup.finish backup=" + Inc);
  InPanel("sbin/webgated 127.0.0.1 1500");
  // The call carries no login. It is answered with ok all the same, so only the banner's file
  // tells whether the notice is still there.
  EXPECT_TRUE(Soon("curl -ksS " + PanelUrl + " -d func=dismiss -d id=backup_success -d out=xml", "<ok"));
  EXPECT_THAT(InPanel("ls tmp/.panvera-backup/banners").text, HasSubstr("backup_success_night"))
      << "a stranger has taken the notice away";

  Must("backups.delete sok=ok elid='" + Full + " 1'");
  EXPECT_EQ(Texts("backups", "/doc/elem[storage='here']/id"), "");
  // A backup is deleted from one storage at a time, and the copies on the other stay listed.
  for (const auto& id : {Full, Inc}) EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr(id + " 2"));
  // Inc builds on Full and would be of no use without it, so deleting Full must start a run for
  // both.
  for (const auto& id : {Full, Inc}) EXPECT_TRUE(Soon("cat var/runs", "--backup " + id + " --storage 1 delete"));
  Must("backups.delete sok=ok elid='" + Full + " 2'");
  EXPECT_EQ(Texts("backups", "/doc/elem/id"), "");
  EXPECT_TRUE(Soon("cat var/runs", "--backup " + Inc + " --storage 2 delete"));
}

TEST_F(OldBackups, AFailureHidesNothingThatHasToBeLookedAt) {
  // These are the listings of a restore that has ended: one item came back with a warning, the
  // other failed with an error of two lines.
  InPanel(R"(mkdir -p tmp/.panvera-backup/restore_x; cd tmp/.panvera-backup/restore_x
    printf '<doc>\n<type>user</type><state>done</state><warning name="rights_unsealed"/>\n</doc>\n' >a.lst
    printf '<doc>\n<type>db</type><state>fail</state><error>No server\nDo this</error>\n</doc>\n' >b.lst)");
  Must("restore.finish version=" + Full + " workdir=$PWD/tmp/.panvera-backup/restore_x");
  const std::string problem = Texts("problems", "/doc/elem[name='restore_errors']/id");
  // Each line of the error is quoted with "> ". The warning of the item that did come back must be
  // told beside the failure.
  EXPECT_THAT(Texts("problems.edit elid=" + problem, "/doc/params"),
              testing::AllOf(HasSubstr("\n> No server\n> Do this"), HasSubstr("may open has come out of the backup")));
}

// A backup of another server whose plan is called alike, and those from before the clock was set back.
TEST_F(OldBackups, PlansDeleteNothingButTheirOwnOldOnes) {
  const std::string foreign = "2026-02-01_03-00-00", first = "2026-02-02_03-00-00", second = "2026-02-03_03-00-00",
                    ahead = "2099-02-03_03-00-00", odd = "2026-02-02_04-00-00", elsewhere = "2026-02-04_03-00-00";
  // The one called elsewhere is taken off storage 1 below, and odd is an incremental one that
  // builds on ahead, a backup dated in the future.
  for (const auto& id : {foreign, first, second, ahead, elsewhere}) MakeBackup(id, "full", "", {});
  Backup(elsewhere, false).RemoveStorage("1");
  MakeBackup(odd, "inc", ahead, {});
  Backup(foreign, false).MarkForeign("far.example");
  axo_job::Commit();
  Adopt();
  InPanel(": >var/runs");
  const std::string plan =
      "backup.plan.edit sok=ok elid=night name=Nightly storage=1 wlimit=0 mlimit=0 rewrite_today=on ";
  // For storage 1 only first and second count, which is just what dlimit=2 allows. If elsewhere,
  // foreign or ahead counted as well, first would have to go here.
  Must(plan + "dlimit=2");
  Must("backup.deleteold elid=night");
  EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr(first + " 1")) << "for one on another storage";
  // Now second alone fills the limit and first goes. The foreign one isn't this plan's to delete,
  // ahead stays, and odd stays with it.
  Must(plan + "dlimit=1");
  Must("backup.deleteold elid=night");
  const std::string left = Texts("backups", "/doc/elem/id");
  for (const auto& id : {foreign, second, ahead, odd}) EXPECT_THAT(left, HasSubstr(id + " 1"));
  EXPECT_THAT(left, Not(HasSubstr(first + " 1")));
  EXPECT_EQ(Texts("backups", "/doc/elem[id='" + foreign + " 1']/plan"), "Nightly, far.example");
}

TEST_F(OldBackups, AWeekOfIncrementalOnesGoesWithTheNextFullOne) {
  MakeBackup("2026-02-11_03-00-00", "full", "", {});
  MakeBackup("2026-02-12_03-00-00", "inc", "2026-02-11_03-00-00", {});
  MakeBackup("2026-02-13_03-00-00", "inc", "2026-02-12_03-00-00", {});
  MakeBackup("2026-02-14_03-00-00", "full", "", {});
  Adopt();
  Must("backup.plan.edit sok=ok elid=night name=Nightly storage='1, 2' dlimit=9 wlimit=0 mlimit=0 rewrite_today=on");
  // The full one of the 14th begins a new chain, and nothing made later will build on the 12th and
  // 13th. So they needn't wait until the limit of 9 is reached.
  Must("backup.deleteold elid=night");
  EXPECT_EQ(Texts("backups", "/doc/elem[starts-with(id, '2026-02-12') or starts-with(id, '2026-02-13')]/id"), "");
}

// Only the next full one ends a week's differential ones, and there was no room for anything of it.
TEST_F(OldBackups, AFullStorageGetsRoomAgain) {
  const std::string full = "2026-02-15_03-00-00", next = "2026-02-18_03-00-00";
  MakeBackup(full, "full", "", {});
  // Both build on the full one directly. That is why the 16th can go while the 17th stays, which a
  // chain of incremental ones wouldn't allow.
  for (const char* id : {"2026-02-16_03-00-00", "2026-02-17_03-00-00"}) MakeBackup(id, "diff", full, {});
  MakeBackup(next, "full", "", {}, "fail");
  Adopt();
  Must("backup.plan.edit sok=ok elid=night name=Nightly storage=1 dlimit=9 wlimit=0 mlimit=0 rewrite_today=on");
  // The end of a backup clears old ones away by itself; deleteold isn't called here. As this one
  // failed, the full one and the newest that builds on it must remain.
  Must("backup.finish backup=" + next);
  const std::string left = Texts("backups", "/doc/elem/id");
  for (const auto& id : {full, std::string("2026-02-17_03-00-00")}) EXPECT_THAT(left, HasSubstr(id + " 1"));
  EXPECT_THAT(left, Not(HasSubstr("2026-02-16_03-00-00 1")));
}

TEST_F(OldBackups, StayAsLongAsSomethingComesBackFromThem) {
  const std::string full = "2026-02-21_03-00-00", inc = "2026-02-22_03-00-00", next = "2026-02-23_03-00-00";
  MakeBackup(full, "full", "", {});
  MakeBackup(inc, "inc", full, {});
  MakeBackup(next, "full", "", {});
  Adopt();
  // Or as long as one is made that builds on them.
  const std::string mark = "etc/.panvera-backup/backups/backup_" + inc + "/unfinished";
  InPanel("flock " + mark + " sh -c 'touch /srv/held; while [ -e /srv/held ]; do sleep 0.1; done' >/dev/null 2>&1 &");
  // The file is made by the command that flock starts, so once it is there the lock is held.
  EXPECT_TRUE(Soon("ls /srv/held"));
  // The lock on inc's mark says that inc is still being made, and it builds on full, so full can't
  // be deleted.
  EXPECT_EQ(Call("backups.delete sok=ok elid='" + full + " 1'").code, 1);
  InPanel("rm /srv/held " + mark);

  Must("backup.plan.edit sok=ok elid=night name=Nightly storage='1, 2' dlimit=1 wlimit=0 mlimit=0 rewrite_today=on");
  // Keeps the runner's script from ending, so the restore below counts as going on until var/wait
  // is removed.
  InPanel("touch var/wait; : >var/runs");
  Must("backups.restore sok=ok behavior=edit_existant elid='" + inc + " 1'");
  // With dlimit=1 the end of next would clear away full and inc, if nothing were being restored
  // from them.
  Must("backup.finish backup=" + next);
  EXPECT_EQ(Call("backups.delete sok=ok elid='" + full + " 1'").code, 1);
  for (const auto& id : {full, inc}) EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr(id + " 1"));
  InPanel("rm var/wait");
  // The script looks for var/wait only every 0.1 seconds, so the restore may go on for a moment.
  // The clearing is repeated until full is no longer listed.
  EXPECT_TRUE(
      Soon("sbin/axoctl -m panvera backup.deleteold elid=night && ! sbin/axoctl -m panvera backups | grep " + full));
}

TEST_F(OldBackups, AStorageThatWasDownKeepsItsNewestCopies) {
  const StringVector nights{"2026-03-01_03-00-00", "2026-03-02_03-00-00", "2026-03-03_03-00-00", "2026-03-04_03-00-00"};
  for (const auto& id : nights) MakeBackup(id, "full", "", {}, id == nights[3] ? "fail" : "done");
  Backup(nights[2], false).RemoveStorage("2");
  axo_job::Commit();
  Adopt();
  Must("backup.plan.edit sok=ok elid=night name=Nightly storage='1, 2' dlimit=1 wlimit=0 mlimit=0 rewrite_today=on");
  Must("backup.deleteold elid=night");
  const std::string here = nights[2] + " 1", there = nights[1] + " 2";
  // Each storage keeps its own newest good copy. The last night failed, so here that is the third;
  // storage 2 has lost the third and must keep the second. Counting nights for both together would
  // leave it with nothing.
  EXPECT_THAT(Texts("backups", "/doc/elem[starts-with(id, '2026-03')]/id"),
              testing::AnyOf(here + "|" + there, there + "|" + here));
}

TEST_F(OldBackups, WhatIsGoneStaysInNobodysPlace) {
  for (const char* id : {"2026-04-01_03-00-00", "2026-04-20_03-00-00", "2026-05-10_03-00-00"})
    MakeBackup(id, "full", "", {});
  Adopt();
  InPanel("rm -r /srv/here/backup_2026-04-01*");
  // dlimit=1 alone would keep only the one of 10 May. mlimit=2 has room for another, and the one
  // of 1 April, which is gone from the disk, must not take that place from the one of 20 April.
  Must("backup.plan.edit sok=ok elid=night name=Nightly storage=1 dlimit=1 wlimit=0 mlimit=2 rewrite_today=on");
  Must("backup.deleteold elid=night");
  EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr("2026-04-20_03-00-00 1"));
}

// The ids of all its items are longer than a program's argument can be.
TEST_F(OldBackups, ComeBackWithThousandsOfItems) {
  MakeBackup(Full, "full", "", {});
  Adopt();
  EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr(Full));  // it has the items in one file now
  const std::string info = "etc/.panvera-backup/backups/backup_" + Full + "/info";
  // sed puts the 4000 items behind the line with <cache>. An id such as
  // user-a-customer-with-quite-a-name-1234-- has 40 characters, so with the separators the list
  // comes to more than 160000, while Linux takes at most 131072 bytes for one argument.
  InPanel(
      "for i in $(seq 4000); do echo \"<data><type>user</type><name>a-customer-with-quite-a-name-$i</name><storages>1"
      "</storages></data>\"; done >items; sed -i '/<cache>/r items' " +
      info + "; : >var/runs");
  Must("backups.restore sok=ok behavior=skip_existant elid='" + Full + " 1'");
  const std::string ids = "etc/.panvera-backup/restore_" + Full;
  // The "@" stands where the ids would be; they are in the file checked below.
  EXPECT_TRUE(Soon("cat var/runs", "--data @ restore"));
  // grep -o prints each match on a line of its own, so the count is right even if the ids share
  // one line.
  EXPECT_EQ(InPanel("grep -o 'a-customer' " + ids + " | wc -l").text, "4000\n");
}

}  // namespace
