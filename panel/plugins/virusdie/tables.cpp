#include <libaxo/axoaccess.h>
#include <plugins/virusdie/tables.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/named_values.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace plugin_virusdie {
namespace {

using axo_db::IndexType;
using axo_db::ReferenceType;

const std::string DefaultMaxSize = "153600";

void SetDefault(axo_db::Field& field, const std::string& value) {
  field.info().default_value = value;
  field.info().has_default = true;
}

bool IsOwners(int level, const axo_db::Field& owner, const std::string& user_id) {
  return level >= axo_access::Admin || (level == axo_access::User && owner == user_id);
}

}  // namespace

VDUserSettings::VDUserSettings()
    : IdTable("virusdie_usersettings"),
      User(this, "users", ReferenceType::Cascade),
      AutoCure(this, "autocure"),
      AutoDelete(this, "autodelete"),
      MaxAge(this, "maxage"),
      MaxSize(this, "maxsize", 32),
      SuperAutoCure(this, "superautocure"),
      SuperAutoDelete(this, "superautodelete"),
      SuperMaxAge(this, "supermaxage"),
      SuperMaxSize(this, "supermaxsize", 32),
      MaxReports(this, "maxreports"),
      SendEmail(this, "sendvdemail"),
      AxoUrl(this, "axourl", 255) {
  SetDefault(MaxSize, DefaultMaxSize);
  SetDefault(SuperMaxSize, DefaultMaxSize);
  SetDefault(MaxReports, "10");
  MaxReports.info().nullable = false;
  AddIndex(IndexType::Unique, User);
}

bool VDUserSettings::FindByUser(const std::string& user_id) {
  return DbFind("users=?", user_id);
}

VDUserExcludes::VDUserExcludes()
    : IdTable("virusdie_userexcludes"),
      User(this, "users", ReferenceType::Cascade),
      FileName(this, "filename"),
      IsDirectory(this, "is_directory") {
  User.info().access_read = User.info().access_write = axo_access::AccessNone;
}

bool VDUserExcludes::CheckAccess(int level, const std::string& user_id) {
  return IsOwners(level, User, user_id);
}

VDReports::VDReports()
    : IdTable("virusdie_reports"),
      User(this, "users", ReferenceType::Cascade),
      FileName(this, "filename", 255),
      JsonFileName(this, "json_filename", 255),
      PrevChecked(this, "prevchecked"),
      Processed(this, "processed"),
      Started(this, "started"),
      Duration(this, "duration"),
      Files(this, "files"),
      Errors(this, "errors"),
      Threats(this, "threats"),
      Curable(this, "curable"),
      Treated(this, "treated"),
      Reported(this, "reported") {
  AddIndex(IndexType::Unique, User, FileName);
  AddIndex(IndexType::Plain, Processed);  // is asked for each minute
}

bool VDReports::CheckAccess(int level, const std::string& user_id) {
  return IsOwners(level, User, user_id);
}

void VDReports::GetReportById(const tvo_api::Session& ses, const std::string& id) {
  Assert(id);
  if (!CheckAccess(ses.auth.level(), ses.auth.ext("id"))) throw axo_err::Access(name(), id);
  const std::string owner = tvo_db::GetCache()->Get<tvo_db::User>(User.AsString())->Name;
  if (tvo_api::HiddenUsers(ses).Has(owner, axo_access::User)) throw axo_err::Missed(name(), id);
}

VDSettings::VDSettings() : CustomTable("virusdie_settings"), Name(this, "name", 255), Value(this, "value", 255) {
  Name.info().primary = true;
}

bool VDSettings::Set(const std::string& name, const std::string& value) {
  return tvo_db::SetNamedValue(*this, name, value);
}

VDSignaturesTable::VDSignaturesTable()
    : IdTable("virusdie_signature"),
      User(this, "users", ReferenceType::Cascade),
      FileName(this, "filename", 255),
      Status(this, "status", 255),
      SendDate(this, "senddate"),
      Type(this, "type", 16),
      Ticket(this, "ticket"),
      VdId(this, "vd_id") {
  User.info().nullable = true;
  AddIndex(IndexType::Unique, FileName);
}

