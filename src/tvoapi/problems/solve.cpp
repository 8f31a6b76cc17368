#include <libaxo/axodate.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/problems/solve.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

// Says in the group's report that this problem has no solution.
void ReportUnsolvable(Session& ses, const std::string& elid) {
  const std::string lang = ses.conn.lang();
  axo_xml::Xml report;
  if (ses.IHas("group_error")) report.LoadFromString(ses.IParam("group_error"));
  const auto error = report.GetRoot().AppendChild("warning").SetProp("elid", elid).AppendChild("error");
  error.SetProp("type", "solve_failed").SetProp("lang", lang);
  error.AppendChild("param", elid).SetProp("name", "elid");
  error.AppendChild("msg", Messages(lang, "problems", false).Msg("solve_failed"));
  ses.SetIParam("group_error", report.Str());
}

// Calls the solver, and says whether the problem is solved.
bool CallSolver(const Session& ses, const table::Problems& problem, bool automatic) {
  const std::string type = problem.Name;
  const std::string query = "elid=" + problem.Id + "&autosolve=" + str::OnOff(automatic);
  // There is nobody here to fill in a form. Its other way is the panel's own, and the caller may see the problem.
  const bool form = FindSolver(type)->type() == "form";
  const auto reply =
      form ? InternalCall(ses.conn, Authenticate(), type + ".auto", query) : InternalCall(ses, type, query);
  return bool(reply.GetNode("//ok"));
}

std::string DaysAgo(axo_date::DateTime now, const char* param, int otherwise) {
  const std::string days = axo_cf::GetParam(param);
  const bool good = !days.empty() && days.find_first_not_of("0123456789") == std::string::npos;
  return now.AddDays(good ? -static_cast<int>(str::Int(days)) : -otherwise).AsDateTime();
}

void StartTask(const std::string& key, const axo_date::DateTime& now) {
  const std::string program = "sbin/axoctl";
  const std::string id = GetAxoName() + "_problem_" + key;
  if (axo_task::IsRuning(program, id, "")) {
    AXO_DEBUG(problem_log, "autosolve task %s already running", id.c_str());
    return;
  }
  axo_task::LongTask(program, id, "")
      .SetParams({"-m", GetAxoName(), "problems.solve", "elid=" + key, "autosolve=on", "datesolve=" + now.AsDateTime()})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

}  // namespace

ActionProblemsSolve::ActionProblemsSolve(const Action* list) : GroupAction("solve", axo_access::AccessUser, list) {
  set_one_per_proc(GroupModeOnePerProc);
}

void ActionProblemsSolve::ProcessOne(Session& ses, const std::string& elid) const {
  const auto problem = FindProblem(ses, elid);
  const std::string type = problem->Name;
  if (!AutosolveAvailable(type)) {
    ReportUnsolvable(ses, elid);
    return;
  }
  const bool automatic = ses.Checked("autosolve");
  const axo_date::DateTime when =
      ses.Has("datesolve") ? axo_date::DateTime(ses.Param("datesolve")) : axo_date::DateTime();
  bool solved = false;
  try {
    solved = CallSolver(ses, *problem, automatic);
  } catch (const axo_err::Error&) {
    RecordFailure(*problem, when);
    db_problems->Commit();
    throw;
  }
  if (solved) {
    problem->Solved = true;
    problem->Post();
    return;
  }
  RecordFailure(*problem, when);
  if (automatic) return;
  db_problems->Commit();
  throw axo_err::Error("problem_notsolved", "", ProblemTitle(type, ses.conn.lang()) + " " + problem->ProblemId);
}

ActionProblemsSolveByQuery::ActionProblemsSolveByQuery(const std::string& name, const std::string& column)
    : GroupAction(name, axo_access::AccessSystem), column_(column) {}

void ActionProblemsSolveByQuery::ProcessOne(Session&, const std::string& elid) const {
  StringVector keys;
  for (auto row = db_problems->Query("SELECT name, id FROM problems WHERE " + column_ + "=?", elid); !row->Eof();
       row->Next())
    if (AutosolveAvailable(row->AsString("name"))) keys.push_back(row->AsString("id"));
  for (const auto& key : keys) {
    // One that fails leaves the others their chance.
    try {
      InternalCall("problems.solve", "elid=" + key + "&autosolve=on");
      db_problems->Commit();  // the next one may take long, and others report meanwhile
    } catch (const axo_err::Error& error) {
      AXO_LOG(problem_log, WARNING, "Problem %s was not solved: %s", key.c_str(), error.what());
    }
  }
}

ProblemsAutosolve::ProblemsAutosolve() : ConstAction("problems.autosolve", axo_access::AccessSuper) {}

void ProblemsAutosolve::Execute(Session&) const {
  const axo_thread::TryLockWrite only(lock_);
  if (!only) return;
  axo_date::DateTime now;
  now -= now.sec();
  for (auto row = db_problems->Query(
           "SELECT name, id, date_lastsolve, autosolve_period FROM problems WHERE autosolve='on' AND solved='off' AND "
           "(max_autosolve_count IS NULL OR max_autosolve_count>autosolve_count)");
       !row->Eof(); row->Next()) {
    if (!AutosolveAvailable(row->AsString("name"))) continue;
    const std::string last = row->AsString("date_lastsolve");
    if (last.empty() || axo_date::DateTime(last) + row->AsInt("autosolve_period") * 60 <= now)
      StartTask(row->AsString("id"), now);
  }
  db_problems->Get<table::Problems>()->DbDelete("(solved='on' AND date_init<?) OR (solved='off' AND date_init<?)",
                                                DaysAgo(now, "ProblemsKeepSolved", 7),
                                                DaysAgo(now, "ProblemsKeepOld", 30));
}

}  // namespace tvo_api
