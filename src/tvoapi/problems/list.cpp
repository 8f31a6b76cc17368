/*
 * Serves the list of problems, its filter, the page of one problem and the log of its reports.
 * List builds one query, narrows it by ownership and by the filter, and passes each row to AddRow.
 * Readable texts come from the table of descriptions; where a row has none in the caller's
 * language, Describer builds it and stores it for later lists. Problems of nobody have an empty
 * owner in the store but appear under the default administrator's name, so the list and the filter
 * both translate between the two. Opening the list or a problem also drops the matching notices.
 */
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/problems/list.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

/// The texts of one list. Each type's are looked up once.
class Describer {
 public:
  explicit Describer(const std::string& lang) : lang_(lang) {}

  /// Builds the texts of a row, and keeps them for the next time.
  void Describe(axo_db::Query& row, std::string& description, std::string& title) {
    const std::string type = row.AsString("name");
    // Sets the title only when the type is new to `texts_`, so `title` is still empty for later
    // problems of that type.
    description = BuildDescriptionStr(row.AsString("description"), lang_, &texts_, &title);
    // Only the first problem of a type brings the title.
    if (title.empty()) title = titles_[type];
    titles_[type] = title;
    const auto record = db_problems->Get<table::ProblemsDesc>();
    record->New();
    record->Problem = row.AsInt("id");
    record->Lang = lang_;
    record->LocaleDesc = description;
    record->Title = title;
    try {
      record->Post();
    } catch (const axo_err::Error& error) {  // somebody else was faster, or the title is too long
      AXO_DEBUG(problem_log, "The text of a problem is not kept: %s", error.what());
    }
  }

 private:
  const std::string lang_;
  // Filled by BuildDescriptionStr, and tied to `lang_`: its key is the type alone, so one
  // Describer can't serve two languages.
  ProblemTexts texts_;
  StringMap titles_;
};

// Null for a number outside 0 to 3. Set uses that to check a submitted level.
const char* LevelMark(int level) {
  switch (level) {
    case ProblemWarning:
      return "lvwarning";
    case ProblemError:
      return "lverror";
    case ProblemCritical:
      return "lvcritical";
    case ProblemMessage:
      return "lvmessage";
    default:
      return nullptr;
  }
}

// Adds one element to the list. `with_owner` must match whether the list kept its owner column.
void AddRow(Session& ses, axo_db::Query& row, Describer& describer, bool with_owner) {
  const auto elem = ses.NewElem();
  const std::string type = row.AsString("name");
  const std::string key = type + " " + row.AsString("problem_id");
  ses.AddChildNode("key", key);

  std::string description = row.AsString("locale_desc");
  std::string title = row.AsString("title");
  // Null means that the join found no text in this language. An empty text is a result too and
  // isn't built again.
  if (row.IsNull("locale_desc")) describer.Describe(row, description, title);
  ses.AddChildNode("description", description);
  // Passes the query's columns on under their own names. The raw document is left out, since
  // "description" already holds the readable text.
  for (int column = row.ColCount(); column-- > 0;)
    if (!row.IsNull(column) && row.ColName(column) != "description")
      ses.AddChildNode(row.ColName(column), row.AsString(column));

  const int level = row.AsInt("level");
  const bool solved = row.AsString("is_solved") == "on";
  const bool solvable = !solved && AutosolveAvailable(type);
  // A solved problem is marked as such and gets no "autosolve" mark. An unsolved one gets "on" if
  // its type can be solved automatically and its record allows that, otherwise "off", except at
  // level 3: a mere message has nothing to solve.
  if (solved) {
    ses.AddChildNode("solved", "on");
  } else if (solvable && row.AsString("is_autosolve") == "on") {
    ses.AddChildNode("autosolve", "on");
  } else if (level != ProblemMessage) {
    ses.AddChildNode("autosolve", "off");
  }
  ses.AddChildNode("keyname", title.empty() ? key : title + " " + row.AsString("problem_id"));
  ses.AddChildNode("type", title.empty() ? type : title);
  ses.AddChildNode("solveaction_available", str::OnOff(solvable));
  if (solvable) ses.AddChildNode("period", row.AsString("autosolve_period"));
  if (const char* mark = LevelMark(level)) ses.AddChildNode(mark, "on");
  if (const std::string last = row.AsString("date_lastsolve"); !last.empty()) ses.AddChildNode("dateautosolve", last);

  if (!with_owner) return;
  const std::string owner = row.AsString("owner");
  // The loop above has already added this cell unless the column was null. It is reused, so the
  // element doesn't get two.
  auto cell = elem.FindNode("owner");
  if (!cell) cell = elem.AppendChild("owner");
  cell.SetContent(owner.empty() ? axo_user::GetDefaultAdministrator() : owner);
}

}  // namespace

