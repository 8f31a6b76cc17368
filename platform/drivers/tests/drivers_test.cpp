/*
 * Holds the drivers for SQLite, MySQL and PostgreSQL to the same behaviour, so that code above
 * them needn't know which one it has. Each test of the Drivers fixture runs once per driver in a
 * fresh database, which SetUp makes and TearDown removes; tables are described with the small
 * helpers and built through FixTable. Failures are compared by the kind of error, since the
 * servers word them differently. The two tests at the end need servers and manage their own
 * connections.
 */
#include <libaxo/db/connection.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <random>
#include <thread>

#include "kit/dbserver.h"
#include "kit/testkit.h"

using axo_db::FieldType;
using axo_db::ReferenceType;
using Field = axo_db::TableDesc::Field;

namespace {

Field Column(const std::string& name, FieldType type, std::uint64_t size = 0) {
  Field field;
  field.name = name;
  field.type = type;
  field.size = size;
  return field;
}

Field Key() {
  auto field = Column("id", FieldType::Int);
  field.primary = true;
  field.nullable = false;
  return field;
}

// The column is named after the table it points to. It may be empty only under SetNull, because
// that rule has to write NULL into it.
Field Reference(const std::string& table, ReferenceType kind) {
  auto field = Column(table, FieldType::Reference);
  field.ref_table = table;
  field.on_delete = field.on_update = kind;
  field.nullable = kind == ReferenceType::SetNull;
  return field;
}

struct Table {
  std::string name;
  std::vector<Field> fields;
  std::map<std::string, bool> indexes = {};

  // In these tests true means that the table was newly made, and false that it stood there
  // already, whether or not something had to be changed.
  bool Fix(axo_db::Connection& connection) const {
    axo_db::TableDesc desc{name, indexes, {}};
    // The description keeps addresses, so the loop must go by reference: the address of a copy
    // would be dead before FixTable reads it.
    for (const auto& field : fields) desc.fields.push_back(&field);
    return connection.FixTable(desc);
  }
};

/// What every driver promises, tried on each.
class Drivers : public testing::TestWithParam<std::string> {
 protected:
  void SetUp() override {
    params_.type = GetParam();
    if (params_.type == "sqlite") {
      params_.db = "test.db";
    } else {
      auto& server = testkit::DbServer::Get(params_.type);
      params_.user = server.User();
      params_.socket = server.Socket();
      // No database is named yet, because "test" doesn't exist before this statement. Only the
      // connections made later go into it.
      Connect()->Query("CREATE DATABASE test");
      params_.db = "test";
    }
    db_ = Connect();
  }

  void TearDown() override {
    // The order matters: a server may refuse to drop a database that somebody still uses, so the
    // test's connection goes first, and the next one must not name the database either.
    db_.reset();
    params_.db = "";
    if (GetParam() == "sqlite")
      testkit::Shell("rm -f test.db*");
    else
      Connect()->Query("DROP DATABASE test");
  }

  std::shared_ptr<axo_db::Connection> Connect() const { return axo_db::Connect(params_); }

  // Gives the kind of error an action ends with, or an empty text when it throws none. A broken
  // reference is told by the error's object, everything else by its type. Exceptions that aren't
  // axo_err::Error pass through and fail the test.
  std::string Type(std::function<void()> action) {
    try {
      action();
    } catch (const axo_err::Error& e) {
      return e.object() == "constraint" ? "constraint" : e.type();
    }
    return "";
  }

