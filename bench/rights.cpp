// Whether a user may use a function, asked again in the same request: below 1 microsecond.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <tvoapi/glance.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>

#include <filesystem>

namespace {

/// A panel with a hundred groups, three of which "bob" belongs to.
class Panel {
 public:
  // The files are complete before the first question is asked. Their paths are relative, so the
  // folder has to be entered first.
  Panel() {
    std::filesystem::current_path(folder_.path);
    std::filesystem::create_directories("etc");
    std::filesystem::create_directories("var/userconf");
    tvo_api::SetAxoName("panvera");
    std::string groups;
    for (int i = 0; i < 100; ++i) {
      const std::string id = std::to_string(i);
      // i % 40 is 0 for 0, 40 and 80: these are bob's three groups, and the other 97 get eve.
      groups += "Group " + id + " {\n\tName \"" + id + "\"\n\tLevel 16\n\tMember " + (i % 40 ? "eve" : "bob") + "\n}\n";
    }
    axo_file::Write("etc/panvera.conf", groups);
    std::string rules;
    // Rules for site0.edit to site49.edit, the same in each of the three files below.
    for (int i = 0; i < 50; ++i) rules += "FunctionAccess \"site" + std::to_string(i) + ".edit\" {\n\tDisabled on\n}\n";
    for (const char* subject : {"bob", "ann", "#0"})
      axo_file::Write("var/userconf/panvera." + std::string(subject), rules);
  }

 private:
  const axo_file::TmpDir folder_{"/tmp/bench"};
};

// The Glance is made before the loop and outlives it, so all questions fall into one request.
void Ask(benchmark::State& state, const char* user, const char* func) {
  static const Panel panel;
  const tvo_api::Glance request;
  for (auto _ : state) benchmark::DoNotOptimize(tvo_api::GetFuncAccess(user, 16, func));
}
// site7.edit is among the written rules, mail.edit is not. ThreeGroups asks the same as NoRule,
// but for bob.
BENCHMARK_CAPTURE(Ask, OwnRule, "ann", "site7.edit");
BENCHMARK_CAPTURE(Ask, NoRule, "ann", "mail.edit");
BENCHMARK_CAPTURE(Ask, ThreeGroups, "bob", "mail.edit");

}  // namespace