// ---- The list

ActionProblems::ActionProblems() : StdListAction("problems", axo_access::AccessUser), filter_(this), solve_(this) {}

void ActionProblems::List(Session& ses) const {
  DropNotices(ses);
  const std::string lang = ses.conn.lang();
  const bool everything = IsAdministrator(ses) && ShowAllProblems();
  // The language is compared in the join and not in a WHERE, so problems without a text in it stay
  // in the list with null columns. The joined log rows are counted per problem: one reported three
  // times has a "sameproblemcount" of 3.
  std::string query = db_problems->Sql(
      "SELECT p.id, p.problem_id, p.name, p.date_init AS dateinit, p.date_lastsolve, p.level, p.solved AS is_solved, "
      "count(l.id) AS sameproblemcount, p.description, p.autosolve AS is_autosolve, p.autosolve_count AS "
      "autosolvecount, p.autosolve_period, p.owner, d.locale_desc, d.title FROM problems p LEFT JOIN problems_desc d "
      "ON d.problems=p.id AND d.lang=? LEFT JOIN problems_log l ON l.id_problem=p.id ",
      lang);
  if (everything) {
    // AddRow writes this name into the cells of problems that belong to nobody, so the colour's
    // rule has to compare with the same name.
    if (const auto color = ses.xml.GetNode("/doc/metadata/coldata/col[@name='owner']/setcolor[@color='blue']"))
      color.SetProp("value", axo_user::GetDefaultAdministrator());
  } else {
    // The alias goes before the column with which the condition begins.
    const std::string own = "p." + OwnedBy(ses);
    query = axo_db::AddCondition(query, IsAdministrator(ses) ? "(p.owner='' OR " + own + ")" : own);
    ses.xml.RemoveNodes("//col[@name='owner']");
  }
  // Grouping is added last, as the filter's conditions belong to the part before it.
  query = filter_.AddFilter(ses, query) + " GROUP BY p.id ORDER BY dateinit DESC";

  Describer describer(lang);
  HiddenUsers hidden(ses);
  for (const auto row = db_problems->Query(query); !row->Eof(); row->Next())
    if (!hidden.Has(row->AsString("owner"))) AddRow(ses, *row, describer, everything);
}

// ---- Its filter

void ProblemsFilter::FormTune(Session& ses) const {
  // Whose problems there are is no business of a user.
  const std::string from = " FROM problems" + (IsAdministrator(ses) ? "" : " WHERE " + OwnedBy(ses));
  DbSelect(ses, "type", db_problems->Query("SELECT DISTINCT name AS id, name" + from), "*");
  DbSelect(ses, "owner", db_problems->Query("SELECT DISTINCT owner AS id, owner" + from), "*");
  // An empty choice would restrict nothing.
  const std::string administrator = axo_user::GetDefaultAdministrator();
  // The empty key comes from problems of nobody. OnSetValue turns the name back into an empty
  // owner.
  if (const auto nobody = ses.xml.GetNode("//slist[@name='owner']/val[@key='']"))
    nobody.SetProp("key", administrator).SetContent(administrator);
  ses.NewSelect("status");
  ses.AddChildNode("msg", "*");
  ses.AddChildNode("msg", "solved");
  ses.NodeProp("key", "on");
  ses.AddChildNode("msg", "notsolved");
  ses.NodeProp("key", "off");
}

// Adds one condition to `data` for each field that is a column here, joined with AND. With the
// owner set to the default administrator the condition becomes p.owner='', and with status "off"
// it is p.solved='off'.
std::string ProblemsFilter::OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field,
                                       const std::string& name, const std::string& value) const {
  static const StringMap columns = {{"type", "p.name"}, {"owner", "p.owner"}, {"status", "p.solved"}};
  if (const auto column = columns.find(name); column != columns.end()) {
    const bool nobody = name == "owner" && value == axo_user::GetDefaultAdministrator();
    str::inpl::Append(data, db_problems->Sql(column->second + "=?", nobody ? "" : value), " AND ");
  }
  return FilterAction::OnSetValue(ses, data, field, name, value);
}

