// Saving a /16 as a range of the address pool, with its 512 reservations: below 0.2 s, the client's start included.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

class AddressBench : public testkit::PanelTest {
 public:
  static void SaveRange(benchmark::State& state) {
    for (auto _ : state) {
      const double before = CoreMs();
      const auto spent = InPanel(
          "began=$(date +%s%N); sbin/axoctl -m panvera ipdb.edit sok=ok range=10.5.0.0/16 >/dev/null || exit;"
          "echo $(($(date +%s%N) - began))");
      if (spent.code != 0) throw std::runtime_error(spent.text);
      state.SetIterationTime(std::stod(spent.text) / 1e9);
      state.counters["core_cpu_ms"] += (CoreMs() - before) / static_cast<double>(state.max_iterations);
      Must("ipdb.delete elid=10.5.0.0/16");
    }
  }

 private:
  /// The processor time that the core has used, which says more on a busy machine.
  static double CoreMs() {
    return std::stod(InPanel("awk '{ print ($14 + $15) * 10 }' /proc/$(cat var/panvera.pid)/stat").text);
  }
};

BENCHMARK(AddressBench::SaveRange)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5)->Repetitions(3);

TEST_F(AddressBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
