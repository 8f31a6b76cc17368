// Mail with 10,000 boxes on Exim and Dovecot, in a system that vanishes. A page of 100 of them: at most 2 times that of
// as many users. One more box is shown beside the hashing of its password.
#include <benchmark/benchmark.h>
#include <email/tests/mailkit.h>
#include <kit/panel.h>

// Picks Exim for the mail kit, fills the panel with 10,000 users and as many boxes, then times
// single requests to it. Fill writes straight to the database and to the servers' files, which is
// far quicker than asking the panel for each box. The benchmarks are only registered at start-up;
// they run inside the test, once the data is in place and bench::Reach has been called.
const mailkit::Server mailkit::server = mailkit::Exim;

#include "ask.h"

namespace {

using bench::Ask;

class MailBench : public mailkit::MailTest {
 public:
  static void HashByHand(benchmark::State& state) {
    for (auto _ : state) {
      // The shell takes both times itself, so starting it and fetching its output don't count. It
      // prints nanoseconds: 250000000 becomes 0.25 s.
      const std::string spent =
          Sh("began=$(date +%s%N); doveadm pw -s SHA512-CRYPT -p secret >/dev/null; echo $(($(date +%s%N) - began))");
      state.SetIterationTime(std::stod(spent) / 1e9);
    }
  }

  static void OneMoreBox(benchmark::State& state) {
    // Static, so that a further call of the function goes on counting and never asks for a name
    // that is already taken.
    static int number = 0;
    for (auto _ : state)
      Ask("func=email.edit&sok=ok&out=xml&plid=many.example&passwd=secret&name=more" + std::to_string(++number));
  }

  static void PageOfBoxes(benchmark::State& state) {
    for (auto _ : state) Ask("func=email&out=html&p_cnt=100");
  }

  static void PageOfUsers(benchmark::State& state) {
    for (auto _ : state) Ask("func=user&out=html&p_cnt=100");
  }

  static void ReadAliases(benchmark::State& state) {
    for (auto _ : state) Ask("func=recache.email.alias&out=xml");
  }

 protected:
  // Each number from 100000 to 109999 gives a user, a box and a line in each of three files, so
  // both lists are equally long. The boxes are inserted once for each row of emaildomain, so
  // many.example has to be the only domain, or an id would come twice. The 106 letters only fill
  // the place of a hash.
  static void Fill() {
    AddDomain("many.example");
    testkit::WriteFile(testkit::WorkDir() + "/fill.py", R"py(
import sqlite3
db = sqlite3.connect("etc/panvera.db", timeout=30)
exim, aliases, dovecot = (open("/etc/" + name, "a") for name in ("exim4/passwd", "exim4/aliases", "dovecot/dovecot.passwd"))
for i in range(100000, 110000):
    db.execute("INSERT INTO users(id,name,level,active,uid,gid) VALUES(?,?,16,'on',?,?)", (i, "user%d" % i, i, i))
    db.execute("INSERT INTO email(id,name,domain) SELECT ?,?,id FROM emaildomain", (i, "box%d" % i))
    address, home = "box%d@many.example" % i, "/var/www/ann/data/email/many.example/box%d" % i
    print(address + ":1000:1000:0:" + home + ":no", file=exim)
    print(address + ":" + address + ":user", file=aliases)
    print(address + ":{SHA512-CRYPT}" + "x" * 106 + ":1000:1000::" + home + ":::maildir:~/.maildir", file=dovecot)
db.commit()
)py");
    Sh("python3 " + testkit::WorkDir() + "/fill.py");
    // The rows and lines were written past the panel, so the restart comes after them and before
    // the first request.
    Restart();
  }
};

BENCHMARK(MailBench::HashByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);
// Real time, because the work is done in other processes, whose CPU time the library wouldn't see
// here.
BENCHMARK(MailBench::OneMoreBox)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);
BENCHMARK(MailBench::PageOfUsers)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);
BENCHMARK(MailBench::PageOfBoxes)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);
BENCHMARK(MailBench::ReadAliases)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

TEST_F(MailBench, Speed) {
  Fill();
  bench::Reach(system());
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
