/*
 * Reads certificates through OpenSSL, answers questions about them and writes them out as PEM or
 * PKCS12. A Cert works on a Data object that holds the X509 object and three maps; GetIssuer,
 * GetSubject and GetExtensions fill their map when it is empty and return a reference into it, so
 * the reference must not outlive Data. Encoding goes through Signed and needs a certificate that
 * was decoded or signed before. Failures throw Fail, which takes its text from OpenSSL's error
 * queue; the checks and the map builders clear that queue, or a later Fail would report an old
 * error.
 */
#include <libaxo/axocrypto/openssl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/x509v3.h>

#include <cctype>

namespace axo_crypto {
namespace {

std::string OneLine(const X509_NAME* name) {
  // Given a null buffer, OpenSSL allocates the text itself, so it has to go back through
  // OPENSSL_free.
  const std::unique_ptr<char, Free<[](char* text) { OPENSSL_free(text); }>> text(X509_NAME_oneline(name, nullptr, 0));
  return text ? text.get() : "";
}

std::string ShortName(const ASN1_OBJECT* object) {
  const int id = object ? OBJ_obj2nid(object) : NID_undef;
  // OpenSSL has a short name even for the undefined identifier, "UNDEF". It becomes an empty
  // string here, which the callers take as a sign to skip the entry.
  const char* name = id == NID_undef ? nullptr : OBJ_nid2sn(id);
  return name ? name : "";
}

// A time of the certificate; 1970 when it is cut off or missing, so that such a certificate counts as expired.
axo_date::DateTime ReadTime(const ASN1_TIME* time) {
  const std::string text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(time)), ASN1_STRING_length(time));
  const size_t year_digits = ASN1_STRING_type(time) == V_ASN1_UTCTIME ? 2 : 4;
  // Month, day, hour and minute take two digits each after the year, so a UTCTIME needs at least
  // 10 characters. The calls of pair below have no bounds check of their own and rely on this.
  if (text.size() < year_digits + 8) return axo_date::DateTime(time_t(0));
  const auto pair = [&](size_t at) { return (text[at] - '0') * 10 + (text[at + 1] - '0'); };

  tm fields{};
  if (year_digits == 2) {
    // Two digits cover 1950 to 2049: 49 gives 149, which is 2049, and 50 stays 50, which is 1950.
    fields.tm_year = pair(0) < 50 ? pair(0) + 100 : pair(0);
  } else {
    fields.tm_year = pair(0) * 100 + pair(2) - 1900;
  }
  fields.tm_mon = pair(year_digits) - 1;
  fields.tm_mday = pair(year_digits + 2);
  fields.tm_hour = pair(year_digits + 4);
  fields.tm_min = pair(year_digits + 6);
  const size_t seconds = year_digits + 8;
  // Seconds may be absent; tm_sec then stays 0.
  const auto digit = [&](size_t at) { return at < text.size() && std::isdigit(static_cast<unsigned char>(text[at])); };
  if (digit(seconds) && digit(seconds + 1)) fields.tm_sec = pair(seconds);
  fields.tm_isdst = -1;
  return axo_date::DateTime(text.back() == 'Z' ? timegm(&fields) : mktime(&fields));
}

// The library's certificate, ready to be written.
X509* Signed(const Cert::Data* data) {
  axo_err::Assert(data, "encode dummy certificate");
  // A new Cert already has an X509 object, though an empty one, so the flag and not the pointer
  // tells whether there is something to write.
  axo_err::Assert(data->is_signed, "certificate in not signed");
  return data->cert.get();
}

// A null key gives a file with the certificate alone. OpenSSL refuses a key that doesn't match the
// certificate, which ends in Fail.
std::string EncodePkcs12(X509* cert, EVP_PKEY* key) {
  Bio out = Writer();
  const std::unique_ptr<PKCS12, Free<PKCS12_free>> file(
      PKCS12_create(nullptr, nullptr, key, cert, nullptr, 0, 0, 0, 0, 0));
  if (!file || !i2d_PKCS12_bio(out.get(), file.get())) {
    throw Fail("encode").add_message("type", "cert").add_param("format", "PKCS12");
  }
  return Written(out.get());
}

}  // namespace

// A field that occurs twice, such as two OU entries, keeps its last value.
StringMap NameFields(const X509_NAME* name) {
  StringMap fields;
  for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
    const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
    const std::string field = ShortName(X509_NAME_ENTRY_get_object(entry));
    unsigned char* text = nullptr;
    const int size = ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(entry));
    if (size > 0 && !field.empty()) fields[field].assign(reinterpret_cast<char*>(text), size);
    // The library allocates even for an empty value; a negative size means that the conversion
    // failed and left nothing to free.
    if (size >= 0) OPENSSL_free(text);
  }
  ERR_clear_error();
  return fields;
}

