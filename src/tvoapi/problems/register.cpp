/*
 * Collects reports of problems, stores them and answers questions about them. A RegisterProblem
 * gathers its parameters in an XML document, and Post writes the record, the notices and a log
 * entry, commits, and then sends mail if that is enabled. Reports made before the store is open
 * are copied into a waiting list, which PostWaitingProblems empties once the module has started. A
 * problem is identified by type and id, and what is still unsolved is renewed instead of being
 * announced again.
 */
#include <libaxo/axodate.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/connection.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace tvo_api {
namespace {

// Modules that start before the store is there report too.
std::vector<RegisterProblem>& Waiting() {
  // Created on first use, so a report can be kept however early in the program's start it comes.
  static std::vector<RegisterProblem> reports;
  return reports;
}

axo_db::JobCache& Store() {
  // There is no store before the module opens it or after it is released. Post tests for that
  // itself and waits instead.
  if (!db_problems) throw axo_err::Unavailable("problems", "");
  return *db_problems;
}

std::string Key(const std::string& type, const std::string& id) {
  return type + " " + id;
}

template <class T>
void AddRow(const table::Problems& problem) {
  const auto row = Store().Get<T>();
  row->New();
  row->Problem = problem.Id;
  row->Post();
}

/// Those of which nobody heard, as the mail server was down with what they tell of: their next report tries again.
class Untold {
 public:
  // Checks and removes in one step under the lock, so of two reports at the same time just one
  // takes over the retry.
  bool Take(const std::string& key) {
    const std::lock_guard only(lock_);
    return keys_.erase(key);
  }
  void Add(const std::string& key) {
    const std::lock_guard only(lock_);
    keys_.insert(key);
  }

 private:
  // Guards `keys_`. The keys live in memory, so a restart forgets which mails are owed.
  std::mutex lock_;
  StringSet keys_;
} untold;

bool Has(const std::string& condition) {
  return Store().Query("SELECT count(*) FROM problems WHERE solved='off' AND " + condition)->Int();
}

// The value goes through Sql as a parameter, but the column is put in as it stands and must be a
// fixed name.
std::string Is(const char* column, const std::string& value) {
  return Store().Sql(std::string(column) + "=?", value);
}

}  // namespace

// ---- Building a report

RegisterProblem::RegisterProblem(const std::string& type, const std::string& id, ProblemLevel level, int period)
    : id_(id), type_(type), level_(level), autosolve_(AutosolveAvailable(type)), period_(std::max(period, 5)) {
  // The "params" node must exist before add_param is called below. A period under 5 was raised to
  // 5 above.
  const auto root = document_.GetRoot();
  root.AppendChild("params");
  root.SetProp("type", type).SetProp("id", id);
  root.AppendChild("info").SetProp("level", "29+");
  add_param("id", id);
}

RegisterProblem::~RegisterProblem() {
  if (pending_) AXO_LOG(problem_log, WARNING, "%s", "RegisterProblem object was created but not have been posted");
}

axo_xml::XmlNode RegisterProblem::NewParam(const std::string& name) {
  // A report extended after Post counts as unposted again, and the destructor warns if it isn't
  // posted once more.
  pending_ = true;
  return document_.GetRoot().FindNode("params").AppendChild("param").SetProp("name", name);
}

RegisterProblem& RegisterProblem::add_param(const std::string& name, const std::string& value) {
  NewParam(name).SetContent(value);
  return *this;
}

RegisterProblem& RegisterProblem::add_message(const std::string& name, const std::string& message) {
  NewParam(name).SetProp("type", "msg").SetProp("msg", message);
  return *this;
}

RegisterProblem& RegisterProblem::add_info(const std::string& text) {
  pending_ = true;
  document_.GetRoot().FindNode("info").SetContent(text);
  return *this;
}

RegisterProblem& RegisterProblem::add_owner(const std::string& user) {
  // From level 29 up the owner stays empty, which makes it a problem of the administrators.
  if (AuthenByName(*InternalConnection("dummy", ""), user).level() < 29) owner_ = user;
  pending_ = true;
  return *this;
}

RegisterProblem& RegisterProblem::set_help(const std::string& topic) {
  // An empty topic selects the page of the type. Without this call the document has no help topic,
  // and the notice leads to the problem's form.
  document_.GetRoot().SetProp("help", topic.empty() ? "problem_" + type_ : topic);
  return *this;
}

RegisterProblem& RegisterProblem::set_max_autosolve_count(int count) {
  max_count_ = count;
  return *this;
}

RegisterProblem& RegisterProblem::set_manual(bool manual) {
  manual_ = manual;
  return *this;
}

// ---- Posting it

