/*
 * Checks what the engine writes down about backups, plans, storages and their listings, mostly by
 * saving a record and reading it back through a second object. Item describes a site as XML,
 * Listing puts such an item into a file, and Backup::AddList takes that file into a backup. Lines
 * and Compare do the same for the file lists that an incremental backup is reckoned from. Records
 * that are cut short, carry bad ids or refer to each other in a circle are written by hand, to see
 * that an error is confined to the record it belongs to.
 */
#include "engine.h"

#include <backup/engine/backup.h>
#include <backup/engine/backup_list.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/plan.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/storage.h>
#include <libaxo/axostr_codec.h>

#include <fstream>

using namespace backup_engine;
using backup_system::Auth;
using backup_system::Backup;
using backup_system::Data;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

using Records = Engine;

const std::string First = "2026-01-01_02-00-00", Second = "2026-01-02_02-00-00", Third = "2026-01-03_02-00-00";

// What is passed as more goes inside the backup element, next to name and owner. The 7 returns at
// the end of the destination name: site-example.org-bob-7.
Data Item(const std::string& name, const std::string& more = "") {
  const axo_xml::XmlString elem("<elem><backup><type>site</type><name>" + name + "</name><owner>bob</owner>" + more +
                                "</backup><data><key>secret</key></data></elem>");
  return Data(elem.GetRoot(), axo_xml::XmlString("<types><type name='site' filter_files=''/></types>").GetRoot(), 7);
}

// The path is the same for each call, so a listing has to be taken over, as by AddList, before the
// next one is made. Without a line the listing holds the item and no files.
std::string Listing(Data item, const std::string& line = "") {
  const std::string path = "tmp/one.lst";
  DataListing<Data> listing(path);
  listing.data = std::move(item);
  WriteListing lines;
  ListRecord record;
  record.set_type("file");
  record.set_name(line);
  if (!line.empty()) lines.Add(record);
  listing.set_listing(lines);
  listing.Save();
  return path;
}

TEST_F(Records, AnItemReadsBackAsItWasDescribed) {
  Data item = Item("example.org",
                   "<path>/home/bob/www</path><available name='bob' level='user'/><custom_color>red</custom_color>"
                   "<depend type='user' name='bob'/><depend type='db.mysql' name='shop' owner='bob' inside='off'/>");
  // The tab and the line break have to survive the way through text and back.
  item.AddWarning("tar_ignored", "a\tb\nc");
  item.ExcludePath("/home/bob/www/cache");
  // Storages are added out of order and as a list; they read back sorted, as 1,2,3.
  item.AddStorage("3,1");
  item.AddStorage("2");
  const std::string text = item.AsXml().Str(true);
  const Data again{axo_xml::Xml(axo_xml::XmlString(text))};
  EXPECT_EQ(again.AsXml().Str(true), text);
  EXPECT_EQ(again.Id(), "site-example.org-bob-");
  EXPECT_EQ(again.get("storages"), "1,2,3");
  EXPECT_EQ(again.get("basepath"), "") << "an item has none, or all would be unpacked below it";
  ASSERT_EQ(again.parts().size(), 1u);
  EXPECT_EQ(again.parts().front().get("basepath"), "/home/bob/www");
  EXPECT_EQ(again.parts().front().get("filter_files"), "on");
  // What stands in data, here the key, belongs to the part and is not repeated in the item.
  EXPECT_FALSE(again.Xml().GetNode("/elem/data"));
  EXPECT_TRUE(again.parts().front().Xml().GetNode("/elem/data/key"));
  EXPECT_EQ(again.ConstructDestinationName(), "site-example.org-bob-7");

  const Data user(axo_xml::XmlString("<doc><type>user</type><name>bob</name></doc>"));
  EXPECT_TRUE(user.IsParentOf(again, true));
  // The item depends on this database with inside='off', so it counts as a parent only when the
  // second argument is false.
  const Data shop(
      axo_xml::XmlString("<doc><type>db</type><subtype>mysql</subtype><name>shop</name><owner>bob</owner></doc>"));
  EXPECT_TRUE(shop.IsParentOf(again, false));
  EXPECT_FALSE(shop.IsParentOf(again, true));
  // A name alone is not enough: bob sees the item with level 16 and not with 29, while root needs
  // no mention in it.
  const struct {
    Auth who;
    bool sees;
  } cases[] = {{{"bob", 16}, true}, {{"ann", 16}, false}, {{"bob", 29}, false}, {{"root", 30}, true}};
  for (const auto& c : cases) EXPECT_EQ(again.IsAvailable(c.who), c.sees) << c.who.name << c.who.level;
}

