// What can be done about a threat that a scan has found.
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream_misc.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/act_as.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <climits>
#include <fstream>
#include <sstream>

namespace plugin_virusdie {

using tvo_api::Session;

// Lets a user act on one threat that a scan report names. RecordAssertByElid turns a request's
// report and position into a Threat and checks its path against the owner's home, and the tasks
// work from that result. Cure, Restore and Delete touch the file first and then store a new state
// per report and position, which the threat list shows in place of the one in the report. The
// other tasks show the code or send the user on to another form or page, with every value
// URL-encoded into the query.
void GoFile(Session& ses, const std::string& plid, const std::string& elid, const std::string& code) {
  ses.Ok(Session::OkForm, "func=file.edit&elid=" + str::url::Encode(elid) + "&plid=" + str::url::Encode(plid) +
                              "&highlight_content=" + str::url::Encode(code));
}

// One trailing slash is cut from the configured site, so that a setting with or without it gives
// the same address: both "site/" and "site" lead to "site/verdicts/?id=7" for threat 7.
void ShowThreat(Session& ses, const std::string& threat_id) {
  const bool russian = ses.conn.lang() == "ru";
  std::string site = axo_cf::GetParam(russian ? "VirusdieThreatInfoSiteRu" : "VirusdieThreatInfoSite");
  if (site.ends_with('/')) site.pop_back();
  const std::string url = site + "/verdicts/?id=" + str::url::Encode(threat_id);
  AXO_DEBUG(logger, "go url '%s'", url.c_str());
  ses.Ok(Session::OkBlank, url);
}

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using tvo_api::Session;
using tvo_db::GetCache;

namespace {

constexpr int Patience = 120;              // seconds for a program that works on one file
// 4 << 20 is 4,194,304; RunAs hands this to ReadAtMost, so a talkative program can't fill the
// panel's memory.
constexpr size_t LongestOutput = 4 << 20;  // bytes

/// The threat that a request names by its report and its position there.
struct Threat {
  std::shared_ptr<plugin_virusdie::VDReports> report;
  UserCursor owner;
  unsigned position = 0;
  Json::Value record;
  std::string path;

  /// The other threats in that file.
  std::map<unsigned, ThreatDesc> Neighbours() const {
    // The report is opened and read anew on each call. The threat's own position is not among the
    // results, so callers that need it add it themselves.
    std::map<unsigned, ThreatDesc> threats;
    std::ifstream file(report->JsonFileName.AsString());
    FindRecordsBySameFilename(file, path, position, threats);
    return threats;
  }
  std::string PathInHome() const { return plugin_virusdie::SplitHome(owner, path).second; }
};

// Everything a task knows about a threat comes through here. A malformed number, a position that
// the report lacks and a path outside the owner's home all end in an exception, so no task runs on
// them.
Threat RecordAssertByElid(Session& ses) {
  const std::string elid = ses.Param("elid");
  const auto missed = [&] { return axo_err::Missed("threat", elid); };
  // Digits only: a sign, a space or a list such as "3, 4" counts as a missing threat.
  if (elid.empty() || elid.find_first_not_of("0123456789") != std::string::npos) throw missed();
  const auto position = str::Int64(elid);
  // The position is stored as an int in the status table and as unsigned here; up to INT_MAX both
  // hold the same number.
  if (position < 0 || position > INT_MAX) throw missed();

  Threat threat;
  threat.position = static_cast<unsigned>(position);
  threat.report = GetCache()->Get<plugin_virusdie::VDReports>();
  threat.report->GetReportById(ses, ses.Param("plid"));
  ses.NewNode("ref_title", threat.report->Started.AsString());
  threat.owner = GetCache()->Get<tvo_db::User>(threat.report->User);
  std::ifstream file(threat.report->JsonFileName.AsString());
  Records records(file);
  // Positions are taken to rise through the report, so the search stops at the first one beyond
  // the target. With 5 wanted and 3, 4, 6 present, reading 6 ends it as missed.
  do {
    if (!records.Next() || records.position() > threat.position) throw missed();
  } while (records.position() != threat.position);
  threat.record = records.record();
  threat.path = AsStringVal(threat.record, RecordFile);
  // The path is text from the report, not from the panel. PathInHome, Find and Restore rely on it
  // lying below the home, so both tests have to pass before the threat is returned.
  if (!LiesIn(threat.owner->Home, threat.path) || !axo_file::IsChild(threat.owner->Home, threat.path))
    throw axo_err::Access("file", "");
  return threat;
}

// Keeps one row per report and position: a second change to the same threat overwrites the first
// state instead of adding a row.
void SaveNewStatus(const std::string& report, unsigned position, CureCode code) {
  const auto state = GetCache()->Get<VDReportEntStat>();
  if (!state->DbFind("virusdie_reports=? AND rel_index=?", report, static_cast<int>(position))) {
    state->New();
    state->Report.Set(report);
    state->RelIndex = static_cast<int>(position);
  }
  state->NewStatus = static_cast<int>(code);
  state->Post();
}

void SaveForWholeFile(const Threat& threat, CureCode code) {
  SaveNewStatus(threat.report->Id, threat.position, code);
  // Neighbours leaves out the threat itself, which is why its own position is saved separately
  // above.
  for (const auto& [position, other] : threat.Neighbours()) SaveNewStatus(threat.report->Id, position, code);
}

/// Where a threat's file lies. One inside an archive is that archive.
struct Place {
  axo_file::safe::Folder folder;
  std::string name;
  bool whole = false;  // it is the file itself

