#pragma once
#include <libaxo/axocrypto.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <tvoapi/session.h>
#include <tvocommonbase/cert_accept.h>

#include <map>
#include <memory>
#include <string>

/// The store of certificates: files in /var/www/httpd-cert/OWNER, and what the panel keeps of them in memory. Other
/// modules never come here; they ask the function "sslcert.edit" for the paths.
namespace sslcert {

extern axo_log::Module logger;

/// Stands between owner and name in a certificate's identifier.
inline const std::string Separator = "%#%";

enum cert_type { existing, selfsigned };

/// "ssl_existing" or "ssl_selfsigned".
std::string CrtTypeToStr(cert_type type);

/// One certificate.
struct SSLCertParam {
  std::string crt;   // as it stands in its file
  std::string name;  // in Unicode
  std::string domain;
  std::string altname;  // the other names, between blanks
  /// Of the files that it has: "ssl_crt", "ssl_key", "ssl_cacrt", "ssl_crt_and_ca", "ssl_csr".
  StringMap paths;
  axo_date::DateTime dbefore, dafter;
  cert_type type = existing;

  axo_crypto::Cert GetSSLCert() const;
  operator axo_crypto::Cert() const { return GetSSLCert(); }

  /// The path and the text of one of its files; empty when it has no such file.
  std::string Path(const std::string& role) const;
  std::string Text(const std::string& role) const;
  /// All names that it covers, between blanks.
  std::string Names() const;

  /// Adds to the function's form whom it is for, and who issued it.
  void MakeCRTInfo(tvo_api::Session& ses, const std::string& func) const;
};

/// Whom a certificate of our own is for.
struct rdn {
  std::string code, state, org, department, domain, city, email, altnames;
};

/// The certificates of one owner, in the order of their names, and a position among them. All threads share that
/// position: whoever moves it and then uses it holds the lock around both.
///
///   axo_thread::SafeSection section(list->lock());
///   list->Assert(name);
///   list->Delete();
///
/// Changes check all their values before they touch a file, and are undone with the request.
class SSLUserCertList {
 public:
  explicit SSLUserCertList(const std::string& owner);
  virtual ~SSLUserCertList() = default;

  axo_thread::SafeLock& lock() const { return lock_; }
  const std::string& directory() const { return directory_; }

  /// Both return Eof.
  bool First();
  bool Next();
  bool Eof() const;
  /// The position stays when there is no such certificate; Assert then throws axo_err::Missed.
  bool Find(const std::string& name);
  void Assert(const std::string& name);
  SSLCertParam GetCertParam() const;
  /// Assert and GetCertParam in one.
  SSLCertParam Get(const std::string& name);

  /// Reads the owner's files again, leaving out what isn't a certificate with a key. The position is at the end then.
  void LoadUserCert();
  void CreateDir();
  /// Removes the owner's folder at once, if it holds nothing.
  void DropEmptyDir();

  /// Makes a key and a certificate signed with it, or stores those of somebody else's making; the chain may be empty.
  /// Both return the name in Unicode. They throw axo_err::Value with the name of what is wrong, and axo_err::Exists.
  std::string Add(std::string name, rdn& subject, const axo_date::DateTime& start, const axo_date::DateTime& end,
                  unsigned bits);
  std::string Add(std::string name, const std::string& crt, const std::string& key, const std::string& cacrt);

  /// A new certificate for the current one's key. Without a chain the old one stays. The position is at the end then.
  void EditCRT(const std::string& crt, const std::string& cacrt);
  /// Certificate, key and chain in place of the current one's.
  void HardReplace(const std::string& crt, const std::string& key, const std::string& cacrt);
  /// Deletes the current one and goes on to the next.
  void Delete();

  /// After a kill in the middle of a change, when the old files are back: unless the certificate is whole, removes
  /// those that the change has noted as new.
  void Repair(const std::string& name, const StringMap& facts);

 private:
  using Certs = std::map<std::string, SSLCertParam>;

  void RequireFree(const std::string& name, const std::string& object);
  std::string Store(const std::string& name, const std::string& crt, const std::string& key, const std::string& cacrt);
  void Note(const SSLCertParam& cert, StringMap facts = {}) const;

  mutable axo_thread::SafeLock lock_;
  Certs certs_;
  Certs::iterator position_ = certs_.end();
  const std::string directory_;
};

/// The lists of all owners. They are read once, and again only by their own changes.
class SSLCertList {
 public:
  SSLCertList() { LoadCert(); }
  virtual ~SSLCertList() = default;

  void LoadCert();
  /// An empty one for an owner without certificates. Throws axo_err::Value for what IsOwnerName refuses.
  std::shared_ptr<SSLUserCertList> GetUserCertList(const std::string& owner);

  /// Adds a row for each certificate that the caller may see and his filter lets pass. `columns` names the elements for
  /// "ssl_owner", "ssl_key", "ssl_name", "ssl_info", "ssl_type" and "ssl_dafter".
  void MakeList(tvo_api::Session& ses, const StringMap& columns);
  void MakeUserList(tvo_api::Session& ses, const StringMap& columns, const std::string& owner, bool user_view);

 private:
  axo_thread::SafeLock lock_;
  std::map<std::string, std::shared_ptr<SSLUserCertList>> lists_;
};

inline const std::string StoreRoot = "/var/www/httpd-cert";

extern SSLCertList* internal_ssllist;
/// For modules that depend on "sslcert".
SSLCertList* GetSslCertList();

/// Whether that can be the name of a folder in the store.
bool IsOwnerName(const std::string& owner);

/// To be asked before something new is stored, of which users may have any number: throws when the disk with that
/// folder is nearly full.
void RequireRoom(const std::string& folder);

/// Whether the user has a row and the caller may act for him; for callers above the level of users. What an administrator
/// has himself, with its keys, is for super administrators only.
bool Manages(const tvo_api::Session& ses, const std::string& user);

/// The names of the users whom he may act for.
StringVector ManagedUsers(const tvo_api::Session& ses);

/// The certificate that "elid" names: a user's own by its name, for others OWNER%#%NAME. Throws axo_err::Missed when a
/// reseller names a stranger's.
void GetUserName(const tvo_api::Session& ses, std::string& owner, std::string& name);

// What forms show of certificates and requests.

/// The subject's fields, and as "subjectAltName" the names that it covers beside its "CN".
StringMap GetCertSubjects(const axo_crypto::Cert& cert);
/// Adds a page with those fields to the function's form, if the reply has that.
void MakeInfo(tvo_api::Session& ses, const std::string& func, const StringMap& fields, const std::string& page);
void MakeInfo(tvo_api::Session& ses, const std::string& func, const axo_crypto::Request& request,
              const std::string& page);

}  // namespace sslcert
