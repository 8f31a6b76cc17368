/*
 * Shows notices of problems in the notification area, drops them when they are closed, and keeps
 * problems in step with their users. EventNotify counts the caller's notices: an administrator
 * with several gets a summary by level, anybody else with a notice gets the problem reported
 * first. The user events change the table by owner, where an empty owner stands for the server's
 * own problems, so they must not run with an empty name.
 */
#include <libaxo/axostr.h>
#include <tvoapi/problems/notices.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

void AddNotice(Session& ses, const std::string& action, const std::string& type, const std::string& count,
               const std::string& hint) {
  ses.GetNode("notify")
      .AppendChild("item")
      .SetProp("name", "problem")
      .SetProp("action", action)
      .SetProp("img", "p-error")
      .SetProp("type", type)
      .AppendChild("msg", count);
  ses.GetNode("messages").AppendChild("msg", hint).SetProp("name", "hint_problem");
}

// The problem that was reported first.
void ShowOne(Session& ses) {
  // NoticesOf gives a table, possibly with a condition. Just the table is taken, since in the join
  // the owner is checked on the problem itself.
  const std::string table = str::CGetWord(NoticesOf(ses));
  const auto row = db_problems->Query(
      "SELECT p.description, p.problem_id, p.name FROM " + table + " e JOIN problems p ON p.id = e.id_problem " +
      (IsAdministrator(ses) ? "" : "WHERE p." + OwnedBy(ses)) + " ORDER BY p.date_init");
  // A counted notice may have no matching problem in the join.
  if (row->Eof()) return;
  const std::string document = row->AsString("description");
  // A report with a help topic leads to that page, one without to the problem's form, named by
  // type, blank and id.
  const std::string help = axo_xml::XmlString(document).GetRoot().GetProp("help");
  const std::string form = "problems.edit&elid=" + row->AsString("name") + " " + row->AsString("problem_id");
  AddNotice(ses, help.empty() ? form : help, help.empty() ? "form" : "help", "1",
            Announcement(document, ses.conn.lang()));
}

// How many problems there are of each level.
void ShowSummary(Session& ses) {
  const Messages texts(ses.conn.lang(), "problems", false);
  std::string detail;
  long total = 0;
  const std::string which = ShowAllProblems() ? "" : " WHERE p.owner=''";
  for (const auto row = db_problems->Query("SELECT p.level, COUNT(*) FROM problems p" + which +
                                           " GROUP BY p.level ORDER BY p.level");
       !row->Eof(); row->Next()) {
    const std::string label = texts.Msg("detail_level_" + row->AsString(0));
    // A level without a label is missing from the total as well, so the total matches the detail.
    // With labels "Warnings" and "Errors", two and one of them give "Warnings - 2, Errors - 1" and
    // 3.
    if (label.empty()) continue;
    str::inpl::Append(detail, label + " - " + row->AsString(1), ", ");
    total += row->AsInt(1);
  }
  const std::string count = str::Str(total);
  AddNotice(ses, "problems", "list", count,
            str::Replace(texts.Msg("problems_many"), {{"__detail__", detail}, {"__total__", count}}));
}

}  // namespace

void EventNotify::BeforeExecute(Session& ses) const {
  const int count = db_problems->Query("SELECT COUNT(*) FROM " + NoticesOf(ses))->Int();
  if (!count) return;
  if (count > 1 && IsAdministrator(ses)) {
    ShowSummary(ses);
  } else {
    ShowOne(ses);
  }
}

void ActionBannerDismiss::Execute(Session& ses) const {
  ses.Ok();
  if (!str::StartsWith(ses.Param("id"), "problems_")) return;  // somebody else's notice
  std::string id = ses.Param("elid");
  // Without an element the notice stood for several problems, so the caller's notices all go.
  if (id.empty()) {
    DropNotices(ses);
    return;
  }
  // Cuts the type off and leaves the rest in `id`: "services.stop.problem web" becomes the type
  // and "web".
  const std::string type = str::GetWord(id, ' ');
  DropNotices(ses, db_problems->Sql("name=? AND problem_id=?", type, id));
}

// A user's change is made when these run, so they keep theirs at once. Problems of nobody are those of the server.

void EventClearNotices::AfterExecute(Session& ses) const {
  const std::string user = ses.Param("user");
  // An empty name would match the problems of nobody and delete those of the server.
  if (user.empty()) return;
  db_problems->Get<table::Problems>()->DbDelete("owner=?", user);
  db_problems->Commit();
}

void EventMoveNotices::AfterExecute(Session& ses) const {
  const std::string from = ses.Param("user"), to = ses.Param("newname");
  // An empty old name would hand the server's problems to a user, an empty new one a user's
  // problems to the administrators.
  if (from.empty() || to.empty()) return;
  db_problems->Query("UPDATE problems SET owner=? WHERE owner=?", to, from);
  // The update went past the cached records, which would still show the old owner.
  db_problems->ClearCache("problems");
  db_problems->Commit();
}

void EventBeforeRemove::AfterExecute(Session&) const {
  InitAutosolveTask("");
}

void ProblemsClone::Execute(Session& ses) const {
  constexpr size_t MostToClone = 5000;  // each round doubles them
  const auto problem = db_problems->Get<table::Problems>();
  const int last = problem->Id.GetLast();
  const long count = str::Int(ses.Param("count"));
  for (long round = 1; round <= count; ++round) {
    StringVector keys;
    // The keys are collected first, because the loop below adds records to the same table.
    for (const auto row = db_problems->Query("SELECT id FROM problems"); !row->Eof(); row->Next())
      keys.push_back(row->Str());
    if (keys.empty()) return;
    if (keys.size() > MostToClone) throw axo_err::Value("count", ses.Param("count"));
    for (const auto& key : keys) {
      problem->Assert(key);
      problem->Clone();
      // Gives each copy an id of its own. With a last key of 7, "web" becomes "web8" in the first
      // round; the second makes "web9" and "web89" of these two.
      problem->ProblemId += str::Str(last + round);
      problem->Post();
    }
  }
}

}  // namespace tvo_api
