/*
 * Checks how connections are opened, shared between threads and told about transactions, and how
 * values and marks are put into SQL. No database is needed: a made-up driver and a made-up panel
 * write what they are asked into one list, and the tests compare that list with the calls they
 * expect, in order. The driver is registered once for the suite, while the list is emptied before
 * each test of the fixture. The last tests look at the text of statements alone.
 */
#include <libaxo/axoclient.h>
#include <libaxo/db/tconnection.h>

#include <thread>

#include "kit/testkit.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

StringVector did;  // what the driver was asked to do

// Never reaches an end. Columns 1 and 2 are both called "name", so that a test can tell which of
// them a lookup by name takes.
class Result : public axo_db::Query {
 public:
  explicit Result(axo_db::Connection* connection) : Query(connection) {}
  bool Eof() override { return false; }
  void Next() override {}
  void First() override {}
  int ColCount() override { return 3; }
  std::string AsString(int column) override { return "value" + std::to_string(column); }
  int AsInt(int column) override { return column; }
  std::int64_t AsLong(int column) override { return column; }
  double AsDouble(int column) override { return column; }
  bool IsNull(int) override { return false; }
  std::string ColName(int column) override { return column == 0 ? "id" : "name"; }
};

class Fake : public axo_db::Connection {
 public:
  std::string EscapeValue(const std::string& value) override { return "'" + value + "'"; }
  std::string ConcatValues(const std::string&, const std::string&, const std::string&) override { return ""; }
  bool FixTable(const axo_db::TableDesc&) override { return false; }
  std::string DuplicateColumns(const std::string&, const axo_db::TableDesc&) override { return ""; }
  bool IsAlive() override { return alive; }
  bool alive = true;

 protected:
  // The hooks note the count as it stands while they run, so the list shows whether it is changed
  // before or after the driver is called.
  void DoBegin() override { Note("begin"); }
  void DoCommit() override { Note("commit"); }
  void DoRollback() override { Note("rollback"); }
  axo_db::QueryPtr DoQuery(const std::string& sql) override {
    did.push_back(sql);
    return std::make_shared<Result>(this);
  }

 private:
  void Note(const std::string& step) { did.push_back(step + std::to_string(TransactionCount())); }
};

class Connections : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // A connection is noted just when a host is given. The pool's parameters set none, so its
    // connections leave no entry among the steps that a test expects.
    axo_db::RegisterDriver("fake", [](const axo_db::ConnectionParams& p) -> std::shared_ptr<axo_db::Connection> {
      if (!p.host.empty())
        did.push_back("connect " + p.host + " " + p.db + " " + p.user + " " + p.password + " " + p.socket);
      return std::make_shared<Fake>();
    });
  }
  void SetUp() override { did.clear(); }

  static axo_db::ConnectionParams Params(const std::string& type) {
    axo_db::ConnectionParams params;
    params.type = type;
    return params;
  }
  template <class Action>
  static void OnThread(Action action) {
    // Joined at once: when this returns, the thread has ended and given back its connection, and
    // nothing else writes to the list meanwhile.
    std::thread(action).join();
  }

  // Built anew for each test, so no connection passes from one test to the next.
  axo_db::TConnection pool_{Params("fake")};
};

TEST_F(Connections, RefuseUnknownDrivers) {
  // The last one would load a library from a place that an attacker may write to.
  for (const std::string type : {"", "nothing", "x/../../../../tmp/evil"}) {
    // Caught by hand, because the error has to name both what was missed and the type that was
    // asked for.
    try {
      axo_db::Connect(Params(type));
      FAIL() << type;
    } catch (const axo_err::Missed& e) {
      EXPECT_EQ(e.object(), "db_driver");
      EXPECT_EQ(e.value(), type);
    }
  }
  // If this replaced the first factory, the next Connect would have an empty function to call.
  axo_db::RegisterDriver("fake", nullptr);
  EXPECT_TRUE(axo_db::Connect(Params("fake"))) << "the first factory stays";
}

