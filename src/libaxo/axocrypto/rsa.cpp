#include <libaxo/axocrypto/openssl.h>
#include <libaxo/axostr_codec.h>
#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <sys/resource.h>

#include <cstdint>
#include <future>
#include <optional>

namespace axo_crypto {
namespace {

using Number = std::unique_ptr<BIGNUM, Free<BN_clear_free>>;
using Digest = std::unique_ptr<EVP_MD_CTX, Free<EVP_MD_CTX_free>>;
using Context = std::unique_ptr<EVP_PKEY_CTX, Free<EVP_PKEY_CTX_free>>;

// A part of the key, such as its modulus; null when the key lacks it.
Number Part(const EVP_PKEY* key, const char* name) {
  BIGNUM* number = nullptr;
  EVP_PKEY_get_bn_param(key, name, &number);
  return Number(number);
}

unsigned char* Bytes(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}
const unsigned char* Bytes(const std::string& text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

// Takes over a key that the library read, if it is one of ours and whole.
std::shared_ptr<RsaPublicKey::Data> Accept(EVP_PKEY* read, const char* exponent, const char* kind) {
  KeyPtr key(read);
  if (!key || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA || !Part(key.get(), OSSL_PKEY_PARAM_RSA_N) ||
      !Part(key.get(), exponent)) {
    throw Fail("decode").add_param("format", "pem").add_message("type", kind);
  }
  return std::make_shared<RsaPublicKey::Data>(RsaPublicKey::Data{std::move(key)});
}

std::string Finish(Bio out, int written, const char* kind) {
  if (!written) throw Fail("encode").add_param("format", "pem").add_message("type", kind);
  return Written(out.get());
}

// Encrypts or decrypts one block; nothing when the library refuses. The context comes prepared for the operation.
template <class Operation>
std::optional<std::string> Process(const Context& context, Operation operation, const std::string& input, size_t size) {
  std::string output(size, '\0');
  if (EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
      operation(context.get(), Bytes(output), &size, Bytes(input), input.size()) <= 0) {
    return std::nullopt;
  }
  output.resize(size);
  return output;
}

// A field of an SSH key: its length and its bytes.
std::string SshField(const std::string& bytes) {
  const auto size = static_cast<std::uint32_t>(bytes.size());
  std::string field;
  for (int shift = 24; shift >= 0; shift -= 8) field += static_cast<char>(size >> shift);
  return field + bytes;
}

// A number for an SSH key; a zero byte keeps a set top bit from being read as a sign.
std::string BNToString(const Number& number) {
  axo_err::Assert(number != nullptr, "bn is null");
  const int size = BN_is_zero(number.get()) ? 0 : BN_num_bits(number.get()) / 8 + 1;
  std::string bytes(size, '\0');
  if (BN_bn2binpad(number.get(), Bytes(bytes), size) != size) {
    throw Fail("convert_bignum");
  }
  return SshField(bytes);
}

}  // namespace

std::string SSLErrorText() {
  const unsigned long code = ERR_get_error();
  if (!code) return "";
  char text[1024];
  ERR_error_string_n(code, text, sizeof text);
  ERR_clear_error();
  return text;
}

Bio Reader(const std::string& text) {
  Bio reader(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  if (!reader) throw Fail("init_bio");
  return reader;
}

Bio Writer() {
  Bio writer(BIO_new(BIO_s_mem()));
  if (!writer) throw Fail("init_bio");
  return writer;
}

std::string Written(BIO* writer) {
  char* text = nullptr;
  const long size = BIO_get_mem_data(writer, &text);
  if (size <= 0 || !text) throw Fail("convert_bio");
  return std::string(text, size);
}

int RefusePassPhrase(char*, int, int, void*) {
  return -1;
}

EVP_PKEY* Key(const RsaPublicKey& key) {
  return key.data()->key.get();
}

// The library guards itself; loading it now keeps the first connection quick.
void Init() {
  OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
}

size_t RsaPublicKey::size() const {
  axo_err::Assert(data_ && data_->key, "get size of dummy key pair");
  return EVP_PKEY_get_bits(data_->key.get());
}

size_t RsaPublicKey::sigsize() const {
  axo_err::Assert(data_ && data_->key, "get sigsize of dummy key pair");
  return EVP_PKEY_get_size(data_->key.get());
}

std::shared_ptr<RsaPublicKey::Data> RsaPublicKey::data() const {
  axo_err::Assert(data_ && data_->key, "get rsa of dummy key pair");
  return data_;
}

RsaPrivateKey::RsaPrivateKey(size_t bits) {
  if (bits == kEmpty) return;
  // It takes up to seconds, and a user can ask for many keys at once: whatever else the process does goes first. Not
  // every process may take its own priority back, so the work has a thread to itself.
  auto made = std::async(std::launch::async, [bits] {
    setpriority(PRIO_PROCESS, 0, 19);
    KeyPtr key(EVP_RSA_gen(bits));
    if (!key) throw Fail("generate_rsa").add_param("length", static_cast<long>(bits));
    return key;
  });
  data_ = std::make_shared<Data>(Data{made.get()});
}

std::string pem_public::Encode(const RsaPublicKey& key) {
  EVP_PKEY* pair = Key(key);
  Bio out = Writer();
  const int written = PEM_write_bio_PUBKEY(out.get(), pair);
  return Finish(std::move(out), written, "public");
}

RsaPublicKey pem_public::Decode(const std::string& text) {
  EVP_PKEY* key = PEM_read_bio_PUBKEY(Reader(text).get(), nullptr, RefusePassPhrase, nullptr);
  return RsaPublicKey(Accept(key, OSSL_PKEY_PARAM_RSA_E, "public"));
}

std::string pem_private::Encode(const RsaPrivateKey& key) {
  EVP_PKEY* pair = Key(key);
  Bio out = Writer();
  const int written = PEM_write_bio_PrivateKey_traditional(out.get(), pair, nullptr, nullptr, 0, nullptr, nullptr);
  return Finish(std::move(out), written, "private");
}

RsaPrivateKey pem_private::Decode(const std::string& text) {
  EVP_PKEY* key = PEM_read_bio_PrivateKey(Reader(text).get(), nullptr, RefusePassPhrase, nullptr);
  return RsaPrivateKey(Accept(key, OSSL_PKEY_PARAM_RSA_D, "private"));
}

std::string crypt::Crypt(const RsaPublicKey& key, const std::string& data) {
  const Context context(EVP_PKEY_CTX_new(Key(key), nullptr));
  const size_t size = key.sigsize(), limit = size - RSA_PKCS1_PADDING_SIZE;
  if (data.size() > limit) throw Fail("toolong").add_param("limit", static_cast<long>(limit));
  if (EVP_PKEY_encrypt_init(context.get()) <= 0) throw Fail("encrypt");
  const auto block = Process(context, EVP_PKEY_encrypt, data, size);
  if (!block || block->size() != size) throw Fail("encrypt");
  return *block;
}

std::string crypt::Decrypt(const RsaPrivateKey& key, const std::string& block) {
  const Context context(EVP_PKEY_CTX_new(Key(key), nullptr));
  const size_t size = key.sigsize();
  if (block.size() != size) throw Fail("datasize").add_param("sigsize", static_cast<long>(size));
  if (EVP_PKEY_decrypt_init(context.get()) <= 0) throw Fail("decrypt");
  // Newer libraries answer a wrong key with random bytes unless told not to; older ones don't know the setting.
  EVP_PKEY_CTX_ctrl_str(context.get(), "rsa_pkcs1_implicit_rejection", "0");
  ERR_clear_error();
  const auto data = Process(context, EVP_PKEY_decrypt, block, size);
  if (!data) throw Fail("decrypt");
  return *data;
}

std::string sign::Calculate(const RsaPrivateKey& key, const std::string& data) {
  EVP_PKEY* pair = Key(key);
  const Digest digest(EVP_MD_CTX_new());
  size_t size = key.sigsize();
  std::string signature(size, '\0');
  if (EVP_DigestSignInit(digest.get(), nullptr, EVP_sha256(), nullptr, pair) <= 0 ||
      EVP_DigestSign(digest.get(), Bytes(signature), &size, Bytes(data), data.size()) <= 0) {
    throw Fail("sign");
  }
  signature.resize(size);
  return signature;
}

bool sign::Verify(const RsaPublicKey& key, const std::string& data, const std::string& signature) {
  EVP_PKEY* half = Key(key);
  const Digest digest(EVP_MD_CTX_new());
  const bool valid = EVP_DigestVerifyInit(digest.get(), nullptr, EVP_sha256(), nullptr, half) > 0 &&
                     EVP_DigestVerify(digest.get(), Bytes(signature), signature.size(), Bytes(data), data.size()) == 1;
  ERR_clear_error();
  return valid;
}

std::string ssh_public::Encode(const RsaPublicKey& key) {
  const EVP_PKEY* half = Key(key);
  return "ssh-rsa " + str::base64::Encode(SshField("ssh-rsa") + BNToString(Part(half, OSSL_PKEY_PARAM_RSA_E)) +
                                          BNToString(Part(half, OSSL_PKEY_PARAM_RSA_N)));
}

}  // namespace axo_crypto
