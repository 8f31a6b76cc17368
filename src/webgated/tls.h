#pragma once
#include <gnutls/abstract.h>
#include <gnutls/x509.h>
#include <microhttpd.h>

#include <string>

#include "binding.h"

/// The connection's TLS session; null for a plain one.
gnutls_session_t TlsSession(MHD_Connection* connection);

/// Whether a server can show the first of these certificates with that key. Both are PEM.
bool FitTogether(const std::string& certificates, const std::string& key);

/// Lets head and body of a small answer leave together: half the packets, half the work. What is sent from here on
/// waits for Release, which comes with the end of the request. Does nothing when the client still owes us room.
void Collect(MHD_Connection* connection);
constexpr size_t kRecord = 16384;  // up to this size
void Release(MHD_Connection* connection);

/// 0 when the client has shown a certificate that one of the binding's authorities has signed, else why not.
unsigned VerifyClient(gnutls_session_t session);

/// A certificate of a handshake, as texts.
class ClientCert {
 public:
  /// Throws std::runtime_error.
  ClientCert();
  ~ClientCert();
  ClientCert(const ClientCert&) = delete;

  void Import(const gnutls_datum_t* der);

  std::string Serial() const;  // hexadecimal
  std::string Subject() const;
  std::string Issuer() const;
  time_t NotBefore() const;
  time_t NotAfter() const;
  int Version() const;

 private:
  gnutls_x509_crt_t cert_;
};

/// Certificates by host name. The library doesn't tell its callback for which server it asks, so each server gets a
/// callback of its own: there are eight.
class Sni {
 public:
  using Callback = gnutls_certificate_retrieve_function2*;

  /// Takes a free callback for the binding's names. Throws std::runtime_error when there is none left.
  explicit Sni(const Binding& binding);
  ~Sni();
  Sni(const Sni&) = delete;

  Callback callback() const;

 private:
  template <int N>
  static int SniCallbackTemplate(gnutls_session_t session, const gnutls_datum_t*, int, const gnutls_pk_algorithm_t*,
                                 int, gnutls_pcert_st** certs, unsigned* count, gnutls_privkey_t* key);
  static int SniCallback(const Binding& binding, gnutls_session_t session, gnutls_pcert_st** certs, unsigned* count,
                         gnutls_privkey_t* key);

  struct Slot {
    Callback callback;
    const Binding* owner;
  };
  static Slot m_data[8];

  Slot* slot_ = nullptr;
};
