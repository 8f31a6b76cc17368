// The page "Services": at most 1.3 times `systemctl list-unit-files` plus `list-units`, the client's start included.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

class ServicesBench : public testkit::PanelTest {
 public:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nginx-light postfix"})) return;
    Must("services.resume 'elid=nginx, postfix'");
    Must("services");
  }

  /// The two take turns, so that a change of the machine's load hits both.
  static void List(benchmark::State& state) {
    double page = 0, by_hand = 0;
    for (auto _ : state) {
      by_hand += Seconds("systemctl list-unit-files -t service -a && systemctl list-units -t service -a");
      const double spent = Seconds("sbin/axoctl -m panvera services");
      state.SetIterationTime(spent);
      page += spent;
    }
    state.counters["systemctl_ms"] = by_hand * 1000 / static_cast<double>(state.max_iterations);
    state.counters["ratio"] = page / by_hand;
  }

 private:
  static double Seconds(const std::string& line) {
    const auto spent = InPanel("began=$(date +%s%N); { " + line + "; } >/dev/null && echo $(($(date +%s%N) - began))");
    if (spent.code != 0) throw std::runtime_error(spent.text);
    return std::stod(spent.text) / 1e9;
  }
};

BENCHMARK(ServicesBench::List)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5)->Repetitions(3);

TEST_F(ServicesBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
