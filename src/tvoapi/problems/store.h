#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/db/cache.h>
#include <tvoapi/problems.h>
#include <tvoapi/session.h>

#include <map>
#include <memory>
#include <string>

/// Where problems are kept: a small database of their own beside the panel's. What is said there lasts also when the
/// request that said it fails, so writers commit it themselves.
namespace tvo_api {

/// Empty until the module "problems" is there.
extern std::shared_ptr<axo_db::JobCache> db_problems;
/// The store's file beside the database of that path.
std::string ProblemsDbName(std::string path);

namespace table {

class Problems : public axo_db::IdTable {
 public:
  Problems();
  /// Administrators see all of them, others their own.
  bool CheckAccess(int level, const std::string& user) override;

  axo_db::StringField Name;  // the type
  axo_db::StringField Owner;
  axo_db::DateTimeField DateInit;       // when it was last reported
  axo_db::DateTimeField DateLastSolve;  // when solving it last failed
  axo_db::StringField ProblemId;
  axo_db::TextField Description;  // the reporter's document
  axo_db::IntField Level;
  axo_db::BoolField Solved;
  axo_db::BoolField AutoSolve;
  axo_db::IntField AutoSolvePeriod;    // minutes
  axo_db::IntField AutoSolveCount;     // failures
  axo_db::IntField MaxAutoSolveCount;  // NULL: no limit
};

/// What people read, by language. It is written when a list first shows the problem.
class ProblemsDesc : public axo_db::CustomTable {
 public:
  ProblemsDesc();

  axo_db::StringField Lang;
  axo_db::ReferenceField Problem;
  axo_db::TextField LocaleDesc;
  axo_db::StringField Title;
};

/// Problems of which somebody is still to be told: a notice each.
class Events : public axo_db::IdTable {
 public:
  explicit Events(const std::string& name);

  axo_db::ReferenceField Problem;
};
struct EventsAdmin : Events {
  EventsAdmin() : Events("events_admin") {}
};
struct EventsOwner : Events {
  EventsOwner() : Events("events_owner") {}
};

/// Each report of a problem.
class ProblemsLog : public axo_db::IdTable {
 public:
  ProblemsLog();

  axo_db::ReferenceField Problem;
  axo_db::DateTimeField Date;
  axo_db::StringField Owner;
  axo_db::StringField Duration;
};

/// Throws axo_err::Access unless the caller may see the current record.
template <class T>
void CheckAccess(const std::shared_ptr<T>& record, const Session& ses) {
  if (!record->CheckAccess(ses.auth.level(), ses.auth.name())) throw axo_err::Access(record->name(), record->Id);
}

}  // namespace table

using ProblemPtr = std::shared_ptr<table::Problems>;

/// The problem that a page names, if the caller may see it. Throws axo_err::Missed and axo_err::Access.
ProblemPtr FindProblem(const Session& ses, const std::string& elid);
/// Whether the caller answers for the server and not only for what is his.
inline bool IsAdministrator(const Session& ses) {
  return ses.auth.level() > 28;
}
/// SQL for the problems that are this caller's own.
std::string OwnedBy(const Session& ses);

/// SQL for the notices that the caller has of such problems, of all for an empty condition. It begins with the table.
std::string NoticesOf(const Session& ses, const std::string& problems = {});
/// Drops them, and lets everybody's browser ask anew if there were any.
void DropNotices(const Session& ses, const std::string& problems = {});

/// Counts a failed attempt to solve it.
void RecordFailure(table::Problems& problem, const axo_date::DateTime& when = {});

/// Whether administrators are told of users' problems too.
bool ShowAllProblems();

/// The function that solves problems of that type; none for a function that is no solver.
const Action* FindSolver(const std::string& type);

/// Texts of a language, by type of problem.
using ProblemTexts = std::map<std::string, axo_xml::Xml>;
/// What people read. With `known` the texts of a type are looked up once; only then the title is set.
std::string BuildDescriptionStr(const std::string& document, const std::string& lang, ProblemTexts* known = nullptr,
                                std::string* title = nullptr);
/// The same for a notice or a mail: for a type without texts it names the problem.
std::string Announcement(const std::string& document, const std::string& lang);
/// The title of a type, or the type itself.
std::string ProblemTitle(const std::string& type, const std::string& lang);

/// Mails a text to the administrators. Says why it can't; the log does, too.
std::string SendNotification(const std::string& text, const std::string& from, const std::string& to);

/// Posts what was reported before there was a store.
void PostWaitingProblems();

/// Has problems solved automatically at these times; an empty time ends that.
void InitAutosolveTask(const std::string& cron_time);

extern const axo_log::Module problem_log;

}  // namespace tvo_api
