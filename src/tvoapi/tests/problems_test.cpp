#include <libaxo/axodate.h>
#include <libaxo/axoproc.h>
#include <tvoapi/problems.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>

#include <functional>
#include <thread>

#include "panelkit.h"

using namespace tvo_api;
using panelkit::Call;
using panelkit::User;

namespace {

constexpr char Texts[] = R"(<axodata><lang name="en">
<messages name="problem_test.service">
  <msg name="title">Service stopped</msg>
  <msg name="msg_desc">__name__ stopped: __reason__. __unknown__ __id__</msg>
  <msg name="memory">out of memory (__limit__)</msg>
  <msg name="limit">limit of __name__</msg>
  <msg name="loop">__a____a__</msg>
</messages>
</lang></axodata>)";

/// What the solver of "test.service" does, as the running test wants it.
std::function<bool(const std::string& id)> solution;

struct ServiceProblem : Problem {
  ServiceProblem() : Problem("test.service", axo_access::AccessAll) {}
  bool Solve(Session&, const std::string& id, const ProblemParams& params) const override {
    EXPECT_EQ(params["id"], id);
    return solution(id);
  }
};

struct ChoiceProblem : ProblemForm {
  ChoiceProblem() : ProblemForm("test.choice", axo_access::AccessAll, nullptr, true) {}
  void SolveGet(Session& ses, const std::string& id, const ProblemParams&) const override { ses.NewNode("shown", id); }
  bool Solve(Session& ses, const std::string&, const ProblemParams&) const override { return ses.Checked("good"); }
  bool SolveAuto(Session& ses, const std::string&, const ProblemParams&) const override {
    return ses.auth.level() == 31;
  }
};

/// The core's function, to which modules add their notices.
struct Notify : ConstAction {
  Notify() : ConstAction("notify", axo_access::AccessAll) {}
  void Execute(Session&) const override {}
};

const Authen Root = User("root", 30);

class ProblemsTest : public testing::Test {
 protected:
  ProblemsTest() {
    panelkit::MakeInstallation();
    testkit::WriteFile("etc/xml/test.xml", Texts);
    static const bool made = [] {
      RegisterProblem("test.early", "1", ProblemWarning, 60).Post();
      EXPECT_THROW(HasProblem("test.early"), axo_err::Unavailable);
      panelkit::StartFramework();
      EXPECT_TRUE(HasProblem("test.early")) << "reported before there was a store";
      new ServiceProblem;
      new ChoiceProblem;
      new EventEntry("user.ondelete");
      new EventEntry("user.onrename");
      new Notify;
      return true;
    }();
    (void)made;
    db_problems->Get<table::Problems>()->DbDelete("1=1");
    panelkit::Commit();
    solution = [](const std::string&) { return true; };
  }
  ~ProblemsTest() override {
    axo_job::Rollback();
    axo_cf::SetParam("ProblemsShowAll", "");
  }

  static void Report(const std::string& type, const std::string& id, const std::string& owner = {}) {
    RegisterProblem problem(type, id, ProblemError, 60);
    problem.add_param("name", "nginx");
    problem.Post();
    if (owner.empty()) return;
    // The panel's users aren't part of the framework, so add_owner knows none.
    const auto record = db_problems->Get<table::Problems>();
    record->Assert(GetProblemByElid(type + " " + id));
    record->Owner = owner;
    record->Post();
    db_problems->Query("DELETE FROM events_admin WHERE id_problem=" + record->Id);
    const auto notice = db_problems->Get<table::EventsOwner>();
    notice->New();
    notice->Problem = record->Id;
    notice->Post();
    db_problems->Commit();
  }
  static int Count(const std::string& from) { return db_problems->Query("SELECT count(*) FROM " + from)->Int(); }
  static std::string Value(const std::string& column, const std::string& id) {
    return db_problems->Query("SELECT " + column + " FROM problems WHERE problem_id='" + id + "'")->Str();
  }
  static std::string Rows(const axo_xml::Xml& reply, const std::string& column = "problem_id") {
    std::string rows;
    for (const auto& cell : reply.GetNodes("//elem/" + column)) str::inpl::Append(rows, cell.Str(), " ");
    return rows;
  }
};

}  // namespace

