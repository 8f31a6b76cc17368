/*
 * Wraps the GnuTLS work of the web server: choosing a certificate by host name, checking and
 * reading client certificates, and sending small answers in one go. For the choice, an Sni object
 * reserves one of a fixed set of static callbacks for a binding. During a handshake that callback
 * finds its binding through the shared slot table and searches it for the requested name. Collect
 * and Release form a pair around an answer: the first holds back the session's output, the second
 * sends it.
 */
#include "tls.h"

#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <stdexcept>

namespace {

axo_log::Module logger("main", "core");

/// Reads a text of unknown length: the library says how much room it wants.
template <class Get>
std::string ReadText(Get get) {
  // The first call has no buffer and only fills in the size. The second call sets the size again,
  // and the text is cut to that.
  size_t size = 0;
  get(nullptr, &size);
  std::string text(size, '\0');
  if (size && get(text.data(), &size) < 0) return {};
  text.resize(size);
  return text;
}

std::string RequestedName(gnutls_session_t session) {
  char name[256];
  size_t size = sizeof(name);
  unsigned type = 0;
  // Any failure gives the empty name, be it that the client sent none or that it doesn't fit into
  // the buffer. Find then falls back to the first entry.
  return gnutls_server_name_get(session, name, &size, &type, 0) ? "" : std::string(name, size);
}

const Binding::Sni* Find(const Binding& binding, const std::string& name) {
  const auto& all = binding.sni;
  if (!name.empty()) {
    if (const auto exact = all.find(name); exact != all.end()) return exact->second.get();
    std::string parent = name;
    // For a.one.test this leaves one.test, which is compared with the wildcards below.
    str::GetWord(parent, '.');
    for (const auto& [key, sni] : all) {
      if (!key.starts_with("*.")) continue;
      const std::string domain = key.substr(2);
      // "*.one.test" matches one.test itself and names one label below it. For b.a.one.test the
      // parent is a.one.test, so it doesn't match.
      if (domain == name || domain == parent) return sni.get();
    }
  }
  // The empty name is the first one.
  return all.empty() ? nullptr : all.begin()->second.get();
}

}  // namespace

gnutls_session_t TlsSession(MHD_Connection* connection) {
  const auto* info = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_GNUTLS_SESSION);
  return info ? static_cast<gnutls_session_t>(info->tls_session) : nullptr;
}

bool FitTogether(const std::string& certificates, const std::string& key) {
  const auto datum = [](const std::string& text) {
    // The datum only points into the string, so the string must outlive it. The cast is needed
    // because the C structure has no const pointer.
    return gnutls_datum_t{reinterpret_cast<unsigned char*>(const_cast<char*>(text.data())),
                          static_cast<unsigned>(text.size())};
  };
  const gnutls_datum_t chain = datum(certificates), secret = datum(key);
  gnutls_certificate_credentials_t pair;
  if (gnutls_certificate_allocate_credentials(&pair)) return false;
  // Success can be a positive number too, so only a negative result counts as a misfit. The
  // library compares the key with the first certificate of the chain.
  const bool fit = gnutls_certificate_set_x509_key_mem(pair, &chain, &secret, GNUTLS_X509_FMT_PEM) >= 0;
  gnutls_certificate_free_credentials(pair);
  return fit;
}

void Collect(MHD_Connection* connection) {
  const gnutls_session_t session = TlsSession(connection);
  int unsent = 0;
  // Holds back only when the socket's send queue is empty, because Release doesn't wait for room.
  // If the queue can't be read, the answer goes out in the ordinary way.
  if (session && !ioctl(gnutls_transport_get_int(session), SIOCOUTQ, &unsent) && !unsent) gnutls_record_cork(session);
}

void Release(MHD_Connection* connection) {
  const gnutls_session_t session = TlsSession(connection);
  // The 0 means one attempt without waiting. The result is 0 when nothing was held back, the
  // number of bytes sent, or a negative error.
  const int sent = session ? gnutls_record_uncork(session, 0) : 0;
  if (!sent) return;
  const int socket = gnutls_transport_get_int(session), on = 1;
  // On Linux, setting TCP_NODELAY pushes out pending data even while TCP_CORK is on.
  if (sent > 0) {
    // The HTTP library may have told the system to wait for more.
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
  } else {
    // The socket was empty, so it all fits. Should it not, the client must not take a part for the whole.
    shutdown(socket, SHUT_RDWR);
  }
}

