#pragma once
#include <userimport/transport/bin_params.h>

#include "importer.h"

namespace tvopriv_action_userimport {

/// For the module's constructor: a panel that is killed during an import gives those their state back whose task has
/// not begun.
void WakeUnfinished();
/// Has an import end when its user is deleted.
void EndWithUsers();
/// The tasks that were killed begin again, and wake their users in the end. For the module's constructor.
void ContinueCopying();
/// The same, and what could not be given back at the start. For a thread of its own.
void ContinueAll();

/// Moves users in from another server, whichever version of the panel it has: first the account, then what belongs to
/// it, at last the task that brings files and databases.
class ImportRemote : public virtual ImportCommonTools, public ImportRemoteTools {
 public:
  void CheckAccess(Session& ses) override;
  void PrepareForm(Session& ses) override;
  void ValidateForm(Session& ses) override;
  void DoImport(Session& ses) override;
  std::string GetIpList(std::string sources, const std::string& separator) override;

 protected:
  /// How a version of the panel calls things.
  struct Version {
    const char* name;                    // for sbin/userimport
    const char *wakes, *suspends;        // its functions for a user
    const char* shell;                   // the field of a user's form that says whether he has one
    const char *state, *state_if_rests;  // the field that says whether he is active
    const char* sites;                   // its list of them
  };
  ImportRemote(const Session& ses, const Version& version) : ImportRemoteTools(this, ses), version_(version) {}

  StringVector OldServer(const Session& ses) const override;
  /// Refuses a panel from which nobody can be taken.
  virtual void CheckProduct() = 0;
  /// Asks what holds for all of its users.
  virtual void ReadSource(Session& ses) = 0;
  /// What this panel's form of a new user gets from that panel's.
  virtual StringMap AccountFrom(const axo_xml::Xml& form) = 0;
  /// Plans what the current user has there, except for the records of his zones.
  virtual void PlanObjects(Session& ses, bool certificates) = 0;
  /// Plans these, now that the zones are there.
  virtual void PlanZoneRecords(Session& ses) = 0;

  /// The usual ones there, as its panel writes them.
  void NoteNameServers(const std::string& names);
  /// The list's rows with what the current user sees in their forms.
  axo_xml::XPath Completed(const axo_xml::Xml& list, const std::string& form, const std::string& key_field = "name");

  /// Whether a site's folder there has any CGI programs, which end like this. So it is taken to have when nobody can
  /// look.
  bool HasPrograms(const std::string& root, const std::string& endings);
  /// Names the files there in which an administrator has written something for these sites of the current user.
  void TellOwnLines(const StringVector& sites);

  std::string auth_id_;       // the administrator's session there
  std::string user_auth_id_;  // the current user's
  std::string old_home_;      // his home there; empty when no files are to come
  StringSet name_servers_;
  StringSet same_users_;  // whose accounts here are to be taken for theirs

 private:
  struct Account {
    Account();

    userimport::BinParams task;  // what it has to know, once something has changed for the import
    bool is_new = false;
    bool is_made = false;
    bool rests = false;            // until all of him has come
    bool certificates = false;     // he may have some here
    bool source_disabled = false;  // until this import
  };
  class Undo;

  /// Checks that files can come, before anything is made for them.
  void OpenShell(const Session& ses);
  /// Names the current user among the errors.
  void Refuse(const char* reason);
  /// Here nobody gets a name below another customer's domain, but he keeps one that he has when that domain comes.
  StringVector LowerFirst(const StringVector& users) const;
  /// False when the source can't be reached any more.
  bool Import(Session& ses, const StringMap& local_users);
  /// False when he stays where he is.
  bool TakeUser(Session& ses, Account& account);
  bool MakeUser(Session& ses, const axo_xml::Xml& form, Account& account);
  void NoteOrigin();
  void ImportObjects(Session& ses, Account& account);
  void HandOver(Session& ses, Account& account);
  /// Writes down how he gets his state back, before anything is changed for the time of the copying. Returns the file.
  std::string NoteTask(const Session& ses, Account& account);

  /// Whether the account here has come from there, or the administrator says that it is the same customer's.
  bool IsHis(const std::string& user) const;

  const Version version_;
  std::string home_dir_;  // where homes lie there
  StringList addresses_;
  std::unique_ptr<axo_rpc::SSH> shell_;  // none when no files are to come
  Undo* undo_ = nullptr;                 // belongs to the request's jobs
};

}  // namespace tvopriv_action_userimport
