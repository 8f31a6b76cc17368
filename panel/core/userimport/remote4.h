#pragma once
#include "remote.h"

namespace tvopriv_action_userimport {

/// Moves users in from a server with the previous version.
class ImportAxo4Remote : public ImportAxo4Tools, public ImportRemote {
 public:
  explicit ImportAxo4Remote(const Session& ses)
      : ImportCommonTools("panvera4_remote"),
        ImportRemote(ses, {"panvera4", "user.enable", "user.disable", "shell", "disabled", "on", "wwwdomain"}) {}

 private:
  void CheckProduct() override;
  void ReadSource(Session& ses) override;
  StringMap AccountFrom(const axo_xml::Xml& form) override;
  void PlanObjects(Session& ses, bool certificates) override;
  void PlanZoneRecords(Session& ses) override;

  /// Only tells of names that are too long for this server.
  void CheckDatabaseUsers(Session& ses);
  void ReadNameServers();
  axo_xml::Xml PresetOf(const axo_xml::XmlNode& account);
  std::string PhpModeOf(const axo_xml::XmlNode& preset, const axo_xml::XmlNode& account) const;
  /// A list of the current user's; empty when this server has no function for such objects.
  axo_xml::Xml List(const std::string& func, const char* missed_key, const char* here);
  void AddRecords(const axo_xml::XPath& domains);
  void PlanSites(Session& ses, bool certificates);
  void PlanMail(Session& ses);
  void PlanJobs(Session& ses);

  bool has_resellers_ = false;
  bool has_dns_ = false;
  StringSet charsets_, php_modes_;  // that users may have here
  axo_xml::Xml zones_;              // the current user's, with their records
};

}  // namespace tvopriv_action_userimport
