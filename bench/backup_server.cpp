// The server of a storage with 10,000 backups is ready: at most 3 times `cat` of their side files.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>

#include <cstdlib>
#include <string>

namespace {

void Sh(const std::string& line) {
  if (std::system(line.c_str()) != 0) std::abort();
}

/// An installation with 30 backups of each customer.
const std::string& Place() {
  // Both statics are set up on the first call, so the two benchmarks share one tree. Each calls
  // Place() ahead of its loop, which keeps the building of that tree out of the measured time.
  static const axo_file::TmpDir place("/var/tmp/panel-bench");
  static const std::string path = [] {
    Sh("cd " + place.path + " && mkdir bin sbin tmp store && cp " HOUSE_PANEL_DIR "/bin/launcher bin && ln -s " +
       HOUSE_PANEL_DIR "/lib lib && ln -s ../bin/launcher sbin/backup2_copy");
    // 334 users with 30 days each make 10,020 side files.
    for (int user = 0; user < 334; ++user)
      for (int day = 1; day <= 30; ++day) {
        // Adding 100 and dropping the first digit pads the day to two places: 7 becomes 107, then
        // "07".
        const std::string name = "u" + std::to_string(user), date = "2026-01-" + std::to_string(100 + day).substr(1);
        const std::string folder = name + "/" + date, id = date + "." + name;
        axo_file::MkDir(place.path + "/var/backup/panvera/" + folder);
        axo_file::Write(place.path + "/var/backup/panvera/" + folder + "/" + id + ".info",
                        "created=" + date + " 01:00:00\nduration=12\nfinished=" + date +
                            " 01:00:12\nlast-slice=" + folder + "/F" + id + ".tgz\nsize=123456\ntype=full");
      }
    return place.path;
  }();
  return path;
}

void Start(benchmark::State& state) {
  const std::string folder = "cd " + Place();
  for (auto _ : state) {
    Sh(folder + " && BACKUP_TOKEN='type=local;path=store' sbin/backup2_copy --server --date 2026-02-01 </dev/null");
    // The wait until the pid file is gone isn't counted. Without it the next run could meet a
    // server that is still at work.
    state.PauseTiming();
    Sh(folder + " && while test -e var/backup2_copy.pid; do sleep 0.1; done");
    // The library expects a running timer when the loop comes to its end.
    state.ResumeTiming();
  }
}

void Cat(benchmark::State& state) {
  const std::string line = "cd " + Place() + " && find var/backup -name '*.info' -print0 | xargs -0 cat >/dev/null";
  for (auto _ : state) Sh(line);
}

// In turns, so that whatever else the machine does meets both.
BENCHMARK(Start)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);
BENCHMARK(Cat)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);

}  // namespace
