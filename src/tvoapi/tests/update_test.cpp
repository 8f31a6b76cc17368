#include <libaxo/axofile.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/update.h>

#include "kit/testkit.h"

using tvo_api::Fix;

TEST(Fix, IsMadeOnceUnlessItFails) {
  tvo_api::SetAxoName("panvera");
  axo_file::MkDir("var");
  axo_file::MkLink("fixlist_panvera", "var/fixlist_panvera");
  EXPECT_THROW(Fix("any", true), axo_err::Error) << "an unreadable list is no empty one";
  axo_file::Remove("var/fixlist_panvera");
  axo_file::Write("var/fixlist_panvera", "made_before\n");
  const auto pending = [](const std::string& name) { return bool(Fix(name, false)); };

  EXPECT_FALSE(pending("made_before"));
  EXPECT_THROW(Fix("made_before", true).Done(), axo_err::AssertError);
  { const Fix fix("simple", true); }
  { Fix("moved", true); }
  {
    Fix from("failed", true), fix(std::move(from));
    fix.Fail();
  }
  { const Fix fix("left open", false); }
  try {
    const Fix fix("thrown", true);
    throw 1;
  } catch (int) {
  }
  Fix("by hand", false).Done();
  for (const char* name : {"failed", "left open", "thrown"}) EXPECT_TRUE(pending(name)) << name;
  for (const char* name : {"simple", "moved", "by hand"}) EXPECT_FALSE(pending(name)) << name;
  EXPECT_EQ(testkit::ReadFile("var/fixlist_panvera"), "made_before\nsimple\nmoved\nby hand\n");

  // Whoever goes back to a version, or comes back to it, has the other one's settings.
  const auto changes = [](const std::string& version) { return bool(Fix("set_up_", true, version)); };
  for (const char* version : {"1", "2", "1", "2"}) {
    EXPECT_TRUE(changes(version)) << version;
    EXPECT_FALSE(changes(version)) << version;
  }
}
