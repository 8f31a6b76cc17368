#pragma once
#include "importer.h"

namespace tvopriv_action_userimport {

/// For the module's constructor: a panel that is killed during an import wakes those whom no task will wake.
void WakeUnfinished();
/// For the module's constructor: the tasks that ended with the server begin again, and wake their users in the end.
void ContinueCopying();

/// Moves users in from a server with this same panel.
class ImportAxo5Remote : public ImportCommonTools, public ImportRemoteTools {
 public:
  explicit ImportAxo5Remote(const Session& ses) : ImportCommonTools("panvera5_remote"), ImportRemoteTools(this, ses) {}

  void CheckAccess(Session& ses) override;
  void PrepareForm(Session& ses) override;
  void ValidateForm(Session& ses) override;
  void DoImport(Session& ses) override;
  std::string GetIpList(std::string sources, const std::string& separator) override;

  // Each plans the steps that make the current user's objects of one kind. Where they don't say otherwise, they read
  // these from the source themselves.
  void PrepareDNS5(Session& ses, axo_xml::XPath& domains, const StringSet& name_servers);
  void ImportDNSRecords5(Session& ses, axo_xml::XPath& records, const StringSet& source_addresses);
  /// Only tells of names that are too long for this server.
  void PrepareDB5(Session& ses);
  void PrepareSSL5(Session& ses, axo_xml::XPath& certs, StringSet& known);
  void PrepareCSR5(Session& ses, axo_xml::XPath& requests);
  void PrepareWWW5(Session& ses, axo_xml::XPath& domains, const StringSet& skip, const StringSet& certificates);
  void PrepareWWWRedirect5(Session& ses, axo_xml::XPath& sites, const StringSet& skip);
  void PrepareWWWErrPage5(Session& ses, axo_xml::XPath& sites, const StringSet& skip);
  void PrepareWWWDiraccess5(Session& ses, axo_xml::XPath& sites, const StringSet& skip);
  void PrepareEmailDom5(Session& ses, axo_xml::XPath& domains);
  void PrepareFtp5(Session& ses, axo_xml::XPath& accounts);
  void PrepareCron5(Session& ses);

 private:
  /// The source as a whole, read once.
  struct Source {
    StringSet name_servers;
    std::string home_dir;
  };
  struct Account {
    bool is_new = false;
    bool is_made = false;
    bool is_active = false;        // here, before this import
    bool certificates = false;     // he may have some here
    bool source_disabled = false;  // until this import
  };
  class Undo;

  void CheckProduct();
  Source ReadSource();
  /// Checks that files can come, before anything is made for them.
  void OpenShell(const Session& ses);
  /// Names the current user among the errors.
  void Refuse(const char* reason);
  /// False when the source can't be reached any more.
  bool Import(Session& ses, const Source& source, const StringMap& local_users);
  /// False when he stays where he is.
  bool TakeUser(Session& ses, Account& account);
  bool MakeUser(Session& ses, const axo_xml::Xml& form, Account& account);
  void ImportObjects(Session& ses, const Source& source, const Account& account);
  void AddRecords(const axo_xml::XPath& domains);
  /// A list of the current user's; empty when this server has no such objects.
  axo_xml::Xml List(const std::string& func, const std::string& missed_key);
  /// Whether the source's administrator sees such objects of his.
  bool HasAtSource(const std::string& func);
  axo_xml::XPath Completed(const axo_xml::Xml& list, const std::string& form, const std::string& key_field = "name");
  void HandOver(Session& ses, const Source& source, const Account& account);
  /// What stands below a site.
  struct Below {
    const char *list, *key, *missed, *object;
  };
  void PlanBelowSites(Session& ses, const axo_xml::XPath& sites, const StringSet& skip, const Below& kind);
  axo_xml::Xml Dump(const std::string& func, const std::string& name, const char* missed);
  void PlanMailboxes(Session& ses, const std::string& domain, const std::string& domain_id, bool is_here);

  std::string auth_id_;                      // the administrator's session there
  std::string user_auth_id_;                 // the current user's
  std::map<std::string, StringSet> owners_;  // at the source, by list
  StringList addresses_;
  std::unique_ptr<axo_rpc::SSH> shell_;  // none when no files are to come
  Undo* undo_ = nullptr;                 // belongs to the request's jobs
};

}  // namespace tvopriv_action_userimport