bool VDSignaturesTable::CheckAccess(int level, const std::string& user_id) {
  return IsOwners(level, User, user_id);
}

bool VDSignaturesTable::FindByVdId(const std::string& vd_id) {
  return DbFind("vd_id=?", vd_id);
}

VDDomainBlacklist::VDDomainBlacklist()
    : IdTable("vd_webdomain_blacklist"),
      User(this, "users", ReferenceType::Cascade),
      Webdomain(this, "webdomain", ReferenceType::Cascade),
      Status(this, "status"),
      ScannedTime(this, "scanned_time") {
  // A reference to a table that isn't there would keep every user from being deleted.
  if (!tvo_api::HasFeature("web")) Webdomain.info().ref_table.clear();
  AddIndex(IndexType::Unique, Webdomain);
}

bool VDDomainBlacklist::CheckAccess(int level, const std::string& user_id) {
  return IsOwners(level, User, user_id);
}

bool VDDomainBlacklist::FindByWebdomainId(const std::string& webdomain_id) {
  return DbFind("webdomain=?", webdomain_id);
}

VDInfectedPages::VDInfectedPages()
    : IdTable("vd_infected_page"),
      Blacklist(this, "vd_webdomain_blacklist", ReferenceType::Cascade),
      Url(this, "url", 255),
      ThreatId(this, "threat_id"),
      ThreatName(this, "threat_name", 255),
      Suspicious(this, "suspicious"),
      CodeFragment(this, "code_fragment") {}

bool VDInfectedPages::CheckAccess(int level, const std::string& user_id) {
  if (level >= axo_access::Admin) return true;
  const auto site = tvo_db::GetCache()->Get<VDDomainBlacklist>();
  return site->Find(Blacklist) && site->CheckAccess(level, user_id);
}

bool VDInfectedPages::FindByUrl(const std::string& url, const std::string& blacklist_id) {
  return DbFind("url=? AND vd_webdomain_blacklist=?", url, blacklist_id);
}

VDBlacklistDatabases::VDBlacklistDatabases()
    : IdTable("vd_blacklist_databases"),
      Blacklist(this, "vd_webdomain_blacklist", ReferenceType::Cascade),
      Database(this, "blacklist_database", 255),
      Result(this, "result", 255),
      Detail(this, "detail", 255),
      UnblockUrl(this, "unblock_url", 255),
      UnblockEmail(this, "unblock_email", 255),
      UnblockInstructionsEn(this, "unblock_instructions_en"),
      UnblockInstructionsRu(this, "unblock_instructions_ru") {}

bool VDBlacklistDatabases::FindByDatabase(const std::string& database, const std::string& blacklist_id) {
  return DbFind("blacklist_database=? AND vd_webdomain_blacklist=?", database, blacklist_id);
}

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

ReportEntry::ReportEntry(const std::string& name)
    : CustomTable(name), RelIndex(this, "rel_index"), Report(this, "virusdie_reports", axo_db::ReferenceType::Cascade) {
  RelIndex.info().primary = Report.info().primary = true;
}

VDReportWebEnt::VDReportWebEnt()
    : ReportEntry("virusdie_report_webent"), Webdomain(this, "webdomain", axo_db::ReferenceType::Cascade) {}

VDReportEntStat::VDReportEntStat() : ReportEntry("virusdie_report_entstat"), NewStatus(this, "newstatus") {}

void FillNodeFromQuery(axo_xml::XmlNode node, const axo_db::QueryPtr& query) {
  for (int column = 0; column < query->ColCount(); ++column)
    node.AppendChild(query->ColName(column), query->AsString(column));
}

void AddElemFromQuery(axo_xml::XmlNode node, const std::string& sql) {
  for (const auto query = tvo_db::GetCache()->Query(sql); !query->Eof(); query->Next())
    FillNodeFromQuery(node.AppendChild("elem"), query);
}

}  // namespace tvopriv_virusdie
