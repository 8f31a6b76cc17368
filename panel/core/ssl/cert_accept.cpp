#include <core/ssl/cert.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

namespace sslcert {

// Reads the text as the servers do, under the same settings of the system's TLS library.
bool ServersAccept(const std::string& text) {
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> server(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  const std::unique_ptr<BIO, decltype(&BIO_free)> in(BIO_new_mem_buf(text.data(), int(text.size())), BIO_free);
  char no_phrase[] = "";  // without one the library would ask a terminal
  bool accepted = server && in;
  ERR_clear_error();
  for (bool first = true; accepted; first = false) {
    const std::unique_ptr<X509, decltype(&X509_free)> cert(PEM_read_bio_X509(in.get(), nullptr, nullptr, no_phrase),
                                                           X509_free);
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
