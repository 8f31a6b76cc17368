// A parameter of the panel costs at most 100 ns, and one look at its file in each request. One of 10,000 lines of a
// table is found within 1 ms and changed within 50 ms.
#include <benchmark/benchmark.h>
#include <conf/config.h>
#include <libaxo/axojob.h>
#include <sys/stat.h>
#include <tvoapi/glance.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

#include <filesystem>

namespace {

// In a folder of its own, as an installation.
void EnterFolder() {
  static const bool entered = [] {
    static const axo_file::TmpDir folder("/tmp/bench.");
    std::filesystem::current_path(folder.path);
    axo_file::MkDir("etc");
    axo_file::MkDir("var");
    axo_file::MkDir("etc/xml");
    axo_file::Write("etc/panvera.conf", "MaxMem 100\n");
    tvo_api::SetAxoName("panvera");
    return true;
  }();
  (void)entered;
}

struct Alias : UnixDataSet {
  dd::Field name{this, "name"}, target{this, "target"};
};
struct Aliases : AxoCachedConfig<Aliases> {
  Aliases() : AxoCachedConfig(UnixConfParams()) { Add<Alias>(); }
};

ConfRef Table() {
  EnterFolder();
  std::string text;
  for (int i = 0; i < 10'000; ++i) text += "box" + std::to_string(i) + "@example.com:/var/mail/box\n";
  axo_file::Write("aliases", text);
  return Aliases::Config("aliases", false);
}

void LookAtFile(benchmark::State& state) {
  EnterFolder();
  struct stat status;
  for (auto _ : state) benchmark::DoNotOptimize(stat("etc/panvera.conf", &status));
}

void ReadParameter(benchmark::State& state) {
  EnterFolder();
  const tvo_api::Glance request;
  for (auto _ : state) benchmark::DoNotOptimize(axo_cf::GetParam("MaxMem"));
}

void FindRecord(benchmark::State& state) {
  const auto aliases = Table().Get<Alias>();
  for (auto _ : state) benchmark::DoNotOptimize(aliases->Find("box9000@example.com"));
}

void ChangeRecord(benchmark::State& state) {
  const auto aliases = Table().Get<Alias>();
  int i = 0;
  for (auto _ : state) {
    aliases->Assert("box9000@example.com");
    aliases->target.Set(std::to_string(++i));
    aliases->Post();
  }
  axo_job::Commit();
}

}  // namespace

BENCHMARK(LookAtFile);
BENCHMARK(ReadParameter);
BENCHMARK(FindRecord)->Unit(benchmark::kMicrosecond);
BENCHMARK(ChangeRecord)->Unit(benchmark::kMillisecond);
