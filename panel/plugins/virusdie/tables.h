#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/table.h>
#include <tvoapi/session.h>

#include <string>

/// The antivirus plug-in's tables. A look-up puts the cursor on the record that it finds.
///
/// CheckAccess lets administrators reach all records, and a hosting user his own. Resellers enter his account for that.
namespace plugin_virusdie {

/// "virusdie_usersettings": how a user's files are scanned. He chooses for the scans that he starts himself, an
/// administrator in the `Super` columns for all others.
class VDUserSettings : public axo_db::IdTable {
 public:
  VDUserSettings();
  bool FindByUser(const std::string& user_id);

  axo_db::ReferenceField User;
  axo_db::BoolField AutoCure, AutoDelete;
  axo_db::DateTimeField MaxAge;
  axo_db::StringField MaxSize;
  axo_db::BoolField SuperAutoCure, SuperAutoDelete;
  axo_db::DateTimeField SuperMaxAge;
  axo_db::StringField SuperMaxSize;
  axo_db::IntField MaxReports;  // that are kept; below 1 all of them
  axo_db::BoolField SendEmail;
  axo_db::StringField AxoUrl;  // the panel's address as the user knows it
};

/// "virusdie_userexcludes": what a user's scans pass over, by paths in his home.
class VDUserExcludes : public axo_db::IdTable {
 public:
  VDUserExcludes();
  bool CheckAccess(int level, const std::string& user_id) override;

  axo_db::ReferenceField User;
  axo_db::TextField FileName;
  axo_db::BoolField IsDirectory;
};

/// "virusdie_reports": a record for each scan, from its start on.
class VDReports : public axo_db::IdTable {
 public:
  VDReports();
  bool CheckAccess(int level, const std::string& user_id) override;
  /// Throws axo_err::Missed, and axo_err::Access for a report that isn't the caller's.
  void GetReportById(const tvo_api::Session& ses, const std::string& id);

  axo_db::ReferenceField User;
  axo_db::StringField FileName;      // the archive that the scanner makes
  axo_db::StringField JsonFileName;  // the panel's copy of its threats
  axo_db::BoolField PrevChecked;     // the archive was missing the last time
  axo_db::BoolField Processed;       // the archive has been read
  axo_db::DateTimeField Started;
  axo_db::IntField Duration, Files, Errors, Threats, Curable, Treated;
  axo_db::BoolField Reported;  // nobody is to get a mail about it any more
};

/// "virusdie_settings": the plug-in's own settings. See settings.h.
class VDSettings : public axo_db::CustomTable {
 public:
  VDSettings();
  /// Whether something changed. An empty value removes the record.
  bool Set(const std::string& name, const std::string& value);

  axo_db::StringField Name;
  axo_db::StringField Value;
};

/// "virusdie_signature": files that were sent to the vendor.
class VDSignaturesTable : public axo_db::IdTable {
 public:
  VDSignaturesTable();
  bool CheckAccess(int level, const std::string& user_id) override;
  bool FindByVdId(const std::string& vd_id);

  axo_db::ReferenceField User;
  axo_db::StringField FileName;
  axo_db::StringField Status;
  axo_db::DateTimeField SendDate;
  axo_db::StringField Type;
  axo_db::IntField Ticket;
  axo_db::IntField VdId;
};

/// "vd_webdomain_blacklist": a record for each site that was looked up.
class VDDomainBlacklist : public axo_db::IdTable {
 public:
  VDDomainBlacklist();
  bool CheckAccess(int level, const std::string& user_id) override;
  bool FindByWebdomainId(const std::string& webdomain_id);

  axo_db::ReferenceField User;
  axo_db::ReferenceField Webdomain;
  axo_db::IntField Status;
  axo_db::DateTimeField ScannedTime;
};

/// "vd_infected_page": pages of a site that the vendor found infected.
class VDInfectedPages : public axo_db::IdTable {
 public:
  VDInfectedPages();
  bool CheckAccess(int level, const std::string& user_id) override;
  bool FindByUrl(const std::string& url, const std::string& blacklist_id);

  axo_db::ReferenceField Blacklist;
  axo_db::StringField Url;
  axo_db::IntField ThreatId;
  axo_db::StringField ThreatName;
  axo_db::BoolField Suspicious;
  axo_db::TextField CodeFragment;
};

/// "vd_blacklist_databases": the blacklists that name a site.
class VDBlacklistDatabases : public axo_db::IdTable {
 public:
  VDBlacklistDatabases();
  bool FindByDatabase(const std::string& database, const std::string& blacklist_id);
  /// Deletes the site's other blacklists.
  void DeleteNotExisting(const StringSet& names, const std::string& blacklist_id);

  axo_db::ReferenceField Blacklist;
  axo_db::StringField Database;
  axo_db::StringField Result;
  axo_db::StringField Detail;
  axo_db::StringField UnblockUrl;
  axo_db::StringField UnblockEmail;
  axo_db::TextField UnblockInstructionsEn;
  axo_db::TextField UnblockInstructionsRu;
};

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

/// What belongs to one threat of a report: the key is its place there, and the report.
class ReportEntry : public axo_db::CustomTable {
 public:
  explicit ReportEntry(const std::string& name);

  axo_db::IntField RelIndex;
  axo_db::ReferenceField Report;
};

/// "virusdie_report_webent": the site in which the file lies. Only where there are sites.
class VDReportWebEnt : public ReportEntry {
 public:
  VDReportWebEnt();
  axo_db::ReferenceField Webdomain;
};

/// "virusdie_report_entstat": what has become of the threat since the scan.
class VDReportEntStat : public ReportEntry {
 public:
  VDReportEntStat();
  axo_db::IntField NewStatus;
};

/// Adds the query's current row to the node: a child for each column.
void FillNodeFromQuery(axo_xml::XmlNode node, const axo_db::QueryPtr& query);
/// Adds a child "elem" for each row.
void AddElemFromQuery(axo_xml::XmlNode node, const std::string& sql);

}  // namespace tvopriv_virusdie