TEST_F(Records, ABackupKnowsItsItemsAndStorages) {
  Backup backup(First, "nightly", "inc", "full", "");
  for (const char* name : {"a", "b"}) {
    Data item = Item(name, "<available level='user' name='bob'/>");
    // This is 2 * 1024 * 1024, so an item adds 2 to each storage that holds it: storage 1 has both
    // items and comes to 4, storage 2 has b alone and comes to 2.
    item.set("size", "2097152");
    item.AddStorage(name == std::string("a") ? "1" : "1,2");
    backup.AddList(Listing(item));
  }
  Data failed = Item("c");
  failed.set("state", "fail");
  failed.set("owner", "../../../../x");  // from a listing on a storage
  backup.AddList(Listing(failed));

  Backup loaded(First, false);
  std::map<std::string, double> sizes;
  loaded.GetStoragesAndSizes({"bob", 16}, sizes);
  EXPECT_EQ(sizes, (std::map<std::string, double>{{"1", 4}, {"2", 2}}));
  EXPECT_EQ(loaded.GetFaileddata(backup_system::SuperAuth()).size(), 1u);
  EXPECT_FALSE(loaded.IsAvailable({"ann", 16}));
  const Backup before(First, false);
  EXPECT_TRUE(before.IsInStorage("2"));
  EXPECT_EQ(Backup(First, false).GetCachedData({"bob", 16}).size(), 2u);
  loaded.RemoveStorage("2");
  // A new object is asked, since the old one would know of the removal even if it had not been
  // saved.
  EXPECT_FALSE(Backup(First, false).IsInStorage("2"));
  EXPECT_TRUE(Backup(First, false).IsInStorage("1"));
  // The first search finds files with content that group or others have any right to, the second
  // finds folders of backups that are open to others. Both have to come back empty.
  EXPECT_EQ(
      testkit::Shell("find etc -type f -size +0 -perm /077; find etc/.panvera-backup/backups/* -type d -perm /7").text,
      "");

  // What was done so far is made final here, so that the Rollback below takes back the deletion
  // and not the whole backup.
  axo_job::Commit();
  loaded.MarkForDelete();
  // A backup marked for deletion is gone for those who pass false. With true it can still be read,
  // together with its items.
  EXPECT_EQ(Caught([] { Backup(First, false); }), "backup no_info_file");
  EXPECT_EQ(Backup(First, true).GetCachedData(backup_system::SuperAuth()).size(), 2u);
  axo_job::Rollback();
  EXPECT_TRUE(Backup::Exists(First));
  // Removing a storage can be taken back in the same way as a deletion.
  Backup(First, false).RemoveStorage("1");
  axo_job::Rollback();
  EXPECT_TRUE(Backup(First, false).IsInStorage("1"));
}

