/*
 * Checks that random strings don't repeat across threads and that password hashes can be verified.
 * A hash is checked by passing it back to str::Crypt as the second argument and comparing the
 * result with it.
 */
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr_random.h>

#include <set>
#include <thread>

namespace {

TEST(Random, DiffersInEveryThread) {
  std::vector<std::set<std::string>> drawn(4);
  std::vector<std::thread> threads;
  for (auto& mine : drawn) {
    threads.emplace_back([&mine] {
      for (int i = 0; i < 1000; ++i) mine.insert(str::Random(16));
    });
  }
  for (auto& thread : threads) thread.join();
  std::set<std::string> all;
  // merge moves only strings not yet there, so a repeat within a thread or between two of them
  // would leave fewer than 4 * 1000.
  for (auto& mine : drawn) all.merge(mine);
  EXPECT_EQ(all.size(), 4000u);
  EXPECT_EQ(str::Random(0), "");
}

TEST(Crypt, StoredHashChecksThePassword) {
  const struct {
    str::CryptFormat format;
    const char* pattern;
  } cases[] = {{str::CryptDefault, "\\$1\\$[A-Za-z0-9./]{8}\\$.+"},
               {str::CryptSha256, "\\$5\\$[A-Za-z0-9./]{16}\\$.+"}};
  for (const auto& [format, pattern] : cases) {
    const std::string hash = str::Crypt("secret", format);
    EXPECT_THAT(hash, testing::MatchesRegex(pattern));
    EXPECT_EQ(str::Crypt("secret", hash), hash);
    EXPECT_NE(str::Crypt("Secret", hash), hash);
    // Passing a format instead of a stored hash draws a new salt.
    EXPECT_NE(str::Crypt("secret", format), hash);
  }
  // Changes what CryptDefault stands for from here on, so it has to come after the loop, which
  // expects "$1$".
  str::SetCryptFormat(str::CryptSha256);
  EXPECT_THAT(str::Crypt("secret", str::CryptDefault), testing::StartsWith("$5$"));
}

TEST(Crypt, NothingMatchesADamagedHash) {
  // A stored value that is no hash must not come back unchanged, or the empty password would match
  // it. "*0" and "*1" are what crypt itself may return on failure.
  for (const std::string stored : {"", "*0", "*1", "$1$", "$9$x$"}) EXPECT_NE(str::Crypt("", stored), stored);
  EXPECT_THROW(str::Crypt("secret", str::CryptFormat(2)), axo_err::AssertError);
}

}  // namespace