TEST_F(ProblemsTest, TellsOfAProblemOnceUntilItIsSolved) {
  for (int i = 0; i < 2; ++i) Report("test.service", "nginx main");
  EXPECT_EQ(Count("problems"), 1);
  EXPECT_EQ(Count("problems_log"), 2);
  EXPECT_EQ(Count("events_admin"), 1);
  EXPECT_EQ(Value("autosolve || level || autosolve_period || (max_autosolve_count IS NULL)", "nginx main"), "on1601");

  Call(Root, "problems.solve", "elid=test.service%20nginx%20main");
  EXPECT_FALSE(HasProblem("test.service"));
  Report("test.service", "nginx main");
  EXPECT_TRUE(HasProblem("test.service", "nginx main"));
  EXPECT_EQ(Count("events_admin"), 2);

  StringSet ids{"before"};
  Report("test.other", "x");
  GetProblems("test.service,test.other", ids);
  EXPECT_EQ(str::Join(ids, ","), "before,nginx main,x");
  EXPECT_TRUE(DeleteProblem("test.service", "nginx main"));
  EXPECT_EQ(Count("problems_log") + Count("events_admin"), 2) << "only those of the other one";
  EXPECT_THROW(GetProblemParams("test.service", "nginx main"), axo_err::Missed);
}

TEST_F(ProblemsTest, DescribesAProblemInWords) {
  const auto text = [](const std::string& reason, const std::string& value) {
    RegisterProblem problem("test.service", "__name__", ProblemWarning, 0);
    problem.add_param("name", value).add_message("reason", reason).add_message("limit", "limit");
    problem.add_message("a", "loop").Post();
    return GetProblemDescription("test.service", "__name__", "en");
  };
  EXPECT_EQ(text("memory", "nginx"), "nginx stopped: out of memory (limit of nginx). __unknown__ __name__");
  EXPECT_EQ(text("desk_empty", "__id__"), "__id__ stopped: . __unknown__ __name__") << "values stay as they are";
  EXPECT_EQ(text("none", "x"), "x stopped: 'none (no message found)'. __unknown__ __name__");
  EXPECT_FALSE(text("loop", "x").empty()) << "comes to an end";
  EXPECT_EQ(GetProblemDescription("test.service", "no such", "en") + GetProblemInfo("test.service", "no such"), "");
}

TEST_F(ProblemsTest, ListsToEachCallerWhatConcernsHim) {
  Report("test.service", "server");
  Report("test.service", "anns", "ann");
  Report("test.other", "bobs", "bob");
  const auto reseller = User("ann", 24);
  const auto mine = Call(reseller, "problems");
  EXPECT_EQ(Rows(mine), "anns");
  EXPECT_EQ(Rows(mine, "keyname") + Rows(mine, "solveaction_available"), "Service stopped annson");
  EXPECT_EQ(Count("events_owner"), 1) << "only bob hasn't seen his yet";
  EXPECT_EQ(Rows(Call(Root, "problems")), "server");
  EXPECT_EQ(Count("events_admin"), 0);
  axo_cf::SetParam("ProblemsShowAll", "on");
  EXPECT_EQ(Rows(Call(Root, "problems"), "owner").size(), std::string("root ann bob").size());

  // The text is kept, until the problem becomes another one.
  EXPECT_EQ(Rows(Call(reseller, "problems"), "description"), "nginx stopped: __reason__. __unknown__ anns");
  RegisterProblem("test.service", "anns", ProblemError, 60).add_param("name", "apache").Post();
  EXPECT_EQ(Rows(Call(reseller, "problems"), "description"), "apache stopped: __reason__. __unknown__ anns");

  for (const char* func : {"problems.edit", "problems.log", "problems.delete", "problems.solve"})
    EXPECT_THROW(Call(reseller, func, "elid=test.other%20bobs"), axo_err::Error) << func;
  EXPECT_EQ(Count("problems"), 3);
}

TEST_F(ProblemsTest, AFilterNeverShowsMoreThanTheCallerMaySee) {
  Report("test.service", "server");
  Report("test.service", "anns", "ann");
  Report("test.other", "anns2", "ann");
  Report("test.other", "bobs", "bob");
  const auto filtered = [](const Authen& who, const std::string& query) {
    panelkit::Request request("func=problems");
    request.set_param("internal_filter_data",
                      Call(who, "problems.filter", "sok=ok&" + query).GetNode("/doc/filter/data").Str());
    return Rows(InternalCall(request, who, GetAction("problems")));
  };
  EXPECT_EQ(filtered(User("ann", 16), "type=test.other"), "anns2");
  EXPECT_EQ(filtered(User("ann", 16), "type=test.other'%0A1%3D1%20--&status=off"), "");
  EXPECT_EQ(filtered(User("ann", 16), "owner=bob"), "");
  EXPECT_EQ(filtered(Root, "type=test.other"), "");
  axo_cf::SetParam("ProblemsShowAll", "on");
  EXPECT_EQ(filtered(Root, "owner=root"), "server") << "what belongs to nobody";
  EXPECT_EQ(filtered(Root, "owner=bob&status=off"), "bobs");
  EXPECT_FALSE(Call(User("ann", 16), "problems.filter").GetNode("//slist/val[.='bob']"))
      << "nor whose others there are";
}

