#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/passer.h>
#include <tvodb/tvodb.h>

#include <csignal>

namespace {

using datapass::PassResult;
using datapass::PassResultState;
using tvo_api::Session;

/// Once for each time that a test has made the file var/kill-MOMENT.
void KillAt(const std::string& moment) {
  if (!std::remove(("var/kill-" + moment).c_str())) raise(SIGKILL);
}

/// A path in a home. Its owner is the setting "crate" of the panel's database.
struct Crate : datapass::EventProcessDatapass {
  Crate() : EventProcessDatapass("crate") {}

  PassResult Process(Session&, const DatapassParams& params) const override {
    CreateDefaultLongtask(params, params.obj_elid);
    return {GetDataType(), PassResultState::Running};
  }
  PassResult CheckProcessing(Session&, const DatapassParams& params) const override {
    return CheckDefaultLongtask(params);
  }
  void CancelProcessing(Session&, const DatapassParams& params) const override { KillDefaultLongtask(params); }
  PassResult OnRollback(Session&, const DatapassParams& params) const override {
    return DefaultLongtaskRollback(params);
  }
  PassResult OnCommit(Session&, const DatapassParams& params) const override {
    DefaultLongtaskCommitMove(params, params.obj_elid);
    tvo_db::SetProp("crate", params.new_owner);
    KillAt("moved");
    return {GetDataType(), PassResultState::Done};
  }
  std::string GetRelPath(Session&, const DatapassParams& params) const override { return params.obj_elid; }
  PassResult OnLeave(Session&, const DatapassParams& params) const override {
    return DefaultLongtaskBringLate(params, params.obj_elid);
  }
};

/// Tells its steps in var/steps. "no-STEP" fails in that step, and "slow" runs for as long as var/hold is there.
struct Label : datapass::EventProcessDatapass {
  Label() : EventProcessDatapass("label") {}

  PassResult Step(const std::string& step, const DatapassParams& params) const {
    axo_file::Append("var/steps", step + ":" + params.obj_elid + " ");
    if (params.obj_elid == "no-" + step) throw datapass::PassError("no_cert").SetErrorMsgParam("name", step);
    return {GetDataType(), PassResultState::Done};
  }
  PassResult Process(Session& ses, const DatapassParams& params) const override {
    Step("new", params);
    return CheckProcessing(ses, params);
  }
  PassResult CheckProcessing(Session&, const DatapassParams& params) const override {
    const bool held = params.obj_elid == "slow" && axo_file::Exists("var/hold");
    return {GetDataType(), held ? PassResultState::Running : PassResultState::Done};
  }
  void CancelProcessing(Session&, const DatapassParams& params) const override { Step("cancel", params); }
  PassResult OnRollback(Session&, const DatapassParams& params) const override { return Step("rollback", params); }
  PassResult OnCommit(Session& ses, const DatapassParams& params) const override {
    tvo_api::InternalCall(ses, "label.edit", {{"sok", "ok"}, {"elid", params.obj_elid}});
    return Step("commit", params);
  }
};

struct Labels : tvo_api::StdListAction {
  Labels() : StdListAction("label", axo_access::AccessAdmin) {}
  void List(Session& ses) const override {
    for (const char* name : {"slow", "other"}) {
      ses.NewElem();
      ses.AddChildNode("name", name);
    }
  }
};

/// Passes "objects", each written TYPE:KEY:PRIORITY, "from" one user "to" another.
struct Pass : tvo_api::Action {
  Pass() : Action("movers.pass", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const auto user = [&ses](const char* param) { return tvo_db::UserByName(ses.Param(param)); };
    const int trys = static_cast<int>(str::Int(ses.Param("trys")));
    datapass::Passer passer(user("from"), user("to"));
    passer.SetCommitMaxTrys(trys);
    for (std::string objects = ses.Param("objects"); !objects.empty();) {
      std::string object = str::GetWord(objects, ' ');
      const std::string type = str::GetWord(object, ':'), key = str::GetWord(object, ':');
      passer.AddNextPass({trys, static_cast<int>(str::Int(object)), type, key, key, "move_" + type});
    }
    passer.Post();
    if (ses.Checked("fail")) throw axo_err::Conflict("movers", "");
  }
};

struct Killer : tvo_api::Event {
  explicit Killer(const std::string& func) : Event(func, "killer", Before, "") {}

  struct Job : axo_job::SafeJob {
    void onCommit() override { KillAt("jobs"); }
  };
  void BeforeExecute(Session& ses) const override {
    if (ses.action.name() != "datapass.finalize") return;
    axo_job::BeforeCommit([] { KillAt("committed"); });  // the databases have, the file jobs haven't
    new Job;
  }
  void AfterExecute(Session& ses) const override { KillAt(ses.Param("dest")); }
};

TVO_MODULE(movers, "datapass") {
  new Labels;
  new Crate;
  new Label;
  new Pass;
  new Killer("datapass.proceed");
  new Killer("datapass.finalize");
}

}  // namespace
