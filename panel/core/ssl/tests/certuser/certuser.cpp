#include <libaxo/axoerr.h>
#include <tvoapi/action.h>
#include <tvoapi/ses_connection.h>

namespace {

/// Calls the function "call" from inside the panel; with "fail" the request fails after that.
struct Caller : tvo_api::Action {
  Caller() : Action("certuser.call", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session& ses) const override {
    ses.xml = tvo_api::InternalCall(tvo_api::SessionConnection(ses), ses.auth, tvo_api::GetAction(ses.Param("call")));
    if (ses.Checked("fail")) throw axo_err::Error("afterwards");
  }
};

/// A function whose hooks do all the work.
struct Entry : tvo_api::Action {
  explicit Entry(const char* name) : Action(name, axo_access::AccessSuper) {}
  void Execute(tvo_api::Session&) const override {}
};

TVO_MODULE(certuser, "axo:last") {
  new Caller;
  for (const char* name : {"backup.list", "datapass.proceed"})
    if (!tvo_api::HasAction(name)) new Entry(name);
}

}  // namespace