void RegisterProblem::Post() {
  // Cleared before the copy below, since copies take the flag along and would warn when the list
  // destroys them.
  pending_ = false;
  if (!db_problems) {
    Waiting().push_back(*this);
    return;
  }
  const auto problem = Store().Get<table::Problems>();
  const std::string key = GetProblemByElid(Key(type_, id_));
  const bool known = !key.empty() && problem->Find(key);
  // True for a new problem and for one that was solved and is back.
  const bool tell = !known || problem->Solved;
  const axo_date::DateTime now;
  const std::string document = document_.Str();
  // These fields are set just once, so level and automatic settings changed on the problem's page
  // survive later reports.
  if (!known) {
    problem->New();
    problem->Name = type_;
    problem->Owner = owner_;
    problem->DateLastSolve = now;
    problem->Level = level_;
    problem->ProblemId = id_;
    problem->AutoSolve = autosolve_ && !manual_;
    problem->AutoSolvePeriod = period_;
  } else if (!(problem->Description == document)) {
    // The texts kept for each language are dropped, and the list builds them anew when it next
    // shows the problem.
    Store().Get<table::ProblemsDesc>()->DbDelete("problems=" + problem->Id);  // made of the old one
  }
  if (tell) problem->AutoSolveCount = 0;
  problem->DateInit = now;
  problem->Solved = false;
  problem->Description = document;
  // Zero leaves the limit in the record as it is.
  if (max_count_) problem->MaxAutoSolveCount = max_count_;
  // Must come before the rows below, which refer to the record's key.
  problem->Post();

  // A problem of nobody gives a notice to administrators. One with an owner gives a notice to him,
  // and to administrators only if they are shown all problems.
  const bool tell_administrators = tell && (owner_.empty() || ShowAllProblems());
  if (tell_administrators) AddRow<table::EventsAdmin>(*problem);
  if (tell && !owner_.empty()) AddRow<table::EventsOwner>(*problem);

  // Each stored report is logged, renewals too; the list counts these entries.
  const auto log = Store().Get<table::ProblemsLog>();
  log->New();
  log->Problem = problem->Id;
  log->Date = now;
  log->Owner = owner_.empty() ? axo_user::GetDefaultAdministrator() : owner_;
  log->Post();
  // Committed before the mail, so a slow or failing mail server neither holds the changes open nor
  // undoes them.
  Store().Commit();

  RefreshNotify("");
  // Take has to stand first: behind a true `tell_administrators` it would be skipped, and the key
  // left over would cause one more mail at the next report.
  const bool mail = untold.Take(Key(type_, id_)) || tell_administrators;
  if (mail && axo_cf::GetParam("ProblemsEmailEnabled") == "on" &&
      !SendNotification(Announcement(document, axo_cf::GetParam("ProblemsLang")),
                        axo_cf::GetParam("ProblemsAddressFrom"), axo_cf::GetParam("ProblemsAddressTo"))
           .empty())
    untold.Add(Key(type_, id_));
}

void PostWaitingProblems() {
  // The list is emptied before the loop, which then runs over its own copy and isn't disturbed if
  // a report is added meanwhile.
  for (auto& report : std::exchange(Waiting(), {})) {
    report.autosolve_ = AutosolveAvailable(report.type_);  // its solver may have come later
    report.Post();
  }
}

// ---- Questions

std::string ProblemParams::GetParam(const std::string& name) const {
  const auto param = document_.GetNode("//param[@name=" + axo_xml::EscapePropValue(name) + "]");
  return param ? param.Str() : "";
}

bool HasProblem(const std::string& type) {
  return Has(Is("name", type));
}

bool HasProblem(const std::string& type, const std::string& id) {
  return Has(Is("name", type) + " AND " + Is("problem_id", id));
}

bool DeleteProblem(const std::string& type, const std::string& id) {
  const auto problem = Store().Get<table::Problems>();
  problem->DbDelete(Is("name", type) + " AND " + Is("problem_id", id));
  Store().Commit();
  return true;
}

std::string GetProblemByElid(const std::string& elid) {
  const size_t blank = elid.find(' ');
  // Without a blank the text is taken for a key and isn't looked up, so callers still have to find
  // the record. With one, the first blank divides: "disk.full my disk" is the type "disk.full" and
  // the id "my disk".
  if (blank == std::string::npos) return elid;
  return Store()
      .Query("SELECT id FROM problems WHERE " + Is("name", elid.substr(0, blank)) + " AND " +
             Is("problem_id", elid.substr(blank + 1)))
      ->Str();
}

ProblemParams GetProblemParams(const std::string& type, const std::string& id) {
  return ProblemParams(Store().Get<table::Problems>(GetProblemByElid(Key(type, id)))->Description);
}

void GetProblems(const std::string& types, StringSet& ids) {
  // Ids already in the set stay, and an id found under two types appears once.
  ids.merge(Store().Column<StringSet>("SELECT problem_id FROM problems WHERE solved='off' AND name IN (?)",
                                      str::Split<StringVector>(types, ",")));
}

}  // namespace tvo_api
