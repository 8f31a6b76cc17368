// Storing 256 MB encrypted in a folder of this server: at most 1.1 times `openssl enc` of the same file.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <storage/storage.h>

#include <cstdlib>

namespace {

const std::string Name = "u/2026-01-04/F2026-01-04.u.tgz.aes";

/// A file on the disk, with the folder for what is made of it.
const std::string& Place() {
  static const axo_file::TmpDir place("/var/tmp/panel-bench");
  static const std::string path = [] {
    axo_file::MkDir(place.path + "/u/2026-01-04");
    axo_file::Write(place.path + "/piece", std::string(1 << 28, 'x'));
    return place.path;
  }();
  return path;
}

void Put(benchmark::State& state) {
  const auto storage = backup2::GetStorage(backup2::BackupToken("type=local;arch_password=YWJj;path=" + Place()));
  for (auto _ : state)
    if (!storage->Put(Name, Place() + "/piece")) std::abort();
}

void OpensslEnc(benchmark::State& state) {
  const std::string line = "cd " + Place() + " && openssl enc -aes-256-cbc -pass pass:abc -in piece -out other";
  for (auto _ : state)
    if (std::system((line + " 2>/dev/null").c_str()) != 0) std::abort();
}

// In turns, so that whatever else the machine does meets both.
BENCHMARK(Put)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);
BENCHMARK(OpensslEnc)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);

}  // namespace
