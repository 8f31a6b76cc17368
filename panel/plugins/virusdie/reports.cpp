// The reports of a user's scans, and where the threats of each lie.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/act_as.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using plugin_virusdie::VDReports;
using tvo_api::Session;
using tvo_db::GetCache;

// Either sign is enough. Without both, Details shows all threats of a report in its "files" row.
bool KnowsSites() {
  return tvo_api::HasFeature("virusdie_web") || axo_cf::FindOption("VirusdieNodeInstalled");
}

namespace {

void RemoveArchive(const UserCursor& user, const std::string& path) {
  user->GetHomeRelPath(path);  // must be one in the home
  const auto [folder, name] = safe_file::SplitAbsPath(user, path);
  if (!folder) return;
  // Runs under the user's account, as the archive lies in his home. What isn't reported as a file
  // under that name is left alone.
  tvo_user::ChangeAs(tvo_user::Account(user->Name), [&, &folder = folder, &name = name] {
    if (folder.Info(name).IsFile()) new axo_job::safe::RemoveFile(folder, name);
  });
}

}  // namespace

class Virusdie::UserReports::Details : public Below<tvo_api::ListAction> {
 public:
  explicit Details(const UserReports* list) : Below("details", axo_access::AccessUser, list) {}

  void List(Session& ses) const override {
    const std::string id = ses.Param("elid");
    const auto report = GetCache()->Get<VDReports>();
    report->GetReportById(ses, id);
    ses.NewNode("plid", id);
    ses.NewNode("plname", report->Started.AsString());
    // Starts with all threats and loses those of each site: of 10 threats, with 4 and 3 in two
    // sites, 3 remain for the "files" row.
    int left = report->Threats;
    if (KnowsSites()) {
      // The join leaves out sites that are gone or belong to another user by now, so their threats
      // stay in the remainder.
      const auto row = GetCache()->Query(
          "SELECT w.id, w.name, COUNT(*) FROM webdomain w INNER JOIN virusdie_report_webent vd ON w.id=vd.webdomain "
          "WHERE w.users=? AND vd.virusdie_reports=? GROUP BY w.id, w.name",
          report->User, report->Id);
      for (; !row->Eof(); row->Next()) {
        Add(ses, "webdomain", "web/" + row->AsString(0), str::puny::Decode(row->AsString(1)), row->AsInt(2));
        left -= row->AsInt(2);
      }
    }
    if (left > 0) Add(ses, "files", "files", "files", left);
  }

 private:
  static void Add(Session& ses, const char* type, const std::string& id, const std::string& name, int threats) {
    ses.NewElem();
    ses.AddChildNode("type", type);
    ses.AddChildNode("id", id);
    ses.AddChildNode("name", name);
    ses.AddChildNode("threats", str::Str(threats));
  }
};

Virusdie::UserReports::UserReports(const Virusdie* list) : Below("userreports", axo_access::AccessUser, list) {
  new Details(this);
}

void Virusdie::UserReports::List(Session& ses) const {
  const UserCursor user = Subject(ses);
  // An administrator is shown whose reports these are. The others are told of a running or waiting
  // scan, lose the button for a new one and get a page that renews itself. InScanQueue is called
  // with remove off, so that looking at the page leaves the queue as it is.
  if (ses.auth.level() >= axo_access::Admin) {
    ses.NewNode("plid", user->Name);
  } else if (ScanActive(user->Name) || InScanQueue(ses, user->Name, false)) {
    ses.NewBanner("virusdie_userrun", Session::Banner::Info);
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='userrun']");
    if (const auto page = ses.xml.GetNode("/doc/metadata")) page.SetProp("autoupdate", "30");
  }
  // NoteScan stores the row of a new scan with Processed off, so it doesn't appear here until that
  // has changed.
  const auto row = GetCache()->Query(
      "SELECT id, started, duration, errors, files, threats, curable, treated, reported FROM virusdie_reports "
      "WHERE users=? AND processed='on'",
      user->Id);
  for (; !row->Eof(); row->Next()) FillNodeFromQuery(ses.NewElem(), row);
}

void Virusdie::UserReports::Del(Session& ses, const std::string& id) const {
  const auto report = GetCache()->Get<VDReports>();
  // An id whose row is already gone is passed over without an error.
  if (!report->Find(id)) return;
  report->GetReportById(ses, id);
  // Both file names are read from the row, which is therefore deleted last. An empty name means
  // there is no file to remove.
  if (const std::string archive = report->FileName; !archive.empty())
    RemoveArchive(GetCache()->Get<tvo_db::User>(report->User), archive);
  if (const std::string threats = report->JsonFileName; !threats.empty() && axo_file::Exists(threats))
    new axo_job::RemoveFile(threats);
  report->Delete();
}

void MakeReports(const Virusdie* list) {
  // The list of reports is made first because the threats' actions take it as their parent.
  MakeThreats(new Virusdie::UserReports(list));
}

}  // namespace tvopriv_virusdie
