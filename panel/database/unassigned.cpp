// Guides of most applications have people make a database in the server's own shell. Here it is nobody's then, so it is
// in no backup, and that would show when the server is lost.
#include <database/common.h>
#include <database/holds.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

namespace tvopriv_action_database {
namespace {

constexpr char Problem[] = "db.unassigned", Period[] = "DBUnassignedPeriod";

struct CheckUnassigned : tvo_api::Action {
  CheckUnassigned() : Action(Problem, axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    StringSet before, names;
    if (tvo_api::HasProblem(Problem, Problem))
      before = str::Split<StringSet>(tvo_api::GetProblemParams(Problem, Problem)["names"], ", ");
    // Whoever deletes the problem knows better, and isn't told of the same ones again.
    cached::MemFileCache told("var/.tvocache/unassigned.databases");
    for (auto row = tvo_db::GetCache()->Query("SELECT name FROM db_server"); !row->Eof(); row->Next()) {
      const auto server = ServerByName(row->Str());
      const Driver driver = ConnectIfPossible(server);
      if (!driver || !driver->IsLocal()) continue;  // on another machine they are others'
      StringSet unassigned;
      GetUnassignedDbList(driver, server, unassigned);
      for (const auto& name : unassigned) {
        const std::string key = str::url::Encode(DatabaseKey(name, server->Name));
        std::string unused;
        if (!before.contains(name) && told.GetData(key, unused)) continue;
        // Another request may just be making it, or loading a dump.
        if (driver->IsEmpty(name) || IsUsedByAnother(Kind::Database, server->Id.AsString(), name)) continue;
        names.insert(name);
        told.SetData(key, "");
      }
    }
    if (names.empty()) {
      tvo_api::DeleteProblem(Problem, Problem);
    } else {
      tvo_api::RegisterProblem(Problem, Problem, tvo_api::ProblemWarning, 0)
          .add_param("names", str::Join(names, ", "))
          .Post();
    }
  }
};

TVO_MODULE(database_unassigned, "database problems periodic") {
  axo_cf::AddParam(Period, "1440");
  new CheckUnassigned;
  periodic::RegisterAction(Problem, "", Period);
}

}  // namespace
}  // namespace tvopriv_action_database