  // Looks at the disk each time it is evaluated, so one Place can be true before a program runs
  // and false after it. Cure depends on this.
  explicit operator bool() const { return folder && !folder.Info(name).IsMissed(); }
};

// Walks down from the home one name at a time, with the customer's rights. Gives an empty Place if
// a name is missing, if the path ends in a folder, or if it has no names at all.
Place Find(const Threat& threat) {
  const auto names = str::Split<StringVector>(threat.PathInHome(), "/");
  const tvo_user::Account customer(threat.owner->Name);
  axo_file::safe::Folder folder = threat.owner->GetHome();
  const tvo_user::ActAs acting(customer);
  for (size_t i = 0; i < names.size(); ++i) {
    const bool last = i + 1 == names.size();
    const auto info = folder.Info(names[i]);
    if (info.IsMissed() || (last && info.IsDir())) return {};
    // A plain file in the middle of the path is taken for an archive. For www/a.zip/x.php the walk
    // stops at a.zip and returns it with whole = false; for www/x.php it returns x.php with whole
    // = true.
    if (last || info.IsFile()) return {folder, names[i], last};
    folder = folder.GetFolder(names[i]);
    if (!folder) return {};
  }
  return {};
}

// A threat inside an archive passes as long as the archive is there; the member itself is not
// looked for.
void AssertFile(const Threat& threat) {
  if (!Find(threat)) throw axo_err::Missed("file", threat.path);
}

/// The path as the file manager knows it: a user's begin in his home.
std::string ForFileManager(const Session& ses, const Threat& threat) {
  return ses.auth.level() == axo_access::User ? threat.PathInHome() : threat.path;
}

/// A program with the customer's rights, and what it says.
std::pair<int, std::string> RunAs(const UserCursor& customer, const StringVector& line, int flags) {
  axo_proc::Execute program(line, flags);
  program.SetUser(customer->Name).SetTimeout(Patience);
  // The output is read before the result is asked for. If ReadAtMost gives no text, the program is
  // ended first and the caller receives an empty string beside its status.
  const auto text = axo_stream::ReadAtMost(program.Out(), LongestOutput);
  if (!text) program.Terminate();
  return {program.Result(), text.value_or("")};
}

/// A threat's function with one task.
class ThreatAction : public Below<tvo_api::ConstAction> {
 public:
  using Task = void (*)(Session&, const Threat&);
  ThreatAction(const char* name, const tvo_api::Action* list, Task task)
      : Below(name, axo_access::AccessUser, list), task_(task) {}
  // The threat is read afresh for each request, so a task gets one that has passed the checks.
  void Execute(Session& ses) const override { task_(ses, RecordAssertByElid(ses)); }

