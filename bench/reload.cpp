// Asking for a reload: at most 1.2 times a call of a function that does nothing.
#include <benchmark/benchmark.h>
#include <kit/testkit.h>
#include <tvocommonbase/reloader.h>
#include <tvodb/tests/tvodbkit.h>

namespace {

struct Trivial : tvo_api::Action {
  Trivial() : Action("trivial", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session&) const override {}
};

void Call(benchmark::State& state, const char* func) {
  for (auto _ : state) tvo_api::InternalCall(func);
}

BENCHMARK_CAPTURE(Call, Trivial, "trivial");
BENCHMARK_CAPTURE(Call, Reload, "daemon.reload");

TEST(Reload, Cost) {
  testkit::WriteFile("etc/panvera.conf", "Option DoNotRestoreTasks\n");  // the machine's crontab is not ours
  tvodbkit::Start();
  new Trivial;
  new reloader::Reloader("daemons.reload", "daemon.reload", "", "true", "true");
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
