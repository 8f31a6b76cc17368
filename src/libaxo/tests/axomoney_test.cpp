/*
 * Checks amounts of money that are held as a 64-bit count of steps of 0.0001: reading and writing
 * text, rounding to cents, and arithmetic with other amounts and plain numbers.
 */
#include <kit/testkit.h>
#include <libaxo/axomoney.h>

namespace {

using axo_money::Money;

Money Parsed(const char* text) {
  return Money(std::string(text));
}

TEST(Money, ReadsAndWritesText) {
  // Digits past the fourth are cut, not rounded: "1.23456" gives 1.2345. Two decimals are written
  // unless the last two steps matter. A number too large ends at the highest 64-bit count,
  // 9223372036854775807 steps.
  const std::pair<const char*, const char*> cases[] = {{"12.5", "12.50"},
                                                       {"-0.05", "-0.05"},
                                                       {"7", "7.00"},
                                                       {"1.23456", "1.2345"},
                                                       {"1,5", "1.00"},
                                                       {"abc", "0.00"},
                                                       {"", "0.00"},
                                                       {"1.2x", "1.0002"},
                                                       {"-0.0001", "-0.0001"},
                                                       {"1.505", "1.5050"},
                                                       {"99999999999999999999", "922337203685477.5807"}};
  for (const auto& [text, wanted] : cases) EXPECT_EQ(Parsed(text).AsString(), wanted) << text;
  // No double is exactly 0.29, yet the result must be 2900 steps, not 2899.
  EXPECT_EQ(Money(0.29).AsString(), "0.29");
  EXPECT_EQ(Money(-0.29).AsString(), "-0.29");
}

TEST(Money, RoundsToCents) {
  // Halves go away from zero, also below it. "Higher" and "lower" refer to the size without the
  // sign, so -1.005 becomes -1.01 and -1.00.
  const struct {
    const char *text, *nearest, *higher, *lower;
  } cases[] = {{"1.005", "1.01", "1.01", "1.00"},
               {"1.0049", "1.00", "1.01", "1.00"},
               {"-1.005", "-1.01", "-1.01", "-1.00"},
               {"1.01", "1.01", "1.01", "1.01"}};
  for (const auto& c : cases) {
    EXPECT_EQ(Parsed(c.text).Round(), Parsed(c.nearest)) << c.text;
    EXPECT_EQ(Parsed(c.text).HigherRound(), Parsed(c.higher)) << c.text;
    EXPECT_EQ(Parsed(c.text).LowerRound(), Parsed(c.lower)) << c.text;
  }
}

TEST(Money, Calculates) {
  EXPECT_EQ(Parsed("2.5") * Parsed("1.5"), 3.75);
  EXPECT_EQ(Money(1) / Money(3), Parsed("0.3333"));
  EXPECT_EQ(Money(-1) / 3, Parsed("-0.3333"));
  EXPECT_EQ(Money(10) / 4, Parsed("2.5"));
  EXPECT_EQ(Money(3) * 0.333333, Parsed("0.9999"));
  // The product of the two counts of steps is beyond 64 bits.
  EXPECT_EQ(Money(1000000) * Money(1000000), 1000000000000);
  EXPECT_EQ(Money(1000000000000) / Money(1000000), 1000000);
  EXPECT_EQ(Money(-1.99).AsInt(), -1);
  // 5.00001 differs from 5 by less than a step, so it must not be cut to steps before comparing.
  EXPECT_TRUE(Money(5) < 5.00001 && Money(5) > 4.99 && Money(5) >= 5 && Money(5) != 6);
}

}  // namespace
