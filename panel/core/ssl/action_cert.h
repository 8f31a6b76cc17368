#pragma once
#include <core/ssl/cert.h>
#include <libaxo/axoxml.h>

#include <string>

/// What the pages of certificates share with each other, and with those of signing requests.
namespace tvopriv_action_cert {

/// The certificate that a request names. Its owner's list is locked for as long as this lives.
struct Chosen {
  explicit Chosen(const tvo_api::Session& ses);

  std::string owner, name;
  const std::shared_ptr<sslcert::SSLUserCertList> list;

 private:
  axo_thread::SafeSection section_;
};

/// Keeps others from changing the owner's certificates until the request ends: an undo puts single files back, and
/// beside another key an old certificate would stop the web servers for everybody. To be called before Chosen is made.
void LockOwner(const tvo_api::Session& ses);

/// Tells the hooks of other modules which certificate has changed, and where its chain is now.
void AnnounceChange(tvo_api::Session& ses, const std::string& owner, const sslcert::SSLCertParam& cert);

/// Whether the caller is an administrator, or a customer who may have something under one of these limits.
bool MayHaveAny(const tvo_api::Authen& who, std::initializer_list<const char*> limits);

/// A user sees no column "owner" in a list, and no choice of owners in its filter: he must not learn who else there is.
void HideOwnerFromUsers(tvo_api::Session& ses);
void OfferOwnersToFilter(tvo_api::Session& ses, bool by_id);

/// Tells the backup of a type of objects, and of each row of their list that it asks for. `describe` adds the names.
using DescribeBackup = void (*)(const axo_xml::XmlNode& backup, const std::string& owner, const std::string& name);
void ListForBackup(tvo_api::Session& ses, const std::string& type, const std::string& list, DescribeBackup describe);

// Parts of the module's constructor.
void MakeAddWizard();
void MakeEvents();
void MakePassExecutor();

}  // namespace tvopriv_action_cert