unsigned VerifyClient(gnutls_session_t session) {
  unsigned status = 0;
  // A check that can't be made at all, for instance because the client sent no certificate, counts
  // as an invalid one. So 0 is left for success alone.
  return gnutls_certificate_verify_peers2(session, &status) ? unsigned{GNUTLS_CERT_INVALID} : status;
}

ClientCert::ClientCert() {
  if (gnutls_x509_crt_init(&cert_)) throw std::runtime_error("Failed to initialize client certificate");
}

ClientCert::~ClientCert() {
  gnutls_x509_crt_deinit(cert_);
}

void ClientCert::Import(const gnutls_datum_t* der) {
  if (!der) throw std::runtime_error("Failed to retrieve client certificate chain");
  // One object holds one certificate.
  gnutls_x509_crt_deinit(cert_);
  gnutls_x509_crt_init(&cert_);
  // If this fails, cert_ is still an initialized object, which the destructor can release.
  if (gnutls_x509_crt_import(cert_, der, GNUTLS_X509_FMT_DER))
    throw std::runtime_error("Failed to import client certificate");
}

std::string ClientCert::Serial() const {
  // The serial number is raw bytes and may contain zeros, so it is encoded at its full length.
  return str::hex::Encode(
      ReadText([this](char* text, size_t* size) { return gnutls_x509_crt_get_serial(cert_, text, size); }));
}

std::string ClientCert::Subject() const {
  // Going through c_str() ends the text at the first zero byte, should the reported size include
  // the terminator.
  return ReadText([this](char* text, size_t* size) { return gnutls_x509_crt_get_dn(cert_, text, size); }).c_str();
}

std::string ClientCert::Issuer() const {
  return ReadText([this](char* text, size_t* size) { return gnutls_x509_crt_get_issuer_dn(cert_, text, size); })
      .c_str();
}

time_t ClientCert::NotBefore() const {
  return gnutls_x509_crt_get_activation_time(cert_);
}

time_t ClientCert::NotAfter() const {
  return gnutls_x509_crt_get_expiration_time(cert_);
}

int ClientCert::Version() const {
  return gnutls_x509_crt_get_version(cert_);
}

// ---- Certificates by host name

template <int N>
int Sni::SniCallbackTemplate(gnutls_session_t session, const gnutls_datum_t*, int, const gnutls_pk_algorithm_t*, int,
                             gnutls_pcert_st** certs, unsigned* count, gnutls_privkey_t* key) {
  // N is fixed at compile time and so tells which slot was meant. The slot needs its owner for as
  // long as a server uses this callback.
  return SniCallback(*m_data[N].owner, session, certs, count, key);
}

// Hands out pointers into the binding without copying, so the binding must outlive the handshakes.
// With no certificate to offer, -1 makes the handshake fail.
int Sni::SniCallback(const Binding& binding, gnutls_session_t session, gnutls_pcert_st** certs, unsigned* count,
                     gnutls_privkey_t* key) {
  const Binding::Sni* sni = Find(binding, RequestedName(session));
  if (!sni) return -1;
  // The library only reads them.
  *certs = const_cast<gnutls_pcert_st*>(sni->certs.data());
  *count = sni->count;
  *key = sni->key;
  return 0;
}

// The position in the table must equal the template number, since the callback looks up its owner
// by that number.
Sni::Slot Sni::m_data[8] = {{SniCallbackTemplate<0>, nullptr}, {SniCallbackTemplate<1>, nullptr},
                            {SniCallbackTemplate<2>, nullptr}, {SniCallbackTemplate<3>, nullptr},
                            {SniCallbackTemplate<4>, nullptr}, {SniCallbackTemplate<5>, nullptr},
                            {SniCallbackTemplate<6>, nullptr}, {SniCallbackTemplate<7>, nullptr}};

// Takes the first slot without an owner and keeps the binding's address, not a copy. A ninth
// object at the same time finds none and throws.
Sni::Sni(const Binding& binding) {
  for (Slot& slot : m_data) {
    if (!slot.owner) {
      slot.owner = &binding;
      slot_ = &slot;
      return;
    }
    AXO_DEBUG(logger, "SNI %p busy by %p", reinterpret_cast<void*>(slot.callback),
              static_cast<const void*>(slot.owner));
  }
  throw std::runtime_error("No free SNI callback left");
}

Sni::~Sni() {
  // From here on the next Sni may take the slot, so the server using this callback must have
  // stopped before.
  slot_->owner = nullptr;
}

Sni::Callback Sni::callback() const {
  return slot_->callback;
}
