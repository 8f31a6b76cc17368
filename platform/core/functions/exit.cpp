#include <libaxo/axoproc.h>
#include <tvoapi/action.h>
#include "../server.h"

namespace core {
namespace {

/// Ends this process once the running requests are done; the next request starts a new one. The answer tells the
/// process's number; asked with that number, it says "ok" for as long as that process answers.
class ActionExit : public tvo_api::Action {
 public:
  ActionExit() : Action("exit", axo_access::AccessAdmin) {}
  bool IsModify(const tvo_api::Session& ses) const override { return !ses.Has("pid"); }

  void Execute(tvo_api::Session& ses) const override {
    const std::string self = axo_proc::ToString(axo_proc::Id());
    if (ses.Has("pid")) {
      if (ses.Param("pid") == self) ses.Ok();
      return;
    }
    ses.NewNode("pid", self);
    ses.Ok();
    Server::Stop();
  }
};

TVO_MODULE(exit, "") {
  new ActionExit;
}

}  // namespace
}  // namespace core
