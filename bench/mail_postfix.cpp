// The 10,001st box on Postfix and Dovecot, in a system that vanishes: at most 3 times doveadm pw, postmap and postalias
// by hand.
#include <benchmark/benchmark.h>
#include <email/tests/mailkit.h>
#include <kit/panel.h>

// Picks Postfix for the mail kit and sets a new box made by the panel against the same hashing and
// map building done by hand. Both work on files that Fill has brought to 10,000 boxes, since
// postmap and postalias read the whole text each time. Fill and bench::Reach therefore come before
// the benchmarks run.
const mailkit::Server mailkit::server = mailkit::Postfix;

#include "ask.h"

namespace {

using bench::Ask;

class PostfixBench : public mailkit::MailTest {
 public:
  static void ByHand(benchmark::State& state) {
    for (auto _ : state) {
      const std::string spent =
          Sh("began=$(date +%s%N); doveadm pw -s SHA512-CRYPT -p secret >/dev/null; postmap /etc/mail/virtusertable; "
             "postalias /etc/mail/aliases; echo $(($(date +%s%N) - began))");
      state.SetIterationTime(std::stod(spent) / 1e9);
    }
  }

  static void OneMoreBox(benchmark::State& state) {
    // Static, as each of the 3 repetitions calls the function again: 5 iterations each give more1
    // to more15, with no name used twice.
    static int number = 0;
    const std::string query =
        "func=email.edit&sok=ok&out=xml&plid=many.example&passwd=secret&forward=a@far.example&name=more";
    for (auto _ : state) Ask(query + std::to_string(++number));
  }

 protected:
  /// Every tenth box forwards.
  static void Fill() {
    AddDomain("many.example");
    Sh(R"sh(seq 100000 109999 | awk '{
        box = "box" $1 "@many.example"; entry = $1 % 10 ? "" : "box" $1 "+many.example"
        print box "\t" box " " entry >>"/etc/mail/virtusertable"
        if (entry) print entry ":\ta@far.example" >>"/etc/mail/aliases"
        printf "%s:{SHA512-CRYPT}%0106d:1000:1000::/var/www/ann/data/email/many.example/box%d:::maildir:~/.maildir\n",
          box, 0, $1 >>"/etc/dovecot/dovecot.passwd" }'
      sqlite3 -cmd '.timeout 9000' etc/panvera.db "INSERT INTO email(id, name, domain)
        SELECT value, 'box' || value, id FROM emaildomain, generate_series(100000, 109999)")sh");
    Restart();
  }
};

BENCHMARK(PostfixBench::ByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5)->Repetitions(3);
BENCHMARK(PostfixBench::OneMoreBox)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5)->Repetitions(3);

TEST_F(PostfixBench, Speed) {
  Fill();
  bench::Reach(system());
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
