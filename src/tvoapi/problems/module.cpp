/*
 * Starts the problems module: it declares the settings with their defaults, opens the store,
 * creates the actions and events, and then posts the reports that were waiting. The order matters,
 * because posting needs both the open store and the solvers of the other modules.
 */
#include <tvoapi/module.h>
#include <tvoapi/problems/list.h>
#include <tvoapi/problems/notices.h>
#include <tvoapi/problems/settings.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stddb.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

void OpenStore() {
  axo_db::ConnectionParams params = GetDb()->params();
  // With sqlite the problems get a database file of their own; other types use the panel's
  // database.
  if (params.type == "sqlite") params.db = ProblemsDbName(params.db);
  db_problems = std::make_shared<axo_db::JobCache>(params, 256);
  // The pointer holds nothing and exists for its deleter, which closes the store when the
  // component is released.
  _RegisterComponent(std::shared_ptr<void>(nullptr, [](void*) { db_problems.reset(); }));
  db_problems->Register<table::Problems>();
  db_problems->Register<table::ProblemsDesc>();
  db_problems->Register<table::EventsAdmin>();
  db_problems->Register<table::EventsOwner>();
  db_problems->Register<table::ProblemsLog>();
}

// It comes after all modules that bring solvers.
TVO_MODULE(problems, "axo:last") {
  const StringMap params = {{"ProblemsPeriod", "60"},   {"ProblemsSmtpServer", "localhost"},
                            {"ProblemsSmtpPort", "25"}, {"ProblemsEmailEnabled", ""},
                            {"ProblemsAddressTo", ""},  {"ProblemsAddressFrom", ""},
                            {"ProblemsLang", ""},       {"ProblemsShowAll", ""},
                            {"ProblemsKeepOld", "30"},  {"ProblemsKeepSolved", "7"}};
  for (const auto& [name, value] : params) axo_cf::AddParam(name, value);
  OpenStore();

  new ActionProblems;
  new ActionRegisterProblem;
  new ActionBannerDismiss;
  new ActionProblemsSettings;
  new ProblemsLog;
  new ProblemsAutosolve;
  new EventNotify;
  new EventClearNotices;
  new EventMoveNotices;
  new EventBeforeRemove;
  new ActionProblemsSolveByQuery("problems.solvebyid", "problem_id");
  new ActionProblemsSolveByQuery("problems.solvebytype", "name");
  // Runs every five minutes, which is also the shortest period that RegisterProblem accepts.
  InitAutosolveTask("*/5 * * * *");
  AddFeature("problem_email_notify");
  new ProblemsClone;
  // Must stay behind OpenStore: without a store, Post would just put the reports back into the
  // waiting list.
  PostWaitingProblems();
}

}  // namespace
}  // namespace tvo_api
