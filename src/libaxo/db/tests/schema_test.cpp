/*
 * Starts caches on new, older, replaced and half-prepared databases and checks what becomes of
 * tables, columns, first rows, history and search words. A start is played by building a Cache and
 * registering table types on it; several starts on one file show what is done once and what is
 * done again. The tests that use Params alone run on SQLite, while those of Upkeep run on each of
 * the three databases. Files below etc/sql change what a start does, so the tests that write them
 * remove them at the end.
 */
#include <kit/caught.h>
#include <libaxo/axothread_state.h>
#include <libaxo/db/history.h>
#include <libaxo/db/searchindex.h>

#include "dbkit.h"

using namespace dbkit;
using axo_db::TableDesc;

namespace {

// Has the same table name as New, so registering New on a database made with Old is an upgrade.
struct Old : axo_db::Table {
  Old() : Table("things"), Size(this, "size", 10) {}
  axo_db::StringField Size;
};
// The next release of the same table.
struct New : axo_db::Table {
  New() : Table("things", 255), Size(this, "size", 200), Colour(this, "colour", 16) {
    // Rows with NULL in this column have to get another value before the column can refuse NULL.
    Size.info().nullable = false;
    Colour.info().has_default = true;
    Colour.info().default_value = "red";
    Colour.info().nullable = false;
    AddIndex(axo_db::IndexType::Plain, Colour, Size);
  }
  axo_db::StringField Size, Colour;
};

// SQLite raises this number whenever the schema changes. It is read over a separate connection, so
// the cache has to commit first.
int SchemaVersion(const std::string& file) {
  return axo_db::Connect(Params(file))->Query("PRAGMA schema_version")->Int();
}

TEST(Schema, AnUpgradeKeepsEveryRowAndTheNextStartTouchesNothing) {
  constexpr int kRows = 100'000;
  {
    axo_db::Cache cache(Params("upgrade.db"), 256);
    cache.Register<Old>();
    // Odd ids get their own number as size, even ids NULL. After the upgrade row 7 must still have
    // '7' and row 8 the empty text, and both must be red.
    cache.Query("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<" + std::to_string(kRows) +
                ") INSERT INTO things SELECT i, 'thing ' || i, CASE WHEN i % 2 THEN i END FROM n");
    cache.Commit();
  }
  int version = 0;
  for (int start = 0; start < 3; ++start) {
    axo_db::Cache cache(Params("upgrade.db"), 256);
    cache.Register<New>();
    EXPECT_EQ(cache
                  .Query("SELECT COUNT(*) FROM things WHERE name = 'thing ' || id AND colour='red' AND "
                         "size = CASE WHEN id % 2 THEN '' || id ELSE '' END")
                  ->Int(),
              kRows);
    cache.Commit();
    // Puts the new number in version and returns the one before. The first start changes the table
    // and has nothing to be compared with; the second and third must find the number unchanged.
    const int last = std::exchange(version, SchemaVersion("upgrade.db"));
    EXPECT_TRUE(start == 0 || version == last) << "nothing was changed";
  }
}

// Both rounds use the same path. If the second took the tables as known from the first, Find would
// ask for a table that isn't there and throw.
TEST(Schema, ANewDatabaseFileGetsItsTablesThoughTheOldOneWasKnown) {
  for (int i = 0; i < 2; ++i) {
    axo_db::Cache cache(Params("replaced.db"), 256);
    cache.Register<Old>();
    cache.Get<Old>()->Find("1");
    cache.Commit();
    testkit::Shell("rm replaced.db*");
  }
}

// The rollback of the first start takes the row away again, so the second has to insert it once
// more. The third must leave it alone: the count stays 1, and a second insert would clash on the
// id.
TEST(Schema, AFailedFirstStartLeavesTheFirstRowsToTheNextOne) {
  testkit::WriteFile("etc/sql/things.sql", "INSERT INTO things (id, name) VALUES (1, 'first')");
  for (const bool fails : {true, false, false}) {
    axo_db::Cache cache(Params("failed.db"), 256);
    cache.Register<Old>();
    EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM things")->Int(), 1);
    fails ? cache.Rollback() : cache.Commit();
  }
  testkit::Shell("rm -r etc");
}

// Each declaration breaks one rule of Register. A history row names its record by a single
// reference, which a key of two columns can't give. In LateKey the field A is declared ahead of
// the key and so becomes the first column. Twice adds a second "id" to the one that IdTable
// brings.
TEST(Schema, DeclarationsThatCannotWorkAreRefused) {
  struct NoKey : axo_db::CustomTable {
    NoKey() : CustomTable("no_key"), A(this, "a") {}
    axo_db::IntField A;
  };
  struct HistoryOfPairs : axo_db::Many2Many {
    HistoryOfPairs() : Many2Many("pairs", "a", "b", "", ""), C(this, "c") { C.SetSaveHistory(); }
    axo_db::IntField C;
  };
  struct HistoryOfKey : axo_db::IdTable {
    HistoryOfKey() : IdTable("keys") { Id.SetSaveHistory(); }
  };
  struct LateKey : axo_db::CustomTable {
    LateKey() : CustomTable("late"), A(this, "a"), Id(this) { A.SetSaveHistory(); }
    axo_db::IntField A;
    axo_db::KeyField Id;
  };
  struct Twice : axo_db::IdTable {
    Twice() : IdTable("twice"), A(this, "id") {}
    axo_db::IntField A;
  };
  axo_db::Cache cache(Params("refused.db"), 256);
  EXPECT_EQ(testkit::Caught([&] { cache.Register<NoKey>(); }), "Try to register table without primary key");
  EXPECT_EQ(testkit::Caught([&] { cache.Register<HistoryOfPairs>(); }),
            "Try to save history for table with complex key");
  EXPECT_EQ(testkit::Caught([&] { cache.Register<HistoryOfKey>(); }), "Try to save history for primary field");
  EXPECT_EQ(testkit::Caught([&] { cache.Register<LateKey>(); }), "Primary key should be first field");
  EXPECT_EQ(testkit::Caught([&] { cache.Register<Twice>(); }), "Duplicate field name 'id' in table 'twice'");
  cache.Register<Old>();
  EXPECT_THAT(testkit::Caught([&] { cache.Register<Old>(); }), testing::HasSubstr("called twice"));
  EXPECT_EQ(testkit::Caught([&] { cache.TableByName("nothing"); }), "Unknown table nothing");
  EXPECT_THROW(cache.Get("nothing"), axo_err::Missed);
}

TEST(Schema, FilesAddColumnsAndFirstRows) {
  const auto file = [](const std::string& name, const std::string& text) {
    testkit::WriteFile("etc/sql/" + name, text);
  };
  // Says nothing about writing, so the right to write stays at AccessAll, as checked below.
  file("things.addon/weight", "type=int\naccess_read=user\n");
  file("things.addon/tag", "");
  // No such type is known. The column is left out and the start goes on.
  file("things.addon/broken", "type=float");
  // Capitals in the type and the blank behind it do no harm. The default also makes the column
  // refuse NULL.
  file("lab.things.addon/state", "type=String \nsize=5\ndefault=new\naccess=admin");
  file("things.sql", "INSERT INTO things (id, name) VALUES (1, 'common')\n");
  // Takes the place of the common file when the label is "lab". Its first statement names a table
  // that doesn't exist, and the second is still run, as the name "own" shows.
  file("lab.things.sql", "INSERT INTO nowhere VALUES (1)\n\nINSERT INTO things (id, name) VALUES (1, 'own')");
  // Each label has a database of its own. With "lab" the table gets the common columns and state
  // as well; without a label, state is missing.
  for (const std::string label : {"", "lab"}) {
    auto params = Params("addon" + label + ".db");
    params.label = label;
    axo_db::Cache cache(params, 256);
    cache.Register<Old>();
    auto thing = cache.Get<Old>("1");
    EXPECT_EQ(thing->Name, label.empty() ? "common" : "own");
    EXPECT_EQ(thing->FieldByName("tag")->info().size, 255u);
    EXPECT_EQ(thing->FieldByName("broken"), nullptr);
    EXPECT_EQ(thing->FieldByName("weight")->info().type, axo_db::FieldType::Int);
    EXPECT_EQ(thing->FieldByName("weight")->info().access_write, axo_access::AccessAll);
    thing->FieldByName("weight")->Set("7");
    thing->Post();
    cache.Commit();

    // A file that comes later waits for the next start: all objects of a table have the same columns.
    file("things.addon/alate", "type=int");
    auto another = cache.Get<Old>("1");
    EXPECT_EQ(another->FieldByName("weight")->AsString(), "7");
    EXPECT_EQ(another->FieldByName("alate"), nullptr);
    // Removed again, or the start of the next round would add the column and the check above would
    // fail.
    testkit::Shell("rm etc/sql/things.addon/alate");
    const auto state = another->FieldByName("state");
    ASSERT_EQ(state != nullptr, !label.empty());
    if (state) {
      EXPECT_EQ(state->AsString(), "new");
      EXPECT_EQ(state->info().size, 5u);
      EXPECT_FALSE(state->info().nullable);
      EXPECT_EQ(state->info().access_read, axo_access::GetAccessByName("admin"));
    }
    cache.Commit();
  }
  testkit::Shell("rm -r etc");
}

// Three fields keep a history, while Name does not, so tests can change it without leaving a row.
// The casts give the list one element type, which three different field types would not have.
struct Watched : axo_db::Table {
  Watched() : Table("watched"), Level(this, "level"), Note(this, "note"), Domain(this, "domain") {
    for (axo_db::Field* field : {(axo_db::Field*)&Level, (axo_db::Field*)&Note, (axo_db::Field*)&Domain})
      field->SetSaveHistory();
    Note.SetGlobalSearchIndex();
    Domain.SetIndexIt();
  }
  axo_db::IntField Level;
  axo_db::TextField Note;
  axo_db::IDNField Domain;
};

// Writes a row as one line with "|" between the columns. NULL is tested first and shown as "-",
// which keeps it apart from an empty text. Dates change from run to run, so a column whose name
// ends in "date" shows just that word.
std::string Rows(axo_db::Cache& cache, const std::string& sql) {
  std::string text;
  for (auto q = cache.Query(sql); !q->Eof(); q->Next()) {
    for (int i = 0; i < q->ColCount(); ++i) {
      const bool date = q->ColName(i).ends_with("date");
      text += (i ? "|" : "") + (q->IsNull(i) ? "-" : date ? "date" : q->AsString(i));
    }
    text += "\n";
  }
  return text;
}

class Upkeep : public Database {};

// Four posts give three rows, as the last one changes nothing that is watched. The first row has
// no old values and no fromdate, since there was nothing before it. The user is written as
// root#bob while the two names differ, and as bob once they are equal. The domain is recorded
// under its readable column, domain_idn.
TEST_P(Upkeep, HistoryTellsWhoChangedWhatFromWhat) {
  axo_db::Cache cache(params, 256);
  cache.Register<Watched>();
  axo_thread::InitState("history", "test");
  const StringMap items = {{"displayname", "bob"}, {"realdisplayname", "root"}, {"ip", "::1"}, {"action", "user.edit"}};
  for (const auto& [name, value] : items) axo_thread::SetInfo(name, value);
  auto record = cache.Get<Watched>();
  record->New();
  record->Name = "a";
  record->Level = 1;
  record->Note = "";
  record->Domain = "xn--e1afmkfd.example";
  record->Post();
  record->Level = 2;
  record->Name = "b";
  record->Post();
  axo_thread::SetInfo("realdisplayname", "bob");
  record->Note.SetNull();
  record->Post();
  record->Name = "c";  // not watched
  record->Post();
  EXPECT_EQ(Rows(cache,
                 "SELECT reference, username, request_ip, request_action, changedfields, level, level_new, note, "
                 "domain_idn_new, changedate, fromdate FROM history_watched ORDER BY changedfields"),
            "1|root#bob|::1|user.edit|domain_idn,level|-|1|-|пример.example|date|-\n"
            "1|root#bob|::1|user.edit|level|1|2|-|-|date|date\n"
            "1|bob|::1|user.edit|note|-|-||-|date|date\n");
  cache.Commit();
}

// Each name has 10 characters. Joined by commas, 23 of them take 23 * 10 + 22 = 252, and a 24th
// would make it 263. So the first row ends after 23, its values holding one "v" for each, and the
// other 17 go to the second.
TEST(History, ManyColumnsMakeSeveralRows) {
  std::vector<axo_db::HistoryChink> entries;
  for (int i = 0; i < 40; ++i) axo_db::AddEntry(entries, "column_" + std::to_string(100 + i)).values += "v";
  ASSERT_EQ(entries.size(), 2u);
  EXPECT_EQ(entries[0].changed.size(), 23 * 11u - 1);
  EXPECT_EQ(entries[0].values.size(), 23u);
}

// Words are cut at blanks and punctuation, put in small letters and entered once: 'Box' and box
// give one row, and the single letter x gives none. The domain stays whole. A new Note replaces
// its own words and leaves those of the domain alone.
TEST_P(Upkeep, SearchKnowsTheWordsOfWhatIsStored) {
  axo_db::Cache cache(params, 256);
  cache.Register<Watched>();
  const auto words = [&] {
    return Rows(cache,
                "SELECT table_field, record_id, field_value FROM global_index ORDER BY table_field, field_value");
  };
  auto record = cache.Get<Watched>();
  record->New();
  record->Name = "a";
  record->Note = "Big (red) 'Box', box x";
  record->Domain = "A.example";
  record->Post();
  EXPECT_EQ(words(), "domain_idn|1|a.example\nnote|1|big\nnote|1|box\nnote|1|red\n");
  record->Note = "blue";
  record->Post();
  EXPECT_EQ(words(), "domain_idn|1|a.example\nnote|1|blue\n");
  cache.Commit();

  // What SQL has changed behind the index, the program finds.
  for (int i = 2; i <= 1200; ++i) {
    const std::string id = std::to_string(i);
    cache.Query("INSERT INTO watched (id, name, note) VALUES (" + id + ", '" + id + "', 'word" + id + "')");
  }
  cache.Query("INSERT INTO global_index VALUES ('watched', 'note', 7000, 'gone'), ('other', 'note', 7000, 'kept')");
  // The program is a process of its own, so it can see the new rows only after the commit.
  cache.Commit();
  const auto run = testkit::Shell(testkit::PanelDir() + "/sbin/globalindex -t " + params.type + " -D " + params.db +
                                  (params.user.empty() ? "" : " -U " + params.user + " -S " + params.socket) +
                                  " -T watched -F domain_idn -F note");
  EXPECT_EQ(run.code, 0) << run.text;
  // 1199 words come from records 2 to 1200. The other three are a.example, blue and the row of
  // table "other", which the program must not touch. Record 7000 isn't in watched, so "gone" is
  // removed.
  EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM global_index")->Int(), 1199 + 3);
  EXPECT_EQ(cache.Query("SELECT record_id FROM global_index WHERE field_value='word1200'")->Int(), 1200);
  EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM global_index WHERE field_value='gone'")->Int(), 0);

  record->Find("1");
  record->Delete();
  // Deletes by a condition, without loading records one by one, and must still clear their words.
  record->DbDelete("id > 1");
  EXPECT_EQ(words(), "note|7000|kept\n");
  cache.Commit();
}

// Builds a chain: hands refer to arms, and arms to watched, each with a cascade. The names of arms
// and hands are indexed.
struct Part : axo_db::Table {
  Part(const char* name, const char* whole) : Table(name), Whole(this, "whole", whole, axo_db::ReferenceType::Cascade) {
    Name.SetGlobalSearchIndex();
  }
  axo_db::ReferenceField Whole;
};
struct Arm : Part {
  Arm() : Part("arms", "watched") {}
};
struct Hand : Part {
  Hand() : Part("hands", "arms") {}
};

// The rows further down the chain are deleted by the database, without a Delete on their own
// objects, yet their words have to go too. Deleting record 1 must clear "one" from both arms and
// hands, two levels down. DbDelete has to do the same for "two", leaving "three". Watched itself
// doesn't index its Name, so it has no rows in the result.
TEST_P(Upkeep, SearchForgetsWhatGoesAlongWithADeletedRecord) {
  axo_db::Cache cache(params, 256);
  cache.Register<Watched>();
  cache.Register<Arm>();
  cache.Register<Hand>();
  auto whole = cache.Get<Watched>();
  auto arm = cache.Get<Arm>();
  auto hand = cache.Get<Hand>();
  for (const std::string name : {"one", "two", "three"}) {
    whole->New();
    whole->Name = name;
    whole->Post();
    arm->New();
    arm->Name = name;
    arm->Whole = whole->Id;
    arm->Post();
    hand->New();
    hand->Name = name;
    hand->Whole = arm->Id;
    hand->Post();
  }
  whole->Assert("1");
  whole->Delete();
  const std::string words = "SELECT table_name, field_value FROM global_index ORDER BY table_name, field_value";
  EXPECT_EQ(Rows(cache, words), "arms|three\narms|two\nhands|three\nhands|two\n");
  whole->DbDelete("name='two'");
  EXPECT_EQ(Rows(cache, words), "arms|three\nhands|three\n");
  cache.Commit();
}

TEST(Search, WhatATableHeldBeforeThereWasAnIndexIsEnteredByATask) {
  // A script that does nothing stands in for the real runner, so the task stays where the test can
  // read it.
  testkit::WriteFile("sbin/jobrunner", "#!/bin/sh\n");
  testkit::Shell("chmod +x sbin/jobrunner; mkdir tmp");
  struct Unwatched : axo_db::Table {
    Unwatched() : Table("watched") {}
  };
  auto params = Params("before.db");
  params.password = "secret";
  const std::string task = "var/run/globalindex/globalindex.before.db.watched";
  {
    axo_db::Cache cache(params, 256);
    // The table gets its row while it has no search index yet.
    cache.Register<Unwatched>();
    cache.Query("INSERT INTO watched (id, name) VALUES (1, 'a')");
    cache.Commit();
  }
  // The first start with the index finds a table that is already filled and leaves a task. The
  // test then removes it, so that a second task would be noticed; the next start must not write
  // one, because the index is there by then.
  for (const bool first : {true, false}) {
    axo_db::Cache cache(params, 256);
    cache.Register<Watched>();
    cache.Query("SELECT 1");
    cache.Commit();
    ASSERT_EQ(std::filesystem::exists(task), first);
    if (!first) break;
    const std::string text = testkit::ReadFile(task);
    // Compared from this heading on. The arguments are the ones that the program is given by hand
    // above, while the password goes into the environment and not among them.
    EXPECT_EQ(text.substr(text.find("[params]")), "[params]\n-t\nsqlite\n-D\n" + params.db +
                                                      "\n-T\nwatched\n-F\ndomain_idn\n-F\nnote\n"
                                                      "[environment]\nDBPASSWORD=secret");
    testkit::Shell("rm -r var/run");
  }
}

// Runs the Upkeep tests once for each database; the plain tests above are not repeated.
DBKIT_ALL_DATABASES(Upkeep);

}  // namespace
