/*
 * Fills a Binding with its defaults, loads the certificates that clients choose by host name, and
 * makes a self-signed pair when a default file is missing. An Sni owns GnuTLS objects: its
 * constructor prepares the key, Load parses both files into it, and its destructor releases them.
 * Both file names must be set before Load. A Datum holds a file's bytes just as long as GnuTLS
 * needs to parse them.
 */
#include "binding.h"

#include <gnutls/abstract.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>

#include <filesystem>
#include <ostream>

namespace {

axo_log::Module logger("main", "core");

std::string Option(const StringMap& options, const std::string& name, const std::string& otherwise) {
  const auto found = options.find(name);
  return found == options.end() ? otherwise : found->second;
}

/// A file's content in the library's own memory.
class Datum {
 public:
  explicit Datum(const std::string& path) : loaded_(!gnutls_load_file(path.c_str(), &data_)) {}
  ~Datum() {
    if (loaded_) gnutls_free(data_.data);
  }
  Datum(const Datum&) = delete;

  explicit operator bool() const { return loaded_; }
  const gnutls_datum_t* get() const { return &data_; }

 private:
  // Must stay above loaded_: members are initialized in this order, and the call that sets loaded_
  // fills data_. The other way round, the braces here would wipe what was loaded.
  gnutls_datum_t data_{};
  bool loaded_;
};

}  // namespace

const char* const kDefaultCipher = "NORMAL:-VERS-SSL3.0:-3DES-CBC";
const char* const kDefaultKeyFile = "etc/manager.key";
const char* const kDefaultCertFile = "etc/manager.crt";

int GetAccessMode(const std::string& key) {
  AXO_DEBUG(logger, "Get access mode '%s'", key.c_str());
  return key == "allow_ip" ? AccessRule::Allow : AccessRule::Deny;
}

// The flags count by their mere presence, whatever their value.
Binding::Binding(const StringMap& options)
    : cgi(Option(options, "cgi", "cgi")),
      port(static_cast<int>(str::Int(Option(options, "port", "1500")))),
      redirect(options.contains("redirect")),
      nochunked(options.contains("nochunked")),
      timeout(static_cast<int>(str::Int(Option(options, "timeout", "600")))),
      ssl_cipher(kDefaultCipher) {}

Binding::Sni::Sni() {
  gnutls_privkey_init(&key);
}

Binding::Sni::~Sni() {
  gnutls_privkey_deinit(key);
  // By count, not by the vector's size: after a failed import the vector has elements, but count
  // is still 0.
  for (unsigned i = 0; i < count; ++i) gnutls_pcert_deinit(&certs[i]);
}

bool Binding::Sni::Load() {
  const Datum chain(domain_cert);
  if (!chain) return false;
  // Room for one first. A file with three certificates then fails with the short-buffer error and
  // sets size to 3, and the second call gets a vector of three.
  unsigned size = 1;
  certs.resize(size);
  int error = gnutls_pcert_list_import_x509_raw(certs.data(), &size, chain.get(), GNUTLS_X509_FMT_PEM,
                                                GNUTLS_X509_CRT_LIST_IMPORT_FAIL_IF_EXCEED);
  if (error == GNUTLS_E_SHORT_MEMORY_BUFFER) {
    certs.resize(size);
    error = gnutls_pcert_list_import_x509_raw(certs.data(), &size, chain.get(), GNUTLS_X509_FMT_PEM, 0);
  }
  if (error < 0) return false;
  // Set before the key is tried, so that the destructor frees the certificates even if Load fails
  // below.
  count = size;
  const Datum secret(domain_key);
  return secret && !gnutls_privkey_import_x509_raw(key, secret.get(), GNUTLS_X509_FMT_PEM, nullptr, 0);
}

std::ostream& operator<<(std::ostream& out, const BindingList& bindings) {
  for (const auto& binding : bindings)
    out << "listening: " << axo_net::QuoteIp(binding.ip) << ':' << binding.port << std::endl;
  return out;
}

std::pair<std::string, std::string> MakeCert() {
  axo_crypto::SelfSignCert cert(2048);
  cert.AddToSubject("CN", axo_net::GetHostName().substr(0, 64));  // a longer one, as clouds give, isn't taken
  // Sign comes last because the signature covers the subject, the dates and the extensions.
  cert.SetNotAfter(3650).AddToExtensions("basicConstraints", "CA:true").Sign();
  return {axo_crypto::x509::Encode(cert), axo_crypto::pem_private::Encode(cert.key())};
}

void CreateDefaultCert() {
  namespace fs = std::filesystem;
  std::error_code missing;
  // Or an administrator's link to files of another program, which has been removed since.
  const auto is_gone = [&](const char* path) { return fs::status(path, missing).type() == fs::file_type::not_found; };
  // One missing file is enough to replace both, as a new key doesn't fit an old certificate.
  if (is_gone(kDefaultKeyFile) || is_gone(kDefaultCertFile)) {
    AXO_LOG(logger, INFO, "%s", "Create new certificate files");
    const auto [cert, key] = MakeCert();
    // Should we be stopped in here, the next start must find one missing, not two that don't fit.
    axo_file::RemoveFile(kDefaultKeyFile);
    axo_file::RemoveFile(kDefaultCertFile);
    axo_file::Create(kDefaultKeyFile, key);
    axo_file::Write(kDefaultCertFile, cert);
  }
  // An administrator's own may have come with rights for everybody, and customers can open this folder.
  fs::permissions(kDefaultKeyFile, fs::perms::others_all, fs::perm_options::remove, missing);
  AXO_LOG(logger, INFO, "Use default cert. Key file '%s', Certificate file '%s'", kDefaultKeyFile, kDefaultCertFile);
}
