/*
 * Checks which groups a match reports and how an expression takes patterns that can't be compiled.
 */
#include <kit/testkit.h>
#include <libaxo/axoregex.h>

namespace {

using axo_regex::RegEx;
using axo_regex::RegExMatch;

TEST(RegEx, TellsWhatMatched) {
  std::vector<axo_regex::RegExGroup> groups;
  ASSERT_TRUE(RegExMatch("xaab", RegEx("a+b", 0), groups));
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_EQ(groups[0].start, 1);
  EXPECT_EQ(groups[0].length, 3);
  EXPECT_EQ(groups[0].text, "aab");

  // A part that took none hides those after it.
  ASSERT_TRUE(RegExMatch("ab", RegEx("(a)(x)?(b)", 0), groups));
  // The whole match and "a" make two; "b" matched as well but is not reported.
  EXPECT_EQ(groups.size(), 2u);
  EXPECT_FALSE(RegExMatch("c", RegEx("a", 0), groups));
  EXPECT_TRUE(groups.empty());
}

TEST(RegEx, ReadsAPatternAsBasicWhereItIsOnlyThat) {
  // An open group is an error in extended syntax, but in basic syntax "(" is a plain character.
  EXPECT_TRUE(RegExMatch("f(x", RegEx("(", 0)));
  EXPECT_TRUE(RegExMatch("ABC", RegEx("b", REG_ICASE)));
  EXPECT_THROW(RegEx("[", 0), axo_regex::Fail);

  RegEx expression("a", 0);
  // Unlike a failed construction this leaves an object behind: it matches nothing until a good
  // pattern is assigned.
  EXPECT_THROW(expression = "[", axo_regex::Fail);
  EXPECT_FALSE(RegExMatch("a", expression));
  expression = "b";
  EXPECT_TRUE(RegExMatch("b", expression));
}

}  // namespace
