// The runner beside a stand-in for the product: two machines of daemon's are saved, removed and restored. The second
// one takes its time, and reports by runs of the runner's own.
#include <backup/engine/backup.h>
#include <backup/engine/host.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <kit/fakepanel.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <filesystem>

namespace {

using namespace backup_engine;
using testing::HasSubstr;
using testkit::Quote;
using testkit::Shell;

// Gives a test a folder with the launcher, homes to save, one storage and one plan. Run starts the
// runner as a process of its own, and Answer replies to its requests in place of the product. The
// tests steer the replies through "fails", and read "calls" and "last_states" to see what was
// asked.
class Product : public testing::Test {
 protected:
  Product() {
    // Leftovers of an earlier test are removed first. The link gives the launcher the name of the
    // runner.
    Shell(
        "rm -rf bin sbin lib var etc kept homes before tmp/work; mkdir -p bin sbin var tmp etc kept homes/daemon/m1 "
        "homes/daemon/m2 homes/daemon/m3/a homes/daemon/m3/b homes/daemon/m4; cp " +
        testkit::PanelDir() + "/bin/launcher bin; ln -s " + testkit::PanelDir() +
        "/lib lib; ln -s ../bin/launcher sbin/cavortobackuprun");
    // A disk is mostly air.
    Shell(
        "cd homes/daemon && truncate -s 200M m1/disk && echo one | dd of=m1/disk bs=1 seek=5000000 conv=notrunc; "
        "echo memory >m2/state; echo a >m3/a/disk; echo b >m3/b/disk; echo d >m4/disk; echo letter >letter; chown -R "
        "daemon: .; chmod "
        "711 " +
        testkit::WorkDir());
    Host host;
    host.name = "cavorto";
    SetHost(host);
    RegisterStorages();
    Storage storage;
    storage.set("type", "local");
    storage.set_settings({{"path", testkit::WorkDir() + "/kept"}});
    storage.Save();
    Plan plan;
    plan.set_id("night");
    for (const auto& [name, value] : StringMap{{"name", "Nightly"},
                                               {"backup_type", "inc"},
                                               {"archiver", "tgz"},
                                               {"storage", storage.id()},
                                               {"full_period", "weekly"},
                                               {"full_weekday", ""}})
      plan.set(name, value);
    Filter all;
    for (const auto& [name, value] :
         StringMap{{"include", "on"}, {"filtertype", "ft_data"}, {"type", "alltypes"}, {"owner", "*"}, {"name", "*"}})
      all.set(name, value);
    // One rule takes in all types, owners and names, so the tests see all the items of the list.
    plan.AddFilter(all);
    plan.Save(true);
    // Has to come before the first Run, because the runner is another process and finds the plan
    // and the storage only in their records.
    axo_job::Commit();
  }

  std::string Run(const std::string& words) { return Shell("sbin/cavortobackuprun -m cavorto " + words).text; }
  // The ids begin with the date, so the last name that ls prints is the newest. From
  // backup_2020-01-05_03-00-00 the seven characters of "backup_" are cut off.
  static std::string Newest() {
    const std::string path = str::Trim(Shell("ls -d etc/.cavorto-backup/backups/backup_* | tail -n 1").text);
    return path.substr(path.rfind("backup_") + 7);
  }

  // The key is the function, a space, and the name and owner run together, as in "restore.vm
  // m2daemon".
  std::map<std::string, int> calls;
  // Makes m2 report a failure, both when it is prepared and when it is restored.
  bool fails = false;

 private:
  // A run that the product starts when it has finished something.
  static void Report(const std::string& words) {
    // The pause and the background let Answer reply before the report arrives. What the runs print
    // is kept in var/reports, which failed checks show.
    Shell("(sleep 1; sbin/cavortobackuprun -m cavorto " + words + ") >>var/reports 2>&1 &");
  }

