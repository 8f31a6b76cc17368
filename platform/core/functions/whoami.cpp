#include <libaxo/axostr.h>
#include <tvoapi/action.h>

namespace core {
namespace {

/// Who the caller is, and what answers him. Other modules add their versions.
class ActionWhoAmI : public tvo_api::ConstAction {
 public:
  ActionWhoAmI() : ConstAction("whoami", axo_access::AccessPublic) {}

  void Execute(tvo_api::Session& ses) const override {
    const auto& who = ses.auth;
    ses.NewNode("user")
        .SetProp("name", who.name())
        .SetProp("level", str::Str(who.level()))
        .SetProp("realname", who.real("name"))
        .SetNotEmptyProp("method", who.method());
    ses.NewNode("version");
  }
};

TVO_MODULE(whoami, "") {
  new ActionWhoAmI;
}

}  // namespace
}  // namespace core
