#pragma once
#include <cstddef>
#include <cstring>
#include <string>
#include <type_traits>

/// Random bytes and password hashes.

namespace str {

/// Bytes fit for keys and session ids. Throws when the system has none to give, never gives weaker ones.
std::string Random(size_t count);

template <class T>
T Random() {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, Random(sizeof(T)).data(), sizeof(T));
  return value;
}

/// Text of `count` random bytes in the alphabet of crypt(3); a multiple of 3 gives no padding.
std::string GenerateSalt(size_t count);

enum CryptFormat {
  CryptDefault = 0,
  CryptMd5 = 1,
  CryptSha256 = 5,
};

/// What CryptDefault stands for in this process. At the start it is CryptMd5.
void SetCryptFormat(CryptFormat format);

/// Hash of a new password, with a salt of its own.
std::string Crypt(const std::string& password, CryptFormat format);

/// crypt(3). A password is right when its hash with the stored hash as salt is the stored hash.
std::string Crypt(const std::string& password, const std::string& salt);

/// Whether a hash of crypt(3) is MD5, SHA-2, bcrypt or yescrypt at its usual cost. It says itself how much work it
/// makes, and that can be days.
bool IsCheapHash(const std::string& hash);

/// Whether a hash of crypt(3) names a cost of its own that is higher. Where one log-in waits for the other, each try
/// with such a one keeps everybody out.
bool IsCostlyHash(const std::string& hash);

/// The same at a few milliseconds, for servers that check one password after the other: with a quarter of a second, some
/// hundred requests at once keep everybody else out.
bool IsQuickHash(const std::string& hash);

}  // namespace str
