// How the panel takes in what the scans have found.
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/act_as.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <climits>
#include <fstream>
#include <functional>
#include <mutex>
#include <set>
#include <sstream>

namespace tvopriv_virusdie {

using plugin_virusdie::VDReports;
using tvo_api::Session;
using tvo_db::GetCache;

namespace {

constexpr int Patience = 30;                // seconds for one member of an archive
constexpr int64_t LargestStats = 64 << 10;  // bytes

/// A scan's archive, which the customer can replace by anything at any time: only a program with his rights reads it.
class Archive {
 public:
  Archive(const UserCursor& user, const std::string& path) : user_(user), path_(path) {}

  /// Null when there is none any more.
  axo_file::safe::File Open() const {
    if (!path_.starts_with(user_->Home.AsString() + "/")) return {};  // the home has moved since
    const auto [folder, name] = safe_file::SplitAbsPath(user_, path_);
    if (!folder) return {};
    const tvo_user::ActAs customer{tvo_user::Account(user_->Name)};
    return folder.GetFile(name);
  }

  /// Writes as much of a member as is ever read, or nothing when the archive has none of that name. False when it is
  /// larger than it may be (0: any size will do), takes too long, or the archive is damaged.
  bool Extract(const std::string& member, std::ostream& out, int64_t limit) const {
    const std::string ident = GetRepIdentByFilename(path_), tar = axo_file::GetFullPath("tar");
    if (ident.empty()) return false;
    if (tar.empty()) throw axo_err::Missed("binary", "tar");
    axo_proc::Execute program({tar, "xzOf", "-", "--occurrence=1", axo_file::ConcatPath(ident, member)},
                              axo_proc::Execute::OutPipe);
    program.SetUser(user_->Name).SetTimeout(Patience).RedirectInTo(Open().fd());
    int64_t size = 0;
    for (char block[65536]; program.Out().read(block, sizeof block), program.Out().gcount() > 0;) {
      size += program.Out().gcount();
      if (limit > 0 && size > limit) {
        program.Terminate();
        AXO_LOG(logger, WARNING,
                "Report filesize is too big ('%s' > '%s') due to report_maxsize virusdie settings parameter",
                str::Str(size).c_str(), str::Str(limit).c_str());
        return false;
      }
      out.write(block, std::clamp<int64_t>(LongestList - size + program.Out().gcount(), 0, program.Out().gcount()));
    }
    const int status = program.Result();
    if (status < 0) {
      AXO_LOG(logger, WARNING, "The report '%s' can't be read in %d seconds", path_.c_str(), Patience);
      return false;
    }
    constexpr int NotFound = 2;  // or damaged
    if (status == 0 || (status == NotFound && size == 0)) return true;
    AXO_LOG(logger, WARNING, "The report '%s' is damaged: local tar error code %d", path_.c_str(), status);
    return false;
  }

 private:
  UserCursor user_;
  std::string path_;
};

bool FillRepStats(const std::string& content, VDReports& report) {
  AXO_DEBUG(logger, "Stats content:\n%s", content.c_str());
  const Json::Value stats = axo_rpc::ParseJson(content);
  if (!stats.isObject() || stats.empty()) return false;
  const std::pair<const char*, axo_db::IntField*> fields[] = {
      {"duration", &report.Duration}, {"errors", &report.Errors},   {"files", &report.Files},
      {"threats", &report.Threats},   {"curable", &report.Curable}, {"treated", &report.Treated}};
  for (const auto& [name, field] : fields)
    *field = static_cast<int>(std::min<uint64_t>(GetUIntVal(stats, name), INT_MAX));
  return true;
}

/// The sites in whose folders threats lie, by the threats' positions. Each becomes a row, while others wait for the
/// database, and a customer can put millions into a report of his own.
std::map<unsigned, int> FindSites(const std::string& threats, const std::string& user_id) {
  constexpr size_t most = 10000;  // the rest is shown without its site
  std::vector<std::pair<int, std::string>> sites;
  for (const auto row = GetCache()->Query("SELECT id, docroot FROM webdomain WHERE users=? ORDER BY id", user_id);
       !row->Eof(); row->Next())
    sites.emplace_back(row->AsInt(0), row->AsString(1));
  std::map<unsigned, int> found;
  std::ifstream file(threats);
  for (Records records(file); !sites.empty() && found.size() < most && records.Next();) {
    const std::string path = AsStringVal(records.record(), RecordFile);
    const auto site = std::ranges::find_if(sites, [&](const auto& s) { return LiesIn(s.second, path); });
    if (site != sites.end()) found[records.position()] = site->first;
  }
  return found;
}

/// Keeps the panel's copy of the threats, with the sites to which they belong.
void ProcessTreats(const std::string& threats, VDReports& report, const UserCursor& user) {
  std::ifstream file(threats);
  if (!Records(file).Next()) return;
  const bool with_sites = tvo_api::HasFeature("virusdie_web");
  const auto sites = with_sites ? FindSites(threats, user->Id) : std::map<unsigned, int>();

  const std::string place = axo_file::ConcatPath(axo_file::GetCurrentDir(), UserSecureDir(user),
                                                 "rep_" + GetRepIdentByFilename(report.FileName) + ".json");
  new axo_job::RemoveFile(place);
  axo_file::Move(threats, place);
  report.JsonFileName = place;
  if (!with_sites) return;
  const auto link = GetCache()->Get<VDReportWebEnt>();
  link->DbDelete("virusdie_reports=?", report.Id);
  for (const auto& [position, site] : sites) {
    link->New();
    link->RelIndex = static_cast<int>(position);
    link->Report = report.Id;
    link->Webdomain = site;
    link->Post();
  }
}

/// A report that is not there, or can't be read, gets a second chance: the disk may have been slow.
void Miss(VDReports& report) {
  if (report.PrevChecked) return report.Delete();
  report.PrevChecked = true;
  report.Post();
}

}  // namespace

bool LiesIn(const std::string& folder, const std::string& path) {
  const std::string base = folder.ends_with('/') ? folder : folder + "/";
  return path.size() > base.size() && path.starts_with(base) && (path + "/").find("/../") == std::string::npos;
}

class Virusdie::CollectReports : public tvo_api::ConstAction {
 public:
  explicit CollectReports(const Virusdie* list) : ConstAction("repcollect", axo_access::AccessAdmin, list) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    std::vector<std::pair<int, int>> read;
    if (const std::unique_lock alone(mutex_, std::try_to_lock); alone)
      read = Collect(ses);
    else
      AXO_DEBUG(logger, "%s", "repcollect already in process, skip it");
    // Whatever holds up a mail, the next reports come in meanwhile.
    for (const auto& [user, report] : read)
      plugin_virusdie::RunApart([&, &user = user, &report = report] {
        if (plugin_virusdie::CheckUserVDLimit(str::Str(user)))
          plugin_virusdie::SendUserEmailNotify(str::Str(user), report);
      });
    ses.Ok();
  }