  axo_db::ConnectionParams params_;
  std::shared_ptr<axo_db::Connection> db_;
};

INSTANTIATE_TEST_SUITE_P(All, Drivers, testing::Values("sqlite", "mysql", "postgresql"),
                         [](const auto& info) { return info.param; });

TEST_P(Drivers, KeepValuesAsTheyAre) {
  EXPECT_TRUE((
      Table{"notes",
            {Key(), Column("text", FieldType::Text), Column("big", FieldType::Long), Column("price", FieldType::Money)}}
          .Fix(*db_)));
  // Quotes, backslashes, comment signs and question marks would each break a statement if a value
  // were pasted in carelessly. Their mixtures matter too: after a backslash, a quote ends the text
  // in one dialect and belongs to it in another.
  const std::string texts[] = {
      "", "it's", "back\\slash", "\\'", "€\\' -- ", "?", "a\nb -- '", "Привет 🙂", "%_\"`$1", std::string(100'000, 'x')};
  int id = 0;
  // 9007199254740993 is 2^53 + 1, which a double can't hold: on a detour through floating point it
  // would come back as 9007199254740992.
  for (const auto& text : texts)
    db_->Query("INSERT INTO notes (id, text, big) VALUES (?, ?, ?)", std::to_string(++id), text, "9007199254740993");
  db_->Query("INSERT INTO notes (id, price) VALUES (100, " + db_->EscapeValue("12.5") + ")");

  auto q = db_->Query("SELECT n.id, text, big FROM notes n WHERE big=" + db_->EscapeValue("9007199254740993") +
                      " ORDER BY id");
  for (const auto& text : texts) {
    ASSERT_FALSE(q->Eof());
    EXPECT_EQ(q->AsString("text"), text);
    EXPECT_EQ(q->AsLong("big"), 9007199254740993);
    // A second query runs on the same connection while the first result is still being read, so a
    // result must not depend on being the latest one. The id also shows that the text is found by
    // comparison, not only returned.
    EXPECT_EQ(db_->Query("SELECT id FROM notes WHERE text=?", text)->AsInt(0), q->AsInt("id")) << text.substr(0, 20);
    q->Next();
  }
  EXPECT_TRUE(q->Eof());
  q->First();
  EXPECT_EQ(q->AsInt(0), 1);

  q = db_->Query("SELECT text, price FROM notes WHERE id=100");
  // Row 100 was written without a text. Only IsNull tells this from the empty text of row 1, since
  // the other getters turn NULL into "" or 0.
  EXPECT_TRUE(q->IsNull("text"));
  EXPECT_EQ(q->AsString("text"), "");
  EXPECT_EQ(q->AsInt("text"), 0);
  EXPECT_EQ(q->AsDouble("price"), 12.5);
  EXPECT_EQ(db_->Query("SELECT MAX(id) FROM notes WHERE id=5000")->Int(), 0);
  // The first two arguments are SQL expressions and go in as they are, while the separator is a
  // plain value that the driver has to quote.
  EXPECT_EQ(db_->Query("SELECT " + db_->ConcatValues("'a'", "id", "/w'w/") + " FROM notes WHERE id=100")->Str(),
            "a/w'w/100");
  // Row 1 holds the empty text already and still counts: Affected tells how many rows were
  // matched, not how many became different.
  EXPECT_EQ(db_->Query("UPDATE notes SET text='' WHERE id IN (1, 2)")->Affected(), 2);
  EXPECT_EQ(db_->Query("DELETE FROM notes WHERE id=5000")->Affected(), 0);
}

TEST_P(Drivers, TellWhatRefusedAStatementAndGoOn) {
  const Table person{"person",
                     {Key(), Column("name", FieldType::String, 20), Column("town", FieldType::String, 20)},
                     {{"name,town", true}}};
  // The pet comes first: modules don't ask each other in which order they register their tables.
  EXPECT_TRUE((Table{"pet", {Key(), Reference("person", ReferenceType::Refuse)}}.Fix(*db_)));
  EXPECT_TRUE(person.Fix(*db_));
  // All the refusals below happen inside one transaction, and it must stay usable. PostgreSQL by
  // itself would refuse every further statement after the first error until a rollback.
  db_->Begin();
  db_->Query("INSERT INTO person (id, name, town) VALUES (1, 'ann', 'x')");
  db_->Query("INSERT INTO pet (id, person) VALUES (1, 1)");
  EXPECT_EQ(Type([&] { db_->Query("DELETE FROM person WHERE id=1"); }), "constraint");
  EXPECT_EQ(Type([&] { db_->Query("INSERT INTO pet (id, person) VALUES (2, 7)"); }), "constraint");
  EXPECT_EQ(Type([&] { db_->Query("SELECT nothing FROM person"); }), "db");
  EXPECT_EQ(Type([&] { db_->Query("DELETE FROM pet; DELETE FROM person"); }), "db") << "two statements in one";
  const axo_db::TableDesc desc{person.name, person.indexes, {&person.fields[0], &person.fields[1], &person.fields[2]}};
  // The first row repeats only the key of ann, the second only her name and town. DuplicateColumns
  // must name the rule that was broken, in the same form for each driver.
  for (const auto& [row, columns] : StringMap{{"1, 'bob', 'y'", "id"}, {"2, 'ann', 'x'", "name,town"}}) {
    try {
      db_->Query("INSERT INTO person (id, name, town) VALUES (" + row + ")");
      FAIL() << row;
    } catch (const axo_err::Error& e) {
      EXPECT_EQ(e.type(), "exists");
      EXPECT_EQ(db_->DuplicateColumns(e.value(), desc), columns) << e.value();
    }
  }
  db_->Commit();
  // One pet times one person gives 1. Had a refused statement deleted something, or the commit
  // kept nothing, the product would be 0.
  EXPECT_EQ(Connect()->Query("SELECT COUNT(*) FROM pet, person")->Int(), 1);
}

TEST_P(Drivers, UndoEachLevelOfATransaction) {
  Table{"t", {Key()}}.Fix(*db_);
  const auto rows = [&](axo_db::Connection& c) { return c.Query("SELECT COUNT(*) FROM t")->Int(); };
  const auto other = Connect();
  // Row 1 belongs to the outer level. Row 2 goes with the rollback of the second level, which
  // leaves row 1 alone. Row 3 is written on the third level and passes up through two commits. So
  // this connection counts 2, while the other counts 0 until the outermost commit.
  db_->Begin();
  db_->Query("INSERT INTO t VALUES (1)");
  db_->Begin();
  db_->Query("INSERT INTO t VALUES (2)");
  db_->Rollback();
  db_->Begin();
  db_->Begin();
  db_->Query("INSERT INTO t VALUES (3)");
  db_->Commit();
  db_->Commit();
  EXPECT_EQ(rows(*db_), 2);
  EXPECT_EQ(rows(*other), 0);
  db_->Commit();
  EXPECT_EQ(rows(*other), 2);
  db_->Begin();
  db_->Query("DELETE FROM t");
  db_->Rollback();
  EXPECT_EQ(rows(*db_), 2);
}

TEST_P(Drivers, ChangeATableAndKeepItsRows) {
  constexpr int Rows = 100'000;
  Table{"town", {Key()}}.Fix(*db_);
  Table site{"site",
             {Key(), Column("name", FieldType::String, 10), Column("port", FieldType::String, 10),
              Column("extra", FieldType::Int)}};
  site.fields[3].nullable = false;
  EXPECT_TRUE(site.Fix(*db_));
  // Nothing differs from the description now, so a second call has to leave the table as it is.
  EXPECT_FALSE(site.Fix(*db_));
  db_->Begin();
  // A hundred statements with 1000 rows each. Odd ids get no name and even ones a name of their
  // own, which the sums below rely on.
  for (int i = 1; i <= Rows; i += 1000) {
    std::string rows;
    for (int id = i; id < i + 1000; ++id)
      str::inpl::Append(
          rows, "(" + std::to_string(id) + (id % 2 ? ", NULL" : ", 'n" + std::to_string(id) + "'") + ", '80', 5)", ",");
    db_->Query("INSERT INTO site (id, name, port, extra) VALUES " + rows);
  }
  db_->Commit();

  // Wider and mandatory, another type, two new columns, a unique rule, a reference; "extra" is switched off.
  site.fields = {Key(),
                 Column("name", FieldType::String, 200),
                 Column("port", FieldType::Int),
                 Column("note", FieldType::String, 5),
                 Column("kind", FieldType::String, 5),
                 Reference("town", ReferenceType::Cascade)};
  site.fields[1].nullable = false;
  site.fields[1].has_default = true;
  site.fields[1].default_value = "it's";
  site.fields[4].nullable = false;
  site.fields[4].has_default = true;
  site.fields[4].default_value = "web";
  site.indexes = {{"name,id", true}};
  EXPECT_FALSE(site.Fix(*db_));
  // The texts '80' must have become numbers, and "extra" keeps its fives although the description
  // no longer has it. The new "note" is empty, and "kind" is filled with its default. The 50,000
  // missing names all became "it's", which makes 50,001 different ones; the unique rule allows
  // that because it includes the id.
  auto q =
      db_->Query("SELECT COUNT(*), SUM(port), SUM(extra), COUNT(note), COUNT(kind), COUNT(DISTINCT name) FROM site");
  EXPECT_EQ(q->AsInt(0), Rows);
  EXPECT_EQ(q->AsInt(1), 80 * Rows);
  EXPECT_EQ(q->AsInt(2), 5 * Rows);
  EXPECT_EQ(q->AsInt(3), 0);
  EXPECT_EQ(q->AsInt(4), Rows);
  EXPECT_EQ(q->AsInt(5), Rows / 2 + 1);
  EXPECT_EQ(db_->Query("SELECT name FROM site WHERE id=1")->Str(), "it's");

  db_->Query("INSERT INTO town VALUES (1)");
  // No value is given for "extra": once switched off, it may not demand one any more, though it
  // was mandatory before. The name fills the new width exactly.
  db_->Query("INSERT INTO site (id, name, town) VALUES (0, '" + std::string(200, 'x') + "', 1)");
  EXPECT_EQ(Type([&] { db_->Query("UPDATE site SET name=NULL WHERE id=0"); }), "db");
  EXPECT_EQ(Type([&] { db_->Query("UPDATE site SET town=9 WHERE id=0"); }), "constraint");
  db_->Query("DELETE FROM town");
  EXPECT_EQ(db_->Query("SELECT COUNT(*) FROM site WHERE id=0")->Int(), 0) << "goes with its town";

  // A rule that the rows break changes nothing.
  site.indexes["port"] = true;
  // Each row has port 80, so a unique rule on it can't hold. The error must come as "exists", with
  // the 100,000 rows still in place.
  EXPECT_EQ(Type([&] { site.Fix(*db_); }), "exists");
  EXPECT_EQ(db_->Query("SELECT COUNT(*) FROM site")->Int(), Rows);
  site.indexes = {};
  EXPECT_FALSE(site.Fix(*db_));
  db_->Query("UPDATE site SET name='same'");
}

TEST_P(Drivers, LoseNoChangeOfManyThreads) {
  constexpr int Threads = 20, Each = 50;
  Table{"counter", {Key(), Column("value", FieldType::Int)}}.Fix(*db_);
  db_->Query("INSERT INTO counter VALUES (1, 0)");
  // Each thread writes only to its own place in a vector that doesn't grow, so no lock is needed.
  // The main thread reads it after the joins.
  std::vector<std::string> failures(Threads);
  std::vector<std::thread> threads;
  for (int t = 0; t < Threads; ++t) {
    threads.emplace_back([&, t] {
      try {
        const auto own = Connect();
        for (int i = 0; i < Each; ++i) {
          own->Begin();
          // This plain read may fix what the transaction sees before it has the lock. The value
          // read for update must be the newest all the same: if two threads both read 5, both
          // write 6 and one change is lost.
          own->Query("SELECT COUNT(*) FROM counter");
          const int value = own->Query(own->ForUpdate("SELECT value FROM counter WHERE id=1"))->Int();
          own->Query("UPDATE counter SET value=? WHERE id=1", std::to_string(value + 1));
          own->Commit();
        }
      } catch (const axo_err::Error& e) {
        failures[t] = e.xml().Str();
      }
    });
  }
  for (auto& thread : threads) thread.join();
  for (const auto& failure : failures) EXPECT_EQ(failure, "");
  EXPECT_EQ(db_->Query("SELECT value FROM counter")->Int(), Threads * Each);
}

TEST_P(Drivers, NoticeADeadConnection) {
  EXPECT_TRUE(db_->IsAlive());
  if (GetParam() == "sqlite") {
    // The copy is another file under the same name. The open connection still works on the old
    // one, so IsAlive has to compare the files and not just try a statement.
    testkit::Shell("cp test.db other && mv other test.db");  // as a restore does
  } else if (GetParam() == "mysql") {
    Connect()->Query("KILL " + db_->Query("SELECT CONNECTION_ID()")->Str());
  } else {
    Connect()->Query("SELECT pg_terminate_backend(" + db_->Query("SELECT pg_backend_pid()")->Str() + ")");
  }
  EXPECT_FALSE(db_->IsAlive());
}

TEST(MySqlHosts, HoldNoOptionsOfTheLibrary) {
  axo_db::ConnectionParams params;
  params.type = "mysql";
  // Behind the semicolons stand words that look like options. The whole text must be refused as a
  // host; if nothing is thrown, the report stays empty and the comparison fails.
  params.host = "x;socket=/nowhere;plugin-dir=/tmp";
  std::string report;
  try {
    axo_db::Connect(params);
  } catch (const axo_db::Fail& error) {
    report = error.xml().GetNode("//param[@name='dbms_report']").Str();
  }
  EXPECT_EQ(report, "That is no host's name or address");
}

TEST(StuckServers, KeepNobodyWaitingForEver) {
  std::vector<std::thread> threads;
  std::atomic<int> given_up = 0;
  for (const auto& [type, process] :
       {std::pair{"mysql", "SELECT @@pid_file"}, {"postgresql", "SELECT pg_backend_pid()"}}) {
    auto& server = testkit::DbServer::Get(type);
    axo_db::ConnectionParams params;
    params.type = type;
    params.user = server.User();
    params.socket = server.Socket();
    const auto connection = axo_db::Connect(params);
    const std::string pid = connection->Query(process)->Str();
    // MySQL names the file that holds its process number, PostgreSQL gives the number itself; the
    // leading slash tells them apart. The shell then waits until no thread is left in another
    // state than stopped.
    threads.emplace_back([&given_up, connection, pid = pid.starts_with('/') ? "$(cat " + pid + ")" : pid] {
      // It may answer for a moment longer.
      testkit::Must("kill -STOP " + pid + "; while grep -L '^State:.T' /proc/" + pid +
                    "/task/*/status | grep -q .; do sleep 0.1; done");
      // A stopped process keeps its sockets open, so no error arrives and only a time limit can
      // end the wait. Without one the thread would hang here and never wake the server again.
      given_up += !connection->IsAlive();
      testkit::Must("kill -CONT " + pid);
    });
  }
  for (auto& thread : threads) thread.join();
  // One for each type of server.
  EXPECT_EQ(given_up, 2);
}

}  // namespace
