// Running `true`: at most 1.3 times a bare posix_spawn with wait. Starting a long task: below 10 ms.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotask.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace {

void RunTrue(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(axo_proc::Execute({"/bin/true"}, 0).Result());
}

void SpawnTrue(benchmark::State& state) {
  char program[] = "/bin/true";
  char* argv[] = {program, nullptr};
  for (auto _ : state) {
    pid_t pid = 0;
    posix_spawn(&pid, program, nullptr, nullptr, argv, environ);
    int status = 0;
    waitpid(pid, &status, 0);
    benchmark::DoNotOptimize(status);
  }
}

/// In an installation of its own whose runner does nothing: what the request pays, not the task.
void StartTask(benchmark::State& state) {
  const auto before = std::filesystem::current_path();
  axo_file::TmpDir folder("/tmp/panel-bench");
  std::filesystem::current_path(folder.path);
  for (const char* name : {"sbin", "tmp"}) axo_file::MkDir(name);
  axo_file::MkLink("/bin/true", "sbin/jobrunner");
  int id = 0;
  for (auto _ : state) {
    axo_task::LongTask("sbin/work", std::to_string(++id), "bench")
        .SetParam("a")
        .Start(axo_task::Now | axo_task::Reenter);
  }
  std::filesystem::current_path(before);
}

}  // namespace

BENCHMARK(RunTrue)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(SpawnTrue)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(StartTask)->Unit(benchmark::kMicrosecond)->UseRealTime();
