#include <libaxo/axothread_state.h>
#include <tvoapi/action.h>
#include "../request.h"

namespace core {
namespace {

/// What the panel does now, without this question. A program that a request has started waits until its thread is gone
/// from here.
class ActionRequests : public tvo_api::ConstAction {
 public:
  ActionRequests() : ConstAction("request", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session& ses) const override {
    for (const auto& thread : OtherThreads()) {
      if (ses.Has("thread") && ses.Param("thread") != thread) continue;
      const auto state = axo_thread::GetState(thread);
      ses.NewElem();
      ses.AddChildNode("thread", thread);
      ses.AddChildNode("user", state.GetInfo("displayname"));
      ses.AddChildNode("action", state.GetInfo("action"));
    }
  }
};

TVO_MODULE(requests, "") {
  new ActionRequests;
}

}  // namespace
}  // namespace core
