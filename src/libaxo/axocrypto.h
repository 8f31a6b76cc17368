#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <string>

/// RSA keys, X.509 certificates and signing requests. Failures of the crypto library are axo_err::Error of type
/// "crypto"; an operation on an empty key or certificate is an AssertError. A pass phrase is never asked for.
namespace axo_crypto {

/// Makes the crypto library safe for threads. May be called any number of times.
void Init();

/// A key; copies share it.
class RsaPublicKey {
 public:
  struct Data;

  RsaPublicKey() = default;
  explicit RsaPublicKey(std::shared_ptr<Data> data) : data_(std::move(data)) {}
  virtual ~RsaPublicKey() = default;
  RsaPublicKey(const RsaPublicKey&) = default;
  RsaPublicKey& operator=(const RsaPublicKey&) = default;

  bool empty() const { return !data_; }

  /// Length of the key in bits, and of its signatures and cipher blocks in bytes.
  size_t size() const;
  size_t sigsize() const;

  std::shared_ptr<Data> data() const;

 protected:
  std::shared_ptr<Data> data_;
};

/// A key pair; does for its public half too.
class RsaPrivateKey : public RsaPublicKey {
 public:
  static constexpr size_t kEmpty = static_cast<size_t>(-1);

  /// Makes a new pair of that many bits, or an empty key.
  explicit RsaPrivateKey(size_t bits);
  explicit RsaPrivateKey(std::shared_ptr<Data> data) : RsaPublicKey(std::move(data)) {}
};

/// Keys as PEM text. Decode takes the first key of the text.
struct pem_public {
  static std::string Encode(const RsaPublicKey& key);
  static RsaPublicKey Decode(const std::string& text);
};
struct pem_private {
  static std::string Encode(const RsaPrivateKey& key);
  static RsaPrivateKey Decode(const std::string& text);
};

/// One block of sigsize() bytes for up to sigsize() - 11 bytes of data.
struct crypt {
  static std::string Crypt(const RsaPublicKey& key, const std::string& data);
  static std::string Decrypt(const RsaPrivateKey& key, const std::string& block);
};

/// Signatures over the SHA-256 digest. Verify never throws for a signature, however wrong.
struct sign {
  static std::string Calculate(const RsaPrivateKey& key, const std::string& data);
  static bool Verify(const RsaPublicKey& key, const std::string& data, const std::string& signature);
};

/// The key as sshd reads it from "authorized_keys", without a comment and a line end.
struct ssh_public {
  static std::string Encode(const RsaPublicKey& key);
};

/// A certificate. Copies share it; one thread at a time.
class Cert {
 public:
  struct Data;

  /// An empty certificate; x509::Decode fills one.
  Cert();
  Cert(const Cert&) = default;
  Cert(Cert&&) = default;
  Cert& operator=(const Cert&) = default;
  Cert& operator=(Cert&&) = default;
  virtual ~Cert() = default;

  /// Whether this key signed the certificate.
  virtual bool Verify(const RsaPublicKey& key) const;
  /// Whether the certificate is for this key.
  virtual bool VerifyPrivateKey(const RsaPrivateKey& key) const;

  /// Names in one line, such as "/C=DE/CN=example.com".
  virtual std::string Issuer() const;
  virtual std::string Subject() const;
  /// Names by field, such as "CN". The last of several equal fields counts. Valid as long as the certificate.
  virtual const StringMap& GetIssuer() const;
  virtual const StringMap& GetSubject() const;

  /// When it is valid, in local time.
  virtual axo_date::DateTime GetNotBefore() const;
  virtual axo_date::DateTime GetNotAfter() const;

  /// Printed extensions by name, such as "subjectAltName": "DNS:example.com, DNS:www.example.com".
  virtual const StringMap& GetExtensions() const;

 protected:
  friend struct x509;
  friend struct pkcs12;
  std::shared_ptr<Data> data_;
};

/// A certificate of our own: fill in, Sign once, then use as any other.
class SelfSignCert : public Cert {
 public:
  /// Makes a new key pair of that many bits. The certificate is valid from now on for a year.
  explicit SelfSignCert(size_t bits);

  /// Days from the moment of signing; may be negative.
  SelfSignCert& SetNotBefore(size_t days);
  SelfSignCert& SetNotAfter(size_t days);
  SelfSignCert& AddToSubject(const std::string& field, const std::string& value);
  /// The value is in the crypto library's configuration syntax, such as "CA:true" for "basicConstraints".
  SelfSignCert& AddToExtensions(const std::string& name, const std::string& value);
  SelfSignCert& Sign();

  RsaPrivateKey key() const;
};

/// A request for a certificate: ours, signed when it is first encoded, or one that was read. Copies share it.
class Request {
 public:
  struct Data;

  /// Makes a new key pair of that many bits.
  explicit Request(size_t bits);

  Request& AddToSubject(const std::string& field, const std::string& value);
  Request& AddToExtensions(const std::string& name, const std::string& value);

  const StringMap& GetSubject() const;
  const StringMap& GetExtensions() const;

  /// The new key pair; a request that was read has none.
  RsaPrivateKey key() const;

 private:
  friend struct x509;
  Request() = default;
  std::shared_ptr<Data> data_;
};

/// Certificates and requests as PEM text. Decode takes the first one of the text.
struct x509 {
  static Cert Decode(const std::string& text);
  static std::string Encode(const Cert& cert);
  static Request DecodeRequest(const std::string& text);
  static std::string Encode(const Request& request);
};

/// A certificate, or one with its key, as a PKCS#12 file without a password.
struct pkcs12 {
  static std::string Encode(const Cert& cert);
  static std::string Encode(const Cert& cert, const RsaPrivateKey& key);
};

}  // namespace axo_crypto
