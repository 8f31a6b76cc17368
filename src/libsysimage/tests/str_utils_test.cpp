/*
 * Checks the text helpers with small tables of input and expected result, mainly at the edges:
 * empty parts, repeated keys, lone quotes, number overflow and inserted text that looks like a
 * placeholder.
 */
#include <kit/testkit.h>
#include <libsysimage/str_utils.h>

using namespace str;

TEST(StrUtils, SplitsConfigurations) {
  // The map isn't cleared: "old" stays and "key" is overwritten. Without a comment sign given, "#
  // note" is an ordinary pair.
  StringMap map{{"old", "1"}, {"key", "1"}};
  SplitConfig("  key   two words \n\n# note\nlone", map);
  EXPECT_EQ(map, (StringMap{{"old", "1"}, {"key", "two words"}, {"#", "note"}, {"lone", ""}}));

  // Only the first = splits, so "a = b=c" gives "b=c". Of two equal keys the later wins.
  const struct {
    const char *text, *comment;
    StringMap map;
  } cases[] = {{"# x = 1\r\n a = b=c \r\nlone\n", "#", {{"a", "b=c"}, {"lone", ""}}},
               {"#x=1\na=1\na=2", "", {{"#x", "1"}, {"a", "2"}}}};
  for (const auto& c : cases) {
    map.clear();
    SplitConfig(c.text, map, "=", c.comment);
    EXPECT_EQ(map, c.map) << c.text;
  }
}

TEST(StrUtils, KeepsParametersAsTheyAre) {
  EXPECT_EQ(SplitParamsRaw("b= 1&&a&c=1=2&", "&", "="), (StringMap{{"b", " 1"}, {"", ""}, {"a", ""}, {"c", "1=2"}}));
  EXPECT_EQ(JoinParams({{"b", "1"}, {"a", ""}, {"", "x"}}, "&", "="), "=x&a=&b=1");
  EXPECT_EQ(JoinParams({}, "&", "="), "");
}

TEST(StrUtils, TakesQuotesOff) {
  const struct {
    // An empty close means the same sign as open. Outer blanks go, inner ones stay, and a single
    // quote sign has no partner to be removed with.
    const char *text, *open, *close, *bare;
  } cases[] = {
      {" \" word\" ", "\"", "", " word"}, {"\"", "\"", "", "\""}, {"[x]", "[", "]", "x"}, {" 'x", "'", "", "'x"}};
  for (const auto& c : cases) EXPECT_EQ(Unquote(c.text, c.open, c.close), c.bare) << c.text;
}

TEST(StrUtils, ReadsNumbers) {
  const struct {
    const char* text;
    int base;
    std::uint32_t value;
    // 4294967296 is 2^32 and wraps to 0, and -1 wraps to the largest value. Base 0 recognises the
    // 0x prefix.
    const char* rest;
  } cases[] = {
      {"12ab", 10, 12, "ab"}, {"0x1F", 0, 31, ""}, {"4294967296", 10, 0, ""}, {"-1", 10, ~0u, ""}, {"x", 10, 0, "x"}};
  for (const auto& c : cases) {
    std::string rest;
    EXPECT_EQ(ToUInt32(c.text, rest, c.base), c.value) << c.text;
    EXPECT_EQ(rest, c.rest);
  }
}

TEST(StrUtils, FillsTemplates) {
  using formater::MkNamed;
  // Inserted text isn't searched again, so the ? in "a?" stays.
  EXPECT_EQ(Fmt("kill -? ? 100%s", 9, -1234), "kill -9 -1234 100%s");
  EXPECT_EQ(Fmt("?|?|?", "a?", std::string("%s"), true), "a?|%s|true");
  // Names are matched in capitals, so "ip" and "Ip" both mean {IP} and the later one wins; {ip}
  // and unknown names stay.
  EXPECT_EQ(Fmt2("{IP} {KEY} {ip} {IP} {NONE}", MkNamed("ip", std::string("{KEY}")), MkNamed("Ip", std::string("{IP}")),
                 MkNamed("key", std::string("k"))),
            "{IP} k {ip} {IP} {NONE}");
}