  // Plays the product: lists one user and four machines, each saved or restored in a different
  // manner, and does the work of a restore with shell commands.
  std::string Answer(const std::string& request) {
    StringMap params;
    for (std::string value : str::Split<StringList>(request.substr(request.find("func=")), "&")) {
      // GetWord takes the name off the front, and the value is what remains.
      const std::string name = str::GetWord(value, '=');
      params[str::url::Decode(name)] = str::url::Decode(value);
    }
    const std::string func = params["func"];
    ++calls[func + " " + params["name"] + params["owner"]];
    const std::string here = testkit::WorkDir(), home = here + "/homes/daemon";
    if (func == "backup.settings") return "<doc><backuptmpdir>" + here + "/tmp/work</backuptmpdir></doc>";
    if (func == "backup.list") {
      const auto machine = [&](const std::string& name, const std::string& more) {
        return "<elem><backup><type>vm</type><name>" + name + "</name><owner>daemon</owner>" + more +
               "<depend type='user' name='daemon'/></backup><data><memory>512</memory></data></elem>";
      };
      // The user and m1 have plain folders. m2 has no path and is prepared by vm.dump. m3 has two
      // rows that differ in their part, and m4 asks for its archives to be kept separate.
      return "<doc><module name='user'><type name='user'/></module><module name='vm' owner='user'><type name='vm'/>"
             "</module><elem><backup><type>user</type><name>daemon</name><path>" +
             home + "</path></backup></elem>" + machine("m1", "<path>" + home + "/m1</path>") +
             machine("m2", "<prepfunc>vm.dump</prepfunc>") +
             machine("m3", "<partname>a</partname><path>" + home + "/m3/a</path>") +
             machine("m3", "<partname>b</partname><path>" + home + "/m3/b</path>") +
             machine("m4", "<path>" + home + "/m4</path><separate>on</separate>") + "</doc>";
    }
    // Replies with an error unless the files to restore were put below the test's own folder.
    if (func.starts_with("restore.") && func != "restore.finish" && !params["backup_files"].starts_with(here))
      return "<doc><error type='value' object='backup_files'/></doc>";
    if (func == "vm.dump") {
      Shell("cp " + home + "/m2/state " + Quote(params["backuptmpdir"]));
      // The dump itself is answered with ok at the end, while the runner has to wait for this
      // report.
      Report("--backupkey " + Quote(params["backupkey"]) + (fails ? " break" : " continue"));
    }
    if (func == "restore.vm") {
      // Shows that the data which the list gave for a machine comes back as parameters of its
      // restore.
      EXPECT_EQ(params["memory"], "512");
      if (const std::string part = params["partname"]; params["name"] == "m3") {  // each takes its time
        const std::string place = home + "/m3/" + part;
        // Part a reports at once and part b three seconds later, so the runner has to wait for
        // each of them by its own key.
        Shell("(sleep " + std::string(part == "a" ? "0" : "3") + "; mkdir -p " + place + " && cp -a " +
              Quote(params["backup_files"]) + "/. " + place + "; sbin/cavortobackuprun -m cavorto --restorekey " +
              Quote(params["restorekey"]) + " restoresuccess) >>var/reports 2>&1 &");
        return "<doc><wait/></doc>";
      }
      if (params["name"] == "m4") {  // it opens its archives itself
        // The names are applied in the order given, so an increment lands on top of the full
        // archive. From a name such as backup_1/user/m4.tgz only /m4.tgz is added to the folder.
        // The archives hold full paths, hence the unpacking at the root.
        for (const auto& archive : str::Split<StringList>(params["dbarchivename"], ", "))
          Shell("tar xzf " + Quote(params["backup_files"] + archive.substr(archive.rfind('/'))) + " -C /");
        return "<doc><ok/></doc>";
      }
      // The homes were removed, so the folder is made first. The copy keeps holes, or the disk of
      // m1 would take up its full 200 MB.
      Shell("mkdir -p " + home + "/" + params["name"] + " && cp -a --sparse=auto " + Quote(params["backup_files"]) +
            "/. " + home + "/" + params["name"]);
      if (params["name"] == "m2") {
        // m1 is done when the reply is sent, but m2 is still waited for until this report comes.
        Report("--restorekey " + Quote(params["restorekey"]) + (fails ? " restorefail" : " restoresuccess"));
        return "<doc><wait/></doc>";
      }
    }
    if (func == "restore.user") Shell("mkdir -p " + home + " && cp -a " + Quote(params["backup_files"]) + "/. " + home);
    // The states are read now, while the request runs and the listings still lie in the work
    // folder.
    if (func == "restore.finish") last_states = Shell("grep -h '<state>' " + Quote(params["workdir"]) + "/*.lst").text;
    return "<doc><ok/></doc>";
  }

  // The folder for the socket has to be there before the panel is built. Members are set up before
  // the body of the constructor runs, so the comma expression makes it here.
  testkit::FakePanel panel_{(std::filesystem::create_directories("tmp"), "tmp/cavorto.adm.sock"),
                            [this](const std::string& request) { return Answer(request); }};

