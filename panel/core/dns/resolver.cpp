// Customers can add any domain. A name server that also answers this server's own programs misleads them by such zones:
// their mail to that domain would go where the customer wants.
#include <libaxo/axoproc.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

constexpr char Problem[] = "dns_resolver", Period[] = "ResolverCheckPeriod";

/// Asks as all programs do. Other resolvers answer without authority.
struct CheckResolver : tvo_api::Action {
  CheckResolver() : Action("dnsparam.resolver", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session&) const override {
    const auto zone = tvo_db::GetCache()->Query("SELECT name FROM domain WHERE dtype='master' ORDER BY id LIMIT 1");
    if (zone->Eof()) return;
    axo_proc::Execute dig({"dig", "-q", zone->AsString(0), "-t", "SOA", "+time=2", "+tries=1", "+noall", "+comments"},
                          axo_proc::Execute::OutPipe);
    const std::string answer = dig.Str();
    if (answer.find("flags: qr aa") != answer.npos) {
      tvo_api::RegisterProblem(Problem, "own", tvo_api::ProblemError, 60).Post();
    } else if (answer.find("flags: qr") != answer.npos) {
      tvo_api::DeleteProblem(Problem, "own");
    }
  }
};

TVO_MODULE(dnsresolver, "dnsdomain periodic problems") {
  if (!tvo_api::HasFeature("dns")) return;
  axo_cf::AddParam(Period, "60");
  new CheckResolver;
  periodic::RegisterAction("dnsparam.resolver", "", Period);
}

}  // namespace
}  // namespace tvopriv_action_dns
