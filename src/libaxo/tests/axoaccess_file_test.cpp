/*
 * Writes small rule files and checks which of five names each lets in for "core".
 */
#include <kit/testkit.h>
#include <libaxo/axoaccess_file.h>

TEST(AccessFile, AllowsByTheFirstRule) {
  // The first rule that fits decides: after "deny *" an "allow ru" comes too late. A name that no
  // rule fits is let in, and a rule for "other" does not count here.
  const struct {
    const char *rules, *allowed;
  } cases[] = {
      {"", "de en fr ru RU"},
      {"deny *\n", ""},
      {"allow ru\ndeny *", "ru"},
      {"deny *\nallow ru\n", ""},
      {"# deny *\n deny *\n\ndeny en\n", "de fr ru RU"},
      {"allow\ndeny ru\n", "de en fr ru RU"},
      {"allow de core\nallow fr *\nallow en other\ndeny *\n", "de fr"},
      {"allow ru core \ndeny *\n", ""},
      {"Allow ru\ndeny\tRU\n", "de en fr ru"},
  };
  for (const auto& c : cases) {
    testkit::WriteFile("access", c.rules);
    const axo_access_file::Access access("access", "core");
    std::string allowed;
    for (const std::string name : {"de", "en", "fr", "ru", "RU"})
      if (access.Good(name)) allowed += (allowed.empty() ? "" : " ") + name;
    EXPECT_EQ(allowed, c.allowed) << c.rules;
  }
  EXPECT_TRUE(axo_access_file::Access("none", "core").Good("ru"));
}
