#include <database/interface.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>

namespace {

StringSet Set(const std::string& list) {
  return str::Split<StringSet>(list == "-" ? "" : list, ",");
}

/// One step, such as "grant DB USER PRIVILEGES [HOSTS]". Answers what it has read.
std::string RunStep(dbms::Interface& db, std::string step) {
  const std::string verb = str::GetWord(step), a = str::GetWord(step), b = str::GetWord(step), c = str::GetWord(step);
  StringSet set, hosts;
  if (verb == "fail") throw axo_err::Conflict("dbdriver", "");
  if (verb == "create") db.CreateDatabase(a, b);
  if (verb == "rename") db.RenameDatabase(a, b);
  if (verb == "drop") b.empty() ? db.DropDatabase(a) : db.DropDatabaseAndUsers(a, Set(b));
  if (verb == "user") db.CreateUser(a, b, false);
  if (verb == "renameuser") db.RenameUser(a, b);
  if (verb == "dropuser") db.DropUser(a, b);
  if (verb == "password") db.SetPassword(a, b, false);
  if (verb == "disable") db.DisableUser(a, b);
  if (verb == "enable") db.EnableUser(a, b);
  if (verb == "limit") db.SetLimits(a, {.max_questions = static_cast<int>(str::Int(b))});
  if (verb == "dump") db.Dump("bob", a, b);
  if (verb == "size") db.GetDatabaseSize(a);
  if (verb == "set") db.SetServerParam(a, b, "");
  if (verb == "unset") db.DropServerParam(a, "");
  if (verb == "databases") db.GetDatabases(set);
  if (verb == "users") db.GetDatabaseUsers(a, set);
  if (verb == "grant") {
    c == "all" ? db.GetAllPermissions(set) : set.merge(Set(c));
    db.SetPermissions(a, b, std::exchange(set, {}), !step.empty(), Set(step));
  }
  if (bool remote = false; verb == "rights") db.GetPermissions(a, b, set, remote, hosts);
  if (dbms::SrvParams params; verb == "param") {
    db.GetServerParams(params, "");
    return params[a].value + "/" + params[a].default_value;
  }
  if (verb == "load") {
    dbms::RestoreParams params{.dbuser = b, .dbpass = "pw", .dbname = a, .filename = c, .owner = "bob"};
    db.Restore(params);
  }
  return str::Append(str::Join(set, ","), str::Join(hosts, ","), " from ");
}

struct Steps : tvo_api::Action {
  Steps() : Action("dbdriver", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session& ses) const override {
    const std::string type = ses.Param("type");
    const auto db = dbms::ProviderPtr->Create({.type = type,
                                               .host = "localhost",
                                               .user = type == "mysql" ? "root" : "postgres",
                                               .password = "it's \\secret"});
    StringVector steps;
    str::Split(ses.Param("steps"), ";", steps);
    std::string answer;
    for (const auto& step : steps) answer += RunStep(*db, step);
    ses.NewNode("answer", "[" + answer + "]");
  }
};

TVO_MODULE(dbdriver, "dbms_mysql dbms_postgresql") {
  new Steps;
}

}  // namespace
