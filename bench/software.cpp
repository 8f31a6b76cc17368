// From the form of "Software" to the new core: at most 1.2 times `apt-get install` of the same packages, plus 3 s.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

class SoftwareBench : public testkit::PanelTest {
 public:
  static void SetUpTestSuite() { Host({.installed = "logrotate", .offered = "nginx"}); }

  static void ByHand(benchmark::State& state) {
    Measure(state, "DEBIAN_FRONTEND=noninteractive apt-get -y --no-install-recommends install nginx");
  }

  static void ByPanel(benchmark::State& state) {
    // The install goes on after the form has answered, so the line polls the task's file every
    // 0.02 s while its status is PRE or RUN. If the file is gone afterwards, `cat` fails and `!`
    // turns that into success; if it is still there, its text becomes the error.
    Measure(state,
            "sbin/axoctl -m panvera feature.edit sok=ok elid=web package_nginx=on &&"
            " task=var/run/feature/feature.web && while grep -qsE '^status=(PRE|RUN)' $task; do sleep 0.02; done &&"
            " ! cat $task 2>/dev/null");
  }

 private:
  static void Measure(benchmark::State& state, const std::string& line) {
    for (auto _ : state) {
      state.PauseTiming();
      // Untimed: without the purge, the second iteration would find nginx installed and measure
      // nothing.
      InPanel("sbin/feature -panvera-pkg-nginx; dpkg --purge nginx nginx-common; apt-get update");
      state.ResumeTiming();
      // A failed install must not count as a fast one.
      if (const auto done = InPanel(line); done.code) throw std::runtime_error(done.text);
    }
  }
};

BENCHMARK(SoftwareBench::ByHand)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(SoftwareBench::ByPanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

TEST_F(SoftwareBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