// A panel that answers every query like this.
struct Panel : axo_client::Local {
  explicit Panel(const std::string& text) : Local("panel", "test"), answer(text) {}
  axo_client::Result DoQuery(const std::string& query) override {
    // Keeps what stands before the first "&", which is enough to see which function was asked for.
    did.push_back(str::CGetWord(query, '&'));
    return axo_client::Result(axo_xml::XmlString(answer), false, false);
  }
  std::string answer;
};

// The answer's elements stand in another order than the noted words, so they must be read by name.
// It has no socket, hence the blank at the end of the noted line. An answer that holds an error
// makes Connect throw.
TEST_F(Connections, GoWhereThePanelSays) {
  Panel panel("<doc><db>d</db><host>h</host><password>p</password><type>fake</type><user>u</user></doc>");
  EXPECT_TRUE(axo_db::Connect(panel));
  EXPECT_THAT(did, ElementsAre("func=db.params", "connect h d u p "));
  Panel closed("<doc><error type='access'/></doc>");
  EXPECT_THROW(axo_db::Connect(closed), axo_err::Error);
}

// A begin is noted before it counts, a commit or rollback after it has been taken off. Two begins
// give 0 and 1, the commit leaves 1, the rollback 0. The last commit has nothing open and still
// reports 0, so the unsigned count doesn't wrap around.
TEST_F(Connections, TellTheDriverHowManyLevelsStayOpen) {
  Fake connection;
  connection.Begin();
  connection.Begin();
  connection.Commit();
  connection.Rollback();
  connection.Commit();
  EXPECT_THAT(did, ElementsAre("begin0", "begin1", "commit1", "rollback0", "commit0"));
}

// While the result lives, the first FreeConnection must not pass the connection on, so the inner
// thread gets another one. Once the result is gone, the second call gives it back. It is marked
// alive again before the last thread asks, as a free connection that is dead would not be handed
// out. The inner thread's connection came back earlier, so the one freed last is expected.
TEST_F(Connections, GoFromThreadToThread) {
  axo_db::Connection* first = nullptr;
  OnThread([&] {
    first = pool_.GetConnection();
    static_cast<Fake*>(first)->alive = false;  // not asked while the thread has it
    EXPECT_EQ(pool_.GetConnection(), first);
    {
      const auto result = first->Query("SELECT");
      pool_.FreeConnection();
      OnThread([&] { EXPECT_NE(pool_.GetConnection(), first) << "somebody still reads from it"; });
    }
    pool_.FreeConnection();
    static_cast<Fake*>(first)->alive = true;
  });
  OnThread([&] { EXPECT_EQ(pool_.GetConnection(), first); });
}

// The thread ends without a commit. The rollback must come from the end of the thread, and the
// next user must find a count of 0.
TEST_F(Connections, NeverPassOnHalfATransaction) {
  OnThread([&] { pool_.GetConnection()->Begin(); });
  EXPECT_THAT(did, ElementsAre("begin0", "rollback0"));
  EXPECT_EQ(pool_.GetConnection()->TransactionCount(), 0u);
}

// The mark inside the value x?y takes no argument, and a surplus argument is dropped. Query
// without arguments sends its text as it is, marks included, whereas a Stmt without arguments
// throws for the same text. What throws must do so before the driver is reached, hence the empty
// list.
TEST_F(Connections, PutQuotedArgumentsInPlaceOfMarks) {
  Fake connection;
  connection.Query("a=? AND b=?", "x?y", "z", "too many");
  connection.Query("a=?");
  EXPECT_THAT(did, ElementsAre("a='x?y' AND b='z'", "a=?"));
  did.clear();
  const axo_db::Stmt statement(&pool_, "a=?");
  EXPECT_THROW(connection.Query("a=? AND b=?", "x"), axo_db::Fail);
  EXPECT_THROW(statement.Execute(), axo_db::Fail);
  EXPECT_THAT(did, IsEmpty());
  EXPECT_THROW(axo_db::Stmt().Execute(), axo_err::AssertError);
  const auto result = statement.Execute("x");
  EXPECT_EQ(result->AsString("name"), "value2") << "the last column of that name";
  EXPECT_THROW(result->AsString("Name"), axo_err::Missed);
}

