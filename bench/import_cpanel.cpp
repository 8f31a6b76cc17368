// A cPanel account with 300 MB in 15,000 files becomes a backup of this panel: at most 3 times as long as `tar xzf` and
// `tar czf` of it together. Both run in turns; see the ratio.
#include <benchmark/benchmark.h>
#include <kit/fakepanel.h>

#include <chrono>
#include <string>

namespace {

double Seconds(const std::string& line) {
  const auto began = std::chrono::steady_clock::now();
  const testkit::Output done = testkit::Shell(line);
  if (done.code != 0) throw std::runtime_error(done.text);
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

void Import(benchmark::State& state) {
  Seconds("mkdir -p bin sbin var tmp etc x; cp " + testkit::PanelDir() + "/bin/launcher bin; ln -s " +
          testkit::PanelDir() +
          "/lib lib; for name in tvotar backup2_from_cpanel; do ln -s ../bin/launcher sbin/$name; done;"
          "printf '#!/bin/sh\\n' >bin/core; chmod +x bin/core; sh " +
          testkit::SourceDir() +
          "/panel/backup_common/cpanel/tests/account.sh account.tgz '"
          // Pages of text, and a third pictures, which can't be packed any smaller.
          "cd homedir/public_html; head -c 100M /dev/urandom >pictures; head -c 75M pictures | od -An -tu2 | head -c "
          "200M >text;"
          "split -a 4 -b 20K pictures picture-; split -a 4 -b 20K text text-; rm pictures text'");
  for (auto _ : state) {
    const double plain = Seconds("tar xzf account.tgz -C x && tar czf x.tgz -C x . && rm -r x/* x.tgz");
    Seconds("cp account.tgz in.tgz");
    testkit::FakePanel panel("tmp/panvera.adm.sock", {"<doc/>"});
    const double time = Seconds("sbin/backup2_from_cpanel --archive in.tgz --user bob");
    state.SetIterationTime(time);
    state.counters["plain"] = plain;
    state.counters["ratio"] = time / plain;
  }
}

BENCHMARK(Import)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1)->Repetitions(3);

TEST(Import, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
