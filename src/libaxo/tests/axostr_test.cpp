/*
 * Covers the basic string helpers: cutting words, reading and writing numbers, replacing, joining,
 * splitting and comparing versions. Many of the cases settle what happens to empty words, empty
 * delimiters and surplus blanks, where the functions differ from one another. The version
 * comparison is tested twice, by a table and as an order over many generated texts.
 */
#include <kit/testkit.h>
#include <libaxo/axostr.h>

#include <algorithm>

namespace {

using testing::ElementsAre;
using testing::Pair;

// The word that was cut off, and what is left of the text.
using Cut = std::pair<std::string, std::string>;

// GetWord shortens the text it is given, so the helper takes a copy and returns both parts.
template <class... Delim>
Cut Front(std::string text, const Delim&... delim) {
  const std::string word = str::GetWord(text, delim...);
  return {word, text};
}

template <class... Delim>
Cut Back(std::string text, const Delim&... delim) {
  const std::string word = str::RGetWord(text, delim...);
  return {word, text};
}

// Without a delimiter a whole run of blanks separates two words, but a blank at the very edge
// still yields an empty word. An empty delimiter is never found, so the word is the whole text.
TEST(GetWord, CutsAtBlanksOrADelimiter) {
  EXPECT_EQ(Front("alpha  beta\t gamma"), Cut("alpha", "beta\t gamma"));
  EXPECT_EQ(Front("  x"), Cut("", "x"));
  EXPECT_EQ(Front("word"), Cut("word", ""));
  EXPECT_EQ(Front("last \r\n"), Cut("last", ""));
  EXPECT_EQ(Front("=x", '='), Cut("", "x"));
  EXPECT_EQ(Front("a::b::c", "::"), Cut("a", "b::c"));
  EXPECT_EQ(Front("a::b", ""), Cut("a::b", ""));

  EXPECT_EQ(Back("a b  c"), Cut("c", "a b"));
  EXPECT_EQ(Back("abc "), Cut("", "abc"));
  EXPECT_EQ(Back("  c"), Cut("c", ""));
  EXPECT_EQ(Back("a::b::c", "::"), Cut("c", "a::b"));
  EXPECT_EQ(Back("a::b", ""), Cut("a::b", ""));
  EXPECT_EQ(str::CRGetWord("user.edit", '.'), "edit");
}

TEST(Numbers, AreReadAsFarAsTheyGo) {
  EXPECT_EQ(str::Int("12abc"), 12);
  EXPECT_EQ(str::Int("abc"), 0);
  EXPECT_EQ(str::Int(" -7"), -7);
  EXPECT_EQ(str::Int64("99999999999999999999"), INT64_MAX);
  EXPECT_EQ(str::Str(-42), "-42");
  EXPECT_EQ(str::Str(1.0, 3), "1.000");
  // In full this would be 41 digits and ".00", 44 characters; the result is cut to 31.
  EXPECT_EQ(str::Str(1e40, 2).size(), 31u);
}

TEST(Format, HasNoLimit) {
  const std::string large(100'000, 'x');
  EXPECT_EQ(str::Format("%s-%d", large.c_str(), 5), large + "-5");
}

TEST(Trim, TakesBlanksOnly) {
  EXPECT_EQ(str::Trim("\t a b \r\n"), "a b");
  EXPECT_EQ(str::Trim(" \n"), "");
  EXPECT_EQ(str::Trim("\v a"), "\v a");
  // Only ASCII letters change; the two bytes between them are a Cyrillic letter and stay.
  EXPECT_EQ(str::Upper("ab\xD0\xB0z"), "AB\xD0\xB0Z");
}

TEST(Replace, DoesNotSearchWhatItPutIn) {
  EXPECT_EQ(str::Replace("aaa", "aa", "b"), "ba");
  EXPECT_EQ(str::Replace("x.y", ".", ".."), "x..y");
  EXPECT_EQ(str::Replace("x", "", "y"), "x");
  // The text is passed once from left to right. "ab" is taken first, which uses up the "b" that
  // "bc" would need.
  EXPECT_EQ(str::Replace("abcd", {{"ab", "1"}, {"bc", "2"}, {"d", "3"}}), "1c3");
  // Where two keys fit at the same place, "a" wins over the longer "ab".
  EXPECT_EQ(str::Replace("abc", {{"a", "x"}, {"ab", "y"}}), "xbc");
  // Replaced text is not looked at again, so two values can be swapped. The empty key is ignored.
  EXPECT_EQ(str::Replace("aXbXa", {{"a", "b"}, {"b", "a"}, {"", "!"}}), "bXaXb");
}

TEST(Join, LeavesEmptyElementsOut) {
  EXPECT_EQ(str::Join(StringVector{"a", "", "b"}, ","), "a,b");
  // A map keeps its empty values, unlike the vector above.
  EXPECT_EQ(str::Join(StringMap{{"x", "1"}, {"y", ""}}, "&"), "x=1&y=");
}

TEST(Split, FillsAnyContainer) {
  StringMap map;
  // A piece without "=" becomes a key with an empty value, one without a key is dropped, and a
  // later value replaces an earlier one.
  str::Split("a=1&&b&=2&a=3", "&", map);
  EXPECT_THAT(map, ElementsAre(Pair("a", "3"), Pair("b", "")));
  StringVector vector{"old"};
  // Elements are trimmed and added behind those already there. The blank one stays as an empty
  // string, but nothing follows the last comma.
  str::Split(" a , ,b,", vector, ",");
  EXPECT_THAT(vector, ElementsAre("old", "a", "", "b"));
  StringSet set;
  str::Split("b,a,b", ",", set);
  EXPECT_THAT(set, ElementsAre("a", "b"));
  EXPECT_THAT(str::Words(" a\r\n\tb  c"), ElementsAre("a", "b", "c"));
  EXPECT_THAT(str::Words(" \n"), ElementsAre());
  EXPECT_THAT(str::Listed("a,b ; c\td"), ElementsAre("a", "b", "c", "d"));
}

TEST(CompareVersion, OrdersLikePeopleDo) {
  // Numbers compare by value, so 10 is above 9 and 01 equals 1. Just the sign of a result is an
  // order: 1.0.1a against 1.0.9 gives -8.
  const struct {
    const char *a, *b;
    int result;
  } cases[] = {{"1.2.10", "1.2.9", 1},  {"1.01", "1.1", 0},    {"1.0", "1.0.1", -1}, {"1.0a", "1.0b", -1},
               {"2.0", "10.0", -1},     {"007", "08", -1},     {"1.0", "1.00", -1},  {"1.0.1a", "1.0.10", -1},
               {"1.0.1a", "1.0.9", -8}, {"1.0.1a", "1.0.1", 1}};
  for (const auto& c : cases) EXPECT_EQ(str::CompareVersion(c.a, c.b), c.result) << c.a << " and " << c.b;
}

// A sort with a comparison that runs in circles may crash.
TEST(CompareVersion, IsAnOrder) {
  std::vector<std::string> all{""};
  // Grows the list while walking it, by index because push_back may move the elements. It ends
  // with every text of up to four of these characters: 1 + 5 + 25 + 125 + 625 = 781.
  for (std::size_t i = 0; all[i].size() < 4; ++i) {
    for (const char c : {'0', '1', '9', '.', 'a'}) all.push_back(all[i] + c);
  }
  std::stable_sort(all.begin(), all.end(), [](const auto& a, const auto& b) { return str::CompareVersion(a, b) < 0; });
  int wrong = 0;
  for (std::size_t i = 0; i < all.size(); ++i) {
    // Compares every pair, not just neighbours, since a circle may show only between texts far
    // apart. At most four are reported, but all are counted.
    for (std::size_t j = i + 1; j < all.size(); ++j) {
      if (str::CompareVersion(all[i], all[j]) > 0 && ++wrong < 5) ADD_FAILURE() << all[i] << " and " << all[j];
    }
  }
  EXPECT_EQ(wrong, 0);
}

TEST(Enum, HoldsTheNamesUpToTheNullPointer) {
  // The null pointer ends the argument list and must not be left out. Names come back sorted and
  // once each.
  str::Enum names("b", "a", "b", nullptr);
  names.Add("c");
  EXPECT_THAT(std::vector<std::string>(names.begin(), names.end()), ElementsAre("a", "b", "c"));
  EXPECT_TRUE(names.Has("a"));
  EXPECT_FALSE(names.Has("A"));
  EXPECT_FALSE(str::Enum(nullptr).Has(""));
}

}  // namespace
