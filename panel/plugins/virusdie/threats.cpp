// The threats of a report: those in a site's files, or all others.
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/filter.h>
#include <tvodb/tvodb.h>

#include <fstream>

namespace tvopriv_virusdie {

using tvo_api::FilterAction;
using tvo_api::Session;
using tvo_db::GetCache;

namespace {

// Lists the threats of one report, either for one site or for the files that belong to no site.
// List loads the report's row, Choose decides which positions and which base folder count, and the
// states saved after the scan are read from the database. Then the report file is streamed record
// by record, and Show drops what lies outside the folders or fails the filter. The ids it gives
// out are positions in the report, which the threat actions take back as "elid". This value in a
// filter field means no restriction.
const std::string Any = "*";

/// What the user has set in the list's filter.
class Conditions {
 public:
  explicit Conditions(const Session& ses)
      : ses_(ses), set_(FilterAction::IsSet(ses)), file_(Part("filename")), threat_(Part("threatname")) {}

  // Without a filter everything passes; otherwise all conditions must hold. File and threat names
  // match by part and without regard to case, the other fields exactly. A record whose incurable
  // flag is 0 is compared as "curable_on".
  bool Allow(const std::string& file, const Json::Value& record, const std::string& state) const {
    return !set_ || (Contains(file, file_) && Is("threatid", AsStringVal(record, RecordThreatId)) &&
                     Contains(AsStringVal(record, RecordThreatName), threat_) && Is("curestate", state) &&
                     Is("is_curable", "curable_" + str::OnOff(AsIntVal(record, RecordIncurable) == 0)) &&
                     Is("is_doubt", "doubt_" + str::OnOff(AsIntVal(record, RecordDoubt) != 0)));
  }

 private:
  std::string Part(const char* name) const { return set_ ? str::Lower(ses_.Param(name)) : ""; }
  static bool Contains(const std::string& text, const std::string& part) {
    // An empty part is found in any text, so a field left blank restricts nothing.
    return str::Lower(text).find(part) != std::string::npos;
  }
  bool Is(const char* name, const std::string& value) const {
    const std::string wanted = ses_.Param(name);
    return wanted.empty() || wanted == Any || wanted == value;
  }

  // Members are initialised in the order of declaration, and Part reads ses_ and set_, so the two
  // strings must stay below them.
  const Session& ses_;
  const bool set_;
  const std::string file_, threat_;
};

/// The part of a report that the list shows.
struct Scope {
  std::string base;         // the folder from which the files' names count
  bool only = true;         // the threats at these positions, or all others
  std::set<int> positions;  // in the report

  // With positions 2 and 5, a site's scope has just those two, while the scope of other files has
  // all but them. A default Scope has only = true and no positions, so it holds nothing.
  bool Has(unsigned position) const { return positions.contains(static_cast<int>(position)) == only; }
};

}  // namespace

class Virusdie::UserReports::Threats : public Below<tvo_api::ListAction> {
 public:
  // The filter takes this list as its parent, so it is made here and not kept.
  explicit Threats(const UserReports* list) : Below("threatlist", axo_access::AccessUser, list) { new Filter(this); }

  void List(Session& ses) const override {
    const auto report = GetCache()->Get<plugin_virusdie::VDReports>();
    report->GetReportById(ses, ses.Param("plid"));
    const UserCursor owner = GetCache()->Get<tvo_db::User>(report->User);
    ses.NewNode("plid", report->Id);
    std::string title = report->Started.AsString();
    const Scope scope = Choose(ses, report->Id, owner, title);
    ses.NewNode("plname", title);

    const std::string path = report->JsonFileName;
    // Both titles are already set, so a report without its file shows as an empty list and not as
    // an error.
    if (path.empty() || !axo_file::Exists(path)) return;
    std::ifstream file(path);
    if (!file) throw axo_err::Error("open", "report", path);
    // Loaded once before the loop, so that the records don't need a query each. The key is the
    // position in the report.
    std::map<int, int> states;
    for (const auto row = GetCache()->Query(
             "SELECT rel_index, newstatus FROM virusdie_report_entstat WHERE virusdie_reports=?", report->Id);
         !row->Eof(); row->Next())
      states[row->AsInt(0)] = row->AsInt(1);
    const Conditions conditions(ses);
    for (Records records(file); records.Next();) {
      if (!scope.Has(records.position())) continue;
      const auto state = states.find(static_cast<int>(records.position()));
      // A state saved by a later cure, restore or delete wins over the one written in the report;
      // without a row the report's own state counts.
      const int code = state == states.end() ? AsIntVal(records.record(), RecordState) : state->second;
      Show(ses, records, scope, owner, conditions, CureCodeToString(code));
    }
  }

