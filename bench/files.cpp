// Copying a tree of 100 MB: at most 1.2 times `cp -a`. Replacing a file in a request, commit included: at most 1.5
// times the bare system calls.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace {

// Compares a tree copy by axo_file::Copy with `cp -a`, and a file replaced through axo_job with
// plain system calls. Whichever benchmark runs first builds the source tree in Tree(), and the
// others reuse it. Both copies go through CopyTree, so they differ only in the copy step; both
// replacements write the same Text to the same path.
const std::string Text(2000, 'x');

// 2000 files of 50 kB in 100 folders.
const std::string& Tree() {
  static const axo_file::TmpDir place("/var/tmp/panel-bench");
  // Built once, on the first call: 100 folders * 20 files * 50,000 bytes = 100 MB. The library may
  // call a benchmark several times, and this keeps the tree from being written again.
  static const std::string tree = [] {
    const std::string content(50000, 'x');
    for (int folder = 0; folder < 100; ++folder) {
      const std::string path = place.path + "/tree/" + std::to_string(folder);
      axo_file::MkDir(path);
      for (int file = 0; file < 20; ++file) axo_file::Write(path + "/" + std::to_string(file), content);
    }
    return place.path + "/tree";
  }();
  return tree;
}

template <class Copy>
void CopyTree(benchmark::State& state, Copy copy) {
  const std::string source = Tree(), target = source + ".copy";
  for (auto _ : state) {
    copy(source, target);
    // The target must be gone before the next round, or `cp -a` would put its copy inside it as
    // tree.copy/tree. The clock stands still meanwhile.
    state.PauseTiming();
    axo_file::Remove(target);
    state.ResumeTiming();
  }
}

void Copy(benchmark::State& state) {
  CopyTree(state, [](const std::string& source, const std::string& target) { axo_file::Copy(source, target); });
}

void CpA(benchmark::State& state) {
  CopyTree(state, [](const std::string& source, const std::string& target) {
    if (std::system(("cp -a " + source + " " + target).c_str()) != 0) std::abort();
  });
}

void FileJob(benchmark::State& state) {
  const std::string path = Tree() + "/file";
  for (auto _ : state) {
    new axo_job::CreateFile(path, Text);
    axo_job::Commit();
  }
}

void SystemCalls(benchmark::State& state) {
  const std::string path = Tree() + "/file", aside = Tree() + "/.file";
  for (auto _ : state) {
    // Moves the old file away, as O_EXCL refuses a path that exists. On the very first round there
    // may be none; the rename then fails harmlessly.
    std::rename(path.c_str(), aside.c_str());
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
    // A failed open gives -1, on which write fails too, so both errors end here.
    if (write(file, Text.data(), Text.size()) < 0) std::abort();
    close(file);
    unlink(aside.c_str());
  }
}

}  // namespace

BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(CpA)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(FileJob)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(SystemCalls)->Unit(benchmark::kMicrosecond)->UseRealTime();
