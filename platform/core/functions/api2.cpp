#include <json/writer.h>
#include <libaxo/axoclient.h>
#include <tvoapi/action.h>
#include <tvoapi/tvoapi2.h>

namespace core {
namespace {

/// Runs a function of those that answer with JSON. A request to "/api2/MANAGER/NAME" comes here, and so does one that
/// names the function in "api2". Each function says itself who may call it.
class ActionApi2 : public tvo_api::Action {
 public:
  ActionApi2() : Action("api2", axo_access::AccessAll) {}

  void Execute(tvo_api::Session& ses) const override {
    const auto& function = tvo_api2::GetAction(ses.Param("api2"));
    tvo_api2::Session call(ses.conn, ses.auth, function);
    if (!function.AuthorizeBySession(call)) throw axo_err::Access("function", function.name());
    function.Run(call);
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    ses.NewNode("json", Json::writeString(builder, call.reply));
  }
};

TVO_MODULE(core_api2, "") {
  axo_client::ParamHide("json");  // the log can't tell the secrets in it from the rest
  new ActionApi2;
}

}  // namespace
}  // namespace core
