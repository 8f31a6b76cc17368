/*
 * Sets, stores and reads back one column of each kind that a table can have, on each of the three
 * databases. The fixture makes a new record that isn't posted yet; a test fills it and, where the
 * stored form matters, posts it and reads it again past the cache. The last test needs no database
 * and checks how floating point numbers are written.
 */
#include <libaxo/db/crypted.h>
#include <libaxo/db/money.h>

#include "dbkit.h"

namespace {

using namespace axo_db;

// The keys are made at the first call and then kept for the whole process, since making them is
// slow and another All object must be able to read what this one has encrypted. The number is an
// index into the array and must be 0 or 1.
const axo_crypto::RsaPrivateKey& Key(int number) {
  static const axo_crypto::RsaPrivateKey keys[] = {axo_crypto::RsaPrivateKey(2048), axo_crypto::RsaPrivateKey(2048)};
  return keys[number];
}

// Members are initialised in the order of their declaration, not of the list above, so a new
// column has to go to the same place in both.
struct All : IdTable {
  All()
      : IdTable("all_kinds"),
        Int(this, "anint"),
        Long(this, "along"),
        String(this, "astring", 10),
        Text(this, "atext"),
        Bool(this, "abool"),
        Date(this, "adate"),
        Time(this, "atime"),
        Double(this, "adouble", 53),
        Domain(this, "domain"),
        Money(this, "amoney"),
        Decimal(this, "adecimal", 10, 2),
        Secret(this, "secret", Key(0)),
        Other(this, "other", Key(1)) {}
  IntField Int;
  LongField Long;
  StringField String;
  TextField Text;
  BoolField Bool;
  DateField Date;
  DateTimeField Time;
  DoubleField Double;
  IDNField Domain;
  MoneyField Money;
  DecimalField Decimal;
  CryptedField Secret, Other;
};

// The base class has emptied the database before the cache is built on it.
class Fields : public dbkit::Database {
 protected:
  Fields() : cache(params, 256) {
    cache.Register<All>();
    all = cache.Get<All>();
    all->New();
  }
  // The record is let go before the rollback, and the cache, declared first, is destroyed last.
  ~Fields() override {
    all.reset();
    cache.Rollback();
  }
  Cache cache;
  std::shared_ptr<All> all;
};

// A date has no value that could stand for nothing, so reading it throws instead.
TEST_P(Fields, NullReadsAsNothingOfItsKind) {
  EXPECT_EQ(int(all->Int), 0);
  EXPECT_EQ((long long)(all->Long), 0);
  EXPECT_EQ(all->String, "");
  EXPECT_FALSE(all->Bool);
  EXPECT_EQ(double(all->Double), 0);
  EXPECT_EQ(all->Money, "");
  EXPECT_EQ(all->Money.AsMoney(), axo_money::Money(0));
  EXPECT_THROW(all->Date.AsDate(), axo_err::Error);
  // Given a value first, so that the NULL can only come from the copy.
  all->Other = "x";
  all->Other = all->Secret;
  EXPECT_TRUE(all->Other.IsNull()) << "copied as NULL";
}

TEST_P(Fields, ValuesComeBackFromTheDatabaseAsTheyWereSet) {
  // The largest int. Adding 1 is expected to wrap around to -2147483648, as checked below.
  all->Int = 2147483647;
  all->Int += 1;
  all->Long = 1LL << 40;
  all->Long -= 1;
  all->String = "it's \\";
  all->Text = std::string("line\nnext\\");
  all->Bool = true;
  all->Date = axo_date::Date("2024-02-29");
  all->Time = axo_date::DateTime("2024-02-29 23:59:58");
  all->Double = 1.0 / 3;
  all->Domain = "xn--e1afmkfd.example";
  all->Money = 12.5;
  all->Decimal = "12.50";
  const std::string secret(246, 's');  // one byte more than a block holds
  all->Secret = secret;
  all->Other = all->Secret;
  all->Post();

  const std::string id = all->Id;
  // Both steps are needed: without the commit and the emptied cache, Assert could answer from
  // memory and the test would say nothing about the database.
  cache.Commit();
  cache.ClearCache("all_kinds");
  all->Assert(id);
  EXPECT_EQ(int(all->Int), -2147483648);
  EXPECT_EQ((long long)(all->Long), (1LL << 40) - 1);
  EXPECT_EQ(all->String, "it's \\");
  EXPECT_EQ(all->Text, "line\nnext\\");
  EXPECT_TRUE(all->Bool);
  EXPECT_EQ(all->Date.AsDate().AsDate(), "2024-02-29");
  EXPECT_EQ(all->Time.AsDateTime().AsDateTime(), "2024-02-29 23:59:58");
  EXPECT_NEAR(all->Double, 1.0 / 3, 1e-15);
  EXPECT_EQ(all->Domain, "xn--e1afmkfd.example");
  // The readable form of the name is kept in a column of its own, which is filled from the encoded
  // one.
  EXPECT_EQ(all->FieldByName("domain_idn")->AsString(), "пример.example");
  EXPECT_EQ(all->Money, "12.50");
  EXPECT_EQ(all->Money + axo_money::Money("1.25"), axo_money::Money("13.75"));
  EXPECT_EQ(double(str::Double(all->Decimal)), 12.5);

  // The 246 letters need two blocks, so the stored text has one "|" between them.
  const std::string stored = all->Get(all->Secret.index());
  EXPECT_EQ(std::count(stored.begin(), stored.end(), '|'), 1);
  EXPECT_EQ(all->Secret, secret);
  EXPECT_EQ(all->Other, secret) << "encrypted again with the other key";
  all->Clone();
  EXPECT_EQ(all->Secret, secret);
  all->Secret = "";
  EXPECT_EQ(all->Secret, "");
  EXPECT_FALSE(all->Secret.IsNull());
}

// Reading stops at the first character that doesn't fit, and a leading blank is skipped.
// 4294967297 is 2^32 + 1, of which the lower 32 bits leave 1.
TEST_P(Fields, TextsOfNumbersAreReadAsFarAsTheyGo) {
  const struct {
    const char* text;
    int number;
  } cases[] = {{"12abc", 12}, {"abc", 0}, {" -7", -7}, {"4294967297", 1}};
  for (const auto& c : cases) {
    all->Int.Set(c.text);
    EXPECT_EQ(int(all->Int), c.number) << c.text;
  }
  all->Bool.Set("yes");
  EXPECT_FALSE(all->Bool);
}

DBKIT_ALL_DATABASES(Fields);

TEST(Precision2Str, GivesTheDigitsThatCountWithoutZeros) {
  const struct {
    int precision;
    double value;
    const char* text;
  } cases[] = {{24, 3.14159f, "3.14159"},           {24, 100, "100"}, {24, -12.5, "-12.5"},   {53, 0.1, "0.1"},
               {53, 1.0 / 3, "0.3333333333333333"}, {24, 0, "0"},     {0, 1234.56, "1234.6"}, {0, 0.001234, "0"}};
  for (const auto& c : cases) EXPECT_EQ(Precision2Str(c.precision, c.value), c.text);
}

}  // namespace
