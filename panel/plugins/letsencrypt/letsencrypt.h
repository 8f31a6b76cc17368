#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/crypted.h>
#include <libaxo/db/table.h>
#include <tvoapi/session.h>

#include <memory>
#include <string>

/// Certificates from an ACME authority. The form puts a self-signed stand-by into the store and writes a row; the task
/// sbin/acmeorder.sh talks to the authority, and has the stand-by replaced. Each renewal is the same task again.
namespace letsencrypt {

/// The setting with the address of the authority's directory, and its default.
inline constexpr char DirectoryParam[] = "LetsencryptDirectory";
inline constexpr char DefaultDirectory[] = "https://acme-v02.api.letsencrypt.org/directory";

inline const std::string Separator = "%#%";  // between owner and name in the store's keys
inline const std::string Site = "webdomain", Mail = "emaildomain";

/// "letsencrypt_ssl": a row for each certificate of the store that comes from the authority.
class CertTable : public axo_db::IdTable {
 public:
  CertTable();

  /// False when that certificate is none of ours.
  bool FindCert(const std::string& owner, const std::string& name);
  std::string OwnerName() const;
  /// By which administrators name the certificate.
  std::string StoreKey() const { return OwnerName() + Separator + CertName; }
  /// Forgets the failures, and takes their report back.
  void ClearFailures();

  axo_db::ReferenceField User;
  axo_db::StringField CertName;
  axo_db::StringField Kind;        // Site or Mail
  axo_db::StringField DomainName;  // in ASCII form, as the names
  axo_db::TextField Aliases;       // all names that it is to cover, between blanks
  axo_db::CryptedField AcmeKey;    // of the last order; each has a new one
  axo_db::TextField CsrReq;
  axo_db::TextField Modulus;   // only carried from backup to backup
  axo_db::BoolField Verified;  // the authority has issued it for these names
  axo_db::StringField TimeStarted;
  axo_db::StringField CheckType;
  axo_db::BoolField CanRenew;
  axo_db::BoolField Awaited;     // its domain is to get it when it comes
  axo_db::StringField Replaces;  // unless the domain has another one than this by then
  axo_db::IntField Failures;     // in a row
  axo_db::LongField NextTry;     // seconds since the epoch
  axo_db::StringField Reason;    // of the last failure: a message
  axo_db::TextField Detail;      // and the authority's own words
};
using Cert = std::shared_ptr<CertTable>;
Cert GetCursor();

bool IsInStore(const std::string& owner, const std::string& name);

/// The names, in ASCII form, that the authority may be asked for on behalf of a user's site or mail domain, its own
/// first. None when the domain isn't his.
StringVector OwnNames(const std::string& user_id, const std::string& kind, const std::string& domain);

/// OwnNames of a certificate's domain, and those of its names that have got a site of their own which shows it, too,
/// such as "www." to lead visitors to the other name.
StringVector HeldNames(const CertTable& cert);

/// Leaves only names for which the caller may order a certificate. Those of the server itself are a super
/// administrator's to give; in a certificate that has them already, `held`, they stay.
void DropServersNames(const tvo_api::Session& ses, const std::string& held, StringVector& names);

/// The certificate that a site or a mail domain has now, or none.
std::string UsedCert(const std::string& kind, const std::string& domain);

/// The call of KIND.edit that has a row's domain use its certificate.
StringMap UseParams(const CertTable& cert);

/// Whether less than that part of its life is left, by default a third.
bool IsEnding(const CertTable& cert, int part = 3);

/// Starts the task at the commit; with `anew` in place of one that is under way.
void StartOrder(const CertTable& cert, bool anew);

// Parts of the module's constructor.
void MakeForm();
void MakeOrders();

}  // namespace letsencrypt
