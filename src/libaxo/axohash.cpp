/*
 * Computes message digests and HMACs with OpenSSL. A Hash opens its context when it is made, takes
 * data through Update and is ended by the first Str(), which stores the result in the Data that
 * its copies share. The stream functions pass each block from ForEachBlock to one or two such
 * hashes.
 */
#include <libaxo/axocrypto/openssl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axohash.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <istream>

namespace axo_hash {

// While `context` is set, `digest` and `length` mean nothing yet; once it is null they hold the
// result.
struct Hash::Data {
  struct FreeContext {
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
  };
  std::unique_ptr<EVP_MD_CTX, FreeContext> context;  // until the digest is ended
  unsigned length = 0;
  unsigned char digest[EVP_MAX_MD_SIZE];
};

namespace {

class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("hash", object, axo_crypto::SSLErrorText()) { set_report(); }
};

const EVP_MD* Algorithm(HashType type) {
  switch (type) {
    case htMd5:
      return EVP_md5();
    case htSha1:
      return EVP_sha1();
    case htSha256:
      return EVP_sha256();
    case htSha512:
      return EVP_sha512();
  }
  // Reached by a number that was cast to HashType without being one of its values.
  throw axo_err::Error("hash", "hashtype").set_report().add_param("type", type);
}

// Hands everything that a stream still delivers to `add`, block by block.
template <class Add>
void ForEachBlock(std::istream& in, Add add) {
  char block[4096];
  while (in.good()) {
    in.read(block, sizeof block);
    // The last read is usually short, so gcount() counts, not the block size: 5000 bytes arrive as
    // 4096 and 904. An empty stream gives one block of size 0, which leaves the digest unchanged.
    add(block, in.gcount());
  }
}

}  // namespace

Hash::Hash(HashType type) : data_(std::make_shared<Data>()) {
  const EVP_MD* algorithm = Algorithm(type);
  data_->context.reset(EVP_MD_CTX_new());
  if (!data_->context || !EVP_DigestInit_ex(data_->context.get(), algorithm, nullptr)) throw Fail("init_evp");
}

Hash& Hash::Update(const char* data, size_t size) {
  axo_err::Assert(data_ != nullptr, "try to update dummy hash");
  axo_err::Assert(data_->context != nullptr, "yry to update hash after finalizing");
  if (!EVP_DigestUpdate(data_->context.get(), data, size)) throw Fail("update");
  return *this;
}

Hash& Hash::Update(const std::string& data) {
  return Update(data.data(), data.size());
}

std::string Hash::Str() const {
  axo_err::Assert(data_ != nullptr, "try to get string of dummy hash");
  // Dropping the context marks the digest as ended: later calls skip this part, and Update refuses
  // more data.
  if (data_->context) {
    EVP_DigestFinal_ex(data_->context.get(), data_->digest, &data_->length);
    data_->context.reset();
  }
  return {reinterpret_cast<char*>(data_->digest), data_->length};
}

std::string Hmac(HashType type, const std::string& key, const std::string& message) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!HMAC(Algorithm(type), key.data(), static_cast<int>(key.size()),
            reinterpret_cast<const unsigned char*>(message.data()), message.size(), digest, &size))
    throw Fail("hmac");
  // The size is passed on because the bytes may contain zeros; for htSha256 it is 32.
  return {reinterpret_cast<const char*>(digest), size};
}

std::string md5stream(std::istream& in) {
  Hash md5(htMd5);
  ForEachBlock(in, [&](const char* data, size_t size) { md5.Update(data, size); });
  // The conversion to a string calls Str() and so ends the digest.
  return md5;
}

void md5sha256stream(std::istream& in, std::string& md5, std::string& sha256) {
  Hash first(htMd5), second(htSha256);
  ForEachBlock(in, [&](const char* data, size_t size) {
    first.Update(data, size);
    second.Update(data, size);
  });
  md5 = first.Str();
  sha256 = second.Str();
}

}  // namespace axo_hash