TEST_F(ProblemsTest, KeepsAFailedAttemptThoughTheRequestFails) {
  Report("test.service", "a");
  solution = [](const std::string&) { return false; };
  EXPECT_THROW(Call(Root, "problems.solve", "elid=test.service%20a"), axo_err::Error);
  EXPECT_EQ(Value("autosolve_count || solved", "a"), "1off");
  solution = [](const std::string&) -> bool { throw axo_err::Error("broken"); };
  EXPECT_THROW(Call(Root, "problems.solve", "elid=test.service%20a&autosolve=on"), axo_err::Error);
  EXPECT_EQ(Value("autosolve_count", "a"), "2");
  solution = [](const std::string&) { return false; };
  Call(Root, "problems.solve", "elid=test.service%20a&autosolve=on&datesolve=2020-01-02%2003%3A04%3A05");
  EXPECT_EQ(Value("autosolve_count || date_lastsolve", "a"), "32020-01-02 03:04:05");

  Report("no.solver", "b");
  const auto reply = Call(Root, "problems.solve", "elid=no.solver%20b");
  EXPECT_TRUE(reply.GetNode("/doc/warning[@elid='no.solver b']/error/msg")) << reply.Str(true);
}

TEST_F(ProblemsTest, TakesReportsWhileASolverWorks) {
  for (const char* id : {"a", "b"}) Report("test.service", id);
  solution = [](const std::string& id) {
    std::thread([&id] { Report("test.meanwhile", id); }).join();
    return true;
  };
  Call(Root, "problems.edit", "elid=test.service%20a&sok=ok&solvenow=on&autosolve_period=10");
  Report("test.service", "a");
  InternalCall("problems.solvebytype", "elid=test.service");
  EXPECT_EQ(Count("problems WHERE name='test.meanwhile'"), 2);
}

TEST_F(ProblemsTest, SolvesThroughAForm) {
  Report("test.choice", "c");
  const std::string elid = "elid=" + GetProblemByElid("test.choice c");
  EXPECT_EQ(Call(Root, "test.choice", elid).GetNode("/doc/shown").Str(), "c");
  EXPECT_THROW(Call(Root, "test.choice", elid + "&sok=ok"), axo_err::Error);
  EXPECT_EQ(Value("autosolve_count || solved", "c"), "1off");
  Call(Root, "test.choice", elid + "&sok=ok&good=on");
  EXPECT_EQ(Value("solved", "c"), "on");

  Report("test.choice", "c");
  const auto redirect = Call(Root, "problems.edit", elid + "&sok=ok&solvenow=on").GetNode("/doc/ok");
  EXPECT_EQ(redirect.GetProp("type") + redirect.Str(), "formfunc=test.choice&" + elid);
  InternalCall("problems.solvebytype", "elid=test.choice");
  panelkit::Commit();
  EXPECT_EQ(Value("solved", "c"), "on") << "without help";
}

TEST_F(ProblemsTest, AUserChangesOnlyHowHisProblemIsTreated) {
  Report("test.service", "a", "ann");
  Call(User("ann", 16), "problems.edit",
       "elid=test.service%20a&sok=ok&autosolve=off&autosolve_period=90&name=problems.clone&owner=&description=x&"
       "problem_id=y");
  EXPECT_THROW(Call(User("ann", 16), "problems.edit", "elid=test.service%20a&sok=ok&level=4"), axo_err::Value);
  EXPECT_EQ(Value("autosolve || autosolve_period || name || owner", "a"), "off90test.serviceann");
  const auto form = Call(User("ann", 16), "problems.edit", "elid=test.service%20a");
  EXPECT_EQ(form.GetNode("/doc/title").Str(), "Service stopped a");
  EXPECT_TRUE(form.GetNode("//field[@name='solvenow']"));
  for (const char* gone : {"notfound", "warning", "solved"})
    EXPECT_FALSE(form.GetNode("//field[@name='" + std::string(gone) + "']")) << gone;
}

TEST_F(ProblemsTest, NobodyFillsTheDiskByCopies) {
  Report("test.service", "a");
  Call(Root, "problems.clone", "count=2");
  EXPECT_EQ(Count("problems"), 4);
  EXPECT_THROW(Call(Root, "problems.clone", "count=60"), axo_err::Value);
}

