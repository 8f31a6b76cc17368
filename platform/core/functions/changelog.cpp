#include <libaxo/axostr.h>
#include <tvoapi/action.h>

namespace core {
namespace {

using tvo_api::Session;

// Where it tells what is new in the panel. A module sets it at the start, before there are requests.
std::string address;

/// Leads there, if a module has said where that is.
class ActionChangelog : public tvo_api::ConstAction {
 public:
  ActionChangelog() : ConstAction("changelog", axo_access::AccessAdmin) {}
  bool CheckAccess(const tvo_api::Authen&) const override { return !address.empty(); }
  void Execute(Session& ses) const override { ses.Ok(Session::OkUrl, address); }
};

class ActionSetUrl : public tvo_api::Action {
 public:
  explicit ActionSetUrl(const Action* parent) : Action("seturl", axo_access::AccessSystem, parent) {}
  void Execute(Session& ses) const override {
    const std::string url = ses.Param("url");
    if (!str::StartsWith(url, "https://") && !str::StartsWith(url, "http://")) throw axo_err::Value("url", url);
    address = url;
  }
};

TVO_MODULE(changelog, "") {
  new ActionSetUrl(new ActionChangelog);
}

}  // namespace
}  // namespace core
