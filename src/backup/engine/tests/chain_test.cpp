/*
 * Saves a home in dated backups, restores it into "back" and compares the trees; further tests
 * cover lost archives, import on a new server, hostile names and listings, and archivers that
 * fail. Save plays one run: it asks for the base, lists the home, filters the listing against that
 * base, packs, and registers the backup with its archive in a folder of "storage" named after the
 * id. Restore asks for the chain of an id and unpacks its archives into one folder. The order of
 * saves matters, as a later one builds on those registered before. The tests need root for chown
 * and mknod.
 */
#include "engine.h"

#include <backup/engine/archiver.h>
#include <backup/engine/backup_import.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/extractor.h>
#include <backup/engine/listing_maker.h>
#include <backup/engine/storage.h>
#include <libaxo/axostr.h>
#include <sys/stat.h>

using namespace backup_engine;
using backup_system::Backup;
using backup_system::Data;
using testkit::Shell;
using testkit::WriteFile;

namespace {

const std::string Nightly = "nightly";

// A customer's home, saved by a plan and brought back on a server that has only the archives.
class Chain : public Engine {
 protected:
  Chain() {
    WriteFile("home/site/index.html", "one");
    WriteFile("home/site/old.html", "old");
    // The dot sorts before the slash, so in byte order "site.bak" falls between "site" and
    // "site/index.html", which a walk keeps together.
    WriteFile("home/site.bak/copy", "copy");
    WriteFile("home/mail", "mail");
    Shell("chown -R daemon:daemon home && chmod 755 home");
    WriteFile("elem", "<elem><backup><type>user</type><name>daemon</name><path>" + home +
                          "</path></backup><data><password>x</password></data></elem>");
  }

  // Read anew from "elem" at each save, so a test that rewrites the file first changes what the
  // save sees.
  Data Item() const { return Data(axo_xml::XmlFile("elem").GetRoot(), axo_xml::XmlString("<types/>").GetRoot(), 1); }

  // What a run does with one item.
  Data Save(const std::string& id, const std::string& type) {
    const auto kind = Singleton<backup_type::Types>::Instance().Create(type);
    const std::string base = kind->GetBaseBackup(Nightly, "");
    WriteListing lines;
    filter::DoFilter(home, {{home, true}}, ListingMaker(lines),
                     [this](const std::string& path, const std::string&) { passed.push_back(path); });
    const std::string path = "tmp/item.lst";
    DataListing<Data> listing(path);
    listing.data = Item();
    if (walked) listing.data.set("walked", std::to_string(walked));
    listing.set_listing(lines);
    listing.Save();
    kind->Filter(listing, Nightly, base, passed);
    listing.Save();
    Shell(meanwhile);
    Archiver("tgz").Archive(listing);
    listing.data.set("backupdate", id);
    listing.data.set("server", "here.example");
    // Without a storage the backup would be no base for the next one.
    listing.data.AddStorage("1");
    listing.Save();
    Backup backup(id, Nightly, "inc", type, base);
    backup.AddList(path);
    std::filesystem::create_directories("storage/" + id);
    std::filesystem::rename("tmp/" + listing.data.get("archive"), "storage/" + id + "/" + listing.data.get("archive"));
    std::filesystem::remove(path);
    axo_job::Commit();
    return listing.data;
  }

  StringList Restore(const std::string& id, const std::string& archive) {
    StringList chain;
    Singleton<backup_type::Types>::Instance().Create("inc")->ParentDependencies(id, &chain);
    std::filesystem::create_directories("back");
    // One archive name serves for the whole chain because the item is the same at each save. The
    // archives land in one folder in the order of the chain, so a later one changes what an
    // earlier one left.
    for (const auto& one : chain)
      backup_extract::Extractor().Do({"storage/" + one + "/" + archive, archive, one}, "back");
    return chain;
  }

  static std::string Tree(const std::string& folder) {
    // A path's line has owner, group, mode, type, link target and, for files, the content, sorted
    // so that the order of the walk doesn't matter. Dates aren't in it and so aren't compared.
    return Shell("cd " + folder +
                 " && find . -printf '%P %u %g %m %y %l ' -type f -exec cat {} ';' -printf '\\n' | sort")
        .text;
  }