 protected:
  // The state lines of all listings at the latest restore.finish.
  std::string last_states;
};

// Saves everything, changes some files, saves again, removes the homes and compares what the
// restore brings back. A second round lets m2 fail, and expects the rest to go on.
TEST_F(Product, MachinesComeBackAsTheyWere) {
  EXPECT_THAT(Run("--plan night backup"), HasSubstr("<ok/>")) << Shell("cat var/*").text;
  // Each change tests something: m1 has new bytes in the middle of a mostly empty disk, m2 has a
  // new state to dump, and the letter must stay away after the restore though the first backup
  // holds it.
  Shell(
      "echo two | dd of=homes/daemon/m1/disk bs=1 seek=9000000 conv=notrunc; echo more >homes/daemon/m2/state; rm "
      "homes/daemon/letter");
  EXPECT_THAT(Run("--plan night backup"), HasSubstr("<ok/>"));
  // One listing for the user and one for each of the four machines. The two parts of m3 count
  // once.
  EXPECT_EQ(Shell("grep -l '<backuptype>inc' etc/.cavorto-backup/backups/backup_" + Newest() + "/*.lst | wc -l").text,
            "5\n");
  EXPECT_EQ(Shell("tar tzf kept/backup_" + Newest() + "/user-*.tgz | grep /m1").text, "")
      << "it has an item of its own";

  // The copy is taken after the changes, so the restore matches it only if the later backup is
  // applied on top of the first.
  Shell("cp -a homes before; rm -r homes");
  // Only the user is named, but his machines are expected to come back with him.
  EXPECT_THAT(Run("--backup " + Newest() + " --behavior new --data user-daemon- restore"), HasSubstr("<ok/>"));
  EXPECT_EQ(Shell("diff -r homes before && echo same").text, "same\n") << Shell("cat var/*").text;
  // In megabytes. The disk of m1 alone is 200 MB long, so its holes must have survived.
  EXPECT_LT(std::stoi(Shell("du -sm homes").text), 5);
  // The dump that reports late must not be restored twice.
  EXPECT_EQ(calls["restore.vm m2daemon"], 1);

  fails = true;
  Run("--backup " + Newest() + " --behavior new --data 'vm-m1-daemon, vm-m2-daemon' restore");
  // m1 comes back while m2 reports a failure, so both states have to appear.
  EXPECT_THAT(last_states, testing::AllOf(HasSubstr("done"), HasSubstr("fail")));
  // The break of m2 must not fail the whole backup; it is recorded among the failed items instead.
  EXPECT_THAT(Run("--plan night backup"), HasSubstr("<ok/>"));
  EXPECT_THAT(Shell("cat etc/.cavorto-backup/backups/backup_" + Newest() + "/failed/*").text,
              HasSubstr("Error while preparing data"));
  // Neither the failed dump nor the failed restore may leave a folder behind.
  EXPECT_EQ(Shell("ls -A tmp/work").text, ".backuptmpdir\n");
}

// Their listings had a head without parts, and before that one of plain text.
TEST_F(Product, WhatEarlierVersionsSavedComesBack) {
  // The backup is written by hand under a fixed id, with one listing of each old kind: XML for m1,
  // lines of text for m2.
  const std::string id = "2020-01-05_03-00-00", record = "etc/.cavorto-backup/backups/backup_" + id;
  const std::string home = testkit::WorkDir() + "/homes/daemon/", folder = "backup_" + id + "/user/daemon/vm/";
  const auto elem = [](const std::string& name) {
    return "<elem><backup><type>vm</type><name>" + name +
           "</name><depend type='user' name='daemon'/></backup><data><memory>512</memory></data></elem>";
  };
  Shell("mkdir -p " + record + " kept/" + folder);
  testkit::WriteFile(record + "/info",
                     "<doc><plan>night</plan><plantype>inc</plantype><type>full</type><date>2020-01-05 "
                     "03:00:00</date><parent/></doc>");
  // The same values go into both listings, as elements in one and as lines that begin with # in
  // the other.
  const auto values = [&](const std::string& name) {
    return StringMap{{"datatype", "vm"},   {"typeonly", "vm"},  {"dataname", name},
                     {"owner", "daemon"},  {"index", "1"},      {"backupdate", id},
                     {"storages", "1"},    {"archiver", "tgz"}, {"archive", folder + name + ".tgz"},
                     {"partname", "disk"}, {"state", "done"},   {"path", home + name + "/"},
                     {"archivesize", "9"}};
  };
  std::string xml = "<?xml version=\"1.0\"?>\n<doc>\n<structure>type\tsize\tdate\tattrs\tstate\tname</structure>\n";
  for (const auto& [name, value] : values("m1")) xml += "<" + name + ">" + value + "</" + name + ">\n";
  // The columns of the row follow the structure line above. The mode is written in decimal: 416 is
  // 640 in octal.
  xml += "<xml>" + elem("m1") + "</xml>\n</doc>\nfile\t9\t0\t416:daemon:daemon\tnew\t" + home + "m1/disk\n";
  testkit::WriteFile(record + "/vm-m1-daemon-1.lst", xml);
  // Here the element goes in as base64, and the rows have just a name and attributes.
  std::string text = "#headers_count: 15\n#structure: name\tattrs\n#xml: " + str::base64::Encode(elem("m2")) + "\n";
  for (const auto& [name, value] : values("m2")) text += "#" + name + ": " + value + "\n";
  testkit::WriteFile(record + "/list_vm-m2-daemon-1", text + home + "m2/state\t416:daemon:daemon\n");
  // The archives hold paths relative to the folder of the machine, so the base has to come from
  // the listing.
  for (const std::string name : {"m1", "m2"}) Shell("tar czf kept/" + folder + name + ".tgz -C " + home + name + " .");

  // The mode in the expected copy is set to that of the listings, which may differ from the one
  // that the archives hold.
  Shell("cp -a homes before; chmod 640 before/daemon/m1/disk before/daemon/m2/state; rm -r homes/daemon/m[12]");
  EXPECT_THAT(Run("--backup " + id + " --behavior new --data 'vm-m1-daemon-disk, vm-m2-daemon-disk' restore"),
              HasSubstr("<ok/>"));
  EXPECT_EQ(Shell("diff -r homes before && echo same").text, "same\n") << last_states << Shell("cat var/*").text;
  // Modes are checked apart, since diff compares only contents.
  EXPECT_EQ(Shell("stat -c %a homes/daemon/m[12]/*").text, "640\n640\n");
}

}  // namespace