 private:
  class Filter : public FilterAction {
   public:
    using FilterAction::FilterAction;
    void FormTune(Session& ses) const override {
      // These values must stay equal to the strings that Allow compares: "doubt_" or "curable_"
      // with on or off, and the names that CureCodeToString gives.
      const std::pair<const char*, StringVector> choices[] = {
          {"curestate", {Any, "error", "noncurable", "viruscured", "filedeleted", "unknown"}},
          {"is_doubt", {Any, "doubt_on", "doubt_off"}},
          {"is_curable", {Any, "curable_on", "curable_off"}}};
      for (const auto& [field, values] : choices) {
        ses.NewSelect(field);
        for (const auto& value : values) ses.AddChildNode("msg", value);
      }
    }
  };

  // Decides from "elid" what is listed and adds the place to the title. An empty one or "files"
  // means all threats outside the sites, "web/12" means site 12.
  static Scope Choose(const Session& ses, const std::string& report, const UserCursor& owner, std::string& title) {
    const std::string elid = ses.Param("elid"), site = "web/";
    const bool admin = ses.auth.level() >= axo_access::Admin, files = elid.empty() || elid == "files";
    Scope scope;
    std::string which;
    if (files) {
      // The positions gathered below belong to the user's sites, and here they are the ones to
      // leave out.
      scope.only = false;
      scope.base = owner->Home;
      title += " (files - " + (admin ? scope.base : "~/") + ")";
    } else if (elid.starts_with(site) && KnowsSites()) {
      const std::string id = elid.substr(site.size());
      // What follows "web/" must consist of digits; "web/12a" is reported as a missing site.
      if (id.find_first_not_of("0123456789") != std::string::npos) throw axo_err::Missed("webdomain", id);
      // The owner is part of the condition, so the id of another user's site is treated like one
      // that doesn't exist.
      const auto row = GetCache()->Query("SELECT name, docroot FROM webdomain WHERE id=? AND users=?", id, owner->Id);
      if (row->Eof()) throw axo_err::Missed("webdomain", id);
      scope.base = row->AsString(1);
      const std::string shown = admin ? scope.base : "~/" + plugin_virusdie::SplitHome(owner, scope.base).second;
      title += " (" + str::puny::Decode(row->AsString(0)) + " - " + shown + ")";
      // Narrows the query below to this site; for other files it stays empty, and the positions of
      // all the user's sites are collected.
      which = GetCache()->Sql(" AND vd.webdomain=?", id);
    } else {
      // An unknown "elid" returns the default scope, which holds no position, so the list is
      // empty.
      return scope;
    }
    // Without knowledge of sites no positions are collected, so the list of files shows the
    // threats of the whole report.
    if (KnowsSites())
      for (const auto row = GetCache()->Query(
               GetCache()->Sql("SELECT vd.rel_index FROM webdomain w INNER JOIN virusdie_report_webent vd "
                               "ON w.id=vd.webdomain WHERE w.users=? AND vd.virusdie_reports=?",
                               owner->Id, report) +
               which);
           !row->Eof(); row->Next())
        scope.positions.insert(row->AsInt(0));
    return scope;
  }

  // Whoever wrote the report can name any file on the server.
  static void Show(Session& ses, const Records& records, const Scope& scope, const UserCursor& owner,
                   const Conditions& conditions, const std::string& state) {
    const Json::Value& record = records.record();
    const std::string path = AsStringVal(record, RecordFile);
    // The home is tested as well as the base, because a site's base is a docroot from the database
    // and need not by itself keep the path within the owner's home.
    if (!LiesIn(owner->Home, path) || !LiesIn(scope.base, path)) return;
    // The name counts from the base, and the filter sees this short form. The folder and name
    // further down count from the home instead.
    const std::string file = plugin_virusdie::SplitBase(scope.base, path).second;
    if (!conditions.Allow(file, record, state)) return;
    const auto [folder, name] = axo_file::SplitPath(plugin_virusdie::SplitHome(owner, path).second);
    ses.NewElem();
    // The position in the report, which RecordAssertByElid looks up again when an action is called
    // on this row.
    ses.AddChildNode("id", str::Str(records.position()));
    ses.AddChildNode("filename", Shown(file));
    ses.AddChildNode("threatid", Shown(AsStringVal(record, RecordThreatId)));
    ses.AddChildNode("threatname", Shown(AsStringVal(record, RecordThreatName)));
    ses.AddChildNode("curable", str::OnOff(AsIntVal(record, RecordIncurable) == 0));
    ses.AddChildNode("doubt", str::OnOff(AsIntVal(record, RecordDoubt) != 0));
    ses.AddChildNode("curestate", state);
    // For www/a.php in the home this gives "/www"; a file directly in the home has an empty folder
    // and gives "/.".
    ses.AddChildNode("directory", "/" + (folder.empty() ? "." : Shown(folder)));
    ses.AddChildNode("file", Shown(name));
  }
};

// The list has to exist first, since the actions take it as their parent.
void MakeThreats(const Virusdie::UserReports* list) {
  MakeThreatActions(new Virusdie::UserReports::Threats(list));
}

}  // namespace tvopriv_virusdie