// Numbers stand bare, true becomes 'on', and a list becomes quoted values with commas between
// them. An empty list turns into NULL, since IN () is no valid SQL in many databases and IN (NULL)
// matches no row.
TEST_F(Connections, WriteEachKindOfValueItsWay) {
  Fake db;
  EXPECT_EQ(db.Sql("a=? AND b<? AND c=? LIMIT ?", "x", 5, true, 10L), "a='x' AND b<5 AND c='on' LIMIT 10");
  EXPECT_EQ(db.Sql("a IN (?) AND b IN (?)", StringSet{"x?", "y"}, StringVector()), "a IN ('x?', 'y') AND b IN (NULL)");
  // What was put together may hold values already, and quotes in them.
  const std::string part = db.Sql("a=?", "it''s a ?") + " AND \"b'?\"=? AND c LIKE '?\\'";
  // Marks in single or double quotes are left alone, and a doubled quote doesn't end the text. The
  // backslash doesn't hide the quote behind it: '?\' is complete, so the mark after d= is the
  // second free one and takes y.
  EXPECT_EQ(db.Sql(part + " AND d=?", "x", "y"), "a='it''s a ?' AND \"b'?\"='x' AND c LIKE '?\\' AND d='y'");
  EXPECT_THROW(db.Sql("a=? AND b=?", "x"), axo_db::Fail);
  // The quoted mark takes no argument. Sql throws here with y left over, unlike Query above with
  // its surplus.
  EXPECT_THROW(db.Sql("a=? AND b='?'", "x", "y"), axo_db::Fail);
}

// Values are matched to columns by position. In the third case passwd and confirm are the first
// and third columns. The commas inside 'it''s, b' and F('c,d', 1) separate no values, so 'e' is
// still counted as the third. With several rows the count starts again in each of them.
TEST(HideParams, LeavesNoSecretInALog) {
  const struct {
    const char *sql, *hidden;
  } cases[] = {
      {" SELECT passwd FROM users WHERE name='a' ", "SELECT passwd FROM users WHERE name='a'"},
      {"INSERT INTO t (name, passwd) VALUES ('a', 'b')", "INSERT INTO t (name, passwd) VALUES ('a', '*')"},
      {"insert into t (passwd,x,confirm) values('it''s, b',F('c,d', 1),'e')",
       "insert into t (passwd,x,confirm) values('*',F('c,d', 1),'*')"},
      {"INSERT INTO t (a, passwd) VALUES (1, 'b'), (2, 'c')", "INSERT INTO t (a, passwd) VALUES (1, '*'), (2, '*')"},
      {"INSERT INTO t SELECT 'x'", "INSERT INTO t SELECT 'x'"},
      {"UPDATE t SET passwd='a where b', name='c' WHERE passwd='d'",
       "UPDATE t SET passwd='*', name='c' WHERE passwd='d'"},
      {"UPDATE t\nSET name = 'c',\n`passwd` = 'a, b'", "UPDATE t\nSET name = 'c',\n`passwd` ='*'"},
      // One database ends the text behind the backslash, another doesn't.
      {"INSERT INTO t (name, passwd) VALUES ('C:\\', 'b')", "INSERT INTO t (name, passwd) VALUES ('C:\\', '*')"},
      {"INSERT INTO t (name, passwd) VALUES ('it\\'s', 'b')", "INSERT INTO t (name, passwd) VALUES ('it\\'s', '*')"},
      {"CREATE USER 'u'@'h' IDENTIFIED BY 'secret'", "CREATE USER 'u'@'h' IDENTIFIED BY '*'"},
      {"ALTER USER \"u\" WITH PASSWORD 'secret'", "ALTER USER \"u\" WITH PASSWORD '*'"},
      {"SELECT PASSWORD('secret')", "SELECT PASSWORD('*')"},
  };
  for (const auto& c : cases) EXPECT_EQ(axo_db::HideParams(c.sql), c.hidden);
}

}  // namespace
