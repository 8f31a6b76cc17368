#pragma once
#include "remote.h"

namespace tvopriv_action_userimport {

/// Moves users in from a server with this same panel.
class ImportAxo5Remote : public ImportRemote {
 public:
  explicit ImportAxo5Remote(const Session& ses)
      : ImportCommonTools("panvera5_remote"),
        ImportRemote(ses,
                     {"panvera5mintu", "user.resume", "user.suspend", "limit_shell", "active", "off", "webdomain"}) {}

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
  /// PHP's settings and extensions that he has chosen himself, for the versions that are here too.
  void PreparePhp5(Session& ses);
  void PrepareEmailDom5(Session& ses, axo_xml::XPath& domains, const StringSet& certificates);
  void PrepareFtp5(Session& ses, axo_xml::XPath& accounts);
  void PrepareCron5(Session& ses);

 private:
  void CheckProduct() override;
  void ReadSource(Session& ses) override;
  StringMap AccountFrom(const axo_xml::Xml& form) override;
  void PlanObjects(Session& ses, bool certificates) override;
  void PlanZoneRecords(Session& ses) override;

  /// A version of PHP that this server lacks would cost a customer his account, or a site.
  void FitPhpVersion(StringMap& params, const std::string& field, const axo_xml::Xml& form);
  void AddRecords(const axo_xml::XPath& domains);
  /// A list of the current user's; empty when this server has no such objects.
  axo_xml::Xml List(const std::string& func, const std::string& missed_key);
  /// Whether the source's administrator sees such objects of his.
  bool HasAtSource(const std::string& func);
  /// What stands below a site.
  struct Below {
    const char *list, *key, *missed, *object;
  };
  void PlanBelowSites(Session& ses, const axo_xml::XPath& sites, const StringSet& skip, const Below& kind);
  axo_xml::Xml Dump(const std::string& func, const std::string& name, const char* missed);
  void PlanMailboxes(Session& ses, const std::string& domain, const std::string& domain_id, bool is_here);
  /// How a box sorts its letters and answers them. The scripts that sort come with its files, and without the rules
  /// nobody would see them here, or could end them. `there` is its address at the source. They take the place of those
  /// here when the box `stays`.
  void PlanMailRules(Session& ses, const std::string& there, const std::string& address, bool stays, size_t& kept);

  axo_xml::Xml zones_;                       // the current user's, with their records
  std::map<std::string, StringSet> owners_;  // at the source, by list
};

}  // namespace tvopriv_action_userimport
