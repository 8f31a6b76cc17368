#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/reshandle.h>

#include <iosfwd>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct gnutls_pcert_st;
struct gnutls_privkey_st;

/// Who may reach a path and all below it: addresses in a form that axo_net::IpRange reads.
struct AccessRule {
  enum Mode : int { Allow = 0, Deny = 1 };

  std::string path;  // as in the request, without the first slash
  std::string range;
  int mode = Allow;
};

/// The mode that a rule's keyword in the configuration stands for.
int GetAccessMode(const std::string& key);

/// One address on which the front server listens, and all that holds for the requests that come in there. Most fields
/// are named as in the configuration file.
struct Binding {
  /// A certificate for some host names.
  class Sni {
   public:
    Sni();
    ~Sni();
    Sni(const Sni&) = delete;
    Sni& operator=(const Sni&) = delete;

    /// Reads the two files. False when one can't be read or holds something else; whether they belong together is found
    /// by the first client.
    bool Load();

    std::string domain_cert;  // the server's certificate, then its chain
    std::string domain_key;
    unsigned count = 0;
    std::vector<gnutls_pcert_st> certs;
    gnutls_privkey_st* key = nullptr;
  };

  /// Begins with what the command line says for all.
  explicit Binding(const StringMap& options);

  std::string ip;
  std::string cert;
  std::string certkey;
  std::string cacert;  // who signs client certificates
  std::string cgi;
  std::string status;
  int port;
  bool redirect;
  bool nochunked;
  bool sslauth_require = false;
  int timeout;
  ResHandle fd;  // a socket that listens already
  StringList allow_origin;
  std::string static_path;
  std::string ssl_cipher;
  std::list<AccessRule> access_rules;
  int ipmiproxy_startport = 0;
  int ipmiproxy_endport = 0;
  /// By host name, exact or beginning with "*."; the empty name stands for all others.
  std::map<std::string, std::shared_ptr<Sni>> sni;
};

using BindingList = std::vector<Binding>;

/// The default of Binding::ssl_cipher.
extern const char* const kDefaultCipher;

/// One line for each: "listening: 0.0.0.0:1500".
std::ostream& operator<<(std::ostream& out, const BindingList& bindings);

/// A self-signed certificate for this server, good for ten years, and its key.
std::pair<std::string, std::string> MakeCert();
/// The certificate of a server that has none: made when it is missing.
void CreateDefaultCert();
extern const char* const kDefaultKeyFile;
extern const char* const kDefaultCertFile;
