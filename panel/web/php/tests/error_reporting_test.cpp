#include <gtest/gtest.h>
#include <web/php/error_reporting.h>

namespace {

TEST(ErrorReporting, IsWorkedOutFromLeftToRight) {
  const auto flags = tvopriv_action_php::GetErrorFlags("8.2.7");
  const struct {
    const char* text;
    std::optional<std::uint32_t> value;
  } cases[] = {{"E_ALL&~ E_NOTICE", 32759},
               {"E_ERROR | E_WARNING | E_PARSE", 7},
               {"E_ERROR | E_PARSE & E_PARSE", 4},
               {"E_ALL & ~E_DEPRECATED & ~E_STRICT", 22527},
               {"~E_ERROR & E_ALL", 32766},
               {"E_ALL &", 32767},
               {"0", 0},
               {"", {}},
               {"-1", {}},
               {"(E_ALL)", {}},
               {"E_ALL & ~8", {}},
               {"E_ALL ^ E_NOTICE", {}},
               {"|E_ALL", {}},
               {"E_ALL ~E_NOTICE", {}}};
  for (const auto& c : cases) EXPECT_EQ(ErrorRepToInt(c.text, flags), c.value) << c.text;
}

}  // namespace
