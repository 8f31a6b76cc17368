#pragma once
#include <web/aps/package.h>

#include <cstdint>

/// The pages of web applications: the catalogue, its refresh from a feed, and the wizard that installs into a site.
namespace tvopriv_action_aps {

using namespace aps_common;

/// Holds the progress id of the last refresh that had one.
inline const std::string ProgressIdFile = "var/.aps.cache.progressid";

// -- download.cpp

/// Fetches over HTTPS alone, from a server that proves its name. Returns the answer's status, or 0 when no whole answer
/// of at most `limit` bytes came; the file is good with 200.
int Download(const std::string& url, const std::string& path, int64_t limit, int seconds);
/// Makes sure that a version's package lies unpacked in its folder: all of it, or after an error none.
void APSInstall(Session& ses, const ApsCursor& version);
/// For the start after a kill: remove the folders of MkTmpFolder with that name, and what was being fetched.
void DropTemporary(const axo_file::safe::Folder& parent, const std::string& prefix);
void DropHalfUnpacked();

// -- catalog.cpp

void AddCatalogPages();
/// Replaces the map by version and id of the rows that the query finds in a reply of "aps.catalog.apps".
void GetApsMapByXpath(const axo_xml::Xml& reply, const std::string& xpath, StringMap& versions);
/// That reply for an application.
axo_xml::Xml ListVersions(const std::string& name);

// -- refresh.cpp

void AddRefresh();
/// Starts a refresh in the background, until one has succeeded.
void AutoupApsRepo();

// -- wizard.cpp

void AddWizardPages();
/// Administrators, and those who may have sites.
bool CheckWizAccess(const tvo_api::Authen& who);
/// Whether the caller sees a site.
bool CheckDomainCount(const Session& ses);
/// The version that a request is about. For all but administrators one that isn't enabled is missing.
ApsCursor GetVersionForWiz(Session& ses);
/// Its description; the package is fetched if need be.
ApplicationPtr GetInstanceForWiz(Session& ses);
void SetWizardTitle(Session& ses);
/// The form of the request's site, as its owner sees it.
axo_xml::XmlNode SiteForm(const Session& ses);
/// What the panel keeps of one of the owner's database users; empty when nothing.
std::string StoredPassword(const Session& ses, const std::string& owner, const std::string& server,
                           const std::string& user);

// -- execute.cpp

void AddExecuteStep();
/// Where the wizard leads when a package's script has failed.
inline const std::string AfterFailure = "func=problems";
/// Makes final all that the request has done so far. What it does next is a unit of work of its own.
void CommitSoFar(const Session& ses);
/// Deletes one of the owner's databases (type "db") or one of its users. What isn't there is passed over.
void CleenUpDBData(const Session& ses, const std::string& type, const std::string& owner, const std::string& db,
                   const std::string& user);

// -- user_catalog.cpp

void AddUserCatalog();
/// Ends the request in another form, about that element. An empty site or owner is left out.
void GoTo(Session& ses, const std::string& func, const std::string& elid, const std::string& site,
          const std::string& owner);

// -- site_events.cpp, backup.cpp

void AddSiteEvents();
void AddBackup();

// For modules outside: nothing in this repository calls these.

/// CleenUpDBData for what the parameters "newdb", "newuser" and "db_for_user" name.
void CheckAndCleen(const Session& ses, const std::string& owner);

}  // namespace tvopriv_action_aps
