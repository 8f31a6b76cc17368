/*
 * Lets the tests reach inner functions of the panel through an action for administrators.
 * Depending on the parameters it passes on an internal call, describes all sites, or reads one of
 * bob's site files back and returns the form's values as one string.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <web/httpdtools/readback.h>

namespace {

using tvo_api::Session;
using namespace tvopriv_httpdtools;

struct Ask : tvo_api::Action {
  Ask() : Action("ask", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    if (ses.Has("call")) return void(tvo_api::InternalCall(ses.Param("call"), ses.Param("with")));
    if (!ses.Has("elid")) return DescribeAllSites(ses);
    ses.SetIParam("apache_path_filled", "/etc/apache2/vhosts/bob/" + ses.Param("elid"));
    ReadConfigValues(ses);
    ReadFormValues(ses);
    std::string form;
    // A field without a value is left out, so a test can tell a missing "ssi" from an empty
    // "ssi=;".
    for (const std::string field :
         {"email", "charset", "dirindex", "log_access", "log_error", "ssl_port", "cgi_ext", "ssi"})
      if (const std::string name = "apache_value_filled_" + field; ses.IHas(name))
        form += field + "=" + ses.IParam(name) + ";";
    ses.NewNode("form", form);
  }
};

TVO_MODULE(apache_asker, "axo:last") {
  new Ask;
}

}  // namespace
