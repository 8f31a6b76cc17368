// Accounts on a real server, in a system that vanishes. Creating a user: at most 1.3 times groupadd, useradd and
// chpasswd run by hand. A page of the list of 5,000 users: at most 30 ms.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

#include "ask.h"

namespace {

using bench::Ask;

// Hashed beforehand, so that `chpasswd -e` can take it as it is. In the shell it needs single
// quotes because of its dollar signs.
const std::string Hash = "$1$GX8lUgwd$Dhp9s0KddL.H5M2cv9ogT/";
// Shared by both ways of creating users, so that no name comes twice: after h50001 to h50030 the
// panel goes on with p50031. By hand it is the uid and gid as well.
int number = 50000;

class UserBench : public testkit::PanelTest {
 public:
  static void ByHand(benchmark::State& state) {
    for (auto _ : state) {
      const std::string id = std::to_string(++number), name = "h" + id;
      // The shell itself reads the clock, so the way into the system isn't counted. It prints
      // nanoseconds: 25000000 becomes 0.025 s. Output that doesn't begin with a number makes
      // std::stod throw.
      const auto spent = InPanel("began=$(date +%s%N); groupadd -g" + id + " " + name + "; useradd -M -u" + id + " -g" +
                                 id + " -d /var/www/" + name + " -s /bin/date " + name + "; echo '" + name + ":" +
                                 Hash + "' | chpasswd -e; echo $(($(date +%s%N) - began))");
      state.SetIterationTime(std::stod(spent.text) / 1e9);
    }
  }

  static void ByPanel(benchmark::State& state) {
    for (auto _ : state) Ask("func=user.edit&sok=ok&out=xml&name=p" + std::to_string(++number) + "&safepasswd=" + Hash);
  }

  static void List(benchmark::State& state) {
    Fill();
    for (auto _ : state) Ask("func=user&out=html&p_cnt=50");
  }

 private:
  static void Fill() {
    // Runs once, however often List is called: with no fixed number of iterations that happens
    // repeatedly, and the same ids can't be inserted twice. The ids 100000 to 104999 stay clear of
    // `number`. A failure is kept and thrown on each call.
    static const int code = [] {
      testkit::WriteFile(testkit::WorkDir() + "/fill.py", R"py(
import sqlite3
db = sqlite3.connect("etc/panvera.db", timeout=30)
for i in range(100000, 105000):
    db.execute("INSERT INTO users(id,name,level,active,uid,gid,backup) VALUES(?,?,16,'on',?,?,'on')", (i, "user%d" % i, i, i))
    for limit in "shell", "quota", "db", "webdomains":
        db.execute("INSERT INTO userprops(users,name,value) VALUES(?,?,10)", (i, "limit_" + limit))
db.commit()
)py");
      return InPanel("python3 " + testkit::WorkDir() + "/fill.py").code;
    }();
    if (code) throw std::runtime_error("no users");
  }
};

BENCHMARK(UserBench::ByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(30);
BENCHMARK(UserBench::ByPanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(30);
BENCHMARK(UserBench::List)->Unit(benchmark::kMillisecond)->UseRealTime();

TEST_F(UserBench, Speed) {
  bench::Reach(system());
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
