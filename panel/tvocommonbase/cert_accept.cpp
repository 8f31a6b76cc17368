#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <tvocommonbase/cert_accept.h>

#include <memory>

namespace sslcert {
namespace {

char NoPhrase[] = "";  // without one the library would ask a terminal

auto Reader(const std::string& text) {
  return std::unique_ptr<BIO, decltype(&BIO_free)>(BIO_new_mem_buf(text.data(), int(text.size())), BIO_free);
}

/// Also one of the kind "TRUSTED CERTIFICATE": a server would take it for the site's own.
auto NextCert(BIO* in) {
  return std::unique_ptr<X509, decltype(&X509_free)>(PEM_read_bio_X509_AUX(in, nullptr, nullptr, NoPhrase), X509_free);
}

/// None with a pass phrase, not even an empty one: its owner says how long each try takes, and the servers would all try.
auto ReadKey(const std::string& text) {
  const auto refuse = [](char*, int, int, void*) { return -1; };
  return std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>(
      PEM_read_bio_PrivateKey(Reader(text).get(), nullptr, refuse, nullptr), EVP_PKEY_free);
}

}  // namespace

bool HoldsIssuer(const std::string& chain, const std::string& crt) {
  const auto issued = NextCert(Reader(crt).get());
  const auto in = Reader(chain);
  while (const auto cert = NextCert(in.get()))
    if (issued && X509_check_issued(cert.get(), issued.get()) == X509_V_OK) return true;
  ERR_clear_error();
  return false;
}

std::optional<bool> KeyFits(const std::string& crt, const std::string& key) {
  const auto cert = NextCert(Reader(crt).get());
  const auto pair = ReadKey(key);
  std::optional<bool> fits;
  if (pair && (EVP_PKEY_is_a(pair.get(), "RSA") || EVP_PKEY_is_a(pair.get(), "EC")))
    fits = cert && X509_check_private_key(cert.get(), pair.get());
  ERR_clear_error();
  return fits;
}

bool IsSlow(const std::string& key) {
  constexpr int LongestKey = 4096, LongestText = 4096;
  const auto pair = ReadKey(key);
  ERR_clear_error();
  // The exponents of a hand-made key can be as long as he likes.
  return pair && (EVP_PKEY_get_bits(pair.get()) > LongestKey || i2d_PrivateKey(pair.get(), nullptr) > LongestText);
}

// Reads the text as the servers do, under the same settings of the system's TLS library.
bool ServersAccept(const std::string& text) {
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> server(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  const auto in = Reader(text);
  bool accepted = server && in;
  ERR_clear_error();
  for (bool first = true; accepted; first = false) {
    const auto cert = NextCert(in.get());
    if (!cert) {
      accepted = !first && ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
      break;
    }
    accepted =
        first ? SSL_CTX_use_certificate(server.get(), cert.get()) : SSL_CTX_add1_chain_cert(server.get(), cert.get());
  }
  ERR_clear_error();
  return accepted;
}

}  // namespace sslcert