// A request's id becomes a path, and one broken record must not hide the others.
TEST_F(Records, BadIdsAndBrokenRecordsDoNoHarm) {
  Backup(First, "nightly", "inc", "full", "");
  Backup(Second, "nightly", "inc", "inc", First);
  // A folder without an info file, whose name holds no date, must not turn up in the list either.
  std::filesystem::create_directories(Backup::SDir() + "backup_x");
  // The record is cut off, empty, or complete without any content. Each time the second backup has
  // to be the one that is listed.
  for (const char* broken : {"<doc><date>2026", "", "<doc/>"}) {
    WriteFile(Backup::SDir() + "backup_" + First + "/info", broken);
    StringList ids;
    for (const Backup& backup : FileBases<Backup>()) ids.push_back(backup.id());
    EXPECT_EQ(ids, StringList{Second}) << broken;
  }
  // Here the date is readable and the rest breaks off. The backup can still be opened, and simply
  // lies in no storage.
  WriteFile(Backup::SDir() + "backup_" + Second + "/info", "<doc><date>2026</date>\n<cache>\n<data>");
  EXPECT_FALSE(Backup(Second, false).IsInStorage("1"));
  // Nothing, a way out of the folder, a letter in place of a digit, and a good id with something
  // behind it: the whole text has to fit the form.
  for (const std::string id : {"", "/../../x", "2026-01-01_02-00-0a", "2026-01-01_02-00-00/.."})
    EXPECT_EQ(Caught([&id] { Backup(id, "p", "inc", "full", ""); }), "backup bad_id") << id;
  // A path given as an id is answered like an id that doesn't exist.
  EXPECT_EQ(Caught([] { Storage("../plans/plan_a"); }), "backup no_storage_exist");
  EXPECT_EQ(Caught([] { Plan("../plans/plan_a"); }), "backup no_plan_exist");
}

TEST_F(Records, AListingHoldsNoForgedLines) {
  ListRecord record;
  record.set_type("file");
  // After the line break comes a complete line of its own, which a reader would take for a second
  // entry, /etc.
  record.set_name("/a\ndir\t0\t0\t511:root:root\tnew\t/etc");
  WriteListing lines;
  EXPECT_FALSE(lines.Add(record));
  Data item = Item("a");
  // The header of a listing ends with its </doc>. This text would end it early and have the line
  // behind it read as a file, so it is refused as the listing is made.
  item.Xml().GetRoot().AppendCData("\n</doc>\nfile\t0\t0\t2541:root:root\tnew\t/x");
  EXPECT_EQ(Caught([&] { Listing(item); }), "value listing");
}

TEST_F(Records, ReadsListingsWithOtherColumns) {
  // The header says which columns there are and in what order. What stands beyond them, like
  // "rest", is dropped.
  WriteFile("a.lst",
            "<doc>\n<type>site</type>\n<structure>name\ttype</structure>\n</doc>\n\n/a b\tdir\trest\n/c\tfile");
  const DataListing<Data> listing("a.lst");
  const ListRecord first = listing.listing.First(), second = listing.listing.Next();
  // Columns that the file lacks come out empty, apart from the state, which is new.
  EXPECT_EQ(first.make_line(), "dir\t\t\t\tnew\t/a b");
  EXPECT_EQ(second.name(), "/c");
  EXPECT_EQ(listing.listing.Next(), ReadListing::End());
  // The search works although reading has reached the end, and the beginning of a name is enough
  // for it.
  EXPECT_EQ(listing.listing.FindByName("/a").name(), "/a b");
}

// Names, each with "=" and a size or "del" where that matters.
ReadListing Lines(const StringVector& names, const std::string& path) {
  std::string text = "<doc>\n</doc>\n";
  for (std::string size : names) {
    // GetWord takes the name off and leaves what is behind the sign: "c=1" gives c with the size
    // 1, "a=del" gives a with del, and "a" alone gives an empty size.
    const std::string name = str::GetWord(size, '=');
    text += size == "del" ? "file\t\t0\t\tdel\t" : "file\t" + size + "\t0\t\tnew\t";
    text += name + "\n";
  }
  WriteFile(path, text);
  return ReadListing(ListRecord::structure(), path);
}

// Returns each record of the result as its name and state, such as "a old, b del", in the order in
// which RemoveUnmodified wrote them.
std::string Compare(const StringVector& base, const StringVector& current) {
  WriteListing out;
  backup_type::RemoveUnmodified(Lines(base, "base"), Lines(current, "current"), &out);
  std::ofstream file("out");
  out.Save(file);
  // The stream must be closed before the file is read below, or the last lines could still be in
  // its buffer.
  file.close();
  std::string states;
  const ReadListing result(std::make_shared<std::ifstream>("out"));
  for (auto record = result.Next(); !(record == ReadListing::End()); record = result.Next())
    str::inpl::Append(states, record.name() + " " + record.state(), ", ");
  return states;
}

