/*
 * Tries what is special to the SQLite driver: shared compiled statements, its own LIKE and LOWER,
 * held reads, file modes, and commits that meet a full disk or a killed process. The tests work on
 * files in the current directory, one name for each test, and open a file a second time to see
 * what others would see. The disk test changes a limit of the whole process and has to put it
 * back; the last test forks children that write until they are killed.
 */
#include <libaxo/db/connection.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "kit/testkit.h"

namespace {

std::shared_ptr<axo_db::Connection> Open(const std::string& file) {
  axo_db::ConnectionParams params;
  params.type = "sqlite";
  params.db = file;
  return axo_db::Connect(params);
}

// Statements that differ only in values share one compiled form. That must not show.
TEST(Sqlite, RunsAStatementAsItIsWritten) {
  const auto db = Open("written.db");
  db->Query("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, raw BLOB)");
  // The blob makes TakeLiterals give up, so the quoted column name 'id' reaches SQLite as it
  // stands and isn't taken for a value.
  db->Query("INSERT INTO t ('id', \"name\", raw) VALUES ('1', 'it''s', x'4142')");
  db->Query("INSERT INTO t VALUES ('2', '50%', '')");
  const struct {
    const char *sql, *column, *value;
  } cases[] = {
      {"SELECT name FROM t WHERE id='1'", "name", "it's"},
      {"SELECT name FROM t WHERE id='2'", "name", "50%"},
      {"select 'a''b' AS \"it's\", (SELECT name FROM t WHERE id='2') from t WHERE raw=x'4142'", "it's", "a'b"},
      {"SELECT 'x'", "'x'", "x"},
      {"SELECT COUNT(*) AS n FROM t WHERE name LIKE '50\\%' ESCAPE '\\'", "n", "1"},
      {"SELECT n FROM (SELECT 'inner' AS 'n')", "n", "inner"},
      {"SELECT name FROM t -- it's a remark\n WHERE id='1'", "name", "it's"},
      {"SELECT name FROM t WHERE 'from'='from' AND name /* ' */ = 'it''s';", "name", "it's"},
      {"SELECT GROUP_CONCAT(name, '|') AS all_names FROM t", "all_names", "it's|50%"},
      {"SELECT name FROM t ORDER BY id='2' DESC LIMIT '1'", "name", "50%"},
  };
  // The second round finds the forms which the first one compiled. Where the common form can't be
  // compiled, as with AS 'n' inside the brackets after FROM, the statement runs as written in both
  // rounds.
  for (int round = 0; round < 2; ++round) {
    for (const auto& c : cases) {
      const auto q = db->Query(c.sql);
      EXPECT_EQ(q->ColName(0), c.column) << c.sql;
      EXPECT_EQ(q->Str(), c.value) << c.sql;
    }
  }
  EXPECT_THROW(db->Query("SELECT name FROM t WHERE name='open"), axo_db::Fail);
  EXPECT_THROW(db->Query(" -- nothing"), axo_db::Fail);
  EXPECT_THROW(db->Query("SELECT name FROM t WHERE id=? AND name='it''s'"), axo_db::Fail) << "no value for the mark";

  EXPECT_EQ(db->Query("SELECT * FROM t WHERE id='1'")->ColCount(), 3);
  // Another connection changes the table while this one keeps the compiled "SELECT * FROM t WHERE
  // id=?" with three column names. SQLite compiles it anew at the next step, and Run must then
  // read the names again, or "late" would be unknown.
  Open("written.db")->Query("ALTER TABLE t ADD COLUMN late TEXT DEFAULT 'new'");
  EXPECT_EQ(db->Query("SELECT * FROM t WHERE id='2'")->AsString("late"), "new");
}

TEST(Sqlite, FindsTextInCapitalLettersOfAllLanguages) {
  std::filesystem::create_directories("skins");
  std::filesystem::create_directory_symlink(testkit::PanelDir() + "/skins/common", "skins/common");
  const auto db = Open("letters.db");
  // A "_" has to match the whole letter ä, not one of its two bytes. With ESCAPE the answer is 0,
  // because the driver replaces only the LIKE of two arguments and SQLite's own doesn't know that
  // Ä and ä belong together.
  const struct {
    const char *condition, *result;
  } cases[] = {
      {"'Autohaus MÜLLER' LIKE '%müller'", "1"},
      {"'müller.example' LIKE 'MÜLLER%'", "1"},
      {"'muller' LIKE 'müller'", "0"},
      {"'müller 😀' LIKE '%müller%'", "1"},
      {"'web' LIKE 'W_B'", "1"},
      {"'ä' LIKE '_'", "1"},
      {"'Ä%' LIKE 'ä!%' ESCAPE '!'", "0"},
      {"(NULL LIKE 'ä') IS NULL", "1"},
      {"LOWER('MÜLLER GmbH')", "müller gmbh"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(db->Query(std::string("SELECT ") + c.condition)->Str(), c.result) << c.condition;
}

TEST(Sqlite, HeldReadsAreOfOneMomentAndHoldUpNobody) {
  const auto db = Open("held.db"), other = Open("held.db");
  const auto count = [&] { return db->Query("SELECT COUNT(*) FROM t")->Int(); };
  db->Query("CREATE TABLE t (a)");
  auto hold = db->HoldReads();
  EXPECT_EQ(count(), 0);
  // The held reader keeps its view of the file: the other connection can commit at once, but the
  // row shows only after the hold is gone.
  other->Query("INSERT INTO t VALUES ('1')");
  EXPECT_EQ(count(), 0);
  hold.reset();
  EXPECT_EQ(count(), 1);

  // A change of its own, or a new transaction, needs what is there now.
  hold = db->HoldReads();
  other->Query("INSERT INTO t VALUES ('2')");
  // Run ends the hold before it writes, so the count has the other connection's row 2 as well as
  // rows 1 and 3.
  db->Query("INSERT INTO t VALUES ('3')");
  EXPECT_EQ(count(), 3);
  hold = db->HoldReads();
  other->Query("INSERT INTO t VALUES ('4')");
  db->Begin();
  EXPECT_EQ(count(), 4);
  db->Query("INSERT INTO t VALUES ('5')");
  db->Commit();
  EXPECT_EQ(other->Query("SELECT COUNT(*) FROM t")->Int(), 5);
}

TEST(Sqlite, KeepsSecretsFromOtherUsers) {
  // The connection must stay open until the end: SQLite removes the log when the last one closes.
  // The log gets its mode from the database file, so that one must have the right mode before the
  // first change.
  const auto db = Open("secret.db");
  db->Query("CREATE TABLE t (a)");
  for (const auto* file : {"secret.db", "secret.db-wal"}) {
    struct stat info;
    ASSERT_EQ(stat(file, &info), 0) << file;
    EXPECT_EQ(info.st_mode & 0777, 0600u) << file;
  }
}

TEST(Sqlite, TellsOfACommitThatTheDiskRefuses) {
  const auto db = Open("full.db");
  const auto sum = [](axo_db::Connection& c) { return c.Query("SELECT SUM(LENGTH(text)) FROM t")->Int(); };
  db->Query("CREATE TABLE t (text TEXT)");
  db->Query("INSERT INTO t VALUES ('old')");
  db->Begin();
  db->Query("UPDATE t SET text=?", std::string(500'000, 'x'));

  // By default this signal ends the process. Ignored, it lets the write fail with an error, which
  // the commit has to report.
  signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit goes down. The hard one stays, so that the old value can be set again.
  const rlimit full{100'000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_THROW(db->Commit(), axo_db::Fail);
  setrlimit(RLIMIT_FSIZE, &before);

  // The length of 'old' is 3: nothing of the refused update may remain, neither in the file nor in
  // the connection that tried it.
  EXPECT_EQ(sum(*Open("full.db")), 3);
  EXPECT_EQ(sum(*db), 3);
  db->Begin();
  db->Query("UPDATE t SET text='after'");
  db->Commit();
  EXPECT_EQ(sum(*Open("full.db")), 5);
}

// Each transaction writes two rows, then reports itself. Whenever the process dies, the reported ones are whole.
TEST(Sqlite, LosesNothingWhenTheProcessIsKilled) {
  Open("killed.db")->Query("CREATE TABLE t (id INTEGER, part TEXT)");
  std::mt19937 random(1);
  int reported = 0;
  for (int round = 0; round < 100; ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      // The child opens its own connection after the fork, since SQLite's connections must not be
      // carried into another process.
      const auto db = Open("killed.db");
      for (int id = reported + 1;; ++id) {
        db->Begin();
        db->Query("DELETE FROM t WHERE id=?", std::to_string(id));  // made, but not reported, by the one before
        db->Query("INSERT INTO t VALUES (?, 'first')", std::to_string(id));
        db->Query("INSERT INTO t VALUES (?, 'second')", std::to_string(id));
        db->Commit();
        if (write(ends[1], &id, sizeof id) != sizeof id) _exit(1);
      }
    }
    // While the parent held a writing end, the last read below would wait for ever instead of
    // finding the end of the pipe.
    close(ends[1]);
    int id = 0;
    // Waiting for the first report makes sure that each round commits something before the kill.
    ASSERT_EQ(read(ends[0], &id, sizeof id), ssize_t{sizeof id});
    usleep(random() % 10'000);
    kill(child, SIGKILL);
    do reported = id;
    while (read(ends[0], &id, sizeof id) == sizeof id);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    const auto q =
        Open("killed.db")
            ->Query("SELECT COUNT(DISTINCT id), COUNT(*), SUM(id<='" + std::to_string(reported) + "') FROM t");
    ASSERT_EQ(q->AsInt(1), 2 * q->AsInt(0)) << "half a transaction";
    // If 7 was the last report, 14 rows must have an id up to 7. An eighth transaction may be
    // there too, committed but not yet reported; it doesn't count here, and the next child starts
    // by deleting it.
    ASSERT_EQ(q->AsInt(2), 2 * reported) << "a lost transaction";
  }
}

}  // namespace
