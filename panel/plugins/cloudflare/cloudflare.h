#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action_kinds.h>

#include <string>

/// The plug-in's pages.
namespace tvopriv_cloudflare {

/// Hosting users alone have domains there.
inline constexpr axo_access::AccessMask OnlyUsers = 1u << axo_access::User;

/// The settings with the addresses of Cloudflare's pages for people.
inline constexpr char PartnersPageParam[] = "CloudFlarePartnersPage", LoginPageParam[] = "CloudFlareLoginPage";

/// The list "cloudflare": the caller's sites that could be served through Cloudflare, or are. An element is a site's
/// name in ASCII form. It is open, with all below it, to those who have linked an account.
class CloudFlare : public tvo_api::ListAction {
 public:
  CloudFlare();
  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(tvo_api::Session& ses) const override;

  /// Says in a reply to which domain it belongs.
  void AddPlid(tvo_api::Session& ses, const std::string& name) const;

 private:
  void ShowInfoBanners(tvo_api::Session& ses, const std::string& user) const;
  void GetUserDomains(const std::string& user) const;

  StringSet zones_;  // right below which the domains lie
};

/// A function below that list: class CFUserData : public Child<tvo_api::FormAction>.
template <class Kind>
class Child : public Kind {
 public:
  Child(const std::string& name, const CloudFlare& list) : Kind(name, OnlyUsers, &list), list_(list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return list_.CheckAccess(who); }

 protected:
  const CloudFlare& list_;
};

bool HasCFUser(const std::string& user);
/// Adds the names of a user's domains.
void GetCFDomainSet(StringSet& names, const std::string& user);

/// Leaves a notice for the next time when the user opens his list. `type` is "warning", "info" or "notify", `msg` a
/// message of the list.
void AddBanner(int user, const std::string& domain, const std::string& type, const std::string& msg);
/// Once the transaction has succeeded: tells the administrators and the owner that a domain, whose name servers are
/// Cloudflare's, was deleted here.
void ReportRemovedDomain(const std::string& owner, const std::string& domain);

// Parts of the module's constructor.
const CloudFlare& MakeDomains();
void MakeAccounts(const CloudFlare& list);
void MakeAdminList();
void MakeRemoval();

}  // namespace tvopriv_cloudflare
