// A home of 1 GB and 50,000 files. Its backup: at most 1.2 times `tar | pigz` with as many threads. The next night,
// when nothing has changed: at most 2 times `find`, which looks at each file too. Both run in turns; see the ratio. On
// a busy machine the second one is worse: several processes share the work.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <sys/stat.h>

#include <chrono>
#include <cstdlib>
#include <random>
#include <string>

namespace {

/// Pages of text, and a third pictures, which can't be packed any smaller.
std::string Content(bool picture) {
  std::mt19937 random(1);
  std::string content;
  while (content.size() < 8 << 20) {
    if (picture) {
      content += static_cast<char>(random());
    } else {
      content += std::to_string(random() % 5000 * 7919) + " ";
    }
  }
  return content;
}

const std::string& Place() {
  static const axo_file::TmpDir place("/dev/shm/panel-bench");
  static const std::string path = [] {
    chmod(place.path.c_str(), 0755);
    const std::string text = Content(false), pictures = Content(true);
    std::mt19937 random(2);
    for (int folder = 0; folder < 1000; ++folder) {
      const std::string site = place.path + "/ann/data/www/" + std::to_string(folder) + "/";
      axo_file::MkDir(site);
      for (int file = 0; file < 50; ++file) {
        const std::string& source = file % 3 ? text : pictures;
        axo_file::Write(site + std::to_string(file), source.substr(random() % (source.size() - 21000), 21000));
      }
    }
    return place.path;
  }();
  return path;
}

double Seconds(const std::string& line) {
  const std::string script = "cd " + Place() + "; archiver='" HOUSE_PANEL_DIR "/sbin/tvotar --root '$PWD/ann; " + line;
  const auto began = std::chrono::steady_clock::now();
  if (std::system(script.c_str()) != 0) std::abort();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

void Compare(benchmark::State& state, const std::string& plain, const std::string& ours) {
  Place();
  for (auto _ : state) {
    const double limit = Seconds(plain), time = Seconds(ours);
    state.SetIterationTime(time);
    state.counters["plain"] = limit;
    state.counters["ratio"] = time / limit;
  }
}

void FirstNight(benchmark::State& state) {
  Compare(state, "tar -c -C ann data | pigz -p $((($(nproc) + 1) / 2)) >plain.tgz; rm plain.tgz",
          "$archiver --create $PWD/F2026-01-04.ann.tgz --save-listing $PWD/2026-01-04.ann.tgz --slice 100M "
          "--execute 'rm %p/%f' data");
}

void NextNight(benchmark::State& state) {
  Compare(state, "find ann/data -printf '%P %y %m %s %T@ %l\\n' >/dev/null",
          "$archiver --create $PWD/I2026-01-05.ann.tgz --save-listing $PWD/2026-01-05.ann.tgz --slice 100M "
          "--base $PWD/2026-01-04.ann.tgz --execute 'rm %p/%f' data");
}

}  // namespace

BENCHMARK(FirstNight)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1)->Repetitions(3);
BENCHMARK(NextNight)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1)->Repetitions(9);
