#pragma once
#include <email/email.h>
#include <libaxo/axofile_attrs.h>
#include <libaxo/axolog.h>
#include <tvoapi/action.h>

#include <string>

namespace dkim {

inline axo_log::Module logger("email", "panvera");

std::string GetEximUser();

/// The domains' keys: DOMAIN.private, and DOMAIN.txt with the record for DNS. Callers hold the mail lock; a rollback
/// takes all changes back.
class Interface {
 public:
  /// By the panel's settings. Throws axo_user::Fail when the account that signs is missing.
  Interface();

  /// An empty property counts as missing. Throws axo_err::Missed for the domain.
  std::string GetDkimProp(const std::string& domain, const std::string& property, const std::string& otherwise) const;
  /// The value of the TXT record in that file, URL-encoded.
  std::string GetKeyData(const std::string& path) const;

  /// Makes a key unless the domain has one, or takes the one that a backup brings in the request's "dkim_key". Leaves
  /// its record in the request, for the hooks of DNS. Throws axo_err::Value for a selector or a length that can't be
  /// used.
  void Set(tvo_api::Session& ses, const email::Domain& domain) const;
  /// The domain's private key; empty without one.
  std::string Secret(const std::string& name) const;
  /// The labels below the domain at which its record stands, and that record's text; empty without a key.
  std::pair<std::string, std::string> Record(const email::Domain& domain) const;
  /// Drops the key, and asks those hooks to drop the record. Without a selector it is the stored one.
  void Delete(tvo_api::Session& ses, const email::Domain& domain, std::string selector) const;

  /// Takes selector and length from the domain's key files into its properties. False when one of the two is missing.
  bool Adopt(const email::Domain& domain) const;
  /// After a kill: files and lines stay only for a domain whose row says that it signs.
  void Repair(const std::string& name) const;

 private:
  std::string File(const std::string& name, const char* extension) const;
  void GenKey(const std::string& name, const std::string& selector, const std::string& bits) const;
  void TakeKey(const std::string& name, const std::string& selector, const std::string& bits,
               const std::string& pem) const;
  void AddLines(const std::string& name, const std::string& selector) const;
  void Remove(const std::string& name) const;

  const bool tables_;  // OpenDKIM signs, and not Exim
  const std::string keys_, generator_, account_;
  const axo_file::Attrs secret_;
};

/// Takes the object over.
void RegisterInterface(Interface* keys);
Interface* interface();

}  // namespace dkim
