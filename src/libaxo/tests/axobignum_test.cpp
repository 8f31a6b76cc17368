/*
 * Checks big integers through their decimal text, so that results wider than any machine type can
 * be compared.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axobignum.h>

#include <stdexcept>

using axo_bignum::Int;

TEST(BigInt, ReadsTheNumberThatATextStartsWith) {
  // Reading stops at the first character that doesn't fit, so "-45.6" gives -45. A leading space
  // or plus sign already ends it and leaves 0.
  const struct {
    const char *text, *number;
  } cases[] = {{"12abc", "12"}, {"-45.6", "-45"}, {"007", "7"}, {" 1", "0"}, {"+1", "0"}, {"-", "0"}, {"", "0"}};
  for (const auto& c : cases) EXPECT_EQ(Int(c.text).Str(), c.number) << c.text;
}

TEST(BigInt, ReadsBytesInBothOrders) {
  EXPECT_EQ(Int().SetBe("\1\0", 2).Str(), "256");
  // Set takes the lowest byte first, so the same bytes are 1 here and 256 above; the last argument
  // makes the number negative.
  EXPECT_EQ(Int().Set("\1\0", 2, true).Str(), "-1");
}

TEST(BigInt, CountsBeyondTheMachinesNumbers) {
  EXPECT_EQ((Int("18446744073709551615") + "1").Str(), "18446744073709551616");
  EXPECT_EQ(Int::pow("2", "100").Str(), "1267650600228229401496703205376");
  EXPECT_EQ(Int::pow("0", "0").Str(), "1");
  EXPECT_EQ(testkit::Caught([] { Int::pow("2", "-1"); }), "Can not power into negative degree");
}

TEST(BigInt, DividesTowardsZero) {
  EXPECT_EQ((Int("-7") / "2").Str(), "-3");
  EXPECT_EQ((Int("-7") % "2").Str(), "-1");
  EXPECT_EQ((Int("7") % "-2").Str(), "1");
  Int number("7");
  EXPECT_THROW(number /= "0", std::logic_error);
  EXPECT_THROW(number %= "0", std::logic_error);
  EXPECT_EQ(number.Str(), "7");
}

TEST(BigInt, IsAValue) {
  Int number("5");
  const Int old = number++;
  EXPECT_EQ(old.Str() + " " + number.Str(), "5 6");
  EXPECT_EQ(Int::cmp(old, number), -1);
  EXPECT_EQ((--number).Str(), "5");
}