TEST_F(Records, ComparesListingsInTheOrderOfTheWalk) {
  // An entry with another size is mod, and one deleted in the base and present again is new. The
  // cases with s.bak matter for the order: a dot sorts before a slash, so plain comparison of text
  // would put s.bak before s/new, while the walk finishes the folder s first. A name that stands
  // twice in the base is reported once.
  const struct {
    StringVector base, current;
    const char* states;
  } cases[] = {
      {{"a", "b", "c=1"}, {"a", "c=2", "d"}, "a old, b del, c mod, d new"},
      {{"a", "z"}, {"a"}, "a old, z del"},
      {{"a=del"}, {"a"}, "a new"},
      {{"s", "s.bak"}, {"s", "s/new", "s.bak"}, "s old, s/new new, s.bak old"},
      {{"s", "s/x", "s.bak", "t"}, {"s", "s.bak"}, "s old, s/x del, s.bak old, t del"},
      // By rules that name several folders, in one order and then in another.
      {{"b", "b/x", "a", "a/x"}, {"a", "a/x", "b", "b/x"}, "a old, a/x old, b old, b/x old"},
      {{"a", "a", "b"}, {"a", "b"}, "a old, b old"},
      {{}, {"a"}, "a new"},
      {{"a"}, {}, "a del"},
  };
  for (const auto& c : cases) EXPECT_EQ(Compare(c.base, c.current), c.states) << str::Join(c.current, " ");
}

TEST_F(Records, APlanMakesAFullBackupWhenItIsTime) {
  const std::string last = backup_system::Datetime2Backupid(axo_date::DateTime(time(nullptr) - 3 * 86400));
  const auto kind = Singleton<backup_type::Types>::Instance().Create("inc");
  Plan plan;
  plan.set_id("a b");
  plan.Save(true);
  // There is no backup of this plan yet, so the first has to be a full one.
  EXPECT_TRUE(kind->ShouldDoFullBackup("a b"));
  Backup(last, "a b", "inc", "full", "");
  const axo_date::DateTime now;
  // The last full backup is three days old. Weekly without a day is therefore not due. With
  // today's weekday it is, since the backup was made before today; with tomorrow's it isn't, since
  // that day last came six days ago, before the backup.
  const struct {
    std::string period, weekday, monthday;
    bool full;
  } cases[] = {{"", "", "", false},
               {"weekly", "", "", false},
               {"weekly", "d" + std::to_string(now.weekday()), "", true},
               {"weekly", "d" + std::to_string((now.weekday() + 1) % 7), "", false},
               {"monthly", "", std::to_string(now.day()), true},
               {"monthly", "", "0", false}};
  for (const auto& c : cases) {
    plan.set("full_period", c.period);
    plan.set("full_weekday", c.weekday);
    plan.set("full_monthday", c.monthday);
    // ShouldDoFullBackup gets no more than the id, so it sees a change once the plan is saved.
    plan.Save(false);
    EXPECT_EQ(kind->ShouldDoFullBackup("a b"), c.full) << c.period << " " << c.weekday << c.monthday;
  }
  // Of another server, whose plan has the same name.
  Backup(backup_system::Datetime2Backupid(now), "a b", "inc", "full", "").MarkForeign();
  // The clock was ahead that night.
  Backup(backup_system::Datetime2Backupid(axo_date::DateTime(time(nullptr) + 9 * 86400)), "a b", "inc", "full", "");
  // Both backups made above are newer than the one of three days ago, and neither may become the
  // base.
  EXPECT_EQ(Singleton<backup_type::Types>::Instance().Create("diff")->GetBaseBackup("a b", ""), last);
}

