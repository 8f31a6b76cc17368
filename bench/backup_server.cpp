// The server of a storage with 10,000 backups is ready: at most 3 times `cat` of their side files.
#include <benchmark/benchmark.h>
#include <kit/testkit.h>

#include <cstdlib>

namespace {

void Sh(const std::string& line) {
  if (testkit::Shell("cd " + testkit::WorkDir() + " && " + line).code != 0) std::abort();
}

/// An installation with that many side files, 30 of each customer.
void Prepare() {
  [[maybe_unused]] static const bool done = [] {
    Sh("mkdir -p bin sbin tmp store && cp " + testkit::PanelDir() + "/bin/launcher bin && ln -s " +
       testkit::PanelDir() + "/lib lib && ln -s ../bin/launcher sbin/backup2_copy");
    for (int user = 0; user < 334; ++user)
      for (int day = 1; day <= 30; ++day) {
        const std::string name = "u" + std::to_string(user), date = "2026-01-" + std::to_string(100 + day).substr(1);
        const std::string path = name + "/" + date + "/", id = date + "." + name;
        testkit::WriteFile("var/backup/panvera/" + path + id + ".info",
                           "created=" + date + " 01:00:00\nduration=12\nfinished=" + date +
                               " 01:00:12\nlast-slice=" + path + "F" + id + ".tgz\nsize=123456\ntype=full");
      }
    return true;
  }();
}

void Start(benchmark::State& state) {
  Prepare();
  for (auto _ : state) {
    Sh("BACKUP_TOKEN='type=local;path=store' sbin/backup2_copy --server --date 2026-02-01 </dev/null");
    state.PauseTiming();
    Sh("while test -e var/backup2_copy.pid; do sleep 0.1; done");
    state.ResumeTiming();
  }
}

void Cat(benchmark::State& state) {
  Prepare();
  for (auto _ : state) Sh("find var/backup -name '*.info' -print0 | xargs -0 cat >/dev/null");
}

// In turns, so that whatever else the machine does meets both.
BENCHMARK(Start)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);
BENCHMARK(Cat)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);

}  // namespace