std::string ProblemsFilter::AddFilter(const Session& ses, const std::string& query) const {
  return AddConditions(query, ses.IParam("filter_data"));
}

// ---- One problem

void ActionProblems::Get(Session& ses, const std::string& elid) const {
  const auto problem = FindProblem(ses, elid);
  const std::string type = problem->Name;
  // Takes fields off the form that make no sense for this problem.
  const auto remove_fields = [&ses](std::initializer_list<const char*> names) {
    for (const std::string name : names) ses.xml.RemoveNodes("//field[@name='" + name + "']");
  };
  DropNotices(ses, "id=" + problem->Id);

  remove_fields({"notfound"});
  // Without a solver the fields about solving go and the warning stays; with one it is the other
  // way round. A solver with a type of its own, such as "form", also loses the automatic settings.
  // Of "solvenow" and "solved", the one that doesn't fit the problem's state is removed.
  if (const auto solver = FindSolver(type); !solver) {
    remove_fields({"autosolve", "autosolve_period", "solvenow", "solved"});
  } else {
    remove_fields({"warning"});
    if (!solver->type().empty()) remove_fields({"autosolve", "autosolve_period"});
    if (problem->Solved) {
      remove_fields({"autosolve", "autosolve_period", "solvenow"});
    } else {
      remove_fields({"solved"});
    }
  }
  if (problem->Level == ProblemMessage) remove_fields({"warning"});

  const std::string lang = ses.conn.lang();
  const std::string title = ProblemTitle(type, lang);
  ses.NewNode("id", problem->ProblemId);
  ses.NewNode("type", title);
  ses.NewNode("title", title + " " + problem->ProblemId);
  DbGetProps(ses, problem);
  ses.NewNode("description_local", BuildDescriptionStr(problem->Description, lang));
  ses.NewNode("solvenow", "on");
  const auto info = axo_xml::XmlString(problem->Description).GetNode("//info");
  // The constructor of RegisterProblem writes an "info" node even without details, so the content
  // is tested and not just the node.
  if (const std::string details = info ? info.Str() : ""; !details.empty()) {
    ses.NewNode("params", details);
  } else {
    ses.xml.RemoveNodes("//page[@name='additional']");
  }
  ses.NewSelect("level");
  for (const char* level : {"0", "1", "2", "3"}) {
    ses.AddChildNode("msg", std::string("level_") + level);
    ses.NodeProp("key", level);
  }
}

void ActionProblems::Set(Session& ses, const std::string& elid) const {
  const auto problem = FindProblem(ses, elid);
  const std::string level = ses.Param("level");
  // One digit from 0 to 3 passes: "2" gives 2, which has a mark; "7" has none, and "12" fails by
  // its length. A form without the field leaves the level alone.
  if (ses.Has("level") && (level.size() != 1 || !LevelMark(level[0] - '0'))) throw axo_err::Value("level", level);
  DbSetProps(ses, problem);
  problem->Post();
  if (!ses.Checked("solvenow")) return;
  db_problems->Commit();  // a solver may take long, and others report meanwhile
  const std::string type = problem->Name;
  const auto solver = FindSolver(type);
  // The changed settings are committed by now and remain even if this throws.
  if (!solver) throw axo_err::Missed("function", type);
  // Such a solver needs the user's choices, so he is sent to its form with the key of the record
  // instead of having it run here.
  if (solver->type() == "form") {
    ses.Ok(Session::OkForm, "func=" + type + "&elid=" + problem->Id);
    return;
  }
  ses.DelParam("autosolve");  // somebody waits for the answer
  solve_.ProcessOne(ses, problem->Id);
}

void ActionProblems::Del(Session& ses, const std::string& elid) const {
  // An elid without a blank comes back from GetProblemByElid unchecked, so the record is looked
  // for first. One that is already gone is passed over silently.
  if (db_problems->Get<table::Problems>()->Find(GetProblemByElid(elid))) FindProblem(ses, elid)->Delete();
}

void ProblemsLog::List(Session& ses) const {
  const auto problem = FindProblem(ses, ses.Param("elid"));
  DbList(ses, db_problems->Query("SELECT id, date, owner, duration FROM problems_log WHERE id_problem=" + problem->Id));
}

}  // namespace tvo_api