// Of two extensions with the same name the first one counts. A null list has no elements for
// OpenSSL and gives an empty map.
StringMap ExtensionTexts(const STACK_OF(X509_EXTENSION) * extensions) {
  StringMap texts;
  for (int i = 0; i < sk_X509_EXTENSION_num(extensions); ++i) {
    X509_EXTENSION* extension = sk_X509_EXTENSION_value(extensions, i);
    const std::string name = ShortName(X509_EXTENSION_get_object(extension));
    if (name.empty() || texts.contains(name)) continue;
    Bio out = Writer();
    // Written throws on an empty buffer, so an extension that prints nothing must be caught here;
    // it stays in the map with an empty text.
    const bool printed = X509V3_EXT_print(out.get(), extension, 0, 0) && BIO_pending(out.get()) > 0;
    texts[name] = printed ? Written(out.get()) : "";
  }
  ERR_clear_error();
  return texts;
}

Cert::Cert() : data_(std::make_shared<Data>()) {
  data_->cert.reset(X509_new());
  if (!data_->cert) throw Fail("init_x509");
}

// Checks the signature alone, not the dates or names. X509_verify can also return a negative
// number on an error, which counts as not valid.
bool Cert::Verify(const RsaPublicKey& key) const {
  axo_err::Assert(data_ != nullptr, "verify dummy certificate");
  const bool valid = X509_verify(data_->cert.get(), Key(key)) == 1;
  ERR_clear_error();
  return valid;
}

bool Cert::VerifyPrivateKey(const RsaPrivateKey& key) const {
  axo_err::Assert(data_ != nullptr, "verify dummy certificate");
  const bool belongs = X509_check_private_key(data_->cert.get(), Key(key)) != 0;
  ERR_clear_error();
  return belongs;
}

std::string Cert::Issuer() const {
  axo_err::Assert(data_ != nullptr, "get issuer from dummy certificate");
  return OneLine(X509_get_issuer_name(data_->cert.get()));
}

std::string Cert::Subject() const {
  axo_err::Assert(data_ != nullptr, "get issuer from dummy certificate");
  return OneLine(X509_get_subject_name(data_->cert.get()));
}

// An empty map means "not read yet". A call before SelfSignCert::Sign finds no issuer and leaves
// the map empty, so the next call reads the certificate again.
const StringMap& Cert::GetIssuer() const {
  axo_err::Assert(data_ != nullptr, "get issuer from dummy certificate");
  if (data_->issuer.empty()) data_->issuer = NameFields(X509_get_issuer_name(data_->cert.get()));
  return data_->issuer;
}

// In a certificate under construction the map already holds what AddToSubject put there, and that
// is returned without a look at the X509 object.
const StringMap& Cert::GetSubject() const {
  axo_err::Assert(data_ != nullptr, "get subject from dummy certificate");
  if (data_->subject.empty()) data_->subject = NameFields(X509_get_subject_name(data_->cert.get()));
  return data_->subject;
}

axo_date::DateTime Cert::GetNotBefore() const {
  axo_err::Assert(data_ != nullptr, "get issuer from dummy certificate");
  return ReadTime(X509_get0_notBefore(data_->cert.get()));
}

axo_date::DateTime Cert::GetNotAfter() const {
  axo_err::Assert(data_ != nullptr, "get issuer from dummy certificate");
  return ReadTime(X509_get0_notAfter(data_->cert.get()));
}

const StringMap& Cert::GetExtensions() const {
  axo_err::Assert(data_ != nullptr, "get subject for dummy certificate");
  if (data_->extensions.empty()) data_->extensions = ExtensionTexts(X509_get0_extensions(data_->cert.get()));
  return data_->extensions;
}

Cert x509::Decode(const std::string& text) {
  Cert cert;
  // Replaces the empty object that the constructor made. RefusePassPhrase keeps OpenSSL from
  // asking for a pass phrase on the terminal when the text is encrypted.
  cert.data_->cert.reset(PEM_read_bio_X509(Reader(text).get(), nullptr, RefusePassPhrase, nullptr));
  if (!cert.data_->cert) throw Fail("decode").add_message("type", "cert").add_param("format", "x509");
  cert.data_->is_signed = true;
  return cert;
}

std::string x509::Encode(const Cert& cert) {
  X509* object = Signed(cert.data_.get());
  Bio out = Writer();
  if (!PEM_write_bio_X509(out.get(), object)) {
    throw Fail("encode").add_message("type", "cert").add_param("format", "x509");
  }
  return Written(out.get());
}

std::string pkcs12::Encode(const Cert& cert) {
  return EncodePkcs12(Signed(cert.data_.get()), nullptr);
}

std::string pkcs12::Encode(const Cert& cert, const RsaPrivateKey& key) {
  X509* object = Signed(cert.data_.get());
  axo_err::Assert(!key.empty(), "encode dummy key");
  return EncodePkcs12(object, Key(key));
}

}  // namespace axo_crypto
