#pragma once
#include <libaxo/axotypes.h>
#include <plugins/cloudflare/cloudflare_db.h>
#include <tvoapi/action_kinds.h>
#include <tvocommonbase/safethread.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

/// The plug-in's pages.
namespace tvopriv_cloudflare {

/// Hosting users alone have domains there.
inline constexpr axo_access::AccessMask OnlyUsers = 1u << axo_access::User;

/// The settings with the addresses of Cloudflare's pages for people.
inline constexpr char PartnersPageParam[] = "CloudFlarePartnersPage", LoginPageParam[] = "CloudFlareLoginPage",
                      CountriesPageParam[] = "CloudFlareCountriesPage";

/// The list "cloudflare": the caller's sites that could be served through Cloudflare, or are. An element is a site's
/// name in ASCII form. It is open, with all below it, to those who have linked an account.
class CloudFlare : public tvo_api::ListAction {
 public:
  CloudFlare();
  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(tvo_api::Session& ses) const override;

  /// Says in a reply to which domain it belongs.
  void AddPlid(tvo_api::Session& ses, const std::string& name) const;

  /// Gives a zone that Cloudflare has begun to serve the settings that suit its site here.
  void SendDefaultZoneSettings(const cloudflare_db::CFDomainCur& domain, const tvo_api::Session& ses) const;
  /// Adds those that follow from the site's own: how far it uses HTTPS.
  void GetDomainSettings(const tvo_api::Session& ses, const cloudflare_db::CFDomainCur& domain,
                         StringMap& settings) const;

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

/// The caller's account, and a domain of his. Null when he has none.
cloudflare_db::CFUserCur OwnAccount(const tvo_api::Session& ses);
cloudflare_db::CFDomainCur OwnDomain(const tvo_api::Session& ses, const std::string& name);
/// Those of his domains that "elid" names.
std::vector<cloudflare_db::CFDomainCur> Chosen(const tvo_api::Session& ses);

bool HasCFUser(const std::string& user);
/// Adds the names of a user's domains.
void GetCFDomainSet(StringSet& names, const std::string& user);

/// Leaves a notice for the next time when the user opens his list. `type` is "warning", "info" or "notify", `msg` a
/// message of the list.
void AddBanner(int user, const std::string& domain, const std::string& type, const std::string& msg);
/// Once the transaction has succeeded: tells the administrators and the owner that a domain, whose name servers are
/// Cloudflare's, was deleted here.
void ReportRemovedDomain(const std::string& owner, const std::string& domain);

/// The address of a user's site; empty when he has no such site.
std::string GetDomainIp(const std::string& user, const std::string& name);
/// The CNAME records, as pairs of names with their final dots, that lead a partial zone's visitors to Cloudflare.
std::vector<std::pair<std::string, std::string>> GetCnameList(const cloudflare_db::CFDomainCur& domain);
/// The panel knows no more than that the domain could be served there.
void SwitchOff(const cloudflare_db::CFDomainCur& domain);

/// The choices of a form's fields "ssl" and "security_level".
void SSLSelect(tvo_api::Session& ses);
void SecurityLevelSelect(tvo_api::Session& ses);

/// The name of the thread in which Cloudflare is told of records.
inline constexpr char RecordsThread[] = "cloudflare.records";

/// A transaction of its own in the background. What fails is logged, and the next one begins.
struct Unit : axo_thread::SafeThread {
  explicit Unit(std::function<void()> process) : process(std::move(process)) {}
  void Process() override { process(); }
  std::function<void()> process;
};

/// Tells Cloudflare in the background of the records that were saved in the panel's own zones, in their order. While it
/// is out of reach they wait for the next call.
void TellOfRecords();

// Parts of the module's constructor.
const CloudFlare& MakeDomains();
void MakeAccounts(const CloudFlare& list);
void MakeAdminList();
void MakeAddAndDelete(const CloudFlare& list);
void MakeRecords(const CloudFlare& list);
void MakeRecordEvents();
void MakePages(const CloudFlare& list);
void MakeFirewall(const CloudFlare& list);
void MakeZoneSettings(const CloudFlare& list);
void MakeCacheAndLog(const CloudFlare& list);
void MakeRefresh(const CloudFlare& list);
void MakeRemoval();

}  // namespace tvopriv_cloudflare
