#include <libaxo/axoaccess.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>

namespace tvo_api {

std::shared_ptr<axo_db::JobCache> db_problems;
const axo_log::Module problem_log("tvo_problem", "core");

std::string ProblemsDbName(std::string path) {
  const std::string end = str::EndsWith(path, ".db") ? ".db" : "";
  path.resize(path.size() - end.size());
  return path + "_problems" + end;
}

namespace table {

using axo_db::IndexType;
using axo_db::ReferenceType;

Problems::Problems()
    : IdTable("problems"),
      Name(this, "name", 255),
      Owner(this, "owner", 255),
      DateInit(this, "date_init"),
      DateLastSolve(this, "date_lastsolve"),
      ProblemId(this, "problem_id", 255),
      Description(this, "description"),
      Level(this, "level"),
      Solved(this, "solved"),
      AutoSolve(this, "autosolve"),
      AutoSolvePeriod(this, "autosolve_period"),
      AutoSolveCount(this, "autosolve_count"),
      MaxAutoSolveCount(this, "max_autosolve_count") {
  // A form changes only how the problem is treated, never what it is.
  for (axo_db::Field* field : std::initializer_list<axo_db::Field*>{
           &Name, &Owner, &DateInit, &DateLastSolve, &ProblemId, &Description, &AutoSolveCount, &MaxAutoSolveCount})
    field->info().access_write = axo_access::AccessNone;
  AddIndex(IndexType::Unique, Name, ProblemId);
  AddIndex(IndexType::Plain, Name, Solved);
}

bool Problems::CheckAccess(int level, const std::string& user) {
  return level > 28 || Owner == user;
}

ProblemsDesc::ProblemsDesc()
    : CustomTable("problems_desc"),
      Lang(this, "lang", 8),
      Problem(this, "problems", "problems", ReferenceType::Cascade),
      LocaleDesc(this, "locale_desc"),
      Title(this, "title", 255) {
  for (axo_db::Field* key : {static_cast<axo_db::Field*>(&Lang), static_cast<axo_db::Field*>(&Problem)}) {
    key->info().primary = true;
    key->info().nullable = false;
  }
}

Events::Events(const std::string& name)
    : IdTable(name), Problem(this, "id_problem", "problems", ReferenceType::Cascade) {}

ProblemsLog::ProblemsLog()
    : IdTable("problems_log"),
      Problem(this, "id_problem", "problems", ReferenceType::Cascade),
      Date(this, "date"),
      Owner(this, "owner", 255),
      Duration(this, "duration", 255) {
  AddIndex(IndexType::Plain, Problem);  // lists count the reports of each problem
}

}  // namespace table

ProblemPtr FindProblem(const Session& ses, const std::string& elid) {
  const std::string key = GetProblemByElid(elid);
  if (key.empty()) throw axo_err::Missed("problems", elid);
  auto problem = db_problems->Get<table::Problems>(key);
  table::CheckAccess(problem, ses);
  if (HiddenUsers(ses).Has(problem->Owner)) throw axo_err::Missed("problems", elid);
  return problem;
}

std::string OwnedBy(const Session& ses) {
  return db_problems->Sql("owner=?", ses.auth.name());
}

std::string NoticesOf(const Session& ses, const std::string& problems) {
  const bool all = IsAdministrator(ses);
  const std::string which = str::Append(all ? "" : OwnedBy(ses), problems, " AND ");
  const std::string table = all ? "events_admin" : "events_owner";
  return which.empty() ? table : table + " WHERE id_problem IN (SELECT id FROM problems WHERE " + which + ")";
}

void DropNotices(const Session& ses, const std::string& problems) {
  const std::string notices = NoticesOf(ses, problems);
  if (!db_problems->Query("SELECT count(*) FROM " + notices)->Int()) return;
  db_problems->Query("DELETE FROM " + notices);
  db_problems->ClearCache(str::CGetWord(notices));
  db_problems->Commit();  // who asks anew must find it so
  RefreshNotify("");
}

void RecordFailure(table::Problems& problem, const axo_date::DateTime& when) {
  problem.DateLastSolve = when;
  problem.AutoSolveCount += 1;
  problem.Post();
}

bool ShowAllProblems() {
  return axo_cf::GetParam("ProblemsShowAll") == "on";
}

}  // namespace tvo_api
