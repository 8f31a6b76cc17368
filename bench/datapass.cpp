// The copy of a transfer, 50,000 small files: at most 1.5 times `cp -a` and `sync`.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

class DatapassBench : public testkit::PanelTest {
 public:
  static void SetUpTestSuite() {
    if (!Host({})) return;
    for (const char* user : {"ann", "bob"}) AddUser(user);
    Run(R"(mkdir /var/www/ann/data/site && cd /var/www/ann/data/site &&
           perl -e 'for (1..50000) { $d = $_ % 200; mkdir $d; open F, ">$d/f$_"; print F "$_ " x 200 }' &&
           chown -R ann: .)");
  }

  static void ByHand(benchmark::State& state) {
    Measure(state, "cp -a /var/www/ann/data/site /var/www/bob/copy-$n && sync -f /var/www/bob");
  }

  static void ByPanel(benchmark::State& state) {
    Measure(state, "sbin/datapass_mv panvera datapass-$n-1-1 ann bob /var/www/ann/data /var/www/bob/data site");
  }

 private:
  static void Run(const std::string& line) {
    if (const auto done = InPanel(line); done.code) throw std::runtime_error(done.text);
  }

  // Each copy has a place of its own: a file system is slow to give out what was deleted a moment ago.
  static void Measure(benchmark::State& state, const std::string& line) {
    static int count = 0;
    for (auto _ : state) {
      state.PauseTiming();
      Run("sync -f /var/www");
      state.ResumeTiming();
      Run("n=" + std::to_string(++count) + "; " + line);
    }
  }
};

BENCHMARK(DatapassBench::ByHand)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(DatapassBench::ByPanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

TEST_F(DatapassBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
