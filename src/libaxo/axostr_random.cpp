/*
 * Draws random bytes from OpenSSL's generator, turns them into salts, hashes passwords with
 * crypt_r and judges from the prefix of a hash how much work checking it makes. The Crypt for new
 * passwords builds a setting with a fresh salt and hands it to the other Crypt, which also serves
 * for checking a password against a stored hash. The generator's budget and the default format are
 * shared by all threads, hence atomic.
 */
#include <crypt.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <openssl/rand.h>
#include <sys/random.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <regex>

namespace str {
namespace {

/// Feeds the generator fresh bytes of the kernel every few kilobytes, without ever waiting for them.
void Reseed(size_t drawn) {
  static std::atomic<long> budget{0};
  unsigned char seed[32];
  // When the kernel has nothing ready, the budget stays used up and the next call tries again.
  if (budget <= 0 && getrandom(seed, sizeof(seed), GRND_NONBLOCK) == sizeof(seed)) {
    RAND_seed(seed, sizeof(seed));
    // Between 4096 and 8176 bytes, depending on the first seed byte.
    budget = 4096 + (seed[0] << 4);
  }
  budget -= long(drawn);
}

std::atomic<CryptFormat> default_format{CryptMd5};

}  // namespace

std::string Random(size_t count) {
  if (!count) return {};
  Reseed(count);
  std::string bytes(count, 0);
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), int(count)) != 1) {
    throw axo_err::Error("crypto", "random").set_report();
  }
  return bytes;
}

std::string GenerateSalt(size_t count) {
  std::string salt = base64::Encode(Random(count));
  // Base64 differs from the alphabet of crypt(3) only in '+', which stands there as '.'.
  std::replace(salt.begin(), salt.end(), '+', '.');
  return salt;
}

void SetCryptFormat(CryptFormat format) {
  default_format = format;
}

std::string Crypt(const std::string& password, CryptFormat format) {
  // Resolved before the check, so an unsupported default is noticed here and not in
  // SetCryptFormat.
  if (format == CryptDefault) format = default_format;
  axo_err::Assert(format == CryptMd5 || format == CryptSha256, "Unsupported crypt format");
  // 6 bytes make 8 characters and 12 make 16, the longest salts that these two methods use.
  const std::string hash =
      Crypt(password, format == CryptMd5 ? "$1$" + GenerateSalt(6) + "$" : "$5$" + GenerateSalt(12) + "$");
  // Stored, such an answer would lock the account for good.
  if (hash.empty() || hash[0] == '*') throw axo_err::Error("crypto", "crypt").set_report();
  return hash;
}

std::string Crypt(const std::string& password, const std::string& salt) {
  // Too big for a small stack, and crypt_r wants it zeroed before its first use, which make_unique
  // does.
  const auto work = std::make_unique<crypt_data>();
  // A bad setting gives "*0" or "*1", whichever differs from it: never the hash of a right password.
  const char* hash = crypt_r(password.c_str(), salt.c_str(), work.get());
  return hash ? hash : "*0";
}

bool IsCheapHash(const std::string& hash) {
  // The lookahead stops a retreat to the bare prefix: "$5$rounds=100000$" has six digits, and
  // would otherwise pass as "$5$". Bcrypt passes up to "$2b$12$".
  static const std::regex cheap(R"(\$(1|[56](\$rounds=\d{1,5})?|2[abxy]\$(0\d|1[0-2])|g?y\$j9T)\$(?!rounds=))");
  return std::regex_search(hash, cheap, std::regex_constants::match_continuous);
}

bool IsCostlyHash(const std::string& hash) {
  // Not the mere opposite of IsCheapHash: an old DES hash without a prefix, or an empty text, is
  // neither.
  return hash.find_first_of("$_") == 0 && !IsCheapHash(hash);
}

bool IsQuickHash(const std::string& hash) {
  // Takes away from the cheap ones those with 10000 rounds or more, and bcrypt from cost 08 on:
  // "$2b$07$" is still quick.
  static const std::regex slow(R"(\$[56]\$rounds=\d{5}|\$2[abxy]\$(0[89]|1))");
  return IsCheapHash(hash) && !std::regex_search(hash, slow, std::regex_constants::match_continuous);
}

}  // namespace str
