/*
 * Makes self-signed certificates and certificate requests with OpenSSL, and reads and writes
 * requests as PEM. Subject fields and extensions are collected as texts in Data and become OpenSSL
 * objects only when signing. A SelfSignCert is signed by an explicit call of Sign, a Request by
 * its first Encode; after that a Request takes no more fields. A decoded Request goes the other
 * way: it starts with the signed object, and its maps are filled from it when asked for.
 */
#include <libaxo/axocrypto/openssl.h>
#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <climits>
#include <ctime>

namespace axo_crypto {

using RequestPtr = std::unique_ptr<X509_REQ, Free<X509_REQ_free>>;

// A request made here has a key and texts first and gets its signed object later. A decoded one
// has the object from the start, and its key stays empty.
struct Request::Data {
  RequestPtr request;  // once signed
  StringMap extensions, subject;
  RsaPrivateKey key{RsaPrivateKey::kEmpty};
};

namespace {

using ExtensionPtr = std::unique_ptr<X509_EXTENSION, Free<X509_EXTENSION_free>>;
using ExtensionList = std::unique_ptr<STACK_OF(X509_EXTENSION), Free<[](STACK_OF(X509_EXTENSION) * list) {
                                        sk_X509_EXTENSION_pop_free(list, X509_EXTENSION_free);
                                      }>>;

// Extensions from their configuration texts.
ExtensionList MakeExtensions(const StringMap& texts) {
  // Without a context the library dies of values that refer to one, such as "dirName:section". An empty one refuses
  // them.
  X509V3_CTX context{};

  ExtensionList list(sk_X509_EXTENSION_new_null());
  for (const auto& [name, value] : texts) {
    // The name is OpenSSL's own and the value is written as in its configuration files, for
    // example basicConstraints with "CA:TRUE". An unknown name or a malformed value gives null.
    ExtensionPtr extension(X509V3_EXT_nconf(nullptr, &context, name.c_str(), value.c_str()));
    if (!extension || !sk_X509_EXTENSION_push(list.get(), extension.get())) throw Fail("extension");
    // The list owns the extension from here on; without the release it would be freed twice.
    extension.release();
  }
  return list;
}

// Each pair is appended as an entry of its own. OpenSSL must know the field name, such as CN, and
// accept the value: a country code C that isn't two characters long throws.
void AddFields(X509_NAME* name, const StringMap& fields) {
  for (const auto& [field, value] : fields) {
    if (!X509_NAME_add_entry_by_txt(name, field.c_str(), MBSTRING_UTF8,
                                    reinterpret_cast<const unsigned char*>(value.data()),
                                    static_cast<int>(value.size()), -1, 0)) {
      throw Fail("add_subject");
    }
  }
}

bool SetSerial(X509* cert) {
  const std::unique_ptr<BIGNUM, Free<BN_free>> number(BN_new());
  // The top bit is set, so the serial number has exactly 64 bits and is never zero. It is written
  // straight into the certificate's own serial field.
  return number && BN_rand(number.get(), 64, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) &&
         BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(cert));
}

// Brings a day count into the range of int. On a platform with 64-bit long, 3000000000 becomes
// 2147483647, and a negative number that was passed as size_t comes back as itself, so -1 means
// one day before signing.
int Days(size_t days) {
  return static_cast<int>(std::clamp<long>(static_cast<long>(days), INT_MIN, INT_MAX));
}

// Builds the whole request before it returns, so a failure leaves the caller's Data as it was. The
// signature covers the subject, the extensions and the public key and therefore has to come last.
RequestPtr SignedRequest(const StringMap& subject, const StringMap& extensions, EVP_PKEY* key) {
  RequestPtr request(X509_REQ_new());
  if (!request) throw Fail("init_x509_request");
  if (!X509_REQ_set_version(request.get(), X509_REQ_VERSION_1)) throw Fail("set_version");
  const std::unique_ptr<X509_NAME, Free<X509_NAME_free>> name(X509_NAME_new());
  AddFields(name.get(), subject);
  // The request takes a copy of the name, so the local one is still freed here.
  if (!X509_REQ_set_subject_name(request.get(), name.get())) throw Fail("set_subject");
  if (!extensions.empty() && !X509_REQ_add_extensions(request.get(), MakeExtensions(extensions).get())) {
    throw Fail("extension");
  }
  if (!X509_REQ_set_pubkey(request.get(), key) || !X509_REQ_sign(request.get(), key, EVP_sha256())) {
    throw Fail("requestsign");
  }
  return request;
}

}  // namespace

// Generates the key pair at once, which can take seconds. The certificate itself comes into being
// in Sign.
SelfSignCert::SelfSignCert(size_t bits) {
  data_->key = RsaPrivateKey(bits);
}

SelfSignCert& SelfSignCert::SetNotBefore(size_t days) {
  axo_err::Assert(data_ != nullptr, "set date for dummy certificate");
  data_->not_before_days = Days(days);
  return *this;
}

SelfSignCert& SelfSignCert::SetNotAfter(size_t days) {
  axo_err::Assert(data_ != nullptr, "set date for dummy certificate");
  data_->not_after_days = Days(days);
  return *this;
}

// A field given again replaces the earlier value.
SelfSignCert& SelfSignCert::AddToSubject(const std::string& field, const std::string& value) {
  axo_err::Assert(data_ != nullptr, "add subject for dummy certificate");
  data_->subject[field] = value;
  return *this;
}