 private:
  /// The users and reports that have come in.
  static std::vector<std::pair<int, int>> Collect(Session& ses) {
    std::vector<std::pair<int, int>> collected;
    std::map<int, std::set<int, std::greater<>>> waiting;
    for (const auto row = GetCache()->Query("SELECT id, users FROM virusdie_reports WHERE processed='off'");
         !row->Eof(); row->Next())
      waiting[row->AsInt(1)].insert(row->AsInt(0));
    for (const auto& [user_id, reports] : waiting) {
      const auto name = GetCache()->Query("SELECT name FROM users WHERE id=?", user_id)->Str();
      if (ScanActive(name) || InScanQueue(ses, name, false)) {
        AXO_DEBUG(logger, "Do not process user '%s' reports, due to active check", name.c_str());
        continue;
      }
      // Each is a transaction of its own: whatever is wrong with one, the others come in.
      for (const int id : reports) {
        bool read = false;
        plugin_virusdie::RunApart([&] { read = Import(str::Str(id)); });
        if (!read) continue;
        ses.NewNode("checked_user", name);
        collected.emplace_back(user_id, id);
      }
    }
    return collected;
  }

  /// Whether the report has come in. Nothing is written to the database before all has been read.
  static bool Import(const std::string& id) {
    const auto report = GetCache()->Get<VDReports>();
    if (!report->Find(id)) return false;  // deleted by now
    const UserCursor user = GetCache()->Get<tvo_db::User>(report->User);
    try {
      return Read(*report, user);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Failed to collect report for '%s'. Reason: %s", report->FileName.AsString().c_str(),
              e.what());
      throw;
    }
  }

  static bool Read(VDReports& report, const UserCursor& user) {
    const Archive archive(user, report.FileName);
    if (!archive.Open()) {
      Miss(report);
      return false;
    }
    std::ostringstream stats;
    const int64_t limit = str::Int64(plugin_virusdie::GetPropValue("report_maxsize", "536870912"));
    const std::string folder = UserSecureDir(user);
    axo_file::MkDir(folder);
    const axo_file::Tmp threats(axo_file::ConcatPath(folder, "new"));
    std::ofstream out(threats.path, std::ios::binary);
    if (!archive.Extract("stats.json", stats, LargestStats) || !archive.Extract("scan.json", out, limit)) {
      Miss(report);
      return false;
    }
    if (!out.flush()) throw axo_file::Fail("write", threats.path);
    if (!FillRepStats(stats.str(), report)) {
      report.Delete();
      return false;
    }
    ProcessTreats(threats.path, report, user);
    report.Processed = true;
    report.Post();
    CheckUserRepcount(user);
    return true;
  }

  mutable std::mutex mutex_;
};

namespace {

struct EventRepCollected : tvo_api::Event {
  EventRepCollected() : Event("virusdie.repcollect", "vd_blacklist_request", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_DEBUG(logger, "xml '%s'", ses.xml.Str().c_str());
    for (const auto& user : ses.xml.GetNodes("/doc/checked_user")) plugin_virusdie::ScanBlacklistForUser(user.Str());
  }
};

}  // namespace

void MakeCollection(const Virusdie* list) {
  new Virusdie::CollectReports(list);
  new EventRepCollected;
}

}  // namespace tvopriv_virusdie