// Ids of backups that come from a storage can lead back to themselves.
TEST_F(Records, EndsWhereBackupsDependOnEachOther) {
  // Each of the two names the other as its parent.
  Backup(First, "p", "inc", "inc", Second);
  Backup(Second, "p", "inc", "inc", First);
  const auto kind = Singleton<backup_type::Types>::Instance().Create("inc");
  StringList list;
  EXPECT_EQ(Caught([&] { kind->ParentDependencies(First, &list); }), "backup no_parent_backup");
  // The call that failed may have left ids in the list.
  list.clear();
  kind->ChildDependencies(First, &list);
  // Going down, the circle is no error: each backup is listed once, and the search ends.
  EXPECT_EQ(list, (StringList{First, Second}));
}

TEST_F(Records, KeepsPlansInBothForms) {
  const auto line = [](const std::string& name, const std::string& value) {
    return "#" + name + ": " + str::base64::Encode(value) + "\n";
  };
  // The old form is a line for each field with its value in base64. A rule is such a text itself,
  // encoded once as a member of the list and once more with the whole field.
  const std::string rule = "#headers_count: 3\n" + line("include", "on") + line("name", "*") + line("type", "user");
  WriteFile(Plan::SDir() + "plan_old", "#headers_count: 3\n" + line("id", "old") + line("name", "Two\nlines") +
                                           line("filters", str::base64::Encode(rule)) + "rest");
  const Plan plan("old");
  EXPECT_EQ(plan.name(), "Two\nlines");
  // Neither this nor the priority below stands in the file; both are filled in while it is read.
  EXPECT_EQ(plan.get("rewrite_today"), "on");
  ASSERT_EQ(plan.filters().size(), 1u);
  EXPECT_EQ(plan.filters().front().get("priority"), "2");

  Filter files;
  for (const auto& [name, value] : StringMap{
           {"system", "on"}, {"filtertype", "ft_files"}, {"include", "off"}, {"name", "*"}, {"filename", "/home"}})
    files.set(name, value);
  files.CountPriority();
  plan.AddFilter(files);
  // The same filter given twice is kept once, so with the one from the file there are two.
  plan.AddFilter(files);
  plan.Save(false);
  const Plan again("old");
  ASSERT_EQ(again.filters().size(), 2u);
  EXPECT_EQ(again.filters().back().get("priority"), "206");
  EXPECT_EQ(again.name(), plan.name());

  Plan other;
  other.set_id("new");
  other.set("name", plan.name());
  // The id is free, but the name already belongs to the other plan.
  EXPECT_EQ(Caught([&] { other.Save(true); }), "exists plan");
}

TEST_F(Records, AStorageKeepsAndGivesBackFiles) {
  Storage storage;
  EXPECT_EQ(storage.id(), "1");
  // An id is taken as soon as a storage is constructed: the first has not been saved yet, and
  // still the next one gets 2.
  EXPECT_EQ(Storage().id(), "2");
  storage.set("type", "local");
  storage.set_settings({{"path", "kept"}});
  storage.IsGood("1");
  storage.Save();
  WriteFile("a.tgz", "archive");
  const Storage loaded("1");
  EXPECT_EQ(loaded.get("level"), "admin");
  // A target that ends with a slash is a folder, and the file keeps its name there; otherwise the
  // target is the new name.
  const struct {
    const char *to, *stored;
  } cases[] = {{"/", "/a.tgz"}, {"backup_1/", "backup_1/a.tgz"}, {"backup_1/b.tgz", "backup_1/b.tgz"}};
  for (const auto& c : cases) EXPECT_EQ(loaded.Upload("a.tgz", c.to), c.stored);
  // Neither an empty path nor the root may clear the storage, as the listing below shows.
  for (const char* nothing : {"", "/"}) loaded.Remove(nothing);
  StringList names;
  loaded.Listing("backup_1", names);
  EXPECT_THAT(names, testing::UnorderedElementsAre("a.tgz", "b.tgz"));
  loaded.Fetch("backup_1/b.tgz", "tmp/");
  EXPECT_EQ(ReadFile("tmp/b.tgz"), "archive");
  EXPECT_EQ(Caught([&] { loaded.Remove("backup_1/../../tmp"); }), "backup bad_id");
  EXPECT_EQ(Caught([&] { loaded.Upload("tmp", "/"); }), "backup put_directory");
  EXPECT_TRUE(loaded.IsAvailable());

  // The old form again; the settings are also encoded as in a URL, so %2Fvar%2Fbackup becomes
  // /var/backup.
  WriteFile(Storage::SDir() + "st_5", "#headers_count: 3\n#id: " + str::base64::Encode("5") +
                                          "\n#type: " + str::base64::Encode("local") +
                                          "\n#settings: " + str::base64::Encode("path=%2Fvar%2Fbackup") + "\n");
  EXPECT_EQ(Storage("5").destination(), "/var/backup");
  WriteFile(Storage::SDir() + "st_6", "<doc><type>amazon</type></doc>");
  EXPECT_EQ(Caught([] { Storage("6"); }), "missed Product");
  names.clear();
  // Storage 6 can't be opened, as seen above. It is left out, and the others are still returned.
  for (const Storage& one : Storages("5,6,1")) names.push_back(one.destination());
  EXPECT_THAT(names, testing::UnorderedElementsAre("kept", "/var/backup"));
  EXPECT_TRUE(Storages("").empty());
}