SelfSignCert& SelfSignCert::AddToExtensions(const std::string& name, const std::string& value) {
  axo_err::Assert(data_ != nullptr, "add extensions for dummy certificate");
  data_->extensions[name] = value;
  return *this;
}

SelfSignCert& SelfSignCert::Sign() {
  axo_err::Assert(data_ != nullptr, "try to sign dummy certificate");
  axo_err::Assert(!data_->is_signed, "try to sign already signed certificate");
  // A new object each time: a failed attempt leaves nothing for the next one.
  CertPtr object(X509_new());
  X509* cert = object.get();
  if (!cert) throw Fail("init_x509");

  if (!data_->extensions.empty()) {
    // Extensions exist only from version 3 on; without them the certificate keeps the default
    // version 1.
    X509_set_version(cert, X509_VERSION_3);
    const ExtensionList list = MakeExtensions(data_->extensions);
    for (int i = 0; i < sk_X509_EXTENSION_num(list.get()); ++i) {
      if (!X509_add_ext(cert, sk_X509_EXTENSION_value(list.get(), i), -1)) throw Fail("extension");
    }
  }
  // Writes into the certificate's own subject, which must be complete before the next line copies
  // it as the issuer.
  AddFields(X509_get_subject_name(cert), data_->subject);
  if (!X509_set_issuer_name(cert, X509_get_subject_name(cert))) throw Fail("set_issuer");

  // Both dates count from the same moment, so the defaults of 0 and 365 days give a validity of
  // exactly 365 days.
  time_t now = time(nullptr);
  if (!X509_time_adj_ex(X509_getm_notBefore(cert), data_->not_before_days, 0, &now)) throw Fail("set_notbefore");
  if (!X509_time_adj_ex(X509_getm_notAfter(cert), data_->not_after_days, 0, &now)) throw Fail("set_notafter");
  if (!SetSerial(cert)) throw Fail("generate_serial");
  EVP_PKEY* pair = Key(data_->key);
  if (!X509_set_pubkey(cert, pair)) throw Fail("set_public");
  // Signing comes after all fields are set, since a later change would make the signature invalid.
  if (!X509_sign(cert, pair, EVP_sha256())) throw Fail("selfsign");

  // Data changes only after everything has succeeded. The flag then bars a second Sign and lets
  // the encoders accept the certificate.
  data_->cert = std::move(object);
  data_->is_signed = true;
  return *this;
}

RsaPrivateKey SelfSignCert::key() const {
  axo_err::Assert(data_ && !data_->key.empty(), "get keys from dummy certificate");
  return data_->key;
}

Request::Request(size_t bits) : data_(std::make_shared<Data>()) {
  data_->key = RsaPrivateKey(bits);
}

Request& Request::AddToSubject(const std::string& field, const std::string& value) {
  axo_err::Assert(data_ != nullptr, "add subject for dummy certificate");
  // The signed object can't take up later changes, so the map would no longer agree with what
  // Encode writes.
  axo_err::Assert(!data_->request, "add subject for signed certificate");
  data_->subject[field] = value;
  return *this;
}

Request& Request::AddToExtensions(const std::string& name, const std::string& value) {
  axo_err::Assert(data_ != nullptr, "add extensions for dummy certificate");
  axo_err::Assert(!data_->request, "add subject for signed certificate");
  data_->extensions[name] = value;
  return *this;
}

// Before signing this gives the fields added so far. For a decoded request the first call reads
// them from the object and keeps them.
const StringMap& Request::GetSubject() const {
  axo_err::Assert(data_ != nullptr, "get subject for dummy certificate");
  if (data_->request && data_->subject.empty()) {
    data_->subject = NameFields(X509_REQ_get_subject_name(data_->request.get()));
  }
  return data_->subject;
}

// The texts differ by origin: a request made here returns them as they were added, such as
// "digitalSignature", while a decoded one returns OpenSSL's printed form, "Digital Signature".
const StringMap& Request::GetExtensions() const {
  axo_err::Assert(data_ != nullptr, "get subject for dummy certificate");
  if (data_->request && data_->extensions.empty()) {
    // The library hands over a new list, which ExtensionList frees once the texts have been copied
    // out.
    data_->extensions = ExtensionTexts(ExtensionList(X509_REQ_get_extensions(data_->request.get())).get());
  }
  return data_->extensions;
}

// A decoded request has no private key, so asking for it is an AssertError.
RsaPrivateKey Request::key() const {
  axo_err::Assert(data_ && !data_->key.empty(), "get keys from dummy certificate");
  return data_->key;
}

std::string x509::Encode(const Request& request) {
  Request::Data* data = request.data_.get();
  axo_err::Assert(data, "encode dummy certificate");
  // Signs on the first call and keeps the result in Data, although the Request is const; later
  // calls write the same object. The key is needed only for signing, so a decoded request can be
  // encoded without one. When signing throws, nothing is stored and the texts can still be
  // changed.
  if (!data->request) data->request = SignedRequest(data->subject, data->extensions, Key(data->key));
  Bio out = Writer();
  if (!PEM_write_bio_X509_REQ(out.get(), data->request.get())) {
    throw Fail("encode").add_message("type", "request").add_param("format", "x509");
  }
  return Written(out.get());
}

Request x509::DecodeRequest(const std::string& text) {
  Request request;
  request.data_ = std::make_shared<Request::Data>();
  request.data_->request.reset(PEM_read_bio_X509_REQ(Reader(text).get(), nullptr, RefusePassPhrase, nullptr));
  if (!request.data_->request) throw Fail("decode").add_message("type", "request").add_param("format", "x509");
  return request;
}

}  // namespace axo_crypto
