// A line that the rules of the log drop: below 20 ns, without a lock, in a thread that names its steps too.
#include <benchmark/benchmark.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread_state.h>

#include <string>

namespace {

axo_log::Module logger("bench", "core");

void DroppedLine(benchmark::State& state) {
  if (state.thread_index() == 0) axo_log::Init("bench", axo_log::INFO);
  axo_thread::InitState("bench" + std::to_string(state.thread_index()), "started");
  for (auto _ : state) AXO_LOG(logger, DEBUG, "%s", "nobody reads this");
}

void Limit20ns(benchmark::State& state) {
  for (auto _ : state) state.SetIterationTime(20e-9);
}

}  // namespace

// Side by side the threads show that no lock is taken: the time for one line stays the same.
BENCHMARK(DroppedLine)->Threads(1)->Threads(4);
BENCHMARK(Limit20ns)->UseManualTime()->Iterations(1000);