TEST_F(Records, CutsRemotePathsAtTheLastFolder) {
  const struct {
    const char *path, *dir, *file;
  } cases[] = {{"", "", ""}, {"/", "", ""}, {"a", "", "a"}, {"a/b/", "a/b", ""}, {"a/b/c.tgz", "a/b", "c.tgz"}};
  for (const auto& c : cases) {
    // Without a slash there is no folder, and with one at the end there is no file: "a/b/" gives
    // a/b and an empty name.
    const auto [dir, file] = storage::FtpDirName(c.path);
    EXPECT_EQ(dir + "|" + file, c.dir + std::string("|") + c.file) << c.path;
  }
}

TEST_F(Records, TravelAsOneText) {
  ListingPack pack;
  WriteFile("a.lst", "a");
  pack.Append("a.lst");
  ListingPack(pack.Str()).Extract("out");
  EXPECT_EQ(ReadFile("out/a.lst"), "a");
  // A text that holds no pack fails on construction, before anything is extracted.
  EXPECT_EQ(Caught([] { ListingPack("bm8gcGFjaw=="); }), "backup extract_error");
  EXPECT_TRUE(ListingPack(ListingPack().Str()).GetListings().empty());
}

TEST_F(Records, SaysHowLongAgoSomethingWas) {
  axo_session::BaseSession ses;
  const auto messages = ses.xml.GetRoot().AppendChild("messages");
  // Each message has its own name as its text, so the result shows which form was chosen.
  for (const char* name :
       {"day_f1", "day_f2", "day_f3", "hour_f1", "hour_f2", "hour_f3", "week_f1", "wf_ago", "wf_now"})
    messages.AppendChild("msg", name).SetProp("name", name);
  const auto ago = [](int days, int hours) {
    axo_date::DateTime time;
    time.AddDays(-days);
    return time - hours * 3600;
  };
  EXPECT_EQ(RelativeDateTime(ses, ago(3, 5)), "3 day_f2, 5 hour_f3 wf_ago");
  // Two units are shown at most: ten days and two hours are one week and three days, and the hours
  // are dropped.
  EXPECT_EQ(RelativeDateTime(ses, ago(10, 2)), "1 week_f1, 3 day_f2 wf_ago");
  EXPECT_EQ(RelativeDateTime(ses, ago(0, 0)), "wf_now");
  // 11 takes the third form although it ends with 1, while 21 takes the first. The sign doesn't
  // matter.
  EXPECT_EQ(num2form(11) + num2form(21) + num2form(104) + num2form(0) + num2form(-1), "f3f1f2f3f1");
}

}  // namespace