  // Absolute, and archives hold it from the root on behind a dot, so a restore puts the home at
  // "back" + home.
  const std::string home = testkit::WorkDir() + "/home";
  // What the filter reported through its callback. Nothing clears it, so it adds up over the saves
  // of a test.
  StringList passed;
  std::string meanwhile = "true";  // once the files are listed
  time_t walked = 0;
};

TEST_F(Chain, BringsBackTheHomeAsItWasAtEachBackup) {
  const std::string archive = Save("2026-01-01_02-00-00", "full").get("archive");
  std::map<std::string, std::string> trees{{"2026-01-01_02-00-00", Tree("home")}};
  const struct {
    const char *id, *changes;
  } nights[] = {
      // A new file in "site" stands before "site.bak" in the walk, and behind it in byte order.
      {"2026-01-02_02-00-00", "echo new >site/new; rm site/old.html; : >empty; ln -s ../outside link"},
      {"2026-01-03_02-00-00", "rm site/new"},
      {"2026-01-04_02-00-00", "true"},
      {"2026-01-05_02-00-00",
       "echo again >site/old.html; rm -r site.bak mail; mkdir mail; echo x >mail/x; chmod 4755 empty"},
      {"2026-01-06_02-00-00", "mv site/index.html 'site/ä \\056 b'; rm link; mkdir link; echo mine >link/shadow"},
  };
  for (const auto& night : nights) {
    // Chown can take the setuid bit away, so it is set afterwards; -h gives daemon the link itself
    // instead of what it points to.
    Shell("cd home && " + std::string(night.changes) + "; chown -hR daemon:daemon .; chmod 4755 empty");
    Save(night.id, "inc");
    trees[night.id] = Tree("home");
  }
  for (const auto& [id, tree] : trees) {
    std::filesystem::create_directories("back" + testkit::WorkDir() + "/outside");  // where "link" leads
    Restore(id, archive);
    // On the last night "link" is a real folder with a file "shadow" in it. Unpacked through the
    // link of an earlier archive, that file would turn up in "outside".
    EXPECT_TRUE(std::filesystem::is_empty("back" + testkit::WorkDir() + "/outside"));
    EXPECT_EQ(Tree("back" + home), tree) << id;
    std::filesystem::remove_all("back");
  }
  StringList children;
  Singleton<backup_type::Types>::Instance().Create("inc")->ChildDependencies("2026-01-04_02-00-00", &children);
  // The night of 01-04 changed nothing and is still part of the chain: both later ones need it.
  // The list begins with the backup asked for.
  EXPECT_EQ(children, (StringList{"2026-01-04_02-00-00", "2026-01-05_02-00-00", "2026-01-06_02-00-00"}));
}

TEST_F(Chain, WhatGoesWhileItIsPackedStaysAway) {
  Save("2026-01-01_02-00-00", "full");
  WriteFile("home/site/old.html", "changed");
  // The changed file is gone before it is packed. The full archive still holds the old one, which
  // must not come back.
  meanwhile = "rm -f home/site/old.html";
  Save("2026-01-02_02-00-00", "inc");
  Restore("2026-01-03_02-00-00", Save("2026-01-03_02-00-00", "inc").get("archive"));
  EXPECT_EQ(Tree("back" + home), Tree("home"));
}

// What was unchanged in that folder is still listed.
TEST_F(Chain, ComesBackAlthoughAFolderBecameSomethingElseWhileItWasPacked) {
  Shell("mkdir -p home/site/deep/er");
  Save("2026-01-01_02-00-00", "full");
  const StringVector others{"ln -s nowhere", "ln -s /etc", "ln -s site.bak", "install -m 755 mail"};
  for (std::size_t i = 0; i < others.size(); ++i) {
    const std::string id = "2026-01-0" + std::to_string(i + 2) + "_02-00-00";
    // For i = 0 the id is 2026-01-02 and the folder's date 2020-01-01, for i = 3 they are
    // 2026-01-05 and 2020-01-04.
    Shell("touch -d 2020-01-0" + std::to_string(i + 1) + " home/site");
    // After the listing, "site" becomes a dangling link, a link to /etc, one to its neighbour and
    // at last a plain file. The real folder waits in "kept" and is put back for the next round.
    meanwhile = "cd home && mv site ../kept && " + others[i] + " site; chown -h daemon:daemon site";
    const std::string archive = Save(id, "diff").get("archive");
    EXPECT_EQ(testkit::Caught([&] { Restore(id, archive); }), "nothing") << others[i];
    EXPECT_EQ(Tree("back" + home), Tree("home")) << others[i];
    Shell("rm -r back home/site; mv kept home/site");
  }
}

TEST_F(Chain, SavesOnlyWhatChanged) {
  Save("2026-01-01_02-00-00", "full");
  WriteFile("home/big", std::string(100, 'x'));
  const std::string archive = Save("2026-01-02_02-00-00", "inc").get("archive");
  EXPECT_EQ(Shell("tar tzf storage/2026-01-02_02-00-00/" + archive + " | grep -v '/$'").text, "." + home + "/big\n");
}

// npm and "rsync -t" put a new file in the place of the old one with its date.
TEST_F(Chain, SavesWhatWasReplacedByAFileOfTheSameDate) {
  const auto write = [](const char* text) {
    // Both texts have four bytes and get the same date, so neither size nor modification time
    // gives the exchange away. The inode's change time does, as touch can't set it back.
    WriteFile("home/mail", text);
    Shell("touch -d 2020-01-01 home/mail");
  };
  walked = time(nullptr);
  write("abcd");
  Save("2026-01-01_02-00-00", "full");
  write("efgh");
  // The second save still takes the file, as its base was walked before the change. The third
  // builds on a walk dated a day after the change and leaves it out.
  walked += 86400;
  const std::string archive = Save("2026-01-02_02-00-00", "inc").get("archive");
  Save("2026-01-03_02-00-00", "inc");
  const auto files = [&](const std::string& id) {
    return Shell("tar xOzf storage/" + id + "/" + archive + " ." + home + "/mail").text;
  };
  EXPECT_EQ(files("2026-01-02_02-00-00"), "efgh");
  EXPECT_THAT(files("2026-01-03_02-00-00"), testing::HasSubstr("Not found")) << "once is enough";
}

// One whose archive is on no storage any more is no base: the next backup builds on what is left.
TEST_F(Chain, MissesNothingAfterANightThatWasLost) {
  Save("2026-01-01_02-00-00", "full");
  WriteFile("home/new", "new");
  std::filesystem::remove("home/site/old.html");
  Save("2026-01-02_02-00-00", "inc");
  Backup("2026-01-02_02-00-00", false).RemoveStorage("1");
  const std::string archive = Save("2026-01-03_02-00-00", "inc").get("archive"), tree = Tree("home");
  // The second night is left out by hand. Had the third been built on it, "new" would be missing
  // here and "old.html" would be back from the full one.
  for (const char* id : {"2026-01-01_02-00-00", "2026-01-03_02-00-00"})
    backup_extract::Extractor().Do({"storage/" + std::string(id) + "/" + archive, archive, id}, "back");
  EXPECT_EQ(Tree("back" + home), tree);
}

// A restore takes such a part from the newest archive alone.
TEST_F(Chain, SavesWholeWhatIsAlwaysSavedWhole) {
  WriteFile("elem", str::Replace(testkit::ReadFile("elem"), "</backup>", "<force>on</force></backup>"));
  const std::string full = Save("2026-01-01_02-00-00", "full").get("archive");
  Save("2026-01-02_02-00-00", "inc");
  const auto files = [&full](const std::string& id) { return Shell("tar tzf storage/" + id + "/" + full).text; };
  // Nothing changed between the two saves, and still the incremental archive has to list the same
  // names as the full one.
  EXPECT_EQ(files("2026-01-02_02-00-00"), files("2026-01-01_02-00-00"));
}

// After a server was lost, a new one has nothing but the storage.
TEST_F(Chain, ANewServerFindsWhatTheStorageHas) {
  Storage storage;
  storage.set("type", "local");
  storage.set_settings({{"path", "kept"}});
  storage.Save();
  const Storage kept(storage.id());
  for (const char* id : {"2026-01-01_02-00-00", "2026-01-02_02-00-00"}) {
    // The tenth character is the last digit of the day: "1" in 2026-01-01 makes a full backup, "2"
    // in 2026-01-02 an incremental one.
    const std::string type = std::string(id).substr(9, 1) == "1" ? "full" : "inc";
    const std::string archive = Save(id, type).get("archive"), stem = archive.substr(0, archive.size() - 4);
    const std::string folder = "backup_" + std::string(id) + "/";
    DataListing<Data> listing(Backup::SDir() + folder + stem + ".lst");
    listing.data.set("backuptype", type);
    listing.data.set("storages", "99");  // it speaks for no other one, whose archives it could name
    listing.Save("storage/" + stem + ".lst");
    kept.Upload("storage/" + std::string(id) + "/" + archive, folder);
    kept.Upload("storage/" + stem + ".lst", folder);
    // The plan's name has a dot and a space of its own, so it ends at the id and not at the first
    // dot. The second line names an archive that isn't there.
    WriteFile("kept/my.plan 1." + std::string(id) + ".readme",
              folder + archive + " - user daemon\n" + folder + "gone.tgz - lost\n");
    WriteFile("home/mail", "second");
  }
  // Its one line leads out of the storage; no third backup may come of it, as the set of two below
  // checks.
  WriteFile("kept/x.2026-01-03_02-00-00.readme", "../../secret\n");
  axo_job::Commit();
  std::filesystem::remove_all(Backup::SDir());

  for (int twice = 0; twice < 2; ++twice) backup_import::ImportBackups(backup_system::SuperAuth(), kept);
  axo_job::Commit();
  StringSet found;
  for (const Backup& backup : FileBases<Backup>()) {
    found.insert(backup.id() + " " + backup.Plan() + " " + backup.Parent());
    EXPECT_TRUE(backup.IsInStorage(kept.id()));
    EXPECT_FALSE(backup.IsInStorage("99"));
  }
  EXPECT_EQ(found, (StringSet{"2026-01-01_02-00-00 my.plan 1 ", "2026-01-02_02-00-00 my.plan 1 2026-01-01_02-00-00"}));
  EXPECT_EQ(Shell("ls -A tmp").text, "");

  // An upload of the same, by somebody who may see it and somebody who may not.
  std::filesystem::remove_all(Backup::SDir());
  const std::string up = "kept/backup_2026-01-01_02-00-00";
  EXPECT_EQ(testkit::Caught([&] { backup_import::ImportBackup(up, kept, {"ann", 16}); }), "backup only_full_supported");
  // Out of the storage, so the import has to upload the folder itself; afterwards archive and
  // listing lie there, two files.
  std::filesystem::rename(up, "up");
  backup_import::ImportBackup("up", kept, backup_system::SuperAuth());
  EXPECT_TRUE(Backup("2026-01-01_02-00-00", false).IsInStorage(kept.id()));
  EXPECT_EQ(Shell("ls " + up + " | wc -l").text, "2\n");

  // Once more, to where it is to lie from now on. Another server's of that second isn't mixed with it.
  Storage second;
  second.set("type", "local");
  second.set_settings({{"path", "second"}});
  second.Save();
  backup_import::ImportBackup("up", Storage(second.id()), backup_system::SuperAuth());
  EXPECT_TRUE(Backup("2026-01-01_02-00-00", false).IsInStorage(second.id()));
  // The same second, but another server than the "here.example" that Save wrote.
  Shell("sed -i 's|<server>[^<]*|<server>far.example|' up/*.lst");
  EXPECT_EQ(testkit::Caught([&] { backup_import::ImportBackup("up", kept, backup_system::SuperAuth()); }),
            "backup same_second");
}

// What a customer can lay into his home, to be read or written by root.
TEST_F(Chain, FollowsNothingThatACustomerHasLaid) {
  WriteFile("secret/key", "key");
  // A backslash and 056, octal for the dot, twice: were such escapes resolved when the list of
  // files is read, the name would mean ".." and lead out of the home.
  mkdir("home/\\056\\056", 0755);
  // Behind the line break the name goes on like a record of a listing, with 2541 = 04755 for root,
  // and would pass for one if written out raw.
  WriteFile("home/a\ndir\t0\t0\t2541:root:root\tnew\tx", "forged");
  WriteFile("home/closed/in", "in");
  WriteFile("home/closed/ugly\xed\xa0\x80\xff", "in");
  Shell("chown -R daemon home; chown root home/closed; chmod 700 home/closed");
  const Data item = Save("2026-01-01_02-00-00", "full");
  EXPECT_EQ(passed, StringList{home + "/a\ndir\t0\t0\t2541:root:root\tnew\tx"});
  EXPECT_THAT(item.warnings().at("tar_ignored"), testing::HasSubstr("home/closed"));
  const std::string names = Shell("tar tzf storage/2026-01-01_02-00-00/" + item.get("archive")).text;
  EXPECT_THAT(names, testing::Not(testing::HasSubstr("secret")));
  EXPECT_THAT(names, testing::Not(testing::HasSubstr("closed/in")));

  // The next run must not take for saved what was in no archive.
  Shell("chown -R daemon home/closed");
  const Data next = Save("2026-01-02_02-00-00", "inc");
  Restore("2026-01-02_02-00-00", next.get("archive"));
  EXPECT_EQ(testkit::ReadFile("back" + home + "/closed/in"), "in");
}

// Archive and listing lay on a storage that others can write to.
TEST_F(Chain, GivesNoRightsThatAStrangerWroteIntoAListing) {
  WriteFile("target/program", "x");
  WriteFile("target/shared", "x");
  WriteFile("target/lost", "x");
  WriteFile("secret", "x");
  // Through this link "out/secret" is the file beside "target", which the records below try to
  // open up and to delete.
  std::filesystem::create_symlink("..", "target/out");
  WriteListing lines;
  const auto add = [&lines](const char* name, const char* attrs, const char* state) {
    ListRecord record;
    record.set_type("file");
    record.set_name(name);
    record.set_attrs(attrs);
    record.set_state(state);
    EXPECT_TRUE(lines.Add(record));
  };
  add("/program", "2541:root:root", "new");       // 04755
  add("/shared", "1517:daemon:shadow", "new");    // 02755
  add("/lost", "2541:nobodyhere:daemon", "new");  // 04755
  add("/out/secret", "511:daemon:daemon", "new");
  add("/out/secret", "511:daemon:daemon", "del");
  add("/../secret", "511:daemon:daemon", "del");
  std::ofstream out("lines");
  lines.Save(out);
  out.close();
  const auto gaps =
      backup_extract::Extractor().SetAttrs(ReadListing(std::make_shared<std::ifstream>("lines")), "target", "daemon");
  EXPECT_EQ(gaps.strangers, StringList{"/lost"});
  // The setuid and setgid bits are dropped, 04755 and 02755 both giving 755. The file of the
  // unknown owner falls to daemon, and "secret" keeps 644 instead of 511 = 0777.
  EXPECT_EQ(Shell("stat -c '%U %a' target/program target/shared target/lost secret").text,
            "root 755\ndaemon 755\ndaemon 755\nroot 644\n");
}

TEST_F(Chain, AFolderStaysClosedWhoseFilesStandBehindItsNeighbourInTheListing) {
  Shell("mkdir -p target/a && touch target/a.b target/a/x");
  // 420 is 0644 and the folder's 448 is 0700. The dot sorts before the slash, so "/a.b" stands
  // between "/a" and "/a/x", and the folder's mode has to hold all the same.
  const std::string file = "file\t0\t0\t420:root:root\tnew\t/";
  WriteFile("lines", "dir\t0\t0\t448:root:root\tnew\t/a\n" + file + "a.b\n" + file + "a/x\n");
  backup_extract::Extractor().SetAttrs(ReadListing(std::make_shared<std::ifstream>("lines")), "target");
  EXPECT_EQ(Shell("stat -c %a target/a").text, "700\n");
}

// The first archive leaves a link, and the listing of the next one says that its files lie behind it.
TEST_F(Chain, UnpacksNothingThroughALinkOfAnEarlierArchive) {
  WriteFile("server/passwd", "ours");
  const std::string archive = Save("2026-01-01_02-00-00", "full").get("archive"),
                    first = "storage/2026-01-01_02-00-00/" + archive, second = "storage/2026-01-02_02-00-00/" + archive;
  WriteFile("home/new", "new");
  Save("2026-01-02_02-00-00", "inc");
  Shell("mkdir evil && cd evil && ln -s " + testkit::WorkDir() + "/server x && tar czf ../" + first +
        " x && rm x && echo his >passwd && tar czf ../" + second + " passwd");
  // Puts a base path behind the link "x" into the second listing alone, at the first match of the
  // name. Followed, it would lead the second archive's "passwd" into "server".
  Shell("sed -i '0,/<name>daemon/s|<name>daemon|<basepath>/x/y</basepath><name>daemon|' " + Backup::SDir() +
        "*02_02*/*.lst");
  // Whether the restore throws is left open; what counts is the file outside.
  testkit::Caught([&] { Restore("2026-01-02_02-00-00", archive); });
  EXPECT_EQ(testkit::ReadFile("server/passwd"), "ours");
}

TEST_F(Chain, UnpacksNeitherDevicesNorForeignRights) {
  Shell(
      "mkdir evil && cd evil && mknod disk b 8 0 && cp /bin/true root && chmod 4755 root && mkfifo pipe && "
      "ln -s /nowhere link && tar czf ../evil.tgz .");
  Archiver("tgz").Extract("evil.tgz", "out");
  // The disk and the pipe are left out, the link comes as it is, and the program goes from 4755 to
  // 755.
  EXPECT_EQ(Shell("cd out && find . -mindepth 1 -printf '%P %y %m\\n' | sort").text, "link l 777\nroot f 755\n");
  testkit::WriteFile("evil.tgz", testkit::ReadFile("evil.tgz").substr(0, 900));
  EXPECT_EQ(testkit::Caught([] { Archiver("tgz").Extract("evil.tgz", "half"); }).substr(0, 20), "backup extract_error");
}

// Somebody has put a link in the place of a folder between the look at it and the packing of what was in it.
TEST_F(Chain, UnpacksTheRestWhenAFolderBecameALinkMeanwhile) {
  // The joined archive has the links ahead of the files that belong behind them. "rest" must still
  // come out, and its date in 2999, of which GNU tar warns, must not count as a failure.
  Shell(
      "mkdir -p t/gone t/lost && cd t && echo x | tee gone/a lost/b rest && touch -d 2999-01-01 rest && "
      "tar cf ../files.tar gone/a lost/b rest && "
      "rm -r gone lost && ln -s /etc gone && ln -s nowhere lost && tar cf ../links.tar gone lost && cd .. && "
      "tar Af links.tar files.tar && gzip links.tar");
  Archiver("tgz").Extract("links.tar.gz", "out");
  EXPECT_EQ(Shell("cd out && find . -mindepth 1 -printf '%P %y %l\\n' | sort").text,
            "gone l /etc\nlost l nowhere\nrest f \n");
}

// The program that packs his files is his own process: all plans wait for it, and he can keep what it has open.
TEST_F(Chain, EndsAnArchiverThatACustomerHalts) {
  Host host = GetHost();
  host.path = [before = host.path](const std::string& name) {
    return name == "gnutar" ? testkit::WorkDir() + "/halted" : before(name);
  };
  SetHost(host);
  // Within $(...) the $$ is still the script's own pid, so it notes where its stdout and stderr
  // lead and then stops itself.
  WriteFile("halted",
            "#!/bin/sh\nopen=$(readlink /proc/$$/fd/[12])\necho \"$open\" >" + home + "/open\nkill -STOP $$\n");
  Shell("chmod 755 halted");
  WriteFile("list", "mail\n");
  const auto begin = time(nullptr);
  EXPECT_EQ(testkit::Caught([&] { archiver::TgzArchiver().Archive("list", home, "a.tgz", "daemon", false, 0); }),
            "backup archive_error");
  EXPECT_LT(time(nullptr) - begin, 30);
  // Stdout is a pipe and stderr a file in memory, so neither of them holds a file on disk open.
  EXPECT_THAT(testkit::ReadFile("home/open"), testing::MatchesRegex("pipe:.*\n/memfd:.*\n"));
}

TEST_F(Chain, CallsNoBrokenArchiveGood) {
  WriteFile("list", "mail\n");
  const Host host = GetHost();
  Host without_tar = host;
  without_tar.path = [&](const std::string& name) { return name == "gnutar" ? "/missing/tar" : host.path(name); };
  SetHost(without_tar);
  EXPECT_EQ(testkit::Caught([&] { archiver::TgzArchiver().Archive("list", home, "a.tgz", "daemon", true, 0); }),
            "backup archive_error");
  SetHost(host);
  const archiver::TgzArchiver tgz;
  EXPECT_NE(testkit::Caught([&] { tgz.Archive("list", home + "/missing", "a.tgz", "", true, 0); }), "nothing");
  // The failed runs have left no file that could pass for an archive.
  EXPECT_FALSE(std::filesystem::exists("a.tgz"));
  // Two owners: his files first, then those that only root can read.
  tgz.Archive("list", home, "a.tgz", "daemon", false, 0);
  WriteFile("list", "site.bak/copy\n");
  // Adds to the archive of the call before instead of replacing it, as both names below show.
  tgz.Archive("list", home, "a.tgz", "", true, 0);
  EXPECT_EQ(Shell("tar tzf a.tgz").text, "./mail\n./site.bak/copy\n");
}

}  // namespace
