// What a page looks like and says, from memory: below 50 microseconds for both.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <filesystem>

namespace {

namespace fs = std::filesystem;

/// The pages of the panel that was built.
class Panel {
 public:
  Panel() {
    fs::current_path(folder_.path);
    for (const char* folder : {"bin", "etc", "sbin", "var"}) fs::create_directory(folder);
    for (const char* folder : {"etc/xml", "lib", "xmlschema"})
      fs::create_directory_symlink(HOUSE_PANEL_DIR "/" + std::string(folder), folder);
    fs::copy(HOUSE_PANEL_DIR "/bin/launcher", "bin/launcher");
    fs::create_symlink("../bin/launcher", "sbin/xmlinstall");
    tvo_api::SetAxoName("panvera");
  }

 private:
  const axo_file::TmpDir folder_{"/tmp/bench"};
};

void Load(benchmark::State& state, const char* page) {
  static const Panel panel;
  for (auto _ : state) {
    benchmark::DoNotOptimize(tvo_api::GetMetadata(page));
    benchmark::DoNotOptimize(tvo_api::GetMessages("en", page));
  }
}
BENCHMARK_CAPTURE(Load, List, "user");
BENCHMARK_CAPTURE(Load, Form, "user.edit");

}  // namespace
