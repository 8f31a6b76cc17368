#include <gmock/gmock.h>
#include <kit/testkit.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>

#include <chrono>
#include <thread>

namespace {

TEST(KeptAnswers, LastUntilAFileChanges) {
  axo_file::MkDir("kept/links.wants");
  axo_file::Write("kept/unit", "a");
  // At once, or up to a second later where the disk keeps whole seconds.
  const auto settle = [] {
    for (int tries = 0; tries < 200 && axo_file::Stamp({"kept", "missing"}).empty(); ++tries)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  };
  settle();

  axo_file::Kept kept;
  int asked = 0;
  const auto ask = [&] {
    settle();  // a change while the program runs comes after the one before it
    return kept.Get("units", {"kept", "missing"}, [&](std::string& answer) {
      answer = std::to_string(++asked);
      return true;
    });
  };
  EXPECT_EQ(ask(), "1");
  EXPECT_EQ(ask(), "1");

  const std::pair<const char*, std::function<void()>> changes[] = {
      {"a text of the same length", [] { axo_file::Write("kept/unit", "b"); }},
      {"a new name in a folder below", [] { axo_file::MkLink("../unit", "kept/links.wants/unit"); }},
      {"a name that is gone", [] { axo_file::Remove("kept/links.wants/unit"); }},
      {"a file that was missing", [] { axo_file::Write("missing", ""); }}};
  for (const auto& [change, make] : changes) {
    const int before = asked;
    make();
    EXPECT_EQ(ask(), std::to_string(before + 1)) << change;
    EXPECT_EQ(ask(), std::to_string(before + 1)) << change;
  }

  // Two changes within one tick of the file system's clock look the same.
  axo_file::Write("kept/unit", "c");
  EXPECT_EQ(axo_file::Stamp({"kept"}), "");
}

TEST(KeptAnswers, AreNotKeptWhenTheProgramFails) {
  axo_file::Kept kept;
  for (const std::string said : {"it failed", "it works"})
    EXPECT_EQ(kept.Get("", {},
                       [&](std::string& answer) {
                         answer = said;
                         return false;
                       }),
              said);
}

}  // namespace
