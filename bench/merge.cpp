// A save of a site with TLS, from its file's text to the merged text: below 2 ms.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <template/tests/merge.h>
#include <template/tests/site/values.h>

static void MergeSite(benchmark::State& state, const char* type, const std::string& name) {
  const std::string text = axo_file::Read(HOUSE_SOURCE_DIR "/src/template/tests/site/" + name + ".template");
  std::mt19937 random(1);
  StringMap before = SomeSite(random), after = SomeSite(random);
  before["SSL"] = after["SSL"] = "on";
  const std::string live = Merge(type, "", text, {}, before);
  for (auto _ : state) benchmark::DoNotOptimize(Merge(type, live, text, before, after));
}

BENCHMARK_CAPTURE(MergeSite, nginx, "Nginx", "nginx-vhosts")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MergeSite, apache, "Apache", "apache2-vhosts")->Unit(benchmark::kMillisecond);
