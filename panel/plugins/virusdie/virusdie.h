#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <plugins/virusdie/tables.h>
#include <tvoapi/action_kinds.h>
#include <tvodb/user.h>

#include <memory>
#include <string>
#include <utility>

/// Scans of customers' files for malware. The list "virusdie" is the root of all functions; each area below it has a
/// source of its own.
///
/// A scan is a task that runs as the customer and leaves an archive in the folder "virusdie" of his home. He can write
/// there, so whatever lies in it is hostile.
namespace plugin_virusdie {

using UserCursor = std::shared_ptr<tvo_db::User>;

/// Whether the user may use the antivirus. Throws axo_err::Missed for an unknown id.
bool CheckUserVDLimit(const std::string& user_id);
/// Stores the request's address as the one at which the user gets notices. An empty one changes nothing.
void SetNotificationEmail(const tvo_api::Session& ses, const std::string& user);

/// A path in two parts: the base, and the rest without a slash at its start. Throws axo_err::Access for one that isn't
/// in the base.
std::pair<std::string, std::string> SplitBase(const std::string& base, const std::string& path);
/// With the user's home as the base.
std::pair<std::string, std::string> SplitHome(const UserCursor& user, const std::string& path);

/// Opens a file in the file manager, with the code in it marked. The folder may be empty.
void GoFile(tvo_api::Session& ses, const std::string& plid, const std::string& elid, const std::string& code);
/// Opens the vendor's description of a threat.
void ShowThreat(tvo_api::Session& ses, const std::string& threat_id);

/// Tells the user by mail what his report has found, if he wants that and there is something. Waits for the mail
/// server, so the caller must not have changed rows. Throws axo_err::Missed for an unknown user, and what the sending
/// throws.
void SendUserEmailNotify(const std::string& user_id, int report_id);
/// Makes the functions behind the mails, in the module's constructor.
void MakeNotices();

/// Has the vendor asked in the background which blacklists name the user's sites.
void ScanBlacklistForUser(const std::string& user);
/// The site's record, or an empty text when the user has none of that name.
std::string GetWebdomainIdByName(const std::string& site, const std::string& user_id);
/// The names as values of a query, between commas.
std::string EscapeDbSet(const StringSet& names);

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using plugin_virusdie::UserCursor;

/// The folder in a home that belongs to the scans.
inline const std::string ScanFolder = "virusdie";

/// Where the panel keeps the threats of a user's reports, relative to the installation.
std::string UserSecureDir(const UserCursor& user);

/// Whether the path leads to something below the folder, by its text alone.
bool LiesIn(const std::string& folder, const std::string& path);
/// Whether threats are kept apart by the sites in which they lie.
bool KnowsSites();

/// Whose data a request is about: a hosting user's own, and for administrators those of the user whom the parameter
/// names. Throws axo_err::Access for others, axo_err::Missed for an unknown name.
UserCursor Subject(const tvo_api::Session& ses, const std::string& param = "elid");

/// How the task runner knows a user's scan.
struct TaskParams {
  std::string command, id, queue;
};
TaskParams GetTaskParams(const std::string& user);
/// Whether a scan of the user waits or runs as a task.
bool ScanActive(const std::string& user);
/// The users who wait in the nightly round: each has a file there with the scanner's arguments.
inline const std::string QueueDir = "var/virusdie_queue";
/// Whether the user does. With `remove` an administrator takes him out unless his scan runs already, and the answer is
/// no.
bool InScanQueue(const tvo_api::Session& ses, const std::string& user, bool remove);
/// All whose scan runs, or waits in either place.
StringSet ScannedUsers();

/// The server's time zone as "+03:00".
std::string TimeOffset();
/// The name of a scan that began then; its archive is called so too.
std::string DateToFilename(const axo_date::DateTime& time);

/// The users and the state of their scans.
class Virusdie : public tvo_api::ExtListAction {
 public:
  Virusdie();

  /// Who may use the plug-in, apart from its settings page. The functions below the list ask it too.
  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(tvo_api::Session& ses) const override;
  void Resume(tvo_api::Session& ses, const std::string& user) const override;
  void Suspend(tvo_api::Session& ses, const std::string& user) const override;

  /// A user's settings, made with their defaults when he has none. Throws axo_err::Missed for anybody else.
  static std::shared_ptr<plugin_virusdie::VDUserSettings> GetSettingsByUser(const std::string& user);
  /// Deletes the user's oldest reports when he has more than are to be kept.
  static void CheckUserRepcount(const UserCursor& user);

  /// Writes what is not to be scanned into the scan folder, and returns the file's name.
  static std::string FlushExcludes(const UserCursor& user, const axo_file::safe::Folder& folder,
                                   const axo_file::Attrs& attrs);
  /// Makes the scan folder and the report's record, and returns the scanner's arguments as a line of shell.
  static std::string PrepareToScan(const tvo_api::Session& ses, const UserCursor& user);

  class Filter;
  class HappyFilter;
  class UserSettings;
  class UserExcludes;
  class UserRun;
  class UserGroupRun;
  class RunAll;
  class CollectReports;
  class UserReports;
  class VDSignatures;

 private:
  const Filter* filter_;
};

/// A function below the list, or below one that is: whoever may use that may use this.
template <class Kind>
class Below : public Kind {
 public:
  using Kind::Kind;
  bool CheckAccess(const tvo_api::Authen& who) const override { return this->parent()->CheckAccess(who); }
};

/// The reports of a user's scans.
class Virusdie::UserReports : public Below<tvo_api::StdListAction> {
 public:
  explicit UserReports(const Virusdie* list);
  void List(tvo_api::Session& ses) const override;
  void Del(tvo_api::Session& ses, const std::string& id) const override;

  class Details;
  class Threats;
};

// Make the functions of an area, in the module's constructor.
void MakeUserSettings(const Virusdie* list);
void MakeUserExcludes(const Virusdie* list);
void MakeScans(const Virusdie* list);
void MakeCollection(const Virusdie* list);
void MakeReports(const Virusdie* list);
void MakeThreats(const Virusdie::UserReports* list);
void MakeThreatActions(const tvo_api::Action* list);
void MakeSignatures(const Virusdie* list);
void MakeBlacklistCheck();
void MakeBlacklistPages(const Virusdie* list);
/// Hooks on the panel's pages of users, and the limits.
void MakeUserEvents();

/// Repairs that each installation needs once.
void FixUserSettingsTable();  // before the tables are registered
void VirusdieSettingsFix();
void VirusdieReportsFix();
void DownloadServerFix();
void AutoUpdateFix();
void VirusdieBlacklistDbFix();

}  // namespace tvopriv_virusdie