TEST_F(ProblemsTest, TakesReportsFromOutside) {
  const std::string query =
      "name=test.service&id=x%20y&level=Critical&period=2&param_name=web&msg_reason=memory&param_=no";
  const std::string key = Call(Root, "problems.register", query).GetNode("/doc/real_id").Str();
  EXPECT_EQ(Call(Root, "problems.register", query).GetNode("/doc/real_id").Str(), key);
  EXPECT_EQ(Value("level || autosolve_period", "x y"), "25");
  EXPECT_EQ(GetProblemParams("test.service", "x y")["name"], "web");
  for (const char* bad : {"id=1", "name=a", "name=a&id=1&level=high", "name=a&id=1&period=x"})
    EXPECT_THROW(Call(Root, "problems.register", bad), axo_err::Value) << bad;
  EXPECT_EQ(Count("problems"), 1);
}

TEST_F(ProblemsTest, ShowsNoticesUntilTheyAreClosed) {
  const auto notice = [](const Authen& who) {
    const auto reply = Call(who, "notify");
    const auto item = reply.GetNode("/doc/notify/item");
    if (!item) return std::string();
    return item.GetProp("type") + " " + item.GetProp("action") + " " + item.Str() + ": " +
           reply.GetNode("/doc/messages/msg[@name='hint_problem']").Str();
  };
  const auto ann = User("ann", 16);
  EXPECT_EQ(notice(Root) + notice(ann), "");
  Report("test.service", "a");
  Report("test.service", "b", "ann");
  Report("test.service", "c", "ann");
  const std::string form = "form problems.edit&elid=test.service ";
  EXPECT_EQ(notice(Root), form + "a 1: nginx stopped: __reason__. __unknown__ a");
  EXPECT_EQ(notice(ann), form + "b 1: nginx stopped: __reason__. __unknown__ b");
  Call(ann, "dismiss", "id=problems_1&elid=test.service%20b");
  EXPECT_EQ(notice(ann).substr(0, form.size() + 1), form + "c");
  Call(ann, "dismiss", "id=other&elid=");
  EXPECT_NE(notice(ann), "");
  Call(ann, "dismiss", "id=problems_");
  EXPECT_EQ(notice(ann), "");

  RegisterProblem("test.service", "d", ProblemMessage, 60).set_help("").Post();
  EXPECT_EQ(notice(Root), "list problems 2: 2 problems need attention (errors - 1, messages - 1)");
  Call(Root, "problems.edit", "elid=test.service%20a");
  EXPECT_EQ(notice(Root).substr(0, 27), "help problem_test.service 1");
}

TEST_F(ProblemsTest, FollowsItsUser) {
  Report("test.service", "a", "old");
  Report("test.service", "b");
  InternalCall("user.onrename", "user=old&newname=new");
  EXPECT_EQ(Value("owner", "a"), "new");
  InternalCall("user.ondelete", "user=");
  InternalCall("user.ondelete", "user=new");
  EXPECT_EQ(Count("problems") + Count("events_owner"), 1);
}

TEST_F(ProblemsTest, TriesAgainWhenTheTimeHasComeAndForgetsOldProblems) {
  testkit::WriteFile("sbin/axoctl", "#!/bin/sh\necho \"$*\" >>" + testkit::WorkDir() + "/tasks\n");
  std::filesystem::permissions("sbin/axoctl", std::filesystem::perms(0755));
  const auto set = [](const std::string& id, const std::string& what) {
    db_problems->Query("UPDATE problems SET " + what + " WHERE problem_id='" + id + "'");
  };
  for (const char* id : {"due", "soon", "enough", "solved old", "solved new", "old"}) Report("test.service", id);
  const auto ago = [](int minutes) { return "'" + (axo_date::DateTime() - minutes * 60).AsDateTime() + "'"; };
  set("due", "date_lastsolve=" + ago(61));
  set("soon", "date_lastsolve=" + ago(58));
  set("enough", "max_autosolve_count=0, date_lastsolve=" + ago(99));
  set("solved old", "solved='on', date_init=" + ago(8 * 1440));
  set("solved new", "solved='on', date_init=" + ago(6 * 1440));
  set("old", "date_init=" + ago(31 * 1440));
  db_problems->ClearCache("problems");
  panelkit::Commit();
  const std::string key = GetProblemByElid("test.service due");
  axo_cf::SetParam("ProblemsKeepOld", "x");
  Call(Root, "problems.autosolve");
  EXPECT_EQ(Count("problems"), 4) << "a number that is none means the default";
  for (int i = 0; i < 100 && !std::filesystem::exists("tasks"); ++i) axo_proc::Sleep(100);
  const std::string tasks = testkit::ReadFile("tasks");
  EXPECT_TRUE(str::StartsWith(tasks, "-m panvera problems.solve elid=" + key + " autosolve=on datesolve=")) << tasks;
  EXPECT_EQ(std::count(tasks.begin(), tasks.end(), '\n'), 1);
}
