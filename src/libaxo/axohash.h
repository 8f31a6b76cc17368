#pragma once
#include <iosfwd>
#include <memory>
#include <string>

/// Message digests, as raw bytes. Failures of the crypto library are axo_err::Error of type "hash".
namespace axo_hash {

enum HashType { htMd5 = 0, htSha1 = 1, htSha256 = 2, htSha512 = 3 };

/// A running digest. Copies share it: what one adds all have, and the first Str() ends it for all. One thread at a
/// time.
class Hash {
 public:
  explicit Hash(HashType type);

  Hash& Update(const char* data, size_t size);
  Hash& Update(const std::string& data);

  /// The digest; may be asked for again. After it nothing can be added.
  std::string Str() const;
  operator std::string() const { return Str(); }

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

/// The digest of a message that only who has the key can make.
std::string Hmac(HashType type, const std::string& key, const std::string& message);

/// Digests of all that a stream still delivers; the second reads it once for both.
std::string md5stream(std::istream& in);
void md5sha256stream(std::istream& in, std::string& md5, std::string& sha256);

}  // namespace axo_hash
