#pragma once
#include <libaxo/axocrypto.h>
#include <libaxo/axoerr.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <string>

/// What the sources around the crypto library share.
namespace axo_crypto {

/// The library's first error in this thread; it and those after it are forgotten, so that the next failure tells its
/// own.
std::string SSLErrorText();

class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("crypto", object, SSLErrorText()) { set_report(); }
};

template <auto free>
struct Free {
  template <class T>
  void operator()(T* object) const {
    free(object);
  }
};
using Bio = std::unique_ptr<BIO, Free<BIO_free>>;
using KeyPtr = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;

/// A buffer to read a text from, which must outlive it, and one to write to. Written gives what it holds.
Bio Reader(const std::string& text);
Bio Writer();
std::string Written(BIO* writer);

/// The library's call for a pass phrase: there is none, and nobody to ask.
int RefusePassPhrase(char* buffer, int size, int writing, void* data);

struct RsaPublicKey::Data {
  KeyPtr key;
};

/// The library's key object; an empty key is an AssertError.
EVP_PKEY* Key(const RsaPublicKey& key);

/// Name fields and printed extensions of a certificate or a request.
StringMap NameFields(const X509_NAME* name);
StringMap ExtensionTexts(const STACK_OF(X509_EXTENSION) * extensions);

using CertPtr = std::unique_ptr<X509, Free<X509_free>>;

struct Cert::Data {
  CertPtr cert;
  StringMap subject, issuer, extensions;
  RsaPrivateKey key{RsaPrivateKey::kEmpty};       // of a certificate that we make
  int not_before_days = 0, not_after_days = 365;  // from the moment of signing
  bool is_signed = false;
};

}  // namespace axo_crypto
