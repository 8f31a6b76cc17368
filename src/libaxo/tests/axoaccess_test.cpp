/*
 * Checks how texts become masks of access levels, one bit for each level, and how ranges and new
 * names work.
 */
#include <kit/testkit.h>
#include <libaxo/axoaccess.h>

namespace {

using axo_access::GetAccessByName;

TEST(Access, ReadsLevelExpressions) {
  const struct {
    const char* text;
    // A number names a bit modulo 32: 16 gives 0x10000, 32 gives bit 0 and "33+" all from bit 1
    // up. With "-" the range runs from bit 0 up to the level.
    axo_access::AccessMask mask;
  } cases[] = {
      {"", 0},
      {" \t", 0},
      {"admin", 0x20000000},
      {"user+", 0xFFFF0000},
      {"admin+", axo_access::AccessAdmin},
      {"admin-", 0x3FFFFFFF},
      {" reseller \n admin", 0x21000000},
      {"user reseller+", 0xFF010000},
      {"16", 0x10000},
      {"32", 1},
      {"33+", 0xFFFFFFFE},
      {"31-", 0xFFFFFFFF},
      {"+", 0xFFFFFFFF},
      {"-", 1},
      {"all", axo_access::AccessAll},
      // What can't be read lets only the system in.
      {"all+", 0x80000000},
      {"user public- user", 0x80000000},
      {"Admin", 0x80000000},
      {"foo-", 0x80000000},
      {"foo user", 0x80010000},
  };
  for (const auto& c : cases) EXPECT_EQ(GetAccessByName(c.text), c.mask) << c.text;
}

TEST(Access, RangesBeginAtTheLowestLevel) {
  EXPECT_EQ(axo_access::MinLevel(0), axo_access::AccessAll);
  EXPECT_EQ(axo_access::MaxLevel(0), axo_access::AccessNone);
  // The lowest bit set here is 24, so the range covers 24 to 31.
  EXPECT_EQ(axo_access::MinLevel(0x21000000), 0xFF000000);
  EXPECT_EQ(axo_access::MaxLevel(0x80000000), 0xFFFFFFFF);
}

TEST(Access, TakesNewNamesOnce) {
  axo_access::AddAccessName("Operator", 0x100);
  // Names are stored in lower case and the first mask stays; looking up is exact, so "Operator" is
  // unknown.
  axo_access::AddAccessName("operator", 0x200);
  EXPECT_EQ(GetAccessByName("operator"), 0x100u);
  EXPECT_EQ(GetAccessByName("Operator"), 0x80000000u);
}

}  // namespace