 private:
  const Task task_;
};

/// The same for many threats, each in a request of its own.
class ThreatChange : public Below<tvo_api::GroupAction> {
 public:
  using Task = void (*)(const Threat&);
  ThreatChange(const char* name, const tvo_api::Action* list, Task task)
      : Below(name, axo_access::AccessUser, list), task_(task) {
    // RecordAssertByElid accepts a single number in "elid", so several selected threats have to
    // arrive one by one.
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
  }
  // The id passed in is ignored; the threat is taken from the request's own parameters.
  void ProcessOne(Session& ses, const std::string&) const override { task_(RecordAssertByElid(ses)); }

 private:
  const Task task_;
};

class ShowCode : public Below<tvo_api::FormAction> {
 public:
  explicit ShowCode(const tvo_api::Action* list) : Below("showcode", axo_access::AccessUser, list) {}
  void Get(Session& ses, const std::string&) const override {
    const Threat threat = RecordAssertByElid(ses);
    const bool own = ses.auth.level() == axo_access::User;
    // A user sees the path from his home, as in ~/www/a.php; other levels see the full path.
    ses.NewNode("filename", Shown(own ? "~/" + threat.PathInHome() : threat.path));
    ses.NewNode("content", Shown(str::base64::Decode(AsStringVal(threat.record, RecordCode))));
  }
};

// ---- Changes. The programs run before anything is written to the database.

/// What the scanner says of the file now.
std::vector<ThreatDesc> ReadOutput(const std::string& text) {
  const std::string list = str::Trim(text);
  std::vector<ThreatDesc> threats;
  // Output that is not a list but still parses to a JSON value means no threats; output that
  // parses to null is an error.
  if (!list.starts_with('[') || !list.ends_with(']')) {
    if (axo_rpc::ParseJson(list).isNull()) throw axo_err::Error("vdscan", "bad_content");
    return threats;
  }
  std::istringstream file(list);
  for (Records records(file); records.Next();) FillThreatDescByValue(threats.emplace_back(), records.record());
  return threats;
}

// Runs the scanner on the file and stores what changed. Threats that the scanner no longer
// mentions keep their state unless the file is gone or reported deleted.
void Cure(const Threat& threat) {
  const Place file = Find(threat);
  // A file inside an archive is refused here, since its path doesn't exist on the disk by itself.
  if (!file || !file.whole) throw axo_err::Missed("file", threat.path);
  const std::string scanner = axo_file::GetFullPath("vdscan");
  if (scanner.empty()) throw axo_err::Missed("binary", "vdscan");
  const auto [status, text] = RunAs(threat.owner, {scanner, "-r", "-d", "-j", threat.path}, axo_proc::Execute::OutPipe);
  if (status != 0) throw axo_err::Error("vdscan", "runerror", threat.path);
  // Not a repeat of the test above: the scanner may have removed the file in the meantime, and
  // then every threat in it is settled whatever the output says.
  if (!file) return SaveForWholeFile(threat, CureCode::Deleted);
  const auto found = ReadOutput(text);
  if (std::ranges::any_of(found, [](const auto& now) { return now.state == CureCode::Deleted; }))
    return SaveForWholeFile(threat, CureCode::Deleted);
  // The scanner's output has its own numbering, so its threats are matched to the report's by
  // threat id and code. The chosen threat is added because Neighbours omits it.
  auto known = threat.Neighbours();
  FillThreatDescByValue(known[threat.position], threat.record);
  // If positions 4 and 9 hold the same threat id and code, one matching entry with a new state
  // updates both. An entry with an unchanged state writes nothing.
  for (const auto& now : found)
    for (const auto& [position, then] : known)
      if (now.threat_id == then.threat_id && now.code == then.code && now.state != then.state)
        SaveNewStatus(threat.report->Id, position, now.state);
}

// Puts the file back from the report's archive with the customer's rights. What can be missing is
// checked first, so that each case gets its own error.
void Restore(const Threat& threat) {
  const std::string archive = threat.report->FileName, ident = GetRepIdentByFilename(archive);
  if (!axo_file::Exists(archive)) throw axo_err::Missed("report_archive", threat.path);
  if (ident.empty()) throw axo_err::Missed("report_ident", threat.path);
  const std::string tar = axo_file::GetFullPath("tar"), home = threat.owner->Home;
  if (tar.empty()) throw axo_err::Missed("binary", "tar");
  // The two are the ident folder and "files". With a home /home/ann split into home and ann the
  // sum is 4, so ident/files/home/ann/www/a.php is unpacked as www/a.php below the home.
  const auto above = 2 + str::Split<StringVector>(home, "/").size();  // the folders in the archive above his files
  const auto [status, text] = RunAs(threat.owner,
                                    {tar, "xzf", archive, "--overwrite", "--strip-components=" + str::Str(above), "-C",
                                     home, axo_file::ConcatPath(ident, "files", threat.path)},
                                    axo_proc::Execute::OutAndErr);
  // Both output streams were collected, so tar's own message can go into the error, cut to 1000
  // characters.
  if (status != 0) throw axo_err::Error("virusdie", "untar", text.substr(0, 1000));
  // Unpacking brings back the old content with all its threats, so the whole file is marked, not
  // just the chosen position.
  SaveForWholeFile(threat, CureCode::NonCurable);
}

// For a threat inside an archive this removes the archive. If nothing is found there is nothing to
// remove, and the threats are still recorded as deleted.
void Delete(const Threat& threat) {
  if (const Place file = Find(threat))
    tvo_user::ChangeAs(tvo_user::Account(threat.owner->Name),
                       [&] { new axo_job::safe::RemoveFile(file.folder, file.name); });
  SaveForWholeFile(threat, CureCode::Deleted);
}

// ---- Ways to other pages.

void EditFile(Session& ses, const Threat& threat) {
  AssertFile(threat);
  plugin_virusdie::GoFile(ses, "", ForFileManager(ses, threat),
                          str::base64::Decode(AsStringVal(threat.record, RecordCode)));
}

// The path is given from the home, so an administrator's request must also name the owner. The
// file need not exist any more.
void Exclude(Session& ses, const Threat& threat) {
  std::string form = "func=virusdie.userexcludes.edit&filename=" + str::url::Encode(threat.PathInHome());
  if (ses.auth.level() >= axo_access::Admin) form += "&plid=" + str::url::Encode(threat.owner->Name);
  ses.Ok(Session::OkForm, form);
}

// The file must still be there, since the form is given its path and not its content.
void SendSample(Session& ses, const Threat& threat) {
  AssertFile(threat);
  ses.Ok(Session::OkForm,
         "func=virusdie.signatures.fileaxo&threatlist=on&elid=" + str::url::Encode(ForFileManager(ses, threat)));
}

void Describe(Session& ses, const Threat& threat) {
  plugin_virusdie::ShowThreat(ses, AsStringVal(threat.record, RecordThreatId));
}

}  // namespace

// Each action gets the list as its parent and is not kept here. The first five only show or
// redirect; the last three change files and run once per selected threat.
void MakeThreatActions(const tvo_api::Action* list) {
  new ShowCode(list);
  new ThreatAction("gofile", list, EditFile);
  new ThreatAction("exclude", list, Exclude);
  new ThreatAction("sign_redirect", list, SendSample);
  new ThreatAction("show_threat", list, Describe);
  new ThreatChange("cure", list, Cure);
  new ThreatChange("restore", list, Restore);
  new ThreatChange("delete", list, Delete);
}

}  // namespace tvopriv_virusdie
