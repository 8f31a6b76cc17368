// Databases at 10,000 accounts on MariaDB, in a system that vanishes. A new one with its user: at most 1.5 times the
// same statements through the bare client. Their list: at most 5 times a bare read of the two tables, plus the writing
// of the reply, which is shown by a list of as many users.
#include <benchmark/benchmark.h>
#include <database/tests/dbkit.h>
#include <kit/panel.h>

#include "ask.h"

namespace {

using bench::Ask;

class DatabaseBench : public dbkit::On<dbkit::MariaDb> {
 public:
  static void NewByHand(benchmark::State& state) {
    for (auto _ : state) {
      const std::string name = NextName();
      state.SetIterationTime(Seconds("mariadb -e \"CREATE DATABASE " + name + "; CREATE USER " + name +
                                     "@localhost IDENTIFIED BY 'secret'; GRANT ALL ON " + name + ".* TO " + name +
                                     "@localhost\""));
    }
  }

  static void NewInThePanel(benchmark::State& state) {
    for (auto _ : state) {
      const std::string name = NextName();
      Ask("func=db.edit&sok=ok&out=xml&su=ann&server=MySQL&password=secret&name=" + name + "&username=" + name);
    }
  }

  static void ReadByHand(benchmark::State& state) {
    for (auto _ : state)
      state.SetIterationTime(Seconds("mariadb -e 'SELECT Db, User FROM mysql.db'") +
                             std::stod(InPanel("python3 " + testkit::WorkDir() + "/read.py").text));
  }

  static void ListOfUsers(benchmark::State& state) {
    for (auto _ : state) Ask("func=user&out=xml");
  }

  static void ListOfDatabases(benchmark::State& state) {
    for (auto _ : state) Ask("func=db&out=xml");
  }

 protected:
  // The server's databases themselves are left out: nothing that is measured reads their list.
  static void Fill() {
    testkit::WriteFile(testkit::WorkDir() + "/fill.py", R"py(
import sqlite3
db = sqlite3.connect("etc/panvera.db", timeout=30)
for i in range(100000, 110000):
    db.execute("INSERT INTO users(id,name,level,active,uid,gid) VALUES(?,?,16,'on',?,?)", (i, "user%d" % i, i, i))
    for table in "db_assign", "db_users_password":
        db.execute("INSERT INTO %s(id,name,users,db_server) SELECT ?,?,?,id FROM db_server" % table, (i, "db%d" % i, i))
db.commit()
)py");
    testkit::WriteFile(testkit::WorkDir() + "/read.py", R"py(
import sqlite3, time
began = time.time()
sqlite3.connect("etc/panvera.db").execute("SELECT * FROM db_assign").fetchall()
print(time.time() - began)
)py");
    ASSERT_EQ(InPanel("python3 " + testkit::WorkDir() + "/fill.py").text, "");
    AsRoot(
        "USE mysql; INSERT INTO global_priv SELECT 'localhost', CONCAT('db', seq), '{}' FROM seq_100000_to_109999;"
        " INSERT INTO db (Host, Db, User, Select_priv) SELECT 'localhost', CONCAT('db', seq), CONCAT('db', seq), 'Y'"
        " FROM seq_100000_to_109999; FLUSH PRIVILEGES");
    Restart();
  }

 private:
  static std::string NextName() {
    static int number = 0;
    return "more" + std::to_string(++number);
  }

  static double Seconds(const std::string& line) {
    return std::stod(InPanel("began=$(date +%s%N); " + line + " >/dev/null; echo $(($(date +%s%N) - began))").text) /
           1e9;
  }
};

BENCHMARK(DatabaseBench::NewByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);
BENCHMARK(DatabaseBench::NewInThePanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);
BENCHMARK(DatabaseBench::ReadByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5);
BENCHMARK(DatabaseBench::ListOfUsers)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK(DatabaseBench::ListOfDatabases)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);

TEST_F(DatabaseBench, Speed) {
  Fill();
  bench::Reach(system());
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
